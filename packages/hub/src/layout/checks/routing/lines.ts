// Controlled and fast lines: their impedance over a solid reference (LW-602), a pair's lengths (LW-609), and their
// distance from the plane's edge (LW-613). An error of LW-602 refuses the board edit that drew the line.

import { type BoardFile, segmentDistance } from "@gavrovesk/kicad/board";
import { netCopper } from "@gavrovesk/kicad/netpath";
import { greatest, groupBy, sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import type { SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { pairRoutes } from "../../../impedance/pair.js";
import { runsBy } from "../../../impedance/runs.js";
import { groundGaps, meanGaps, normalOf } from "../../../impedance/samples.js";
import { ohmsOfHalves } from "../../../impedance/solve.js";
import { isLong, misses, stretchesOf } from "../../../impedance/stretches.js";
import { isOnlyReported } from "../../classify.js";
import type { ClassRow } from "../../model.js";
import { rule } from "../../rules.js";
import { solve, structureOf } from "../../solve.js";
import { boardStack } from "../../stack.js";
import { copperByNet, tlineStack } from "../survey.js";
import { tellOnce, type Verdicts } from "../verdicts.js";
import { figure, mm, spot, targetText } from "../words.js";
import { isLaunch, type Lands, landsOf } from "./lands.js";
import {
  along,
  copperOf,
  isFast,
  isUsb,
  lengthOf,
  type NetCopper,
  neckTest,
  type Routed,
  runsOf,
  type Seg,
  samples,
} from "./nets.js";
import { isGround, isPlane, type Plane, planesOf, referenceLayers, referencesOf } from "./planes.js";

// In mm.
const STEP = 0.5;
/** A shorter piece is a jog, not a line. */
const SHORTEST = 0.3;
const PAD_MARGIN = 0.2;
/** A pair's gap is read from pieces this long, and is narrower than WIDEST_GAP. */
const GAP_PIECE = 1;
const WIDEST_GAP = 2;
/** So near to its connector a line may leave its plane. */
const AT_CONNECTOR = 3;

/** Most of a line's return current flows within so many heights over its plane to each side. */
const RETURN_HEIGHTS = 3;

interface Fault {
  text: string;
  at: Point;
}

/** What of a piece of a line lies in a launch, or clear of all, with points on it. Its ends are the whole piece's. */
interface Section extends Seg {
  points: Point[];
  launch: boolean;
}

type Planes = (layer: string) => Plane | null;

export function impedances(out: Verdicts, routed: Routed) {
  const { board, layers, mask } = routed;
  const controlled = routed.nets.filter(({ row, segs }) => row?.target && segs.length > 0);
  if (controlled.length === 0) return out.skip("LW-602", "No controlled tracks.");
  const stack = tlineStack(board);
  if (!stack) out.skip("LW-602", "The board has no stackup to solve on; the planes under the lines are checked.");
  const references = referencesOf(board);
  const grounds = planesOf(board, isGround);

  const handled = new Set<string>();
  for (const net of controlled) {
    if (handled.has(net.name)) continue;
    const { id, kind, pairs, target } = net.row!;
    const pair = kind === "diff" && target!.mode === "diff" ? pairs.find((nets) => nets.includes(net.name)) : undefined;
    for (const name of pair ?? []) handled.add(name);
    const partner = pair && copperOf(board, pair[0] === net.name ? pair[1] : pair[0]);
    const label = pair?.join("/") ?? net.name;
    const cut = cutter(board, net, partner);
    const beside = partner ? partner.segs.flatMap(cutter(board, partner, net)) : [];

    let found: Fault | Measured[] | null = null;
    for (const section of running([...net.segs.flatMap(cut), ...beside]))
      found ??= lostReference(section, layers, references);
    if (found) for (const name of pair ?? [net.name]) routed.astray.add(name);
    // The first track of a pair is written before there is a gap to measure.
    if (!found && partner?.segs.length === 0)
      out.skip("LW-602", `${label}: ${partner.name} has no tracks yet; the planes under ${net.name} are checked.`);
    // Alone it would have half the pair's impedance, and could never be written.
    else if (!found && !pair && target!.mode === "diff")
      out.hit("LW-602", label, `${label} is in no pair of ${id}, whose target is differential; it is not measured.`, {
        names: ["unpaired"],
        severity: "warning",
      });
    else if (!found && stack) found = measure(net, partner, cut, target!, { stack, layers, grounds, mask });

    const most = isOnlyReported(pair ?? []) ? { severity: "info" as const } : {};
    if (Array.isArray(found)) tellImpedance(out, label, found, target!, most);
    else if (found)
      out.hit("LW-602", label, `${label} ${found.text}.`, {
        names: ["reference"],
        at: found.at,
        repeats: "impedance",
        ...most,
      });
  }
}

/** How much track a net has, and how much of it is clear enough of its pads to be measured, in mm. */
export function measurable(board: BoardFile, name: string): { copper: number; measurable: number } {
  const net = copperOf(board, name);
  const clear = lengthOf(running(net.segs.flatMap(cutter(board, net))));
  return { copper: lengthOf(net.segs), measurable: isLong({ length: clear }) ? clear : 0 };
}

const running = (sections: readonly Section[]) => sections.filter(({ launch }) => !launch);

/**
 * Cuts a net's pieces where a launch begins: by a pad or via of the net or of its pair's other one, in a hole that planes
 * leave round those, or in a neck. Jogs are left out.
 */
function cutter(board: BoardFile, net: NetCopper, partner?: NetCopper): (seg: Seg) => Section[] {
  const names = [net.name, ...(partner ? [partner.name] : [])];
  const lands = landsOf(board, ...names);
  const lines = names.map((name) => netCopper(board, copperByNet(board).get(name) ?? [], name));
  const isNeck = neckTest(board, net);
  return (seg) => {
    if (seg.length < SHORTEST) return [];
    const inNeck = isNeck(seg);
    const isOff = (at: Point) =>
      inNeck ||
      lands.cutOut(at) ||
      lands.hold(at, seg.layer, PAD_MARGIN) ||
      lines.some((line) => isLaunch(line, at, seg.layer));
    const places = samples(seg, STEP).map((at) => ({ at, launch: isOff(at) }));
    return runsBy(places, ({ launch }) => `${launch}`).map((run) => ({
      ...seg,
      length: (seg.length * run.length) / places.length,
      points: run.map(({ at }) => at),
      launch: run[0]!.launch,
    }));
  };
}

function lostReference({ layer, points }: Section, layers: readonly string[], planes: Planes): Fault | null {
  const references = referenceLayers(layers, layer);
  const missing = (where: string) => ({ text: `has no reference plane ${where}`, at: points[0]! });
  if (references.length === 0) return missing("under it on the next layer");
  for (const reference of references) {
    const plane = planes(reference);
    if (!plane && references.length === 1) return missing(`under it on ${reference}`);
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

interface Measured extends SectionReport {
  z: number;
  /** Where it was measured. */
  at: Point;
}

type Target = NonNullable<ClassRow["target"]>;

interface Around extends Pick<Routed, "layers" | "mask"> {
  stack: CalcLayer[];
  grounds: Planes;
}

/** The stretches of a line that run clear of its launches; of a pair only those that keep its gap. */
function measure(
  net: NetCopper,
  partner: NetCopper | undefined,
  cut: (seg: Seg) => Section[],
  target: Target,
  around: Around,
): Measured[] | Fault {
  const gaps = partner ? net.segs.filter(({ length }) => length >= GAP_PIECE).map((seg) => gapOf(seg, partner)) : [];
  const nominal = Math.min(...gaps.filter((gap) => gap > 0 && gap < WIDEST_GAP));
  const keepsGap = (gap: number) => Number.isFinite(nominal) && Math.abs(gap - nominal) <= 0.3 * nominal + 0.01;
  const isMeasured = (section: Section) => !section.launch && (!partner || keepsGap(gapOf(section, partner)));
  const stretches: Measured[] = [];
  for (const run of runsOf(net.segs).flatMap((run) => runsBy(run.flatMap(cut), (each) => `${isMeasured(each)}`))) {
    if (!isMeasured(run[0]!)) continue;
    const measured: Measured[] = [];
    for (const section of run) {
      const found = measureSection(section, partner && gapOf(section, partner), around);
      if ("text" in found) return found;
      measured.push(found);
    }
    stretches.push(...stretchesOf({ target }, measured));
  }
  return stretches;
}

/** At its middle. */
function measureSection(
  { a, b, layer, width, length, points }: Section,
  gap: number | undefined,
  { stack, layers, grounds, mask }: Around,
): Measured | Fault {
  const at = points[(points.length - 1) >> 1]!;
  const refs = referenceLayers(layers, layer);
  const inner = refs.length === 2;
  const pair = gap !== undefined;
  const place = { at, normal: normalOf([a, b]), layer, w: width };
  const around = { copper: layers, layers: stack, planes: { grounds } };
  const beside = inner ? { g: null } : meanGaps([{ ...groundGaps(around, place, refs, [1, -1]), step: 1 }]);
  const gaps = pair ? { g: beside.g } : beside;
  const structure = structureOf({ inner, coplanar: gaps.g !== null, pair });
  const [w, s] = [round3(width), gap && round3(gap)];
  const solved = [gaps.g, gaps.gMax === undefined ? gaps.g : gaps.gMax].map((g) => {
    const own = structureOf({ inner, coplanar: g !== null, pair });
    return solve({ structure: own, stackup: { layers: stack }, layer, w, s, g: g ?? undefined, mask });
  });
  const [near, far] = solved as [number | null, number | null];
  if (near === null || far === null) {
    const size = `${w} mm${s === undefined ? "" : `, gap ${s} mm`}`;
    return { text: `could not be solved as ${structure} on ${layer} at ${spot(at)} (${size})`, at };
  }
  const kind = gap === undefined ? "line" : "coupled";
  const ends = { from: points[0]!, to: points.at(-1)! };
  const z = ohmsOfHalves(near, far);
  return { at, layer, refs, structure, ...ends, length, w, s: s ?? null, ...gaps, kind, z, problem: null };
}

/** From a piece's middle to its partner on the same layer, edge to edge; infinite where the partner does not run. */
function gapOf(seg: Seg, partner: NetCopper): number {
  const middle = along(seg, 0.5);
  const beside = partner.segs.filter(({ layer }) => layer === seg.layer);
  return Math.min(...beside.map(({ a, b }) => segmentDistance(middle, a, b))) - seg.width;
}

/** The names of a line's fault: a waiver of the graver one holds for the other, too. */
export const OFF = "target";
export const FAR_OFF = [OFF, "far-off"];

function tellImpedance(
  out: Verdicts,
  line: string,
  stretches: readonly Measured[],
  target: Target,
  most: { severity?: "info" },
) {
  if (stretches.length === 0) return out.skip("LW-602", `${line} has no section to measure.`);
  const isOff = ({ z }: Measured, times?: number) => misses(z, { target }, times);
  // A shorter stretch is a small discontinuity, whatever its impedance.
  const judged = stretches.filter((each) => isLong(each) || !isOff(each));
  const worst = greatest(judged, ({ z }) => Math.abs(z - target.ohms));
  const values = (worst ? judged : stretches).map(({ z }) => z);
  const range = [...new Set([Math.min(...values), Math.max(...values)].map((z) => z.toFixed(1)))].join("–");
  const text = `${line}: ${range} Ω measured; ${targetText(target)}`;
  if (!worst) {
    out.skip("LW-602", `${text}, but what is off is too short to judge.`);
    out.fact(`Impedance ${line}`, `${range} Ω, too short to judge (${targetText(target)})`, { line });
  } else if (isOff(worst)) {
    const far = isOff(worst, 2);
    const severity = far ? "error" : "warning";
    const words = far ? `${text}, beyond twice the tolerance.` : `${text}.`;
    out.hit("LW-602", line, words, {
      names: far ? FAR_OFF : [OFF],
      at: worst.at,
      repeats: "impedance",
      severity,
      ...most,
    });
  } else out.fact(`Impedance ${line}`, `${range} Ω (${targetText(target)})`, { line });
}

export function pairSkews(out: Verdicts, { board, layout, nets }: Routed) {
  const limit = rule("LW-609").params;
  const lengths = new Map(nets.map(({ name, segs }) => [name, lengthOf(segs)]));
  for (const row of layout.classes.filter(({ kind }) => kind === "diff")) {
    const isLimited = isUsb(row);
    for (const pair of row.pairs) {
      const all = pair.map((net) => lengths.get(net));
      if (all.includes(undefined)) continue;
      const isAsked =
        isLimited && (Math.abs(all[0]! - all[1]!) > limit.skew || Math.max(all[0]!, all[1]!) > limit.length);
      const [p, n] = (isAsked && waysOf(board, pair)) || (all as [number, number]);
      const [label, skew, both] = [pair.join("/"), Math.abs(p - n), `${figure(p)} and ${mm(n)}`];
      if (isLimited && skew > limit.skew)
        out.hit("LW-609", label, `${label}: lengths ${both}, skew ${mm(skew)}; the limit is ${limit.skew} mm.`, {
          names: ["skew"],
        });
      else if (isLimited && Math.max(p, n) > limit.length)
        out.hit(
          "LW-609",
          label,
          `${label}: ${mm(Math.max(p, n))} long; a peripheral's pair stays under ${limit.length} mm.`,
          // The board may be the host.
          { names: ["length"], severity: "info" },
        );
      else out.fact(`Skew ${label}`, `${mm(skew)} (${both})`);
    }
  }
}

/** How long the signal's way is on both nets of a pair, without what branches off. Null where a net joins no two pads. */
function waysOf(board: BoardFile, pair: readonly [string, string]): [number, number] | null {
  const routes = pairRoutes(board, pair);
  const [p, n] = routes.map(({ path }) => sum(path.map(({ length }) => length))) as [number, number];
  return routes.every(({ path }) => path.length > 0) ? [p, n] : null;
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
  for (const { name, segs, pads } of nets.filter((net) => isFast(net) && !astray.has(net.name))) {
    const connectors = pads.filter(({ part }) => /^(?:J|P|CN)\d/.test(part.reference));
    const isFree = (point: Point) => connectors.every(({ at }) => distance(at, point) > AT_CONNECTOR);
    const over = segs.flatMap((seg) => {
      const layer = referenceLayers(layers, seg.layer).find((each) => isMeant(each) && references(each));
      if (!layer) without.add(seg.layer);
      return layer && seg.length > 0 ? { seg, layer, plane: references(layer)! } : [];
    });
    const place = firstAt(over, ({ seg, layer, plane }, point, before) => {
      if (!isFree(point)) return null;
      const isEdge = (reach: number) => isNearEdge(plane, lands, seg, point, margin, reach);
      const isSplit = isPastSlit(plane, before, point);
      if (!isSplit && !isEdge(margin)) return null;
      const reach = Math.min(margin, seg.width / 2 + RETURN_HEIGHTS * heightOver(seg.layer, layer));
      const isClose = isSplit || isEdge(reach);
      return { name, at: point, layer, reach: isClose ? reach : margin, isClose };
    });
    if (place) found.push(place);
  }
  for (const alike of groupBy(found, ({ layer, isClose }) => `${layer} ${isClose}`).values()) {
    const { layer, isClose } = alike[0]!;
    tellOnce(
      out,
      layout,
      ["LW-613", isClose ? layer : `beside ${layer}`],
      alike,
      (left) => {
        const places = left.map(({ name, at }) => `${name} at ${spot(at)}`);
        const run = plural(left.length, "fast net runs", "fast nets run");
        const reach = mm(Math.max(...left.map((each) => each.reach)));
        return `${run} within ${reach} of an edge or a void of ${layer}'s plane: ${firstFew(places, 4, ", ")}.`;
      },
      () => ({ severity: isClose ? "warning" : "info" }),
    );
  }
  if (without.size > 0) out.skip("LW-613", `No plane next to ${[...without].join(", ")}.`);
}

interface Beside {
  name: string;
  at: Point;
  layer: string;
  reach: number;
  /** Whether the plane ends within the width of the return current. */
  isClose: boolean;
}

/** The first place along some tracks that is close to an edge, else the first beside one. */
function firstAt<Over extends { seg: Seg }>(
  all: readonly Over[],
  judge: (over: Over, point: Point, before: Point | undefined) => Beside | null,
): Beside | undefined {
  let first: Beside | undefined;
  for (const over of all) {
    const points = samples(over.seg, STEP);
    for (const [i, point] of points.entries()) {
      const place = judge(over, point, points[i - 1]);
      if (place?.isClose) return place;
      first ??= place ?? undefined;
    }
  }
  return first;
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
 * Whether the plane ends `reach` mm to a side. Three points as far as `margin` must all be off it: the hole round another
 * net's via is no edge.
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
