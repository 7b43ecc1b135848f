// One project's state on disk, for the Project dialog. It only reads, and what can't be read is left out or null.

import { readdir, stat } from "node:fs/promises";
import { join, posix, sep } from "node:path";
import { kicadOf } from "@gavrovesk/kicad/versions";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { ProjectInfo } from "@gavrovesk/protocol/wire/system";
import { fabs } from "../fab/registry.js";
import { defaultFabSettings, readFabSettings } from "../fab/settings.js";
import type { Chain, DesignHistory } from "../history.js";
import { allSchematics, type Design } from "../kicad/designs.js";
import { type Kicad, nameOf } from "../kicad/register.js";
import { readStart } from "../kicad/settings.js";

export interface ProjectInfoInputs extends Pick<ProjectInfo, "root" | "home"> {
  design: Design | null;
  kicad: Kicad | null;
  history: DesignHistory;
  /** Those whose newest step counts. */
  chains: readonly Chain[];
}

/**
 * The four parts don't depend on each other and are read at once. Without a design, files and
 * outputs are empty; a history that can't be read becomes null and doesn't fail the rest.
 */
export async function projectInfo(inputs: ProjectInfoInputs): Promise<ProjectInfo> {
  const { root, design, kicad, home } = inputs;
  const [files, vesk, kept, outputs] = await Promise.all([
    design ? designFiles(root, design) : [],
    ownFiles(root),
    inputs.history.whereabouts(inputs.chains).catch(() => null),
    design ? outputFolders(root, design) : [],
  ]);
  const history = kept && { repo: kept.own ? kept.workTree : kept.gitDir, own: kept.own, latest: kept.latest };
  return {
    root,
    files,
    cli: kicad && { path: nameOf(kicad), version: kicad.version || null },
    vesk,
    history,
    home,
    outputs,
  };
}

/**
 * The files are added one after another, not in parallel, so the list keeps its order: project,
 * schematics, board. A file that is missing stays in the list with null for its time.
 */
async function designFiles(root: string, design: Design): Promise<ProjectInfo["files"]> {
  const { pro, sch, pcb } = design;
  const files: ProjectInfo["files"] = [];
  const add = async (path: string, kind: ProjectInfo["files"][number]["kind"]) => {
    const file = join(root, path);
    const kicad = kind === "project" ? null : await formatOf(file, kind);
    files.push({ path, kind, modified: await modified(file), kicad });
  };
  await add(pro, "project");
  // When the sheets can't be gathered, the root schematic is still listed by itself.
  for (const sheet of sch ? await allSchematics(root, design).catch(() => [sch]) : []) await add(sheet, "schematic");
  if (pcb) await add(pcb, "board");
  return files;
}

/** The KiCad release whose format a file has, as its first bytes tell. */
export async function formatOf(file: string, kind: "schematic" | "board"): Promise<string | null> {
  // A file that starts with "(kicad_sch (version 20231120)" gives 20231120, which kicadOf turns
  // into a release. An unreadable file counts as empty text and gives null.
  const version = /\(version\s+(\d+)\)/.exec(await readStart(file, 512).catch(() => ""))?.[1];
  return version ? kicadOf(kind, Number(version)) : null;
}

async function ownFiles(root: string): Promise<ProjectInfo["vesk"]> {
  const entries = await readdir(join(root, ".gavrovesk"), { withFileTypes: true }).catch(() => []);
  const found: ProjectInfo["vesk"] = [];
  for (const entry of entries.sort((a, b) => naturalOrder(a.name, b.name))) {
    const path = `.gavrovesk/${entry.name}`;
    // An entry that vanished after the listing has no time and is left out. For a folder it is the
    // folder's own time, not that of the files in it.
    const at = await modified(join(root, path));
    if (at !== null) found.push({ path, dir: entry.isDirectory(), modified: at });
  }
  return found;
}

/** Those of the project's own settings, and those that another fab would have used. */
async function outputFolders(root: string, { pro, pcb }: Design): Promise<ProjectInfo["outputs"]> {
  const settings = await readFabSettings(root).catch(() => defaultFabSettings());
  const names = [settings, ...fabs()].flatMap(({ outputs: { folder } }) => [folder.board, folder.panel]);
  const own = posix.dirname(pcb ?? pro);
  const paths = ["panel", ...names].map((name) => posix.join(own, name));
  const found: ProjectInfo["outputs"] = [];
  // The separator at the end keeps panel2 from counting as inside panel, and a folder from
  // counting as inside itself.
  const isIn = (file: string, path: string) => file.startsWith(join(root, path) + sep);
  // Fabs may share folder names; the set visits each path once, with the project's own settings
  // ahead of the other fabs.
  for (const path of new Set(paths)) {
    // The joined paths are normalised, so one that leads out of the project begins with "..".
    if (path.split("/")[0] === "..") continue;
    // Files may go beside the design: all that is below it, such as its history, is no output.
    const recursive = posix.relative(path, own).split("/")[0] === "..";
    // With the design in hw, hw/panel is read with all below it, because the way back to hw is
    // "..". For hw itself that way is empty, so only its direct entries are read.
    const entries = await readdir(join(root, path), { recursive, withFileTypes: true }).catch(() => null);
    const at = await modified(join(root, path));
    const files = entries?.filter((entry) => entry.isFile() && !entry.name.startsWith("."));
    if (!files || at === null) continue;
    // One of these folders may be in another: the panel's order files are.
    const deeper = paths.filter((other) => isIn(join(root, other), path));
    // A file counts for the deeper output folder only, so the totals of nested folders don't
    // include it twice.
    const counted = files.filter(
      ({ parentPath, name }) => !deeper.some((other) => isIn(join(parentPath, name), other)),
    );
    // A folder without files is still listed, with 0. One whose files all belong to deeper folders
    // is left out, as those have entries of their own.
    if (counted.length > 0 || files.length === 0) found.push({ path, files: counted.length, modified: at });
  }
  return found;
}

const modified = async (path: string): Promise<number | null> => (await stat(path).catch(() => null))?.mtimeMs ?? null;
