// Tells capacitors, coils and resistors apart. A reference alone may lie: its part may have
// been replaced by another kind.

import { onceByText } from "../text.js";
import { itemName } from "./libid.js";
import { prefixOf } from "./refs.js";

export type Passive = "C" | "L" | "R";

/** What symbols and footprints are called: C_Small, CP1, L_0402_1005Metric, R_US. */
const NAMES: readonly (readonly [Passive, RegExp])[] = [
  ["C", /^C(?:P\d?)?(?:_|$)/i],
  ["L", /^(?:L(?:_|$)|Ferrite_?Bead)/i],
  ["R", /^R(?:_|$)/i],
];

const LETTERS: ReadonlyMap<string, Passive> = new Map([
  ["C", "C"],
  ["L", "L"],
  ["FB", "L"],
  ["R", "R"],
]);

interface Named {
  ref: string;
  /** Its symbol, "Device:R", and the letters with which that one's references begin. A board has neither. */
  lib?: string | undefined;
  prefix?: string | undefined;
  footprint?: string;
}

/** By the name of a symbol or a footprint. */
export const passiveNamed = onceByText((id): Passive | null => {
  const own = itemName(id);
  return NAMES.find(([, name]) => name.test(own))?.[0] ?? null;
});

/** Ferrite beads are coils. The pads come last, as any kind may stand on another's. */
export const passiveOf = ({ ref, lib = "", prefix = "", footprint = "" }: Named): Passive | null =>
  passiveNamed(lib) ?? LETTERS.get(prefixOf(prefix)) ?? LETTERS.get(prefixOf(ref)) ?? passiveNamed(footprint);
