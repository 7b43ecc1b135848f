// The parts that the rest of a placement hangs on: RF feeds, crystals, converters, and what the Brief places (LW-401 to
// LW-406).

import type { BoardFile } from "@gavrovesk/kicad/board";
import { arcPoints, padsOf } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type Box, centreOf, grow } from "@gavrovesk/protocol/box";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import { passiveOf } from "@gavrovesk/protocol/kicad/passives";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { greatest, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { bracketed, escapeRegExp, firstFew } from "@gavrovesk/protocol/text";
import { isCrystal } from "../classify/names.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { courtyardOf, type EdgeSide } from "../edges.js";
import { fromBox } from "../floorplan/boxes.js";
import { type LayoutRecord, type LayoutRegion, regionName } from "../model.js";
import { powerWay } from "../powerchain.js";
import { isAtAnchor } from "../reasoned.js";
import { isBalun } from "../roles/parts.js";
import { apart, isSupply, type NetPin, netsOf, type Pin, partIs, pinsOfPart } from "../roles/topology.js";
import { anchorCandidates } from "../roles.js";
import { rule } from "../rules.js";
import { padBox } from "../slots.js";
import { lengthOf, shortestTree } from "../tree.js";
import { copperGap, inPieces, netCopper, nodeCopper, openGap, type Piece, padPiece, trackPieces } from "./copper.js";
import { type PlacedAnew, radiosAside } from "./feeds.js";
import { placedAnew } from "./floor.js";
import {
  feedbackNets,
  isPlacedAt,
  netsOfKind,
  type PlacementFacts,
  placedOf,
  placementFacts,
  type Row,
  relationWeights,
  stands,
} from "./placed.js";
import { FEED_PERMITTIVITY, frequenciesIn, hertzText, wavelength } from "./radio.js";
import { copperByNet, outlineOf, padsByNet, partsOf } from "./survey.js";
import { ruleIds, tellOnce, type Verdicts } from "./verdicts.js";
import { figure, lacking, some, spot, tenths } from "./words.js";

/** At so many steps a link of the power chain is tried against the regions. */
const LINK_STEPS = 20;
/**
 * Words for a place on the board. They are none in "right-angle", "center-positive", "on the top side", which is a layer,
 * "left of U2" and "in the middle of the left edge".
 */
const WHERE = new RegExp(
  [
    String.raw`\b(?:centre|center|middle)\b(?![- ](?:positive|negative|pin|tap|to)\b| (?:of|on|at) the (?:left|right|top|bottom)\b)`,
    String.raw`\b(?:left|right)\b(?![- ]angled?\b| of [a-z]+\d)`,
    String.raw`\b(?:top|bottom)\b(?![- ](?:side|layer|face|copper|entry|mount)| of [a-z]+\d)`,
  ].join("|"),
  "gi",
);

/**
 * What one run of the checks shares. The board and the netlist are known to be there, as
 * checkAnchors stops without them, so the helpers need no test for null; the Brief may still be
 * missing.
 */
interface Scene extends PlacementFacts {
  board: BoardFile;
  netlist: Netlist;
  brief: Brief | null;
  /**
   * References of the parts that isCrystal takes for crystals, in sorted order. Three of the
   * checks go through this same list.
   */
  crystals: string[];
}

/**
 * Reports into `out` and returns nothing of use. The placement facts are worked out once and
 * handed on as a scene, so that each check judges the same state.
 */
export function checkAnchors(
  out: Verdicts,
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
) {
  const { board, netlist, brief } = facts;
  // Nothing here can be judged without both board and netlist, and a rule that stays silent counts
  // as passed, so the whole range is skipped with the reason.
  if (!board || !netlist) return out.skip(ruleIds(401, 406), lacking(board));
  const placed = placementFacts(facts, layout, proposal);
  const crystals = sortedNames(placed.t.parts.keys()).filter(isCrystal);
  const scene = { ...placed, board, netlist, brief, crystals };
  describeAnchors(out, scene, layout);
  // Kept apart from the scene, since just two checks take it: the one of radios put aside and the
  // one of the power chain, which asks it for a part's region.
  const anew = placedAnew(facts, layout, proposal);
  const rf = placed.rows.filter(({ kind }) => kind === "rf");
  // Both RF rules are skipped here, because neither rfFeed nor rfFromConverters runs then to say
  // that it could not look.
  if (rf.length === 0) out.skip(["LW-401", "LW-402"], "No RF nets.");
  else {
    // A row may hold several nets. Each is measured by itself, with the rate and the impedance
    // target of the row that they share.
    for (const row of rf) for (const net of row.nets) rfFeed(out, scene, row, net);
    radiosAside(out, board, placed, anew);
    rfFromConverters(out, scene, rf);
  }
  crystalsAtPins(out, scene);
  crystalTracks(out, scene);
  powerFlow(out, scene, layout.regions, anew);
  hotFromSensitive(out, scene, layout);
  asTheBriefSays(out, scene);
}

/**
 * Tells facts and makes no hits: what could be an anchor, what hangs together most, and where
 * anchors stand now.
 */
function describeAnchors(out: Verdicts, scene: Scene, { anchors }: LayoutRecord) {
  const candidates = anchorCandidates(scene.t, scene.roles).map(({ ref }) => ref);
  out.fact("Anchor candidates", `${candidates.length}: ${some(candidates, 16)}`);
  // The first eight are taken as they come, so the label holds as long as relationWeights puts the
  // heaviest first.
  const heaviest = relationWeights(scene.netlist, scene).slice(0, 8);
  if (heaviest.length > 0)
    out.fact("Heaviest relationships", heaviest.map(({ a, b, weight }) => `${a}–${b} ${figure(weight, 1)}`).join(", "));
  const { box } = outlineOf(scene.board);
  for (const anchor of anchors) {
    const { ref, position, side } = anchor;
    const part = partsOf(scene.board).get(ref);
    if (!part) continue;
    // A part outside the outline is told as not placed, and its distance to the anchor is left
    // out, as it would mean nothing yet. An anchor without a position has nothing to be compared
    // with.
    if (box && !boxHolds(box, part.at)) out.fact(ref, "outside the outline (not placed yet)");
    else if (position && !isAtAnchor(part, anchor))
      out.fact(ref, `stands at ${spot(part.at)}, ${part.side}; its anchor is at ${spot(position)}, ${side}`);
  }
}

/**
 * Measures one RF net and compares it with a fraction of the wavelength. A line that is longer
 * needs an impedance target; with one, its length is told as a fact.
 */
function rfFeed(out: Verdicts, scene: Scene, { rate, target }: Row, net: string) {
  const { board, netlist, brief, t } = scene;
  // Passives in the line, such as those of a matching network, are no ends of it. What remains are
  // the parts that the feed runs between.
  const ends = (netlist.nets.find(({ name }) => name === net)?.nodes ?? [])
    .filter(({ ref }) => partIs(t, ref, (part) => passiveOf(part) === null))
    .map((pin) => placedPad(scene, pin));
  const routed = sum(trackPieces(board, net).map(({ a, b }) => distance(a, b)));
  // Tracks count as soon as there are any, with all their branches; before that, the straight way
  // from the first end to the last stands in for them.
  const length = routed > 0 ? routed : apart(ends[0], ends.at(-1));
  // With fewer than two ends there is no feed to measure, and the net is passed over without a
  // word.
  if (ends.length < 2) return;
  // An end whose part isn't placed has no point, which leaves no finite distance. This comes
  // before the limit, or a missing part would look like a feed that is too long.
  if (!Number.isFinite(length)) return out.skip("LW-401", `${net}: its parts are not on the board yet.`);

  let feed = `${net}: ${tenths(length)} ${routed > 0 ? "routed" : "pad to pad"}`;
  // The Brief may speak of clocks, too.
  const [told] = frequenciesIn(brief ? JSON.stringify(brief.requirements) : "").sort((a, b) => b - a);
  // The class's own rate goes first. What the Brief tells is the default, used where the rate
  // names no frequency.
  const [hertz = told] = frequenciesIn(rate ?? "");
  if (hertz !== undefined) {
    // With a fraction of 1/16, a wavelength of 64 mm on the board would make the limit 4 mm: a
    // feed of 5 mm then needs a target, one of 3 mm doesn't.
    const limit = wavelength(hertz, FEED_PERMITTIVITY) * rule("LW-401").params.fraction;
    feed += `; λG/16 ${tenths(limit)} at ${hertzText(hertz)}`;
    if (length > limit && !target) return out.hit("LW-401", net, `${feed}, and the class has no impedance target.`);
  } else if (!target) out.skip("LW-401", `${net}: its class names no frequency (rate).`);
  // Reached also after the skip above, so that the length is told even where no frequency is known
  // to judge it by.
  out.fact("RF feed", target ? `${feed}, controlled (${target.ohms} Ω)` : feed);
}

/**
 * Compares RF copper with each switch node by itself, as the distance that a node must keep
 * depends on the chips it shares with the RF pins.
 */
function rfFromConverters(out: Verdicts, scene: Scene, rf: readonly Row[]) {
  const { board, rows, t } = scene;
  const switching = netsOfKind(rows, "switching");
  if (switching.length === 0) return out.skip("LW-402", "No switch nodes.");
  const lines = netsOfKind(rf, "rf");
  const copper = placedOf(board, netCopper(board, lines));
  // A balanced radio's own pins lie behind its balun.
  const beyond = lines.flatMap(t.on).flatMap(({ ref }) => (partIs(t, ref, isBalun) ? netsOf(t, ref) : []));
  // Ground is dropped here, since a balun's nets may include it, and by ground nearly every chip
  // would seem to share pins with the radio.
  const pins = unique([...lines, ...beyond]).flatMap((net) => (t.isGround(net) ? [] : t.on(net)));
  const most = rule("LW-402").params.min;
  const gaps = switching.map((node) => ({
    gap: copperGap(copper, placedOf(board, nodeCopper(board, [node]))),
    min: leastFrom(scene, node, pins, most),
  }));
  // Picks the node that falls short by most, not the nearest one. With gaps of 3 and 1 mm where 5
  // and 2 mm are needed, the first is told: it lacks 2 mm, the other 1 mm.
  const { gap, min } = greatest(gaps, (each) => each.min - each.gap)!;
  // The nearest of all nodes, for the fact and for the test whether anything could be measured. It
  // may belong to another node than `gap` does.
  const least = Math.min(...gaps.map((each) => each.gap));
  if (!Number.isFinite(least)) out.skip("LW-402", "The RF parts or the converters are not on the board yet.");
  else if (gap < min)
    out.hit(
      "LW-402",
      rf[0]!.id,
      `RF copper is ${tenths(gap, min)} from switch-node copper (${figure(min, 1)} mm at least).`,
      { missed: [gap, min] },
    );
  // Only what a chip switches itself may be so near.
  else
    out.fact("RF to converters", `${tenths(least)}${bracketed(least < most && "a chip’s own, as near as its pins")}`);
}

/**
 * How far a switch node has to keep from what hangs on some pins, in mm. A radio or a processor may have a converter of
 * its own, and what leads to its pins need be no further from that than they are.
 */
function leastFrom({ t, gap }: Scene, node: string, pins: readonly NetPin[], most: number): number {
  // Pairs each pin on the node with each of the given pins that sits on the same part. Without
  // such a pair, `most` stands.
  const shared = t.on(node).flatMap((hot) => pins.flatMap((pin) => (pin.ref === hot.ref ? { hot, pin } : [])));
  // Pairs on a connector or a coil don't lower the distance, those on an IC do. If a chip's switch
  // pin and RF pin are 0.8 mm apart and `most` is 5, then 0.8 is enough.
  return Math.min(most, ...shared.flatMap(({ hot, pin }) => (isIc(pin.ref) ? gap(hot, pin) : [])));
}

/**
 * Null for a pad that can't be found as well as for one whose part isn't placed yet, so callers
 * have one case to handle.
 */
function placedPad({ board, pad }: Scene, { ref, pin }: Pin): Point | null {
  const at = pad(ref, pin);
  return at && isPlacedAt(board, at) ? at : null;
}

/**
 * Measures each crystal pin to the nearest IC pin on its net. Pins that are near enough are told
 * as facts, and of those too far the worst makes the one hit for its crystal.
 */
function crystalsAtPins(out: Verdicts, scene: Scene) {
  const { t, gap, crystals } = scene;
  // No return is needed: the loops below have nothing to go through then.
  if (crystals.length === 0) out.skip("LW-403", "No crystal.");
  const { max } = rule("LW-403").params;
  // A set, as a part that is missing turns up once for each of its pins and should be named once.
  const absent = new Set<string>();
  const far = new Map<string, { d: number; text: string; at: Point | null }>();
  for (const own of crystals.flatMap((crystal) => pinsOfPart(t, crystal))) {
    const { ref, pin, net } = own;
    // An oscillator shares its supply with ICs that it does not clock.
    const at = placedPad(scene, own);
    const ics = t.isGround(net) || isSupply(t, net) ? [] : t.on(net).filter((other) => isIc(other.ref));
    // The greatest negative distance is the smallest distance. A net without an IC gives nothing,
    // and its pin is passed over.
    const ic = greatest(ics, (other) => -gap(own, other));
    if (!ic) continue;
    const d = gap(own, ic);
    // Both places are tested before the distance is, or a part that still lies beside the board
    // would be told as too far away.
    if (!at) absent.add(ref);
    else if (!placedPad(scene, ic)) absent.add(ic.ref);
    else if (d <= max) out.fact(`${ref}.${pin} to ${ic.ref}.${ic.pin}`, tenths(d));
    else if (d > (far.get(ref)?.d ?? 0))
      far.set(ref, {
        d,
        text: `${ref} pin ${pin} is ${tenths(d, max)} from ${ic.ref} pin ${ic.pin} (${max} mm at most).`,
        at,
      });
  }
  // Told after all pins are seen, since a later one may be worse: with pins at 6 and 8 mm and 5
  // allowed, the hit speaks of 8.
  for (const [ref, { text, at }] of far) out.hit("LW-403", ref, text, { at });
  if (absent.size > 0) out.skip("LW-403", `Not on the board yet: ${[...absent].join(", ")}.`);
}

/** A crystal's tracks go a long way round when they are so many times as long as straight ones. */
const ROUND = 2;

/**
 * Compares the tracks drawn for each of a crystal's signal nets with the shortest tree that joins
 * the same pads, so that a net with load capacitors isn't blamed for reaching them.
 */
function crystalTracks(out: Verdicts, { board, t, crystals }: Scene) {
  // The limit for the pin distance serves as a floor here: tracks no longer than that aren't
  // called long, however near the pads are.
  const { max } = rule("LW-403").params;
  for (const ref of crystals) {
    const nets = unique(pinsOfPart(t, ref).map(({ net }) => net)).filter(
      (net) => !t.isGround(net) && !isSupply(t, net),
    );
    const ways = nets.map((net) => {
      // Vias are left out, as they add no length to the way across the board.
      const tracks = (copperByNet(board).get(net) ?? []).filter(({ kind }) => kind !== "via");
      const pads = (padsByNet(board).get(net) ?? []).map(({ at }) => at);
      const drawn = sum(tracks.map(({ points }) => lineLength(arcPoints(points))));
      return { net, drawn, straight: lengthOf(shortestTree(pads)), at: tracks[0]?.points[0] ?? null };
    });
    // Both must hold. If `max` is 5, 12 mm drawn for 5 mm straight is told; 9 mm for 5 is not,
    // being less than twice as much, and 4 mm for 1 is not, being under the floor.
    const long = ways.filter(({ drawn, straight }) => drawn > max && drawn > ROUND * straight);
    if (!long[0]) continue;
    const told = long.map(({ net, drawn, straight }) => `${net} ${tenths(drawn)} for ${tenths(straight)}`);
    // One hit for a crystal with all its long nets in it. `about` sets it apart from the hit on
    // pin distance, which has the same rule and part.
    out.hit(
      "LW-403",
      ref,
      `${ref}’s tracks go a long way round: ${told.join(", ")}. Turn ${ref} so that its lines don’t cross, or make room beside it, and draw them again.`,
      { about: "tracks", names: long.map(({ net }) => net), at: long[0].at },
    );
  }
}

function powerFlow(
  out: Verdicts,
  { board, t }: Scene,
  regions: readonly LayoutRegion[],
  { regionOf }: Pick<PlacedAnew, "regionOf">,
) {
  // `way` is a line in which each part feeds the next. The `loads` all hang on its last part, side
  // by side.
  const { way, loads } = powerWay(t);
  const chain = [...way, ...loads];
  if (chain.length < 2)
    return out.skip("LW-404", "No power chain (an entry connector and a regulator) in the netlist.");
  // The loads are joined into one last link, so the fact reads like "J1 → U1 → U2, U3".
  out.fact("Power chain", [...way, ...(loads.length > 0 ? [loads.join(", ")] : [])].join(" → "));
  // Missing parts are told, but the links between parts that do stand on the board are still
  // checked below.
  const absent = chain.filter((ref) => !stands(board, ref));
  if (absent.length > 0) out.skip("LW-404", `Not on the board yet: ${absent.join(", ")}.`);
  for (const [i, to] of chain.slice(1).entries()) {
    // `i` counts from the second part of the chain, so way[i] is the one before `to`. With J1, U1
    // on the way and loads U2, U3, the links are J1–U1, U1–U2 and U1–U3: past the end of the way,
    // its last part is taken.
    const from = way[i] ?? way.at(-1)!;
    // An end that is absent stays undefined, which leaves `crossed` false below and so makes no
    // hit.
    const [a, b] = [from, to].map((ref) => (absent.includes(ref) ? undefined : partsOf(board).get(ref)!.at));
    // A connector at the edge may stand outside its own region, whose parts its power passes first.
    // A supply may reach one load past others that take it, too.
    const shared = loads.includes(to)
      ? netsOf(t, from).filter((net) => !t.isGround(net) && netsOf(t, to).includes(net))
      : [];
    // The regions that this link may pass: those of its two ends and, for a load, those of all
    // parts on a supply that it shares with the last part of the way. A part without a region adds
    // undefined, which matches no region.
    const own = [from, to, ...shared.flatMap(t.on).map(({ ref }) => ref)].map((ref) => regionOf(ref)?.id);
    const others = regions.filter(({ id }) => !own.includes(id));
    // The first region in the layout's order that the link passes is told; others on the same link
    // are not.
    const crossed = a && b && others.find(({ box }) => passesThrough(a, b, fromBox(box)));
    if (crossed)
      out.hit("LW-404", `${from}–${to}`, `The power chain ${from} → ${to} crosses the ${regionName(crossed)} region.`, {
        names: [crossed.id],
        at: a,
      });
  }
}

/**
 * Tries points along a straight link instead of cutting it with the box's sides. A link of 40 mm
 * is tried every 2 mm.
 */
function passesThrough(a: Point, b: Point, box: Box): boolean {
  const holds = (k: number) =>
    boxHolds(box, [a[0] + ((b[0] - a[0]) * k) / LINK_STEPS, a[1] + ((b[1] - a[1]) * k) / LINK_STEPS]);
  // A link that begins or ends in the box doesn't pass through it, so both ends must lie outside.
  // That is also why the end b needs no step of its own.
  return !boxHolds(box, a) && !boxHolds(box, b) && Array.from({ length: LINK_STEPS }, (_, k) => k).some(holds);
}

/**
 * Gathers analog nets and crystals that are too near to switch nodes, and reports them together
 * under one name.
 */
function hotFromSensitive(out: Verdicts, scene: Scene, layout: LayoutRecord) {
  const { board, rows, crystals, t } = scene;
  const switching = netsOfKind(rows, "switching");
  if (switching.length === 0) return out.skip("LW-405", "No switch nodes.");
  const hot = switching.map((node) => ({ node, copper: placedOf(board, nodeCopper(board, [node])) }));
  // Some copper of one node is enough to go on; only if no node has any is there nothing to
  // measure from.
  if (hot.every(({ copper }) => copper.length === 0))
    return out.skip("LW-405", "The converters are not on the board yet.");
  const { min } = rule("LW-405").params;
  const feedback = new Set(feedbackNets(scene));
  // Feedback nets are taken out of the analog ones, so they aren't judged by this distance.
  const analog = netsOfKind(rows, "analog").filter((net) => !feedback.has(net));
  const fromCrystal = (ref: string) => {
    const pads = placedOf(
      board,
      padsOf(board).flatMap((pad) => (pad.ref === ref ? padPiece(pad) : [])),
    );
    // The pins that share a signal net with the crystal show which chip it clocks. If that chip
    // switches a node itself, leastFrom lets the crystal be as near as the chip's own pins are.
    const pins = netsOf(t, ref).flatMap((net) => (t.isGround(net) || isSupply(t, net) ? [] : t.on(net)));
    const gaps = hot.map(({ node, copper }) => ({
      gap: openGap(board, copper, pads, min),
      min: leastFrom(scene, node, pins, min),
    }));
    // As for RF copper, the node that falls short by most decides, since each has its own least
    // distance.
    return greatest(gaps, (each) => each.min - each.gap)!;
  };
  // For a net the least distance stays `min`. What a shared chip excuses is handled by leaving out
  // the copper round it, in gapFromNodes.
  const fromNet = (net: string) => gapFromNodes(scene, switching, net, min, placedOf(board, netCopper(board, [net])));
  const near = [
    ...analog.sort(plainOrder).map((net) => ({ name: net, gap: fromNet(net), min })),
    ...crystals.map((ref) => ({ name: ref, ...fromCrystal(ref) })),
  ]
    .filter((each) => each.gap < each.min)
    .map((each) => ({ ...each, off: -each.gap }))
    .sort((a, b) => a.gap - b.gap);
  // Both callbacks work from `left`, the entries that they are handed, and not from `near`, so
  // text and numbers speak of the same ones.
  tellOnce(
    out,
    layout,
    ["LW-405", "switch nodes"],
    near,
    (left) => {
      const atLeast = (each: { min: number }) => `(${figure(each.min, 1)} mm at least)`;
      // If all need the same distance, it is told once at the end; otherwise each entry carries
      // its own. The texts are compared, so distances that read alike count as the same.
      const all = new Set(left.map(atLeast)).size === 1 ? ` ${atLeast(left[0]!)}` : "";
      const list = left.map((each) => `${each.name} is ${tenths(each.gap, each.min)}${all ? "" : ` ${atLeast(each)}`}`);
      return `${firstFew(list, 6, ", ")} from switch-node copper${all}.`;
    },
    (left) => {
      // Entries with different limits are compared by the share that they miss: 1 mm of 5 misses
      // 0.8, and 0.2 mm of 0.8 misses 0.75, so the first stands for all.
      const { gap, min } = greatest(left, (each) => 1 - each.gap / each.min)!;
      return { missed: [gap, min] };
    },
  );
}

/**
 * From the switch nodes to a net that must be quiet, or `most`. What a converter's own pins need beside them can't be
 * further from its switch pin than its package is wide, and does not count.
 */
export function gapFromNodes(
  { board, t }: Pick<Scene, "board" | "t">,
  nodes: readonly string[],
  net: string,
  most: number,
  copper: readonly Piece[] = netCopper(board, [net]),
): number {
  const icsOn = (name: string) => t.on(name).flatMap(({ ref }) => (isIc(ref) ? ref : []));
  const ics = icsOn(net);
  const gaps = nodes.map((node) => {
    // Worked out for each node: a chip excuses nearness to the node that it switches itself, while
    // the same copper still counts in full against the other nodes.
    const shared = icsOn(node).filter((ref) => ics.includes(ref));
    return openGap(board, nodeCopper(board, [node]), awayFrom(board, shared, copper, most), most);
  });
  // Without any nodes this is Infinity, which no limit calls too near.
  return Math.min(...gaps);
}

/** Copper but for what lies within `reach` mm of these parts' pads; tracks are cut into pieces for it. */
function awayFrom(board: BoardFile, refs: readonly string[], copper: readonly Piece[], reach: number): Piece[] {
  // The rooms to leave out: the box round each part's pads, grown on all sides. A part that isn't
  // on the board or has no pads adds none.
  const round = refs.flatMap((ref) => {
    const part = partsOf(board).get(ref);
    return part && part.pads.length > 0 ? grow(padBox(part), reach) : [];
  });
  // A copy, as the caller's list is read-only and the result may be changed.
  if (round.length === 0) return [...copper];
  // A piece goes if either of its ends lies in such a room. Cutting comes first, or a long track
  // would vanish whole for one end beside the chip.
  return copper.flatMap(inPieces).filter(({ a, b }) => !round.some((box) => boxHolds(box, a) || boxHolds(box, b)));
}

/**
 * Measures how far parts stand from the place that the Brief gives them. Parts that aren't placed
 * are skipped by name while the others are still judged.
 */
function asTheBriefSays(out: Verdicts, { board, brief }: Scene) {
  const { box: outline } = outlineOf(board);
  if (!outline) return out.skip("LW-406", "No outline yet.");
  const positions = brief ? briefPositions(brief, board) : [];
  if (positions.length === 0) out.skip("LW-406", "The Brief places no part.");
  const waiting = positions.flatMap(({ ref }) => (stands(board, ref) ? [] : ref));
  if (waiting.length > 0) out.skip("LW-406", `Not on the board yet: ${sortedNames(waiting).join(", ")}.`);
  for (const { ref, where, from } of positions) {
    if (waiting.includes(ref)) continue;
    const part = partsOf(board).get(ref)!;
    const { at } = part;
    // Without a courtyard the part counts as a box of no size at its own position.
    const yard = courtyardOf(board, part) ?? fromBox([...at, ...at]);
    // The centre is measured from the part's position, the edges from its courtyard. With the
    // outline's left at 0, a courtyard that begins at 3 is 3 mm off, and one at -1 hangs over and
    // gives -1.
    const offset = {
      centre: distance(at, centreOf(outline)),
      left: yard.x1 - outline.x1,
      right: outline.x2 - yard.x2,
      top: yard.y1 - outline.y1,
      bottom: outline.y2 - yard.y2,
    }[where];
    const place = (centre: string) => (where === "centre" ? centre : `the ${where} edge`);
    // There is no lower limit: a part that hangs over its edge, as connectors do, is at that edge,
    // and the fact below tells its distance as 0.
    if (offset > rule("LW-406").params.max) {
      const text = `${ref} is ${tenths(offset)} from ${place("the board center")}; the Brief (${from}) places it there.`;
      out.hit("LW-406", ref, text, { about: where, at });
    } else out.fact(`Brief: ${ref}`, `at ${place("the center")} (${tenths(Math.max(0, offset))})`);
  }
}

/** The parts on the board that mechanical requirements put somewhere, by their references or their functions' names. */
function briefPositions({ requirements, functions }: Brief, board: BoardFile) {
  return requirements.flatMap(({ id, text, category, status }) => {
    // A requirement must be mechanical, not dropped, and have a word such as "at" in it, or a text
    // that merely mentions a side would be read as placing something.
    if (category !== "mechanical" || status === "dropped" || !/\b(?:at|on|in)\b/i.test(text)) return [];
    // matchAll searches with a copy of the shared expression, so no search position is carried
    // from one requirement to the next. Words in c or m all mean the centre; the rest are names of
    // sides once in lower case.
    const places = [...text.matchAll(WHERE)].map(({ 0: word, index }) => ({
      index,
      where: /^[cm]/i.test(word) ? ("centre" as const) : (word.toLowerCase() as EdgeSide),
    }));
    const called = functions.flatMap(({ name, refs }) => {
      // The name must not be part of a longer word. Lookarounds do that where \b would not, as a
      // name may begin or end with a sign; such signs are escaped.
      const index = new RegExp(`(?<!\\w)${escapeRegExp(name)}(?!\\w)`, "i").exec(text)?.index;
      return index === undefined ? [] : refs.map((ref) => ({ ref, index }));
    });
    // Each word is tried as a reference, just as it is written; those that are no part on the
    // board fall out two lines below.
    const named = [...[...text.matchAll(/\w+/g)].map(({ 0: ref, index }) => ({ ref, index })), ...called];
    // A later entry of a Map replaces an earlier one, so the list is reversed to keep a part's
    // first mention. The functions' names stand last in it, so a part's own reference wins over
    // the name of its function.
    const first = new Map(named.toReversed().map(({ ref, index }) => [ref, index]));
    const refs = sortedNames(first.keys()).filter((ref) => partsOf(board).has(ref));
    // Where the first part is named, which tells placeFor how the text is built.
    const start = Math.min(...refs.map((ref) => first.get(ref)!));
    return refs.flatMap((ref) => {
      // A part for which the text has no place on the fitting side of its name is left out.
      const own = placeFor(first.get(ref)!, start, places);
      return own ? { ref, where: own, from: id } : [];
    });
  });
}

/**
 * Of several places in a text that of the part named at `index`: the next one, or the one before where the text begins
 * with a place, as "Left edge: J1; right edge: J2" does.
 */
function placeFor<Where>(index: number, start: number, places: readonly { index: number; where: Where }[]) {
  // One place, even if named twice, holds for all parts of the text; with none, the result is
  // undefined.
  const all = unique(places.map(({ where }) => where));
  if (all.length < 2) return all[0];
  // In "J1 left; J2 right" the first part stands before the first place, so each part takes the
  // next place: J1 at 0 takes "left" at 3, J2 at 9 takes "right" at 12. In the other order each
  // takes the last place before it.
  const isAfter = start < places[0]!.index;
  return (isAfter ? places.find((each) => each.index > index) : places.findLast((each) => each.index < index))?.where;
}
