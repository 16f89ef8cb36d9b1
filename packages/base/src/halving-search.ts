// Finds a place in a long sorted list by halving it again and again.

/**
 * The index of the first item for which `isPast` is true, or the list's length when there is none. `isPast` must be
 * true for all items after that one too.
 */
export function firstPast<Item>(sorted: readonly Item[], isPast: (item: Item) => boolean): number {
  let low = 0;
  let high = sorted.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (isPast(sorted[middle]!)) high = middle;
    else low = middle + 1;
  }
  return low;
}
