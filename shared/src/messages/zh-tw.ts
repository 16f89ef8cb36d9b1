// The Traditional Chinese catalog: one table a namespace, imported as in `en.ts`.
import type { Catalog } from './core.ts';
import battle from './zh-TW/battle.json' with { type: 'json' };
import battlelog from './zh-TW/battlelog.json' with { type: 'json' };
import board from './zh-TW/board.json' with { type: 'json' };
import builds from './zh-TW/builds.json' with { type: 'json' };
import buildsource from './zh-TW/buildsource.json' with { type: 'json' };
import capture from './zh-TW/capture.json' with { type: 'json' };
import common from './zh-TW/common.json' with { type: 'json' };
import compare from './zh-TW/compare.json' with { type: 'json' };
import cosmo from './zh-TW/cosmo.json' with { type: 'json' };
import coverage from './zh-TW/coverage.json' with { type: 'json' };
import diagnostics from './zh-TW/diagnostics.json' with { type: 'json' };
import dialog from './zh-TW/dialog.json' with { type: 'json' };
import drift from './zh-TW/drift.json' with { type: 'json' };
import enums from './zh-TW/enum.json' with { type: 'json' };
import error from './zh-TW/error.json' with { type: 'json' };
import exports from './zh-TW/export.json' with { type: 'json' };
import format from './zh-TW/format.json' with { type: 'json' };
import history from './zh-TW/history.json' with { type: 'json' };
import hold from './zh-TW/hold.json' with { type: 'json' };
import imports from './zh-TW/import.json' with { type: 'json' };
import match from './zh-TW/match.json' with { type: 'json' };
import menu from './zh-TW/menu.json' with { type: 'json' };
import nav from './zh-TW/nav.json' with { type: 'json' };
import opening from './zh-TW/opening.json' with { type: 'json' };
import opponents from './zh-TW/opponents.json' with { type: 'json' };
import pack from './zh-TW/pack.json' with { type: 'json' };
import pipeline from './zh-TW/pipeline.json' with { type: 'json' };
import preflight from './zh-TW/preflight.json' with { type: 'json' };
import rating from './zh-TW/rating.json' with { type: 'json' };
import settings from './zh-TW/settings.json' with { type: 'json' };
import share from './zh-TW/share.json' with { type: 'json' };
import sheet from './zh-TW/sheet.json' with { type: 'json' };
import shell from './zh-TW/shell.json' with { type: 'json' };
import stats from './zh-TW/stats.json' with { type: 'json' };
import statsText from './zh-TW/stats-text.json' with { type: 'json' };
import unit from './zh-TW/unit.json' with { type: 'json' };
import updater from './zh-TW/updater.json' with { type: 'json' };
import upload from './zh-TW/upload.json' with { type: 'json' };

export const ZH_TW: Catalog = {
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
