/*
 * Checks the words shown for document changes, the project and chat state folded from events, and
 * where a turn's changes stand in the design. Wording and merging are tested by direct calls. The
 * other tests build event bodies from small factories, pass them through `after`, which numbers
 * and folds them after a fixed start, and look at the resulting project or chat. Since `at`
 * follows from an event's position, expected times such as 4 or 8 depend on the order of the
 * events. The last group also passes the folded project and chat to `turnPlace`, and compares its
 * answer for a table of event sequences.
 */
import { changeWords, layoutChangeWords, mergeChanges, simWords, turnPlace } from "@gavrovesk/protocol/documents";
import type { ChangeOp, DocChange, DocSource, EventBody, HubEvent } from "@gavrovesk/protocol/events";
import { foldAll } from "@gavrovesk/protocol/fold";
import type { TurnChange } from "@gavrovesk/protocol/state";
import { describe, expect, test } from "vitest";

const person = { kind: "person" } as const;
const chat = { threadId: "chat" };
const inProject = { projectId: "amp" };

/** Two chats of a project after these events; the first of them has `seq` 4, and `at` is `seq`. */
const after = (...bodies: EventBody[]) => {
  // These three take `seq` 1 to 3. Adding or removing one shifts each time expected below, such as
  // `updatedAt: 4` or the 8 in `version(8)`.
  const start: EventBody[] = [
    { type: "ProjectAdded", ...inProject, name: "Amplifier", root: "/amp" },
    { type: "ThreadCreated", ...chat, ...inProject, title: "", harness: "agent", mode: "direct" },
    { type: "ThreadCreated", threadId: "other", ...inProject, title: "", harness: "agent", mode: "direct" },
  ];
  const state = foldAll([...start, ...bodies].map((body, i): HubEvent => ({ ...body, seq: i + 1, at: i + 1 })));
  // The non-null assertions hold because the start events create the project and both chats.
  return { state, project: state.projects.amp!, thread: state.threads.chat!, other: state.threads.other! };
};

const change = (id: string, op: ChangeOp, label = ""): DocChange => ({ kind: "question", id, op, label });

test("changes in words", () => {
  expect(changeWords(change("REQ-2", "added"))).toBe("REQ-2 added");
  // An op of "changed" reads as "edited", and the id "summary" gets a capital. A status, where
  // there is one, takes the place of the op's word, as the next cases show.
  expect(changeWords(change("summary", "changed"))).toBe("Summary edited");
  expect(changeWords({ ...change("summary", "changed"), status: "removed" })).toBe("Summary removed");
  expect(changeWords({ ...change("DEC-1", "changed"), status: "accepted" })).toBe("DEC-1 accepted");
  expect(changeWords({ ...change("DEC-1", "changed"), status: "superseded" })).toBe("DEC-1 dropped");
  // Here both facts must be told: the edit, and the status it fell back to.
  expect(changeWords({ ...change("REQ-1", "changed"), status: "proposed", edited: true })).toBe(
    "REQ-1 edited, back to proposed",
  );
  expect(layoutChangeWords(change("RS-1", "changed"))).toBe("RS-1 edited");
  // For a change that waives something, the words name what is waived and leave out the item's own
  // id, LD-1.
  const waiver = (op: ChangeOp) => layoutChangeWords({ ...change("LD-1", op), waives: "LW-704 /RF" });
  expect([waiver("added"), waiver("removed")]).toEqual(["LW-704 /RF waived", "LW-704 /RF waiver removed"]);
  // Unlike the two functions above, this one includes the label and keeps the word "changed".
  expect(simWords(change("SB-1", "changed", "Ripple"))).toBe("SB-1 Ripple changed");
});

// Each row gives the first op, the second op and the net effect over the turn. Added then removed
// cancels out, so no entry is left; removed then added counts as a change from c0, since the item
// existed before the turn. A removal keeps the label "old", while the other surviving rows take
// the newer one.
test.each<[ChangeOp, ChangeOp, Partial<TurnChange> | undefined]>([
  ["added", "changed", { op: "added", label: "new", from: "c0", to: "c2" }],
  ["added", "removed", undefined],
  ["removed", "added", { op: "changed", label: "new", from: "c0" }],
  ["changed", "removed", { op: "removed", label: "old" }],
  ["changed", "changed", { op: "changed", label: "new", from: "c0", to: "c2" }],
])("an item %s and then %s in one turn", (first, second, expected) => {
  // The first merge spans c0 to c1 and the second c1 to c2, so a `from` of c0 with a `to` of c2
  // shows that the two spans were joined.
  const once = mergeChanges({}, [change("Q-1", first, "old")], "c0", "c1");
  // Merged changes are keyed by kind and id, which is why the lookup needs "question:" before the
  // id.
  const twice = mergeChanges(once, [change("Q-1", second, "new")], "c1", "c2")["question:Q-1"];
  if (expected) expect(twice).toMatchObject(expected);
  else expect(twice).toBeUndefined();
});

