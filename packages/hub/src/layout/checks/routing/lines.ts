// Controlled and fast lines: their impedance over a solid reference (LW-602), a pair's lengths (LW-609), and their
// distance from the plane's edge (LW-613). An error of LW-602 refuses the board edit that drew the line.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type NetRoute, routeLength } from "@gavrovesk/kicad/netpath";
import { pours } from "@gavrovesk/kicad/zones";
import type { Gaps, MaskCoat } from "@gavrovesk/protocol/impedance";
import { isConnectorRef, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { isByPads, type RuleHit } from "@gavrovesk/protocol/layout/status";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round2 } from "@gavrovesk/protocol/rounding";
import { firstFew, joined, type Piece, plural } from "@gavrovesk/protocol/text";
import type { ControlledLine, ImpedanceFinding, SectionReport, Verdict } from "@gavrovesk/protocol/wire/impedance";
import { bareOff, farOff, ohmsOff, planeFindings } from "../../../impedance/findings.js";
import { controlledLines } from "../../../impedance/lines.js";
import { pairRoutes } from "../../../impedance/pair.js";
import { verdictOf } from "../../../impedance/reflection.js";
import { runsBy } from "../../../impedance/runs.js";
import {
  betweenSides,
  crossedAtPads,
  groundReach,
  partnerFaults,
  type Surroundings,
  type Way,
} from "../../../impedance/samples.js";
import { ohmsOfSection } from "../../../impedance/solve.js";
import { isLong, isRunning, LEAST, misses, rangeOf, stretchesOf } from "../../../impedance/stretches.js";
import { cutLine, type LineRoutes, lineRoutes, surroundings } from "../../../impedance/trace.js";
import { isAntenna } from "../../classify/names.js";
import { isOnlyReported } from "../../classify.js";
import type { ClassRow } from "../../model.js";
import { rule } from "../../rules.js";
import { solve } from "../../solve.js";
import { boardStack } from "../../stack.js";
import { tellOnce, type Verdicts } from "../verdicts.js";
import { figure, mm, pourCall, SHORT_AND_RIGHT, spot, targetText } from "../words.js";
import { isInAntennaRoom } from "./arms.js";
import { isLaunch, type Lands, landsOf } from "./lands.js";
import {
  along,
  BARE,
  copperOf,
  isFast,
  isUsb,
  lengthOf,
  lengthWhere,
  type NetCopper,
  neckTest,
  type Routed,
  runsOf,
  type Seg,
  samples,
} from "./nets.js";
import { isPlane, type Plane, referenceLayers, referencesOf } from "./planes.js";
import { pouredSides } from "./pourable.js";

// In mm.
const STEP = 0.5;
/** In a gap of a plane, which has at most so many of them besides. */
const GAP_STEP = 0.05;
const MOST_IN_GAP = 20;
/** A shorter piece is a jog, not a line. */
const SHORTEST = 0.3;
const PAD_MARGIN = 0.2;
/** So near to its connector, or to an antenna, which stands off the ground, a line may leave its plane. */
const AT_END = 3;

/** Most of a line's return current flows within so many heights over its plane to each side. */
const RETURN_HEIGHTS = 3;

interface Fault {
  text: string;
  at: Point;
}

/** Points on a piece of a line. */
interface Section {
  layer: string;
  points: Point[];
}

interface DrawnLine {
  line: ControlledLine;
  /** Its net, or both of a pair. */
  nets: readonly NetCopper[];
  routes: LineRoutes;
}

const PARTLY = { partly: true };

type CutLine = ReturnType<typeof cutLine>;
type Planes = (layer: string) => Plane | null;

