// Where order files come from and where they lie.

import { basename, join, posix, win32 } from "node:path";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { OrderFilesRequest } from "@gavrovesk/protocol/wire/fab";
import type { PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { exists, isFile, namesIn } from "../../files.js";
import { GERBER_FILE } from "./plot.js";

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

/**
 * The saved panel where it is the one to order: while its board is there and up to date, whatever was built
 * since, or when it is asked for.
 */
export async function savedPanel(
  root: string,
  status: PanelStatus,
  asked: OrderFilesRequest["panel"],
): Promise<{ file: string; buildId: string } | null> {
  const board = savedBoard(status);
  if (!board || asked === "build" || (status.stale && asked !== "saved") || !(await exists(join(root, board))))
    return null;
  return { file: join(root, board), buildId: status.saved!.buildId };
}

/**
 * The order files in a folder of the project that are not among those `known`, by their paths. `board` is
 * the file that is to be plotted.
 */
export async function othersIn(
  root: string,
  folder: string,
  board: string,
  known: Readonly<Record<string, string>>,
): Promise<string[]> {
  const gerber = posix.join(folder, "gerber");
  const plots = (await namesIn(join(root, gerber))).filter((name) => GERBER_FILE.test(name)).sort(naturalOrder);
  const own = orderFileNames(board).map((name) => posix.join(folder, name));
  const there = await Promise.all(own.map((path) => exists(join(root, path))));
  const found = [...own.filter((_, i) => there[i]), ...plots.map((name) => posix.join(gerber, name))];
  return found.filter((path) => !Object.hasOwn(known, path));
}

/** The order files in a folder of the project, whoever made them: those to send, and the plots beside them. */
export async function orderFilesIn(root: string, design: Design, folder: string, panel: PanelStatus | null) {
  const plotted = panel ? (savedBoard(panel) ?? panel.lastBuild?.files.pcb) : design.pcb;
  const all = plotted ? await othersIn(root, folderIn(designFolder(design), folder), plotted, {}) : [];
  const isPlot = (path: string) => GERBER_FILE.test(path);
  return { sent: all.filter((path) => !isPlot(path)), plots: all.filter(isPlot) };
}

export const savedBoard = ({ saved }: PanelStatus) => saved?.files.find((file) => file.endsWith(".kicad_pcb"));
