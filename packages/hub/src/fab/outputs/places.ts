// Where order files come from and where they lie.

import { basename, join, posix, win32 } from "node:path";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { exists, isFile, statOrNull } from "../../files.js";

/** The zip, the BOM and the placements of a board file. */
export function orderFileNames(board: string): [zip: string, bom: string, cpl: string] {
  const stem = basename(board, ".kicad_pcb");
  return [`${stem}-gerbers.zip`, `${stem}-bom.csv`, `${stem}-cpl.csv`];
}

/** A folder named from the design's own as a path in the project; empty for the project's root. */
export function folderIn(designFolder: string, folder: string): string {
  const path = posix.join(designFolder, folder.replaceAll("\\", "/"), ".").replace(/\/$/, "");
  if (win32.parse(folder).root !== "" || path === ".." || path.startsWith("../")) {
    throw new Error(`${folder} is outside the project.`);
  }
  if (/(?:^|\/)\.git(?:\/|$)/i.test(path)) throw new Error(`${folder} is git’s own folder.`);
  return path === "." ? "" : path;
}

/** Refuses a folder of the project that can't be made because a file has its name, or that of one above it. */
export function checkFolder(root: string, folder: string): void {
  for (let path = folder; path !== "." && path !== ""; path = posix.dirname(path)) {
    if (isFile(join(root, path))) throw new Error(`${path} is a file: choose another folder.`);
  }
}

export const designFolder = ({ pro }: Design): string => posix.dirname(pro);

/** The saved panel's board while it is there and up to date: then it is plotted, whatever was built since. */
export async function savedPanel(root: string, status: PanelStatus): Promise<{ file: string; buildId: string } | null> {
  const board = savedBoard(status);
  if (!board || status.stale || !(await exists(join(root, board)))) return null;
  return { file: join(root, board), buildId: status.saved!.buildId };
}

/** The order files in a folder of the project, and what has happened since the oldest of them was written. */
export async function foundOrderFiles(
  root: string,
  design: Design,
  folder: string,
  panel: PanelStatus | null,
  plottedBuild: string | undefined,
): Promise<{ files: string[]; filesBefore: string | null }> {
  const plotted = panel ? (savedBoard(panel) ?? panel.lastBuild?.files.pcb) : design.pcb;
  const changed = async (path: string) => (await statOrNull(join(root, path)))?.mtimeMs;
  const files: string[] = [];
  let oldest = Infinity;
  for (const name of plotted ? orderFileNames(plotted) : []) {
    const path = posix.join(folderIn(designFolder(design), folder), name);
    const at = await changed(path);
    if (at === undefined) continue;
    files.push(path);
    oldest = Math.min(oldest, at);
  }
  if (design.pcb && oldest < ((await changed(design.pcb)) ?? 0))
    return { files, filesBefore: "the board’s last change" };
  const build = panel?.lastBuild;
  const stands = build && (panel.saved && !panel.stale ? panel.saved.buildId === build.id : panel.buildCurrent);
  // Files that are younger than a build may still be of the panel that was saved until that build replaced it.
  const outdated = stands && (oldest < build.at || (plottedBuild ?? build.id) !== build.id);
  return { files, filesBefore: outdated ? `panel build ${build.id}` : null };
}

const savedBoard = ({ saved }: PanelStatus) => saved?.files.find((file) => file.endsWith(".kicad_pcb"));