describe("a document's card", () => {
  // One count is enough, as the tests only check that the counts arrive on the card; the cast
  // covers the rest.
  const counts = { requirements: 1 } as HubEvent<"BriefChanged">["counts"];
  const brief = (source: DocSource, more: Partial<EventBody<"BriefChanged">> = {}): EventBody<"BriefChanged"> => ({
    type: "BriefChanged",
    ...inProject,
    ...chat,
    turnId: "t",
    by: person,
    source,
    rev: 7,
    before: "c0",
    after: "c1",
    changes: [change("Q-2", "changed")],
    more: 0,
    counts,
    personQuestions: [],
    ...more,
  });

  test("remembers what was changed outside until the hub writes again", () => {
    const edited: EventBody = { type: "BriefMarkdownEdited", ...inProject, commit: "kept" };
    const card = (...bodies: EventBody[]) => after(edited, ...bodies).project.brief;
    // The edit of the Markdown is event 4, so the first outside change is at 5.
    const outside = { rev: 7, before: "c0", at: 5 };
    expect(card(brief("outside"))).toMatchObject({ outside, mdEdited: { commit: "kept" } });
    // The second outside change, at 6 and with a null `before`, must not replace the first: the
    // card keeps c0 and 5, the point from which everything outside began.
    expect(card(brief("outside"), brief("outside", { before: null }))).toMatchObject({ outside });
    // A migration leaves both marks standing, whereas an edit, in the next case, clears them.
    expect(card(brief("outside"), brief("migrate"))).toMatchObject({ outside, mdEdited: { commit: "kept" } });
    expect(card(brief("outside"), brief("edit"))).toMatchObject({ outside: null, mdEdited: null });
  });

  test("keeps its revision while the file cannot be read", () => {
    const unreadable: EventBody = { type: "BriefUnreadable", ...inProject, error: "not valid JSON", line: 3 };
    // With no readable revision before it, the card still exists, at revision 0.
    expect(after(unreadable).project.brief).toMatchObject({ rev: 0, invalid: { line: 3 } });
    expect(after(brief("edit"), unreadable).project.brief).toMatchObject({ rev: 7, counts, invalid: { line: 3 } });
    // The next revision clears the error, even when its `after` is null and so leaves the card
    // without a head.
    expect(after(unreadable, brief("edit", { after: null })).project.brief).toMatchObject({
      head: null,
      invalid: null,
    });
  });

  test("tells the latest 100 revisions, 40 changes each", () => {
    const changes = Array.from({ length: 45 }, (_, i) => change(`Q-${i}`, "added"));
    // Revisions 0 to 100 make 101 entries, one over the limit. The oldest drops off, so the log
    // starts at revision 1, and 40 of the 45 labels remain.
    const { log } = after(...Array.from({ length: 101 }, (_, rev) => brief("edit", { rev, changes }))).project.brief!;
    expect(log).toHaveLength(100);
    expect(log[0]).toMatchObject({ rev: 1, labels: { length: 40 } });
  });

  test("a turn's questions, its undo and its acceptance", () => {
    const turn = (...bodies: EventBody[]) =>
      after(brief("edit", { personQuestions: ["Q-2"] }), ...bodies).thread.briefTurns?.t;
    expect(turn()).toMatchObject({ questions: ["Q-2"], undone: false, accepted: false });
    // A later revision in the same turn replaces the questions rather than adding to them: its
    // empty list clears Q-2.
    expect(turn(brief("edit"))).toMatchObject({ questions: [] });
    // The event itself belongs to no chat or turn, as both ids are null. The turn it affects is
    // found through the `undo` field, and `redo` tells which way the flag goes.
    const undo = (redo: boolean) =>
      brief("undo", { threadId: null, turnId: null, undo: { ...chat, turnId: "t", redo } });
    expect(turn(undo(false))).toMatchObject({ undone: true });
    expect(turn(undo(false), undo(true))).toMatchObject({ undone: false });
    expect(turn(brief("accept"))).toMatchObject({ accepted: true });
    // An acceptance counts as activity in the chat, whose `updatedAt` moves to 4, but on its own
    // it starts no record for the turn.
    expect(after(brief("accept")).thread).toMatchObject({ updatedAt: 4 });
    expect(after(brief("accept")).thread.briefTurns).toBeUndefined();
  });
});

