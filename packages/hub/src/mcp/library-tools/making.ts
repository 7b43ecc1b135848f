// The tools that make a part which nobody has, and save it to the project's library.

import { z } from "zod";
import { lines, text } from "../answers.js";
import { netlist } from "../design.js";
import { type ToolContext, tool, WRITES } from "../registry.js";
import { partSpecSchema } from "../schemas.js";

export const partMake = tool(
  "part_make",
  {
    title: "Make a part",
    description: `Makes a KiCad symbol and footprint from a description of the part, as read off its datasheet, and has KiCad read both. For a part that no installed library and no earlier board has; nothing goes into the project until part_save.
Pins: every pin of the package with its number, name and electrical type (power_in for supplies and ground; input, output or bidirectional for signals; passive for parts like resistors; no_connect for NC pins). The symbol has supplies at the top, ground at the bottom, inputs left and outputs right; a pin's side overrides that.
Footprint: an existing library footprint ("Lib:Name"), or a land pattern from the datasheet: pads with their number, center (at) and size in mm, the origin at the package's center and y down as in KiCad's footprint editor, of kind "smd" or, with a drill, "thru"; the body's size; and a name after KiCad's library conventions. Mounting pads have the number "".
The answer lists where each pin went, and the checks: pins without pads, pads too close, a pitch that disagrees with the name.`,
    inputSchema: partSpecSchema,
    annotations: WRITES,
  },
  async ({ hub, threadId }, spec) => {
    const { partId, summary, checks } = await hub.makePart(threadId, spec);
    return text(
      [
        `Part ${partId}: ${spec.name}.`,
        ...summary.map((line) => `- ${line}`),
        checks.length > 0 ? "Checks:" : "Checks: all clear.",
        ...checks.map((check) => `- ${check.level}: ${check.text}`),
        checks.some(({ level }) => level === "error")
          ? "Fix the errors and call part_make again."
          : `Call part_save {part: "${partId}"} to put it in the project library.`,
      ].join("\n"),
    );
  },
);

export const partSave = tool(
  "part_save",
  {
    title: "Save a made part to the project library",
    description:
      "Puts a part from part_make into the project's own library (<Project>.kicad_sym and <Project>.pretty, registered in the project's library tables), so that sch_edit can place it as <Project>:<name>. In a Staged chat it goes into the draft. overwrite replaces a part of the same name. Refused in Plan chats.",
    inputSchema: z.object({ part: z.string().describe("The id part_make gave"), overwrite: z.boolean().optional() }),
    annotations: WRITES,
  },
  async (chat, { part, overwrite = false }) => {
    const { hub, threadId } = chat;
    const { symbol, footprint, files, inDraft, version } = await hub.savePart(threadId, part, { overwrite });
    const what = `${symbol}${footprint === symbol ? "" : ` (footprint ${footprint})`}${inDraft ? " into your draft" : ""}`;
    return text(
      lines([
        `Saved ${what}${version ? ` as v${version}` : ""}: ${files.join(", ")}. Place it with sch_edit {op: "place", lib: "${symbol}", at: [x, y]}.`,
        overwrite ? await placedBefore(chat, symbol) : "",
      ]),
    );
  },
);

/** A sheet draws its parts from its own copy of their symbol, and the board has its own of their footprint. */
async function placedBefore(chat: ToolContext, symbol: string): Promise<string> {
  // The part is saved, whether or not there is a netlist to be had.
  const design = await netlist(chat).catch(() => null);
  const refs = (design?.parts ?? []).flatMap(({ ref, lib }) => (lib === symbol ? ref : []));
  if (refs.length === 0) return "";
  return `Warning: the old version stays in ${refs.join(", ")}, and in any placed on the same sheet. To change them, make the part (and its land pattern) under a new name and use part_swap.`;
}
