// The tools with which an agent reads and records the layout plan and runs its checks. The plan is the project's in
// every mode; it is checked against the design that the chat works on, its draft if it has one.

import type { DocChange } from "@gavrovesk/protocol/events";
import { isLayoutId, PHASES } from "@gavrovesk/protocol/layout";
import type { LayoutStatus } from "@gavrovesk/protocol/layout/status";
import { groupBy } from "@gavrovesk/protocol/lists";
import { bracketed, listed, plural } from "@gavrovesk/protocol/text";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import type { McpServer } from "@modelcontextprotocol/server";
import { z } from "zod";
import type { StepMove } from "../design/types.js";
import { followPlan } from "../hub/edits/follow.js";
import { layoutEditInput } from "../layout/model/opshapes.js";
import { findItem, itemsOf, type LayoutEntry, type LayoutRecord } from "../layout/model.js";
import { within } from "../within.js";
import { bullets, fail, lines, text, warningLines } from "./answers.js";
import { itemsNow } from "./conflicts.js";
import { byCall, projectOf, unchanged } from "./design.js";
import { checksView, groupCheck } from "./layout-tools/checks.js";
import type { View } from "./layout-tools/format.js";
import { classesView, decisionsView, groupsView, itemView, overview } from "./layout-tools/record.js";
import { routingView } from "./layout-tools/routing.js";
import {
  anchorsView,
  blocksView,
  edgesView,
  layersView,
  partView,
  placementView,
  planNow,
  type Viewing,
} from "./layout-tools/views.js";
import { DESTROYS, READS, type ToolContext, tool } from "./registry.js";

/**
 * Gives an agent three tools over a project's layout plan: one reads it, one records in it and one
 * runs its checks. Each call first resolves the chat's project, working folder and layout service
 * through planOf, then has a view or the service do the work. Reading and editing are tied by a
 * record of which item revisions the chat has been shown: `service.saw` adds to it, and a refused
 * edit uses it to tell items that changed since from items never read. A section is a function
 * from the recorded layout and that context to a view, at once or after waiting.
 */
type Section = (layout: LayoutRecord, viewing: Viewing) => View | Promise<View>;

/** Only these sections wait for the checks, which may be solving fields. */
const withStatus =
  (view: (layout: LayoutRecord, status: LayoutStatus) => View): Section =>
  async (layout, { hub, projectId, root }) =>
    view(layout, await (await hub.layout()).status(projectId, layout, root));

/**
 * The keys double as the choices of layout_get's `section`, so an entry added here is offered to
 * agents at once. `satisfies` checks each entry and still keeps the literal keys that the cast
 * below needs.
 */
const SECTIONS = {
  blocks: blocksView,
  classes: withStatus(classesView),
  groups: groupsView,
  layers: layersView,
  edges: edgesView,
  anchors: anchorsView,
  placement: placementView,
  routing: withStatus(routingView),
  decisions: decisionsView,
  checks: withStatus(checksView),
} satisfies Record<string, Section>;

/**
 * Resolved anew for each call. The root stays undefined when the chat has no folder, and the views
 * and the service are handed it as such.
 */
async function planOf(chat: ToolContext) {
  const { hub, threadId } = chat;
  const { projectId, name } = projectOf(chat);
  // Without a folder of the chat's own, the project's is read.
  const root = await hub.workingRoot(threadId).catch(() => undefined);
  return { hub, projectId, name, root, service: await hub.layout() };
}

/**
 * Answers in one of three ways: a single item by id, the overview without arguments, or one
 * section. An id wins when a section is given too.
 */
