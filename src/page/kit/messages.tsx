// The page's words: every visible text as plain text, or as a node where components stand inside it.
import {
  activeLocale,
  type CodedMessage,
  type CodedParam,
  type CodedParams,
  createMessageCore,
  growingCatalogs,
  type InterfaceLocale,
  isCoded,
  type LocaleState,
  type MessageKey,
  PSEUDO_LOCALE,
  setActiveLocale,
  type TagRenderer,
  type UiLocale,
} from '@orvane/shared';
import { type ComponentProps, createElement, type ElementType, Fragment, type ReactElement } from 'react';
import { joinNodes, joinText } from './line-ends.ts';

const { catalogs, fetch: fetchCatalog } = growingCatalogs();

const messages = createMessageCore<MessageKey>({ catalogs, locale: () => activeLocale().ui });
messages.setReporter((failure) => console.error(failure.message));

/** A text for the screen: plain, or an element where it carries marks. */
export type TextNode = string | ReactElement;
/** Makes the element that stands for a tag of a message. */
type Slot = TagRenderer<ReactElement>;
type RichParams = Readonly<Record<string, CodedParam | ReactElement>>;
type Slots = Readonly<Record<string, Slot>>;

/**
 * In the interface language, with English for what it lacks; the key itself when the message cannot be had. A number gets
 * the separators of the language only where the message counts by it ("#"): for all other places, hand it over in words.
 */
export function t(key: MessageKey, params?: CodedParams): string {
  const worded = messages.text(key, params);
  return worded === null ? key : joinText(worded.value, worded.locale);
}

/** In English, whatever the interface language. */
export function english(key: MessageKey, params?: CodedParams): string {
  return messages.text(key, params, true)?.value ?? key;
}

/** Makes the first use of a namespace's messages as quick as all later ones. */
export function readyMessages(namespace: string): void {
  messages.ready(namespace);
}

/** Whether there are words for a key that was put together from a code. */
export function has(key: string): key is MessageKey {
  return messages.source('en', key) !== null;
}

/** A coded message in the interface language; a plain text as it is. Most go into another message, which keeps lines whole. */
export function formatCoded(message: string | CodedMessage): string {
  return messages.coded(message).value;
}

/** The same, and whether the words came out English. */
export function resolveCoded(message: string | CodedMessage): { text: string; english: boolean } {
  const { value, locale } = messages.coded(message);
  return { text: value, english: locale === 'en' };
}

/** The message in pieces, for one whose values or tags are nodes. */
function formatParts(
  key: MessageKey,
  values: Readonly<Record<string, CodedParam | ReactElement | Slot>>,
): string | TextNode[] {
  const worded = messages.parts<ReactElement>(key, values);
  if (worded === null) return key;
  const { value, locale } = worded;
  return typeof value === 'string' ? joinText(value, locale) : joinNodes(value, locale);
}

/** The renderer of a tag: one element around what the tag encloses. */
export function wrap<T extends ElementType>(
  type: T,
  props?: Omit<ComponentProps<T>, 'children'> & Readonly<Record<`data-${string}`, string | undefined>>,
): Slot {
  return (chunks) => createElement(type, props as ComponentProps<T>, ...chunks);
}

/** The message as a node: nodes stand where its parameters say, and slots render its tags. */
export function rich(key: MessageKey, params: RichParams = {}, slots: Slots = {}): ReactElement {
  const name = Object.keys(slots).find((slot) => Object.hasOwn(params, slot));
  if (name !== undefined) throw new Error(`rich(${key}): the slot ${name} has the name of a parameter`);
  const parts = formatParts(key, { ...params, ...slots });
  return createElement(Fragment, null, ...(typeof parts === 'string' ? [parts] : parts));
}

/** A coded message as a node that says so where its words are English on another interface. */
export function codedNode(message: string | CodedMessage): TextNode {
  const passed = typeof message === 'string' ? null : passedThrough(message);
  if (passed !== null) return isCoded(passed) ? codedNode(passed) : englishNode(String(passed));
  const { text, english } = resolveCoded(message);
  return english && !englishUi() ? <span lang="en">{text}</span> : text;
}

/** A text that is shown unchanged in every language: a path, an identifier, a technical line. */
export function englishNode(text: string): ReactElement {
  return (
    <span data-verbatim="" lang={englishUi() ? undefined : 'en'}>
      {text}
    </span>
  );
}

const LONE_ARGUMENT = /^\{\s*([\w-]+)\s*\}$/;

/** The parameter of a message that is nothing but this parameter: technical text, not a sentence. */
function passedThrough({ code, params = {} }: CodedMessage): CodedParam | null {
  const name = LONE_ARGUMENT.exec(messages.source('en', code) ?? '')?.[1];
  return name === undefined ? null : (params[name] ?? null);
}

/** Whether the interface is English, accented or not. */
export function englishUi(): boolean {
  const { ui } = activeLocale();
  return ui === 'en' || ui === PSEUDO_LOCALE;
}

/** What the page's `lang` says of an interface language: its tag as it is. What is marked with another `lang` goes by it. */
export function documentLang(locale: InterfaceLocale): string {
  return locale;
}

/** Fetches the catalog of an interface language; without it the page speaks English. */
export async function loadCatalog(locale: InterfaceLocale): Promise<void> {
  if (locale === PSEUDO_LOCALE) return;
  try {
    await fetchCatalog(locale);
  } catch (error) {
    console.error(`renderer: the ${locale} texts could not be loaded: ${error}`);
  }
}

/** A catalog's own text for the key, or null; the catalog must have been loaded. */
export function catalogText(locale: UiLocale, key: MessageKey): string | null {
  return messages.source(locale, key);
}

let newestState = 0;

/** Makes a state the active one as soon as its texts are there, unless a newer one came meanwhile. */
export async function enterLocale(state: LocaleState): Promise<boolean> {
  const turn = ++newestState;
  await loadCatalog(state.ui);
  if (turn !== newestState) return false;
  setActiveLocale(state);
  return true;
}
