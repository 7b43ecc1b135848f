// Since KiCad 10 one pin of a symbol can stand for several pads. Its number is then a list in brackets, "[2,13]" or
// "[A1-A4,7]", while the netlist and the footprint know only the single numbers.

/** A range beyond this is a slip of the pen, not a package. */
const LONGEST_RANGE = 10_000;

/** The pad numbers that a pin's number stands for; the number itself unless it is a well-formed list. */
export function pinNumbers(number: string): string[] {
  if (!number.startsWith("[") || !number.endsWith("]")) return [number];
  const numbers: string[] = [];
  for (const written of number.slice(1, -1).split(",")) {
    const part = written.trim();
    if (part === "") continue;
    const more = part.includes("-") ? range(part) : [part];
    if (!more) return [number];
    numbers.push(...more);
  }
  return numbers.length > 0 ? numbers : [number];
}

/** "A1-A3" as A1, A2, A3; absent unless both ends have one prefix and count upward. */
function range(text: string): string[] | undefined {
  const [, prefix, from, otherPrefix, to] = /^([^-]*?)(\d+)\s*-\s*(.*?)(\d+)$/.exec(text) ?? [];
  const length = Number(to) - Number(from) + 1;
  if (prefix !== otherPrefix || !(length >= 1 && length <= LONGEST_RANGE)) return undefined;
  return Array.from({ length }, (_, i) => `${prefix}${Number(from) + i}`);
}

/**
 * Whether a diode's pins are called K, A and K. That is a pair with a common anode, or a pair in series: KiCad's BAV99
 * (9 and 10) calls pin 1 "K", which its own drawing has as an anode.
 */
export function isUnsurePair(names: readonly (string | null)[]): boolean {
  const sides = names.map((name) => (name ?? "").replace(/_\d+$/, "").toUpperCase());
  return sides.sort().join("") === "AKK";
}

/** What people and agents need to know of it. */
export const UNSURE_PAIR =
  "Two pins are called K: a pair with a common anode has them, and KiCad also calls the pair in series of a BAV99 so, whose pin 1 is an anode. The datasheet tells.";

/**
 * Takes "REF.PIN" apart. A pin's name may hold a dot itself ("U1.P0.13"), so it is the last dot with a part before it,
 * else the last. The reference is empty when there is no dot.
 */
export function refAndPin(text: string, isPart: (ref: string) => boolean = () => true): [ref: string, pin: string] {
  const dots = [...text.matchAll(/\./g)].map(({ index }) => index);
  const dot = (dots.length > 1 ? dots.findLast((at) => isPart(text.slice(0, at))) : undefined) ?? dots.at(-1) ?? -1;
  return [text.slice(0, Math.max(0, dot)), text.slice(dot + 1)];
}

/** How messages name a pad that is in the way. Those that hold a part, or are its print, may have no number. */
export const padLabel = (ref: string, number: string): string => `${ref} pad ${number || "without number"}`;

/** The part whose pad a label names; none for a track, a via or an edge. */
export const partInLabel = (label: string): string | undefined => /^(\S+) pad\b/.exec(label)?.[1];

/** A pin's name without KiCad's marks for letters set low or high: VIN of V_{IN}. A bar over it, ~{…}, stays. */
export const inPlainLetters = (name: string): string => name.replace(/[_^]\{([^{}]*)\}/g, "$1");
