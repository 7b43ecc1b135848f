// How the boards are laid out on the panel. Every change is saved as it is made.

import { LONGEST_RAIL_TEXT, PANEL_BOUNDS } from "@gavrovesk/protocol/panel";
import type { PanelPatch, PanelSettings } from "@gavrovesk/protocol/wire/panel";
import { CommitTextField } from "../../desk.js";
import { Select, SelectField } from "../../kit.js";
import { FabGroup, MmField, optionsOf, SwitchField } from "./pieces.js";

interface PanelSettingsEditorProps {
  s: PanelSettings;
  disabled: boolean;
  onPatch(patch: PanelPatch): unknown;
}

/**
 * The shape that the spread of `PANEL_BOUNDS` entries is cast to, since indexing by generic keys
 * doesn't yield it directly.
 */
type Bounds = { min: number; max: number };
/**
 * The settings that are records of their own, patched as section and key. Rail text, mill radius
 * and source tolerance lie at the top level, so their fields build their patches by hand.
 */
type Section = "layout" | "cuts" | "tabs" | "rails" | "tooling" | "fiducials";

/**
 * The keys are texts although the rotation is a number; `choice` converts both ways. Object keys
 * that look like whole numbers are listed in ascending order however they are written, which
 * matches the order wanted here.
 */
const TURNS = optionsOf({ "0": "0°", "90": "90°", "180": "180°", "270": "270°" });
const ALTERNATES = optionsOf({ none: "None", rows: "Rows", cols: "Columns", both: "Both" });
const CUTS = optionsOf({ mousebites: "Mouse bites", vcut: "V-cut" });
const TABS = optionsOf({ "clear-edge": "Auto", fixed: "Fixed" });
/**
 * Kept out of `TABS` so that it is offered only while the settings already hold "full". The
 * drop-down can then show the present value, but once another is picked, this one is gone from the
 * list.
 */
const FULL_TABS = { value: "full", label: "Full" };
const RAILS = optionsOf({
  "top-bottom": "Top and bottom",
  "left-right": "Left and right",
  frame: "Frame",
  none: "None",
});
/**
 * Tooling holes and fiducials share these: `counts("holes")` gives None, 3 holes and 4 holes. As
 * with the turns, the values are texts for numeric settings, so they need `choice` and not `bind`.
 */
const counts = (noun: string) => optionsOf({ "0": "None", "3": `3 ${noun}`, "4": `4 ${noun}` });

/**
 * Holds no settings itself: values come from `s`, and each change leaves as a patch of one field.
 * Switching a type hides fields but sends nothing about them, so going from mouse bites to V-cut
 * and back finds the drill and pitch as `s` has them.
 */
