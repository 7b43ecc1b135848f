// The copper operations that draw: tracks, pairs, searched connections, vias, and longer or shorter track ends.

import { type BoardFile, copperLayers, insidePolygon, shapeDistance } from "@gavrovesk/kicad/board";
import { strandedVias, viaLayers, viaMeets } from "@gavrovesk/kicad/connectivity";
import { EditError } from "@gavrovesk/kicad/errors";
import { outlineRings } from "@gavrovesk/kicad/outline";
import { extendEnd } from "@gavrovesk/kicad/pcbops";
import {
  type BoardPad,
  boxOfShape,
  buildPair,
  buildTrack,
  type ConnectResult,
  fittedPair,
  fmt,
  isOwnHole,
  keepsClear,
  knee,
  openEnds,
  padByName,
  padsOf,
  stitchAlong,
  stitchArea,
  viaNear,
} from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { connectRound, crossedBy, shutsPin } from "@gavrovesk/kicad/steproute";
import { isUnfilled, outlineHolds, poursOf, zones } from "@gavrovesk/kicad/zones";
import { type Box, boxOf, grow } from "@gavrovesk/protocol/box";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { bracketed, firstFew, joined, plural } from "@gavrovesk/protocol/text";
import { offEdge } from "../../layout/edgefields.js";
import { isOverPlane } from "../../layout/matchvias.js";
import { betweenSides } from "../../layout/returns.js";
import { underModules } from "../../layout/undermodules.js";
import type { ConnectOp, ExtendOp, PairOp, StitchOp, TrackOp, ViaOp } from "../pcbops/types.js";
import { connectJob, connectLayer, connectWidth, refuseSearch } from "./connect.js";
import { withoutOverlaid } from "./overlaid.js";
import { apply, type CopperRun, type NewTrack, promise, refuseClose, standingOn, write, writeVias } from "./run.js";
import {
  CONTROLLED,
  hasBranches,
  isThinTap,
  mayBeNarrow,
  type Neck,
  necked,
  neckNote,
  neckOf,
  pinWidth,
  singly,
  unlessBranch,
  whichTrack,
  widthFor,
} from "./width.js";

export function track(run: CopperRun, op: TrackOp): void {
  const { net, path, from, to } = op;
  const usual = run.settings.geometry(net);
  const geometry = op.routed ? usual : singly(usual);
  const neck = neckOf(run.board, op, geometry, pinWidth(run.settings, net));
  const isTap = isThinTap(run.board, run.settings, op);
  const isFree = op.repeated || op.routed || (isTap && !hasBranches(run.settings, usual));
  const refusals: string[] = [];
  const which = () => whichTrack(run.board, op);
  const orElse = unlessBranch(run.settings, refusals);
  const width = (isFree && op.width) || widthFor(net, op.width, geometry, run.settings, neck, which, orElse);
  const ends = { ...(from !== undefined && { from }), ...(to !== undefined && { to }) };
  const built = buildTrack(run.board, { net, path, ...ends, width, via: geometry.via, any: !!op.any });
  // What is wider than its class asks for is somebody's choice, or a signal's narrower track, also where the router
  // draws it again.
  const isAsked = width > singly(usual).width || (width < usual.width && mayBeNarrow(run.board, net, usual));
  const isRouters = op.routed && !isAsked;
  const necks = (on: CopperRun) => necked(on, net, built, width, [from, to], op.routed);
  const drawn = op.routed ? bare(run, net, necks) : necks(run);
  if (!drawn) return;
  write(run, net, drawn, "track", isRouters);
  for (const refusal of refusals) run.thin.push({ net, width, isTap, segments: drawn.segments, refusal });
  // The router tells of all its tracks at once.
  if (!op.routed && !op.repeated) {
    tellCrossed(run, "track", op);
    run.summary.push(...movedEnds(op, built));
  }
  run.summary.push(...ownNeck(run, net, width, neck));
}

/** Tells of a track that was asked for as narrow as it may be only as a neck. */
function ownNeck({ settings }: CopperRun, net: string, width: number, neck: Neck | null): string[] {
  const usual = singly(settings.geometry(net)).width;
  return neck && width < usual - 1e-9 ? neckNote(net, width, usual, neck) : [];
}

/** An end that was given so near to where it is drawn was meant to be there, in mm. */
const MEANT = 0.25;

