// A table with two builds side by side. Differences are bright and marked, and the rest is dimmed.
import type { BuildComparison, SideName } from '@orvane/shared';
import { Table } from '../../../kit/lists/Table.tsx';
import { codedNode, rich, t } from '../../../kit/messages.tsx';
import { comparisonRows } from './groups.tsx';
import type { CompareGroup, CompareRow } from './rows.ts';
import { headline, sourceLabel, subjectLabel } from './words.ts';
import './BuildComparisonView.css';

interface BuildComparisonViewProps {
  comparison: BuildComparison;
  side: SideName;
}

/**
 * There are three outcomes: the build itself could not be read, there is no other build to set
 * beside it, or both are there and the table is drawn. In the first two, a reason that came with
 * the comparison goes before the general sentence.
 */
export function BuildComparisonView({ comparison, side }: BuildComparisonViewProps) {
  const { subject, other, source, owner, unavailable } = comparison;
  // `owner` is always set if `subject` is.
  if (subject === null || owner === undefined)
    return (
      <p className="tone" data-tone="hold">
        {unavailable === null ? t('unit.compare.failed') : codedNode(unavailable)}
      </p>
    );
  // Here the player's pick is known and only its counterpart is missing, so the message is dim and
  // does not have the hold tone used above.
  if (other === null || source === null)
    return <p className="dim">{unavailable === null ? t('unit.compare.noOther') : codedNode(unavailable)}</p>;
  // Computed once for both the headline and the table, so the counts in the sentence match the
  // marked rows.
  const groups = comparisonRows(subject, other);
  return (
    <>
      <p className="dim small">{headline(groups)}</p>
      <Table className="comparison">
        <thead>
          <tr>
            <td />
            <th scope="col">{subjectLabel(comparison, subject, side)}</th>
            <th scope="col">
              {sourceLabel(source, owner)}
              <span className="comparison__match">
                {rich('unit.compare.match', { id: <span data-verbatim="">{source.matchId}</span> })}
              </span>
            </th>
          </tr>
        </thead>
        {groups.map((group) => (
          <Group key={group.key} group={group} />
        ))}
      </Table>
    </>
  );
}

/**
 * Each group is a table body of its own, which lets its title be the header of just these rows.
 * The title spans three columns: the label and the two builds.
 */
function Group({ group: { title, rows } }: { group: CompareGroup }) {
  return (
    <tbody>
      <tr>
        <th scope="rowgroup" colSpan={3} className="comparison__group">
          {title}
        </th>
      </tr>
      {rows.map((row) => (
        <Row key={row.key} row={row} />
      ))}
    </tbody>
  );
}

/**
 * A false flag becomes undefined so that React omits the attribute. It would write a false data
 * attribute as the text "false", which a style rule testing for its presence would still match.
 */
function Row({ row: { label, left, right, differs, unknown } }: { row: CompareRow }) {
  return (
    <tr data-differs={differs || undefined} data-unknown={unknown || undefined}>
      <th scope="row">{label}</th>
      <td>{left}</td>
      <td>{right}</td>
    </tr>
  );
}
