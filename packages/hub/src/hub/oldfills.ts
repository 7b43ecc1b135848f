// DRC errors that are no fault of the design. KiCad's DRC takes a board's zones as they were last filled, so whatever
// was moved into a fill since then is an error there, until KiCad fills the zones anew.

import { type CheckRun, type Design, type Finding, isDrcError } from "@gavrovesk/protocol/kicad/reports";
import { isOfFill } from "../design/pcbedit/findings.js";
import type { Hub } from "../hub.js";
import { isFilled } from "../kicad/checks.js";

/** Whether something lies in a zone's fill or too near to it, which no fill does when it is made. */
const isTooNearFill = (finding: Finding): boolean =>
  isDrcError(finding) && isOfFill(finding) && /clearance$|^shorting_items$/.test(finding.type);

const itemsOf = ({ items }: Finding): string =>
  items
    .map(({ uuid }) => uuid)
    .sort()
    .join(" ");

/** Which of a board's findings are such errors. */
export async function oldFillErrors(
  hub: Hub,
  root: string,
  design: Design,
  findings: readonly Finding[],
): Promise<readonly Finding[]> {
  const near = new Set(findings.filter(isTooNearFill).map(itemsOf));
  if (near.size === 0) return [];
  const [kicad, ...fillers] = await Promise.all([hub.kicad(), hub.kicadFor(9), hub.kicadFor(10)]);
  const known = await Promise.all(fillers.map((filler) => isFilled(root, design, [kicad, filler])));
  if (known.includes(true)) return [];
  // What lies in a fill also shares its opening in the solder mask with it, which KiCad tells as an error of its own.
  const isBridge = (finding: Finding) => finding.type === "solder_mask_bridge" && isDrcError(finding);
  return findings.filter((one) => isTooNearFill(one) || (isBridge(one) && near.has(itemsOf(one))));
}

/** A DRC's answer that tells of them. */
export async function withOldFills<Run extends CheckRun | null>(
  hub: Hub,
  root: string,
  design: Design,
  run: Run,
): Promise<Run> {
  const oldFills = run && (await oldFillErrors(hub, root, design, run.findings)).length;
  return oldFills ? { ...run, oldFills } : run;
}
