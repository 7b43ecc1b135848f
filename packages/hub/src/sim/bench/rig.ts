// All that a bench needs to become jobs for ngspice: the design's circuit, its models and the simulator.

import type { Bench } from "@gavrovesk/protocol/sim/document";
import type { RunCache } from "../cache.js";
import { type CircuitEntry, renderFacts } from "../design.js";
import type { NgspiceInstall } from "../engine/find.js";
import type { SimJob } from "../engine/job.js";
import { fatalText, inlineIncludes, type ModelPlaces } from "../spice/includes.js";
import { type RenderedCircuit, type RenderOptions, renderCircuit } from "./render.js";

export interface Rig extends CircuitEntry {
  places: ModelPlaces;
  install: NgspiceInstall;
  behavior: string | null;
  cache: RunCache;
}

export type Prepared = { rendered: RenderedCircuit } & ({ job: SimJob } | { job: null; error: string });

const DEFAULT_TIMEOUT = 60;
const MAX_TIMEOUT = 600;

export const timeoutMsOf = ({ options }: Bench): number =>
  Math.min(options.timeout ?? DEFAULT_TIMEOUT, MAX_TIMEOUT) * 1000;

export async function prepare(rig: Rig, bench: Bench, more: Pick<RenderOptions, "vary" | "sense">): Promise<Prepared> {
  const rendered = renderCircuit(rig.circuit, bench, { ...renderFacts(rig.netlist, bench), ...more });
  if (rendered.errors.length > 0) return { rendered, job: null, error: rendered.errors.join("; ") };
  const { text: deck, issues } = await inlineIncludes(rendered.text, rig.places);
  if (fatalText(issues)) return { rendered, job: null, error: fatalText(issues) };
  const noise = bench.analysis.kind === "noise";
  const vectors = noise ? ["onoise_spectrum", "inoise_spectrum"] : rendered.saves;
  const all = !more.sense && (bench.analysis.kind === "op" || bench.options.saveAll === true);
  return { rendered, job: { ...rig.install, behavior: rig.behavior, deck, vectors, all, noise } };
}
