// What a build does with the panel's text. These run in a thread: a panel is as large as all its boards together.

import { writeFileSync } from "node:fs";
import { basename } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { child, childrenOf, parseCst } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { itemLayer } from "@gavrovesk/kicad/geometry";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelSettings, PanelSummary } from "@gavrovesk/protocol/wire/panel";
import type { Fab } from "../fab/registry.js";
import { readFileSync, readObject, replaceFile } from "../files.js";
import { checkBites } from "./bites.js";
import { isBite, panelCopies } from "./copies.js";
import { classifyDrc, type DrcReport } from "./drc.js";
import type { PanelFacts } from "./facts.js";
import { checkOutline, checkPieces } from "./outline.js";
import { checkPlanes } from "./planes.js";
import type { BoardReading } from "./reading.js";
import { uncut, vCutLines, withoutVCuts } from "./vcuts.js";
import { verifyPanel } from "./verify.js";

const PROJECT = "$" + "{KIPRJMOD}/";

export const finishFile = (pcb: string): void => writeFileSync(pcb, finishPanel(readFileSync(pcb, "utf8")));

/** KiKit's V-cut labels leave the outline's layer, and the 3D models are found from the project's `panel` folder. */
export function finishPanel(text: string): string {
  const edit = new TextEdit(text);
  for (const label of childrenOf(parseCst(text), "gr_text"))
    if (itemLayer(label) === "Edge.Cuts") edit.replace(child(label, "layer")!, '(layer "Cmts.User")');
  return withModelPaths(edit.apply(), (path) => {
    if (path.startsWith(PROJECT)) return `${PROJECT}../${path.slice(PROJECT.length)}`;
    // A drive letter, or a scheme such as that of embedded files.
    return /^(?:[$/\\]|[a-z][\w+-]*:)/i.test(path) ? path : `../${path}`;
  });
}

export const copyUncut = (pcb: string, copy: string): void =>
  writeFileSync(copy, withoutVCuts(readFileSync(pcb, "utf8")));

/** A copy of a finished panel that finds the models of the board in `folder` from anywhere. */
export function copyFor3d(pcb: string, copy: string, folder: string, scored: boolean): void {
  const text = readFileSync(pcb, "utf8");
  const absolute = `${folder.replaceAll("\\", "/").replaceAll('"', '\\"')}/`;
  const moved = (path: string) => path.replace(/^(?:\$\{KIPRJMOD\}\/)?\.\.\//, () => absolute);
  replaceFile(copy, withModelPaths(scored ? withoutVCuts(text) : text, moved));
}

/** Paths are given as they are written, with their escapes. */
const withModelPaths = (text: string, change: (path: string) => string) =>
  text.replace(/(\(model\s+")((?:[^"\\]|\\.)+)/g, (_, lead: string, path: string) => lead + change(path));

/** A panel that somebody went on with, as its file has it. The settings are today's. */
export function measurePanel(pcb: string, settings: PanelSettings, fab: Fab): PanelSummary {
  const panel = readBoard(pcb);
  const type = vCutLines(panel).length > 0 ? ("vcut" as const) : ("mousebites" as const);
  return verifyPanel(panel, [], { ...settings, cuts: { ...settings.cuts, type } }, fab).summary;
}

/**
 * The errors of a panel that somebody went on with. `checked` is false when KiCad left no reports of it and its board.
 */
export function judgeEdited(
  pcb: string,
  board: string,
  reports: string[],
  fitted: string[],
): { checked: boolean; errors: FabFinding[] } {
  const panel = readBoard(pcb);
  const [report, ofBoard] = reports.map((file) => readObject(file) as DrcReport | null);
  const findings = [...checkPieces(panel), ...checkBites(panel, report ?? null)];
  if (report && ofBoard) {
    findings.unshift(...checkPlanes(panel, readBoard(board)));
    const footprints = panel.footprints();
    const copies = panelCopies(footprints).copies.length || 1;
    const known = { copies, fitted: new Set(fitted), hasBites: footprints.some(isBite), board: panel };
    findings.push(...classifyDrc(report, ofBoard, known).findings);
  }
  return { checked: Boolean(report && ofBoard), errors: findings.filter(({ severity }) => severity === "error") };
}

const readBoard = (file: string) => new BoardFile(basename(file), readFileSync(file, "utf8"));

/** `files.board` is null unless the zones of both are filled; `classified` is, when the panel's DRC left no report. */
export function inspectPanel(
  files: { pcb: string; board: string | null; drc: string; boardDrc: string },
  source: Pick<BoardReading, "copied" | "fitted"> & { facts: PanelFacts },
  settings: PanelSettings,
  fab: Fab,
) {
  const panel = readBoard(files.pcb);
  const { summary, findings } = verifyPanel(panel, source.copied, settings, fab);
  if (files.board) findings.unshift(...checkPlanes(panel, readBoard(files.board)));
  const [report, ofBoard] = [files.drc, files.boardDrc].map((file) => readObject(file) as DrcReport | null);
  findings.push(...checkOutline(panel, source.facts, settings, fab), ...checkBites(panel, report ?? null));
  const fitted = new Set(settings.assembly === "none" ? [] : source.fitted);
  const board = settings.cuts.type === "vcut" ? uncut(panel) : panel;
  const known = { copies: summary.boards, fitted, hasBites: summary.mouseBites > 0, board };
  const classified = report ? classifyDrc(report, ofBoard ?? null, known) : null;
  return { summary, findings, classified };
}
