// How players build each Champion, counted over all stored matches.
import type { BuildsReport } from '@orvane/shared';
import { useState } from 'react';
import { Bar } from '../kit/bars.tsx';
import { Button } from '../kit/controls.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { Notice } from '../kit/layout.tsx';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { Caption, countColumn, unitColumn } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { BuildCardView } from './BuildCard.tsx';
import { buildGateSentence, buildsSentence, fuseSentence } from './words.ts';
import './BuildsSection.css';

/**
 * Loads the builds report, shows it as a table and lets the player open a card below each row that
 * has one. `BuildsSection` asks for the report and asks again on `matches:changed`. `BuildsBlock`
 * keeps the set of open cards; the table and its buttons only read it, and report a click back
 * through `onToggle`. The set holds template ids and not rows, so it still fits when a new report
 * replaces the old one while the block stays mounted.
 */
type Champion = BuildsReport['champions'][number];

interface BuildsSectionProps {
  /** Shows a note that the builds count every week, whichever week the screen shows. */
  everyWeek?: boolean;
}

/**
 * The error and the table are tested separately: if there is both an error and a report, the
 * notice stands above the table. The waiting text is only for when there is neither.
 */
export function BuildsSection({ everyWeek = false }: BuildsSectionProps) {
  const { data, error, reload } = useAsync(() => orvane().builds.get(), 'builds');
  useIpcEvent('matches:changed', reload);
  return (
    <div className="builds-section" data-section="builds">
      {everyWeek && (
        <p className="small dim" data-note="builds-every-week">
          {t('builds.section.everyWeek')}
        </p>
      )}
      {error !== null && <Notice tone="error">{t('builds.section.error', { error })}</Notice>}
      {data === null && error === null && <p className="dim">{t('builds.section.folding')}</p>}
      {data !== null && <BuildsBlock report={data} />}
    </div>
  );
}

function BuildsBlock({ report }: { report: BuildsReport }) {
  /** The Champions whose cards are open, by template id. */
  const [open, setOpen] = useState<ReadonlySet<number>>(new Set());
  const toggle = (id: number) =>
    setOpen((all) => {
      // Changes a copy. React compares state by identity, so changing `all` itself and returning
      // it would not draw the table again.
      const next = new Set(all);
      // `delete` tells whether the id was there. With 7 open, a click on 7 removes it and nothing
      // is added; the next click finds nothing to remove and adds it.
      if (!next.delete(id)) next.add(id);
      return next;
    });
  const { champions, gates, invariants } = report;
  // Counts the Champions below the gate. If that is all of them, the note uses another message.
  // With no Champions this is 0, and there is no note.
  const below = champions.filter(({ status }) => status === 'below').length;
  return (
    <>
      <Caption>{buildsSentence(report)}</Caption>
      {invariants.fuse && <Notice tone="warn">{fuseSentence(report)}</Notice>}
      <BuildsTable report={report} open={open} onToggle={toggle} />
      {below > 0 && (
        <p className="small dim" data-below-gate="">
          {t(below === champions.length ? 'builds.below.all' : 'builds.below.some', {
            n: below,
            thin: gates.thinMinN,
          })}
        </p>
      )}
    </>
  );
}

interface BuildsTableProps {
  report: BuildsReport;
  open: ReadonlySet<number>;
  onToggle(templateId: number): void;
}

function BuildsTable({ report, open, onToggle }: BuildsTableProps) {
  const { champions, gates, denominators } = report;
  // The longest bar belongs to the Champion with the most players. Starting at 1 keeps the
  // divisions below from dividing by 0. With a maximum of 40, a Champion with 10 players, 5 of
  // them `top`, gets `whole` 0.25 and `value` 0.125.
  const most = champions.reduce((count, { players }) => Math.max(count, players), 1);
  // An id can stay in `open` after a new report no longer has a card for that Champion. Testing
  // the card as well keeps that row closed, and is what allows `champion.card!` below.
  const shown = ({ card, unit }: Champion) => card !== null && open.has(unit.templateId);
  const columns: TableColumn<Champion>[] = [
    unitColumn(t('builds.col.champion'), ({ unit }) => unit),
    {
      key: 'players',
      label: t('builds.col.players'),
      cell: ({ players, top }) => (
        <span className="players">
          <Bar value={top / most} whole={players / most} />
          {formatInteger(players)}
        </span>
      ),
    },
    {
      ...countColumn('top', t('builds.col.top'), ({ top }) => top),
      help: t('builds.col.top.tip', { rating: String(gates.topMinRating) }),
    },
    {
      key: 'card',
      label: t('builds.col.card'),
      cell: (champion) => (
        <CardToggle champion={champion} gates={gates} shown={shown(champion)} onToggle={onToggle} />
      ),
    },
  ];
  // The row with the card spans every column, so `colSpan` follows the list of columns. An empty
  // table gives one of two reasons: no rows were counted at all, or there were some but none led
  // to a Champion.
  return (
    <ColumnTable
      name="builds"
      columns={columns}
      rows={champions}
      rowKey={({ unit }) => unit.templateId}
      rowProps={(champion) => ({
        'data-unit': champion.unit.templateId,
        'data-status': champion.status,
        // `data-thin` dims a row. It is for Champions without a card: those with the status `thin` do have one.
        'data-thin': champion.status === 'below' || undefined,
        'data-opens': champion.card === null ? undefined : '',
        'data-open': shown(champion) || undefined,
      })}
      below={(champion) =>
        shown(champion) && (
          <tr key={cardId(champion)} id={cardId(champion)}>
            <td colSpan={columns.length}>
              <BuildCardView card={champion.card!} players={champion.players} gates={gates} />
            </td>
          </tr>
        )
      }
      none={t(denominators.rows === 0 ? 'builds.table.noUnits' : 'builds.table.allDropped')}
    />
  );
}

/**
 * Used for the id of the opened row and for the button's `aria-controls`, which must match.
 */
const cardId = ({ unit }: Champion) => `build-card-${unit.templateId}`;

interface CardToggleProps {
  champion: Champion;
  gates: BuildsReport['gates'];
  shown: boolean;
  onToggle(templateId: number): void;
}

/**
 * The gate sentence is shown either way: as plain text when there is no card to open, otherwise
 * inside the button's label. `aria-controls` is set only while the card is shown, as the row it
 * points to doesn't exist before that.
 */
function CardToggle({ champion, gates, shown, onToggle }: CardToggleProps) {
  const gate = buildGateSentence(champion, gates);
  if (champion.card === null) return <span className="dim">{gate}</span>;
  return (
    <Button
      look="row"
      className="opens"
      aria-expanded={shown}
      aria-controls={shown ? cardId(champion) : undefined}
      onClick={() => onToggle(champion.unit.templateId)}
    >
      {t(shown ? 'builds.card.hide' : 'builds.card.show', { gate })}
    </Button>
  );
}
