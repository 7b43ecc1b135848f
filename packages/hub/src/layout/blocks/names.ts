// The names and ids of blocks.

export function blockSlug(text: string): string {
  const words = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "");
  return (/^[a-z]/.test(words) ? words : `b_${words || "block"}`).slice(0, 36);
}

/** The text's slug, numbered when it is taken; it is taken from then on. */
export function freeSlug(text: string, taken: Set<string>): string {
  const slug = blockSlug(text);
  let id = slug;
  for (let n = 2; taken.has(id); n++) id = `${slug.slice(0, 33)}_${n}`;
  taken.add(id);
  return id;
}

/** Power/Buck of /Power/Buck/. */
export const sheetLabel = (path: string): string => path.replace(/^\/|\/$/g, "");
