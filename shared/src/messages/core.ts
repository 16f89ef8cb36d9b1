// Turns message keys into text in the interface language, from the ICU texts of the catalogs. If a language lacks a
// text, the English one is used.
import {
  createLiteralElement,
  isLiteralElement,
  isPluralElement,
  isSelectElement,
  isTagElement,
  type MessageFormatElement,
  parse,
} from '@formatjs/icu-messageformat-parser';
import { type Formatters, formatToParts, IntlMessageFormat } from 'intl-messageformat';
import { TEXT_HOSTS } from '../app/build-values.ts';
import { type CodedMessage, type CodedParam, type CodedParams, isCoded } from '../app/coded-message.ts';
import { type InterfaceLocale, PSEUDO_LOCALE, type UiLocale } from '../app/locales.ts';
import { lookUp, remember } from '../app/look-up.ts';
import { isolated } from './direction.ts';
import { holdsMark, markParticles, resolveParticles } from './particles.ts';
import { accent, PSEUDO_CLOSE, PSEUDO_OPEN } from './pseudo.ts';

/** Namespace to key to ICU text. */
export type Catalog = Readonly<Record<string, Readonly<Record<string, string>>>>;
export type Catalogs = Readonly<Record<UiLocale, Catalog>>;

/** A worded message and the language of its text: "en" where the translation is missing. */
interface Worded<T = string> {
  readonly value: T;
  readonly locale: InterfaceLocale;
}

/** Turns the content of a tag in a message, such as <b>…</b>, into a node. */
export type TagRenderer<N> = (chunks: (string | N)[]) => string | N | (string | N)[];

type FailureKind = 'missing' | 'fallback' | 'syntax' | 'empty-param' | 'format';

export class MessageFailure extends Error {
  readonly kind: FailureKind;
  readonly key: string;
  readonly locale: InterfaceLocale;

  constructor(kind: FailureKind, key: string, locale: InterfaceLocale, detail: string | null) {
    super(`i18n ${kind}: ${key} (${locale})${detail === null ? '' : `: ${detail}`}`);
    this.name = 'MessageFailure';
    this.kind = kind;
    this.key = key;
    this.locale = locale;
  }
}

interface MessageCore<Key extends string> {
  /** The catalog's own text for the key, or null. English is not used in its place. */
  source(locale: UiLocale, key: string): string | null;
  /** The message as plain text, or null when no language can give it. */
  text(key: Key, params?: CodedParams, english?: boolean): Worded | null;
  /** The message as texts and nodes. A value is a parameter, a node, or the renderer of the tag with the same name. */
  parts<N = never>(
    key: Key,
    values?: Readonly<Record<string, CodedParam | N | TagRenderer<N>>>,
  ): Worded<string | (string | N)[]> | null;
  /** The text of a coded message. If the catalogs cannot give it, it is the English text in the message. */
  coded(message: string | CodedMessage, english?: boolean): Worded;
  /** Parses all messages of a namespace in advance, so that their first use is quick. */
  ready(namespace: string): void;
  /** How often each failure happened, by its kind, key and locale. */
  failures(): Map<string, number>;
  /** Receives each distinct failure once; a missing translation is only counted. */
  setReporter(report: (failure: MessageFailure) => void): void;
  /** Makes the core throw failures instead of reporting them, for tests of the catalogs. */
  setStrict(strict: boolean): void;
}

/**
 * How deep coded messages may be nested in each other's parameters. Deeper ones, such as a message that contains
 * itself, are shown by their English text.
 */
const CODED_DEPTH = 2;

type Values = Readonly<Record<string, unknown>>;

