// Finds a place in a long sorted list by halving it again and again.

/** The index of the first item that is past the place, as all after it are; the list's length when there is none. */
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
