// How players build each Champion, counted over all stored matches.
import { type BuildsReport, mark } from '@orvane/shared';
import { Fragment, useState } from 'react';
import { Caption, CountCell, FigureCell, NoRows, UnitCell } from '../kit/cells.tsx';
import { Button } from '../kit/controls.tsx';
import { Bar } from '../kit/figures.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { Notice } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { Table } from '../kit/Table.tsx';
import { tipProps } from '../kit/tips.ts';
import { BuildCardView } from './BuildCard.tsx';
import { buildGateSentence, buildsSentence, fuseSentence } from './words.ts';
import './BuildsSection.css';

type Champion = BuildsReport['champions'][number];

export interface BuildsSectionProps {
  /** Says that a week chosen elsewhere changes nothing here. */
  everyWeek?: boolean;
}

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

export interface BuildsBlockProps {
  report: BuildsReport;
  /** The Champions whose cards are open at first, by template id. */
  initialOpen?: readonly number[];
}

export function BuildsBlock({ report, initialOpen = [] }: BuildsBlockProps) {
  const [open, setOpen] = useState<ReadonlySet<number>>(() => new Set(initialOpen));
  const toggle = (id: number) =>
    setOpen((all) => {
      const next = new Set(all);
      if (!next.delete(id)) next.add(id);
      return next;
    });
  const { champions, gates, invariants } = report;
  const below = champions.filter(({ status }) => status === 'below').length;
  return (
    <>
      <Caption>{buildsSentence(report)}</Caption>
      {invariants.fuse && <Notice tone="warn">{fuseSentence(report)}</Notice>}
      <BuildsTable report={report} open={open} onToggle={toggle} />
      {below > 0 && (
        <p className="small dim" {...mark('belowGate')}>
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

export function BuildsTable({ report, open, onToggle }: BuildsTableProps) {
  const { champions, gates, denominators } = report;
  if (champions.length === 0)
    return <NoRows>{t(denominators.rows === 0 ? 'builds.table.noUnits' : 'builds.table.allDropped')}</NoRows>;
  const top = t('builds.col.top');
  const topTip = t('builds.col.top.tip', { rating: String(gates.topMinRating) });
  const most = champions.reduce((count, { players }) => Math.max(count, players), 1);
  return (
    <Table name="builds">
      <thead>
        <tr>
          <th scope="col">{t('builds.col.champion')}</th>
          <th scope="col" className="num">
            {t('builds.col.players')}
          </th>
          <th scope="col" className="num">
            <span {...tipProps({ title: top, body: topTip })}>{top}</span>
          </th>
          <th scope="col" className="num">
            {t('builds.col.card')}
          </th>
        </tr>
      </thead>
      <tbody>
        {champions.map((champion) => (
          <BuildChampionRows
            key={champion.unit.templateId}
            champion={champion}
            gates={gates}
            most={most}
            shown={champion.card !== null && open.has(champion.unit.templateId)}
            onToggle={onToggle}
          />
        ))}
      </tbody>
    </Table>
  );
}

interface BuildChampionRowsProps extends Pick<BuildsTableProps, 'onToggle'> {
  champion: Champion;
  gates: BuildsReport['gates'];
  /** The players behind the most played Champion, as the scale of all bars. */
  most: number;
  shown: boolean;
}

export function BuildChampionRows({ champion, gates, most, shown, onToggle }: BuildChampionRowsProps) {
  const { unit, players, top, status, card } = champion;
  const id = unit.templateId;
  const gate = buildGateSentence(champion, gates);
  return (
    <Fragment>
      <tr
        data-unit={id}
        data-status={status}
        data-thin={status === 'below' || undefined}
        data-open={shown || undefined}
      >
        <td>
          <UnitCell unit={unit} />
        </td>
        <td className="num">
          <span className="players">
            <Bar value={top / most} whole={players / most} />
            {formatInteger(players)}
          </span>
        </td>
        <CountCell value={top} />
        <FigureCell>
          {card === null ? (
            <span className="dim">{gate}</span>
          ) : (
            <Button
              look="text"
              aria-expanded={shown}
              aria-controls={shown ? `build-card-${id}` : undefined}
              onClick={() => onToggle(id)}
            >
              {t(shown ? 'builds.card.hide' : 'builds.card.show', { gate })}
            </Button>
          )}
        </FigureCell>
      </tr>
      {shown && card !== null && (
        <tr id={`build-card-${id}`} className="builds__card">
          <td colSpan={4}>
            <BuildCardView card={card} players={players} gates={gates} />
          </td>
        </tr>
      )}
    </Fragment>
  );
}
