/*
 * Holds `fold` and `foldAll` to two kinds of promises. A long random history, folded once as a
 * whole when the tests are collected, is the yardstick for folding step by step, in two parts, and
 * in a bare JavaScript context. After that come short histories written by hand, where a helper
 * puts a project and a chat in front of the given events and hands back the state, so that ids and
 * times can be worked out from an event's position. Each such case folds from an empty state and
 * shares nothing with the next. The last test leaves folding aside and tries the guards for modes
 * and anchors on values from outside.
 */
import { execFileSync } from "node:child_process";
import { isDeepStrictEqual } from "node:util";
import type { EventBody, HubEvent } from "@gavrovesk/protocol/events";
import { fold, foldAll } from "@gavrovesk/protocol/fold";
import { emptyState, type HubState, isThreadAnchor, isThreadMode, type ThreadItem } from "@gavrovesk/protocol/state";
import { describe, expect, test } from "vitest";
import { randomEvents } from "../../../testing/events.js";
import { rounds } from "../../../testing/kicad.js";

/**
 * Position decides both numbers: the third body gets `seq` 3 and `at` 3000. Expected times such as
 * 3000 or 7000 below, and ids such as `steps-3`, are read off this.
 */
const numbered = (bodies: Iterable<EventBody>): HubEvent[] =>
  Array.from(bodies, (body, i) => ({ ...body, seq: i + 1, at: 1000 * (i + 1) }));

/**
 * Freezes a value and all that it holds, in place. Modules run in strict mode, so a later write to
 * any of it throws instead of passing silently.
 */
function freeze(value: unknown): void {
  // What is frozen already is not walked again. States that follow each other share most of their
  // parts, so without this each event would cost a walk through the whole state. It relies on
  // frozen things having been frozen here, down to the bottom.
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return;
  // The outer object goes first, so that a value that contained itself would be met as frozen and
  // the recursion would end.
  Object.freeze(value);
  for (const inner of Object.values(value)) freeze(inner);
}

