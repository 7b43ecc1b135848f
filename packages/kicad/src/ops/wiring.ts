// The operations that draw, remove and connect. What they promise is held to KiCad's netlist before anything is written.

import type { Point } from "@gavrovesk/protocol/point";
import { plural } from "@gavrovesk/protocol/text";
import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { type KicadExpr, L, str } from "../format.js";
import {
  firstAtom,
  key,
  ownRefs,
  pointAt,
  pointOfKey,
  SheetFile,
  type SheetPoint,
  type SymbolPin,
  wirePoints,
} from "../schematic.js";
import {
  freeStubEnd,
  insertTopLevel,
  isGlobalNet,
  type LabelKind,
  labelForm,
  rotationFor,
  wireForm,
} from "../sheetitems.js";
import {
  type Call,
  commit,
  type FoundPin,
  findPin,
  hasLeft,
  lastPart,
  lookUpPin,
  lookUpSymbol,
  promise,
  referenceField,
  spot,
} from "./call.js";
import { moveItem } from "./parts.js";
import type { ConnectOp, DeleteOp, DisconnectOp, JunctionOp, LabelOp, NoConnectOp, WireOp } from "./types.js";

export const LABELS: readonly LabelKind[] = ["label", "global_label", "hierarchical_label"];
export const DRAWN: readonly string[] = [...LABELS, "wire", "junction", "no_connect"];

const isLabel = (item: CstList) => (LABELS as readonly string[]).includes(item.name);
const textOfLabel = (label: CstList) => atomsOf(label)[0] ?? "";

interface StraightWire {
  node: CstList;
  a: SheetPoint;
  b: SheetPoint;
}

/** The wires with exactly two points, which is how KiCad draws them. */
export function wiresOf(sheet: SheetFile): StraightWire[] {
  return childrenOf(sheet.root, "wire").flatMap((node) => {
    const [a, b, ...more] = wirePoints(node);
    return a && b && more.length === 0 ? [{ node, a, b }] : [];
  });
}

/** The labels, junctions and no-connect flags at a point, kind by kind. */
export function drawnAt(sheet: SheetFile, point: SheetPoint): CstList[] {
  const there = key(point);
  return [...LABELS, "junction", "no_connect"].flatMap((kind) =>
    childrenOf(sheet.root, kind).filter((item) => key(pointAt(item)) === there),
  );
}

/** Whether the point of a key lies on a wire piece, ends included; wider than the test for a stub's free end. */
export function onSegment(pointKey: string, a: SheetPoint, b: SheetPoint): boolean {
  const near = 0.001;
  const { x, y } = pointOfKey(pointKey);
  return (
    Math.abs((b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x)) < near &&
    x >= Math.min(a.x, b.x) - near &&
    x <= Math.max(a.x, b.x) + near &&
    y >= Math.min(a.y, b.y) - near &&
    y <= Math.max(a.y, b.y) + near
  );
}

function draw(call: Call, kind: string, form: (uuid: string) => KicadExpr): void {
  const uuid = call.uuid();
  const edit = new TextEdit(call.sheet.text);
  insertTopLevel(call.sheet, edit, form(uuid), kind, uuid);
  commit(call, edit);
}

const drawWire = (call: Call, a: SheetPoint, b: SheetPoint) => draw(call, "wire", (uuid) => wireForm(a, b, uuid));
const drawLabel = (call: Call, kind: LabelKind, name: string, at: SheetPoint, angle: number) =>
  draw(call, kind, (uuid) => labelForm(kind, name, at, angle, uuid, "input", call.syntax));
const pointOf = ([x, y]: Readonly<Point>): SheetPoint => ({ x, y });

export function wire(call: Call, op: WireOp): void {
  if (op.points.length < 2) throw new EditError("A wire needs at least two points.");
  for (let i = 1; i < op.points.length; i++) drawWire(call, pointOf(op.points[i - 1]!), pointOf(op.points[i]!));
  call.summary.push(`drew a wire through ${op.points.length} points`);
}

export function label(call: Call, op: LabelOp): void {
  drawLabel(call, op.kind === "global" ? "global_label" : "label", op.name, pointOf(op.at), op.rotation ?? 0);
  call.summary.push(`labeled ${op.name} at ${spot(op.at)}`);
}

export function junction(call: Call, op: JunctionOp): void {
  const [x, y] = op.at;
  draw(call, "junction", (uuid) =>
    L("junction", L("at", x, y), L("diameter", 0), L("color", 0, 0, 0, 0), L("uuid", str(uuid))),
  );
  call.summary.push(`junction at ${spot(op.at)}`);
}

