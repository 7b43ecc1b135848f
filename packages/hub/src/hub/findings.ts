// What is known to be wrong with a project's design: the errors that each check found in it as it is now, and what its
// analyses came to last. The order notes name them. Nothing is run for it.

import type { CheckRun } from "@gavrovesk/protocol/kicad/reports";
import { PHASES } from "@gavrovesk/protocol/layout";
import type { JudgedAnalysis } from "@gavrovesk/protocol/wire/sim";
import type { Hub } from "../hub.js";
import { knownChecks } from "../kicad/checks.js";
import { within } from "../within.js";

export interface DesignFindings {
  /** Null where it is not known of the design as it is now. A check that has no file is left out. */
  errors: ReadonlyMap<"ERC" | "DRC" | "Layout rules", number | null>;
  analyses: readonly JudgedAnalysis[];
}

const RULES_MS = 5000;

export async function designFindings(hub: Hub, projectId: string): Promise<DesignFindings> {
  const [{ root, design }, kicad, sim] = await Promise.all([hub.design(projectId), hub.kicad(), hub.sim()]);
  const analyses = sim.judged(projectId);
  const { erc, drc } = kicad ? await knownChecks(root, design, kicad) : { erc: null, drc: null };
  const errors = new Map<"ERC" | "DRC" | "Layout rules", number | null>();
  if (design.sch !== null) errors.set("ERC", errorsOf(erc));
  if (design.pcb !== null) {
    errors.set("DRC", errorsOf(drc));
    // Whoever reads the layout's rules has both run, unless they are known.
    const isKnown = ![...errors.values()].includes(null);
    errors.set("Layout rules", isKnown ? await within(layoutErrors(hub, projectId), RULES_MS) : null);
  }
  return { errors, analyses: await analyses };
}

const errorsOf = (run: CheckRun | null): number | null =>
  !run || run.problems.length > 0
    ? null
    : run.findings.filter(({ severity, excluded }) => severity === "error" && !excluded).length;

async function layoutErrors(hub: Hub, projectId: string): Promise<number> {
  const { layout, status } = await (await hub.layout()).read(projectId);
  const hits = PHASES.flatMap((phase) => (phase === "ready" ? [] : (status.checks[phase]?.hits ?? [])));
  // That a plan has no net classes yet is no fault of the board.
  const counts = (rule: string) => rule !== "LW-101" || layout.classes.length > 0;
  return hits.filter(({ rule, severity, waived }) => severity === "error" && !waived && counts(rule)).length;
}
