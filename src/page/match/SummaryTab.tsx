// What a match was made of: its draft, both teams' builds, the week's rotation, and what the capture saw.
import type { MatchDetailView, RotationEntryView } from '@orvane/shared';
import { formatWhen } from '../kit/formatters.ts';
import { Facts, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { gameText, term } from '../kit/terms.ts';
import { UnitBadge } from '../kit/units.tsx';
import { Builds } from './Builds.tsx';
import { captureFacts } from './capture-facts.tsx';
import { DraftBoard } from './draft/DraftBoard.tsx';
import './SummaryTab.css';

/**
 * Lays out the summary of a match in four sections, all fed from the same `detail`. Draft, builds
 * and capture facts are handed to other modules, while the rotation is worded here. Rotation tells
 * a list that is absent from one that is empty, and BanList draws the entries of a filled one.
 */
export function SummaryTab({ detail }: { detail: MatchDetailView }) {
  return (
    <>
      <Section title={<span {...gameText('SI_DRAFT')}>{term('SI_DRAFT')}</span>}>
        <DraftBoard match={detail} />
      </Section>
      <Section title={t('common.builds')}>
        <Builds detail={detail} />
      </Section>
      <Section title={t('match.section.rotation')}>
        <Rotation rotation={detail.rotation} />
      </Section>
      <Section title={t('common.screen.capture')}>
        <Facts rows={captureFacts(detail)} columns={2} />
      </Section>
    </>
  );
}

/**
 * Null entries mean there is no list, which gets a sentence of its own, with the week if that is
 * known. An empty array is a list without units and still gets the table of facts.
 */
function Rotation({ rotation: { weekOf, entries } }: Pick<MatchDetailView, 'rotation'>) {
  if (entries === null)
    return (
      <p className="mute">
        {weekOf === null
          ? t('match.rotation.none')
          : t('match.rotation.noneInWeek', { week: formatWhen(weekOf) })}
      </p>
    );
  // The week can be unknown although the list is there, so the two are checked separately.
  const week = weekOf === null ? t('match.rotation.weekUnknown') : formatWhen(weekOf);
  const list = entries.length === 0 ? t('match.rotation.emptyList') : <BanList entries={entries} />;
  return (
    <Facts
      rows={[
        [t('match.rotation.weekOf'), week],
        [t('match.rotation.banList'), list],
      ]}
    />
  );
}

/**
 * The `gameId` of an entry serves both as its key and as the template id of its badge, so it has
 * to be unique within the list. No side is passed, which leaves the badge without a side's mark.
 */
function BanList({ entries }: { entries: readonly RotationEntryView[] }) {
  return (
    <ul className="rotation">
      {entries.map(({ gameId, level, name, portrait }) => (
        <li key={gameId}>
          <UnitBadge
            unit={{ templateId: gameId, name, portrait }}
            note={t('match.rotation.stacks', { n: level })}
          />
        </li>
      ))}
    </ul>
  );
}
