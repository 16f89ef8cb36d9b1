// Says under the result why a match is held, unfinished or not counted.
import type { MatchDetailView } from '@orvane/shared';
import { Notice } from '../kit/layout.tsx';
import { heldNotice, holdInfoAt, holdText } from './hold-words.ts';

/**
 * Turns what heldNotice says about a match into a warning, or draws nothing when it returns null,
 * even if the match has holds. Below the sentence comes one line for each hold. Each position in
 * `holds` also selects that hold's details through holdInfoAt, so filtering or sorting the list
 * first would pair holds with the wrong details.
 */
export function HeldNotice({ detail }: { detail: MatchDetailView }) {
  const { holds, selfTeam } = detail;
  const sentence = heldNotice(detail);
  if (sentence === null) return null;
  return (
    <Notice tone="warn">
      <p>{sentence}</p>
      {holds.length > 0 && (
        <ul className="match__holds mute">
          {holds.map((hold, at) => (
            <li key={hold}>{holdText(hold, holdInfoAt(detail, at), selfTeam)}</li>
          ))}
        </ul>
      )}
    </Notice>
  );
}
