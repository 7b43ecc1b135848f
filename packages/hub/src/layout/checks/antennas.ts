// Whether antennas have the room free of copper that they need (LW-305), and what that leaves open.

import { type BoardFile, copperLayers, expandLayers, segmentDistance } from "@gavrovesk/kicad/board";
import { boxOf, pointInPolygon, type RuleArea } from "@gavrovesk/kicad/geometry";
import { type CopperItem, copperItems, entersPolygon } from "@gavrovesk/kicad/route";
import type { Advice } from "@gavrovesk/protocol/advice";
import { type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { PRINTED_ANTENNA } from "@gavrovesk/protocol/sim";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { armsOn } from "../../em/arms.js";
import type { CopperAntenna } from "../../em/printed.js";
import { type AntennaField, antennaFields, keptFree, RIM } from "../antennafields.js";
import type { LayoutFacts } from "../context.js";
import { type EdgeSide, insetsOf, OUTWARDS, SIDES } from "../floorplan/boxes.js";
import { clearPlaces, drawnKeepout, isDrilled, movedBox, type Printed, printedField, printedRoom } from "../slots.js";
import { isRouted } from "./reports.js";
import { lengthWhere } from "./routing/nets.js";
import { planesOf } from "./routing/planes.js";
import { copperByNet, padsByNet, partsOf } from "./survey.js";
import type { Verdicts } from "./verdicts.js";
import { figure, spot, tenths } from "./words.js";

/** How closely pours are looked for in an antenna, in mm. */
const STEP = 0.25;
/** How far from a printed antenna's pads its ground may begin, in mm: it resonates together with that. */
const GROUND_GAP = 1;
/**
 * How far past its pads' inner ends the line that feeds an antenna may reach, in mm: its end is
 * round, and wider than a pad.
 */
const LINE_END = 1;
/** So much more of its feed than leads out by the shortest way is told in an antenna's field, in mm. */
const RUNS_ON = 5;
/**
 * A box without size: with it, clearPlaces gives single points to probe instead of places for a
 * part.
 */
const POINT = boxOf([[0, 0]]);

/**
 * Judges one antenna, which must be on the board. A printed one without a keepout of its own goes
 * its own way; for others, at most one of the findings further down is told, the open layers
 * before what lies inside.
 */
export function antennaKeepouts(
  out: Verdicts,
  facts: LayoutFacts,
  board: BoardFile,
  ref: string,
  areas: readonly RuleArea[],
) {
  // Stands apart from the rest and comes first, since all branches below may return.
  feedInside(out, board, ref);
  // The areas of the antenna's own footprint that bar tracks or vias. One that bars pours alone
  // doesn't make a keepout here.
  const keepouts = areas.filter((area) => area.ref === ref && (area.no.tracks || area.no.vias));
  // Looked for only where the footprint has no keepout, so a printed antenna that draws one is
  // judged like the others.
  const printed = keepouts.length === 0 && printedRoom(board, partsOf(board).get(ref)!);
  if (printed) {
    antennaGround(out, board, ref, printed, areas);
    return printedAntenna(out, facts, board, { ref, ...printed }, areas);
  }
  const own = partsOf(board).get(ref)!.pads;
  // Fields that somebody drew or that lie inside the antenna. One may go by the part's reference
  // or, where the part has a single pad, by that pad's net.
  const fields = antennaFields(board).filter(
    ({ antenna, isDrawn, isInner }) =>
      (isDrawn || isInner) && (antenna === ref || (own.length === 1 && antenna === own[0]!.net)),
  );
  // A via lies in a keepout whatever its layers are; a track does if its layer is among those that
  // keptFree gives, and these may be more than the area names.
  const isKeptOut = (item: CopperItem) =>
    keepouts.some((area) => {
      const isBarred =
        item.kind === "via" ? area.no.vias : area.no.tracks && keptFree(board, area).includes(item.layers[0]!);
      return isBarred && entersPolygon(item, area.points);
    });
  // A rule area lets tracks pass for the feed's sake.
  const isForeign = (item: CopperItem, { polygon, layers, own }: AntennaField) =>
    (item.kind === "via" || layers.includes(item.layers[0]!)) &&
    !own.has(item.net ?? "") &&
    entersPolygon(item, polygon);
  // The footprint's keepouts hold for copper of any net, while the fields let the antenna's own
  // nets pass.
  const inside = copperItems(board).filter((item) => isKeptOut(item) || fields.some((field) => isForeign(item, field)));
  const isDrawn = keepouts.length > 0 || fields.some((field) => field.isDrawn);
  // Areas are found again by the identity of their points, not by their values, so antennaFields
  // has to hand on the very same array: a copy would match nothing.
  const round = areas.filter((area) => fields.some(({ isDrawn, polygon }) => isDrawn && polygon === area.points));
  // Keepouts that don't reach all the layers they should, with those layers and the pours found
  // there. One area may come from both lists, hence unique.
  const half = unique([...keepouts, ...round]).flatMap((area) => {
    const open = openLayers(board, area, areas);
    return open.layers.length + open.pours.length > 0 ? { area, ...open } : [];
  });
  const pours = half.flatMap((each) => each.pours);
  // Open layers alone are told just when nothing else is inside; with tracks or vias there, the
  // hit at the end goes first. A pour is told in any case.
  if (pours.length > 0 || (half.length > 0 && inside.length === 0)) {
    // An area with a pour in it goes before one that is merely open, so that text and call speak
    // of the area where copper is.
    const { area, layers } = half.find((each) => each.pours.length > 0) ?? half[0]!;
    const drawn = `${ref}'s antenna keepout is drawn on ${expandLayers(area.layers).join(" and ")} only, and`;
    // Draws the same outline again under an id made from the reference, and keeps what the area
    // lets pass, such as the tracks of a feed.
    const call = `pcb_edit keepout {id: "${ref.toLowerCase()}_keepout", ${polygonOf(area)}${barredBy(area)}}`;
    // No pour is there yet, so this is a warning about what the next fill may do. With pours, the
    // severity isn't lowered.
    if (pours.length === 0) {
      const text = `${drawn} leaves ${layers.join(" and ")} open to pours.`;
      out.hit("LW-305", ref, text, { names: ["layers"], severity: "warning", call, at: centreOf(area.box) });
      return;
    }
    const found = [...pours.map(({ text }) => text), ...(inside.length > 0 ? [counted(inside)] : [])];
    out.hit("LW-305", ref, `${drawn} has in it ${firstFew(found, 4, ", ")}.`, {
      names: unique([...pours, ...inside].map(({ net }) => net || "no net")),
      call,
      at: pours[0]!.at,
    });
    return;
  }
  // If something is drawn and nothing lies in it, this returns without a word, which counts as
  // passed. If nothing is drawn, either a pour under a chip makes the hit or the rule is skipped.
  if (inside.length === 0) {
    // What has drilled pads stands off the board, or its wire does.
    const isChip = !own.some(isDrilled);
    if (!isDrawn && !(isChip && tellPouredUnder(out, board, ref, fields)))
      out.skip(
        "LW-305",
        `${ref}'s footprint draws no keepout, and the board has no rule area round it that keeps vias and pours out.`,
      );
    return;
  }
  const nets = unique(inside.map(({ net }) => net || "no net"));
  // Decides the wording: a keepout "holds" copper if some of it lies in a drawn area; otherwise
  // the antenna merely "stands over" it.
  const isKept = inside.some((item) => isKeptOut(item) || fields.some((one) => one.isDrawn && isForeign(item, one)));
  const where = isKept ? `${ref}'s antenna keepout holds` : `${ref}, an antenna, stands over`;
  out.hit("LW-305", ref, `${where} ${counted(inside)} (${firstFew(nets, 4, ", ")}).`, {
    names: nets,
    at: inside[0]!.points[0],
  });
}

/** Tells where an antenna's feed runs on in the antenna's field, though it could soon leave that. */
function feedInside(out: Verdicts, board: BoardFile, ref: string) {
  // ICs are left out, and so are inner fields: what counts is the free room round an antenna that
  // is a part of its own.
  const fields = isIc(ref) ? [] : antennaFields(board).filter(({ antenna, isInner }) => antenna === ref && !isInner);
  if (fields.length === 0) return;
  // Tracks that are arms of the antenna itself are passed over below, as they belong in the field.
  const arms = armsOn(board);
  const runs = fields.flatMap(({ polygon, layers, own }) => {
    const isInside = (at: Point) => pointInPolygon(at, polygon);
    // The distance to the nearest side of the field. For the first corner, at(-1) gives the last
    // one, which closes the outline.
    const toRim = (at: Point) => Math.min(...polygon.map((a, i) => segmentDistance(at, a, polygon.at(i - 1)!)));
    return [...own].flatMap((net) => {
      // Ground may be among the antenna's own nets, but it is no feed.
      if (isGround(net)) return [];
      const tracks = (copperByNet(board).get(net) ?? []).filter(
        ({ kind, uuid, layers: [layer] }) => kind !== "via" && layers.includes(layer!) && !arms.has(uuid),
      );
      // A track of n points gives n - 1 straight pieces; `i` counts from the second point, so
      // points[i] is the one before b.
      const pieces = tracks.flatMap(({ points }) =>
        points.slice(1).map((b, i) => ({ a: points[i]!, b, length: distance(points[i]!, b) })),
      );
      const length = sum(pieces.map((piece) => lengthWhere(piece, isInside)));
      // Each pad in the field has a right to its shortest way out, so these ways are taken off the
      // length together.
      const pads = (padsByNet(board).get(net) ?? []).filter(({ at }) => isInside(at));
      // For the marker: where the first piece with an end in the field begins. A piece that merely
      // crosses the field gives none, so the place may be missing.
      const at = pieces.find(({ a, b }) => isInside(a) || isInside(b))?.a;
      // `more` is what could be saved. With a pad 2 mm from the rim, 8 mm of track inside leaves 6
      // and is told; 6 mm leaves 4, which is under RUNS_ON.
      return { net, length, at, more: length - sum(pads.map((pad) => toRim(pad.at))) };
    });
  });
  const worst = greatest(runs, ({ more }) => more);
  // There is no worst run if all the nets are ground.
  if (!worst || worst.more < RUNS_ON) return;
  const { net, length, at } = worst;
  out.hit(
    "LW-305",
    ref,
    `${net} runs ${tenths(length)} through the free room of ${ref}, where it is part of the antenna. Lead it out by the shortest way, and on over ground.`,
    {
      ...{ about: "feed", severity: "warning", names: [net], at: at ?? null },
      call: `pcb_edit with remove_copper {net: "${net}"}, route_step {nets: ["${net}"]}, in this order`,
    },
  );
}

/** Some chip antennas are made to stand over ground, so how much room one needs only its maker's drawing tells. */
function tellPouredUnder(out: Verdicts, board: BoardFile, ref: string, fields: readonly AntennaField[]): boolean {
  // Pours of any net count, as each of them covers the antenna, not just ground.
  const planeOn = planesOf(board, () => true);
  const pours = fields.flatMap(({ polygon, layers }) => {
    // The points fill the box round the field, whose corners may lie outside the polygon itself.
    const spots = [...clearPlaces(POINT, boxOf(polygon), STEP, [])];
    return layers.flatMap((layer) => {
      const plane = planeOn(layer);
      const held = spots.filter((spot) => plane?.holds(spot));
      // More than half of the points must be covered, so a pour that just reaches into the field
      // isn't told: of 40 points, 21 are enough and 20 are not. The first covered one names the
      // net.
      return held.length > spots.length / 2 ? { layer, net: plane!.netAt(held[0]!)!, at: held[0]! } : [];
    });
  });
  // False tells the caller that nothing was reported, so that it skips the rule instead.
  if (!pours[0]) return false;
  const nets = unique(pours.map(({ net }) => net));
  const on = unique(pours.map(({ layer }) => layer));
  const text =
    `${ref}, an antenna, has ${firstFew(nets, 4, ", ")} poured under it on ${firstFew(on, 4, ", ")}: ` +
    "that silences it. Draw a rule area round it as its maker's drawing shows, or waive this where that has ground there.";
  // All copper layers are named for the rule area. Its points are left open in the call, as the
  // maker's drawing has to give them.
  const layers = copperLayers(board.layers.copper).map((layer) => `"${layer}"`);
  out.hit("LW-305", ref, text, {
    names: nets,
    call: `pcb_edit rule_area {layers: [${layers.join(", ")}], rules: {tracks: "allowed", pads: "allowed"}, points}`,
    at: pours[0].at,
  });
  return true;
}

/**
 * The layers that an antenna's keepout holds for and no area names, as KiCad leaves those that
 * it adds, and the pours there.
 */
function openLayers(board: BoardFile, area: RuleArea, areas: readonly RuleArea[]) {
  // An area that lets pours in has no open layers to tell. Otherwise these are the layers to be
  // kept free that the area doesn't name.
  const left = area.no.pour ? keptFree(board, area).filter((layer) => !expandLayers(area.layers).includes(layer)) : [];
  if (left.length === 0) return { layers: [], pours: [] };
  // The box is drawn in by RIM, so that a pour which ends right at the area's edge isn't found in
  // it; then the points outside the polygon go.
  const spots = [...clearPlaces(POINT, grow(area.box, -RIM), STEP, [])].filter((at) => pointInPolygon(at, area.points));
  const planeOn = planesOf(board, () => true);
  const pours = left.flatMap((layer) => {
    const plane = planeOn(layer);
    // One covered point on a layer is enough here, as the area was drawn to keep all pours out.
    const at = spots.find((spot) => plane?.holds(spot));
    // A pour may have no net; the text then speaks of "a pour".
    const net = at && plane!.netAt(at);
    return at ? { at, net, text: `${net || "a"}${net ? "'s" : ""} pour on ${layer}` } : [];
  });
  // A layer isn't open if other areas on it bar pours at all the points. Pours found above are
  // told all the same, since they are there.
  const layers = left.filter((layer) => spots.some((spot) => !isBarred(onLayer(areas, layer), spot)));
  return { layers, pours };
}

/** What no keepout settles. Whether an antenna is solved isn't known here. */
export function antennaResonance(
  out: Verdicts,
  facts: LayoutFacts,
  board: BoardFile,
  antennas: readonly CopperAntenna[],
) {
  // Makes a fact and no hit. Before the tracks are drawn there is still time to make room for a
  // matching network; after that, the solved result has to tell.
  const how = isRouted(facts, board)
    ? "em_result does, once em_run has solved it"
    : "solve it before you lay out the board round it, with places for a matching network at its feed (em_run, then em_match)";
  for (const { name } of antennas)
    out.fact(`Antenna ${name}`, `no layout rule tells how it resonates on this board; ${how}`);
}

const counted = (items: readonly CopperItem[]) => plural(items.length, "track or via", "tracks and vias");

/**
 * Whether ground, where it is poured, begins along the side that an antenna is fed from, unless somebody keeps it away.
 */
function antennaGround(
  out: Verdicts,
  board: BoardFile,
  ref: string,
  { room, fed }: Printed,
  areas: readonly RuleArea[],
) {
  // Ground alone counts here, since the antenna works against it; a pour of another net doesn't
  // help.
  const planeOn = planesOf(board, isGround);
  const planes = copperLayers(board.layers.copper).flatMap((layer) => planeOn(layer) ?? []);
  const [side, ...others] = fed;
  // Nothing is said while no ground is poured, or where the antenna isn't fed from exactly one
  // side, as there is no single edge then for ground to begin along.
  if (planes.length === 0 || !side || others.length > 0) return;
  const [x, y] = OUTWARDS[side];
  // The room is moved outwards by GROUND_GAP, which puts a strip of 1 mm beyond the side that is
  // fed.
  const beyond = movedBox(room, [x * GROUND_GAP, y * GROUND_GAP]);
  // Of the moved box the outermost points are kept, more than 0.75 mm past that side (0.25 - 1 =
  // -0.75). Those where an area bars pours are dropped, as somebody wants no ground there.
  const along = [...clearPlaces(POINT, beyond, STEP, [])].filter(
    (spot) => insetsOf(boxOf([spot]), room)[side] < STEP - GROUND_GAP && !isBarred(areas, spot),
  );
  const grounded = along.filter((spot) => planes.some((plane) => plane.holds(spot)));
  // Half of the points with ground on some layer are enough: 20 of 40 pass, 19 don't. If no points
  // are left, this returns too.
  if (grounded.length >= along.length / 2) return;
  const text = `${ref} has no ground within ${GROUND_GAP} mm of its pads along most of its length; pour ground up to them.`;
  out.hit("LW-305", ref, text, { about: "ground", severity: "warning", at: centreOf(room) });
}

/** An antenna that is drawn in copper, by a footprint that keeps no other copper away from it. */
function printedAntenna(
  out: Verdicts,
  facts: LayoutFacts,
  board: BoardFile,
  { ref, ...printed }: Printed & { ref: string },
  areas: readonly RuleArea[],
) {
  const { room, fed } = printed;
  const keepout = drawnKeepout(board, printed);
  // The field must exist: this is called once printedRoom has found the antenna. It is drawn in by
  // RIM, so that copper which just touches its edge isn't counted.
  const within = grow(printedField(board, partsOf(board).get(ref)!)!, -RIM);
  const spots = [...clearPlaces(POINT, within, STEP, [])];
  const planes = planesOf(board, () => true);
  const pours = copperLayers(board.layers.copper).flatMap((layer) => {
    const plane = planes(layer);
    // One covered point is enough to tell a pour on that layer; its place also serves as the
    // marker of the hit.
    const at = spots.find((spot) => plane?.holds(spot));
    const net = at && plane!.netAt(at)!;
    return at ? { at, net, text: `${net}'s pour on ${layer}` } : [];
  });
  // The nets that may cross the field, such as the feed. Ground isn't among them, though the
  // antenna may have a pad on it: its tracks and vias do count.
  const own = partsOf(board)
    .get(ref)!
    .pads.flatMap(({ net }) => (net && !isGround(net) ? net : []));
  const crossing = copperItems(board)
    .filter(({ net }) => !own.includes(net ?? ""))
    .filter((item) => entersPolygon(item, boxCorners(within)));
  const found = [...pours.map(({ text }) => text), ...(crossing.length > 0 ? [counted(crossing)] : [])];
  const barred = spots.filter((spot) => isBarred(areas, spot));
  // Rule areas that cover more than half of the points are taken for one round this antenna; less
  // is a neighbour's that reaches in.
  const isRound = barred.length > spots.length / 2;
  // KiCad leaves those that it adds out of a rule area.
  const open = copperLayers(board.layers.copper).filter(
    (layer) => isRound && barred.some((spot) => !isBarred(onLayer(areas, layer), spot)),
  );
  // Nothing is wrong yet, so silence depends on the moment: on a routed board, or where all points
  // are barred, there is nothing to add. Before routing, the missing keepout is told, while it is
  // still easy to draw.
  if (found.length + open.length === 0 && (isRouted(facts, board) || barred.length === spots.length)) return;

  const inside = found.length > 0 && `has ${firstFew(found, 4, ", ")} in or beside its copper`;
  // The order matters: layers that an area leaves out, then copper inside a complete area, then an
  // area that is too small, and last no area at all. Each case relies on those before it having
  // failed.
  const advice = (): Advice => {
    if (open.length > 0)
      return {
        text: `${ref} ${inside || "lies partly open"}: the rule area round it is not on ${open.join(" and ")}; draw one on every layer.`,
        call: keepoutOps(ref, keepout, fed),
      };
    // `inside` holds text here: with all points barred and no open layer, an empty find has
    // returned above. Copper in spite of a complete area means a fill that is out of date, or
    // tracks and vias to move.
    if (barred.length === spots.length)
      return {
        text: `${ref} ${inside}, within the rule area round it; refill the zones, and lead tracks and vias past it.`,
      };
    if (isRound)
      return {
        text: `${ref} ${inside || "lies partly open"}, past the rule area round it; extend that from ${spot([keepout.x1, keepout.y1])} to ${spot([keepout.x2, keepout.y2])}.`,
      };
    const text = `${ref}'s footprint draws no keepout${inside ? `, and ${ref} ${inside}` : " for its copper"}; draw one.`;
    const call = keepoutOps(ref, keepout, fed);
    // On a board that isn't routed, the advice goes on to the general one for printed antennas; on
    // a routed one, it stays with the keepout.
    return isRouted(facts, board)
      ? { text, call }
      : { text: `${text} ${PRINTED_ANTENNA.text}`, call: `${call}; then ${PRINTED_ANTENNA.call}` };
  };
  const { text, call } = advice();
  const nets = unique([...pours, ...crossing].map(({ net }) => net || "no net"));
  // A hit needs a name even if no copper was found, hence "keepout". The marker goes to a pour,
  // then to a track or via, then to the middle of the antenna.
  out.hit("LW-305", ref, text, {
    names: nets.length > 0 ? nets : ["keepout"],
    severity: "warning",
    call,
    at: pours[0]?.at ?? crossing[0]?.points[0] ?? centreOf(room),
  });
}

/**
 * Looks at areas that bar pours and at no layers; callers that ask about one layer pass the areas
 * through onLayer first.
 */
const isBarred = (areas: readonly RuleArea[], spot: Point): boolean =>
  areas.some(({ no, points }) => no.pour && pointInPolygon(spot, points));

/**
 * Layers are expanded before the test, since an area may name a group of them by one pattern.
 */
const onLayer = (areas: readonly RuleArea[], layer: string): RuleArea[] =>
  areas.filter(({ layers }) => expandLayers(layers).includes(layer));

/**
 * Takes the corner with the smaller coordinates and the size: from (1, 2) to (5, 4) gives at [1,
 * 2] and size [4, 2].
 */
const rectOf = ({ x1, y1, x2, y2 }: Box): string =>
  `rect: {at: [${figure(x1)}, ${figure(y1)}], size: [${figure(x2 - x1)}, ${figure(y2 - y1)}]}`;

const polygonOf = ({ points }: RuleArea): string =>
  `polygon: [${points.map(([x, y]) => `[${figure(x)}, ${figure(y)}]`).join(", ")}]`;

/** What a keepout bars, where that is less than usual: an antenna's feed may have to pass. */
function barredBy({ no }: RuleArea): string {
  // If all three are barred, nothing is added, as that is what a keepout does by itself. If tracks
  // may pass, the text is ", no: {vias: true, pour: true}".
  const barred = (["tracks", "vias", "pour"] as const).flatMap((what) => (no[what] ? `${what}: true` : []));
  return barred.length < 3 ? `, no: {${barred.join(", ")}}` : "";
}

/** No pour up to the pads' inner ends; no tracks but where the line that feeds the antenna ends. */
function keepoutOps(ref: string, keepout: Box, fed: readonly EdgeSide[]): string {
  const id = ref.toLowerCase();
  const pours = `pcb_edit keepout {id: "${id}_keepout", ${rectOf(keepout)}, no: {vias: true, pour: true}}`;
  const [side, ...others] = fed;
  // Without a single side that is fed, it isn't known where the line comes in, so tracks aren't
  // barred at all.
  if (!side || others.length > 0) return pours;
  // Moves the edge on the side that is fed inwards by LINE_END: x1 of 10 becomes 11 on the left,
  // x2 of 20 becomes 19 on the right. One part of the outward direction is zero, so the sum of
  // both is its sign.
  const beyondLine = {
    ...keepout,
    [SIDES[side]]: keepout[SIDES[side]] - (OUTWARDS[side][0] + OUTWARDS[side][1]) * LINE_END,
  };
  // Two areas, as tracks need a smaller one: a single area would either bar the end of the feeding
  // line or let tracks pass through the whole antenna.
  return `${pours} and keepout {id: "${id}_tracks", ${rectOf(beyondLine)}, no: {tracks: true}}`;
}
