// Board lengths, angles and layers as KiCad holds, computes and writes them. KiCad counts whole nanometres and rounds
// halves away from zero; whatever skips these functions lands beside KiCad's own result by a digit.
import { atomsOf, type CstList, child } from "../cst.js";
import { numberOf } from "../util.js";

/** Board units (nanometres) in a millimetre. */
export const IU_PER_MM = 1_000_000;

/** A board's layers by their canonical names (F.SilkS, not F.Silkscreen). */
export interface BoardLayers {
  /** How many copper layers it has, at least 2. */
  readonly copper: number;
  readonly enabled: ReadonlySet<string>;
}

// Lengths and angles

/** The nearest whole number, halves away from zero; never a negative zero. */
export function kiRound(v: number): number {
  return Math.trunc(v < 0 ? v - 0.5 : v + 0.5) + 0;
}

/** Millimetres, as a number or as a file's text, in board units. */
export function toIU(mm: number | string | undefined): number {
  return kiRound((typeof mm === "number" ? mm : numberOf(mm)) * IU_PER_MM);
}

/** A length in board units as KiCad writes it, in millimetres. */
export function mmText(iu: number): string {
  const mm = iu / IU_PER_MM;
  return mm !== 0 && Math.abs(mm) <= 0.0001 ? trimZeros(mm.toFixed(10)) : tenDigits(mm);
}

/** An angle in degrees as KiCad writes it. */
export function angleText(degrees: number): string {
  return Object.is(degrees, -0) ? "-0" : tenDigits(degrees);
}

/** What C's "%.10g" gives. */
function tenDigits(v: number): string {
  if (!Number.isFinite(v)) throw new Error(`not a number: ${v}`);
  if (v === 0) return "0";
  const [digits, exponent] = v.toPrecision(10).split("e");
  if (exponent === undefined) return trimZeros(digits!);
  return `${trimZeros(digits!)}e${exponent[0]}${exponent.slice(1).padStart(2, "0")}`;
}

function trimZeros(text: string): string {
  return text.includes(".") ? text.replace(/\.?0+$/, "") : text;
}

/** The angle in [0, 360). */
export function norm360(degrees: number): number {
  if (degrees >= 0 && degrees < 360) return degrees;
  let angle = degrees % 360;
  if (angle < 0) angle += 360;
  // A tiny negative angle rounds up to a whole turn, and a whole negative turn leaves a negative zero.
  return angle === 360 ? 0 : angle + 0;
}

/** The angle in (-180, 180], as KiCad keeps a footprint's. */
export function norm180(degrees: number): number {
  if (degrees > -180 && degrees <= 180) return degrees;
  let angle = degrees % 360;
  if (angle <= -180) angle += 360;
  else if (angle > 180) angle -= 360;
  return angle + 0;
}

/** A point in board units turned about the origin, counter-clockwise on screen. Quarter turns are exact. */
export function rotateIU(x: number, y: number, degrees: number): [x: number, y: number] {
  const angle = norm360(degrees);
  if (angle === 0) return [x + 0, y + 0];
  if (angle === 90) return [y + 0, 0 - x];
  if (angle === 180) return [0 - x, 0 - y];
  if (angle === 270) return [0 - y, x + 0];
  let sin: number;
  let cos: number;
  if (angle % 90 === 45) {
    sin = angle < 180 ? Math.SQRT1_2 : -Math.SQRT1_2;
    cos = angle < 90 || angle > 270 ? Math.SQRT1_2 : -Math.SQRT1_2;
  } else {
    const radians = (angle * Math.PI) / 180;
    sin = Math.sin(radians);
    cos = Math.cos(radians);
  }
  return [kiRound(x * cos + y * sin), kiRound(y * cos - x * sin)];
}

/** Where a point of a footprint's own frame lies on the board, in mm, computed on whole nanometres as KiCad does. */
export function onBoard(
  at: readonly [x: number, y: number],
  angle: number,
  point: readonly [x: number, y: number],
): [x: number, y: number] {
  const [x, y] = rotateIU(toIU(point[0]), toIU(point[1]), angle);
  return [(toIU(at[0]) + x) / IU_PER_MM, (toIU(at[1]) + y) / IU_PER_MM];
}

// Layers

/** The technical layers and their ids, in KiCad's order. */
export const TECH: ReadonlyMap<string, number> = new Map([
  ["F.Mask", 1],
  ["B.Mask", 3],
  ["F.SilkS", 5],
  ["B.SilkS", 7],
  ["F.Adhes", 9],
  ["B.Adhes", 11],
  ["F.Paste", 13],
  ["B.Paste", 15],
  ["Dwgs.User", 17],
  ["Cmts.User", 19],
  ["Eco1.User", 21],
  ["Eco2.User", 23],
  ["Edge.Cuts", 25],
  ["Margin", 27],
  ["B.CrtYd", 29],
  ["F.CrtYd", 31],
  ["B.Fab", 33],
  ["F.Fab", 35],
  ["Rescue", 37],
]);

