// Checks the operations of a `pcb_edit` call field by field, before anything looks at the board. The first fault refuses
// the whole call with a sentence that an agent can mend it by; the order of the tests decides which sentence that is.

import { EditError } from "@gavrovesk/kicad/errors";
import { isRecord } from "@gavrovesk/protocol/json";
import { sameTemplate } from "@gavrovesk/tline/fab/template";
import { EDGE_SIDES } from "../../layout/edges.js";
import type { PcbOp } from "../types.js";
import { FAB_STACKUPS, type FabStackups, type StackupMaker } from "./stackup.js";
import type { HoleSize } from "./types.js";

const PLACING_FIELDS = ["ref", "tracks", "reason"];

/** The fields that each kind takes. */
const FIELDS: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries({
    sync: [],
    netclasses: ["classes"],
    stackup: ["count", "template", "onRemoved", "fab"],
    outline: ["polygon", "shape", "size", "origin", "radius"],
    mounting_hole: ["at", "size", "ref"],
    keepout: ["id", "circle", "rect", "polygon", "layers", "no"],
    rule_area: ["layers", "name", "rules", "points", "around", "under"],
    rule_area_delete: ["area"],
    lock: ["refs"],
    place: ["at", "rotation", "side", ...PLACING_FIELDS],
    move: ["by", ...PLACING_FIELDS],
    rotate: ["angle", "any", ...PLACING_FIELDS],
    flip: PLACING_FIELDS,
    edge: ["edge", "along", "inset", "rotation", ...PLACING_FIELDS],
    place_near: ["anchor", "gap", "side", ...PLACING_FIELDS],
    replicate_copper: ["from", "to"],
    route_step: ["step", "nets", "layers", "viaBudget"],
    place_block: ["region", "tracks"],
    replicate: ["from", "to", "tracks"],
    align: ["refs", "axis", "to", "tracks"],
    distribute: ["refs", "axis", "pitch", "tracks"],
    zone: ["net", "layers", "outline", "name", "priority", "clearance", "minWidth", "connect", "thermal", "group"],
    zone_edit: ["zone", "cut", "set", "group"],
    zone_delete: ["zone", "group"],
    track: ["net", "path", "layer", "points", "from", "to", "width", "any", "group"],
    pair: ["nets", "layer", "center", "centre", "from", "to", "width", "gap", "group"],
    connect: ["net", "from", "to", "layer", "through", "corridor", "width", "group"],
    via: ["net", "at", "near", "within", "stub", "size", "group"],
    stitch: ["net", "along", "area", "pitch", "size", "group"],
    extend: ["net", "end", "by", "group"],
    remove_copper: ["net", "group", "between", "near", "at", "r", "box"],
    cleanup: ["net", "group"],
  }),
);

/** The operations on copper: they belong to the routing work in hand. */
export const COPPER_OPS: ReadonlySet<string> = new Set([
  "zone",
  "zone_edit",
  "zone_delete",
  "track",
  "pair",
  "connect",
  "via",
  "stitch",
  "remove_copper",
  "cleanup",
  "extend",
]);

/** The operations that put one part somewhere. `place_in` comes only from the placement of a block. */
export const PLACING: ReadonlySet<string> = new Set([
  "place",
  "move",
  "rotate",
  "flip",
  "edge",
  "place_near",
  "place_in",
]);

export const HOLE_SIZES: readonly HoleSize[] = ["M2", "M2.5", "M3", "M4"];

/** How many nets a routing step may have. */
const STEP_NETS = 16;

