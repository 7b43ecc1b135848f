// The Brief in a running hub: through the person's requests, the agents' tools and edits of its files.

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseBrief } from "@gavrovesk/hub/brief/model";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import { expect, test } from "vitest";
import { random, rounds } from "../../../../testing/kicad.js";
import { chat } from "../mcp/chat.js";
import { DECIDED, part } from "./briefs.js";

/**
 * Gives each test its own hub with a chat, and two ways to edit: edit sends as the person, inTurn
 * as an agent within a named turn, which accept and undoTurn later refer to.
 */
async function opened() {
  const { stage, threadId, call } = await chat();
  const { hub, projectId, root } = stage;
  const service = await hub.brief();
  const file = (name: string) => join(root, ".gavrovesk", name);
  const edit = (...ops: BriefOp[]) => service.edit(projectId, ops, PERSON_CONTEXT);
  // The threadId parameter hides the outer one on purpose of use: the caller names the chat, so a
  // test can send turns from more than one.
  const inTurn = (threadId: string, turnId: string, ...ops: BriefOp[]) =>
    service.edit(projectId, ops, { by: { kind: "agent", threadId }, threadId, turnId });
  return { stage, hub, projectId, threadId, call, service, file, edit, inTurn };
}

test("the outline tells a candidate that fails a need, whoever recommended it", async () => {
  const { call, edit } = await opened();
  // The need on ldo is Iout of at least 0.5 A, and a part that gives at most 0.3 A misses it. The
  // recommendation comes from the person here, and the outline must still say so.
  const specs = [{ param: "Iout", max: 0.3, unit: "A" }];
  await edit(...DECIDED, part("TLV70033", { recommended: true, specs }));
  expect(await call("brief_get")).toContain("CAND-4 TLV70033 (recommended, fails a need)");
});

test("an answer of the person's is in sight, also where the Brief has nothing else", async () => {
  const { call, edit, service, projectId } = await opened();
  await edit({ op: "question", text: "Which side?" });
  await edit({ op: "question", id: "Q-1", answer: "Top" });
  expect(await call("brief_get")).toMatch(/ · rev 2\nQuestions answered: Q-1 Which side\? Top\nMore: /);
  expect(await service.line(projectId)).toBe("Brief: only 1 answered question (brief_get reads it).");
});

