// The board's copper layers: their count, their planes, the stackup, and the controlled classes' geometry on it (LW-201
// to LW-208).

import { type BoardFile, copperLayers, mentions } from "@gavrovesk/kicad/board";
import { atomsOf, listsNamed } from "@gavrovesk/kicad/cst";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { copperItems } from "@gavrovesk/kicad/route";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { allZones } from "@gavrovesk/kicad/zones";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { bracketed, firstFew, joined, listed, percent, plural } from "@gavrovesk/protocol/text";
import { presetOf, type StackupPreset } from "../../fab/matching.js";
import type { Fab } from "../../fab/registry.js";
import { templatesOf } from "../../fab/stackups.js";
import { isFree, ownName, type ProposedClass } from "../classify.js";
import { clearanceOf, fabOfFacts, type LayoutFacts, maskOfFacts, rowClearance } from "../context.js";
import { isolatorGaps } from "../isolators.js";
import type { LayerPlan, LayoutRecord } from "../model.js";
import { rule } from "../rules.js";
import { clearPlaces } from "../slots.js";
import { solve, structureOf } from "../solve.js";
import {
  boardStack,
  defaultRoles,
  density,
  isCoplanar,
  type LayerUse,
  outlineArea,
  pourGap,
  recommendLayers,
} from "../stack.js";
import { type Row, rowsOf } from "./placed.js";
import { isPlane, lengthInPlane, mainFills, planesOf, usesOf } from "./routing/planes.js";
import { tlineStack } from "./survey.js";
import { ruleIds, type Verdicts } from "./verdicts.js";
import { NO_BOARD, pourCall, targetText } from "./words.js";

/**
 * Narrower than the class proposal's names for ground: a plane of VSS_RF is the board's ground only when a row says so.
 */
const GROUND = /^(?:[ADPS]?GND|GND[AD]|GNDPWR|VSS|0V)$/i;
/** In mm²: less of another net on the ground layer is no island. */
const ISLAND = 0.5;

/**
 * Gathered once by layersOf and handed to the checks below, so that all of them share one notion
 * of ground, of clearance and of whether the board is poured.
 */
interface Layers {
  board: BoardFile;
  use: LayerUse[];
  /** Inside the outline, in mm²; 0 without one. */
  area: number;
  /**
   * One fill on any layer is enough; from then on, roles are read from the copper instead of from
   * the plan.
   */
  poured: boolean;
  plan: LayerPlan | null;
  isGround(net: string): boolean;
  clearanceOf(net: string): number;
  /** What a row's own copper keeps. */
  rowClearance(row: Row): number;
}

interface LayerRole extends LayerUse, Pick<LayerPlan["roles"][number], "role" | "net"> {
  /** Of the board that its net fills; 0 for a role from the plan. */
  share: number;
}

/**
 * The roles are settled first, since the checks of references and of the ground plane rest on
 * them. The controlled classes come after that, and each class is solved before the fab's
 * impedance control is weighed, because the severity there depends on which classes meet their
 * targets.
 */