/** `fab` is the board's maker, whose stackup templates `stackup` may name. Throws `EditError`. */
export function parsePcbOps(
  raw: readonly unknown[],
  fab?: StackupMaker,
  stackups: FabStackups = FAB_STACKUPS,
): PcbOp[] {
  return raw.map((item, i) => {
    const asked: Fields = isRecord(item) ? item : {};
    const { op } = asked;
    const label = `op ${i + 1} (${op})`;
    const need: Need = (ok, what) => {
      if (!ok) throw new EditError(`${label}: ${what}.`);
    };
    const fields = typeof op === "string" ? FIELDS.get(op) : undefined;
    if (typeof op !== "string" || fields === undefined) throw new EditError(`${label}: is not a pcb_edit operation.`);
    const unknown = Object.keys(asked).find((name) => name !== "op" && !fields.includes(name));
    need(unknown === undefined, `unknown field ${unknown}. Fields: ${fields.join(", ") || "none"}`);

    if (PLACING.has(op)) checkPlacing(asked, need);
    if (COPPER_OPS.has(op)) need(optional(asked.group, isText(40)), "group names a net group or a routing step (RS-n)");
    const settled = { ...asked, ...CHECKS.get(op)?.(asked, need, { fab, stackups }) };
    return { ...Object.fromEntries(Object.entries(settled).filter(([, value]) => value !== undefined)), op };
  });
}

type Fields = Readonly<Record<string, unknown>>;
type Need = (ok: boolean, what: string) => void;
interface Context {
  fab: StackupMaker | undefined;
  stackups: FabStackups;
}
/** Answers the fields that the operation gets instead of those asked; undefined drops one. */
type Check = (asked: Fields, need: Need, context: Context) => Fields | undefined;

// Values

const isNum = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);
const above =
  (least: number, most = Number.POSITIVE_INFINITY) =>
  (value: unknown) =>
    isNum(value) && value > least && value <= most;
const within =
  (least: number, most = Number.POSITIVE_INFINITY) =>
  (value: unknown) =>
    isNum(value) && value >= least && value <= most;
const isText =
  (most: number, least = 0) =>
  (value: unknown): value is string =>
    typeof value === "string" && value.length >= least && value.length <= most;
const matches = (pattern: RegExp) => (value: unknown) => typeof value === "string" && pattern.test(value);
const oneOf =
  (...values: unknown[]) =>
  (value: unknown) =>
    values.includes(value);
const isList =
  (of: (value: unknown) => boolean, least = 0, most = Number.POSITIVE_INFINITY) =>
  (value: unknown): value is readonly unknown[] =>
    Array.isArray(value) && value.length >= least && value.length <= most && value.every(of);

