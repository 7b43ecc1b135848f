// The outline and the export menu of the Brief stage's bar.

import { countsOf } from "@gavrovesk/protocol/brief";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import { useState } from "react";
import { useClient } from "../../client.js";
import { Icon, Menu, moveFocus, ToolButton, useOnChange } from "../../kit.js";
import { copyText } from "../../lib/clipboard.js";
import { revealLabel } from "../../lib/os.js";
import type { BriefDocument } from "./document.js";

/** The sections that have anything in them. */
export function briefSections(brief: Brief) {
  const counts = countsOf(brief);
  // `count` is the number displayed, `items` decides whether the section is listed at all. They
  // differ on purpose: the summary has no number but is listed once it has text, and a Brief with
  // no decisions but one chosen candidate still lists Decisions, with 0 + 1 = 1 item.
  const sections: [id: string, label: string, count: number, items: number][] = [
    ["summary", "Summary", 0, brief.summary.text.length],
    ["requirements", "Requirements", counts.requirements, brief.requirements.length],
    ["architecture", "Architecture", counts.diagrams, counts.diagrams],
    ["parts", "Part choices", counts.functions, counts.functions],
    ["decisions", "Decisions", counts.decisions, brief.decisions.length + counts.chosen],
    ["questions", "Questions", counts.questions, brief.questions.length],
    ["notes", "Notes", counts.notes, counts.notes],
  ];
  return sections.flatMap(([id, label, count, items]) => (items > 0 ? { id, label, count } : []));
}

/**
 * A count of 0 shows no badge, which is how Summary appears as a bare label.
 */
export function Outline({ sections }: { sections: ReturnType<typeof briefSections> }) {
  // Relies on each section's element having the id `brief-` plus the section's id; if there is
  // none, the click does nothing.
  const scrollTo = (id: string) => document.getElementById(`brief-${id}`)?.scrollIntoView({ block: "start" });
  return (
    <nav className="tabs outline" aria-label="Sections" onKeyDown={moveFocus}>
      {sections.map(({ id, label, count }) => (
        <button key={id} type="button" onClick={() => scrollTo(id)}>
          {label} {count > 0 && <span className="count">{count}</span>}
        </button>
      ))}
    </nav>
  );
}

const COPIED_MS = 1500;

/**
 * Both actions run through `api.attempt`, so a failure ends in the Brief's error line and not as
 * an unhandled rejection.
 */
export function ExportMenu({ api, canReveal }: { api: BriefDocument; canReveal: boolean }) {
  const client = useClient();
  const { projectId } = api;
  const [copied, setCopied] = useState(false);
  // Takes the tick away after 1.5 seconds. The returned cleanup stops the timer, so it can't fire
  // for a menu that is gone.
  useOnChange(copied, () => {
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  });
  const copy = async () => {
    await copyText((await client.request("brief.markdown", { projectId })).text);
    // Reached only when both the request and the copying have succeeded, so a failure shows no
    // tick.
    setCopied(true);
  };
  const reveal = () => client.request("os.reveal", { projectId, file: ".gavrovesk/brief.md" });
  const items = [
    { label: "Copy as Markdown", c: "copy" as const, run: () => api.attempt(copy) },
    ...(canReveal ? [{ label: revealLabel, c: "reveal" as const, run: () => api.attempt(reveal) }] : []),
  ];
  return (
    <Menu items={items}>
      <ToolButton c="export">{copied && <Icon c="ok" size={14} className="ok" />}</ToolButton>
    </Menu>
  );
}
