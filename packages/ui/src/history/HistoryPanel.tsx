// The History tab of every stage's drawer: what changed the project, and the ways back.

import { type FormEvent, useMemo, useState } from "react";
import { useTyped } from "../desk.js";
import { IconButton, Notice, Segmented, Spinner, takeFocus, useHours } from "../kit.js";
import { filterHistory, type HistoryGroup } from "../lib/history.js";
import type { HistoryPanelProps } from "../shell/pieces.js";
import { type AskedAction, projectHistoryEntries } from "./entries.js";
import { HistoryRow } from "./HistoryRow.js";
import { useSteadyRows } from "./steady.js";
import "./history.css";

const FILTERS = [
  { value: "all", label: "All" },
  { value: "design", label: "Design" },
  { value: "brief", label: "Brief" },
  { value: "layout", label: "Layout" },
] as const;

/** A name is asked for: of a version (a null commit is the design as it is now), or of a new revision's folder. */
export type Naming = { mode: "name"; commit: string | null } | { mode: "fork"; commit: string };

/**
 * The rows go through three steps: `projectHistoryEntries` makes them from the project and its
 * threads, `useSteadyRows` splits them into those shown and those held back, and the filter comes
 * last. The question and the unfolded steps are kept here by entry id, so at most one row has
 * each: asking in a second row takes the first one's question away.
 */
export function HistoryPanel(props: HistoryPanelProps) {
  const { project, threads, actions } = props;
  useHours();
  // `props.group` counts only when the panel mounts. A later change of it leaves the filter as the
  // person set it.
  const [filter, setFilter] = useState<HistoryGroup | "all">(props.group ?? "all");
  // Null means that no name is asked for. As the start value is null, a form whose text is emptied
  // still differs from it and stays open; only `done` or setting null closes it.
  const box = useTyped<(Naming & { text: string }) | null>("history name", null);
  const { value: naming, set: setNaming, done } = box;
  const [asking, setAsking] = useState<{ id: string; act: AskedAction } | null>(null);
  const [unfolded, setUnfolded] = useState<string | null>(null);
  // Each letter typed in the name form renders the panel again; the memo keeps the same array
  // until the project or the threads change.
  const all = useMemo(() => projectHistoryEntries(project, threads), [project, threads]);
  const steady = useSteadyRows(all);
  const entries = filterHistory(steady.rows, filter);
  // Filtered like the rows, so that the number counts only what would appear under the chosen
  // filter.
  const waiting = filterHistory(steady.waiting, filter).length;

  // For a new revision the form opens once the proposed folder name has arrived; a version's name
  // starts empty. `open` marks neither as typed.
  const openNaming = async (next: Naming) =>
    box.open({ ...next, text: next.mode === "fork" ? await actions.revisionFolder() : "" });
  // The form closes before the answer is known. `naming` is still the value of this render, so it
  // can be read after `done` has dropped the kept one.
  const submit = async (name: string) => {
    done();
    steady.showAll();
    // A null commit goes on to `checkpoint` as it is, for the design as it is now. A fork has a
    // commit in every case.
    const went =
      naming?.mode === "fork" ? actions.fork(naming.commit, name) : actions.checkpoint(name, naming?.commit ?? null);
    // A refused name comes back with its text: after a failed "rev B" the field holds "rev B"
    // again. If another form was opened while the request ran, `now` isn't null and that one
    // stays.
    if (!(await went)) return setNaming((now) => now ?? naming);
    // Its row is one of the design’s.
    if (naming?.mode === "name" && filter !== "design") setFilter("all");
  };

  // The form's key joins mode and commit. Going from naming a version to forking it therefore
  // mounts a new input, and its ref runs again, while typing changes only `text` and keeps the
  // input.
  return (
    <>
      <div className="history-head row">
        <Segmented label="Show" options={FILTERS} value={filter} onChange={(group) => setFilter(group)} />
        <div className="end">
          {actions.restoring ? (
            <Spinner />
          ) : (
            waiting > 0 && (
              <button
                type="button"
                className="link small"
                title="Shown when the pointer leaves the list"
                onClick={steady.showAll}
              >
                {waiting} new
              </button>
            )
          )}
          <IconButton
            c="checkpoint"
            label="Name current version"
            onClick={() => openNaming({ mode: "name", commit: null })}
          />
        </div>
      </div>
      {project.historyError && <Notice tone="warn" text="Undo unavailable" title={project.historyError.error} />}
      {naming && (
        <NameForm
          key={`${naming.mode} ${naming.commit}`}
          fork={naming.mode === "fork"}
          text={naming.text}
          onText={(text) => setNaming({ ...naming, text })}
          onSubmit={submit}
          onCancel={done}
        />
      )}
      {naming?.mode === "name" && (
        <p className="history-head small muted">Restore takes the KiCad files back to it, not the Brief.</p>
      )}
      {entries.length === 0 ? (
        <p className="group faint">No versions</p>
      ) : (
        <ul className="history list scroll" {...steady.list}>
          {entries.map((entry) => (
            <HistoryRow
              key={entry.id}
              entry={entry}
              panel={props}
              asking={asking?.id === entry.id ? asking.act : null}
              onAsking={(act) => setAsking(act && { id: entry.id, act })}
              unfolded={unfolded === entry.id}
              onUnfolded={(on) => setUnfolded(on ? entry.id : null)}
              onNaming={openNaming}
            />
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * The text belongs to the parent, so the form can go and come back without losing it. `onSubmit`
 * gets a trimmed name that is never empty.
 */
interface NameFormProps {
  fork: boolean;
  text: string;
  onText(text: string): void;
  onSubmit(name: string): void;
  onCancel(): void;
}

function NameForm({ fork, text, onText, onSubmit, onCancel }: NameFormProps) {
  // "  rev B " is sent as "rev B", and spaces alone count as empty, which disables the button. The
  // field itself keeps what was typed.
  const name = text.trim();
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (name) onSubmit(name);
  };
  return (
    <form
      className="history-head row"
      onSubmit={submit}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        // Escape ends here, so that one press closes the form and isn't also handled by the
        // elements around it.
        event.stopPropagation();
        onCancel();
      }}
    >
      <input
        className="input"
        ref={takeFocus}
        aria-label={fork ? "New revision folder" : "Version name"}
        placeholder={fork ? "Folder name" : "Name"}
        value={text}
        onChange={(event) => onText(event.target.value)}
      />
      <button type="submit" className="button primary sm" disabled={!name}>
        {fork ? "Create" : "Save"}
      </button>
      <button type="button" className="button ghost sm" onClick={onCancel}>
        Cancel
      </button>
    </form>
  );
}
