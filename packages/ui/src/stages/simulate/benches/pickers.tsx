// Naming nets, parts, probes and requirements in a bench's form: by a search of what there is, or by typing another.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { type KeyboardEvent, useId, useMemo, useState } from "react";
import {
  BriefChip,
  chipFor,
  Field,
  Icon,
  IconButton,
  NetChip,
  RefChip,
  type SelectOption,
  takeFocus,
  useDesign,
} from "../../../kit.js";
import { briefChipLabel, netByAlias } from "../../../lib/design-index.js";
import { probeOf } from "../../../lib/probe.js";

/**
 * Cut off after sorting, so a name typed in full is never among those dropped for a partial one.
 */
const MOST_OPTIONS = 8;

/**
 * A name that gets no chip is written out as plain text.
 */
export function NameChip({ name }: { name: string }) {
  return chipFor(useDesign().index, name, null) ?? <span className="mono">{unescapeNet(name)}</span>;
}

/** With a net's full name, as the plots, measures and checks write it. */
export function ProbeLabel({ probe }: { probe: string }) {
  const { index } = useDesign();
  const [, letter, name = ""] = /^([VI])\((.+)\)$/.exec(probe) ?? [];
  // Only a voltage is looked up among the nets, so a current through a part can't turn into a net
  // of the same name.
  const net = letter === "V" && index && netByAlias(index, name);
  const chip = net ? <NetChip name={net} full /> : chipFor(index, name, null);
  return chip ? (
    <span>
      {letter}({chip})
    </span>
  ) : (
    <span className="mono">{unescapeNet(probe)}</span>
  );
}

/**
 * The list is empty until the index or the brief is there. Dropped requirements are left out, but
 * one that was picked earlier still shows, as `Picker` draws its value without this list.
 */
function useOptions(of: "nets" | "parts" | "requirements"): SelectOption[] {
  const { index, brief } = useDesign();
  return useMemo(() => {
    if (of === "requirements") {
      const items = [...(brief ?? [])].filter(([, { kind, status }]) => kind === "requirement" && status !== "dropped");
      return items.map(([value, { label }]) => ({ value, label: briefChipLabel(value, label) }));
    }
    if (of === "nets") return [...(index?.display ?? [])].map(([value, label]) => ({ value, label }));
    // The spread makes a new array, so sorting doesn't touch the index.
    const parts = [...(index?.parts.values() ?? [])].sort((a, b) => naturalOrder(a.ref, b.ref));
    return parts.map(({ ref, value }) => ({ value: ref, label: `${ref} ${value}` }));
  }, [index, brief, of]);
}

/** The list has the nets; a current is typed. */
const PROBE_HINT = "Net or I(R1)";
/** What an element of the bench's own lies on; a node that only the bench has begins with this word. */
export const NODE_HINT = "Net or bench:a";

interface PickerProps {
  label: string;
  wide?: boolean;
  of: "nets" | "parts" | "probes" | "requirements";
  /** What it takes, where the label doesn't say that. */
  hint?: string;
  /**
   * The empty text brings up the search, any other text its chip.
   */
  value: string;
  onChange(value: string): void;
}

/** One net, part, probe or requirement; the empty text is none. */
export function Picker({ label, wide, of, hint, value, onChange }: PickerProps) {
  // Probes are searched by net; `probeOf` turns the picked name into a probe before it is handed
  // on.
  const options = useOptions(of === "probes" ? "nets" : of);
  const { index } = useDesign();
  // Gives the search the focus only after its value was cleared. A form that opens with empty
  // pickers leaves the focus where it was.
  const [cleared, setCleared] = useState(false);
  const clear = () => {
    setCleared(true);
    onChange("");
  };
  return (
    <Field label={label} wide={wide}>
      {value ? (
        <div className="row picked">
          {of === "parts" ? (
            <RefChip part={value} />
          ) : of === "requirements" ? (
            <BriefChip id={value} />
          ) : of === "nets" ? (
            <NameChip name={value} />
          ) : (
            <ProbeLabel probe={value} />
          )}
          <IconButton sm c="close" label={`Clear ${label.toLowerCase()}`} onClick={clear} />
        </div>
      ) : (
        <SearchCombo
          label={label}
          hint={of === "probes" ? PROBE_HINT : hint}
          options={options}
          focused={cleared}
          onPick={(name) => onChange(of === "probes" ? probeOf(name, index) : name)}
        />
      )}
    </Field>
  );
}

/**
 * Any number of probes or parts, each with its own button to remove it. The search stays in place
 * after a pick and empties itself, ready for the next one.
 */