/** Tells where a track's ends are that were given elsewhere on a pad or a via: they went to its middle. */
function movedEnds({ net, path, from, to }: TrackOp, { segments }: NewTrack): string[] {
  const points = path.flatMap((leg) => ("via" in leg ? [leg.via] : leg.points));
  const ends = [
    { word: "begins", given: points[0], at: segments[0]?.from, named: from },
    { word: "ends", given: points.at(-1), at: segments.at(-1)?.to, named: to },
  ];
  return ends.flatMap(({ word, given, at, named }) => {
    const isThere =
      !given || !at || [at, ...segments.map((each) => each.from)].some((on) => distance(on, given) <= MEANT);
    const where = named === undefined || named === "via" || named === "zone" ? "" : `, on ${named}`;
    return isThere ? [] : `track ${net} ${word} at ${fmt(at)}${where}, not at ${fmt(given)}`;
  });
}

/** Tells of a track below a module, on the module's own side, and of one in an isolator's gap. */
function tellCrossed(run: CopperRun, word: string, { net, path }: Pick<TrackOp, "net" | "path">): void {
  const there = boxOf(path.flatMap((leg) => ("via" in leg ? [leg.via] : leg.points)));
  const layers = copperLayers(run.board.layers.copper);
  const areas = underModules(run.board, run.settings, layers);
  const under = unique(crossedBy(net, path, areas).flatMap(({ module }) => module ?? []));
  if (under.length > 0)
    run.warnings.push(
      `${word} ${net} runs under ${under.join(", ")}, where only solder mask keeps it off a module's shield and test pads; lead it round.`,
    );
  const gaps = crossedBy(net, path, betweenSides(run.board, run.settings, layers, there));
  const isolators = unique(gaps.map(({ isolator }) => isolator));
  if (isolators.length > 0)
    run.warnings.push(
      `${word} ${net} runs through the gap between the two sides of ${isolators.join(", ")}, which narrows it; lead it round.`,
    );
}

/** A track without what lies on others of its net; null where nothing is left of it to draw or tell. */
function bare(run: CopperRun, net: string, track: (run: CopperRun) => NewTrack): NewTrack | null {
  const summary: string[] = [];
  const drawn = withoutOverlaid(run.board, net, track({ ...run, summary }));
  if (drawn.segments.length + drawn.vias.length === 0) return null;
  run.summary.push(...summary);
  return drawn;
}

export function pair(run: CopperRun, { nets, layer, center, from, to, necked, ...asked }: PairOp): void {
  const name = nets.join("/");
  const geometry = run.settings.geometry(nets[0]);
  const own = geometry.pair ?? { width: geometry.width, gap: geometry.clearance };
  const { width = own.width, gap = own.gap } = asked;
  if (geometry.controlled && (Math.abs(width - own.width) > CONTROLLED || Math.abs(gap - own.gap) > CONTROLLED))
    throw new EditError(`pair ${name} is controlled: its width and gap are its class's, ${own.width}/${own.gap} mm.`);
  const ends = { ...(from && { from }), ...(to && { to }) };
  const spec = { nets, layer, centre: center, ...ends, width, gap, via: geometry.via, neck: run.settings.minWidth };
  const { p, n } =
    necked === undefined
      ? fittedPair(run.board, spec, standingOn(run.board), run.rules)
      : buildPair(run.board, { ...spec, neck: necked ? spec.neck : undefined });
  write(run, nets[0], p, "pair");
  write(run, nets[1], n, "pair");
  const [long, short] = [round3(p.length), round3(n.length)];
  run.summary.push(
    `pair ${name}: W ${width} S ${gap}, lengths ${long} and ${short} mm (skew ${round3(Math.abs(p.length - n.length))} mm)`,
  );
}

export function connect(run: CopperRun, op: ConnectOp, searched: ConnectResult | undefined): void {
  const { net, from, to } = op;
  const layer = connectLayer(run.board, op);
  const found = searched ?? searchWay(run, { ...op, layer });
  if (!found.ok) {
    const { width } = connectWidth(run.board, { ...op, layer }, run.settings);
    refuseSearch(found, width > run.settings.geometry(null).width ? width : undefined);
  }
  const { width, neck, isTap, refusals } = connectWidth(run.board, { ...op, layer }, run.settings, found.points);
  const built = buildTrack(run.board, {
    net,
    path: [{ layer, points: found.points }],
    from: typeof from === "string" ? from : "via",
    to: typeof to === "string" ? to : "via",
    width,
    via: run.settings.geometry(net).via,
  });
  const ends = [from, to].map((end) => (typeof end === "string" ? end : undefined));
  const drawn = bare(run, net, (on) => necked(on, net, built, width, ends));
  if (drawn) {
    write(run, net, drawn, "connect");
    for (const refusal of refusals) run.thin.push({ net, width, isTap, segments: drawn.segments, refusal });
    tellCrossed(run, "connect", { net, path: [{ layer, points: found.points }] });
    run.summary.push(...ownNeck(run, net, width, neck));
  } else run.summary.push(`connect ${net}: nothing to draw, its tracks lead there already`);
}

