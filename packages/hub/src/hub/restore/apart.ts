// Where an Undo, Redo or restore leaves the board and its schematic apart. The board can't follow while KiCad holds it,
// say, or what is undone is itself a sync. That is told until it is so no more.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { FORMATS } from "@gavrovesk/kicad/versions";
import { leftApart } from "@gavrovesk/protocol/documents";
import type { PartApart } from "@gavrovesk/protocol/events";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import { partsApart } from "../../design/pcbedit/apart.js";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { requireProject, treeAsFound } from "../core.js";
import { drawnIn, inVersion } from "../drafts/effect.js";
import { designNetlist } from "../services.js";
import { inThread } from "../thread.js";

export type Restored = Pick<RestoreRecord, "before" | "after" | "files">;

/** Tells what a restore has left apart that was not so before, once it is written. */
export async function tellApart(hub: Hub, projectId: string, restored: Restored): Promise<void> {
  const { after } = restored;
  const parts = await partsLeftApart(hub, projectId, restored);
  if (after && parts.length > 0) hub.commit({ type: "BoardLeftApart", projectId, after, parts });
}

export async function partsLeftApart(
  hub: Hub,
  projectId: string,
  { before, after, files }: Restored,
): Promise<PartApart[]> {
  if (!before || !after || !files.some(({ path }) => /\.kicad_(?:pcb|sch)$/.test(path))) return [];
  const now = await apartNow(hub, projectId);
  if (!now?.length) return [];
  const project = requireProject(hub, projectId);
  // A try that was cut off may have changed one of the two alone, and a Redo need not mend
  // what its Undo has left apart.
  const { tried, undid } = project.restores.findLast((made) => made.after === after) ?? {};
  const known = wordsOf(await apartAt(hub, projectId, tried?.before ?? before));
  const told = wordsOf(leftApart(project, undid));
  let left = only(now, (ref, what) => !known.get(ref)?.includes(what) || told.get(ref)?.includes(what));
  // Somebody may have saved the design since, which may have parted the two as well.
  if (left.length > 0 && (await treeAsFound(hub, projectId)) !== (await hub.history(projectId).treeOf(after))) {
    const made = wordsOf(await apartAt(hub, projectId, after));
    left = only(left, (ref, what) => made.get(ref)?.includes(what));
  }
  return left.map(({ ref, how }) => ({ ref, how: how.slice(0, MOST) }));
}

/** Where board and schematic differ in a version, and did not in an earlier one. */
export async function partedSince(hub: Hub, projectId: string, from: string, to: string): Promise<PartApart[]> {
  const now = await apartAt(hub, projectId, to);
  const known = now.length > 0 ? wordsOf(await apartAt(hub, projectId, from)) : null;
  return known ? only(now, (ref, what) => !known.get(ref)?.includes(what)) : [];
}

const only = (parts: readonly PartApart[], holds: (ref: string, what: string) => boolean | undefined): PartApart[] =>
  parts
    .map(({ ref, how }) => ({ ref, how: how.filter((what) => holds(ref, what)) }))
    .filter(({ how }) => how.length > 0);

/** Looks what of it is still so. */
export async function followApart(hub: Hub, projectId: string): Promise<void> {
  const { apart = [] } = requireProject(hub, projectId);
  if (apart.length === 0) return;
  const found = await apartNow(hub, projectId);
  if (!found) return;
  const now = wordsOf(found);
  for (const { after, parts } of apart) {
    const left = parts.filter(({ ref, how }) => how.some((what) => now.get(ref)?.includes(what)));
    if (left.length < parts.length) hub.commit({ type: "BoardLeftApart", projectId, after, parts: left });
  }
}

/** Of one part: it may have a hundred pads on other nets. */
const MOST = 3;

const wordsOf = (parts: readonly PartApart[]) => new Map(parts.map(({ ref, how }) => [ref, how]));

/** Null where that can't be told now: KiCad may be missing, or the disk with the project. */
async function apartNow(hub: Hub, projectId: string): Promise<PartApart[] | null> {
  const found = (await hub.kicad()) && (await hub.designOrNull(projectId));
  if (!found) return null;
  const { pcb, sch } = found.design;
  return pcb && sch ? apartIn(found.root, pcb, await designNetlist(hub, projectId)) : [];
}

async function apartAt(hub: Hub, projectId: string, version: string): Promise<PartApart[]> {
  const kicad = await hub.kicad();
  const { design } = await hub.design(projectId);
  const found = await inVersion(hub, projectId, version, [], async (root) =>
    apartIn(root, design.pcb!, await drawnIn(kicad!, root, design)),
  );
  return found ?? [];
}

/** Null without the board's file, and for one from before KiCad 8, whose parts aren't read. */
async function apartIn(root: string, pcb: string, netlist: Netlist): Promise<PartApart[] | null> {
  const text = await readTextOrNull(join(root, pcb));
  if (text === null) return null;
  return text.length > LARGE ? inThread(import.meta.url, compared, [pcb, text, netlist]) : compared(pcb, text, netlist);
}

/** A thread takes longer to start than a board of this length takes to read. */
const LARGE = 1 << 20;

/** Threads call it. */
export function compared(file: string, text: string, netlist: Netlist): PartApart[] | null {
  const board = new BoardFile(file, text);
  return board.version < FORMATS.board[8] ? null : partsApart(board, netlist);
}