export function impedances(out: Verdicts, routed: Routed) {
  const { board, layers } = routed;
  const controlled = routed.nets.filter(({ row, segs }) => row?.target && segs.length > 0);
  if (controlled.length === 0) return out.skip("LW-602", "No controlled tracks.");
  const around = surroundings(board);
  if (!around.layers)
    out.skip("LW-602", "The board has no stackup to solve on; the planes under the lines are checked.", PARTLY);

  const handled = new Set<string>();
  for (const net of controlled) {
    if (handled.has(net.name)) continue;
    const line = controlledLines([net.row!]).find(({ nets }) => nets.includes(net.name));
    const { label = net.name, pair = null } = line ?? {};
    for (const name of pair ?? []) handled.add(name);
    const partner = pair ? copperOf(board, pair[0] === net.name ? pair[1] : pair[0]) : undefined;
    const nets = partner ? [net, partner] : [net];
    const routes = lineRoutes(board, line ?? { nets: [net.name], pair });

    let found: Fault | null = null;
    for (const section of clearOfLaunches(routed, around, nets, routes))
      found ??= lostReference(section, layers, around.planes.references);
    if (found) for (const name of pair ?? [net.name]) routed.astray.add(name);
    const most = isOnlyReported(pair ?? []) ? { severity: "info" as const } : {};
    const cut = line && cutDrawn(around, { line, nets, routes });
    const lost = line && cut ? planesLost(around, line, routes, cut) : [];
    if (line) tellCuts(out, line, lost.filter(isByPads), most);
    if (found) {
      const off = Math.max(LEAST, offOf(lost.filter((one) => !isByPads(one))));
      out.hit("LW-602", label, `${label} ${found.text}.`, { ...UNMEASURED, at: found.at, off, ...most });
    }
    // The first track of a pair is written before there is a gap to measure.
    else if (partner?.segs.length === 0)
      out.skip(
        "LW-602",
        `${label}: ${partner.name} has no tracks yet; the planes under ${net.name} are checked.`,
        PARTLY,
      );
    // Alone it would have half the pair's impedance, and could never be written.
    else if (!cut)
      out.hit(
        "LW-602",
        label,
        `${label} is in no pair of ${net.row!.id}, whose target is differential; it is not measured.`,
        { names: ["unpaired"], severity: "warning" },
      );
    else if (around.layers) {
      const whole = () => verdictOf(line, cut.sections.flat().map(solver(routed, around)));
      const isJudged = line.hertz !== undefined && routes[0].path.length > 0;
      const bare = () => unpoured(routed, around, line, net.row!, cut.sections.flat());
      tellImpedance(out, line, measure(routed, around, line, cut.sections), isJudged ? whole : null, bare, most);
    }
  }
}

/** How much track a net has, and how much of it is clear enough of its pads to be measured, in mm. */
export function measurable(board: BoardFile, name: string): { copper: number; measurable: number } {
  const net = copperOf(board, name);
  const line = { label: name, nets: [name], pair: null, target: null, cls: "", gap: null };
  const { sections: byWay } = cutDrawn(surroundings(board), { line, nets: [net], routes: lineRoutes(board, line) });
  const sections = byWay.flat();
  const clear = sum(sections.filter(isRunning).map(({ length }) => length));
  return { copper: lengthOf(net.segs), measurable: isLong({ length: clear }) ? clear : 0 };
}

/** The lowest and the highest impedance of a line as LW-602 finds them; null where there is nothing to measure. */
export function impedanceOf(board: BoardFile, line: ControlledLine, mask?: MaskCoat): [number, number] | null {
  const around = surroundings(board);
  const nets = line.nets.map((name) => copperOf(board, name));
  const { sections } = cutDrawn(around, { line, nets, routes: lineRoutes(board, line) });
  return around.layers ? rangeOf(line, measure({ mask }, around, line, sections)) : null;
}

/**
 * What of a line's pieces lies clear of its launches: of its pads and vias, the holes that planes leave round those,
 * necks and its antenna's own room, and of what crosses it by its pads. Jogs are left out.
 */
function clearOfLaunches(
  { board, layers }: Pick<Routed, "board" | "layers">,
  around: Surroundings,
  nets: readonly NetCopper[],
  routes: LineRoutes,
): Section[] {
  const names = nets.map(({ name }) => name);
  const lands = landsOf(board, ...names);
  const ways = routes.flatMap((route) => route ?? []);
  return nets.flatMap((net) => {
    const isNeck = neckTest(board, net);
    return net.segs.flatMap((seg) => {
      if (seg.length < SHORTEST || isNeck(seg)) return [];
      const isOff = (at: Point) =>
        lands.cutOut(at) ||
        lands.hold(at, seg.layer, PAD_MARGIN) ||
        isInAntennaRoom(board, layers, seg.layer, at, names) ||
        ways.some((way) => isLaunch(way, at, seg.layer)) ||
        crossedAtPads(around, ways, { at, layer: seg.layer }) !== null;
      const places = samples(seg, STEP).map((at) => ({ at, isClear: !isOff(at) }));
      return runsBy(places, ({ isClear }) => `${isClear}`).flatMap((run) =>
        run[0]!.isClear ? { layer: seg.layer, points: run.map(({ at }) => at) } : [],
      );
    });
  });
}

