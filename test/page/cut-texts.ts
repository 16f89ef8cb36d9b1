// Finds words that no player can see whole: cut off where nothing scrolls, and without a sign that there is more.

/** Runs in the page. */
export function cutTexts(): string[] {
  const cut: string[] = [];
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { currentNode: text } = texts;
    if (!text.parentElement?.checkVisibility() || text.parentElement.closest('.spoken')) continue;
    const range = document.createRange();
    range.selectNodeContents(text);
    const { left, right, width } = range.getBoundingClientRect();
    if (width === 0) continue;
    for (let frame: Element | null = text.parentElement; frame; frame = frame.parentElement) {
      const { overflowX, textOverflow } = getComputedStyle(frame);
      if (overflowX === 'auto' || textOverflow === 'ellipsis') break;
      const edges = frame.getBoundingClientRect();
      const isCut = right > edges.right + 1 || left < edges.left - 1;
      if (overflowX !== 'visible' && isCut) cut.push(text.textContent ?? '');
    }
  }
  return cut;
}