function searchWay({ board, settings, options }: CopperRun, op: ConnectOp & { layer: string }): ConnectResult {
  const { spec, rules } = connectJob(board, op, settings, options.antennas);
  return connectRound(board, standingOn(board), spec, rules);
}

const NEAR = 1;

export function via(run: CopperRun, op: ViaOp): void {
  const { net, near, within = NEAR } = op;
  const geometry = run.settings.geometry(net);
  const { width = geometry.width } = op;
  const { size, drill } = op.size ?? geometry.via;
  let built: NewTrack = { segments: [], vias: [], length: 0 };
  let { at } = op;
  const reach = near === undefined ? boxOf([at!]) : grow(boxOfShape(padByName(run.board, near).shape), within);
  const narrowed = gapsAt(run, net, reach, size);
  if (near !== undefined) {
    const isJoined = op.stub === undefined ? joinedTo(run.board, net, near, size) : () => op.stub === false;
    const isServed = (spot: Point) => isJoined(spot) || hasRoom(run, net, near, spot, width);
    const nearest = (wished: (spot: Point) => boolean) =>
      viaNear(run.board, standingOn(run.board), net, near, { within, size, drill }, offEdge(run.rules), wished);
    const { layers } = padByName(run.board, near);
    const isFree = (spot: Point) => !narrowed(spot) && isServed(spot);
    // Where the net's plane doesn't reach, as in an area kept free of pours, a via would lead nowhere.
    const isLeading = (spot: Point) => isOverPlane(run.board, { net, at: spot, layers }) && isFree(spot);
    const { clearance, width: thin } = run.settings.geometry(null);
    const isShutting = shutsPin(run.board, net, { size, width: thin, clearance });
    const best = ([wished, ...others]: ((spot: Point) => boolean)[]): Point => {
      const spot = nearest(wished!);
      return wished!(spot) || others.length === 0 ? spot : best(others);
    };
    at = best([(spot) => isLeading(spot) && !isShutting(spot), isLeading, isFree, isServed]);
    if (op.stub || (!isJoined(at) && isServed(at))) built = stub(run, net, near, at, width);
    else if (!isServed(at))
      run.warnings.push(
        `The via at ${fmt(at)} has no track to ${near}: within ${within} mm, other copper leaves none a straight way. ` +
          `connect {net: "${net}", from: "${near}", to: {via: [${fmt(at)}]}} looks for one round it.`,
      );
  } else if (op.stub) {
    const pad = padBeside(run.board, net, at!, within);
    if (pad) built = stub(run, net, pad, at!, width);
    else
      run.warnings.push(
        `The via at ${fmt(at!)} has no track to a pad: none of ${net} lies within ${within} mm of it. ` +
          `connect {net: "${net}", from: a pad, to: {via: [${fmt(at!)}]}} draws a longer one.`,
      );
  }
  const isolator = narrowed(at!);
  if (isolator)
    run.warnings.push(
      `The via at ${fmt(at!)} stands in the gap between the two sides of ${isolator}, which narrows it; set it elsewhere.`,
    );
  write(run, net, { ...built, vias: [{ at: at!, size, drill }] }, "via");
}

/** Tells of places in a box in which isolator's gap a via of that size would stand there. */
function gapsAt({ board, settings }: CopperRun, net: string, within: Box, size: number) {
  const gaps = betweenSides(board, settings, ["F.Cu"], grow(within, size / 2)).filter(
    ({ also }) => !also?.includes(net),
  );
  return (spot: Point): string | undefined => gaps.find(({ box }) => boxHolds(grow(box, size / 2), spot))?.isolator;
}

/** The net's pad that is nearest to a via, at most `within` mm from its middle. */
function padBeside(board: BoardFile, net: string, via: Point, within: number): string | undefined {
  const off = ({ shape }: BoardPad) => shapeDistance(shape, via);
  const own = padsOf(board).filter((pad) => pad.net === net && pad.layers.length > 0 && off(pad) <= within);
  const pad = greatest(own, (pad) => -off(pad));
  return pad && `${pad.ref}.${pad.number}`;
}