function lostReference({ layer, points }: Section, layers: readonly string[], planes: Planes): Fault | null {
  const references = referenceLayers(layers, layer);
  const missing = (where: string) => ({ text: `has no reference plane ${where}`, at: points[0]! });
  if (references.length === 0) return missing("under it on the next layer");
  for (const reference of references) {
    const plane = planes(reference);
    if (!plane && references.length === 1)
      return missing(layer === layers[0] ? `under it on ${reference}` : `on ${reference} for its tracks on ${layer}`);
    if (!plane)
      return missing(`beside it on ${reference} (a line on an inner layer is a stripline: a plane on each side)`);
    const at = points.find((point) => !plane.holds(point));
    if (at) return { text: `crosses a void in ${reference}'s plane at ${spot(at)}`, at };
    const next = points.findIndex((point, i) => isPastSlit(plane, points[i - 1], point));
    if (next > 0) {
      const [from, to] = [points[next - 1]!, points[next]!].map(plane.netAt);
      return {
        text: `crosses from ${from} to ${to} in ${reference}'s plane at ${spot(points[next]!)}`,
        at: points[next]!,
      };
    }
  }
  return null;
}

/** The slit between two planes may lie between two points of a line. */
const isPastSlit = (plane: Plane, before: Point | undefined, point: Point): boolean =>
  before !== undefined && plane.holds(before) && plane.holds(point) && plane.netAt(before) !== plane.netAt(point);

/** The stretches of a line, where the check of routed lines measures it, and as that does. */
function measure(
  routed: Pick<Routed, "mask">,
  around: Surroundings,
  line: ControlledLine,
  byWay: readonly SectionReport[][],
): SectionReport[] {
  const solved = solver(routed, around);
  return byWay.flatMap((sections) =>
    stretchesOf(
      line,
      sections.map((section) => (isRunning(section) ? solved(section) : section)),
    ).filter(isRunning),
  );
}

const solver =
  ({ mask }: Pick<Routed, "mask">, { layers }: Surroundings) =>
  (section: SectionReport): SectionReport => {
    const z = ohmsOfSection(section, (one) => solve({ ...one, stackup: { layers: layers! }, mask }));
    return { ...section, z: z && round2(z) };
  };

/** What joins no two pads yet has its sections for as far as it is drawn. */
function cutDrawn(around: Surroundings, { line, nets, routes }: DrawnLine): CutLine {
  const [route, partner] = routes;
  if (route.path.length > 0) return cutLine(around, line, [route], partner);
  const waysOn = ({ net, pads, vias }: NetRoute): Way[] =>
    runsOf(nets.find(({ name }) => name === net)!.segs).map((run) => {
      const path = run.map(({ a, b, layer, width }) => ({ pts: [a, b], layer, width }));
      return { net, pads, vias, ends: [{ at: run[0]!.a }], path };
    });
  const beside = partner && { ...partner, path: waysOn(partner).flatMap(({ path }) => path) };
  return cutLine(around, line, waysOn(route), beside);
}

/** What a hit on a line has that no impedance is told of. */
const UNMEASURED = { names: ["reference"], repeats: "impedance" as const };

/** The names of a line's fault: a waiver of the graver one holds for the other, too. */
const OFF = "target";
const FAR_OFF = [OFF, "far-off"];

type Faults = readonly Pick<ImpedanceFinding, "fault" | "off">[];

const namesOf = ({ fault }: Faults[number]): string[] => (fault === "far-off" ? FAR_OFF : [fault ?? OFF]);

/** A line has its fault in several places: one more than were waived is another matter. */
const offOf = (faults: Faults): number => round2(sum(faults.map(({ off = 0 }) => off)));

