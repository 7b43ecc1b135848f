// The list of problems, group by group, with its filters and the waiving of layout rules.

import type { CheckProblem } from "@gavrovesk/protocol/kicad/reports";
import { plural } from "@gavrovesk/protocol/text";
import { memo, useMemo } from "react";
import { useKept, useTyped } from "../../desk.js";
import {
  Chevron,
  classes,
  Icon,
  type IconKey,
  Notice,
  Segmented,
  SeverityIcon,
  Spinner,
  takeFocus,
  useGrowingList,
  useHours,
} from "../../kit.js";
import { dateTimeText, linesOf } from "../../lib/text.js";
import {
  type CheckGroup,
  checkFailText,
  type FoldedRow,
  foldRows,
  placeTexts,
  problemCounts,
  type ReviewRow,
} from "./groups.js";
import type { ReviewTarget } from "./state.js";

/**
 * Typed as a full record, so a new kind of target does not compile until it has an icon here.
 */
const TARGET_ICONS: Readonly<Record<ReviewTarget["kind"], IconKey>> = {
  locate: "locate",
  regions: "layout",
  items: "layout",
  stackup: "stackup",
  impedance: "impedance",
  panel: "fab",
  rf: "rf",
  bench: "simulate",
  brief: "brief",
};

export interface FindingsProps {
  /**
   * `Findings` is memoized and compares its props by identity. An array or handler made anew on
   * each draw of the parent would have the whole list drawn again.
   */
  groups: readonly CheckGroup[];
  /** A sentence for each of KiCad's checks that did not run. */
  problems: readonly CheckProblem[];
  /**
   * A waiver is being saved or removed; the buttons that would start another are disabled
   * meanwhile.
   */
  busy: boolean;
  onOpen(target: ReviewTarget): void;
  /** Answers whether it was saved. */
  onWaive(rule: string, target: string, reason: string): Promise<boolean>;
  onRemoveWaiver(id: string): void;
}

/** Every event of the hub draws the stage, and a large board has thousands of findings. */
export const Findings = memo(function Findings({ groups, problems, ...actions }: FindingsProps) {
  const [filter, setFilter] = useKept<"all" | "error" | "warning">("review filter", "all");
  const [showExcluded, setShowExcluded] = useKept("review excluded", false);
  // Taken over the groups as given, so the numbers on the filter don't move when another severity
  // is picked.
  const { errors, warnings } = problemCounts(groups);
  // Counts excluded rows of either severity, whatever the filter is set to. With none there is
  // nothing to show, and the checkbox goes away.
  const excluded = groups.reduce((sum, { rows }) => sum + rows.filter((row) => row.excluded).length, 0);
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
      {groups.map(({ id, note }) => note && <Notice key={id} text={note} />)}
      <div className="scroll">
        {groups.map((group) => (
          <Group key={group.id} group={group} filter={filter} showExcluded={showExcluded} {...actions} />
        ))}
      </div>
    </>
  );
});

interface GroupProps extends Omit<FindingsProps, "groups" | "problems"> {
  group: CheckGroup;
  filter: "all" | ReviewRow["severity"];
  showExcluded: boolean;
}

/**
 * Rows go through three steps before they are drawn: `foldRows` filters them and folds those that
 * read the same, `linesOfGroup` gives each a key and adds the places of unfolded ones, and
 * `useGrowingList` decides how many are drawn. `drawLine` then picks the kind of row by `count`.
 */
