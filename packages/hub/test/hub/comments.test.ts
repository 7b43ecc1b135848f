/*
 * Tests what the hub accepts and records when people and agents comment on a design, along with
 * two neighbours: the steps that a Plan chat proposes and the datasheets handed to checks. Calls
 * go to a staged hub, and the results are read from its state, where comments belong to a project
 * and proposals to a chat. An agent's comments are also tied to the draft that its chat has
 * pending at that moment.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CommentAnchor } from "@gavrovesk/protocol/events";
import { expect, it } from "vitest";
import { stage } from "./stage.js";

const person = { kind: "person" } as const;
const at = { x: 1, y: 2 };
/**
 * Serves as the expected error and, in the table, as the mark for an anchor that is refused.
 */
const nowhere = "Attach the comment to a part, pin, net or point.";

// A part's reference is trimmed, and with a part and pin given `via` is dropped, whereas a net
// keeps it. A pin without its part, a point without its file and a coordinate that is no number
// lead nowhere.
it.each<[CommentAnchor, CommentAnchor | typeof nowhere]>([
  [
    { ref: " U1 ", pin: "3", via: "U1.3" },
    { ref: "U1", pin: "3" },
  ],
  [
    { net: "Net-(U1-FB)", via: "U1.4" },
    { net: "Net-(U1-FB)", via: "U1.4" },
  ],
  [
    { file: "a.kicad_pcb", at },
    { file: "a.kicad_pcb", at },
  ],
  [{ pin: "3" }, nowhere],
  [{ at }, nowhere],
  [{ file: "a.kicad_pcb", at: { x: Number.NaN, y: 0 } }, nowhere],
])("pins a comment at %j to %j", async (anchor, kept) => {
  const { hub, projectId } = await stage({ watch: false });
  // The space in front is trimmed before the text is cut, so 8000 of the 9000 letters remain, not
  // 7999.
  const add = () => hub.addComment(projectId, anchor, ` ${"x".repeat(9000)}`, person);
  // Refusal is thrown directly, not as a rejected promise, so the call itself is what is expected
  // to throw.
  if (kept === nowhere) return expect(add).toThrow(nowhere);
  const id = add();
  expect(hub.state.projects[projectId]!.comments).toMatchObject([{ id, anchor: kept, text: "x".repeat(8000) }]);
});

it("ties an agent's comments and resolutions to its pending changes", async () => {
  const { hub, projectId } = await stage({ watch: false });
  const threadId = hub.createThread(projectId, { mode: "review" });
  const agent = { kind: "agent", threadId } as const;
  const comments = () => hub.state.projects[projectId]!.comments;
  const open = hub.addComment(projectId, { ref: "U1" }, "Hot.", agent);
  // From here on the chat has pending changes. The comment made before has no draft, but its
  // resolution, which comes after, carries the chat's id, as does the second comment.
  hub.commit({ type: "DraftChanged", threadId, base: null, head: "a".repeat(40), files: [], summary: [] });
  hub.addComment(projectId, { ref: "U2" }, "Cold.", agent);
  hub.resolveComment(projectId, open, { resolved: true, by: agent, note: "  Moved away. " });
  expect(comments()).toMatchObject([
    { draft: null, resolved: { note: "Moved away.", draft: threadId } },
    { draft: threadId, resolved: null },
  ]);
  // Reopening clears the whole resolution, its note and draft included.
  hub.resolveComment(projectId, open, { resolved: false, by: agent });
  hub.removeComment(projectId, comments()[1]!.id);
  expect(comments()).toMatchObject([{ id: open, resolved: null }]);
  // An id that every plain object would answer to must still count as unknown.
  expect(() => hub.removeComment(projectId, "constructor")).toThrow("Comment not found.");
});

it("records the work that a Plan chat proposes, and only that", async () => {
  const { hub, projectId } = await stage({ watch: false });
  const plan = hub.createThread(projectId, { mode: "plan" });
  // Texts are trimmed and the blank step is dropped. The proposal names no mode or assumptions, so
  // it is recorded with `review` and an empty list.
  const proposal = { summary: " Power first. ", steps: [" Place U1 ", " "] };
  expect(await hub.proposeSteps(plan, proposal)).toEqual({ blockers: [] });
  expect(hub.state.threads[plan]!.items).toMatchObject([
    { kind: "next-steps", summary: "Power first.", steps: ["Place U1"], assumptions: [], mode: "review" },
  ]);
  // A chat made without a mode isn't a Plan chat, so the same proposal is rejected there.
  const direct = hub.createThread(projectId);
  await expect(hub.proposeSteps(direct, proposal)).rejects.toThrow("next_steps is for Plan chats");
});

it("gives the Brief's checks the project's datasheets, if they can be read", async () => {
  const { hub, root, projectId } = await stage({ watch: false });
  const datasheets = async () => (await hub.checkEnv(projectId))?.env.datasheets;
  expect(await datasheets()).toEqual({});
  mkdirSync(join(root, ".gavrovesk"));
  writeFileSync(join(root, ".gavrovesk/parts.json"), '{"datasheets": {"U1": "0123456789abcdef"}}');
  expect(await datasheets()).toEqual({ U1: "0123456789abcdef" });
  // Cut off in the middle, the file can't be parsed. The checks then go on with no datasheets
  // instead of failing, just as when there is no file.
  writeFileSync(join(root, ".gavrovesk/parts.json"), '{"datasheets": ');
  expect(await datasheets()).toEqual({});
  expect(await hub.checkEnv("nobody")).toBeNull();
});
