// Finds text that did not go through the message catalogs. In accented English, every message stands in brackets, and
// such text does not.

/**
 * An expression for the page. It answers the visible words outside all messages, except for names, which are marked,
 * and what the player wrote. Words that are only read aloud are left out: they repeat a tip, whose text is checked when
 * it is open.
 */
export const ESCAPED_TEXT = `(() => {
  // A tip is plain text: the name in it is marked where it stands on the page.
  const names = new Set(Array.from(document.querySelectorAll('[data-verbatim]'), ({ textContent }) => textContent.trim()));
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  let all = '';
  while (texts.nextNode()) {
    const { parentElement, data } = texts.currentNode;
    if (!parentElement?.checkVisibility({ visibilityProperty: true }) || names.has(data.trim())) continue;
    if (!parentElement.closest('[data-verbatim], .spoken, textarea')) all += data + '\\n';
  }
  // Messages may hold others: the innermost are taken out first.
  const message = /[⟦⟪][^⟦⟧⟪⟫]*[⟧⟫]/g;
  while (message.test(all)) all = all.replaceAll(message, '');
  return all.match(/\\p{L}{2,}.*/gu) ?? [];
})()`;
