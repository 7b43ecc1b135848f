// The values and sizes of a matching network's parts, as schematics write them.

const SCALES: Readonly<Record<string, number>> = {
  f: 1e-15,
  p: 1e-12,
  n: 1e-9,
  u: 1e-6,
  µ: 1e-6,
  m: 1e-3,
  k: 1e3,
  M: 1e6,
  R: 1,
  r: 1,
  "": 1,
};

/** Reads "3n3", "2.2 pF" and "0R"; null for anything else. */
export function parseValue(text: string): number | null {
  const infix = /^(\d+)([fpnuµm])(\d+)\s*[FH]?$/.exec(text.trim());
  if (infix) return Number(`${infix[1]}.${infix[3]}`) * SCALES[infix[2]!]!;
  const plain = /^(\d*\.?\d+)\s*([fpnuµmkMRr]?)\s*(?:F|H|Ω|ohm)?$/.exec(text.trim());
  return plain && Number(plain[1]) * SCALES[plain[2]!]!;
}

/** No coil is sold below it, in H. */
const LEAST_COIL = 0.1e-9;

/** By its unit, or without one by its size, where that tells: 2.4p is a capacitor. */
export function kindOfValue(text: string): "L" | "C" | null {
  const unit = /\d\s*[fpnuµm]?\d*\s*([FH])$/.exec(text.trim())?.[1];
  if (unit) return unit === "H" ? "L" : "C";
  const value = parseValue(text);
  return value && value < LEAST_COIL ? "C" : null;
}

export function formatValue(value: number, kind: "L" | "C"): string {
  const prefix = kind === "C" ? (value < 1e-9 ? "p" : "n") : value < 1e-6 ? "n" : "u";
  return `${Number((value / SCALES[prefix]!).toPrecision(3))}${prefix}${kind === "C" ? "F" : "H"}`;
}

/** As the place's value was written before: "2.4p" for "2.7p", "1n5" for "3n3". */
export function formatLike(value: number, kind: "L" | "C", before: string): string {
  const text = formatValue(value, kind);
  const [number, prefix, unit] = [text.slice(0, -2), text.at(-2)!, text.at(-1)!];
  const infix = /^\d+[fpnuµm]\d+\s*([FH]?)$/.exec(before.trim());
  if (infix) return `${number.includes(".") ? number.replace(".", prefix) : `${number}${prefix}`}${infix[1] && unit}`;
  const plain = /^\d*\.?\d+(\s*)[fpnuµm]([FH]?)$/.exec(before.trim());
  return plain ? `${number}${plain[1]}${prefix}${plain[2] && unit}` : text;
}
