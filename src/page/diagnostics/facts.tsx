// The facts of the Diagnostics screen, section by section: each a label and what is known of it.
import {
  buildLine,
  type CatalogInfo,
  type DiagnosticsSnapshot,
  type EvidenceUsage,
  type UpdaterStatus,
} from '@orvane/shared';
import { formatBytes, formatInteger, formatWhen } from '../kit/formatters.ts';
import { updaterWord } from '../kit/labels.ts';
import type { FactsProps } from '../kit/layout.tsx';
import { codedNode, englishNode, t } from '../kit/messages.tsx';

/**
 * Taken from the props of `Facts`, so a change to the shape of its rows shows up as a type error
 * in the builders here.
 */
type Rows = FactsProps['rows'];

/**
 * For values that are read letter by letter, such as the data folder or an address.
 */
const code = (text: string) => <code>{englishNode(text)}</code>;
/** The browser's name and version are empty when the page is not in Orvane's own window, as in tests. */
const versionText = (version: string) => (version === '' ? t('diagnostics.unknown') : englishNode(version));

/**
 * Only shell and engine go through `versionText`, as these two can be empty. The runtime's version
 * is shown as it comes.
 */
export function buildFacts(snapshot: DiagnosticsSnapshot): Rows {
  const { versions, platform, arch, schemaVersion, dataDir } = snapshot;
  return [
    [t('diagnostics.build.app'), snapshot.appVersion],
    [t('diagnostics.build.stamp'), englishNode(buildLine(snapshot.build))],
    [t('diagnostics.build.shell'), versionText(versions.shell)],
    [t('diagnostics.build.runtime'), englishNode(versions.runtime)],
    [t('diagnostics.build.engine'), versionText(versions.engine)],
    [t('diagnostics.build.platform'), englishNode(`${platform} ${arch}`)],
    [t('common.schema'), englishNode(schemaVersion)],
    [t('diagnostics.build.dataDir'), code(dataDir)],
  ];
}

/**
 * Called only when the catalog is present; the screen has a sentence of its own for the other
 * case. Within a present catalog, build, patch date, icons and ripper can each still be null.
 */
export function catalogFacts(catalog: CatalogInfo): Rows {
  const { build, patchDate, locale, files, icons, ripper, iconBaseUrl } = catalog;
  // Stands in for build and patch date separately, so a known build is still shown beside an
  // unknown date.
  const unknown = t('diagnostics.unknown');
  // One line for all files: `cards` with 120 entries and `sets` with 8 become "cards 120, sets 8".
  // Without files it is an empty string.
  const contents = files.map(({ name, entries }) => `${name} ${entries}`).join(', ');
  return [
    [
      t('diagnostics.catalog.gameBuild'),
      t('diagnostics.catalog.buildPatch', { build: build ?? unknown, patch: patchDate ?? unknown }),
    ],
    [t('diagnostics.catalog.locale'), englishNode(locale)],
    [t('diagnostics.catalog.files'), englishNode(contents)],
    [t('diagnostics.catalog.icons'), iconsText(icons)],
    [t('diagnostics.catalog.iconBase'), code(iconBaseUrl)],
    [t('diagnostics.catalog.ripper'), ripper === null ? unknown : ripperText(ripper)],
  ];
}

/**
 * Null means that there are no icon figures at all and is told as "none". A count of 0 is a known
 * figure and is shown with its size and budget.
 */
function iconsText(icons: CatalogInfo['icons']): string {
  if (icons === null) return t('diagnostics.none');
  return t('diagnostics.catalog.iconFiles', {
    n: icons.fileCount,
    size: formatBytes(icons.totalBytes),
    budget: formatBytes(icons.budgetBytes),
  });
}

/** The state of the tools that took the catalog out of the game's files. */
function ripperText({ head, bridgesDirty }: NonNullable<CatalogInfo['ripper']>) {
  // `head` and `bridgesDirty` are independent, which makes four cases. Without a head there is
  // nothing to put into the text, so these two have messages of their own.
  if (head === null)
    return t(bridgesDirty ? 'diagnostics.catalog.noHeadDirty' : 'diagnostics.catalog.noHead');
  // With a head and clean bridges the head alone is enough, and no message is wrapped around it.
  return bridgesDirty ? t('diagnostics.catalog.headDirty', { head }) : englishNode(head);
}