export function PanelSettingsEditor({ s, disabled, onPatch }: PanelSettingsEditorProps) {
  /** A field's value, and the patch of that field alone. */
  const bind = <Name extends Section, Key extends keyof PanelSettings[Name]>(section: Name, key: Key) => ({
    value: s[section][key],
    // Only the changed key is sent, so rows set to 3 gives { layout: { rows: 3 } } and the columns
    // aren't mentioned. Sending the whole section would write back its other values as they were
    // at this render.
    onChange: (value: PanelSettings[Name][Key]) => onPatch({ [section]: { [key]: value } }),
  });
  // Adds the limits to what `bind` gives, so one spread supplies min, max, value and onChange. The
  // key must exist both in the bounds and in the settings, so a setting without bounds is refused
  // at compile time.
  const number = <Name extends Section, Key extends keyof (typeof PANEL_BOUNDS)[Name] & keyof PanelSettings[Name]>(
    section: Name,
    key: Key,
  ) => ({ ...(PANEL_BOUNDS[section][key] as Bounds), ...bind(section, key) });
  /** The same for a drop-down, whose values are texts. */
  const choice = <Name extends Section>(section: Name, key: keyof PanelSettings[Name]) => ({
    value: String(s[section][key]),
    // The type of the present value decides the type sent. With rotation at 0, picking "90" sends
    // the number 90; with alternate at "none", picking "rows" sends the text. A numeric setting
    // must therefore already hold a number.
    onChange: (text: string) =>
      onPatch({ [section]: { [key]: typeof s[section][key] === "number" ? Number(text) : text } }),
  });
  // Chooses between the hole fields and the copper clearance, and whether the Tabs group appears
  // at all, since a V-cut is laid out without tabs here.
  const bites = s.cuts.type === "mousebites";
  // With automatic tabs the count is an upper limit and the distance from parts matters; otherwise
  // it is a number per edge. In both cases 0 stands for no number: it shows as an empty field, and
  // emptying the field sends 0, not null.
  const auto = s.tabs.type === "clear-edge";

  // A disabled fieldset disables the form controls inside it, so the fields need no `disabled` of
  // their own. An empty rail gap shows the board spacing as its placeholder, so that text follows
  // the Spacing field.
  return (
    <fieldset className="side scroll panel-form" disabled={disabled}>
      <FabGroup title="Grid">
        <MmField label="Rows" unit="" whole {...number("layout", "rows")} />
        <MmField label="Columns" unit="" whole {...number("layout", "cols")} />
        <MmField label="Spacing" title="Gap between boards" {...number("layout", "spacing")} />
        <SelectField label="Turned" options={TURNS} {...choice("layout", "rotation")} />
        <SelectField
          label="Alternate"
          title="Alternate turned 180°"
          options={ALTERNATES}
          {...choice("layout", "alternate")}
        />
      </FabGroup>
      <FabGroup title="Separation">
        <SwitchField label="Separation" options={CUTS} {...bind("cuts", "type")} />
        {bites && (
          <>
            <MmField label="Holes" {...number("cuts", "drill")} />
            <MmField label="Pitch" {...number("cuts", "pitch")} />
            <MmField label="Offset" title="Into the board" {...number("cuts", "offset")} />
            <MmField label="Run-on" title="Holes past each end of the tab" {...number("cuts", "prolong")} />
          </>
        )}
        {!bites && (
          <MmField label="Copper back" title="Copper kept back from the cut" {...number("cuts", "clearance")} />
        )}
      </FabGroup>
      {bites && (
        <FabGroup title="Tabs">
          <SelectField
            label="Tabs"
            title={auto ? "Where the edge is clear" : "A fixed number per edge"}
            options={s.tabs.type === "full" ? [...TABS, FULL_TABS] : TABS}
            {...choice("tabs", "type")}
          />
          <MmField label="Width" {...number("tabs", "width")} />
          <MmField
            label={auto ? "At most" : "Per edge"}
            unit=""
            whole
            optional
            placeholder={auto ? "auto" : "2"}
            {...PANEL_BOUNDS.tabs.count}
            value={s.tabs.count || null}
            onChange={(count) => onPatch({ tabs: { count: count ?? 0 } })}
          />
          {auto && (
            <MmField
              label="From parts"
              title="Fitted parts closer than this to the edge keep tabs away"
              {...number("tabs", "partClearance")}
            />
          )}
        </FabGroup>
      )}
      <FabGroup title="Rails">
        <div className="field wide">
          <Select label="Rails" options={RAILS} {...choice("rails", "type")} />
        </div>
        {s.rails.type !== "none" && (
          <>
            <MmField label="Width" {...number("rails", "width")} />
            <MmField label="Gap" optional placeholder={`${s.layout.spacing}`} {...number("rails", "gap")} />
          </>
        )}
      </FabGroup>
      <FabGroup title="Tooling holes">
        <div className="field wide">
          <Select label="Tooling holes" options={counts("holes")} {...choice("tooling", "count")} />
        </div>
        {s.tooling.count > 0 && (
          <>
            <MmField label="Diameter" {...number("tooling", "diameter")} />
            <MmField label="Mask" title="Mask margin, each side" {...number("tooling", "maskMargin")} />
            <MmField label="Across" {...number("tooling", "hoffset")} />
            <MmField label="In" {...number("tooling", "voffset")} />
          </>
        )}
      </FabGroup>
      <FabGroup title="Fiducials">
        <div className="field wide">
          <Select label="Fiducials" options={counts("fiducials")} {...choice("fiducials", "count")} />
        </div>
        {s.fiducials.count > 0 && (
          <>
            <MmField label="Copper" {...number("fiducials", "copper")} />
            <MmField label="Opening" {...number("fiducials", "opening")} />
            <MmField label="Across" {...number("fiducials", "hoffset")} />
            <MmField label="In" {...number("fiducials", "voffset")} />
          </>
        )}
      </FabGroup>
      <FabGroup title="Other">
        <CommitTextField
          wide
          label="Rail text"
          placeholder="none"
          maxLength={LONGEST_RAIL_TEXT}
          value={s.text}
          onChange={(text) => onPatch({ text })}
        />
        <MmField
          label="Mill radius"
          {...PANEL_BOUNDS.millRadius}
          value={s.millRadius}
          onChange={(millRadius) => onPatch({ millRadius })}
        />
        <MmField
          label="Source tolerance"
          title="How far parts may stick out past the outline"
          optional
          placeholder="Board"
          {...PANEL_BOUNDS.sourceTolerance}
          value={s.sourceTolerance}
          onChange={(sourceTolerance) => onPatch({ sourceTolerance })}
        />
      </FabGroup>
    </fieldset>
  );
}
