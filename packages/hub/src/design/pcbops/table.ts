// The operations of `pcb_edit`, a row for each: what it works on, its fields and their checks, and its name for people.
// Whatever else has to know of an operation asks here.

import type { PcbStep } from "@gavrovesk/protocol/events";
import { isRecord } from "@gavrovesk/protocol/json";
import type { BoardOpName } from "@gavrovesk/protocol/progress";
import { onPart } from "@gavrovesk/protocol/recorded";
import { EDGE_SIDES } from "../../layout/edges.js";
import { askedTemplate, type FabStackups, type StackupMaker } from "./stackup.js";
import type { HoleSize, OpKind, OpsByKind, PcbOp } from "./types.js";
import {
  above,
  checkArranging,
  checkTracks,
  checkWidth,
  count,
  type Fields,
  hasOnly,
  isBlock,
  isBox,
  isGiven,
  isLayer,
  isList,
  isName,
  isNet,
  isNum,
  isPad,
  isPt,
  isPts,
  isRect,
  isRef,
  isShape,
  isSomeText,
  isText,
  isVia,
  matches,
  type Need,
  oneOf,
  optional,
  within,
} from "./values.js";

/** Made only by the placement of a block, so that no agent can ask for it. */
type OwnOp = "place_in";

type OpNamed<Name> = Extract<PcbOp, { op: Name }>;
/**
 * The fields of an operation apart from op, which a row need not list because parsePcbOps lets it
 * pass by itself.
 */
type FieldOf<Name> = Exclude<keyof OpNamed<Name> & string, "op">;

/**
 * Rows of the kinds part and parts must also say toBack, so one that leaves it out does not
 * compile. For the other kinds the intersection with unknown adds nothing.
 */
type Row<Name extends PcbOp["op"]> = Answers<Name> &
  (Name extends OpsByKind["part" | "parts"]["op"]
    ? {
        /** Whether it may bring a part to the board's back, by the fields that were asked for. */
        toBack(asked: Fields): boolean;
      }
    : unknown);

interface Answers<Name extends PcbOp["op"]> {
  /**
   * Runs through the kinds and keeps the one whose operations in OpsByKind include this name. A
   * row filed under another kind does not compile, which matters because checkFields picks the
   * shared checks by kind.
   */
  kind: { [Kind in OpKind]: Name extends OpsByKind[Kind]["op"] ? Kind : never }[OpKind];
  /** What an agent may give. */
  fields: Name extends OwnOp ? null : readonly FieldOf<Name>[];
  /**
   * The rules of its own fields, in the order in which they speak: the first that is broken refuses the call. Answers
   * the fields that the operation gets instead of those asked; undefined drops one.
   */
  check: Name extends OwnOp ? null : Check<FieldOf<Name>> | null;
  /** What the person reads on the card of a board step. */
  label(op: OpNamed<Name>): string;
}

/**
 * A check can name just the fields that the operation's type has, and gets each as unknown, since
 * the values come straight from the call. What it leaves out of its answer stays as it was asked.
 */
type Check<Field extends string> = (
  asked: { readonly [Name in Field]?: unknown },
  need: Need,
  makers: Makers,
) => { readonly [Name in Field]?: unknown } | undefined;

/** The board's maker, whose stackups may be named. */
export interface Makers {
  /**
   * Undefined where no maker is given; the stackup row then answers an undefined fab, and
   * parsePcbOps drops the field.
   */
  fab: StackupMaker | undefined;
  stackups: FabStackups;
}

const ofParts = ({ op, refs }: { op: string; refs: readonly string[] }) => `${op} ${refs.join(", ")}`;
/**
 * An empty net gives way to the group. With neither, the empty list vanishes in flat(), so the
 * label is the bare operation name without a blank after it.
 */
const ofNet = ({ op, net, group }: { op: string; net?: string; group?: string }) =>
  [op, net || group || []].flat().join(" ");
