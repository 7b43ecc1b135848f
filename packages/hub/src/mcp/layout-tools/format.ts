// How the layout tools write their sections and values.

import { PHASE_LABEL, type PhaseId, type RoutingTier } from "@gavrovesk/protocol/layout";
import { plural } from "@gavrovesk/protocol/text";
import type { LayoutKind, OutlinePlan } from "../../layout/model.js";
import { table } from "../design.js";

/** The most characters that one section of an answer takes. */
const SECTION_MAX = 12_000;

/** The routing tiers in their order. */
export const TIERS: readonly RoutingTier[] = [1, 2, 3, 4, 5];

/** A section cut after a whole line, or within its first one, and how to ask for the rest. */
export function capped(body: string, pointer: string, most = SECTION_MAX): string {
  if (body.length <= most) return body;
  const end = body.lastIndexOf("\n", most - 1);
  const [shown, rest] = end > 0 ? [body.slice(0, end), body.slice(end + 1)] : [body.slice(0, most), body.slice(most)];
  return `${shown}\n+${plural(rest.split("\n").length, "more line")}: ${pointer}`;
}

/** A line of an answer, which may be an empty one; or none. */
export type Line = string | false | null | undefined;

export const linesOf = (lines: readonly Line[]): string => lines.filter((line) => typeof line === "string").join("\n");

/** A section of `layout_get`. The items of the kinds that it `shows` count as read by the chat afterwards. */
export interface View {
  text: string;
  shows: readonly LayoutKind[];
}

export const view = (lines: readonly Line[], pointer: string, ...shows: LayoutKind[]): View => ({
  text: capped(linesOf(lines), pointer),
  shows,
});

/** None without rows. */
export const tableOf = (head: readonly string[], rows: readonly string[][]): string | null =>
  rows.length > 0 ? table(head, rows) : null;

/** A table under a heading of its own; nothing without rows. */
export const headed = (heading: string, head: readonly string[], rows: readonly string[][]): string[] =>
  rows.length > 0 ? ["", `## ${heading}`, table(head, rows)] : [];

export const outlineSize = ({ shape, size }: OutlinePlan): string => (size ? `${shape} ${size.join(" × ")} mm` : shape);

/** A check group as agents know it. */
export const groupName = (phase: PhaseId): string => `${phase} (${PHASE_LABEL[phase]})`;
