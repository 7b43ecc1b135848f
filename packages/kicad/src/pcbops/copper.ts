// The layout operations on copper: tracks, vias and zones, added, changed and removed. They take what the planning of
// copper has worked out; clearances are checked there.

import type { Box } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round1 } from "@gavrovesk/protocol/rounding";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { type BoardFile, mmText, toIU } from "../board.js";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { type KicadExpr, kw, L, num, str } from "../format.js";
import { pointForm, toPoint } from "../formvalues.js";
import { boardOutline, boxOf, isTrack, pointInPolygon } from "../geometry.js";
import { copperItems, itemId, openEnds } from "../route/copper.js";
import { type ZoneInfo, zoneOf, zones } from "../zones.js";
import { keepoutLayers, polygonForm, segmentForm, viaForm, type ZoneSpec, zoneForm } from "./forms.js";
import { netCodes, trackKey, zoneKey } from "./order.js";
import { add, boardNow, commit, type Run, refuseLocked, takeOff } from "./run.js";
import type { ExtendOp, RemoveOp, SegmentOp, TrackOp, ViaOp, ZoneDeleteOp, ZoneEditOp, ZoneOp } from "./types.js";

/**
 * Goes through whole nanometres, so a length with floating point noise is written as a plain
 * number.
 */
const lengthForm = (name: string, mm: number): KicadExpr => L(name, kw(mmText(toIU(mm))));

/**
 * Each segment becomes an item of its own with its own uuid. The net must be in the board's net
 * table, since the sort key is built from its code.
 */
export function track(run: Run, { net, segments }: TrackOp): void {
  for (const segment of segments) {
    const uuid = run.uuid();
    const form = segmentForm(run.board, net, segment, uuid);
    add(run, "track", trackKey(netCodes(run.board).get(net)!, segment.layer, "segment", uuid), form);
  }
  run.copper = true;
  run.summary.push(`track ${net}: ${plural(segments.length, "segment")}`);
}

export function via(run: Run, { net, at, size, drill }: ViaOp): void {
  const uuid = run.uuid();
  const form = viaForm(run.board, net, at, size, drill, uuid);
  // The key needs one layer though a via joins several, so vias are sorted under F.Cu.
  add(run, "track", trackKey(netCodes(run.board).get(net)!, "F.Cu", "via", uuid), form);
  run.copper = true;
  run.summary.push(`via ${net} at ${at[0]}, ${at[1]}`);
}

/**
 * The layers are resolved once, by the same function as for keepouts, and go into both the sort
 * key and the form, which must agree.
 */
export function zone(run: Run, op: ZoneOp): void {
  const layers = keepoutLayers(run.board, op.layers);
  const uuid = run.uuid();
  add(run, "zone", zoneKey(layers, uuid), zoneForm(run.board, op, layers, uuid));
  run.copper = true;
  run.summary.push(`zone ${op.name} (${op.net}) on ${layers.join(", ")}`);
}

// Changing zones

export function editZone(run: Run, { zone: id, set = {}, cut }: ZoneEditOp): void {
  // Settings and cut are queued in one edit and take effect at `commit`. A cut that is refused
  // after the settings were queued thus leaves the run's text as it was.
  const board = boardNow(run);
  const node = zoneNode(board, id);
  const name = firstOf(node, "name") ?? id;
  refuseLocked(node, `Zone ${name}`);
  // A zone of several layers has one outline and one group of settings, so a cut or a new setting
  // reaches all its layers. Naming it by NET@LAYER is then refused. A new name alone does no harm
  // to the copper and is let through.
  if (cut)
    refuseOneOfLayers(
      board,
      node,
      id,
      "a keepout with that one in layers and no: {pour: true} keeps pours off an area",
    );
  else if (Object.keys(set).some((key) => key !== "name")) refuseOneOfLayers(board, node, id);
  const edit = new TextEdit(board.text);
  const said = changeSettings(edit, node, name, set);
  if (cut) {
    if (cut.length < 3 || !cut.flat().every(Number.isFinite))
      throw new EditError(`zone_edit ${name}: a cut needs three or more points (mm).`);
    // The first ring is the zone's outline; the cut is compared with it in mm, before any
    // conversion.
    const [outline = []] = readZone(board, node).outline;
    if (!cut.every((corner) => pointInPolygon(corner, outline))) {
      throw new EditError(
        `zone_edit ${name}: the cut must lie inside the zone's outline (a hole); ` +
          "to change the outline, delete the zone and draw it again.",
      );
    }
    // The first polygon of a zone is its outline and those after it are holes, so the cut goes
    // behind the last one. In front, it would become the outline.
    edit.insertAfter(childrenOf(node, "polygon").at(-1)!, polygonForm(cut.map(toPoint)));
    said.push(`cut ${cut.length}-cornered hole`);
  }
  commit(run, edit);
  run.copper = true;
  run.summary.push(`zone ${name}: ${said.join(", ") || "unchanged"}`);
}

