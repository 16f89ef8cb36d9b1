// Facts from the main process that several screens need. They are loaded once and updated by events.
import type { AppInfo, CaptureStatus, CatalogArt, DriftStatus } from '@orvane/shared';
import { useCallback, useEffect, useState } from 'react';
import { NO_ART } from './kit/art.ts';
import { errorLine, orvane, useIpcEvent } from './kit/requests.ts';

export interface SharedFacts {
  info: AppInfo | null;
  art: CatalogArt;
  capture: CaptureStatus | null;
  drift: DriftStatus | null;
  cosmoSection: boolean;
  /** Called with what was just saved: `cosmo:changed` alone would have the rail wait for another request. */
  setCosmoSection(on: boolean): void;
}

/** Makes the error handler for a request at startup. */
function startupFailed(what: string): (cause: unknown) => void {
  return (cause) => console.error(`renderer: ${what} failed at startup: ${errorLine(cause)}`);
}

export function useSharedFacts(cosmoSectionAtFirst: boolean): SharedFacts {
  const [info, setInfo] = useState<AppInfo | null>(null);
  const [art, setArt] = useState<CatalogArt>(NO_ART);
  // These two also come by events. An event is newer than the answer to the first request, which then does not count.
  const [capture, setCapture] = useState<CaptureStatus | null>(null);
  const [drift, setDrift] = useState<DriftStatus | null>(null);
  const [cosmoSection, setCosmoSection] = useState(cosmoSectionAtFirst);
  const askCosmoSection = useCallback(() => {
    orvane()
      .cosmo.settings.get()
      .then(({ sectionEnabled }) => setCosmoSection(sectionEnabled))
      .catch(() => undefined); // The section stays as it is.
  }, []);

  useEffect(() => {
    const bridge = orvane();
    bridge.app.info().then(setInfo).catch(startupFailed('app.info'));
    bridge.catalog
      .info()
      .then(({ art }) => setArt(art))
      .catch(startupFailed('catalog.info'));
    bridge.capture
      .status()
      .then((answer) => setCapture((known) => known ?? answer))
      .catch(startupFailed('capture.status'));
    bridge.diagnostics
      .get()
      .then(({ drift }) => setDrift((known) => known ?? drift))
      .catch(startupFailed('diagnostics.get'));
    // Asked again: `boot.tsx` has asked, but does not wait for the answer, and the setting may have changed since.
    askCosmoSection();
  }, [askCosmoSection]);

  useIpcEvent('capture:status', setCapture);
  useIpcEvent('drift', setDrift);
  useIpcEvent('cosmo:changed', askCosmoSection);

  return { info, art, capture, drift, cosmoSection, setCosmoSection };
}
