// What agents are told of the tools for the Brief.

import type { Words } from "../words.js";

export const BRIEF_WORDS: Words = {
  briefMap: "Plan chats propose the work with `next_steps`.",
  noDesign: "Talk with the person about what they want to build;",
};
