// The operation that takes a pin off its net. All other pins must stay as they are joined: where that can't be drawn,
// it refuses and says what holds the pin.

import { plural } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { key, pointAt, pointOfKey, properties, SheetFile, type SheetPoint, type SymbolPin } from "../schematic.js";
import { classFlags, freeStubEnds, LABELS, moveItem } from "../sheetitems.js";
import { joinedWith } from "../swap/connections.js";
import { indexOf, isFlag, joinsItself, type PlacedPin } from "../swap/sheetindex.js";
import { stepAside } from "./aside.js";
import {
  type Call,
  commit,
  type FoundPin,
  findPin,
  noteMoved,
  ownEntries,
  promiseOpen,
  redrawn,
  referenceField,
  sheetNow,
  spot,
  stackOf,
  unitsEverywhere,
} from "./call.js";
import type { DisconnectOp } from "./types.js";
import { draw, onSegment, type StraightWire, textOfLabel, wireDrawing, wiresOf } from "./wiring.js";

/** Takes a pin off its net, wherever its part's units draw it, with what hangs on it alone. */
export function disconnect(call: Call, op: DisconnectOp): void {
  takeOff(call, () => findPin(call, op.pin));
  const copies = () => redrawn(call, findPin(call, op.pin));
  for (const i of copies().keys()) if (isHeld(call, copies()[i]!)) takeOff(call, () => copies()[i]!);
}

/** `find` is asked again once the drawing has changed. */
function takeOff(call: Call, find: () => FoundPin): void {
  let found = find();
  const wasBare = !isHeld(call, found);
  if ("holders" in standingOn(call.sheet, found.pin.at, found.sym) && stepAside(call, found)) found = find();
  const { pin, ref } = found;
  const spare = onlyForPin(call, found);
  const taken = takeWire(call, call.sheet.file, pin, {
    name: `${ref}.${pin.number}`,
    own: ownEntries(call, found),
    spare,
  });
  if ("held" in taken) throw new EditError(taken.held);
  noteMoved(call, found, undefined);
  promiseOpen(call, found);
  const { wires, labels, flags, powers } = taken;
  if (wasBare && flags === 0) {
    call.summary.push(`nothing was connected to ${ref}.${pin.number}`);
    return;
  }
  call.summary.push(
    `took ${ref}.${pin.number} off its net: ${plural(wires, "wire")}, ${plural(labels, "label")}, ` +
      `${flags} no-connect ${flags === 1 ? "flag" : "flags"}`,
  );
  for (const power of powers) call.summary.push(`deleted the power symbol ${power} that stood on it`);
}

/** How many wires, labels and no-connect flags went with a pin's wire, and the references of power symbols. */
export interface Taken {
  wires: number;
  labels: number;
  flags: number;
  powers: string[];
}

/**
 * Removes the wire from a pin, back to the next pin, sheet pin, junction, bus entry, branch or dead end, with a power
 * symbol that stands there for this pin alone. Where something else stays connected, it keeps its net: a label that
 * nothing else there repeats stays where it is, with the wire up to it, or at a bus entry on a short wire. A
 * hierarchical label is the sheet's port, and the last of its name stays too: the sheets above would lose their
 * connection with it. Where that can't be done, nothing is removed, and the answer says what holds the pin. `own` are
 * the sheet's names for the pins at the point, `spare` what else is to go.
 */
