// The SPICE models that steps bring into the project's folder. No version of the design holds them, so each is kept beside
// the versions, and goes and comes back with the parts that name it. Other people's models are left alone.
// A path stands for one text for good: an Undo finds a model by its path alone.

import { basename, dirname, join, posix } from "node:path";
import type { EventBody } from "@gavrovesk/protocol/events";
import type { NewFile } from "../design/types.js";
import { writeFiles } from "../design/write.js";
import { isFile, namesIn, readOrNull, readTextOrNull, sha256 } from "../files.js";
import { type Chain, modelChain } from "../history.js";
import type { Hub } from "../hub.js";
import { allSchematics, discoverDesigns } from "../kicad/designs.js";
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

/** The text that a path was given to; null for one that no step has brought yet. */
export async function keptModel(hub: Hub, projectId: string, path: string): Promise<Buffer | null> {
  const history = hub.history(projectId);
  const version = await history.head(chainOf(projectId, path));
  return version ? history.documentFile(version, NAME) : null;
}

type Changed = Pick<EventBody<"DesignRestored">, "projectId" | "before">;

/**
 * After a restore, and after an edit that `brought` models along: removes those that nothing names any more, which it answers,
 * and brings those back that a part names again. Never fails: the design is as asked for by then.
 */
export const followModels = (
  hub: Hub,
  changed: Changed,
  after: string | null,
  brought: readonly NewFile[] = [],
): Promise<string[]> =>
  follow(hub, changed, after, brought).catch((error) => {
    logFailure("Following the parts’ SPICE models")(error);
    return [];
  });

async function follow(
  hub: Hub,
  { projectId, before }: Changed,
  after: string | null,
  brought: readonly NewFile[],
): Promise<string[]> {
  const design = (await hub.designOrNull(projectId))?.design;
  if (!design || !before || !after) return [];
  const { root } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const sheets = (await history.diffRaw(before, after)).filter(({ path }) => SHEET.test(path));
  const namedIn = async (side: "oldBlob" | "newBlob") => {
    const texts = await history.readBlobs(
      sheets.flatMap((sheet) => (sheet[side] ? { ...sheet, blob: sheet[side] } : [])),
    );
    const names = texts.flatMap((text) => [...String(text).matchAll(LIBRARY)].map(([, name]) => name!));
    return names.map((name) => posix.join(dirname(design.pro), name));
  };
  // Of staged changes, all models come along, also those that were staged over.
  const was = new Set([...(await namedIn("oldBlob")), ...brought.map(({ path }) => path)]);
  const is = new Set(await namedIn("newBlob"));
  const removed: string[] = [];
  for (const path of new Set([...was, ...is])) {
    const ours = was.has(path) && is.has(path) ? null : await keptModel(hub, projectId, path);
    if (!ours) continue;
    const there = await readOrNull(join(root, path));
    if (is.has(path) && !there) await writeFiles(root, [{ path, data: ours, expect: null }]);
    if (was.has(path) && there?.equals(ours) && !(await isNamed(hub, projectId, path))) {
      await writeFiles(root, [{ path, data: null, expect: sha256(there) }]);
      removed.push(path);
    }
  }
  return removed;
}

/** A part's model in the project's folder. */
const LIBRARY = /\(property "Sim\.Library" "\$\{KIPRJMOD\}\/([^"]+)"/g;

/** Whether any sheet has the file's name, here or in a chat's staged changes, or a model that may include it. */
async function isNamed(hub: Hub, projectId: string, path: string): Promise<boolean> {
  const { root } = requireProject(hub, projectId);
  const isIn = (text: Buffer | string | null) => text?.includes(basename(path)) ?? false;
  const beside = (await namesIn(join(root, dirname(path)))).map((name) => join(dirname(path), name));
  const others = beside.filter((file) => basename(file) !== basename(path) && isFile(join(root, file)));
  const sheets = (await discoverDesigns(root)).map((design) => allSchematics(root, design));
  for (const file of [...(await Promise.all(sheets)).flat(), ...others])
    if (isIn(await readTextOrNull(join(root, file)))) return true;
  const history = hub.history(projectId);
  for (const { draft, ...thread } of Object.values(hub.state.threads)) {
    if (thread.projectId !== projectId || !draft) continue;
    const staged = [...(await history.tree(draft.head))].map(([path, { blob }]) => ({ path, blob }));
    if ((await history.readBlobs(staged.filter((file) => SHEET.test(file.path)))).some(isIn)) return true;
  }
  return false;
}
