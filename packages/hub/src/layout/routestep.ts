// Between the routing plan and the router: a step as the router takes it, and the router's answer as board
// operations and as lines for the agent.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { islandsByNet, isPour } from "@gavrovesk/kicad/connectivity";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { type ClearanceRules, segmentsOf } from "@gavrovesk/kicad/route";
import {
  crossedBy,
  type FailedConnection,
  isClosed,
  lengthWithin,
  opened,
  type RoutedConnection,
  type RouteStepResult,
  type RouteStepSpec,
  refOf,
  type ShortWay,
  uncrossing,
  waysOut,
} from "@gavrovesk/kicad/steproute";
import { planeAreas } from "@gavrovesk/kicad/zones";
import { unique } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { distance } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { firstFew, joined, listed, plural } from "@gavrovesk/protocol/text";
import { stepParts } from "../design/connectpool/progress.js";
import type { CopperSettings } from "../design/copper/types.js";
import { pinWidth, singly } from "../design/copper/width.js";
import type { PcbOp } from "../design/types.js";
import { antennaGrounds, GROUND_DEPTH, offFields } from "./antennafields.js";
import { branchesOn } from "./checks/routing/branch.js";
import { runsUnder } from "./checks/routing/crossings.js";
import { mostRound } from "./checks/routing/farfed.js";
import { BARE, isUsb } from "./checks/routing/nets.js";
import { isOnlyReported } from "./classify/interfaces.js";
import { isCrystal } from "./classify/names.js";
import { acrossCrystalLines, crystalLines, groundLost } from "./crystallines.js";
import { edgeFields } from "./edgefields.js";
import { guardedOn, isLine } from "./guarded.js";
import { hangingPads } from "./hanging.js";
import { COOL, classWidth, viaCurrent } from "./ipc.js";
import { bareFields } from "./maskopenings.js";
import type { LayoutRecord, RoutingStep } from "./model.js";
import { feedbackPads } from "./offswitch.js";
import { limitVias, padCurrents, padVias, viasFor } from "./padvias.js";
import { betweenSides, tracksAvoid } from "./returns.js";
import { rule } from "./rules.js";
import { lightTaps, measuringTaps, tapsOn } from "./taps.js";
import { underModules } from "./undermodules.js";

/** In mm: what a bend and a via add to a way; and what running against a layer's direction multiplies it by. */
const COST: RouteStepSpec["cost"] = {
  ...rule("LW-605").params.cost,
  ...rule("LW-604").params.cost,
  ...rule("LW-612").params.cost,
};

/** How many times its length a way counts in a plane: it crosses there what it can't go round, and comes back. */
const IN_PLANE = 3;

/** The layers that the layout plan gives to planes; without such a plan the inner ones that a plane fills. */
function planeLayers(board: BoardFile | null, { layers }: LayoutRecord): Set<string> {
  const planned = (layers?.roles ?? []).flatMap(({ role, layer }) =>
    role === "ground" || role === "power" ? layer : [],
  );
  if (planned.length > 0 || !board) return new Set(planned);
  const inner = copperLayers(board.layers.copper).slice(1, -1);
  return new Set(filledHalf(board).filter((layer) => inner.includes(layer)));
}

/**
 * The copper layers that no plane holds; all of them when planes hold every one. On a single one tracks can't cross, so
 * that the outer layers come along.
 */
export function signalLayers(board: BoardFile, layout: LayoutRecord): string[] {
  const all = copperLayers(board.layers.copper);
  const isOuter = (layer: string) => layer === all[0] || layer === all.at(-1);
  const planes = planeLayers(board, layout);
  const left = all.filter((layer) => !planes.has(layer));
  if (left.length === 0) return all;
  return left.length > 1 ? left : all.filter((layer) => left.includes(layer) || isOuter(layer));
}

