// Rows of one line: what the agent points at, and what the gate has to say.

import { readNotice } from "@gavrovesk/protocol/recorded";
import type { ProjectState, ThreadItemOf, ThreadMode } from "@gavrovesk/protocol/state";
import { classes, Icon, NetChip, RefChip } from "../../kit.js";

/**
 * The "net " prefix in the key keeps a net apart from a part's pin that would otherwise spell the
 * same key, such as a net named "R1.2" beside pin 2 of R1.
 */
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

/**
 * Completes "Changed …:", as in "Changed in Plan:". Being a Record over ThreadMode, it does not
 * compile until a new mode has its words.
 */
const CHANGED: Readonly<Record<ThreadMode, string>> = {
  direct: "without KiCad’s checks",
  plan: "in Plan",
  review: "outside Staged",
};

export function GateNoticeItem({ item, project }: { item: ThreadItemOf<"notice">; project: ProjectState }) {
  const { tone, text, files, cutOff } = item;
  // A cut-off change counts as put right once its time is gone from the project's list, or the
  // list itself is missing. While it is still listed, the notice is told as usual below.
  if (cutOff !== undefined && !project.cutOff?.some(({ at }) => at === cutOff))
    return (
      <p className="gate-notice small muted">
        A change was cut off, and has been put right since: <span className="mono">{files.join(", ")}</span>
      </p>
    );
  // A notice that cannot be read as a refusal or a change keeps its own text, and its tone then
  // picks the colour.
  const notice = readNotice(tone, text);
  const refused = notice && "blocked" in notice ? notice : null;
  const changed = notice && "changedIn" in notice && CHANGED[notice.changedIn];
  return (
    <p
      className={classes("gate-notice small", refused ? "muted" : tone === "refused" ? "error" : "warn")}
      title={refused?.why}
    >
      {refused ? `Not done: ${refused.blocked}` : changed ? `Changed ${changed}:` : text}{" "}
      <span className="mono">{files.join(", ")}</span>
    </p>
  );
}