/** How far a corner of a zone may be off the outline's that it was drawn along, in mm. */
const ALONG = 0.001;

/** Draws the zones along the new outline that ran along the old one, and answers their names. */
export function followOutline(run: Run, old: readonly Point[] | null, now: readonly Point[] | null): string[] {
  // Without an outline before or after there is nothing to compare or to follow, and no zone
  // changes.
  if (!old || !now) return [];
  const board = boardNow(run);
  // Corners are matched by place, not by order, so a zone drawn from another corner or the other
  // way round still counts. The number must be the same: a zone with five corners does not follow
  // an outline of four.
  const isOld = (ring: readonly Point[]) =>
    ring.length === old.length && ring.every((at) => old.some((corner) => distance(at, corner) <= ALONG));
  const along = zones(board).filter(
    ({ keepout, teardrop, outline }) => !keepout && !teardrop && isOld(outline[0] ?? []),
  );
  const edit = new TextEdit(board.text);
  // Only the first polygon is replaced, so holes cut into the zone stay where they are.
  for (const { node } of along) edit.replaceList(childrenOf(node, "polygon")[0]!, polygonForm(now.map(toPoint)));
  commit(run, edit);
  return along.map(({ node, net }) => firstOf(node, "name") || (net ?? "of no net"));
}

/** The zones that reached the edge of the old outline's box, and are farther from the new one's, with how far. */
export function leftInside(board: BoardFile, old: Readonly<Box>): string[] {
  const { box: now } = boardOutline(board, []);
  if (!now) return [];
  return zones(board).flatMap(({ keepout, teardrop, outline: [ring], name, net }) => {
    if (keepout || teardrop || !ring) return [];
    const own = boxOf(ring);
    // The gaps at the left, top, right and bottom edge, in that order. A gap is negative where the
    // zone reaches beyond the edge.
    const from = (edge: Readonly<Box>) => [own.x1 - edge.x1, own.y1 - edge.y1, edge.x2 - own.x2, edge.y2 - own.y2];
    const before = from(old);
    // A side counts if it was at the edge, no longer is, and has moved off clearly. A gap that
    // grows from 0.5 to 10.5 mm is reported as 10.5; one from 0.9 to 1.2 is not, since it would
    // have to pass 1.4.
    const gaps = from(now).filter((gap, i) => before[i]! <= AT_EDGE && gap > AT_EDGE && gap > before[i]! + AT_EDGE / 2);
    return gaps.length > 0 ? `${name || (net ?? "of no net")} by ${round1(Math.max(...gaps))} mm` : [];
  });
}

/** What zones are drawn inside the edge, in mm. */
const AT_EDGE = 1;

/** Queues a zone's new settings and answers them in words. */
function changeSettings(edit: TextEdit, zone: CstList, name: string, set: NonNullable<ZoneEditOp["set"]>): string[] {
  // Every value is checked before the first change is queued. The words collected here become the
  // operation's summary, in the order of the settings below and not of the caller's keys.
  const said: string[] = [];
  // `within` is the list that holds the setting: the zone itself, or its `fill` for the thermal
  // lengths.
  const replace = (within: CstList | undefined, form: KicadExpr) => {
    const old = within && child(within, form.name);
    if (old) edit.replaceList(old, form);
  };
  const { priority, clearance, connect, minWidth, thermal } = set;
  checkSettings(name, set);

  if (priority !== undefined) {
    const form = L("priority", num(priority));
    const old = child(zone, "priority");
    // 0 is the priority of a zone that states none, so the entry is removed instead of written as
    // 0.
    if (old && priority === 0) edit.remove(old);
    else if (old) edit.replaceList(old, form);
    else if (priority > 0) {
      // KiCad writes the priority after the hatch. The name and then the uuid, which come before
      // the hatch, serve if that is missing.
      const before = child(zone, "hatch") ?? child(zone, "name") ?? child(zone, "uuid");
      if (before) edit.insertAfter(before, form);
    }
    said.push(`priority ${priority}`);
  }
  if (clearance !== undefined || connect !== undefined) {
    // Clearance and pad connection share the one list `connect_pads`. They are changed in a single
    // replacement, as two would each rewrite the same stretch of text.
    replace(zone, padConnections(child(zone, "connect_pads"), clearance, connect));
    if (clearance !== undefined) said.push(`clearance ${clearance} mm`);
    if (connect !== undefined) said.push(`${connect} pad connections`);
  }
  if (minWidth !== undefined) {
    replace(zone, lengthForm("min_thickness", minWidth));
    said.push(`minimum width ${minWidth} mm`);
  }
  if (thermal !== undefined) {
    const fill = child(zone, "fill");
    replace(fill, lengthForm("thermal_gap", thermal.gap));
    replace(fill, lengthForm("thermal_bridge_width", thermal.spoke));
    said.push(`thermal relief ${thermal.gap}/${thermal.spoke} mm`);
  }
  if (set.name !== undefined) {
    const form = L("name", str(set.name));
    // KiCad writes no name for a zone without one.
    const before = child(zone, "uuid");
    if (child(zone, "name")) replace(zone, form);
    else if (before) edit.insertAfter(before, form);
    said.push(`named ${set.name}`);
  }
  return said;
}

