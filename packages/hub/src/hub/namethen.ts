// The person may rename a design's files. What asks for a version of one names it as it is called now.

import { extname, join } from "node:path";
import { exists, readFile } from "../files.js";
import type { Hub } from "../hub.js";
import { requireProject } from "./core.js";

const SHEET = ".kicad_sch";

/**
 * What a file of the design was called in a version; its own name where that version had no such file. KiCad
 * gives each sheet an id, which stays as it is renamed, and the design's project file and board have the name of
 * its root sheet, if it has one.
 */
export async function nameThen(hub: Hub, projectId: string, commit: string, path: string): Promise<string> {
  const { root } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const then = await history.tree(commit);
  const kind = extname(path);
  const sheet = withKind(path, SHEET);
  if (then.has(path) || then.has(sheet)) return path;
  const id = sheetId(await readFile(join(root, sheet)).catch(() => null));
  if (kind === SHEET && !id) return path;
  for (const name of then.keys()) {
    // One that is still there is no other name of this one, but what it was copied from.
    if (extname(name) !== kind || (await exists(join(root, name)))) continue;
    const its = withKind(name, SHEET);
    if (sheetId(then.has(its) ? await history.read(commit, its) : null) === id) return name;
  }
  return path;
}

const withKind = (path: string, kind: string): string => path.slice(0, -extname(path).length) + kind;

/** It stands in the file's first lines. */
const sheetId = (sheet: Buffer | null): string | undefined =>
  sheet ? /\(uuid "?([\da-f-]{36})"?\)/.exec(sheet.toString("latin1", 0, 1000))?.[1] : undefined;
