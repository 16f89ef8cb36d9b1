// The Korean catalog: one table a namespace, imported as in `en.ts`.
import type { Catalog } from './core.ts';
import battle from './ko/battle.json' with { type: 'json' };
import battlelog from './ko/battlelog.json' with { type: 'json' };
import board from './ko/board.json' with { type: 'json' };
import builds from './ko/builds.json' with { type: 'json' };
import buildsource from './ko/buildsource.json' with { type: 'json' };
import capture from './ko/capture.json' with { type: 'json' };
import common from './ko/common.json' with { type: 'json' };
import compare from './ko/compare.json' with { type: 'json' };
import cosmo from './ko/cosmo.json' with { type: 'json' };
import coverage from './ko/coverage.json' with { type: 'json' };
import diagnostics from './ko/diagnostics.json' with { type: 'json' };
import dialog from './ko/dialog.json' with { type: 'json' };
import drift from './ko/drift.json' with { type: 'json' };
import enums from './ko/enum.json' with { type: 'json' };
import error from './ko/error.json' with { type: 'json' };
import exports from './ko/export.json' with { type: 'json' };
import format from './ko/format.json' with { type: 'json' };
import history from './ko/history.json' with { type: 'json' };
import hold from './ko/hold.json' with { type: 'json' };
import imports from './ko/import.json' with { type: 'json' };
import match from './ko/match.json' with { type: 'json' };
import menu from './ko/menu.json' with { type: 'json' };
import nav from './ko/nav.json' with { type: 'json' };
import opening from './ko/opening.json' with { type: 'json' };
import opponents from './ko/opponents.json' with { type: 'json' };
import pack from './ko/pack.json' with { type: 'json' };
import pipeline from './ko/pipeline.json' with { type: 'json' };
import preflight from './ko/preflight.json' with { type: 'json' };
import rating from './ko/rating.json' with { type: 'json' };
import settings from './ko/settings.json' with { type: 'json' };
import share from './ko/share.json' with { type: 'json' };
import sheet from './ko/sheet.json' with { type: 'json' };
import shell from './ko/shell.json' with { type: 'json' };
import stats from './ko/stats.json' with { type: 'json' };
import statsText from './ko/stats-text.json' with { type: 'json' };
import unit from './ko/unit.json' with { type: 'json' };
import updater from './ko/updater.json' with { type: 'json' };
import upload from './ko/upload.json' with { type: 'json' };

/**
 * Joins the Korean tables under the namespace names of `EN`, and `growing-catalogs.ts` puts the
 * whole object in place of its empty Korean entry once it is fetched. Texts in these tables can
 * write a particle as a pair, which `particles.ts` settles by the sound before it: "은(는)" becomes
 * "은" after a number ending in 3, read "삼", and "는" after one ending in 2, read "이". The pair must
 * be spelled exactly as in the `PARTICLES` list there. A reversed "는(은)" is not recognised and
 * would stay in the text as written.
 */
export const KO: Catalog = {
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