/** Tells of places whether a via there joins a pad without a track of its own, or will once the zones are filled. */
function joinedTo(board: BoardFile, net: string, pad: string, size: number): (at: Point) => boolean {
  const layer = stubLayer(padByName(board, pad));
  const meets = viaMeets(board, pad, net, layer, size);
  const toFill = zones(board).filter((zone) => zone.net === net && zone.layers.includes(layer) && isUnfilled(zone));
  return (at) => meets(at) || toFill.some((zone) => outlineHolds(zone, at));
}

/** Whether there is room for the track from a pad to a via beside it. */
function hasRoom(run: CopperRun, net: string, pad: string, at: Point, width: number): boolean {
  // Nothing is to be told of a track that may not be drawn.
  const { segments } = stub({ ...run, summary: [] }, net, pad, at, width);
  const tracks = segments.map((segment) => ({ kind: "segment" as const, net, ...segment }));
  return keepsClear(standingOn(run.board), tracks, run.rules);
}

const stubLayer = ({ layers }: Pick<BoardPad, "layers">): string => (layers.includes("F.Cu") ? "F.Cu" : layers[0]!);

/** The track from a pad to the via beside it; none when the via is in the pad's middle. */
function stub(run: CopperRun, net: string, pad: string, at: Point, width: number): NewTrack {
  const { board, settings } = run;
  const own = padByName(board, pad, at);
  const { at: start } = own;
  if (fmt(start) === fmt(at)) return { segments: [], vias: [], length: 0 };
  const layer = stubLayer(own);
  const bend = knee(start, at);
  const { via } = settings.geometry(net);
  // With its via the path ends there, also when that lies in the pad's own copper.
  const path = [{ layer, points: bend ? [start, bend, at] : [start, at] }, { via: at }];
  return necked(run, net, buildTrack(board, { net, path, from: pad, width, via }), width, [pad]);
}

/**
 * Whether a via would stand in another net's area and join its own copper on no two layers: in an isolated ground's
 * island, say, or where a supply is poured over the ground on the other side, it would only make a hole.
 */
function isForeign(board: BoardFile, net: string, size: number): (spot: Point) => boolean {
  const areas = zones(board).filter(({ keepout, teardrop }) => !keepout && !teardrop);
  if (areas.every((zone) => zone.net !== net)) return () => false;
  const layers = copperLayers(board.layers.copper);
  const drawnOn = viaLayers(board, net, size);
  return (spot) => {
    const there = areas.filter((zone) => outlineHolds(zone, spot));
    const tops = layers.flatMap((layer) => {
      const top = greatest(
        there.filter((zone) => zone.layers.includes(layer)),
        ({ priority }) => priority,
      );
      return top ? { layer, isOwn: top.net === net } : [];
    });
    const poured = tops.flatMap(({ layer, isOwn }) => (isOwn ? layer : []));
    return poured.length < tops.length && unique([...poured, ...drawnOn(spot)]).length < 2;
  };
}

/**
 * The spots where a via would hang on nothing, such as between tracks where no pour has room: KiCad counts it as an
 * open connection. Nobody knows of those in an area that is still to be filled.
 */
function stranded(board: BoardFile, net: string, spots: readonly Point[], size: number): Point[] {
  const areas = poursOf(board, net);
  const poured = spots.filter((spot) => {
    const there = areas.filter((zone) => outlineHolds(zone, spot));
    return there.length > 0 && !there.some(isUnfilled);
  });
  return poured.length > 0 ? strandedVias(board, net, poured, size) : [];
}

/**
 * Whether a via of the net would lie in one of its pads, and take away the solder or drill into a ring. A chip's
 * exposed pad takes vias, and so does a pad that holds the whole area.
 */
function padSpots(board: BoardFile, net: string, area: StitchOp["area"], size: number): (spot: Point) => boolean {
  const isMeant = ({ exposed, shape }: BoardPad) =>
    exposed || area?.every((corner) => shapeDistance(shape, corner) < SAME_PLACE);
  const pads = padsOf(board).filter((pad) => pad.net === net && !isMeant(pad));
  return (spot) => pads.some(({ shape }) => shapeDistance(shape, spot) < size / 2);
}

const SAME_PLACE = 1e-3;

/** More stitching vias than this in one operation are a mistake in its pitch. */
const MOST_STITCHES = 200;

