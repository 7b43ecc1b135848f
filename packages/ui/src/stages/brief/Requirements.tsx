// The table of requirements, and their editor.

import { countsOf, PRIORITIES, REQUIREMENT_CATEGORIES, REQUIREMENT_STATUSES } from "@gavrovesk/protocol/brief";
import type { Requirement } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { useState } from "react";
import { useKept } from "../../desk.js";
import { Segmented, statusWord } from "../../kit.js";
import { splitLinks } from "../../lib/text.js";
import { useBrief, useBriefSave } from "./context.js";
import { BriefField, ChoiceField, ItemEditor, useFields } from "./editors.js";
import {
  AddButton,
  BriefIdText,
  BriefSection,
  EditButton,
  LinkChips,
  RowButton,
  StatusPill,
  useItemRow,
} from "./items.js";
import { useOpenEditors } from "./open-editors.js";
import { CATEGORY_LABELS, orNull, PRIORITY_LABELS } from "./words.js";

/**
 * Apart from "all", the values are compared directly with a requirement's status, so they must be
 * spelled the same. Dropped requirements have no filter of their own and show up under "All".
 */
const FILTERS = [
  { value: "all", label: "All" },
  { value: "proposed", label: "Proposed" },
  { value: "agreed", label: "Agreed" },
] as const;

/**
 * Shows each requirement as a plain row or, while it is open, as an editor in the same place of
 * the table. A new one is edited above the others.
 */