export function takeWire(
  call: Call,
  file: string,
  pin: SymbolPin,
  { name, own = [], spare = [] }: { name: string; own?: readonly string[]; spare?: readonly CstList[] },
): Taken | { held: string } {
  const sheet = sheetNow(call, file);
  const { entriesAt: points, pinsAt, busEntriesAt } = indexOf(sheet);
  // the label of a wire at a bus entry says which member of the bus it is
  const isOther = (what: string) =>
    !own.includes(what) && (/^(?:sheet )?pin /.test(what) || what === "junction" || what === "bus entry");
  const left = new Set(wiresOf(sheet));
  // a junction whose other wires are gone joins nothing
  const isIdle = (at: string) => ![...left].some(({ a, b }) => onSegment(at, a, b));
  // a label joins the wires on whose middle it stands
  const hasLabel = (at: string) => !!points.get(at)?.some((what) => /label /.test(what));
  const isPassed = (at: string) => [...left].some(({ a, b }) => onSegment(at, a, b) && key(a) !== at && key(b) !== at);
  const othersAt = (at: string) =>
    (points.get(at)?.filter((what) => isOther(what) && !(what === "junction" && isIdle(at))).length ?? 0) +
    (hasLabel(at) && isPassed(at) ? 1 : 0);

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
      if (
        there !== key(a) &&
        there !== key(b) &&
        onSegment(there, a, b) &&
        (entries.some(isOther) || (hasLabel(there) && !isIdle(there)))
      )
        return { held: `${name}'s wire runs through ${entries.join(", ")}; split it there first.` };

  const isTaken = (item: CstList) => {
    const there = key(pointAt(item));
    return free.has(there) || taken.some(({ a, b }) => onSegment(there, a, b));
  };
  const allLabels = LABELS.flatMap((kind) => childrenOf(sheet.root, kind));
  const labels = allLabels.filter(isTaken);
  const names = new Set(labels.map(textOfLabel));
  // what stands on another wire too is that one's
  const classes = classFlags(sheet).filter((item) => isTaken(item) && isIdle(key(pointAt(item))));
  const powers = spare.filter((item) => item.name === "symbol");
  const suppliesOf = (name: string) =>
    indexOf(sheet).pins.filter(
      ({ power, symbol, pin: { type } }) =>
        power && type === "power_in" && !powers.includes(symbol) && properties(symbol).get("Value") === name,
    );
  const last = pinsAt.get(at)?.[0];
  if (
    at !== start &&
    last &&
    isSupply(sheet, last) &&
    othersAt(at) === 1 &&
    endingAt(at).length === 0 &&
    !isFlag(sheet, last.owner)
  ) {
    const net = properties(last.symbol).get("Value") ?? "";
    // the net would lose its class with the last symbol that can take the flag
    const canGo = classes.length === 0 || suppliesOf(net).length > 1;
    if (canGo && [...names].every((name) => name === net)) {
      powers.push(last.symbol);
      free.add(at);
    }
  }
  const flags = childrenOf(sheet.root, "no_connect").filter((item) => free.has(key(pointAt(item))));

  const stub = busEntriesAt.has(at) && endingAt(at).length === 0 ? stubAtBus() : undefined;
  const tail = stub || free.has(at) ? undefined : tailOf();
  // KiCad draws none where two wires meet, and the next pin's wire would end there
  const isNeedless = (there: string) =>
    there === at && !tail && !isPassed(at) && endingAt(at).length + othersAt(at) - 1 <= 2;
  const junctions = childrenOf(sheet.root, "junction").filter((item) => {
    const there = key(pointAt(item));
    return free.has(there) || isNeedless(there);
  });
  const gone = new Set([...taken.map(({ node }) => node), ...flags, ...junctions, ...spare, ...powers]);
  for (const { node } of tail?.whole ?? []) gone.delete(node);
  const rest = stub ? key(stub) : free.has(at) ? placeOfPort() : at;
  if (rest === null) {
    return {
      held: `No free spot to move ${[...names].join(" and ")} away from ${name}: something is drawn right next to it.`,
    };
  }
  if (rest === undefined && names.size > 1)
    return { held: `${name}'s wire joins ${[...names].join(" and ")} by their labels; delete one of them first.` };
  const edit = new TextEdit(sheet.text);
  const isLeft = (item: CstList) => key(pointAt(item)) === rest || !!tail?.labels.has(item);
  const staying = new Set([...labels.filter(isLeft).map(labelName), ...(stub || free.has(at) ? [] : namesAtEnd())]);
  let removed = 0;
  for (const item of labels) {
    if (isLeft(item)) continue;
    if (rest !== undefined && !staying.has(labelName(item))) {
      const { x, y } = pointOfKey(rest);
      moveItem(edit, item, x, y);
      staying.add(labelName(item));
    } else {
      edit.remove(item);
      removed++;
    }
  }
  // the net goes on where it is named again
  const twin = allLabels.find((item) => !labels.includes(item) && names.has(textOfLabel(item)));
  const supply = powers.flatMap((symbol) => suppliesOf(properties(symbol).get("Value") ?? ""))[0];
  const going = rest !== undefined ? pointOfKey(rest) : twin ? pointAt(twin) : supply?.pin.at;
  for (const item of classes)
    if (going) moveItem(edit, item, going.x, going.y);
    else edit.remove(item);
  for (const item of gone) edit.remove(item);
  commit(call, edit, file);
  if (stub) draw(call, [wireDrawing(pointOfKey(at), stub)], sheetNow(call, file));
  if (tail?.cut) draw(call, [wireDrawing(...tail.cut)], sheetNow(call, file));
  return {
    wires: taken.length - (tail?.whole.length ?? 0),
    labels: removed,
    flags: flags.length,
    powers: powers.map((symbol) => referenceField(symbol) ?? "?"),
  };

  /** The labels on all that stays joined at the wire's end. */
  function namesAtEnd(): string[] {
    const joined = joinedWith(sheet, [pointOfKey(at)], new Set(taken.map(({ node }) => node)));
    return allLabels.filter((item) => joined.has(key(pointAt(item)))).map(labelName);
  }

  /** What of the wire stays at its end for labels that would lie on the next part there: pieces, and a part of one. */
  function tailOf() {
    const named = new Set(namesAtEnd());
    const kept = new Set<CstList>();
    let [whole, cut]: [StraightWire[], [SheetPoint, SheetPoint] | undefined] = [[], undefined];
    const passed: StraightWire[] = [];
    let near = pointOfKey(at);
    for (const wire of taken.toReversed()) {
      const far = key(wire.a) === key(near) ? wire.b : wire.a;
      const away = (item: CstList) => Math.hypot(pointAt(item).x - near.x, pointAt(item).y - near.y);
      const here = labels.filter((item) => {
        const there = key(pointAt(item));
        return there !== start && there !== key(near) && onSegment(there, wire.a, wire.b);
      });
      for (const item of here.sort((one, other) => away(one) - away(other))) {
        if (named.has(labelName(item))) continue;
        named.add(labelName(item));
        kept.add(item);
        const isWhole = key(pointAt(item)) === key(far);
        whole = isWhole ? [...passed, wire] : [...passed];
        cut = isWhole ? undefined : [near, pointAt(item)];
      }
      passed.push(wire);
      near = far;
    }
    return kept.size > 0 ? { labels: kept, whole, cut } : undefined;
  }

  /** The end of the short wire that stays at a bus entry, since KiCad takes a label without a wire for a loose one. */
  function stubAtBus(): SheetPoint | undefined {
    const end = taken.at(-1);
    if (!end || labels.length === 0) return undefined;
    const [from, to] = key(end.a) === at ? [end.a, end.b] : [end.b, end.a];
    const inside = labels
      .map(pointAt)
      .find((label) => ![at, key(to)].includes(key(label)) && onSegment(key(label), from, to));
    const length = Math.hypot(to.x - from.x, to.y - from.y);
    const part = BUS_STUBS.find((one) => one < length - 0.001);
    if (inside || !part) return inside;
    return { x: from.x + ((to.x - from.x) * part) / length, y: from.y + ((to.y - from.y) * part) / length };
  }

  /**
   * Where the port of a wire that leads nowhere else goes on: where it is or, when that is at the pin, beside it. Null
   * when there is no room.
   */
  function placeOfPort(): string | null | undefined {
    const elsewhere = allLabels.filter((item) => !labels.includes(item));
    // a global label is a port too where the sheet's local ones of its name have only that one to the other sheets
    const isPort = (item: CstList) =>
      item.name === "hierarchical_label" ||
      (item.name === "global_label" && elsewhere.some((twin) => textOfLabel(twin) === textOfLabel(item)));
    const ports = labels.filter(
      (item) => isPort(item) && !elsewhere.some((twin) => labelName(twin) === labelName(item)),
    );
    const place = ports.map((item) => key(pointAt(item))).find((there) => there !== start);
    if (!ports[0] || place) return place;
    const cleared = new TextEdit(sheet.text);
    for (const item of [...gone, ...labels]) cleared.remove(item);
    const [beside] = freeStubEnds(new SheetFile(sheet.file, cleared.apply()), pin);
    return beside ? key(beside) : null;
  }
}

