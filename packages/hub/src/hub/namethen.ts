// The person may rename a design's files. What asks for a version of one names it as it is called now, and what is told
// of one by an earlier name is about that file.

import { rename } from "node:fs/promises";
import { dirname, extname, join, posix } from "node:path";
import { sheetId } from "@gavrovesk/kicad/schematic";
import { groupBy } from "@gavrovesk/protocol/lists";
import { underNames } from "../design/restore.js";
import { exists, readFile } from "../files.js";
import type { RawChange } from "../history.js";
import type { Hub } from "../hub.js";
import { projectSheets } from "../kicad/project.js";
import { requireProject } from "./core.js";
import { lately } from "./lately.js";

const SHEET = ".kicad_sch";

/** What has its name from the design or, as a sheet, an id: nothing else can be told by another name. */
const NAMED = /\.kicad_(?:sch|pcb|pro|dru)$/;

/** The design's files in a version, or on disk. */
interface Files {
  has(path: string): boolean | Promise<boolean>;
  /** The text of a sheet, or at least its first lines. */
  read(path: string): Promise<Buffer | null>;
  /** Whether the design has a sheet: its file may still be there when another has taken its place. */
  uses(sheet: string): Promise<boolean>;
}

/** A version's, with their names. */
interface Listed extends Files {
  names: readonly string[];
}

/** What a file of the design was called in a version; its own name where that version had no such file. */
export async function nameThen(hub: Hub, projectId: string, commit: string, path: string): Promise<string> {
  const { root } = requireProject(hub, projectId);
  const onDisk = (name: string) => join(root, name);
  const now = {
    has: (name: string) => exists(onDisk(name)),
    read: (name: string) => readFile(onDisk(name)).catch(() => null),
    uses: async (sheet: string) => {
      const design = (await hub.designOrNull(projectId))?.design;
      return !design?.sch || (await projectSheets(root, design.pro, design.sch)).has(sheet);
    },
  };
  return (await nameIn(await filesIn(hub, projectId, commit), now, path)) ?? path;
}

/**
 * The other name that a file had. KiCad gives each sheet an id, which stays as it is renamed, and the design's project
 * file and board have the name of its root sheet, if it has one.
 */
async function nameIn(then: Listed, now: Files, path: string): Promise<string | null> {
  if (!NAMED.test(path)) return null;
  const kind = extname(path);
  const sheet = withKind(path, SHEET);
  if ((await then.has(path)) || (await then.has(sheet))) return null;
  const id = idOf(await now.read(sheet));
  if (kind === SHEET && !id) return null;
  for (const name of then.names) {
    if (extname(name) !== kind) continue;
    // One that is still there is no other name of this one, but what it was copied from, unless this took its place.
    if ((await now.has(name)) && (kind !== SHEET || (await now.uses(name)) || !(await now.uses(path)))) continue;
    if (idOf(await then.read(withKind(name, SHEET))) === id) return name;
  }
  return null;
}

async function filesIn(hub: Hub, projectId: string, commit: string): Promise<Listed> {
  const history = hub.history(projectId);
  const tree = await history.tree(commit);
  const read = new Map<string, Promise<Buffer | null>>();
  return {
    names: [...tree.keys()],
    has: (name) => tree.has(name),
    read: (name) => {
      if (!read.has(name)) read.set(name, tree.has(name) ? history.read(commit, name) : Promise.resolve(null));
      return read.get(name)!;
    },
    uses: async (sheet) =>
      tree.has(withKind(sheet, ".kicad_pro")) || (await sheetsDrawn(hub, projectId, commit)).includes(sheet),
  };
}

/** The sheets that others in a version refer to. */
const sheetsDrawn = (hub: Hub, projectId: string, commit: string): Promise<string[]> =>
  lately(["drawn sheets", projectId, commit], async () => {
    const history = hub.history(projectId);
    const sheets = [...(await history.tree(commit))].flatMap(([path, { blob }]) =>
      path.endsWith(SHEET) ? { path, blob } : [],
    );
    const texts = await history.readBlobs(sheets);
    return sheets.flatMap(({ path }, i) =>
      [...String(texts[i]).matchAll(/"Sheet ?file" "([^"]+)"/g)].map(([, file]) => posix.join(dirname(path), file!)),
    );
  });

/** Of some files, those that a version no longer has, or no longer uses. */
export async function goneFrom(hub: Hub, projectId: string, commit: string, paths: readonly string[]) {
  const files = await filesIn(hub, projectId, commit);
  const gone = paths.map(async (path) => !files.has(path) || (path.endsWith(SHEET) && !(await files.uses(path))));
  const isGone = await Promise.all(gone);
  return paths.filter((_, i) => isGone[i]);
}

const withKind = (path: string, kind: string): string => path.slice(0, -extname(path).length) + kind;

const idOf = (sheet: Buffer | null): string | undefined =>
  sheet ? sheetId(sheet.toString("latin1", 0, 1000)) : undefined;

/** The files of a version that have other names in a later one; both of them, the old one first. */
export const renamedBetween = (
  hub: Hub,
  projectId: string,
  from: string,
  to: string,
): Promise<[was: string, is: string][]> =>
  lately(["renamed", projectId, from, to], async () => {
    const [then, now] = [await filesIn(hub, projectId, from), await filesIn(hub, projectId, to)];
    const renamed: [string, string][] = [];
    for (const name of now.names) {
      const was = await nameIn(then, now, name);
      if (was !== null) renamed.push([was, name]);
    }
    // The copy of a sheet has its id, too: where both have new names, nothing tells which is which.
    return [...groupBy(renamed, ([was]) => was).values()].flatMap((same) => (same.length === 1 ? same : []));
  });

/**
 * Gives the design in a folder that holds a version of it the names of today, by which KiCad is asked to read it. Its
 * other sheets keep those by which the version refers to them.
 */
export async function renameAsNow(hub: Hub, projectId: string, version: string, folder: string): Promise<void> {
  const { pro, sch, pcb } = (await hub.designOrNull(projectId))?.design ?? {};
  for (const path of [pro, sch, pcb, pro && withKind(pro, ".kicad_dru")]) {
    if (!path || (await exists(join(folder, path)))) continue;
    const then = await nameThen(hub, projectId, version, path);
    if (then !== path && dirname(then) === dirname(path)) await rename(join(folder, then), join(folder, path));
  }
}

/** What a file is called today that is told of by the name which it had. */
export const nameNow = (hub: Hub, projectId: string, path: string): string =>
  hub.renamed.get(projectId)?.get(path) ?? path;

/** A file at a version, by its name of today. */
export async function readThen(hub: Hub, projectId: string, version: string, path: string): Promise<Buffer> {
  return hub.history(projectId).read(version, await pathThen(hub, projectId, version, path));
}

/** Where a version has a file of today. */
export async function pathThen(hub: Hub, projectId: string, version: string, path: string): Promise<string> {
  const earlier = [...(hub.renamed.get(projectId) ?? new Map())].flatMap(([was, now]) => (now === path ? was : []));
  if (earlier.length === 0) return path;
  return lately(["path", projectId, version, path, earlier], async () => {
    const then = await hub.history(projectId).tree(version);
    return [path, ...earlier].find((name) => then.has(name)) ?? path;
  });
}

/** What differs between two versions, by the names of today: a file that only got another is the same. */
export const diffNow = async (hub: Hub, projectId: string, from: string, to: string): Promise<readonly RawChange[]> =>
  underNames(await hub.history(projectId).diffRaw(from, to), hub.renamed.get(projectId) ?? new Map());