/** KiCad 9's layer ids by canonical name: copper even, all others odd. */
export const LAYER_IDS: ReadonlyMap<string, number> = new Map([
  ["F.Cu", 0],
  ["B.Cu", 2],
  ...numbered(62, (n): [string, number] => [`In${n}.Cu`, 2 * n + 2]),
  ...TECH,
  ...numbered(45, (n): [string, number] => [`User.${n}`, 2 * n + 37]),
]);

const SIDED = ["Cu", "Mask", "SilkS", "Adhes", "Paste", "CrtYd", "Fab"];

/** The front layers' partners on the back and the other way round. */
export const OPPOSITE: ReadonlyMap<string, string> = new Map(
  SIDED.flatMap((kind): [string, string][] => [
    [`F.${kind}`, `B.${kind}`],
    [`B.${kind}`, `F.${kind}`],
  ]),
);

/** The layers of a new KiCad 9 board. */
export const DEFAULT_LAYERS: BoardLayers = {
  copper: 2,
  enabled: new Set([
    "F.Cu",
    "B.Cu",
    ...[...TECH.keys()].filter((name) => name !== "Rescue"),
    ...numbered(4, (n) => `User.${n}`),
  ]),
};

/** The layers that the wildcard *.Cu stands for. */
export const ALL_COPPER: readonly string[] = copperLayers(32);

/** A layer's id; 1000 for a wildcard, a user name or an unknown layer. */
export function layerId(name: string): number {
  return LAYER_IDS.get(name) ?? 1000;
}

export function isCopper(name: string): boolean {
  return /^(?:[FB]|In\d+)\.Cu$/.test(name);
}

/** The layer on the other side. Inner copper, drawing layers and the board's edge stay. */
export function flipLayer(name: string): string {
  return OPPOSITE.get(name) ?? name;
}

/** Whether text on the layer is mirrored when its footprint goes to the other side. */
export function isSideSpecific(name: string): boolean {
  return isCopper(name) || OPPOSITE.has(name);
}

/** The copper on a side of the board: the own layer of the parts there. */
export const sideLayer = (side: "front" | "back"): string => (side === "back" ? "B.Cu" : "F.Cu");

/** The copper layers of a board with that many of them, front to back. */
export function copperLayers(count: number): string[] {
  return ["F.Cu", ...numbered(count - 2, (n) => `In${n}.Cu`), "B.Cu"];
}

/** The layers that a list of names stands for, wildcards written out. */
export function expandLayers(names: Iterable<string>): string[] {
  const layers = new Set<string>();
  for (const name of names) {
    if (name === "*.Cu") for (const layer of ALL_COPPER) layers.add(layer);
    else if (name === "F&B.Cu") layers.add("F.Cu").add("B.Cu");
    else if (name.startsWith("*.")) layers.add(`F.${name.slice(2)}`).add(`B.${name.slice(2)}`);
    else layers.add(name);
  }
  return [...layers];
}

/** The names that KiCad writes for a pad's layers: wildcards first, then by id. */
export function padLayersText(layers: ReadonlySet<string>): string[] {
  const left = new Set(layers);
  const names: string[] = [];
  if (ALL_COPPER.every((layer) => left.has(layer))) {
    names.push("*.Cu");
    for (const layer of ALL_COPPER) left.delete(layer);
  } else if (left.has("F.Cu") && left.has("B.Cu") && [...left].filter(isCopper).length === 2) {
    names.push("F&B.Cu");
    left.delete("F.Cu");
    left.delete("B.Cu");
  }
  for (const kind of ["Adhes", "Paste", "SilkS", "Mask", "CrtYd", "Fab"]) {
    if (!left.has(`F.${kind}`) || !left.has(`B.${kind}`)) continue;
    names.push(`*.${kind}`);
    left.delete(`F.${kind}`);
    left.delete(`B.${kind}`);
  }
  return [...names, ...[...left].sort((a, b) => layerId(a) - layerId(b))];
}

/** Reads a board's layer table: user names to canonical names, and the layers it has. */
export function canonicalLayers(root: CstList): { names: Map<string, string>; layers: BoardLayers } {
  const names = new Map<string, string>();
  const enabled = new Set<string>();
  let copper = 0;
  let entries = 0;
  for (const entry of child(root, "layers")?.items ?? []) {
    if (entry.kind !== "list") continue;
    const [name = "", , userName = ""] = atomsOf(entry);
    entries++;
    enabled.add(name);
    if (userName !== "") names.set(userName, name);
    if (isCopper(name)) copper++;
  }
  return { names, layers: entries === 0 ? DEFAULT_LAYERS : { copper: Math.max(copper, 2), enabled } };
}

function numbered<T>(count: number, make: (n: number) => T): T[] {
  return Array.from({ length: Math.max(count, 0) }, (_, i) => make(i + 1));
}