// One long conversation in which each step relies on the revisions and the reading state left by
// the steps before, so inserting an edit shifts the numbers further down.
test("an agent reads the Brief, meets what the person changed, and is told of it", async () => {
  const { projectId, threadId, call, service, edit } = await opened();
  expect(await call("brief_get")).toMatch(/^# Brief: amp · rev 0\nThe Brief is empty\./);
  // "constructor" is a name that plain JavaScript objects inherit, so looking ids up on such an
  // object would find something that was never added. It must behave like any other id.
  await edit(...DECIDED, { op: "function", id: "constructor", name: "Odd" });
  // Compared in full, since this text is what the agent works from. The dropped REQ-2 is not
  // counted among the requirements, and the rejected CAND-2 is missing from the other candidates.
  expect(await call("brief_get")).toBe(`# Brief: Supply · rev 1
1 requirement · 1 diagram · 3 functions (1 chosen, 2 open) · 1 decision · 1 open question · 1 note
Summary: A small supply.
## Open questions
| Id | Question | For |
| --- | --- | --- |
| Q-1 | Which side? | person |
## Functions
| Function | Name | Needs | Chosen | Other candidates | State |
| --- | --- | --- | --- | --- | --- |
| ldo | Regulator | Iout ≥ 0.5 A | CAND-1 AMS1117-3.3 | CAND-3 AP2112K (recommended) | chosen |
| led | Lamp | — | — | — | open |
| constructor | Odd | — | — | — | open |
Diagrams: blocks (flowchart-v2, 2 nodes)
Decisions agreed: DEC-1 Linear
Notes: heat (Heat)
Warnings: led is in no diagram. · constructor is in no diagram.
More: brief_get {section: "requirements"} · {id: "ldo"} · {id: "CAND-1"}`);
  // News is cut after six lines: thirteen items were added, so the sixth line is followed by "+7
  // more".
  expect(service.news(projectId, threadId, 0).slice(5)).toEqual(["constructor added by the person", "+7 more"]);
  expect(await call("brief_get", { id: "Q-9" })).toBe(
    "✗ No Q-9 in the Brief. brief_get with no arguments lists what there is.",
  );

  const ops = [
    { op: "requirement", text: "a" },
    { op: "requirement", text: "b" },
    { op: "note", id: "heat", text: "Hot" },
  ];
  // The outline showed only the title of heat, which does not count as reading it. The refusal
  // prints the note as it stands and thereby counts as showing it, so the identical call succeeds
  // next.
  expect(await call("brief_edit", { ops })).toBe(
    "✗ Nothing saved.\nheat was changed by the person (rev 1), and this chat may not have read it. Now:\n# Heat (heat)\nMerge that and send the operations again.",
  );
  // The new requirements start at REQ-3: the refused attempt used up no numbers.
  expect(await call("brief_edit", { ops })).toBe("Brief rev 2: added REQ-3, REQ-4; changed note heat.");
  // Sending a text the note already has makes no revision, so a repeated call is harmless.
  expect(await call("brief_edit", { ops: ops.slice(2) })).toBe("Nothing changed (Brief rev 2).");
  expect(await call("brief_edit", { ops: [{ op: "requirement", text: "a", status: "agreed" }] })).toMatch(/^✗ /);

  const diagram = { id: "power", title: "Power", kind: "power" };
  // Column 8 is the bracket in " a --> ]", counting the leading space. The echo is indented by two
  // more, so nine dashes put the caret in place ten, under the bracket.
  expect(await call("brief_diagram", { ...diagram, mermaid: "flowchart TD\n a --> ]" })).toMatch(
    /^✗ Diagram not saved: line 2, column 8: .*[^.]\. Fix it and call again\.\n {3}a --> \]\n-{9}\^$/,
  );
  expect(await call("brief_diagram", { ...diagram, mermaid: "flowchart TD\n usb --> led" })).toBe(
    "Saved diagram power (flowchart-v2, 2 nodes) at rev 3. Linked to functions: led. Functions in no diagram: constructor. Nodes that are not functions: usb.",
  );

  // The first note nearly fills what one reply may hold, so the second no longer fits and must be
  // announced with a way to read it rather than dropped silently.
  await edit(
    { op: "note", id: "heat", text: "x".repeat(11_900) },
    { op: "note", id: "more", title: "More", text: "x".repeat(100) },
  );
  expect(await call("brief_get", { section: "notes" })).toMatch(/x\n\+1 more: brief_get \{id\} reads one item$/);
  expect(await call("brief_get", { section: "all" })).toContain(
    "## DEC-1 · Linear · accepted by the person\nUse an LDO.",
  );
  // Whoever edits it then has not accepted it.
  await call("brief_edit", { ops: [{ op: "decision", id: "DEC-1", decision: "Use a buck." }] });
  expect(await call("brief_get", { id: "DEC-1" })).toContain("accepted, last changed in this chat\nUse a buck.");
});

test("a turn is accepted and undone", async () => {
  const { projectId, threadId, service, edit, inTurn } = await opened();
  const pick = { recommended: true };
  // Both parts are recommended for ldo, which sets up a choice that accepting the turn cannot make
  // twice.
  await inTurn(
    threadId,
    "a",
    { op: "requirement", text: "a" },
    { op: "function", id: "ldo", name: "x" },
    part("A1", pick),
    part("A2", pick),
  );
  // Accepting agrees REQ-1 and chooses CAND-1. A function takes one chosen part, so CAND-2 is
  // skipped.
  expect(await service.accept(threadId, "a")).toEqual({ rev: 2, accepted: ["CAND-1", "REQ-1"], skipped: ["CAND-2"] });
  await inTurn(threadId, "b", { op: "function", id: "led", name: "x" }, { op: "requirement", text: "b" });
  // The person's part now hangs on led, which the agent's turn created. Undoing the turn can
  // therefore remove REQ-2 but must leave led, and says why. The revisions run 1 for the turn, 2
  // for accepting, 3, 4 for this edit, and 5 for the undo.
  await edit(part("L1", { function: "led" }));
  expect(await service.undoTurn(threadId, "b")).toEqual({
    rev: 5,
    reverted: ["REQ-2"],
    skipped: [{ id: "led", why: "candidates name it" }],
  });
  // The chat is told what holds now, and nothing of what is again as it knows it.
  const news = () => service.news(projectId, threadId, 0).filter((line) => line.startsWith("REQ-2"));
  expect(news()).toEqual(["REQ-2 removed by the person"]);
  // The third argument takes the undo back, so REQ-2 returns.
  await service.undoTurn(threadId, "b", true);
  expect(news()).toEqual([]);
});

