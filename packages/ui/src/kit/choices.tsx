// Controls that choose one of several values.

import { Fragment, type KeyboardEvent, type ReactNode, type Ref } from "react";
import { classes } from "./classes.js";

export interface SelectOption<Value extends string = string> {
  value: Value;
  label: string;
  disabled?: boolean;
  group?: string;
}

export interface SelectProps<Value extends string> {
  value: Value;
  options: readonly SelectOption<Value>[];
  onChange(value: NoInfer<Value>): void;
  label: string;
  title?: string;
  /** Without a box, and as wide as the chosen option: for toolbars. */
  quiet?: boolean;
  disabled?: boolean;
  ref?: Ref<HTMLSelectElement> | undefined;
}

export function Select<Value extends string>(props: SelectProps<Value>) {
  const { value, options, onChange, label, title = label, quiet, disabled, ref } = props;
  return (
    <select
      ref={ref}
      className={classes("select", quiet && "quiet")}
      aria-label={label}
      title={title}
      value={value}
      disabled={disabled}
      onChange={(event) => onChange(event.target.value as Value)}
    >
      {groupOptions(options).map(({ group, options }) => {
        const rows = options.map((option) => (
          <option key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </option>
        ));
        if (!group) return <Fragment key="">{rows}</Fragment>;
        return (
          <optgroup key={group} label={group}>
            {rows}
          </optgroup>
        );
      })}
    </select>
  );
}

/** Each group stands where its first option stands. The options without one form the group "". */
export function groupOptions<Option extends { group?: string }>(options: readonly Option[]) {
  const groups = new Map<string, Option[]>();
  for (const option of options) {
    const group = option.group ?? "";
    if (!groups.get(group)?.push(option)) groups.set(group, [option]);
  }
  return [...groups].map(([group, options]) => ({ group, options }));
}

export interface SegmentedOption<Value extends string = string> {
  value: Value;
  label: ReactNode;
  /** Stands after the label. */
  count?: number;
  disabled?: boolean;
  title?: string;
}

export interface SegmentedProps<Value extends string> {
  options: readonly SegmentedOption<Value>[];
  value: Value | null;
  /** Also called for the option that is chosen already. */
  onChange(value: NoInfer<Value>): void;
  label?: string;
  className?: string;
}

/** A row of tabs: one tab stop, in which the arrows move the focus and Enter or Space chooses. */
export function Segmented<Value extends string>(props: SegmentedProps<Value>) {
  const { options, value, onChange, label, className = "segmented" } = props;
  const enabled = options.filter((option) => !option.disabled);
  const stop = enabled.find((option) => option.value === value) ?? enabled[0];
  return (
    <div className={className} role="tablist" aria-label={label} onKeyDown={moveFocus}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="tab"
          aria-selected={option.value === value}
          tabIndex={option === stop ? 0 : -1}
          disabled={option.disabled}
          title={option.title}
          onClick={() => onChange(option.value)}
        >
          {option.label}
          {option.count !== undefined && " "}
          {option.count !== undefined && <span className="count">{option.count}</span>}
        </button>
      ))}
    </div>
  );
}

/** For the element around a row of buttons: the arrows, Home and End move the focus among them. */
export function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>(":scope > button:enabled")];
  const at = buttons.indexOf(event.target as HTMLElement);
  const to = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1 }[event.key];
  if (to === undefined) return;
  event.preventDefault();
  buttons.at(to % buttons.length)?.focus();
}
