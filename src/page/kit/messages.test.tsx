/*
 * Checks the page's texts against the real catalogs, from plain strings through rendered nodes to
 * a change of language. Nodes are compared as static HTML, so attributes such as `lang` count too.
 * The active locale and the loaded catalogs are shared by the whole module, which is why tests
 * switch the language themselves and a hook puts English back afterwards.
 */
import {
  activeLocale,
  ENGLISH_STATE,
  type InterfaceLocale,
  type MessageKey,
  setActiveLocale,
} from '@orvane/shared';
import { isValidElement, type ReactNode } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import {
  catalogText,
  codedNode,
  english,
  englishNode,
  enterLocale,
  formatCoded,
  has,
  loadCatalog,
  resolveCoded,
  rich,
  t,
  wrap,
} from './messages.tsx';

const use = (ui: InterfaceLocale) => setActiveLocale({ ...ENGLISH_STATE, ui });
const html = (node: ReactNode) => renderToStaticMarkup(node);

// `use` only switches the locale and fetches nothing, so the Korean texts must be there before the
// first test.
beforeAll(() => loadCatalog('ko'));
afterEach(() => {
  use('en');
  vi.restoreAllMocks();
});

describe('words', () => {
  it('come in the interface language, in English where it has none, and as the key where nothing has', () => {
    // The reporter looks up `console.error` at each failure, so a spy set after the import still
    // catches it.
    const errors = vi.spyOn(console, 'error').mockReturnValue();
    expect([t('capture.now.title'), t('no.such' as MessageKey)]).toEqual(['Now', 'no.such']);
    // The cast forces a null past the types. The whole message then gives way to its key, with no
    // half-filled text.
    expect(t('menu.app.about', { app: null as unknown as string })).toBe('menu.app.about');
    expect(errors.mock.calls.flat()).toEqual([
      'i18n missing: no.such (en)',
      'i18n empty-param: menu.app.about (en): app',
    ]);
    use('ko');
    expect([t('menu.file'), english('menu.file')]).toEqual(['파일', 'File']);
    expect([has('menu.file'), has('menu.nothing')]).toEqual([true, false]);
  });

  it('of a coded message say whether they came out English', () => {
    use('ko');
    const known = { code: 'menu.file', text: 'File' };
    const foreign = { code: 'future.thing', text: 'A thing.' };
    vi.spyOn(console, 'error').mockReturnValue();
    expect(resolveCoded(known)).toEqual({ text: '파일', english: false });
    expect(resolveCoded(foreign)).toEqual({ text: 'A thing.', english: true });
    expect(html(codedNode(known))).toBe('파일');
    expect(html(codedNode(foreign))).toBe('<span lang="en">A thing.</span>');
    // The pseudo-locale counts as an English interface, so the same English text needs no `lang`
    // here.
    use('en-XA');
    expect(html(codedNode(foreign))).toBe('A thing.');
    expect(formatCoded('plain')).toBe('plain');
  });
});

describe('nodes', () => {
  it('a message that only passes its argument on shows it as technical text', () => {
    // The English source of this message is nothing but its argument, so `text: 'x'` is never
    // shown. A string goes to `englishNode`, while a coded message goes through `codedNode` again
    // and comes out translated.
    const wrapped = (detail: string | { code: string; text: string }) =>
      html(codedNode({ code: 'error.unexpected', params: { detail }, text: 'x' }));
    expect(wrapped('EACCES <b>')).toBe('<span data-verbatim="">EACCES &lt;b&gt;</span>');
    use('ko');
    expect(wrapped('EACCES')).toBe('<span data-verbatim="" lang="en">EACCES</span>');
    expect(wrapped({ code: 'menu.file', text: 'File' })).toBe('파일');
    expect(html(englishNode('/tmp'))).toBe('<span data-verbatim="" lang="en">/tmp</span>');
  });

  it('stand in a message where its parameters and tags say', () => {
    const target = <b>Haru</b>;
    const message = rich(
      'board.fight.biggestHit',
      { damage: '1,234', target },
      { dim: wrap('span', { className: 'dim' }) },
    );
    expect(isValidElement(message)).toBe(true);
    expect(html(message)).toBe('1,234 <span class="dim">on <b>Haru</b></span>');
    // Without a renderer for `dim`, the tag disappears but its words stay.
    expect(html(rich('board.fight.biggestHit', { damage: 5, target }))).toBe('5 on <b>Haru</b>');
  });

  it('a slot may not have the name of a parameter', () => {
    // Parameters and slots are merged into one record, where a slot would silently replace a
    // parameter of the same name.
    const clash = () => rich('board.fight.biggestHit', { dim: 1 }, { dim: wrap('i') });
    expect(clash).toThrow('rich(board.fight.biggestHit): the slot dim has the name of a parameter');
  });
});

describe('another language', () => {
  it('is entered once its texts are there, and never after a newer one', async () => {
    const before = activeLocale().version;
    // Neither call is awaited before the other starts, so English takes the newer turn. When the
    // Japanese load ends, its turn is outdated and it returns false without touching the locale,
    // so `version` rises by one, not two.
    const japanese = enterLocale({ ...ENGLISH_STATE, ui: 'ja' });
    const englishAgain = enterLocale(ENGLISH_STATE);
    expect(await Promise.all([japanese, englishAgain])).toEqual([false, true]);
    expect(activeLocale()).toMatchObject({ ui: 'en', version: before + 1 });
    expect(await enterLocale({ ...ENGLISH_STATE, ui: 'ja' })).toBe(true);
    expect(t('shell.screenFailure.openDiagnostics')).toBe('診断を開く');
  });

  it('has texts of its own, which English does not stand in for', () => {
    expect(catalogText('ko', 'menu.file')).toBe('파일');
    // Holds only as long as no test in this module loads this catalog.
    expect(catalogText('zh-TW', 'menu.file'), 'not fetched').toBeNull();
  });
});
