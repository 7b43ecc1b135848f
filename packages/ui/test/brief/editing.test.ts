/*
 * Runs a Brief document, and the text editing on top of it, against a fake hub, and checks which
 * edits go out, on which revision, and what the person is told. Typed text goes from the prose
 * through the item's editing into the document, which asks the hub's client. The tests play the
 * hub: many hold requests back and answer them one by one, oldest first. An op's base is the
 * revision it was made on, so the bases of the sent ops show whether an edit could overwrite
 * somebody else's. Time is faked, so a delayed save waits until a test moves the clock.
 */
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { CodedError } from "@gavrovesk/protocol/failure";
import { beforeEach, expect, test, vi } from "vitest";
import type { HubClient } from "../../src/client.js";
import { BriefDocument } from "../../src/stages/brief/document.js";
import { editingOf } from "../../src/stages/brief/editing.js";
import { Prose } from "../../src/stages/brief/prose.js";

// Vitest runs the function returned here after the test, so real timers are back even when the
// test fails.
beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

/**
 * The errors stay empty, so that the answer counts as a clash with revision `rev` and not as a
 * refusal.
 */
const conflict = (id: string, rev: number, text = "Theirs") => ({
  ok: false,
  errors: [],
  conflicts: [{ id, rev, current: { text } }],
});

function fakeHub(request: unknown) {
  // `subscribe` sets a variable that is declared on the next line, which works because nobody
  // subscribes before this function has returned. Only the last subscriber is kept.
  const client = { request, snapshot: { connected: true }, subscribe: (told: () => void) => (tell = told) };
  let tell = () => {};
  // The snapshot starts as connected, so it has to go through false for a listener to see a
  // change. It is replaced before the listener is told, as that one may read it at once.
  const reconnect = () => {
    for (const connected of [false, true]) {
      client.snapshot = { connected };
      tell();
    }
  };
  return { client: client as unknown as HubClient, reconnect };
}

/** A document whose edits wait until the test answers them, and a note of it with its text open. */
function openNote() {
  const sent: BriefOp[] = [];
  const waiting: ((answer: unknown) => void)[] = [];
  const request = (method: string, { ops }: { ops: BriefOp[] }) =>
    new Promise((resolve, reject) => {
      // A request for anything else stays pending for good and takes no place in the queue, so the
      // answers of a test meet edits only.
      if (method !== "brief.edit") return;
      sent.push(...ops);
      waiting.push((answer) => (answer instanceof Error ? reject(answer) : resolve(answer)));
    });
  const { client, reconnect } = fakeHub(request);
  const tell = vi.fn();
  const doc = new BriefDocument(client, "project", tell);
  const editing = editingOf(doc, "power");
  const prose = new Prose(editing, { text: "", rev: 1 }, (text, base) => ({ op: "note", id: "power", text, base }));
  const onEnd = vi.fn();
  const onNews = vi.fn();
  // The first run of the timers lets a delayed save reach the hub, the second lets everything that
  // follows from the answer happen. With no request waiting this throws, so each call also checks
  // that an edit was sent.
  const answer = async (answer: unknown) => {
    await vi.runAllTimersAsync();
    waiting.shift()!(answer);
    await vi.runAllTimersAsync();
  };
  return { doc, editing, prose, sent, answer, tell, reconnect, onEnd, onNews, close: prose.open(onEnd, onNews) };
}

test("a title and a text typed during a save follow it, each on the revision before, also when the editor has gone", async () => {
  const { doc, editing, prose, sent, answer, close } = openNote();
  prose.type("One");
  await vi.runAllTimersAsync();
  // "One" is still unanswered here, so the title and the longer text have to wait. The answers 2,
  // 3 and 4 then make the bases 1, 2 and 3; a base taken at the time of typing would be 1 for each
  // and clash with the person's own save.
  void editing.send((base) => ({ op: "note", id: "power", title: "Budget", base }));
  prose.type("One two");
  close();
  for (const rev of [2, 3, 4]) await answer({ ok: true, rev });
  expect(sent).toMatchObject([
    { text: "One", base: 1 },
    { title: "Budget", base: 2 },
    { text: "One two", base: 3 },
  ]);
  expect(doc.state.saving).toBe("saved");
});

