/**
 * The snake_case id that a title suggests for a Brief's item, numbered on while it is taken. Empty for a title
 * without a letter or a digit.
 * @param prefix goes before a leading digit
 */
export function freeSlug(title: string, prefix: string, taken?: { has(id: string): boolean } | null): string {
  const plain = title
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "")
    .replace(/^(?=\d)/, prefix)
    .slice(0, 40);
  let id = plain;
  for (let n = 2; taken?.has(id); n++) id = `${plain.slice(0, 36)}_${n}`;
  return id;
}
