// Tells what a call brought, and how the sheet would be without what it drew.

import { type CstList, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { key, pieces, pointAt, properties, SheetFile, type SheetPoint } from "../schematic.js";
import { wireForm } from "../sheetitems.js";
import { indexOf, type PlacedPin, type Wire } from "../swap/sheetindex.js";
import { once } from "../util.js";
import type { Call } from "./call.js";
import { onSegment } from "./wiring.js";

/** The symbols of supplies that the call placed, moved or renamed. */
export const broughtSupplies = once((call: Call): PlacedPin[] => arrived(call).filter(isSupply));

export const isSupply = ({ power, pin }: PlacedPin) => power && pin.type === "power_in";

/** The pins of parts that the call placed or moved. `connect` puts power symbols on pins as it puts labels. */
export function arrived(call: Call): PlacedPin[] {
  const { pins } = indexOf(call.project.sheet(call.sheet.file));
  const asked = new Set([...pins.map(({ owner }) => owner), ...call.placed.map(({ uuid }) => uuid)]);
  return indexOf(call.sheet).pins.filter((placed) => asked.has(placed.owner) && isNew(call, placed));
}

export const isNew = ({ project, sheet }: Call, placed: PlacedPin): boolean =>
  !placesOf(project.sheet(sheet.file)).has(placeOf(placed));

/** What a pin is at which place: a power symbol with another value is another one. */
export const placeOf = ({ owner, pin, power, symbol }: PlacedPin) =>
  `${owner} ${pin.number} ${key(pin.at)} ${power ? properties(symbol).get("Value") : ""}`;

export const placesOf = once((sheet: SheetFile): ReadonlySet<string> => new Set(indexOf(sheet).pins.map(placeOf)));

/** The call on the finished sheet without the wires, labels, junctions and supplies that it brought. */
export const bareOf = once((call: Call): Call => {
  const { sheet, project } = call;
  const [was, now] = [indexOf(project.sheet(sheet.file)), indexOf(sheet)];
  const old = new Set([...was.wires.map(({ uuid }) => uuid), ...was.labels.map(({ id }) => id)]);
  const drawn = call.drawn.flatMap(({ kind, points }) => (kind === "wire" ? pieces(points) : []));
  const isDrawn = ({ a, b }: Wire) => drawn.some(([from, to]) => [a, b].every((end) => onSegment(key(end), from, to)));
  const fresh = now.wires.filter(({ uuid }) => !old.has(uuid));
  const joints = call.drawn.flatMap(({ kind, points }) => (kind === "junction" ? points : []));
  const isJoint = (item: CstList) => joints.some((at) => key(at) === key(pointAt(item)));
  const gone = new Set([
    ...fresh.filter(isDrawn).map(({ node }) => node),
    ...now.labels.filter(({ id }) => !old.has(id)).map(({ node }) => node),
    ...now.pins.filter((placed) => isSupply(placed) && isNew(call, placed)).map(({ symbol }) => symbol),
    ...childrenOf(sheet.root, "junction").filter(isJoint),
  ]);
  const edit = new TextEdit(sheet.text);
  for (const item of gone) edit.remove(item);
  putTogether(
    edit,
    fresh.filter(({ node }) => !gone.has(node)),
    joints,
  );
  return edit.changed ? { ...call, sheet: new SheetFile(sheet.file, edit.apply()) } : call;
});

/** Makes one wire again of the pieces into which the call's junctions have split it. */
function putTogether(edit: TextEdit, split: readonly Wire[], joints: readonly SheetPoint[]): void {
  let wholes = [...split];
  for (const there of joints.map(key)) {
    const farEnd = ({ a, b }: Wire) => (key(a) === there ? b : a);
    const ending = wholes.filter(({ a, b }) => key(a) === there || key(b) === there);
    for (const one of ending) {
      const other = ending.find((its) => its !== one && onSegment(there, farEnd(one), farEnd(its)));
      if (!other || !wholes.includes(one)) continue;
      const whole = { ...one, a: farEnd(one), b: farEnd(other) };
      wholes = [...wholes.filter((its) => its !== one && its !== other), whole];
    }
  }
  for (const piece of split) {
    const whole = wholes.find(({ uuid }) => uuid === piece.uuid);
    if (!whole) edit.remove(piece.node);
    else if (whole !== piece) edit.replaceList(piece.node, wireForm(whole.a, whole.b, whole.uuid));
  }
}
