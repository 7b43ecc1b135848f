// What agents are told of a board. Every function here runs in the board's thread; its answer is Markdown, and what
// can't be answered is thrown as a sentence for the agent.

import {
  type BoardFile,
  type CopperEnd,
  copperLayers,
  expandLayers,
  type FootprintInfo,
  insidePolygon,
  type PadInfo,
  padShape,
  shapeDistance,
} from "@gavrovesk/kicad/board";
import { connectivity, lineDist } from "@gavrovesk/kicad/connectivity";
import { atomsOf, child, childrenOf, glance } from "@gavrovesk/kicad/cst";
import { boardOutline, courtyards, footprintChords, tracks } from "@gavrovesk/kicad/geometry";
import { closedRings, joinLooseEnds } from "@gavrovesk/kicad/outline";
import { outlineShape } from "@gavrovesk/kicad/outlineshape";
import { boxOfShape, TOUCH, touchesPad } from "@gavrovesk/kicad/route";
import { SpatialIndex } from "@gavrovesk/kicad/spatial";
import { troubleAt } from "@gavrovesk/kicad/trouble";
import { once } from "@gavrovesk/kicad/util";
import { FORMATS } from "@gavrovesk/kicad/versions";
import { pours, type ZoneInfo, zones } from "@gavrovesk/kicad/zones";
import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { oldBoardText } from "@gavrovesk/protocol/kicad/loose";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type Finding, findingKinds } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { itemNet, referenceHint } from "../../design/pcbedit/findings.js";
import { ignoredOpens } from "../../kicad/checks/ignored.js";
import { nameNow, nameOnFile } from "../../kicad/renamed.js";
import { drawnFn } from "../../layout/classify/names.js";
import { courtyardOf, ROUGHNESS } from "../../layout/edges.js";
import { insetsOf } from "../../layout/floorplan/boxes.js";
import type { BoardSide } from "../../layout/model.js";
import { padBox } from "../../layout/slots.js";
import { boardMajor } from "../../layout/walk/project.js";
import { NEAR, type NearEdgeItem, panelFacts, present, runsAcross } from "../../panel/facts.js";
import { lines } from "../answers.js";
import { findNet, table } from "../design.js";
import { capped, mm, place, segLength } from "./tables.js";

/** For the thread to find the functions by. */
export const ANSWERS = import.meta.url;

/**
 * The tracks serve `summary`, `near` and `copper`; the panel facts serve `summary` and `edges`.
 */
const tracksOf = once(tracks);
const panelFactsOf = once((board: BoardFile) => panelFacts(board, board.file));

/**
 * `net` and `side` are null when nothing was named. `side` is also null for a part that the board
 * doesn't have.
 */
export interface Look {
  /** The full name of the net that was named. */
  net: string | null;
  /** Where the named part is. */
  side: BoardSide | null;
  /** Whether the person has locked the named part. */
  locked: boolean;
  /** The KiCad that wrote the board. */
  major: number;
}

/** What every question starts from. */
export function look(board: BoardFile, net: string | null, ref: string | null): Look {
  // The name is first brought to what the board calls the net now. `findNet` answers with the net
  // or with a sentence that says why there is none, and that sentence is thrown for the agent.
  const found = net === null ? null : findNet(netsOf(board), nameNow(board, net));
  if (typeof found === "string") throw new Error(found);
  const part = ref === null ? undefined : board.footprint(ref);
  // An unknown part is no error here: it gives side null and locked false. The answers that need
  // the part throw by themselves, through `footprintNamed`.
  return {
    net: found?.name ?? null,
    side: part?.side ?? null,
    locked: part?.locked ?? false,
    major: boardMajor(board),
  };
}

/**
 * Names are wrapped in objects because `findNet` searches things that have a `name`.
 */
export const netsOf = once((board: BoardFile) => board.netNames().map((name) => ({ name })));

/**
 * Throws instead of answering undefined, so callers can use the part at once. For a board in a
 * format older than `FORMATS.board[8]` the sentence speaks of the old board, not of a missing
 * part.
 */
function footprintNamed(board: BoardFile, ref: string | null): FootprintInfo {
  const part = ref === null ? undefined : board.footprint(ref);
  if (part) return part;
  if (board.version < FORMATS.board[8]) throw new Error(oldBoardText(board.file));
  throw new Error(`No footprint ${ref ?? "(ref)"} on the board.`);
}

