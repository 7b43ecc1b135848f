// How an agent and the person point each other at the design: what is shown on the screen, comments, and the words that
// go with pending changes.

import type { CommentAnchor, PointTarget } from "@gavrovesk/protocol/events";
import { lastSegment, severalNets } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { liesOutside } from "@gavrovesk/protocol/kicad/sheets";
import { unique } from "@gavrovesk/protocol/lists";
import { type CommentRecord, entryOf } from "@gavrovesk/protocol/state";
import { joined, oneLine } from "@gavrovesk/protocol/text";
import { z } from "zod";
import { fail, text } from "../answers.js";
import {
  designOf,
  netlist,
  netlistOrNone,
  netsDrawn,
  offBoardParts,
  projectOf,
  resolveTargets,
  table,
} from "../design.js";
import { READS, type ToolContext, tool, WRITES } from "../registry.js";

export const show = tool(
  "show",
  {
    title: "Show the person",
    description:
      "Points at parts, pins or nets on the person's screen, which are highlighted and brought into view. Targets are written like “U4”, “U4.15”, “/RF_IO” or “GND”; a short caption says why.",
    inputSchema: z.object({
      targets: z.array(z.string()).min(1).max(40),
      caption: z.string().max(200).optional(),
    }),
    annotations: READS,
  },
  async (chat, { targets: written, caption = "" }) => {
    const design = await netlist(chat);
    const { targets, missing } = await resolveTargets(chat, design, written);
    const off = await offBoard(chat, design, missing);
    const [kept, gone] = [missing.filter((name) => off.has(name)), missing.filter((name) => !off.has(name))];
    const unshown = kept.length > 0 && `Not shown, being kept off the board: ${kept.join(", ")}.`;
    if (targets.length === 0)
      return fail(joined([gone.length > 0 && `Nothing to show: ${gone.join(", ")} not found.`, unshown], " "));
    const away = new Map<PointTarget, string>();
    for (const target of targets) {
      const sheet = awayOn(design, target);
      if (sheet !== null) away.set(target, sheet);
    }
    const shown = targets.filter((target) => !away.has(target));
    // The person's view turns to the first.
    chat.hub.point(chat.threadId, [...shown, ...away.keys()], caption.trim() || null);
    const named = (some: Iterable<PointTarget>) => [...some].map((target) => anchorLabel(anchorOf(target))).join(", ");
    const lines = [
      shown.length > 0 && `Showing the person ${named(shown)}.`,
      away.size > 0 &&
        `Not in the Schematic stage: ${named(away.keys())}, drawn on ${unique([...away.values()]).join(", ")} outside the project’s folder. The inspector tells the pins and nets.`,
      gone.length > 0 && `Not found: ${gone.join(", ")}.`,
      unshown,
    ];
    return text(joined(lines, " "));
  },
);

/** The references of parts that are drawn but kept off the board, where the netlist lacks any of `names`. */
async function offBoard(chat: ToolContext, { parts }: Netlist, names: readonly string[]): Promise<Set<string>> {
  const known = new Set(parts.map(({ ref }) => ref));
  if (names.every((name) => known.has(name))) return new Set();
  return new Set((await offBoardParts(await designOf(chat), parts)).map(({ ref }) => ref));
}

/** A sheet outside the project's folder that a part or net is drawn on, if it is on none in it. */
function awayOn({ parts, nets }: Netlist, target: PointTarget): string | null {
  const nodes = target.kind === "net" ? nets.find(({ name }) => name === target.name)?.nodes : [target];
  const refs = new Set(nodes?.map(({ ref }) => ref));
  const sheets = parts.flatMap(({ ref, sheet }) => (refs.has(ref) && sheet ? sheet : []));
  return sheets.every(liesOutside) ? (sheets[0] ?? null) : null;
}

export const commentsGet = tool(
  "comments_get",
  {
    title: "Comments on the design",
    description:
      "The notes pinned to parts, pins and nets: the person's questions and to-dos, and review findings. Open ones unless all is true.",
    inputSchema: z.object({ all: z.boolean().optional().describe("Include resolved comments.") }),
    annotations: READS,
  },
  async (chat, { all = false }) => {
    const comments = commentsOf(chat).filter(({ resolved }) => all || !resolved);
    if (comments.length === 0) return text(all ? "No comments on this design." : "No open comments.");
    const design = await netlistOrNone(chat).catch(() => null); // without KiCad the comments can be read, too
    const hasSchematic = design !== null && design.parts.length > 0;
    const refs = comments.flatMap(({ anchor }) => anchor.ref ?? []);
    const off = hasSchematic ? await offBoard(chat, design, refs) : new Set<string>();
    return text(
      table(
        ["Id", "On", "From", "Comment", "State"],
        comments.map((comment) => [
          comment.id,
          hasSchematic ? labelNow(design, off, comment.anchor) : anchorLabel(comment.anchor),
          authorLabel(chat, comment),
          oneLine(comment.text),
          stateLabel(comment),
        ]),
      ),
    );
  },
);