test("what was typed while the hub was away is sent when it is back, and a refusal told, also when the editor has gone", async () => {
  const { doc, prose, sent, answer, tell, reconnect, close } = openNote();
  prose.type("One");
  close();
  await answer(new CodedError("disconnected", "Away."));
  reconnect();
  await answer({ ok: false, errors: [{ where: "ops[0] (note): ", text: "Too long." }], conflicts: [] });
  // Two ops were sent: the one that was lost with the connection and its repetition. The refusal
  // is told without its `where`.
  expect([sent.length, tell.mock.calls, doc.state.saving]).toEqual([
    2,
    [["The Brief was not saved: Too long."]],
    "unsaved",
  ]);
});

test("a folder that was read-only is no longer said to be so once it can be written, and what was typed is saved", async () => {
  // The callback reads two variables that are declared below it. They have their values by the
  // time the document is made and can ask for something.
  const { client } = fakeHub(async (method: string) => {
    asked.push(method);
    if (method === "brief.edit" && isReadOnly) throw new CodedError("read-only", "The folder /amp is read-only");
    return method === "brief.writable" ? !isReadOnly : { ok: true, rev: 2 };
  });
  let isReadOnly = true;
  const asked: string[] = [];
  const doc = new BriefDocument(client, "project", () => {});
  const prose = new Prose(editingOf(doc, "power"), { text: "", rev: 1 }, (text) => ({ op: "note", id: "power", text }));
  prose.open(() => {});
  prose.type("One");
  await vi.advanceTimersByTimeAsync(20_000);
  expect([doc.state.error, doc.state.saving]).toEqual(["The folder /amp is read-only", "unsaved"]);
  isReadOnly = false;
  // Nothing tells the document that the folder can be written; it has to find that out by itself
  // within these ten seconds.
  await vi.advanceTimersByTimeAsync(10_000);
  expect([doc.state.error, doc.state.saving]).toEqual([null, "saved"]);
  // One edit was refused and one saved. The half minute between was not filled with further tries.
  expect(asked.filter((method) => method === "brief.edit")).toHaveLength(2);
});

test("a title typed earlier is sent on the revision it was typed on, raised by the person's own edits", async () => {
  const { doc, editing, sent, answer, prose, close } = openNote();
  editing.titled(true);
  prose.type("One");
  await answer({ ok: true, rev: 2 });
  close();
  await vi.runAllTimersAsync();
  expect(doc.state.saving).toBe("unsaved");
  // Revision 7 is newer than what the title was typed on. The person's own text save raises the
  // base from 1 to 2, but 7 must not, or the title would replace a change that the person never
  // saw.
  editing.join(7, () => {});
  void editing.send((base) => ({ op: "note", id: "power", title: "Budget", base }));
  await vi.runAllTimersAsync();
  expect(sent.at(-1)).toMatchObject({ title: "Budget", base: 2 });
});

test.each(["Use theirs", "Remove"])("nothing is saved after %s", async (way) => {
  const { doc, editing, prose, sent, answer, onEnd, close } = openNote();
  prose.type("One");
  if (way === "Remove") void editing.send((base) => ({ op: "remove", id: "power", base }));
  await vi.runAllTimersAsync();
  prose.type("One two");
  await answer(way === "Remove" ? { ok: true, rev: 2 } : conflict("power", 2));
  if (way !== "Remove") doc.takeTheirs();
  await vi.runAllTimersAsync();
  expect(onEnd).toHaveBeenCalledOnce();
  close();
  await vi.runAllTimersAsync();
  // One op went out in either case. "One two", typed while that op was unanswered, is dropped, and
  // closing the editor doesn't bring it back.
  expect([sent.length, doc.state.saving]).toEqual([1, "saved"]);
});

