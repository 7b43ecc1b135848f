// Edits a board by a list of layout operations, entirely in memory: answers the new text, which is what KiCad itself
// would have saved, and what KiCad must show once it reads the result. A refused operation throws `EditError` and
// the whole run yields nothing.
import { BoardFile } from "./board.js";
import { boardOutline } from "./geometry.js";
import { deleteRuleArea, keepout, mountingHole, ruleArea } from "./pcbops/areas.js";
import { deleteZone, editZone, extend, moveSegment, removeItems, track, via, zone } from "./pcbops/copper.js";
import { flip, lock, move, outline, place, rotate } from "./pcbops/placing.js";
import { boardNow, footprintOf, newDraft, type Run } from "./pcbops/run.js";
import { restack } from "./pcbops/stackup.js";
import type { BoardExpectation, BoardItemOp, BoardItemsOptions, BoardItemsResult, StackupOp } from "./pcbops/types.js";
import { randomUuid } from "./util.js";
import { refuseNewer, refuseOlder } from "./versions.js";

export {
  keepoutPoints,
  type RuleAreaGeometry,
  ruleAreaGeometry,
  ruleAreaNodes,
  simplePolygon,
} from "./pcbops/areas.js";
export { type ExtendedEnd, extendEnd, zoneNode } from "./pcbops/copper.js";
export * from "./pcbops/forms.js";
export * from "./pcbops/order.js";
export { hasRuleArea } from "./pcbops/refit.js";
export { footprintOf, refuseLocked } from "./pcbops/run.js";
export { type Restacked, restack } from "./pcbops/stackup.js";
export * from "./pcbops/types.js";

/**
 * The operations share one `Run`, so an operation finds what those before it in the list have
 * done. Order therefore matters: an area drawn around a footprint after a move lies at the new
 * place.
 */
export function editItems(
  board: BoardFile,
  ops: readonly BoardItemOp[],
  options: BoardItemsOptions = {},
): BoardItemsResult {
  refuseOlder("board", board.file, board.version);
  refuseNewer("board", board.file, board.version);
  const run: Run = {
    ...newDraft(board, options.uuid ?? randomUuid),
    summary: [],
    warnings: [],
    touched: new Set(),
    copper: false,
    project: options.project,
  };
  for (const op of ops) {
    const carryOut = OPERATIONS.get(op.op);
    carryOut?.(run, op);
  }
  // The text, the expected footprints and the outline are all read from this one board, so they
  // agree with each other.
  const final = boardNow(run);
  return {
    board: final,
    text: final.text,
    summary: run.summary,
    expect: [...run.touched].map((ref): BoardExpectation => {
      // `touched` is a set of references, and each is looked up after the last operation. A
      // footprint that was moved twice gives one expectation, with its final place.
      const { libId, at, angle, side } = footprintOf(final, ref);
      return { kind: "footprint", ref, footprint: libId, at, angle, side };
    }),
    outline: boardOutline(final).box,
    copper: run.copper,
    warnings: run.warnings,
  };
}

function stackup(run: Run, op: StackupOp): void {
  const { text, summary, moved, deleted } = restack(boardNow(run), op);
  // Restacking answers a whole new text, so the run's board is read afresh from it instead of
  // being edited in place.
  run.board = new BoardFile(run.board.file, text);
  // `||=` keeps a true that an earlier operation set, even if this restack moved and deleted
  // nothing.
  run.copper ||= moved + deleted > 0;
  run.summary.push(summary);
}

/**
 * `satisfies` pairs every operation name with a handler for that operation's own type, so an
 * operation added to `BoardItemOp` does not compile until it has an entry here. The cast then
 * drops that pairing, which a lookup by a runtime name cannot show to the compiler.
 */
const OPERATIONS = new Map(
  Object.entries({
    move,
    rotate,
    flip,
    place,
    lock,
    outline,
    keepout,
    rule_area: ruleArea,
    rule_area_delete: deleteRuleArea,
    mounting_hole: mountingHole,
    track,
    via,
    zone,
    zone_edit: editZone,
    zone_delete: deleteZone,
    remove: removeItems,
    segment: moveSegment,
    extend,
    stackup,
  } satisfies { [Name in BoardItemOp["op"]]: (run: Run, op: Extract<BoardItemOp, { op: Name }>) => void }),
) as ReadonlyMap<string, (run: Run, op: BoardItemOp) => void>;
