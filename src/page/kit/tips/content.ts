// What a tip says, and the attributes by which its trigger carries it.
import { formatList } from '../formatters.ts';

export type TipTone = 'buff' | 'debuff' | 'unknown';

export interface TipContent {
  title?: string | null;
  /** Facts, a line each. What is no text is left out, so conditions may stand in the list. */
  meta?: readonly (string | false | null | undefined)[];
  body?: string | null;
  tone?: TipTone | null;
  /** A click on a control inside the trigger pins the tip too. */
  pin?: boolean;
}

interface TipAttributes {
  'data-tip'?: string;
  'data-tip-title'?: string;
  'data-tip-meta'?: string;
  'data-tip-tone'?: TipTone;
  'data-tip-pin'?: 'true';
}

/** What also says a tip aloud. */
interface TipItem extends TipAttributes {
  'aria-description'?: string;
}

/** What also ties it to the keyboard. */
export interface TipStop extends TipItem {
  tabIndex?: 0;
}

/** The content of a tip as it is read back from its trigger. */
export interface ShownTip {
  title: string | null;
  meta: readonly string[];
  body: string | null;
  tone: TipTone | null;
}

const TONES: readonly TipTone[] = ['buff', 'debuff', 'unknown'];

function textsAmong(list: readonly (string | false | null | undefined)[]): string[] {
  return list.filter((one): one is string => typeof one === 'string' && one !== '');
}

/** Spread over any element, makes it the trigger of this tip. */
export function tipProps({ title, meta = [], body, tone, pin }: TipContent): TipAttributes {
  const facts = textsAmong(meta);
  if (!title && !body && facts.length === 0) return {};
  return {
    'data-tip': body ?? '',
    ...(title && { 'data-tip-title': title }),
    ...(facts.length > 0 && { 'data-tip-meta': facts.join('\n') }),
    ...(tone && { 'data-tip-tone': tone }),
    ...(pin && { 'data-tip-pin': 'true' }),
  };
}

/**
 * As `tipProps`, for text whose tip says more. It stands within an element marked `data-tips`: Tab reaches one tip of
 * such a group, and arrow keys the others. A control with this mark shows all that the tips in it say.
 */
export function tipItem(content: TipContent): TipItem {
  const tip = tipProps(content);
  if (tip['data-tip'] === undefined) return tip;
  const spoken = tipText({ ...content, title: null });
  return spoken === '' ? tip : { ...tip, 'aria-description': spoken };
}

/**
 * The same for text that stands alone: one more stop on the way through the page, never inside a button. Leave out
 * what only repeats the text.
 */
export function tipStop(content: TipContent): TipStop {
  const tip = tipItem(content);
  return tip['data-tip'] === undefined ? tip : { ...tip, tabIndex: 0 };
}

/**
 * The tip that an element carries, given a reader of its attributes: tests have no elements. Without any text it is none,
 * whoever wrote them.
 */
export function readTip(get: (attribute: string) => string | null): ShownTip | null {
  const body = get('data-tip');
  if (body === null) return null;
  const title = get('data-tip-title');
  const meta = textsAmong((get('data-tip-meta') ?? '').split('\n'));
  if (!body && !title && meta.length === 0) return null;
  return {
    title: title || null,
    meta,
    body: body || null,
    tone: TONES.find((tone) => tone === get('data-tip-tone')) ?? null,
  };
}

/** What the tips within an element say beyond its text. A picture says its own by its name. */
export function tipsWithin(element: Element): string {
  return formatList(textsOfTips(element.querySelectorAll('[data-tip]:not([role="img"])')), 'plain');
}

/** The tip of a control that holds others: what all of them say, a line each. */
export function groupTip(element: Element): ShownTip | null {
  const meta = textsOfTips(element.querySelectorAll('[data-tip]'));
  return meta.length === 0 ? null : { title: null, meta, body: null, tone: null };
}

function textsOfTips(triggers: Iterable<Element>): string[] {
  const texts = Array.from(triggers, (trigger) =>
    tipText(readTip((name) => trigger.getAttribute(name)) ?? {}),
  );
  return [...new Set(texts)];
}

/** The whole tip in one line: the accessible name of a trigger that is a picture. */
export function tipText({ title, meta = [], body }: TipContent): string {
  return formatList(textsAmong([title, ...meta, body]), 'plain');
}
