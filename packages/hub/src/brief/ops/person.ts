// The Brief is the person's: what only they decide, and how an agent is told so.

import type { BriefEntry } from "@gavrovesk/protocol/brief/document";

export type Decided = keyof typeof ADVICE;

/**
 * What the person has decided about an item. A status written into the file by hand counts too, but for a rejection,
 * which agents may make as well.
 */
export function personsDecision({ kind, item }: BriefEntry): Decided | "question" | null {
  switch (kind) {
    case "requirement":
      return item.status === "proposed" ? null : item.status;
    case "decision":
      return item.status === "accepted" ? "accepted" : null;
    case "question":
      return item.for === "person" ? "question" : null;
    case "candidate":
      if (item.status === "chosen") return "chosen";
      return item.status === "rejected" && item.decidedBy?.kind === "person" ? "rejected" : null;
    default:
      return null;
  }
}

const WHERE = "in the Brief or on this turn's Brief card.";

/** For an agent that sets a status which only the person sets. There is no id yet for an item that it adds. */
export function affirm(
  id: string | undefined,
  status: Exclude<Decided, "rejected">,
  kind: "requirement" | "decision" | "candidate",
): string {
  const item = id ?? `the ${kind}`;
  const instead = {
    dropped: `Say why ${item} should go; the person drops it in the Brief.`,
    agreed: `Leave ${item} proposed; the person agrees it ${WHERE}`,
    accepted: `Leave ${item} proposed; the person accepts it ${WHERE}`,
    chosen: `Mark ${item} recommended instead; the person chooses it ${WHERE}`,
  };
  return `${status} is set by the person. ${instead[status]}`;
}

const ADVICE = {
  agreed: "To propose a change, change its text (it returns to proposed), or ask with a question.",
  dropped: "To propose it again, add a new requirement.",
  accepted: "To change it, edit it (it stays accepted; say so in your reply), or supersede it with a rationale.",
  chosen: "To propose another part, mark it recommended; say why in this candidate's notes.",
  rejected: "To propose it again, say why in its notes or a question.",
} as const;

/** For an agent that undoes or removes what the person decided. */
export function theirs(id: string, decided: Decided, removing = false): string {
  const verb = removing
    ? "remove it"
    : decided === "dropped" || decided === "rejected"
      ? "bring it back"
      : "set it back";
  return `${id} was ${decided} by the person; an agent cannot ${verb}. ${ADVICE[decided]}`;
}

export const PERSONS_QUESTION = (id: string): string =>
  `${id} is the person's to answer: an agent cannot answer, drop, reassign or remove it. Propose an answer in a note or a decision that links ${id}, or ask a new question; the person answers it in the Brief.`;