/** The layers of which one net's zones fill at least half. */
function filledHalf(board: BoardFile): string[] {
  const { box } = boardOutline(board);
  if (!box) return [];
  const half = ((box.x2 - box.x1) * (box.y2 - box.y1)) / 2;
  return unique(
    [...planeAreas(board)].flatMap(([plane, mm2]) => (mm2 >= half ? plane.slice(plane.lastIndexOf(" ") + 1) : [])),
  );
}

/** The id of a step made up for some nets. */
export const NAMED = "nets";

/** A step made up for these nets; it is recorded nowhere. */
export const namedStep = (
  nets: readonly string[],
  layers: readonly string[],
  viaBudget: number | null,
): RoutingStep => ({
  id: NAMED,
  order: 0,
  title: nets.length === 1 ? nets[0]! : `${nets.length} nets`,
  kind: "signals",
  nets: [...nets],
  layers: [...layers],
  viaBudget,
  refs: [],
  state: "active",
  status: "proposed",
  reviewed: false,
  reason: "",
  defer: null,
  rev: 0,
  at: 0,
  by: { kind: "agent", threadId: "" },
});

/** `antennas` are the nets of the RF setups'. */
export function stepSpec(
  step: RoutingStep,
  layout: LayoutRecord,
  settings: CopperSettings,
  board: BoardFile | null,
  antennas?: readonly string[],
): { spec: RouteStepSpec; rules: ClearanceRules } {
  const { nets, viaBudget } = step;
  // A step that names no layers may use any, but is not to cut up a plane.
  const layers = step.layers.length === 0 && board ? signalLayers(board, layout) : step.layers;
  const refs = board ? [...(stepParts(board, layout, step) ?? [])].sort(plainOrder) : step.refs;
  const pairs = pairsAmong(nets, layout).map((pair) => {
    const { width, clearance, pair: own, coupled, controlled, row } = settings.geometry(pair[0]);
    const size = own ?? { width, gap: clearance };
    if (row && isUsb(row)) return { nets: pair, ...size, skew: rule("LW-609").params.skew };
    const isBound = controlled && !isOnlyReported(pair);
    // Where the gap is too small, that is to be told instead.
    return {
      nets: pair,
      ...size,
      ...(!isBound && size.gap >= (coupled?.clearance ?? clearance) && { mayPart: true }),
    };
  });
  const returns = board ? tracksAvoid(board, settings, layers, antennas) : [];
  const quiet = board && feedbackPads(board, settings);
  const lines = board && crystalLines(board, settings);
  const planes = [...planeLayers(board, layout)].filter((layer) => layers.includes(layer));
  const currents = board ? padCurrents(board, (net) => settings.geometry(net).row) : [];
  const carrying = padVias(currents, nets, settings);
  const limits = board ? limitVias(board, currents, nets, settings) : new Map<string, number>();
  const taps = board
    ? tapsOn(board, nets, (net) => settings.geometry(net).kind, currents)
    : new Map<string, string[]>();
  const fields = board
    ? [...offFields(board, antennas), ...edgeFields(board, settings.edge), ...bareFields(board)]
    : [];
  const hanging = board ? hangingPads(board, nets, settings) : new Map<string, string[]>();
  const { width } = settings.geometry(null);
  const measuring = board ? measuringTaps(board, taps) : [];
  const light = board ? lightTaps(board, taps).filter(({ net }) => width < settings.geometry(net).width) : [];
  return {
    spec: {
      nets,
      layers,
      viaBudget,
      refs,
      geometry: stepGeometry(nets, layout, settings, board, layers),
      ...(returns.length > 0 && { returns }),
      ...(quiet && { quiet }),
      ...(lines && { lines }),
      ...(fields.length > 0 && { fields }),
      ...(carrying.size > 0 && { padVias: carrying }),
      ...(limits.size > 0 && { mostVias: limits }),
      ...(taps.size > 0 && { taps }),
      ...(measuring.length > 0 && { measuring: new Set(measuring) }),
      ...(light.length > 0 && { thin: new Map(light.map(({ pad }) => [pad, width])) }),
      ...(hanging.size > 0 && { hanging }),
      direction: new Map((layout.layers?.roles ?? []).map(({ layer, direction }) => [layer, direction])),
      ...(planes.length > 0 && { dear: new Map(planes.map((layer) => [layer, IN_PLANE])) }),
      cost: COST,
      neck: settings.minWidth,
      ...(pairs.length > 0 && { pairs }),
    },
    rules: {
      clearance: (net) => settings.geometry(net).clearance,
      coupled: (net) => settings.geometry(net).coupled,
      edge: settings.edge,
      hole: settings.hole,
      holeToHole: settings.holeToHole,
    },
  };
}

