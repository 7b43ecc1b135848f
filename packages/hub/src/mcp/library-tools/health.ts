// `parts_health`.

import { dirname, join } from "node:path";
import { groupBy } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { joined, plural } from "@gavrovesk/protocol/text";
import { lacksKicadModels, type PartHealth } from "@gavrovesk/protocol/wire/library";
import { z } from "zod";
import { sourcing } from "../../hub/services.js";
import { text } from "../answers.js";
import { designOf, netlistOf, partsOf, table } from "../design.js";
import { READS, tool } from "../registry.js";

const UNREAD = "library of a format that Vesk can’t read";
const SYMBOL = { library: "in library", unread: UNREAD, embedded: "embedded only" };
const FOOTPRINT = {
  ok: "ok",
  unread: UNREAD,
  "missing-lib": "library missing",
  "not-found": "not in its library",
  none: "none set in the schematic",
};
const MODEL = { ok: "ok", missing: "file missing", none: "none", unknown: "?" };

export const partsHealth = tool(
  "parts_health",
  {
    title: "Parts health",
    description:
      "For each part of the design: whether its symbol is in a library or only embedded in the schematic, whether its footprint and footprint library exist, whether the 3D model's file exists, and whether it has a datasheet and a source (the number by which the profile's fab buys the parts that it assembles, else an MPN or a distributor's number). Lists only parts with a gap unless all is true.",
    inputSchema: z.object({
      all: z.boolean().optional(),
      limit: z.int().min(1).max(2000).optional().describe("Rows to list (default 80)"),
    }),
    annotations: READS,
  },
  async (chat, { all, limit = 80 }) => {
    const found = await designOf(chat);
    const netlist = await netlistOf(chat, found);
    const { root, design } = found;
    const health = await (await chat.hub.library()).health(
      netlist,
      dirname(join(root, design.pro)),
      await sourcing(chat.hub, found.projectId),
      design.pcb === null ? null : { root, file: design.pcb },
    );
    const parts = partsOf(netlist);
    const rows = health
      .filter((part) => all || gapsOf(part).length > 0)
      .sort((a, b) => naturalOrder(a.ref, b.ref))
      .map(({ ref, symbol, footprint, model, datasheet, sourced }) => [
        ref,
        parts.get(ref)?.value ?? "",
        SYMBOL[symbol],
        FOOTPRINT[footprint],
        MODEL[model],
        datasheet ? "yes" : "no",
        sourced === null ? "nothing to buy" : sourced ? "yes" : "no",
      ]);
    const head = ["Ref", "Value", "Symbol", "Footprint", "3D model", "Datasheet", "Source"];
    const unseen = health.filter(lacksKicadModels).length;
    const count = `${plural(health.length, "part")}; ${rows.length} ${all ? "listed" : "with a gap"}.`;
    const models = `KiCad’s own 3D models are not installed on this machine: those of ${plural(unseen, "part")} were not looked for.`;
    const gaps = [...groupBy(health.flatMap(gapsOf), (gap) => gap)].map(([gap, { length }]) => `${gap} (${length})`);
    const cut = `The first ${limit} are below (raise limit). Gaps of all parts: ${gaps.join(", ")}.`;
    return text(
      `${joined([count, unseen > 0 && models, rows.length > limit && cut], " ")}\n\n${table(head, rows.slice(0, limit))}`,
    );
  },
);

/** What a part lacks, in the words of the table. */
const gapsOf = ({ symbol, footprint, model, datasheet, sourced }: PartHealth): string[] => [
  ...(symbol === "library" ? [] : [`symbol ${SYMBOL[symbol]}`]),
  ...(footprint === "ok" ? [] : [`footprint: ${FOOTPRINT[footprint]}`]),
  ...(model === "missing" ? [`3D model: ${MODEL.missing}`] : []),
  ...(datasheet || sourced === null ? [] : ["no datasheet"]),
  ...(sourced === false ? ["no source"] : []),
];
