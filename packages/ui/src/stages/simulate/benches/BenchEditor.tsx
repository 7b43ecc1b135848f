// A bench's editor: a form, or its JSON text.

import { ELEMENT_KINDS, MEASURE_FNS, measureFields } from "@gavrovesk/protocol/sim/document";
import { type ComponentProps, type ReactNode, useRef } from "react";
import { useKept } from "../../../desk.js";
import {
  CheckField,
  Collapsed,
  ErrorNotice,
  IconButton,
  Segmented,
  SelectField,
  TextField,
  useDesign,
  useOnChange,
} from "../../../kit.js";
import { type BenchEditState, freeElement, switchMode } from "../../../lib/sim/bench-edit.js";
import {
  ANALYSIS_KINDS,
  type AnalysisInputs,
  type AnalysisText,
  type BenchInputs,
  defaultAnalysis,
  SWEEP_KINDS,
  sweepUnit,
} from "../../../lib/sim/bench-form.js";
import { capitalize } from "../../../lib/text.js";
import { ItemsPicker, NODE_HINT, Picker } from "./pickers.js";

/**
 * The editor keeps none of the bench itself: each change hands the owner a whole new state, and
 * only what comes back as a prop is shown.
 */
interface BenchEditorProps {
  state: BenchEditState;
  onChange(state: BenchEditState): void;
  onSave(): void;
  onCancel(): void;
}

interface FormProps {
  form: BenchInputs;
  /**
   * The patch is merged one level deep. A nested value such as the analysis, the options or a list
   * has to be given whole, or its other fields are lost.
   */
  change(patch: Partial<BenchInputs>): void;
}

/**
 * Makes options for a select or a segmented control. The label is the value itself unless a
 * function for it is given: "rise" stays "rise" without one and becomes "Rise" with capitalize.
 * The type parameter keeps the literal values, so what is chosen is typed as one of them.
 */
const named = <Value extends string>(values: readonly Value[], word: (value: string) => string = String) =>
  values.map((value) => ({ value, label: word(value) }));

const MODES = named(["form", "text"] as const, capitalize);
const EDGES = named(["any", "rise", "fall"] as const, capitalize);
const ELEMENT_UNITS = { V: undefined, I: undefined, R: "Ω", C: "F", L: "H" };

export function BenchEditor({ state, onChange, onSave, onCancel }: BenchEditorProps) {
  const form: FormProps = {
    form: state.form,
    // Any edit clears the last refusal, as it was about the earlier input. The patch goes onto the
    // form of this render, so a second call before the next render would undo the first: fields
    // that change together belong in one patch. The JSON text isn't touched here; the two modes
    // meet in switchMode.
    change: (patch) => onChange({ ...state, form: { ...state.form, ...patch }, error: null }),
  };
  return (
    <div className="stack bench-editor">
      <div>
        <Segmented
          label="Editor"
          options={MODES}
          value={state.mode}
          onChange={(mode) => onChange(switchMode(state, mode))}
        />
      </div>
      {state.mode === "form" ? (
        <>
          <Basics {...form} />
          <Scope {...form} />
          <Circuit {...form} />
          <Readings {...form} />
          <Sweep {...form} />
          <More {...form} />
        </>
      ) : (
        <textarea
          className="input mono"
          aria-label="Bench"
          rows={18}
          spellCheck={false}
          value={state.text}
          onChange={(event) => onChange({ ...state, text: event.target.value, error: null })}
        />
      )}
      {state.error && <Refusal state={state} />}
      <div className="end">
        <button type="button" className="button primary" onClick={onSave}>
          Save
        </button>
        <button type="button" className="button ghost" onClick={onCancel}>
          Cancel
        </button>
      </div>
    </div>
  );
}

/**
 * The form is long, and Run, which saves it too, is above it. Each refusal makes a new state, also for the same reason.
 */
function Refusal({ state }: { state: BenchEditState }) {
  const notice = useRef<HTMLDivElement>(null);
  // With "nearest" the page moves only as far as it must, and not at all where the notice is
  // already in sight.
  useOnChange(state, () => notice.current?.scrollIntoView({ block: "nearest" }));
  return (
    <div ref={notice}>
      <ErrorNotice error={state.error} />
    </div>
  );
}

/** The button that opened the form can't be pressed meanwhile. Its tab keeps the focus, as does who types elsewhere. */
function startHere(field: HTMLInputElement | null): void {
  // This is a ref callback, which React also calls with null when the field goes, hence the
  // optional call. It stands at module level so that it is the same function at each render: one
  // made inline would be called again every time and could take the focus back.
  if (!document.activeElement?.matches("input, textarea, nav *, [role=tablist] *")) field?.focus();
}

