// The SPICE models that steps bring into the project's folder. No version of the design holds them, so each is kept
// beside the versions, and goes and comes back with the parts that name it. Other people's models are left alone. A
// path stands for one text for good: an Undo finds a model by its path alone.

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
/** A part of the person's own library may have been saved with its model. */
const NAMING = /\.kicad_(?:sch|sym)$/;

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
 * After a restore, and after an edit that `brought` models along: removes those that nothing names any more, which it
 * answers, and brings those back that a part names again. Never fails: the design is as asked for by then.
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
  const named = before && after ? await namedIn(hub, projectId, before, after) : null;
  if (!named || !after) return [];
  const { root } = requireProject(hub, projectId);
  // Of staged changes, all models come along, also those that were staged over.
  const was = new Set([...named.was, ...brought.map(({ path }) => path)]);
  await bringBack(hub, projectId, was, named.is);
  const removed: string[] = [];
  for (const path of was) {
    const ours = named.is.has(path) ? null : await keptModel(hub, projectId, path);
    const there = ours && (await readOrNull(join(root, path)));
    if (!there?.equals(ours!) || (await isNamed(hub, projectId, path, after))) continue;
    await writeFiles(root, [{ path, data: null, expect: sha256(there) }]);
    removed.push(path);
  }
  return removed;
}

/**
 * After a save of somebody else's: KiCad may have had a sheet as it was before its model was replaced, or git may have
 * brought that back. Never fails.
 */
export async function followSaved(hub: Hub, projectId: string, before: string, after: string): Promise<void> {
  const follow = async () => {
    const named = await namedIn(hub, projectId, before, after);
    if (named) await bringBack(hub, projectId, named.was, named.is);
  };
  await follow().catch(logFailure("Bringing back the SPICE models that a saved sheet names"));
}

async function bringBack(hub: Hub, projectId: string, was: ReadonlySet<string>, is: ReadonlySet<string>) {
  const { root } = requireProject(hub, projectId);
  for (const path of is) {
    if (was.has(path) || (await readOrNull(join(root, path)))) continue;
    const data = await keptModel(hub, projectId, path);
    if (data) await writeFiles(root, [{ path, data, expect: null }]);
  }
}

/**
 * The models that parts name in the sheets that differ between two versions, as each has them; null without a design.
 */
async function namedIn(hub: Hub, projectId: string, before: string, after: string) {
  const design = (await hub.designOrNull(projectId))?.design;
  if (!design) return null;
  const history = hub.history(projectId);
  const sheets = (await history.diffRaw(before, after)).filter(({ path }) => SHEET.test(path));
  const names = async (side: "oldBlob" | "newBlob") => {
    const texts = await history.readBlobs(
      sheets.flatMap((sheet) => (sheet[side] ? { ...sheet, blob: sheet[side] } : [])),
    );
    const found = texts.flatMap((text) => [...String(text).matchAll(LIBRARY)].map(([, name]) => name!));
    return new Set(found.map((name) => posix.join(dirname(design.pro), name)));
  };
  return { was: await names("oldBlob"), is: await names("newBlob") };
}

/** A part's model in the project's folder. */
const LIBRARY = /\(property "Sim\.Library" "\$\{KIPRJMOD\}\/([^"]+)"/g;

/**
 * Whether any sheet or symbol library has the file's name, on disk, in the newest version or in a chat's staged
 * changes, or a model that may include it.
 */
async function isNamed(hub: Hub, projectId: string, path: string, newest: string): Promise<boolean> {
  const { root } = requireProject(hub, projectId);
  const isIn = (text: Buffer | string | null) => text?.includes(basename(path)) ?? false;
  const beside = (await namesIn(join(root, dirname(path)))).map((name) => join(dirname(path), name));
  const others = beside.filter((file) => basename(file) !== basename(path) && isFile(join(root, file)));
  const sheets = (await discoverDesigns(root)).map((design) => allSchematics(root, design));
  for (const file of [...(await Promise.all(sheets)).flat(), ...others])
    if (isIn(await readTextOrNull(join(root, file)))) return true;
  const history = hub.history(projectId);
  const drafts = Object.values(hub.state.threads).flatMap(({ draft, ...thread }) =>
    thread.projectId === projectId && draft ? draft.head : [],
  );
  for (const version of [newest, ...drafts]) {
    const files = [...(await history.tree(version))].map(([path, { blob }]) => ({ path, blob }));
    if ((await history.readBlobs(files.filter((file) => NAMING.test(file.path)))).some(isIn)) return true;
  }
  return false;
}