const pairsAmong = (nets: readonly string[], { classes }: LayoutRecord) =>
  classes
    .filter(({ kind }) => kind === "diff")
    .flatMap((row) => row.pairs)
    .filter((pair) => pair.every((net) => nets.includes(net)));

/** How the tracks and vias of some nets are drawn in a step of them. */
export function stepGeometry(
  nets: readonly string[],
  layout: LayoutRecord,
  settings: CopperSettings,
  board: BoardFile | null = null,
  layers: readonly string[] = [],
): RouteStepSpec["geometry"] {
  const paired = pairsAmong(nets, layout).flat();
  const branches = board && branchesOn(board, layout, nets, layers, 2 * settings.geometry(null).width);
  return new Map(
    nets.map((net) => {
      const geometry = settings.geometry(net);
      const { width, via, controlled, row, kind } = geometry;
      const decoupled = kind === "power";
      const guarded = board && isLine(kind) ? guardedOn(board, net) : null;
      const padsOnly = controlled || paired.includes(net) || guarded !== null;
      const narrowest = pinWidth(settings, net);
      const vias = viasFor(row?.current ?? 0, via.drill);
      // What leads to one via may lead past it to the next.
      const drops = [2, 1].map((count) => classWidth(count * viaCurrent(via.drill), COOL, width));
      const dropWidths = unique(drops.filter((drop) => drop > width));
      // Between the doubled pads of a socket there is only room for a signal's track.
      const line = singly(geometry).width;
      return [
        net,
        {
          width,
          via,
          ...(line > width && { paired: line }),
          ...(vias > 1 && { vias }),
          ...(dropWidths.length > 0 && { dropWidths }),
          ...(decoupled && { decoupled }),
          ...(narrowest !== undefined && { pinWidth: narrowest }),
          ...(padsOnly && { padsOnly }),
          ...(branches?.has(net) && !padsOnly && { branches: branches.get(net)! }),
          ...(guarded && { guarded }),
        },
      ];
    }),
  );
}

/** The board operations that draw what the router found. */
export function routedOps({ routed }: Pick<RouteStepResult, "routed">, step: string): PcbOp[] {
  return routed.flatMap(
    ({ net, width, from, to, onto, path, drop, more = [], beside = [], pair, coupled }): PcbOp[] => {
      if (coupled !== undefined) return [];
      if (pair) {
        const { centre: center, ...own } = pair;
        return [{ op: "pair", ...own, center, group: step }];
      }
      const ends = { from: onto?.from ?? from, ...(!drop && { to: onto?.to ?? (to || "zone") }) };
      const own = { net, ...(width !== undefined && { width }), group: step, routed: true };
      // With its via the path ends there: without, its end would be pulled onto other copper of the net beside it.
      return [
        ...[{ path, drop }, ...more].map(({ path, drop }): PcbOp => {
          return { op: "track", ...own, path: drop ? [...path, { via: drop }] : path, ...ends };
        }),
        ...beside.map((path): PcbOp => ({ op: "track", ...own, path, from: "via", to: "via" })),
      ];
    },
  );
}

