// The operation that takes a pin off its net. All other pins must stay as they are joined: where that can't be drawn, it
// refuses and says what holds the pin.

import { plural } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { key, pointAt, pointOfKey, SheetFile } from "../schematic.js";
import { freeStubEnd } from "../sheetitems.js";
import { indexOf, joinsItself } from "../swap/sheetindex.js";
import {
  type Call,
  commit,
  type FoundPin,
  findPin,
  noteMoved,
  ownEntries,
  promiseOpen,
  referenceField,
  spot,
  stackOf,
  unitsEverywhere,
} from "./call.js";
import { moveItem } from "./parts.js";
import type { DisconnectOp } from "./types.js";
import { LABELS, onSegment, type StraightWire, textOfLabel, wiresOf } from "./wiring.js";

/**
 * Takes a pin off its net: the wire from the pin goes, back to the next pin, sheet pin, junction, branch or dead end.
 * Where something else stays connected there, it keeps its net: the labels of the wire move to that point. A hierarchical
 * label is the sheet's port, and the last of its name stays too: the sheets above would lose their connection with it.
 */
export function disconnect(call: Call, op: DisconnectOp): void {
  const { sheet } = call;
  const found = findPin(call, op.pin);
  const { pin, ref } = found;
  const spare = onlyForPin(call, found);
  const own = ownEntries(call, found);
  const points = sheet.connectionPoints();
  const isOther = (what: string) =>
    !own.includes(what) && (what.startsWith("pin ") || what.startsWith("sheet pin ") || what === "junction");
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

  const gone = [...taken.map(({ node }) => node), ...flags, ...spare];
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
  noteMoved(call, found, undefined);
  promiseOpen(call, found);
  call.summary.push(
    `took ${ref}.${pin.number} off its net: ${plural(taken.length, "wire")}, ${plural(removed, "label")}, ` +
      `${flags.length} no-connect ${flags.length === 1 ? "flag" : "flags"}`,
  );
  for (const item of spare)
    if (item.name === "symbol") call.summary.push(`deleted the power symbol ${referenceField(item)} that stood on it`);

  /** Where the port of a wire that leads nowhere else goes on: where it is or, when that is at the pin, beside it. */
  function placeOfPort(): string | undefined {
    const elsewhere = childrenOf(sheet.root, "hierarchical_label").filter((item) => !labels.includes(item));
    const ports = labels.filter(
      (item) => item.name === "hierarchical_label" && !elsewhere.some((twin) => labelName(twin) === labelName(item)),
    );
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

/**
 * What lies on a pin's point and goes when the pin is freed: a junction that joins nothing else, and a power symbol that
 * stands on the pin alone. Refuses when other connections run through that point.
 */
function onlyForPin(call: Call, found: FoundPin): CstList[] {
  const { sym, pin, ref } = found;
  const { pinsAt, sheetPinsAt, labelsAt } = indexOf(call.sheet);
  const start = key(pin.at);
  const hidden = stackOf(call, found).find((its) => joinsItself(call.sheet, its, its.name));
  if (hidden)
    throw new EditError(`${ref}.${hidden.number} is a hidden power pin: its name ${hidden.name} holds it on that net.`);
  // a pin that all units of a part share can be wired at any of them
  for (const { sheet, symbols } of unitsEverywhere(call, sym)) {
    const { pins, entriesAt } = indexOf(sheet);
    const twins = pins.filter(
      (its) => its.symbol !== sym && symbols.includes(its.symbol) && its.pin.number === pin.number,
    );
    const at = twins.map((its) => its.pin.at).find((there) => entriesAt.get(key(there))!.length > 1);
    if (at)
      throw new EditError(
        `${ref}.${pin.number} is drawn in several units, and is held at ${spot([at.x, at.y])} on ${sheet.file}. ` +
          "Delete what is drawn at that point first.",
      );
  }

  const junctions = childrenOf(call.sheet.root, "junction").filter((item) => key(pointAt(item)) === start);
  const touching = wiresOf(call.sheet).filter(({ a, b }) => onSegment(start, a, b));
  const ending = touching.filter(({ a, b }) => key(a) === start || key(b) === start);
  const wires = junctions.length > 0 || labelsAt.has(start) ? touching : ending;
  const others = (pinsAt.get(start) ?? []).filter(({ symbol }) => symbol !== sym);
  const ports = sheetPinsAt.get(start) ?? [];
  if (others.length + ports.length === 0 && wires.length === ending.length && wires.length <= 1) return junctions;
  if (wires.length + ports.length === 0 && !labelsAt.has(start) && others.length === 1 && others[0]!.power)
    return [...junctions, others[0]!.symbol];

  const holders = [
    ...others.map(({ symbol, pin: its }) => `pin ${referenceField(symbol) ?? "?"}.${its.number}`),
    ...ports.map((name) => `sheet pin ${name}`),
    ...(junctions.length > 0 ? ["a junction"] : []),
    ...(wires.length > 0 ? [plural(wires.length, "wire")] : []),
  ];
  throw new EditError(
    `${ref}.${pin.number} is held at ${spot([pin.at.x, pin.at.y])} by ${holders.join(" and ")}. ` +
      "Move the part away from there, or delete what is drawn at that point and connect the rest again.",
  );
}