// The board as a whole

export function summary(board: BoardFile, classes: readonly string[], openInKicad: readonly string[]): string {
  const { box, width, height, copperLayers: layers, format } = panelFactsOf(board);
  const parts = board.footprints();
  // Goes by the part's anchor, not its body: a connector that hangs over the edge still counts as
  // inside while its anchor is on or within the outline's box.
  const inside = parts.filter(({ at }) => isIn(box, at)).length;
  const locked = parts.filter((part) => part.locked).map(({ reference }) => reference);
  const back = parts.filter(({ side }) => side === "back").length;

  // Adds up the track length on each layer, under the first layer a track names. Vias are left
  // out, as they run through layers and have no length on one.
  const lengths = new Map<string, number>();
  for (const { kind, layers, points } of tracksOf(board))
    if (kind !== "via") lengths.set(layers[0]!, (lengths.get(layers[0]!) ?? 0) + segLength(points));
  const vias = new Map<string, number>();
  // Vias are counted by size and drill as the file writes them, so that 12 of 0.6 with a drill of
  // 0.3 read "12 × 0.6/0.3 mm". A value that isn't there shows as "?".
  for (const node of childrenOf(board.root, "via")) {
    const via = glance(node);
    const size = `${atomsOf(child(via, "size"))[0] ?? "?"}/${atomsOf(child(via, "drill"))[0] ?? "?"}`;
    vias.set(size, (vias.get(size) ?? 0) + 1);
  }

  // Teardrops are zones too. They are kept out of the table and told as a number: all zones less
  // the drawn ones.
  const drawn = zones(board).filter(({ teardrop }) => !teardrop);
  return [
    `# ${board.file}: ${format} format`,
    `Copper: ${layers} layers. Outline: ${mm(width)} × ${mm(height)} mm at (${place([box.x1, box.y1], 2)})–(${place([box.x2, box.y2], 2)})${shapeOf(board)}.`,
    `Footprints: ${parts.length}, ${inside} inside the outline, ${parts.length - inside} outside (staged); ${back} on the back; locked: ${locked.join(", ") || "none"}.`,
    `Tracks: ${[...lengths].map(([layer, length]) => `${layer} ${mm(length, 0)} mm`).join(", ") || "none"}. Vias: ${[...vias].map(([size, count]) => `${count} × ${size} mm`).join(", ") || "none"}.`,
    drawn.length === 0
      ? "Zones: none."
      : table(
          ["Zone", "Net", "Layers", "Priority", "Fill (mm²)"],
          drawn.map((zone) => [
            zone.name ?? "—",
            zone.net ?? (zone.keepout ? "keepout" : "—"),
            zone.layers.join(", "),
            String(zone.priority),
            fillOf(zone),
          ]),
        ),
    `${plural(zones(board).length - drawn.length, "teardrop")}. Net classes in the project: ${classes.join(", ") || "Default"}.`,
    `Open in KiCad now: ${openInKicad.join(", ") || "nothing"}.`,
  ].join("\n");
}

/**
 * The answer is put right behind other words, so it brings its own comma or is empty. An open
 * outline that is no rectangle gives ", not closed: the outline runs …", a closed one ", no
 * rectangle: the outline runs …", and a radius of 0 gives ", a rectangle".
 */
function shapeOf(board: BoardFile): string {
  const shape = outlineShape(board);
  if (!shape) return "";
  const open = shape.closed ? "" : ", not closed";
  if (shape.radius === null) return `${open || ", no rectangle"}: the outline runs ${shape.way}`;
  if (open) return open;
  return shape.radius > 0 ? `, a rectangle with corners of ${mm(shape.radius)} mm` : ", a rectangle";
}

/**
 * Points on the border count as inside.
 */
const isIn = ({ x1, y1, x2, y2 }: Box, [x, y]: Point) => x >= x1 && x <= x2 && y >= y1 && y <= y2;

/**
 * One entry for each filled layer, such as "F.Cu 812". With no fill at all, a keepout shows a
 * dash, while another zone is called unfilled.
 */
const fillOf = ({ area, keepout }: ZoneInfo, unit = "") =>
  [...area].map(([layer, mm2]) => `${layer} ${mm(mm2, 0)}${unit}`).join(", ") || (keepout ? "—" : "unfilled");

/**
 * Depth is how far inside the edge something lies, and is negative past it. Parts get rows of
 * their own; copper is only summed up for each edge.
 */