describe("a chat's fabrication card", () => {
  const findings = { errors: 0, warnings: 0, infos: 0, preview: true };
  const built = (buildId: string): EventBody => ({
    type: "PanelBuilt",
    ...inProject,
    ...chat,
    buildId,
    ok: true,
    boards: 4,
    ...findings,
  });
  const written = (target: "board" | "panel", buildId: string | null, files: string[]): EventBody => {
    return { type: "FabOutputsWritten", ...inProject, ...chat, target, folder: "fab", files, buildId, ...findings };
  };
  const message: EventBody = { type: "MessageAdded", ...chat, messageId: "m", role: "assistant", text: "Built." };
  const saved: EventBody = {
    type: "PanelSaved",
    ...inProject,
    threadId: null,
    buildId: "one",
    files: ["panel.kicad_pcb"],
  };
  // Keeps the fabrication cards among the chat's items, in chat order. As `toMatchObject` also
  // compares array lengths, the expectations below fix how many cards there are.
  const cards = (...bodies: EventBody[]) => after(...bodies).thread.items.filter((item) => item.kind === "fab");

  test("is one for the same build at once, and another after a message", () => {
    expect(cards(built("one"), built("one"))).toHaveLength(1);
    expect(cards(built("one"), message, built("one"))).toHaveLength(2);
  });

  test("takes the order files of its build; newer ones replace older ones", () => {
    // The panel's files name build "one" and so join its card, although a message and the board's
    // card came later. The board's files name no build and get a card of their own.
    const both = cards(built("one"), message, written("board", null, ["a"]), written("panel", "one", ["b"]));
    expect(both).toMatchObject([
      { build: { id: "one" }, outputs: [{ target: "panel" }] },
      { build: null, outputs: [{ target: "board" }] },
    ]);
    expect(cards(written("board", null, ["old"]), written("board", null, ["new"]))).toMatchObject([
      { outputs: [{ files: ["new"] }] },
    ]);
    // A save that comes before any card leaves nothing behind in the chat. The files written later
    // make a card that knows the build's id, but not its number of boards or the earlier save.
    expect(cards(saved, written("panel", "one", []))).toMatchObject([
      { build: { id: "one", boards: null }, saved: [] },
    ]);
  });

  test("is marked in every chat when its panel is saved, which is no news from the chat", () => {
    // The builds come at 4 and 5 and the save at 6. The save has no chat of its own, so it reaches
    // both cards by build id, and neither `updatedAt` may move to 6.
    const { thread, other } = after(built("one"), { ...built("one"), threadId: "other" } as EventBody, saved);
    for (const { items } of [thread, other]) expect(items).toMatchObject([{ saved: ["panel.kicad_pcb"] }]);
    expect([thread.updatedAt, other.updatedAt]).toEqual([4, 5]);
  });
});

