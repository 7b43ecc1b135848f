// The tools for the planned connections. The plan is always the project's; it is held against the chat's own netlist.

import { recordOf } from "@gavrovesk/protocol/json";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { allOf, bracketed, joined, plural } from "@gavrovesk/protocol/text";
import type { ConnectionPlan, PlannedNetStatus, PlannedPart, PlannedPinStatus } from "@gavrovesk/protocol/wire/library";
import { z } from "zod";
import { planStatus, readPlan, writePlan } from "../../design/plan.js";
import { bullets, lines, text } from "../answers.js";
import { itemsNow } from "../conflicts.js";
import { netlistOrNone, projectOf, table } from "../design.js";
import { DESTROYS, READS, type ToolContext, tool } from "../registry.js";

export const connectionsGet = tool(
  "connections_get",
  {
    title: "Planned connections (Nets)",
    description:
      "The Nets stage's plan of connections (not the Brief): the parts still to place, each planned net's state against KiCad's netlist (done; joined: together under another name; partial; todo), and each pin's. Works before a KiCad project exists; every pin then reads missing-part.",
    inputSchema: z.object({}),
    annotations: READS,
  },
  async (chat) => {
    const plan = await readPlan(projectOf(chat).liveRoot);
    saw(chat, entriesOf(plan));
    if (plan.nets.length === 0 && plan.parts.length === 0)
      return text(
        "No planned connections yet. Write them with connections_set (or the person can, in the Nets stage).",
      );
    const { nets, done, total, parts } = planStatus(plan, await netlistOrNone(chat));
    const toPlace = plan.parts.filter((_, i) => !parts[i]!.placed).map(partRow);
    const placed =
      parts.length > 0 ? ` ${parts.length - toPlace.length} of ${plural(parts.length, "planned part")} placed.` : "";
    const hasNotes = nets.some(({ note }) => note);
    const rows = nets.map(({ name, state, pins, note }) => [
      name,
      state,
      pins.map(pinText).join(", "),
      ...(hasNotes ? [note ?? ""] : []),
    ]);
    const blocks = [
      `${done} of ${plural(total, "planned net")} done.${placed}`,
      toPlace.length > 0 &&
        `## Parts to place\n${table(["Ref", "Candidate", "Symbol", "Value", "Footprint", "Fields", "Note"], toPlace)}`,
      rows.length > 0 && table(["Net", "State", "Pins", ...(hasNotes ? ["Note"] : [])], rows),
    ];
    return text(joined(blocks, "\n\n"));
  },
);

/** A part is read as it was stored, and by hand anything may have been. */
function partRow({ ref, candidate, lib, value, footprint, fields, note }: PlannedPart): string[] {
  const given = Object.entries(recordOf(fields)).map(([name, each]) => `${name} ${each}`);
  return [ref, candidate, lib, value, footprint, given.join(", "), note].map((cell) => String(cell ?? ""));
}

const pinText = ({ spec, state, net }: PlannedPinStatus): string =>
  `${spec} ${state === "ok" ? "✓" : state === "elsewhere" ? `(on ${net})` : `(${state})`}`;

const maybe = z.string().optional();

export const connectionsSet = tool(
  "connections_set",
  {
    title: "Write the planned connections (Nets)",
    description:
      "Replaces the whole plan of connections: the nets with the pins that belong on them (REF.NUMBER or REF.NAME), and the parts still to place. The person sees it in the Nets stage and can edit it; sch_edit can then carry it out.",
    inputSchema: z.object({
      nets: z.array(z.object({ name: z.string(), pins: z.array(z.string()), note: maybe })),
      parts: z
        .array(
          z.object({
            ref: z.string(),
            lib: maybe,
            value: maybe,
            footprint: maybe,
            note: maybe,
            candidate: z
              .string()
              .regex(/^CAND-[1-9]\d*$/)
              .optional()
              .describe("The Brief candidate this part is"),
            fields: z
              .record(z.string(), z.string())
              .optional()
              .describe(
                "The sourcing fields to give it: MPN, Manufacturer, and a distributor number where one is known",
              ),
          }),
        )
        .optional(),
    }),
    annotations: DESTROYS,
  },
  async (chat, given) => {
    const plan = await writePlan(projectOf(chat).liveRoot, given, (old, next) => keepOthers(chat, old, next));
    saw(chat, entriesOf(plan));
    const { nets, total, done } = planStatus(plan, await netlistOrNone(chat));
    return text(
      [`Saved the planned connections: ${plural(total, "net")}, ${done} already done.`, ...onSeveral(nets)].join("\n"),
    );
  },
);

/** The plan has no revisions: what each chat has read or written of it, as texts. */
const read = new Map<string, Set<string>>();

function saw({ threadId }: ToolContext, entries: readonly string[]): void {
  read.set(threadId, new Set([...(read.get(threadId) ?? []), ...entries]));
}

const entriesOf = ({ nets, parts }: ConnectionPlan): string[] => [
  ...nets.map(({ name, pins, note }) => `net ${name}: ${pins.join(", ")}${bracketed(note)}`),
  ...parts.map((part) => `part ${partRow(part).filter(Boolean).join(" · ")}`),
];

/** Refuses a plan without what the person or another chat planned and this chat never read. */
function keepOthers(chat: ToolContext, old: ConnectionPlan, next: ConnectionPlan): void {
  const known = new Set([...(read.get(chat.threadId) ?? []), ...entriesOf(next)]);
  const lost = entriesOf(old).filter((entry) => !known.has(entry));
  if (lost.length === 0) return;
  const { texts, shown, left } = itemsNow(lost, (entry) => entry);
  saw(chat, shown);
  throw new Error(
    lines([
      "Nothing saved. The plan holds what this chat may not have read, and this one would take it out:",
      ...bullets(texts),
      left.length > 0 ? `${left.length} more: read them with connections_get.` : "",
      "Send the whole plan again, with all of it that should stay.",
    ]),
  );
}

/** The pins that are planned on several nets, of which none can be done with the others. */
function onSeveral(nets: readonly PlannedNetStatus[]): string[] {
  const planned = nets.flatMap(({ name, pins }) =>
    pins.map(({ spec, ref, pin }) => ({ spec, name, key: pin === null ? spec : `${ref}.${pin}` })),
  );
  return [...groupBy(planned, ({ key }) => key).values()].flatMap((same) => {
    const names = unique(same.map(({ name }) => name));
    const specs = unique(same.map(({ spec }) => spec));
    return names.length > 1 ? `${specs.join(" = ")} is planned on ${allOf(names)}: a pin has one net.` : [];
  });
}