export function checkLayers(
  out: Verdicts,
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
) {
  const { board } = facts;
  if (!board) return out.skip(ruleIds(201, 208), NO_BOARD);
  const rows = rowsOf(layout, proposal);
  const layers = layersOf(facts, board, layout, rows);
  const { copper, thickness, plies } = boardStack(board);
  const fab = fabOfFacts(facts);
  // Null both for a fab without templates and for a stackup that matches none; the LW-206 branches
  // below tell the two apart.
  const preset = fab.stackups === null ? null : presetOf(readStackup(board), templatesOf(fab));
  out.fact("Copper", joined([`${copper} layers`, thickness !== null && `${thickness} mm`, preset?.name], ", "));
  // The recommended count comes back because withoutPlane sets its severity by it.
  const advice = layerCount(out, board, rows, layout.layers, fab, facts.netlist);

  // Without an outline there is no area to take shares of, so even a poured board falls back on
  // its plan.
  const roles =
    layers.poured && layers.area > 0 ? pouredRoles(layers, layout.layers) : plannedRoles(layers, layout.layers);
  // The plan's "mixed" is put in for this text only; the checks below work on the roles as they
  // were found.
  const told = roles.map((each) => roleText(asPlanned(each, layout.layers)));
  out.fact("Layers", told.join("; ") + (layers.poured ? "" : " (the plan: not poured yet)"));
  const others = layers.poured ? filledOtherwise(layers) : [];
  if (others.length > 0) out.fact("Filled otherwise than planned", others.join("; "));
  // Two layers that are both signal would fail every plane check, so one verdict stands for them
  // all. If either serves as a plane, the board takes the usual path.
  if (roles.length === 2 && roles.every(({ role }) => role === "signal")) withoutPlane(out, layers, roles, advice);
  else {
    references(out, roles);
    groundPlane(out, layers, roles);
  }

  if (layers.poured) bridgedIsolators(out, layers);

  if (fab.stackups === null) out.skip("LW-206", `${fab.name} has no stackup templates.`);
  else if (plies.length === 0) out.skip("LW-206", "The board has no stackup.");
  else if (!preset)
    out.hit("LW-206", "stackup", `The stackup follows no ${fab.call} ${copper}-layer template.`, { names: ["none"] });
  else templateNotes(out, preset, layout.layers?.template);

  // Only RF lines and pairs with a target are solved; a target on another kind of class is left
  // alone here.
  const controlled = rows.filter(({ kind, target }) => (kind === "rf" || kind === "diff") && target);
  const stack = tlineStack(board);
  if (controlled.length === 0) out.skip(["LW-201", "LW-207"], "No controlled classes.");
  else {
    if (!stack) out.skip("LW-207", "The board has no stackup to solve on.");
    // The filter does two jobs: plannedGeometry tells its verdict or fact for each class, and its
    // answer picks those that meet their target. Without a stackup none is known to.
    const met = stack ? controlled.filter((row) => plannedGeometry(out, row, facts, layers, stack)) : [];
    controlOffered(out, controlled, met, fab, copper);
  }
  removedLayers(out, layers);
}

function layersOf(facts: LayoutFacts, board: BoardFile, layout: LayoutRecord, rows: readonly Row[]): Layers {
  const grounds = new Set(rows.flatMap(({ kind, nets }) => (kind === "ground" ? nets : [])));
  const use = usesOf(board);
  return {
    board,
    use,
    area: outlineArea(board) ?? 0,
    poured: use.some(({ fills }) => fills.size > 0),
    plan: layout.layers,
    // A net is ground if a row of that kind lists it or if its own name fits the pattern, so
    // boards without such a row still work.
    isGround: (net) => grounds.has(net) || GROUND.test(ownName(net)),
    clearanceOf: clearanceOf(facts, layout),
    rowClearance: ({ kicad, clearance = null }) => rowClearance({ kicad, clearance }, facts, layout),
  };
}

/** What a controlled class's lines come to as they are planned. */
export interface PlannedLine {
  /** How far from them ground is poured beside them, in mm; null without any. */
  beside: number | null;
  /** The same on their other side where that differs; null without any there. */
  besideMax?: number | null;
  /** Their impedance where it misses the target. */
  missed: number | null;
}

/** @param others the classes that are left out */
export function plannedLines(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  others: ReadonlySet<string>,
): [id: string, line: PlannedLine][] {
  const { board } = facts;
  const rows = rowsOf(layout, proposal);
  // Any row with a target counts here, whatever its kind, unlike in checkLayers.
  const controlled = rows.filter(({ id, target }) => target && !others.has(id));
  if (!board || controlled.length === 0) return [];
  const layers = layersOf(facts, board, layout, rows);
  const stack = tlineStack(board);
  return controlled.map((row) => {
    const layer = layerOf(row);
    // Each line is solved with ground beside it exactly where the fills or the plan put it there,
    // and the gap returned below belongs to that same case.
    const coplanar = isBesideGround(layers, layer);
    const line = stack && lineOf(row, coplanar, facts, layers, stack);
    return [
      row.id,
      {
        beside: coplanar ? gapBeside(row, layer, layers) : null,
        missed: line && !line.isMet ? line.z : null,
      },
    ];
  });
}