function Basics({ form, change }: FormProps) {
  // Choosing another kind replaces the whole analysis with that kind's defaults, so no field of
  // the former kind stays behind. Choosing the same kind again is ignored, or it would wipe what
  // was typed.
  const { analysis } = form;
  return (
    <>
      <div className="form">
        <TextField wide label="Name" ref={startHere} value={form.name} onChange={(name) => change({ name })} />
        <Picker label="Ground" of="nets" value={form.ground} onChange={(ground) => change({ ground })} />
      </div>
      <FieldGroup name="Analysis">
        <div className="form">
          <SelectField
            wide={analysis.kind === "op"}
            label="Analysis"
            options={ANALYSIS_KINDS}
            value={analysis.kind}
            onChange={(kind) => kind !== analysis.kind && change({ analysis: defaultAnalysis(kind) })}
          />
          <AnalysisFields analysis={analysis} set={(patch) => change({ analysis: { ...analysis, ...patch } })} />
        </div>
      </FieldGroup>
    </>
  );
}

function AnalysisFields({ analysis, set }: { analysis: AnalysisInputs; set(patch: Partial<AnalysisInputs>): void }) {
  // Ties one text field of the analysis to an input. Text fields and net pickers both take these
  // two props, so the result can be spread onto either.
  const bound = (field: AnalysisText) => ({
    value: analysis[field],
    onChange: (text: string) => set({ [field]: text }),
  });
  // For fields in the quantity that is swept. The unit is worked out from the analysis as it is
  // now, so it follows a change of the kind.
  const amount = (label: string, field: AnalysisText) => (
    <BenchField label={label} unit={sweepUnit(analysis)} {...bound(field)} />
  );
  // The source and the frequencies are made ahead of the switch because noise needs both, while dc
  // shares the one and ac the other.
  const source = <BenchField label="Source" {...bound("source")} />;
  const frequencies = (
    <>
      <SelectField label="Sweep" options={SWEEP_KINDS} value={analysis.sweep} onChange={(sweep) => set({ sweep })} />
      <BenchField label="Points" {...bound("points")} />
      {amount("Start", "start")}
      {amount("Stop", "stop")}
    </>
  );
  // Each kind shows only the fields it uses, and op has none. One stored field may have different
  // labels: start is "From" in a transient analysis and "Start" in the others.
  switch (analysis.kind) {
    case "op":
      return null;
    case "ac":
      return frequencies;
    case "dc":
      return (
        <>
          {source}
          {amount("Start", "start")}
          {amount("Stop", "stop")}
          {amount("Step", "step")}
        </>
      );
    case "tran":
      return (
        <>
          {amount("Step", "step")}
          {amount("Stop", "stop")}
          {amount("From", "start")}
          {amount("Max step", "maxStep")}
          <CheckField label="UIC" checked={analysis.uic ?? false} onChange={(uic) => set({ uic })} />
        </>
      );
    case "noise":
      return (
        <>
          <Picker label="Output" of="nets" {...bound("output")} />
          <Picker label="Reference" of="nets" {...bound("reference")} />
          {source}
          {frequencies}
        </>
      );
  }
}

/** Without any, the bench has the whole design. */
const Scope = ({ form, change }: FormProps) => (
  <FieldGroup name="Scope">
    <BenchField
      label="Sheets"
      placeholder={form.scopeParts.length > 0 ? undefined : "Whole design"}
      value={form.scopeSheets}
      onChange={(scopeSheets) => change({ scopeSheets })}
    />
    <ItemsPicker of="parts" items={form.scopeParts} onChange={(scopeParts) => change({ scopeParts })} />
  </FieldGroup>
);