export function edges(board: BoardFile): string {
  const facts = panelFactsOf(board);
  const { width, height, box, items } = facts;
  const parts = present(facts).filter(({ kind }) => kind !== "copper");
  const copper = [...groupBy(items, ({ edge }) => edge)].flatMap(([edge, all]) => {
    // Only copper counts here. An edge with none leaves the list empty and the minimum at
    // Infinity, which is never printed because such an edge is dropped below.
    const depths = all.flatMap(({ kind, depth }) => (kind === "copper" ? depth : []));
    const nearest = Math.min(...depths);
    // A nearest depth of -0.3 reads "reaching 0.3 mm past it", one of 0.5 "the nearest 0.5 mm
    // inside".
    const where = nearest < 0 ? `reaching ${mm(-nearest)} mm past it` : `the nearest ${mm(nearest)} mm inside`;
    return depths.length > 0 ? `${edge} ${depths.length} (${where})` : [];
  });
  // Without a body of its own a part is judged by its depth. A body at -2 hangs over by 2 mm; an
  // overhang smaller than `ROUGHNESS` counts as none.
  const bodyOver = ({ depth, body = depth }: NearEdgeItem) => (-body < ROUGHNESS ? 0 : -body);
  // Zero as soon as the body itself hangs over, so that a part stands in one of the two lists and
  // not in both. A part inside the edge gives a negative number, which `past` filters out.
  const roomOver = (part: NearEdgeItem) => (bodyOver(part) > 0 ? 0 : -part.depth);
  const listed = new Set(parts.map(({ ref }) => ref));
  // Such as an antenna that is nothing but its pads.
  const bare = present(facts).filter(({ kind, ref }) => kind === "copper" && ref !== null && !listed.has(ref));
  // For each edge, the largest overhang and the parts that have one. It is empty when there are
  // none, so the caller can put "none" or leave out the line.
  const past = (over: (part: NearEdgeItem) => number, from = parts) =>
    [
      ...groupBy(
        from.filter((part) => over(part) > 0),
        ({ edge }) => edge,
      ),
    ]
      .map(
        ([edge, all]) =>
          `${edge} ${mm(Math.max(...all.map(over)))} mm (${unique(all.map(({ ref }) => ref)).join(", ")})`,
      )
      .join("; ");
  const isNear = (part: FootprintInfo) => {
    // A part without a courtyard is judged by the box around its pads.
    const taken = courtyardOf(board, part) ?? padBox(part);
    // The boxes must meet first: a part that waits beside the board would otherwise count as near,
    // since its insets are small or negative.
    return boxesMeet(taken, box) && Object.values(insetsOf(taken, box)).some((inset) => inset < NEAR);
  };
  // What the table left out though it lies near an edge. `listed` holds the references that have a
  // row, so nothing is told twice.
  const others = sortedNames(
    board.footprints().flatMap((part) => (!listed.has(part.reference) && isNear(part) ? part.reference : [])),
  );
  // In a notch the board ends before that, and a part may hang over there.
  const ofBox = outlineShape(board)?.radius === null ? " of the box round the outline" : "";
  return lines([
    `Board ${mm(width)} × ${mm(height)} mm${shapeOf(board)}. Fitted parts within ${NEAR} mm of an edge${ofBox}, and how far inside it; along counts as pcb_edit edge does, top and bottom from the left, left and right from the top:`,
    capped(
      ["Edge", "Part", "Along", "Inside"],
      parts.map(({ edge, ref, from, to, depth }) => {
        // `from` and `to` count from the middle of the edge, the answer from its start. On an edge
        // of 100 mm, -10 to 10 becomes "40 to 60".
        const start = (runsAcross(edge) ? width : height) / 2;
        return [edge, ref ?? "—", `${mm(from + start)} to ${mm(to + start)}`, mm(depth)];
      }),
      "board_get near",
    ),
    `Pads, tracks and vias there: ${copper.join("; ") || "none"}.`,
    `Also there, such as mounting holes and parts that aren’t fitted: ${firstFew(others, 20, ", ") || "none"}.`,
    `Overhangs${ofBox && ", past that box"}: ${past(bodyOver, [...parts, ...bare]) || "none"}.`,
    past(roomOver) && `Past the edge with the courtyard alone: ${past(roomOver)}.`,
  ]);
}

