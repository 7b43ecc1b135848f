// What agents are told of the tools for the fab profile and the order files.

import type { Words } from "../words.js";

export const FAB_WORDS: Words = {
  profileMap:
    "`fab_profile_get` and `fab_profile_set` are the profile of what is ordered from which fab, seeded from the board.",
  orderMap: "`fab_outputs` writes the Gerbers, drill files, BOM and placements, and answers the order notes.",
  sourcing:
    "When the profile's fab assembles and buys by a distributor's number, each part needs that one (`fab_profile_get`).",
};
