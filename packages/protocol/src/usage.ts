// Names that the anonymous usage statistics may count. The list is closed so that nothing else, such as a project's or
// a net's name, can ever get into a report.

import { STAGES } from "./stages.js";

export const USAGE_STAGES = STAGES.map(({ id }) => id);

export const USAGE_COUNTERS = [
  "projects.opened",
  "chats.plan",
  "chats.direct",
  "chats.review",
  "turns",
  "changes.applied",
  "changes.discarded",
  "checks",
  "sim.circuit",
  "sim.rf",
  "sim.thermal",
  "rf.feed",
  "rf.antenna",
  "rf.tune",
  "rf.match",
  "layout.edits",
  "layout.checks",
  "fab.outputs",
  "panels.built",
  "parts.swapped",
  "library.searches",
  "brief.edits",
  "remote.phone",
  "remote.computer",
  "remote.browser",
] as const;

/** The report's keys are no longer than this. */
const MAX_NAME = 40;

/** Members of the counter families that this package does not know itself. */
export interface KnownNames {
  /** Design tools, counted as "tool.<name>". */
  tools: ReadonlySet<string>;
  /** Request methods, counted as "failed.<method>". */
  methods: ReadonlySet<string>;
  /** Agents that come with the product, counted as "agent.<id>"; all others are "agent.custom". */
  agents: ReadonlySet<string>;
}

export function usageCounter(name: string, known: KnownNames): boolean {
  if (name.length > MAX_NAME) return false;
  if ((USAGE_COUNTERS as readonly string[]).includes(name)) return true;
  const dot = name.indexOf(".");
  if (dot < 0) return false;
  const member = name.slice(dot + 1);
  switch (name.slice(0, dot)) {
    case "stage":
      return (USAGE_STAGES as readonly string[]).includes(member);
    case "tool":
      return known.tools.has(member);
    case "failed":
      return known.methods.has(member);
    case "agent":
      return member === "custom" || known.agents.has(member);
    default:
      return false;
  }
}
