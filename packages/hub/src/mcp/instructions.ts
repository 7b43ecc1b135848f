// What the tool server tells an agent that connects: a map of the tools by area. How to behave is not in it; that is in
// the standing instructions (kicad/instructions.ts). It names every tool that is registered and no other.

export const INSTRUCTIONS = [
  "Vesk is the app in which the person looks at this KiCad design. Its tools answer from KiCad's netlist, board and checks as small tables, and change the design as checked steps that the person can undo. The map:",
  "- Start with `design_overview` (files, counts, the chat's mode). `view_get` says what the person has open; `show` lights up parts, pins and nets on their screen.",
  "- Schematic: `part_get` and `parts_find` for parts, `net_get` and `nets_find` for nets. `sheet_get` gives a sheet's parts, labels, coordinates and free space before `sch_edit` changes it. `checks_run` runs ERC and DRC.",
  "- Parts: `part_swap` replaces a part and carries its connections over.",
  "- `project_create` makes the KiCad project in a folder that has none.",
  "- Plan chats propose the work with `next_steps`.",
  "- Comments pinned to parts, pins and nets: `comments_get`, `comment_add`, `comment_resolve`.",
  "- The board: `board_get` answers one question per call (pads, distances, edges, copper, zones, net classes and design rules, what is unrouted, whether the open connections can get out, where a part fits, DRC findings, a picture of any area, what changed since your last turn). `pcb_edit` changes the board and says what KiCad finds. `design_restore` takes the design back to an earlier version of this turn. Parts fixed in place never move.",
  "- In a Staged chat the design tools read and write the chat's draft; `draft_note` tells the person what the pending changes do and why.",
  'An example written like sch_edit {op: "place", …} is one operation of the call\'s `ops` list. Quote reference designators and net names exactly as the tools give them.',
].join("\n");