export function RequirementsSection() {
  const { brief } = useBrief();
  const { requirements } = brief;
  const { rows, open, close, adding, add, closeNew } = useOpenEditors("requirements", requirements);
  const [filter, setFilter] = useKept<(typeof FILTERS)[number]["value"]>("brief requirements filter", "all");
  // With 8 active and 3 proposed the section says "5 of 8 agreed".
  const { requirements: active, proposed } = countsOf(brief);
  // The row that is being edited stays, also when an agent's change takes it out of the filter.
  const shown = rows.filter(({ item, opened }) => filter === "all" || item.status === filter || opened);
  // `rows` and not `shown` decides whether the section is empty, so a filter that matches nothing
  // leaves the headings and the filter in view, and the person can switch back.
  return (
    <BriefSection
      id="requirements"
      title="Requirements"
      meta={active > 0 && `${active - proposed} of ${active} agreed`}
      empty={rows.length === 0 && !adding && { add: "Add", onAdd: add }}
      actions={
        <>
          {requirements.length > 0 && <Segmented label="Show" options={FILTERS} value={filter} onChange={setFilter} />}
          {!adding && <AddButton onClick={add} />}
        </>
      }
    >
      {/* One table also for the first editor, which would lose its text if an agent's requirement moved it into one. */}
      <div className="wide-table">
        <table className="table requirements">
          <thead hidden={rows.length === 0}>
            <tr>
              {["ID", "Requirement", "Category", "Priority", "Verification", "Status"].map((name) => (
                <th key={name}>{name}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {adding && <RequirementEditRow onDone={closeNew} />}
            {shown.map(({ item, opened }) =>
              opened ? (
                <RequirementEditRow key={item.id} req={item} onDone={() => close(item.id)} />
              ) : (
                <RequirementRow key={item.id} req={item} onEdit={() => open(item)} />
              ),
            )}
          </tbody>
        </table>
      </div>
    </BriefSection>
  );
}

/**
 * A proposed requirement can be agreed or dropped right here; for other statuses the way to change
 * them is the editor.
 */
function RequirementRow({ req, onEdit }: { req: Requirement; onEdit(): void }) {
  const { editable } = useBrief();
  const { busy, save } = useBriefSave();
  // Sends only the status, with the revision on the screen as `base`, so the other fields are not
  // part of the op.
  const decide = (status: Requirement["status"]) => save({ op: "requirement", id: req.id, status, base: req.rev }, req);
  // Both buttons are disabled while a save is running, which keeps a second click from sending
  // another decision. A note has no column and appears as the tooltip of the text.
  return (
    <tr {...useItemRow("requirement", req, req.status)}>
      <td className="mono faint">{req.id}</td>
      <td className="text" title={req.note ?? undefined}>
        <BriefIdText text={req.text} />
        <LinkChips links={req.links} />
      </td>
      <td className="small muted">{CATEGORY_LABELS[req.category]}</td>
      <td className={`small ${req.priority}`}>{PRIORITY_LABELS[req.priority]}</td>
      <td className="small muted verify">{req.verify ? <BriefIdText text={req.verify} /> : "—"}</td>
      <td>
        <div className="verdict">
          <StatusPill status={req.status} />
          <EditButton id={req.id} reveal onClick={onEdit} />
          {editable && req.status === "proposed" && (
            <div className="row">
              <RowButton label="Agree" solid disabled={busy} onClick={() => decide("agreed")} />
              <RowButton label="Drop" disabled={busy} onClick={() => decide("dropped")} />
            </div>
          )}
        </div>
      </td>
    </tr>
  );
}

interface RequirementEditorProps {
  /**
   * Absent for a new requirement.
   */
  req?: Requirement;
  onDone(): void;
}

/**
 * The editor spans five cells next to the id, which makes up the six columns of the table; a
 * column added to the headings needs a wider span here.
 */
function RequirementEditRow(props: RequirementEditorProps) {
  return (
    <tr>
      <td className="mono faint">{props.req?.id ?? "New"}</td>
      <td className="text" colSpan={5}>
        <RequirementEditor {...props} />
      </td>
    </tr>
  );
}

/**
 * A new requirement starts with its text alone, and the other fields come with "More fields". An
 * existing one shows them all from the start.
 */
function RequirementEditor({ req, onDone }: RequirementEditorProps) {
  // These defaults are saved even when the person never opens the other fields: a new text alone
  // becomes a proposed "should" in the category "other".
  const [typed, field, form] = useFields(
    req?.id ?? "new requirement",
    {
      text: req?.text ?? "",
      category: req?.category ?? "other",
      priority: req?.priority ?? "should",
      status: req?.status ?? "proposed",
      verify: req?.verify ?? "",
      note: req?.note ?? "",
      links: req?.links.join(", ") ?? "",
    },
    req,
  );
  // They may have been filled in before a look elsewhere.
  const [more, setMore] = useState(req !== undefined || form.changed);
  // The spread must come first so that the trimmed text, the nulls for blanks and the split links
  // replace the raw texts. Category, priority and status pass through as they were chosen.
  const op: BriefOp<"requirement"> = {
    op: "requirement",
    ...typed,
    text: typed.text.trim(),
    verify: orNull(typed.verify),
    note: orNull(typed.note),
    links: splitLinks(typed.links),
  };
  // A blank text gives null and leaves nothing to save. "More fields" works one way: once they are
  // shown, they stay for as long as this editor is mounted.
  return (
    <ItemEditor
      form={form}
      item={req}
      op={op.text ? op : null}
      onDone={onDone}
      extra={!more && <RowButton label="More fields" onClick={() => setMore(true)} />}
    >
      <BriefField label="Requirement" wide focus {...field("text")} />
      {more && (
        <>
          {/* The button that had the focus has gone. */}
          <ChoiceField
            label="Category"
            focus
            {...field("category")}
            of={REQUIREMENT_CATEGORIES}
            word={(key) => CATEGORY_LABELS[key]}
          />
          <ChoiceField label="Priority" {...field("priority")} of={PRIORITIES} word={(key) => PRIORITY_LABELS[key]} />
          <ChoiceField label="Status" {...field("status")} of={REQUIREMENT_STATUSES} word={statusWord} />
          <BriefField label="Verification" wide {...field("verify")} />
          <BriefField label="Note" wide {...field("note")} />
          <BriefField label="Links" wide mono {...field("links")} />
        </>
      )}
    </ItemEditor>
  );
}