const layoutGet = tool(
  "layout_get",
  {
    title: "The layout",
    description:
      "What is recorded for the board's layout (net classes, layer plan, outline and edge parts, regions and anchors, part roles, routing steps, decisions and waivers), each in a line, and the live checks of every group in counts, with their errors. section gives one part in full, id one item (LD-n, RS-n, a class, a reference). The blocks section is Vesk's reading of the design before placement: its blocks (each sheet copy; on a flat sheet an IC with the parts that serve it, and each connector with its own), the copies of one sheet matched part to part, each block's current, rails and noisy or sensitive nets, how the blocks connect, and which stay apart.",
    inputSchema: z.object({
      section: z.enum(Object.keys(SECTIONS) as (keyof typeof SECTIONS)[]).optional(),
      id: z
        .string()
        .max(200)
        .optional()
        .describe("One item: LD-n, RS-n, a class or group id, a reference, layer_plan or outline"),
    }),
    annotations: READS,
  },
  async (chat, { section, id }) => {
    const plan = await planOf(chat);
    const { service, projectId, root } = plan;
    if (id !== undefined) {
      const wanted = id.trim();
      const { layout } = await service.peek(projectId);
      const found = findItem(layout, wanted);
      // An id shaped like a layout item can only be missing. Anything else may be the reference of
      // a part for which nothing is recorded, so the part itself is tried before the call fails.
      if (!found) {
        if (isLayoutId(wanted)) return fail(`No ${wanted} in the layout.`);
        const part = await partView(layout, plan, wanted);
        return part
          ? text(part)
          : fail(`No ${wanted} in the layout. layout_get with no arguments shows what there is.`);
      }
      // Notes the revision of the recorded item, so that a later conflict over it is told as a
      // change since this read.
      service.saw(chat.threadId, [{ id: wanted, rev: found.item.rev }]);
      // A region is shown as planNow works it out, other kinds as recorded. If the region is not
      // in that plan, the `||` below falls back to the recorded one. The revision noted above is
      // the recorded one in both cases.
      const shown = found.kind === "region" && findItem(await planNow(layout, plan), wanted);
      return text(itemView(shown || found, chat.threadId));
    }
    // The overview marks nothing as read, as it does not go through `saw`.
    if (!section) return text(overview(plan.name, await service.read(projectId, root)));
    const { layout } = await service.peek(projectId);
    const view = await SECTIONS[section](layout, plan);
    // Only the kinds that the view says it shows count as read, at the revisions of the same
    // `layout` that the view was made from. Peeking again here could note a revision that the
    // agent has not seen.
    const shown = itemsOf(layout).filter(({ kind }) => view.shows.includes(kind));
    service.saw(
      chat.threadId,
      shown.map(({ id, item }) => ({ id, rev: item.rev })),
    );
    return text(view.text);
  },
);

/**
 * Hands the whole list of operations to the service as one edit. A refusal answers with the
 * conflicting items as they are now, a success with what changed and which routing steps the board
 * turns out to hold already.
 */
const layoutEdit = tool(
  "layout_edit",
  {
    title: "Record in the layout",
    description: [
      "Records in the layout with a list of operations, applied in order as one revision that the person can undo; nothing is saved if any fails. It works in every mode, Plan included: layout.json is a Vesk document, and the board is not touched. Every item needs a reason, and stands as soon as it is recorded.",
      "The operations: class, group, layers, outline, edge, region, anchor, passive, step, decision, waiver (a rule's hit on one target, with the reason; it counts at once) and remove.",
      "class with adopt: true takes the row that Vesk proposes (layout_get section classes); give its current from the datasheets. edge with fixed: true keeps a part where the person placed it for fit, and pcb_edit never moves a fixed part. A decision is a note unless agreed: true says that the person's own words in this chat settle it; a note needs no updating when the board moves on.",
    ].join("\n"),
    inputSchema: layoutEditInput,
    annotations: DESTROYS,
  },
  async (chat, { ops }) => {
    const { service, projectId, root } = await planOf(chat);
    // What this chat had been shown before the edit. The conflicts have to be sorted by it before
    // `saw` adds the items that the refusal itself shows.
    const read = service.readBy(chat.threadId);
    const outcome = await service.edit(projectId, ops, byCall(chat), root);
    if (!outcome.ok) {
      const { conflicts, errors } = outcome;
      // Splits the conflicts in two with one pass for each value of `was`: an LD-3 that the chat
      // has read goes to `stale`, a usb that it never read to `unread`. The agent is told
      // different things of them.
      const [stale, unread] = [true, false].map((was) =>
        conflicts.flatMap(({ id, rev }) => (read.has(id) === was ? `${id} (rev ${rev})` : [])),
      ) as [string[], string[]];
      const changed = listed("Not saved: changed since this chat last read ", stale);
      const unknown = listed("Not saved: recorded by others, and not read by this chat yet: ", unread);
      const { texts, shown, left } = itemsNow(conflicts, ({ kind, id, current }) =>
        itemView({ kind, id, item: current } as LayoutEntry, chat.threadId),
      );
      // Only items whose text is in this answer become read. Those in `left` are merely named, and
      // the agent is sent to layout_get for them, so that it does not write over something unseen.
      service.saw(chat.threadId, shown);
      const others = listed(
        "First read the others with layout_get, by id or all of their section at once: ",
        left.map(({ id }) => id),
      );
      // Empty strings stand for sentences that do not apply. "Nothing saved." comes only with
      // errors, since the sentences on conflicts begin with "Not saved" themselves.
      return fail(
        lines([
          changed && `${changed}.`,
          unknown && `${unknown}.`,
          texts.length > 0 ? "As recorded now; send the change again, made to fit:" : "",
          ...texts,
          others && `${others}.`,
          errors.length > 0 ? "Nothing saved." : "",
          ...bullets(errors.map(refusalToAgent)),
        ]),
      );
    }
    const { rev, changes, notes, warnings } = outcome;
    // An edit that changed nothing cannot move a step, so it skips the wait, which can last 20
    // seconds.
    const held = changes.length > 0 ? await stepsHeld(chat, projectId) : [];
    const head =
      changes.length > 0
        ? `Layout rev ${rev}: ${changesText(changes)}.`
        : unchanged(chat, `Nothing changed (layout rev ${rev}).`);
    const done = listed("Done already, by the board: ", held);
    return text(lines([head, done && `${done}.`, ...bullets(notes), ...warningLines(warnings)]));
  },
);

