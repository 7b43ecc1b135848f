// How much a chat has used of its model's context, and its agent of the person's plan.

import { type ById, entryOf, type UsageTotals } from "@gavrovesk/protocol/state";
import { percent, plural } from "@gavrovesk/protocol/text";
import type { LimitWindow } from "@gavrovesk/protocol/wire/agents";
import { classes, Meter, useNow } from "../kit.js";
import { linesOf } from "../lib/text.js";

/**
 * Draws nothing until there is a last turn to read, whatever the totals say. The meter shows that
 * turn's context, while tokens and cost are sums for the chat.
 */
export function UsageMeter({ usage }: { usage: UsageTotals }) {
  const { last, turns, output, cacheRead, costUsd } = usage;
  if (!last) return null;
  const { context, contextWindow } = last;
  // The three counts are added as separate amounts, so `usage.input` must not include cached
  // tokens, or they would count twice.
  const input = usage.input + cacheRead + usage.cacheWrite;
  // Null when the context or its window is unknown; a window of zero also ends here, so nothing is
  // divided by it. The label then falls back to the token total.
  const share = context !== null && contextWindow ? context / contextWindow : null;
  const cost = costUsd !== null && `$${costUsd.toFixed(2)}`;
  const title = linesOf(
    last.model && `Model: ${last.model}`,
    context !== null &&
      `Context: ${tokensText(context)}${contextWindow ? ` of ${tokensText(contextWindow)}` : ""} tokens`,
    `This chat: ${plural(turns, "turn")}, ${tokensText(input)} input tokens (${tokensText(cacheRead)} cached), ${tokensText(output)} output tokens`,
    cost && `≈ ${cost} at API prices (not billed on subscription plans)`,
  );
  // The floor applies to the bar alone: a share of 0.005 is drawn as 0.03, but the text still
  // gives the real percentage.
  return (
    <span className="row usage" title={title}>
      {share !== null && <Meter share={Math.max(0.03, share)} />}
      {share === null ? `${tokensText(input + output)} tokens` : `${percent(share)} context`}
      {cost && ` · ${cost}`}
    </span>
  );
}

/**
 * A fraction, compared strictly: exactly 0.8 does not warn yet.
 */
const WARN_ABOVE = 0.8;

/** Shows the fullest window. `names` are what the agent's template calls them. */
export function LimitBadge({ windows, names }: { windows: readonly LimitWindow[]; names?: ById<string> }) {
  const now = useNow(60_000);
  // Of one that was reset since, only the agent's next reply tells how much is used.
  const running = windows.filter(({ resetsAt }) => !resetsAt || resetsAt > now);
  // `toSorted` leaves `running` in its given order for the tooltip, and of equal windows the first
  // wins. With none left, the badge goes.
  const fullest = running.toSorted((a, b) => b.utilization - a.utilization)[0];
  if (!fullest) return null;
  const line = ({ name, utilization, resetsAt }: LimitWindow) => {
    const time = new Date(resetsAt).toLocaleString(undefined, { weekday: "short", hour: "numeric", minute: "2-digit" });
    return `${entryOf(names, name) ?? name.replaceAll("_", " ")} limit: ${percent(utilization)} used${resetsAt ? `, resets ${time}` : ""}`;
  };
  return (
    <span
      className={classes("badge limit", fullest.utilization > WARN_ABOVE && "warn")}
      title={running.map(line).join("\n")}
    >
      Usage {percent(fullest.utilization)} · {entryOf(names, fullest.name) ?? fullest.name}
    </span>
  );
}

/**
 * 950 stays "950", 12,345 becomes "12.3k", 123,456 "123k" and 1,234,567 "1.2M". The decimal is
 * dropped from 100,000 on.
 */
function tokensText(count: number): string {
  if (count >= 1e6) return `${(count / 1e6).toFixed(1)}M`;
  return count >= 1000 ? `${(count / 1000).toFixed(count < 1e5 ? 1 : 0)}k` : String(count);
}
