// Decides whether this run of the application uploads at all, and to where.
import { type CodedMessage, coded, INTAKE_ORIGIN } from '@orvane/shared';
import type { Store } from '@orvane/store';
import { type UploadController, unavailableUpload } from '../contracts/controllers.ts';
import type { DataSource } from '../contracts/data-source.ts';
import type { LaunchOptions } from '../contracts/launch-options.ts';
import { localServer } from '../shell/served-address.ts';
import type { ShareContext } from './context.ts';
import { Uploader } from './uploader.ts';

/** Host names that lead nowhere. A build with such an address has no intake service. */
const RESERVED_HOST = /\.(?:example|invalid|test)$/;

export interface UploadHost {
  launch: Pick<LaunchOptions, 'captureAllowed' | 'allowUpload' | 'intake'>;
  packaged: boolean;
  source: Pick<DataSource, 'kind' | 'getSettings' | 'subscribe'>;
  /** Null with sample data. */
  share: ShareContext<Store> | null;
}

export function createUpload(host: UploadHost): UploadController {
  const { share, source } = host;
  const reason = uploadUnavailableReason(host);
  if (reason !== null) return unavailableUpload(reason);
  const origin = intakeOrigin(host);
  if (origin === null || share === null) return unavailableUpload();
  return new Uploader({
    share,
    origin,
    sharing: () => source.getSettings().shareMatches,
    onMatchesStored: (listener) =>
      source.subscribe((event, change) => {
        if (event !== 'matches:changed') return;
        const { reason } = change;
        if (reason === 'imported' || reason === 'updated') listener();
      }),
  });
}

export function uploadUnavailableReason({ launch, packaged, source }: UploadHost): CodedMessage | null {
  if (source.kind !== 'pipeline') return coded('upload.unavailable.fixture');
  if (!launch.captureAllowed) return coded('upload.unavailable.smoke');
  if (!packaged && !launch.allowUpload) return coded('upload.unavailable.development');
  return null;
}

/** Null without an intake service. Only a development build may be pointed to another one, on this computer. */
function intakeOrigin({ launch, packaged }: UploadHost): string | null {
  if (!packaged && launch.intake !== null) return localServer(launch.intake)?.origin ?? null;
  return RESERVED_HOST.test(new URL(INTAKE_ORIGIN).hostname) ? null : INTAKE_ORIGIN;
}
