// The game's pictures that all units share, such as those of stats, classes, elements and stars.
import type { CatalogArt } from '@orvane/shared';
import { createContext, useContext } from 'react';

export const NO_ART: CatalogArt = {
  limitBreakStarOn: null,
  limitBreakStarOff: null,
  sigilBadge: null,
  stats: {
    atk: null,
    hp: null,
    def: null,
    spd: null,
    crit_rate: null,
    crit_dmg: null,
    eff_rate: null,
    eff_resist: null,
  },
  classes: {},
  elements: {},
  squares: {},
};

export const ArtContext = createContext<CatalogArt>(NO_ART);

export function useArt(): CatalogArt {
  return useContext(ArtContext);
}