export function noConnect(call: Call, op: NoConnectOp): void {
  const { sym, pin, ref } = findPin(call, op.pin);
  draw(call, "no_connect", (uuid) => L("no_connect", L("at", pin.at.x, pin.at.y), L("uuid", str(uuid))));
  promise(call, sym, { kind: "pin-unconnected", ref, pin: pin.number });
  call.summary.push(`marked ${ref}.${pin.number} not connected`);
}

export function remove(call: Call, op: DeleteOp): void {
  if (op.at) removeAt(call, op.at, op.only);
  else if (op.target) removeTarget(call, op.target);
  else throw new EditError("delete needs target or at.");
}

function removeAt(call: Call, at: Readonly<Point>, only: DeleteOp["only"]): void {
  const there = key(pointOf(at));
  const wires = wiresOf(call.sheet).filter(({ a, b }) => key(a) === there || key(b) === there);
  const hits = [...drawnAt(call.sheet, pointOf(at)), ...wires.map(({ node }) => node)].filter(
    (item) => !only || item.name === only || (only === "label" && isLabel(item)),
  );
  if (hits.length === 0) throw new EditError(`Nothing drawn at ${spot(at)} on ${call.sheet.file}.`);
  removeItems(call, hits);
  call.summary.push(`deleted ${plural(hits.length, "item")} at ${spot(at)}`);
}

function removeItems(call: Call, items: readonly CstList[]): void {
  const edit = new TextEdit(call.sheet.text);
  for (const item of items) edit.remove(item);
  commit(call, edit);
}

function removeTarget(call: Call, target: string): void {
  const { sheet } = call;
  const sym = lookUpSymbol(call, target);
  if (sym) {
    for (const own of ownRefs(sym, call.paths)) {
      const ref = own || target;
      call.loose.add(ref);
      promise(call, sym, { kind: "no-part", ref });
    }
    removeItems(call, [sym]);
  } else {
    const drawn = DRAWN.flatMap((kind) => childrenOf(sheet.root, kind));
    const byUuid = drawn.find((item) => firstAtom(item, "uuid") === target);
    const named = drawn.filter((item) => isLabel(item) && textOfLabel(item) === target);
    if (!byUuid && named.length > 1) {
      const places = named.map((item) => `(${atomsOf(child(item, "at")).slice(0, 2).join(", ")})`).join(", ");
      throw new EditError(`${named.length} labels ${target} on ${sheet.file}, at ${places}. Give at.`);
    }
    const item = byUuid ?? named[0];
    if (!item) throw new EditError(`No part, label or drawn item ${target} on ${sheet.file}.`);
    removeItems(call, [item]);
  }
  call.summary.push(`deleted ${target}`);
}

/**
 * Takes a pin off its net: the wire from the pin goes, back to the next pin, sheet pin, junction, branch or dead end.
 * Where something else stays connected there, it keeps its net: the labels of the wire move to that point. A hierarchical
 * label is the sheet's port and stays too, since the sheets above would lose their connection with it.
 */
