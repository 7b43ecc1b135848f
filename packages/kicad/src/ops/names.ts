// Which net of KiCad's netlist a name on the sheets stands for. KiCad calls a net by one of its names only: where the
// supplies VCC and +5V meet, the netlist knows no VCC.

import { properties, type SchematicProject, type SheetFile, type SheetPoint } from "../schematic.js";
import { isGlobalNet } from "../sheetitems.js";
import { indexOf, type PlacedPin } from "../swap/sheetindex.js";
import { once } from "../util.js";
import { isSupply } from "./bare.js";
import type { Call, SheetsNow } from "./call.js";
import { hasName, NetsNow } from "./nets.js";
import { netText, reachedFrom } from "./trace.js";

/** The net on which a supply or a global label had pins before the call. */
export function netNamed(call: Call, name: string): string | undefined {
  const known = netsByName(call);
  if (!known.has(name)) known.set(name, findNamed(call, name));
  return known.get(name);
}

const netsByName = once((_: Call) => new Map<string, string | undefined>());

function findNamed({ project, nets: { before } }: Call, name: string): string | undefined {
  if (isGlobalNet(before, name)) return name;
  // KiCad joins no pin of the type “no connect”, whatever names the place
  for (const net of netsAt(project, before, name, (sheet) => placesNamed(sheet, name))) if (hasName(net)) return net;
  return undefined;
}

/** Every net to which a power symbol or a label of any kind gives a name, by the netlist's net of each pin. */
export function netsCalled(project: SchematicProject, pinNets: ReadonlyMap<string, string>, name: string): string[] {
  const text = netText(name);
  const places = (sheet: SheetFile) => [
    ...placesNamed(sheet, text),
    ...indexOf(sheet).labels.flatMap((label) => (netText(label.name) === text ? label.at : [])),
  ];
  return [...new Set(netsAt(project, pinNets, text, places))];
}

/** The nets at some places of each sheet, as the project has them. */
function* netsAt(
  project: SchematicProject,
  before: ReadonlyMap<string, string>,
  name: string,
  places: (sheet: SheetFile) => readonly SheetPoint[],
): Generator<string> {
  for (const [file, sheet] of project.sheets) {
    const found = mayName(sheet, name) ? places(sheet) : [];
    if (found.length === 0) continue;
    const then: SheetsNow = { project, sheet, elsewhere: new Map(), nets: new NetsNow(before) };
    for (const path of project.instancePaths(file))
      for (const at of found) {
        const pin = pinsFrom(then, path, at).find((id) => before.has(id));
        if (pin !== undefined) yield before.get(pin)!;
      }
  }
}

/** A large sheet is searched far quicker than it is read. A name may hold characters that the file writes otherwise. */
const mayName = ({ text }: SheetFile, name: string): boolean => !/^[\w+.-]+$/.test(name) || text.includes(`"${name}"`);

/** The pins that are joined with a point, the nearest first. */
export const pinsFrom = (now: SheetsNow, path: string, at: SheetPoint): string[] =>
  [...reachedFrom(now, { file: now.sheet.file, path, spots: [at] })].flatMap((found) =>
    "id" in found ? found.id : [],
  );

/** Where a sheet's global labels and power symbols of a name are. */
export function placesNamed(sheet: SheetFile, name: string): SheetPoint[] {
  const { labels, pins } = indexOf(sheet);
  return [
    ...labels.filter((label) => label.kind === "global_label" && netText(label.name) === name).map(({ at }) => at),
    ...pins.filter((placed) => isSupply(placed) && suppliedBy(placed.symbol) === name).map(({ pin }) => pin.at),
  ];
}

export const suppliedBy = (symbol: PlacedPin["symbol"]): string => netText(properties(symbol).get("Value") ?? "");
