/*
 * Draws the layer list of the board view and holds no state of its own. Every click builds a new
 * `LayerView` from `view` and hands it to `onChange`, so the panel changes only once the parent
 * passes that view back. Visibility is kept as the set of hidden names: a layer absent from the
 * set counts as shown. Heat has a flag of its own, outside that set.
 */
import type { LatestThermal } from "@gavrovesk/protocol/wire/thermal";
import { classes, IconButton } from "../../kit.js";
import { heatGradient } from "../../lib/sim/thermal.js";
import { LAYER_PRESETS, type LayerView, layerDisplayName } from "../../lib/view-state.js";
import type { LayerRow } from "../../viewer.js";

export interface LayersPanelProps {
  layers: readonly LayerRow[];
  view: LayerView;
  /** Null without a thermal result. */
  heat: LatestThermal | null;
  onChange(view: LayerView): void;
}

export function LayersPanel({ layers, view, heat, onChange }: LayersPanelProps) {
  // Replaces the whole hidden set, so earlier single toggles are lost. With F.Cu, B.Cu and
  // Edge.Cuts listed, a click on the name F.Cu hides just B.Cu, as the row's test lets the outline
  // through too.
  const showOnly = (shows: (layer: string) => boolean) =>
    onChange({ ...view, hidden: new Set(layers.map(({ name }) => name).filter((name) => !shows(name))) });
  const toggle = (name: string) => {
    // A copy, because the set belongs to the caller's view and must not change in place.
    const hidden = new Set(view.hidden);
    // `delete` answers whether the name was in the set, so one call both tests and shows a hidden
    // layer.
    if (!hidden.delete(name)) hidden.add(name);
    onChange({ ...view, hidden });
  };
  return (
    <div className="scroll">
      <div className="group">
        <div className="wrap">
          {LAYER_PRESETS.map(({ label, shows }) => (
            <button key={label} type="button" className="button sm" onClick={() => showOnly(shows)}>
              {label}
            </button>
          ))}
        </div>
        <label className="check">
          <input type="checkbox" checked={view.zones} onChange={() => onChange({ ...view, zones: !view.zones })} />
          Filled zones
        </label>
      </div>
      <div className="group list layers on-picture">
        {layers.map(({ name, label, color }) => {
          const off = view.hidden.has(name);
          // For display only; the hidden set and the presets go by `name`.
          const shown = label ?? layerDisplayName(name);
          return (
            <div key={name} className={classes("item layer", off && "off")}>
              <span className="swatch" style={{ color }} />
              <button
                type="button"
                className="cut"
                title="Show only this layer"
                onClick={() => showOnly((layer) => layer === name || layer === "Edge.Cuts")}
              >
                {shown}
              </button>
              <IconButton
                sm
                c={off ? "hidden" : "shown"}
                label={`${off ? "Show" : "Hide"} ${shown}`}
                data-repeats
                onClick={() => toggle(name)}
              />
            </div>
          );
        })}
      </div>
      <div className="group list layers on-picture">
        <HeatRow heat={heat} on={view.heat && heat !== null} onChange={(heat) => onChange({ ...view, heat })} />
      </div>
    </div>
  );
}

/**
 * Without a result `on` comes in false even if `view.heat` is set, so that choice survives until a
 * result arrives.
 */
function HeatRow({ heat, on, onChange }: { heat: LatestThermal | null; on: boolean; onChange(on: boolean): void }) {
  const title = heat ? `${heat.caseId} ${heat.name}${heat.stale ? " · Out of date" : ""}` : "No thermal result";
  return (
    <div className={classes("item layer", !on && "off")} title={title}>
      <span className="swatch" style={{ background: heatGradient() }} />
      <span className="cut row">
        Heat <span className={classes("mono", heat?.stale ? "warn" : "faint")}>{heat?.caseId}</span>
      </span>
      <IconButton
        sm
        c={on ? "shown" : "hidden"}
        label={on ? "Hide heat" : "Show heat"}
        on={on}
        disabled={!heat}
        onClick={() => onChange(!on)}
      />
    </div>
  );
}
