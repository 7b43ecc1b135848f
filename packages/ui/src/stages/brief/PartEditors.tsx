// The editors of a function and of a candidate.

import { CANDIDATE_STATUSES, FOUND_VIA, isBriefSlug } from "@gavrovesk/protocol/brief";
import {
  type BriefFunction,
  type Candidate,
  candidatesOf,
  type FunctionNeed,
  type Reported,
  TIERS,
} from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { capitalize } from "@gavrovesk/protocol/text";
import { useId } from "react";
import { IconButton, Select, type SelectOption, statusWord } from "../../kit.js";
import { parseNumber, unclearText } from "../../lib/numbers.js";
import { splitLinks } from "../../lib/text.js";
import { type CandidateSeed, todayIso } from "../../parts/hits.js";
import { useBrief } from "./context.js";
import { type Bound, BriefField, ChoiceField, ItemEditor, useFields } from "./editors.js";
import { RowButton } from "./items.js";
import { FOUND_VIA_LABELS, idFault, JLC_TIERS, noteId, orNull, slugsOf, withChecks } from "./words.js";

/** A column of a small table that is edited as texts. */
interface Column<Key extends string = string> {
  key: Key;
  label?: string;
  placeholder?: string;
  number?: boolean;
  options?: readonly SelectOption[];
}

/**
 * One row as it stands in the inputs: a string under each column key, with "" for blank. Numbers
 * stay texts too, so a half-typed one is kept as typed until recordsOf reads it.
 */
type Texts<Key extends string> = Record<Key, string>;

/**
 * The blank choice lets a need go without a check; it is saved as null like other blank cells.
 */
const CHECKS = [
  { value: "", label: "—" },
  { value: "covers", label: "covers" },
  { value: ">=", label: "≥" },
  { value: "<=", label: "≤" },
];

/**
 * This list drives the table's headings and cells, the texts made from a saved need, the records
 * built back from them and the search for unreadable numbers. A field of a need that has no column
 * here would therefore be missing from the saved op.
 */
const NEED_COLUMNS: Column<keyof FunctionNeed>[] = [
  { key: "param" },
  { key: "op", label: "Check", options: CHECKS },
  { key: "min", number: true },
  { key: "max", number: true },
  { key: "unit", placeholder: "V" },
  { key: "text" },
];

/**
 * The columns marked `number` are parsed on the way out and can hold Save back; `param`, `unit`
 * and `text` are kept as written.
 */
const SPEC_COLUMNS: Column<keyof Candidate["specs"][number]>[] = [
  { key: "param" },
  { key: "min", number: true },
  { key: "typ", number: true },
  { key: "max", number: true },
  { key: "unit" },
  { key: "text" },
  { key: "page", number: true },
];

/**
 * The added blank choice is the way back to "no tier" once one has been picked.
 */
const TIER_OPTIONS = [{ value: "", label: "Tier" }, ...TIERS.map((value) => ({ value, label: JLC_TIERS[value] }))];

/**
 * Price and stock have no `number` flag, so they stay texts and are not checked for readability.
 * The date matters most: recordsOf drops a row without one.
 */
const REPORTED_COLUMNS: Column<keyof Reported>[] = [
  { key: "jlc", label: "Tier", options: TIER_OPTIONS },
  { key: "price", placeholder: "Price" },
  { key: "stock", placeholder: "Stock" },
  { key: "url", label: "Link", placeholder: "https://…" },
  { key: "date", placeholder: "YYYY-MM-DD" },
];

/**
 * Edits `fn`, or makes a new function when it is absent. The inputs hold texts, and the whole op
 * is rebuilt from them on each render; ItemEditor gets null in its place while something is
 * missing or unreadable.
 */
