/*
 * Lays out one thermal result, from the figures that matter most down to the details of the model.
 * The marked junction, if there is one, and the hottest spot of the board head the view, coloured
 * by the same limits. A table of the parts follows, then notices for whatever needs a caution, and
 * a folded section with layers, solver figures and assumptions. It keeps no state of its own: the
 * shared thermal helpers judge and word the result, and this code decides what appears and in
 * which order.
 */
import {
  celsius,
  degrees,
  hottestFirst,
  isBelowPads,
  isTjTooLow,
  junctionText,
  markedJunction,
  sensorsText,
  spokesText,
  THERMAL_LIMITS_TEXT,
  thermalNotes,
  toneOf,
  unfittedText,
} from "@gavrovesk/protocol/thermal";
import type { JudgedThermal } from "@gavrovesk/protocol/wire/thermal";
import { NumberTable } from "../../../analysis/NumberTable.js";
import { Collapsed, Notice, RefChip, useLayerLabel } from "../../../kit.js";
import { RUN_TONES } from "../../../lib/sim/runs.js";
import { powerText } from "../../../lib/sim/thermal.js";

/**
 * A stale result is still shown in full, with a badge saying that something changed since.
 */
export function ThermalResultView({ result, stale }: JudgedThermal) {
  // This max is the hottest spot, with its temperature and layer. Inside the list of layers the
  // same name is a plain temperature of that layer.
  const { max, parts, layers, stats, bench, left } = result;
  const layerLabel = useLayerLabel();
  const spokes = spokesText(parts);
  const unfitted = unfittedText(parts);
  const sensors = sensorsText(result);
  // Without a marked junction the heading shows the board's maximum alone.
  const junction = markedJunction(result);
  // The notice on θJB reads tj as present, so it relies on isTjTooLow letting through only parts
  // that have one. Solver time is turned from milliseconds into seconds with one decimal: 2340
  // becomes 2.3 s.
  return (
    <>
      <div className="wrap">
        {junction && (
          <>
            <span className={`figure-line ${RUN_TONES[toneOf(junction.tj)]}`} title={THERMAL_LIMITS_TEXT}>
              {celsius(junction.tj)}
            </span>
            <span className="small muted">Tj · {junction.ref}</span>
          </>
        )}
        <span className={`figure-line ${RUN_TONES[toneOf(max.t)]}`} title={THERMAL_LIMITS_TEXT}>
          {celsius(max.t)}
        </span>
        <span className="small muted">Max · {layerLabel(max.layer)}</span>
        {stale && <span className="badge warn">Changed since</span>}
      </div>
      {parts.length > 0 && (
        <>
          <NumberTable
            head={["Part", "W", "Pads", "1 mm out", "Tj"]}
            rows={hottestFirst(parts).map((part) => [
              <RefChip key={part.ref} part={part.ref} />,
              powerText(part.watts),
              celsius(part.max),
              celsius(part.edge),
              junctionText(part),
            ])}
          />
          <p className="small muted">
            Tj is the board 1 mm outside the part + W · θJB
            {parts.some(isBelowPads) && ", or more where its pads are hotter than that"}.
          </p>
        </>
      )}
      {parts.filter(isTjTooLow).map(({ ref, tj, mean }) => (
        <Notice
          key={ref}
          tone="warn"
          text={`${ref}’s θJB does not hold on this copper: it gives ${celsius(tj!)}, less than its pads’ mean of ${celsius(mean)}.`}
        />
      ))}
      {unfitted && <Notice tone="warn" text={unfitted} />}
      {spokes && <Notice text={spokes} />}
      {sensors && <Notice text={sensors} />}
      <Collapsed label="Model">
        <div className="small muted">
          {layers.map(({ name, min, max }) => (
            <p key={name}>
              {layerLabel(name)} {degrees(min)}–{celsius(max)}
            </p>
          ))}
          <p>
            {stats.cell} mm · {stats.cells.toLocaleString("en-US")} cells · {stats.iterations} it ·{" "}
            {(stats.ms / 1000).toFixed(1)} s
          </p>
          {bench && <p>Power · {bench}</p>}
          <h4 className="label">Left out or assumed</h4>
          {thermalNotes(left).map(({ text, short }) => (
            <p key={text} title={text}>
              {short}
            </p>
          ))}
        </div>
      </Collapsed>
    </>
  );
}