test("files written by hand: an older Brief, an edited export, and a broken file", async () => {
  const { projectId, call, service, file, edit } = await opened();
  // The folder must be made by hand because nothing has been saved yet in this project.
  mkdirSync(file(""), { recursive: true });
  writeFileSync(file("brief.md"), "# Amp\n## Power\n12 V\n");
  // Reading the older Markdown form turns its heading "Power" into a note with the id power.
  expect(await service.read(projectId)).toMatchObject({ source: "legacy", brief: { notes: [{ id: "power" }] } });
  await edit(...DECIDED);

  writeFileSync(file("brief.md"), "<!-- generated -->\nMy words\n");
  await service.importEdited(projectId);
  // The imported words arrive as a last note without the marker line, and the Brief around them is
  // kept.
  expect((await service.peek(projectId)).brief.notes.at(-1)).toMatchObject({ id: "brief_md", text: "My words" });
  // Importing again is refused because the file has not been edited since the first import.
  await expect(service.importEdited(projectId)).rejects.toThrow("brief.md was not edited outside Vesk.");

  const lines = readFileSync(file("brief.json"), "utf8").split("\n");
  writeFileSync(file("brief.json"), lines.with(39, `oops${lines[39]}`).join("\n"));
  expect(await call("brief_get")).toMatch(
    /^# Brief: Supply · rev 3\nbrief.json can’t be read \(not valid JSON, line 40\).*\n1 requirement/,
  );
  // Reading falls back to the last valid Brief at revision 3, but editing is refused, so the
  // person's broken file is not overwritten by a change.
  expect(await edit({ op: "summary", text: "x" })).toMatchObject({
    errors: [{ text: "brief.json is not valid JSON (line 40). Fix it, or restore the last valid version." }],
  });
  // Without a commit, restore takes the last valid version and records it as a new revision, 4.
  await service.restore(projectId);
  expect(await service.read(projectId)).toMatchObject({
    invalid: null,
    brief: { rev: 4, summary: { title: "Supply" } },
  });
});

