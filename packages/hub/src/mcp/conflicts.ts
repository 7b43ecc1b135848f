// The items of a document that others have changed and that a chat must have read before it may change them. The
// refusal of its change holds them as they are now, and only what it holds counts as read.

/** About how many characters a refusal takes for them. */
const SHOWN_MAX = 12_000;

export interface ItemsNow<Conflict> {
  texts: string[];
  shown: Conflict[];
  /** Those that it has no room for. */
  left: Conflict[];
}

export function itemsNow<Conflict>(
  conflicts: readonly Conflict[],
  textOf: (conflict: Conflict) => string,
): ItemsNow<Conflict> {
  const now: ItemsNow<Conflict> = { texts: [], shown: [], left: [] };
  let size = 0;
  for (const conflict of conflicts) {
    const text = textOf(conflict);
    size += text.length;
    if (now.shown.length > 0 && size > SHOWN_MAX) now.left.push(conflict);
    else {
      now.shown.push(conflict);
      now.texts.push(text);
    }
  }
  return now;
}
