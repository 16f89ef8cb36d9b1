// The English catalog: one table a namespace. Each file is imported by name, as Node and the page's bundler need it.
// In the texts, a plural with only "other {#}" writes a number with its digits in groups, such as 12,345.
import battle from './en/battle.json' with { type: 'json' };
import battlelog from './en/battlelog.json' with { type: 'json' };
import board from './en/board.json' with { type: 'json' };
import builds from './en/builds.json' with { type: 'json' };
import buildsource from './en/buildsource.json' with { type: 'json' };
import capture from './en/capture.json' with { type: 'json' };
import common from './en/common.json' with { type: 'json' };
import compare from './en/compare.json' with { type: 'json' };
import cosmo from './en/cosmo.json' with { type: 'json' };
import coverage from './en/coverage.json' with { type: 'json' };
import diagnostics from './en/diagnostics.json' with { type: 'json' };
import dialog from './en/dialog.json' with { type: 'json' };
import drift from './en/drift.json' with { type: 'json' };
import enums from './en/enum.json' with { type: 'json' };
import error from './en/error.json' with { type: 'json' };
import exports from './en/export.json' with { type: 'json' };
import format from './en/format.json' with { type: 'json' };
import history from './en/history.json' with { type: 'json' };
import hold from './en/hold.json' with { type: 'json' };
import imports from './en/import.json' with { type: 'json' };
import match from './en/match.json' with { type: 'json' };
import menu from './en/menu.json' with { type: 'json' };
import nav from './en/nav.json' with { type: 'json' };
import opening from './en/opening.json' with { type: 'json' };
import opponents from './en/opponents.json' with { type: 'json' };
import pack from './en/pack.json' with { type: 'json' };
import pipeline from './en/pipeline.json' with { type: 'json' };
import preflight from './en/preflight.json' with { type: 'json' };
import rating from './en/rating.json' with { type: 'json' };
import settings from './en/settings.json' with { type: 'json' };
import share from './en/share.json' with { type: 'json' };
import sheet from './en/sheet.json' with { type: 'json' };
import shell from './en/shell.json' with { type: 'json' };
import stats from './en/stats.json' with { type: 'json' };
import statsText from './en/stats-text.json' with { type: 'json' };
import term from './en/term.json' with { type: 'json' };
import unit from './en/unit.json' with { type: 'json' };
import updater from './en/updater.json' with { type: 'json' };
import upload from './en/upload.json' with { type: 'json' };

/**
 * Joins the English message tables into one object whose property names are the namespaces that
 * the rest of the program uses. It has no type annotation on purpose of effect: `english.ts` reads
 * `keyof typeof EN` to build the namespace list and the `MessageKey` union, and a wider type would
 * lose those exact names. A property name becomes the part before the first dot, so a key `title`
 * in the export table would be `export.title`, not `exports.title`. The tables for `enum`,
 * `export` and `import` are bound under other names because those are reserved words, and
 * `stats-text` needs quotes for its hyphen. Renaming a property therefore renames its message
 * keys.
 */
export const EN = {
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
  term,
  unit,
  updater,
  upload,
};