/** Which layers a step was not tried on, where it left something undrawn; null for none. */
export function untriedNote({ layers }: RoutingStep, tried: readonly string[], board: BoardFile): string | null {
  const others = copperLayers(board.layers.copper).filter((layer) => !tried.includes(layer));
  if (others.length === 0) return null;
  const why = layers.length > 0 ? "the step’s layers" : "since the step names no layers and the others hold planes";
  return `Tried on ${tried.join(", ")} alone, ${why}: with ${others.join(", ")} among its layers, its tracks may run there, too.`;
}

/** The vias that joined nets have no use for: their way went elsewhere. */
export function hangingNote(board: BoardFile, nets: readonly string[]): string | null {
  const hanging = [...islandsByNet(board, nets)].flatMap(([net, islands]) =>
    islands.length === 1 && !islands[0]!.some(isPour)
      ? waysOut(islands[0]!).map(({ at }) => `${net} at ${at.join(", ")}`)
      : [],
  );
  return hanging.length > 0
    ? `Vias that lead on to nothing, since the way went elsewhere (cleanup removes them): ${hanging.join("; ")}.`
    : null;
}

/** The tracks that cut the ground below lines with an impedance to keep; null for none. */
export function belowLinesNote(routed: readonly RoutedConnection[], { returns = [] }: RouteStepSpec): string | null {
  const closed = returns.filter((area) => isClosed(area) && !area.between);
  const offPads = closed.flatMap(opened).filter(isClosed);
  const note = (lead: string, inMidRun: boolean) =>
    detourNote(lead, routed, ({ net, path }) => {
      if (crossedBy(net, path, offPads).length > 0 !== inMidRun) return "";
      return listed("below ", unique(crossedBy(net, path, closed).map((area) => `${area.net} on ${area.layer}`)));
    });
  const notes = [
    note("These tracks cut the ground below lines with an impedance target, as no other way was found", true),
    note(
      "These tracks cross lines with an impedance target by their pads, where it harms little, as no other way was found that is about as short",
      false,
    ),
  ];
  return joined(notes, " ") || null;
}

/** The tracks that had to run under modules, sockets and motion sensors, on their own side; null for none. */
export function underModulesNote(
  routed: readonly RoutedConnection[],
  board: BoardFile,
  settings: CopperSettings,
): string | null {
  const areas = underModules(board, settings, copperLayers(board.layers.copper));
  return detourNote(
    "These tracks run under modules, sockets or motion sensors, whose makers want that kept clear, as no other way was found that is about as short and has no more vias",
    routed,
    ({ net, path }) => unique(crossedBy(net, path, areas).flatMap(({ module }) => module ?? [])).join(", "),
  );
}

/** The tracks that had to run through isolators' gaps; null for none. */
export function throughGapsNote(
  routed: readonly RoutedConnection[],
  board: BoardFile,
  settings: CopperSettings,
): string | null {
  const gaps = betweenSides(board, settings, copperLayers(board.layers.copper));
  return detourNote(
    "These tracks run through the gap between an isolator’s two sides, which narrows it, as no other way was found",
    routed,
    ({ net, path }) => unique(crossedBy(net, path, gaps).map(({ isolator }) => isolator)).join(", "),
    "turn one of their parts and draw them again, or draw each net by itself, so that it may change layers",
  );
}

/** The tracks that had to run along antennas through their ground, not only across it; null for none. */
export function alongAntennasNote(
  routed: readonly RoutedConnection[],
  board: BoardFile,
  antennas?: readonly string[],
): string | null {
  const grounds = antennaGrounds(board, copperLayers(board.layers.copper), antennas);
  return detourNote(
    "These tracks cut the ground along antennas, which is part of them, as no other way was found that is about as short",
    routed,
    ({ net, path }) => {
      // Between two pads in it, a way leads out of it and back in.
      const cut = grounds.filter((ground) => lengthWithin(net, path, [ground]) > 2 * GROUND_DEPTH);
      return unique(cut.map(({ antenna, layer }) => `${antenna}’s on ${layer}`)).join(", ");
    },
  );
}