export function createMessageCore<Key extends string = string>(options: {
  catalogs: Catalogs;
  /** Returns the present interface language. Called for every message. */
  locale: () => InterfaceLocale;
}): MessageCore<Key> {
  const { catalogs } = options;
  const compiled = new Map<string, Compiled | Error>();
  const counts = new Map<string, number>();
  const reported = new Set<string>();
  let reporter: ((failure: MessageFailure) => void) | null = null;
  let strict = false;

  function fail(kind: FailureKind, key: string, locale: InterfaceLocale, detail: string | null = null): null {
    const id = `${kind}: ${key} (${locale})`;
    counts.set(id, (counts.get(id) ?? 0) + 1);
    if (kind === 'fallback') return null;
    if (strict) throw new MessageFailure(kind, key, locale, detail);
    if (reporter !== null && !reported.has(id)) {
      reported.add(id);
      reporter(new MessageFailure(kind, key, locale, detail));
    }
    return null;
  }

  function source(locale: UiLocale, key: string): string | null {
    const dot = key.indexOf('.');
    if (dot < 1) return null;
    const table = lookUp(catalogs[locale], key.slice(0, dot));
    return table && lookUp(table, key.slice(dot + 1));
  }

  function compiledFor(key: string, locale: InterfaceLocale, marked: boolean): Compiled | null {
    const id = `${locale} ${marked} ${key}`;
    let message = compiled.get(id);
    if (message === undefined) {
      const text = source(locale === PSEUDO_LOCALE ? 'en' : locale, key);
      if (text === null) return fail(isEnglish(locale) ? 'missing' : 'fallback', key, locale);
      message = compile(text, locale, marked);
      compiled.set(id, message);
    }
    return message instanceof Error ? fail('syntax', key, locale, message.message) : message;
  }

  function piecesOf(key: string, given: Values, english: boolean, depth: number): Worded<unknown[]> | null {
    const ui = english ? 'en' : options.locale();
    const values: Record<string, unknown> = {};
    for (const [name, value] of Object.entries(given)) {
      if (value === null || value === undefined || value === false) return fail('empty-param', key, ui, name);
      if (isCoded(value)) values[name] = wordCoded(value, english, depth + 1).value;
      else values[name] = typeof value === 'string' ? isolated(value) : value;
    }
    Object.assign(values, TEXT_HOSTS);

    for (const locale of isEnglish(ui) ? [ui] : ([ui, 'en'] as const)) {
      // A player's name may contain one of the characters that mark a particle, and is shown with it all the same. Then
      // no particle is marked, and each pair is shown as written, such as "은(는)".
      const marked = locale === 'ko' && !Object.values(values).some(holdsMark);
      const message = compiledFor(key, locale, marked);
      if (message === null) continue;
      try {
        return { value: format(message, locale, values, marked ? resolvePieces : keep), locale };
      } catch (error) {
        fail('format', key, locale, error instanceof Error ? error.message : String(error));
      }
    }
    return null;
  }

  function text(key: string, params: Values, english: boolean, depth: number): Worded | null {
    const worded = piecesOf(key, params, english, depth);
    return worded && { value: worded.value.join(''), locale: worded.locale };
  }

  function wordCoded(message: CodedMessage, english: boolean, depth: number): Worded {
    const ownWords: Worded = { value: message.text === '' ? message.code : message.text, locale: 'en' };
    if (depth > CODED_DEPTH) return ownWords;
    return text(message.code, message.params ?? {}, english, depth) ?? ownWords;
  }

  return {
    source,
    text: (key, params = {}, english = false) => text(key, params, english, 0),
    parts<N>(key: Key, values: Values = {}) {
      const worded = piecesOf(key, values, false, 0);
      if (worded === null) return null;
      const pieces = worded.value as (string | N)[];
      const [only = ''] = pieces;
      return { value: pieces.length < 2 && typeof only === 'string' ? only : pieces, locale: worded.locale };
    },
    coded: (message, english = false) =>
      typeof message === 'string' ? { value: message, locale: 'en' } : wordCoded(message, english, 0),
    ready(namespace) {
      const ui = options.locale();
      const language = ui === PSEUDO_LOCALE ? 'en' : ui;
      for (const key of Object.keys(lookUp(catalogs[language], namespace) ?? {}))
        compiledFor(`${namespace}.${key}`, ui, ui === 'ko');
    },
    failures: () => new Map(counts),
    setReporter(report) {
      reporter = report;
    },
    setStrict(value) {
      strict = value;
    },
  };
}