/**
 * Empty when no copies are named, otherwise with its own leading blank, so that a label can append
 * it directly: "replicate io1" or "replicate io1 to io2, io3".
 */
const copies = (to: readonly string[] | undefined) => (to ? ` to ${to.join(", ")}` : "");

/** The fields of all that move one part; `parsePcbOps` checks them. */
const PLACING = ["ref", "tracks", "reason"] as const;

/**
 * For rows with none of whose fields a part can be asked onto the back.
 */
const staysOnSide = () => false;

/**
 * Both the test of size and the sentence that refuses it are made from this list, so they cannot
 * drift apart.
 */
const HOLE_SIZES: readonly HoleSize[] = ["M2", "M2.5", "M3", "M4"];

/** How many nets a routing step may have. */
const STEP_NETS = 16;

/**
 * The sentence begins with the field's name followed by "names" because saidMissing looks for that
 * form: without a zone it becomes "zone is missing: it names the zone…".
 */
const NAMED_ZONE = "zone names the zone (its name or uuid)";

/**
 * Mapped over the names of all operations, so one that is added to PcbOp without a row does not
 * compile. A name that is neither in BoardOpName nor an OwnOp gets a sentence as its type, and the
 * compiler's message then shows what has to be added.
 */
type Table = {
  readonly [Name in PcbOp["op"]]: Name extends BoardOpName | OwnOp
    ? Row<Name>
    : "lacks its words for the chat: BOARD_OP_WORDS in protocol/src/progress.ts";
};