export function ItemsPicker(props: {
  of: "probes" | "parts";
  items: readonly string[];
  onChange(items: string[]): void;
}) {
  const { of, items, onChange } = props;
  const options = useOptions(of === "parts" ? "parts" : "nets");
  const { index } = useDesign();
  const add = (name: string) => {
    // Turned into a probe before the test for duplicates, so the names are compared in the form
    // they are kept in. The items are also the keys and must stay unique.
    const item = of === "parts" ? name : probeOf(name, index);
    if (!items.includes(item)) onChange([...items, item]);
  };
  return (
    <div className="wrap">
      {items.map((item) => (
        <span key={item} className="token">
          {of === "parts" ? (
            <span>
              <RefChip part={item} />
            </span>
          ) : (
            <ProbeLabel probe={item} />
          )}
          <button
            type="button"
            aria-label={`Remove ${item}`}
            onClick={() => onChange(items.filter((other) => other !== item))}
          >
            <Icon c="close" size={12} />
          </button>
        </span>
      ))}
      <SearchCombo
        label={of === "parts" ? "Part" : "Net"}
        hint={of === "probes" ? PROBE_HINT : undefined}
        options={options}
        onPick={add}
      />
    </div>
  );
}

interface SearchComboProps {
  label: string;
  /** What it takes, where the label doesn't say that. */
  hint?: string | undefined;
  options: readonly SelectOption[];
  /** It has the focus from the start. */
  focused?: boolean;
  onPick(value: string): void;
}

/** What is typed counts as it stands when the field is left: nothing shows there that is not taken. */
function SearchCombo({ label, hint = label, options, focused, onPick }: SearchComboProps) {
  const id = useId();
  const [query, setQuery] = useState("");
  const [open, setOpen] = useState(false);
  const [active, setActive] = useState<number | null>(null);
  const typed = query.trim();
  const wanted = typed.toLowerCase();
  const texts = ({ label, value }: SelectOption) => [label.toLowerCase(), value.toLowerCase()];
  // A number, not a boolean, so that the sort can subtract.
  const isWhole = (option: SelectOption) => Number(texts(option).includes(wanted));
  // A name typed in full comes first, or Enter on GND could pick AGND.
  const matches = options
    .filter((option) => texts(option).some((text) => text.includes(wanted)))
    .sort((a, b) => isWhole(b) - isWhole(a))
    .slice(0, MOST_OPTIONS);
  // An open list without matches counts as closed, for the screen reader and for Escape too.
  const listed = open && matches.length > 0;
  // A full name in any case gives the option's own value: "gnd" becomes GND. Text that is no
  // option's full name is taken as typed, without the spaces around it.
  const asTyped = () => matches.find(isWhole)?.value ?? typed;
  /** The option that Enter takes. */
  const chosen = listed ? (active ?? (typed === "" ? null : 0)) : null;

  // The highlight is a position in the matches, which change with the text, so it is dropped.
  const set = (text: string, opened: boolean) => {
    setQuery(text);
    setOpen(opened);
    setActive(null);
  };
  // Nothing typed is no choice, so leaving an empty field changes nothing. Emptying the query
  // after a pick keeps the blur that may follow from taking the same text again.
  const pick = (value: string) => {
    if (value === "") return;
    onPick(value);
    set("", false);
  };
  // Takes what was typed, not the highlighted option: only Enter or a click takes that.
  const leave = () => {
    setOpen(false);
    pick(asTyped());
  };
  const press = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      // With nothing chosen, Down starts before the first option and Up on it. Of 8 matches Down
      // then gives 0 and Up gives (0 - 1 + 8) % 8 = 7; Down from 7 wraps to 0.
      const from = chosen ?? (step > 0 ? -1 : 0);
      setOpen(true);
      // Without matches the remainder would be NaN, so the highlight is none.
      setActive(matches.length > 0 ? (from + step + matches.length) % matches.length : null);
    } else if (event.key === "Enter" && !event.nativeEvent.isComposing)
      pick(chosen === null ? asTyped() : matches[chosen]!.value);
    else if (event.key === "Escape" && listed) setOpen(false);
    else return;
    // Only keys that were dealt with get here. They go no further, so Enter doesn't submit a form
    // around the field, and Escape closes just the list. With the list closed, Escape passes on,
    // as does an Enter that ends a composed character.
    event.preventDefault();
    event.stopPropagation();
  };

  // Pressing the mouse on the menu must not take the focus: the blur would run `leave` and take
  // the half-typed text before the click could pick its option. The focus stays in the input
  // throughout, and `aria-activedescendant` names the highlighted option by the id that its button
  // has.
  return (
    <div className="combo">
      <input
        className="input mono"
        role="combobox"
        aria-label={label}
        aria-expanded={listed}
        aria-controls={id}
        aria-autocomplete="list"
        aria-activedescendant={chosen === null ? undefined : `${id}-${chosen}`}
        placeholder={hint}
        ref={focused ? takeFocus : undefined}
        spellCheck={false}
        value={query}
        onChange={(event) => set(event.target.value, true)}
        onFocus={() => setOpen(true)}
        onBlur={leave}
        onKeyDown={press}
      />
      <div
        id={id}
        className="menu"
        role="listbox"
        aria-label={label}
        hidden={!listed}
        onMouseDown={(event) => event.preventDefault()}
      >
        {(listed ? matches : []).map(({ value, label }, at) => (
          <button
            key={value}
            id={`${id}-${at}`}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={at === chosen}
            onClick={() => pick(value)}
          >
            {label}
          </button>
        ))}
      </div>
    </div>
  );
}