describe("any history", () => {
  // The three tests of this group share these events, and the first of them freezes them in place.
  const events = numbered(randomEvents(rounds(20_000)));
  // Folded while the tests are collected, before anything is frozen, and then the expected result
  // of all three.
  const whole = foldAll(events);

  test("one event after another, without touching what was there, gives the state of the whole", () => {
    // The empty state is frozen too, so that even the first event has to produce a new object.
    const start = emptyState();
    freeze(start);
    const end = events.reduce((state, event) => {
      // Frozen before it is folded: `fold` may keep parts of an event in the state, but may not
      // write to the event.
      freeze(event);
      const next = fold(state, event);
      // This state goes into the next `fold`, which would throw if it changed its input rather
      // than copying what differs.
      freeze(next);
      return next;
    }, start);
    // `isDeepStrictEqual` tells a missing key from one that is `undefined`, which `toEqual` does
    // not. Comparing a boolean also spares a failure the printing of two very large states.
    expect(isDeepStrictEqual(end, whole)).toBe(true);
    // This and the next line keep the comparison from being empty: the random history must have
    // made more than one project and a chat of over 500 items.
    expect(Object.keys(whole.projects).length).toBeGreaterThan(1);
    expect(Math.max(...Object.values(whole.threads).map((thread) => thread.items.length))).toBeGreaterThan(500);
  });

  test("any beginning folded, then the rest", () => {
    // The ends count as well. With 0 the first part is an empty list and the second does
    // everything; with 1 the second part is empty and has to give back the state it was handed.
    for (const share of [0, 0.1, 0.5, 0.9, 1]) {
      // A share seldom falls on a whole event: of 15 events, 0.1 would be 1.5, and the cut comes
      // after the second.
      const cut = Math.round(events.length * share);
      const middle = foldAll(events.slice(0, cut));
      // `foldAll` takes this state as its start, and being frozen it shows that the start is not
      // written to.
      freeze(middle);
      expect(isDeepStrictEqual(foldAll(events.slice(cut), middle), whole)).toBe(true);
    }
  });

  test("the same state comes out where there is nothing of Node", () => {
    // Runs in a child process. The new context has the language's own built-ins but no `process`,
    // `Buffer` or `require`, so a module that reached for one of them would fail. The source is
    // handed over as it is, so it has to be JavaScript, and names are resolved as URLs against the
    // importer, so imports have to be relative. The map gives one instance per address, which also
    // lets modules import each other in a circle. Events go in and the state comes out as text, so
    // no object crosses from one context to the other.
    const script = `
      import { readFileSync } from "node:fs";
      import vm from "node:vm";
      const context = vm.createContext();
      const modules = new Map();
      function load(url) {
        if (!modules.has(url.href))
          modules.set(url.href, new vm.SourceTextModule(readFileSync(url, "utf8"), { context, identifier: url.href }));
        return modules.get(url.href);
      }
      const main = load(new URL(process.argv[1]));
      await main.link((name, from) => load(new URL(name, from.identifier)));
      await main.evaluate();
      context.foldAll = main.namespace.foldAll;
      context.text = readFileSync(0, "utf8");
      process.stdout.write(vm.runInContext("JSON.stringify(foldAll(JSON.parse(text)))", context));
    `;
    // A file URL as a string, which the script turns back into a `URL`. Within this test the name
    // hides the imported `fold`.
    const fold = import.meta.resolve("@gavrovesk/protocol/fold");
    // `SourceTextModule` exists only under the first flag. The last one lets the script given with
    // `-e` use `import` and a top-level `await`.
    const flags = ["--experimental-vm-modules", "--no-warnings", "--input-type=module"];
    // With `-e` there is no script path, so the first extra argument is `process.argv[1]`. The
    // events go through standard input, and the buffer is raised to 1 GiB because `execFileSync`
    // throws when the output outgrows it.
    const text = execFileSync(process.execPath, [...flags, "-e", script, fold], {
      input: JSON.stringify(events),
      encoding: "utf8",
      maxBuffer: 2 ** 30,
    });
    // The state made a trip through JSON, so this also holds that it has nothing JSON would lose:
    // a key set to `undefined` in `whole` would make the two differ.
    expect(isDeepStrictEqual(JSON.parse(text), whole)).toBe(true);
  });
});

