// The list of problems, group by group, with its filters and the waiving of layout rules.

import type { CheckProblem } from "@gavrovesk/protocol/kicad/reports";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { classes, Icon, type IconKey, Notice, Segmented, SeverityIcon, Spinner } from "../../kit.js";
import { linesOf } from "../../lib/text.js";
import { type CheckGroup, checkFailText, problemCounts, type ReviewRow } from "./groups.js";
import type { ReviewTarget } from "./state.js";

const TARGET_ICONS: Readonly<Record<ReviewTarget["kind"], IconKey>> = {
  locate: "locate",
  layout: "layout",
  impedance: "impedance",
  panel: "fab",
  bench: "simulate",
};

export interface FindingsProps {
  groups: readonly CheckGroup[];
  /** A sentence for each of KiCad's checks that did not run. */
  problems: readonly CheckProblem[];
  busy: boolean;
  onOpen(target: ReviewTarget): void;
  onWaive(rule: string, target: string, reason: string): void;
  onRemoveWaiver(id: string): void;
}

export function Findings({ groups, problems, busy, onOpen, onWaive, onRemoveWaiver }: FindingsProps) {
  const [filter, setFilter] = useState<"all" | "error" | "warning">("all");
  const [showExcluded, setShowExcluded] = useState(false);
  const [waiving, setWaiving] = useState<string | null>(null);
  const { errors, warnings } = problemCounts(groups);
  const excluded = groups.flatMap(({ rows }) => rows).filter((row) => row.excluded).length;
  const shown = (row: ReviewRow) => (showExcluded || !row.excluded) && (filter === "all" || row.severity === filter);

  const drawRow = (row: ReviewRow, key: string) => {
    const finding = <FindingRow key={key} row={row} onOpen={onOpen} />;
    if (!row.waive) return finding;
    const { rule, target, id } = row.waive;
    return (
      <div key={key} className="row waivable">
        {finding}
        {id === null ? (
          <Waive
            rule={rule}
            open={waiving === key}
            busy={busy}
            setOpen={(open) => setWaiving(open ? key : null)}
            onWaive={(reason) => onWaive(rule, target, reason)}
          />
        ) : (
          <button type="button" className="button ghost sm" disabled={busy} onClick={() => onRemoveWaiver(id)}>
            Remove waiver
          </button>
        )}
      </div>
    );
  };

  return (
    <>
      <div className="filter-bar">
        <Segmented
          label="Severity"
          value={filter}
          onChange={(value) => setFilter(value)}
          options={[
            { value: "all", label: "All", count: errors + warnings },
            { value: "error", label: "Errors", count: errors },
            { value: "warning", label: "Warnings", count: warnings },
          ]}
        />
        {excluded > 0 && (
          <label className="check small end">
            <input type="checkbox" checked={showExcluded} onChange={(event) => setShowExcluded(event.target.checked)} />
            Show {excluded} excluded
          </label>
        )}
      </div>
      {problems.map((problem) => (
        <Notice key={problem.check} tone="error" text={checkFailText(problem)} title={problem.text} />
      ))}
      <div className="scroll">
        {groups.map((group) => (
          <section key={group.id} className="list findings" aria-label={group.label}>
            <header className="row">
              <h2>{group.label}</h2>
              <GroupCount group={group} />
            </header>
            {keyed(group.rows).map(([key, row]) => shown(row) && drawRow(row, key))}
          </section>
        ))}
      </div>
    </>
  );
}

/** A layout hit goes by its rule and target, so that a reason being typed stays with it when the list changes. */
function keyed(rows: readonly ReviewRow[]): [string, ReviewRow][] {
  const seen = new Map<string, number>();
  return rows.map((row) => {
    const name = row.waive ? `${row.waive.rule} ${row.waive.target}` : "";
    seen.set(name, (seen.get(name) ?? 0) + 1);
    return [`${name} ${seen.get(name)}`, row];
  });
}

function GroupCount({ group }: { group: CheckGroup }) {
  if (group.loading) return <Spinner />;
  if (group.state) return <span className={classes("badge", group.state === "Failed" && "error")}>{group.state}</span>;
  const { errors, warnings } = problemCounts([group]);
  return <span className={classes("badge", errors > 0 ? "error" : warnings > 0 && "warn")}>{errors + warnings}</span>;
}

function FindingRow({ row, onOpen }: { row: ReviewRow; onOpen(target: ReviewTarget): void }) {
  const { severity, text, meta, title, excluded, open } = row;
  return (
    <button
      type="button"
      className={classes("item finding", excluded && "excluded")}
      // KiCad's longest sentences are cut.
      title={title?.startsWith(text) ? title : linesOf(text, title)}
      disabled={!open}
      onClick={() => open && onOpen(open)}
    >
      <SeverityIcon s={severity} />
      <span className="cut">{text}</span>
      <span className="cut">{meta}</span>
      {open && <Icon c={TARGET_ICONS[open.kind]} />}
    </button>
  );
}

interface WaiveProps {
  rule: string;
  open: boolean;
  busy: boolean;
  setOpen(open: boolean): void;
  onWaive(reason: string): void;
}

function Waive({ rule, open, busy, setOpen, onWaive }: WaiveProps) {
  const opener = useRef<HTMLButtonElement>(null);
  const close = () => {
    flushSync(() => setOpen(false));
    opener.current?.focus();
  };
  if (open) return <WaiveBox rule={rule} busy={busy} onClose={close} onWaive={onWaive} />;
  return (
    <button ref={opener} type="button" className="button ghost sm" disabled={busy} onClick={() => setOpen(true)}>
      Waive…
    </button>
  );
}

function WaiveBox({
  rule,
  busy,
  onClose,
  onWaive,
}: Pick<WaiveProps, "rule" | "busy" | "onWaive"> & { onClose(): void }) {
  const [reason, setReason] = useState("");
  return (
    <form
      className="row"
      onSubmit={(event) => {
        event.preventDefault();
        onClose();
        onWaive(reason.trim());
      }}
    >
      <input
        className="input"
        aria-label="Reason"
        placeholder="Reason"
        // biome-ignore lint/a11y/noAutofocus: the person has just asked for this field
        autoFocus
        value={reason}
        onChange={(event) => setReason(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          event.stopPropagation();
          onClose();
        }}
      />
      <button type="submit" className="button primary sm" disabled={busy || reason.trim() === ""}>
        Waive {rule}
      </button>
      <button type="button" className="button ghost sm" onClick={onClose}>
        Cancel
      </button>
    </form>
  );
}
