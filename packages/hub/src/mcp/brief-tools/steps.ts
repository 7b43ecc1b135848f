// What a Plan chat's agent proposes to the person.

import { z } from "zod";
import { text } from "../answers.js";
import { tool, WRITES } from "../registry.js";

/**
 * Registers the tool with which an agent puts its planned work before the person. The proposal
 * goes to the hub under the chat's own thread, and the answer tells the agent whatever blockers
 * came back.
 */
const sentences = z.array(z.string().min(1).max(300)).max(20).optional();

export const nextSteps = tool(
  "next_steps",
  {
    title: "Propose the next steps",
    description:
      "For Plan chats: proposes the work as a card that the person starts. The card is what they agree to by pressing Start, and it comes back to you as your task. The summary says in plain words what will be different when the work is done; it covers what was asked for, and anything removed or left disconnected, without coordinates or references. Give steps only when the person asks for the detail. The work ends when the design is finished; it includes routing only when the person's own words in this chat ask for it. Your reply need not repeat the card.",
    inputSchema: z.object({
      summary: z.string().min(1).max(600),
      steps: sentences,
      assumptions: sentences.describe(
        "What the work proceeds on where a question it rests on is open, in plain words, such as “The lamp is 12 V, 350 mA”",
      ),
    }),
    annotations: WRITES,
  },
  async ({ hub, threadId }, proposal) => {
    // Blockers do not undo the proposal: it has been made by the time they are known, and the
    // answer says "Proposed" either way. Two of them are joined as "Open: first; second.", while
    // an empty list is told in words, so the agent need not infer it from silence.
    const { blockers } = await hub.proposeSteps(threadId, proposal);
    const open = blockers.length > 0 ? ` Open: ${blockers.join("; ")}.` : " Nothing in the Brief waits for the person.";
    return text(`Proposed. The person starts it with Start.${open}`);
  },
);
