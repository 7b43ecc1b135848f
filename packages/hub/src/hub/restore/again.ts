// The errors that come back when the design goes back, to a version or by one change. It had them once before, but nobody may
// remember, and what it had then is not held against an Undo.

import type { FileChange } from "@gavrovesk/protocol/events";
import { type Design, type Finding, isDrcError } from "@gavrovesk/protocol/kicad/reports";
import type { Hub } from "../../hub.js";
import { type CheckReport, drcProblems, knownDrc, runChecks } from "../../kicad/checks.js";
import type { Kicad } from "../../kicad/register.js";
import { logFailure } from "../core.js";
import { inVersion } from "../drafts/effect.js";
import { boardDrc, checksKicad } from "../edits/faults.js";
import * as pipelines from "../pipelines.js";

interface Restored {
  before: string | null;
  after: string | null;
  files: readonly FileChange[];
}

/** A line for each error that KiCad finds in the design after an Undo, Redo or restore, and did not before it. */
export async function errorsAgain(hub: Hub, projectId: string, { before, after, files }: Restored): Promise<string[]> {
  if (!before || !after || !(await hub.kicad())) return [];
  const isWritten = (kind: string) => files.some(({ path }) => path.endsWith(kind));
  try {
    const kicad = await checksKicad(hub, projectId);
    const errors = await Promise.all([
      isWritten(".kicad_sch") ? ercErrors(hub, projectId, kicad, [before, after]) : [],
      isWritten(".kicad_pcb") ? drcErrors(hub, projectId, kicad, before) : [],
    ]);
    return errors
      .flat()
      .map(({ description, items }) => [description, ...items.map((item) => item.description)].join(" · "));
  } catch (error) {
    logFailure("Looking for errors that are back")(error);
    return []; // it is done all the same
  }
}

async function ercErrors(hub: Hub, projectId: string, kicad: Kicad, versions: [string, string]): Promise<Finding[]> {
  const { design } = await hub.design(projectId);
  const runs = versions.map((version) =>
    inVersion(hub, projectId, version, [], (root) => runChecks(root, { ...design, pcb: null }, kicad)),
  );
  const [was, is] = await Promise.all(runs);
  if (was!.problems.length + is!.problems.length > 0) return [];
  return pipelines.compareFindings(was!.findings, is!.findings).fresh.filter(({ severity }) => severity === "error");
}

/** To check a large board takes minutes: nobody waits for that unless the one that is back is known to have errors. */
async function drcErrors(hub: Hub, projectId: string, kicad: Kicad, before: string): Promise<Finding[]> {
  const { root, design } = await hub.design(projectId);
  const errors = (await knownEither(root, design, kicad))?.findings.filter(isDrcError) ?? [];
  if (errors.length === 0) return [];
  const was = await inVersion(
    hub,
    projectId,
    before,
    [],
    async (folder) => (await knownEither(folder, design, kicad)) ?? boardDrc(folder, design, kicad),
  );
  return drcProblems(was).length > 0 ? [] : pipelines.compareFindings(was.findings, errors).fresh;
}

/** With the schematic's parity or without it. */
async function knownEither(root: string, design: Design, kicad: Kicad): Promise<CheckReport | null> {
  const known = await Promise.all([design, { ...design, sch: null }].map((part) => knownDrc(root, part, kicad)));
  return known.find((drc) => drc !== null) ?? null;
}
