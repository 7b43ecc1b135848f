// Rows of one line: what the agent points at, and what the gate has to say.

import type { ThreadItemOf } from "@gavrovesk/protocol/state";
import { classes, Icon, NetChip, RefChip } from "../../kit.js";

export function PointerItem({ item }: { item: ThreadItemOf<"pointer"> }) {
  return (
    <div className="wrap" title={item.caption ?? undefined}>
      <Icon c="locate" className="faint" />
      {item.targets.map((target) =>
        target.kind === "net" ? (
          <NetChip key={`net ${target.name}`} name={target.name} />
        ) : (
          <RefChip key={`${target.ref}.${target.pin}`} part={target.ref} pin={target.pin} />
        ),
      )}
    </div>
  );
}

const NOTICE_LABELS = new Map([
  ["Design files changed during a Plan turn:", "Changed in Plan:"],
  ["Design files changed outside staged changes:", "Changed outside Staged:"],
  ["Design files changed outside pending changes:", "Changed outside Staged:"],
]);

export function GateNoticeItem({ item: { tone, text, files } }: { item: ThreadItemOf<"notice"> }) {
  const [, what, why] = (tone === "refused" && /^Blocked (.+?)\. (.+)$/s.exec(text)) || [];
  return (
    <p className={classes("gate-notice small", what ? "muted" : tone === "refused" ? "error" : "warn")} title={why}>
      {what ? `Not done: ${what}` : (NOTICE_LABELS.get(text) ?? text)} <span className="mono">{files.join(", ")}</span>
    </p>
  );
}
