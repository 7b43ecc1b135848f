// Draws over the board what an RF setup's check would model: the copper that the solver gets and that it doesn't, the
// ports, and a feed's cross-sections. It is made from the very model that is solved.

import type { BoardFile } from "@gavrovesk/kicad/board";
import {
  type EmAntennaModel,
  type EmModel,
  EmModelError,
  type EmShape,
  emLeftCopper,
  emToBoard,
} from "@gavrovesk/kicad/em";
import { boxOf, ruleAreas } from "@gavrovesk/kicad/geometry";
import { boxesMeet } from "@gavrovesk/protocol/box";
import { lineSize } from "@gavrovesk/protocol/impedance";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { BoardOverlay, OverlayMark } from "@gavrovesk/protocol/overlay";
import type { Point } from "@gavrovesk/protocol/point";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type { AntennaRequest } from "@gavrovesk/protocol/wire/em";
import { alongFeed, feedSections } from "../em/feed/sections.js";
import { boardExtent } from "../em/keepout.js";
import { antennaModel, type FeedModel, feedModel } from "../em/models.js";
import { type DrawnShape, drawShapes } from "../em/view.js";
import { antennaRequestOf, rfSweep, unlessRefused } from "./rf.js";

/**
 * Turns an RF setup into marks to draw over the board. A feed or an antenna is first built into
 * its model; the copper, rule areas and region are drawn from that, and the ports are appended
 * last. Points in model coordinates pass through emToBoard, while the region and the rule areas
 * are used as they are. A model that is refused gives a message in place of marks, and a setup
 * with nothing chosen gives null.
 */
export const OVERLAY_VERTICES = 4000;
export const LEFT_VERTICES = 1500;
/** So many cross-sections carry their size. */
const LABELLED = 6;
const ROLE = {
  signal: { tone: "accent", fill: 0.4 },
  ground: { tone: "ok", fill: 0.12 },
  other: { tone: "muted", fill: 0.1 },
} as const;
/** For a setup that has no band yet. */
const ANY_SWEEP = { start: 1e9, stop: 3e9 };

/** Null while nothing is chosen to be modelled. */
export function rfOverlay(board: BoardFile, setup: RfSetup): BoardOverlay | null {
  try {
    return setup.kind === "antenna" ? antennaOverlay(board, setup) : feedOverlay(board, setup);
  } catch (error) {
    // Just a refusal by the model becomes text for the user; any other error is passed on, so that
    // a bug does not look like a bad setup.
    if (!(error instanceof EmModelError)) throw error;
    // Some refusals hang on the frequency.
    return rfSweep(setup) && { marks: [], refused: error.message };
  }
}

export function feedOverlay(board: BoardFile, setup: RfSetup): BoardOverlay | null {
  const { net, ends, margin } = setup;
  if (!net) return null;
  const sweep = rfSweep(setup) ?? ANY_SWEEP;
  // Unset options are left out instead of passed as null. The margin is compared with null because
  // 0 is a value too, which a plain truth test would drop.
  const model = feedModel(board, { net, sweep, ...(ends && { ends: [...ends] }), ...(margin !== null && { margin }) });
  const marks = [...base(board, model, emLeftCopper(board, model)), ...sectionMarks(board, model)];
  return { ...withPorts(model, marks), pads: netPads(board, net) };
}

export function antennaOverlay(board: BoardFile, setup: RfSetup): BoardOverlay | null {
  const { footprint, net, ends } = setup;
  // A footprint wins over a net when the setup has both.
  const antenna = footprint ? { footprint } : net ? { net } : null;
  if (!antenna) return null;
  const fed = { ...antenna, ...(ends && { feed: ends[0] }) };
  const bandless: AntennaRequest = { kind: "antenna", ...fed, sweep: ANY_SWEEP, band: ANY_SWEEP };
  // The setup's own request is preferred; the one without a band steps in when none can be made
  // yet, so the drawing does not wait for a complete setup.
  const request = unlessRefused(() => antennaRequestOf(setup)) ?? bandless;
  return antennaModelOverlay(board, antennaModel(board, request));
}

/** Framed on the board: the region reaches far into the air round it. */
export const antennaModelOverlay = (board: BoardFile, model: EmAntennaModel): BoardOverlay => ({
  ...withPorts(model, [...base(board, model), { kind: "box", box: boardExtent(model), tone: "accent", dashed: true }]),
  focus: boxOf(model.footprint.map((point) => emToBoard(model, point))),
});