/**
 * A row's first layer stands for all of them, and F.Cu for a row that names none.
 */
const layerOf = ({ layers }: Row) => layers?.[0] ?? "F.Cu";

/**
 * The plan goes in along with the fills, so this can hold before anything is poured;
 * plannedGeometry words its facts accordingly.
 */
const isBesideGround = ({ use, area, isGround, plan }: Layers, layer: string) =>
  isCoplanar(layer, use, area, isGround, plan);

const gapBeside = (row: Row, layer: string, { board, isGround, clearanceOf, rowClearance }: Layers): number =>
  pourGap(board, layer, isGround, clearanceOf, rowClearance(row));

/** No layer plan has more copper layers. */
const MOST_PLANNED = 6;

function layerCount(
  out: Verdicts,
  board: BoardFile,
  rows: readonly Row[],
  plan: LayerPlan | null,
  fab: Fab,
  netlist: Netlist | null,
) {
  const dense = density(board);
  const { count, reasons } = recommendLayers(dense, rows, fab, netlist);
  const pads = joined([plural(dense.pads, "pad"), !!dense.areaCm2 && `${dense.areaCm2} cm²`], ", ");
  out.fact("Density", `${dense.perCm2 ?? "—"} pads per cm² (${pads})${listed("; fine pitch: ", dense.finePitch)}`);
  out.fact("Recommended", `${count} layers: ${reasons.join("; ")}`);
  // The recommendation is held against the plan where there is one, since the board may not have
  // been built to it yet.
  const planned = plan?.count ?? board.layers.copper;
  // Any reason is one for four layers, and only the last for more.
  const why = count > 4 ? reasons.at(-1) : reasons[0];
  // A plan with more layers than recommended is told just like one with fewer.
  if (planned !== count)
    out.hit(
      "LW-205",
      "board",
      `Vesk recommends ${count} layers (${why}); the ${plan ? "plan" : "board"} has ${planned}.`,
    );
  // This compares the board with its plan, apart from the recommendation: with 4 recommended, 2
  // planned and 6 on the board, both verdicts appear.
  const made = board.layers.copper;
  if (plan && plan.count !== made)
    out.hit("LW-205", "board", `The board has ${made} copper layers, and its layer plan says ${plan.count}.`, {
      about: "plan",
      names: [`${made}`],
      ...(made <= MOST_PLANNED && {
        call: `layout_edit layers {count: ${made}, reason}, or pcb_edit stackup {count: ${plan.count}} to build it as planned`,
      }),
    });
  return count;
}

/** A two-layer board that keeps neither side for ground is one matter, and none where two layers are enough. */
function withoutPlane(out: Verdicts, layers: Layers, roles: readonly LayerRole[], advised: number) {
  // Both roles are "signal" here, so ground is looked for by net and share, with the threshold for
  // a plane.
  const grounds = roles.filter(({ net, share }) => isGroundFrom(rule("LW-202").params.plane, layers, net, share));
  // If both sides would do, the one with the shorter tracks is taken, as it is cut up less.
  const ground = greatest(grounds, ({ tracks }) => -tracks);
  // What remains beside the length, the longest cut's middle and the places, goes into the
  // verdict. Without a ground side there is nothing to show and the length stays 0.
  const { length = 0, ...where } = ground ? cuts(layers.board, ground) : {};
  const text = ground
    ? `${ground.layer} is ${percent(ground.share)} ${ground.net}, cut by ${Math.ceil(length)} mm of tracks.`
    : "Neither of the two layers is kept for ground: no line has a whole plane under it.";
  // It is a warning only if more than two layers are advised and neither side serves as ground.
  out.hit("LW-203", "board", text, {
    severity: advised > 2 && !ground ? "warning" : "info",
    ...where,
  });
  out.skip(["LW-202", "LW-204"], "No plane on a two-layer board.");
}