/**
 * Unlike the table in `summary`, this one has the clearance and what a keepout forbids. A zone
 * without a clearance of its own shows a dash, which is not the same as 0.
 */
export function zoneTable(board: BoardFile): string {
  const drawn = zones(board).filter(({ teardrop }) => !teardrop);
  return [
    capped(
      ["Zone", "Net", "Layers", "Priority", "Clearance", "Fill (mm²)", "Keepout"],
      drawn.map((zone) => [
        zone.name ?? "—",
        zone.net ?? "—",
        zone.layers.join(", "),
        String(zone.priority),
        zone.clearance === null ? "—" : mm(zone.clearance, 3),
        fillOf(zone),
        zone.keepout ? forbidden(zone.keepout) : "—",
      ]),
      "board_get copper {net}",
    ),
    `Teardrops: ${zones(board).length - drawn.length} (counted, not listed).`,
  ].join("\n");
}

/**
 * A keepout that bars tracks and vias reads "no tracks, no vias"; what it lets through is not
 * mentioned.
 */
const forbidden = (no: NonNullable<ZoneInfo["keepout"]>) =>
  (["tracks", "vias", "pads", "pour", "footprints"] as const)
    .filter((kind) => no[kind])
    .map((kind) => `no ${kind}`)
    .join(", ");

// Parts and pads

export function partText(board: BoardFile, ref: string | null): string {
  // With several footprints of one reference this is the one that `board.footprint` gives; the
  // count below tells the agent that there are more.
  const part = footprintNamed(board, ref);
  const { reference, value, libId, at, angle, side, locked, pads } = part;
  const flags = atomsOf(child(glance(part.node), "attr")).join(", ");
  const yards = courtyards(board, [part]);
  // A part may have a courtyard on both sides. The front one is shown where there is one,
  // otherwise the first that was found.
  const yard = (yards.find((each) => each.side === "front") ?? yards[0])?.box;
  const attached = attachedTo(board, part);
  const named = board.footprintsNamed(reference).length;
  return lines([
    `# ${reference}: ${value} (${libId})`,
    named > 1
      ? `The first of ${named} footprints with this reference. pcb_edit moves none of them until the person gives each its own in KiCad.`
      : "",
    `At ${place(at)}, ${angle}°, ${side}${locked ? ", locked" : ""}.${flags ? ` Flags: ${flags}.` : ""} Courtyard: ${yard ? `${place([yard.x1, yard.y1], 2)} – ${place([yard.x2, yard.y2], 2)}` : "none"}.`,
    table(
      ["Pad", "Function", "Net", "At", "Size", "Copper", "Attached"],
      pads.map((pad, i) => [pad.number || "—", ...padCells(pad), copperOf(pad), attached[i]!]),
    ),
  ]);
}

const fnOf = ({ number: pin, pinfunction: fn = "" }: PadInfo) => drawnFn({ fn, pin });

/**
 * The cells that `partText` and `padTable` share, in the order of both their headings: function,
 * net, place, size. A change here must be made in both headings.
 */
const padCells = (pad: PadInfo) => [fnOf(pad) || "—", pad.net ?? "—", place(pad.at), sizeOf(pad)];

/** A pad's width and height as it lies on the board; of a custom one those of all its copper. */
function sizeOf({ size: [width, height], angle, shape, box }: PadInfo): string {
  // The box of a custom pad is already in board coordinates, so the angle must not be applied
  // again.
  if (shape === "custom") return `${mm(box.x2 - box.x1)} × ${mm(box.y2 - box.y1)}`;
  // Quarter turns, brought into 0 up to 4 also for negative angles: -90° gives -1, then 3.
  const quarters = (((angle / 90) % 4) + 4) % 4;
  // An odd number of quarters swaps the sides, so a 1 × 2 pad at 90° reads "2 × 1". At 45° the
  // quarters are 0.5: the sides stay and "turned 45°" is added, except for equal sides.
  const lies = quarters % 2 === 1 ? [height, width] : [width, height];
  const turned = Number.isInteger(quarters) || width === height ? "" : ` turned ${mm(angle)}°`;
  return `${lies.map((side) => mm(side)).join(" × ")}${turned}`;
}

const copperOf = ({ layers }: PadInfo) => layers.filter((layer) => layer.endsWith(".Cu")).join(" ");

/**
 * For each pad of a part, what ends on its copper: a pad that went to another net may still have the old one's tracks.
 */