/**
 * The tracks that had to run under switch nodes, crystals and parts in controlled lines, as LW-607 finds them on the
 * board with them; null for none.
 */
export function underNodesNote(
  routed: readonly RoutedConnection[],
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
): string | null {
  const above = runsUnder(board, geometry);
  return detourNote(
    "These tracks run under switch nodes, crystals or parts in lines with an impedance target, as no other way was found that is about as short and has no more vias",
    routed,
    ({ net, width = geometry(net).width, path }) => {
      const segments = path.flatMap((leg) => ("via" in leg ? [] : segmentsOf(leg, width)));
      const met = segments.flatMap(({ from: a, to: b, layer, width }) => {
        return above({ a, b, length: distance(a, b), width, layer }, net) ?? [];
      });
      return unique(met).join(", ");
    },
  );
}

/**
 * The tracks that had to cross a crystal's line on the next layer, and those lines that cross tracks which were there
 * before: the router leads only the others round.
 */
export function acrossCrystalsNote(
  routed: readonly RoutedConnection[],
  board: BoardFile,
  settings: Pick<CopperSettings, "geometry">,
): string | null {
  const across = acrossCrystalLines(board, settings);
  const lines = crystalLines(board, settings)?.nets ?? [];
  const [own, others] = [true, false].map((isLine) => routed.filter(({ net }) => lines.includes(net) === isLine));
  const drawn = new Set(others!.map(({ net }) => net));
  const notes = [
    detourNote(
      "Tracks cross crystals’ lines here on neighbouring layers, which brings noise into the crystal, as no other way was found that is about as short",
      others!,
      (way) => listed("across ", across(way)),
    ),
    detourNote(
      "Crystals’ lines cross tracks here that were on neighbouring layers before, which brings noise into the crystal",
      own!,
      (way) =>
        listed(
          "across ",
          across(way).filter((net) => !drawn.has(net)),
        ),
      "draw those tracks again, and they go round where that is short",
    ),
  ];
  return joined(notes, " ") || null;
}

/** The crystals' lines that a step has cut off from the ground below them: KiCad leaves out what no pad or via holds. */
export function groundLostNote(
  before: BoardFile,
  after: BoardFile,
  settings: Pick<CopperSettings, "geometry">,
  drawn: readonly string[],
): string | null {
  const lost = [...groundLost(before, after, settings)].filter(([net, mm]) => mm >= BARE && !drawn.includes(net));
  const lines = lost.map(([net, mm]) => `${net} (${mm.toFixed(1)} mm)`);
  return lines.length > 0
    ? `The ground below crystals’ lines is gone, as these tracks cut it off from the rest: ${lines.join(", ")}. Lead them elsewhere than round the crystal, or set a ground via there, which holds it.`
    : null;
}

/** So many times as long as straight, and so many mm, a way may be before it is told. */
const ROUNDABOUT = { times: 4, mm: 20 };
/** The same to a crystal, whose tracks are to be short. */
const TO_CRYSTAL = { times: 2, mm: 3 };
/** So many tracks a note names. */
const SHOWN = 6;

/**
 * The tracks whose way is many times the distance of their ends; null for none. `shortWay` gives one that is only left
 * for what it would cut: that may matter less than the length.
 */