const isPt = isList(isNum, 2, 2);
const isPts = (least: number, most = 400) => isList(isPt, least, most);
const isRef = matches(/^[^\s"()]{1,40}$/);
const isPad = (value: unknown) => isText(60)(value) && /^[^\s"()]+\.[^.\s"()]+$/.test(value);
const isNet = isText(200, 1);
const isLayer = matches(/^(?:F|B|In\d+)\.Cu$/);
const isBlock = matches(/^[a-z][a-z0-9_]{0,39}$/);
const isVia = (value: unknown) =>
  isRecord(value) && isNum(value.size) && isNum(value.drill) && value.size > value.drill;
const isRect = (value: unknown) => isRecord(value) && isPt(value.at) && isPt(value.size);
const isShape = (value: unknown) =>
  isRecord(value) && (value.rect !== undefined ? isRect(value.rect) : isPts(3)(value.polygon));
/** A record that has only these keys, each with a value of this kind. */
const hasOnly = (keys: readonly string[], of: (value: unknown) => boolean) => (value: unknown) =>
  isRecord(value) && Object.entries(value).every(([key, held]) => keys.includes(key) && of(held));

const optional = (value: unknown, is: (value: unknown) => boolean) => value === undefined || is(value);
const count = (...given: boolean[]) => given.filter(Boolean).length;
const isGiven = (value: unknown) => value !== undefined;

// Fields that several kinds share

const checkTracks = ({ tracks }: Fields, need: Need) =>
  need(
    optional(tracks, oneOf("refuse", "remove", "leave")),
    "tracks is 'remove' (clears the copper on the part's pads, then moves it) or 'leave' (moves it and reports the open ends)",
  );

function checkPlacing(asked: Fields, need: Need): void {
  checkTracks(asked, need);
  need(optional(asked.reason, isText(500)), "reason is a sentence");
  need(isRef(asked.ref), "ref is a footprint’s reference, as the board names it (J6, +3.3V)");
}

const checkWidth = ({ width }: Fields, need: Need) => need(optional(width, above(0, 20)), "width is mm");

function checkArranging(asked: Fields, need: Need): void {
  need(isList(isRef, 2, 200)(asked.refs), "refs lists 2 to 200 references");
  need(oneOf("x", "y")(asked.axis), "axis is 'x' (a column) or 'y' (a row)");
  checkTracks(asked, need);
}

// The rules of each kind, in the order in which they speak

const CHECKS: ReadonlyMap<string, Check> = new Map(
  Object.entries({
    netclasses({ classes }, need) {
      need(optional(classes, isList(isText(Number.POSITIVE_INFINITY))), "classes lists class row ids");
    },

    stackup(asked, need, { fab, stackups }) {
      const { count, onRemoved } = asked;
      need(oneOf(2, 4, 6)(count), "count is 2, 4 or 6 copper layers");
      const template = stackupTemplate(asked, need, fab, stackups);
      need(
        optional(onRemoved, (value) => value === "delete" || (isRecord(value) && typeof value.move === "string")),
        'onRemoved is {move: "<copper layer>"} or "delete"',
      );
      return { template, fab: fab?.id };
    },

    outline({ polygon, shape, size, origin, radius }, need) {
      if (polygon !== undefined) {
        need(isPts(3, 200)(polygon), "polygon lists 3 to 200 points [x, y] (mm)");
        return { shape: undefined, size: undefined, origin: undefined, radius: undefined };
      }
      need(oneOf("rect", "rounded")(shape), "shape is 'rect' or 'rounded' (or give polygon)");
      need(isPt(size) && size.every(above(0)), "size is [width, height] in mm");
      need(optional(origin, isPt), "origin is the top left corner [x, y]");
      need(shape !== "rounded" || isNum(radius), "a rounded outline needs radius (mm)");
      return { origin: origin ?? [100, 100], radius: isNum(radius) ? radius : undefined };
    },

    mounting_hole({ at, size, ref }, need) {
      need(isPt(at), "at is the hole center [x, y] (mm)");
      need(oneOf(...HOLE_SIZES)(size), `size is ${HOLE_SIZES.join(", ")}`);
      need(optional(ref, isRef), "ref is a reference (H1)");
    },

    keepout({ id, circle, rect, polygon, layers, no }, need) {
      need(matches(/^[\w.-]{1,40}$/)(id), "id names the keepout (letters, digits, _ - .)");
      const [round, square] = [circle, rect].map((shape) => shape !== undefined && shape !== null && shape !== false);
      need(count(round!, square!, isGiven(polygon)) === 1, "give one of circle {at, r}, rect {at, size} and polygon");
      if (round) need(isRecord(circle) && isPt(circle.at) && above(0)(circle.r), "circle is {at: [x, y], r} (mm)");
      if (square) need(isRect(rect), "rect is {at: top left [x, y], size: [w, h]} (mm)");
      need(optional(polygon, isPts(3, Number.POSITIVE_INFINITY)), "polygon lists 3 or more points");
      need(optional(layers, isList(matches(/\.Cu$/))), "layers are copper layers (F.Cu, In1.Cu…)");
      const bars = ["tracks", "vias", "pads", "pour", "footprints"];
      need(
        optional(no, hasOnly(bars, oneOf(true, false))),
        "no is {tracks, vias, pads, pour, footprints} (true: not allowed)",
      );
      return { circle: round ? circle : undefined, rect: square ? rect : undefined };
    },

    rule_area({ layers, name, rules, points, around, under }, need) {
      need(
        count(...[points, around, under].map(isGiven)) === 1,
        'give the polygon one way: points [[x, y], …] (board mm), around {ref, margin?} (a footprint’s courtyard) or under {pad: "J1.1", margin?, layers?} (the pad’s rectangle)',
      );
      need(optional(points, isPts(3, 200)), "points lists 3 to 200 points [x, y] (mm)");
      const margin = (value: unknown) => optional(value, within(0));
      need(
        optional(around, (value) => isRecord(value) && isRef(value.ref) && margin(value.margin)),
        'around is {ref: "ANT1", margin?: mm}',
      );
      const isPadIn = matches(/^[^\s".]+\.[^\s"]+$/);
      need(
        optional(under, (value) => isRecord(value) && isPadIn(value.pad) && margin(value.margin)),
        'under is {pad: "J1.1", margin?: mm, layers?: […]}',
      );
      const own = isRecord(under) ? under.layers : undefined;
      need(optional(own, isList(isLayer)), "under.layers are copper layers");
      need(optional(layers, isList(isLayer, 1)), "layers lists copper layers (F.Cu, In1.Cu…)");
      need(isGiven(layers) || isGiven(own), "layers names the copper layers the area covers");
      need(optional(name, isName), "name names the area (letters, digits, _ - . +)");
      const ruled = ["tracks", "vias", "pads", "copperpour", "footprints"];
      need(
        optional(rules, hasOnly(ruled, oneOf("allowed", "not_allowed"))),
        "rules is {tracks, vias, pads, copperpour, footprints} each 'allowed' or 'not_allowed'",
      );
    },

    rule_area_delete({ area }, need) {
      need(isSomeText(area), "area is the rule area’s uuid or name");
    },

    lock({ refs }, need) {
      need(isList(isRef, 1, 200)(refs), "refs lists 1 to 200 references");
    },

    place({ at, rotation, side }, need) {
      need(optional(at, isPt), "at is [x, y] (mm)");
      need(optional(rotation, isNum), "rotation is degrees");
      need(optional(side, oneOf("front", "back")), "side is 'front' or 'back'");
      need([at, rotation, side].some(isGiven), "give at, rotation or side");
    },

    move({ by }, need) {
      need(isPt(by), "by is [dx, dy] (mm)");
    },

    rotate({ angle, any }, need) {
      need(isNum(angle), "angle is the part’s angle in degrees");
      need(any === true || Number(angle) % 90 === 0, "angle is a multiple of 90 unless any: true");
    },

    edge({ edge, along, inset, rotation }, need) {
      need(oneOf(...EDGE_SIDES)(edge), `edge is ${EDGE_SIDES.join(", ")}`);
      need(
        isNum(along),
        "along is mm from the edge’s start (top and bottom from the left, left and right from the top)",
      );
      need(isNum(inset), "inset is the courtyard’s distance from the edge (mm; negative overhangs)");
      need(optional(rotation, isNum), "rotation is degrees");
    },

    place_near({ anchor, gap, side }, need) {
      need(isPad(anchor), "anchor is the pin it serves, REF.PIN (U9.6)");
      need(optional(gap, within(0.2, 1)), "gap is 0.2 to 1.0 mm");
      need(optional(side, oneOf("n", "e", "s", "w", "auto")), "side is 'n', 'e', 's', 'w' or 'auto'");
    },

    replicate_copper({ from, to }, need) {
      need(isBlock(from), "from is the copy routed first, a block id (io1)");
      need(
        optional(to, isList(isBlock, 1, 16)),
        "to lists the copies to route, block ids (io2); left out, every other copy",
      );
    },

    route_step({ step, nets, layers, viaBudget }, need) {
      need(optional(step, matches(/^RS-\d+$/)), "step is a routing step id (RS-3); left out, the active step");
      need(optional(nets, isList(isNet, 1, STEP_NETS)), `nets lists 1 to ${STEP_NETS} nets`);
      need(step === undefined || nets === undefined, "give step or nets");
      need(
        optional(layers, (value) => isGiven(nets) && isList(isLayer)(value)),
        "layers lists copper layers, with nets",
      );
      need(
        optional(viaBudget, (value) => isGiven(nets) && within(0)(value)),
        "viaBudget is a number of vias, with nets",
      );
    },

    place_block(asked, need) {
      need(isBlock(asked.region), "region is a region id of the floorplan (layout_get section anchors)");
      checkTracks(asked, need);
    },

    replicate(asked, need) {
      need(isBlock(asked.from), "from is the copy placed first, a block id (io1)");
      need(
        optional(asked.to, isList(isBlock, 1, 16)),
        "to lists the copies to place, block ids (io2, io3); left out, every other copy",
      );
      checkTracks(asked, need);
    },

    align(asked, need) {
      checkArranging(asked, need);
      need(
        optional(asked.to, (to) => to === "first" || isNum(to)),
        "to is a coordinate (mm) or 'first'",
      );
    },

    distribute(asked, need) {
      checkArranging(asked, need);
      need(optional(asked.pitch, above(0)), "pitch is mm above 0");
    },

    zone({ net, layers, outline, name, priority, connect, clearance, minWidth, thermal }, need) {
      need(isNet(net), "net names the zone’s net");
      need(isList(isLayer, 1)(layers), "layers lists copper layers (In1.Cu, B.Cu…)");
      need(
        outline === "board" || isShape(outline),
        "outline is 'board' (the board outline; KiCad keeps the copper-edge clearance), {rect: {at, size}} or {polygon}",
      );
      need(isName(name), "name names the zone (letters, digits, _ - . +)");
      need(
        optional(priority, (value) => Number.isInteger(value) && within(0, 100)(value)),
        "priority is 0 to 100",
      );
      need(optional(connect, oneOf("thermal", "solid")), "connect is 'thermal' or 'solid'");
      need(optional(clearance, above(0)), "clearance is mm");
      need(optional(minWidth, above(0)), "minWidth is mm");
      need(
        optional(thermal, (value) => isRecord(value) && isNum(value.gap) && isNum(value.spoke)),
        "thermal is {gap, spoke} (mm)",
      );
    },

    zone_edit({ zone, cut, set }, need) {
      need(isSomeText(zone), NAMED_ZONE);
      need(optional(cut, isShape), "cut is {rect: {at, size}} or {polygon}, inside the zone");
      const settings = ["priority", "clearance", "minWidth", "connect", "thermal", "name"];
      need(
        optional(
          set,
          hasOnly(settings, () => true),
        ),
        "set changes priority, clearance, minWidth, connect, thermal or name",
      );
      need(isGiven(cut) || isGiven(set), "give cut or set");
    },

    zone_delete({ zone }, need) {
      need(isSomeText(zone), NAMED_ZONE);
    },

    track(asked, need) {
      const { net, layer, points, from, to } = asked;
      need(isNet(net), "net names the track’s net");
      const path = asked.path ?? (isGiven(layer) && isGiven(points) ? [{ layer, points }] : undefined);
      need(isList(() => true, 1, 33)(path), "path lists legs {layer, points} with {via: [x, y]} between them");
      const isLeg = (leg: unknown) =>
        isRecord(leg) && (isGiven(leg.via) ? isPt(leg.via) : isLayer(leg.layer) && isPts(1)(leg.points));
      need(isList(isLeg)(path), 'each leg is {layer: "F.Cu", points: [[x, y], …]} or {via: [x, y]}');
      need(optional(from, isPad), "from is a pad, REF.PIN (U9.3)");
      need(
        optional(to, (value) => value === "via" || value === "zone" || isPad(value)),
        "to is a pad (J6.3), 'via' or 'zone'",
      );
      checkWidth(asked, need);
      return { path, layer: undefined, points: undefined };
    },

    pair(asked, need) {
      const { nets, layer, from, to, gap } = asked;
      need(isList(isNet, 2, 2)(nets), "nets is [P, N]");
      need(isLayer(layer), "layer is a copper layer");
      const center = asked.center ?? asked.centre;
      need(isPts(2)(center), "center is the center line, two or more points");
      const isEnd = isList(isPad, 2, 2);
      need(optional(from, isEnd), "from is [P pad, N pad] (U9.4, U9.5)");
      need(optional(to, isEnd), "to is [P pad, N pad] (U9.4, U9.5)");
      checkWidth(asked, need);
      need(optional(gap, above(0)), "gap is mm");
      return { center, centre: undefined };
    },

    connect(asked, need) {
      const { net, from, to, layer, through, corridor } = asked;
      need(isNet(net), "net names the connection’s net");
      const isEnd = (end: unknown) => isPad(end) || (isRecord(end) && isPt(end.via));
      need(isEnd(from) && isEnd(to), "from and to are pads (U9.3) or vias you placed ({via: [x, y]})");
      need(optional(layer, isLayer), "layer is the one copper layer the connection is on");
      need(optional(through, isPts(1, 20)), "through lists guide points");
      need(optional(corridor, within(0.3, 5)), "corridor is 0.3 to 5 mm");
      checkWidth(asked, need);
    },

    via({ net, at, near, within: reach, size }, need) {
      need(isNet(net), "net names the via’s net");
      need(count(isGiven(at), isGiven(near)) === 1, "give at [x, y] or near (a pad, U9.6)");
      need(optional(at, isPt), "at is [x, y] (mm)");
      need(optional(near, isPad), "near is a pad, REF.PIN");
      need(optional(reach, above(0, 2)), "within is up to 2 mm");
      need(optional(size, isVia), "size is {size, drill} (mm)");
    },

    stitch({ net, along, area, pitch, size }, need) {
      need(isNet(net), "net names the ground net the vias are on");
      need(
        count(isGiven(along), isGiven(area)) === 1,
        "give along {net, offset, pitch} or area (a polygon) with pitch",
      );
      need(
        optional(
          along,
          (value) => isRecord(value) && isNet(value.net) && above(0)(value.offset) && above(0)(value.pitch),
        ),
        "along is {net, offset, pitch} (mm)",
      );
      need(
        optional(area, (value) => isPts(3)(value) && within(0.5)(pitch)),
        "area is a polygon and pitch at least 0.5 mm",
      );
      need(optional(size, isVia), "size is {size, drill} (mm)");
    },

    extend({ net, end, by }, need) {
      need(isNet(net), "net names the track’s net");
      need(optional(end, isPt), "end is the open end [x, y] (board mm); default the net’s one open end");
      need(
        within(-20, 20)(by) && by !== 0,
        "by is mm along the segment, not 0, at most 20 either way (negative: shorter)",
      );
    },

    remove_copper({ net, group, between, near, at, r, box }, need) {
      need([net, group, near, at, box].some(isGiven), "give net or group");
      need(optional(net, isNet), "net names a net");
      need(optional(between, isList(isPad, 2, 2)), "between is two pads [U9.3, J6.3]");
      need(optional(near, isRef), "near is a reference (U9)");
      need(
        optional(at, (value) => isPt(value) && above(0, 50)(r)),
        "at is [x, y] with r, a radius up to 50 mm",
      );
      need(r === undefined || isGiven(at), "r goes with at");
      need(
        optional(box, (value) => isList(isNum, 4, 4)(value) && isBox(value as number[])),
        "box is [x1, y1, x2, y2] (mm)",
      );
      need(count(...[between, near, at, box].map(isGiven)) <= 1, "give one of between, near, at and box");
      need(between === undefined || isGiven(net) || isGiven(group), "between needs net or group");
    },

    cleanup({ net, group }, need) {
      need(isGiven(net) || isGiven(group), "give net or group");
      need(optional(net, isNet), "net names a net");
    },
  } satisfies Record<string, Check>),
);

const NAMED_ZONE = "zone names the zone (its name or uuid)";
const isName = matches(/^[\w.+-]{1,40}$/);
const isSomeText = (value: unknown) => typeof value === "string" && value !== "";
const isBox = ([x1, y1, x2, y2]: number[]) => x1! < x2! && y1! < y2!;

/** The name of the template that a `stackup` writes; a board of two layers chooses its own by its thickness. */
function stackupTemplate(
  { count, template }: Fields,
  need: Need,
  fab: StackupMaker | undefined,
  stackups: FabStackups,
): string | undefined {
  const layers = count as number;
  if (template === undefined) {
    const standard = stackups.standard(fab, layers);
    need(standard !== undefined, `no ${layers}-layer stackup in Vesk’s data`);
    return layers > 2 ? standard!.name : undefined;
  }
  const offered = stackups.of(fab).filter((one) => one.layers === layers && one.plies !== null);
  need(
    offered.length > 0,
    `template: the fab publishes no ${layers}-layer stackups; leave template out for Vesk’s default`,
  );
  const found = typeof template === "string" ? offered.find((one) => sameTemplate(one, template)) : undefined;
  const names = offered.slice(0, 6).map(({ name }) => name);
  need(
    found !== undefined,
    `template is one of the fab’s ${layers}-layer stackups with its plies (${names.join(", ")}${offered.length > 6 ? "…" : ""})`,
  );
  return found!.name;
}
