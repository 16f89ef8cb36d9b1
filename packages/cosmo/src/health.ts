// The figures that the settings screen shows of the store.
import type { CosmoContext } from './context.ts';
import type { CosmoOrphanKind, CosmoStoreHealth } from './types.ts';

export function health({ driver }: CosmoContext): CosmoStoreHealth {
  // Aggregates without GROUP BY give one row even for an empty table, so the result is never
  // undefined, and total() gives 0 where sum() would give null. An attempt counts once in
  // checksFailing however many of its checks are false, and a check that is null does not count as
  // failing.
  const attempts = driver
    .prepare<
      Omit<CosmoStoreHealth, 'byStatus' | 'orphans'> & Record<'complete' | 'unfinished' | 'endOnly', number>
    >(
      `SELECT count(*) AS attempts,
         count(*) FILTER (WHERE status = 'complete') AS complete,
         count(*) FILTER (WHERE status = 'unfinished') AS unfinished,
         count(*) FILTER (WHERE status = 'end-only') AS endOnly,
         total(frames) FILTER (WHERE frames_pruned_at IS NULL) AS frames,
         count(frames_pruned_at) AS framesPruned,
         total(truncated) AS truncated,
         total(conflict) AS conflicts,
         total(undecodable_frames) AS undecodableFrames,
         count(*) FILTER (WHERE EXISTS (SELECT 1 FROM json_each(checks) WHERE type = 'false')) AS checksFailing,
         (SELECT count(*) FROM cosmo_info) AS infos
       FROM cosmo_attempts`,
    )
    .get()!;
  // The three counts are taken out here so that the spread below does not repeat them beside
  // byStatus.
  const { complete, unfinished, endOnly, ...figures } = attempts;
  // GROUP BY gives no row for a kind without orphans, so each kind starts at 0.
  const orphans: Record<CosmoOrphanKind, number> = {
    refused: 0,
    'tag-mismatch': 0,
    superseded: 0,
    truncated: 0,
    conflict: 0,
  };
  const kinds = driver
    .prepare<{ kind: CosmoOrphanKind; count: number }>(
      'SELECT kind, count(*) AS count FROM cosmo_orphans GROUP BY kind',
    )
    .all();
  for (const { kind, count } of kinds) orphans[kind] = count;
  return {
    ...figures,
    byStatus: { complete, unfinished, 'end-only': endOnly },
    orphans,
  };
}