/** Refuses values that are none. They come from an agent as it wrote them. */
function checkSettings(name: string, set: NonNullable<ZoneEditOp["set"]>): void {
  // Takes `unknown`, because the declared types do not bind what arrives at run time: the text
  // "0.2" is refused although it looks like a number.
  const isLength = (mm: unknown) => typeof mm === "number" && Number.isFinite(mm) && mm >= 0;
  const { priority, clearance, connect, minWidth, thermal } = set;
  // Each entry is false or the message for one setting, and the first message is thrown.
  // `thermal?.gap` lets a null get that message, too, instead of failing on the property access.
  const wrong = [
    priority !== undefined &&
      !(Number.isInteger(priority) && priority >= 0 && priority <= 100) &&
      "priority is a whole number 0 to 100",
    clearance !== undefined && !isLength(clearance) && "clearance is 0 mm or more",
    connect !== undefined && connect !== "solid" && connect !== "thermal" && 'connect is "solid" or "thermal"',
    minWidth !== undefined && !(isLength(minWidth) && minWidth > 0) && "minWidth is above 0 mm",
    thermal !== undefined &&
      !(isLength(thermal?.gap) && isLength(thermal.spoke)) &&
      "thermal is a gap and a spoke, each 0 mm or more",
    set.name !== undefined && (typeof set.name !== "string" || set.name === "") && "a zone's name is a text",
  ].find((said) => said !== false);
  if (wrong) throw new EditError(`zone_edit ${name}: ${wrong}.`);
}

/** A zone's pad connections with what is given changed; its other ways to connect, "no" for instance, stay. */
function padConnections(old: CstList | undefined, clearance?: number, connect?: ZoneSpec["connect"]): KicadExpr {
  // "yes" stands for solid, and no word at all for thermal relief. If `connect` is not given, the
  // old word is kept.
  const way = connect === undefined ? atomsOf(old)[0] : connect === "solid" && "yes";
  const before = old && firstOf(old, "clearance");
  // A clearance that is not given comes from the old list, or is 0.5 mm without one. Setting
  // thermal on (connect_pads yes (clearance 0.3)) gives (connect_pads (clearance 0.3)).
  return L("connect_pads", way, lengthForm("clearance", clearance ?? Number(before ?? 0.5)));
}

/**
 * The zone is found, and then refused if it is locked or was named by one of its several layers,
 * before anything is taken off.
 */
export function deleteZone(run: Run, { zone: id }: ZoneDeleteOp): void {
  const board = boardNow(run);
  const node = zoneNode(board, id);
  const name = firstOf(node, "name") ?? id;
  refuseLocked(node, `Zone ${name}`);
  refuseOneOfLayers(board, node, id);
  const edit = new TextEdit(board.text);
  takeOff(edit, board, [node]);
  commit(run, edit);
  run.copper = true;
  run.summary.push(`zone ${name} deleted`);
}

const readZone = (board: BoardFile, node: CstList): ZoneInfo =>
  zoneOf(node, board.netTable(), (name) => board.layer(name), board.layers.copper);

const isNetAtLayer = (id: string): boolean => id.lastIndexOf("@") > 0;

