// KiCad's report has nothing of a rule that the project ignores, as if KiCad had looked and found the board sound.

import { join } from "node:path";
import { boardSetup } from "@gavrovesk/kicad/boardsetup";
import type { Design, Finding } from "@gavrovesk/protocol/kicad/reports";
import { readTextOrNull } from "../../files.js";

/** Those without which nobody knows whether a board is connected as drawn, as KiCad's Board Setup calls them. */
const NEEDED = new Map([
  ["clearance", "Clearance violation"],
  ["shorting_items", "Items shorting two nets"],
  ["tracks_crossing", "Tracks crossing"],
  ["unconnected_items", "Missing connection between items"],
]);

/** The types of findings that are needed, and that a design's project ignores. */
export async function ignoredTypes(root: string, { pro }: Pick<Design, "pro">): Promise<string[]> {
  const project = await readTextOrNull(join(root, pro));
  return [...NEEDED.keys()].filter((type) => isIgnored(project, type));
}

/** @param project the project file's text */
export const isIgnored = (project: string | null, type: string): boolean =>
  boardSetup(project).rule_severities?.[type] === "ignore";

/** The finding by which nobody knows of open connections, if there is one. */
export const ignoredOpens = (findings: readonly Finding[]): Finding | undefined =>
  findings.find(({ type }) => type === ignoredType("unconnected_items"));

/** The type of the finding that tells of it. */
export const ignoredType = (type: string): string => `ignored_${type}`;

export const ignoredCheck = (type: string, file: string | null): Finding => ({
  source: "drc",
  severity: "error",
  type: ignoredType(type),
  description: `Not looked for: “${NEEDED.get(type)}” is set to Ignore in Board Setup › Violation Severity.`,
  excluded: false,
  file,
  items: [],
});
