// The one page of the browser that is the window, and the documents in it that the shell listens to.
import type { DevtoolsPipe } from './devtools-pipe.ts';
import type { CommandName, Commands, EventName, Events } from './devtools-protocol.ts';

/** Two addresses that no network knows. The window's document and the page are foreign to each other by them. */
export const WINDOW_ORIGIN = 'https://window.orvane.invalid';
export const PAGE_ORIGIN = 'https://page.orvane.invalid';

export interface Tab {
  id: string;
  call<C extends CommandName>(method: C, params: Commands[C][0]): Promise<Commands[C][1]>;
  on<E extends EventName>(method: E, listener: (params: Events[E]) => void): void;
}

/** Takes hold of the window with which the browser has started. */
export async function attachTab(pipe: DevtoolsPipe): Promise<Tab> {
  const { targetInfos } = await pipe.send('Target.getTargets');
  const target = targetInfos.find((info) => info.type === 'page');
  if (!target) throw new Error('The browser started without a window');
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

/** The script contexts of the window's document and of the page; null while there is none. */
export interface Documents {
  window: number | null;
  page: number | null;
}

/**
 * Follows which context is which. Only the window's own frame and the frame right below it count, and only
 * while they show what belongs there; a frame inside the page never does.
 */
export function followDocuments(tab: Tab): Documents {
  const documents: Documents = { window: null, page: null };
  let pageFrame: string | null = null;
  tab.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
    if (parentFrameId === tab.id) pageFrame = frameId;
  });
  tab.on('Runtime.executionContextCreated', ({ context: { id, origin, auxData } }) => {
    if (!auxData.isDefault) return;
    if (auxData.frameId === tab.id && origin === WINDOW_ORIGIN) documents.window = id;
    if (auxData.frameId === pageFrame && origin === PAGE_ORIGIN) documents.page = id;
  });
  tab.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    if (documents.window === executionContextId) documents.window = null;
    if (documents.page === executionContextId) documents.page = null;
  });
  tab.on('Runtime.executionContextsCleared', () => {
    documents.window = null;
    documents.page = null;
  });
  return documents;
}
