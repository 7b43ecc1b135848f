/*
 * Checks how the hub tells a chat's own changes to design files from those of other chats and of
 * the person, and what it then says to the agent. Many tests play a tool's write by hand in a
 * fixed order: `beforeWrite` records what others left on disk, `hub.writers.noting` runs the write
 * under the chat's name, and `ownStep` records the result. Agents that hang keep a turn open until
 * `hub.interrupt`, so that changes fall inside it. Later assertions read the chat's steps, the
 * hub's events, or the sentence that `changedOutside` makes for the next message.
 */
import { readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { writeFiles } from "@gavrovesk/hub/design/write";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import {
  beforeWrite,
  changedOutside,
  doneWhenCutOff,
  firstStep,
  keptStep,
  namedAnewSince,
  ownStep,
  snapshot,
  stagedSince,
  turnStartsAt,
} from "@gavrovesk/hub/hub/steps";
import { onDriverEvent } from "@gavrovesk/hub/hub/turns";
import type { Walk } from "@gavrovesk/hub/layout/walk";
import { editHead, unchanged } from "@gavrovesk/hub/mcp/design";
import type { ToolContext } from "@gavrovesk/hub/mcp/registry";
import { undoneBy } from "@gavrovesk/protocol/documents";
import type { CheckProblem, Finding } from "@gavrovesk/protocol/kicad/reports";
import { afterEach, expect, it, vi } from "vitest";
import { eventually } from "../../../../testing/wait.js";
import { type Stage, stage } from "./stage.js";

// The clock test fakes `Date`; undone here, the real date is back for the next test even when that
// one fails.
afterEach(() => void vi.useRealTimers());

/**
 * The uuid is the part's place in the list, so `board("R1")` and `board("R1", "R2")` agree on R1
 * and differ by an added R2, while `board("R7")` is the footprint of `board("R1")` under another
 * reference.
 */
const board = (...parts: string[]) =>
  `(kicad_pcb (version 20241229) (layers (0 "F.Cu" signal) (2 "B.Cu" signal))\n${parts
    .map((ref, i) => `(footprint "R" (layer "F.Cu") (uuid "${i}") (at 1 1) (property "Reference" "${ref}"))\n`)
    .join("")})\n`;

/** A chat that has worked a while: its agent waits. */
async function working(scene: Stage) {
  const threadId = scene.hub.createThread(scene.projectId);
  await scene.hub.send(threadId, "Go.");
  return threadId;
}

/**
 * One turn that stays open until it is interrupted, so a test decides what happens during it. `as
 * const` keeps the literal type "polite", which would widen to string in a constant of its own.
 */
const waits = { turns: [[{ hang: "polite" as const }]] };

it("reports a failing history once in a row, and flags design files that a Staged chat changed by hand", async () => {
  const scene = await stage({ watch: false });
  const { hub, root, projectId } = scene;
  const threadId = hub.createThread(projectId, { mode: "review" });
  const said = vi.spyOn(console, "error").mockImplementation(() => {});
  const capture = vi.spyOn(hub.history(projectId), "capture");
  // Null lets the real capture run. `snapshot` must answer null for each failure and a step for
  // the one success.
  for (const failure of ["full", "full", null, "full"]) {
    if (failure) capture.mockRejectedValueOnce(new Error(failure));
    expect((await snapshot(hub, threadId, null)) === null).toBe(failure !== null);
  }
  // Each of the three failures is logged, but only two become events: the second repeats the
  // first, and the success in between makes the fourth round count as new.
  expect(said).toHaveBeenCalledTimes(3);
  expect(scene.events("HistoryFailed")).toMatchObject([
    { threadId, error: "full" },
    { threadId, error: "full" },
  ]);

  writeFileSync(join(root, "amp.kicad_sch"), "(kicad_sch)");
  const step = await snapshot(hub, threadId, "tool-1", true);
  expect(scene.events("StepRecorded").at(-1)).toMatchObject({ step });
  // Null here means that nothing changed since tool-1, not that recording failed; accordingly
  // there is one notice, not two.
  expect(await snapshot(hub, threadId, "tool-2", true)).toBeNull();
  expect(scene.events("GateNotice")).toMatchObject([
    { kind: "outside", text: "Design files changed outside staged changes:", files: ["amp.kicad_sch"] },
  ]);
});

it.each(["hook", "event"])("takes a call for ended whose %s could not be stored", async (told) => {
  const scene = await stage({ watch: false, script: waits });
  const { hub, root } = scene;
  const threadId = await working(scene);
  const call = { tool_name: "Edit", tool_input: { file_path: "amp.kicad_sch" }, tool_use_id: "by-hand" };
  await hub.beforeTool(threadId, call);
  await eventually(() => expect(scene.thread(threadId).sessionId).not.toBeNull());
  writeFileSync(join(root, "amp.kicad_sch"), "(kicad_sch)");
  // Only the next commit fails, which is the one that would store the end of the call. The error
  // must reach whoever reported the end, by the hook or by the driver's event.
  vi.spyOn(hub, "commit").mockImplementationOnce(() => {
    throw new Error("full");
  });
  const ended =
    told === "hook"
      ? hub.toolHook(threadId, call)
      : onDriverEvent(hub, threadId, hub.live.get(threadId)!, { type: "tool.end", toolId: "by-hand", ok: true });
  await expect(ended).rejects.toThrow("full");
  // Saved after the call ended. If the hub still took the call for running, this could pass for
  // the agent's own edit; `by: null` shows that it is credited to no chat.
  writeFileSync(join(root, "amp.kicad_sch"), "(kicad_sch (saved))");
  expect(await snapshot(hub, threadId, null)).toMatchObject({ others: [{ path: "amp.kicad_sch", by: null }] });
});

it.each(["takes too long", "fails"])(
  "tells that a hand edit may hold a save of the person's where recording the design before it %s",
  async (how) => {
    // With 0 ms there is no time to record the design before the edit. In the other case the
    // stage's `WAIT_MS` stands, and the rejected capture below is what stops the recording.
    const scene = await stage({ watch: false, script: waits, ...(how !== "fails" && { beforeHandEditMs: 0 }) });
    const { hub, root, projectId } = scene;
    const threadId = await working(scene);
    if (how === "fails") {
      vi.spyOn(console, "error").mockImplementation(() => {});
      vi.spyOn(hub.history(projectId), "capture").mockRejectedValueOnce(new Error("full"));
    }
    const path = "amp.kicad_sch";
    const call = { tool_name: "Edit", tool_input: { file_path: path }, tool_use_id: "by-hand" };
    await hub.beforeTool(threadId, call);
    writeFileSync(join(root, path), "(kicad_sch)");
    await hub.toolHook(threadId, call);
    const others = scene.thread(threadId).steps.flatMap((step) => step.others ?? []);
    // Without a record from just before the edit, the hub cannot separate the agent's text from a
    // save that came earlier. So the file counts as the chat's and perhaps the person's as well:
    // `too` with `unsure`. Flattening all steps also proves that this is told once.
    expect(others).toEqual([{ path, by: null, too: true, unsure: true }]);
  },
);

it("tells every chat at work the person's save from what another chat writes next", async () => {
  const scene = await stage({ watch: false, script: waits });
  const { hub, root } = scene;
  const [one, two] = [await working(scene), await working(scene)];
  const file = { path: "amp.kicad_sch", data: "(kicad_sch)" };
  // The person's save and the write of chat one go to the same file, and the second replaces the
  // first. Only a record made between them can show that there were two changes.
  writeFileSync(join(root, file.path), "(kicad_sch (saved))");
  expect(await beforeWrite(hub, one)).toBeNull();
  await hub.writers.noting(one, root, () => writeFiles(root, [file]));
  await ownStep(hub, one);
  await snapshot(hub, two, null);
  // Chat two wrote nothing, yet its last two steps name first the person (null) and then chat one.
  // One step for both would have given a single entry and lost the person's save.
  const by = scene.thread(two).steps.map(({ others }) => others?.map(({ by }) => by));
  expect(by.slice(-2)).toEqual([[null], [one]]);
});

it.each(["could not be recorded", "was removed at once"])(
  "tells that the person changed a tool's file as well, and records it as it is, where what the tool wrote %s",
  async (how) => {
    const scene = await stage({ watch: false, script: waits });
    const { hub, root, projectId } = scene;
    const path = "amp.kicad_sch";
    writeFileSync(join(root, path), "(kicad_sch (before))");
    const threadId = await working(scene);
    expect(await beforeWrite(hub, threadId)).toBeNull();
    await hub.writers.noting(threadId, root, () => writeFiles(root, [{ path, data: "(kicad_sch)" }]));
    // The tool's text is gone before any step could record it.
    if (how === "was removed at once") rmSync(join(root, path));
    else {
      vi.spyOn(console, "error").mockImplementation(() => {});
      vi.spyOn(hub.history(projectId), "capture").mockRejectedValueOnce(new Error("full"));
      // Undefined tells that no step was recorded. What the tool wrote is thus still unrecorded
      // when the person saves over it, and the next `beforeWrite` has to account for both.
      expect(await ownStep(hub, threadId)).toBeUndefined();
      writeFileSync(join(root, path), "(kicad_sch (saved))");
    }
    expect(await beforeWrite(hub, threadId)).toBeNull();
    const { commit, others } = scene.thread(threadId).steps.at(-1)!;
    // `too` says that somebody else changed the file besides the chat's tool. Here it comes
    // without `unsure`, because the text on disk differs from what the tool is known to have
    // written.
    expect(others).toEqual([{ path, by: null, too: true }]);
    // A rejected read becomes null, which stands for a file that the version does not hold.
    const found = await hub
      .history(projectId)
      .read(commit, path)
      .then(String, () => null);
    // The step keeps what is on disk now: the person's text or no file at all, not the tool's
    // "(kicad_sch)".
    expect(found).toBe(how === "was removed at once" ? null : "(kicad_sch (saved))");
  },
);

it("starts a turn from the board as KiCad held it when the turn's first change went through KiCad", async () => {
  const scene = await stage({ watch: false, script: waits });
  const { hub, root, projectId } = scene;
  const pcb = join(root, "amp.kicad_pcb");
  writeFileSync(pcb, board("R1"));
  const threadId = await working(scene);
  const chain = { kind: "projects", id: projectId } as const;
  // `given` puts R1 and R2 into the recorded version while the file on disk still has R1 alone, as
  // with a board that is changed in KiCad but not saved.
  const kept = (await hub
    .history(projectId)
    .capture(chain, null, "KiCad", { given: [{ path: "amp.kicad_pcb", data: board("R1", "R2") }] }))!.commit;

  // Asked before `keptStep`, since it is true only as long as the turn has no step of its own.
  expect(firstStep(hub, threadId)).toBe(true);
  await keptStep(hub, projectId, threadId, kept, ["amp.kicad_pcb"]);
  // Moves the turn's base to the kept version. From the board on disk, the write of R1, R2 and R3
  // would show two added parts; from this base it shows R3 alone, and R2 stays out of the chat's
  // work.
  await turnStartsAt(hub, projectId, threadId, kept);
  const files = [{ path: "amp.kicad_pcb", data: board("R1", "R2", "R3") }];
  await hub.writers.noting(threadId, root, () => writeFiles(root, files));
  const saved = await ownStep(hub, threadId);
  const { runningTurn, turns, steps } = scene.thread(threadId);
  // The kept version is the base and not one of the turn's steps, so the list has just the tool's
  // step. Its ID is matched by its beginning, so a shortened `saved` fits too.
  expect(turns[runningTurn!]).toMatchObject({ base: kept, steps: [expect.stringMatching(`^${saved}`)] });
  expect(steps.at(-1)).toMatchObject({ parent: steps.at(-2)!.commit, files: [{ status: "M", path: "amp.kicad_pcb" }] });
  expect(readFileSync(pcb, "utf8")).toBe(board("R1", "R2", "R3"));
  expect(hub.ownSteps.get(threadId)?.has(steps.at(-1)!.commit)).toBe(true);
});

it("tells the agent what changed since its last turn, with what KiCad's checks find now", async () => {
  const scene = await stage({ watch: false });
  const { hub, root, projectId } = scene;
  for (const name of ["amp.kicad_pcb", "old.kicad_sch"]) writeFileSync(join(root, name), board("R1"));
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  expect(await editHead({ hub, threadId } as ToolContext, ["a"])).toBe("Saved a (a step the person can undo).");
  // Set by hand, as a failed recording would leave it: the edit is on disk, but the answer may no
  // longer promise an undo.
  hub.historyErrors.set(threadId, "The disk is full");
  expect(await editHead({ hub, threadId } as ToolContext, ["a"])).toBe(
    "Saved a, but Undo did not record it (The disk is full).",
  );
  hub.historyErrors.clear();
  const call = { name: "mcp__vesk__pcb_edit", toolId: "call" };
  hub.commit({ type: "ToolStarted", threadId, ...call, input: {}, doing: null });
  // The text comes back as it was given; the effect is on the running call, whose item ends below
  // as `ok` and `idle`. So the call has to be started first.
  expect(unchanged({ hub, threadId } as ToolContext, "Nothing.")).toBe("Nothing.");
  await onDriverEvent(hub, threadId, hub.live.get(threadId)!, { type: "tool.end", toolId: "call", ok: true });
  expect(scene.thread(threadId).items.find(({ kind }) => kind === "tool")).toMatchObject({ state: "ok", idle: true });
  // The counts are pairs of before and after. The second numbers, 4 errors and 7 opens, are what
  // the agent knows last, and the comparison further down starts from them.
  hub.commit({
    type: "DesignEdited",
    projectId,
    threadId,
    files: ["amp.kicad_pcb"],
    summary: [],
    checked: true,
    counts: { drc: [5, 4], open: [9, 7] },
  });
  await scene.turns(threadId, 1);
  const told = () => changedOutside(hub, scene.thread(threadId));
  // A minute back puts the files before the turn, so there is nothing to tell. The board then gets
  // a new time with the same text, which must not count as a change either.
  const past = new Date(Date.now() - 60_000);
  for (const name of ["amp.kicad_pcb", "amp.kicad_sch", "old.kicad_sch"]) utimesSync(join(root, name), past, past);
  expect(await told()).toBeNull();
  utimesSync(join(root, "amp.kicad_pcb"), new Date(), new Date());
  // With `before` and `step` null, this draft is tied to no versions, so a later save or undo
  // cannot be matched to it.
  const draft = { files: [{ status: "M", path: "amp.kicad_pcb" }], before: null, step: null } as const;
  for (const outcome of ["approved", "discarded"] as const)
    hub.commit({ type: "DraftClosed", threadId, outcome, ...draft });
  expect(stagedSince(hub, scene.thread(threadId))).toEqual([
    "Your staged changes to amp.kicad_pcb were approved: they are in the design.",
    "Your staged changes to amp.kicad_pcb were discarded: they are not in the design.",
  ]);
  // A list that was full cannot show whether the change added to it, so the sentence must admit
  // that for clearance.
  hub.commit({ type: "DraftClosed", threadId, outcome: "approved", ...draft, fullLists: ["clearance"] });
  expect(stagedSince(hub, scene.thread(threadId)).at(-1)).toMatch(
    /^Your staged changes to amp\.kicad_pcb were approved: they are in the design\. .*list was full for clearance .* can’t tell/,
  );
  // Now the draft spans versions a to b. The events below name the same two, and so change what is
  // said of this approval.
  const change = { before: "a", step: "b" };
  hub.commit({ type: "DraftClosed", threadId, outcome: "approved", ...draft, ...change });
  const open = { type: "WrittenOverKicad", projectId, before: "a", after: "b", open: [] } as const;
  // KiCad's save lost the very file that was approved, so the approval no longer holds for the
  // design.
  hub.commit({ ...open, lost: ["amp.kicad_pcb"], gone: true });
  expect(stagedSince(hub, scene.thread(threadId)).at(-1)).toBe(
    "Your staged changes to amp.kicad_pcb were approved, then KiCad’s save took them back: they are not in the design.",
  );
  // The same pair of versions with nothing lost: the approval stands again, and the undo below has
  // something to take back.
  hub.commit({ ...open, lost: [] });
  const undone = { to: "a", undid: "b", before: "b", files: [], threadId, undo: true };
  // `kept` lists files that the undo left as they were. With the board in it the change is undone
  // in part; with an empty list it is wholly out of the design.
  for (const [after, kept, told] of [
    ["c", ["amp.kicad_pcb"], "then undone in part: some of them are still in the design."],
    ["d", [], "then undone: they are not in the design."],
  ] as const) {
    hub.commit({ type: "DesignRestored", projectId, ...undone, after, kept });
    expect(stagedSince(hub, scene.thread(threadId)).at(-1)).toBe(
      `Your staged changes to amp.kicad_pcb were approved, ${told}`,
    );
  }
  // None of those events touched a file, so this sentence stays empty; staged changes are told by
  // `stagedSince`.
  expect(await told()).toBeNull();

  const later = new Date(Date.now() + 60_000);
  utimesSync(join(root, "amp.kicad_sch"), later, later);
  expect(await told(), "written anew as it was").toBeNull();
  // The time is set after the write, because writing gives the file the present time.
  const save = (name: string) => {
    writeFileSync(join(root, name), "(kicad_sch)");
    utimesSync(join(root, name), later, later);
  };
  save("amp.kicad_sch");
  const start = "Design changed outside this chat since your last message:";
  expect(await told()).toBe(`${start} amp.kicad_sch.`);
  // Three files have changed by now. Two are named in order and the rest are counted, hence "and 1
  // more".
  for (const name of ["amp.kicad_pcb", "b.kicad_sch"]) save(name);

  const finding = (source: Finding["source"], more: Partial<Finding> = {}) => ({ source, severity: "error", ...more });
  // Only the first finding counts: the second is a warning and the third is excluded. With the
  // last known 4 errors and 7 opens this gives 4→1 and 7→0.
  const checks = {
    findings: [finding("drc"), finding("drc", { severity: "warning" }), finding("drc", { excluded: true })],
    problems: [] as CheckProblem[],
  };
  vi.spyOn(hub, "walk").mockReturnValue({ facts: async () => ({ checks }) } as unknown as Walk);
  const files = `${start} amp.kicad_pcb, amp.kicad_sch and 1 more.`;
  expect(await told()).toBe(`${files} DRC errors 4→1, opens 7→0.`);
  // Once a check has failed, its findings prove nothing about the board, so the numbers are
  // dropped and the files still told.
  checks.problems.push({ check: "drc", text: "DRC failed: no output" });
  expect(await told()).toBe(files);

  // A large board's checks take longer than the person's message is to wait.
  hub.opts.checksMs = 1;
  // This promise never settles. The message must go out after `checksMs` with the files alone.
  vi.spyOn(hub, "walk").mockReturnValue({ facts: () => new Promise(() => {}) } as unknown as Walk);
  expect(await told()).toBe(files);
  // A deleted file is named first and marked. Four files differ now, so two more are counted.
  rmSync(join(root, "old.kicad_sch"));
  expect(await told()).toBe(`${start} old.kicad_sch (deleted), amp.kicad_pcb and 2 more.`);
});

it.each(["direct", "plan"] as const)(
  "tells an agent what another chat changed during its own turn, and nothing that it did itself (%s)",
  async (mode) => {
    const scene = await stage({ watch: false, script: waits });
    const { hub, root, projectId } = scene;
    const past = new Date(Date.now() - 60_000);
    for (const name of ["amp.kicad_pcb", "amp.kicad_sch"]) {
      writeFileSync(join(root, name), board("R1"));
      // A time before the turn, so the files as first written do not pass for changes made during
      // it.
      utimesSync(join(root, name), past, past);
    }
    // Its program asks before each call, so that nothing needs to be recorded for it.
    if (mode === "plan") hub.refusing.set("stand-in", true);
    const threadId = hub.createThread(projectId, { mode });
    await hub.send(threadId, "Go.");
    const other = await working(scene);
    // The full order of a tool's write. Null from `beforeWrite` means that nothing speaks against
    // writing.
    const write = async (by: string, path: string, ...parts: string[]) => {
      expect(await beforeWrite(hub, by)).toBeNull();
      await hub.writers.noting(by, root, () => writeFiles(root, [{ path, data: board(...parts) }]));
      return ownStep(hub, by);
    };
    // In direct mode the chat changes the board in the same turn in which the other chat changes
    // the sheet; only the sheet may be told to it.
    if (mode === "direct") await write(threadId, "amp.kicad_pcb", "R1", "R2");
    await write(other, "amp.kicad_sch", "R7");
    hub.interrupt(threadId);
    await scene.turns(threadId, 1);
    const told = () => changedOutside(hub, scene.thread(threadId));
    expect(await told()).toBe("Design changed outside this chat since your last message: amp.kicad_sch.");
    if (mode === "plan") return;

    expect(await hub.designChanges(threadId)).toMatchObject({ board: [], sheets: [{ file: "amp.kicad_sch" }] });
    // `board("R1")` is exactly the text from before the turn, so although the file was written
    // twice, nothing is left to tell.
    await write(other, "amp.kicad_sch", "R1");
    expect(await told(), "as it was").toBeNull();
    rmSync(join(root, "amp.kicad_sch"));
    expect(await told()).toContain("amp.kicad_sch (deleted).");
  },
);

it("tells an agent nothing of a board that KiCad has only saved anew", async () => {
  const scene = await stage({ watch: false });
  const { hub, root, projectId } = scene;
  // Saves that differ in the plot settings, or in the footprint's name, with all else equal.
  const save = (plots: string, ref = "R1") =>
    writeFileSync(
      join(root, "amp.kicad_pcb"),
      `(kicad_pcb\n\t(setup\n\t\t(pcbplotparams\n\t\t\t(${plots})\n\t\t)\n\t)\n\t(footprint "${ref}")\n)\n`,
    );
  save("mode 1");
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  await scene.turns(threadId, 1);
  const told = () => changedOutside(hub, scene.thread(threadId));
  // Other plot settings alone are no change of the design. The save after it keeps them and
  // renames the footprint to R2, which is one.
  save("plotframeref no");
  expect(await told()).toBeNull();
  save("plotframeref no", "R2");
  expect(await told()).toContain("amp.kicad_pcb");
});

it("tells an agent what its turn had done before it was stopped, unless the message says so", async () => {
  const scene = await stage({ watch: false, script: { turns: [[{ hang: "polite" }], [{ hang: "polite" }], []] } });
  const { hub, root } = scene;
  const threadId = await working(scene);
  expect(await beforeWrite(hub, threadId)).toBeNull();
  await hub.writers.noting(threadId, root, () => writeFiles(root, [{ path: "amp.kicad_pcb", data: board("R1") }]));
  await ownStep(hub, threadId);
  const done = "Recorded in that turn: 1 design step (amp.kicad_pcb).";
  hub.interrupt(threadId);
  await scene.turns(threadId, 1);
  // The message already holds the sentence, so adding it would tell the agent the same thing
  // twice.
  expect(doneWhenCutOff(hub, scene.thread(threadId), `Resume.\n${done}`)).toBeNull();
  await hub.send(threadId, "Go on.");
  await eventually(() => expect(scene.heard()).toHaveLength(2));
  expect(scene.heard()[1]).toContain(
    `steps the person can undo.\nYour last turn was cut off. ${done}\n</vesk_context>`,
  );
  // The second turn was cut off as well but recorded no design step, so there is nothing to
  // report.
  hub.interrupt(threadId);
  await scene.turns(threadId, 2);
  expect(doneWhenCutOff(hub, scene.thread(threadId), "Go on.")).toBeNull();
});

it("compares the design with a version of the chat, item by item", async () => {
  const scene = await stage({ watch: false, script: waits });
  const { hub, root, projectId } = scene;
  const pcb = join(root, "amp.kicad_pcb");
  for (const name of ["amp.kicad_pcb", "old.kicad_sch"]) writeFileSync(join(root, name), board("R1"));
  // A chat without a turn has no version to compare with, whether one is asked for or not.
  const idle = hub.createThread(projectId);
  expect(await hub.designChanges(idle)).toEqual({ error: "Nothing recorded yet to compare with." });
  expect(await hub.designChanges(idle, "v")).toEqual({ error: "No version v in this chat." });

  const threadId = await working(scene);
  const { base } = Object.values(scene.thread(threadId).turns)[0]!;
  writeFileSync(pcb, board("R1", "R2"));
  // R2 is now in a step of the chat. The comparison below names no version and starts from the
  // turn's base, so it still shows R2 as added.
  const saved = await ownStep(hub, threadId);
  writeFileSync(join(root, "new.kicad_sch"), "(kicad_sch)");
  rmSync(join(root, "old.kicad_sch"));
  // In `changes`, null goes with the deleted sheet, while an empty list is a new sheet that was
  // read and has no items.
  expect(await hub.designChanges(threadId)).toEqual({
    from: base,
    board: [{ type: "added", after: expect.objectContaining({ kind: "footprint", ref: "R2" }) }],
    sheets: [
      { file: "old.kicad_sch", changes: null, gone: true },
      { file: "new.kicad_sch", changes: [] },
    ],
  });
  writeFileSync(join(root, "new.kicad_sch"), board("R7").replace("kicad_pcb", "kicad_sch"));
  expect(await hub.designChanges(threadId)).toMatchObject({ sheets: [{}, { changes: [{ type: "added" }] }] });
  // The ID is accepted with a leading v. Measured from this step, which already holds R2, the
  // board has no changes.
  expect(await hub.designChanges(threadId, `v${saved}`)).toMatchObject({ board: [] });
  // Over a million spaces and no closing bracket: the board cannot be read, which gives null and
  // not an empty list. The next case has the same padding on a complete board and is compared, so
  // size alone is not the cause.
  writeFileSync(pcb, `(kicad_pcb ${" ".repeat(1 << 20)}`);
  expect(await hub.designChanges(threadId, saved)).toMatchObject({ board: null });
  writeFileSync(pcb, `${board("R1")}${" ".repeat(1 << 20)}`);
  expect(await hub.designChanges(threadId, saved)).toMatchObject({
    board: [{ type: "removed", before: { ref: "R2" } }],
  });
});

it("tells what the person saves while an earlier save beside a reply is being told, which the reply's version has", async () => {
  const scene = await stage({ watch: false, script: waits });
  const { hub, root, projectId } = scene;
  writeFileSync(join(root, "late.kicad_sch"), board("R1"));
  const threadId = await working(scene);
  writeFileSync(join(root, "amp.kicad_pcb"), board("R1"));
  // Runs while the hub is busy telling of the board. The save of the late sheet arrives in the
  // middle, so the first telling cannot include it.
  vi.spyOn(hub.writers, "asWritten").mockImplementationOnce(async () => {
    writeFileSync(join(root, "late.kicad_sch"), board("R2"));
    await setTimeout(1100); // the history knows whole seconds
    return [];
  });
  hub.interrupt(threadId);
  await scene.turns(threadId, 1);
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  // Two entries, not one: the board saved during the reply, then the sheet saved while that was
  // being told.
  const { outside = [] } = hub.state.projects[projectId]!;
  expect(outside).toMatchObject([{ files: ["amp.kicad_pcb"] }, { files: ["late.kicad_sch"] }]);

  await hub.restore(projectId, scene.thread(threadId).steps.at(-1)!.commit);
  const project = hub.state.projects[projectId]!;
  // Restoring the reply's last version leaves the board's save in, since that version has it, and
  // takes the sheet's save out, since it came later. `undoneBy` answers null for what still
  // stands.
  const isOut = outside.map(({ before, after, at }) => undoneBy(project, before, after, at) !== null);
  expect(isOut).toEqual([false, true]);
});

it.each([
  ["before its reply ended", -1],
  ["after it", 0],
])(
  "tells an agent what others saved since its reply where the computer's clock was set back %s, and right again",
  async (_, days) => {
    const scene = await stage({ watch: false, script: waits });
    const [now, day] = [Date.now(), 86_400_000];
    scene.hub.createThread(scene.projectId);
    // Only `Date` is faked; timers run on, which the waiting for the agent needs. With -1 the
    // whole turn runs a day early, with 0 at the present time.
    vi.useFakeTimers({ toFake: ["Date"], now: now + days * day });
    const threadId = await working(scene);
    scene.hub.interrupt(threadId);
    await scene.turns(threadId, 1);
    // Five seconds past the faked start in the first case. In the second the clock falls back now,
    // so the file's time lies almost a day before the reply's end, and comparing the two times
    // alone would miss the save.
    vi.setSystemTime(now - day + 5000);
    const file = join(scene.root, "amp.kicad_sch");
    writeFileSync(file, "(kicad_sch)");
    // The file system stamps files by the real clock, so the faked time has to be set by hand.
    utimesSync(file, new Date(), new Date());
    scene.hub.createThread(scene.projectId);
    vi.setSystemTime(now + 2 * day);
    expect(await changedOutside(scene.hub, scene.thread(threadId))).toContain("amp.kicad_sch");
  },
);

it("tells an agent what is called otherwise since its last message", () => {
  const named = (at: number, parts: [string, string][], nets: [string, string][] = []) => ({
    at,
    savedAt: 0,
    parts,
    nets,
  });
  // Each entry holds pairs of old and new names that apply at once: at 3, R7 and R12 swap, and R5
  // is freed before R8 takes its name.
  const renumbered = [
    named(1, [["R1", "R2"]]),
    named(
      3,
      [
        ["R7", "R12"],
        ["R12", "R7"],
        ["R5", "R5_deleted"],
        ["R8", "R5"],
      ],
      [
        ["/LAMP", "/LED"],
        ["Net-(R7-A)", "Net-(R12-A)"],
      ],
    ),
    named(
      4,
      [
        ["R12", "R20"],
        ["R9", "R10"],
      ],
      [["/LED", "/LAMP"]],
    ),
  ];
  const told = (since: number) => namedAnewSince({ renumbered }, since);
  // From 2 on, the entry at 1 is left out. R7 became R12 at 3 and R20 at 4, so only the end of the
  // chain is told. /LAMP became /LED and then /LAMP again, so it is not mentioned.
  const names = "R7 is R20 now, R12 is R7 now, the earlier R5 is gone, R8 is R5 now, R9 is R10 now";
  expect(told(2)).toBe(`Parts or nets have other names since your last message: ${names}.`);
  // The last entry is at 4 itself, and only what came after `since` is told.
  expect(told(4)).toBeNull();
});