function attachedTo(board: BoardFile, part: FootprintInfo): string[] {
  // The nodes of the file are matched to `part.pads` by position, so both must keep the same
  // order. The answer has that order too, and `partText` relies on it for its last column.
  const lists = childrenOf(glance(part.node), "pad");
  const copper = copperLayers(board.layers.copper);
  const pads = part.pads.map(({ net, layers }, i) => ({
    net,
    layers,
    shape: padShape(part, lists[i]!),
    ends: [] as CopperEnd[],
  }));
  // Pads are looked up by copper layer, so that a track on the back doesn't count as attached to a
  // pad that is only on the front.
  const index = new SpatialIndex<(typeof pads)[number]>();
  for (const pad of pads)
    index.add(
      pad,
      boxOfShape(pad.shape),
      expandLayers(pad.layers).filter((layer) => copper.includes(layer)),
    );
  for (const end of board.copperEnds()) {
    // An end that lies on several layers can find the same pad on each of them; the set keeps it
    // from being counted more than once.
    const near = new Set(end.layers.flatMap((layer) => index.near(end.at, end.width / 2 + TOUCH, layer)));
    // The index only compares boxes. Whether the copper really touches is decided on the pad's
    // true shape, which matters for round and turned pads.
    for (const { shape, ends } of near) if (touchesPad(end.at, end.width, shape)) ends.push(end);
  }
  return pads.map(({ net, ends }) => {
    // Ends are grouped by net, and the net is named only where it differs from the pad's: two ends
    // on its own net and one left from GND give "2 copper ends, 1 copper end of GND".
    const told = [...groupBy(ends, (end) => end.net)].map(
      ([its, { length }]) => plural(length, "copper end") + (its === net ? "" : ` of ${its ?? "no net"}`),
    );
    return told.join(", ") || "—";
  });
}

export function padTable(board: BoardFile, refs: readonly string[] | null, net: string | null): string {
  // With neither of them the table would hold every pad of the board. With both, a pad must be of
  // a named part and on the net.
  if (refs === null && net === null) throw new Error("pads needs refs or net.");
  const rows = board
    .footprints()
    .filter(({ reference }) => refs === null || refs.includes(reference))
    .flatMap(({ reference, pads }) =>
      pads
        .filter((pad) => net === null || pad.net === net)
        .map((pad) => [`${reference}.${pad.number}`, ...padCells(pad), pad.type, copperOf(pad)]),
    );
  // Told also when other parts did give rows, so that a mistyped reference doesn't go unnoticed.
  const gone = (refs ?? []).filter((ref) => !board.footprint(ref));
  const missing = gone.length > 0 ? `Not on the board: ${firstFew(gone, 20, ", ")}.` : "";
  if (rows.length === 0) return lines(["No such pads.", missing]);
  return lines([
    missing,
    capped(["Pad", "Function", "Net", "At", "Size", "Type", "Copper"], rows, "board_get pads with fewer refs"),
  ]);
}

