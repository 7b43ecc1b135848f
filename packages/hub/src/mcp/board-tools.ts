// The tools with which a chat's agent reads and changes the board, and takes the design back to an earlier version of
// its turn. What they write, and whether they may, is the hub's matter.

import { pcbWords } from "@gavrovesk/protocol/progress";
import type { McpServer } from "@modelcontextprotocol/server";
import { z } from "zod";
import { kindOf, PCB_OPS } from "../design/pcbops/table.js";
import type { PcbOp } from "../design/pcbops/types.js";
import { customRules } from "../kicad/project.js";
import { fail, lines, text } from "./answers.js";
import { BOARD_GET, boardGet, boardGetInput } from "./board-tools/get.js";
import { PCB_EDIT } from "./board-tools/words.js";
import { editHead, projectOf, unchanged } from "./design.js";
import { capped } from "./layout-tools/format.js";
import { progressLine } from "./progress.js";
import { DESTROYS, READS, type Registration, type ToolContext, tool } from "./registry.js";

/**
 * Only these three fields are checked here. `looseObject` keeps an operation's other fields as
 * they were sent, and they go on to `editPcb` with it.
 */
const operation = z.looseObject({
  op: z.enum([...PCB_OPS, "rip_up"]),
  ref: z.string().max(40).optional(),
  classes: z.array(z.string().max(40)).max(300).optional(),
});

/** How often the router tells how far it is. */
const TELL_MS = 1000;

/** Agents may say `rip_up` for `remove_copper`. */
const named = (asked: z.output<typeof operation>) =>
  asked.op === "rip_up" ? { ...asked, op: "remove_copper" } : asked;

/** Whether an operation judges distances, for which it has the net classes alone. */
const goesByClasses = (asked: z.output<typeof operation>): boolean => {
  // The alias is replaced first, because `rip_up` is added to the enum beside `PCB_OPS` and is no
  // operation of its own.
  const { op } = named(asked) as { op: PcbOp["op"] };
  return kindOf(op) === "copper" || op === "route_step" || op === "replicate_copper";
};

/** One that is not commented out. */
const RULE = /^[^#\n]*\(\s*rule\b/m;

/**
 * Empty when there is no design, no rules text, or no rule left once commented lines are passed
 * over; `lines` then drops it from the answer.
 */
async function customRulesNote(chat: ToolContext): Promise<string> {
  const { hub, threadId } = chat;
  const found = await hub.designOrNull(projectOf(chat).projectId);
  // The rules are read from the chat's working root, which need not be the same for every chat of
  // a project.
  const rules = found && (await customRules(await hub.workingRoot(threadId), found.design.pro));
  return rules && RULE.test(rules)
    ? "The board has custom rules (board_get rules). Only KiCad’s DRC applies them: what is said of room and distances while copper is drawn or removed goes by the net classes."
    : "";
}

const tools: readonly Registration[] = [
  tool(
    "board_get",
    { title: "Board questions", description: BOARD_GET, inputSchema: boardGetInput, annotations: READS },
    boardGet,
  ),
  tool(
    "pcb_edit",
    {
      title: "Change the board",
      description: PCB_EDIT,
      inputSchema: z.strictObject({
        ops: z.array(operation).min(1).max(60).describe("The operations, in order (at most 60)"),
      }),
      annotations: DESTROYS,
    },
    async (chat, { ops }, request) => {
      // Nothing is checked here beyond the shape of the input; whether the edit may be made is
      // decided by `editPcb`, and comes back as `done.ok`.
      const { projectId } = projectOf(chat);
      const { tell, end } = progressLine("pcb_edit", pcbWords({ ops }), chat, request, TELL_MS);
      // `finally` ends the progress line also when the edit throws, so it can't go on telling
      // after the call is over.
      const done = await chat.hub
        .editPcb(projectId, { threadId: chat.threadId, ops: ops.map(named), apply: true, tell })
        .finally(end);
      // Worked out before the result is looked at, because a refused edit needs the note as much
      // as one that was made: the refusal may itself speak of distances.
      const own = ops.some(goesByClasses) ? await customRulesNote(chat) : "";
      if (!done.ok) return fail(lines([done.error, own]));
      const { files, saved, did, facts, keep = [], summary, warnings } = done;
      // Without a version number of its own the edit gets its first words from `editHead`. They
      // are not used when no file was changed.
      const head = saved === undefined ? await editHead(chat, files) : `Saved v${saved}.`;
      // `facts` take the place of the summary where there are any, and `keep` is told only
      // together with them. Warnings come after both and are capped, so a long list can't push out
      // what was done.
      return text(
        lines([
          files.length === 0 ? unchanged(chat, "Nothing to change.") : did ? `${head} ${did}` : head,
          ...(facts?.length ? [...facts, ...keep] : summary.map((line) => `- ${line}`)),
          capped(warnings.map((warning) => `Warning: ${warning}`).join("\n"), "board_get findings"),
          own,
        ]),
      );
    },
  ),
  tool(
    "design_restore",
    {
      title: "Take the design back",
      description:
        "Takes the design back to a version of this turn, one that a write printed, or to the turn's start with \"start\": to try something, read what KiCad finds, and back out. It is one more step of the turn, so the person's Undo still returns to the turn's start. Refused past a save in KiCad, while KiCad holds unsaved work, while another chat runs on the project, and in Plan and Staged chats.",
      inputSchema: z.strictObject({
        to: z.string().min(1).max(64).describe('A version (v5301a59, or its digits), or "start"'),
      }),
      annotations: DESTROYS,
    },
    async ({ hub, threadId }, { to }) => {
      // `to` is passed on as it was typed, a version or "start"; `restoreOwn` reads it and answers
      // with the reason when it refuses.
      const done = await hub.restoreOwn(threadId, to);
      if (!done.ok) return fail(done.error);
      const { saved, isSame, facts } = done;
      const restored = saved === undefined ? "Restored." : `Restored. Saved v${saved}.`;
      // When the design already was as asked, "Restored" would be untrue, so the facts stand
      // alone.
      return text(lines([...(isSame ? [] : [restored]), ...facts]));
    },
  ),
];

/**
 * Each entry is a function that adds its own tool to the server, bound to this chat. A new tool
 * needs only a place in the list.
 */
export function registerBoardTools(server: McpServer, chat: ToolContext): void {
  for (const register of tools) register(server, chat);
}
