// Tells which net of KiCad's netlist a spot on a sheet lies on. The netlist knows pins only, and calls a net by one of
// its names, so a label's text says little: wires, labels and the ports between sheets are followed to the nearest pin.
// Buses are not followed.

import { lastPart } from "@gavrovesk/protocol/text";
import { hasMember } from "../buses.js";
import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import {
  key,
  ownRefs,
  pieces,
  pointAt,
  properties,
  refAt,
  type SheetPoint,
  symbolPins,
  wirePoints,
} from "../schematic.js";
import { isGlobalNet } from "../sheetitems.js";
import { joinedWith } from "../swap/connections.js";
import { indexOf, isPower, joinsItself, type Label } from "../swap/sheetindex.js";
import { type Call, type FoundPin, ownEntries, pinIds, type SheetsNow, sheetNow, stackOf } from "./call.js";
import { hasName, WHERE_IT_LIES } from "./nets.js";
import { onSegment, textOfLabel } from "./wiring.js";

/** A label's text as KiCad's netlist spells it: a slash in it is not one between sheets. */
export const netText = (text: string): string => text.replaceAll("/", "{slash}");

/** The labels that a new one of this text would join: those of any kind, as KiCad reads them. */
export const labelsNamed = (call: Call, name: string): Label[] =>
  indexOf(call.sheet).labels.filter((label) => netText(label.name) === name);

/** The net that a pin is on now. */
export function currentNet(call: Call, found: FoundPin): string | undefined {
  const { nets } = call;
  const [id = ""] = pinIds(call, found.ref, found.pin);
  const net = nets.netOf(id);
  if (net !== WHERE_IT_LIES) return isOwnName(call, found, net) ? undefined : net;
  if (isAlone(call, found)) return undefined;
  const path = call.paths.find((one) => refAt(found.sym, one) === found.ref) ?? call.paths[0]!;
  const lies = netAt(call, path, found.pin.at, { leftOut: found.sym });
  return lies && !hasLostName(call, path, found.pin.at, lies) ? nets.nameOf(lies) : undefined;
}

/** Whether the call deleted all that named a net at a spot, a new symbol's own name not counted. */
export function hasLostName(call: Call, path: string, at: SheetPoint, net: string, own?: string): boolean {
  if (!call.nets.isCut(net) || !hasName(net)) return false;
  const files = [...call.project.sheets.keys()];
  // a local label gives no name for all sheets, unless it leads to one
  const isHeldBy = (label: string) =>
    net.startsWith("/") || label === net || files.some((file) => isOnBus(call, label, file));
  return [...reachedFrom(call, { file: call.sheet.file, path, spots: [at] })].every(
    (found) => "id" in found || ("name" in found ? found.name === own : !isHeldBy(found.label)),
  );
}

/** Whether nothing but its own symbol is at a pin's point. */
export function isAlone(call: Call, found: FoundPin): boolean {
  const own = ownEntries(call, found);
  return !!call.sheet
    .connectionPoints()
    .get(key(found.pin.at))
    ?.every((what) => own.includes(what));
}

/** Whether nothing is drawn where a label stands. */
export const isLoose = (call: Call, { at }: Label) =>
  call.sheet.connectionPoints().get(key(at))?.length === 1 && !isCrossed(call, at);

/** Whether a wire or bus passes over a point without being joined there. A label would join it. */
export function isCrossed({ sheet }: Call, at: SheetPoint): boolean {
  const there = key(at);
  if (childrenOf(sheet.root, "junction").some((junction) => key(pointAt(junction)) === there)) return false;
  const buses = childrenOf(sheet.root, "bus").flatMap((bus) => pieces(wirePoints(bus)));
  const wires = sheet.segments().filter((ends) => ends.every((end) => key(end) !== there));
  return [...wires, ...buses].some(([a, b]) => onSegment(there, a, b));
}

/** Whether a net has its name from a hidden supply pin, and no pins but those drawn on top of it. */
function isOwnName(call: Call, found: FoundPin, net: string | undefined): boolean {
  const stack = stackOf(call, found);
  if (net === undefined || !stack.some((its) => joinsItself(call.sheet, its, net))) return false;
  const own = stack.flatMap((its) => pinIds(call, found.ref, its));
  return [...call.nets.before].every(([pin, its]) => its !== net || own.includes(pin));
}

/**
 * The net, by its name before the call, at a spot of one use of a sheet: that of the nearest pin that is still on its
 * net, those of the symbol `leftOut` not counted, else the one that a power symbol or a global label names.
 */
export const netAt = (call: Call, path: string, at: SheetPoint, where: Where = {}): string | undefined =>
  liesAt(call, path, at, where).net;

interface Where {
  file?: string;
  leftOut?: CstList;
}

/** What is at a spot. */
export interface Lies {
  net?: string | undefined;
  /** The nearest pin, as REF.PIN, which tells the net. */
  teller?: string;
  /** Where there is no net: the names of global ones there, and the texts of other labels. */
  names: string[];
  labels: string[];
  /** The pins on the way that the call brought, freed or connected. */
  pins: string[];
}