export function roundaboutNote(
  routed: readonly RoutedConnection[],
  shortWay: (way: RoutedConnection) => ShortWay | null = () => null,
  first: readonly string[] = [],
): string | null {
  const far = routed.flatMap((way) => {
    const { from, to, path, length } = way;
    const { times, mm } = [from, to].some((end) => isCrystal(refOf(end))) ? TO_CRYSTAL : ROUNDABOUT;
    const points = path.flatMap((leg) => ("via" in leg ? [leg.via] : leg.points));
    const straight = distance(points[0]!, points.at(-1)!);
    // Who asks for a way before all others, as a check advises, has to hear that it is no shorter.
    const isAsked = [from, to].every((end) => first.includes(end));
    return length > (isAsked ? mostRound(straight) : times * straight + mm)
      ? [[way, `${Math.round(length)} mm for ${Math.round(straight)}`] as const]
      : [];
  });
  const told = new Map(far);
  const sparing = new Map(
    far.slice(0, SHOWN).flatMap(([way, what]) => {
      const short = shortWay(way);
      return short
        ? [[way, `${what}; one of ${Math.round(short.length)} mm would run ${sparedBy(short)}`] as const]
        : [];
    }),
  );
  const notes = [
    detourNote(
      "These ways go far round, as no better one was found",
      routed,
      (way) => (sparing.has(way) ? "" : (told.get(way) ?? "")),
      // No place mends two lines that cross between the same two parts.
      "move parts to give them one, or exchange equal pins in the schematic where two lines cross, and draw them again",
    ),
    detourNote(
      "These ways go far round what other nets need whole or clear",
      routed,
      (way) => sparing.get(way) ?? "",
      "move parts to give them a better one, or draw the short one by hand where its length matters more",
    ),
  ];
  return joined(notes, " ") || null;
}

/**
 * Right below a line with an impedance or between the pads of a part in it, and else through what is kept for a net or
 * below a part.
 */
function sparedBy({ through }: ShortWay): string {
  const closed = through.filter(({ isClosed, between }) => isClosed && !between);
  const parts = unique(through.flatMap(({ between }) => between ?? []));
  if (closed.length === 0 && parts.length > 0) return `between the pads of ${parts.join(", ")}`;
  const places = (closed.length > 0 ? closed : through).map(({ net, layer }) => `${net || "a part"} on ${layer}`);
  return `${closed.length > 0 ? "through the ground below" : "through what is kept for"} ${unique(places).join(", ")}`;
}

/** Lists the tracks that want another way, by what `why` tells of each; null for none. */
function detourNote(
  lead: string,
  routed: readonly RoutedConnection[],
  why: (track: RoutedConnection) => string,
  advice = "move parts to give them one, and draw them again",
): string | null {
  const found = routed.flatMap((track) => {
    const { net, from, to } = track;
    const what = why(track);
    return what ? `${net} ${from} → ${to || "its plane"} (${what})` : [];
  });
  return found.length > 0 ? `${lead}; ${advice}: ${firstFew(found, SHOWN, "; ")}.` : null;
}

/** The lines that had to run through pads which only hang on them; null for none. */
export function throughPadsNote(routed: readonly RoutedConnection[], { hanging }: RouteStepSpec): string | null {
  const lines = [...(hanging ?? [])].flatMap(([net, pads]) => {
    const ends = routed.flatMap((route) => (route.net === net ? [route.from, route.to] : []));
    const passed = pads.filter((pad) => ends.filter((end) => end === pad).length > 1);
    return passed.length > 0 ? `${net} through ${passed.join(", ")}` : [];
  });
  return lines.length > 0
    ? `Lines with an impedance target run through pads of parts beside them, where they are as narrow as those: ${lines.join("; ")}. At their own width there is no room past these pads: move the parts, or what stands opposite, and draw the line again.`
    : null;
}

/** From how many mm on it is told that a pair's line runs by itself. */
const ALONE = 10;

/** The lines of pairs with an impedance target that had nothing beside them to run with; null for none. */
export function aloneNote(routed: readonly RoutedConnection[], { pairs = [] }: RouteStepSpec): string | null {
  const nets = pairs.flatMap(({ nets, mayPart }) => (mayPart ? [] : nets));
  const isTold = (own: RoutedConnection) =>
    own.parted !== undefined || routed.some(({ parted: p }) => p?.other === own.net && p.length === own.length);
  const alone = routed.filter((own) => {
    const { net, length, pair, coupled, apart } = own;
    return nets.includes(net) && length > ALONE && !pair && coupled === undefined && !apart && !isTold(own);
  });
  const ways = alone.map(({ net, from, to, length }) => `${net} ${from} → ${to} (${Math.round(length)} mm)`);
  return ways.length > 0
    ? `Pairs’ lines that run as single tracks, without their impedance, as each leads to a part of its own there: ${firstFew(ways, 6, "; ")}.`
    : null;
}