test("a text is saved without a question where somebody else has changed only the item's title", async () => {
  const { doc, prose, sent, answer } = openNote();
  prose.type("One");
  // The text in the conflict is still the empty one that the note was opened with, so nobody else
  // has touched it, and the edit is repeated on revision 2 by itself.
  await answer(conflict("power", 2, ""));
  await answer({ ok: true, rev: 3 });
  expect([sent, doc.state.held, doc.state.saving]).toMatchObject([
    [{ base: 1 }, { text: "One", base: 2 }],
    null,
    "saved",
  ]);
});

test("a title that is typed asks about another one, also when a text was saved since", async () => {
  const { doc, editing, prose, sent, answer } = openNote();
  editing.titled(true);
  prose.type("One");
  const theirs = (rev: number, text: string) => ({
    ok: false,
    errors: [],
    conflicts: [{ id: "power", rev, current: { title: "Theirs", text } }],
  });
  await answer(theirs(2, ""));
  await answer({ ok: true, rev: 3 });
  const op = (base: number): BriefOp => ({ op: "note", id: "power", title: "Mine", base });
  // The text was repeated on revision 2 over somebody else's title, so that save must not raise
  // the title's base. It stays 1 and the hub reports the clash; on base 3 "Mine" would replace
  // "Theirs" unasked.
  void editing.send(op, undefined, () => ({ title: "Power" }));
  await answer(theirs(3, "One"));
  expect([sent.map(({ base }) => base), doc.state.held !== null]).toEqual([[1, 2, 1], true]);
});

test("an open text follows what others make of it, unless something else is typed there", async () => {
  const { prose, sent, answer, onNews } = openNote();
  prose.read({ text: "Theirs", rev: 3 });
  prose.type("Theirs and mine");
  prose.read({ text: "Theirs again", rev: 4 });
  expect([prose.text, onNews.mock.calls]).toEqual(["Theirs and mine", [["Theirs"]]]);
  // What was typed is taken back before it is sent.
  prose.type("Theirs");
  // The text equals the last one that was read before typing, so nothing is left to send, and the
  // reading of revision 4 that was put off is shown now.
  await vi.runAllTimersAsync();
  expect(prose.text).toBe("Theirs again");
  prose.type("Mine");
  await answer({ ok: true, rev: 5 });
  expect(sent).toMatchObject([{ text: "Mine", base: 4 }]);
  // Read before the save.
  prose.read({ text: "Theirs again", rev: 4 });
  // The save made revision 5, so a late reading of revision 4 is ignored.
  expect(prose.text).toBe("Mine");
});

test("a conflict tells what the item is by now, and Keep mine is based on that", async () => {
  let rev = 2;
  const sent: BriefOp[] = [];
  const { client } = fakeHub(async (method: string, { ops }: { ops: BriefOp[] }) => {
    const summary = { text: `Theirs ${rev}`, rev, by: { kind: "person" } };
    if (method !== "brief.edit") return { brief: { summary } };
    sent.push(...ops);
    // This hub takes an edit only on the current revision, so a base of 1 or 2 would clash again
    // once `rev` is 3.
    return ops[0]!.base === rev ? { ok: true, rev: rev + 1 } : conflict("summary", rev, summary.text);
  });
  const doc = new BriefDocument(client, "project", () => {});
  const edit = doc.edit([{ op: "summary", text: "Mine", base: 1 }]);
  await vi.runAllTimersAsync();
  rev = 3;
  doc.reload();
  await vi.runAllTimersAsync();
  expect(doc.state.held?.conflicts).toMatchObject([{ rev: 3, current: { text: "Theirs 3" } }]);
  doc.keepMine();
  // The edit's promise stays open through the conflict and is settled by Keep mine. It is awaited
  // first, so the bases are read after the second op has gone out.
  expect([await edit, sent.map(({ base }) => base)]).toEqual([{ saved: true, rev: 4 }, [1, 3]]);
});

