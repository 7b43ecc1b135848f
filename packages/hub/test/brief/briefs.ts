// Briefs for tests, made the way real ones are: by operations.

import { emptyBrief } from "@gavrovesk/hub/brief/model";
import { applyOps, type BriefEditContext } from "@gavrovesk/hub/brief/ops";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { Author } from "@gavrovesk/protocol/events";

export const PERSON: Author = { kind: "person" };
export const AGENT: Author = { kind: "agent", threadId: "chat" };

/**
 * Revision, time and date are fixed here so that results can be compared exactly. The values in
 * `more` are spread last and override them.
 */
export const apply = (brief: Brief, ops: BriefOp[], by: Author = PERSON, more: Partial<BriefEditContext> = {}) =>
  applyOps(brief, ops, { by, rev: brief.rev + 1, at: 1000, today: "2026-03-09", ...more });

/**
 * Throws on any error from the operations, so a mistake in a test's own data shows up where the
 * Brief is built and not as a puzzling result later.
 */
export function briefOf(...ops: BriefOp[]): Brief {
  const { brief, errors } = apply(emptyBrief(), ops);
  if (errors.length > 0) throw new Error(errors.join("\n"));
  return brief;
}

/**
 * The candidate belongs to function ldo unless `more` names another, so an operation that creates
 * that function has to come earlier in the same list. The source is "memory", which counts as no
 * evidence; a test that needs a better source must give one, such as a datasheet.
 */
export const part = (mpn: string, more: Partial<BriefOp<"candidate">> = {}): BriefOp<"candidate"> => ({
  op: "candidate",
  function: "ldo",
  mpn,
  found: { via: "memory" },
  ...more,
});

/** One of everything that the person decides. */
export const DECIDED: BriefOp[] = [
  { op: "summary", title: "Supply", text: "A small supply." },
  { op: "requirement", text: "Runs from USB", status: "agreed", links: ["ldo"] },
  { op: "requirement", text: "Has a | fan\n too", status: "dropped", note: "Noisy" },
  {
    op: "function",
    id: "ldo",
    name: "Regulator",
    requirements: ["REQ-1"],
    needs: [{ param: "Iout", op: ">=", min: 0.5, unit: "A" }],
  },
  { op: "function", id: "led", name: "Lamp", qty: 2 },
  part("AMS1117-3.3", { status: "chosen" }),
  part("LM317", { status: "rejected" }),
  part("AP2112K", { recommended: true }),
  { op: "decision", title: "Linear", decision: "Use an LDO.", status: "accepted", steps: ["Place it"] },
  { op: "question", text: "Which side?", options: ["Top", { id: "a", text: "Bottom" }] },
  { op: "diagram", id: "blocks", title: "Blocks", kind: "block", mermaid: "flowchart LR\n usb --> ldo" },
  { op: "note", id: "heat", title: "Heat" },
];
