import {
  isArgumentElement,
  isLiteralElement,
  isPluralElement,
  isPoundElement,
  isSelectElement,
  isTagElement,
  parse,
} from '@formatjs/icu-messageformat-parser';
import { describe, expect, it } from 'vitest';
import { SHARE_ACCEPT_LABEL } from '../app/constants.ts';
import { type InterfaceLocale, PSEUDO_LOCALE, type UiLocale } from '../app/locales.ts';
import { MESSAGES } from './catalogs.ts';
import { createMessageCore, visit } from './core.ts';
import { type MessageKey, NAMESPACES } from './english.ts';

interface Shape {
  /** Arguments with their kinds and branches, and tags: what a translation must share with its English text. */
  parts: Set<string>;
  arguments: Set<string>;
  pluralBranches: Set<string>;
}

function shapeOf(source: string): Shape {
  const shape: Shape = { parts: new Set(), arguments: new Set(), pluralBranches: new Set() };
  // An apostrophe is plain text in the catalogs, but may begin a quotation in ICU texts.
  visit(parse(source.replaceAll("'", "''")), (element) => {
    if (isLiteralElement(element) || isPoundElement(element)) return;
    const name = element.value;
    if (isTagElement(element)) {
      shape.parts.add(`<${name}>`);
      return;
    }
    shape.arguments.add(name);
    if (isPluralElement(element)) {
      shape.parts.add(`${name}: ${element.pluralType}`);
      for (const branch of Object.keys(element.options)) shape.pluralBranches.add(branch);
    } else if (isSelectElement(element)) {
      shape.parts.add(`${name}: select ${Object.keys(element.options).sort().join(' ')}`);
    } else {
      shape.parts.add(isArgumentElement(element) ? `{${name}}` : `${name}: a kind no catalog uses`);
    }
  });
  return shape;
}

function* messagesOf(locale: UiLocale): Generator<[key: MessageKey, source: string]> {
  for (const [namespace, table] of Object.entries(MESSAGES[locale])) {
    if (namespace === 'term') continue;
    for (const [key, source] of Object.entries(table)) yield [`${namespace}.${key}` as MessageKey, source];
  }
}

const LOCALES = Object.keys(MESSAGES) as UiLocale[];

describe('the message catalogs', () => {
  it('have the same keys in every language', () => {
    const keysOf = (locale: UiLocale) => Array.from(messagesOf(locale), ([key]) => key);
    for (const locale of LOCALES) {
      expect(Object.keys(MESSAGES[locale])).toEqual(NAMESPACES);
      expect(keysOf(locale), locale).toEqual(keysOf('en'));
    }
  });

  const english = createMessageCore({ catalogs: MESSAGES, locale: () => 'en' });

  it.each(LOCALES)(
    '%s: every text parses and has the arguments, branches and tags of its English text',
    (locale) => {
      const forms = (['cardinal', 'ordinal'] as const).flatMap(
        (type) => new Intl.PluralRules(locale, { type }).resolvedOptions().pluralCategories,
      );
      const branch = new RegExp(`^(${forms.join('|')}|=\\d)$`);
      const faults: unknown[] = [];
      for (const [key, source] of messagesOf(locale)) {
        const shape = shapeOf(source);
        const differing = shape.parts.symmetricDifference(shapeOf(english.source('en', key) ?? '').parts);
        if (differing.size > 0) faults.push({ key, differing: [...differing] });
        const odd = [...shape.pluralBranches].filter((name) => !branch.test(name));
        if (odd.length > 0) faults.push({ key, odd });
      }
      expect(faults).toEqual([]);
    },
  );

  it.each([...LOCALES, PSEUDO_LOCALE] as InterfaceLocale[])(
    '%s: every message can be formatted',
    (locale) => {
      const core = createMessageCore<MessageKey>({ catalogs: MESSAGES, locale: () => locale });
      core.setStrict(true);
      for (const [key, source] of messagesOf('en')) {
        // A number is valid for every kind of argument.
        const params = Object.fromEntries([...shapeOf(source).arguments].map((name) => [name, 3]));
        expect(core.text(key, params)?.value, key).toBeTruthy();
      }
    },
  );

  it('name hosts only through the values of the build', () => {
    for (const locale of LOCALES) {
      const named = [...messagesOf(locale)].filter(([, source]) =>
        /\b[a-z0-9-]+\.(com|org|net|example|invalid)\b|:\/\//.test(source),
      );
      expect(named, locale).toEqual([]);
    }
  });

  it('quote the button that accepts sharing as it reads', () => {
    for (const locale of LOCALES.filter((each) => each !== 'en')) {
      expect(english.source(locale, 'share.sharing.help'), locale).toContain(SHARE_ACCEPT_LABEL);
    }
  });
});