/** Distances are to the copper of pads, tracks and vias, and to a part's courtyard; 0 on or in them. */
export function near(board: BoardFile, at: Point | null, r: number): string {
  if (at === null) throw new Error("near needs at: [x, y].");
  const found: { distance: number; cells: string[] }[] = [];
  // Keeps what lies within `r`, the limit included. The exact distance is kept beside the rounded
  // text, because the sorting needs it.
  const note = (distance: number, ...cells: string[]) => {
    if (distance <= r) found.push({ distance, cells: [...cells, mm(distance)] });
  };
  // A list for each reference, as a part can have a courtyard on both sides of the board.
  const yards = new Map<string, Box[]>();
  for (const { ref, box } of courtyards(board)) yards.set(ref, [...(yards.get(ref) ?? []), box]);
  // Distance from the point to a box, 0 inside it. A box whose nearest corner is 3 mm to the right
  // and 4 mm down gives 5.
  const toBox = ({ x1, y1, x2, y2 }: Box) =>
    Math.hypot(Math.max(x1 - at[0], 0, at[0] - x2), Math.max(y1 - at[1], 0, at[1] - y2));
  for (const part of board.footprints()) {
    const { reference, value, pads } = part;
    const boxes = yards.get(reference);
    // Without a courtyard the distance is to the part's anchor. Otherwise the box is tried first:
    // it holds the whole courtyard, so a part whose boxes are all farther than `r` can be skipped
    // without working out its outline.
    if (!boxes) note(distance(at, part.at), "part", reference, value, "—");
    else if (boxes.some((box) => toBox(box) <= r)) note(toCourtyard(board, part, at), "part", reference, value, "—");
    // The same test with the boxes of the pads saves reading the part's nodes when none of them
    // can be near.
    if (!pads.some((pad) => toBox(pad.box) <= r)) continue;
    // Paired with `pads` by position, as in `attachedTo`.
    const lists = childrenOf(glance(part.node), "pad");
    for (const [i, pad] of pads.entries())
      if (toBox(pad.box) <= r)
        note(
          shapeDistance(padShape(part, lists[i]!), at),
          "pad",
          `${reference}.${pad.number}`,
          fnOf(pad),
          pad.net ?? "—",
        );
  }
  // The distance to a track's middle line less half its width is the distance to its copper: 0.5
  // mm from the middle of a 0.25 mm track is 0.375 mm. It stops at 0 for a point on the copper.
  for (const { kind, points, layers, width, net } of tracksOf(board))
    note(Math.max(0, lineDist(at, points) - width / 2), kind, layers.join(" "), `w ${mm(width, 3)}`, net ?? "—");
  // Pours are named only here, so that an empty table isn't taken for bare board.
  if (found.length === 0) return `Nothing within ${mm(r)} mm of (${place(at, 2)})${pouredAt(board, at)}.`;
  found.sort((a, b) => a.distance - b.distance);
  return capped(
    ["Kind", "Item", "Detail", "Net", "Distance"],
    found.map(({ cells }) => cells),
    "a smaller r",
  );
}

/** Pours lie under most places, and so have no row in the table. */
function pouredAt(board: BoardFile, at: Point): string {
  // A pour counts when the point is in one of its filled rings, not merely within the zone's drawn
  // border. Several pours of a net on one layer are named once.
  const there = pours(board).flatMap(({ net, fills }) =>
    [...fills].flatMap(([layer, rings]) => (rings.some((ring) => insidePolygon(at, ring)) ? `${net} on ${layer}` : [])),
  );
  return there.length > 0 ? ` but the pour of ${unique(there).join(" and ")}` : "";
}

const COURTYARDS: ReadonlySet<string> = new Set(["F.CrtYd", "B.CrtYd"]);

/** A turned part's courtyard, and that of a module with an antenna, is much less than the box around it. */
function toCourtyard(board: BoardFile, part: FootprintInfo, at: Point): number {
  // Only lines on the two courtyard layers are taken, so silkscreen and fabrication drawings have
  // no say in the distance.
  const drawn = footprintChords(part, COURTYARDS, (name) => board.layer(name));
  // Ends that nearly meet are joined first, since otherwise a small gap would keep the courtyard
  // from being a closed ring.
  const { rings, open } = closedRings(joinLooseEnds(drawn));
  // What still isn't closed is measured as single lines, so a courtyard with a gap has a distance
  // too, though a point within it is not at 0.
  return shapeDistance({ parts: [...rings, ...open.map(({ a, b }) => [a, b])].map((pts) => ({ pts, radius: 0 })) }, at);
}

// Copper

export function copper(board: BoardFile, net: string | null): string {
  // The net is compared exactly, so this expects the full name, as `look` gives it.
  if (net === null) throw new Error("copper needs net.");
  const own = tracksOf(board).filter((track) => track.net === net);
  const layers = new Map<string, { count: number; length: number; widths: Set<number> }>();
  for (const { kind, layers: on, points, width } of own) {
    // A via would count as a segment on its first layer; vias are told by number further down.
    if (kind === "via") continue;
    // The first track on a layer makes its entry. Widths are a set and are sorted as numbers
    // later, so 0.25 comes before 1.
    const layer = layers.get(on[0]!) ?? { count: 0, length: 0, widths: new Set() };
    layers.set(on[0]!, layer);
    layer.count++;
    layer.length += segLength(points);
    layer.widths.add(width);
  }
  const filled = zones(board)
    .filter((zone) => zone.net === net && !zone.teardrop)
    .map((zone) => `${zone.name ?? "—"} on ${zone.layers.join("+")} (${fillOf(zone, " mm²")})`);
  // More than one island means that the net is not joined up yet. A net that the reading doesn't
  // have shows 0.
  const { islands, dangling } = connectivity(board, [net]);
  return [
    `# ${net}`,
    layers.size === 0
      ? "No tracks."
      : table(
          ["Layer", "Segments", "Length", "Widths"],
          [...layers].map(([layer, { count, length, widths }]) => [
            layer,
            String(count),
            `${mm(length)} mm`,
            [...new Set([...widths].sort((a, b) => a - b).map((width) => mm(width, 3)))].join(", "),
          ]),
        ),
    `Vias: ${own.filter(({ kind }) => kind === "via").length}. Zones: ${filled.join("; ") || "none"}.`,
    `Islands: ${islands.get(net)?.length ?? 0}. Dangling: ${dangling.map(({ item, at }) => `${item} at ${place(at, 2)}`).join("; ") || "none"}.`,
  ].join("\n");
}

