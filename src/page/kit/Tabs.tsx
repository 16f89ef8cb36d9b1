// A row of tabs. The caller stores which tab is selected, and draws its panel with `panelProps`.
import type { KeyboardEvent } from 'react';
import './Tabs.css';

interface TabsProps<K extends string> {
  tabs: readonly K[];
  selected: K;
  onSelect(key: NoInfer<K>): void;
  /** The start of the tabs' element ids; it must be unique on the page. */
  idBase: string;
  label(key: K): string;
  ariaLabel: string;
}

function tabIds(idBase: string, key: string): { tab: string; panel: string } {
  return { tab: `${idBase}-tab-${key}`, panel: `${idBase}-panel-${key}` };
}

/** The attributes of the selected tab's panel, which tie it to its tab. */
export function panelProps(idBase: string, key: string) {
  const { tab, panel } = tabIds(idBase, key);
  return { role: 'tabpanel', id: panel, 'aria-labelledby': tab, tabIndex: 0 } as const;
}

/** The index that a key moves to, or null for a key that moves nowhere. */
function tabKeyTarget(key: string, at: number, count: number): number | null {
  switch (key) {
    case 'ArrowRight':
      return (at + 1) % count;
    case 'ArrowLeft':
      return (at + count - 1) % count;
    case 'Home':
      return 0;
    case 'End':
      return count - 1;
    default:
      return null;
  }
}

export function Tabs<K extends string>({ tabs, selected, onSelect, idBase, label, ariaLabel }: TabsProps<K>) {
  function move(event: KeyboardEvent, at: number) {
    const target = tabKeyTarget(event.key, at, tabs.length);
    const key = target === null ? undefined : tabs[target];
    if (key === undefined) return;
    event.preventDefault();
    onSelect(key);
    document.getElementById(tabIds(idBase, key).tab)?.focus();
  }

  return (
    <div role="tablist" aria-label={ariaLabel} className="tabs">
      {tabs.map((key, at) => {
        const ids = tabIds(idBase, key);
        const isSelected = key === selected;
        return (
          <button
            key={key}
            type="button"
            role="tab"
            id={ids.tab}
            aria-selected={isSelected}
            aria-controls={isSelected ? ids.panel : undefined}
            tabIndex={isSelected ? 0 : -1}
            className="tab steady"
            data-label={label(key)}
            onClick={() => onSelect(key)}
            onKeyDown={(event) => move(event, at)}
          >
            {label(key)}
          </button>
        );
      })}
    </div>
  );
}