export const commentAdd = tool(
  "comment_add",
  {
    title: "Pin a comment",
    description:
      "Pins a note for the person to a part (“R5”), a pin (“U4.15”) or a net (“/RF_IO”, “GND”): one finding per comment, saying what is wrong and what to do. In a design review, pin each finding this way.",
    inputSchema: z.object({ on: z.string().min(1), text: z.string().min(1).max(4000) }),
    annotations: WRITES,
  },
  async (chat, { on, text: words }) => {
    const { projectId } = projectOf(chat);
    const design = await netlist(chat);
    let [target] = (await resolveTargets(chat, design, [on])).targets;
    const ref = on.trim();
    if (!target && (await offBoard(chat, design, [ref])).has(ref)) target = { kind: "part", ref };
    if (!target) {
      const nets = await netsDrawn(chat, design, on);
      return fail(
        nets.length > 1 ? severalNets(on, nets) : `No part, pin or net “${on}”. Try parts_find, part_get or nets_find.`,
      );
    }
    const anchor = anchorOf(target);
    // KiCad may rename a net that has no name of its own: then a pin on it tells where it is.
    if (anchor.net !== undefined && /^(?:Net|unconnected)-\(/.test(lastSegment(anchor.net))) {
      const node = design.nets.find(({ name }) => name === anchor.net)?.nodes[0];
      if (node) anchor.via = `${node.ref}.${node.pin}`;
    }
    const id = chat.hub.addComment(projectId, anchor, words, { kind: "agent", threadId: chat.threadId });
    const pending = commentsOf(chat).find((comment) => comment.id === id)?.draft
      ? " (it goes with your pending changes: if they are discarded, so is the comment)"
      : "";
    return text(`Pinned comment ${id} to ${anchorLabel(anchor)}${pending}.`);
  },
);

export const commentResolve = tool(
  "comment_resolve",
  {
    title: "Resolve a comment",
    description: "Marks a comment as dealt with, by its id from comments_get, with a short note of what was done.",
    inputSchema: z.object({ id: z.string(), note: z.string().max(2000).optional() }),
    annotations: WRITES,
  },
  (chat, { id, note }) => {
    const { projectId } = projectOf(chat);
    const author = { kind: "agent", threadId: chat.threadId } as const;
    chat.hub.resolveComment(projectId, id, { resolved: true, by: author, note: note ?? null });
    const pending = commentsOf(chat).find((comment) => comment.id === id)?.resolved?.draft
      ? " (in your pending changes: it opens again if they are discarded)"
      : "";
    return text(`Resolved comment ${id}${pending}.`);
  },
);

export const draftNote = tool(
  "draft_note",
  {
    title: "Describe your pending changes",
    description:
      "For Staged chats: tells the person what the pending changes do and why, before they approve them. It is shown with the changes and replaces an earlier note.",
    inputSchema: z.object({
      note: z
        .string()
        .min(1)
        .describe("What changed and why, in a few sentences or a short list; name parts and nets exactly."),
    }),
    annotations: WRITES,
  },
  (chat, { note }) => {
    chat.hub.noteDraft(chat.threadId, note);
    return text("Noted; the person sees it with your pending changes.");
  },
);

const commentsOf = (chat: ToolContext): readonly CommentRecord[] =>
  entryOf(chat.hub.state.projects, projectOf(chat).projectId)?.comments ?? [];

function anchorOf(target: PointTarget): CommentAnchor {
  if (target.kind === "net") return { net: target.name };
  const { ref, pin } = target;
  return pin === undefined ? { ref } : { ref, pin };
}

function anchorLabel({ ref, pin, net, file, at }: CommentAnchor): string {
  if (ref) return pin ? `${ref}.${pin}` : ref;
  if (net) return `net ${net}`;
  return at ? `${file ?? ""} @ ${at.x}, ${at.y}` : "—";
}

/** The same, told where the schematic has no such part or net: it is gone, staged yet, or on the board alone. */
function labelNow({ parts, nets }: Netlist, off: ReadonlySet<string>, anchor: CommentAnchor): string {
  const { ref, net, via } = anchor;
  const label = anchorLabel(anchor);
  const isThere = ref
    ? off.has(ref) || parts.some((part) => part.ref === ref)
    : !net || nets.some(({ name, nodes }) => name === net || nodes.some((node) => `${node.ref}.${node.pin}` === via));
  return isThere ? label : `${label} (not in the schematic)`;
}

function authorLabel({ hub, threadId }: ToolContext, { author }: CommentRecord): string {
  if (author.kind !== "agent") return "the person";
  if (author.threadId === threadId) return "you";
  return `an agent (chat “${entryOf(hub.state.threads, author.threadId)?.title ?? author.threadId}”)`;
}

const stateLabel = ({ resolved }: CommentRecord): string =>
  resolved ? `resolved${resolved.note ? `: ${resolved.note}` : ""}` : "open";