/** The planned planes whose nets fill nothing there. */
const filledOtherwise = ({ board, plan, use }: Layers): string[] =>
  (plan?.roles ?? []).flatMap(({ layer, role, net }) => {
    // A planned role without a net can't be checked against the fills, so it passes. Any fill of
    // the planned net on the layer is enough, however small.
    const isMade = net === null || use.find((each) => each.layer === layer)?.fills.has(net);
    if (isMade || (role !== "ground" && role !== "power")) return [];
    return `${layer} with ${mainFills(board).get(layer)?.net || "nothing"} (planned: ${net})`;
  });

/**
 * The first and last layers are the outer ones, so a two-layer board has no inner layer.
 */
const isInner = ({ use }: Layers, name: string) => use.slice(1, -1).some(({ layer }) => layer === name);

const isGroundFrom = (least: number, { isGround }: Layers, net: string | null, share: number) =>
  net !== null && isGround(net) && share >= least;

function pouredRoles(layers: Layers, plan: LayerPlan | null): LayerRole[] {
  // An outer layer's pour only fills what its tracks leave. A two-layer board may keep one for ground all the same.
  const keptForGround = ({ layer: name, tracks }: LayerUse, share: number, net: string) => {
    // A side planned for ground may carry tracks as long as its share reaches that of a plane. A
    // side that nobody planned must be free of tracks and reach the coverage asked of a ground
    // plane.
    const isPlanned = plan?.roles.some(({ layer, role }) => layer === name && role === "ground");
    if (layers.use.length > 2) return false;
    return isPlanned
      ? share >= rule("LW-202").params.plane
      : tracks === 0 && isGroundFrom(rule("LW-203").params.coverage, layers, net, share);
  };
  return layers.use.map((use) => {
    // A layer without a fill gets an empty net and a share of 0; the empty net becomes null in the
    // role below.
    const { net = "", share = 0 } = mainFills(layers.board).get(use.layer) ?? {};
    const isWhole = isPlane(layers.board, use.layer) || keptForGround(use, share, net);
    // For a ground layer the length of all its tracks is replaced by the length that cuts the
    // plane, so tracks on the ground net or outside the pour no longer count.
    if (isWhole && layers.isGround(net))
      return { ...use, role: "ground", net, share, tracks: cuts(layers.board, { ...use, net }).length };
    // A whole plane on another net is "mixed" as soon as the layer has any tracks, and "power"
    // only without them.
    return { ...use, role: !isWhole ? "signal" : use.tracks > 0 ? "mixed" : "power", net: net || null, share };
  });
}

function plannedRoles({ use }: Layers, plan: LayerPlan | null): LayerRole[] {
  // The default roles name no nets, so checks that need a ground net can't take them for more than
  // an assumption.
  const roles = plan?.roles.length ? plan.roles : defaultRoles(use.length, use).map((role) => ({ ...role, net: null }));
  return use.map((each) => {
    // A layer that the plan leaves out is treated as signal.
    const { role = "signal", net = null } = roles.find(({ layer }) => layer === each.layer) ?? {};
    return { ...each, role, net, share: 0 };
  });
}

/** What is no plane may well carry more than signals: that, only the plan tells. */
const asPlanned = (own: LayerRole, plan: LayerPlan | null): LayerRole =>
  own.role === "signal" && plan?.roles.some(({ layer, role }) => layer === own.layer && role === "mixed")
    ? { ...own, role: "mixed" }
    : own;

function roleText({ layer, role, net, share, tracks }: LayerRole): string {
  if (role === "signal") return `${layer} signal`;
  // A role from the plan has share 0, so its net stands without a percentage.
  const fill = bracketed(net && joined([net, share > 0 && percent(share)], " "));
  return `${layer} ${role}${fill}${tracks > 0 ? `, ${Math.round(tracks)} mm of tracks` : ""}`;
}

