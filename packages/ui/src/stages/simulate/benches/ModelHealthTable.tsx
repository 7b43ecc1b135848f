/*
 * Shows how each part is to be simulated, as a table that can be narrowed to the parts with issues
 * or without a model. The answer comes from the pane, and `modelHealthRows` picks the rows from
 * it, both for the table and for the counts on the filter, so the two agree. The chosen filter is
 * kept on the desk. If models are missing, a button hands a ready-made request to `onAsk`.
 */
import { sheetLabel } from "@gavrovesk/protocol/kicad/sheets";
import type { ModelHealth, ModelHealthRow } from "@gavrovesk/protocol/wire/sim";
import type { ReactNode } from "react";
import type { Asked } from "../../../client.js";
import { useKept } from "../../../desk.js";
import { AgentButton, Loading, Notice, RefChip, Segmented } from "../../../kit.js";
import { type HealthFilter, MODEL_KIND_WORDS, modelHealthRows } from "../../../lib/sim/runs.js";

/**
 * Sent as it stands to `onAsk`, so this is wording for the agent, not a label.
 */
const FIND_MODELS = "Find SPICE models for the parts without one, and add them with sim_model_add";

/**
 * The values are what `modelHealthRows` filters by.
 */
const FILTERS = [
  { value: "problems", label: "Issues" },
  { value: "missing", label: "No model" },
  { value: "all", label: "All" },
] as const;

/** How each part of the schematic will be simulated. `views` is the switch that leads back to the benches. */
export function ModelHealthTable(props: { health: Asked<ModelHealth>; views: ReactNode; onAsk(text: string): void }) {
  const { answer: health, loading } = props.health;
  const [filter, setFilter] = useKept<HealthFilter>("models filter", "problems");
  // An empty list gives undefined as well, so the filter gets no empty tooltip.
  const directives = health?.directives.length ? `Schematic directives: ${health.directives.join(" · ")}` : undefined;
  // An answer stays in view while a newer one loads; the loading sign is only for when there is
  // none yet. Errors are made unique, as the message is also the key.
  return (
    <div className="stage-main">
      <div className="filter-bar">
        {props.views}
        {health && (
          <Segmented
            label="Models"
            options={FILTERS.map((one) => ({
              ...one,
              title: directives,
              count: modelHealthRows(health, one.value).length,
            }))}
            value={filter}
            onChange={setFilter}
          />
        )}
        {health && health.counts.missing > 0 && (
          <span className="end">
            <AgentButton label="Find models" onClick={() => props.onAsk(FIND_MODELS)} />
          </span>
        )}
      </div>
      {!health && loading && <Loading />}
      {health && (
        <div className="subject scroll stack">
          {[...new Set(health.errors)].map((message) => (
            <Notice key={message} tone="warn" text={`KiCad: ${message}`} />
          ))}
          <Rows rows={modelHealthRows(health, filter)} />
        </div>
      )}
    </div>
  );
}

/**
 * An empty list is common, as the filter starts on issues. A problem flags the row and also takes
 * the faintness off its detail.
 */
function Rows({ rows }: { rows: readonly ModelHealthRow[] }) {
  if (rows.length === 0) return <p className="faint">None</p>;
  return (
    <table className="table">
      <thead>
        <tr>
          {["Part", "Value", "How", "Detail", "Sheet"].map((name) => (
            <th key={name}>{name}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map(({ ref, value, kind, detail, note, problem, sheet }) => (
          <tr key={ref} className={problem ? "flagged" : undefined}>
            <td>
              <RefChip part={ref} />
            </td>
            <td className="mono">{value}</td>
            <td>{MODEL_KIND_WORDS[kind]}</td>
            <td className={problem ? "text" : "text faint"} title={note}>
              {detail}
            </td>
            <td className="muted">{sheet && sheetLabel(sheet)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
