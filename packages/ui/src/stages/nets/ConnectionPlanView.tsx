// The planned connections and the parts still to place, held against the schematic.

import { lastSegment, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { plannedPinTitle } from "@gavrovesk/protocol/kicad/plannedpin";
import type {
  PlannedNet,
  PlannedNetStatus,
  PlannedPart,
  PlannedPinStatus,
  PlanStatus,
} from "@gavrovesk/protocol/wire/library";
import { useAsk, useClient } from "../../client.js";
import { useKept, useTyped, useWork } from "../../desk.js";
import {
  AgentButton,
  BriefChip,
  classes,
  ErrorNotice,
  editorKeys,
  Icon,
  Loading,
  NetChip,
  RefChip,
  takeFocus,
  useDesign,
} from "../../kit.js";
import { netByAlias } from "../../lib/design-index.js";
import { libName, splitLinks } from "../../lib/text.js";
import { indexOfNet, PLAN_STATE_LABELS, planPrompt, withNet } from "./plan.js";

/**
 * Identifies a net by its whole content, so two namesakes with different pins get separate editors
 * and separate typed texts. A new net is null and gives "null", which leaves room for one new-net
 * editor at a time.
 */
const keyOf = (net: PlannedNet | null): string => JSON.stringify(net);

const STATE_TONES = { done: "ok", joined: "warn", partial: "warn", todo: null };

/**
 * Loads the plan together with its status against the schematic, and shows a row for each planned
 * net, or its editors while it is being edited. Saving and removing both go through `change`,
 * which rewrites the whole plan on the hub and puts the answer straight into `asked`. The nets
 * being edited are held in `edited` by their loaded content, so a plan that changes meanwhile can
 * still be matched to them through indexOfNet.
 */
export function ConnectionPlanView(props: { projectId: string; version: string; onAsk(text: string): void }) {
  const { projectId, version, onAsk } = props;
  const client = useClient();
  const asked = useAsk("plan.get", { projectId }, { version });
  const saving = useWork("planned nets");
  /** The nets that are being edited, as they were loaded; null for a new one. */
  const [edited, setEdited] = useKept<readonly (PlannedNet | null)[]>("planned nets edited", []);
  // An error takes over the view only while there is no answer. Once a plan has been read, a later
  // error shows above the table and the last plan stays in place.
  if (!asked.answer) return asked.error ? <ErrorNotice error={asked.error} /> : <Loading />;

  const { plan, status } = asked.answer;
  // Compares by reference, so `was` must be the very entry of `edited`, as editorsAt passes it on.
  // For a new net that is null.
  const close = (was: PlannedNet | null) => setEdited((all) => all.filter((one) => one !== was));
  // Adds, replaces or removes one net: `was` null adds, `now` null removes. If withNet throws
  // because the net has left the plan, plan.set is not reached and the editor stays open.
  const change = (was: PlannedNet | null, now: PlannedNet | null) =>
    saving.save(async () => {
      // The plan is read again right before it is written, since plan.set replaces all of it.
      // Building on the plan on screen would drop what an agent wrote after it was loaded.
      const next = withNet((await client.request("plan.get", { projectId })).plan, was, now);
      const { status } = await client.request("plan.set", { projectId, plan: next });
      asked.setAnswer({ plan: next, status });
      // Closes the editor after the hub has taken the plan. A removal has nothing to close,
      // because its button is on the plain row, which an open editor replaces.
      if (now) close(was);
    });
  // Opening the same net twice, or pressing Add twice, leaves one editor. The check goes by
  // content, as a plan that was read again holds new objects for unchanged nets.
  const edit = (was: PlannedNet | null) => {
    saving.setError(null);
    setEdited((all) => (all.some((one) => keyOf(one) === keyOf(was)) ? all : [...all, was]));
  };

  // An editor keeps its key, and so its text, wherever its net moves. Those without a net are the first rows.
  const editorsAt = (at: number) =>
    edited
      .filter((was) => (was ? indexOfNet(plan.nets, was) : -1) === at)
      .map((was) => (
        <PlannedNetEditor
          key={keyOf(was)}
          initial={was}
          busy={saving.busy !== null}
          onSave={(net) => change(was, net)}
          onCancel={() => {
            // The error of a failed save would otherwise stay above the table after its editor is
            // gone.
            saving.setError(null);
            close(was);
          }}
        />
      ));
  // Relies on status.nets and plan.nets having the same order and length, since one index serves
  // both. Editors at -1 are those of new nets and of nets that the plan no longer holds. Several
  // editors can land on one index, for instance when two edited namesakes have shrunk to one, and
  // then all of them show.
  const rows = [
    ...editorsAt(-1),
    ...status.nets.flatMap((net, at) => {
      const editors = editorsAt(at);
      if (editors.length > 0) return editors;
      return (
        <PlannedNetRow
          // biome-ignore lint/suspicious/noArrayIndexKey: two planned nets may have one name
          key={at}
          net={net}
          busy={saving.busy !== null}
          onEdit={() => edit(plan.nets[at]!)}
          onRemove={() => change(plan.nets[at]!, null)}
        />
      );
    }),
  ];
  // Null when no net and no part is left to do, which hides the agent button.
  const prompt = planPrompt(status);
  return (
    <>
      <div className="filter-bar">
        {status.total > 0 && (
          <span className="small faint">
            {status.done} of {status.total} done
          </span>
        )}
        <div className="end">
          {prompt && <AgentButton onClick={() => onAsk(prompt)} />}
          <button type="button" className="button" onClick={() => edit(null)}>
            <Icon c="add" />
            Add
          </button>
        </div>
      </div>
      <ErrorNotice error={saving.error ?? asked.error} />
      <div className="scroll">
        {plan.parts.length > 0 && <PartsToPlace parts={plan.parts} status={status} />}
        <table className="table planned">
          <thead>
            <tr>
              <th>Net</th>
              <th>Status</th>
              <th>Pins</th>
              <th aria-label="Actions" />
            </tr>
          </thead>
          <tbody>{rows}</tbody>
        </table>
        {rows.length === 0 && <p className="group faint">None</p>}
      </div>
    </>
  );
}

/**
 * Takes the parts from the plan and asks the status which of them are placed. With R1 placed and
 * R2 not, the heading reads "1 of 2". A reference becomes a chip once its part is in the
 * schematic; until then it is plain text.
 */
function PartsToPlace({ parts, status }: { parts: readonly PlannedPart[]; status: PlanStatus }) {
  const placed = new Set(status.parts.flatMap(({ ref, placed }) => (placed ? ref : [])));
  return (
    <div className="to-place">
      <h2 className="label">
        Parts to place · {parts.filter(({ ref }) => !placed.has(ref)).length} of {parts.length}
      </h2>
      <table className="table dense">
        <thead>
          <tr>
            {["Ref", "Candidate", "Symbol", "Value", "Footprint", "Fields", "Status"].map((name) => (
              <th key={name}>{name}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {parts.map(({ ref, candidate, lib, value, footprint, fields = {} }) => (
            <tr key={ref}>
              <td className="mono">{placed.has(ref) ? <RefChip part={ref} /> : ref}</td>
              <td className="faint">{candidate ? <BriefChip id={candidate} /> : "—"}</td>
              <td className="mono">{lib}</td>
              <td>{value}</td>
              <td className="muted">{libName(footprint)}</td>
              <td className="muted text">
                {Object.entries(fields)
                  .map((field) => field.join(" "))
                  .join(" · ")}
              </td>
              <td>
                {placed.has(ref) ? <span className="badge ok">Placed</span> : <span className="badge">To place</span>}
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * Edit stays usable while a save runs, since it merely opens an editor. Remove writes the plan and
 * therefore waits.
 */
function PlannedNetRow({
  net,
  busy,
  onEdit,
  onRemove,
}: {
  net: PlannedNetStatus;
  busy: boolean;
  onEdit(): void;
  onRemove(): void;
}) {
  return (
    <tr>
      <td>
        <PlannedNetName name={net.name} note={net.note ?? undefined} />
      </td>
      <td>
        <span className={classes("badge", STATE_TONES[net.state])}>{PLAN_STATE_LABELS[net.state]}</span>
      </td>
      <td className="text">
        <div className="wrap">
          {net.pins.map((pin) => (
            <PlannedPin key={pin.spec} pin={pin} />
          ))}
        </div>
      </td>
      <td>
        <div className="row">
          <button type="button" className="button ghost sm" onClick={onEdit}>
            Edit
          </button>
          <button type="button" className="button ghost sm" disabled={busy} onClick={onRemove}>
            Remove
          </button>
        </div>
      </td>
    </tr>
  );
}

/**
 * Links to the schematic's own net when the planned name resolves to one, under the name that the
 * index gives it. Otherwise the planned name shows as text, marked "new" if the index has no such
 * alias or is not there yet.
 */
function PlannedNetName({ name, note }: { name: string; note?: string }) {
  const { index } = useDesign();
  const known = index && netByAlias(index, name);
  if (known) return <NetChip name={known} note={note} />;
  return (
    <span className={classes("mono", !index?.aliases.has(name) && "new")} title={note}>
      {name}
    </span>
  );
}

/**
 * Without a resolved pin there is nothing for a chip to point at, so the pin shows as it was
 * written in the plan. It is marked "bad" for an unknown pin, and merely "new" in the other
 * states.
 */
function PlannedPin({ pin }: { pin: PlannedPinStatus }) {
  const { spec, ref, state, net } = pin;
  const title = plannedPinTitle(pin);
  if (pin.pin === null) {
    return (
      <span className={classes("mono new", state === "unknown-pin" && "bad")} title={title}>
        {spec}
      </span>
    );
  }
  return (
    <span className="pin" title={title}>
      <RefChip part={ref} pin={pin.pin} note={title} />
      {state === "ok" && <Icon c="ok" size={12} className="ok" />}
      {state === "elsewhere" && <span className="small faint">→ {unescapeNet(lastSegment(net ?? ""))}</span>}
    </span>
  );
}

interface PlannedNetEditorProps {
  initial: PlannedNet | null;
  busy: boolean;
  /** Answers whether it went. */
  onSave(net: PlannedNet): Promise<boolean>;
  onCancel(): void;
}

/**
 * The text is kept under the content of the loaded net, apart from the component, so each edited
 * net has its own draft. The draft ends with form.done(), on Cancel or after a save that went
 * well; a failed save leaves the typed text for another try.
 */
function PlannedNetEditor({ initial, busy, onSave, onCancel }: PlannedNetEditorProps) {
  const form = useTyped(`planned net ${keyOf(initial)}`, {
    name: initial?.name ?? "",
    note: initial?.note ?? "",
    pins: initial?.pins.join(", ") ?? "",
  });
  const { value: typed, set: setTyped } = form;
  const cancel = () => {
    form.done();
    onCancel();
  };
  // A name of blanks counts as none and blocks saving.
  const name = typed.name.trim();
  // Checks the name and `busy` itself although the button is disabled then, because editorKeys
  // calls it from the keyboard past the button. An empty note is sent as undefined, not as an
  // empty text.
  const save = async () => {
    if (!name || busy) return;
    if (await onSave({ name, pins: splitLinks(typed.pins), note: typed.note.trim() || undefined })) form.done();
  };
  // Pins are typed as one text: loaded pins are joined with ", " and splitLinks takes them apart
  // again on saving.
  const field = (key: keyof typeof typed, label: string) => (
    <input
      className={classes("input", key !== "note" && "mono")}
      aria-label={label}
      placeholder={label}
      ref={key === "name" ? takeFocus : undefined}
      value={typed[key]}
      onChange={(event) => setTyped({ ...typed, [key]: event.target.value })}
    />
  );
  return (
    <tr className="editing" onKeyDown={editorKeys(save, cancel)}>
      <td colSpan={4}>
        <div className="fields">
          {field("name", "Net name")}
          {field("pins", "Pins")}
          {field("note", "Note")}
          <div className="row">
            <button type="button" className="button primary sm" disabled={!name || busy} onClick={save}>
              Save
            </button>
            <button type="button" className="button ghost sm" onClick={cancel}>
              Cancel
            </button>
          </div>
        </div>
      </td>
    </tr>
  );
}
