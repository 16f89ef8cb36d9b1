// Describes a build of Orvane in one English line, for the Diagnostics screen and the copied report.
import type { BuildStamp } from './application.ts';

const SHORT_COMMIT = 7;

export function shortCommit(commit: string): string {
  return commit.slice(0, SHORT_COMMIT);
}

export function buildLine(stamp: BuildStamp | null): string {
  if (stamp === null) return 'not stamped: a run outside a build (tests, or a module loaded on its own)';
  const { commit, dirty, source, run, builtAt } = stamp;
  const code =
    commit === null ? 'commit unknown' : shortCommit(commit) + (dirty ? ' with modified files' : '');
  const place = source === 'local' ? 'local' : run === null ? 'CI' : `CI run ${run.number}`;
  const time = builtAt.replace(/^(\d{4}-\d\d-\d\d)T(\d\d:\d\d).*/, '$1 $2 UTC');
  return `${code}, ${place}, built ${time}`;
}
