// The Simplified Chinese catalog: one table a namespace, imported as in `en.ts`.
import type { Catalog } from './core.ts';
import battle from './zh-CN/battle.json' with { type: 'json' };
import battlelog from './zh-CN/battlelog.json' with { type: 'json' };
import board from './zh-CN/board.json' with { type: 'json' };
import builds from './zh-CN/builds.json' with { type: 'json' };
import buildsource from './zh-CN/buildsource.json' with { type: 'json' };
import capture from './zh-CN/capture.json' with { type: 'json' };
import common from './zh-CN/common.json' with { type: 'json' };
import compare from './zh-CN/compare.json' with { type: 'json' };
import cosmo from './zh-CN/cosmo.json' with { type: 'json' };
import coverage from './zh-CN/coverage.json' with { type: 'json' };
import diagnostics from './zh-CN/diagnostics.json' with { type: 'json' };
import dialog from './zh-CN/dialog.json' with { type: 'json' };
import drift from './zh-CN/drift.json' with { type: 'json' };
import enums from './zh-CN/enum.json' with { type: 'json' };
import error from './zh-CN/error.json' with { type: 'json' };
import exports from './zh-CN/export.json' with { type: 'json' };
import format from './zh-CN/format.json' with { type: 'json' };
import history from './zh-CN/history.json' with { type: 'json' };
import hold from './zh-CN/hold.json' with { type: 'json' };
import imports from './zh-CN/import.json' with { type: 'json' };
import match from './zh-CN/match.json' with { type: 'json' };
import menu from './zh-CN/menu.json' with { type: 'json' };
import nav from './zh-CN/nav.json' with { type: 'json' };
import opening from './zh-CN/opening.json' with { type: 'json' };
import opponents from './zh-CN/opponents.json' with { type: 'json' };
import pack from './zh-CN/pack.json' with { type: 'json' };
import pipeline from './zh-CN/pipeline.json' with { type: 'json' };
import preflight from './zh-CN/preflight.json' with { type: 'json' };
import rating from './zh-CN/rating.json' with { type: 'json' };
import settings from './zh-CN/settings.json' with { type: 'json' };
import share from './zh-CN/share.json' with { type: 'json' };
import sheet from './zh-CN/sheet.json' with { type: 'json' };
import shell from './zh-CN/shell.json' with { type: 'json' };
import stats from './zh-CN/stats.json' with { type: 'json' };
import statsText from './zh-CN/stats-text.json' with { type: 'json' };
import unit from './zh-CN/unit.json' with { type: 'json' };
import updater from './zh-CN/updater.json' with { type: 'json' };
import upload from './zh-CN/upload.json' with { type: 'json' };

/**
 * Joins the Simplified Chinese tables under the namespace names of `EN`, for `growing-catalogs.ts`
 * to fetch and store under the locale `zh-CN`. Three spellings must stay in step: the locale and
 * the folder are `zh-CN`, the module is `zh-cn.ts`, and the export is `ZH_CN`, since an identifier
 * cannot hold a hyphen. On a file system that tells upper case from lower, a path in the wrong
 * case does not load. Traditional Chinese has a catalog of its own because the wording differs as
 * well as the characters: the glossary test expects "贡献包" here for "bundle", but "打包" there.
 */
export const ZH_CN: Catalog = {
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
