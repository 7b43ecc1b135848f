// Forecasts a part swap, and turns one placed unit over to its new symbol. A part is one reference with all its units,
// on every sheet that draws it; only the design's own sheets count, since a folder can hold several designs.

import { distributorOf, isSourcingField, mpnOf, numberField, partNumbers } from "@gavrovesk/protocol/fabs";
import { footprintFilter, itemName } from "@gavrovesk/protocol/kicad/libid";
import { UNDRAWN_REMEDY } from "@gavrovesk/protocol/kicad/reports";
import {
  isAmount,
  isSubstituteFor,
  namesValue,
  otherPackage,
  outgrownNumbers,
  quantity,
  symbolsNumbers,
  tellsPart,
} from "@gavrovesk/protocol/partvalue";
import { allOf, firstFew } from "@gavrovesk/protocol/text";
import type { PinMap } from "@gavrovesk/protocol/wire/parts";
import { atomsOf, type CstList, child, childrenOf, parseCst } from "../cst.js";
import type { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { format, type KicadExpr, L, str, toForm } from "../format.js";
import { refuseFormat } from "../ops/call.js";
import { allUnitPins, embeddable, type LibrarySymbolText } from "../ops.js";
import {
  angleAt,
  asCalled,
  embeddedName,
  fieldName,
  firstAtom,
  instanceRefs,
  isPrivate,
  key,
  netOfPin,
  ownRefs,
  pointAt,
  properties,
  type SchematicProject,
  type SheetFile,
  USUAL_FIELDS,
  unitAndStyle,
  unitItems,
} from "../schematic.js";
import { formFor, hiddenField, sheetSyntax, writeField } from "../sheetitems.js";
import { numberOf } from "../util.js";
import { type ValueText, valueTexts } from "../valuetexts.js";
import {
  byNumber,
  clash,
  type LibraryPin,
  type PinPlan,
  type PinSide,
  pinName,
  planPins,
  uniqueByNumber,
} from "./pinplan.js";

export interface SwapRequest {
  ref: string;
  /** The new symbol, "Lib:Name"; the part's own to keep it and change only fields. */
  lib: string;
  pins?: PinMap | undefined;
  value?: string | undefined;
  footprint?: string | undefined;
  /** Null removes a field. */
  fields?: Readonly<Record<string, string | null>> | undefined;
  /** Other parts that take the same value, footprint and fields, while each part keeps its symbol. */
  alike?: readonly string[] | undefined;
}

export interface SwapContext {
  /** Symbols on offer, by "Lib:Name". */
  library: ReadonlyMap<string, LibrarySymbolText>;
  /** REF.PIN to net name, from KiCad's netlist before the swap. */
  pinNets: ReadonlyMap<string, string>;
  uuid?: (() => string) | undefined;
}

export interface PlacedUnit {
  file: string;
  /** The placed symbol's. */
  uuid: string;
  unit: number;
}

export interface FieldChange {
  name: string;
  /** Null when the part lacks the field. */
  from: string | null;
  /** Null to remove the field. */
  to: string | null;
  /** The only parts that it is for: those where the field repeated the old value. */
  refs?: string[];
}

export interface SwapPlan {
  ref: string;
  /** The old and the new symbol's "Lib:Name". */
  from: string;
  to: string;
  /** Every reference that changes: one for each use of a part's sheet. */
  refs: string[];
  sheets: string[];
  oldPins: LibraryPin[];
  newPins: LibraryPin[];
  pins: PinPlan;
  fields: FieldChange[];
  /** Fields that go on showing the old value on the sheet. */
  stillShown: { name: string; text: string }[];
  /** Any of them refuses the swap. */
  errors: string[];
  /** No pin map mends an error. Then there is none about the map, which nobody should fill in for nothing. */
  impossible: boolean;
  /** The errors that are about the pin map. */
  pinErrors: string[];
  /** Some of them are about an old pin whose connection no new pin takes. */
  unmapped: boolean;
  warnings: string[];
}

/** A library symbol as a form to embed, and the same parsed. */
export interface NewSymbol {
  form: KicadExpr;
  list: CstList;
}

/** The side of the body on which a pin of that angle sits. */
const SIDES: Readonly<Record<number, PinSide>> = { 0: "left", 90: "bottom", 180: "right", 270: "top" };

export function libraryPins(lib: CstList): LibraryPin[] {
  return childrenOf(lib, "symbol").flatMap((drawing) => {
    const [unit, style] = unitAndStyle(drawing) ?? [0, -1];
    if (style !== 0 && style !== 1) return [];
    return childrenOf(drawing, "pin").map((pin): LibraryPin => {
      const angle = Math.round(angleAt(pin));
      const side = SIDES[((angle % 360) + 360) % 360];
      return {
        number: firstAtom(pin, "number"),
        name: firstAtom(pin, "name"),
        type: atomsOf(pin)[0] ?? "",
        unit,
        ...(side && { side }),
        at: key(pointAt(pin)),
      };
    });
  });
}

export function unitCount(lib: CstList): number {
  return Math.max(1, ...childrenOf(lib, "symbol").map((drawing) => unitAndStyle(drawing)?.[0] ?? 1));
}

interface Unit extends PlacedUnit {
  symbol: CstList;
  refs: string[];
}

function unitsOf(project: SchematicProject, ref: string): Unit[] {
  return [...project.sheets.values()].flatMap((sheet) => {
    const paths = project.instancePaths(sheet.file);
    if (!paths.length) return [];
    return sheet.symbols().flatMap((symbol): Unit[] => {
      const refs = ownRefs(symbol, paths);
      if (!refs.includes(ref)) return [];
      const unit = numberOf(firstAtom(symbol, "unit"), 1);
      return [{ file: sheet.file, uuid: firstAtom(symbol, "uuid"), unit, symbol, refs }];
    });
  });
}

function alikeUnits(project: SchematicProject, { alike = [] }: SwapRequest): Unit[] {
  return alike.flatMap((ref) => {
    const units = unitsOf(project, ref);
    if (!units.length) throw new EditError(`No part ${ref} in this schematic.`);
    return units;
  });
}

export function placedUnits(project: SchematicProject, ref: string): PlacedUnit[] {
  return unitsOf(project, ref).map(({ file, uuid, unit }) => ({ file, uuid, unit }));
}

/** The symbol that a sheet of the design embeds already, else the library's. */
export function newSymbol(project: SchematicProject, context: SwapContext, libId: string): NewSymbol {
  for (const sheet of project.sheets.values()) {
    const list = sheet.libSymbol(libId);
    // another design in the folder can hold an older copy, with other pins
    if (list && project.instancePaths(sheet.file).length > 0) return { form: toForm(sheet.text, list), list };
  }
  const symbol = context.library.get(libId);
  if (!symbol) throw new EditError(`The symbol ${libId} was not found in the installed libraries.`);
  const form = embeddable(symbol);
  return { form, list: parseCst(format(form)) };
}

/** Whether a value is the name of a library symbol's part, perhaps with a packaging code after it. */
export function namesPart(value: string, libId: string): boolean {
  const name = libId.slice(libId.lastIndexOf(":") + 1).toLowerCase();
  return name.length >= 4 && value.toLowerCase().startsWith(name.slice(0, 6));
}

/** KiCad calls the net of a pin that is alone "unconnected-…". */
export function isConnected(net: string | undefined): net is string {
  return !!net && !net.startsWith("unconnected-");
}

export function pinLabel({ number, name }: { number: string; name: string }): string {
  return name && name !== "~" && name !== number ? `${number} (${name})` : number;
}

/** What a swap would do. Throws `EditError` only where no plan can be made at all. */
export function planSwap(project: SchematicProject, asked: SwapRequest, context: SwapContext): SwapPlan {
  const { ref, lib } = asked;
  const units = unitsOf(project, ref);
  const first = units[0];
  if (!first) throw new EditError(`No part ${ref} in this schematic.`);
  const request = asked.fields ? { ...asked, fields: asCalled(first.symbol, asked.fields) } : asked;
  const errors: string[] = [];
  const libId = ({ symbol }: Unit) => firstAtom(symbol, "lib_id");
  const from = libId(first);
  const other = units.find((unit) => libId(unit) !== from);
  if (other) {
    const symbols = `${from}, ${libId(other)}`;
    errors.push(`The units of ${ref} use different symbols (${symbols}); replace them one symbol at a time in KiCad.`);
  }

  const oldLib = project.sheet(first.file).placedLib(first.symbol);
  if (!oldLib) {
    const name = embeddedName(first.symbol);
    throw new EditError(`${name} is placed but not embedded in lib_symbols of ${first.file}. ${UNDRAWN_REMEDY}`);
  }
  const symbol = lib === from ? null : newSymbol(project, context, lib);
  const newLib = symbol?.list ?? oldLib;

  const refs = [...new Set(units.flatMap((unit) => unit.refs.map((own) => own || ref)))].sort(byNumber);
  const netOf = (use: string, pin: string) => netOfPin(context.pinNets, use, pin);
  const oldPins = libraryPins(oldLib).map((pin) => {
    const net = netOf(ref, pin.number);
    return net === undefined ? pin : { ...pin, net };
  });
  const newPins = libraryPins(newLib);
  if (oldPins.length && !newPins.length) {
    errors.push(`${lib} has no pins (the symbol it derives from was not found); it cannot replace ${ref}.`);
  }

  const sameNet = (a: string, b: string) =>
    refs.every((use) => isConnected(netOf(use, a)) && netOf(use, a) === netOf(use, b));
  const pins = planPins(oldPins, newPins, request.pins, sameNet);
  const count = unitCount(newLib);
  const lacking = units.filter(({ unit }) => unit > count);
  errors.push(...lacking.map(({ unit }) => `${ref} uses unit ${unit}; ${lib} has ${count}.`));
  if (lacking.length > 0)
    errors.push(`Place ${lib} as a new part, under a reference of its own, and delete ${ref} then.`);
  const placed = new Set(units.map(({ unit }) => unit));
  const unplaced = lib === from ? [] : unplacedPins(oldPins, newPins, pins, placed);
  if (unplaced.length > 0) {
    const inUnits = [...new Set(unplaced.map(({ unit }) => unit))].sort((a, b) => a - b);
    const where = `${inUnits.length > 1 ? "units" : "unit"} ${allOf(inUnits)}`;
    const which = `${unplaced.length > 1 ? "pins" : "pin"} ${firstFew(unplaced.map(pinLabel), 6, ", ")}`;
    errors.push(`${lib} has ${which} in ${where}, which ${ref} does not place.`, otherWay(ref));
  }
  const pinErrors = [
    ...pins.errors,
    ...unitErrors(pins, { lib: oldLib, pins: oldPins }, { lib: newLib, pins: newPins }),
  ];
  const open = pins.added.filter((pin) => pin.type !== "no_connect");
  // An enable pin on the supply's net isn't kept by the supply pin while the new part's own stays open.
  const isSpare = (pin: LibraryPin) => !open.some((to) => !clash(pin.type, to.type));
  const nameOf = new Map(oldPins.map(({ number, name }) => [number, pinName(name)]));
  let unmapped = false;
  for (const use of refs) {
    for (const { pin, given, joined } of pins.dropped) {
      const net = netOf(use, pin.number);
      if (given || !isConnected(net)) continue;
      const keepers = pins.carry.filter((carry) => netOf(use, carry.from) === net);
      const isJoined = joined || keepers.some(({ from }) => nameOf.get(from) === pinName(pin.name));
      if (keepers.length && (isJoined || isSpare(pin))) continue;
      const where = use === ref ? "" : ` of ${use}`;
      pinErrors.push(`Pin ${pinLabel(pin)}${where} is on ${net}; no new pin takes its connection.`);
      unmapped = true;
    }
  }
  const apart: string[] = [];
  for (const { from: old, to } of pins.carry) {
    const unit = newPins.find((pin) => pin.number === to)?.unit;
    const net = netOf(ref, old);
    if (!unit || !isConnected(net) || placed.has(unit)) continue;
    apart.push(`Pin ${old} is on ${net}; ${lib} has pin ${to} in unit ${unit}, which ${ref} does not place.`);
  }
  if (apart.length > 0) pinErrors.push(...apart, otherWay(ref));

  const others = alikeUnits(project, request);
  if (others.length && lib !== from) errors.push("Several parts at once keep their symbols; replace these one by one.");
  const fields = others.length
    ? changesForAll([...units, ...others], request)
    : fieldChanges(first.symbol, oldLib, newLib, request, pins.carry);
  const repeating = repeatingFields([...units, ...others], fields, request);
  fields.push(...repeating.filter(({ to }) => to !== null));
  const stillShown = repeating.filter(({ to }) => to === null);
  const warnings = stillShown.map(
    ({ name, from, refs }) => `The sheet still shows ${from} beside ${refs.join(", ")}: set ${name}, too.`,
  );
  if (refs.length > 1) {
    const others = refs.filter((use) => use !== ref);
    const change = others.length > 1 ? "change" : "changes";
    warnings.push(`${ref} is on a sheet used ${refs.length} times; ${others.join(", ")} ${change} with it.`);
  }
  if (open.length) {
    warnings.push(`New pins left unconnected: ${open.map((pin) => `${pinLabel(pin)} ${pin.type}`).join(", ")}.`);
  }
  const supplies = open.filter((pin) => pin.type === "power_in");
  if (supplies.length) {
    warnings.push(`Connect power input${supplies.length > 1 ? "s" : ""} ${supplies.map(pinLabel).join(", ")}.`);
  }
  warnings.push(...pins.notes);
  const [own, offered] = [properties(first.symbol), properties(newLib)];
  if (lib === from) warnings.push(...keptNumbers(ref, own, offered, fields));
  else {
    warnings.push(...keptFields(own, offered, fields, request));
    warnings.push(...broughtNumbers(ref, own, offered, fields));
  }

  const sheets = [...new Set([...units, ...others].map((unit) => unit.file))];
  errors.push(...sheets.flatMap((file) => whyNotWritten(project.sheet(file), lib, symbol)));
  const plan: SwapPlan = {
    ref,
    from,
    to: lib,
    refs: [...new Set([...refs, ...others.flatMap((unit) => unit.refs.filter(Boolean))])].sort(byNumber),
    sheets,
    oldPins,
    newPins,
    pins,
    fields,
    stillShown: stillShown.map(({ name, from }) => ({ name, text: from })),
    errors: pinErrors,
    impossible: false,
    pinErrors,
    unmapped,
    warnings,
  };
  return refusedFor(plan, errors);
}

/** The plan with errors that no pin map mends. */
export function refusedFor(plan: SwapPlan, errors: readonly string[]): SwapPlan {
  if (errors.length === 0) return plan;
  const known = plan.impossible ? plan.errors : [];
  return { ...plan, errors: [...known, ...errors], impossible: true, pinErrors: [], unmapped: false };
}

const otherWay = (ref: string): string =>
  `Keep ${ref}’s symbol and change only its footprint and value, or delete ${ref} and place the new part with all its units.`;

/**
 * The new pins that the old connections need and that are in units which the sheets lack: old symbols have their supply
 * pins in every unit, newer ones in a unit of their own. None while another pin map may do without them.
 */
function unplacedPins(
  oldPins: readonly LibraryPin[],
  newPins: LibraryPin[],
  { carry, dropped }: PinPlan,
  placed: ReadonlySet<number>,
): LibraryPin[] {
  const here = newPins.filter(({ unit }) => unit === 0 || placed.has(unit));
  const numbers = new Set(here.map(({ number }) => number));
  const unplaced = uniqueByNumber(newPins).filter(({ number }) => !numbers.has(number));
  const supplies = unplaced.filter(isSupply);
  const netsOf = (pins: readonly LibraryPin[]) => new Set(pins.map(({ net }) => net).filter(isConnected)).size;

  const unwanted = new Set(dropped.filter(({ given }) => given).map(({ pin }) => pin.number));
  const wanted = oldPins.filter(({ number }) => !unwanted.has(number));
  if (netsOf(wanted) > numbers.size) return unplaced;
  // A supply can't go to a signal's pin, unless somebody says so.
  const given = new Set(carry.filter(({ by }) => by === "given").map(({ from }) => from));
  const matched = new Set(
    carry.filter(({ to }) => supplies.some(({ number }) => number === to)).map(({ from }) => from),
  );
  const supplied = wanted.filter((pin) => !given.has(pin.number) && (isSupply(pin) || matched.has(pin.number)));
  const takers = here.filter((pin) => isSupply(pin) || pin.type === "passive" || pin.type === "unspecified");
  return netsOf(supplied) > new Set(takers.map(({ number }) => number)).size ? supplies : [];
}

const isSupply = ({ type }: LibraryPin): boolean => type === "power_in";

/** Why a sheet can't take the change, whatever the pin map; `symbol` is the new one, if it is another. */
function whyNotWritten(sheet: SheetFile, lib: string, symbol: NewSymbol | null): string[] {
  try {
    refuseFormat(sheet);
    if (symbol && !sheet.libSymbol(lib)) formFor(sheet, symbol.form);
    return [];
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return [error.message];
  }
}

interface LibrarySymbol {
  lib: CstList;
  pins: readonly LibraryPin[];
}

function unitErrors(plan: PinPlan, old: LibrarySymbol, now: LibrarySymbol): string[] {
  if (unitCount(now.lib) === 1 && unitCount(old.lib) === 1) return [];
  const errors: string[] = [];
  const unitOf = ({ pins }: LibrarySymbol, number: string) => pins.find((pin) => pin.number === number)?.unit;
  for (const { from, to } of plan.carry) {
    const [a, b] = [unitOf(old, from), unitOf(now, to)];
    if (a && b && a !== b) {
      errors.push(`Pin ${from} is in unit ${a} and pin ${to} in unit ${b}; a connection cannot move between units.`);
    }
  }
  return errors;
}

/** Warnings about what is still the old part's: numbers that would buy that one, and texts that speak of it. */
function keptNumbers(
  ref: string,
  own: ReadonlyMap<string, string>,
  offered: ReadonlyMap<string, string>,
  changes: readonly FieldChange[],
): string[] {
  const fields = changed(own, changes);
  const value = changes.find(({ name }) => name === "Value");
  const [was, now] = [value?.from ?? "", value?.to ?? ""];
  const footprint = fields.get("Footprint") ?? "";
  const outgrown = outgrownNumbers({ value: was, fields: own }, { ref, value: now, footprint, fields });
  const warnings = outgrown.map(
    ([name, number]) =>
      `${numberField(fields, name)} kept as ${number}, the number of the ${was} part; set the new one's.`,
  );
  if (outgrown.length === 0) {
    const [old, next] = [own, fields].map((each) => ({ footprint: each.get("Footprint") ?? "", fields: each }));
    const { from, numbers } = otherPackage(old!, next!);
    for (const [name, number] of numbers)
      warnings.push(
        `${numberField(fields, name)} kept as ${number}, the number of the part in ${from}; set the new one's.`,
      );
  }
  // With another maker's number it is another part, whatever its value.
  const isRenumbered = mpnOf(own) !== "" && mpnOf(fields) !== "" && mpnOf(own) !== mpnOf(fields);
  const isOther = was !== "" && !isAmount(ref, now) && !namesPart(now, was);
  const bought = new Map(partNumbers(fields));
  const replaced = partNumbers(own).filter(([name, number]) => bought.get(name) !== number);
  const isRedrawn = changes.some(({ name }) => name === "Value" || name === "Footprint");
  const isAnother = warnings.length > 0 || (isRedrawn && replaced.length > 0);
  const isStale = (name: string, text: string) => {
    // A distributor's page has its number in the link.
    if (name === "Datasheet") return isOther || replaced.some(([, number]) => text.includes(number));
    if (/^description$/i.test(name)) return isAnother && text !== offered.get(name);
    if (distributorOf(name)) return isRenumbered && outgrown.length === 0;
    return ![...USUAL_FIELDS].includes(name) && !isSourcingField(name) && isSubstituteFor(text, was, now);
  };
  for (const [name, text] of own)
    if (!isBlank(text) && fields.get(name) === text && isStale(name, text)) warnings.push(keptAs(name, text));
  return warnings;
}

/** Warnings about numbers of the new symbol's own part, where the value is another one. */
function broughtNumbers(
  ref: string,
  own: ReadonlyMap<string, string>,
  offered: ReadonlyMap<string, string>,
  changes: readonly FieldChange[],
): string[] {
  const fields = changed(own, changes);
  const value = fields.get("Value") ?? "";
  const symbol = { value: offered.get("Value") ?? "", numbers: partNumbers(offered) };
  return symbolsNumbers({ ref, value, fields }, symbol).map(
    ([name, number]) => `${name} is ${number}, the number of the ${symbol.value} part; set that of the ${value} part.`,
  );
}

const keptAs = (name: string, value: string): string => `${name} kept as ${value}; update it for the new part.`;

/** Warnings about fields that still speak of the old part. */
function keptFields(
  own: ReadonlyMap<string, string>,
  offered: ReadonlyMap<string, string>,
  changes: FieldChange[],
  request: SwapRequest,
): string[] {
  const warnings: string[] = [];
  const asked = askedFields(request);
  const isKept = (name: string) =>
    !isBlank(own.get(name)) &&
    own.get(name) !== offered.get(name) &&
    !changes.some((change) => change.name === name) &&
    !asked.has(name);
  const isBought = boughtAs(own, changes, request.lib);
  for (const [name, value] of own)
    if (tellsPart(name) && isKept(name) && !(isBought && isSourcingField(name))) warnings.push(keptAs(name, value));
  const model = [...own.keys()].filter((name) => isModelField(name) && isKept(name));
  if (model.length) warnings.push(`Simulation model kept (${model.join(", ")}); update it for the new part.`);
  if (isKept("Footprint")) {
    const offer = offered.get("Footprint");
    const better = offer ? ` (${request.lib}’s own is ${offer})` : "";
    warnings.push(`Footprint kept: ${own.get("Footprint")}${better}. Check that its pads match the new pins.`);
  }
  const value = own.get("Value") ?? "";
  if (isKept("Value") && !isAmount(own.get("Reference") ?? "", value))
    warnings.push(`Value kept as ${value}; set the new part's value.`);
  return warnings;
}

/**
 * Whether a kept number names the new part, as where a part gets its earlier symbol back: it vouches for all. One that
 * says more of the old part, the DGK of THVD1400DGKR, is that one's.
 */
function boughtAs(own: ReadonlyMap<string, string>, changes: readonly FieldChange[], lib: string): boolean {
  const bought = new Set(partNumbers(changed(own, changes)).map(([, number]) => number));
  const value = changes.find(({ name }) => name === "Value");
  const names = [itemName(lib), value?.to ?? ""].filter((name) => quantity(name) === null);
  const old = value?.from ?? "";
  const isNew = (number: string) => (now: string) =>
    namesValue(number, now) && !(old.length > now.length && namesValue(number, old));
  return partNumbers(own).some(([, number]) => bought.has(number) && names.some(isNew(number)));
}

const changed = (own: ReadonlyMap<string, string>, changes: readonly FieldChange[]): Map<string, string> =>
  new Map([...own, ...changes.map(({ name, to }) => [name, to ?? ""] as const)]);

const isBlank = (value = ""): boolean => value === "" || value === "~";

/** Whether a library symbol is one part's, as KiCad's 1N4007 is and its D isn't: only such a one has these. */
const isOnePart = (fields: ReadonlyMap<string, string>): boolean =>
  ["Footprint", "Datasheet"].some((name) => !isBlank(fields.get(name)));

/** Symbols from elsewhere have a "DESCRIPTION" beside KiCad's own field, with the same text. */
const sameField = (name: string, value: string): string => `${name.toLowerCase()}\n${value}`;

const isModelField = (name: string): boolean => /^(?:Sim\.|Spice_)/.test(name);

function fieldChanges(
  symbol: CstList,
  oldLib: CstList,
  newLib: CstList,
  request: SwapRequest,
  carry: PinPlan["carry"],
): FieldChange[] {
  const [own, old] = [properties(symbol), properties(oldLib)];
  // A private field is a note of the library's makers; as a plain field it would reach the board and the BOM.
  const notes = childrenOf(newLib, "property").filter(isPrivate).map(fieldName);
  const offered = new Map([...properties(newLib)].filter(([name]) => !notes.includes(name)));
  const oldName = atomsOf(oldLib)[0] ?? "";
  const changing = oldName !== atomsOf(newLib)[0];
  const isOther = changing && isOnePart(offered);
  const wanted = new Map<string, string | null>();

  const followsLibrary = (name: string) => {
    const value = own.get(name) ?? "";
    if (isBlank(value) || value === (old.get(name) ?? "")) return true;
    if (name !== "Value") return isOther && !isBlank(offered.get(name));
    return changing && (namesPart(value, oldName) || (isOther && !isAmount(own.get("Reference") ?? "", value)));
  };
  for (const name of ["Value", "Datasheet", "Description"]) {
    const offer = offered.get(name);
    if (offer === undefined || !followsLibrary(name)) continue;
    // KiCad's libraries have "~" for none, which its netlist tells as "".
    if (!isBlank(offer)) wanted.set(name, offer);
    else if (!isBlank(own.get(name))) wanted.set(name, "");
  }
  const footprint = own.get("Footprint") ?? "";
  const offer = offered.get("Footprint");
  // Another one that somebody has chosen stays where the new symbol allows it, as a variant for soldering by hand.
  const isChosen = footprint !== "" && footprint !== (old.get("Footprint") ?? "");
  const isAllowed = isChosen && footprintFilter(offered.get("ki_fp_filters"))?.(footprint);
  if (changing && offer && !isAllowed) wanted.set("Footprint", offer);
  for (const [name, value] of own) {
    if (!changing || !isSourcingField(name) || !followsLibrary(name)) continue;
    wanted.set(name, offered.get(name) ?? (isBlank(value) ? value : null));
  }
  // Whatever else came with the old part's symbol tells of that part, under any name: its package, height or price.
  if (changing && (isOther || isOnePart(old))) {
    const came = new Set([...old].map(([name, value]) => sameField(name, value)));
    for (const [name, value] of own) {
      const isPlain = !USUAL_FIELDS.includes(name) && !isModelField(name) && !wanted.has(name);
      if (isPlain && !isBlank(value) && came.has(sameField(name, value))) wanted.set(name, offered.get(name) ?? null);
    }
  }
  // A model's fields belong together, and name the pins of its own symbol.
  const model = [...own.keys()].filter(isModelField);
  const isNewPart = isOther && own.get("Value") !== offered.get("Value");
  const modelGoes = changing && (isNewPart || model.every((name) => own.get(name) === old.get(name)));
  if (modelGoes) for (const name of model) wanted.set(name, offered.get(name) ?? null);
  const keepsModel = model.length > 0 && !modelGoes;
  const nodes = own.get("Sim.Pins");
  if (nodes && keepsModel && changing) wanted.set("Sim.Pins", renumbered(nodes, carry));
  for (const [name, value] of offered) {
    if (name.startsWith("ki_") || own.has(name) || wanted.has(name) || (keepsModel && isModelField(name))) continue;
    // Some libraries have fields to fill in, or left over.
    if (isBlank(value)) continue;
    wanted.set(name, value);
  }

  for (const [name, value] of askedFields(request)) wanted.set(name, value);
  return [...wanted]
    .map(([name, to]) => ({ name, from: own.get(name) ?? null, to }))
    .filter(({ from, to }) => from !== to);
}

/** A kept model's "1=A 2=K", by the new symbol's pins. */
function renumbered(nodes: string, carry: PinPlan["carry"]): string {
  const pairs = nodes.split(/\s+/).flatMap((pair) => {
    const [pin = "", ...node] = pair.split("=");
    const to = carry.find(({ from }) => from === pin)?.to;
    return to === undefined ? [] : [[to, ...node].join("=")];
  });
  return pairs.length > 0 ? pairs.join(" ") : nodes;
}

function askedFields({ value, footprint, fields = {} }: SwapRequest): Map<string, string | null> {
  const asked = new Map<string, string | null>();
  if (value !== undefined) asked.set("Value", value);
  if (footprint !== undefined) asked.set("Footprint", footprint);
  for (const [name, value] of Object.entries(fields)) {
    if (name === "Reference") throw new EditError("Change references by annotating, not as a field.");
    if (value === null && USUAL_FIELDS.includes(name)) {
      throw new EditError(`${name} cannot be removed; set it to "" instead.`);
    }
    asked.set(name, value);
  }
  return asked;
}

/**
 * What was asked for, as far as any of the parts lacks it. Nothing follows a library: what else they have may differ.
 */
function changesForAll(units: readonly Unit[], request: SwapRequest): FieldChange[] {
  const owns = units.map(({ symbol }) => properties(symbol));
  return [...askedFields(request)].flatMap(([name, to]) => {
    const from = owns.map((own) => own.get(name) ?? null).find((value) => value !== to);
    return from === undefined ? [] : [{ name, from, to }];
  });
}

/** The fields that repeat the old value, with the text that follows the new one; null where that can't be told. */
function repeatingFields(units: readonly Unit[], changes: readonly FieldChange[], request: SwapRequest) {
  const value = changes.find(({ name }) => name === "Value")?.to;
  const settled = new Set([...askedFields(request).keys(), ...changes.map(({ name }) => name)]);
  const found = new Map<string, ValueText & { refs: string[] }>();
  for (const { symbol, refs } of value ? units : [])
    for (const text of valueTexts(symbol, value!)) {
      if (settled.has(text.name)) continue;
      const id = `${text.name}\n${text.to}`;
      const change = found.get(id) ?? { ...text, refs: [] };
      found.set(id, { ...change, refs: [...new Set([...change.refs, ...refs])].sort(byNumber) });
    }
  return [...found.values()];
}

/** Turns one placed unit over to the new symbol, whose copy the sheet embeds. */
export function retarget(
  edit: TextEdit,
  symbol: CstList,
  plan: SwapPlan,
  embedded: CstList,
  uuid: () => string,
  sheet: SheetFile,
): void {
  const libId = child(symbol, "lib_id");
  if (libId) edit.replaceList(libId, L("lib_id", str(plan.to)));
  const libName = child(symbol, "lib_name");
  if (libName) edit.remove(libName);
  resetBodyStyle(edit, symbol, embedded);
  setFields(edit, symbol, plan, sheet);

  const old = childrenOf(symbol, "pin");
  const uuids = new Map(old.map((pin) => [atomsOf(pin)[0] ?? "", firstAtom(pin, "uuid")]));
  const unit = numberOf(firstAtom(symbol, "unit"), 1);
  const drawn =
    sheetSyntax(sheet) === 10 ? allUnitPins(embedded) : unitItems(embedded, unit).filter((item) => item.name === "pin");
  const numbers = new Set(drawn.map((pin) => firstAtom(pin, "number")));
  for (const pin of old) edit.remove(pin);
  const before = child(symbol, "instances");
  const last = symbol.items.at(-1)!;
  for (const number of numbers) {
    const form = L("pin", str(number), L("uuid", str(uuids.get(number) || uuid())));
    if (before) edit.insertBefore(before, form);
    else edit.insertAfter(last, form);
  }
}

/** A unit drawn in a body style that the new symbol lacks, such as De Morgan's, goes back to the usual one. */
function resetBodyStyle(edit: TextEdit, symbol: CstList, embedded: CstList): void {
  const style = child(symbol, "body_style") ?? child(symbol, "convert");
  const atom = style?.items[0];
  if (atom?.kind !== "atom" || atom.value === "1") return;
  const known = childrenOf(embedded, "symbol").some((drawing) => unitAndStyle(drawing)?.[1] === Number(atom.value));
  if (!known) edit.replace(atom, "1");
}

/** Carries out the plan's field changes on one placed unit. */
export function setFields(edit: TextEdit, symbol: CstList, plan: SwapPlan, sheet: SheetFile): void {
  const fields = childrenOf(symbol, "property");
  const last = fields.at(-1);
  for (const { name, to, refs } of plan.fields) {
    if (refs && !instanceRefs(symbol).some(({ reference }) => refs.includes(reference))) continue;
    const field = fields.findLast((one) => fieldName(one) === name);
    if (to === null) {
      if (field) edit.remove(field);
    } else if (field) writeField(edit, field, to, sheetSyntax(sheet));
    else if (last) edit.insertAfter(last, hiddenField(name, to, pointAt(symbol), sheetSyntax(sheet)));
  }
}