describe("where a turn's changes stand", () => {
  const files = [{ status: "M", path: "a.kicad_sch" }] as const;
  const step = (commit: string, tree: string, more: object = {}): EventBody => ({
    type: "StepRecorded",
    ...chat,
    step: { commit, parent: null, toolId: null, files, tree, ...more },
  });
  // These five events take `at` 4 to 8, so the turn ends at 8 and whatever follows starts at 9.
  // The table slices this list by position: the first two are the start and the base, the first
  // three add step c1, and the last is the end. Without `tree`, the base has no tree recorded, as
  // in an old log.
  const turn = (tree?: string): EventBody[] => [
    { type: "TurnStarted", ...chat, turnId: "t" },
    { type: "TurnBaseRecorded", ...chat, turnId: "t", commit: "c0", ...(tree && { tree }) } as EventBody,
    step("c1", "tree1"),
    step("c2", "tree2"),
    { type: "TurnEnded", ...chat, turnId: "t", status: "completed" },
  ];
  const restored = (to: string, before: string, after: string, more: object = {}): EventBody => {
    return { type: "DesignRestored", ...inProject, to, before, after, files: [], threadId: null, undo: true, ...more };
  };
  const place = (...bodies: EventBody[]) => {
    const { project, thread } = after(...bodies);
    const end = thread.items.find((item) => item.kind === "turn-end");
    // A turn that has not ended has no such item, and 0 stands in for its end.
    return turnPlace(project, thread, "t", end?.at ?? 0);
  };
  const inPlace = { place: "in-place", redo: null };
  // `redo` holds the `before` and `after` of the restore that took the turn's changes out, here c2
  // and c3 from `undo`.
  const undone = { place: "undone", redo: { commit: "c2", after: "c3" } };
  const undo = restored("c0", "c2", "c3", { undid: "c2" });
  // `undid` names the commit whose change is taken back: c2, the turn's last step, for `undo`, and
  // c3, the result of that undo, for this one.
  const redo = restored("c2", "c3", "c4", { undid: "c3" });
  // The first takes back a single item, so the turn is undone in part. The second takes back the
  // rest, and the redo then refers to c4 and c5.
  const partly = [{ ...undo, items: ["R1"] }, restored("c0", "c4", "c5", { undid: "c2" })];
  // Equal trees before and after mean that the restore changed nothing, so there is nothing to
  // redo.
  const nothing = { beforeTree: "tree2", afterTree: "tree2" };
  const over = { place: "undone", redo: null };
  // No `undid` here, so the trees must show what happened: from tree2, where the turn ended, to
  // tree0, where it began. That equals an undo of the turn alone.
  const back = restored("c0", "c2", "c3", { beforeTree: "tree2", afterTree: "tree0" });
  /** The whole design put back to what was recorded at a time, here in ms. */
  const version = (toAt: number) => restored("c9", "c2", "c3", { toAt, beforeTree: "tree2", afterTree: "tree9" });
  // Long before the turn, which starts at 4, and with a tree the turn never had. The turn's
  // changes are gone, but so is more than them.
  const older = version(-1000);
  // tree6 matches no tree of the turn, so an edit like this must leave the answer as it was.
  const edited: EventBody = { type: "DesignObserved", ...inProject, tree: "tree6" };
  // Observing tree0 here means that the design is back at the turn's base with no restore behind
  // it, which leaves no redo to offer.
  const saved = (tree: string): EventBody => ({
    type: "DesignObserved",
    ...inProject,
    tree,
    commit: "s1",
    outside: { before: "c2", files: ["a.kicad_sch"] },
  });
  // Takes back s1, the commit of that save, which brings tree2 and the turn's changes back.
  const unsaved = restored("c2", "s1", "s2", { undid: "s1", beforeTree: "tree0", afterTree: "tree2" });
  const others = [{ path: "a.kicad_sch", by: null }];
  // `more` marks a redo that would bring back other changes along with the turn's, for example
  // when the restore began from tree5 rather than tree2.
  const more = { place: "undone", redo: { commit: "c2", after: "c3", more: true } };

  // Each row gives a name, the events after the start and the expected place, null when the turn
  // itself changed nothing. For whole-design restores, time decides where commits and trees do
  // not: after an undo at 9, `version(8)` still has the turn's changes and `version(9)` does not.
  // A target the turn itself recorded outweighs the time, so going to c2 is in place even with a
  // `toAt` of -1000. In a log without trees, c0 is known as the base by its commit, while c9 tells
  // nothing and the turn stays in place.
  test.each([
    ["a turn without a step", [{ type: "TurnStarted", ...chat, turnId: "t" } as const], null],
    ["a turn in which only others changed the design", [...turn().slice(0, 2), step("c1", "tree1", { others })], null],
    ["just done", turn("tree0"), inPlace],
    ["undone", [...turn("tree0"), undo], undone],
    ["undone, the result not recorded", [...turn("tree0"), { ...undo, after: null }], { place: "undone", redo: null }],
    ["redone", [...turn("tree0"), undo, redo], inPlace],
    [
      "redone but for a file that others changed",
      [
        ...turn("tree0").slice(0, 3),
        step("c2", "tree2", { files: [{ status: "M", path: "b.kicad_sch" }] }),
        ...turn().slice(-1),
        undo,
        { ...redo, kept: ["b.kicad_sch"] },
      ],
      { ...undone, part: true },
    ],
    [
      "redone but for an item that others changed, and then another change undone",
      [
        ...turn("tree0"),
        undo,
        { ...redo, items: ["R1"] },
        restored("d0", "c4", "c5", { undid: "d1", files: [{ status: "M", path: "b.kicad_sch" }] }),
      ],
      { ...undone, part: true },
    ],
    ["undone but for an item", [...turn("tree0"), partly[0]], { ...undone, part: true }],
    ["then that too", [...turn("tree0"), ...partly], { place: "undone", redo: { commit: "c4", after: "c5" } }],
    [
      "and that redone",
      [...turn("tree0"), ...partly, restored("c4", "c5", "c6", { undid: "c5" })],
      { ...undone, part: true },
    ],
    ["undone where nothing was left of it", [...turn("tree0"), { ...undo, ...nothing }], over],
    [
      "and then a change of other files undone",
      [
        ...turn("tree0"),
        { ...undo, ...nothing },
        restored("d0", "c3", "c4", { undid: "d1", files: [{ status: "M", path: "b.kicad_sch" }] }),
      ],
      over,
    ],
    ["taken back by its agent", [...turn("tree0").slice(0, 3), step("c2", "tree0"), ...turn().slice(-1)], over],
    ["saved over in KiCad, then edited by hand", [...turn("tree0"), saved("tree0"), edited], over],
    ["saved over in KiCad, and that undone", [...turn("tree0"), saved("tree0"), unsaved], inPlace],
    ["the whole design put back to its start", [...turn("tree0"), back], undone],
    ["put back with what came later", [...turn("tree0"), { ...back, beforeTree: "tree5" }], more],
    [
      "put back with what others did meanwhile",
      [...turn("tree0").slice(0, 3), step("c2", "tree2", { others }), ...turn().slice(-1), back],
      more,
    ],
    [
      "put back, then changed again",
      [...turn("tree0"), back, { type: "DesignObserved", ...inProject, tree: "tree2" }],
      inPlace,
    ],
    ["put back, then edited by hand", [...turn("tree0"), back, edited], undone],
    ["put back to long before, then edited by hand", [...turn("tree0"), older, edited], more],
    ["put back to long before, and that taken back", [...turn("tree0"), older, redo, edited], inPlace],
    ["put back to a version that has it", [...turn("tree0"), version(8)], inPlace],
    ["put back to its own last version", [...turn("tree0"), { ...older, to: "c2" }], inPlace],
    [
      "put back to its middle",
      [...turn("tree0"), { ...older, to: "c1", afterTree: "tree1" }, edited],
      { ...more, part: true },
    ],
    [
      "put back to its middle, to which its agent had gone back itself",
      [
        ...turn("tree0").slice(0, 3),
        step("c2", "tree2"),
        step("c3", "tree1"),
        ...turn().slice(-1),
        { ...older, to: "c1", afterTree: "tree1" },
        edited,
      ],
      inPlace,
    ],
    ["undone, then put back to a version from before that", [...turn("tree0"), undo, version(8)], inPlace],
    ["undone, then put back to a version from after that", [...turn("tree0"), undo, version(9)], undone],
    [
      "undone and redone, and the Redo taken back",
      [...turn("tree0"), undo, redo, restored("c3", "c4", "c5", { undid: "c4" })],
      { place: "undone", redo: { commit: "c4", after: "c5" } },
    ],
    [
      "undone, put back to a version that has it, and that taken back",
      [...turn("tree0"), undo, restored("c2", "c4", "c5"), restored("c4", "c5", "c6", { undid: "c5" })],
      undone,
    ],
    [
      "put back to long before, that taken back, and then done again",
      [...turn("tree0"), older, redo, restored("c3", "c4", "c5", { undid: "c4" })],
      more,
    ],
    ["put back, in an old log without trees", [...turn(), restored("c0", "c2", "c3")], undone],
    ["put back to elsewhere, in an old log", [...turn(), restored("c9", "c2", "c3")], inPlace],
  ] as [string, EventBody[], unknown][])("%s", (_, events, expected) => {
    // `toEqual` and not `toMatchObject`, so that a stray `part` or `more` fails the row.
    expect(place(...events)).toEqual(expected);
  });
});