function references(out: Verdicts, roles: readonly LayerRole[]) {
  for (const [i, { layer, role }] of roles.entries()) {
    // Only direct neighbours count, and a missing one at the top or bottom drops out. With signal,
    // ground, power and signal, the first layer is fine and the last one references power.
    const planes = [roles[i - 1] ?? [], roles[i + 1] ?? []].flat().filter((next) => next.role !== "signal");
    if (role !== "signal" || planes.some((plane) => plane.role === "ground")) continue;
    // With a plane on both sides and neither of them ground, the one above is named. A "mixed"
    // layer is among those taken as a plane here.
    const [power] = planes;
    if (!power) out.hit("LW-202", layer, `${layer} has no plane next to it.`, { names: ["none"] });
    else
      out.hit("LW-202", layer, `${layer} references ${power.layer}${bracketed(power.net)}, a power plane.`, {
        names: [power.layer],
        severity: "info",
      });
  }
}

function groundPlane(out: Verdicts, layers: Layers, roles: readonly LayerRole[]) {
  const { board, poured, area, isGround } = layers;
  // Only the first ground layer from the top is judged; further ones are not looked at here.
  const ground = roles.find(({ role }) => role === "ground");
  if (!ground) {
    const none = "No inner layer is a ground plane (half of it or more poured with ground).";
    out.hit("LW-203", "board", poured ? none : "The plan has no ground plane.");
    return out.skip("LW-204", "No ground layer.");
  }
  // Coverage and cuts are measured on real fills, so a planned ground layer ends here.
  if (!poured || area === 0) return out.skip(["LW-203", "LW-204"], "Not poured yet.");
  const { layer, net, share, fills } = ground;
  const { coverage } = rule("LW-203").params;
  const lead = `${layer} is ${percent(share)} ${net}`;
  // Fills are areas in mm², so slivers below the threshold are dropped before anything is named.
  const beside = [...fills].filter(([other, filled]) => other !== net && filled >= ISLAND);
  // What an isolator keeps apart has a ground of its own.
  const grounds = beside.filter(([other]) => isGround(other));
  // Other grounds are excused only if an isolator on the board gives them a reason to be apart;
  // otherwise they count as islands like any other net.
  const apart = grounds.length > 0 && gapsOf(layers).length > 0 ? grounds : [];
  const others = beside.filter((each) => !apart.includes(each));
  const islands = others.map(([other, filled]) => {
    // The names of the zones behind a fill are given so that the reader can find what to change.
    const names = zoneNames(board, layer, other).map((name) => `"${name}"`);
    const from = listed(` from ${names.length === 1 ? "a zone" : "zones"} named `, names);
    return `${filled.toFixed(1)} mm² of ${other || "no net's"} fill${from}`;
  });
  const held = firstFew(islands, 4, ", ");
  // Excused grounds count towards the coverage. A share of 60 % plus 200 mm² of isolated ground on
  // a 1000 mm² board makes 80 %.
  const grounded = share + sum(apart.map(([, filled]) => filled)) / area;
  const isShort = grounded < coverage;
  const short = `${lead}; a ground plane keeps ${percent(coverage)} of the board.`;
  const names = [...(isShort ? ["coverage"] : []), ...others.map(([other]) => other)];
  // Islands and poor coverage on the same layer are told in one verdict, whose names list both
  // matters.
  if (islands.length > 0)
    out.hit("LW-203", layer, isShort ? `${short} It also holds ${held}.` : `${lead}, but holds ${held}.`, { names });
  else if (isShort) out.hit("LW-203", layer, short, { names, missed: [grounded, coverage] });
  // Cuts are told on their own, even if the coverage is good: a few thin tracks take little area
  // but still split the plane.
  const { length, ...where } = cuts(board, ground);
  if (length > 0) out.hit("LW-204", layer, `${Math.round(length)} mm of tracks on ${layer}, the ground plane.`, where);
}