/** A text without any of these characters has no ICU syntax and need not be parsed. */
const SYNTAX = /[{}<>]/;

interface Compiled {
  readonly elements: MessageFormatElement[];
  readonly tags: readonly string[];
}

/** The message ready to be formatted, or why it does not parse. */
function compile(source: string, locale: InterfaceLocale, marked: boolean): Compiled | Error {
  const text = marked ? markParticles(source) : source;
  try {
    // An apostrophe is plain text in the catalogs; ICU would read one before a brace as the start of a quotation.
    const elements = SYNTAX.test(text) ? parse(text.replaceAll("'", "''")) : [createLiteralElement(text)];
    const tags = new Set<string>();
    visit(elements, (element) => {
      if (isTagElement(element)) tags.add(element.value);
      if (locale === PSEUDO_LOCALE && isLiteralElement(element)) element.value = accent(element.value);
    });
    if (locale === PSEUDO_LOCALE) {
      elements.unshift(createLiteralElement(PSEUDO_OPEN));
      elements.push(createLiteralElement(PSEUDO_CLOSE));
    }
    return { elements, tags: [...tags] };
  } catch (error) {
    return error instanceof Error ? error : new Error(String(error));
  }
}

/** Calls the visitor for every element of a message, however deep it stands in branches and tags. */
export function visit(
  elements: MessageFormatElement[],
  visitor: (element: MessageFormatElement) => void,
): void {
  for (const element of elements) {
    visitor(element);
    if (isTagElement(element)) visit(element.children, visitor);
    if (isPluralElement(element) || isSelectElement(element)) {
      for (const option of Object.values(element.options)) visit(option.value, visitor);
    }
  }
}

/** The message's pieces: texts, and the nodes that its values and tag renderers gave. */
function format(
  { elements, tags }: Compiled,
  locale: InterfaceLocale,
  values: Values,
  finish: (pieces: unknown[]) => unknown[],
): unknown[] {
  const all: Record<string, unknown> = { ...values };
  for (const tag of tags) {
    const render = values[tag];
    // A tag without a renderer leaves its content in the surrounding text, whose particles are resolved as a whole.
    // A parameter with the name of a tag stays as it is, and the formatter refuses it.
    if (render === undefined) all[tag] = keep;
    else if (typeof render === 'function') all[tag] = (chunks: unknown[]) => render(finish(chunks));
  }
  const parts = formatToParts(elements, locale, formatters, IntlMessageFormat.formats, all);
  return finish(parts.map((part) => part.value));
}

function keep(pieces: unknown[]): unknown[] {
  return pieces;
}

/** Resolves Korean particles. The word before a particle may be at the end of the previous piece. */
function resolvePieces(pieces: unknown[]): unknown[] {
  return pieces.map((piece, i) => {
    const before = pieces[i - 1];
    if (typeof piece !== 'string') return piece;
    return resolveParticles(piece, typeof before === 'string' ? before : '');
  });
}

// No message has a number format of its own, so one for each language will do.
const numberFormats = new Map<string, Intl.NumberFormat>();
const pluralRules = new Map<string, Intl.PluralRules>();

const formatters: Formatters = {
  getNumberFormat: (locale) => remember(numberFormats, String(locale), () => new Intl.NumberFormat(locale)),
  getPluralRules: (locale, options) =>
    remember(pluralRules, `${locale} ${options?.type}`, () => new Intl.PluralRules(locale, options)),
  // The library asks for all three, though no message has a date.
  getDateTimeFormat: (...args) => new Intl.DateTimeFormat(...args),
};

function isEnglish(locale: InterfaceLocale): locale is 'en' | typeof PSEUDO_LOCALE {
  return locale === 'en' || locale === PSEUDO_LOCALE;
}