/** What a waiver of a line's faults goes by: the names of what the impedance check finds, and how much of each. */
export function waivable(faults: Faults): { names: string[]; off: number[] } {
  const names = unique(faults.flatMap(namesOf));
  return { names, off: names.map((name) => offOf(faults.filter((fault) => namesOf(fault).includes(name)))) };
}

/** Planes that are cut by a line's pads are told, and waived, by themselves. */
const BY_PADS = "pads";

/** What the impedance check finds of a line, parted as LW-602 tells it, with what a waiver of that goes by. */
export const inRouting = <Found extends Faults[number]>(line: string, faults: readonly Found[]) =>
  [faults.filter((fault) => !isByPads(fault)), faults.filter(isByPads)]
    .filter((own) => own.length > 0)
    .map((own) => ({ own, told: routedHit(line, own) }));

function routedHit(on: string, faults: Faults): Pick<RuleHit, "rule" | "target" | "on" | "names" | "off"> {
  if (faults.every(isByPads)) return { rule: "LW-602", target: `${on} ${BY_PADS}`, on, ...waivable(faults) };
  // Of a line that lacks its reference no impedance is told.
  const unmeasured = faults.filter(({ fault }) => fault !== undefined && fault !== "far-off");
  const told = unmeasured.length > 0 ? { names: UNMEASURED.names, off: [offOf(unmeasured)] } : waivable(faults);
  return { rule: "LW-602", target: on, ...told };
}

/** Where a line lacks its planes, as the impedance check finds it. */
function planesLost(
  around: Surroundings,
  line: ControlledLine,
  [route, partner]: LineRoutes,
  { samples, sections }: CutLine,
) {
  const beside = route.path.length > 0 && partner?.ends ? partnerFaults(around, route, partner, samples) : [];
  return planeFindings(line, sections.flat(), beside);
}

function tellCuts(
  out: Verdicts,
  line: ControlledLine,
  cuts: ReturnType<typeof planeFindings>,
  most: { severity?: "info" },
) {
  if (!cuts[0]) return;
  const { text, severity, at } = cuts[0];
  const more = cuts.length > 1 ? ` ${plural(cuts.length - 1, "more cut")} near this line's pads or vias.` : "";
  const options = { about: BY_PADS, severity, at, repeats: "impedance" as const, ...waivable(cuts), ...most };
  out.hit("LW-602", line.label, text + more, options);
}

/**
 * What ground poured beside a line would make of it, where its layer has none, by the room that a pour finds there;
 * null where that is not what it lacks.
 */
function unpoured(
  { board, rows, mask }: Routed,
  around: Surroundings,
  line: ControlledLine,
  row: ClassRow,
  sections: readonly SectionReport[],
): { text: string; call: string } | null {
  const bare = sections.filter(({ structure }) => structure.endsWith("microstrip"));
  const section = greatest(bare, ({ length }) => length);
  const grounds = pours(board).filter(({ net }) => rows.get(net)?.kind === "ground");
  if (!section || row.clearance === null || !grounds[0]) return null;
  const { layer, structure } = section;
  if (grounds.some(({ area }) => area.has(layer))) return null;
  const coplanar = structure === "microstrip" ? "cpwg" : "diff-cpwg";
  const ohms = (gaps: Gaps) => solver({ mask }, around)({ ...section, structure: coplanar, ...gaps }).z;
  const even = ohms({ g: row.clearance });
  if (even === null || misses(even, line)) return null;
  const room = { clearance: row.clearance, reach: groundReach(around, section, section.refs) };
  const { sides, inTheWay } = pouredSides(board, section, line.nets, room);
  // Of a pair's sides one is the other track's.
  const gaps = line.pair ? { g: Math.min(...sides) } : betweenSides(sides);
  if (gaps.g === null || gaps.g === Number.POSITIVE_INFINITY) return null;
  const z = ohms(gaps);
  if (z === null) return null;
  const { net } = grounds[0];
  const why = misses(z, line) && inTheWay.length > 0 && `${firstFew(inTheWay, 3, ", ")} leaves it no room on one side`;
  const text = ` With ${net} poured beside it, it is ${z.toFixed(1)} Ω${why ? `: ${why}` : ""}.`;
  return { text, call: pourCall(net, layer) };
}