/** How long the wire that stays at a bus entry is, in mm, the longest that fits. */
const BUS_STUBS = [2.54, 1.27];

/** Whether a pin is joined to anything but its own symbol's pins at its point. */
const isHeld = (call: Call, found: FoundPin): boolean =>
  indexOf(call.sheet).entriesAt.get(key(found.pin.at))!.length > ownEntries(call, found).length;

/** Whether anything but the pins drawn at a pin's point is on the global net of a name. */
function joinsOthers(call: Call, { sym, pin }: FoundPin, name: string): boolean {
  // each use of the sheet has a part of its own, all on that net
  if (call.paths.length > 1) return true;
  return [...call.project.sheets.keys()].some((file) => {
    const sheet = sheetNow(call, file);
    const { labels, pins } = indexOf(sheet);
    return (
      labels.some((label) => label.kind === "global_label" && label.name === name) ||
      pins.some(({ symbol, power, pin: its }) => {
        if (symbol === sym && key(its.at) === key(pin.at)) return false;
        return power ? properties(symbol).get("Value") === name : joinsItself(sheet, its, name);
      })
    );
  });
}

const labelName = (item: CstList) => `${item.name} ${textOfLabel(item)}`;

/**
 * What lies on a pin's point and goes when the pin is freed: a junction that joins nothing else, and a power symbol
 * that stands on the pin alone. Refuses when other connections run through that point.
 */