describe("a chat", () => {
  // Spread into each event that belongs to the chat, so that they all name the same thread.
  const chat = { threadId: "chat" };
  const added: EventBody = { type: "ProjectAdded", projectId: "amp", name: "Amplifier", root: "/amp" };
  const created: EventBody = {
    type: "ThreadCreated",
    ...chat,
    projectId: "amp",
    title: "New chat",
    harness: "agent",
    mode: "review",
  };
  /** The chat and its project after these events; the first of them has `seq` 3. */
  const after = (...bodies: EventBody[]) => {
    // The project takes `seq` 1 and the chat `seq` 2, so the first body given happens at 3000.
    const state = foldAll(numbered([added, created, ...bodies]));
    return { state, thread: state.threads.chat!, project: state.projects.amp! };
  };
  const started = (turnId: string): EventBody => ({ type: "TurnStarted", ...chat, turnId });
  const tool = (toolId: string): EventBody => ({
    type: "ToolStarted",
    ...chat,
    toolId,
    name: "Read",
    input: {},
    doing: null,
  });
  // One word for each item: a tool call gives its state, anything else its kind, so a whole chat
  // can be compared as a short list.
  const states = (items: readonly ThreadItem[]) => items.map((item) => (item.kind === "tool" ? item.state : item.kind));

  // The turn that ends is `other` while `mine` runs. Both tools are stopped at 6000, yet `mine`
  // keeps running since 3000. The answer for `a` comes at 7000, turns its `stopped` into `error`
  // and moves `updatedAt`.
  test("the end of a turn stops every running tool, but only its own turn; a late answer still counts", () => {
    const ended: EventBody = { type: "TurnEnded", ...chat, turnId: "other", status: "failed" };
    const { thread } = after(started("mine"), tool("a"), tool("b"), ended, {
      type: "ToolEnded",
      ...chat,
      toolId: "a",
      ok: false,
      reason: "Timed out",
    });
    expect(states(thread.items)).toEqual(["error", "stopped", "turn-end"]);
    expect(thread).toMatchObject({ runningTurn: "mine", runningSince: 3000, updatedAt: 7000 });
  });

  // The three settings arrive at 4000, 5000 and 6000 and all take effect, but `updatedAt` stays at
  // 3000, when the turn started.
  test("a chat keeps its time when the person renames it, or chooses its mode or model", () => {
    const { thread } = after(
      started("mine"),
      { type: "ThreadRenamed", ...chat, title: "Horn" },
      { type: "ThreadModeSet", ...chat, mode: "plan" },
      { type: "ThreadModelSet", ...chat, model: "large" },
    );
    expect(thread).toMatchObject({ title: "Horn", mode: "plan", model: "large", updatedAt: 3000 });
  });

  // Three ways to know that a call did its work though no `ToolEnded` came: a step that names it,
  // a draft that names it, and a step that is recorded only after its turn has ended.
  test("a call that was cut off after its change was recorded did what it says", () => {
    const files = [{ status: "M" as const, path: "amp.kicad_sch" }];
    // The step names `a` and nothing names `b`, so when the turn is interrupted `a` counts as `ok`
    // and `b` as `stopped`.
    const { thread } = after(
      started("mine"),
      { type: "TurnBaseRecorded", ...chat, turnId: "mine", commit: "c0", tree: null },
      tool("a"),
      tool("b"),
      { type: "StepRecorded", ...chat, step: { commit: "c1", parent: "c0", toolId: "a", files, tree: "t1" } },
      { type: "TurnEnded", ...chat, turnId: "mine", status: "interrupted" },
    );
    expect(states(thread.items)).toEqual(["ok", "stopped", "turn-end"]);

    const draft = { base: "c0", head: "d1", files, summary: [] };
    // The same with staged work: the `toolId` of `DraftChanged` is the evidence here, and no step
    // is recorded.
    const { thread: staged } = after(
      started("mine"),
      tool("a"),
      tool("b"),
      { type: "DraftChanged", ...chat, ...draft, toolId: "a" },
      { type: "TurnEnded", ...chat, turnId: "mine", status: "interrupted" },
    );
    expect(states(staged.items)).toEqual(["ok", "stopped", "turn-end"]);

    const late = { commit: "c2", parent: "c1", toolId: "b", files, tree: "t2" };
    // Here the end comes first and stops `b`; the step then turns it to `ok`. No turn is running
    // any more, so the event's own `turnId` is what puts `c2` among the steps of `mine`.
    const { thread: told } = after(
      started("mine"),
      { type: "TurnBaseRecorded", ...chat, turnId: "mine", commit: "c1", tree: null },
      tool("b"),
      { type: "TurnEnded", ...chat, turnId: "mine", status: "interrupted" },
      { type: "StepRecorded", ...chat, turnId: "mine", step: late },
    );
    expect([states(told.items), told.turns.mine!.steps]).toEqual([["ok", "turn-end"], ["c2"]]);
  });

  test("a message starts a proposed piece of work, once, and never in Plan", () => {
    // As the first event after the chat it has `seq` 3, and the id of its item is made from that:
    // `steps-3`, which the messages below name in `starts`.
    const proposed: EventBody = {
      type: "NextStepsProposed",
      ...chat,
      turnId: null,
      summary: "",
      steps: ["Place U1"],
      assumptions: [],
      mode: "review",
      blockers: [],
    };
    // The mode serves as the message's id too, so two messages of one case do not share an id.
    const start = (mode: "plan" | "review" | "direct"): EventBody => {
      return { type: "MessageAdded", ...chat, messageId: mode, role: "user", text: "Go", mode, starts: "steps-3" };
    };
    const startedIn = (...bodies: EventBody[]) => after(proposed, ...bodies).thread.items[0];
    // A Plan message that names the proposal leaves it open, so a later message can still start
    // it. In the next line `direct` does so, and `review`, coming after it, does not replace it.
    expect(startedIn(start("plan"))).toMatchObject({ started: null });
    expect(startedIn(start("plan"), start("direct"), start("review"))).toMatchObject({ started: "direct" });
  });

  // A report gives the session's cost so far, so only what it adds to the last report is counted:
  // 0.5 and then 0.8 make 0.8, not 1.3. A report without a cost adds nothing. A new session starts
  // from nothing, so 0.2 brings the sum to 1. When 0.1 follows 0.2 the count has begun again, and
  // the whole 0.1 is added, which gives 1.1.
  test("costs are counted from what the session had cost before", () => {
    const cost = (costUsd: number | null): EventBody => {
      const tokens = { input: 10, output: 1, cacheRead: 0, cacheWrite: 0 };
      const usage = { ...tokens, costUsd, model: null, context: null, contextWindow: null };
      return { type: "UsageRecorded", ...chat, turnId: "t", usage };
    };
    const session = (sessionId: string): EventBody => ({ type: "SessionBound", ...chat, sessionId });
    const reports = [session("one"), cost(0.5), cost(0.8), cost(null), session("two"), cost(0.2), cost(0.1)];
    // One fold for each beginning of the list, so the sums show the state after every single
    // report.
    const sums = reports.map((_, i) => after(...reports.slice(0, i + 1)).thread.usage);
    // Sums of fractions are rounded to nine places before they are compared; `&&` lets the `null`
    // from before the first cost through.
    expect(sums.map((sum) => sum.costUsd && +sum.costUsd.toFixed(9))).toEqual([null, 0.5, 0.8, 0.8, 0.8, 1, 1.1]);
    // `reported` is what the next report is measured against: a report without a cost keeps it, a
    // new session clears it.
    expect(sums.map((sum) => sum.reported)).toEqual([null, 0.5, 0.8, 0.8, null, 0.2, 0.1]);
    // Turns and tokens are added up for all five reports, including the one whose cost is `null`.
    expect(sums.at(-1)).toMatchObject({ turns: 5, input: 50, last: { costUsd: 0.1 } });
  });

  test("the running turn pairs its first check with its latest", () => {
    // Each pair is the count before and after an edit. Without `counts` nobody counted; `checked`
    // alone says that a check ran but gave no numbers.
    const edited = (counts?: { drc: [number, number]; open: [number, number] }, checked?: true): EventBody => {
      const edit = { ...chat, projectId: "amp", files: ["amp.kicad_pcb"], summary: [] };
      return { type: "DesignEdited", ...edit, ...(checked && { checked }), ...(counts && { counts }) };
    };
    // Starts turn `t` first and gives what is kept about its changes, or `undefined` when nothing
    // is.
    const turn = (...bodies: EventBody[]) => after(started("t"), ...bodies).thread.designTurns?.t;
    const first = edited({ drc: [3, 1], open: [9, 9] });
    const second = edited({ drc: [1, 0], open: [9, 7] });
    // The first number comes from the first edit and the last from the latest: `[3, 1]` and `[1,
    // 0]` make `[3, 0]`.
    expect(turn(first, second)).toEqual({ changes: 2, board: true, drc: [3, 0], open: [9, 7], stale: false });
    // An edit without counts leaves the old numbers standing but marks them as stale.
    expect(turn(first, edited())).toMatchObject({ drc: [3, 1], stale: true });
    expect(turn(edited(undefined, true))).toMatchObject({ drc: null, stale: false });
    // No turn is running here, so there is none that the edit could be counted for.
    expect(after(edited()).thread.designTurns).toBeUndefined();
    // A check of the board replaces the latest numbers and ends the staleness, but is not a change
    // itself: `changes` stays at 2 and the first numbers at 3 and 9.
    expect(turn(first, edited(), { type: "BoardChecked", ...chat, counts: { drc: [2, 2], open: [8, 8] } })).toEqual({
      ...{ changes: 2, board: true, drc: [3, 2], open: [9, 8], stale: false },
    });
    const staged = { type: "PcbEdited", ...chat, inDraft: true } as unknown as EventBody;
    expect(turn(first, staged)).toMatchObject({ drc: [3, 1], stale: true });
    // An edit that a start of the hub found: what was checked before it is no longer so.
    const ended: EventBody = { type: "TurnEnded", ...chat, turnId: "t", status: "interrupted" };
    // After the end of the turn no running turn is left to charge, so the edit names `t` itself.
    const late = { ...edited(), turnId: "t" } as EventBody;
    expect(turn(first, ended, late)).toMatchObject({ changes: 2, drc: [3, 1], stale: true });
    // What another chat left open meanwhile is not this one's.
    const path = "amp.kicad_pcb";
    const step = { commit: "c", parent: null, toolId: null, files: [], tree: "", others: [{ path, by: "other" }] };
    const later = edited({ drc: [5, 5], open: [12, 11] });
    // The turn had left 1 violation and 9 open connections, and the next edit found 5 and 12. The
    // difference, 4 and 3, goes to `others`, while the turn's own pairs still run from its first
    // number to the latest.
    expect(turn(first, { type: "StepRecorded", ...chat, step }, later)).toMatchObject({
      drc: [3, 5],
      open: [9, 11],
      others: { drc: 4, open: 3, since: false },
    });

    // What was staged counts for as long as it is.
    const draft: EventBody = { type: "DraftChanged", ...chat, base: null, head: "h", files: [], summary: [] };
    const closed = (outcome: "approved" | "discarded"): EventBody => {
      return { type: "DraftClosed", ...chat, outcome, files: [], before: null, step: null };
    };
    // While a draft is open, `unstaged` keeps the turn as it was before staging, which is what a
    // discard goes back to.
    expect(turn(first, draft)).toMatchObject({ changes: 2, unstaged: turn(first) });
    // Staging twice must not overwrite that copy, or the discard would bring back a turn with one
    // draft still counted.
    expect(turn(first, draft, draft, closed("discarded"))).toEqual(turn(first));
    // A turn that did nothing but stage has nothing to go back to, so its entry disappears.
    expect(turn(draft, closed("discarded"))).toBeUndefined();
    // Approval keeps the staged change in the count and notes that it came by way of a draft.
    expect(turn(first, draft, closed("approved"))).toEqual({
      ...turn(first),
      changes: 2,
      wasStaged: true,
      approved: 1,
    });
  });

  test("staged changes count as what they do to the board that others have changed since", () => {
    const draft: EventBody = { type: "DraftChanged", ...chat, base: null, head: "h", files: [], summary: [] };
    // A staged step is two events, the draft and the edit of the board; a direct one is the edit
    // alone.
    const staged = (open: [number, number], inDraft = true) => {
      const edit = { ...chat, inDraft, counts: { drc: [0, 0], open } };
      return [...(inDraft ? [draft] : []), { type: "PcbEdited", ...edit } as unknown as EventBody];
    };
    const reply = (turnId: string, ...bodies: EventBody[]): EventBody[] => {
      return [started(turnId), ...bodies, { type: "TurnEnded", ...chat, turnId, status: "completed" }];
    };
    // The pending changes counted again on today's board. `null` stands for a check that came to
    // no counts, and then there is no entry for a step either.
    const checked = (open: [number, number] | null): EventBody => {
      const steps = open ? [{ open }] : [];
      return { type: "DraftChecked", ...chat, counts: open && { drc: [0, 0], open }, steps };
    };
    // Two views of the same history: for each turn its open connections and those put down to
    // others, or `null` where they are stale, and for each board step in the chat its own pair.
    const told = (...bodies: EventBody[]) => {
      const { designTurns, items } = after(...bodies).thread;
      const steps = items.flatMap((item) => (item.kind === "pcb-step" ? [item.open] : []));
      return [
        Object.values(designTurns!).map(({ open, others, stale }) => (stale ? null : [open, others?.open])),
        steps,
      ];
    };
    const one = reply("t", ...staged([2, 4]));
    // The staged `[2, 4]` is replaced by what was counted now, in the turn and in the step alike.
    // A check without counts, in the next line, makes the turn stale and takes the numbers from
    // the step.
    expect(told(...one, checked([2, 6]))).toEqual([[[[2, 6], undefined]], [[2, 6]]]);
    expect(told(...one, checked(null))).toEqual([[null], [undefined]]);
    // What the reply had done before stays its own, and what came in between is others'.
    const mixed = reply("t", ...staged([1, 2], false), ...staged([2, 4]));
    // The direct step keeps its `[1, 2]`. The draft now starts from 5 where the reply had left 2,
    // so 3 belong to others, and the turn runs from its own first 1 to 9.
    expect(told(...mixed, checked([5, 9]))).toEqual([
      [[[1, 9], 3]],
      [
        [1, 2],
        [5, 9],
      ],
    ]);
    // Two replies staged into one draft: the first from 2 to 4, the second from 4 to 3, together
    // one more than before.
    const two = [...one, ...reply("u", ...staged([4, 3]))];
    // From 7 to 8 is also one more, so each reply's share still holds and nothing changes. From 7
    // to 9 is two more, which cannot be divided between the replies, so both become stale.
    expect(told(...two, checked([7, 8]))[0], "as much as was staged").toEqual(told(...two)[0]);
    expect(told(...two, checked([7, 9]))[0], "nobody knows by which reply").toEqual([null, null]);
  });

  test("staged board steps and saved parts tell what became of them", () => {
    const amp = { ...chat, projectId: "amp", summary: [] };
    const step = { ...amp, turnId: "t", ops: [], readback: false, drc: null, kicad: null, step: null };
    const part = { partId: "p", name: "U", footprint: "", checks: [] };
    // Four events make three items, because `PartSaved` writes to the item of the part that was
    // made. The `{}` below takes whatever the third item is and holds the list to that length.
    const staged = (outcome: "approved" | "discarded") =>
      after(
        { type: "PartMade", ...amp, ...part },
        { type: "PartSaved", ...chat, projectId: "amp", partId: "p", symbol: "P:U", footprint: "P:F", inDraft: true },
        { type: "PcbEdited", ...step, inDraft: true },
        { type: "DraftClosed", ...chat, outcome, files: [], before: null, step: null },
      ).thread.items;
    // Approval keeps the saved part and takes it out of the draft; a discard resets `saved` to
    // `null`, as if the part had only been made. The board step stays in the chat either way and
    // tells how it closed.
    expect(staged("approved")).toMatchObject([{ saved: { inDraft: false } }, { closed: "approved" }, {}]);
    expect(staged("discarded")).toMatchObject([{ saved: null }, { closed: "discarded" }, {}]);
  });

  test("comments on pending changes share their fate", () => {
    const by = { kind: "person" } as const;
    // `draft` names the chat whose pending changes the comment is about, or is `null` for one on
    // the design as it stands.
    const comment = (commentId: string, draft: string | null): EventBody => {
      return {
        type: "CommentAdded",
        projectId: "amp",
        commentId,
        anchor: { ref: "U1" },
        text: "Hot",
        author: by,
        draft,
      };
    };
    // Resolves the older comment as part of the draft, so this too depends on how the draft
    // closes.
    const resolved = { projectId: "amp", commentId: "old", resolved: true, by, note: null, draft: "chat" };
    const close = (outcome: "approved" | "discarded") => {
      const closed: EventBody = { type: "DraftClosed", ...chat, outcome, files: [], before: null, step: null };
      return after(comment("old", null), comment("new", "chat"), { type: "CommentResolved", ...resolved }, closed)
        .project.comments;
    };
    // A discard removes the comment made on the draft and opens the older one again. Approval
    // keeps both and clears their `draft`, so that a later draft of the same chat cannot take them
    // along.
    expect(close("discarded")).toMatchObject([{ id: "old", resolved: null }]);
    expect(close("approved")).toMatchObject([
      { id: "old", resolved: { draft: null } },
      { id: "new", draft: null },
    ]);
  });

  test("a part is replaced with what is new of it, first of its symbol and its value", () => {
    const value = { name: "Value", from: "1k", to: "2k" };
    const number = { name: "MPN", from: null, to: "RC0603" };
    // All three replace a part of `Device:R`. A new symbol is named together with the new value.
    // With the symbol unchanged the value alone is named, even where another field comes before
    // it. Only when neither changed does another field stand in, under its own name.
    const cases = [
      ["Device:C", [value]],
      ["Device:R", [number, value]],
      ["Device:R", [number]],
    ] as const;
    const swaps = cases.map(([to, fields]): EventBody => {
      const lists = { refs: ["R1"], pins: [], newPins: [], errors: [], warnings: [], board: null };
      const swap = { ...lists, ref: "R1", from: "Device:R", to, fields, footprint: { from: null, to: null } };
      return { type: "PartSwapped", projectId: "amp", threadId: null, swap, files: [], inDraft: false, before: "b" };
    });
    expect(after(...swaps).project.swaps!.map(({ to }) => to)).toEqual(["Device:C, 2k", "2k", "MPN RC0603"]);
  });

  test("a bench's run on staged changes is theirs until they close, and never the project's", () => {
    const bench = { projectId: "amp", turnId: null, benchId: "SB-1", benchName: "Ripple" };
    // Gives just the part of a run that tells one from another, hence the cast.
    const ran = (id: string, more: object): EventBody =>
      ({ type: "SimRan", ...chat, ...bench, run: { id }, ...more }) as EventBody;
    const staged: EventBody = { type: "DraftChanged", ...chat, base: null, head: "h", files: [], summary: [] };
    const closed: EventBody = {
      type: "DraftClosed",
      ...chat,
      outcome: "discarded",
      files: [],
      before: null,
      step: null,
    };
    // Run `b` was overtaken, so it does not take the place of `a`, and staging once more keeps
    // what was run on the draft.
    const events = [staged, ran("a", { drafted: true }), ran("b", { drafted: true, overtaken: true }), staged];
    const { thread, project } = after(ran("own", {}), ...events);
    expect([thread.draft?.runs, project.sim?.runs]).toEqual([{ "SB-1": { id: "a" } }, { "SB-1": { id: "own" } }]);
    // The runs go with the draft that closes; the next draft of the same chat starts without them.
    expect(after(...events, closed, staged).thread.draft?.runs).toBeUndefined();
  });

  test("a file that an earlier hub noted as open in KiCad is one that others may have written", () => {
    const others = [{ path: "a.kicad_sch", by: null, too: true, open: true } as const];
    const step = { commit: "c", parent: null, toolId: null, files: [], tree: "t", others };
    // The old `open` is turned into `unsure` while folding, so that readers of the state need to
    // know only one of the two.
    const { thread } = after({ type: "StepRecorded", ...chat, step });
    expect(thread.steps[0]!.others).toEqual([{ path: "a.kicad_sch", by: null, too: true, unsure: true }]);
  });

  test("the version before the design's last change is known, whoever made that", () => {
    // A step of this chat names a commit and the tree it holds. The fold compares trees to see
    // whether the design really changed.
    const step = (commit: string, tree: string): EventBody => ({
      type: "StepRecorded",
      ...chat,
      step: { commit, parent: null, toolId: null, files: [], tree },
    });
    const found = (tree: string, commit?: string): EventBody => {
      return { type: "DesignObserved", projectId: "amp", tree, ...(commit && { commit }) };
    };
    const trees = (beforeTree: string, afterTree: string) => ({ beforeTree, afterTree });
    // Brings its own version from before, `late`, which no earlier event named, and that one wins
    // over what the fold last knew.
    const restored: EventBody = {
      ...{ type: "DesignRestored", projectId: "amp", to: "a", before: "late", after: "e", ...trees("t9", "t1") },
      ...{ files: [], threadId: null, undo: true },
    };
    const applied: EventBody = {
      ...{ type: "DesignApplied", projectId: "amp", source: { kind: "tune", id: "A1" }, label: "tune" },
      ...{ files: [], summary: [], before: "saved", after: "f" },
    };
    // Each row is an event and the version that comes before the design's last change once it is
    // folded. Step `d` finds the tree `t3` that is already there, so it is no change and `b`
    // stays. A restore and an applied change say themselves what came before them. `found("t5")`
    // gives no commit, so after the next change there is no version to name, and the last row
    // expects `null`.
    const story: [EventBody, string | null][] = [
      [found("t1", "a"), null],
      [step("b", "t2"), "a"],
      [found("t3", "c"), "b"],
      // Another chat records what it finds.
      [step("d", "t3"), "b"],
      [restored, "late"],
      [found("t4", "f"), "e"],
      [applied, "saved"],
      // An earlier hub did not name the version.
      [found("t5"), "f"],
      [step("g", "t6"), null],
    ];
    const bodies = story.map(([body]) => body);
    // Every beginning of the story is folded anew and all results are compared at once, so a
    // failure shows the whole row of versions.
    expect(story.map((_, i) => after(...bodies.slice(0, i + 1)).project.previous)).toEqual(
      story.map(([, previous]) => previous),
    );
  });

  test("events of strangers and of newer hubs change only `seq`", () => {
    const { state } = after();
    // The id `constructor` is found on any plain object through its prototype, so threads have to
    // be looked up among own keys. The last one names a chat that exists, and its unknown type
    // still may not touch even that chat's time.
    const strangers = [
      { type: "ThreadRenamed", threadId: "constructor", title: "Gone" },
      {
        type: "StepRecorded",
        threadId: "gone",
        step: { commit: "c", parent: null, toolId: null, files: [], tree: "t" },
      },
      { type: "ProjectMoved", projectId: "gone", root: "/" },
      { type: "LayoutPhaseProposed" },
      { type: "SomethingNew", threadId: "chat" } as unknown as EventBody,
    ] satisfies EventBody[];
    // Each is folded onto the same state, not onto the result before it. `seq` has to move on all
    // the same, since it says how far the log has been read.
    for (const body of strangers)
      expect(fold(state, { ...body, seq: 9, at: 9 })).toEqual({ ...state, seq: 9 } as HubState);
  });
});

test("modes and anchors from outside", () => {
  // The match is exact: `Plan` with a capital is refused, as are values that are not text.
  expect(["plan", "review", "direct", "Plan", null, 0].map(isThreadMode)).toEqual([
    true,
    true,
    true,
    false,
    false,
    false,
  ]);
  // A name of 200 characters is the longest that passes; 201 is refused below.
  for (const anchor of [{ ref: "R5" }, { net: "VBUS" }, { net: "N".repeat(200) }])
    expect(isThreadAnchor(anchor)).toBe(true);
  // An anchor is an object with either `ref` or `net`: both at once, neither, a pin alone, a blank
  // name, or a list is refused.
  const wrong = [{ ref: " " }, { ref: 5 }, { pin: "4" }, { ref: "R5", net: "VBUS" }, {}, null, ["R5"], "R5"];
  for (const anchor of [...wrong, { net: "N".repeat(201) }]) expect(isThreadAnchor(anchor)).toBe(false);
});
