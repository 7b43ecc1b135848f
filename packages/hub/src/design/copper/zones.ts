// The copper operations on zones. KiCad fills them afterwards.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { zoneNode } from "@gavrovesk/kicad/pcbops";
import { wholeOutline } from "@gavrovesk/kicad/route";
import { zones } from "@gavrovesk/kicad/zones";
import type { Point } from "@gavrovesk/protocol/point";
import type { AreaShape, ZoneEditOp, ZoneOp } from "../pcbops/types.js";
import { apply, type CopperRun } from "./run.js";

/**
 * Every refusal comes before `apply`, so a zone that is turned down leaves the run's board and
 * counts as they were.
 */
export function zone(run: CopperRun, op: ZoneOp): void {
  const { net, layers, outline, name, priority, minWidth, thermal } = op;
  const { kind, clearance: own } = run.settings.geometry(net);
  const polygon = outline === "board" ? wholeOutline(run.board) : cornersOf(outline);
  // Without a polygon, the outline's box tells the two causes apart: no box means that nothing is
  // drawn yet, a box means that the lines do not close.
  if (!polygon && !boardOutline(run.board).box)
    throw new EditError(`zone ${name}: the board has no outline yet; draw it first (pcb_edit outline).`);
  if (!polygon)
    throw new EditError(`zone ${name}: the board outline does not close; give the zone a rect or a polygon.`);
  // Keepouts may share the name; only another copper zone stands in the way.
  if (zones(run.board).some((other) => !other.keepout && other.name === name)) {
    throw new EditError(
      `zone ${name}: a zone of that name is on the board; change it with zone_edit, or give another name.`,
    );
  }
  // What the operation gives wins; otherwise the clearance is that of the net's geometry, and only
  // a high-current net gets solid pads.
  const { clearance = own, connect = kind === "high-current" ? "solid" : "thermal" } = op;
  apply(run, [
    {
      op: "zone",
      net,
      layers,
      name,
      polygon,
      ...(priority !== undefined && { priority }),
      clearance,
      ...(minWidth !== undefined && { minWidth }),
      ...(thermal && { thermal }),
      connect,
    },
  ]);
  run.zones++;
  // Set here directly, since a zone makes no `promise`: the step's own nets stay as they are, and
  // `settleCopper` hears nothing of it.
  run.nets.add(net);
  for (const layer of layers) run.layers.add(layer);
  const shape = outline === "board" ? "the board outline" : `${polygon.length} corners`;
  run.summary.push(
    `zone ${name} (${net}) on ${layers.join(", ")}: ${shape}, clearance ${clearance} mm, ${connect} pad connections` +
      (priority ? `, priority ${priority}` : ""),
  );
}

export function zoneEdit(run: CopperRun, { zone, cut: shape, set }: ZoneEditOp): void {
  const cut = shape && cornersOf(shape);
  apply(run, [{ op: "zone_edit", zone, ...(cut && { cut }), ...(set && { set }) }]);
  run.zones++;
  // Either part may be absent and is then filtered out; a rect as the cut reads "cut 4-cornered
  // hole".
  const done = [cut && `cut ${cut.length}-cornered hole`, set && `settings ${Object.keys(set).join(", ")}`];
  run.summary.push(`zone ${zone}: ${done.filter(Boolean).join("; ")}`);
}

export function zoneDelete(run: CopperRun, { zone }: { zone: string }): void {
  apply(run, [{ op: "zone_delete", zone }]);
  run.zones++;
  run.summary.push(`zone ${zone} deleted`);
}

/**
 * A rect wins over a polygon. One at 10, 20 of size 5 by 3 gives (10, 20), (15, 20), (15, 23),
 * (10, 23).
 */
export function cornersOf({ rect, polygon }: AreaShape): Point[] {
  if (!rect) return polygon!;
  const {
    at: [x, y],
    size: [w, h],
  } = rect;
  return [
    [x, y],
    [x + w, y],
    [x + w, y + h],
    [x, y + h],
  ];
}

/** The net of the copper zone that a name, a uuid or NET@LAYER names; null without one or without a net. */
export function zoneNet(board: BoardFile, id: string): string | null {
  try {
    const node = zoneNode(board, id);
    // Compared by identity, so both lookups must get the same board.
    return zones(board).find((zone) => zone.node === node)?.net ?? null;
  } catch (error) {
    // A name that finds no zone is an answer here, not a failure; other errors go on.
    if (error instanceof EditError) return null;
    throw error;
  }
}