function onlyForPin(call: Call, found: FoundPin): CstList[] {
  const { sym, pin, ref } = found;
  const hidden = stackOf(call, found).find(
    (its) => joinsItself(call.sheet, its, its.name) && joinsOthers(call, found, its.name),
  );
  if (hidden)
    throw new EditError(`${ref}.${hidden.number} is a hidden power pin: its name ${hidden.name} holds it on that net.`);
  // a pin that all units of a part share can be wired at any of them
  for (const { sheet, symbols } of unitsEverywhere(call, sym)) {
    if (sheet.file === call.sheet.file) continue;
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

  const standing = standingOn(call.sheet, pin.at, sym);
  if ("spare" in standing) return standing.spare;
  throw new EditError(
    `${ref}.${pin.number} is held at ${spot([pin.at.x, pin.at.y])} by ${standing.holders.join(" and ")}. ` +
      "Move the part away from there, or delete what is drawn at that point and connect the rest again.",
  );
}

/** Whether a pin is a power symbol's, or that of a part with a hidden supply pin, which stood for one in old designs. */
const isSupply = (sheet: SheetFile, { symbol, power, pin }: PlacedPin): boolean =>
  power || (!!referenceField(symbol)?.startsWith("#") && joinsItself(sheet, pin, pin.name));

/**
 * What stands on a point for the pins of one symbol alone, a junction or a power symbol; or what else is
 * connected through that point.
 */
export function standingOn(
  sheet: SheetFile,
  at: SheetPoint,
  sym?: CstList,
): { spare: CstList[] } | { holders: string[] } {
  const { pinsAt, sheetPinsAt, labelsAt } = indexOf(sheet);
  const start = key(at);
  const junctions = childrenOf(sheet.root, "junction").filter((item) => key(pointAt(item)) === start);
  const touching = wiresOf(sheet).filter(({ a, b }) => onSegment(start, a, b));
  const ending = touching.filter(({ a, b }) => key(a) === start || key(b) === start);
  const wires = junctions.length > 0 || labelsAt.has(start) ? touching : ending;
  const others = (pinsAt.get(start) ?? []).filter(({ symbol }) => symbol !== sym);
  const ports = sheetPinsAt.get(start) ?? [];
  if (others.length + ports.length === 0 && wires.length === ending.length && wires.length <= 1)
    return { spare: junctions };
  if (wires.length + ports.length === 0 && !labelsAt.has(start) && others.length === 1 && isSupply(sheet, others[0]!))
    return { spare: [...junctions, others[0]!.symbol] };
  return {
    holders: [
      ...others.map(({ symbol, pin: its }) => `pin ${referenceField(symbol) ?? "?"}.${its.number}`),
      ...ports.map((name) => `sheet pin ${name}`),
      ...(junctions.length > 0 ? ["a junction"] : []),
      ...(wires.length > 0 ? [plural(wires.length, "wire")] : []),
    ],
  };
}