test("a second conflict answers the first one's caller, and Keep mine can conflict again", async () => {
  const { doc, sent, answer } = openNote();
  const first = doc.edit([{ op: "requirement", id: "REQ-1", status: "agreed", base: 1 }]);
  const second = doc.edit([{ op: "summary", text: "Mine", base: 1 }]);
  await answer(conflict("REQ-1", 2));
  await answer(conflict("summary", 3));
  // The second conflict takes the place of the first, whose caller would otherwise wait for good.
  expect([await first, doc.state.saving]).toEqual([{ saved: false, theirs: false }, "unsaved"]);
  doc.keepMine();
  await answer(conflict("summary", 4));
  doc.keepMine();
  await answer({ ok: true, rev: 5 });
  expect([await second, sent.map(({ base }) => base)]).toEqual([{ saved: true, rev: 5 }, [1, 1, 3, 4]]);
});

test("a conflict still asks when Keep mine has met no hub", async () => {
  const { doc, sent, answer } = openNote();
  const edit = doc.edit([{ op: "question", id: "Q-1", status: "answered", answer: "Bottom", base: 1 }]);
  await answer(conflict("Q-1", 2));
  doc.keepMine();
  await answer(new CodedError("disconnected", "Not connected to the hub."));
  // The conflict is still held after the lost request, so Keep mine can be pressed again, on the
  // same base 2.
  expect(doc.state).toMatchObject({ held: {}, saving: "unsaved" });
  doc.keepMine();
  await answer({ ok: true, rev: 3 });
  expect([await edit, sent.at(-1)]).toMatchObject([
    { saved: true, rev: 3 },
    { answer: "Bottom", base: 2 },
  ]);
});

test("Keep mine saves what the form shows by then, and nothing while that can't be saved", async () => {
  const { doc, sent, answer } = openNote();
  let text = "Mine";
  // A form gives null when it shows nothing that can be saved, here when its text is empty.
  doc.showForm("REQ-1", () => (text ? { op: "requirement", id: "REQ-1", text } : null));
  const keep = async (typed: string) => {
    const saved = doc.edit([{ op: "requirement", id: "REQ-1", text: "Mine", base: 1 }], undefined, true);
    await answer(conflict("REQ-1", 2));
    text = typed;
    doc.keepMine();
    return saved;
  };
  expect([await keep(""), sent.length]).toEqual([{ saved: false, theirs: false }, 1]);
  const kept = keep("Mine, too");
  // Gives `keep` time to answer its own conflict and press Keep mine, so that the next answer goes
  // to the second request.
  await vi.runAllTimersAsync();
  await answer({ ok: true, rev: 3 });
  expect([await kept, sent.at(-1)]).toMatchObject([{ saved: true }, { text: "Mine, too", base: 2 }]);
});

test("an edit that meets no hub is told from a refused one, and its error goes when the hub is back", async () => {
  let failure: Error | null = null;
  const request = async () => {
    if (failure) throw failure;
    return {};
  };
  const doc = new BriefDocument(fakeHub(request).client, "project", () => {});
  const read = () => {
    failure = null;
    doc.reload();
    return doc.reading;
  };
  await read();
  // The message doesn't speak of a connection, and the plain error further down begins with
  // "Disconnected": being away is told by the code, not by the words.
  failure = new CodedError("disconnected", "In any words.");
  expect(await doc.edit([])).toMatchObject({ saved: false, away: true });
  expect(doc.state.error).toBe("In any words.");
  await read();
  expect(doc.state.error).toBeNull();
  failure = new Error("Disconnected pins.");
  expect(await doc.edit([])).toMatchObject({ saved: false, away: false });
  await read();
  // A successful read clears the error of a lost connection, but not that of an edit that failed
  // for another reason.
  expect(doc.state.error).toBe("Disconnected pins.");
});

test("why the Brief could not be read is said until it can be", async () => {
  let isGone = false;
  const request = async () => {
    if (isGone) throw new Error("The folder is gone.");
    return {};
  };
  const doc = new BriefDocument(fakeHub(request).client, "project", () => {});
  const errors = [];
  // The loop assigns the outer variable, which the request reads when it is made.
  for (isGone of [false, true, false]) {
    doc.reload();
    await doc.reading;
    errors.push(doc.state.error);
  }
  expect(errors).toEqual([null, "The folder is gone.", null]);
});
