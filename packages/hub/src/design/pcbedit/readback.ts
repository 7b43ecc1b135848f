// Compares a changed board, as KiCad reads it, with what its edit promised. What KiCad confirms is told in the summary,
// what it reads otherwise refuses the edit.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf, footprintChords } from "@gavrovesk/kicad/geometry";
import { outlineWidth, zoneNode } from "@gavrovesk/kicad/pcbops";
import { planeAreas, type ZoneInfo, zones } from "@gavrovesk/kicad/zones";
import { type Box, boxCorners } from "@gavrovesk/protocol/box";
import { round3 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import { type BoardFacts, checkBoardExpect, checkRoutes, gencadError, readFacts } from "../../kicad/boardfacts.js";
import type { LayoutRecord } from "../../layout/model.js";
import { classMismatches } from "../../layout/netclasses.js";
import { settleCopper } from "../copper.js";
import type { OpsByKind } from "../pcbops.js";
import type { EditJob, HubCalls } from "./job.js";
import { type Edited, refuse, refuseFound } from "./operations.js";

/**
 * Caps how many mismatches a refusal lists; the checks still look at all of them.
 */
const SHOWN = 10;

/** Has KiCad read the changed design in a folder. Answers whether it confirmed anything. */
export async function readBack(job: EditJob, edited: Edited, folder: string, hub: HubCalls): Promise<boolean> {
  const { board, parts, outline, project, classes, checks } = edited;
  if (!board) return false;
  // The list may already hold sentences from earlier steps, so the answer compares its length
  // before and after rather than asking whether it is empty.
  const confirmed = checks.length;
  const copper = settleCopper(edited.copper, board);
  // The export is made just when there is something to compare, and the three comparisons share
  // its facts. An edit that touches classes alone skips it.
  if (parts.length > 0 || copper.length > 0 || outline) {
    const facts = await readFacts(...(await hub.exportFacts(folder)));
    if (parts.length > 0) checks.push(partsRead(parts, facts));
    if (copper.length > 0) checks.push(copperRead(copper, facts));
    if (outline) checks.push(outlineRead(board, outline, outlineWidth(project ?? undefined), facts.outline));
  }
  // A failed class read becomes null here, which ends in a warning, while a failed export above
  // rejects the whole call.
  if (classes) await readClasses(edited, job.layout, classes.ids, await hub.classes(folder).catch(() => null));
  return checks.length > confirmed;
}

/**
 * Shared by the part and copper comparisons: an empty list passes, anything else refuses the edit
 * with the first few mismatches.
 */
function kept(broken: readonly string[]): void {
  if (broken.length > 0)
    refuseFound({
      text: "the board as KiCad reads it does not match the change",
      found: broken.slice(0, SHOWN),
    });
}

/**
 * Compares first and builds its sentence from what was asked for, not from the facts. Entries that
 * are not footprints count as pad nets.
 */
function partsRead(parts: Edited["parts"], facts: BoardFacts): string {
  kept(checkBoardExpect(parts, facts));
  const footprints = parts.filter(({ kind }) => kind === "footprint").length;
  const nets = parts.length - footprints;
  return `KiCad read back: ${plural(footprints, "footprint")} and ${plural(nets, "pad net")} as written.`;
}

function copperRead(copper: ReturnType<typeof settleCopper>, facts: BoardFacts): string {
  kept(checkRoutes(copper, facts));
  // Removed items are counted too, since a removal is confirmed by the item's absence from what
  // KiCad read.
  const count = (wanted: string) => copper.filter(({ kind }) => kind === wanted).length;
  const [segments, vias, gone] = [count("segment"), count("via"), count("gone")];
  const told = [
    segments > 0 && plural(segments, "segment"),
    vias > 0 && plural(vias, "via"),
    gone > 0 && `${plural(gone, "removed item")} gone`,
  ];
  return `KiCad read back: ${told.filter(Boolean).join(", ")} on their nets and layers.`;
}

/** Two lengths are the same within half a micrometre; KiCad's export knows long ones less exactly. */
const isSame = (a: number, b: number) => Math.abs(a - b) <= 0.0005 + gencadError(b);

/** Half as wide as the lines that mark edges in footprints may be, in mm. */
const MARK = 0.1;

/** Whether KiCad's box is larger just by the edges that parts bring along which still wait beside the board. */
function reachesToParts(board: BoardFile, drawn: Box, read: Box | null): boolean {
  // Builds the box that the drawn outline and the parts' own edge lines span together, and
  // compares it with KiCad's side by side. With an outline from 0, 0 to 100, 80 and a part edge
  // reaching x = 110, the box ends at 110, 80: a read x2 of 110.05 passes, 110.2 does not.
  const edges = new Set(["Edge.Cuts"]);
  const parts = board.footprintsWith(edges).flatMap((part) => footprintChords(part, edges));
  const whole = boxOf([...parts.flatMap(({ a, b }) => [a, b]), ...boxCorners(drawn)]);
  const sides = ["x1", "y1", "x2", "y2"] as const;
  // At least one part must bring edges along. Without that condition the box would be the drawn
  // outline itself, and the wide tolerance of MARK would replace the narrow one of isSame.
  return parts.length > 0 && read !== null && sides.every((side) => Math.abs(read[side] - whole[side]) <= MARK);
}

/**
 * Accepts KiCad's box in three forms: grown by half the line width, exactly as drawn, or stretched
 * by edges of parts. A missing box fits none of them and is refused.
 */
function outlineRead(board: BoardFile, drawn: Box, width: number, read: Box | null): string {
  const { x1, y1, x2, y2 } = drawn;
  const grown = (by: number) =>
    read !== null &&
    isSame(read.x1, x1 - by) &&
    isSame(read.y1, y1 - by) &&
    isSame(read.x2, x2 + by) &&
    isSame(read.y2, y2 + by);
  if (!grown(width / 2) && !grown(0) && !reachesToParts(board, drawn, read)) {
    const found = read ? `KiCad: ${read.x1}, ${read.y1} to ${read.x2}, ${read.y2}` : "KiCad reads no outline";
    refuse(`Not done: the outline as KiCad reads it does not match the change (${found}). Nothing was written.`);
  }
  return `KiCad read back: the outline, ${round3(x2 - x1)} × ${round3(y2 - y1)} mm.`;
}

async function readClasses(
  { checks, warnings }: Edited,
  layout: LayoutRecord,
  ids: readonly string[] | undefined,
  read: ReadonlyMap<string, readonly string[]> | null,
): Promise<void> {
  // Being unable to read the classes says nothing against the edit, so it warns and adds no check;
  // readBack then does not count the classes as confirmed.
  if (!read) {
    warnings.push("The Python bundled with KiCad could not read the classes back; LW-106 checks them once it can.");
    return;
  }
  const wrong = classMismatches(layout, read, ids);
  if (wrong.length > 0)
    refuseFound({
      text: `KiCad reads ${plural(wrong.length, "net")} in another class than the table says`,
      found: wrong.slice(0, SHOWN).map(({ net, got, want }) => `${net}: ${got} (table: ${want})`),
      help: "A pattern of the project (netclass_patterns) may give these nets another class first; change it in KiCad (Board Setup › Net Classes) or make the row the class KiCad keeps.",
    });
  // Without ids every row of the table counts, otherwise just the rows named.
  const rows = layout.classes.filter(({ id }) => ids?.includes(id) ?? true);
  // Nets of the table that KiCad did not report are left out of the count, and a net listed in
  // several rows counts once.
  const nets = new Set(rows.flatMap((row) => row.nets.filter((net) => read.has(net))));
  checks.push(
    `KiCad read back: ${plural(nets.size, "net")} in the classes the table gives (pcbnew, the project loaded).`,
  );
}

// Zones

type ZoneOp = OpsByKind["zone"];

/** Tells how KiCad filled the zones that were drawn or changed; answers whether all of them are there. */
export function readZones({ checks, warnings }: Edited, board: BoardFile, ops: readonly ZoneOp[]): boolean {
  // Deleted zones have no fill to report. With deletions alone the answer is false, as nothing was
  // there to find.
  const drawn = ops.filter((op) => op.op !== "zone_delete");
  let all = drawn.length > 0;
  const told = new Set<ZoneInfo>();
  for (const op of drawn) {
    const named = nameOf(op);
    const zone = zoneOf(board, op);
    if (!zone) {
      warnings.push(`The KiCad refill has no zone ${named}.`);
      all = false;
      continue;
    }
    // Several operations may lead to the same zone, which is then reported once.
    if (told.has(zone)) continue;
    told.add(zone);
    const label = `zone ${zone.name ?? named} (${zone.net ?? "no net"})`;
    const layers = [...new Set(zone.layers)];
    // A missing area and an area of zero both count as empty. That only warns: the zone exists, so
    // the answer stays true.
    const empty = layers.filter((layer) => !zone.area.get(layer));
    if (empty.length > 0) warnings.push(`${label} has no fill on ${empty.join(", ")} as KiCad fills it.`);
    const filled = layers.filter((layer) => !empty.includes(layer));
    if (filled.length > 0) {
      const areas = filled.map((layer) => `${layer} (${Math.round(zone.area.get(layer)!)} mm²)`);
      checks.push(`KiCad read back: ${label} filled on ${areas.join(", ")}.`);
    }
  }
  return all;
}

/** What an operation calls its zone: its name, its uuid or NET@LAYER. */
const nameOf = (op: ZoneOp) => (op.op === "zone" ? op.name : op.zone);

/**
 * Finds the zone on the board as it is after the edit; keepouts and teardrops never match.
 */
function zoneOf(board: BoardFile, op: Exclude<ZoneOp, { op: "zone_delete" }>): ZoneInfo | undefined {
  const copper = zones(board).filter(({ keepout, teardrop }) => !keepout && !teardrop);
  // A changed zone may have been renamed by the same operation, so its new name goes first: the
  // old one would no longer find it.
  const called = op.op === "zone" ? op.name : op.set?.name;
  if (called !== undefined) return copper.find((each) => each.name === called);
  try {
    // Without a new name, the operation's own reference is resolved to a node and matched by
    // identity. A reference that cannot be resolved counts as a missing zone.
    const node = zoneNode(board, nameOf(op));
    return copper.find((each) => each.node === node);
  } catch {
    return undefined;
  }
}

/** The sentence that refuses zones which take much of a plane that the layout plan has, or null. */
export function lostPlanes(
  layout: LayoutRecord,
  before: BoardFile,
  after: BoardFile,
  ops: readonly ZoneOp[],
): string | null {
  const [planesBefore, planesAfter] = [planeAreas(before), planeAreas(after)];
  for (const { role, net, layer } of layout.layers?.roles ?? []) {
    if (net === null || (role !== "ground" && role !== "power")) continue;
    // A plane without an entry has area 0, so one that vanished altogether counts as a full loss.
    const [had, has] = [planesBefore, planesAfter].map((areas) => areas.get(`${net} ${layer}`) ?? 0) as [
      number,
      number,
    ];
    // Tolerates a loss of up to 2 % of the plane, but at least 1 mm²: 100 mm² of 5000, yet 1 mm²
    // of 30, where 2 % would be 0.6. A plane that grew passes as well.
    if (had - has <= Math.max(1, 0.02 * had)) continue;
    const names = ops.map(nameOf);
    const subject = names.length === 1 ? `zone ${names[0]} takes` : `zones ${names.join(", ")} take`;
    // Each number is rounded by itself, so they may differ by one: 100.4 → 90.6 is told as a loss
    // of 10, from 100 to 91.
    const [loss, from, to] = [had - has, had, has].map(Math.round);
    // The first plane over the limit ends the search; later ones are not named.
    return `Not done: ${subject} ${loss} mm² of ${net}'s plane on ${layer} (${from} → ${to} mm²). Nothing was written.`;
  }
  return null;
}
