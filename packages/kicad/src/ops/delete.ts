// The operation that deletes a part, a label by its text, a drawn item, or what is drawn at a point.

import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { plural } from "@gavrovesk/protocol/text";
import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import {
  firstAtom,
  key,
  ownRefs,
  pointAt,
  properties,
  type SheetFile,
  type SheetPoint,
  type SymbolPin,
  symbolPins,
  uuidOf,
  wirePoints,
} from "../schematic.js";
import { classFlags } from "../sheetitems.js";
import { joinedWith } from "../swap/connections.js";
import { indexOf, isFlag, isPower } from "../swap/sheetindex.js";
import {
  type Call,
  commit,
  everyName,
  lookUpSymbol,
  numberedName,
  promise,
  referenceField,
  sheetNow,
  spot,
  unitsEverywhere,
} from "./call.js";
import { standingOn, type Taken, takeWire } from "./disconnect.js";
import { noteCut, noteMove } from "./trace.js";
import type { DeleteOp } from "./types.js";
import { DRAWN, drawnAt, isLabel, onSegment, pointOf, removeItems, textOfLabel, wiresOf } from "./wiring.js";

export function remove(call: Call, op: DeleteOp): void {
  if (op.at) removeAt(call, op.at, op.only);
  else if (op.target) removeTarget(call, numberedName(call, op.target));
  else throw new EditError("delete needs target or at.");
}

function removeAt(call: Call, at: Readonly<Point>, only: DeleteOp["only"]): void {
  const hits = itemsAt(call.sheet, at, only);
  if (hits.length === 0) {
    const before = itemsAt(call.project.sheet(call.sheet.file), at, only);
    const there = only ? undefined : call.sheet.symbols().find((sym) => key(pointAt(sym)) === key(pointOf(at)));
    if (there && before.length === 0) {
      const [ref = uuidOf(there)] = ownRefs(there, call.paths);
      // It names a net, as a label does.
      if (!isPower(call.sheet, there))
        throw new EditError(`${ref} stands at ${spot(at)}: delete a part by its reference, as target.`);
      removePart(call, ref, there);
      return;
    }
    if (before.length === 0) throw new EditError(`Nothing drawn at ${spot(at)} on ${call.sheet.file}.`);
    const [moved] = before.flatMap((item) => placeNow(call, item) ?? []);
    if (moved)
      throw new EditError(
        `What was drawn at ${spot(at)} is at ${spot([moved.x, moved.y])} since an earlier operation of this call. Delete it there.`,
      );
    // another operation has taken it along, as with two wires that end at one point
    call.summary.push(`nothing was left to delete at ${spot(at)}`);
    return;
  }
  removeDrawn(call, hits);
  call.summary.push(`deleted ${plural(hits.length, "item")} at ${spot(at)}`);
}

/** Where an item is that an operation has moved, or drawn anew elsewhere. */
function placeNow(call: Call, item: CstList): SheetPoint | undefined {
  const uuid = uuidOf(item);
  const led = call.ledAround.get(uuid);
  if (led) return itemsAt(call.sheet, [led.x, led.y], undefined).length > 0 ? led : undefined;
  const moved = DRAWN.flatMap((kind) => childrenOf(call.sheet.root, kind)).find((one) => uuidOf(one) === uuid);
  return moved && pointAt(moved);
}

/** What stands or ends at a point, or else the wires that pass over it. */
function itemsAt(sheet: SheetFile, at: Readonly<Point>, only: DeleteOp["only"]): CstList[] {
  const there = key(pointOf(at));
  const isMeant = (item: CstList) => !only || item.name === only || (only === "label" && isLabel(item));
  const [ending, passing] = [
    wiresOf(sheet).filter(({ a, b }) => key(a) === there || key(b) === there),
    wiresOf(sheet).filter(({ a, b }) => onSegment(there, a, b)),
  ].map((wires) => wires.map(({ node }) => node).filter(isMeant));
  const marked = [...drawnAt(sheet, pointOf(at)).filter(isMeant), ...ending!];
  return marked.length > 0 ? marked : passing!;
}

function removeTarget(call: Call, target: string): void {
  const { sheet } = call;
  const sym = lookUpSymbol(call, target);
  if (sym) {
    removePart(call, target, sym);
    return;
  }
  // one `delete` for each unit of a part finds them all gone after the first
  if (wasHere(call, target)) return;
  const drawn = DRAWN.flatMap((kind) => childrenOf(sheet.root, kind));
  const byUuid = drawn.find((item) => firstAtom(item, "uuid") === target);
  const named = drawn.filter((item) => isLabel(item) && textOfLabel(item) === target);
  if (!byUuid && named.length > 1) {
    const places = named.map((item) => `(${atomsOf(child(item, "at")).slice(0, 2).join(", ")})`).join(", ");
    throw new EditError(`${named.length} labels ${target} on ${sheet.file}, at ${places}. Give at.`);
  }
  const item = byUuid ?? named[0];
  if (!item) throw new EditError(`No part, label or drawn item ${target} on ${sheet.file}.`);
  removeDrawn(call, [item]);
  call.summary.push(`deleted ${target}`);
}

function removeDrawn(call: Call, items: readonly CstList[]): void {
  noteCut(
    call,
    items.flatMap((item) => (item.name === "wire" ? wirePoints(item) : [pointAt(item)])),
  );
  removeItems(call, items);
}