/** The order is that in which agents are told of them. */
const TABLE: Table = {
  sync: {
    kind: "board",
    fields: [],
    check: null,
    label: () => "sync",
  },

  netclasses: {
    kind: "project",
    fields: ["classes"],
    check({ classes }, need) {
      need(optional(classes, isList(isText(Number.POSITIVE_INFINITY))), "classes lists class row ids");
    },
    label: () => "netclasses",
  },

  stackup: {
    kind: "board",
    fields: ["count", "template", "onRemoved", "fab"],
    // The fab an agent gives is not used: the answer puts the id of the board's maker in its
    // place. So stackupFor later looks a named template up at the same fab whose templates were
    // offered here.
    check(asked, need, { fab, stackups }) {
      const { count, onRemoved } = asked;
      need(oneOf(2, 4, 6)(count), "count is 2, 4 or 6 copper layers");
      // Has to follow the test of count, because askedTemplate takes count for a number without
      // testing it.
      const template = askedTemplate(asked, need, fab, stackups);
      need(
        optional(onRemoved, (value) => value === "delete" || (isRecord(value) && typeof value.move === "string")),
        'onRemoved is {move: "<copper layer>"} or "delete"',
      );
      // For 4 or 6 layers the name is settled here even if none was asked. For 2 layers without a
      // name it stays undefined, and stackupFor chooses by the thickness of the board.
      return { template, fab: fab?.id };
    },
    label: ({ count, template }) => `stackup ${count} layers${template ? ` ${template}` : ""}`,
  },

  outline: {
    kind: "board",
    fields: ["polygon", "shape", "size", "origin", "radius"],
    check({ polygon, shape, size, origin, radius }, need) {
      // A polygon settles the outline alone. The other fields are then neither tested nor refused
      // but answered as undefined, which makes parsePcbOps leave them out, so the operation never
      // carries two descriptions of one outline.
      if (polygon !== undefined) {
        need(isPts(3, 200)(polygon), "polygon lists 3 to 200 points [x, y] (mm)");
        return { shape: undefined, size: undefined, origin: undefined, radius: undefined };
      }
      need(oneOf("rect", "rounded")(shape), "shape is 'rect' or 'rounded' (or give polygon)");
      need(isPt(size) && size.every(above(0)), "size is [width, height] in mm");
      need(optional(origin, isPt), "origin is the top left corner [x, y]");
      need(shape !== "rounded" || isNum(radius), "a rounded outline needs radius (mm)");
      // Only a rounded outline is refused for its radius. With "rect" a radius that is no number
      // is dropped instead, so whatever reads the operation finds a number or nothing.
      return { radius: isNum(radius) ? radius : undefined };
    },
    label: () => "outline",
  },

  mounting_hole: {
    kind: "board",
    fields: ["at", "size", "ref"],
    check({ at, size, ref }, need) {
      need(isPt(at), "at is the hole center [x, y] (mm)");
      need(oneOf(...HOLE_SIZES)(size), `size is ${HOLE_SIZES.join(", ")}`);
      need(optional(ref, isRef), "ref is a reference (H1)");
    },
    label: ({ ref, size }) => (ref ? `mounting_hole ${ref}` : `mounting hole ${size}`),
  },

  keepout: {
    kind: "board",
    fields: ["id", "circle", "rect", "polygon", "layers", "no"],
    check({ id, circle, rect, polygon, layers, no }, need) {
      need(matches(/^[\w.-]{1,40}$/)(id), "id names the keepout (letters, digits, _ - .)");
      // Null and false count as not given for circle and rect, so {circle: false, rect: {…}} still
      // names one shape. The test of exactly one shape below relies on these two flags.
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
      // Takes out a circle or rect that was null or false, so that a later test for the field's
      // presence does not mistake it for a shape.
      return { circle: round ? circle : undefined, rect: square ? rect : undefined };
    },
    label: ({ id }) => `keepout ${id}`,
  },

  rule_area: {
    kind: "board",
    fields: ["layers", "name", "rules", "points", "around", "under"],
    check({ layers, name, rules, points, around, under }, need) {
      // Exactly one source is allowed: none would leave the area without a polygon, and two could
      // contradict each other. The tests that follow are therefore all optional and judge just the
      // one that was given.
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
      // The reference ends at the first dot, while the pad's name may hold more of them: "J1.1"
      // and "U1.A.1" pass, "J1" and "J 1.1" do not. Quotes are refused in both halves.
      const isPadIn = matches(/^[^\s".]+\.[^\s"]+$/);
      need(
        optional(under, (value) => isRecord(value) && isPadIn(value.pad) && margin(value.margin)),
        'under is {pad: "J1.1", margin?: mm, layers?: […]}',
      );
      // The copper layers may stand in the operation itself or inside under. Both places are
      // tested for their form first, and only then is at least one of them required, so a
      // malformed list gets the sentence about its own place.
      const own = isRecord(under) ? under.layers : undefined;
      need(optional(own, isList(isLayer)), "under.layers are copper layers");
      need(optional(layers, isList(isLayer, 1)), "layers lists copper layers (F.Cu, In1.Cu…)");
      need(isGiven(layers) || isGiven(own), "layers names the copper layers the area covers");
      need(optional(name, isName), "name names the area (letters, digits, blanks, _ - . +; at most 40)");
      const ruled = ["tracks", "vias", "pads", "copperpour", "footprints"];
      need(
        optional(rules, hasOnly(ruled, oneOf("allowed", "not_allowed"))),
        "rules is {tracks, vias, pads, copperpour, footprints} each 'allowed' or 'not_allowed'",
      );
    },
    // The name goes before the place, as in "rule area under J1.1" for an unnamed one. With points
    // and no name nothing follows, and trim takes off the blank that is left.
    label: ({ name, around, under }) =>
      `rule area ${name ?? (around ? `around ${around.ref}` : under ? `under ${under.pad}` : "")}`.trim(),
  },

  rule_area_delete: {
    kind: "board",
    fields: ["area"],
    check({ area }, need) {
      need(isSomeText(area), "area is the rule area’s uuid or name");
    },
    label: ({ area }) => `rule_area_delete ${area}`,
  },

  lock: {
    kind: "board",
    fields: ["refs"],
    check({ refs }, need) {
      need(isList(isRef, 1, 200)(refs), "refs lists 1 to 200 references");
    },
    label: ofParts,
  },

  place: {
    kind: "part",
    fields: ["at", "rotation", "side", ...PLACING],
    check({ at, rotation, side }, need) {
      need(optional(at, isPt), "at is [x, y] (mm)");
      need(optional(rotation, isNum), "rotation is degrees");
      need(optional(side, oneOf("front", "back")), "side is 'front' or 'back'");
      // Each of the three is optional by itself, so without this test a place with nothing but its
      // ref would pass and ask for no change.
      need([at, rotation, side].some(isGiven), "give at, rotation or side");
    },
    // Goes by what was asked, not by where the part is: a part that already lies on the back and
    // is placed without side answers false.
    toBack: ({ side }) => side === "back",
    label: onPart,
  },

  move: {
    kind: "part",
    fields: ["by", ...PLACING],
    check({ by }, need) {
      need(isPt(by), "by is [dx, dy] (mm)");
    },
    toBack: staysOnSide,
    // A move by [0, 0] passes the check and is not shown as a move: it reads "reference of R5",
    // since it only settles the part's reference.
    label: (op) => (isStill(op) ? `reference of ${op.ref}` : onPart(op)),
  },

  rotate: {
    kind: "part",
    fields: ["angle", "any", ...PLACING],
    check({ angle, any }, need) {
      need(isNum(angle), "angle is the part’s angle in degrees");
      // The remainder is 0 for negative and larger angles too, so -90 and 450 pass while 45 is
      // refused. Only the value true lifts the rule; any: "yes" does not.
      need(any === true || Number(angle) % 90 === 0, "angle is a multiple of 90 unless any: true");
    },
    toBack: staysOnSide,
    label: onPart,
  },

  flip: {
    kind: "part",
    fields: PLACING,
    check: null,
    // A flip names no side and the board is not at hand here, so the answer is yes even for a part
    // that would come to the front.
    toBack: () => true,
    label: onPart,
  },

  edge: {
    kind: "part",
    fields: ["edge", "along", "inset", "rotation", ...PLACING],
    check({ edge, along, inset, rotation }, need) {
      need(oneOf(...EDGE_SIDES)(edge), `edge is ${EDGE_SIDES.join(", ")}`);
      need(
        isNum(along),
        "along is mm from the edge’s start (top and bottom from the left, left and right from the top)",
      );
      // No lower limit is set, because a negative inset is how a connector is made to overhang the
      // edge.
      need(isNum(inset), "inset is the courtyard’s distance from the edge (mm; negative overhangs)");
      need(optional(rotation, isNum), "rotation is degrees");
    },
    toBack: staysOnSide,
    label: onPart,
  },

  place_near: {
    kind: "part",
    fields: ["anchor", "gap", "side", ...PLACING],
    check({ anchor, gap, side }, need) {
      need(isPad(anchor), "anchor is the pin it serves, REF.PIN (U9.6)");
      need(optional(gap, within(0.2, 1)), "gap is 0.2 to 1.0 mm");
      // These are directions around the anchor, unlike the front and back that side means in
      // place. That is why this row can answer that the part stays on its side.
      need(optional(side, oneOf("n", "e", "s", "w", "auto")), "side is 'n', 'e', 's', 'w' or 'auto'");
    },
    toBack: staysOnSide,
    label: onPart,
  },

  place_in: {
    kind: "part",
    fields: null,
    check: null,
    toBack: staysOnSide,
    label: onPart,
  },

  place_block: {
    kind: "whole",
    fields: ["region", "also", "tracks"],
    check(asked, need) {
      need(isBlock(asked.region), "region is a region id of the floorplan (layout_get section anchors)");
      need(optional(asked.also, isList(isRef, 1, 200)), "also lists parts to place anew that would stay, by reference");
      // The kind whole gets no shared checks in checkFields, so tracks has to be tested here,
      // which the rows of kind part do not do themselves.
      checkTracks(asked, need);
    },
    label: ({ region }) => `place block ${region}`,
  },

  replicate: {
    kind: "whole",
    fields: ["from", "to", "tracks"],
    check(asked, need) {
      need(isBlock(asked.from), "from is the copy placed first, a block id (io1)");
      need(
        optional(asked.to, isList(isBlock, 1, 16)),
        "to lists the copies to place, block ids (io2, io3); left out, every other copy",
      );
      checkTracks(asked, need);
    },
    label: ({ from, to }) => `replicate ${from}${copies(to)}`,
  },

  align: {
    kind: "parts",
    fields: ["refs", "axis", "to", "tracks"],
    check(asked, need) {
      // Comes first, so a fault that it finds in the call is told before one in to.
      checkArranging(asked, need);
      need(
        optional(asked.to, (to) => to === "first" || isNum(to)),
        "to is a coordinate (mm) or 'first'",
      );
    },
    toBack: staysOnSide,
    label: ofParts,
  },

  distribute: {
    kind: "parts",
    fields: ["refs", "axis", "pitch", "tracks"],
    check(asked, need) {
      checkArranging(asked, need);
      need(optional(asked.pitch, above(0)), "pitch is mm above 0");
    },
    toBack: staysOnSide,
    label: ofParts,
  },

  zone: {
    kind: "zone",
    fields: ["net", "layers", "outline", "name", "priority", "clearance", "minWidth", "connect", "thermal", "group"],
    // The group has no test here: checkFields runs checkGroup for the kinds zone and copper before
    // the row's own check, and a fault in it therefore speaks first.
    check({ net, layers, outline, name, priority, connect, clearance, minWidth, thermal }, need) {
      need(isNet(net), "net names the zone’s net");
      need(isList(isLayer, 1)(layers), "layers lists copper layers (In1.Cu, B.Cu…)");
      need(
        outline === "board" || isShape(outline),
        "outline is 'board' (the board outline; KiCad keeps the copper-edge clearance), {rect: {at, size}} or {polygon}",
      );
      need(isName(name), "name names the zone (letters, digits, blanks, _ - . +; at most 40)");
      // Both halves are needed, since a number such as 2.5 lies in the range but is no whole
      // number.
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
    label: ({ name, net }) => `zone ${name} (${net})`,
  },

  zone_edit: {
    kind: "zone",
    fields: ["zone", "cut", "set", "group"],
    check({ zone, cut, set }, need) {
      need(isSomeText(zone), NAMED_ZONE);
      need(optional(cut, isShape), "cut is {rect: {at, size}} or {polygon}, inside the zone");
      const settings = ["priority", "clearance", "minWidth", "connect", "thermal", "name"];
      // Judges the names of the settings alone; the test handed to hasOnly accepts whatever value
      // stands under them.
      need(
        optional(
          set,
          hasOnly(settings, () => true),
        ),
        "set changes priority, clearance, minWidth, connect, thermal or name",
      );
      // Both are optional above, so this is what refuses an edit that names a zone and changes
      // nothing.
      need(isGiven(cut) || isGiven(set), "give cut or set");
    },
    label: ({ zone }) => `zone_edit ${zone}`,
  },

  zone_delete: {
    kind: "zone",
    fields: ["zone", "group"],
    check({ zone }, need) {
      need(isSomeText(zone), NAMED_ZONE);
    },
    label: ({ zone }) => `zone_delete ${zone}`,
  },

  track: {
    kind: "copper",
    fields: ["net", "path", "layer", "points", "from", "to", "width", "any", "group"],
    check(asked, need) {
      const { net, layer, points, from, to } = asked;
      need(isNet(net), "net names the track’s net");
      // A track of one leg may be given without a path: layer "F.Cu" with points [[1, 2], [8, 2]]
      // becomes a path of that single leg. A path that is given wins, and then layer and points
      // beside it are ignored.
      const path = asked.path ?? (isGiven(layer) && isGiven(points) ? [{ layer, points }] : undefined);
      // Accepts any entries and looks at their number alone, so a missing, empty or overlong path
      // gets this sentence and a bad leg the next one. The 33 entries hold 17 legs with a via
      // between each two.
      need(isList(() => true, 1, 33)(path), "path lists legs {layer, points} with {via: [x, y]} between them");
      // An entry with a via is judged as a via, whatever else it holds. The map below decides in
      // the same way, so each entry ends up with the fields that were tested.
      const isLeg = (leg: unknown) =>
        isRecord(leg) && (isGiven(leg.via) ? isPt(leg.via) : isLayer(leg.layer) && isPts(1)(leg.points));
      need(isList(isLeg)(path), 'each leg is {layer: "F.Cu", points: [[x, y], …]} or {via: [x, y]}');
      need(optional(from, isPad), "from is a pad, REF.PIN (U9.3)");
      need(
        optional(to, (value) => value === "via" || value === "zone" || isPad(value)),
        "to is a pad (J6.3), 'via' or 'zone'",
      );
      checkWidth(asked, need);
      // The router's own fields are not for others to give.
      const legs = (path as Fields[] | undefined)?.map(({ via, layer, points }) =>
        isGiven(via) ? { via } : { layer, points },
      );
      // The short form has been folded into path by now. Dropping its two fields leaves later code
      // a single place to read the legs from.
      return { path: legs, layer: undefined, points: undefined };
    },
    label: ofNet,
  },

  pair: {
    kind: "copper",
    fields: ["nets", "layer", "center", "centre", "from", "to", "width", "gap", "group"],
    check(asked, need) {
      const { nets, layer, from, to, gap } = asked;
      need(isList(isNet, 2, 2)(nets), "nets is [P, N]");
      need(isLayer(layer), "layer is a copper layer");
      // Either spelling is taken, and center wins if both are given. The answer keeps only center,
      // so nothing after the check has to know of the other.
      const center = asked.center ?? asked.centre;
      need(isPts(2)(center), "center is the center line, two or more points");
      // Exactly two pads, in the same order as nets: the pad of P first, then that of N.
      const isEnd = isList(isPad, 2, 2);
      need(optional(from, isEnd), "from is [P pad, N pad] (U9.4, U9.5)");
      need(optional(to, isEnd), "to is [P pad, N pad] (U9.4, U9.5)");
      checkWidth(asked, need);
      need(optional(gap, above(0)), "gap is mm");
      return { center, centre: undefined };
    },
    label: ({ nets }) => `pair ${nets.join("/")}`,
  },

  connect: {
    kind: "copper",
    fields: ["net", "from", "to", "layer", "through", "corridor", "width", "group"],
    check(asked, need) {
      const { net, from, to, layer, through, corridor } = asked;
      need(isNet(net), "net names the connection’s net");
      // An end may also be a via, given by its position as {via: [12, 8]}, since a via has no
      // REF.PIN to be named by.
      const isEnd = (end: unknown) => isPad(end) || (isRecord(end) && isPt(end.via));
      need(isEnd(from) && isEnd(to), "from and to are pads (U9.3) or vias you placed ({via: [x, y]})");
      need(optional(layer, isLayer), "layer is the one copper layer the connection is on");
      need(optional(through, isPts(1, 20)), "through lists guide points");
      need(optional(corridor, within(0.3, 5)), "corridor is 0.3 to 5 mm");
      checkWidth(asked, need);
    },
    label: ofNet,
  },

  route_step: {
    kind: "whole",
    fields: ["step", "nets", "layers", "viaBudget", "first"],
    check({ step, nets, layers, viaBudget, first }, need) {
      need(optional(step, matches(/^RS-\d+$/)), "step is a routing step id (RS-3); left out, the active step");
      need(optional(nets, isList(isNet, 1, STEP_NETS)), `nets lists 1 to ${STEP_NETS} nets`);
      // Refuses only both together. Neither is allowed as well and means the active step.
      need(step === undefined || nets === undefined, "give step or nets");
      // The test for nets sits inside the optional one, so layers left out pass, while layers
      // beside a step, or alone, are refused even if the list itself is sound. The tests of
      // viaBudget and first are built alike.
      need(
        optional(layers, (value) => isGiven(nets) && isList(isLayer)(value)),
        "layers lists copper layers, with nets",
      );
      need(
        optional(viaBudget, (value) => isGiven(nets) && within(0)(value)),
        "viaBudget is a number of vias, with nets",
      );
      need(
        optional(first, (value) => isGiven(nets) && isList(isPad, 2, 8)(value)),
        "first lists 2 to 8 pads of one of the nets (U9.3), with nets",
      );
    },
    label: ({ step }) => `route ${step ?? "the active step"}`,
  },

  replicate_copper: {
    kind: "whole",
    fields: ["from", "to"],
    check({ from, to }, need) {
      need(isBlock(from), "from is the copy routed first, a block id (io1)");
      need(
        optional(to, isList(isBlock, 1, 16)),
        "to lists the copies to route, block ids (io2); left out, every other copy",
      );
    },
    label: ({ from, to }) => `replicate copper ${from}${copies(to)}`,
  },

  via: {
    kind: "copper",
    fields: ["net", "at", "near", "within", "stub", "size", "group"],
    // The field within is renamed because it would otherwise hide the imported helper of that name
    // inside this check.
    check({ net, at, near, within: reach, size }, need) {
      need(isNet(net), "net names the via’s net");
      // The via gets its position from exactly one of the two; the optional tests below then judge
      // the form of whichever was given.
      need(count(isGiven(at), isGiven(near)) === 1, "give at [x, y] or near (a pad, U9.6)");
      need(optional(at, isPt), "at is [x, y] (mm)");
      need(optional(near, isPad), "near is a pad, REF.PIN");
      need(optional(reach, above(0, 2)), "within is up to 2 mm");
      need(optional(size, isVia), "size is {size, drill} (mm)");
    },
    label: ofNet,
  },

  stitch: {
    kind: "copper",
    fields: ["net", "along", "area", "pitch", "size", "group"],
    check({ net, along, area, pitch, size }, need) {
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
      // The pitch is read inside the test of area, so an area without one is refused here. With
      // along the pitch belongs inside that record instead, where it only has to be above 0.
      need(
        optional(area, (value) => isPts(3)(value) && within(0.5)(pitch)),
        "area is a polygon and pitch at least 0.5 mm",
      );
      need(optional(size, isVia), "size is {size, drill} (mm)");
    },
    label: ({ net, along }) => `stitch ${net}${along ? ` along ${along.net}` : ""}`,
  },

  remove_copper: {
    kind: "copper",
    fields: ["net", "group", "between", "near", "at", "r", "box"],
    check({ net, group, between, near, at, r, box }, need) {
      // Something must limit what is removed. A call with between alone fails already here,
      // because between is not in this list.
      need([net, group, near, at, box].some(isGiven), "give net or group");
      need(optional(net, isNet), "net names a net");
      need(optional(between, isList(isPad, 2, 2)), "between is two pads [U9.3, J6.3]");
      need(optional(near, isRef), "near is a reference (U9)");
      // The radius is tested together with its center, so at without r is refused. The next test
      // covers the reverse, an r without at.
      need(
        optional(at, (value) => isPt(value) && above(0, 50)(r)),
        "at is [x, y] with r, a radius up to 50 mm",
      );
      need(r === undefined || isGiven(at), "r goes with at");
      // The order matters: isBox gets the value cast to numbers, which holds only after isList has
      // found four of them.
      need(
        optional(box, (value) => isList(isNum, 4, 4)(value) && isBox(value as number[])),
        "box is [x1, y1, x2, y2] (mm)",
      );
      // At most one way to narrow the place. Net and group are not counted, so either may be
      // combined with one of these.
      need(count(...[between, near, at, box].map(isGiven)) <= 1, "give one of between, near, at and box");
      need(between === undefined || isGiven(net) || isGiven(group), "between needs net or group");
    },
    label: ofNet,
  },

  cleanup: {
    kind: "copper",
    fields: ["net", "group"],
    check({ net, group }, need) {
      need(isGiven(net) || isGiven(group), "give net or group");
      need(optional(net, isNet), "net names a net");
    },
    label: ofNet,
  },

  extend: {
    kind: "copper",
    fields: ["net", "end", "by", "group"],
    check({ net, end, by }, need) {
      need(isNet(net), "net names the track’s net");
      need(optional(end, isPt), "end is the open end [x, y] (board mm); default the net’s one open end");
      // Not wrapped in optional, so a missing by is refused too. Zero lies within the range and
      // needs its own test, as it would change nothing.
      need(
        within(-20, 20)(by) && by !== 0,
        "by is mm along the segment, not 0, at most 20 either way (negative: shorter)",
      );
    },
    label: ofNet,
  },
};

/** The names that an agent can ask for. */
export const PCB_OPS = (Object.keys(TABLE) as PcbOp["op"][]).filter((name) => name !== "place_in");

/**
 * Looks in the list and not in TABLE itself, so place_in fails although it has a row, and so do
 * inherited names such as "constructor". parsePcbOps asks this before it calls rowOf, whose fields
 * it then searches.
 */
export const isPcbOp = (name: unknown): name is BoardOpName => (PCB_OPS as readonly unknown[]).includes(name);

/**
 * Takes only names that an agent can ask for, so a caller narrows an unknown one with isPcbOp
 * first.
 */
export const rowOf = (name: BoardOpName) => TABLE[name];

/**
 * Also answers for place_in, which counts as a part like the other placements.
 */
export const kindOf = (name: PcbOp["op"]): OpKind => TABLE[name].kind;

/**
 * Works on the fields as asked and needs no parsed operation. The name is split off, so the row
 * sees only fields; rows without toBack, such as stackup, answer false.
 */
export function mayBringToBack({ op, ...asked }: Fields & { op: BoardOpName }): boolean {
  const row = TABLE[op];
  return "toBack" in row && row.toBack(asked);
}

/**
 * Narrows the operation to the union of the kinds that were passed, so the caller can read their
 * fields without a cast. With no kinds it is false.
 */
export const isKind = <Kind extends OpKind>(op: PcbOp, ...kinds: Kind[]): op is OpsByKind[Kind] =>
  (kinds as OpKind[]).includes(kindOf(op.op));

/** Whether an operation says itself that its part stays where it is: it only settles the part's reference. */
export const isStill = ({ op, by }: { op: PcbOp["op"]; by?: unknown }): boolean =>
  op === "move" && Array.isArray(by) && by.every((mm) => mm === 0);

/** An operation as the person reads it on the card of a board step. */
export function opTarget(op: PcbOp): string {
  // Each row's label takes only its own operation, which the compiler cannot match to op when the
  // row is looked up by a union. The type is written as a method because method parameters are
  // compared loosely; a function property would be refused under strict checking. It holds because
  // op.op picks the row.
  const row: { label(op: PcbOp): string } = TABLE[op.op];
  return row.label(op);
}

/** An operation as the step that it is part of tells it. */
export const stepOp = (op: PcbOp): PcbStep["ops"][number] => ({
  op: op.op,
  target: opTarget(op),
  ...("reason" in op && op.reason && { reason: op.reason }),
  ...(op.op === "place_near" && !op.arranged && { serves: op.anchor }),
});