export function stitch(run: CopperRun, { net, along, area, pitch = 0, size }: StitchOp): void {
  const geometry = run.settings.geometry(net);
  const via = size ?? geometry.via;
  const standing = standingOn(run.board);
  const rules = offEdge(run.rules);
  const found = along
    ? stitchAlong(run.board, standing, net, along, via, rules)
    : stitchArea(standing, net, area ?? [], pitch, via, rules);
  // no clearance keeps a via from beside the board, or out of a cut-out
  const rings = outlineRings(run.board);
  const legal = found.spots.filter(
    (spot) => !rings || rings.filter((ring) => insidePolygon(spot, ring)).length % 2 === 1,
  );
  const isElsewhere = isForeign(run.board, net, via.size);
  const inPad = padSpots(run.board, net, area, via.size);
  const free = legal.filter((spot) => !inPad(spot));
  const own = free.filter((spot) => !isElsewhere(spot));
  const alone = stranded(run.board, net, own, via.size);
  const spots = own.filter((spot) => !alone.includes(spot));
  const off = found.spots.length - legal.length;
  const there = found.skipped.filter((hit) => isOwnHole(net, hit));
  const barred = found.skipped.filter((hit) => !isOwnHole(net, hit));
  const inTheWay = groupBy(barred, (hit) => (hit.net === net || hit.net === null ? hit.obstacle : hit.net));
  const barring = [...inTheWay].sort(([, some], [, others]) => others.length - some.length).map(([name]) => name);
  const padded = legal.length - free.length;
  const foreign = free.length - own.length;
  const apart = Math.max(via.size + geometry.clearance, via.drill + run.settings.holeToHole);
  const kept: Point[] = [];
  for (const spot of spots) {
    if (kept.some((other) => Math.hypot(spot[0] - other[0], spot[1] - other[1]) < apart)) continue;
    kept.push(spot);
    if (kept.length > MOST_STITCHES) {
      throw new EditError(
        `stitch ${net}: more than ${MOST_STITCHES} vias; take a larger pitch${along ? "" : " or a smaller area"}.`,
      );
    }
  }
  writeVias(
    run,
    net,
    kept.map((at) => ({ at, ...via })),
  );
  run.stitched += kept.length;
  const close = spots.length - kept.length;
  const isMissed = found.spots.length + found.skipped.length === 0;
  const where = along
    ? ` along ${along.net}: offset ${along.offset} mm, pitch ${along.pitch} mm`
    : `: area at pitch ${pitch} mm`;
  const left = joined(
    [
      barring.length > 0 && `${plural(barred.length, "spot")} skipped: not legal, near ${firstFew(barring, 4, ", ")}`,
      there.length > 0 && `${plural(there.length, "spot")} skipped: ${net} has a via or a plated hole there`,
      off > 0 && `${plural(off, "spot")} skipped: off the board`,
      padded > 0 && `${plural(padded, "spot")} skipped: in pads`,
      foreign > 0 && `${plural(foreign, "spot")} skipped: in other nets’ areas`,
      alone.length > 0 && `${plural(alone.length, "spot")} skipped: no copper of ${net} to join there`,
      close > 0 && `${plural(close, "spot")} skipped: too close to the others for this pitch`,
      isMissed && "no spot at that pitch lies there: take a smaller one",
    ],
    "; ",
  );
  run.summary.push(`stitch ${net}${where}: ${plural(kept.length, "via")}${bracketed(left)}`);
}

export function extend(run: CopperRun, { net, end = onlyOpenEnd(run, net), by }: ExtendOp): void {
  const { base, from, to, length, width, layer } = extendEnd(run.board, { net, end, by });
  if (by > 0) refuseClose(run, [{ kind: "segment", net, layer, from, to, width }]);
  apply(run, [{ op: "extend", net, end, by }]);
  promise(run, net, { kind: "segment", net, layer, from: base, to, width });
  run.layers.add(layer);
  run.summary.push(
    `extend ${net}: the open end at ${fmt(end)} ${by < 0 ? "shortened" : "lengthened"} by ${round3(Math.abs(by))} mm ` +
      `along its segment (${round3(length - by)} to ${round3(length)} mm), now at ${fmt(to)}`,
  );
}

const SHOWN_ENDS = 4;

function onlyOpenEnd({ board }: CopperRun, net: string): Point {
  const tips = openEnds(board, net).map(({ tip }) => tip);
  if (tips.length === 1) return tips[0]!;
  if (tips.length === 0) throw new EditError(`extend ${net}: the net has no open track end.`);
  const shown = firstFew(tips.map(fmt), SHOWN_ENDS, "; ");
  throw new EditError(`extend ${net}: the net has ${tips.length} open track ends (${shown}); give end.`);
}