/** Whether a part that is gone from the sheet stood there before the call, or was placed by it. */
function wasHere(call: Call, target: string): boolean {
  const isIt = (uuid: string, refs: readonly string[]) => uuid === target || refs.includes(target);
  return (
    call.handles.has(target) ||
    call.placed.some(({ uuid, refs }) => isIt(uuid, refs)) ||
    call.project
      .sheet(call.sheet.file)
      .symbols()
      .some((sym) => isIt(firstAtom(sym, "uuid"), ownRefs(sym, call.paths)))
  );
}

/**
 * A reference names the whole part, a uuid or a handle one unit. With its last unit the part is promised gone. What
 * hung on its pins alone goes along; what a power symbol named stays, for the next one.
 */
function removePart(call: Call, target: string, sym: CstList): void {
  const all = unitsEverywhere(call, sym);
  const isWhole = ownRefs(sym, call.paths).includes(target) || all.flatMap(({ symbols }) => symbols).length === 1;
  const units = isWhole ? all : [{ sheet: call.sheet, paths: call.paths, symbols: [sym] }];
  const taken: Taken[] = [];
  for (const { sheet, paths, symbols } of units) {
    const pins: SymbolPin[] = [];
    const edit = new TextEdit(sheet.text);
    for (const unit of symbols) {
      noteMove(call, unit, sheet.file);
      const library = sheet.placedLib(unit);
      const own = library ? symbolPins(unit, library) : [];
      // A power flag names nothing: it only drives what it hangs on.
      if (!isPower(sheet, unit) || own.every(({ type }) => type === "power_out")) pins.push(...own);
      if (isWhole) for (const ref of ownRefs(unit, paths)) promise(call, unit, { kind: "no-part", ref: ref || target });
      edit.remove(unit);
    }
    const only = onlyOn(sheet, symbols, pins);
    commit(call, edit, sheet.file);
    for (const pin of pins) {
      const standing = standingOn(sheetNow(call, sheet.file), pin.at);
      if ("holders" in standing) continue;
      const went = takeWire(call, sheet.file, pin, { name: target, spare: standing.spare });
      if (!("held" in went)) taken.push(went);
    }
    taken.push(takeRest(call, sheet.file, only));
  }
  const count = (of: "wires" | "labels" | "flags") => taken.reduce((sum, its) => sum + its[of], 0);
  const hung = [
    ...[plural(count("wires"), "wire"), plural(count("labels"), "label"), plural(count("flags"), "no-connect flag")],
    ...taken.flatMap(({ powers }) => powers),
  ].filter((what) => !what.startsWith("0 "));
  const along = hung.length > 0 ? `, and what hung on it alone: ${hung.join(", ")}` : "";
  call.summary.push(`deleted ${isWhole ? everyName(call, target, units) : target}${along}`);
}

/** The spots that wires join with the pins of some symbols, and with nothing else but one supply's symbols. */
function onlyOn(sheet: SheetFile, symbols: readonly CstList[], pins: readonly SymbolPin[]): Set<string> {
  const { pinsAt, sheetPinsAt, labelsAt, busEntriesAt, wires } = indexOf(sheet);
  const classes = classFlags(sheet).map((item) => key(pointAt(item)));
  const only = new Set<string>();
  for (const { at } of pins) {
    if (only.has(key(at))) continue;
    const joined = joinedWith(sheet, [at]);
    const others = [...joined].flatMap((spot) => pinsAt.get(spot) ?? []).filter((its) => !symbols.includes(its.symbol));
    // two of different names make one net of theirs
    const supplies = new Set(others.map(({ symbol }) => properties(symbol).get("Value")));
    const isShared =
      supplies.size > 1 ||
      others.some(({ power, owner }) => !power || isFlag(sheet, owner)) ||
      [...joined].some((spot) => sheetPinsAt.has(spot) || labelsAt.has(spot) || busEntriesAt.has(spot)) ||
      wires.some(({ a, b }) => joined.has(key(a)) && classes.some((there) => onSegment(there, a, b)));
    if (!isShared) for (const spot of joined) only.add(spot);
  }
  return only;
}

/** Removes what is left at such spots once the pins are gone: wires between several of them, and their supply. */
function takeRest(call: Call, file: string, spots: ReadonlySet<string>): Taken {
  const sheet = sheetNow(call, file);
  const { wires, pins } = indexOf(sheet);
  const isThere = (item: CstList) => spots.has(key(pointAt(item)));
  const left = wires.filter(({ a, b }) => spots.has(key(a)) && spots.has(key(b)));
  const powers = unique(pins.flatMap(({ symbol, power, pin }) => (power && spots.has(key(pin.at)) ? symbol : [])));
  const flags = childrenOf(sheet.root, "no_connect").filter(isThere);
  const junctions = childrenOf(sheet.root, "junction").filter(isThere);
  const edit = new TextEdit(sheet.text);
  for (const item of [...left.map(({ node }) => node), ...powers, ...flags, ...junctions]) edit.remove(item);
  if (edit.changed) commit(call, edit, file);
  return {
    wires: left.length,
    labels: 0,
    flags: flags.length,
    powers: powers.map((symbol) => referenceField(symbol) ?? "?"),
  };
}
