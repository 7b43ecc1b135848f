// Boards as KiCad 4 and 5 wrote them, in the words of every KiCad since: its first save changes nearly each line of
// such a board, and nothing on it.

import { arcEnds } from "./arcs.js";
import { atoms, child, isList, parseSexpr, type SexprList } from "./sexpr.js";

/** KiCad 6 was the first to write a later one. */
const LAST = 20171130;

const isOld = (root: SexprList): boolean =>
  root.name === "kicad_pcb" && Number(atoms(child(root, "version"))[0] ?? LAST + 1) <= LAST;

/** Whether a newer KiCad has saved an old board between two texts. */
export const isTakenOver = (older: SexprList, newer: SexprList): boolean => isOld(older) && !isOld(newer);

/** What takes the text of one of a board's items to those words; absent for a newer board and for a sheet. */
export function renewal(root: SexprList): ((text: string) => string) | undefined {
  if (!isOld(root)) return undefined;
  const layers = ownLayers(root);
  const layerOf = (name: string) => layers.get(name.replaceAll('"', "")) ?? name;
  return (text) => {
    const renewed = text
      .replace(/^\(module\b/, "(footprint")
      .replace(/\((layers?) ([^()]+)\)/g, (_, list, names) => `(${list} ${names.split(" ").map(layerOf).join(" ")})`)
      .replace(/\(tstamp ([0-9A-F]+)\)/gi, (_, id) => `(uuid "${fullId(id)}")`)
      .replace(/\(path ((?:\/[0-9A-F]+)+)\)/gi, (_, path) => `(path "${path.replace(/[^/]+/g, fullId)}")`)
      .replace(/\s*\((?:status|tedit|arc_segments) \w+\)/g, "")
      .replace(/(\((?:gr|fp)_line [^\n]*?) \(angle [\d.]+\)/g, "$1")
      .replace(ARC, (_, kind, ...at) => `${kind}${threePoints(at.slice(0, 5).map(Number))}`)
      .replace(MODEL_AT, (_, model, ...at) => `${model}(offset (xyz ${at.slice(0, 3).map(inMm).join(" ")})`)
      .replace(AREA, (area, kind) => (isFilled(area, kind) ? `${area.slice(0, -1)} (fill yes))` : area));
    const isThroughHole = renewed.startsWith("(footprint") && !/^\s+\(attr /m.test(renewed);
    return isThroughHole ? `${renewed.slice(0, -1)} (attr through_hole))` : renewed;
  };
}

/** Such a text's list, whose place in the file is lost. */
export const renewedForm = (text: string): SexprList => parseSexpr(text)!;

/** KiCad makes a uuid of the time that was an item's id. */
const fullId = (id: string): string => `00000000-0000-0000-0000-${id.toLowerCase().padStart(12, "0")}`;

const ARC = /(\((?:gr|fp)_arc )\(start (\S+) (\S+)\) \(end (\S+) (\S+)\) \(angle (\S+)\)/g;

function threePoints([x = 0, y = 0, x2 = 0, y2 = 0, angle]: readonly number[]): string {
  const points = arcEnds((name) => (name === "start" ? [x, y] : [x2, y2]), angle);
  return ["start", "mid", "end"].map((name, i) => `(${name} ${points[i]!.join(" ")})`).join(" ");
}

/** KiCad 4 had the places of models in inches. */
const MODEL_AT = /(\(model (?:"[^"]*"|\S+)\s+)\(at \(xyz ([^\s()]+) ([^\s()]+) ([^\s()]+)\)/g;
/** With the digits that KiCad gets. */
const inMm = (inches: string): string => String(Number((Number(inches) * Math.fround(25.4)).toPrecision(10)));

const AREA = /\((?:gr|fp)_(poly|circle) (?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)/g;

/** Circles were filled that had no line, and polygons always but on the board's edge. */
const isFilled = (area: string, kind: string): boolean =>
  kind === "poly" ? !area.includes("(layer Edge.Cuts)") : area.includes("(width 0)");

/** KiCad's names of the copper layers that had only one of their own. */
const ownLayers = (root: SexprList): ReadonlyMap<string, string> =>
  new Map(
    (child(root, "layers")?.items ?? []).filter(isList).flatMap((entry) => {
      const [own = "", type] = atoms(entry);
      return type === "user" || own.endsWith(".Cu") ? [] : [[own, copperLayer(entry.name)] as const];
    }),
  );

const copperLayer = (number: string): string => ({ 0: "F.Cu", 31: "B.Cu" })[number] ?? `In${number}.Cu`;

/** What a board's layer table has of each layer: KiCad's name, its type and its own name, if it has one. */
export function layerTable(root: SexprList): string[][] {
  const own = isOld(root) ? ownLayers(root) : undefined;
  return (child(root, "layers")?.items ?? []).filter(isList).map((entry) => {
    const [name = "", type = "", shown = ""] = atoms(entry);
    const layer = own?.get(name);
    // Whether it was shown had its place there, too.
    return layer ? [layer, type, name] : [name, type, own ? "" : shown];
  });
}
