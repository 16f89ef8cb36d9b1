// The content of a tip, and the attributes that store it on the tip's trigger, the element that opens it.
import { formatList } from '../formatters.ts';

export type TipTone = 'buff' | 'debuff' | 'unknown';

export interface TipContent {
  title?: string | null;
  /** Facts, each on its own line. `false` and null are left out, so an item can be `condition && text`. */
  meta?: readonly (string | false | null | undefined)[];
  body?: string | null;
  tone?: TipTone | null;
  /** Pins the tip at a click even if the trigger is a button. */
  pin?: boolean;
}

/** The attributes of a trigger: the tip, and what lets screen readers and the keyboard reach it. */
export interface TipAttributes {
  'data-tip'?: string;
  'data-tip-title'?: string;
  'data-tip-meta'?: string;
  'data-tip-tone'?: TipTone;
  'data-tip-pin'?: 'true';
  'aria-description'?: string;
  tabIndex?: 0;
}

/** The content of a tip, read from its trigger's attributes. */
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

/** The attributes that give any element this tip. */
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
 * `tipProps` for one of several tips in an element with `data-tips`. Tab reaches one tip of such a group, and the arrow
 * keys the others. If the group is a button, its own tip shows the texts of all tips inside.
 */
export function tipItem(content: TipContent): TipAttributes {
  const tip = tipProps(content);
  if (tip['data-tip'] === undefined) return tip;
  // The title mostly repeats what the element itself says.
  const spoken = tipText({ ...content, title: null });
  return spoken === '' ? tip : { ...tip, 'aria-description': spoken };
}

/**
 * `tipProps` for a text that stands alone, which Tab can reach. Never use it inside a button. The tip should not repeat
 * the text.
 */
export function tipStop(content: TipContent): TipAttributes {
  const tip = tipItem(content);
  return tip['data-tip'] === undefined ? tip : { ...tip, tabIndex: 0 };
}

/**
 * The tip of an element, or null if it has none or an empty one. `get` reads an attribute, so that tests need no
 * element.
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

/** The texts of all tips inside an element. Pictures are left out, as their tip is their accessible name too. */
export function tipsWithin(element: Element): string {
  return formatList(textsOfTips(element.querySelectorAll('[data-tip]:not([role="img"])')), 'plain');
}

/** The tip of a button with several tips inside: the texts of all of them, each on its own line. */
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

/** The whole tip in one line, for example as the accessible name of a picture. */
export function tipText({ title, meta = [], body }: TipContent): string {
  return formatList(textsAmong([title, ...meta, body]), 'plain');
}
