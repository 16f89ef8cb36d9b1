// The network adapters and the state of the capture program as the capture screen shows them.
import { type CaptureInterface, type CapturePreflight, CodedError } from '@orvane/shared';
import { shownName } from '../capture/adapters.ts';
import { adviceCoded, captureCoded, captureText } from '../capture/errors.ts';
import { installSentence } from '../capture/preflight.ts';
import { findDefaultRouteInterface, orderCandidates } from '../capture/select.ts';
import type { CaptureFactory } from '../capture/types.ts';
import { english } from '../words/words.ts';

export async function captureInterfaces(
  factory: CaptureFactory,
  platform: NodeJS.Platform = process.platform,
): Promise<CaptureInterface[]> {
  const found = await factory.discover();
  if (found === null) throw new CodedError(adviceCoded(installSentence(platform)));
  const [listed, hint] = await Promise.all([
    factory.listInterfaces(found.path).catch(refuseInWords),
    factory.defaultRouteHint(),
  ]);
  // The capture program also lists its tools for other sources, which see nothing of this computer's network.
  const adapters = listed.filter(({ kind }) => kind !== 'extcap');
  const defaultRoute = findDefaultRouteInterface(adapters, hint);
  const [suggested] = orderCandidates(adapters, hint);
  return adapters.map((adapter) => ({
    id: adapter.name,
    name: shownName(adapter, platform),
    // On Windows, the description is already shown as the name.
    description: platform === 'win32' ? null : adapter.description,
    isDefaultRoute: adapter === defaultRoute,
    suggested: adapter === suggested,
  }));
}

function refuseInWords(error: unknown): never {
  const words = captureText(error);
  if (typeof words === 'string') throw error;
  throw new CodedError(captureCoded(words), { cause: error });
}

export async function capturePreflight(factory: CaptureFactory): Promise<CapturePreflight> {
  const { ok, checks, dumpcap } = await factory.preflight();
  return {
    ok,
    checks: checks.map(({ id, ok, detail, message, advice }) => ({
      id,
      // The page has its own words for each id. The label is for people who read the raw answer.
      label: english(`capture.preflight.${id}`),
      ok,
      // A check has a message without an advice when capture is off in this run. The message says so, the detail does
      // not.
      detail: advice === null ? (message ?? detail) : detail,
      advice: advice && adviceCoded(advice),
    })),
    dumpcap: { path: dumpcap.path, version: dumpcap.version },
    checkedAt: new Date().toISOString(),
  };
}