function tellImpedance(
  out: Verdicts,
  line: ControlledLine,
  stretches: readonly SectionReport[],
  whole: (() => Verdict | undefined) | null,
  bare: () => { text: string; call: string } | null,
  most: { severity?: "info" },
) {
  const { label, target } = line;
  const unsolved = stretches.find((each) => each.z === null && each.structure !== "none" && isLong(each, line));
  if (unsolved) {
    const { structure, layer, from, w, s } = unsolved;
    const size = `${w} mm${s === null ? "" : `, gap ${s} mm`}`;
    const text = `${label} could not be solved as ${structure} on ${layer} at ${spot(from)} (${size}).`;
    return out.hit("LW-602", label, text, { ...UNMEASURED, at: from, off: bareOff(unsolved), ...most });
  }
  const z = rangeOf(line, stretches);
  const range = z && `${[...new Set(z.map((ohms) => ohms.toFixed(1)))].join("–")} Ω`;
  const isOff = (times?: number) => z?.some((ohms) => misses(ohms, line, times)) ?? false;
  // A shorter stretch is a small discontinuity, whatever its impedance.
  const long = stretches.filter((each) => isLong(each, line));
  const worst = isOff() && greatest(long, (each) => Math.abs((each.z ?? target!.ohms) - target!.ohms));
  if (!worst) {
    const verdict = whole?.();
    if (verdict?.holds === false) {
      const at = stretches[0]?.from;
      const remedy = bare();
      return out.hit("LW-602", label, `${label}: ${verdict.why}.${remedy?.text ?? ""}`, {
        ...{ names: [OFF], off: 0, repeats: "impedance", severity: "warning", ...(at && { at }), call: remedy?.call },
        ...most,
      });
    }
    const wanted = `(${targetText(target!)})`;
    const fact = (...told: Piece[]) =>
      out.fact(`Impedance ${label}`, `${joined(told, ", ")} ${wanted}`, { line: label });
    if (verdict) return fact(range, (isOff() || !z) && (verdict.why ?? SHORT_AND_RIGHT));
    if (!z) return out.skip("LW-602", `${label} has no section to measure.`);
    if (!isOff()) return fact(range);
    out.skip(
      "LW-602",
      `${label}: ${range} measured; ${targetText(target!)}, but what is off is too short to judge.`,
      PARTLY,
    );
    return fact(range, "too short to judge");
  }
  const text = `${label}: ${range} measured; ${targetText(target!)}`;
  const far = isOff(2) ? farOff(whole?.()) : null;
  const remedy = bare();
  const names = far?.isFault ? FAR_OFF : [OFF];
  const off = ohmsOff(
    line,
    long.filter(({ z }) => z !== null && misses(z, line)),
  );
  out.hit("LW-602", label, text + (far?.told ?? ".") + (remedy?.text ?? ""), {
    names,
    off: names.map(() => off),
    at: worst.from,
    repeats: "impedance",
    severity: far?.isFault ? "error" : "warning",
    call: remedy?.call,
    ...most,
  });
}

