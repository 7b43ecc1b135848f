import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { CodedError } from "@gavrovesk/protocol/failure";
import { beforeEach, expect, test, vi } from "vitest";
import type { HubClient } from "../../src/client.js";
import { BriefDocument } from "../../src/stages/brief/document.js";
import { editingOf } from "../../src/stages/brief/editing.js";
import { Prose } from "../../src/stages/brief/prose.js";

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

const conflict = (id: string, rev: number) => ({ ok: false, errors: [], conflicts: [{ id, rev }] });

/** A document whose edits wait until the test answers them, and a note of it with its text open. */
function openNote() {
  const sent: BriefOp[] = [];
  const waiting: ((answer: unknown) => void)[] = [];
  const request = (method: string, { ops }: { ops: BriefOp[] }) =>
    new Promise((resolve) => method === "brief.edit" && sent.push(...ops) && waiting.push(resolve));
  const doc = new BriefDocument({ request } as HubClient, "project");
  const editing = editingOf(doc, "power");
  const prose = new Prose(editing, { text: "", rev: 1 }, (text, base) => ({ op: "note", id: "power", text, base }));
  const onEnd = vi.fn();
  const answer = async (answer: unknown) => {
    await vi.runAllTimersAsync();
    waiting.shift()!(answer);
    await vi.runAllTimersAsync();
  };
  return { doc, editing, prose, sent, answer, onEnd, close: prose.open(onEnd) };
}

test("a title and a text typed during a save follow it, each on the revision before, also when the editor has gone", async () => {
  const { doc, editing, prose, sent, answer, close } = openNote();
  prose.type("One");
  await vi.runAllTimersAsync();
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
  expect([sent.length, doc.state.saving]).toEqual([1, "saved"]);
});

test("a second conflict answers the first one's caller, and Keep mine can conflict again", async () => {
  const { doc, sent, answer } = openNote();
  const first = doc.edit([{ op: "requirement", id: "REQ-1", status: "agreed", base: 1 }]);
  const second = doc.edit([{ op: "summary", text: "Mine", base: 1 }]);
  await answer(conflict("REQ-1", 2));
  await answer(conflict("summary", 3));
  expect([await first, doc.state.saving]).toEqual([{ saved: false, theirs: false }, "unsaved"]);
  doc.keepMine();
  await answer(conflict("summary", 4));
  doc.keepMine();
  await answer({ ok: true, rev: 5 });
  expect([await second, sent.map(({ base }) => base)]).toEqual([{ saved: true, rev: 5 }, [1, 1, 3, 4]]);
});

test("an edit that meets no hub is told from a refused one, and its error goes when the hub is back", async () => {
  let failure: Error | null = null;
  const request = async () => {
    if (failure) throw failure;
    return {};
  };
  const doc = new BriefDocument({ request } as unknown as HubClient, "project");
  const read = () => {
    failure = null;
    doc.reload();
    return doc.reading;
  };
  await read();
  failure = new CodedError("disconnected", "In any words.");
  expect(await doc.edit([])).toMatchObject({ saved: false, away: true });
  expect(doc.state.error).toBe("In any words.");
  await read();
  expect(doc.state.error).toBeNull();
  failure = new Error("Disconnected pins.");
  expect(await doc.edit([])).toMatchObject({ saved: false, away: false });
  await read();
  expect(doc.state.error).toBe("Disconnected pins.");
});
