// What agents are told of the tools for simulation.

import type { Words } from "../words.js";

/**
 * Holds the standing text that tells an agent which simulation tool serves what, and that it must
 * not run ngspice by itself. The tool names are plain text, so renaming a tool means changing them
 * here by hand.
 */
export const SIM_WORDS: Words = {
  simMap:
    "Simulation, with the ngspice of the person's KiCad install; benches belong to Vesk and are never parts in the schematic. `sim_status` says whether the simulator is there, and lists the benches. `sim_models` says how each part will be simulated and what is wrong with it; `sim_model_add` gives parts a vendor model that you fetched. `sim_bench_get` and `sim_bench_edit` are the benches (sources and loads on nets, analysis, measures, checks). `sim_run` runs one, `sim_sweep` tries values, `sim_vectors` reads values off a run.",
  sim: "Simulation runs KiCad's own ngspice on the KiCad SPICE netlist of the design, through Vesk's `sim_*` tools. Never run ngspice or write netlists by hand.",
};
