// What an approval that was cut off has left in files that somebody has saved since. Made again, the draft would clash with
// its own half, so that is taken out of them, and the rest of the save stays.

import { unique } from "@gavrovesk/protocol/lists";
import type { Hub } from "../../hub.js";
import { logFailure, requireThread } from "../core.js";
import { tellFound } from "../outside.js";
import { restOf } from "../restore/halves.js";
import type { LeftPart } from "../types.js";
import { readDraftMeta, writeDraftMeta } from "./meta.js";

/**
 * For a caller that holds the project's section: takes out what it can. Answers the files that may hold a part of the draft
 * all the same, by their names on disk.
 */
export async function leftInDesign(hub: Hub, threadId: string): Promise<string[]> {
  const { projectId } = requireThread(hub, threadId);
  const { left: parts = [], ...meta } = await readDraftMeta(hub, threadId);
  if (parts.length === 0) return [];
  const paths = unique(parts.map(({ path }) => path));
  // The project's disk may be away.
  const recorded = await hub
    .history(projectId)
    .existing()
    .catch(() => null);
  if (!recorded) return paths;
  const left: LeftPart[] = [];
  for (const part of parts) left.push(...(await restOf(hub, projectId, part)));
  await writeDraftMeta(hub, threadId, { ...meta, ...(left.length > 0 && { left }) });
  // The rest of what was saved is the person's.
  await tellFound(hub, projectId).catch(logFailure("Telling what was saved outside"));
  return unique(left.map(({ path }) => path));
}
