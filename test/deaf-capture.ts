// The real capture program for a pipeline under test. It ignores traffic that other tests play, and restarts quickly.
import { createCaptureFactory } from '../src/main/capture/factory.ts';
import { DumpcapSupervisor } from '../src/main/capture/supervisor.ts';
import { PLAYED_HERE } from '../tools/traffic/live.ts';

export const captureFactory = createCaptureFactory({
  createSupervisor: (spec) =>
    new DumpcapSupervisor({ ...spec, captureFilter: PLAYED_HERE, restart: { initialDelayMs: 20 } }),
});