/** Another chat's board edit may take minutes. The steps then follow after it, and the answer is silent on them. */
const EDIT_WAIT_MS = 20_000;

/**
 * Sets the steps to what the project's board holds of the changed plan, and answers those that turn out to be there.
 */
async function stepsHeld({ hub, threadId }: ToolContext, projectId: string): Promise<string[]> {
  // a board that can't be read holds none
  const following = followPlan(hub, projectId, { kind: "agent", threadId }).catch((): StepMove[] => []);
  // Running out of time counts as no moves. The catch is attached before the wait, so a failure
  // that comes after it is handled too.
  const moved = (await within(following, EDIT_WAIT_MS)) ?? [];
  if (moved.length === 0) return [];
  // Read again after following the plan, because the states of the steps may have changed since
  // the edit was saved.
  const { steps } = (await (await hub.layout()).peek(projectId)).layout;
  // Goes through the steps rather than the moves, which keeps the plan's order, and names only
  // moved steps that ended as done. A step that moved to another state is not told.
  return steps.flatMap(({ id, state }) => {
    const move = moved.find((each) => each.id === id);
    return move && state === "done" ? id + bracketed(openText(move)) : [];
  });
}

/**
 * A move without `open` counts as having nothing open, and its step is named by id alone.
 * Otherwise the text lists, for instance, "2 connections of GND".
 */
const openText = ({ open = [] }: StepMove): string =>
  listed(
    "its zones are filled; still open: ",
    open.map(({ net, count }) => `${plural(count, "connection")} of ${net}`),
  );

/** "added usb, LD-7; changed layer_plan" */
const changesText = (changes: readonly DocChange[]): string =>
  [...groupBy(changes, ({ op }) => op)].map(([op, some]) => `${op} ${some.map(({ id }) => id).join(", ")}`).join("; ");

const layoutCheck = tool(
  "layout_check",
  {
    title: "Run the layout checks",
    description:
      "The layout checks on the board as it is now: one group in full (its facts, rules, hits and waivers), or with no group every group in brief. Checks report; nothing waits on them. Groups: ready (the design), classes, layers, edges (outline and edge parts), anchors (floorplan), placement, routing (with a class's current recorded, also whether its tracks and vias carry it), review.",
    inputSchema: z.object({ group: z.enum(PHASES).optional() }),
    annotations: READS,
  },
  async (chat, { group }) => {
    // Without a group the answer is the same overview that layout_get gives without arguments;
    // with one, only that group is asked of the service.
    const { service, projectId, name, root } = await planOf(chat);
    if (!group) return text(overview(name, await service.read(projectId, root)));
    return text(groupCheck(await service.check(projectId, group, root)));
  },
);

export function registerLayoutTools(server: McpServer, chat: ToolContext): void {
  // Each entry takes the server and the chat, which ties the handlers to this chat's context. A
  // tool left out of this list is not offered.
  for (const register of [layoutGet, layoutEdit, layoutCheck]) register(server, chat);
}
