// What an agent reads of a plan: what would be modelled, and what it would cost.

import { boxOf } from "@gavrovesk/kicad/geometry";
import type { Box } from "@gavrovesk/protocol/box";
import { gapsText } from "@gavrovesk/protocol/impedance";
import { plural } from "@gavrovesk/protocol/text";
import type { AntennaPlan, FeedPlan } from "@gavrovesk/protocol/wire/em";
import { count } from "../../em/numbers.js";
import { lines } from "../answers.js";
import { table } from "../design.js";
import { copperText, noteLines } from "./format.js";

export function describePlan(plan: FeedPlan): string {
  const { net, ends, copper, ports, sections } = plan;
  const rows = sections.map(({ from, to, layer, structure, w, ...gaps }) => [
    `${from}`,
    `${to}`,
    layer,
    structure,
    `${w} mm`,
    gaps.g === null ? "—" : `${gapsText(gaps)} mm`,
  ]);
  return lines([
    `# ${net}: ${ends[0]} to ${ends[1]}, ${plan.length} mm of ${plan.width} mm track`,
    `Region ${sides(plan.region)}; ${plural(copper.shapes, "copper shape")}, ${plural(copper.vias, "via")}; stack: ${plan.stack}.`,
    `Ports (50 Ω, to ground): ${ports.map(({ name, width }) => `${name} (${width} mm)`).join(", ")}.`,
    rows.length > 0
      ? table(["From (mm)", "To", "Layer", "Structure", "W", "G"], rows)
      : "No cross-section between the launches.",
    ...closing(plan),
  ]);
}

export function describeAntennaPlan(plan: AntennaPlan): string {
  const { feed, copper, port, box, keepout, arm } = plan;
  const rows = keepout.map((other) => [other.layer, copperText(other)]);
  return lines([
    `# ${plan.antenna} (antenna), feed ${feed}`,
    `Antenna ${sides(plan.extent)}, ${copper.area} mm² of copper; the board modeled ${sides(boxOf(plan.footprint))}; ${plural(copper.shapes, "copper shape")}, ${plural(copper.vias, "via")}; layers with copper: ${plan.layers.join(", ")}; stack: ${plan.stack}.`,
    `Port (50 Ω): ${feed}’s outer edge (${port.width} mm) down to ${port.to}. Air box ${box.size.join(" × ")} mm, ${box.clearance} mm from the board, every face absorbing.`,
    rows.length > 0
      ? table(["Layer", "Other copper in the antenna’s extent"], rows)
      : "No other copper in the antenna’s extent on any layer.",
    arm
      ? `Open arm: its end segment is ${arm.length} mm, its open end at ${arm.end.join(", ")}; it can be shortened by ${arm.reach.shorten} mm and lengthened by ${arm.reach.lengthen} mm (em_tune changes it).`
      : "",
    ...closing(plan),
  ]);
}

const sides = ({ x1, y1, x2, y2 }: Box): string => `${(x2 - x1).toFixed(1)} × ${(y2 - y1).toFixed(1)} mm`;

function closing(plan: FeedPlan | AntennaPlan): string[] {
  const { estimate, limitGb, install } = plan;
  const cost = estimate
    ? `Estimate${estimate.byFormula ? " by formula" : ""}: meshes of about ${estimate.tets.map(count).join(" and ")} tetrahedra, about ${estimate.gb} GB (the limit is ${limitGb} GB), about ${Math.round(estimate.seconds / 10) * 10} s.`
    : `Limit: ${limitGb} GB of memory for a solve.`;
  const solver =
    install.state === "unsupported"
      ? `Solver: cannot run here (${install.error}).`
      : `Solver: not installed (${install.download}, ${install.size}); ask the person to install EMerge from Simulate.`;
  return [cost, install.state === "ready" ? "" : solver, ...noteLines(plan)];
}
