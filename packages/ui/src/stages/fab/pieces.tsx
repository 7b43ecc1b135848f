// What the Fab stage's three tabs share.

import { joined } from "@gavrovesk/protocol/text";
import type { FabFinding, FabRule } from "@gavrovesk/protocol/wire/fab";
import { Fragment, type ReactNode } from "react";
import { FieldScope, NumberField, type NumberFieldProps } from "../../desk.js";
import { Segmented, type SegmentedOption, SeverityIcon } from "../../kit.js";
import { findingTitle } from "../../lib/fab/profile.js";

/** The actions that use what the tabs' fields save. */
export const BUILDING = "Building";
export const WRITING = "Writing";

export function FabGroup({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="group" aria-label={title}>
      <h3>{title}</h3>
      <FieldScope name={title} usedBy="fab">
        <div className="form">{children}</div>
      </FieldScope>
    </section>
  );
}

/** In millimetres unless it has another unit. Bounds that it isn't given are the hub's to check. */
export const MmField = (props: NumberFieldProps) => <NumberField unit="mm" {...props} />;

interface SwitchFieldProps<Value extends string> {
  label: string;
  /** The label stands above it. */
  labelled?: boolean;
  title?: string;
  options: readonly SegmentedOption<Value>[];
  value: Value;
  onChange(value: Value): void;
}

export function SwitchField<Value extends string>({ labelled, title, onChange, ...choice }: SwitchFieldProps<Value>) {
  return (
    <div className="field wide" title={title}>
      {labelled && <span>{choice.label}</span>}
      <Segmented {...choice} onChange={(value) => value !== choice.value && onChange(value)} />
    </div>
  );
}

/** Options from their labels by value. */
export const optionsOf = <Value extends string>(labels: Record<Value, string>) =>
  (Object.keys(labels) as Value[]).map((value) => ({ value, label: labels[value] }));

/** A term that says nothing is left out. */
export function TermList({ terms }: { terms: Record<string, ReactNode> }) {
  return (
    <dl className="props">
      {Object.entries(terms)
        .filter(([, says]) => says)
        .map(([term, says]) => (
          <Fragment key={term}>
            <dt>{term}</dt>
            <dd>{says}</dd>
          </Fragment>
        ))}
    </dl>
  );
}

export function Ruled({ label, title, children }: { label: string; title?: string; children: ReactNode }) {
  return (
    <section className="ruled" aria-label={label}>
      <h3 className="label" title={title}>
        {label}
      </h3>
      {children}
    </section>
  );
}

export function Point({ severity, title, children }: { severity: string; title?: string; children: ReactNode }) {
  return (
    <p className="row small point" title={title}>
      <SeverityIcon s={severity} />
      <span>{children}</span>
    </p>
  );
}

const SHOWN_SEVERITIES = ["error", "warning"];

interface FabFindingsProps {
  /** Without it, that there are none would say nothing. */
  checked?: boolean;
  findings: readonly (FabFinding & { outdated?: boolean })[];
  rules: readonly FabRule[];
}

export function FabFindings({ checked = true, findings, rules }: FabFindingsProps) {
  const shown = SHOWN_SEVERITIES.flatMap((wanted) => findings.filter(({ severity }) => severity === wanted));
  if (!checked && shown.length === 0) return null;
  return (
    <Ruled label="Checks">
      {shown.length === 0 && <p className="small faint">No findings.</p>}
      {shown.map((finding, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: findings have no identity, and two may read the same
        <Point key={at} severity={finding.severity} title={findingTitle(finding, rules)}>
          {joined([finding.short ?? finding.text, finding.outdated && "out of date"], " · ")}
        </Point>
      ))}
    </Ruled>
  );
}
