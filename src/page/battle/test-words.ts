// What a component shows, as plain words, for the tests of the battle log.
import type { ReactNode } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';

const ENTITIES: Readonly<Record<string, string>> = {
  '&#x27;': "'",
  '&quot;': '"',
  '&lt;': '<',
  '&gt;': '>',
  '&amp;': '&',
};

const plain = (html: string) => html.replaceAll(/&[^;]+;/g, (entity) => ENTITIES[entity] ?? entity);

export function markup(node: ReactNode): string {
  return plain(renderToStaticMarkup(node));
}

/** The words of an element as plain text, with spaces between its parts, without letters that stand for pictures. */
export function words(node: ReactNode): string {
  const text = renderToStaticMarkup(node)
    .replaceAll(/<span class="portrait"[^>]*>[^<]*<\/span>/g, '')
    .replaceAll(/<[^>]*>/g, ' ');
  return plain(text).replaceAll(/\s+/g, ' ').trim();
}