// Mixes agent turns, the person's edits, removals, hand edits, undoing, accepting and restoring,
// then checks two rules: a number once handed out is not reused, and the bytes of a revision can
// be read back exactly.
test("mixed edits hand out no number twice, and every revision comes back as it was written", async () => {
  const { stage, hub, projectId, threadId, service, file, edit, inTurn } = await opened();
  const next = random(7);
  const one = <T>(list: readonly T[]) => list[Math.floor(next() * list.length)]!;
  const chats = [threadId, hub.createThread(projectId)];
  const turns: [string, string][] = [];
  const given: unknown[] = [];
  // Maps each head commit to the bytes of brief.json when it was first met, as the reference for
  // the comparison at the end.
  const written = new Map<string, Buffer>();
  const additions: BriefOp[] = [
    { op: "requirement", text: "r" },
    { op: "question", text: "Q?" },
    { op: "decision", title: "t", decision: "d" },
  ];
  const add = async (send: typeof edit, n: number) => {
    // The part name carries the round number, because a second candidate of the same name for ldo
    // would be refused.
    const outcome = await send(one(additions), part(`P${n}`, { recommended: true }));
    // Throws on a refusal: otherwise a round could add nothing and the check for repeated numbers
    // would pass without testing anything.
    if (!outcome.ok) throw new Error(outcome.errors.map(refusalToAgent).join());
    given.push(...outcome.ids);
  };
  const byAgent = (n: number) => {
    const turn: [string, string] = [one(chats), `turn${n}`];
    turns.push(turn);
    return add((...ops) => inTurn(...turn, ...ops), n);
  };
  // The order matters: the agent's turn comes first so that undoing and accepting have a turn to
  // pick. The removal swaps ldo for an id that does not exist, since the candidates depend on that
  // function. The hand edit writes no space after the colon, so its bytes differ from the spacing
  // it matched.
  const actions: ((n: number) => unknown)[] = [
    byAgent,
    (n) => add(edit, n),
    async () => edit({ op: "remove", id: (await service.index(projectId)).at(-1)!.id.replace("ldo", "none") }),
    (n) =>
      writeFileSync(
        file("brief.json"),
        readFileSync(file("brief.json"), "utf8").replace(/"text": "[^"]*"/, `"text":"hand ${n}"`),
      ),
    () => service.undoTurn(...one(turns), next() < 0.3),
    () => service.accept(...one(turns)),
    () => service.restore(projectId, one([...written.keys()])),
  ];
  // Must come before the rounds, because the parts added in them are for ldo.
  await edit({ op: "function", id: "ldo", name: "x" });
  for (let n = 0; n < rounds(14); n++) {
    // The first 14 rounds go through the seven actions twice in order, so each kind occurs even in
    // the shortest run; later rounds pick freely.
    await (n < 14 ? actions[n % actions.length]! : one(actions))(n);
    // Runs before the head is read so that a file edited by hand is taken in first and head and
    // file belong together.
    await service.sync(projectId);
    const head = (await service.head(projectId))!;
    // Keeps the first bytes seen for a commit, so a later rewrite under the same head cannot
    // replace the reference.
    if (!written.has(head)) written.set(head, readFileSync(file("brief.json")));
  }
  expect(new Set(given).size).toBe(given.length);
  for (const [commit, bytes] of written) {
    expect(await service.bytesAt(projectId, commit)).toEqual(bytes);
    expect(parseBrief(bytes.toString()).ok).toBe(true);
  }
  // Only brief.json is edited by hand here, so the hub must not mistake its own writing of the
  // Markdown export for an edit.
  expect(stage.events("BriefMarkdownEdited")).toEqual([]);
});

test("restoring a revision brings back an order that was changed since", async () => {
  const { projectId, service, edit } = await opened();
  await edit({ op: "note", id: "a", title: "A" }, { op: "note", id: "b", title: "B" });
  const first = await service.head(projectId);
  await edit({ op: "move", id: "b", after: null });
  expect(await service.restore(projectId, first)).toEqual({ rev: 3 });
  expect((await service.index(projectId)).map(({ id }) => id)).toEqual(["a", "b"]);
  // Restoring what already holds makes no new revision, so the number stays at 3.
  expect(await service.restore(projectId, first)).toEqual({ rev: 3 });
});

test("a revision tells whether the summary's text came or went", async () => {
  const { hub, projectId, service, edit } = await opened();
  await edit({ op: "note", id: "a", title: "A" });
  const without = await service.head(projectId);
  await edit({ op: "summary", text: "A small supply." });
  const whole = await service.head(projectId);
  // The Brief has the summary at this point, so going to the first commit removes it and going to
  // the second adds it again. The slice below drops the label of the note's own edit.
  for (const commit of [without, whole]) await service.restore(projectId, commit);
  const labels = hub.state.projects[projectId]!.brief!.log.flatMap((entry) => entry.labels);
  expect(labels.slice(1)).toEqual(["Summary added", "Summary removed", "Summary added"]);
});

test("undoing a turn does not claim to have taken a move back", async () => {
  const { threadId, service, edit, inTurn } = await opened();
  await edit({ op: "note", id: "a", title: "A" }, { op: "note", id: "b", title: "B" });
  // Marks b as read at revision 1, since the agent's move would otherwise conflict with the
  // person's note.
  service.saw(threadId, [{ id: "b", rev: 1 }]);
  await inTurn(threadId, "t", { op: "move", id: "b", after: null });
  const skipped = [{ id: "b", why: "only moved; an earlier revision has the old order" }];
  // A move leaves the content of b alone, so there is nothing to revert: the revision stays 2 and
  // the reason points to an earlier revision for the order.
  expect(await service.undoTurn(threadId, "t")).toEqual({ rev: 2, reverted: [], skipped });
});
