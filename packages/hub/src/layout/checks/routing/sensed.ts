// Tells of converters that measure their output elsewhere (LW-601): a feedback pin or its divider that
// hangs on the rail beside a load regulates what the tracks and the load leave there. One with tracks of its own that
// lead far round only picks up noise. The same is told of chips that measure a current, but not at its shunt's own pads.
// The router's answer tells it of what it drew.

import { type BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import { islandsByNet, islandsOf, isPour, type NetItem } from "@gavrovesk/kicad/connectivity";
import { piecesBetween } from "@gavrovesk/kicad/netpath";
import { copperItems } from "@gavrovesk/kicad/route";
import { fillHolds } from "@gavrovesk/kicad/spatial";
import { type RouteStepSpec, refOf } from "@gavrovesk/kicad/steproute";
import { pours } from "@gavrovesk/kicad/zones";
import type { Advice } from "@gavrovesk/protocol/advice";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { ohmsOf } from "@gavrovesk/protocol/partvalue";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { ClassRow } from "../../model.js";
import { padCurrents } from "../../padvias.js";
import { isCap, toldOf } from "../../roles/parts.js";
import { isFeedback, measuringTaps, tapsOn } from "../../taps.js";
import { type BoardPad, padName, padsByNet, partsOf } from "../survey.js";
import type { Verdicts } from "../verdicts.js";
import { removing } from "../words.js";
import type { Routed } from "./nets.js";

/**
 * The way may be so many times as long as they lie apart, and so many mm: it leads round the
 * chip, and off its switch node.
 */
const ROUND = 2;
const ASIDE = 5;

export function sensed(out: Verdicts, { board, nets, rows }: Routed) {
  const names = nets.map(({ name }) => name);
  for (const { net, pad, at, text, call, severity } of sensedFar(board, names, (each) => rows.get(each)))
    out.hit("LW-601", net, text, { about: `sensed by ${pad}`, at, call, ...(severity && { severity }) });
}

/** With how wide its tracks are. */
type WideRowOf = (net: string) => Pick<ClassRow, "current" | "kind" | "width"> | null | undefined;

interface Sensed extends Advice {
  net: string;
  pad: string;
  at: Point;
  severity?: "info";
}

/** The pads that measure these nets far along the tracks from their converters' outputs. A poured one has no ways. */
export function sensedFar(board: BoardFile, nets: readonly string[], rowOf: WideRowOf): Sensed[] {
  const measured = nets.filter((net) => padsByNet(board).has(net));
  const taps = tapsOn(board, measured, (net) => rowOf(net)?.kind ?? null, padCurrents(board, rowOf));
  const poured = new Set(pours(board).map(({ net }) => net));
  const voltages = measured.flatMap((net) => {
    const pads = padsByNet(board).get(net)!;
    // Others measure a current, across a shunt.
    const isVoltage = (pad: BoardPad) => !isIc(pad.part.reference) || isFeedback(pad);
    const sensing = poured.has(net) ? [] : pads.filter((pad) => taps.get(padName(pad))?.length && isVoltage(pad));
    if (sensing.length === 0) return [];
    const wayOf = piecesBetween(board, net, copperItems(board));
    const loads = pads.filter((pad) => !taps.has(padName(pad)) && !isCap(toldOf(pad.part))).map(padName);
    return sensing.flatMap((pad): Sensed[] => {
      const name = padName(pad);
      const ways = pads.flatMap((other) => {
        const pieces = padName(other) === name ? null : wayOf(name, padName(other));
        const length = sum((pieces ?? []).map((piece) => piece.length));
        return pieces ? { to: padName(other), pieces, length, apart: distance(pad.at, other.at) } : [];
      });
      const outputs = ways.filter(({ to }) => taps.get(name)!.includes(to) && !taps.has(to));
      const way = greatest(outputs, ({ length }) => -length);
      const near = greatest(outputs, ({ apart }) => -apart);
      if (!way || !near || way.length <= ROUND * near.apart + ASIDE) return [];
      const next = greatest(ways, ({ length }) => -length)!;
      const [long, off] = [way.length, way.apart].map(Math.round);
      const isShared = loads.some((load) => wayOf(way.to, load)?.some((piece) => way.pieces.includes(piece)));
      const found = isShared
        ? `hangs on ${next.to}, ${long} mm of track from the output at ${way.to}, which is ${off} mm off: it regulates what the loads leave there. Join it at the output by a track of its own.`
        : `has tracks of its own to the output at ${way.to}, but ${long} mm of them for ${off}: so long a line picks up noise. Draw a shorter one by hand, or before the other lines.`;
      return [
        {
          ...{ net, pad: name, at: pad.at },
          text: `${name}, by which a converter measures ${net}, ${found}`,
          // Drawn anew, one that goes round others' lines comes back as it was.
          ...(!isShared && { severity: "info" as const }),
          call: isShared
            ? `pcb_edit with ${removing(net, [name, next.to])}, route_step {nets: ["${net}"], first: ["${near.to}", "${name}"]}, in this order`
            : undefined,
        },
      ];
    });
  });
  return [...voltages, ...measured.flatMap((net) => offShunts(board, net, taps, rowOf(net)?.width ?? null))];
}

/** What a square of copper of 35 µm has, in Ω, and from which share of a shunt's on it matters. */
const SQUARE = 0.0005;
const MATTERS = 0.01;
/** How far off its shunt's pad a line may join the copper that leads the current there, in mm. */
const AT_SHUNT = 2;
const STEP = 0.1;

/** The pins that measure the current through a shunt by a line that joins others' copper before it comes to the shunt. */
function offShunts(
  board: BoardFile,
  net: string,
  taps: NonNullable<RouteStepSpec["taps"]>,
  width: number | null,
): Sensed[] {
  // Without a current to carry, its tracks are like any.
  if (width === null) return [];
  const all = measuringTaps(board, taps);
  const measuring = padsByNet(board)
    .get(net)!
    .filter((pad) => all.includes(padName(pad)));
  const islands = measuring.length > 0 ? (islandsByNet(board, [net]).get(net) ?? []) : [];
  return measuring.flatMap((pad): Sensed[] => {
    const name = padName(pad);
    const items = islands.find((island) => island.some(({ kind, id }) => kind === "pad" && id === name)) ?? [];
    const shunts = items.flatMap((item) => (item.kind === "pad" && taps.get(name)!.includes(item.id) ? item : []));
    const [shunt] = shunts;
    const ohms = shunt && ohmsOf(partsOf(board).get(refOf(shunt.id))?.value ?? "");
    if (!ohms || SQUARE < MATTERS * ohms) return [];
    const isLine = (item: NetItem) =>
      item.kind === "via" ||
      (item.kind === "track" && item.width < width / 2) ||
      (item.kind === "pad" && taps.has(item.id));
    const line = islandsOf(items.filter(isLine)).find((part) => part.some(({ id }) => id === name))!;
    const others = items.filter((item) => !line.includes(item) && !shunts.some(({ id }) => id === item.id));
    const joints = line.flatMap((item) =>
      pointsOf(item).filter((at) => others.some((other) => touches(other, item, at))),
    );
    const off = Math.max(0, ...joints.map((at) => Math.min(...shunts.map(({ shape }) => shapeDistance(shape, at)))));
    if (off <= AT_SHUNT) return [];
    const isPoured = others.some((other) => isPour(other) && fillHolds(other.poly, pad.at));
    const isLed = line.flatMap(pointsOf).some((at) => shapeDistance(shunt.shape, at) === 0);
    const mend = isPoured
      ? "Shape the area so that it leaves the pin and its way to the shunt free."
      : `Lead it to the shunt’s own pad${isLed ? ", round that copper" : ""}.`;
    return [
      {
        ...{ net, pad: name, at: pad.at, severity: "info" as const },
        text: `${name} measures the current through ${refOf(shunt.id)}, but joins the copper that carries it ${off.toFixed(1)} mm from ${shunt.id}, and what that drops there counts, too: a square of 35 µm has 0.5 mΩ, ${Math.round((100 * SQUARE) / ohms)} % of the shunt. ${mend}`,
        call:
          isPoured || isLed
            ? undefined
            : `pcb_edit with ${removing(net, [name, shunt.id])}, route_step {nets: ["${net}"]}, in this order`,
      },
    ];
  });
}

/** Where a piece of a line may join something. */
function pointsOf(item: NetItem): readonly Point[] {
  if (item.kind === "pad" || item.kind === "via") return [item.at];
  if (item.kind !== "track") return [];
  return item.points.flatMap((from, i): Point[] => {
    const to = item.points[i + 1] ?? from;
    const steps = Math.ceil(distance(from, to) / STEP);
    const along = (k: number): Point =>
      [0, 1].map((axis) => from[axis]! + ((to[axis]! - from[axis]!) * k) / steps) as Point;
    return steps === 0 ? [from] : Array.from({ length: steps }, (_, k) => along(k));
  });
}

/** Whether a line lies on other copper at a point of it. */
function touches(other: NetItem, line: NetItem, at: Point): boolean {
  if (![...other.layers].some((layer) => line.layers.has(layer))) return false;
  return other.kind === "fill" ? isPour(other) && fillHolds(other.poly, at) : shapeDistance(other.shape, at) === 0;
}
