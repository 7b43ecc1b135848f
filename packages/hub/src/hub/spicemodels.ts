// The SPICE models that steps bring into the project's folder. No version of the design holds them, so each is kept beside
// the versions, and goes and comes back with the parts that name it. Other people's models are left alone.

import { basename, dirname, join, posix } from "node:path";
import type { EventBody } from "@gavrovesk/protocol/events";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { NewFile } from "../design/types.js";
import { writeFiles } from "../design/write.js";
import { readOrNull, readTextOrNull, sha256 } from "../files.js";
import { type Chain, modelChain } from "../history.js";
import type { Hub } from "../hub.js";
import { allSchematics } from "../kicad/designs.js";
import { logFailure, requireProject } from "./core.js";

const NAME = "model";
const SHEET = /\.kicad_sch$/;

const chainOf = (projectId: string, path: string): Chain => modelChain(sha256(`${projectId}\n${path}`).slice(0, 40));

/** Keeps the files that a step brings along. Never fails: that must keep nobody from adding a model. */
export async function keepModels(hub: Hub, projectId: string, files: readonly NewFile[]): Promise<void> {
  const history = hub.history(projectId);
  const keep = async ({ path, data }: NewFile) => {
    const chain = chainOf(projectId, path);
    const commit = await history.documentCommit([{ name: NAME, data }], null, `the model ${path}`);
    await history.advance(chain, commit, await history.head(chain));
  };
  for (const file of files) await keep(file).catch(logFailure(`Keeping ${file.path} for an Undo`));
}

type Restored = Pick<EventBody<"DesignRestored">, "projectId" | "before">;

/**
 * Removes the models that no part names any more after a restore, and brings those back that one names again. Never fails:
 * the design is as asked for by then.
 */
export const followModels = (hub: Hub, restored: Restored, after: string | null): Promise<void> =>
  follow(hub, restored, after).catch(logFailure("Restoring SPICE models"));

async function follow(hub: Hub, { projectId, before }: Restored, after: string | null): Promise<void> {
  const design = (await hub.designOrNull(projectId))?.design;
  if (!design || !before || !after) return;
  const { root } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const sheets = (await history.diffRaw(before, after)).filter(({ path }) => SHEET.test(path));
  const namedIn = async (side: "oldBlob" | "newBlob") => {
    const texts = await history.readBlobs(
      sheets.flatMap((sheet) => (sheet[side] ? { ...sheet, blob: sheet[side] } : [])),
    );
    const names = texts.flatMap((text) => [...String(text).matchAll(LIBRARY)].map(([, name]) => name!));
    return new Set(names.map((name) => posix.join(dirname(design.pro), name)));
  };
  const [was, is] = [await namedIn("oldBlob"), await namedIn("newBlob")];
  for (const path of new Set([...was, ...is])) {
    const version = was.has(path) && is.has(path) ? null : await history.head(chainOf(projectId, path));
    const ours = version && (await history.documentFile(version, NAME));
    if (!ours) continue;
    const there = await readOrNull(join(root, path));
    if (is.has(path) && !there) await writeFiles(root, [{ path, data: ours, expect: null }]);
    if (was.has(path) && there?.equals(ours) && !(await isNamed(root, design, path)))
      await writeFiles(root, [{ path, data: null, expect: sha256(there) }]);
  }
}

/** A part's model in the project's folder. */
const LIBRARY = /\(property "Sim\.Library" "\$\{KIPRJMOD\}\/([^"]+)"/g;

/** Whether any sheet has the file's name, such as one that the restore did not change. */
async function isNamed(root: string, design: Design, path: string): Promise<boolean> {
  for (const sheet of await allSchematics(root, design))
    if ((await readTextOrNull(join(root, sheet)))?.includes(basename(path))) return true;
  return false;
}