export function FunctionEditor({ fn, onDone }: { fn?: BriefFunction; onDone(): void }) {
  const { brief } = useBrief();
  const groups = useId();
  const [typed, field, form] = useFields(
    fn?.id ?? "new function",
    {
      id: fn?.id ?? "",
      name: fn?.name ?? "",
      group: fn?.group ?? "",
      qty: String(fn?.qty ?? 1),
      needs: (fn?.needs ?? []).map((need) => textsOf(NEED_COLUMNS, need)),
      requirements: fn?.requirements.join(", ") ?? "",
      refs: fn?.refs.join(", ") ?? "",
      note: fn?.note ?? "",
    },
    fn,
  );
  // A typed id wins over the one derived from the name. The result is also the Id field's
  // placeholder, so the person sees which id a blank field will get.
  const id = typed.id || noteId(typed.name, brief);
  // Text that can't be read gives null and then 0, which `ready` refuses because it asks for at
  // least 1.
  const qty = parseNumber(typed.qty) ?? 0;
  // Asked only for a new function, since an existing one must not clash with its own id.
  const taken = !fn && slugsOf(brief).has(id);
  // A need with a blank `param` is left out of the op, although its row stays on the screen.
  const op: BriefOp<"function"> = {
    op: "function",
    id,
    name: typed.name.trim(),
    group: orNull(typed.group),
    qty,
    needs: recordsOf<FunctionNeed>(NEED_COLUMNS, typed.needs, "param"),
    requirements: splitLinks(typed.requirements),
    refs: splitLinks(typed.refs),
    note: orNull(typed.note),
  };
  // A quantity of "1.5" parses but fails the whole-number test. Needs are checked row by row, also
  // those without a `param`, so an unreadable number holds Save back even in a row that would be
  // dropped. With a blank name this is "" and not false, so use it only as a condition.
  const ready =
    isBriefSlug(id) && !taken && op.name && Number.isInteger(qty) && qty >= 1 && allRead(NEED_COLUMNS, typed.needs);
  // Candidates point to their function by its id, so a function can be removed here only when it
  // has none. For the same reason the Id field is disabled once the function exists.
  return (
    <div className="card editing">
      <ItemEditor
        form={form}
        item={fn}
        op={ready ? op : null}
        removable={candidatesOf(brief, id).length === 0}
        onDone={onDone}
      >
        <BriefField
          label="Id"
          mono
          focus={!fn}
          disabled={Boolean(fn)}
          error={idFault(id, taken)}
          placeholder={id}
          value={typed.id}
          onChange={(id) => field("id").onChange(id.trim())}
        />
        <BriefField label="Name" focus={Boolean(fn)} {...field("name")} />
        <BriefField label="Group" list={groups} {...field("group")} />
        <datalist id={groups}>
          {[...new Set(brief.functions.flatMap(({ group }) => group ?? []))].map((group) => (
            <option key={group} value={group} />
          ))}
        </datalist>
        <BriefField label="Qty" {...field("qty")} />
        <RowsField
          label="Needs"
          columns={NEED_COLUMNS}
          add="Add need"
          remove="Remove need"
          value={typed.needs}
          onChange={(rows) => field("needs").onChange(withChecks(rows, typed.needs))}
        />
        <BriefField label="Requirements" mono {...field("requirements")} />
        <BriefField label="Refs" mono {...field("refs")} />
        <BriefField label="Note" wide {...field("note")} />
      </ItemEditor>
    </div>
  );
}

/**
 * The fields of a candidate that are one optional text each, saved as null when blank. The MPN is
 * not among them because it is required and trimmed on its own.
 */
const PLAIN_FIELDS = [
  "manufacturer",
  "package",
  "description",
  "value",
  "symbol",
  "footprint",
  "datasheet",
  "lcsc",
  "rationale",
  "notes",
] as const;
/**
 * The same keys in the shape of columns, so that textsOf can read a single record as it reads a
 * table row.
 */
const PLAIN_COLUMNS = PLAIN_FIELDS.map((key) => ({ key }));

export interface CandidateEditorProps {
  /**
   * Preselected when neither the candidate nor the seed brings a function; the person can still
   * choose another.
   */
  functionId: string;
  candidate?: Candidate;
  /**
   * First values for a new candidate. Where `candidate` has the same field, the candidate's value
   * wins.
   */
  seed?: CandidateSeed;
  onDone(): void;
}