/** `findings` is null when KiCad's DRC did not run. */
export function unrouted(board: BoardFile, net: string | null, findings: readonly Finding[] | null): string {
  // Without a net the whole board is read; with one, only that net.
  const { unrouted, floating } = connectivity(board, net === null ? undefined : [net]);
  // A pour that reaches nothing has no second end, so it gets words in place of one and fits into
  // the same table as the missing connections.
  const pours = floating.map((pour) => ({ ...pour, b: `its area on ${pour.layer}, which reaches nothing` }));
  const missing = [...unrouted, ...pours];
  const isAsked = isOnNet(board, net);
  // Stays undefined when the DRC did not run, which must not read as 0 open items.
  const open = findings?.filter((finding) => finding.source === "unconnected" && isAsked(finding));
  // Takes precedence over the count: when the DRC is set to pass over open connections, "0
  // unconnected items" would sound like a finished board.
  const ignored = findings && ignoredOpens(findings);
  const drc = ignored ? "doesn’t look for them" : open ? plural(open.length, "unconnected item") : "did not run";
  const head = `Vesk's reading: ${plural(missing.length, "missing connection")}${net === null ? "" : ` on ${net}`}; KiCad DRC: ${drc}.`;
  if (missing.length === 0) return head;
  return `${head}\n${capped(
    ["Net", "From", "To", "Distance"],
    missing.map((link) => [link.net, link.a, link.b, `${mm(link.length)} mm`]),
    "board_get unrouted {net}",
  )}`;
}

// What KiCad's DRC found

/** KiCad's reports have the names of the board's file. */
function isOnNet(board: BoardFile, net: string | null): (finding: Finding) => boolean {
  if (net === null) return () => true;
  // The net's name is taken back to the one on file and then unescaped, as the reports write it.
  // Comparing with the present name would miss every finding on a net that was renamed since.
  const own = unescapeNet(nameOnFile(board, net));
  // One item on the net is enough, so a clearance fault between two nets is found under either.
  return ({ items }) => items.some((item) => itemNet(item) === own);
}

export function findingTable(
  board: BoardFile,
  all: readonly Finding[],
  types: readonly string[] | null,
  net: string | null,
): string {
  const isAsked = isOnNet(board, net);
  // Both filters must hold; one that is null lets everything through.
  const asked = all
    .filter(isOfBoard)
    .filter((finding) => (types === null || types.includes(finding.type)) && isAsked(finding));
  // Findings on parts that still wait beside the board are taken out and only counted, so that
  // they don't bury the faults of the layout. The set compares the objects themselves, which come
  // from the same list.
  const staged = new Set(notPlaced(asked, boardOutline(board).box));
  const found = asked.filter((finding) => !staged.has(finding));
  // Put in order by kind, so that findings of the same kind stay together where the table is cut
  // off.
  const rows = findingKinds(found).flat();
  return lines([
    `DRC on ${board.file}: ${countsOf(found) || noneOf(types, net, all.filter(isOfBoard).length)}.`,
    staged.size === 0
      ? ""
      : `Not placed yet: ${plural(staged.size, "finding")} among parts outside the outline (${countsOf(staged)}). These parts are not on the board yet, so these are not faults in them; they go once the parts are placed.`,
    referenceHint(found) ?? "",
    found.length === 0
      ? ""
      : capped(
          ["Source", "Type", "Severity", "Finding", "Where", "Items"],
          rows.map((finding) => {
            const { source, type, severity, description, items } = finding;
            // The place is worked out from the board and the finding together; a dash means that
            // none was found. The items keep the coordinates of the report.
            const at = troubleAt(board, finding);
            return [
              source,
              type,
              severity,
              description,
              at ? place(at, 2) : "—",
              items
                .map(({ description, x, y }) =>
                  x === null ? description : `${description} @ ${place([x, y ?? 0], 2)}`,
                )
                .join("; "),
            ];
          }),
          `board_get findings {${types === null ? "types" : "types, net"}}`,
        ),
  ]);
}

