// The battle tab: asks for a fight, says why it cannot be shown, or shows it.
import type { BattleLogResult } from '@orvane/shared';
import type { ReactNode } from 'react';
import { Notice } from '../kit/layout.tsx';
import { codedNode, t } from '../kit/messages.tsx';
import { useAsync } from '../kit/requests.ts';
import { BattleLog } from './BattleLog.tsx';

interface BattleLogPanelProps {
  load(): Promise<BattleLogResult>;
  /** The fight is read again whenever this changes. */
  cacheKey: string;
  /** Wraps the fight alone in the screen's error boundary, so that "Try again" need not load the fight again. */
  boundary(fight: ReactNode): ReactNode;
}

export function BattleLogPanel({ load, cacheKey, boundary }: BattleLogPanelProps) {
  const { data, error } = useAsync(load, cacheKey);
  if (error !== null) return <Notice tone="error">{t('match.battle.loadFailed', { error })}</Notice>;
  if (data === null) return <p className="mute">{t('match.battle.reading')}</p>;
  const { log, unavailable } = data;
  if (log !== null) return boundary(<BattleLog log={log} />);
  return (
    <Notice tone="info">
      {unavailable === null ? t('match.battle.unavailable') : codedNode(unavailable)}
    </Notice>
  );
}