export function liesAt(
  call: Call,
  path: string,
  at: SheetPoint,
  { file = call.sheet.file, leftOut }: Where = {},
): Lies {
  const [names, labels, pins]: [string[], string[], string[]] = [[], [], []];
  for (const found of reachedFrom(call, { file, path, spots: [at] })) {
    if ("symbol" in found && found.symbol === leftOut) continue;
    if ("id" in found) {
      if (call.nets.stays(found.id))
        return { net: call.nets.before.get(found.id), teller: found.id, names, labels, pins };
      pins.push(found.id);
    } else if ("name" in found) names.push(found.name);
    else labels.push(found.label);
  }
  return { net: names.find((name) => isGlobalNet(call.nets.before, name)), names, labels, pins };
}

/** Notes that what held the sheet together at some spots is being removed. */
export function noteCut(call: Call, spots: readonly SheetPoint[], file = call.sheet.file): void {
  for (const path of call.project.instancePaths(file))
    for (const at of spots) {
      const { net, labels } = liesAt(call, path, at, { file });
      const nets = net === undefined ? labels.flatMap((label) => netsOfBus(call, { file, path }, label)) : [net];
      for (const each of nets) call.nets.cut(each);
    }
}

/** The nets that the label of a bus, or of one of its members, can hold together. */
function netsOfBus(call: Call, { file, path }: Omit<Reach, "spots">, text: string): string[] {
  const aliases = busAliases(call);
  const isMember = isOnBus(call, text, file);
  const isIt = (name: string) => (isMember && name === text) || hasMember(text, name, aliases);
  // a member can have another name on the sheets that the bus leads to
  const here = indexOf(sheetNow(call, file)).labels.filter(({ name }) => isIt(netText(name)));
  return [
    ...here.flatMap(({ at }) => netAt(call, path, at, { file }) ?? []),
    ...[...call.nets.before.values()].filter((net) => net.includes("/") && isIt(lastPart(net))),
  ];
}

/** Whether a sheet has a bus with a member of this name: a label alone joins it. */
export function isOnBus(call: Call, name: string, file = call.sheet.file): boolean {
  const sheet = sheetNow(call, file);
  const aliases = busAliases(call);
  const ports = sheet.sheets().flatMap(({ node }) => childrenOf(node, "pin").map(textOfLabel));
  const texts = [...indexOf(sheet).labels.map((label) => label.name), ...ports];
  return texts.some((text) => hasMember(text, name, aliases));
}

function busAliases({ project }: Call): Map<string, string[]> {
  const drawn = [...project.sheets.values()].flatMap(({ root }) => childrenOf(root, "bus_alias"));
  const inSheets = drawn.map((alias) => [atomsOf(alias)[0] ?? "", atomsOf(child(alias, "members"))] as const);
  return new Map([...project.busAliases, ...inSheets]);
}

/** Notes that a symbol is being moved or deleted, or gets another value. */
export function noteMove(call: Call, sym: CstList, file = call.sheet.file): void {
  const sheet = sheetNow(call, file);
  for (const ref of ownRefs(sym, call.project.instancePaths(file))) call.nets.move(ref);
  const library = sheet.placedLib(sym);
  // others hang together by a power symbol or, since KiCad 10, by a jumper
  const jumps =
    child(library ?? sym, "jumper_pin_groups") ?? child(library ?? sym, "duplicate_pin_numbers_are_jumpers");
  const holds = library && (isPower(sheet, sym) || (jumps && atomsOf(jumps)[0] !== "no"));
  if (holds)
    noteCut(
      call,
      symbolPins(sym, library).map(({ at }) => at),
      file,
    );
}

/** Some spots on one use of a sheet. */
interface Reach {
  file: string;
  path: string;
  spots: SheetPoint[];
}

/** A pin, as REF.PIN, the name of a global net, or the text of another label. */
type Reached = { symbol: CstList; id: string } | { name: string; symbol?: CstList } | { label: string };

/** What is joined with a spot of one use of a sheet, the nearest first. */
export function* reachedFrom(call: SheetsNow, from: Reach): Generator<Reached> {
  const reaches = [from];
  const seen = new Set<string>();
  for (const reach of reaches) {
    const spots = reach.spots.filter((spot) => !seen.has(`${reach.path} ${key(spot)}`));
    if (spots.length === 0 || !call.project.sheets.has(reach.file)) continue;
    const sheet = sheetNow(call, reach.file);
    const { pinsAt, labels, labelsAt } = indexOf(sheet);
    const joined = joinedWith(sheet, spots);
    for (const spot of joined) {
      seen.add(`${reach.path} ${spot}`);
      for (const { symbol, power, pin } of pinsAt.get(spot) ?? []) {
        if (!power) yield { symbol, id: pinIds(call, refAt(symbol, reach.path), pin)[0] ?? "" };
        else if (pin.type === "power_in") yield { symbol, name: netText(properties(symbol).get("Value") ?? "") };
      }
      for (const { kind, name } of labelsAt.get(spot) ?? []) {
        yield kind === "global_label" ? { name: netText(name) } : { label: netText(name) };
        const twins = labels.filter((label) => netText(label.name) === netText(name));
        reaches.push({ ...reach, spots: twins.map((label) => label.at) });
        if (kind === "hierarchical_label") reaches.push(...upward(call, reach.path, name));
      }
    }
    reaches.push(...downward(call, reach, joined));
  }
}

/** The sheet pin that a port of a sheet's use leads to. */
function upward(call: SheetsNow, path: string, port: string): Reach[] {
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
function downward(call: SheetsNow, { file, path }: Reach, joined: ReadonlySet<string>): Reach[] {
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