function lateNote(late: RouteStepResult["failed"], nets: readonly string[], hasDrawn: boolean): string {
  // Where the step has drawn nothing, the same call would only come as far again.
  const isPart = unique(late.map(({ net }) => net)).length < nets.length;
  const fewer = isPart ? "for these nets alone" : nets.length > 1 && "with fewer nets";
  const way = hasDrawn ? "again" : fewer;
  const links = late.map(({ net, from, to }) => `${net} ${from} → ${to}`).join("; ");
  return `Left open, as the step’s time was over before all ways were tried for them${way ? ` (call route_step ${way})` : ""}: ${links}.`;
}

function overBudgetNote(over: readonly RoutedConnection[], budget: number): string {
  const ways = over.map(({ net, from, to, vias, fewer }) => {
    const { inPlane = 0, layers = [] } = fewer ?? {};
    const instead = fewer
      ? `; with ${fewer.vias} it would cut ${inPlane.toFixed(0)} mm into the plane on ${layers.join(", ")}`
      : "";
    return `${net} ${from} → ${to || "its plane"} (${vias}${instead})`;
  });
  return `More vias than the budget of ${budget} per connection, as no way with fewer was found that is about as short and leaves planes whole: ${ways.join("; ")}.`;
}

/** How far a pair's tracks run by themselves, where its impedance is not what its class asks for. */
function apartNote(p: RoutedConnection, n: RoutedConnection): string {
  const longer = p.length > n.length ? p : n;
  const { length, single = 0 } = longer;
  const skew = round3(Math.abs(p.length - n.length));
  return `${p.net}/${n.net} ${p.from} → ${p.to}: skew ${skew} mm; coupled ${round3(length - single)} mm, apart ${single} mm.`;
}

function partedNote(routed: readonly RoutedConnection[]): string[] {
  const ways = routed.flatMap(({ net, from, to, length, parted }) => {
    if (!parted) return [];
    const { other, length: along, coupled } = parted;
    const instead = coupled === null ? "no way side by side" : `${round3(coupled)} mm side by side`;
    return `${net}/${other} ${from} → ${to} ${round3(length)} and ${round3(along)} mm (${instead})`;
  });
  return ways.length > 0
    ? [`Drawn as single tracks, since side by side they find no way or go far round: ${ways.join("; ")}.`]
    : [];
}

const SHOWN_OBSTACLES = 3;