/**
 * Electrical rule findings belong to the schematic, and excluded ones are left out of the counts
 * as well as the table.
 */
const isOfBoard = ({ source, excluded }: Finding) => source !== "erc" && !excluded;

/** What was asked for alone must not read as if the board had no faults. */
function noneOf(types: readonly string[] | null, net: string | null, all: number): string {
  // Asked for clearance on GND with three findings of other kinds, this gives "no findings of
  // clearance on GND, 3 others". Without a filter it is just "no findings".
  const of = [types && ` of ${types.join(", ")}`, net !== null && ` on ${net}`].filter(Boolean).join("");
  return `no findings${of}${of && all > 0 ? `, ${plural(all, "other")}` : ""}`;
}

/**
 * Types come in the order in which they are first met, such as "clearance 4, silk_overlap 2". No
 * findings give an empty string, which lets `findingTable` fall back to `noneOf`.
 */
function countsOf(findings: Iterable<Finding>): string {
  const counts = new Map<string, number>();
  for (const { type } of findings) counts.set(type, (counts.get(type) ?? 0) + 1);
  return [...counts].map(([type, count]) => `${type} ${count}`).join(", ");
}

/** The findings that are there only because parts still wait beside the board; a footprint's own faults are not. */
export function notPlaced(findings: readonly Finding[], box: Box | null): Finding[] {
  return findings.filter(({ source, type, items }) => {
    // A board without an outline has its one fault at the origin.
    // Whether a footprint is as its library has it does not hang on where it lies.
    if (source !== "drc" || type === "invalid_outline" || type.startsWith("lib_footprint_")) return false;
    // An item that names no footprint, such as a track, gives undefined.
    const owners = new Set(items.map(({ description }) => ownerOf(description)));
    // Several items that are all of one footprint are a fault within it, which placing the part
    // would not cure. A single item can't show that, so it goes by its place alone.
    if (items.length > 1 && owners.size === 1 && !owners.has(undefined)) return false;
    const at = items.flatMap(({ x, y }): Point[] => (x === null ? [] : [[x, y ?? 0]]));
    // Every known place must lie outside: a fault between a waiting part and one on the board
    // stays in the table. Without an outline all places count as outside, but a finding with no
    // place at all is never set aside.
    return at.length > 0 && at.every((point) => box === null || !isIn(box, point));
  });
}

/** The footprint that an item is of: "Pad 1 [GND] of C3 on F.Cu". */
const ownerOf = (item: string): string | undefined =>
  (/ of (\S+) on /.exec(item) ?? / of ([^\s)]+)\)?$/.exec(item))?.[1];

// Pictures

export interface PictureAsk {
  /**
   * Two opposite corners, x before y. It goes before `ref`, which goes before `at`.
   */
  box: readonly number[] | null;
  ref: string | null;
  at: Point | null;
  /**
   * Half the side of the square around a part or a point; not used with `box` or for the whole
   * board.
   */
  r: number;
}

/** The part of the board that a picture is to show. */
export function pictureArea(board: BoardFile, { box, ref, at, r }: PictureAsk): Box {
  // Looked up even when a box is given, so an unknown reference throws in either case.
  const part = ref === null ? null : footprintNamed(board, ref);
  if (box) {
    // The corners may come in any order: [30, 5, 10, 20] becomes x 10 to 30 and y 5 to 20.
    const [x1, y1, x2, y2] = box as [number, number, number, number];
    return { x1: Math.min(x1, x2), y1: Math.min(y1, y2), x2: Math.max(x1, x2), y2: Math.max(y1, y2) };
  }
  const middle = part?.at ?? at;
  // With r 10 around (50, 40) the picture shows x 40 to 60 and y 30 to 50.
  if (middle) return { x1: middle[0] - r, y1: middle[1] - r, x2: middle[0] + r, y2: middle[1] + r };
  const outline = boardOutline(board).box;
  if (!outline) throw new Error("The board has no outline: give box, ref or at.");
  // The margin of 1 keeps the outline itself from lying on the picture's border.
  return grow(outline, 1);
}
