// The ids by which KiCad names a library's symbols and footprints: "Lib:Name".

/** Split at the first colon. Without one the library is empty. */
export function splitId(id: string): [library: string, name: string] {
  const colon = id.indexOf(":");
  return [id.slice(0, Math.max(0, colon)), id.slice(colon + 1)];
}

/** What follows the last colon. */
export const itemName = (id: string): string => id.slice(id.lastIndexOf(":") + 1);
