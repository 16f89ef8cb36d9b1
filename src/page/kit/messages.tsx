// The page's texts: as plain text with `t`, or as a node with `rich` if there are components inside.
import {
  activeLocale,
  type CodedMessage,
  type CodedParam,
  type CodedParams,
  createMessageCore,
  fetchCatalog,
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

const messages = createMessageCore<MessageKey>({
  catalogs: growingCatalogs,
  locale: () => activeLocale().ui,
});
messages.setReporter((failure) => console.error(failure.message));

/** Plain text, or an element if the text needs attributes, such as `lang`. */
export type TextNode = string | ReactElement;
/** Turns a tag of a message into an element. */
type Slot = TagRenderer<ReactElement>;
type RichParams = Readonly<Record<string, CodedParam | ReactElement>>;
type Slots = Readonly<Record<string, Slot>>;

/**
 * A message in the interface language, else in English, else its key. A number is only written in the language's form
 * where the message has a "#" for it. For all other places, pass it as formatted text.
 */
export function t(key: MessageKey, params?: CodedParams): string {
  const worded = messages.text(key, params);
  return worded === null ? key : joinText(worded.value, worded.locale);
}

/** A message in English, whatever the interface language is. */
export function english(key: MessageKey, params?: CodedParams): string {
  return messages.text(key, params, true)?.value ?? key;
}

/** Prepares the messages of a namespace, so that their first use is quick. */
export function readyMessages(namespace: string): void {
  messages.ready(namespace);
}

/** Whether there are words for a key that was put together from a code. */
export function has(key: string): key is MessageKey {
  return messages.source('en', key) !== null;
}

/**
 * A coded message in the interface language, or a plain text unchanged. Most become a parameter of `t`, which takes
 * care of the line breaks.
 */
export function formatCoded(message: string | CodedMessage): string {
  return messages.coded(message).value;
}

/** `formatCoded`, and whether the text is English. */
export function resolveCoded(message: string | CodedMessage): { text: string; english: boolean } {
  const { value, locale } = messages.coded(message);
  return { text: value, english: locale === 'en' };
}

/** A message with nodes inside, as a list of pieces. */
function formatParts(
  key: MessageKey,
  values: Readonly<Record<string, CodedParam | ReactElement | Slot>>,
): string | TextNode[] {
  const worded = messages.parts<ReactElement>(key, values);
  if (worded === null) return key;
  const { value, locale } = worded;
  return typeof value === 'string' ? joinText(value, locale) : joinNodes(value, locale);
}

/** Makes a renderer that puts the content of a tag into an element. */
export function wrap<T extends ElementType>(
  type: T,
  props?: Omit<ComponentProps<T>, 'children'> & Readonly<Record<`data-${string}`, string | undefined>>,
): Slot {
  return (chunks) => createElement(type, props as ComponentProps<T>, ...chunks);
}

/** A message as a node. `params` may be elements, and `slots` has a renderer for each tag. */
export function rich(key: MessageKey, params: RichParams = {}, slots: Slots = {}): ReactElement {
  const name = Object.keys(slots).find((slot) => Object.hasOwn(params, slot));
  if (name !== undefined) throw new Error(`rich(${key}): the slot ${name} has the name of a parameter`);
  const parts = formatParts(key, { ...params, ...slots });
  return createElement(Fragment, null, ...(typeof parts === 'string' ? [parts] : parts));
}

/** A coded message as a node. If its text is English in another interface language, it is marked as English. */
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

/** The parameter of a message such as "{detail}", which has no words of its own. It is technical text. */
function passedThrough({ code, params = {} }: CodedMessage): CodedParam | null {
  const name = LONE_ARGUMENT.exec(messages.source('en', code) ?? '')?.[1];
  return name === undefined ? null : (params[name] ?? null);
}

/** Whether the interface is in English or in the pseudo-locale. */
export function englishUi(): boolean {
  const { ui } = activeLocale();
  return ui === 'en' || ui === PSEUDO_LOCALE;
}

/** The page's `lang` attribute. Each interface language is already named by its language tag. */
export function documentLang(locale: InterfaceLocale): string {
  return locale;
}

/** Fetches the texts of an interface language. If that fails, the page is in English. */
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

/** Changes the language once its texts are there. False if a newer change came in the meantime. */
export async function enterLocale(state: LocaleState): Promise<boolean> {
  const turn = ++newestState;
  await loadCatalog(state.ui);
  if (turn !== newestState) return false;
  setActiveLocale(state);
  return true;
}