/** Refuses to change a zone of several layers that was named by one of them: its copper on the others would change, too. */
function refuseOneOfLayers(
  board: BoardFile,
  node: CstList,
  id: string,
  way = "delete it and draw a zone for each layer that is to have one, in the same call (zone_delete, zone)",
): void {
  const { name, uuid, layers } = readZone(board, node);
  const all = unique(layers);
  if (!isNetAtLayer(id) || all.length < 2) return;
  // The message offers the name only if it would work: it must belong to one copper zone and not
  // itself read as NET@LAYER. Otherwise the next call would be refused as well, so the uuid is
  // offered.
  const isOwn = name && !isNetAtLayer(name) && copperZones(board).filter((zone) => isCalled(zone, name)).length === 1;
  throw new EditError(
    `${id} is one zone on ${all.join(", ")}, and would change on all of them. ` +
      `If that is meant, name it ${isOwn ? name : uuid}; for one layer alone, ${way}.`,
  );
}

/**
 * Teardrops are zones without a `keepout` list and so are among these; callers that do not want
 * them must sort them out.
 */
const copperZones = (board: BoardFile): CstList[] =>
  childrenOf(board.root, "zone").filter((zone) => child(glance(zone), "keepout") === undefined);

function isCalled(node: CstList, id: string): boolean {
  const zone = glance(node);
  return firstOf(zone, "name") === id || firstOf(zone, "uuid") === id;
}

/** The copper zone that goes by a name, a uuid or NET@LAYER. */
export function zoneNode(board: BoardFile, id: string): CstList {
  const at = id.lastIndexOf("@");
  const [net, layer] = [id.slice(0, at), id.slice(at + 1)];
  const found = copperZones(board).filter((node) => {
    if (!isNetAtLayer(id)) return isCalled(node, id);
    const zone = readZone(board, node);
    // Teardrops have a net and a layer like any pour, and would make NET@LAYER ambiguous on a
    // board that has them.
    return !zone.teardrop && zone.net === net && zone.layers.includes(layer);
  });
  if (found.length === 1) return found[0]!;
  if (found.length === 0) throw new EditError(`No copper zone ${id} on ${board.file}.`);
  const which = isNetAtLayer(id) ? `${net} zones on ${layer}` : `named ${id}`;
  const each = found.map((node) => {
    const { uuid, net, layers } = readZone(board, node);
    return `${uuid} (${net ?? "no net"} on ${unique(layers).join(", ")})`;
  });
  throw new EditError(
    `${found.length} zones are ${which} on ${board.file}; name the one to change by its uuid: ${firstFew(each, 8, "; ")}.`,
  );
}

// Removing and moving tracks

export function removeItems(run: Run, { uuids }: RemoveOp): void {
  const board = boardNow(run);
  // The set drops repeated names, so its size can be compared with the number of items found.
  const wanted = new Set(uuids.filter((uuid) => uuid !== ""));
  const found: CstList[] = [];
  // With no names left, the board is not searched and the operation removes nothing.
  for (const node of wanted.size > 0 ? board.root.items : []) {
    if (node.kind !== "list" || !(isTrack(node.name) || node.name === "zone")) continue;
    // An item can be named by its id or by "@" and its place in the text. Such a place holds for
    // the text it was read from; an earlier operation that changes the text before it shifts it.
    if (!wanted.has(itemId(glance(node))) && !wanted.has(`@${node.start}`)) continue;
    if (node.name === "zone" && !readZone(board, node).teardrop)
      throw new EditError("remove takes tracks, vias and teardrops; delete a zone with zone_delete.");
    found.push(node);
  }
  // Three names and two items give 1, one item missing. A negative number means that a name fits
  // more than one item, as when two tracks share a uuid; removing both might take more than was
  // meant.
  const short = wanted.size - found.length;
  if (short > 0)
    throw new EditError(`${short} of the items to remove ${short === 1 ? "is" : "are"} not on ${board.file}.`);
  if (short < 0) throw new EditError(`${-short} more items than named match on ${board.file}; nothing was removed.`);
  const edit = new TextEdit(board.text);
  takeOff(edit, board, found);
  commit(run, edit);
  run.copper = true;
  run.summary.push(`removed ${plural(found.length, "item")}`);
}

export function moveSegment(run: Run, { uuid, start, end }: SegmentOp): void {
  const board = boardNow(run);
  // Only lists called `segment` are searched, so the uuid of an arc or a via is answered as not
  // found.
  const node = childrenOf(board.root, "segment").find(
    (node) => uuid === `@${node.start}` || uuid === itemId(glance(node)),
  );
  if (!node) throw new EditError(`No track segment ${uuid} on ${board.file}.`);
  moveEnds(run, node, { start, end });
}

/**
 * The segment must come from the run's current board, since its place in that text is what gets
 * replaced. The keys of `ends` are the names of the lists in the file, `start` and `end`.
 */