/** What was drawn, then a line for each connection that was not. */
export function routeNotes(
  { id, title, kind, nets, viaBudget }: RoutingStep,
  { routed, failed, ripped }: RouteStepResult,
): string[] {
  const vias = routed.reduce((sum, done) => sum + done.vias, 0);
  const drops = routed.filter(({ drop }) => drop).length;
  const pairs = routed.filter(
    ({ pair, apart, single = 0, length }) => pair || (apart === "first" && single < length / 2),
  ).length;
  const late = failed.filter((each) => each.late);
  const off = failed.filter(({ offLayers }) => offLayers !== undefined);
  const tried = failed.filter((each) => !each.late && !off.includes(each));
  const kinds = [
    drops > 0 && `${drops} to ${drops === 1 ? "its" : "their"} plane by a via`,
    pairs > 0 && `${plural(pairs, "pair")} coupled`,
  ].filter(Boolean);
  // The plane is there: what leads the other layers' pads to it is the next steps' work.
  const isPlane = kind === "planes";
  const asked = routed.length + failed.length - (isPlane ? off.length : 0);
  const drawn =
    asked > 0 ? `${routed.length} of ${plural(asked, "connection")} drawn` : "no tracks to draw on its layers";
  const summary = [
    `route_step ${id} (${title}): ${drawn}`,
    kinds.length > 0 ? ` (${kinds.join("; ")})` : "",
    vias > 0 ? `, ${plural(vias, "via")}` : "",
    ripped > 0 ? `; ${plural(ripped, "connection")} removed and drawn again` : "",
  ];
  // The via to a plane is never one too many.
  const over = routed.filter(({ vias, drop }) => viaBudget !== null && vias > Math.max(viaBudget, drop ? 1 : 0));
  return [
    `${summary.join("")}.`,
    ...(over.length > 0 ? [overBudgetNote(over, viaBudget!)] : []),
    ...routed.flatMap(({ net, from, to, vias, drop, more = [], wanted }) => {
      if (wanted === undefined) return [];
      if (!drop) {
        const why = viaBudget === null ? "there is no room for all" : "a step with a via budget sets one";
        return `${net} ${from} → ${to}: its current asks for ${wanted} vias at each change of layer, and ${why}.`;
      }
      const limit = viaBudget !== null && vias >= viaBudget ? "the step’s via budget allows" : "there is room for";
      return `${net} at ${from}: its current asks for ${wanted} vias to the plane, and ${limit} ${more.length + 1}.`;
    }),
    ...routed.flatMap((first, i) => (first.apart === "first" ? apartNote(first, routed[i + 1]!) : [])),
    ...partedNote(routed),
    ...routed.flatMap(({ net, from, to, closes }) =>
      closes
        ? `The pair of ${net} goes far round from ${from} to ${to}, as its short way would close ${closes.join(", ")}: place ${refOf(to)} right before the pair’s pins, or a little farther off, and draw it again.`
        : [],
    ),
    ...routed.flatMap(({ net, from, to, across }, i) =>
      across
        ? `${net}/${routed[i + 1]!.net} ${from} → ${to} goes far round the pair’s own tracks ${across.join(" → ")}, as those would go round it: ${uncrossing([[from, to], across])}.`
        : [],
    ),
    ...(late.length > 0 ? [lateNote(late, nets, routed.length > 0)] : []),
    ...tried.map((each) => `Not drawn: ${undrawnText(each)}.`),
    ...(off.length > 0 ? [offLayersNote(off, isPlane)] : []),
  ];
}

/** A step on a plane's layer alone reaches few pads: one line does for all others. */
function offLayersNote(off: readonly FailedConnection[], isPlane: boolean): string {
  const pads = firstFew(unique(off.map(({ net, offLayers }) => `${offLayers} (${net})`)), 6, ", ");
  return isPlane
    ? `Later steps with these pads’ layers lead them to the plane by vias: ${pads}.`
    : `Not drawn, as these pads have no copper on the step’s layers: ${pads}.`;
}

/** What was not drawn, why, and what is near it. */
export function undrawnText(failed: FailedConnection): string {
  const { net, from, to, obstacles, closedBy } = failed;
  const near = obstacles.length > 0 ? ` (near: ${obstacles.slice(0, SHOWN_OBSTACLES).join("; ")})` : "";
  // Where tracks alone close its way, no part has to move before these have been drawn again.
  return `${net} ${from} → ${to}: ${closedBy?.length ? whyAtWidth(failed) : whyWithParts(failed)}${near}`;
}

/** Why a connection has no way, and which parts bar it. */
export const whyWithParts = ({
  without = [],
  ...failed
}: Pick<FailedConnection, "why" | "width" | "without">): string =>
  without.length > 0
    ? `${whyAtWidth(failed)}; there is one without ${without.join(", ")}: place ${without.length > 1 ? "them" : "that"} elsewhere`
    : whyAtWidth(failed);

/** Where a heavy current wants a wide track, nothing may seem to be in its way. */
const whyAtWidth = ({ why, width }: Pick<FailedConnection, "why" | "width">): string =>
  width === undefined ? why : `${why} for a track ${width} mm wide`;
