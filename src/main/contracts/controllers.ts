// Updates, game data packs and uploads as the rest of the application knows them, and what stands in their
// place in a run that has none of them.
import {
  type CatalogPackStatus,
  type CodedMessage,
  coded,
  type UpdaterStatus,
  type UploadStatus,
} from '@orvane/shared';

interface Controller<Status> {
  status(): Status;
  /** Calls the listener with every new status, until the returned function is called. */
  subscribe(listener: (status: Status) => void): () => void;
  dispose(): void;
}

export interface UpdaterController extends Controller<UpdaterStatus> {
  /** Answers once the check has ended. At launch, a version that it finds is downloaded without asking. */
  check(trigger: 'manual' | 'launch'): Promise<UpdaterStatus>;
  download(): Promise<UpdaterStatus>;
  install(): Promise<UpdaterStatus>;
  /** Starts the installer of a downloaded version, if there is one: the last thing that the application does. */
  installOnQuit(): void;
}

export interface CatalogPackController extends Controller<CatalogPackStatus> {
  check(): Promise<CatalogPackStatus>;
}

export interface UploadController extends Controller<UploadStatus> {
  /** Starts a run that the player asks for; other runs start by themselves. A call during a run joins it. */
  run(trigger: 'manual'): Promise<UploadStatus>;
  /** Sharing was turned on or off. */
  sharingChanged(on: boolean): Promise<void>;
  start(): void;
  stop(): Promise<void>;
}

const INERT = { subscribe: () => () => {}, dispose: () => {} };

export function disabledUpdater(reason: CodedMessage, currentVersion: string): UpdaterController {
  const status: UpdaterStatus = {
    state: 'disabled',
    reason,
    feedUrl: null,
    feedSource: null,
    buildFeedUrl: null,
    currentVersion,
    available: null,
    progress: null,
    lastCheckedAt: null,
    error: null,
  };
  const answer = async () => status;
  return {
    ...INERT,
    status: () => status,
    check: answer,
    download: answer,
    install: answer,
    installOnQuit: () => {},
  };
}

export function unavailablePacks(
  inUse: CatalogPackStatus['inUse'],
  message: CodedMessage = coded('pack.unavailable.run'),
): CatalogPackController {
  const status: CatalogPackStatus = {
    state: 'unavailable',
    inUse,
    installed: null,
    message,
    lastCheckedAt: null,
  };
  return { ...INERT, status: () => status, check: async () => status };
}

export function unavailableUpload(message: CodedMessage = coded('upload.unavailable')): UploadController {
  const status: UploadStatus = {
    state: 'unavailable',
    sharing: false,
    queued: null,
    sent: { bundles: 0, matches: 0 },
    lastUploadedAt: null,
    staged: 0,
    progress: null,
    refused: 0,
    message,
  };
  return {
    ...INERT,
    status: () => status,
    run: async () => status,
    sharingChanged: async () => {},
    start: () => {},
    stop: async () => {},
  };
}
