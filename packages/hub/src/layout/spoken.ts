// The rules say to an agent how it mends what they find: "draw it (pcb_edit outline)". A person reads them without that.

import type { LayoutStatus, PhaseCheck } from "@gavrovesk/protocol/layout/status";

const CALL = / \((?:pcb_edit|layout_edit|em_(?:run|match|tune))\b[^()]*\)/g;

export const checkForPerson = (check: PhaseCheck): PhaseCheck => ({
  ...check,
  hits: check.hits.map((hit) => ({ ...hit, text: hit.text.replace(CALL, "") })),
  skipped: check.skipped.map(({ rule, why }) => ({ rule, why: why.replace(CALL, "") })),
});

export const checksForPerson = (checks: LayoutStatus["checks"]): LayoutStatus["checks"] =>
  Object.fromEntries(Object.entries(checks).map(([phase, check]) => [phase, checkForPerson(check)]));
