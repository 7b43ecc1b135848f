// A thermal solve as an agent reads it.

import { digits } from "@gavrovesk/protocol/spice";
import type { StackupPly } from "@gavrovesk/protocol/stackup";
import {
  celsius as c,
  degrees,
  hottestFirst,
  isBelowPads,
  isTjTooLow,
  junctionText,
  markedJunction,
  sensorsText,
  spokesText,
  unfittedText,
} from "@gavrovesk/protocol/thermal";
import type { ThermalPart, ThermalResult } from "@gavrovesk/protocol/wire/thermal";
import { table } from "../design.js";

/**
 * Writes a finished thermal solve as paragraphs, from the hottest point down to what the model
 * leaves out. The wording of temperatures, junctions and sensors comes from the shared protocol
 * helpers; the tables and the plies are made here. Warnings follow the parts table that they bear
 * on. A paragraph with nothing to say is spread as an empty list, because an empty string would
 * still be joined in as a gap. A stale result keeps its figures and only gains a line near the
 * top.
 */
export function describeThermal(result: ThermalResult, name: string, stale: boolean): string {
  const { caseId, max, ambient, air, layers, stack, stats, left } = result;
  const spot = `${c(max.t)} on ${max.layer} at (${max.x.toFixed(1)}, ${max.y.toFixed(1)}) mm`;
  const junction = markedJunction(result);
  // A junction takes the first place in the heading when there is one, and the board's own peak
  // stays beside it, since only that has a layer and a position.
  const hottest = junction ? `${junction.ref}’s junction at ${c(junction.tj)}; on the board ${spot}` : spot;
  const plies = stack.plies.filter(({ kind }) => kind !== "mask");
  const grid = `Grid ${stats.cell} mm, ${stats.cells.toLocaleString("en")} cells per layer, ${stats.iterations} iterations`;
  const spokes = spokesText(result.parts);
  const sensors = sensorsText(result);
  const unfitted = unfittedText(result.parts);
  return [
    `# ${caseId} ${name}: hottest ${hottest} · ${ambient} °C ambient, ${air === "fan" ? "fan" : "still air"}`,
    ...(stale ? ["The board or the case has changed since this solve: run thermal_run again."] : []),
    partsTable(result),
    ...result.parts.filter(isTjTooLow).map(tooLow),
    ...(unfitted ? [`Warning: ${unfitted}`] : []),
    ...(spokes ? [spokes] : []),
    ...(sensors ? [sensors] : []),
    `Layers: ${layers.map((layer) => `${layer.name} ${degrees(layer.min)}–${c(layer.max)}`).join(", ")}.`,
    `Stack (from KiCad): ${plies.map(plyText).join(" · ")}.`,
    `${grid}, ${(stats.ms / 1000).toFixed(1)} s; energy balance within ${(stats.balance * 100).toPrecision(2)} %.`,
    `Tj is the board 1 mm outside the part (JESD51-8’s point) plus P·θJB${result.parts.some(isBelowPads) ? ", or more where its pads are hotter than that" : ""}; without θJB, quote the board temperatures only.`,
    `Left out of the model: ${left.join("; ")}.`,
  ].join("\n\n");
}

/** θJB is measured on a board with planes; with little copper the pads are far warmer than the board beside them. */
const tooLow = ({ ref, tj, mean }: ThermalPart) =>
  `Warning: ${ref}’s θJB does not hold on this copper: it gives a Tj of ${c(tj!)}, less than the board under its pads has (${c(mean)}), and the junction is hotter than that.`;

/**
 * Power from the bench is a computed number and is cut to 4 digits; typed power is shown in full.
 * The last column says which of the two it is, naming the bench where it is known.
 */
const partsTable = ({ parts, bench }: ThermalResult) =>
  table(
    ["Part", "W", "Board under pads (mean / max)", "Board 1 mm out", "θJB", "Tj", "Power"],
    hottestFirst(parts).map(({ ref, watts, mean, max, edge, thetaJB, tj, from }) => [
      ref,
      from === "bench" ? digits(watts, 4) : String(watts),
      `${c(mean)} / ${c(max)}`,
      c(edge),
      thetaJB === null ? "—" : `${thetaJB} K/W`,
      junctionText({ tj, max }),
      from === "bench" ? (bench ?? "bench") : "typed",
    ]),
  );

/**
 * Thickness is held in mm. Copper is shown in µm, so 0.035 reads “35 µm”, and rounding also
 * removes the remainder that floating-point multiplication can leave. Other plies stay in mm, with
 * εr only where it is known.
 */
function plyText({ name, kind, thickness, er }: StackupPly): string {
  if (kind === "copper") return `${name} ${Math.round(thickness * 1000)} µm`;
  return `${thickness} mm${er === null ? "" : ` εr ${er}`}`;
}