export function pairSkews(out: Verdicts, { board, layout, nets }: Routed) {
  const limit = rule("LW-609").params;
  const lengths = new Map(nets.map(({ name, segs }) => [name, lengthOf(segs)]));
  const fast = new Set(nets.filter(isFast).map(({ name }) => name));
  const judged: string[] = [];
  const unjudged: string[] = [];
  for (const row of layout.classes.filter(({ kind }) => kind === "diff")) {
    const isLimited = isUsb(row);
    for (const pair of row.pairs) {
      const all = pair.map((net) => lengths.get(net));
      if (all.includes(undefined)) continue;
      const [p, n] = waysOf(board, pair) ?? (all as [number, number]);
      const [label, skew, both] = [pair.join("/"), Math.abs(p - n), `${figure(p)} and ${mm(n)}`];
      // A slow pair is indifferent to its skew.
      (isLimited || !pair.some((net) => fast.has(net)) ? judged : unjudged).push(label);
      if (isLimited && skew > limit.skew)
        out.hit(
          "LW-609",
          label,
          `${label}: lengths ${both}, skew ${mm(skew, 2, limit.skew)}; the limit is ${limit.skew} mm.`,
          {
            names: ["skew"],
            off: skew,
          },
        );
      else if (isLimited && Math.max(p, n) > limit.length)
        out.hit(
          "LW-609",
          label,
          `${label}: ${mm(Math.max(p, n), 2, limit.length)} long; a peripheral's pair stays under ${limit.length} mm.`,
          // The board may be the host.
          { names: ["length"], off: Math.max(p, n), severity: "info" },
        );
      else out.fact(`Skew ${label}`, `${mm(skew)} (${both})`);
    }
  }
  if (unjudged.length > 0) {
    const why = `${firstFew(unjudged, 4, ", ")}: only USB's limits are known here. Compare the skew with what the interface allows.`;
    out.skip("LW-609", why, { partly: judged.length > 0 });
  }
}

/**
 * How long the signal's way is on both nets of a pair, without what branches off. Null where a net joins no two pads.
 */
function waysOf(board: BoardFile, pair: readonly [string, string]): [number, number] | null {
  const routes = pairRoutes(board, pair);
  const [p, n] = routes;
  return routes.every(({ path }) => path.length > 0) ? [routeLength(p), routeLength(n)] : null;
}

export function planeEdges(out: Verdicts, { board, layout, nets, layers, astray }: Routed) {
  const { margin } = rule("LW-613").params;
  const references = referencesOf(board);
  // Where no plane was meant to be, a pour's edges are no faults of the lines.
  const isMeant = (layer: string) =>
    isPlane(board, layer) ||
    layout.layers?.roles.some((planned) => planned.layer === layer && planned.role === "ground");
  const heightOver = heights(board, layers);
  // Whichever net's hole it is, the current passes round it.
  const lands = landsOf(board, ...board.netNames());
  const without = new Set<string>();
  const found: Beside[] = [];
  let isAnyOver = false;
  for (const { name, segs, pads } of nets.filter((net) => isFast(net) && !astray.has(net.name))) {
    const ends = pads.filter(
      ({ part }) =>
        isConnectorRef(part.reference) || prefixOf(part.reference) === "AE" || isAntenna({ footprint: part.libId }),
    );
    const inRoom = segs.flatMap((seg) =>
      samples(seg, STEP).filter((at) => isInAntennaRoom(board, layers, seg.layer, at, [name])),
    );
    const isFree = (point: Point) =>
      [...ends.map(({ at }) => at), ...inRoom].every((at) => distance(at, point) > AT_END);
    const over = segs.flatMap((seg) => {
      const beside = referenceLayers(layers, seg.layer).filter(references);
      const layer = beside.find(isMeant);
      if (!layer) without.add(seg.layer);
      const planes = beside.map((each) => references(each)!);
      return layer && seg.length > 0 ? { seg, layer, plane: references(layer)!, planes } : [];
    });
    isAnyOver ||= over.length > 0;
    const place = firstAt(over, ({ seg, layer, plane }, point, before) => {
      if (!isFree(point)) return null;
      const isEdge = (reach: number) => isNearEdge(plane, lands, seg, point, margin, reach);
      const isSplit = isPastSlit(plane, before, point);
      if (!isSplit && !isEdge(margin)) return null;
      const reach = Math.min(margin, seg.width / 2 + RETURN_HEIGHTS * heightOver(seg.layer, layer));
      const isClose = isSplit || isEdge(reach);
      return { name, at: point, layer, reach: isClose ? reach : margin, isClose };
    });
    // An inner line may have ground on its other side.
    const isOff = (planes: readonly Plane[]) => (at: Point) =>
      isFree(at) && !planes.some((plane) => plane.holds(at)) && !lands.cutOut(at);
    const bare = place ? sum(over.map(({ seg, planes }) => lengthWhere(seg, isOff(planes)))) : 0;
    if (place) found.push({ ...place, bare, off: bareOff({ length: bare }) });
  }
  for (const alike of groupBy(found, ({ layer, isClose }) => `${layer} ${isClose}`).values()) {
    const { layer, isClose } = alike[0]!;
    tellOnce(
      out,
      layout,
      ["LW-613", isClose ? layer : `beside ${layer}`],
      alike,
      (left) => {
        const places = left.map(({ name, at, bare = 0 }) => {
          return `${name} at ${spot(at)}${bare < BARE ? "" : ` (${figure(bare)} mm of it over none)`}`;
        });
        const run = plural(left.length, "fast net runs", "fast nets run");
        const reach = mm(Math.max(...left.map((each) => each.reach)));
        return `${run} within ${reach} of an edge or a void of ${layer}'s plane: ${firstFew(places, 4, ", ")}.`;
      },
      () => ({ severity: isClose ? "warning" : "info" }),
    );
  }
  if (without.size > 0) out.skip("LW-613", `No plane next to ${[...without].join(", ")}.`, { partly: isAnyOver });
}

