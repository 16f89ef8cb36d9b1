// The Japanese catalog: one table a namespace, imported as in `en.ts`.
import type { Catalog } from './core.ts';
import battle from './ja/battle.json' with { type: 'json' };
import battlelog from './ja/battlelog.json' with { type: 'json' };
import board from './ja/board.json' with { type: 'json' };
import builds from './ja/builds.json' with { type: 'json' };
import buildsource from './ja/buildsource.json' with { type: 'json' };
import capture from './ja/capture.json' with { type: 'json' };
import common from './ja/common.json' with { type: 'json' };
import compare from './ja/compare.json' with { type: 'json' };
import cosmo from './ja/cosmo.json' with { type: 'json' };
import coverage from './ja/coverage.json' with { type: 'json' };
import diagnostics from './ja/diagnostics.json' with { type: 'json' };
import dialog from './ja/dialog.json' with { type: 'json' };
import drift from './ja/drift.json' with { type: 'json' };
import enums from './ja/enum.json' with { type: 'json' };
import error from './ja/error.json' with { type: 'json' };
import exports from './ja/export.json' with { type: 'json' };
import format from './ja/format.json' with { type: 'json' };
import history from './ja/history.json' with { type: 'json' };
import hold from './ja/hold.json' with { type: 'json' };
import imports from './ja/import.json' with { type: 'json' };
import match from './ja/match.json' with { type: 'json' };
import menu from './ja/menu.json' with { type: 'json' };
import nav from './ja/nav.json' with { type: 'json' };
import opening from './ja/opening.json' with { type: 'json' };
import opponents from './ja/opponents.json' with { type: 'json' };
import pack from './ja/pack.json' with { type: 'json' };
import pipeline from './ja/pipeline.json' with { type: 'json' };
import preflight from './ja/preflight.json' with { type: 'json' };
import rating from './ja/rating.json' with { type: 'json' };
import settings from './ja/settings.json' with { type: 'json' };
import share from './ja/share.json' with { type: 'json' };
import sheet from './ja/sheet.json' with { type: 'json' };
import shell from './ja/shell.json' with { type: 'json' };
import stats from './ja/stats.json' with { type: 'json' };
import statsText from './ja/stats-text.json' with { type: 'json' };
import unit from './ja/unit.json' with { type: 'json' };
import updater from './ja/updater.json' with { type: 'json' };
import upload from './ja/upload.json' with { type: 'json' };

/**
 * Joins the Japanese tables under the same namespace names as `EN`, so that a namespace and key
 * found in one catalog lead to the same message in the other. `growing-catalogs.ts` loads this
 * module with a dynamic `import()` and reads the export by the name `JA`; until then its Japanese
 * entry is an empty object, which this whole object replaces. A static import of this module from
 * the page's code would defeat that late loading. The property names matter more than the import
 * names: `enums` must be stored as `enum`, or a lookup of an `enum` message would not find its
 * table.
 */
export const JA: Catalog = {
  battle,
  battlelog,
  board,
  builds,
  buildsource,
  capture,
  common,
  compare,
  cosmo,
  coverage,
  diagnostics,
  dialog,
  drift,
  enum: enums,
  error,
  export: exports,
  format,
  history,
  hold,
  import: imports,
  match,
  menu,
  nav,
  opening,
  opponents,
  pack,
  pipeline,
  preflight,
  rating,
  settings,
  share,
  sheet,
  shell,
  stats,
  'stats-text': statsText,
  // The game data names game terms in this language.
  term: {},
  unit,
  updater,
  upload,
};