function Circuit({ form, change }: FormProps) {
  const { index } = useDesign();
  // A free id has to avoid both the bench's elements and the design's parts. Until the design's
  // index is there, only the elements count. Changing an element's kind renames it only if its id
  // is one capital letter and digits: V1 gets a new id for its new kind, but Vin or V1a was typed
  // by a person and stays.
  const idFor = (kind: string) => freeElement(kind, form.elements, (ref) => index?.parts.has(ref) ?? false);
  return (
    <>
      <Entries
        name="Elements"
        items={form.elements}
        fresh={{ id: idFor("V"), kind: "V", pos: "", neg: form.ground, value: "" }}
        nameOf={({ id }) => id || "element"}
        onChange={(elements) => change({ elements })}
      >
        {({ id, kind, pos, neg, value }, set) => (
          <>
            <SelectField
              label="Kind"
              options={named(ELEMENT_KINDS)}
              value={kind}
              onChange={(kind) => set(/^[A-Z]\d+$/.test(id) ? { kind, id: idFor(kind) } : { kind })}
            />
            <BenchField label="Id" value={id} onChange={(id) => set({ id })} />
            <Picker wide label="Net +" of="nets" hint={NODE_HINT} value={pos} onChange={(pos) => set({ pos })} />
            <Picker wide label="Net −" of="nets" hint={NODE_HINT} value={neg} onChange={(neg) => set({ neg })} />
            <BenchField
              wide
              label="Value"
              unit={ELEMENT_UNITS[kind]}
              value={value}
              onChange={(value) => set({ value })}
            />
          </>
        )}
      </Entries>
      <Entries
        name="Overrides"
        items={form.overrides}
        fresh={{ ref: "", value: "" }}
        nameOf={({ ref }) => ref || "override"}
        onChange={(overrides) => change({ overrides })}
      >
        {({ ref, value }, set) => (
          <>
            <Picker label="Part" of="parts" value={ref} onChange={(ref) => set({ ref })} />
            <BenchField label="Value" value={value} onChange={(value) => set({ value })} />
          </>
        )}
      </Entries>
      <FieldGroup name="Exclude">
        <ItemsPicker of="parts" items={form.exclude} onChange={(exclude) => change({ exclude })} />
      </FieldGroup>
    </>
  );
}

function Readings({ form, change }: FormProps) {
  // The choices for a check's measure. The empty value stands first, for a check that has none
  // yet. Measures without a name are dropped, since an empty array flattens to nothing, and the
  // set removes repeats: the names a, "", a and b leave a and b.
  const measures = [
    { value: "", label: "Measure" },
    ...named([...new Set(form.measures.flatMap(({ id }) => id || []))]),
  ];
  // The function of a measure decides which further fields it shows. Changing the function patches
  // that field alone, so texts typed for the former one are still in the item and show again on
  // going back. An edge that isn't set is shown as "any".
  return (
    <>
      <FieldGroup name="Probes">
        <ItemsPicker of="probes" items={form.probes} onChange={(probes) => change({ probes })} />
      </FieldGroup>
      <Entries
        name="Measures"
        items={form.measures}
        fresh={{ id: "", of: "", fn: "max" }}
        nameOf={({ id }) => id || "measure"}
        onChange={(measures) => change({ measures })}
      >
        {(measure, set) => (
          <>
            <BenchField label="Name" value={measure.id} onChange={(id) => set({ id })} />
            <Picker wide label="Of" of="probes" value={measure.of} onChange={(of) => set({ of })} />
            <SelectField
              label="Function"
              options={named(MEASURE_FNS)}
              value={measure.fn}
              onChange={(fn) => set({ fn })}
            />
            {measureFields(measure.fn).map((field) =>
              field === "edge" ? (
                <SelectField
                  key={field}
                  label="Edge"
                  options={EDGES}
                  value={measure.edge ?? "any"}
                  onChange={(edge) => set({ edge })}
                />
              ) : (
                <BenchField
                  key={field}
                  label={capitalize(field)}
                  value={measure[field] ?? ""}
                  onChange={(text) => set({ [field]: text })}
                />
              ),
            )}
          </>
        )}
      </Entries>
      <Entries
        name="Checks"
        items={form.checks}
        fresh={{ id: "", measure: "" }}
        nameOf={({ id }) => id || "check"}
        onChange={(checks) => change({ checks })}
      >
        {({ id, measure, min = "", max = "", requirement = "" }, set) => (
          <>
            <BenchField label="Name" value={id} onChange={(id) => set({ id })} />
            <SelectField label="Measure" options={measures} value={measure} onChange={(measure) => set({ measure })} />
            <BenchField label="Min" value={min} onChange={(min) => set({ min })} />
            <BenchField label="Max" value={max} onChange={(max) => set({ max })} />
            <Picker
              wide
              label="Brief"
              of="requirements"
              value={requirement}
              onChange={(requirement) => set({ requirement })}
            />
          </>
        )}
      </Entries>
    </>
  );
}

function Sweep({ form: { sweep, elements }, change }: FormProps) {
  const { index } = useDesign();
  // The design has to stand all values of a source.
  const isPart = (name: string) =>
    index?.parts.has(name) && !/^[VI]\d/.test(name) && !elements.some(({ id }) => id === name);
  // The form holds one sweep or null, and Entries wants a list, so it is wrapped into a list of
  // one or none. On the way back the first item is taken, and the default turns the empty list
  // after a removal into null. With a most of 1, Add goes away while there is a sweep. A new sweep
  // starts with its trial ticked, but one without that field counts as unticked.
  return (
    <Entries
      name="Sweep"
      most={1}
      items={sweep ? [sweep] : []}
      fresh={{ target: "", values: "", trial: true }}
      nameOf={() => "sweep"}
      onChange={([sweep = null]) => change({ sweep })}
    >
      {({ target, values, trial = false }, set) => (
        <>
          <BenchField label="Target" value={target} onChange={(target) => set({ target })} />
          <BenchField wide label="Values" value={values} onChange={(values) => set({ values })} />
          {isPart(target.trim()) && (
            <div className="wide">
              <CheckField
                label={`Judge the design with ${target.trim()}’s own value alone`}
                checked={trial}
                onChange={(trial) => set({ trial })}
              />
            </div>
          )}
        </>
      )}
    </Entries>
  );
}

