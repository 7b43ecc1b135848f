// What the tool server tells an agent that connects: a map of the tools by area. How to behave is not in it; that is in
// the standing instructions (kicad/instructions.ts). It names every tool that is registered and no other.

import { said, sentences } from "./said.js";

/** An area's line; none where nothing is said. */
const area = (words: string, heading?: string): string[] => (words ? [sentences("-", heading, words)] : []);

export const INSTRUCTIONS = [
  "Vesk is the app in which the person looks at this KiCad design. Its tools answer from KiCad's netlist, board and checks as small tables, and change the design as checked steps that the person can undo. The map:",
  `- Start with \`design_overview\` (files, counts, the chat's mode, the Brief). \`view_get\` says what the person has open; \`show\` lights up parts, pins and nets on their screen.`,
  "- Schematic: `part_get` and `parts_find` for parts, `net_get` and `nets_find` for nets. `sheet_get` gives a sheet's parts, labels, coordinates and free space before `sch_edit` changes it. `checks_run` runs ERC and DRC.",
  sentences("- Parts:", said("partsMap"), "`part_swap` replaces a part and carries its connections over."),
  ...area(said("datasheetsMap"), "Datasheets:"),
  "- `project_create` makes the KiCad project in a folder that has none.",
  ...area(said("briefMap")),
  ...area(said("connectionsMap")),
  "- Comments pinned to parts, pins and nets: `comments_get`, `comment_add`, `comment_resolve`.",
  ...area(said("layoutMap")),
  "- The board: `board_get` answers one question per call (pads, distances, edges, copper, zones, net classes and design rules, what is unrouted, whether the open connections can get out, where a part fits, DRC findings, a picture of any area, what changed since your last turn). `pcb_edit` changes the board and says what KiCad finds. `design_restore` takes the design back to an earlier version of this turn. Parts fixed in place never move.",
  ...area(said("profileMap", "panelMap", "orderMap", "impedanceMap"), "Manufacturing:"),
  ...area(said("simMap")),
  ...area(said("setupsMap")),
  ...area(said("emMap")),
  sentences(
    "- In a Staged chat the design tools read and write the chat's draft; `draft_note` tells the person what the pending changes do and why.",
    said("stagedMap"),
  ),
  'An example written like sch_edit {op: "place", …} is one operation of the call\'s `ops` list. Quote reference designators and net names exactly as the tools give them.',
].join("\n");