/** How closely pours are looked for in an isolator's gap, in mm. */
const STEP = 0.25;

/**
 * The grounds are picked from all of the board's net names by the shared test, so nets that only a
 * row calls ground are included.
 */
const gapsOf = ({ board, isGround }: Layers) => isolatorGaps(board, new Set(board.netNames().filter(isGround)));

/** An isolator keeps its two sides no further apart than the copper below it lets them be. */
function bridgedIsolators(out: Verdicts, layers: Layers) {
  const { board } = layers;
  const gaps = gapsOf(layers);
  if (gaps.length === 0) return;
  // Pours of every net are accepted, since any copper in the gap brings the two sides closer,
  // ground or not.
  const planeOn = planesOf(board, () => true);
  const pours = gaps.flatMap(({ ref, box }) => {
    // A box of no size and an empty last argument turn the search for free places into a plain
    // grid of points over the gap.
    const spots = [...clearPlaces(boxOf([[0, 0]]), box, STEP, [])];
    return copperLayers(board.layers.copper).flatMap((layer) => {
      const held = spots.filter((spot) => planeOn(layer)?.holds(spot));
      // More than half of the points must be poured: of 40, at least 21. A gap without points
      // can't pass, so the first held point exists wherever it is read.
      return held.length > spots.length / 2 ? { ref, layer, net: planeOn(layer)!.netAt(held[0]!), at: held[0]! } : [];
    });
  });
  // All gaps go into one verdict, which is placed at the first of them.
  if (!pours[0]) return;
  const named = (key: "ref" | "layer" | "net") => firstFew(unique(pours.map((pour) => pour[key] ?? "")), 4, ", ");
  // The verb follows the number of nets, not of layers or parts: one net on three layers still
  // "fills".
  const verb = unique(pours.map(({ net }) => net)).length === 1 ? "fills" : "fill";
  const text = `${named("net")} ${verb} the gap between the two sides of ${named("ref")} on ${named("layer")}, which isolates them no more: end each ground's pours on its own side.`;
  out.hit("LW-203", "isolators", text, {
    names: unique(pours.map(({ ref }) => ref)),
    at: pours[0].at,
  });
}

/** As many as are shown: a two-layer board may have thousands. */
const MOST_CUTS = 200;

/**
 * Where tracks cut a plane, the longest first, and the middle of that one. Those of its own net are part of it, and
 * nothing is cut where no pour is allowed.
 */
function cuts(
  board: BoardFile,
  plane: Pick<LayerRole, "layer" | "net">,
): { length: number; at: Point | null; places: Point[][] } {
  // A track is matched by its first layer. Vias are left out, and only the length that runs within
  // the plane counts.
  const found = copperItems(board)
    .filter(({ kind, layers, net }) => kind !== "via" && layers[0] === plane.layer && net !== plane.net)
    .map(({ points }) => ({ points: [...points], length: lengthInPlane(board, plane.layer, points) }))
    .filter(({ length }) => length > 0)
    .sort((a, b) => b.length - a.length);
  const places = found.slice(0, MOST_CUTS).map(({ points }) => points);
  // This is the point midway between the track's two ends, which may lie off a bent track: from
  // (0, 0) by (10, 0) to (10, 10) it gives (5, 5).
  const [a, b] = [places[0]?.[0], places[0]?.at(-1)];
  const at: Point | null = a && b ? [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2] : null;
  // The length covers every cut, also those beyond the places shown: with 300 tracks all 300 are
  // summed and 200 are drawn.
  return { length: sum(found.map(({ length }) => length)), at, places };
}

function zoneNames(board: BoardFile, layer: string, net: string): string[] {
  // Fills without a net are asked for with an empty name, so a zone's missing net is read as empty
  // too. Keepouts fill nothing and are left out.
  const filling = allZones(board).filter(
    (zone) => !zone.keepout && (zone.net ?? "") === net && zone.layers.includes(layer),
  );
  // Unnamed zones drop out, so the list may be empty even though a zone is there.
  return [...new Set(filling.flatMap(({ name }) => name || []))];
}

