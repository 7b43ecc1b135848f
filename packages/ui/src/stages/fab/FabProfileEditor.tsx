// The manufacturing profile: what is ordered from which fab. Every change is saved as it is made.

import { MOST_BOARDS } from "@gavrovesk/protocol/fabs";
import { bracketed, plural } from "@gavrovesk/protocol/text";
import type { FabRule, ProfilePatch, ProfileSource, ProfileStatus } from "@gavrovesk/protocol/wire/fab";
import type { ReactNode } from "react";
import { ConfirmButton, ErrorNotice, Field, Select, SelectField } from "../../kit.js";
import { boardStackupLine, sourceLines } from "../../lib/fab/profile.js";
import { linesOf } from "../../lib/text.js";
import { FabFindings, FabGroup, MmField, optionsOf, SwitchField } from "./pieces.js";

interface FabProfileEditorProps {
  /**
   * The status as the fab gives it, with the profile already laid over by the choices made here.
   * Controls read from it and keep no copy of their own, so a change shows only once it comes back
   * through this prop.
   */
  st: ProfileStatus;
  rules: readonly FabRule[];
  /**
   * Covers the form's fieldset and the Reset button alike, since Reset stands outside that
   * fieldset.
   */
  disabled: boolean;
  /** The line of the board's own stackup. */
  stack: ReactNode;
  /**
   * Takes only the fields that change, nested ones included, so a new service sends assembly.type
   * without the sides. Reset goes with an empty patch and true, which drops the choices instead of
   * adding one.
   */
  onPatch(patch: ProfilePatch, reset?: boolean): unknown;
}

const SIDES = optionsOf({ top: "Top", bottom: "Bottom", both: "Both sides" });
/**
 * The profile holds impedance as a boolean, while the switch needs string values. The two are
 * translated in both directions where the switch is drawn.
 */
const IMPEDANCE = optionsOf({ free: "Not controlled", controlled: "Controlled" });

/** What the fab offers, and the profile's own value where that is not among it. */
const withOwn = <Value extends string>(options: { value: Value; label: string }[], own: Value, label: string = own) =>
  options.some(({ value }) => value === own) ? options : [...options, { value: own, label }];

/**
 * Each control sends its own patch as soon as it changes, so there is no form to submit and no
 * order among the fields. The left column holds the choices, the right one tells whether they are
 * saved and what the fab's rules find.
 */
export function FabProfileEditor({ st, rules, disabled, stack, onPatch }: FabProfileEditorProps) {
  const { profile, options, seeded } = st;
  // Collects where the values of one or more fields come from, for use as a tooltip. A falsy
  // result becomes undefined so that no title is set at all.
  const from = (...fields: ProfileSource["field"][]) => sourceLines(st.sources, ...fields) || undefined;
  // A fab that is no longer offered still shows by name, because st.fab.name is passed to withOwn
  // as the label. A service has no such name at hand and falls back to its bare id.
  const fabs = options.fabs.map(({ id, name }) => ({ value: id, label: name }));
  const services = options.assembly.map(({ id, label }) => ({ value: id, label }));
  return (
    <>
      <fieldset className="side scroll profile-form" disabled={disabled}>
        <FabGroup title="Fab">
          <div className="field wide">
            <Select
              label="Fab"
              title={from("fab")}
              value={profile.fab}
              options={withOwn(fabs, profile.fab, st.fab.name)}
              onChange={(fab) => onPatch({ fab })}
            />
          </div>
        </FabGroup>
        <BoardGroup st={st} stack={stack} onPatch={onPatch} />
        <FabGroup title="Assembly">
          <div className="field wide">
            <Select
              label="Service"
              title={from("assembly.type", "assembly.sides")}
              value={profile.assembly.type}
              options={withOwn(services, profile.assembly.type)}
              onChange={(type) => onPatch({ assembly: { type } })}
            />
          </div>
          {profile.assembly.type !== "none" && (
            <SwitchField
              label="Sides"
              title={from("assembly.sides")}
              options={SIDES}
              value={profile.assembly.sides}
              onChange={(sides) => onPatch({ assembly: { sides } })}
            />
          )}
        </FabGroup>
        <FabGroup title="Order">
          <MmField
            label="Quantity"
            unit="boards"
            whole
            optional
            placeholder="not set"
            min={1}
            max={MOST_BOARDS}
            title={profile.quantity === null ? from("quantity") : undefined}
            value={profile.quantity}
            onChange={(quantity) => onPatch({ quantity })}
          />
        </FabGroup>
      </fieldset>
      <div className="subject scroll stack">
        <header className="row">
          <h3 className="label" title={seeded ? undefined : ".gavrovesk/fab.json"}>
            {seeded ? "Not saved" : "Saved · fab.json"}
          </h3>
          <span className="small muted">
            {seeded
              ? "Read from the board, and as usual where it doesn’t say. What you change is saved."
              : "Only your choices. The rest follows the board."}
          </span>
          {!seeded && (
            <ConfirmButton
              label="Reset"
              title="Replace the profile with Gavro Vesk’s reading of the board"
              question="Forget your choices?"
              disabled={disabled}
              onConfirm={() => onPatch({}, true)}
            />
          )}
        </header>
        <ErrorNotice error={st.boardError} />
        <FabFindings findings={st.findings} rules={rules} />
      </div>
    </>
  );
}

