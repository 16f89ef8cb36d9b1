// The one page of the browser that is the window, and the documents in it that the shell listens to.
import type { DevtoolsPipe } from './devtools-pipe.ts';
import type { CommandName, Commands, EventName, Events } from './devtools-protocol.ts';

/**
 * Two addresses that exist in no network. Because they differ, the browser keeps the page's scripts out of the window's
 * document.
 */
export const WINDOW_ORIGIN = 'https://window.orvane.invalid';
export const PAGE_ORIGIN = 'https://page.orvane.invalid';

export interface Tab {
  /** Also the id of the window's outermost frame. */
  id: string;
  call<C extends CommandName>(method: C, params: Commands[C][0]): Promise<Commands[C][1]>;
  on<E extends EventName>(method: E, listener: (params: Events[E]) => void): void;
}

/** Takes hold of the window with which the browser has started. */
export async function attachTab(pipe: DevtoolsPipe): Promise<Tab> {
  const { targetInfos } = await pipe.send('Target.getTargets', {});
  const target = targetInfos.find((info) => info.type === 'page');
  if (!target) throw new Error('the browser started without a page');
  const { sessionId } = await pipe.send('Target.attachToTarget', {
    targetId: target.targetId,
    flatten: true,
  });
  return {
    id: target.targetId,
    call: (method, params) => pipe.send(method, params, sessionId),
    on: (method, listener) => pipe.on(method, listener, sessionId),
  };
}

/** The browser's numbers for the "worlds" in which the window's scripts run; null while there is no such world. */
export interface ScriptWorlds {
  window: number | null;
  page: number | null;
  /** A second world in the page's frame, which the page's own scripts cannot reach. */
  pageInput: number | null;
}

const NONE: ScriptWorlds = { window: null, page: null, pageInput: null };
/** The name under which the browser makes the world `pageInput`. */
export const INPUT_WORLD = 'orvane-input';

/**
 * Follows which world is which. Only the window's own frame and the frame right below it count, and only
 * while they show what belongs there; a frame inside the page never does.
 */
export function followWorlds(tab: Tab): ScriptWorlds {
  const worlds = { ...NONE };
  let pageFrame: string | null = null;
  tab.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
    if (parentFrameId === tab.id) pageFrame = frameId;
  });
  tab.on('Runtime.executionContextCreated', ({ context: { id, name, origin, auxData } }) => {
    const { isDefault, frameId } = auxData;
    if (frameId === tab.id && origin === WINDOW_ORIGIN && isDefault) worlds.window = id;
    if (frameId !== pageFrame || origin !== PAGE_ORIGIN) return;
    if (isDefault) worlds.page = id;
    if (name === INPUT_WORLD) worlds.pageInput = id;
  });
  tab.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    for (const place of Object.keys(NONE) as (keyof ScriptWorlds)[])
      if (worlds[place] === executionContextId) worlds[place] = null;
  });
  tab.on('Runtime.executionContextsCleared', () => void Object.assign(worlds, NONE));
  return worlds;
}
