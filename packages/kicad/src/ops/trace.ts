// Tells which net of KiCad's netlist a spot on a sheet lies on. The netlist knows pins only, and calls a net by one of
// its names, so a label's text says little: wires, labels and the ports between sheets are followed to the nearest pin.
// Buses are not followed.

import { atomsOf, childrenOf } from "../cst.js";
import { key, pointAt, refAt, type SheetPoint } from "../schematic.js";
import { joinedWith } from "../swap/connections.js";
import { indexOf, type Label } from "../swap/sheetindex.js";
import { type Call, hasLeft, pinIds, sheetNow } from "./call.js";

/** A label's text as KiCad's netlist spells it: a slash in it is not one between sheets. */
export const netText = (text: string): string => text.replaceAll("/", "{slash}");

/** The labels that a new one of this text would join: those of any kind, as KiCad reads them. */
export const labelsNamed = (call: Call, name: string): Label[] =>
  indexOf(call.sheet).labels.filter((label) => netText(label.name) === name);

/** Some spots on one use of a sheet. */
interface Reach {
  file: string;
  path: string;
  spots: SheetPoint[];
}

/** The net, by its name before the call, at a spot of one use of the call's sheet; absent when no pin of it is reached. */
export function netAt(call: Call, path: string, at: SheetPoint): string | undefined {
  const reaches: Reach[] = [{ file: call.sheet.file, path, spots: [at] }];
  const seen = new Set<string>();
  for (const reach of reaches) {
    const spots = reach.spots.filter((spot) => !seen.has(`${reach.path} ${key(spot)}`));
    if (spots.length === 0 || !call.project.sheets.has(reach.file)) continue;
    const sheet = sheetNow(call, reach.file);
    const { pinsAt, labels, labelsAt } = indexOf(sheet);
    const joined = joinedWith(sheet, spots);
    for (const spot of joined) {
      seen.add(`${reach.path} ${spot}`);
      for (const { symbol, pin } of pinsAt.get(spot) ?? []) {
        const ref = refAt(symbol, reach.path);
        const [id = ""] = pinIds(call, ref, pin);
        const net = call.context.pinNets?.get(id);
        if (net !== undefined && !hasLeft(call, id)) return net;
      }
      for (const { kind, name } of labelsAt.get(spot) ?? []) {
        const twins = labels.filter((label) => netText(label.name) === netText(name));
        reaches.push({ ...reach, spots: twins.map((label) => label.at) });
        if (kind === "hierarchical_label") reaches.push(...upward(call, reach.path, name));
      }
    }
    reaches.push(...downward(call, reach, joined));
  }
  return undefined;
}

/** The sheet pin that a port of a sheet's use leads to. */
function upward(call: Call, path: string, port: string): Reach[] {
  const [, root, ...below] = path.split("/");
  const own = below.pop();
  let file = call.project.rootFile;
  const subSheet = (uuid: string | undefined) =>
    sheetNow(call, file)
      .sheets()
      .find((sub) => sub.uuid === uuid);
  for (const uuid of below) file = call.project.drawnBy(file, subSheet(uuid)!);
  const node = subSheet(own)?.node;
  const pins = node ? childrenOf(node, "pin").filter((pin) => atomsOf(pin)[0] === port) : [];
  return [{ file, path: ["", root, ...below].join("/"), spots: pins.map(pointAt) }];
}

/** The ports that the sheet pins at some spots lead to. */
function downward(call: Call, { file, path }: Reach, joined: ReadonlySet<string>): Reach[] {
  return sheetNow(call, file)
    .sheets()
    .flatMap((sub) => {
      const below = call.project.drawnBy(file, sub);
      const pins = childrenOf(sub.node, "pin").filter((pin) => joined.has(key(pointAt(pin))));
      if (pins.length === 0 || !call.project.sheets.has(below)) return [];
      const ports = indexOf(sheetNow(call, below)).labels.filter(
        ({ kind, name }) => kind === "hierarchical_label" && pins.some((pin) => atomsOf(pin)[0] === name),
      );
      return { file: below, path: `${path}/${sub.uuid}`, spots: ports.map((port) => port.at) };
    });
}
