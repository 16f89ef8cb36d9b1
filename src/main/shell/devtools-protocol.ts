// The commands and events of the browser's DevTools protocol that the shell uses, with the fields it reads.

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

interface WindowBounds {
  windowState: WindowState;
}

export interface RemoteObject {
  value?: unknown;
  description?: string;
  objectId?: string;
}

interface ExceptionDetails {
  text: string;
  url?: string;
  lineNumber: number;
  exception?: RemoteObject;
}

export interface Evaluated {
  result: RemoteObject;
  exceptionDetails?: ExceptionDetails;
}

interface EvaluateOptions {
  awaitPromise?: boolean;
  returnByValue?: boolean;
  userGesture?: boolean;
}

export interface MouseEventParams {
  type: 'mouseMoved' | 'mousePressed' | 'mouseReleased' | 'mouseWheel';
  x: number;
  y: number;
  button?: 'left' | 'right';
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
  modifiers?: number;
}

interface KeyEventParams {
  type: 'keyDown' | 'rawKeyDown' | 'keyUp';
  key?: string;
  code?: string;
  text?: string;
  windowsVirtualKeyCode?: number;
  modifiers?: number;
  commands?: readonly string[];
}

type Done = Record<string, never>;

/** Each command with its parameters and its answer. */
export interface Commands {
  'Browser.getVersion': [Done, { product: string }];
  'Browser.close': [Done, Done];
  'Browser.getWindowForTarget': [{ targetId: string }, { windowId: number; bounds: WindowBounds }];
  'Browser.setWindowBounds': [{ windowId: number; bounds: WindowBounds }, Done];
  'Target.getTargets': [Done, { targetInfos: TargetInfo[] }];
  'Target.setDiscoverTargets': [{ discover: boolean }, Done];
  'Target.attachToTarget': [{ targetId: string; flatten: true }, { sessionId: string }];
  'Target.closeTarget': [{ targetId: string }, Done];
  'Target.openDevTools': [{ targetId: string }, Done];
  'Fetch.enable': [{ patterns: { urlPattern: string }[] }, Done];
  'Fetch.fulfillRequest': [
    {
      requestId: string;
      responseCode: number;
      responseHeaders?: { name: string; value: string }[];
      body?: string;
    },
    Done,
  ];
  'Fetch.failRequest': [{ requestId: string; errorReason: 'BlockedByClient' | 'Failed' }, Done];
  'Page.enable': [Done, Done];
  'Page.navigate': [{ url: string }, Done];
  'Page.resetNavigationHistory': [Done, Done];
  'Page.bringToFront': [Done, Done];
  'Page.addScriptToEvaluateOnNewDocument': [{ source: string; worldName?: string }, Done];
  'Page.captureScreenshot': [
    { format: 'png'; clip: { x: number; y: number; width: number; height: number; scale: number } },
    { data: string },
  ];
  'Runtime.enable': [Done, Done];
  'Runtime.addBinding': [{ name: string }, Done];
  /** Runs in the window's own document unless a context is named. */
  'Runtime.evaluate': [{ expression: string; contextId?: number } & EvaluateOptions, Evaluated];
  'Runtime.callFunctionOn': [
    {
      functionDeclaration: string;
      executionContextId: number;
      arguments: { value: unknown }[];
    } & EvaluateOptions,
    Evaluated,
  ];
  'Log.enable': [Done, Done];
  'DOM.getFileInfo': [{ objectId: string }, { path: string }];
  'Input.dispatchMouseEvent': [MouseEventParams, Done];
  'Input.dispatchKeyEvent': [KeyEventParams, Done];
  'Input.insertText': [{ text: string }, Done];
}

export type CommandName = keyof Commands;

export interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string; method: string };
}

/** Each event with its parameters. */
export interface Events {
  'Target.targetCreated': { targetInfo: TargetInfo };
  'Target.targetDestroyed': { targetId: string };
  'Inspector.targetCrashed': Done;
  'Fetch.requestPaused': PausedRequest;
  'Page.frameAttached': { frameId: string; parentFrameId: string };
  'Page.frameNavigated': { frame: { id: string; parentId?: string; url: string } };
  'Runtime.executionContextCreated': {
    context: { id: number; name: string; origin: string; auxData: { isDefault: boolean; frameId: string } };
  };
  'Runtime.executionContextDestroyed': { executionContextId: number };
  'Runtime.executionContextsCleared': Done;
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number };
  'Runtime.consoleAPICalled': {
    type: string;
    args: RemoteObject[];
    stackTrace?: { callFrames: { url: string; lineNumber: number }[] };
  };
  'Runtime.exceptionThrown': { exceptionDetails: ExceptionDetails };
  'Log.entryAdded': { entry: { level: string; text: string; url?: string; lineNumber?: number } };
}

export type EventName = keyof Events;
