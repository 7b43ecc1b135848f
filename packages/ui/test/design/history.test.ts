/*
 * Checks how a project's history is told and which way back each change offers. Most tests copy
 * one small chat, add records such as restores, outside saves or approvals to a project, and
 * compare the resulting rows as short strings. Commits, trees and times are made-up labels, and
 * the helpers link records by them: a restore's before is what a Redo goes to, and its undid names
 * the version that it took back. The later tests use the same records to choose what the design
 * view compares with. CHAT is shared, so tests spread it into a copy and don't change it.
 */
import { lackingFiles } from "@gavrovesk/protocol/documents";
import type { HubEvent } from "@gavrovesk/protocol/events";
import { foldAll } from "@gavrovesk/protocol/fold";
import {
  type DesignTurnCounts,
  noBrief,
  noLayout,
  noSim,
  noUsage,
  type OverKicad,
  type ProjectState,
  type RestoreRecord,
  type ThreadItem,
  type ThreadItemOf,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import { expect, test } from "vitest";
import { historyVersions, isAsNow, projectHistoryEntries, restoredInShort } from "../../src/history/entries.js";
import { boardEditWork, replyWork } from "../../src/history/work.js";
import { savedOver, shortDate, wayBack } from "../../src/lib/history.js";
import {
  addedFaults,
  approvedTurns,
  besideDesign,
  changesBy,
  changesOf,
  editUndone,
  keptFaults,
  resumeState,
  routedSince,
  saveUndone,
  undoneText,
} from "../../src/lib/turns.js";
import {
  baseInEffect,
  changesTo,
  compareBases,
  compareVersions,
  previousStep,
  rowView,
  sheetOfRow,
} from "../../src/stages/design/versions.js";

type SwapItem = ThreadItemOf<"swap">;

const files = [{ path: "a.kicad_pcb", status: "M" as const }];
/**
 * The tree is derived from the commit, so two steps have different files as far as the helpers can
 * tell. A test in which the files return to an earlier state has to set the tree itself.
 */
const step = (commit: string, toolId: string | null = null) => ({
  commit,
  parent: null,
  toolId,
  files,
  tree: `${commit}-tree`,
});

/**
 * Turn one goes from c0 to c2: c1 belongs to the tool call, and c2 to no call. Turn idle changed
 * nothing, and the approval then goes from c2 to c3. Tests cut and insert by position here: 0 is
 * the request, 1 the call, 2 and 3 the two ends, 4 the approval. A new item in between would shift
 * them.
 */
const CHAT: ThreadState = {
  ...{ id: "t", projectId: "p", title: "Route", harness: "h", sessionId: null, runningTurn: null, mode: "direct" },
  ...{ usage: noUsage(), createdAt: 0, updatedAt: 0, draft: null },
  steps: [step("c0"), step("c1", "call"), step("c2")],
  turns: { one: { base: "c0", steps: ["c1", "c2"] }, idle: { base: "c2", steps: [] } },
  items: [
    { kind: "message", id: "m", role: "user", text: "Move R1", at: 1 },
    { kind: "tool", id: "call", name: "Bash", input: { command: "kicad-cli pcb drc a" }, state: "ok", at: 2 },
    { kind: "turn-end", turnId: "one", status: "completed", at: 3 },
    { kind: "turn-end", turnId: "idle", status: "completed", at: 4 },
    { kind: "draft", outcome: "approved", files, before: "c2", step: "c3", held: true, at: 5 },
  ],
};

const project = (more: Partial<ProjectState> = {}): ProjectState => ({
  ...{ id: "p", name: "p", root: "/p", checkpoints: [], restores: [], comments: [], tree: null, historyError: null },
  ...more,
});

/**
 * The commits follow from the time: restore(6, …) goes from b6 to a6. A later restore takes it
 * back with to b6 and undid a6, which is how the tests below chain Undo and Redo. With no toAt and
 * no undid, it is a plain return to some version.
 */
const restore = (at: number, more: Partial<RestoreRecord>): RestoreRecord => ({
  ...{
    to: "x",
    before: `b${at}`,
    after: `a${at}`,
    files,
    threadId: null,
    at,
    beforeTree: null,
    afterTree: null,
    undo: false,
  },
  ...more,
});

/**
 * Each row prints as title, source and action. A row that offers nothing prints “undefined
 * undefined”, and an action on setups has an id in place of a commit.
 */
const rows = (state: ProjectState, chat = CHAT) =>
  projectHistoryEntries(state, { t: chat }).map(
    ({ title, source, act }) => `${title} | ${source} | ${act?.label} ${act?.on === "setups" ? act.id : act?.commit}`,
  );

test("everything that changed the project has a row with its way back, the newest first", () => {
  // The revision's time is 10 plus its number, which puts these rows above those of the chat,
  // whose last item is at 5.
  const revision = (rev: number, source: "edit" | "board" | "undo", labels: string[] = []) =>
    ({ rev, at: 10 + rev, by: { kind: "person" }, threadId: null, source, after: `r${rev}`, labels }) as const;
  // Some records are here to be left out: the restore without files, the layout revision that came
  // from the board, and the cut-off change that has a threadId.
  const state = project({
    checkpoints: [
      { id: "k", name: "v1", commit: "c9", at: 6 },
      { id: "l", name: "first", commit: "c2", at: 20 },
    ],
    applies: [{ label: "tune", before: "c4", after: "c5", files: [], at: 7 }],
    swaps: [{ ref: "U1", to: "LM358", before: "", files: [], at: 8 }],
    restores: [restore(9, { files: [] })],
    cutOff: [
      { before: "c6", files: ["a.kicad_sch"], at: 10 },
      { before: "c6", files: ["b.kicad_sch"], threadId: "t1", at: 11 },
    ],
    brief: { ...noBrief(0), head: "r2", log: [revision(1, "edit", ["REQ-1"]), revision(2, "undo")] },
    layout: {
      ...noLayout(0),
      log: [revision(3, "edit", ["a", "b", "c", "d"]), revision(4, "edit", ["e"]), revision(5, "board")],
    },
    sim: { ...noSim(0), removed: [{ id: "RF-1", name: "Chip", before: "s1", at: 15, by: { kind: "person" } }] },
  });
  // Rows go by time, with one exception: “first” was saved at 20 but names commit c2, so it stands
  // right above the reply that made c2. Brief revision 2 is the head and has nothing to restore,
  // while revision 1 has. Of four labels three are shown, and the fourth is counted as +1.
  expect(rows(state)).toEqual([
    "RF-1 Chip removed | Person | Restore RF-1",
    "Layout: e | Person | undefined undefined",
    "Layout: a, b, c, +1 | Person | Restore r3",
    "Brief rev 2 | Person · Undo | undefined undefined",
    "REQ-1 | Brief · Person | Restore r1",
    "A change was cut off | Maybe still in a.kicad_sch | Restore c6",
    "U1 replaced with LM358 | Person | undefined undefined",
    "Tune applied | Person | Undo c4",
    "“v1” | Saved version | Restore c9",
    "Applied · 1 file | Move R1 · Chat “Route” | Undo c2",
    "“first” | Saved version | Restore c2",
    "Move R1 | Chat “Route” | Undo c0",
  ]);
  // An item of the Brief is called by its words as well: those that it had then.
  const log = [
    { ...revision(0, "edit", ["REQ-1 agreed", "usb edited"]), items: ["REQ-1 Takes 75 Ω", "usb"] },
    { ...revision(1, "edit", ["REQ-1 changed"]), items: ["REQ-1 Takes 50 Ω"] },
  ];
  const brief = project({ brief: { ...noBrief(0), log } });
  // The words go between the id and what was done to it. An item without words, such as usb, gets
  // no brackets.
  expect(projectHistoryEntries(brief, {}).map(({ title }) => title)).toEqual([
    "REQ-1 (Takes 50 Ω) changed",
    "REQ-1 (Takes 75 Ω) agreed · usb edited",
  ]);
  expect(
    projectHistoryEntries(state, { t: CHAT })
      .at(-1)
      ?.steps?.map(({ title }) => title),
  ).toEqual(["1 · Running DRC", "2 · End of reply"]);
  // A reply at work can't be undone yet, but what it did is in the files.
  expect(rows(project(), { ...CHAT, items: CHAT.items.slice(0, 2), runningTurn: "one" })).toEqual([
    "Move R1 | Chat “Route” · at work | undefined undefined",
  ]);
});

test("a shown version is called by its own name, and knows what it started from", () => {
  // Prints where each version starts and ends, since a wrong start would show another change's
  // work in the comparison.
  const shown = (chat: ThreadState) =>
    historyVersions(project(), [chat]).map(({ name, before, commit }) => `${name}: ${before} to ${commit}`);
  // The whole reply comes before its steps. Each step starts where the one before it ended, so c0
  // to c1 and c1 to c2 add up to the reply's c0 to c2.
  const reply = ["Move R1: c0 to c2", "Step 1 · Running DRC: c0 to c1", "Step 2 · End of reply: c1 to c2"];
  expect(shown(CHAT)).toEqual([...reply, "Move R1 · Applied · 1 file: c2 to c3"]);
  // Nor has a reply at work ended, or one whose agent doesn't announce its calls with each of them.
  const changed = "Step 2 · Changed a.kicad_pcb: c1 to c2";
  expect(shown({ ...CHAT, items: CHAT.items.slice(0, 2), runningTurn: "one" })).toEqual([
    ...reply.slice(0, 2),
    changed,
  ]);
  // Step c1 has lost its toolId and is named by its file. Step c2 has none either, but it is the
  // last of a turn that ended, so it keeps “End of reply”.
  const unannounced = { ...CHAT, steps: [CHAT.steps[0]!, step("c1"), step("c2")] };
  expect(shown(unannounced).slice(1, 3)).toEqual(["Step 1 · Changed a.kicad_pcb: c0 to c1", reply[2]]);
});

test("a card's View tells which work it shows, and shows nothing else in its place", () => {
  // An edit made in the draft belongs to the turn staged, any other to turn one. The work is
  // looked up through that turnId.
  const edit = (id: string, inDraft = false) =>
    ({ kind: "pcb-step", id, turnId: inDraft ? "staged" : "one", inDraft, ops: [], at: 2 }) as unknown as ThreadItem;
  const call = (id: string) =>
    ({ kind: "tool", id, name: "mcp__vesk__pcb_edit", input: {}, state: "ok", at: 2 }) as const;
  const end = { kind: "turn-end", turnId: "staged", status: "completed", at: 4 } as const;
  const closed = CHAT.items.at(-1) as ThreadItemOf<"draft">;
  const draft = { base: "d0", head: "d1", files, summary: [], note: null, at: 9 };
  const staged = { changes: 1, board: true, drc: null, open: null, stale: false, unstaged: null };
  // Here c2 belongs to the call other, unlike in CHAT, so that each of the two calls has a step of
  // its own.
  const chat = (items: ThreadItem[], more: Partial<ThreadState> = {}): ThreadState => ({
    ...CHAT,
    items,
    steps: [step("c0"), step("c1", "call"), step("c2", "other")],
    designTurns: { staged },
    ...more,
  });
  // Takes the item at a position and asks as its card would: a board edit for its own work, a
  // turn's end for the work of the whole reply. The id is printed just for a version, as the other
  // kinds of view have none to check.
  const shown = (thread: ThreadState, at: number) => {
    const item = thread.items[at]!;
    const work =
      item.kind === "pcb-step" ? boardEditWork(thread, item) : replyWork(thread, (item as typeof end).turnId);
    return `${work.title}: ${work.shows === "version" ? work.id : work.shows}`;
  };
  const before = "Compare with the design before";

  // Two edits and two calls can be paired in order, so the second edit goes with the call other
  // and its step c2.
  const two = [call("call"), edit("1"), call("other"), edit("2")];
  expect(shown(chat(two), 3)).toBe(`${before} this step: step-c2`);
  // One of the edits was not recorded: nobody knows which.
  expect(shown(chat([...two, edit("3")]), 3)).toBe(`${before} this reply: turn-t-one`);

  // The edit's card and the reply's card must agree, hence both positions are asked in each case
  // below.
  const work = [edit("1", true), end];
  const both = (thread: ThreadState) => [shown(thread, 0), shown(thread, 1)];
  const twice = (text: string) => [text, text];
  // While the changes wait in the draft, the view is the draft itself.
  expect(both(chat(work, { draft }))).toEqual(twice("Show all staged changes: staged"));
  // What the chat has staged since is another matter.
  const approved = chat([...work, closed], { draft, designTurns: { staged: { ...staged, wasStaged: true } } });
  expect(both(approved)).toEqual(twice(`${before} the staged changes were applied: approved-t-5`));
  // The version begins at c2, where the approval began, and not at d0, the base of the newer
  // draft.
  expect(historyVersions(project(), [approved]).find(({ id }) => id === "approved-t-5")?.before).toBe("c2");
  // Discarded work is in no version, so what remains to show is the present board.
  const discarded = chat([...work, { ...closed, outcome: "discarded" }], { draft, designTurns: {} });
  expect(both(discarded)).toEqual(twice("Show the board as it is now: now"));

  // The board was added by this step. There is no earlier board to compare with, so the title
  // speaks of the design after the reply.
  const made = { ...step("c1"), files: [{ path: "a.kicad_pcb", status: "A" as const }] };
  const first = chat([{ ...end, turnId: "one" }], { steps: [made] });
  expect(shown(first, 0)).toBe("Show the design after this reply: turn-t-one");
});

test("an undone reply offers Redo, and Undo again once it is redone", () => {
  // Redo goes to b6, the files as they were just before the Undo, and not to c2. Edits made
  // between the reply and its Undo come back too.
  const undo = restore(6, { to: "c0", undid: "c2", undo: true, threadId: "t" });
  expect(rows(project({ restores: [undo] }))).toEqual([
    "Undone · 1 file | Move R1 · Chat “Route” | Redo b6",
    expect.anything(),
    "Move R1 | Chat “Route” | Redo b6",
  ]);
  // With neither undid nor undo this is a plain return to c0, so it is called Restored, is named
  // after what came next, and has its own Undo.
  const older = restore(6, { to: "c0", threadId: "t" });
  // The note on R1 belongs to the restore through a6, the version that it made.
  const apart = [{ after: "a6", parts: [{ ref: "R1", how: ["only on the board"] }] }];
  expect(rows(project({ restores: [undo], apart }))[0]).toBe(
    "Undone · 1 file | Move R1 · Chat “Route” · R1: board and schematic still differ | Redo b6",
  );
  expect(rows(project({ restores: [older] }))[0]).toBe("Restored · 1 file | Before “Move R1” · Chat “Route” | Undo b6");
  expect(rows(project({ restores: [{ ...older, threadId: null }] }))[0]).toContain("| Before “Move R1” |");
  // A version that nothing went on from, its Undo, the Redo of that, and all that came after it brought back.
  const toStep = restore(6, { to: "c1" });
  // Each one takes back the one before: undoIt goes to b6 and undoes a6, redoIt goes to b7 and
  // undoes a7. Without its undo flag the same return is told as bringing back what came after the
  // step.
  const undoIt = restore(7, { to: "b6", undid: "a6", undo: true });
  const redoIt = restore(8, { to: "b7", undid: "a7" });
  const backFrom = { ...undoIt, undo: false };
  const told = [[toStep], [toStep, undoIt], [toStep, undoIt, redoIt], [toStep, backFrom]].map(
    (restores) => rows(project({ restores }))[0]!.split(/ \| | · Changed/)[1],
  );
  const change = "“Step 1 · Running DRC”";
  expect(told).toEqual([`After ${change}`, `Restore to after ${change}`, `After ${change}`, `All after ${change}`]);
  // The restore goes to o1, which is where the save ended, so it is told as after that save.
  const outside = [{ before: "c2", after: "o1", files: ["a.kicad_pcb"], at: 5 }];
  expect(rows(project({ outside, restores: [restore(6, { to: "o1" })] }))[0]).toContain(
    `| After “Changed outside Gavro Vesk, ${shortDate(5)}” |`,
  );
  // This takes back the restore to c0, but is no Undo by its flag. It is told as bringing back
  // what had come since the request.
  const allBack = restore(7, { to: "b6", undid: "a6", threadId: "t" });
  expect(rows(project({ restores: [older, allBack] }))[0]).toBe("Restored · 1 file | All since “Move R1” | Undo b7");
  // The Undo's result was not recorded, so the reply can't tell whether it still stands, and
  // offers neither Undo nor Redo.
  expect(rows(project({ restores: [{ ...undo, after: null }] })).at(-1)).toBe(
    "Move R1 | Chat “Route” | undefined undefined",
  );
  const unrecorded = restore(6, { after: null, undo: true });
  expect(rows(project({ restores: [unrecorded] }))[0]).toBe("Undone · 1 file |  | Undo b6");
  // After the Redo the reply offers its first Undo to c0 again. The row of the Undo goes silent,
  // because its Redo has been used.
  const redo = restore(7, { to: "b6", undid: "a6" });
  expect(rows(project({ restores: [undo, redo] }))).toEqual([
    "Restored · 1 file | Move R1 · Chat “Route” | Undo b7",
    "Undone · 1 file | Move R1 · Chat “Route” | undefined undefined",
    expect.anything(),
    "Move R1 | Chat “Route” | Undo c0",
  ]);
  // A second Undo turns this round once more: the reply now goes to b8, the newest Undo's before,
  // while the row of the first Undo offers b6 again.
  const again = restore(8, { to: "c0", undid: "c2", undo: true });
  expect(rows(project({ restores: [undo, redo, again] }))).toEqual([
    "Undone · 1 file |  | Redo b8",
    "Restored · 1 file | Move R1 · Chat “Route” | undefined undefined",
    "Undone · 1 file | Move R1 · Chat “Route” | Redo b6",
    expect.anything(),
    "Move R1 | Chat “Route” | Redo b8",
  ]);
});

test("an Undo that was redone offers no Redo after an older version was restored, which has its own Undo", () => {
  const undo = restore(6, { to: "c0", undid: "c2", undo: true, threadId: "t" });
  const redo = restore(7, { to: "b6", undid: "a6", threadId: "t" });
  // A toAt of -1000 is earlier than anything in the chat, so both the reply and the approval are
  // gone after this restore.
  const older = restore(8, { to: "v", toAt: -1000 });
  const ways = (...restores: RestoreRecord[]) =>
    rows(project({ restores })).map((row) => row.split(" | ").at(-1)!.replace("undefined undefined", "-"));
  // The last column from the newest row down: the old version, the Redo, the Undo, the approval,
  // the reply. Going back to b8 brings back more than one change, hence “Redo all”.
  expect(ways(undo, redo, older)).toEqual(["Undo b8", "-", "-", "Redo all b8", "Redo all b8"]);
  // Here the reply was already undone on its own before the old version came, so it keeps its own
  // Redo to b6. The approval went with the old version.
  expect(ways(undo, older)).toEqual(["Undo b8", "Redo b6", "Redo all b8", "Redo b6"]);
  const back = restore(9, { to: "b8", undid: "a8", undo: true });
  // Once the old version is itself undone, the offers are those from before it: the Redo has its
  // Undo to b7, the approval c2 and the reply c0.
  expect(ways(undo, redo, older, back)).toEqual(["Redo b9", "-", "Undo b7", "-", "Undo c2", "Undo c0"]);
});

test("a change that was taken back by hand offers nothing once that was found, until what came after it is undone", () => {
  const made = { before: "o0", after: "o1", files: ["a.kicad_sch"], at: 50_000, tree: "t" };
  // No files, and the same tree before and after: the restore ran and found nothing to do. That is
  // how a change taken back by hand is noticed.
  const idle = { files: [], beforeTree: "t", afterTree: "t" };
  const undo = restore(100_000, { to: "o0", undid: "o1", undidAt: 50_000, undo: true, ...idle });
  const redo = restore(102_000, { to: undo.before!, undid: undo.after!, undidAt: 100_000, ...idle });
  // Undoes some other change, made at undidAt. Whether that was before or after 50_000, the time
  // of the change in question, decides what it means below.
  const other = (at: number, undidAt: number) => restore(at, { to: `p${at}`, undid: `q${at}`, undidAt, undo: true });
  const offered = (...restores: RestoreRecord[]) => {
    // The project has the files that the last restore left. Where that restore has no tree, the
    // word changed matches no other tree here.
    const tree = restores.at(-1)?.afterTree ?? "changed";
    const entries = projectHistoryEntries(project({ outside: [made], restores, tree }), {});
    return entries.find(({ id }) => id === "outside-50000")?.act?.label;
  };
  expect(offered()).toBe("Undo");
  expect(offered(undo)).toBeUndefined();
  // The change undone here is from 10_000, older than the one in question, so the finding stands.
  expect(offered(undo, other(101_000, 10_000))).toBeUndefined();
  // The change from 60_000 came later and may have been what hid this one. With it out of the way,
  // a Redo can have an effect again.
  expect(offered(undo, other(101_000, 60_000))).toBe("Redo");
  // The Redo found nothing to do either, which silences the row until another later change is
  // undone.
  expect(offered(undo, other(101_000, 60_000), redo)).toBeUndefined();
  expect(offered(undo, other(101_000, 60_000), redo, other(103_000, 60_000))).toBe("Redo");
});

test("an undone reply tells what of its work is still there", () => {
  const write = (file_path: string) =>
    ({ kind: "tool", id: file_path, name: "Write", input: { file_path }, state: "ok", at: 2 }) as const;
  const told = (files: string[], more: Partial<ThreadState> = {}) => {
    // The writes go between the call and the end of turn one, so that they count as work of that
    // reply.
    const items = [...CHAT.items.slice(0, 2), ...files.map(write), ...CHAT.items.slice(2)];
    // The project's root is /p. A write to /tmp is outside it and is not mentioned, and the board
    // is covered by the Undo. /p/notes.md and ./notes.md are one file, so one stays; from two
    // files on they are counted and not named.
    return undoneText({}, besideDesign(project(), { ...CHAT, items, ...more }, "one"));
  };
  // This turn changed the layout's own record, which the files' Undo doesn't cover. While undone
  // is false the text claims the design alone.
  const layoutTurns = { one: { items: {}, undone: false, accepted: false } };
  expect([
    told(["/p/a.kicad_pcb", "/tmp/notes.md"]),
    told([], { layoutTurns }),
    told([], { layoutTurns: { one: { ...layoutTurns.one, undone: true } } }),
    told(["/p/notes.md", "./notes.md"]),
    told(["notes.md", "doc/bom.csv"]),
  ]).toEqual([
    "Reverted",
    "Design reverted",
    "Reverted",
    "Design reverted, notes.md stays",
    "Design reverted, 2 other files stay",
  ]);
});

test("a reply's card claims what its own Undo takes back, and tells the staged rest apart", () => {
  const counts = (changes: number) => ({ changes, board: true, drc: null, open: null, stale: false });
  // Of 3 changes, 2 unstaged leave 1 staged, and 1 approved leaves 2 of its own. With unstaged
  // null everything was staged, so the reply's own Undo would take back nothing. Without that
  // field nothing was staged.
  expect([
    changesOf({ ...counts(3), unstaged: counts(2) }),
    changesOf({ ...counts(3), wasStaged: true, approved: 1 }),
    changesOf({ ...counts(3), unstaged: null }),
    changesOf(counts(3)),
  ]).toEqual([
    { own: 2, staged: 1 },
    { own: 2, staged: 1 },
    { own: 0, staged: 3 },
    { own: 3, staged: 0 },
  ]);

  // What a stopped turn did, and all that waits: an earlier turn may have staged some of it.
  const summed = (last: DesignTurnCounts | null, undone: "wholly" | null = null) =>
    changesBy(
      { ...CHAT, designTurns: { one: { ...counts(2), unstaged: null }, ...(last && { last }) } },
      { turnId: "last", undone, steps: 4 },
    );
  expect([
    summed({ ...counts(3), unstaged: counts(2) }),
    summed({ ...counts(3), wasStaged: true, approved: 1 }),
    summed({ ...counts(3), wasStaged: true, approved: 1 }, "wholly"),
    summed(null),
  ]).toEqual([
    { made: 2, staged: 3 },
    { made: 3, staged: 2 },
    { made: 2, staged: 2 },
    { made: 4, staged: 2 },
  ]);

  // Of the faults that it had added, others have mended some or all meanwhile.
  expect(
    [
      addedFaults([5, 7]),
      addedFaults([0, 5], 3),
      addedFaults([0, 1], -4),
      addedFaults([1, 0], -3),
      addedFaults([5, 1], 0),
    ].join(),
  ).toBe("2,2,1,0,-4");

  // A later reply's faults are not the earlier one's.
  const kept = (idle: [number, number]) => {
    // Turn one went from 0 to 5 DRC faults, and idle is the reply after it.
    const designTurns = { one: { ...counts(1), drc: [0, 5] as const }, idle: { ...counts(1), drc: idle } };
    return keptFaults({ ...CHAT, designTurns }, "one", "drc");
  };
  // Those faults are still there if the next reply began at 5 and ended no lower. A start at 0
  // shows that they had gone before it, and an end at 4 that some were mended.
  expect([kept([5, 6]), kept([0, 5]), kept([5, 4])]).toEqual([true, false, false]);

  // What waited for KiCad went in with the next reply's.
  const approval = CHAT.items.at(-1) as ThreadItemOf<"draft">;
  // Equal to the first approval in content but a separate object, so the two can be told apart by
  // identity alone.
  const later = { ...approval };
  // Both turns have an approved change and ended before the first approval. It takes both, and the
  // second one has none left.
  const designTurns = { one: { ...counts(3), approved: 1 }, idle: { ...counts(1), approved: 1 } };
  const chat = { ...CHAT, items: [...CHAT.items, later], designTurns };
  expect([approvedTurns(chat, approval), approvedTurns(chat, later)]).toEqual([["one", "idle"], []]);
  const asked = { kind: "message", id: "n", role: "user", text: "Add an LED", at: 3 } as const;
  // Position 3 is between the two ends, so the new request belongs to turn idle, and the
  // approval's row names both requests.
  const items = CHAT.items.toSpliced(3, 0, asked);
  expect(rows(project(), { ...CHAT, items, designTurns })[0]).toBe(
    "Applied · 1 file | Move R1 · Add an LED · Chat “Route” | Undo c2",
  );
});

test("a reply in which others changed the design offers the version before it", () => {
  // Marks step c1 as touched by somebody else as well. The step's own list has a.kicad_pcb alone,
  // so naming that path leaves the agent nothing, while b.kicad_sch leaves it its whole change.
  const others = (path: string, more = {}) => ({ ...CHAT.steps[1]!, others: [{ path, by: null, ...more }] });
  const row = (step: (typeof CHAT.steps)[number]) => {
    const turns = { one: { base: "c0", steps: [step.commit] } };
    const [made] = projectHistoryEntries(project(), {
      t: { ...CHAT, steps: [step], turns, items: CHAT.items.slice(0, 3) },
    });
    return `${made?.title} | ${made?.source} | ${made?.act?.label}`;
  };
  // With too, both the agent and somebody else changed the same file. The row stays the chat's,
  // but its way back would take the other's work too, so it is called Restore and not Undo.
  expect([
    row(others("b.kicad_sch")),
    row(others("a.kicad_pcb")),
    row(others("a.kicad_pcb", { too: true, unsure: true })),
  ]).toEqual([
    "Move R1 | Chat “Route” | Undo",
    "Changed outside Gavro Vesk | While an agent worked | Restore",
    "Move R1 | Chat “Route” | Restore",
  ]);

  // What the person saved after the chat's last change is newer than that.
  const followed = [
    { ...CHAT.steps[1]!, at: 5 },
    { ...others("a.kicad_pcb"), commit: "c2", at: 9 },
  ];
  const [reply] = projectHistoryEntries(project(), { t: { ...CHAT, steps: followed, items: CHAT.items.slice(0, 3) } });
  // The row stands at 5, the agent's own last change, while the version that it opens includes the
  // save at 9.
  expect([reply!.at, reply!.version!.at]).toEqual([5, 9]);

  // Two chats at work have both recorded one save.
  const idle = { ...CHAT, steps: [others("a.kicad_pcb")], turns: { one: { base: "c0", steps: ["c1"] } } };
  const items = CHAT.items.slice(0, 3);
  // The two chats have the same commit in their steps, and that makes it one row.
  expect(projectHistoryEntries(project(), { t: { ...idle, items }, u: { ...idle, id: "u", items } })).toHaveLength(1);
  // What the person saved has a row with its own Undo.
  const outside = [{ before: "s0", after: "s1", files: ["a.kicad_pcb"], at: 1, tree: idle.steps[0]!.tree }];
  // The save and the step are matched by their tree, c1-tree, although their commits differ.
  expect(rows(project({ outside }), { ...idle, items })).toEqual(["Changed outside Gavro Vesk | 1 file | Undo s0"]);
  const restores = [restore(9, { to: "c0" })];
  expect(rows(project({ restores }), { ...idle, items })[0]).toContain("| Before “Changed outside Gavro Vesk” |");
  // What another chat did has its own row, for as long as that chat is there.
  const watched = { ...idle, items, steps: [others("a.kicad_pcb", { by: "u" })] };
  // The step names chat u as its author. Without u in the list the watching chat has to tell the
  // change, and with u it must not, or it would be told twice.
  const told = (more: Record<string, ThreadState>) => projectHistoryEntries(project(), { t: watched, ...more }).length;
  const other = { u: { ...CHAT, id: "u", items: [] } };
  expect([told({}), told(other)]).toEqual([1, 0]);
  const both = [idle.steps[0]!, { ...watched.steps[0]!, commit: "c2", tree: "later" }];
  const chat = { ...idle, items, steps: both, turns: { one: { base: "c0", steps: ["c1", "c2"] } } };
  // Step c1 is covered by the outside save with the same tree, and c2 by chat u. One row is left,
  // that of the save.
  expect(projectHistoryEntries(project({ outside }), { t: chat, ...other })).toHaveLength(1);
  // This save has another tree than the step, so file and time have to show whether they are the
  // same change.
  const justNow = outside.map((save) => ({ ...save, at: 5, tree: "saved" }));
  const mixed = {
    ...idle.steps[0]!,
    at: 4,
    others: [
      { path: "a.kicad_pcb", by: null },
      { path: "a.kicad_pcb", by: "u" },
    ],
  };
  const together = { t: { ...idle, items, steps: [mixed] }, ...other };
  // A save of that file before the chat was asked is another one.
  const before = justNow.map((save) => ({ ...save, at: 0.5 }));
  const count = (outside: typeof justNow) => projectHistoryEntries(project({ outside }), together).length;
  // A save at 5 covers the step, which leaves one row; with no save listed the step makes that row
  // itself. At 0.5 the save is older than the request at 1, so both are told.
  expect([justNow, [], before].map(count)).toEqual([1, 1, 2]);

  const saved = { ...CHAT, steps: [CHAT.steps[0]!, others("a.kicad_pcb", { toolId: null }), CHAT.steps[2]!] };
  const steps = [{ ...saved.steps[1]!, toolId: null }, saved.steps[2]!];
  const [made] = projectHistoryEntries(project(), { t: { ...saved, steps, items: CHAT.items.slice(0, 3) } });
  // The step made by others has no number, and the agent's own steps are counted without it.
  expect(made?.steps?.map(({ title }) => title)).toEqual(["Changed outside Gavro Vesk", "1 · End of reply"]);
  // A save while a call ran that changed nothing itself is not the call's, and its row keeps the time of the first
  // save.
  const during = [others("a.kicad_pcb"), { ...others("a.kicad_pcb"), commit: "c2", at: 9 }];
  // Here both steps belong to the call, so they do get numbers. The 3 is the time at which the
  // turn ended, as the first save carries none, and the 9 of the second is not used.
  const [found] = projectHistoryEntries(project(), { t: { ...saved, steps: during, items: CHAT.items.slice(0, 3) } });
  expect([found?.at, ...found!.steps!.map(({ title }) => title)]).toEqual([
    3,
    "1 · Changed outside Gavro Vesk",
    "2 · Changed outside Gavro Vesk",
  ]);
  // One of the two steps is somebody else's, so the agent's work comes to 1.
  expect(resumeState({ ...saved, steps, items: CHAT.items.slice(0, 3) })?.steps).toBe(1);
  // The change made meanwhile is kept apart from the reply's own, with the tree that the reply
  // ended on. Its from is null, as the step has no parent.
  expect(made?.version?.meanwhile).toEqual({
    title: "Changed outside Gavro Vesk",
    tree: steps[1]!.tree,
    changes: [{ path: "a.kicad_pcb", from: null, to: "c1" }],
  });
});

test("an edit counts as reverted once all of it is out of the design, by whatever took it out", () => {
  // Has a before, so it was made straight in the files, as part of turn one. The staged one below
  // has none and came into the design with the approval.
  const swap = { kind: "swap", swap: {}, files: [], inDraft: false, before: "c0", at: 2 } as unknown as SwapItem;
  const staged = { ...swap, inDraft: true, before: undefined, closed: "approved" } as unknown as SwapItem;
  const steps = [{ ...step("c1"), parent: "c0" }, step("c2")];
  // The direct swap stands before the end of turn one, and the staged one before the approval that
  // closed it. These positions say which version brought each of them in.
  const items = [...CHAT.items.slice(0, 2), swap, ...CHAT.items.slice(2, 4), staged, CHAT.items[4]!];
  const turns = { one: { base: "c0", baseTree: "c0-tree", steps: ["c1", "c2"] } };
  const chat = { ...CHAT, steps, items, turns };
  const undone = (restores: RestoreRecord[], thread: ThreadState = chat) =>
    [swap, staged].map((item) => editUndone(project({ restores }), thread, item, thread.steps[0]));
  // The same two changes as saves: c0 to c1 within the reply, c2 to c3 as the approval. They must
  // give the same answers as the two swaps.
  const unsaved = (...restores: RestoreRecord[]) =>
    [
      { before: "c0", after: "c1", at: 2 },
      { before: "c2", after: "c3", at: 5 },
    ].map((made) => saveUndone(project({ restores }), chat, { symbol: "", footprint: "", inDraft: false, made }));
  // One takes back the reply, c2 to c0, the other the approval, c3 to c2. Each must revert its own
  // edit and leave the other.
  const [reply, approval] = [restore(6, { to: "c0", undid: "c2", undo: true }), restore(6, { to: "c2", undid: "c3" })];
  expect([undone([]), unsaved()]).toEqual([
    [false, false],
    [false, false],
  ]);
  expect([undone([reply]), unsaved(reply)]).toEqual([
    [true, false],
    [true, false],
  ]);
  expect([undone([approval]), unsaved(approval)]).toEqual([
    [false, true],
    [false, true],
  ]);
  // The agent went back itself.
  expect(undone([], { ...chat, steps: [steps[0]!, { ...steps[1]!, tree: "c0-tree" }] })).toEqual([true, false]);
});

test("copper that a replacement left open counts as routed once a reply that stands left nothing to route", () => {
  const swap = { kind: "swap", swap: {}, files: [], inDraft: false, before: "c0", at: 2 } as unknown as SwapItem;
  const counts = { changes: 2, board: true, drc: null, stale: false };
  const routed = (open: [number, number], more = {}, item = swap, restores: RestoreRecord[] = []) => {
    // Position 2 is before the end of turn one, so the counts of that turn were taken after the
    // replacement.
    const items = CHAT.items.toSpliced(2, 0, item);
    const designTurns = { one: { ...counts, open, ...more } };
    return routedSince(project({ restores }), { ...CHAT, items, designTurns }, item);
  };
  // The second number is what was left open at the end: 0 is routed, 3 is not. Stale counts prove
  // nothing, even at 0.
  expect([routed([0, 0]), routed([0, 3]), routed([0, 0], { stale: true })]).toEqual([true, false, false]);
  // The reply that did the routing was undone, so its count no longer speaks for the design.
  expect(routed([0, 0], {}, swap, [restore(6, { to: "c0", undid: "c2", undo: true })])).toBe(false);
  const staged = { ...swap, inDraft: true };
  // With unstaged null the routing was done in the draft. It says nothing of a swap made in the
  // files, but does of one in the same draft.
  expect([swap, staged].map((item) => routed([0, 0], { unstaged: null }, item))).toEqual([false, true]);
});

test("a turn that goes on with a request is resumed with that request", () => {
  const goingOn = [
    { text: "Approval failed: …", label: "Redo" },
    { text: "Resume the work that stopped, without U2." },
  ];
  // Both messages come from the person's side but only carry on earlier work. The search for a
  // request has to pass over them, back to “Move R1”.
  const items = goingOn.map((said, i) => ({ kind: "message", id: `${i}`, role: "user", at: 5, ...said }) as const);
  const end = { kind: "turn-end", turnId: "two", status: "interrupted", at: 6 } as const;
  expect(resumeState({ ...CHAT, items: [...CHAT.items, ...items, end] })?.request).toBe("Move R1");
  // Turn two gets a step of its own, c2 to c3. Its row bears the old request with “resumed” and
  // undoes just this part, to c2.
  const more = { steps: [...CHAT.steps, step("c3")], turns: { ...CHAT.turns, two: { base: "c2", steps: ["c3"] } } };
  expect(rows(project(), { ...CHAT, ...more, items: [...CHAT.items, ...items, end] })[0]).toBe(
    "Move R1 | Chat “Route” · resumed | Undo c2",
  );

  // An earlier request's tasks are taken up again after an answer, and not in place of a new request that was stopped.
  const todos = { items: [{ id: "1", text: "Place", status: "in_progress" as const }], turnId: "one", at: 3 };
  const asked = { kind: "message", id: "n", role: "user", text: "No: take D9 off", at: 5 } as const;
  // Turn one left a task open, then came another request. If its turn completed, the open task is
  // what remains to resume; if it was interrupted, that newer request goes first and the old task
  // is not counted.
  const resumed = (status: "completed" | "interrupted") => {
    const state = resumeState({ ...CHAT, todos, items: [...CHAT.items, asked, { ...end, status }] });
    return [state?.request, state?.open.length];
  };
  expect([resumed("completed"), resumed("interrupted")]).toEqual([
    ["Move R1", 1],
    ["No: take D9 off", 0],
  ]);
});

test("a change that is undone in part offers to undo the rest, until that is done or nothing was left", () => {
  // The items are what the Undo left out, here R1, so part of the reply is still in the design.
  const part = restore(6, { to: "c0", undid: "c2", undo: true, items: ["R1"] });
  const offered = (...restores: RestoreRecord[]) => {
    const { act, rest } = projectHistoryEntries(project({ restores }), { t: CHAT }).at(-1)!;
    return [act?.label, act?.on === "design" && act.commit, rest?.commit, rest?.after];
  };
  // Both ways are offered: Redo to b6 for what was undone, and the rest from c2 back to c0.
  expect(offered(part)).toEqual(["Redo", "b6", "c0", "c2"]);
  const rest = restore(7, { to: "c0", undid: "c2", undo: true });
  expect(offered(part, rest)).toEqual(["Redo", "b7", undefined, undefined]);
  const nothing = { ...rest, files: [], beforeTree: "x", afterTree: "x" };
  // The second try changed no file, so the Redo still goes to b6 and not b7. The rest is not
  // offered again, as it would find nothing again.
  expect(offered(part, nothing)).toEqual(["Redo", "b6", undefined, undefined]);
  // An Undo that did nothing at all leaves neither a Redo nor a rest. The false comes from the
  // check on act, which is undefined.
  expect(offered(nothing)).toEqual([undefined, false, undefined, undefined]);
  // Its own row says what stayed, as the answer to the click did.
  const left = { ...part, items: ["R1", "R2"], kept: ["amp.kicad_pcb"] };
  expect(rows(project({ restores: [left] }))[0]).toBe(
    "Partly undone · 1 file | R1, R2 left out: other changes there · amp.kicad_pcb left out: other changes there | Redo b6",
  );
  // The list cuts that off.
  const many = { ...part, items: ["R10", "R2", "R3", "R4", "R5", "R6"], followed: ["C1"] };
  expect(projectHistoryEntries(project({ restores: [many] }), {})[0]!.tip).toBe(
    "R2, R3, R4, R5, R6, R10 left out: other changes there\nC1 left on the board as in the schematic",
  );
});

test("what was applied and undone since offers Redo", () => {
  const applies = [{ label: "tune", before: "c4", after: "c5", files: [], at: 7 }];
  // The Undo is tied to the apply by its undid, c5. Both rows then offer the same Redo to b8.
  const restores = [restore(8, { to: "c4", undid: "c5", undo: true })];
  expect(rows(project({ applies, restores })).slice(0, 2)).toEqual([
    "Undone · 1 file | Tune applied | Redo b8",
    "Tune applied | Person | Redo b8",
  ]);
  // Taking back a8 makes this the Redo of that Undo, so it is named after the apply and has an
  // Undo to b9.
  const redo = restore(9, { to: "b8", undid: "a8" });
  expect(rows(project({ applies, restores: [...restores, redo] }))[0]).toBe(
    "Restored · 1 file | Tune applied | Undo b9",
  );
});

test("what was saved in KiCad while no agent worked has a row of its own, and can be looked at", () => {
  const outside = [{ before: "c4", after: "c5", files: ["a.kicad_pcb", "a.kicad_sch", "b.kicad_sch"], at: 7 }];
  const restores = [restore(8, { to: "c4", undid: "c5", undo: true })];
  expect(rows(project({ outside }))[0]).toBe("Changed outside Gavro Vesk | 3 files | Undo c4");
  // The Undo ended at c4, the very version that the save started from. The save's tookBack names
  // it by that commit.
  const earlier = [restore(6, { to: "c3", undid: "c4", undo: true, after: "c4" })];
  expect(rows(project({ outside: [{ ...outside[0]!, tookBack: ["c4"] }], restores: earlier }))[0]).toBe(
    "Changed outside Gavro Vesk | 3 files · Took back some of your Undo | Undo c4",
  );
  // With tookAll as well, nothing of the Undo is left, so the words “some of” go.
  const all = { tookBack: ["c4"], tookAll: ["c4"] };
  expect(rows(project({ outside: [{ ...outside[0]!, ...all }], restores: earlier }))[0]).toBe(
    "Changed outside Gavro Vesk | 3 files · Took back your Undo | Undo c4",
  );
  // A step of its reply, or its staged changes.
  for (const version of ["c2", "c3"])
    expect(rows(project({ outside: [{ ...outside[0]!, tookBack: [version] }] }))[0]).toBe(
      "Changed outside Gavro Vesk | 3 files · Took back a change by Chat “Route” | Undo c4",
    );
  // The reply says so, too, until that save is undone.
  const over = [{ ...outside[0]!, tookBack: ["c2"] }];
  // The save is found when the last version asked for, c2, is in its tookBack. The c1 alone
  // doesn't match.
  expect(savedOver(project({ outside: over }), ["c1", "c2"])).toEqual({ save: over[0], isAll: false });
  expect(savedOver(project({ outside: over }), ["c1"])).toBeUndefined();
  // These restores undo the save itself, from c5 to c4, so the reply's work is no longer covered
  // by it.
  expect(savedOver(project({ outside: over, restores }), ["c1", "c2"])).toBeUndefined();
  // Once it was undone and done again, only what took back that Redo counts.
  const redone = [restore(5, { to: "c1", undid: "c2", undo: true }), restore(6, { to: "b5", undid: "a5" })];
  // The Redo at 6 ended at a6, and that is where the reply's work now stands. A tookBack of c2
  // speaks of the work before it was undone.
  expect(savedOver(project({ outside: over, restores: redone }), ["c2"])).toBeUndefined();
  const later = { ...outside[0]!, tookBack: ["a6"], tookAll: ["a6"] };
  expect(savedOver(project({ outside: [later], restores: redone }), ["c2"])).toEqual({ save: later, isAll: true });
  expect(rows(project({ outside, restores })).slice(0, 2)).toEqual([
    `Undone · 1 file | Changed outside Gavro Vesk, ${shortDate(7)} | Redo b8`,
    "Changed outside Gavro Vesk | 3 files | Redo b8",
  ]);
  expect(rows(project({ outside: [{ ...outside[0]!, maybe: ["t"] }] }))[0]).toBe(
    "Changed outside Gavro Vesk | Maybe by Chat “Route” · 3 files | Undo c4",
  );
  // The same return to c4 as in restores, but without undid, so it is told as a plain restore to
  // before the save.
  const older = project({ outside, restores: [restore(8, { to: "c4" })] });
  expect(rows(older)[0]).toBe(`Restored · 1 file | Before “Changed outside Gavro Vesk, ${shortDate(7)}” | Undo b8`);
  // Now c4 is both the end of one save and the start of the next. The name goes by the save that
  // made it, hence After and the time 6.
  const twice = [{ before: "c3", after: "c4", files: [], at: 6 }, ...outside];
  expect(rows(project({ outside: twice, restores: older.restores }))[0]).toContain(
    `| After “Changed outside Gavro Vesk, ${shortDate(6)}” |`,
  );
  // A note has room for less, but only the time at the end tells these saves apart.
  const back = restore(9, { to: "b8", undid: "a8" });
  const both = project({ outside, restores: [...older.restores, back] });
  expect(restoredInShort(both, {}, back)).toBe(`All since “Changed outside Gavro Vesk, ${shortDate(7)}”`);
  // The save is a version of its own with a known start, so it can be compared with c4.
  expect(historyVersions(project({ outside }), [])).toMatchObject([{ commit: "c5", before: "c4" }]);
});

test("the changes outside that are no longer listed are told where the list of them ends", () => {
  // The saves form a chain: number i goes from ci to c(i+1), at time i + 2 because the project
  // itself was added at 1.
  const saves = Array.from({ length: 1002 }, (_, i): HubEvent => {
    const outside = { before: `c${i}`, files: ["a.kicad_pcb"] };
    return {
      seq: i + 2,
      at: i + 2,
      type: "DesignObserved",
      projectId: "p",
      tree: `t${i}`,
      commit: `c${i + 1}`,
      outside,
    };
  });
  const added: HubEvent = { seq: 1, at: 1, type: "ProjectAdded", projectId: "p", name: "Amp", root: "/amp" };
  // The events are folded as for a real project, since it is the fold that shortens the list of
  // saves.
  const { p } = foldAll([added, ...saves]).projects;
  const shown = rows(p!).filter((row) => row.includes("outside"));
  // Of 1002 saves the oldest two, from c0 and c1, are gone. That leaves 1000 rows, down to the one
  // that goes back to c2, and one more row that says the list ends there.
  expect([shown.length, ...shown.slice(-2)]).toEqual([
    1001,
    "Changed outside Gavro Vesk | 1 file | Undo c2",
    "Earlier changes outside Gavro Vesk | No longer listed | undefined undefined",
  ]);
});

test("a restore of a saved version, and its Undo, name that version", () => {
  const checkpoints = [{ id: "k", name: "v1", commit: "c9", at: 1 }];
  // The Undo goes to b8 and has no direct link to c9. It gets the name v1 through the restore that
  // it took back.
  const restores = [restore(8, { to: "c9" }), restore(9, { to: "b8", undid: "a8", undo: true })];
  expect(rows(project({ checkpoints, restores })).slice(0, 2)).toEqual([
    "Undone · 1 file | “v1” | Redo b9",
    "Restored · 1 file | “v1” | undefined undefined",
  ]);
});

test("a saved version can be restored unless the files are just so", () => {
  const checkpoints = [{ id: "k", name: "v1", commit: "c9", tree: "t9", at: 1 }];
  // The tree is compared, not the commit: t8 differs from the saved t9 and offers Restore, while
  // t9 itself leaves nothing to restore.
  const saved = (tree: string) => rows(project({ checkpoints, tree })).find((row) => row.startsWith("“v1”"));
  expect(saved("t8")).toMatch(/\| Restore c9$/);
  expect(saved("t9")).toMatch(/\| undefined undefined$/);
  // An approval's tree is told of the project alone.
  const approved = projectHistoryEntries(project({ tree: "t3", version: "c3" }), { t: CHAT }).flatMap(({ version }) =>
    version && isAsNow(project({ tree: "t3", version: "c3" }), version) ? version.id : [],
  );
  // The approval carries no tree, so it is recognised by its commit c3, the project's version. The
  // others have c1-tree and c2-tree, which are not t3.
  expect(approved).toEqual(["approved-t-5"]);
});

test("a change that KiCad's save took back is no longer told as done", () => {
  const paths = ["a.kicad_pcb"];
  // The record says which version KiCad saved over and which of its files were lost by that. The
  // after is the link: c3 is the approval, a6 the restore made at 6.
  const lost = (after: string) => ({ before: "x", after, open: [], lost: paths, gone: true as const });
  // One file was changed and that one is lost, so 0 of 1 remains. An Undo is still offered.
  expect(rows(project({ overKicad: [lost("c3")] }))[0]).toBe(
    "Applied · 0 of 1 file | Move R1 · Chat “Route” | Undo c2",
  );
  // With anew the lost file has been changed again since. Neither then nor after an Undo that
  // found nothing to do is there anything left to take back.
  const anew = { ...lost("c3"), anew: paths };
  const emptyUndo = restore(6, { to: "c2", undid: "c3", undo: true, files: [] });
  for (const over of [{ overKicad: [anew] }, { overKicad: [lost("c3")], restores: [emptyUndo] }])
    expect(rows(project(over))[0]).toBe("Applied · 0 of 1 file | Move R1 · Chat “Route” | undefined undefined");
  // Here KiCad took back the Undo and not the approval. The approval is in the design again and
  // can be undone to c2 once more.
  const undo = restore(6, { to: "c2", undid: "c3", undo: true, threadId: "t" });
  expect(rows(project({ restores: [undo], overKicad: [lost("a6")] })).slice(0, 2)).toEqual([
    "Undone · 0 of 1 file | Move R1 · Chat “Route” | undefined undefined",
    "Applied · 1 file | Move R1 · Chat “Route” | Undo c2",
  ]);

  // Of the change itself it had taken back another file before.
  const sheet = { before: "c2", after: "c3", open: [], lost: ["a.kicad_sch"] };
  const state = project({ restores: [undo], overKicad: [sheet, lost("a6")] });
  // The two losses are told apart by their after: c3 belongs to the change itself, a6 to the Undo
  // of it.
  const { over: own, outOver } = wayBack(state, { commit: "c2", after: "c3" }, null);
  expect([own?.lost, outOver?.lost]).toEqual([["a.kicad_sch"], paths]);
  // That stays so when an Undo leaves some of the rest.
  const some = { ...undo, items: ["R8"] };
  expect(rows(project({ restores: [some], overKicad: [{ ...sheet, lost: paths }] }))[1]).toMatch(
    /^Applied · 0 of 1 file/,
  );

  // An Undo that KiCad took back in one of its files is offered again until that is done, or there was nothing to do.
  const both = [...files, { path: "a.kicad_sch", status: "M" as const }];
  // The Undo covered two files and KiCad took back one of them, so the change is half in the
  // design.
  const half = { ...undo, files: both };
  const over = { before: "x", after: "a6", open: [], lost: paths };
  const again = restore(7, { to: "c2", undid: "c3", undo: true, threadId: "t" });
  const nothing = { ...again, files: [], beforeTree: "x", afterTree: "x" };
  // Gives the action of the approval's row, with a mark when it is partly undone. It returns false
  // if the action is not on the design.
  const way = (over: OverKicad, ...restores: RestoreRecord[]) => {
    const rows = projectHistoryEntries(project({ restores, overKicad: [over] }), { t: CHAT });
    const { act, partly } = rows.find(({ id }) => id.startsWith("approved-"))!;
    return act?.on === "design" && `${partly ? "partly undone | " : ""}${act.label} ${act.commit}`;
  };
  // The half-done Undo offers to finish. The second Undo finished it, so Redo goes to its b7; one
  // that changed nothing leaves the first one's b6.
  expect([way(over, half), way(over, half, again), way(over, half, nothing)]).toEqual([
    "partly undone | Undo c2",
    "Redo b7",
    "Redo b6",
  ]);
  // Somebody may have taken the rest out by hand.
  expect(way({ ...over, anew: paths }, half)).toBe("Redo b6");

  // Or a Redo of it, which a later Undo and Redo leave so; or what brought it back with an older version.
  const approval = { ...(CHAT.items.at(-1) as ThreadItemOf<"draft">), files: both };
  const items = [...CHAT.items.slice(0, -1), approval];
  // The approval has to list both files as well, or one lost file would make it 0 of 1 and not 1
  // of 2.
  const redo = restore(7, { to: "b6", undid: "a6", files: both });
  const later = [restore(8, { to: "c2", undid: "c3", undo: true }), restore(9, { to: "b8", undid: "a8" })];
  // It has no undid: the approval went out with an older version, and the Redo at 7 brought it
  // back.
  const older = restore(6, { toAt: -1000 });
  for (const restores of [
    [undo, redo],
    [undo, redo, ...later],
    [older, redo],
    [undo, restore(7, { to: "c3", toAt: 5, files: both })],
  ]) {
    // In each of these histories the version a7 brought the approval back, and KiCad then took
    // a.kicad_pcb out of it. The row and lackingFiles must agree on that file.
    const state = project({ restores, overKicad: [{ ...over, after: "a7" }] });
    const told = rows(state, { ...CHAT, items }).find((row) => row.startsWith("Applied"));
    expect([told, lackingFiles(state, approval)]).toEqual([
      "Applied · 1 of 2 files | Move R1 · Chat “Route” | Undo c2",
      paths,
    ]);
  }
});

test("after a restore to an older version a reply and an approval offer Redo, whatever was edited since", () => {
  // The present tree, edited, is neither the one before the restore nor the one after it. The
  // offers depend on times alone: toAt is before the reply and the approval, so both went out with
  // it.
  const older = restore(6, { toAt: -1000, beforeTree: "now", afterTree: "then" });
  expect(rows(project({ restores: [older], tree: "edited" }))).toEqual([
    "Restored · 1 file |  | Undo b6",
    "Applied · 1 file | Move R1 · Chat “Route” | Redo all b6",
    "Move R1 | Chat “Route” | Redo all b6",
  ]);
});

test("an older version that was put back twice can be undone twice", () => {
  // Another file than those of CHAT, so that nothing in the chat's rows plays into the two
  // restores.
  const library = [{ path: "a.kicad_sym", status: "M" as const }];
  const older = (at: number, to: string) => restore(at, { to, toAt: -1000, files: library });
  const offered = (...restores: RestoreRecord[]) =>
    rows(project({ restores, tree: "edited" })).map((row) => row.split(" | ").at(-1));
  // Both went to v0, so the second was a repeat after later edits, and each Undo still leads to
  // files of its own, b7 and b6.
  expect(offered(older(6, "v0"), older(7, "v0")).slice(0, 2)).toEqual(["Undo b7", "Undo b6"]);
  // The second went on to another version, v1, and its Undo comes first. The row below offers
  // nothing.
  expect(offered(older(6, "v0"), older(7, "v1")).slice(0, 2)).toEqual(["Undo b7", "undefined undefined"]);
});

test("a comparison starts from the chosen base, else the chat's start, else the newest version to go back to", () => {
  // The checkpoint and the first restore share the commit b1, and the restores at 2 and 3 share a
  // tree. Each pair is one version to compare with, so before-1 and before-2 are dropped.
  const state = project({
    checkpoints: [{ id: "k", name: "v1", commit: "b1", at: 50 }],
    restores: [restore(1, {}), restore(2, { beforeTree: "same" }), restore(3, { beforeTree: "same" }), restore(4, {})],
  });
  const draft = { base: "d0", head: "d1", files, summary: [], note: null, at: 99 };
  const staging = { ...CHAT, steps: [], draft };
  expect(compareVersions(state, staging).map(({ id }) => id)).toEqual([
    "k",
    "before-3",
    "before-4",
    "draftbase-t",
    "draft-t",
  ]);
  const base = (chosen: Parameters<typeof baseInEffect>[0], thread: ThreadState | null) => {
    // The c1 is what stands for the previous step. The chosen base is looked up in the list made
    // from these versions.
    const versions = compareVersions(state, thread);
    return baseInEffect(chosen, compareBases(versions, thread, "c1"), versions)?.commit;
  };
  // A base that is gone falls back to the chat's start, c0. The chat in staging has no steps and
  // so no start, which leaves the newest version: the checkpoint at 50, with commit b1.
  expect([base("previous", CHAT), base("cp:gone", CHAT), base("cp:before-3", CHAT), base("start", staging)]).toEqual([
    "c1",
    "c0",
    "b3",
    "b1",
  ]);
  expect(compareBases(compareVersions(project(), null), null, null)).toEqual([]);
  // No chat is open, and nothing but the last change is there to compare with.
  expect(baseInEffect("start", compareBases([], null, "c1"), [])?.commit).toBe("c1");
  // The two are a second apart, and their names must still differ, or one couldn't tell them apart
  // in the list.
  const twice = project({ restores: [restore(1000, {}), restore(2000, {})] });
  expect(new Set(compareVersions(twice, null).map(({ name }) => name)).size).toBe(2);
  const [reply] = historyVersions(state, [CHAT]);
  // The base is named after the shown version itself, and resolves to where the reply began even
  // with no other version to choose from.
  expect(baseInEffect(`before:${reply!.id}`, compareBases([], CHAT, null, reply), [])?.commit).toBe("c0");
  // What a row changed, not what its chat or anybody did since another version.
  expect(rowView({ base: "start" }, reply!)).toEqual({ checkpoint: reply!.id, base: `before:${reply!.id}` });
  // Closing the row also drops its own base, which would mean nothing without it.
  expect(rowView({ base: `before:${reply!.id}` }, null)).toEqual({ checkpoint: null, base: "start" });
  // A base that the person chose stays: the result has no base field, so just the shown version
  // changes.
  expect(rowView({ base: "cp:k" }, reply!)).toEqual({ checkpoint: reply!.id });
  // What a card's comparison was opened with is not the person's choice.
  expect(rowView({ base: "cp:k", linked: true }, null)).toEqual({ checkpoint: null, base: "start" });
});

test.each([
  [["a.kicad_sch"], undefined],
  [["b.kicad_sch"], "b.kicad_sch"],
  [["b.kicad_sch", "a.kicad_sch"], undefined],
  [["amp.kicad_pcb"], undefined],
])("a row that changed %s shows on the sheet at hand, or on one that it changed", (files, sheet) => {
  const row = { id: "r", name: "r", commit: "c", at: 1, files };
  // The sheet at hand is a.kicad_sch. It stays, with undefined, if the row changed it too or
  // changed no sheet, as with the board. Only a change to other sheets alone moves the view, here
  // to b.kicad_sch.
  expect(sheetOfRow(row, "a.kicad_sch", ["b.kicad_sch", "c.kicad_sch"])).toBe(sheet);
});

test("the previous step is the one before what is shown", () => {
  // Gives each step the one before it as its parent, which CHAT leaves null. The first has none.
  const steps = CHAT.steps.map((step, i) => ({ ...step, parent: CHAT.steps[i - 1]?.commit ?? null }));
  const chat = { ...CHAT, steps };
  const [reply, first, second] = historyVersions(project(), [chat]);
  const before = (shown?: typeof reply) => previousStep({ previous: "theirs" }, [chat], "sch", shown);
  // The whole reply goes by its last step, so its answer is c1 and not c0. With nothing shown, the
  // project's own previous is used.
  expect([first, second, reply, undefined].map(before)).toEqual(["c0", "c1", "c1", "theirs"]);
  // No step of the chat made c9, so there is no step before it to name.
  expect(before({ id: "k", name: "v1", commit: "c9", at: 1 })).toBeNull();

  // A reply that edited the schematic first, then the board twice.
  const ends = ["", "sch", "pcb", "pcb"];
  // The edits are e0 without files, e1 on the schematic, then e2 and e3 on the board, each with a
  // tree of its own.
  const edits = ends.map((end, i) => ({
    ...{ commit: `e${i}`, parent: i > 0 ? `e${i - 1}` : null, tree: `tree ${i}`, toolId: null },
    files: end ? [{ status: "M" as const, path: `amp.kicad_${end}` }] : [],
  }));
  // The tree is that of e3, which is how the present files are found among the steps.
  const now = { previous: "e2", tree: "tree 3" };
  const last = (kind: "sch" | "pcb", more = {}) => previousStep({ ...now, ...more }, [{ ...CHAT, steps: edits }], kind);
  // The last schematic change is e1, so the step before it is e0; for the board it is e3, hence
  // e2. With a tree that no step has, the project's previous is the fallback, whatever the kind.
  expect([last("sch"), last("pcb"), last("sch", { tree: "unknown" })]).toEqual(["e0", "e2", "e2"]);
  // The board's edits undone, the schematic's last change is still the same.
  const undone = { before: "u", beforeTree: "tree 3", after: "r", afterTree: "tree 1", files: edits[2]!.files };
  // The files are back at the tree of e1, and the restore touched the board alone. For the board
  // the last change is now the restore, which began at u.
  const after = { tree: "tree 1", restores: [undone as unknown as RestoreRecord] };
  expect([last("sch", after), last("pcb", after)]).toEqual(["e0", "u"]);
});

test("another sheet's new name is one change of the sheet above it", () => {
  // The three have the same from and to, so they come from one save: the sheet above, the old name
  // gone and the new name there.
  const renamed = ["top.kicad_sch", "old.kicad_sch", "new.kicad_sch"].map((path) => ({ path, from: "a", to: "b" }));
  const saved = { path: "top.kicad_sch", from: "c", to: "d" };
  const meanwhile = { title: "", tree: "", changes: [...renamed, saved] };
  // The rename is told once, through the entry of the sheet above. The later save of that sheet, c
  // to d, is a change of its own and stays.
  expect(changesTo("top.kicad_sch", meanwhile, ["new.kicad_sch"])).toEqual([renamed[0], saved]);
});
