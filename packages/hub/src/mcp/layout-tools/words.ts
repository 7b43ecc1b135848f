// What agents are told of the tools for the layout plan.

import type { Words } from "../words.js";

export const LAYOUT_WORDS: Words = {
  layoutMap:
    "The layout record: `layout_get` (what is recorded, the checks in brief, the routing plan), `layout_edit` (records with reasons), `layout_check` (one group of checks in full).",
  stagedMap: "The layout record is always the project's.",
  layout:
    "A record of a change is not the change: net classes are written into the project (`pcb_edit` `netclasses`). Parts that the person fixed for fit (`layout_edit` edge with `fixed` true) stay where they are. layout.json is a Vesk document, written in every mode; layout checks report, and nothing waits on them.",
  replies: "The same goes for the layout's (LD-4, RS-1, LW-602).",
};