export function netPads(board: BoardFile, net: string): string[] {
  const names = board
    .footprints()
    .flatMap(({ reference, pads }) =>
      pads.flatMap((pad) => (pad.net === net && pad.number ? `${reference}.${pad.number}` : [])),
    );
  // Pads of one footprint may share a number: two pads 1 of J1 on the net both give "J1.1", which
  // is listed once.
  return [...new Set(names)].sort(naturalOrder);
}

/** `left` is in board coordinates already. */
function base(board: BoardFile, model: EmModel, left: readonly EmShape[] = []): OverlayMark[] {
  const onBoard = (ring: Point[]) => ring.map((point) => emToBoard(model, point));
  // Holes must go through the same placement as the outline. The default leaves points unchanged,
  // for shapes that are on the board already.
  const polygon = ({ outer, holes }: DrawnShape, placed = (ring: Point[]) => ring) => ({
    kind: "polygon" as const,
    points: placed(outer),
    ...(holes.length > 0 && { holes: holes.map(placed) }),
  });
  // Fewer than three points enclose nothing. Only bounding boxes are compared, so an area may be
  // drawn though its outline misses the region.
  const areas = ruleAreas(board).filter(({ points, box }) => points.length >= 3 && boxesMeet(box, model.region));
  return [
    { kind: "polygon", points: onBoard(model.footprint), tone: "muted", fill: 0.04 },
    ...drawShapes(left, LEFT_VERTICES).map(
      (shape): OverlayMark => ({ ...polygon(shape), tone: "muted", fill: 0.05, dashed: true }),
    ),
    ...drawShapes(model.copper, OVERLAY_VERTICES).map((shape) => ({ ...polygon(shape, onBoard), ...ROLE[shape.role] })),
    ...areas.map(({ points }): OverlayMark => ({ kind: "polygon", points, tone: "bad", fill: 0.08 })),
    { kind: "box", box: model.region, tone: "info", dashed: true },
  ];
}

/** A line across the middle of each cross-section. */
function sectionMarks(board: BoardFile, model: FeedModel): OverlayMark[] {
  return feedSections(board, model).flatMap(({ from, to, w, ...gaps }, i): OverlayMark[] => {
    const middle = alongFeed(model, (from + to) / 2);
    // A skipped section still uses up its index, so fewer labels than LABELLED can appear.
    if (!middle) return [];
    const { at, u } = middle;
    // Reaches past the trace and its gap, or past one more trace width where there is no gap. With
    // w 0.3 and g 0.2 it is 0.15 + 0.2 + 0.25 = 0.6 to each side; without g, 0.7.
    const half = w / 2 + (gaps.g ?? w) + 0.25;
    // Steps along the normal (-u[1], u[0]) of the feed's direction: for u = [1, 0] the ends lie at
    // y - half and y + half. The label goes to the second.
    const points = [-half, half].map((d) => emToBoard(model, [at[0] - u[1] * d, at[1] + u[0] * d]));
    const line: OverlayMark = { kind: "line", points, tone: "info", width: 2, dashed: false };
    const text = lineSize({ w, ...gaps });
    return i < LABELLED ? [line, { kind: "label", at: points[1]!, text, tone: "info" }] : [line];
  });
}

/**
 * Ports are numbered by their order in the model, and the same names go to the marks and to the
 * returned list, so the two agree. The focus set here is the region, which antennaModelOverlay
 * overrides.
 */
function withPorts(model: EmModel, marks: OverlayMark[]): BoardOverlay {
  const ports = model.ports.map((port, i) => ({ ...port, name: `P${i + 1}`, at: emToBoard(model, port.at) }));
  // The radius has a floor to keep narrow ports visible: a width of 0.3 gives 0.2, not 0.15, while
  // a width of 1 gives 0.5.
  const portMarks = ports.flatMap(({ name, at, width }): OverlayMark[] => [
    { kind: "circle", at, r: Math.max(width / 2, 0.2), tone: "warn" },
    { kind: "label", at, text: name, tone: "warn" },
  ]);
  return { marks: [...marks, ...portMarks], focus: model.region, ports: ports.map(({ name, pad }) => ({ name, pad })) };
}