export function CandidateEditor({ functionId, candidate, seed, onDone }: CandidateEditorProps) {
  const { brief } = useBrief();
  // The later spread wins even where its value is null, so a field that was cleared on the
  // candidate isn't filled again from the seed.
  const start: Partial<Candidate> = { ...seed, ...candidate };
  // For a new candidate the key holds the function and the seed's MPN, which keeps the texts for
  // two different hits apart. `reported` is one record or none, held as a list of at most one row
  // so that RowsField can edit it.
  const [typed, field, form] = useFields(
    candidate?.id ?? `new candidate ${functionId} ${seed?.mpn ?? ""}`,
    {
      ...textsOf(PLAIN_COLUMNS, start),
      mpn: start.mpn ?? "",
      function: start.function ?? functionId,
      via: start.found?.via ?? "person",
      url: start.found?.url ?? "",
      date: start.found?.date ?? todayIso(),
      status: start.status ?? "candidate",
      recommended: start.recommended ?? false,
      specs: (start.specs ?? []).map((spec) => textsOf(SPEC_COLUMNS, spec)),
      reported: start.reported ? [textsOf(REPORTED_COLUMNS, start.reported)] : [],
    },
    candidate,
  );
  // A blank date of finding becomes today. `reported` takes the first row that has a date, so
  // clearing the row or only its date saves null: price "0.12" with date "" is dropped as a whole.
  const op: BriefOp = {
    op: "candidate",
    ...Object.fromEntries(PLAIN_FIELDS.map((key) => [key, orNull(typed[key])])),
    function: typed.function,
    mpn: typed.mpn.trim(),
    found: { via: typed.via, url: orNull(typed.url), date: typed.date.trim() || todayIso() },
    status: typed.status,
    recommended: typed.recommended,
    specs: recordsOf<Candidate["specs"][number]>(SPEC_COLUMNS, typed.specs, "param"),
    reported: recordsOf<Reported>(REPORTED_COLUMNS, typed.reported, "date")[0] ?? null,
  };
  // One character is too short for an MPN, two pass. The reported row needs no check here because
  // none of its columns is a number.
  const ready = typed.mpn.trim().length >= 2 && allRead(SPEC_COLUMNS, typed.specs);
  // The add button of "Reported" goes away once there is a row, which keeps the list to one. A new
  // row starts with today's date, without which it would not be saved.
  return (
    <ItemEditor form={form} item={candidate} op={ready ? op : null} onDone={onDone}>
      <BriefField label="MPN" mono focus {...field("mpn")} />
      <ChoiceField label="Function" {...field("function")} of={brief.functions.map(({ id }) => id)} />
      <BriefField label="Maker" {...field("manufacturer")} />
      <BriefField label="Package" {...field("package")} />
      <BriefField label="Value" placeholder="Value" {...field("value")} />
      <BriefField label="Description" wide {...field("description")} />
      <BriefField label="Symbol" wide mono {...field("symbol")} />
      <BriefField label="Footprint" wide mono {...field("footprint")} />
      <BriefField label="Datasheet" wide placeholder="URL or path" {...field("datasheet")} />
      <BriefField label="LCSC" mono {...field("lcsc")} />
      <ChoiceField label="Found via" {...field("via")} of={FOUND_VIA} word={(via) => FOUND_VIA_LABELS[via]} />
      <BriefField label="Found on" placeholder="https://…" {...field("url")} />
      <BriefField label="Date" placeholder="YYYY-MM-DD" {...field("date")} />
      <ChoiceField label="Status" {...field("status")} of={CANDIDATE_STATUSES} word={statusWord} />
      <label className="check">
        <input
          type="checkbox"
          checked={typed.recommended}
          onChange={(event) => field("recommended").onChange(event.target.checked)}
        />{" "}
        Recommended
      </label>
      <BriefField label="Rationale" wide {...field("rationale")} />
      <BriefField label="Notes" rows={2} {...field("notes")} />
      <RowsField label="Specs" columns={SPEC_COLUMNS} add="Add spec" remove="Remove spec" {...field("specs")} />
      <RowsField
        label="Reported"
        columns={REPORTED_COLUMNS}
        add={typed.reported.length === 0 && "Add reported"}
        remove="Clear reported values"
        start={{ date: todayIso() }}
        {...field("reported")}
      />
    </ItemEditor>
  );
}

