// The ids by which KiCad names a library's symbols and footprints: "Lib:Name".

import { wildcards } from "../text.js";

/** Split at the first colon. Without one the library is empty. */
export function splitId(id: string): [library: string, name: string] {
  const colon = id.indexOf(":");
  return [id.slice(0, Math.max(0, colon)), id.slice(colon + 1)];
}

/** What follows the last colon. */
export const itemName = (id: string): string => id.slice(id.lastIndexOf(":") + 1);

/** Tells of a footprint, as Lib:Name, whether a symbol's footprint filters allow it; null for a symbol without any. */
export function footprintFilter(filters = ""): ((id: string) => boolean) | null {
  const patterns = filters
    .split(/\s+/)
    .filter(Boolean)
    .map((filter) => wildcards(filter.includes(":") ? filter : `*:${filter}`));
  return patterns.length > 0 ? (id) => patterns.some((pattern) => pattern.test(id)) : null;
}

/** "0402" of "Capacitor_SMD:C_0402_1005Metric"; empty without one. */
export const sizeCode = (footprint: string): string =>
  /(?:^|[_:])(0201|0402|0603|0805|1206|1210|1812|2010|2512)(?![A-Za-z0-9])/.exec(footprint)?.[1] ?? "";