export function disconnect(call: Call, op: DisconnectOp): void {
  const { sheet } = call;
  const { sym, pin, ref } = findPin(call, op.pin);
  const own = ownEntry(sym, pin);
  const points = sheet.connectionPoints();
  const isOther = (what: string) =>
    what !== own && (what.startsWith("pin ") || what.startsWith("sheet pin ") || what === "junction");
  const othersAt = (at: string) => !!points.get(at)?.some(isOther);

  const left = new Set(wiresOf(sheet));
  const taken: StraightWire[] = [];
  const endingAt = (at: string) => [...left].filter(({ a, b }) => key(a) === at || key(b) === at);
  const start = key(pin.at);
  const free = new Set([start]);
  let at = start;
  while (taken.length === 0 || !othersAt(at)) {
    const [next, ...branches] = endingAt(at);
    if (!next || branches.length > 0) break;
    left.delete(next);
    taken.push(next);
    at = key(next.a) === at ? key(next.b) : key(next.a);
    if (!othersAt(at) && endingAt(at).length <= 1) free.add(at);
  }

  for (const { a, b } of taken)
    for (const [there, entries] of points)
      if (there !== key(a) && there !== key(b) && onSegment(there, a, b) && entries.some(isOther))
        throw new EditError(`${ref}.${pin.number}'s wire runs through ${entries.join(", ")}; split it there first.`);

  const labels = LABELS.flatMap((kind) => childrenOf(sheet.root, kind)).filter((item) => {
    const there = key(pointAt(item));
    return free.has(there) || taken.some(({ a, b }) => onSegment(there, a, b));
  });
  const flags = childrenOf(sheet.root, "no_connect").filter((item) => key(pointAt(item)) === start);

  const gone = [...taken.map(({ node }) => node), ...flags];
  const rest = free.has(at) ? placeOfPort() : at;
  const edit = new TextEdit(sheet.text);
  const staying = new Set(labels.filter((item) => key(pointAt(item)) === rest).map(labelName));
  let removed = 0;
  for (const item of labels) {
    if (key(pointAt(item)) === rest) continue;
    if (rest !== undefined && !staying.has(labelName(item))) {
      const { x, y } = pointOfKey(rest);
      moveItem(edit, item, x, y);
      staying.add(labelName(item));
    } else {
      edit.remove(item);
      removed++;
    }
  }
  for (const item of gone) edit.remove(item);
  commit(call, edit);
  call.moved.set(`${ref}.${pin.number}`, undefined);
  promise(call, sym, { kind: "pin-unconnected", ref, pin: pin.number });
  call.summary.push(
    `took ${ref}.${pin.number} off its net: ${plural(taken.length, "wire")}, ${plural(removed, "label")}, ` +
      `${flags.length} no-connect ${flags.length === 1 ? "flag" : "flags"}`,
  );

  /** Where the port of a wire that leads nowhere else goes on: where it is or, when that is at the pin, beside it. */
  function placeOfPort(): string | undefined {
    const ports = labels.filter((item) => item.name === "hierarchical_label");
    const place = ports.map((item) => key(pointAt(item))).find((there) => there !== start);
    if (!ports[0] || place) return place;
    const cleared = new TextEdit(sheet.text);
    for (const item of [...gone, ...labels]) cleared.remove(item);
    const beside = freeStubEnd(new SheetFile(sheet.file, cleared.apply()), pin);
    if (beside) return key(beside);
    throw new EditError(
      `No free spot to move ${textOfLabel(ports[0])} away from ${ref}.${pin.number}: something is drawn right next to it.`,
    );
  }
}

const labelName = (item: CstList) => `${item.name} ${textOfLabel(item)}`;