function templateNotes(out: Verdicts, { name, notes }: StackupPreset, planned: string | null | undefined) {
  // The template's own notes and a mismatch with the plan are separate matters, and one stackup
  // may get both.
  if (notes.length > 0) out.hit("LW-206", "stackup", `${name}; ${notes.join("; ")}.`, { names: notes });
  if (planned && planned !== name)
    out.hit("LW-206", "stackup", `The plan names ${planned}; the board's stackup is ${name}.`, { about: "template" });
}

/** A short feed on two layers does without the fab's control, once its width is right for the stackup. */
function controlOffered(out: Verdicts, rows: readonly Row[], met: readonly Row[], fab: Fab, copper: number) {
  // A fab that states no impedance control leads to a skip; the board's layer count is compared
  // only where a minimum is known.
  const { impedance } = fab.capabilities;
  // Free rows need no control from the fab and are dropped first. If the fab controls impedance on
  // this many layers, nothing is told at all.
  const controlled = rows.filter((row) => !isFree(row));
  if (controlled.length === 0) out.skip("LW-201", "No class needs controlled impedance.");
  else if (!impedance) out.skip("LW-201", `${fab.name} states no impedance control.`);
  else if (copper < impedance.min)
    out.hit(
      "LW-201",
      "board",
      `${controlled.length === 1 ? "Class" : "Classes"} ${controlled.map(({ id }) => id).join(", ")} ${controlled.length === 1 ? "needs" : "need"} controlled impedance; ${fab.call} controls it on ${impedance.min} layers and more, and the board has ${copper}.`,
      controlled.every((row) => met.includes(row)) ? { severity: "info" } : {},
    );
}

/** The line of a class's width on the stackup, with or without ground beside it; null for a class without a width. */
function lineOf(row: Row, ground: boolean, facts: LayoutFacts, layers: Layers, stack: CalcLayer[]) {
  const kicad = facts.classes.find(({ name }) => name === row.kicad);
  // KiCad's class values are used only if they are numbers; anything else counts as not set.
  const ofKicad = (key: string) => (typeof kicad?.[key] === "number" ? kicad[key] : undefined);
  const layer = layerOf(row);
  const pair = row.kind === "diff";
  const single = row.width ?? ofKicad("track_width");
  // A pair takes its width from its own row, then from KiCad's pair width, and last from the width
  // of a single line. The gap has no such last resort, so a pair without one ends as null.
  const w = pair ? (row.pair?.width ?? ofKicad("diff_pair_width") ?? single) : single;
  const s = pair ? (row.pair?.gap ?? ofKicad("diff_pair_gap")) : undefined;
  if (w === undefined || (pair && s === undefined)) return null;
  // Callers pass only rows that have a target, which the assertion relies on.
  const { ohms, tolerance } = row.target!;
  const structure = structureOf({ inner: isInner(layers, layer), coplanar: ground, pair });
  // The gap to ground is worked out only for the coplanar case; without ground beside the line,
  // the solver gets none.
  const g = ground ? gapBeside(row, layer, layers) : undefined;
  const z = solve({ structure, stackup: { layers: stack }, layer, w, s, g, mask: maskOfFacts(facts) });
  const section = joined([structure, `W ${w}`, pair && `S ${s}`, ground && `G ${g}`], ", ");
  // The tolerance is a share of the target: 50 Ω at 0.1 is met from 45 to 55 Ω. A line that was
  // not solved is never met.
  const isMet = z !== null && Math.abs(z - ohms) <= tolerance * ohms;
  return { z, isMet, text: `${z?.toFixed(1)} Ω on ${layer} (${section})` };
}

