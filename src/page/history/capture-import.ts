// The import of a capture file, which goes on while the player looks at other screens.
import { useEffect, useRef, useState } from 'react';
import { t } from '../kit/messages.tsx';
import { errorMessage, orvane } from '../kit/requests.ts';
import { useAction } from '../kit/use-action.ts';
import { type ImportNotice, type ImportOutcome, importOutcome } from './import-outcome.ts';

export interface CaptureImport {
  running: boolean;
  /** What the last import has to tell. It is gone once the player leaves the screen. */
  notice: ImportNotice | null;
  start(): void;
}

/** `isShown`: the player sees the History screen. `isKept`: it is alive, perhaps behind a match. */
export function useCaptureImport(
  { isShown, isKept }: { isShown: boolean; isKept: boolean },
  toast: (text: string) => void,
): CaptureImport {
  const { busy: running, run } = useAction();
  const [notice, setNotice] = useState<ImportNotice | null>(null);
  const isSeen = useRef(isShown);
  useEffect(() => {
    isSeen.current = isShown;
    if (!isKept) setNotice(null);
  }, [isShown, isKept]);
  const start = () =>
    run(async () => {
      setNotice(null);
      const outcome = await orvane().import.pcapng().then(importOutcome, failedOutcome);
      setNotice(outcome.notice);
      if (outcome.toast !== null) toast(outcome.toast);
      // The notice is only on the History screen. On other screens a toast tells its title.
      if (outcome.notice !== null && !isSeen.current) toast(outcome.notice.title);
    });
  return { running, notice, start };
}

function failedOutcome(cause: unknown): ImportOutcome {
  const title = t('history.import.failed', { reason: errorMessage(cause) });
  return { toast: null, notice: { tone: 'error', title, details: [] } };
}
