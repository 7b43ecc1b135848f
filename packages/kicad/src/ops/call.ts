// The state of one `editSheet` call, and how its operations find parts and pins, commit their steps and make promises.
// Every step parses the sheet anew, so nodes found before a `commit` are worthless after it.

import { isUnsurePair, pinNumbers, refAndPin, UNSURE_PAIR } from "@gavrovesk/protocol/kicad/pins";
import { UNDRAWN_REMEDY } from "@gavrovesk/protocol/kicad/reports";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round4 } from "@gavrovesk/protocol/rounding";
import { firstFew, lastPart } from "@gavrovesk/protocol/text";
import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import type { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import {
  embeddedName,
  firstAtom,
  key,
  ownRefs,
  pointAt,
  properties,
  type SchematicProject,
  SheetFile,
  type SheetPoint,
  type SymbolPin,
  symbolPins,
  unitAndStyle,
  uuidOf,
} from "../schematic.js";
import { refuseNewer, refuseOlder, type Syntax } from "../versions.js";
import type { Drawn } from "./links.js";
import { isUnnamed, type NetsNow } from "./nets.js";
import type { EditExpectation, PlacedPart, SheetEditContext } from "./types.js";
import type { Drawing } from "./wiring.js";

export interface Call {
  readonly project: SchematicProject;
  readonly context: SheetEditContext;
  readonly uuid: () => string;
  readonly syntax: Syntax;
  /** The instance paths of the sheet: symbol entries under them are this project's. */
  readonly paths: readonly string[];
  /** The sheet as the call found it. */
  readonly before: SheetFile;
  /** Handle to the uuid of a symbol placed in this call. */
  readonly handles: Map<string, string>;
  /** References in use anywhere in the project, those handed out in this call included. */
  readonly used: Set<string>;
  readonly nets: NetsNow;
  /** What the call drew on this sheet to join nets, and the pins that it connected. */
  readonly drawn: Drawn[];
  readonly summary: string[];
  readonly placed: PlacedPart[];
  promises: Promised[];
  /** The sheet as the operations so far have made it. To read it draws what waits. */
  sheet: SheetFile;
  /** New parts, wires and labels, which are drawn in one step: a sheet is read anew after each. */
  readonly waiting: Drawing[];
  /** The sheet's own copies of the library symbols that were placed, by "Lib:Name". */
  readonly embedded: Map<string, CstList>;
  /** Its placed symbols; `symbolsNow` answers them. */
  symbols?: SymbolsNow;
  /** The other sheets that this call has changed, for the units that a part has there. */
  readonly elsewhere: Map<string, SheetFile>;
  /**
   * The power symbols that were to be connected and had nothing at their pins: by uuid, the pin as the call names it.
   */
  readonly lone: Map<string, string>;
  /** The uuids of the parts that were placed or turned, whose texts need a place. */
  readonly unsettled: Set<string>;
  /** The uuids of wires and junctions that were drawn anew around a pin, with the point where they meet since. */
  readonly ledAround: Map<string, SheetPoint>;
}

/** A promise about a symbol. Whether KiCad's netlist can show it is known only once all operations are done. */
export interface Promised {
  expectation: EditExpectation;
  uuid: string;
  joined?: Joined;
}

/** A net that one operation puts pins on, with its full name before the edit, if it had one. */
export interface Joined {
  formerly: string | undefined;
  /** The label's text need not be what KiCad calls the net. */
  anyName?: boolean;
}

export interface FoundPin {
  sym: CstList;
  pin: SymbolPin;
  /** The part's reference in this project by which the pin was found. */
  ref: string;
}

/** The sheets of a call, or of a project that none changes, and KiCad's nets of their pins. */
export type SheetsNow = Pick<Call, "project" | "sheet" | "elsewhere" | "nets">;

export const sheetNow = (call: SheetsNow, file: string): SheetFile =>
  file === call.sheet.file ? call.sheet : (call.elsewhere.get(file) ?? call.project.sheet(file));

export function commit(call: Call, edit: TextEdit, file = call.sheet.file): void {
  if (!edit.changed) return;
  const sheet = new SheetFile(file, edit.apply());
  if (file === call.sheet.file) call.sheet = sheet;
  else {
    refuseFormat(sheet);
    call.elsewhere.set(file, sheet);
  }
}

export function refuseFormat({ file, version }: SheetFile): void {
  refuseOlder("schematic", file, version);
  refuseNewer("schematic", file, version);
}

/** Some placed symbols of one sheet. */
export interface Units {
  sheet: SheetFile;
  paths: readonly string[];
  symbols: CstList[];
}

/**
 * Every unit of a symbol's part, sheet by sheet. On a sheet that is used twice a symbol belongs to two parts, and what
 * is done to it is done to both: so the units of both are answered.
 */
export function unitsEverywhere(call: Call, sym: CstList): Units[] {
  const isPart = (ref: string) => /^[^#].*[^?]$/.test(ref);
  const refs = new Set(ownRefs(sym, call.paths).filter(isPart));
  const placed = [...call.project.sheets.keys()].flatMap((file) => {
    const paths = call.project.instancePaths(file);
    const sheet = sheetNow(call, file);
    return paths.length === 0 ? [] : { sheet, paths, refs: sheet.symbols().map((one) => ownRefs(one, paths)) };
  });
  const everyUnit = placed.flatMap((on) => on.refs);
  // A set that grows while it is walked hands out its new members too.
  for (const ref of refs)
    for (const its of everyUnit) if (its.includes(ref)) for (const other of its.filter(isPart)) refs.add(other);
  return placed
    .map(({ sheet, paths, refs: its }) => ({
      sheet,
      paths,
      symbols: sheet.symbols().filter((one, i) => one === sym || its[i]!.some((ref) => refs.has(ref))),
    }))
    .filter(({ symbols }) => symbols.length > 0);
}

/**
 * A part as a summary names it, by its reference in every use of the sheet, and with the other sheets that it is on.
 */
export function everyName(call: Call, target: string, units: readonly Units[]): string {
  const refs = unique(units.flatMap(({ symbols, paths }) => symbols.flatMap((sym) => ownRefs(sym, paths))));
  const files = units.map(({ sheet }) => sheet.file).filter((file) => file !== call.sheet.file);
  const also = files.length === 0 ? "" : ` (with its units on ${files.join(", ")})`;
  return (refs.length > 1 ? refs.join(" / ") : shownName(call, target)) + also;
}

/** A target as a summary names it: a handle as it is, unless a part's reference reads the same. */
export function shownName({ handles, used, placed }: Call, target: string): string {
  const part = used.has(target) ? placed.find(({ uuid }) => uuid === handles.get(target)) : undefined;
  return part?.refs[0] ?? target;
}

export function promise(call: Call, sym: CstList, expectation: EditExpectation, joined?: Joined): void {
  call.promises.push({ expectation, uuid: firstAtom(sym, "uuid"), ...(joined && { joined }) });
}

/** The placed symbols of one version of the sheet, by uuid and by reference. */
interface SymbolsNow {
  sheet: SheetFile;
  byUuid: Map<string, CstList>;
  byRef: Map<string, CstList[]>;
}

function symbolsNow(call: Call): SymbolsNow {
  if (call.symbols?.sheet === call.sheet) return call.symbols;
  const found: SymbolsNow = { sheet: call.sheet, byUuid: new Map(), byRef: new Map() };
  for (const sym of call.sheet.symbols()) {
    found.byUuid.set(uuidOf(sym), sym);
    for (const ref of new Set(ownRefs(sym, call.paths))) found.byRef.set(ref, [...(found.byRef.get(ref) ?? []), sym]);
  }
  call.symbols = found;
  return found;
}

/** A target by the reference that it has got for this call, where it had none: several parts can be called R?. */
export function numberedName(call: Call, target: string): string {
  const refs = call.handles.has(target) ? undefined : call.context.formerly?.get(target);
  const unclear = refs ? unclearUnits(call, target) : [];
  if (unclear.length > 0) {
    const places = unclear.map((sym) => {
      const { x, y } = pointAt(sym);
      return `${uuidOf(sym)} at ${spot([x, y])}`;
    });
    throw new EditError(`${whyUnclear(call, target, unclear)}, or give the uuid of one: ${places.join(", ")}.`);
  }
  if (refs && refs.size > 1)
    throw new EditError(
      `${refs.size} parts on ${call.sheet.file} are called ${target}. Number them first, with annotate in a call of its own.`,
    );
  return refs ? [...refs][0]! : target;
}

/** The units of a name of which nothing tells which make up one part. */
const unclearUnits = (call: Call, name: string): CstList[] =>
  [...(call.context.formerly?.get(name) ?? [])].flatMap((ref) =>
    call.context.apart?.has(ref) ? (symbolsNow(call).byRef.get(ref) ?? []) : [],
  );

const whyUnclear = ({ sheet }: Call, name: string, { length }: readonly CstList[]): string =>
  `${length} units on ${sheet.file} are called ${name}, and nothing tells which of them make up one part: ` +
  "number them in KiCad (Tools › Annotate Schematic)";

/** Every call numbers the sheet, so `annotate` only tells what can't be numbered. */
export function tellUnnumbered(call: Call): void {
  for (const name of call.context.formerly?.keys() ?? []) {
    const unclear = unclearUnits(call, name);
    if (unclear.length > 0) call.summary.push(whyUnclear(call, name, unclear));
  }
}

/** The placed symbol that a handle, a uuid or a reference names; of a part with several units the first in the file. */
export function lookUpSymbol(call: Call, target: string): CstList | undefined {
  const { byUuid, byRef } = symbolsNow(call);
  return byUuid.get(call.handles.get(target) ?? target) ?? byRef.get(numberedName(call, target))?.[0];
}

export function findSymbol(call: Call, target: string): CstList {
  const sym = lookUpSymbol(call, target);
  if (!sym) throw new EditError(noPart(call, target));
  return sym;
}

function noPart(call: Call, target: string): string {
  const where = otherSheetsOf(call, target).join(" and ");
  return `No part ${target} on ${call.sheet.file}.${where && ` It is on ${where}: name that sheet.`}`;
}

/** The files of the other sheets that draw a part, or one of its units. */
export function otherSheetsOf({ project, sheet }: Call, ref: string, unit?: number): string[] {
  return [...project.sheets.values()].flatMap((other) => {
    const paths = other.file === sheet.file ? [] : project.instancePaths(other.file);
    const isIt = (sym: CstList) =>
      ownRefs(sym, paths).includes(ref) && (unit === undefined || firstAtom(sym, "unit") === `${unit}`);
    return paths.length > 0 && other.symbols().some(isIt) ? other.file : [];
  });
}

/** A part's pin by number or, failing that, by name, in whichever of its units has it. */
export function findPin(call: Call, text: string): FoundPin {
  const [target, wanted] = splitGiven(call, text);
  if (!target) throw new EditError(`“${text}” is not a pin; write it as REF.PIN, e.g. U9.3 or U9.VDD.`);
  const units = unitsOf(call, target);
  if (units.length === 0) throw new EditError(noPart(call, target));
  const found = pinOf(call, units, target, wanted);
  if (!found) throw new EditError(noPin(call, units, target, wanted));
  if (hasNumber(found.pin, wanted)) return found;
  const pins = symbolPins(found.sym, call.sheet.placedLib(found.sym)!);
  if (!isUnsurePair(pins.map(({ name }) => name)) || isCommonAnode(found.pin, pins)) return found;
  const told = pins.map(({ number, name }) => `${target}.${number} (${name})`);
  throw new EditError(
    `“${text}” may be another pin than its name says. Write its number: ${sortedNames(told).join(", ")}. ${UNSURE_PAIR}`,
  );
}

/**
 * Whether the one pin A of a pair of diodes is surely its common anode: that is drawn as far from one cathode as from the
 * other. In KiCad's BAV99, a pair in series, the pin A stands at one end.
 */
function isCommonAnode(pin: SymbolPin, pins: readonly SymbolPin[]): boolean {
  const others = pins.filter(({ name }) => name !== pin.name);
  const [one, other] = others.map(({ at }) => Math.hypot(at.x - pin.at.x, at.y - pin.at.y));
  return others.length === 2 && round4(one!) === round4(other!);
}

/** Of a part with several units, a pin may be in one that is drawn on another sheet, or not at all. */
function noPin(call: Call, units: readonly CstList[], target: string, wanted: string): string {
  const first = units[0]!;
  const library = call.sheet.placedLib(first);
  if (!library)
    return `${target}’s pins aren’t known: the schematic lacks its symbol ${embeddedName(first)}. ${UNDRAWN_REMEDY}`;
  const drawings = childrenOf(library, "symbol");
  const isIn = (what: "number" | "name", isIt: (text: string) => boolean) => (drawing: CstList) =>
    childrenOf(drawing, "pin").some((pin) => isIt(firstAtom(pin, what)));
  const home =
    drawings.find(isIn("number", (number) => number === wanted || pinNumbers(number).includes(wanted))) ??
    drawings.find(isIn("name", (name) => plainName(name) === plainName(wanted)));
  const unit = home && unitAndStyle(home)?.[0];
  if (!unit) return `${target} has no pin “${wanted}”. It has ${pinsOf(call, units)}.`;
  const ref = ownRefs(first, call.paths)[0] ?? target;
  const [file] = otherSheetsOf(call, ref, unit);
  const where = file ? `is on ${file}: name that sheet` : `isn’t placed yet: place it with ref ${ref} and unit ${unit}`;
  return `${target}’s pin “${wanted}” is in its unit ${unit}, which ${where}.`;
}

/** A placed symbol's pins; none where the sheet lacks its drawing, be it of one unit alone. */
function drawnPins(call: Call, sym: CstList): readonly SymbolPin[] {
  const lib = call.sheet.placedLib(sym);
  return lib ? symbolPins(sym, lib) : [];
}

/** So many pins of a part are named. */
const MOST_NAMED = 40;

/** A part's pins in words: "1 (K), 2 (A)". */
function pinsOf(call: Call, units: readonly CstList[]): string {
  const pins = units.flatMap((sym) => drawnPins(call, sym));
  const told = pins.map(({ number, name }) => (["", "~", number].includes(name) ? number : `${number} (${name})`));
  return told.length > 0 ? firstFew(sortedNames(unique(told)), MOST_NAMED, ", ") : "none";
}

/** As `findPin`, for a pin that may well be on another sheet. */
export function lookUpPin(call: Call, text: string): FoundPin | undefined {
  const [target, wanted] = splitGiven(call, text);
  return pinOf(call, unitsOf(call, target), target, wanted);
}

/**
 * A pin as KiCad's netlist names it, REF.PIN, in the form by which an operation finds it: by its symbol's uuid where a
 * handle is called like the reference.
 */
export function givenFor(call: Call, id: string): string | undefined {
  const [ref, number] = refAndPin(id, (target) => partOf(call, target).length > 0);
  const found = pinOf(call, partOf(call, ref), ref, number);
  return found && (call.handles.has(ref) ? `${uuidOf(found.sym)}.${number}` : id);
}

/** A pin as an operation gives it: by a reference or a handle, and by its number or its name. */
export const splitGiven = (call: Call, text: string) => refAndPin(text, (target) => unitsOf(call, target).length > 0);

/** The pins that a name given as REF.NAME stands for just as well as for the one that was found; none for a number. */
export function namesakesOf(call: Call, text: string, { pin, ref }: FoundPin): FoundPin[] {
  const [target, wanted] = splitGiven(call, text);
  if (hasNumber(pin, wanted)) return [];
  return unitsOf(call, target).flatMap((sym) =>
    drawnPins(call, sym)
      .filter(({ name, number }) => number !== pin.number && plainName(name) === plainName(pin.name))
      .map((other) => ({ sym, pin: other, ref })),
  );
}

const hasNumber = ({ number }: SymbolPin, wanted: string) => number === wanted || pinNumbers(number).includes(wanted);

/** The placed symbols that a handle, a uuid or a reference names. */
export function unitsOf(call: Call, target: string): readonly CstList[] {
  const sym = symbolsNow(call).byUuid.get(call.handles.get(target) ?? target);
  if (sym) return [sym];
  return call.handles.has(target) ? [] : partOf(call, numberedName(call, target));
}

/** The placed symbols of a reference. A handle may be called like it and stand for another part. */
const partOf = (call: Call, ref: string): readonly CstList[] => symbolsNow(call).byRef.get(ref) ?? [];

function pinOf(call: Call, units: readonly CstList[], target: string, wanted: string): FoundPin | undefined {
  const byName = plainName(wanted);
  const tests = [(pin: SymbolPin) => hasNumber(pin, wanted), (pin: SymbolPin) => plainName(pin.name) === byName];
  for (const test of tests)
    for (const sym of units) {
      const pin = drawnPins(call, sym).find(test);
      if (!pin) continue;
      const refs = ownRefs(sym, call.paths);
      return { sym, pin, ref: refs.includes(target) ? target : (refs[0] ?? target) };
    }
  return undefined;
}

/** What the netlist calls a drawn pin, as REF.PIN: one of several numbers goes by each, except in KiCad 9. */
export function pinIds(call: SheetsNow, ref: string, { number }: SymbolPin): string[] {
  const whole = `${ref}.${number}`;
  return call.nets.before.has(whole) ? [whole] : pinNumbers(number).map((one) => `${ref}.${one}`);
}

/** A pin and those of its symbol that are drawn on top of it. They are one connection. */
export function stackOf(call: Call, { sym, pin }: FoundPin): SymbolPin[] {
  const pins = symbolPins(sym, call.sheet.placedLib(sym)!).filter((other) => key(other.at) === key(pin.at));
  // KiCad never joins a pin of this type to a net
  return [pin, ...pins.filter(({ number, type }) => number !== pin.number && type !== "no_connect")];
}

/** The pin where further units of its part draw it, too, as those of a dual amplifier do with its supply pins. */
export function redrawn(call: Call, { sym, pin, ref }: FoundPin): FoundPin[] {
  const units = ref.endsWith("?") ? [] : partOf(call, ref).filter((unit) => unit !== sym);
  return units.flatMap((unit) =>
    drawnPins(call, unit).flatMap((its) => (its.number === pin.number ? { sym: unit, pin: its, ref } : [])),
  );
}

/** How the sheet's connection points name the pins that a symbol has at a pin's point. */
export function ownEntries(call: Call, { sym, pin }: FoundPin): string[] {
  return symbolPins(sym, call.sheet.placedLib(sym)!)
    .filter((other) => key(other.at) === key(pin.at))
    .map(({ number }) => `pin ${referenceField(sym) ?? "?"}.${number}`);
}

/** Notes that a pin is on another net from now on, or on none; in every use of the sheet, as they share the drawing. */
export function noteMoved(call: Call, found: FoundPin, net: string | undefined): void {
  const { nets } = call;
  for (const ref of new Set([found.ref, ...ownRefs(found.sym, call.paths)]))
    for (const pin of stackOf(call, found))
      for (const id of pinIds(call, ref, pin)) {
        const was = nets.before.get(id);
        // a label joins all that its wire leads to
        if (net !== undefined && was !== undefined && isUnnamed(was) && nets.stays(id)) nets.join(was, net);
        else nets.put(id, net);
      }
}

/** Promises that a pin is joined with nothing but the pins drawn on top of it. */
export function promiseOpen(call: Call, found: FoundPin): void {
  const { sym, ref } = found;
  const stack = stackOf(call, found).flatMap((pin) => pinIds(call, ref, pin).map((id) => refAndPin(id)[1]));
  for (const pin of new Set(stack))
    promise(call, sym, { kind: "pin-unconnected", ref, pin, ...(stack.length > 1 && { stack }) });
}

/** A pin name without its overbars and case, so that ~{CS} is found as cs. */
function plainName(name: string): string {
  return name
    .replace(/~\{([^}]*)\}/g, "$1")
    .replace(/[{}~]/g, "")
    .replaceAll(" ", "_")
    .toLowerCase();
}

/**
 * The promises that KiCad's netlist can show, now that all operations are done. The netlist leaves out references that
 * begin with "#" and parts that are not on the board; a later promise about a pin takes the place of an earlier one.
 */
export function expectations(call: Call, numbered: ReadonlyMap<string, string[]>): EditExpectation[] {
  const symbols = new Map(call.sheet.symbols().map((sym) => [uuidOf(sym), sym]));
  const settled = new Map<string, Omit<Promised, "uuid">>();
  for (const { expectation, uuid, ...more } of call.promises) {
    const sym = symbols.get(uuid);
    const ref = expectation.ref.endsWith("?") ? (numbered.get(uuid)?.[0] ?? expectation.ref) : expectation.ref;
    const shown = !!sym && !ref.startsWith("#") && atomsOf(child(sym, "on_board"))[0] !== "no";
    if (!shown && (expectation.kind === "part" || expectation.kind === "pin-on-net")) continue;
    const about = "pin" in expectation ? `${ref}.${expectation.pin}` : ref;
    settled.delete(about);
    settled.set(about, { expectation: { ...expectation, ref }, ...more });
  }

  /** A pin that was on the net before and that no operation has taken off it. */
  const pinOn = (net: string, except: string) =>
    [...call.nets.before].find(([pin, its]) => {
      return its === net && pin !== except && call.nets.stays(pin) && !refAndPin(pin)[0].endsWith("?");
    })?.[0];
  const nets = new Set(call.nets.before.values());
  const first = new Map<Joined, string>();
  return [...settled].map(([about, { expectation, joined }]) => {
    if (!joined || expectation.kind !== "pin-on-net") return expectation;
    const other = first.get(joined);
    if (other === undefined) first.set(joined, about);
    const old = joined.formerly === undefined ? undefined : pinOn(joined.formerly, about);
    const beside = old ?? other;
    const anyName = joined.anyName && old !== undefined;
    const namesakes = other === undefined ? [...nets].filter((net) => lastPart(net) === expectation.net) : [];
    const apart = namesakes.flatMap((net) => pinOn(net, about) ?? []);
    return {
      ...expectation,
      ...(anyName && { anyName }),
      ...(beside !== undefined && { beside }),
      ...(apart.length > 1 && { apart }),
    };
  });
}

export const spot = ([x, y]: Readonly<Point>) => `(${round4(x)}, ${round4(y)})`;

export function referenceField(sym: CstList): string | undefined {
  return properties(sym).get("Reference");
}