/**
 * Only null and undefined become "", so a zero survives: { min: 0, max: null } gives min "0" and
 * max "". Each column gets a key, which lets the readers below index a row without a check.
 */
function textsOf<Key extends string>(columns: readonly Column<Key>[], record: Partial<Record<NoInfer<Key>, unknown>>) {
  return Object.fromEntries(columns.map(({ key }) => [key, String(record[key] ?? "")])) as Texts<Key>;
}

/** The rows that have `needed`, with null for what is blank. */
function recordsOf<Row>(columns: readonly Column[], rows: readonly Texts<string>[], needed: keyof Row & string): Row[] {
  // A row with param "Vin", min "3" and a blank max becomes { param: "Vin", min: 3, max: null },
  // along with its other columns.
  const read = (row: Texts<string>, { key, number }: Column) => [key, (number ? parseNumber : orNull)(row[key]!)];
  return rows
    .filter((row) => row[needed]!.trim())
    .map((row) => Object.fromEntries(columns.map((column) => read(row, column))));
}

/** Such a text ("3.3V") would be saved as no number at all, so it holds Save back. */
const unreadable = ({ number }: Column, text: string) => number && text.trim() !== "" && parseNumber(text) === null;

/**
 * Looks at each row, also those that recordsOf would leave out. An empty table counts as read.
 */
const allRead = (columns: readonly Column[], rows: readonly Texts<string>[]): boolean =>
  !rows.some((row) => columns.some((column) => unreadable(column, row[column.key]!)));

interface RowsFieldProps<Key extends string> extends Bound<Texts<Key>[]> {
  label: string;
  columns: readonly Column<Key>[];
  /** The buttons' names. */
  add: string | false;
  remove: string;
  /** Of a new row. */
  start?: Partial<Texts<NoInfer<Key>>>;
}

/**
 * Holds no rows of its own: an edit, a removal or an addition hands a new array to `onChange` and
 * leaves the old one as it was, which useFields' caller may still compare with.
 */
function RowsField<Key extends string>({
  label,
  columns,
  add,
  remove,
  start,
  value: rows,
  onChange,
}: RowsFieldProps<Key>) {
  // Since rows are keyed by place, removing the first of three makes its inputs show the old
  // second row. That works because the cells take their text from `value` and keep none
  // themselves. A new row goes through textsOf so that it has all its keys.
  return (
    <div className="field wide rows">
      <span>{label}</span>
      {rows.length > 0 && (
        <table>
          <thead>
            <tr>
              {columns.map((column) => (
                <th key={column.key} className={column.key}>
                  {labelOf(column)}
                </th>
              ))}
              <td />
            </tr>
          </thead>
          <tbody>
            {rows.map((row, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a row has nothing but its place
              <tr key={at}>
                {columns.map((column) => (
                  <td key={column.key}>
                    <Cell
                      column={column}
                      value={row[column.key]}
                      onChange={(text) => onChange(rows.with(at, { ...row, [column.key]: text }))}
                    />
                  </td>
                ))}
                <td>
                  <IconButton c="close" sm label={remove} onClick={() => onChange(rows.toSpliced(at, 1))} />
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
      {add && <RowButton label={add} solid onClick={() => onChange([...rows, textsOf(columns, start ?? {})])} />}
    </div>
  );
}

/**
 * Names both the heading and the input below it, so a cell is announced as its column is shown.
 */
const labelOf = ({ key, label }: Column): string => label ?? capitalize(key);

/**
 * A column with options becomes a select, others a text input. Number columns use a text input
 * too, so what can't be read stays visible, marked invalid and explained in the title.
 */
function Cell({ column, value, onChange }: Bound<string> & { column: Column }) {
  if (column.options)
    return <Select label={labelOf(column)} options={column.options} value={value} onChange={onChange} />;
  return (
    <input
      className="input"
      aria-label={labelOf(column)}
      aria-invalid={unreadable(column, value) || undefined}
      title={unreadable(column, value) ? capitalize(unclearText(value) ?? "not a number") : undefined}
      placeholder={column.placeholder}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}
