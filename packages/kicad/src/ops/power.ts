// Puts a pin on a supply as the sheet does: where power symbols name the net, a global label would be the odd one out,
// and KiCad can warn of one that stands alone.

import { greatest } from "@gavrovesk/protocol/lists";
import { atomsOf, type CstList, child } from "../cst.js";
import { TextEdit } from "../edit.js";
import type { KicadExpr } from "../format.js";
import {
  embeddedName,
  firstAtom,
  key,
  properties,
  type SheetFile,
  type SheetPoint,
  symbolPins,
  uuidOf,
} from "../schematic.js";
import { cstToForm, insertLibSymbol } from "../sheetitems.js";
import { powerOrigin, powerRotation } from "../swap/paths.js";
import { indexOf, isPower, joinsItself } from "../swap/sheetindex.js";
import { once } from "../util.js";
import { type Call, commit, referenceField } from "./call.js";
import { type PartToPlace, placedSymbol } from "./embed.js";
import { nextRef, takeReferences } from "./numbering.js";
import { labelsNamed, netAt, netText } from "./trace.js";
import type { Drawing } from "./wiring.js";

export interface PowerSymbol {
  library: CstList;
  /** One that is placed. */
  like: CstList;
}

/**
 * The power symbol that stands for a global net, unless the sheet has labels of its name: the one that the sheet uses,
 * by whatever name, else another sheet's.
 */
export function powerFor(call: Call, net: string, path: string): PowerSymbol | undefined {
  const { sheet, project } = call;
  if (labelsNamed(call, net).length > 0) return undefined;
  const own = suppliesOf(sheet);
  const isIt = ({ library, like }: PowerSymbol) => netAt(call, path, symbolPins(like, library)[0]!.at) === net;
  const here = own.get(net) ?? [...own.values()].find(isIt);
  if (here) return here;
  for (const other of project.sheets.values()) {
    const there = suppliesOf(other).get(net);
    // a name of the sheet's own can mean another symbol here
    if (there && firstAtom(there.like, "lib_name") === "") return there;
  }
  return undefined;
}

/** The first power symbol of each global net that a sheet names by one. */
const suppliesOf = once((sheet: SheetFile) => {
  const first = new Map<string, PowerSymbol>();
  for (const like of sheet.symbols()) {
    const library = sheet.placedLib(like);
    const [pin] = library ? symbolPins(like, library) : [];
    const value = netNamed(like);
    if (!library || !pin || first.has(value)) continue;
    const power = child(library, "power");
    // those of old designs are parts with a hidden supply pin
    const isOld = () => referenceField(like)?.startsWith("#") && joinsItself(sheet, pin, value);
    if (power ? !isLocal(library) && pin.type === "power_in" : isOld()) first.set(value, { library, like });
  }
  return first;
});

/** The pins of the power symbols that stand for a global net. */
export const supplyPoints = (sheet: SheetFile, net: string): SheetPoint[] =>
  indexOf(sheet).pins.flatMap(({ symbol, power, pin }) => {
    const isOne = power && pin.type === "power_in" && netText(netNamed(symbol)) === net;
    return isOne && !isLocal(sheet.placedLib(symbol)!) ? pin.at : [];
  });

/** Whether a power symbol names a net of its own sheet alone, as some do since KiCad 10. */
const isLocal = (library: CstList) => atomsOf(child(library, "power"))[0] === "local";

const netNamed = (sym: CstList) => properties(sym).get("Value") ?? "";

/** Whether a placed symbol is such a one itself. */
export const isAlike = (sheet: SheetFile, sym: CstList, { like }: PowerSymbol): boolean =>
  isPower(sheet, sym) && netNamed(sym) === netNamed(like);

/** Embeds the library symbol where the sheet has none yet. */
export function embedPower(call: Call, { library, like }: PowerSymbol): void {
  if (call.sheet.libSymbol(embeddedName(like))) return;
  const edit = new TextEdit(call.sheet.text);
  insertLibSymbol(call.sheet, edit, cstToForm(library));
  commit(call, edit);
}

/** A new one, whose pin lies on a point and whose body points away from a pin there. */
export function powerDrawing(call: Call, power: PowerSymbol, at: SheetPoint, out: SheetPoint): Drawing {
  const prefix = (properties(power.library).get("Reference") ?? "#PWR").replace(/\?+$/, "");
  const form = (uuid: string) => {
    const instances = call.paths.map((path) => ({ path, reference: nextRef(prefix, call.used) }));
    return placedPower(call, power, at, out, { uuid, instances, pinUuid: call.uuid });
  };
  return { form };
}

/** The same without references and uuids, to see what it would cover. */
export const powerSample = (call: Call, power: PowerSymbol, at: SheetPoint, out: SheetPoint): KicadExpr =>
  placedPower(call, power, at, out, { uuid: "", instances: [], pinUuid: () => "" });

function placedPower(
  call: Call,
  { library, like }: PowerSymbol,
  at: SheetPoint,
  out: SheetPoint,
  own: Pick<PartToPlace, "uuid" | "instances" | "pinUuid">,
): KicadExpr {
  const rotation = powerRotation(library, out);
  // KiCad mirrors the texts of symbols that are turned by 90°, but not of those turned by 270°
  const side = out.x < 0 === (rotation === 90) ? "left" : "right";
  return placedSymbol(library, {
    ...own,
    libName: firstAtom(like, "lib_name"),
    libId: firstAtom(like, "lib_id"),
    at: powerOrigin(library, at, rotation),
    rotation,
    unit: 1,
    value: netNamed(like),
    valueLies: rotation % 180 === 90 ? side : undefined,
    fields: new Map(),
    project: call.project.name,
    syntax: call.syntax,
  });
}

/**
 * A power symbol that was placed to be connected, and still has nothing at its pin, takes the place of the nearest one
 * that `connect` drew: KiCad finds fault with one that stands alone.
 */
export function settleLone(call: Call): void {
  const there = [...call.project.sheet(call.sheet.file).symbols().map(uuidOf), ...call.placed.map(({ uuid }) => uuid)];
  const known = new Set(there);
  for (const [uuid, text] of call.lone) {
    const { pins } = indexOf(call.sheet);
    const own = pins.find(({ owner }) => owner === uuid);
    if (!own || call.sheet.connectionPoints().get(key(own.pin.at))!.length > 1) continue;
    const { symbol, pin } = own;
    const net = netNamed(symbol);
    const drawn = pins.filter((other) => other.power && netNamed(other.symbol) === net && !known.has(other.owner));
    const nearest = greatest(drawn, ({ pin: { at } }) => -Math.hypot(at.x - pin.at.x, at.y - pin.at.y));
    if (!nearest) {
      call.summary.push(`${text} is on nothing: a power symbol names ${net} only for what is at its pin`);
      continue;
    }
    known.add(nearest.owner);
    const edit = new TextEdit(call.sheet.text);
    edit.remove(symbol);
    takeReferences(edit, nearest.symbol, symbol, call.paths);
    commit(call, edit);
    const { x, y } = nearest.pin.at;
    call.summary.push(`connected ${text} to ${net}, moved to (${x}, ${y})`);
  }
}