function Group({ group, filter, showExcluded, busy, onOpen, onWaive, onRemoveWaiver }: GroupProps) {
  useHours();
  // Kept under a name of the group's own, since two groups may hold lines with equal keys.
  const [unfolded, setUnfolded] = useKept<readonly string[]>(`review unfolded ${group.id}`, []);
  // Holds a single key, so opening the box of one finding closes that of another.
  const [waiving, setWaiving] = useKept<string | null>("review waiving", null);
  const lines = useMemo(() => {
    // An excluded row needs both the checkbox and a matching severity to be shown.
    const shown = (row: ReviewRow) => (showExcluded || !row.excluded) && (filter === "all" || row.severity === filter);
    return linesOfGroup(foldRows(group, shown), unfolded);
  }, [group, filter, showExcluded, unfolded]);
  const { rows, more } = useGrowingList(lines, `${filter} ${showExcluded}`);

  const drawLine = ({ key, row, count, place }: Line) => {
    // A folded row offers no waiver. Its places are lines of their own with a count of 1, and come
    // through the code below, where each can be waived.
    if (count > 1) {
      const open = unfolded.includes(key);
      // Keys of findings that have gone are not cleared out, so a finding that comes back is still
      // unfolded.
      const toggle = () => setUnfolded(open ? unfolded.filter((each) => each !== key) : [...unfolded, key]);
      return <FoldRow key={key} row={row} count={count} open={open} onToggle={toggle} />;
    }
    const finding = <FindingRow key={key} row={row} place={place} onOpen={onOpen} />;
    if (!row.waive) return finding;
    // An id of null means that no waiver exists yet, so the reason box is offered. Otherwise the
    // id names the waiver to remove.
    const { rule, target, id } = row.waive;
    return (
      <div key={key} className="row waivable">
        {finding}
        {id === null ? (
          <Waive
            rule={rule}
            target={target}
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
    <section className="list findings" aria-label={group.label}>
      <header className="row">
        <h2>{group.label}</h2>
        <GroupCount group={group} />
        {group.ranAt && <span className="small faint">{dateTimeText(group.ranAt)}</span>}
      </header>
      {rows.map(drawLine)}
      {more}
    </section>
  );
}

interface Line {
  key: string;
  row: ReviewRow;
  /** Of findings that read the same and are folded into this one; 1 for a single one. */
  count: number;
  /** Of one that stands below such a row, which has said its text: what tells it from the others there. */
  place: string | null;
}

/** A row goes by what it says, so that it stays unfolded, and keeps a reason being typed, when the list changes. */
function linesOfGroup(folded: readonly FoldedRow[], unfolded: readonly string[]): Line[] {
  // Counts how often a name has come up, because keys must differ within the list. Three rows that
  // say the same get the name itself, the name with 2 and the name with 3.
  const seen = new Map<string, number>();
  return folded.flatMap(({ row, places }) => {
    // Rule and target identify a waivable finding even if its wording changes. Others have just
    // their severity, exclusion and text to go by.
    const name = row.waive ? `${row.waive.rule} ${row.waive.target}` : `${row.severity} ${row.excluded} ${row.text}`;
    const nth = (seen.get(name) ?? 0) + 1;
    seen.set(name, nth);
    const key = nth === 1 ? name : `${name} ${nth}`;
    const line: Line = { key, row, count: places?.length ?? 1, place: null };
    // A single finding, or a folded one that is closed, is one line.
    if (!places || !unfolded.includes(key)) return [line];
    const texts = placeTexts(places);
    // With key K and three places, this gives four lines: K with a count of 3, then "K place 0" to
    // "K place 2" with a count of 1. `placeTexts` must answer one text for each place, in the same
    // order.
    return [line, ...places.map((row, at) => ({ key: `${key} place ${at}`, row, count: 1, place: texts[at]! }))];
  });
}

/** Without that option, KiCad's own window counts fewer. */
const DRC_COUNT = "As KiCad’s DRC counts with “Report all errors for each track”";

/**
 * The order of the tests matters: a group that is loading or has a state to tell shows that
 * instead of a number, as a 0 there would read as a check that found nothing. The number itself
 * ignores the severity filter.
 */
function GroupCount({ group }: { group: CheckGroup }) {
  const { id, errors, warnings, loading, state, reason } = group;
  if (loading) return <Spinner />;
  if (state) {
    return (
      <span className={classes("badge", state === "Failed" && "error")} title={reason}>
        {state}
      </span>
    );
  }
  // Errors decide the color, and the number adds both: 0 errors and 3 warnings give a "warn" badge
  // with 3.
  return (
    <span
      className={classes("badge", errors > 0 ? "error" : warnings > 0 && "warn")}
      title={id === "drc" ? DRC_COUNT : undefined}
    >
      {errors + warnings}
    </span>
  );
}

/**
 * Clicking only folds or unfolds; the way to a spot on the design is on the places below it.
 */
function FoldRow({ row, count, open, onToggle }: { row: ReviewRow; count: number; open: boolean; onToggle(): void }) {
  return (
    <button
      type="button"
      className={classes("item finding", row.excluded && "excluded")}
      title={row.text}
      aria-expanded={open}
      onClick={onToggle}
    >
      <SeverityIcon s={row.severity} />
      <span className="cut">{row.text}</span>
      <span className="cut">{plural(count, "place")}</span>
      <Chevron />
    </button>
  );
}

function FindingRow({
  row,
  place,
  onOpen,
}: {
  row: ReviewRow;
  place: string | null;
  onOpen(target: ReviewTarget): void;
}) {
  // Without a target in `open` the button is disabled and has no icon at its end. A title that
  // already begins with the text is used alone, so the tooltip doesn't say it twice.
  const { severity, text, meta, title, excluded, open } = row;
  return (
    <button
      type="button"
      className={classes("item finding", excluded && "excluded", place !== null && "place")}
      // Below the text, what it is about in KiCad's words.
      title={title?.startsWith(text) ? title : linesOf(text, title)}
      disabled={!open}
      onClick={() => open && onOpen(open)}
    >
      {place !== null ? (
        <span className="cut">{place}</span>
      ) : (
        <>
          <SeverityIcon s={severity} />
          <span className="cut">{text}</span>
          <span className="cut">{meta}</span>
        </>
      )}
      {open && <Icon c={TARGET_ICONS[open.kind]} />}
    </button>
  );
}

interface WaiveProps {
  rule: string;
  target: string;
  open: boolean;
  busy: boolean;
  setOpen(open: boolean): void;
  onWaive(reason: string): Promise<boolean>;
}

/**
 * Whether it is open is held by `Group`, not here. `WaiveBox` is mounted only while open and gets
 * what is left of the props.
 */
function Waive({ open, busy, setOpen, ...box }: WaiveProps) {
  if (open) return <WaiveBox {...box} busy={busy} onClose={() => setOpen(false)} />;
  return (
    <button type="button" className="button ghost sm" disabled={busy} onClick={() => setOpen(true)}>
      Waive…
    </button>
  );
}

type WaiveBoxProps = Omit<WaiveProps, "open" | "setOpen"> & { onClose(): void };

function WaiveBox({ rule, target, busy, onClose, onWaive }: WaiveBoxProps) {
  // Named by rule and target, so the reason typed for one finding doesn't turn up in the box of
  // another.
  const reason = useTyped(`waiver ${rule} ${target}`, "", { kind: "finding", rule, target });
  // The shared way out for Cancel, Escape and a waiver that was saved: the typed text is finished
  // with, and the box closes.
  const giveUp = () => {
    reason.done();
    onClose();
  };
  return (
    <form
      className="row"
      onSubmit={async (event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // If it was not saved, the box stays open with the reason in it, ready for another try.
        if (await onWaive(reason.value.trim())) giveUp();
      }}
    >
      <input
        className="input"
        aria-label="Reason"
        placeholder="Reason"
        ref={takeFocus}
        value={reason.value}
        onChange={(event) => reason.set(event.target.value)}
        onKeyDown={(event) => {
          // Other keys go on as usual. Enter submits the form through the browser, which does
          // nothing while the submit button is disabled, so an empty reason can't be sent that
          // way.
          if (event.key !== "Escape") return;
          // Keeps handlers further up from acting on the same Escape.
          event.stopPropagation();
          giveUp();
        }}
      />
      <button type="submit" className="button primary sm" disabled={busy || reason.value.trim() === ""}>
        Waive
      </button>
      <button type="button" className="button ghost sm" onClick={giveUp}>
        Cancel
      </button>
    </form>
  );
}
