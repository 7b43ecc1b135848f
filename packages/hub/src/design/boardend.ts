// The end that every change of pads and copper comes to: KiCad fills the zones of a scratch copy anew, and what it then
// reads back and checks there is the board as it will be saved.

import { join } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import type { BoardOp } from "@gavrovesk/kicad/pcbsync";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { findingKey, isOfFill } from "./pcbedit/findings.js";
import type { HubCalls } from "./pcbedit/job.js";
import { hasFills, type RefillRequest, refill } from "./refill.js";
import { replaceFile } from "./sheets.js";
import { withStandingFills } from "./standingfills.js";

export interface ChangedBoard extends Omit<RefillRequest, "root" | "check"> {
  /** A scratch copy of the design, which gets the board. */
  folder: string;
  /** Whether the design has a schematic to compare the board with. */
  parity: boolean;
  /** Whether pads or copper changed, so that the zones must keep clear of other things. */
  refill: boolean;
  /** Other states of the board, whose fills it takes where KiCad would make the same. */
  standing?: readonly string[];
  /** False where nobody asks what KiCad's DRC finds on the whole board, which KiCad 10 would tell as it fills it. */
  isChecked?: boolean;
}

export interface BoardEnd {
  text: string;
  bytes: Uint8Array;
  /** How many zones KiCad filled; absent when there was nothing to fill. */
  zones?: number;
  /** How many new teardrops KiCad made. */
  teardrops?: number;
  /** Why KiCad could not fill them: the board has its old fills. */
  fault?: string;
}

export async function endBoard(
  { folder, parity, refill: isDue, standing = [], isChecked = true, ...request }: ChangedBoard,
  hub: Pick<HubCalls, "fillZones" | "keepReport" | "noteFilled">,
): Promise<BoardEnd> {
  const { pcb, text } = request;
  const check = isChecked && { check: { dir: folder, parity } };
  const stands = isDue && standing.length > 0 ? withStandingFills(text, standing) : null;
  const filled =
    isDue && stands === null && hasFills(text)
      ? await refill({ ...request, root: folder, ...check }, (job) => hub.fillZones(job))
      : { text: stands ?? text };
  const now = "error" in filled ? text : filled.text;
  const bytes = new TextEncoder().encode(now);
  await replaceFile(join(folder, pcb), bytes);
  if ("error" in filled) return { text: now, bytes, fault: filled.error };
  if ("zones" in filled) await hub.noteFilled(folder);
  // KiCad 10 checks the board as it fills it
  if ("report" in filled && filled.report !== undefined) await hub.keepReport(folder, filled.report);
  return { text: now, bytes, ...("zones" in filled && { zones: filled.zones, teardrops: filled.teardrops }) };
}

/**
 * What KiCad finds on a board before a change that fills its zones. Where the person has moved something without
 * filling them anew, the old fills are at fault, and go with any such change.
 * @param place puts the design into a scratch folder, where KiCad then fills the board
 * @param after what KiCad finds after the change, where that is known. On a large board another check takes a minute.
 */
export async function withoutOldFills(
  found: readonly Finding[],
  place: () => Promise<Omit<ChangedBoard, "refill">>,
  hub: Pick<HubCalls, "fillZones" | "keepReport" | "noteFilled" | "isFilled">,
  check: (folder: string) => Promise<readonly Finding[]>,
  after: readonly Finding[] | null = null,
): Promise<readonly Finding[]> {
  const ofFills = (findings: readonly Finding[]) => findings.filter(isOfFill).map(findingKey).sort().join("\n");
  const old = ofFills(found);
  // What new fills leave as it was, no old one was at fault for.
  if (old === "" || (after && ofFills(after) === old) || (await hub.isFilled())) return found;
  const board = await place();
  const { fault, text } = await endBoard({ ...board, refill: true }, hub);
  return fault !== undefined || text === board.text ? found : check(board.folder);
}

/** Whether operations that carry the schematic onto the board changed a pad, or joined two nets there. */
export function changesPads(before: BoardFile, after: BoardFile, ops: readonly BoardOp[]): boolean {
  const renames = new Map(ops.flatMap((op) => (op.op === "rename_nets" ? [...op.renames] : [])));
  const nets = new Set(before.netNames());
  if ([...renames.values()].some((net) => nets.has(net))) return true;
  const old = new Map(before.footprints().map((footprint) => [footprint.uuid, footprint]));
  const refs = ops.flatMap((op) => (op.op === "set_pad_nets" || op.op === "swap_footprint" ? op.ref : []));
  return refs.some((ref) => {
    const now = after.footprint(ref);
    const was = now && old.get(now.uuid);
    const shape = ({ pads }: typeof now & object, names: ReadonlyMap<string, string>) =>
      JSON.stringify(
        pads.map(({ net = "", at, angle, size, layers, shape }) => [
          names.get(net) ?? net,
          at,
          angle,
          size,
          layers,
          shape,
        ]),
      );
    return !!now && (!was || shape(now, new Map()) !== shape(was, renames));
  });
}
