// What agents are told of the tools for EM analysis.

import type { Words } from "../words.js";

export const EM_WORDS: Words = {
  emMap:
    "RF in 3D with EMerge, a field solver that Vesk installs on the person's consent: `em_plan` says what a check would model; `em_run` solves a feed between two pads (S11 and S21 in the radio's bands, on two meshes) or, with kind \"antenna\", an antenna (resonance, −10 dB bandwidth, input impedance, gain and pattern in its band); `em_result` gives the latest result again with its details; `em_match` finds an antenna's matching network (π or L) and answers values, parts and the `sch_edit` operations, writing nothing; `em_tune` proposes a change of an antenna arm for a target (resonance or band), which `pcb_edit` extend then writes; line impedance alone is `impedance_calc`'s.",
  em: "RF feeds in 3D go through `em_run` (EMerge, a field solver that Vesk installs on consent). Never install or run an EM solver by hand; installing it needs the person's agreement first.",
};