interface Beside {
  name: string;
  at: Point;
  layer: string;
  reach: number;
  /** Whether the plane ends within the width of the return current. */
  isClose: boolean;
  /** How much of the line, in mm, has no plane next to it. */
  bare?: number;
  off?: number;
}

/** The first place along some tracks that is close to an edge, else the first beside one. */
function firstAt<Over extends { seg: Seg; plane: Plane }>(
  all: readonly Over[],
  judge: (over: Over, point: Point, before: Point | undefined) => Beside | null,
): Beside | undefined {
  let first: Beside | undefined;
  for (const over of all) {
    const points = pointsOver(over);
    for (const [i, point] of points.entries()) {
      const place = judge(over, point, points[i - 1]);
      if (place?.isClose) return place;
      first ??= place ?? undefined;
    }
  }
  return first;
}

/** Points along a track, closer together where its plane has a gap: the slit that another track leaves there is narrow. */
function pointsOver({ seg, plane }: { seg: Seg; plane: Plane }): Point[] {
  const { a, b, length } = seg;
  const edges = plane.edgesUnder(a, [(b[0] - a[0]) / length, (b[1] - a[1]) / length], length);
  const inGaps = [...edges, length].flatMap((to, i) => {
    const from = edges[i - 1] ?? 0;
    const at = (share: number) => along(seg, (from + share * (to - from)) / length);
    // A plane's outline leads into its holes and back on one line.
    if (to - from < GAP_STEP || plane.holds(at(0.5))) return [];
    const n = Math.min(MOST_IN_GAP, Math.ceil((to - from) / GAP_STEP));
    return Array.from({ length: n }, (_, k) => at((k + 0.5) / n));
  });
  const points = samples(seg, STEP);
  return inGaps.length > 0 ? [...points, ...inGaps].sort((p, q) => distance(a, p) - distance(a, q)) : points;
}

/** How far two neighbouring copper layers are apart, in mm; infinite on a board without a stackup. */
function heights(board: BoardFile, layers: readonly string[]): (a: string, b: string) => number {
  const { plies } = boardStack(board);
  const copper = plies.flatMap(({ type }, i) => (type === "copper" ? i : []));
  return (a, b) => {
    const [top, bottom] = [a, b].map((layer) => copper[layers.indexOf(layer)]).sort((p = 0, q = 0) => p - q);
    if (top === undefined || bottom === undefined) return Number.POSITIVE_INFINITY;
    return sum(plies.slice(top + 1, bottom).map(({ thickness }) => thickness));
  };
}

/**
 * Whether the plane ends `reach` mm to a side. Three points as far as `margin` must all be off it: the hole round
 * another net's via is no edge.
 */
function isNearEdge(
  plane: Plane,
  lands: Lands,
  { a, b, length }: Seg,
  [x, y]: Point,
  margin: number,
  reach: number,
): boolean {
  const [nx, ny] = [(a[1] - b[1]) / length, (b[0] - a[0]) / length];
  const isOff = (by: number) => {
    const point: Point = [x + nx * by, y + ny * by];
    return !plane.holds(point) && !lands.cutOut(point);
  };
  return (
    isOff(0) ||
    [1, -1].some((side) => isOff(side * reach) && [0.5, 0.75, 1].every((share) => isOff(side * share * margin)))
  );
}
