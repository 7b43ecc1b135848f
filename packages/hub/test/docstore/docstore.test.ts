/*
 * Drives DocumentStore with the small notes document, over a real folder, a git history and an
 * event log folded into state in memory. The tests compare the places that have to agree: the JSON
 * file and its Markdown twin, the commits on the chain, and the events. A restart gives another
 * store over the same folder, history and log, which shows what outlasts a store. Edits by hand go
 * around the store and become known when one next looks at the file.
 */
import { cpSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { filesBelow, random, rounds, scratch, tool } from "../../../../testing/kicad.js";
import { NOTES, type Notes, notesIn, write } from "./notes.js";

const PERSON = { kind: "person" } as const;
const OUTSIDE = { kind: "outside" } as const;

function project() {
  const root = scratch("notes");
  const json = join(root, NOTES.json);
  const md = join(root, NOTES.md);
  const onDisk = (): Notes => JSON.parse(readFileSync(json, "utf8"));
  // Changes the JSON without the store: the document's rev, the Markdown and the log stay as they
  // were. It reads the file first, so a document must have been saved before.
  const edit = (change: (doc: Notes) => void) => {
    const doc = onDisk();
    change(doc);
    writeFileSync(json, JSON.stringify(doc));
  };
  return { root, json, md, onDisk, edit, ...notesIn(root) };
}

test("a change is one revision in both files, on the chain and in the log; a refused or empty one is none", async () => {
  const { onDisk, md, last, events, restart } = project();
  const store = restart();
  expect(await store.current("p")).toMatchObject({ source: "none", doc: { rev: 0 } });
  expect(await write(store, "chat", "t1", "a", "one")).toBe(1);
  expect(onDisk()).toMatchObject({ rev: 1, notes: [{ id: "a", text: "one", rev: 1 }] });
  expect(readFileSync(md, "utf8")).toBe("# Notes\n- a: one\n");
  expect(last()).toMatchObject({ source: "edit", rev: 1, before: null, after: await store.head("p"), more: 0 });

  const before = events.length;
  // The same text gives an empty diff, so the standing revision is returned and nothing is logged.
  // Of the four writes from here on only the removal counts, hence one more event at the end.
  expect(await write(store, "chat", "t1", "a", "one")).toBe(1);
  expect(await write(store, "chat", "t1", "a", null)).toBe(2);
  // The write before removed "a", so "b" would stand alone. A refusal comes back as text instead
  // of being thrown.
  expect(await write(store, "chat", "t1", "b", "two")).toBe(
    "brief.json would not read back (b without a); nothing was saved.",
  );
  expect(await write(store, "chat", "t1", "c", "x".repeat(1_100_000))).toContain("(larger than 1 MB)");
  expect(events.length).toBe(before + 1);
});

test("a change that the log had no room for is told before the next one, as its author's", async () => {
  const { restart, events, full } = project();
  const store = restart();
  // From here commit throws, but the file is written before the event is, so the change is on disk
  // without being in the log.
  full.isFull = true;
  await expect(write(store, "chat", "t1", "a", "one")).rejects.toThrow("disk full");
  expect(await store.current("p")).toMatchObject({ doc: { notes: [{ text: "one" }] } });
  full.isFull = false;
  // The untold change already took revision 1, so this one is 2. Its write first logs the missing
  // event under the chat's name, and the two events join: the second starts from the commit where
  // the first ended.
  expect(await write(store, null, "", "a", "two")).toBe(2);
  const told = events.filter(({ type }) => type === "BriefChanged");
  expect(told).toMatchObject([{ by: { kind: "agent" }, after: expect.any(String) }, { by: PERSON }]);
  expect(told[1]).toMatchObject({ before: (told[0] as Record<string, unknown>).after });
});

test("what changes nothing that chats decide on is read by those of its project alone", () => {
  const { commit, restart } = project();
  commit({ type: "ProjectAdded", projectId: "q", name: "Others", root: "" });
  commit({ type: "ThreadCreated", threadId: "there", projectId: "q", title: "", harness: "h", mode: "direct" });
  const store = restart();
  for (const [threadId, rev] of [
    ["chat", 2],
    ["other", 1],
    ["there", 3],
  ] as const)
    store.saw(threadId, [{ id: "a", rev }]);
  // Only "chat" moves to 5, since it had seen "a" at 2, the revision that the map names. "other"
  // had seen 1 and must still count as behind; "there" belongs to project q.
  store.readAlike("p", new Map([["a", 2]]), 5);
  expect(["chat", "other", "there"].map((threadId) => store.seenOf(threadId).get("a"))).toEqual([5, 1, 3]);
});

test("a document that came with the project's folder keeps its revision", async () => {
  const [there, here] = [project(), project()];
  // Two writes bring the first project to revision 2. Only the JSON is copied, so the second
  // project has neither commits nor events about it.
  for (const text of ["one", "two"]) await write(there.restart(), null, "", "a", text);
  cpSync(there.json, here.json);
  const store = here.restart();
  await store.sync("p");
  // The found file is logged as revision 2 with no changes, and the next write continues at 3
  // instead of starting from 1.
  expect(here.last()).toMatchObject({ source: "outside", rev: 2, changes: [] });
  expect(await write(store, null, "", "a", "three")).toBe(3);
});

test("an edit of the file is its own revision, also after a restart, until the product writes the file", async () => {
  const { edit, json, last, restart, events } = project();
  await write(restart(), null, "", "a", "mine");
  edit((doc) => (doc.notes[0]!.text = "theirs"));
  const bytes = readFileSync(json);
  const store = restart();
  // Both calls report the same edit at once; revision 2 instead of 3 shows that it was not counted
  // twice.
  await Promise.all([store.observed("p", 1), store.observed("p", 1)]);
  expect(last()).toMatchObject({ source: "outside", by: OUTSIDE, rev: 2 });
  // The commit holds the file just as the edit left it, without the indentation that serialize
  // would give.
  expect(await store.bytesAt("p", last().after as string)).toEqual(bytes);

  // A store that has seen the edit and one that starts after it must answer alike. The edit left
  // rev 1 and the person as author in the file, so revision 2 and the outside author come from
  // what was recorded.
  for (const again of [store, restart()]) {
    const count = events.length;
    await again.sync("p");
    expect(events.length).toBe(count);
    expect((await again.current("p")).doc.notes[0]).toMatchObject({ text: "theirs", rev: 2, by: OUTSIDE });
  }
  // Another indentation changes the bytes but no note, so it makes no revision and the next write
  // gets 3.
  writeFileSync(json, JSON.stringify(JSON.parse(readFileSync(json, "utf8")), null, 7));
  const count = events.length;
  await store.sync("p");
  expect(events.length).toBe(count);
  expect(await write(store, null, "", "z", "more")).toBe(3);
});

test("items that come with a project stay their authors', until somebody edits the file", async () => {
  const there = project();
  await write(there.restart(), "chat", "t", "a", "mine");
  await write(there.restart(), null, "", "b", "the person's");
  const { root, edit, restart } = project();
  // Without the history folder the copy has the document but not the commits that tell who wrote
  // what; the authors can come only from the file.
  cpSync(there.root, root, { recursive: true, filter: (path) => !path.includes("history") });
  // Each call starts a new store, so calling it twice compares the first meeting with the file and
  // a later start.
  const authors = async () => {
    const store = restart();
    await store.sync("p");
    return (await store.current("p")).doc.notes.map(({ by }) => by.kind);
  };
  expect([await authors(), await authors()]).toEqual([
    ["agent", "person"],
    ["agent", "person"],
  ]);
  // Only the note whose text differs passes to the outside author; "b" stays the person's.
  edit((doc) => (doc.notes[0]!.text = "theirs"));
  expect([await authors(), await authors()]).toEqual([
    ["outside", "person"],
    ["outside", "person"],
  ]);
});

test("an edited Markdown twin is kept once, and hides no edit of the file behind it", async () => {
  const { edit, md, last, restart, events } = project();
  await write(restart(), null, "", "a", "mine");
  edit((doc) => (doc.notes[0]!.text = "theirs"));
  await restart().sync("p");
  // This store would render other words than the Markdown on disk holds. That difference alone
  // must not pass for an edit by hand, or each change of the wording would report one.
  await restart(undefined, { ...NOTES, render: () => "in a later version's words" }).sync("p");
  expect(last().type, "written by an earlier version of Vesk").not.toBe("BriefMarkdownEdited");
  writeFileSync(md, "my own words");
  const store = restart();
  await store.sync("p");
  expect(last()).toMatchObject({ type: "BriefMarkdownEdited", commit: await store.head("p") });
  expect(await store.editedExport("p")).toBe("my own words");

  // The Markdown edit is now the newest commit, with the edit of the JSON behind it. A new store
  // must neither report the first again nor lose the outside author of the second.
  const later = restart();
  const count = events.length;
  await later.sync("p");
  expect(events.length).toBe(count);
  expect((await later.current("p")).doc.notes[0]).toMatchObject({ by: OUTSIDE });
  // The next write renders the Markdown anew, so no edited text is left to offer.
  await write(later, null, "", "a", "again");
  expect(readFileSync(md, "utf8")).toBe("# Notes\n- a: again\n");
  expect(await later.editedExport("p")).toBeNull();
});

test("while the file does not read, changes are refused and a restore keeps its bytes", async () => {
  const { root, json, last, restart, events, onDisk } = project();
  const store = restart();
  await write(store, null, "", "a", "good");
  writeFileSync(json, "{ broken");
  await store.sync("p");
  expect(last()).toMatchObject({ type: "BriefUnreadable", error: "not JSON", line: 1 });
  // The same broken bytes are told once, also to a store that starts later; otherwise each sync
  // would add an event.
  const count = events.length;
  await store.sync("p");
  const later = restart();
  await later.sync("p");
  expect(events.length).toBe(count);
  // The last document that did read is still shown, with the error beside it.
  expect(await later.current("p")).toMatchObject({ invalid: { line: 1 }, doc: { notes: [{ text: "good" }] } });
  expect(await write(later, null, "", "a", "new")).toBe("brief.json does not read: not JSON.");

  // With null as the version, the last readable document comes back. That is a revision of its
  // own, 2, while the note keeps rev 1 because its text did not change.
  expect(await later.restore("p", null, () => {}, "No Brief at that version.")).toEqual({ rev: 2 });
  expect(onDisk().notes[0]).toMatchObject({ text: "good", rev: 1 });
  // The broken bytes go into the restore's own commit under another name, so overwriting the file
  // loses nothing.
  expect((await later.chain.bytesAt("p", last().after as string, "brief.invalid.json"))!.toString()).toBe("{ broken");
  await expect(later.restore("p", "0".repeat(40), () => {}, "No Brief at that version.")).rejects.toThrow(
    "No Brief at that version.",
  );

  // A deleted file does not set the count back: revision 2 is still known, and the restore makes
  // 3.
  rmSync(json);
  expect(await later.current("p")).toMatchObject({ missing: true, doc: { rev: 2 } });
  expect(await later.restore("p", null, () => {}, "")).toEqual({ rev: 3 });
  expect(onDisk().rev).toBe(3);

  // without git the trash keeps them
  writeFileSync(json, "{ broken again");
  // A history that throws on being asked for must not stop a restore; the replaced bytes then go
  // to the trash folder in the project.
  const bare = restart(() => {
    throw new Error("no git");
  });
  expect(await bare.restore("p", null, () => {}, "")).toEqual({ rev: 4 });
  const [kept] = filesBelow(join(root, ".gavrovesk/trash"), "brief.json");
  expect(readFileSync(kept!, "utf8")).toBe("{ broken again");
});

test("while the project's disk is away the document is neither read as empty nor begun anew", async () => {
  const { root, restart } = project();
  const store = restart();
  await write(store, null, "", "a", "mine");
  // With the whole folder gone, a store that took this for an empty project would begin a new
  // document at revision 0. One that has already read the document and one just started must both
  // refuse.
  renameSync(root, `${root}.away`);
  for (const ask of [() => store.current("p"), () => write(store, null, "", "b", "new"), () => restart().current("p")])
    await expect(ask()).rejects.toThrow(`The folder ${root} is gone, or its disk is not connected.`);
  // The store that failed before goes on without a restart once the folder is back.
  renameSync(`${root}.away`, root);
  expect((await store.current("p")).doc.notes).toMatchObject([{ text: "mine" }]);
});

test("older Markdown becomes a document, and its text stays on the chain", async () => {
  const { root, md, events, restart, onDisk } = project();
  mkdirSync(join(root, ".gavrovesk"));
  writeFileSync(md, "Old words\n");
  const store = restart();
  // Reading alone migrates nothing: the old text is offered as a document at revision 0.
  expect(await store.current("p")).toMatchObject({ source: "legacy", doc: { rev: 0 } });
  // The first change saves twice: the converted text as revision 1, then the edit as 2. The
  // callback already gets the converted note, which it copies under the id "a".
  const { rev } = await store.personal("p", "edit", (doc) =>
    NOTES.put(doc, "note", "a", { ...doc.notes[0]!, id: "a" }),
  );
  expect(rev).toBe(2);
  expect(events.slice(-2)).toMatchObject([
    { source: "migrate", rev: 1, by: OUTSIDE },
    { source: "edit", rev: 2, by: PERSON },
  ]);
  const migration = (events.at(-2) as unknown as { after: string }).after;
  expect((await store.chain.bytesAt("p", migration, "brief.md"))!.toString()).toBe("Old words\n");
  // The copy was added last but stands first, because saved notes are ordered by id.
  expect(onDisk().notes.map(({ id }) => id)).toEqual(["a", "old"]);
});

test("a file that changes while it is written is read again once", async () => {
  const { edit, restart, onDisk } = project();
  const store = restart();
  await write(store, null, "", "a", "start");
  let tries = 0;
  let saves = 0;
  // Edits the file from inside the callback during its first `times` calls, that is, after the
  // store has read the document and before it saves.
  const race = (times: number) =>
    store.personal("p", "edit", (doc) => {
      // The growing number gives each edit a new text, so no attempt finds the file as it was
      // read.
      if (tries++ < times) edit((now) => (now.notes[0]!.text = `theirs ${++saves}`));
      NOTES.put(doc, "note", `race ${times}`, {
        ...doc.notes[0]!,
        id: `race ${times}`,
        text: `after ${doc.notes[0]!.text}`,
      });
    });
  // The first attempt starts from "start" and is dropped because the file changed meanwhile. The
  // second reads "theirs 1", so the new note says "after theirs 1" and the edit by hand survives.
  await race(1);
  expect(onDisk().notes.map(({ text }) => text)).toEqual(["theirs 1", "after theirs 1"]);
  tries = 0;
  // Now each attempt meets another edit, and the store gives up with an error instead of
  // overwriting one.
  await expect(race(9)).rejects.toThrow("brief.json kept changing on disk while saving; nothing was saved.");
});

test("a turn's changes go back and forth, except where somebody else touched the item", async () => {
  const { commit, edit, restart, onDisk, last, state } = project();
  const store = restart();
  const texts = () => Object.fromEntries(onDisk().notes.map(({ id, text }) => [id, text]));
  for (const id of ["a", "gone", "shared", "hand", "edited"]) await write(store, null, "", id, "old");
  // The turn has to be open in the state for the undo below to be refused as running.
  commit({ type: "TurnStarted", threadId: "chat", turnId: "t" });
  await write(store, "chat", "t", "a", "new");
  await write(store, "chat", "t", "gone", null);
  await write(store, "chat", "t", "b", "new");
  // The chat has the last word on "shared", but the other chat wrote in between, and going back to
  // "old" would wipe that out too. "hand" is the same case with an edit of the file, while
  // "edited" is changed only after the turn.
  await write(store, "chat", "t", "shared", "chat's");
  await write(store, "other", "u", "shared", "other's");
  await write(store, "chat", "t", "shared", "chat's again");
  await write(store, "chat", "t", "edited", "new");
  await write(store, "chat", "t", "hand", "new");
  edit((doc) => (doc.notes.find(({ id }) => id === "hand")!.text = "by hand"));
  await write(store, "chat", "t", "hand", "new again");
  await expect(store.undoTurn("chat", "t")).rejects.toThrow("This chat is running.");
  commit({ type: "TurnEnded", threadId: "chat", turnId: "t", status: "completed" });
  await write(store, null, "", "edited", "the person's");

  const skipped = [
    { id: "shared", why: "changed by another chat during the turn" },
    { id: "edited", why: "changed since" },
    { id: "hand", why: "changed outside Vesk during the turn" },
  ];
  const undone = await store.undoTurn("chat", "t");
  // "a" gets its old text back, "gone" returns and "b", which the turn had added, disappears. The
  // other three keep what they have, each with its reason.
  expect(undone).toMatchObject({ reverted: ["a", "gone", "b"], skipped });
  expect(texts()).toEqual({ a: "old", gone: "old", shared: "chat's again", hand: "new again", edited: "the person's" });
  // Undoing is the person's act, so the note becomes theirs and gets the undo's revision, although
  // its text is an old one.
  expect(onDisk().notes[0]).toMatchObject({ by: PERSON, rev: undone.rev });
  expect(last()).toMatchObject({ source: "undo", by: PERSON, undo: { threadId: "chat", turnId: "t", redo: false } });
  expect(state().threads.chat!.briefTurns!.t!.undone).toBe(true);

  // The third argument turns the undo around: the same three notes go back to what the turn had
  // made of them.
  expect((await store.undoTurn("chat", "t", true)).reverted).toEqual(["a", "gone", "b"]);
  expect(texts()).toMatchObject({ a: "new", b: "new" });
  await expect(store.undoTurn("chat", "x")).rejects.toThrow("This turn did not change the Brief.");
  // Each plain object inherits a property called "constructor", so a bare lookup would take it for
  // a chat.
  await expect(store.undoTurn("constructor", "t")).rejects.toThrow("Chat not found.");
});

test("a turn is told as undone just as far as the document lacks what it did", async () => {
  const { commit, restart, last, state } = project();
  const store = restart();
  await write(store, null, "", "old", "one");
  const start = last().after as string;
  // Plays one whole turn and returns the chain's newest commit, a version that can be restored
  // later.
  const runs = async (chat: string, turnId: string, ...notes: [id: string, text: string | null][]) => {
    commit({ type: "TurnStarted", threadId: chat, turnId });
    for (const [id, text] of notes) await write(store, chat, turnId, id, text);
    commit({ type: "TurnEnded", threadId: chat, turnId, status: "completed" });
    return (await store.head("p"))!;
  };
  const first = await runs("chat", "t", ["a", "new"], ["old", "two"]);
  const both = await runs("other", "u", ["c", "new"], ["old", "three"]);
  // Puts the two flags of each turn into one word; `part` matters only while `undone` is set.
  const places = () =>
    [state().threads.chat!.briefTurns!.t!, state().threads.other!.briefTurns!.u!].map(({ undone, part }) =>
      undone ? (part ? "partly" : "undone") : "there",
    );
  const restored = async (version: string) => {
    await store.restore("p", version, () => {}, "");
    return places();
  };
  expect(places()).toEqual(["there", "there"]);
  // The other chat went on from what "t" had made of the old note.
  // The second one is about the rest alone.
  for (const reverted of [["a"], []]) {
    const skipped = [{ id: "old", why: "changed since" }];
    expect(await store.undoTurn("chat", "t")).toMatchObject({ reverted, skipped });
    expect(places()).toEqual(["partly", "there"]);
  }
  expect(await store.undoTurn("chat", "t", true)).toMatchObject({ reverted: ["a"], skipped: [] });
  expect(places()).toEqual(["there", "there"]);
  // That version was saved after turn "t" and before turn "u", so it lacks just what "u" did.
  expect(await restored(first)).toEqual(["there", "undone"]);
  expect(await restored(start)).toEqual(["undone", "undone"]);
  const updated = state().threads.chat!.updatedAt;
  expect(await restored(both)).toEqual(["there", "there"]);
  // Marking turns as there again must not make the chat look newly used.
  expect(state().threads.chat!.updatedAt).toBe(updated);

  // By hand it is no undo, and a later restore of something else does not make it one.
  await write(store, null, "", "c", null);
  await write(store, null, "", "old", "four");
  // The version restored here already lacks "c", because the removal by hand came before it. The
  // restore itself changes only "old", so it must not be told as an undo of "u".
  expect(await restored(last().before as string)).toEqual(["there", "there"]);
});

test("an undo leaves out what would make the document unreadable", async () => {
  const { restart, onDisk } = project();
  const store = restart();
  await write(store, "chat", "t", "a", "first");
  await write(store, "chat", "t", "c", "third");
  await write(store, "other", "u", "b", "needs a");
  // Taking back both notes would leave "b" without "a". Only "a" is kept for that reason; "c"
  // still goes.
  expect(await store.undoTurn("chat", "t")).toMatchObject({
    reverted: ["c"],
    skipped: [{ id: "a", why: "would leave brief.json unreadable: b without a" }],
  });
  expect(onDisk().notes.map(({ id }) => id)).toEqual(["a", "b"]);
});

test("accept affirms the proposals that are still as the turn left them", async () => {
  const { restart, onDisk, state } = project();
  const store = restart();
  // Four writes and the person's change of "N-1" make five revisions, so accepting both proposals
  // together is revision 6.
  for (const id of ["N-10", "N-9", "N-1", "plain"])
    await write(store, "chat", "t", id, id === "plain" ? "fact" : "draft?");
  await write(store, null, "", "N-1", "mine");
  // `affirmable` picks the proposals by their question mark, and `affirm` changes the note in
  // place. "plain" is no proposal, so it is in neither list.
  const rules = {
    affirmable: (_kind: string, { text }: { text: string }) => text.endsWith("?"),
    affirm: (_next: Notes, _kind: string, note: { text: string }) => {
      note.text = "agreed";
      return true;
    },
  };
  // "N-9" comes before "N-10": the list goes by number, while the document's own order compares
  // the ids as text.
  expect(await store.accept("chat", "t", rules)).toEqual({ rev: 6, accepted: ["N-9", "N-10"], skipped: ["N-1"] });
  expect(onDisk().notes.find(({ id }) => id === "N-9")).toMatchObject({ text: "agreed", by: PERSON, rev: 6 });
  expect(state().threads.chat!.briefTurns!.t!.accepted).toBe(true);
});

test("after mixed edits by everybody, every revision comes back byte for byte", async () => {
  const { root, json, edit, restart, events, history } = project();
  const next = random(7);
  const pick = <T>(list: readonly T[]) => list[Math.floor(next() * list.length)]!;
  // Maps each commit to the bytes that the file had at that moment.
  const written = new Map<string, Buffer>();
  let store = restart();
  await write(store, null, "", "a", "start");
  for (let round = 0; round < rounds(25); round++) {
    const id = pick(["a", "c", "d", "e"]);
    // Taken anew in each round, so a restore can also go back to a version that an earlier restore
    // or undo made.
    const revisions = events.filter((event) => event.type === "BriefChanged" && event.after);
    // Turn ids change every five rounds (rounds 0 to 4 are "t0"), so an undo aims at recent
    // writes. It may find nothing to undo, and that error is ignored.
    const act = pick(["person", "chat", "other", "hand", "undo", "restore", "restart"]);
    if (act === "hand") edit((doc) => (pick(doc.notes).text = `by hand ${round}`));
    else if (act === "undo") await store.undoTurn(pick(["chat", "other"]), `t${Math.floor(round / 5)}`).catch(() => {});
    else if (act === "restore")
      await store.restore("p", (pick(revisions) as { after: string }).after, () => {}, "none");
    else if (act === "restart") store = restart();
    else await write(store, act === "person" ? null : act, `t${Math.floor(round / 5)}`, id, `${act} ${round}`);
    // An edit by hand has no commit until the store looks at the file. Without this the new bytes
    // would be noted under the commit before them.
    await store.sync("p");
    written.set((await store.head("p"))!, readFileSync(json));
  }
  // Compared only after the last round, so later commits must have left the earlier ones intact.
  for (const [commit, bytes] of written) expect(await store.bytesAt("p", commit)).toEqual(bytes);
  expect(tool("git", ["--git-dir", (await history.locate()).gitDir, "fsck", "--strict"], { cwd: root })).toBe("");
});
