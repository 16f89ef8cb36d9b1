// Stores what the lobby showed: the week's rotation, the player's rating and rank history. What the disk refuses of a
// live capture waits with the matches.
import type { LobbyObservation } from '@orvane/engine';
import type { CodedMessage } from '@orvane/shared';
import type { Store } from '@orvane/store';
import type { Log, LogFields } from '../log/json-lines.ts';
import { knownTrouble, troubleInShort } from '../words/record-trouble.ts';
import type { PipelineContext } from './context.ts';
import type { RunRecord } from './run-record.ts';
import type { WaitingWrite } from './unsaved-matches.ts';

/** What there is to store, and what the log tells of it besides the store's answer. */
interface Find {
  event: string;
  fields: LogFields;
  write(): object;
}

export function recordObservation(
  { log, store, unsaved }: PipelineContext,
  run: RunRecord,
  observation: LobbyObservation,
): void {
  const { kind, at, matchKey, matchId, serverPort, packetId } = observation;
  const common = { source: run.source, kind, at, matchKey, matchId, serverPort, packetId };
  if (kind === 'rating' && !isExactInteger(observation.rating)) {
    log('warn', 'lobby.rating-skipped', { ...common, rating: String(observation.rating) });
    return;
  }
  const find = findOf(store, run.kind === 'live' ? 'live-lobby' : 'import-lobby', observation);
  const write = new ObservationWrite(run, log, { ...find, fields: { ...common, ...find.fields } });
  write.retry();
  if (run.kind === 'live' && !write.isSettled) unsaved.add(write);
}

class ObservationWrite implements WaitingWrite {
  isSettled = false;
  /** The lobby shows the same things again, so nobody is asked to make room for them. */
  readonly isOnlyHere = false;
  reason: CodedMessage | null = null;
  readonly #run: RunRecord;
  readonly #log: Log;
  readonly #find: Find;

  constructor(run: RunRecord, log: Log, find: Find) {
    this.#run = run;
    this.#log = log;
    this.#find = find;
  }

  retry(): void {
    const { event, fields, write } = this.#find;
    this.#run.writes.add({
      write,
      done: (answer) => {
        this.isSettled = true;
        this.#log('info', event, { ...fields, ...answer });
      },
      failed: (error, cause) => {
        if (this.reason === null) this.#log('error', 'lobby.record-failed', { ...fields, error });
        this.reason = troubleInShort(cause);
        // When the store refuses the content itself, another try would not help.
        this.isSettled = knownTrouble(cause) === null;
      },
    });
  }

  /** The log was told when the store first refused. */
  giveUp(): void {}
}

function findOf(store: Store, source: string, seen: LobbyObservation): Find {
  const { kind, at: observedAt, matchId, serverPort } = seen;
  if (kind === 'rotation-list') {
    const entries = seen.entries!.map(({ game_id: gameId, level }) => ({ gameId, level }));
    const rotation = { observedAt, entries, source, matchId, serverPort };
    return {
      event: 'lobby.rotation',
      fields: { entries: entries.length },
      write: () => store.recordRotationObservation(rotation),
    };
  }
  if (kind === 'rating') {
    const rating = Number(seen.rating);
    const sighting = {
      observedAt,
      rating,
      sourcePacket: seen.packetId,
      matchId,
      sequence: seen.sequence,
      lobbyClientPort: seen.flow.dport,
      lobbyServerPort: serverPort,
    };
    return {
      event: 'lobby.rating',
      fields: { rating },
      write: () => store.recordRatingObservation(sighting),
    };
  }
  const entries = (seen.historyEntries ?? []).map(({ capturedAt, matchId: named, raw }) => ({
    uid: null, // The lobby does not tell whose entries these are.
    capturedAt,
    matchId: named,
    raw,
    source,
    capturedMatchId: matchId,
  }));
  return {
    event: 'lobby.rank-history',
    fields: { entriesInAck: seen.entriesInAck },
    write: () => store.recordHistoryEntries(entries),
  };
}

/** An integer that is no possible rating is refused by the store, which the log tells as a failure. */
function isExactInteger(value: unknown): boolean {
  return Number.isSafeInteger(typeof value === 'bigint' ? Number(value) : value);
}