/**
 * Null has a different meaning in each field: no feed, never checked, nothing available, no error.
 * Each therefore gets its own words or, for the error, no row.
 */
export function updateFacts(updater: UpdaterStatus): Rows {
  const { reason, state, feedUrl, feedSource, lastCheckedAt, available, error } = updater;
  // The source is only told together with an address. If the address is known and its source is
  // not, the word `unknown` goes into the message.
  const feed =
    feedUrl === null ? (
      t('diagnostics.none')
    ) : (
      <code>{t('diagnostics.updates.feedFrom', { url: feedUrl, source: feedSource ?? 'unknown' })}</code>
    );
  // A reason replaces the word for the state, as it says more. For the available version,
  // `lastCheckedAt` decides what a missing one means: "not checked" before the first check,
  // "nothing newer" after it.
  return [
    [t('diagnostics.updates.state'), reason === null ? updaterWord(state) : codedNode(reason)],
    [t('diagnostics.updates.feed'), feed],
    [
      t('diagnostics.updates.lastCheck'),
      lastCheckedAt === null ? t('diagnostics.updates.never') : formatWhen(lastCheckedAt),
    ],
    [
      t('diagnostics.updates.available'),
      available?.version ??
        t(lastCheckedAt === null ? 'diagnostics.updates.notChecked' : 'diagnostics.updates.nothingNewer'),
    ],
    ...(error === null ? [] : [[t('diagnostics.updates.error'), codedNode(error)] as const]),
  ];
}

/**
 * The drift figures are those of the snapshot, not the live status that the screen's banner
 * prefers, so the two can differ until the next refresh.
 */
export function storeFacts({ counts, evidence, drift }: DiagnosticsSnapshot): Rows {
  // `unidentifiedMatches` can be undefined, which is shown as "not reported" and kept apart from a
  // true 0.
  const { heldMatches, unidentifiedMatches } = drift;
  return [
    [t('common.col.matches'), formatInteger(counts.matches)],
    [t('diagnostics.store.players'), formatInteger(counts.players)],
    [t('diagnostics.store.orphans'), formatInteger(counts.orphans)],
    ...evidenceFacts(evidence),
    [t('diagnostics.store.held'), formatInteger(heldMatches)],
    [
      t('diagnostics.store.unidentified'),
      unidentifiedMatches === undefined
        ? t('diagnostics.store.notReported')
        : formatInteger(unidentifiedMatches),
    ],
  ];
}

/**
 * Null means that the usage could not be read, which must not look like 0 files. The single row
 * then says so under the usual label.
 */
function evidenceFacts(evidence: EvidenceUsage | null): Rows {
  const slicesLabel = t('diagnostics.store.slices');
  if (evidence === null) return [[slicesLabel, t('diagnostics.store.slicesUnreadable')]];
  const { slices, listed, unnamed, temporary, missing } = evidence;
  const filesText = ({ files, bytes }: EvidenceUsage['slices']) =>
    t('diagnostics.store.files', { n: files, size: formatBytes(bytes) });
  // The row for slices is there even at 0 files. The rows below are added only when they have
  // something to count.
  const rows: [string, string][] = [[slicesLabel, filesText(slices)]];
  // Listed and unnamed files share one row: 2 listed and 1 unnamed give 3 loose files, with their
  // bytes added up as well. The text still names both parts.
  const loose = listed.files + unnamed.files;
  if (loose > 0)
    rows.push([
      t('diagnostics.store.loose'),
      t('diagnostics.store.looseFiles', {
        n: loose,
        size: formatBytes(listed.bytes + unnamed.bytes),
        listed: listed.files,
        unnamed: unnamed.files,
      }),
    ]);
  if (temporary.files > 0) rows.push([t('diagnostics.store.temporary'), filesText(temporary)]);
  // `missing` is a bare count, unlike the others, so it has no size to show.
  if (missing > 0) rows.push([t('diagnostics.store.missing'), formatInteger(missing)]);
  return rows;
}