function More({ form, change }: FormProps) {
  const { options } = form;
  // The options are one nested object, so the others are copied along: a new temp alone would drop
  // reltol and timeout. Options that aren't set show their defaults here: the shunt is on, while
  // saving all and DNP are off.
  const set = (patch: Partial<typeof options>) => change({ options: { ...options, ...patch } });
  return (
    <Collapsed label="More" state={useKept("bench more", false)}>
      <FieldGroup name="Options">
        <div className="form">
          <BenchField label="Temp" unit="°C" value={options.temp} onChange={(temp) => set({ temp })} />
          <BenchField label="Reltol" value={options.reltol} onChange={(reltol) => set({ reltol })} />
          <BenchField label="Timeout" unit="s" value={options.timeout} onChange={(timeout) => set({ timeout })} />
        </div>
        <div className="row">
          <CheckField label="Shunt" checked={options.rshunt ?? true} onChange={(rshunt) => set({ rshunt })} />
          <CheckField label="Save all" checked={options.saveAll ?? false} onChange={(saveAll) => set({ saveAll })} />
          <CheckField label="DNP" checked={options.dnp ?? false} onChange={(dnp) => set({ dnp })} />
        </div>
      </FieldGroup>
      <FieldGroup name="Notes">
        <textarea
          className="input"
          aria-label="Notes"
          rows={3}
          value={form.notes}
          onChange={(event) => change({ notes: event.target.value })}
        />
      </FieldGroup>
    </Collapsed>
  );
}

/**
 * The spread comes last, so a caller can still turn the monospaced font off.
 */
const BenchField = (props: ComponentProps<typeof TextField>) => <TextField mono {...props} />;

function FieldGroup({
  name,
  onAdd,
  children,
}: {
  /**
   * It is the heading, the section's accessible name and, in lower case, part of the button's
   * label: "Elements" gives "Add elements".
   */
  name: string;
  /**
   * Without it the group has no Add button. Undefined is allowed outright because Entries passes
   * it when the list is full.
   */
  onAdd?: (() => void) | undefined;
  children: ReactNode;
}) {
  return (
    <section className="ruled" aria-label={name}>
      <header className="row">
        <h3 className="label">{name}</h3>
        {onAdd && (
          <IconButton sm className="end" c="add" label={`Add ${name.toLowerCase()}`} data-repeats onClick={onAdd} />
        )}
      </header>
      {children}
    </section>
  );
}

/**
 * The item type comes from the list and the callbacks. NoInfer keeps the fresh item out of that,
 * so it is checked against the type instead of widening it.
 */
interface EntriesProps<Item> {
  name: string;
  items: readonly Item[];
  /**
   * No limit if left out. It only hides Add: a longer list is still shown whole.
   */
  most?: number;
  /** What Add adds. */
  fresh: NoInfer<Item>;
  /**
   * Used in the label of the Remove button alone. Callers fall back to a general word for an item
   * without a name, so the label doesn't end in nothing.
   */
  nameOf(item: Item): string;
  /**
   * Gets a new list each time, and the one passed in is never changed.
   */
  onChange(items: Item[]): void;
  /** One item's fields. */
  children(item: Item, set: (patch: Partial<Item>) => void): ReactNode;
}

/**
 * Items are known by their place. Patching the second of a, b, c copies the list with a merged b,
 * and removing it gives a, c, where c takes over the second row; so a field has to show its item's
 * value and keep nothing of its own. The same fresh object may be added twice, which does no harm
 * because a patch copies the item rather than writing to it.
 */
function Entries<Item>({ name, items, most = Infinity, fresh, nameOf, onChange, children }: EntriesProps<Item>) {
  return (
    <FieldGroup name={name} onAdd={items.length < most ? () => onChange([...items, fresh]) : undefined}>
      {items.map((item, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an item's name changes with every key that is typed
        <div key={at} className="entry">
          <div className="form">{children(item, (patch) => onChange(items.with(at, { ...item, ...patch })))}</div>
          <IconButton c="remove" label={`Remove ${nameOf(item)}`} onClick={() => onChange(items.toSpliced(at, 1))} />
        </div>
      ))}
    </FieldGroup>
  );
}
