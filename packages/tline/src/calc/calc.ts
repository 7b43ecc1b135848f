// One calculation from the request to the answer. Flags are answered in the order in which its steps raise them.

import {
  type Dispersion,
  type ImpedanceInput,
  type ImpedanceResult,
  isCoplanar,
  isStripline,
  type LineFlag,
  type LineValues,
  STRUCTURES,
} from "@gavrovesk/protocol/impedance";
import { coupledMicrostripDispersion } from "../coupled.js";
import { JLCPCB } from "../fab/jlcpcb.js";
import { type TraceMinimum, traceMinimum } from "../fab/template.js";
import type { LineSection } from "../line.js";
import { microstripDispersion } from "../microstrip.js";
import { closedForm, fieldSolve, slab } from "../models.js";
import { withValue } from "../synthesis.js";
import { info, mmText, warn } from "../validity.js";
import { buildLine } from "./build.js";
import { searchFlags, solveDimension, zOf } from "./search.js";
import { resolveStackup } from "./stackup.js";

/** The delay of a line in vacuum. */
export const PS_PER_MM = 1e9 / 299792458;

/** The f·h in GHz·mm from which dispersion counts. */
const DISPERSIVE = 3;

/**
 * Resolves the stackup, cuts the line out of it, fills in a missing dimension by search, and then
 * evaluates the finished line. `notes` and `flags` are arrays that the steps add to in place, so
 * moving a step changes the order of the answer's flags.
 */
export function calc(input: ImpedanceInput): ImpedanceResult {
  const { structure, method = "field", solve, fab } = input;
  if (!STRUCTURES.includes(structure)) {
    throw new Error(`Unknown structure ${structure}. Structures: ${STRUCTURES.join(", ")}`);
  }
  const { layers, name, notes, flags } = resolveStackup(input);
  const { line: given, layer, refs } = buildLine(input, layers, notes, flags);
  // The fab's limits depend on the number of copper layers. Without a fab in the request JLCPCB's
  // rules are used, and `whose` names the same fab in the messages.
  const least = traceMinimum((fab ?? JLCPCB).rules, layers.filter(({ kind }) => kind === "copper").length);
  const whose = `${fab?.call ?? "JLCPCB"}’s`;

  const synthesis = solve ? solveDimension(given, solve, method, least, whose) : null;
  // Until here the solved dimension may be NaN. The models and the check against the minimum below
  // need the line with the found value in it.
  const line = synthesis ? withValue(given, synthesis.for, synthesis.value) : given;
  if (synthesis) flags.push(...searchFlags(synthesis));
  flags.push(...underMinimum(line, least, whose));

  // Computed for either method, because the answer carries it beside the field result. Its own
  // flags are passed on only when it is the result itself.
  const estimate = closedForm(line);
  const field = method === "field" ? fieldSolve(line) : null;
  const values = field ?? estimate;
  if (!Number.isFinite(zOf(line, values))) throw new Error("The model gives no impedance for these dimensions.");
  // A frequency of 0 is treated like a missing one and adds no flag.
  const dispersed = input.f ? dispersion(line, values, input.f, flags) : undefined;

  const { z0, zdiff, zcm, zodd, zeven, eeff, eeffEven } = values;
  const { w, s, g, t, below, above, mask } = line;
  // Reported for striplines alone, though `buildLine` sets a fill on any line.
  const fill = isStripline(structure) ? line.fill : null;
  return {
    structure,
    method,
    ...{ z0, zdiff, zcm, zodd, zeven, eeff, eeffEven },
    delay: PS_PER_MM * Math.sqrt(eeff),
    delayEven: eeffEven === null ? null : PS_PER_MM * Math.sqrt(eeffEven),
    estimate,
    model: { stackup: name, layer, refs, w, s, g, t, below, above, fill, mask, notes },
    flags: field ? flags : [...flags, ...estimate.flags],
    solver: field && { nodes: field.nodes, iterations: field.iterations, ms: field.ms },
    synthesis,
    dispersion: dispersed ?? null,
  };
}

/** The permittivities at f GHz, or a flag that says why there are none. Impedances and delays stay static. */
export function dispersion(
  line: LineSection,
  values: LineValues,
  f: number,
  flags: LineFlag[],
): Dispersion | undefined {
  if (isStripline(line.structure) || isCoplanar(line.structure)) {
    flags.push(info("dispersion", "Dispersion is modeled for microstrip only"));
    return undefined;
  }
  const { h, er } = slab(line);
  // With h = 0.2 mm, 10 GHz gives 2 GHz·mm and stops below with a flag, while 20 GHz gives 4 and
  // goes on to the model.
  const fn = f * h;
  if (fn < DISPERSIVE) {
    flags.push(info("dispersion", `f·h ${fn.toFixed(2)} GHz·mm: dispersion negligible, values are quasi-static`));
    return undefined;
  }
  if (line.s === null) return { f, eeff: microstripDispersion(line.w / h, er, values.eeff, fn), eeffEven: null };
  // For a pair, `eeff` holds the odd mode. The even value goes in first but comes out second, so
  // the two are easily swapped.
  const { odd, even } = coupledMicrostripDispersion(line.w / h, line.s / h, er, values.eeffEven!, values.eeff, fn);
  return { f, eeff: odd, eeffEven: even };
}

/**
 * The 1e-9 mm of slack keeps a dimension that sits on the minimum, as a search starting there may
 * return, from being flagged for a rounding error. A gap the line does not have is null and is
 * skipped.
 */
function underMinimum({ w, s, g }: LineSection, { track, space, boards }: TraceMinimum, whose: string): LineFlag[] {
  const check = (label: string, value: number | null, what: string, least: number) =>
    value !== null && value < least - 1e-9
      ? [warn("fab-min", `${label} ${mmText(value)} is under ${whose} minimum ${what}, ${least} mm on ${boards}`)]
      : [];
  return [
    ...check("W", w, "track width", track),
    ...check("S", s, "spacing", space),
    ...check("G", g, "spacing", space),
  ];
}
