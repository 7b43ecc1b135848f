// Carries a schematic's changes onto a board, as KiCad's update from the schematic would: footprints exchanged, added
// and removed, pads put on nets, nets renamed, references, links, fields and flags set. All in memory: a refused
// operation throws `EditError` and the whole run yields nothing.
import { firstFew } from "@gavrovesk/protocol/text";
import { BoardFile } from "./board.js";
import { boardSetup } from "./boardsetup.js";
import { DEFAULT_FIELD_STYLE, type FieldStyle } from "./footprint.js";
import { boardNow, newDraft } from "./pcbops/run.js";
import {
  addFootprint,
  relink,
  removeFootprint,
  rename,
  setFields,
  setFlags,
  swapFootprint,
} from "./pcbsync/footprints.js";
import { renameNet, renameNets, setPadNets } from "./pcbsync/netops.js";
import { checkBoard, unusedNets } from "./pcbsync/nets.js";
import { openCopper } from "./pcbsync/open.js";
import type { Sync } from "./pcbsync/run.js";
import type { BoardEditOptions, BoardEditResult, BoardOp } from "./pcbsync/types.js";
import { randomUuid } from "./util.js";
import { refuseNewer, refuseOlder } from "./versions.js";

export { followPads } from "./pcbsync/follow.js";
export { withoutItemChange } from "./pcbsync/items.js";
export { wiresApart } from "./pcbsync/joined.js";
export {
  type CopperPad,
  checkBoard,
  copperPads,
  type PadContact,
  padNet,
  padNumbers,
  setPadNet,
  sharedUuids,
  stillUnconnected,
  touchingEnds,
  unusedNets,
  zoneOnPads,
} from "./pcbsync/nets.js";
export { withoutObjectChange } from "./pcbsync/objects.js";
export { lessDecidedSince, withoutFieldChange } from "./pcbsync/takeback.js";
export * from "./pcbsync/types.js";
export { withAllUses, withReferencesOf } from "./pcbsync/uses.js";
export { connectionsOf, leadingOn, tracksFrom } from "./pcbsync/wired.js";

export function editBoard(board: BoardFile, ops: readonly BoardOp[], options: BoardEditOptions = {}): BoardEditResult {
  refuseOlder("board", board.file, board.version);
  refuseNewer("board", board.file, board.version);
  const sync: Sync = {
    ...newDraft(board, options.uuid ?? randomUuid),
    summary: [],
    expect: [],
    addedNets: [],
    lost: [],
    warnings: [],
    style: fieldStyle(options.project),
    adding: new Set(),
    brought: new Map(),
    ends: undefined,
    names: undefined,
  };
  for (const op of ops) OPERATIONS.get(op.op)?.(sync, op);

  let final = boardNow(sync);
  const { summary, expect, addedNets, lost, warnings } = sync;
  const nets = (names: readonly string[]) => `${names.length === 1 ? "net" : "nets"} ${names.join(", ")}`;
  for (const [numbers, refs] of sync.brought)
    warnings.push(
      `${firstFew(refs, 8, ", ")}: ${numbers}, not from the schematic. An order would buy that: give each part its own number in the schematic.`,
    );
  if (addedNets.length > 0) summary.push(`added ${nets(addedNets)}`);
  const unused = final.syntax === 9 ? unusedNets(final) : undefined;
  if (unused) {
    final = new BoardFile(final.file, unused.text);
    summary.push(`removed unused ${nets(unused.dropped)}`);
  }
  checkBoard(final, new Set(ops.flatMap((op) => ("ref" in op ? op.ref : []))), board);
  return { text: final.text, summary, expect, addedNets, unconnected: openCopper(final, lost), warnings };
}

const OPERATIONS = new Map(
  Object.entries({
    swap_footprint: swapFootprint,
    set_pad_nets: setPadNets,
    rename_net: renameNet,
    rename_nets: renameNets,
    add_footprint: addFootprint,
    remove_footprint: removeFootprint,
    rename,
    set_fields: setFields,
    relink,
    set_flags: setFlags,
  } satisfies { [Name in BoardOp["op"]]: (sync: Sync, op: Extract<BoardOp, { op: Name }>) => void }),
) as ReadonlyMap<string, (sync: Sync, op: BoardOp) => void>;

/** The look of the fields that an edit adds: what the project's defaults say, KiCad's where they say nothing. */
export function fieldStyle(project?: string): FieldStyle {
  const defaults = boardSetup(project).defaults ?? {};
  const length = (name: string, usual: number) => {
    const value = defaults[name];
    return typeof value === "number" && Number.isFinite(value) ? value : usual;
  };
  return {
    width: length("fab_text_size_h", DEFAULT_FIELD_STYLE.width),
    height: length("fab_text_size_v", DEFAULT_FIELD_STYLE.height),
    thickness: length("fab_text_thickness", DEFAULT_FIELD_STYLE.thickness),
    italic: defaults.fab_text_italic === true,
    upright: defaults.fab_text_upright === true,
  };
}