/**
 * Draws the fields that describe the board itself. The layer count has effect beyond its own
 * field: it decides which stackup templates are offered.
 */
function BoardGroup({ st, stack, onPatch }: Pick<FabProfileEditorProps, "st" | "stack" | "onPatch">) {
  const { profile, options } = st;
  const from = (field: ProfileSource["field"]) => sourceLines(st.sources, field);
  const boardLine = boardStackupLine(st.board);
  // True also where the fab offers no stackups but the profile still names one, so that the old
  // choice can be seen and cleared. It decides as well where the board's own stackup line goes: to
  // the tooltip of Stackup if that field shows, otherwise to that of Thickness.
  const hasStackups = options.stackups.length > 0 || profile.stackup !== null;
  // Only templates for the chosen layer count are offered: with 4 layers, a template for 6 drops
  // out. If the profile names that one, withOwn puts it back at the end of the list, so the select
  // never lacks its current value.
  const templates = options.stackups
    .filter(({ layers }) => layers === profile.layers)
    .map((template) => ({ value: template.name, label: template.name + bracketed(template.default && "default") }));
  // The first entry stands for a profile without a stackup and is sent as null. Its wording tells
  // whether there was anything to choose from.
  const stackups = [{ value: "", label: templates.length > 0 ? "None chosen" : "None" }, ...templates];
  // The first entry stands for no choice in the profile, and then shows the finish read from the
  // board if there is one. An id that is not among the fab's finishes is sent as null too.
  const finishes = [
    { value: "", label: st.boardFinish ?? "Not chosen" },
    ...options.finishes.map(({ id, label }) => ({ value: id, label })),
  ];
  const range = options.impedance && `${st.fab.name}: ${options.impedance.min}–${options.impedance.max} layers`;

  // A plain function that returns one numeric select, not a component, so it must not call hooks.
  // The pair holds the visible label and an optional longer name for the select. With no second
  // entry the label serves as both.
  const numbers = (
    field: "layers" | "thickness" | "outerOz" | "innerOz",
    [label, name = label]: [label: string, name?: string],
    offered: readonly number[],
    text: (value: number) => string,
    { more = "", chosen }: { more?: string; chosen?: string | null } = {},
  ) => {
    const own = profile[field];
    // A null value means that the field does not apply to this profile, so it is left out
    // entirely.
    if (own === null) return null;
    // The profile's own value joins the offered ones, and the Set drops it if it was there
    // already. Offered 0.8, 1.6 and 1 with an own value of 1.2 gives 0.8, 1, 1.2, 1.6. The
    // comparison is needed because the default sort compares as text and would put 10 before 2.
    const values = [...new Set([...offered, own])].sort((a, b) => a - b);
    // The copper fields may bring their own wording for the current value. Where that differs from
    // the plain number the field is made wide to fit it, and the other entries keep the plain
    // text.
    const ownText = chosen ?? text(own);
    return (
      <Field label={label} wide={ownText !== text(own)}>
        <Select
          label={name}
          title={linesOf(from(field) || name, more)}
          value={`${own}`}
          options={values.map((value) => ({ value: `${value}`, label: value === own ? ownText : text(value) }))}
          onChange={(value) => onPatch({ [field]: Number(value) })}
        />
      </Field>
    );
  };
  return (
    <FabGroup title="Board">
      {numbers("layers", ["Layers", "Copper layers"], options.layers, (count) => plural(count, "layer"))}
      {numbers("thickness", ["Thickness"], options.thickness, (mm) => `${mm} mm`, {
        more: hasStackups ? "" : boardLine,
      })}
      {hasStackups && (
        <SelectField
          wide
          label="Stackup"
          title={linesOf(from("stackup") || "Stackup", boardLine)}
          value={profile.stackup ?? ""}
          options={withOwn(stackups, profile.stackup ?? "")}
          onChange={(name) => onPatch({ stackup: name || null })}
        />
      )}
      <div className="wide board-stackup">{stack}</div>
      {numbers("outerOz", ["Outer", "Outer copper"], options.copper.outer, (oz) => `${oz} oz`, {
        chosen: st.copper.outer,
      })}
      {numbers("innerOz", ["Inner", "Inner copper"], options.copper.inner, (oz) => `${oz} oz`, {
        chosen: st.copper.inner,
      })}
      <Field label="Finish" wide>
        <Select
          label="Surface finish"
          title={from("finish") || undefined}
          value={profile.finish ?? ""}
          options={withOwn(finishes, profile.finish ?? "")}
          onChange={(chosen) => onPatch({ finish: options.finishes.find(({ id }) => id === chosen)?.id ?? null })}
        />
      </Field>
      <SwitchField
        labelled
        label="Impedance"
        title={linesOf(`Controlled impedance${bracketed(range)}`, from("impedance"))}
        options={IMPEDANCE}
        value={profile.impedance ? "controlled" : "free"}
        onChange={(value) => onPatch({ impedance: value === "controlled" })}
      />
    </FabGroup>
  );
}
