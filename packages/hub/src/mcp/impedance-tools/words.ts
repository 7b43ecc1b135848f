// What agents are told of the tools for controlled impedance.

import type { Words } from "../words.js";

export const IMPEDANCE_WORDS: Words = {
  impedanceMap:
    "`impedance_calc` gives Z0 or Zdiff on a stackup, or the width or gap for a target: quote its values with the model and the inputs that it names. `impedance_check` measures the board's controlled nets and pairs as routed (sections, reference planes and voids, coupled length, skew, stubs, launches).",
};