export function connect(call: Call, op: ConnectOp): void {
  const nets = call.context.pinNets ?? new Map<string, string>();
  const given = netGiven(call, op.net);
  const asked = lastPart(given.replace(/^\//, ""));
  const unnamed = asked.startsWith("Net-(") || asked.startsWith("unconnected-(");
  const name = unnamed ? (call.named.get(asked) ?? labelForUnnamed(call, asked)) : asked;
  if (name === "" || /[\s()]/.test(name))
    throw new EditError(`“${op.net}” can’t be a net label. Give the net a plain name, e.g. ${plain(op.net)}.`);
  const global = op.global ?? (!given.startsWith("/") && isGlobalNet(nets, name));

  const isKnown = [...nets.values()].includes(given);
  /** The net by its full name, when the map has it: others may share its last part. */
  const full = unnamed ? undefined : isKnown ? given : netMeant(call, name, op.pins, global);
  const sameNet = (net: string) => (full?.startsWith("/") ? net === full : lastPart(net) === name);

  const pins = [...op.pins];
  let anchor: string | undefined;
  if (unnamed && !call.named.has(asked)) {
    anchor = anchorOn(call, op.net, (net) => net === asked || lastPart(net) === asked);
    call.named.set(asked, name);
    call.summary.push(`named the unnamed net ${asked} “${name}” so new pins can join it`);
  } else if (full?.startsWith("/") && !hasLabel(call.sheet, name)) anchor = anchorOn(call, full, (net) => net === full);
  if (anchor !== undefined && !pins.includes(anchor)) pins.unshift(anchor);

  const joined = { formerly: full };
  const done = new Set<string>();
  for (const text of pins) {
    const found = findPin(call, text);
    const { sym, pin, ref } = found;
    const id = `${ref}.${pin.number}`;
    if (done.has(id)) continue;
    done.add(id);
    const current = currentNet(call, found);
    const isNamed = current !== undefined && !current.startsWith("unconnected-") && !current.startsWith("Net-(");
    if (isNamed && !sameNet(current))
      throw new EditError(`${id} is already on ${current}. Disconnect it first, or connect to ${current} instead.`);
    if (isNamed && text !== anchor) call.summary.push(`${id} was already on ${name}`);
    else labelPin(call, found, global ? "global_label" : "label", name);
    if (!isNamed) call.moved.set(id, full ?? name);
    promise(call, sym, { kind: "pin-on-net", ref, pin: pin.number, net: name }, joined);
  }
  call.summary.push(`connected ${pins.join(", ")} to ${name}${global ? " (global label)" : ""}`);
}

/** The net asked for as KiCad's netlist spells it: a slash in a net's own name is not one between sheets. */
function netGiven(call: Call, net: string): string {
  const known = new Set(call.context.pinNets?.values());
  const at = net.lastIndexOf("/");
  if (at < 1 || known.has(net)) return net;
  const spelled = [...known].find((its) => [net, `/${net}`].includes(its.replaceAll("{slash}", "/")));
  if (spelled !== undefined) return spelled;
  const folder = lastPart(net.slice(0, at));
  for (const sheet of call.project.sheets.values()) if (sheet.sheets().some(({ name }) => name === folder)) return net;
  throw new EditError(`There is no net ${net}. A slash in a net’s own name is written {slash}.`);
}

/**
 * The full name of the net that a bare name means, unless that is for the sheet's labels to say: the one that a pin to
 * connect is on already, or the one that reaches this sheet under another name.
 */
function netMeant(call: Call, name: string, pins: readonly string[], global: boolean): string | undefined {
  const isMeant = (net: string | undefined) => !!net?.startsWith("/") && lastPart(net) === name;
  const current = pins.map((text) => {
    const found = lookUpPin(call, text);
    return found && currentNet(call, found);
  });
  const own = current.find(isMeant);
  if (own !== undefined || global || hasLabel(call.sheet, name)) return own;
  const here = [...(call.context.pinNets ?? [])].filter(
    ([pin, net]) => isMeant(net) && !hasLeft(call, pin) && lookUpPin(call, pin),
  );
  const [net, ...others] = new Set(here.map(([, its]) => its));
  if (others.length > 0)
    throw new EditError(`${name} can be ${[net, ...others].join(" or ")} here. Give the full name.`);
  return net;
}

const plain = (text: string) => text.replace(/[^A-Za-z0-9_+]/g, "_");

/** The net that a pin is on now: the one it had before the call, unless the call took it off. */
function currentNet(call: Call, { sym, pin, ref }: FoundPin): string | undefined {
  const id = `${ref}.${pin.number}`;
  if (call.moved.has(id)) return call.moved.get(id);
  const isAlone = () =>
    call.sheet
      .connectionPoints()
      .get(key(pin.at))
      ?.every((what) => what === ownEntry(sym, pin));
  return call.loose.has(ref) && isAlone() ? undefined : call.context.pinNets?.get(id);
}

/** How the sheet's connection points name a placed symbol's pin. */
const ownEntry = (sym: CstList, pin: SymbolPin) => `pin ${referenceField(sym) ?? "?"}.${pin.number}`;

/** A label's text for an unnamed net, Net-(U9-VDD) becoming U9_VDD; never one that names another net already. */
function labelForUnnamed(call: Call, net: string): string {
  const inner = net.replace(/^(Net-|unconnected-)\(/, "").replace(/\)$/, "");
  const text = plain(inner.replaceAll("-Pad", "_"));
  const taken = new Set([...(call.context.pinNets?.values() ?? [])].map(lastPart));
  for (const kind of LABELS) for (const item of childrenOf(call.sheet.root, kind)) taken.add(textOfLabel(item));
  let unique = text;
  for (let n = 2; taken.has(unique); n++) unique = `${text}_${n}`;
  return unique;
}

/** The first pin of a net that this sheet draws, as REF.PIN. */
function anchorOn(call: Call, net: string, isNet: (net: string) => boolean): string {
  const members = [...(call.context.pinNets ?? [])].filter(([, its]) => isNet(its)).map(([pin]) => pin);
  if (members.length === 0) throw new EditError(`There is no net ${net}.`);
  const anchor = members.find((pin) => !hasLeft(call, pin) && lookUpPin(call, pin));
  if (!anchor) throw new EditError(`${net} has no pin on ${call.sheet.file}; connect on the sheet where it is drawn.`);
  return anchor;
}

/** Whether the sheet has a label that a new one of this text would join: one of any kind, as KiCad reads them. */
function hasLabel(sheet: SheetFile, name: string): boolean {
  return LABELS.some((kind) => childrenOf(sheet.root, kind).some((item) => textOfLabel(item) === name));
}

/** Puts a label at a pin that has a wire, else at the end of a new wire out of the pin. */
function labelPin(call: Call, { pin, ref }: FoundPin, kind: LabelKind, name: string): void {
  const wired = childrenOf(call.sheet.root, "wire").some((item) =>
    wirePoints(item).some((point) => key(point) === key(pin.at)),
  );
  const at = wired ? pin.at : freeStubEnd(call.sheet, pin);
  if (!at) throw new EditError(`No free spot to label ${ref}.${pin.number}: something is drawn right next to it.`);
  if (!wired) drawWire(call, pin.at, at);
  drawLabel(call, kind, name, at, rotationFor(pin.out));
}
