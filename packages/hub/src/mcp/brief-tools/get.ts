// `brief_get`.

import { isBriefId } from "@gavrovesk/protocol/brief";
import { findItem } from "@gavrovesk/protocol/brief/document";
import { z } from "zod";
import { text } from "../answers.js";
import { netlistOrNone } from "../design.js";
import { READS, tool } from "../registry.js";
import { briefOf } from "./chat.js";
import { type BriefView, itemView } from "./items.js";
import { outline } from "./outline.js";
import { SECTIONS, section } from "./sections.js";

/**
 * Registers the tool that reads the Brief and chooses between three views: one item for an id, one
 * section or all of them for a section name, and the outline when neither is given. An id wins
 * over a section if both come. Whichever view is built, its text becomes the answer and its
 * `shown` ids go to `saw`, so what the chat counts as read follows what it was given.
 */
export const briefGet = tool(
  "brief_get",
  {
    title: "The project Brief",
    description:
      "The project Brief: requirements (REQ-n), the parts to choose (functions) with their candidates (CAND-n) and Vesk’s checks of each, diagrams, decisions (DEC-n), open questions (Q-n) and notes. No arguments: an outline. section: one section in full. id: one item in full (a function gives its candidates side by side; a candidate gives its checks and a ready sch_edit place operation; a diagram gives its Mermaid source). Works before a KiCad project exists.",
    inputSchema: z.object({
      section: z.enum([...SECTIONS, "all"]).optional(),
      id: z
        .string()
        .max(40)
        .optional()
        .describe("REQ-n, Q-n, DEC-n, CAND-n, a function, diagram or note id, or summary"),
    }),
    annotations: READS,
  },
  async (chat, input) => {
    const { name, who, read, saw } = await briefOf(chat);
    const reading = await read();
    const seen = { ...reading, who };
    let view: BriefView;
    if (input.id) {
      const id = input.id.trim();
      // Only a candidate's placement asks how the design names its fields.
      const isCandidate = findItem(reading.brief, id)?.kind === "candidate";
      // A netlist that cannot be had must not keep the candidate from being read, so a failure
      // becomes null and then an empty list of parts. With no parts to copy names from,
      // placementLine uses the usual ones, such as MPN.
      const netlist = isCandidate ? await netlistOrNone(chat).catch(() => null) : null;
      // noItem throws and so returns `never`, which lets `view` count as assigned on this path.
      view = itemView(id, seen, netlist?.parts ?? []) ?? noItem(input.id);
    } else view = input.section ? section(name, input.section, seen) : outline(name, reading);
    saw(reading.brief, view.shown);
    return text(view.body);
  },
);

function noItem(id: string): never {
  // The hint is given only when the id has a possible form: an unknown `lamp_sw` gets it, "Lamp
  // switch" does not.
  const couldBeOne = isBriefId(id.trim()) || /^[a-z][a-z0-9_]*$/.test(id.trim());
  throw new Error(`No ${id} in the Brief.${couldBeOne ? " brief_get with no arguments lists what there is." : ""}`);
}