/** Whether it is known to meet its target. */
function plannedGeometry(out: Verdicts, row: Row, facts: LayoutFacts, layers: Layers, stack: CalcLayer[]): boolean {
  const { id } = row;
  const layer = layerOf(row);
  const line = lineOf(row, isBesideGround(layers, layer), facts, layers, stack);
  // No line means that a width or a gap is still to be chosen, which is a skip and not a verdict.
  // The class doesn't count as met either.
  if (!line) {
    out.skip("LW-207", `${id} has no geometry yet (width${row.kind === "diff" ? " and gap" : ""}).`);
    return false;
  }
  const target = row.target!;
  // This has to come before the texts and differences below, which need a number.
  if (line.z === null) {
    out.hit("LW-207", id, `${id}: the field solver could not solve its line.`, {
      names: ["unsolved"],
      severity: "warning",
    });
    return false;
  }
  // A second solve with ground beside the line is worth it only if the first one missed, the line
  // is on an outer layer and no ground is reckoned beside it yet.
  const mayPour = !line.isMet && !isInner(layers, layer) && !isBesideGround(layers, layer);
  const beside = mayPour ? lineOf(row, true, facts, layers, stack) : null;
  // Nothing fills the layer, so the ground beside the line comes from the plan alone, and the fact
  // has to say so.
  const isPlanned =
    isBesideGround(layers, layer) && !layers.use.some((each) => each.layer === layer && each.fills.size > 0);
  const once = isPlanned ? " once ground is poured beside it" : "";
  // The order matters: a line that only ground beside it would bring on target is a fact while the
  // board is not poured at all, and counts as met. Once anything is poured, the same line is a
  // verdict with the pour as its remedy.
  if (line.isMet) out.fact(id, `${line.text}${once}; target ${target.ohms} Ω`);
  else if (beside?.isMet && !layers.poured)
    out.fact(id, `${beside.text} once ground is poured beside it; target ${target.ohms} Ω`);
  else {
    // The first ground net that already fills some layer is the one suggested; without any there
    // is no remedy to offer.
    const ground = layers.use.flatMap(({ fills }) => [...fills.keys()]).find(layers.isGround);
    const remedy = beside?.isMet && ground && !isFree(row) ? { ground, z: beside.z! } : null;
    const instead = remedy ? ` With ${remedy.ground} poured beside the line it is ${remedy.z.toFixed(1)} Ω.` : "";
    // LW-602 weighs the line as routed in the same way.
    const isClose = Math.abs(line.z - target.ohms) <= 2 * target.tolerance * target.ohms;
    // Later spreads win: a free row is "info" even if it is close enough for a warning. For 50 Ω
    // at 0.1, a line of 58 Ω is close and one of 62 Ω is not.
    out.hit("LW-207", id, `${id}: ${line.text}; ${targetText(target)}.${instead}`, {
      names: ["off target"],
      ...(isClose && { severity: "warning" }),
      ...(isFree(row) && { severity: "info" }),
      ...(remedy && { call: pourCall(remedy.ground, layer) }),
    });
    return false;
  }
  return true;
}

/** Footprints are left out: on sound boards from KiCad 8 their pads name inner layers that the board never had. */
function removedLayers(out: Verdicts, { board, use }: Layers) {
  // The raw text is searched first because that is cheap. The layers the board has are then taken
  // out, and the tree is walked only if a name remains.
  const gone = new Set(board.text.match(/\bIn\d+\.Cu\b/g));
  for (const { layer } of use) gone.delete(layer);
  if (gone.size === 0) return;
  // Only the top-level items that mention such a layer are searched for their layer lists.
  const named = board.root.items
    .flatMap((item) =>
      item.kind === "list" && item.name !== "footprint" && mentions(board.text, item, gone) ? item : [],
    )
    .flatMap((item) => [...listsNamed(item, "layer"), ...listsNamed(item, "layers")])
    .flatMap((list) => atomsOf(list).filter((layer) => gone.has(layer)));
  // There is one verdict for each layer, counting every place that names it. A layer named only in
  // footprints never gets into this list and is not told.
  for (const [layer, times] of groupBy(named, (layer) => layer))
    out.hit("LW-208", layer, `${plural(times.length, "item")} on ${layer}, which the board does not have.`);
}
