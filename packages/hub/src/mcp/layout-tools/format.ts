// How the layout tools write their sections and values.

import { PHASE_LABEL, type PhaseId, type RoutingTier } from "@gavrovesk/protocol/layout";

/** The most characters that one section of an answer takes. */
const SECTION_MAX = 12_000;

/** The routing tiers in their order. */
export const TIERS: readonly RoutingTier[] = [1, 2, 3, 4, 5];

/** A section cut after a whole line, or within its first one, and how to ask for the rest. */
export function capped(body: string, pointer: string): string {
  if (body.length <= SECTION_MAX) return body;
  const end = body.lastIndexOf("\n", SECTION_MAX - 1);
  const [shown, rest] =
    end > 0 ? [body.slice(0, end), body.slice(end + 1)] : [body.slice(0, SECTION_MAX), body.slice(SECTION_MAX)];
  return `${shown}\n+${rest.split("\n").length} more lines: ${pointer}`;
}

/** A value with its unit, which begins with a blank; a dash for none. */
export const n = (value: number | string | null, unit = ""): string => (value === null ? "—" : `${value}${unit}`);

/** A check group as agents know it. */
export const groupName = (phase: PhaseId): string => `${phase} (${PHASE_LABEL[phase]})`;
