// What the last write of a target's order files into the project answered, and what the files were made for. It is kept in
// the hub's home, and counts only while the files in the project are still those.

import { join } from "node:path";
import type { OrderFilesResult, OrderTarget } from "@gavrovesk/protocol/wire/fab";
import { hashFile, nullIfMissing, readJsonOrNull, replacePrivate } from "../../files.js";
import { type Fab, fabOf } from "../registry.js";

export interface WrittenOrder {
  answer: OrderFilesResult;
  /** Its id. */
  fab: string;
  /** The panel build that was plotted. */
  buildId: string | null;
  /** The hash of the board's files, for a panel of those that it was built from. */
  sourceSha: string;
  /** The hashes of the zip, the BOM and the placements, by their paths in the project. */
  files: Record<string, string>;
}

const place = (dataDir: string, projectId: string, target: OrderTarget) =>
  join(dataDir, "cache", "fab", projectId, `${target}.json`);

export const keepWritten = (dataDir: string, projectId: string, target: OrderTarget, written: WrittenOrder): void =>
  replacePrivate(place(dataDir, projectId, target), JSON.stringify(written));

/** Null when there is none, or one of its files has been changed or removed since. */
export async function lastWritten(
  dataDir: string,
  projectId: string,
  target: OrderTarget,
  root: string,
): Promise<WrittenOrder | null> {
  const written = (await readJsonOrNull(place(dataDir, projectId, target))) as WrittenOrder | null;
  for (const [path, hash] of Object.entries(written?.files ?? {}))
    if ((await hashFile(join(root, path)).catch(nullIfMissing)) !== hash) return null;
  return written;
}

/** Why files are not the ones to order with now. `buildId` is that of the panel that would be plotted. */
export function faultOf(
  written: WrittenOrder,
  now: { fab: Fab; sourceSha: string | null; buildId: string | null },
): string | null {
  if (written.fab !== now.fab.id) return `written for ${fabOf(written.fab).name}`;
  if (written.sourceSha !== now.sourceSha) return "written before the board’s last change";
  return now.buildId !== null && written.buildId !== now.buildId ? `written before panel build ${now.buildId}` : null;
}