function moveEnds(run: Run, segment: CstList, ends: { start?: Readonly<Point>; end?: Readonly<Point> }): void {
  const edit = new TextEdit(run.board.text);
  for (const [name, to] of Object.entries(ends)) {
    const old = child(segment, name);
    if (old) edit.replaceList(old, pointForm(name, toPoint(to)));
  }
  commit(run, edit);
  run.copper = true;
}

/**
 * `extendEnd` does all the checking and computing without changing the board; here one end of the
 * segment is rewritten and the other stays.
 */
export function extend(run: Run, op: ExtendOp): void {
  const { node, atStart, to, length } = extendEnd(boardNow(run), op);
  refuseLocked(node, `The track of ${op.net} at ${op.end[0]}, ${op.end[1]}`);
  moveEnds(run, node, atStart ? { start: to } : { end: to });
  const [x, y, long] = [...to, length].map((mm) => mmText(toIU(mm)));
  run.summary.push(
    `extend ${op.net}: the open end at ${op.end[0]}, ${op.end[1]} ${op.by < 0 ? "shortened" : "lengthened"} ` +
      `by ${Math.abs(op.by)} mm, its segment ${long} mm, the end now at ${x}, ${y}`,
  );
}

/** Where an open track end goes, and the segment that it ends. */
export interface ExtendedEnd {
  node: CstList;
  /** Whether the end that moves is the segment's start. */
  atStart: boolean;
  /**
   * The new place of the end in mm, not yet rounded to nanometres.
   */
  to: [x: number, y: number];
  from: [x: number, y: number];
  /** The segment's other end. */
  base: [x: number, y: number];
  /** The segment's new length. */
  length: number;
  width: number;
  layer: string;
  uuid: string;
}

const LONGEST_EXTENSION = 20;
/** How far, in mm, an end may lie from where the operation says it is. */
const AT_END = 0.001;

export function extendEnd(board: BoardFile, { net, end, by }: Omit<ExtendOp, "op">): ExtendedEnd {
  // A negative `by` shortens the track. 0 would change nothing and is refused, as are NaN and
  // infinite values.
  if (![by, ...end].every(Number.isFinite) || by === 0 || Math.abs(by) > LONGEST_EXTENSION)
    throw new EditError(`extend ${net}: by is mm, not 0, at most 20 either way.`);
  const at = `${end[0]}, ${end[1]}`;
  const isHere = (point: Readonly<Point>) => distance(point, end) <= AT_END;
  const items = copperItems(board);
  const open = openEnds(board, net, items).find(({ tip }) => isHere(tip));
  if (!open) {
    // Reached only to say why no open end was found: the tracks of the net that do end here are
    // either arcs, or joined to other copper, or there are none.
    const tracks = items.filter(
      ({ kind, points, ...item }) =>
        item.net === net && kind !== "via" && (isHere(points[0]!) || isHere(points[points.length - 1]!)),
    );
    if (tracks.some(({ kind }) => kind === "arc"))
      throw new EditError(`extend ${net}: the end at ${at} is an arc's; only a straight segment is extended.`);
    if (tracks.length > 0) {
      throw new EditError(
        `extend ${net}: the track end at ${at} meets other copper (a track, via or pad); only an open end is extended.`,
      );
    }
    throw new EditError(`extend ${net}: no track of ${net} ends at ${at}.`);
  }

  const { item, tip, base } = open;
  const old = distance(tip, base);
  const length = old + by;
  // Compared in whole nanometres, so that rounding noise does not refuse a segment of exactly half
  // its width. At width 0.25, a 1 mm segment may lose 0.875 mm and keep 0.125, but not 0.9.
  if (toIU(length) < toIU(item.width / 2)) {
    throw new EditError(
      `extend ${net}: the segment ending at ${at} is ${mmText(toIU(old))} mm; it cannot be shortened by ` +
        `${Math.abs(by)} mm (it keeps at least half its width, ${item.width / 2} mm).`,
    );
  }
  const [start, other] = item.points;
  // The end moves along the segment's own line, so its direction stays. With the base at 0, 0 and
  // the tip at 3, 4 the old length is 5: `by` 5 leads to 6, 8, and -2.5 to 1.5, 2.
  return {
    node: item.node,
    atStart: distance(tip, start!) < distance(tip, other!),
    to: [tip[0] + ((tip[0] - base[0]) * by) / old, tip[1] + ((tip[1] - base[1]) * by) / old],
    from: tip,
    base,
    length,
    width: item.width,
    layer: item.layers[0]!,
    uuid: item.uuid,
  };
}
