// All that a bench needs to become jobs for ngspice: the design's circuit, its models and the simulator.

import { unique } from "@gavrovesk/protocol/lists";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import type { RunCache } from "../cache.js";
import type { CircuitEntry } from "../design.js";
import type { NgspiceInstall } from "../engine/find.js";
import type { SimJob } from "../engine/job.js";
import type { ModelledDesign } from "../models.js";
import { filesNow } from "../sources.js";
import { fatalText, type Inlined, inlineIncludes, type ModelPlaces, THE_CIRCUIT } from "../spice/includes.js";
import { type Lacks, lacks, tooMuch } from "./lacks.js";
import { GROUND_VECTOR } from "./probes.js";
import { type BenchCircuit, type ResolveOptions, resolve } from "./resolve.js";
import { suppliesOf } from "./supply.js";
import { withLinks, writeDeck } from "./write.js";

export interface Rig extends CircuitEntry, ModelledDesign {
  errors: string[];
  places: ModelPlaces;
  install: NgspiceInstall;
  behavior: string | null;
  cache: RunCache;
}

export type Prepared = { circuit: BenchCircuit } & Pick<
  Lacks,
  "doubts" | "notes"
> /** The files are also those in which a refused run's models were missing. */ & { models: Inlined["files"] } & (
    | { job: SimJob }
    | { job: null; error: string }
  );

const DEFAULT_TIMEOUT = 60;
const MAX_TIMEOUT = 600;

export const timeoutMsOf = ({ options }: Bench): number =>
  Math.min(options.timeout ?? DEFAULT_TIMEOUT, MAX_TIMEOUT) * 1000;

export async function prepare(rig: Rig, bench: Bench, options: ResolveOptions): Promise<Prepared> {
  const resolved = resolve(rig, bench, options);
  // Only a transient's own run tells whether its supply ever comes.
  const fed = bench.analysis.kind === "tran" ? suppliesOf(resolved).flatMap(({ vectors }) => vectors) : [];
  const saves = unique([...resolved.saves, ...fed.filter((vector) => vector !== GROUND_VECTOR)]);
  // Nobody asked for these, so a run in which they have no room goes without, and says so.
  const watched = { ...resolved, saves };
  const circuit = tooMuch(watched).length > 0 ? resolved : watched;
  const { errors, ...told } = lacks(circuit);
  // Without a result there is none to doubt: what stands alone may do so for want of the part that is refused.
  const refused = async (error: string, read: readonly string[] = []): Promise<Prepared> => {
    const named = circuit.elements.flatMap(({ out, model }) => (out === null && model?.file) || []);
    const included = circuit.files.flatMap(({ path, faultIn = path }) => [path, faultIn]);
    const models = await filesNow([...named, ...included, ...read], rig.places);
    return { circuit, ...told, doubts: [], job: null, error, models };
  };
  if (errors.length > 0) return refused(errors.join("; "));
  const { text, issues, files } = await inlineIncludes(writeDeck(circuit), rig.places);
  if (fatalText(issues))
    return refused(
      fatalText(issues),
      issues.flatMap(({ file, fatal }) => (fatal && file !== THE_CIRCUIT ? file : [])),
    );
  const noise = bench.analysis.kind === "noise";
  const vectors = noise ? ["onoise_spectrum", "inoise_spectrum"] : circuit.saves;
  const all = !options.sense && (bench.analysis.kind === "op" || bench.options.saveAll === true);
  const job = { ...rig.install, behavior: rig.behavior, deck: withLinks(text), vectors, all, noise };
  return { circuit, ...told, job, models: files };
}
