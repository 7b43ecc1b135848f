// Where a part's lines draw it: to parts that stand, else towards the regions of those that are still to come.

import { sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import type { PlaceInOp } from "../../design/pcbops/types.js";
import { OUTWARDS } from "../floorplan/boxes.js";
import { WIDE } from "../regions.js";
import { isRfPort } from "../roles/match.js";
import { isBalun } from "../roles/parts.js";
import { partIs, pinsOfPart } from "../roles/topology.js";
import { measuringLines, type NetPin } from "../roles.js";
import { type Pull, sideOfPad } from "../slots.js";
import { BESIDE } from "./laying.js";
import type { Progress } from "./progress.js";

/** Where each of a part's nets goes: to parts that stay, else to the regions of those that are still to come. */
export function pullsFor(progress: Progress, ref: string): Pull[] {
  const { t } = progress.shared;
  const feeder = progress.way.feederOf(ref) ?? progress.loads.find((load) => load.ref === ref)?.from;
  const measuring = measuringLines(progress.shared, ref);
  const measured = placesOf(progress, measuring);
  const pulls = pinsOfPart(t, ref).flatMap(({ pin, net }): Pull | [] => {
    // Behind its resistor, a line to a shunt that waits leads where the shunt's current goes.
    const shunt = measuring.get(net);
    const line = shunt && progress.waits(shunt.ref) ? shunt.net : net;
    let others = t.on(line).filter((other) => other.ref !== ref);
    // A supply comes from one side, wherever else it goes.
    const feeding = others.filter((other) => other.ref === feeder);
    if (others.length > WIDE || feeding.length > 0) others = feeding;
    else if (!progress.isRail(line)) others = pinsBeyond(progress, line, ref);
    if (t.isGround(net)) return [];
    const end = measured.get(net);
    if (end) return { pin, to: end, w: progress.weightOf(net) };
    const known = (point: Point | null) => point !== null;
    const isThere = ({ ref }: NetPin) => progress.stands(ref) || (ref === feeder && progress.planned.has(ref));
    let targets = others.map((other) => (isThere(other) ? progress.pointOf(other) : null)).filter(known);
    if (targets.length === 0) targets = others.map((other) => progress.otherRegionOf(other.ref)).filter(known);
    if (targets.length === 0 && feeding.length > 0) targets = [sourceOf(progress, ref)].filter(known);
    if (targets.length === 0) return [];
    const mean = (axis: 0 | 1) => sum(targets.map((point) => point[axis])) / targets.length;
    const out = progress.kindOf(net) === "diff" ? inFrontOf(progress, ref, pin) : null;
    return { pin, ...(out && { from: out }), to: [mean(0), mean(1)], w: progress.weightOf(net) };
  });
  // An antenna's feed must be short, however many other lines its chip has, and so must those from a shunt.
  const netAt = ({ pin }: Pull) => t.pinsOf.get(ref)!.get(pin)!.net;
  const isShort = (pull: Pull) => progress.isFeed(netAt(pull)) || measured.has(netAt(pull));
  const others = sum(pulls.map((pull) => (isShort(pull) ? 0 : pull.w)));
  return pulls.map((pull) => {
    if (!isShort(pull)) return pull;
    return { ...pull, w: pull.w + others, ...(progress.isFeed(netAt(pull)) && { straight: true }) };
  });
}

/** Where the shunts by which a chip measures currents are joined to its lines, as far as they have their places. */
export const measuredAt = (progress: Progress, chip: string): ReadonlyMap<string, Point> =>
  placesOf(progress, measuringLines(progress.shared, chip));

const placesOf = (progress: Progress, ends: ReadonlyMap<string, NetPin>): ReadonlyMap<string, Point> =>
  new Map(
    [...ends].flatMap(([net, end]): [string, Point][] => {
      const at = progress.stands(end.ref) || progress.planned.has(end.ref) ? progress.pointOf(end) : null;
      return at ? [[net, at]] : [];
    }),
  );

/** Where a line has left its part, as that lies now: its tracks can't turn at the pin. */
function inFrontOf(progress: Progress, ref: string, pin: string): Point | null {
  const part = progress.footprints.get(ref)!;
  const pad = part.pads.find(({ number }) => number === pin);
  if (!pad) return null;
  const [x, y] = OUTWARDS[sideOfPad(part, pad)];
  return [pad.at[0] + BESIDE * x, pad.at[1] + BESIDE * y];
}

/** Whether both lines of a pair pull a part. */
export function hasPair(progress: Progress, pulls: readonly Pull[], ref: string): boolean {
  const nets = progress.shared.t.pinsOf.get(ref);
  return pulls.filter(({ pin }) => progress.kindOf(nets?.get(pin)?.net ?? "") === "diff").length > 1;
}

/** Draws a part's lines to the pins that they lead to on those that this call has placed before. */
export function linesHere(progress: Progress, ref: string): PlaceInOp["pulls"] {
  const { t } = progress.shared;
  return pinsOfPart(t, ref).flatMap(({ pin, net }) => {
    const others = progress.isRail(net) ? [] : pinsBeyond(progress, net, ref);
    const placed = others.filter(
      (other) => other.ref !== ref && progress.toPlace.has(other.ref) && progress.canAnchor(other),
    );
    return placed.map((other) => ({ pin, to: `${other.ref}.${other.pin}`, w: progress.weightOf(net) / placed.length }));
  });
}

/** The pins that a part's line leads to, also behind waiting parts with two pads, baluns and antenna switches. */
function pinsBeyond(progress: Progress, line: string, from: string): NetPin[] {
  const { t } = progress.shared;
  const isPort = (pin: NetPin) => isRfPort(t, pin);
  const nets = new Set([line]);
  const met: NetPin[] = [];
  for (const net of nets) {
    if (t.isGround(net) || progress.isRail(net) || t.on(net).length > WIDE) continue;
    for (const pin of t.on(net)) {
      if (pin.ref === from) continue;
      met.push(pin);
      const pins = progress.waits(pin.ref) ? pinsOfPart(t, pin.ref) : [];
      const isPassed = pins.length === 2 || partIs(t, pin.ref, isBalun);
      for (const other of pins) if (isPassed || (isPort(pin) && isPort(other))) nets.add(other.net);
    }
  }
  return met;
}

/** Where a part's supply comes from, past those in its way that this call is still to place. */
function sourceOf(progress: Progress, ref: string): Point | null {
  const feeder = progress.way.feederOf(ref);
  if (feeder === undefined) return null;
  if (progress.stands(feeder)) return progress.footprints.get(feeder)!.at;
  return progress.otherRegionOf(feeder) ?? sourceOf(progress, feeder);
}

/** Where small parts need their room: at a key part that stands, else where the lines of one that waits lead. */
export function leadOf(progress: Progress): Point {
  const key = progress.members[0]?.anchor;
  const part = key ? progress.footprints.get(key) : undefined;
  if (!key || !part) return [progress.box.x2, progress.box.y2];
  if (progress.stands(key)) return part.at;
  const all = pullsFor(progress, key);
  // A radio goes to its antenna, wherever its other lines lead.
  const feeds = all.filter(({ straight }) => straight);
  const pulls = feeds.length > 0 ? feeds : all;
  const weight = sum(pulls.map(({ w }) => w));
  const mean = (axis: 0 | 1) => sum(pulls.map(({ to, w }) => to[axis] * w)) / weight;
  return weight > 0 ? [mean(0), mean(1)] : [progress.box.x2, progress.box.y2];
}
