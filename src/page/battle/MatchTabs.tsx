// The tabs of a match or a boss attempt: the summary, and the fight step by step.
import { t } from '../kit/messages.tsx';
import { Tabs } from '../kit/Tabs.tsx';

const MATCH_TABS = ['summary', 'battle'] as const;
export type MatchTab = (typeof MATCH_TABS)[number];

interface MatchTabsProps {
  tab: MatchTab;
  onSelect(tab: MatchTab): void;
  /** The start of the tabs' element ids. The caller passes it to `panelProps` for the panel. */
  idBase: string;
}

export function MatchTabs({ tab, onSelect, idBase }: MatchTabsProps) {
  return (
    <Tabs
      tabs={MATCH_TABS}
      selected={tab}
      onSelect={onSelect}
      idBase={idBase}
      label={(key) => t(`match.tab.${key}`)}
      ariaLabel={t('match.tabs.aria')}
    />
  );
}
