// What people call schematic files. The names that their sheets have in KiCad are another matter: one file
// can be drawn as several sheets.

import { unique } from "../lists.js";
import { allOf, lastPart } from "../text.js";
import type { NetlistNet, NetlistPart } from "./reports.js";

/** The files of the sheets that a net's pins are drawn in. */
export const filesOfNet = (
  { nodes }: Pick<NetlistNet, "nodes">,
  parts: ReadonlyMap<string, Pick<NetlistPart, "sheet">>,
): string[] => unique(nodes.flatMap(({ ref, sheet }) => sheet ?? parts.get(ref)?.sheet ?? []));

/** A schematic file's name without its folder and ending. */
export const sheetLabel = (file: string): string => lastPart(file).replace(/\.kicad_sch$/, "");

/** The same of several files, in their order: those that share a name have their folders with it. */
export function sheetLabels(files: readonly string[]): string[] {
  const labels = files.map(sheetLabel);
  const isAlone = (label: string) => labels.indexOf(label) === labels.lastIndexOf(label);
  return labels.map((label, i) => (isAlone(label) ? label : files[i]!.replace(/\.kicad_sch$/, "")));
}

/** What Vesk doesn't know of a schematic with several top-level sheets. */
export function unreadText(files: readonly string[]): string {
  const [sheets, are, their, draw] =
    files.length === 1
      ? ["The sheet", "is", "Its", "Draw it there as a sheet."]
      : ["The sheets", "are", "Their", "Draw them there as sheets."];
  return `${sheets} ${allOf(sheetLabels(files))} ${are} missing in parts, nets and checks: KiCad’s command-line tool reads only the root sheet and what it draws. ${their} parts on the board count as not in the schematic. ${draw}`;
}

/** Of a sheet's path relative to the project's folder. On another drive of Windows it is absolute. */
export const liesOutside = (file: string): boolean => /^(?:\.\.\/|\/|[A-Za-z]:)/.test(file);
