// A hub that is killed while it writes the design. Staged changes that were being approved are in the design once in
// the end, or not at all while the draft waits. A restore or an edit was made and is told, or was not.

import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SchEditDone } from "@gavrovesk/hub/design/types";
import { contentHash, type FileWrite, writeFiles } from "@gavrovesk/hub/design/write";
import { Hub } from "@gavrovesk/hub/hub";
import { draftFolder } from "@gavrovesk/hub/hub/drafts/folder";
import { draftEdited } from "@gavrovesk/hub/hub/drafts/record";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { changedOutside, doneWhenCutOff, ownStep, snapshot, stagedSince } from "@gavrovesk/hub/hub/steps";
import { EventStore } from "@gavrovesk/hub/store";
import { HUB_RESTARTED } from "@gavrovesk/protocol/recorded";
import { messageOf } from "@gavrovesk/protocol/text";
import { expect, it } from "vitest";
import { rounds, scratch } from "../../../../testing/kicad.js";
import { type Stage, sheetOf, stage } from "./stage.js";

const MODEL = { path: "models/new.lib", data: ".model new D" };
/** A sheet that names it: one that nothing names would go. */
const NAMING = sheetOf("new.lib");

/**
 * `sheet` hands this to `map`, so a part's uuid and reference come from its place in the list:
 * `sheet("22k", "100k")` holds R0 at 22k and R1 at 100k. Leaving a value out at the end removes
 * that part, and a value changed in place is a change of the same part, which is what the merges
 * below depend on.
 */
const resistor = (value: string, i: number) =>
  `\n\t(symbol\n\t\t(lib_id "Device:R")\n\t\t(uuid "${i}")\n\t\t(property "Reference" "R${i}")\n\t\t(property "Value" "${value}")\n\t)`;
const sheet = (...values: string[]) => `(kicad_sch\n\t(version 20250114)${values.map(resistor).join("")}\n)\n`;
/**
 * Most tests set this against `sheet("10k", "100k", "1k")`. The two differ in R0 and R2 and agree
 * on R1, so a 47k at R1 can only come from the person's save, while 22k and 2k come from the hub's
 * write. Changing one of these values changes what the merge tests prove.
 */
const EDITED = sheet("22k", "100k", "2k");

/**
 * Changes the design, and kills itself before the n-th time that it moves, links or removes a file of the project or
 * tells a change, or the first time that it does so with a file or an event of this name. It is no module: the hub's
 * threads would inherit the switch that says so, and not start.
 */
const killedIn = (change: string) => `(async () => {
  const fs = require("node:fs");
  const fsp = require("node:fs/promises");
  const { syncBuiltinESMExports } = require("node:module");
  const [home, root, id, killAt] = process.argv.slice(1);
  let calls = 0;
  const step = (name) => {
    calls++;
    // A file that is written gets its hidden name first, and its own once all are.
    const isNamed = name.includes(killAt) && !name.includes(".vesk-new-");
    if (Number.isNaN(+killAt) ? isNamed : calls === +killAt) process.kill(process.pid, "SIGKILL");
  };
  for (const [owner, name] of [[fsp, "rename"], [fs, "renameSync"], [fsp, "link"], [fsp, "rm"]]) {
    const plain = owner[name];
    owner[name] = (...args) => {
      const ours = String(args[0]).startsWith(root) && !String(args[0]).includes(".git");
      if (ours) step(String(args[0]));
      return plain(...args);
    };
  }
  syncBuiltinESMExports();
  const { Hub } = await import("@gavrovesk/hub/hub");
  const { EventStore } = await import("@gavrovesk/hub/store");
  const store = new EventStore(home + "/events.sqlite");
  const { append } = store;
  store.append = (event) => {
    if (/^(StepRecorded|DesignApplied|DesignEdited|DraftChanged|(Brief|Layout)Changed)$/.test(event.type)) step(event.type);
    return append.call(store, event);
  };
  const hub = new Hub({ store, harnesses: [], dataDir: home, watch: false, library: false, heldPollMs: 0 });
  const { ok } = await hub.${change};
  process.exitCode = ok ? calls : 255;
  await hub.close();
})()`;

/**
 * Keys are bare file names, so `models/new.lib` is found as `new.lib`, and of two files with one
 * name in different folders only the last read would count. Whatever lies under `.gavrovesk` is
 * left out and has to be read by its path.
 */
const design = (root: string) =>
  Object.fromEntries(
    readdirSync(root, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !entry.parentPath.includes(".gavrovesk"))
      .map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name), "utf8")]),
  );

/** A copy of the scene in which a hub was killed at this step, and the next hub there. */
async function afterKill(
  scene: Stage,
  change: string,
  id: string,
  step: number | string,
  meanwhile = (_root: string, _log: EventStore) => {},
) {
  // Each run gets its own copy of home and project, so the scene stays as it was and `sweep` can
  // let several runs go at once.
  const { home, root } = copyOf(scene);
  // With `-e`, `process.argv` holds the program and then these values, which is why the script
  // takes its four from index 1. The step arrives as text: "7" is compared with the count,
  // "new.kicad_sch" is looked for in names, and "0" never matches because the count is raised
  // before it is compared, so that run goes to its end.
  const args = ["-e", killedIn(change), home, root, id, String(step)];
  // Code given by `-e` resolves its imports from the working directory, so this has to be a folder
  // from which the hub's packages can be found. Errors of the child go through to the test's own
  // output, as otherwise only its exit code would tell of them.
  const child = spawn(process.execPath, args, { cwd: import.meta.dirname, stdio: ["ignore", "ignore", "inherit"] });
  // A process that a signal ends closes with the code null. A number therefore means that the kill
  // did not happen: the count of steps when the change answered ok, 255 when it was refused.
  const [code]: (number | null)[] = await once(child, "close");
  // `meanwhile` runs after the child is gone and before the next hub is constructed, so what it
  // writes in the project or appends to the log is there when that hub starts.
  return { code: code!, root, hub: await nextHub(scene, home, (log) => meanwhile(root, log)) };
}

/** What a hub that is killed now leaves. */
function copyOf({ home: from, root: amp, projectId }: Stage) {
  const home = join(scratch("home"), "home");
  cpSync(from, home, { recursive: true });
  const root = join(scratch("project"), "amp");
  cpSync(amp, root, { recursive: true });
  const log = new EventStore(join(home, "events.sqlite"));
  // The copied log still places the project in the scene's folder. Without this event the runs
  // would work on that one folder instead of on their own copies.
  log.append({ type: "ProjectMoved", projectId, root });
  // The store has to be let go before the child or the next hub opens the same file.
  log.close();
  return { home, root };
}

async function nextHub({ projectId }: Stage, home: string, meanwhile = (_log: EventStore) => {}): Promise<Hub> {
  const store = new EventStore(join(home, "events.sqlite"));
  // This has to come before the hub is constructed, since events appended here are to be part of
  // the history that it starts from.
  meanwhile(store);
  const hub = new Hub({
    store,
    harnesses: [],
    dataDir: home,
    library: false,
    prebuild3d: false,
    heldPollMs: 0,
    // The next hub takes KiCad to be running, so a lock file that a test puts beside a sheet
    // stands for a KiCad that has it open.
    kicadRunning: async () => true,
  });
  // An empty job that waits its turn in the project's queue. Once it has run, the work that the
  // start has queued for the project before it is done, and the tests can read the files and the
  // state straight away.
  await hub.exclusive(projectId, async () => {});
  return hub;
}

/**
 * Runs a change to its end, then kills it at steps from its first to its last: some come before it is made, some after.
 * Answers how many steps it takes.
 */
async function sweep(killedAt: (step: number) => Promise<{ code: number | null; made: boolean }>): Promise<number> {
  // Step 0 is never reached, so this run is not killed and its exit code is the number of steps
  // that the change takes.
  const { code, made } = await killedAt(0);
  const calls = code!;
  // The count travels as an exit code, which holds no more than 255, and 255 itself stands for a
  // refusal. A change that comes to take more steps than that needs another way to hand its count
  // over.
  expect([calls > 5 && calls < 255, made]).toEqual([true, true]);
  const kills = Math.min(rounds(4), calls);
  // Spreads the kills evenly and has the first and the last step among them. With 4 kills and 10
  // steps the sum is 1 + i * 9 / 3, which gives 1, 4, 7 and 10.
  const steps = Array.from({ length: kills }, (_, i) => 1 + Math.round((i * (calls - 1)) / (kills - 1)));
  const runs = await Promise.all(steps.map(killedAt));
  // A run that ended by itself would prove nothing about a kill, so each has to have closed
  // without an exit code.
  expect(runs.every((run) => run.code === null)).toBe(true);
  // Both outcomes have to occur. If all runs told the same, the kills would lie on one side of the
  // moment from which the change counts as made, and the other side would go untested.
  expect(new Set(runs.map((run) => run.made))).toEqual(new Set([true, false]));
  return calls;
}

it("finishes the approval or takes it back, and never makes a change twice", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  writeFileSync(join(scene.root, "gone.kicad_sch"), sheetOf("old"));
  const threadId = hub.createThread(projectId, { mode: "review" });
  const draft = (await draftFolder(hub, threadId, true))!;
  // The staged sheet has to name the model that is handed over beside it, as a model without a
  // sheet that names it would be dropped from the approval.
  writeFileSync(join(draft.root, "amp.kicad_sch"), NAMING);
  writeFileSync(join(draft.root, "amp.kicad_pro"), "staged");
  writeFileSync(join(draft.root, "new.kicad_sch"), sheetOf("staged"));
  const done: SchEditDone = { ok: true, files: [], summary: ["Staged"], placed: [], changes: [], pins: "kept" };
  await draftEdited(hub, threadId, draft, { ops: [], files: [MODEL] }, done);
  // The scene is closed before it is copied, so that every run starts from the same finished log
  // and draft.
  await hub.close();

  const before = design(scene.root);
  const after = {
    ...before,
    "amp.kicad_sch": NAMING,
    "amp.kicad_pro": "staged",
    "new.kicad_sch": sheetOf("staged"),
    "new.lib": MODEL.data,
  };

  await sweep(async (step) => {
    const { code, root, hub: next } = await afterKill(scene, "approveDraft(id)", threadId, step);
    const open = next.state.threads[threadId]!.draft !== null;
    // The design has to be wholly the one or wholly the other. An open draft beside even one
    // approved file, or a closed draft with one missing, fails here.
    expect(design(root)).toEqual(open ? before : after);
    // As the page asks that had no answer.
    const answer = await next.approveDraft(threadId, { known: 0 }).catch(messageOf);
    // A repeated request with `known` must not approve by itself when the first one was taken
    // back: it is told of the loss, and the draft stays open. When the first one was finished, the
    // repeat gets that approval's answer, though there is no draft any more.
    if (open) expect(answer).toBe("Not approved. The connection to the hub was lost meanwhile.");
    else expect(answer).toMatchObject({ ok: true, files: { length: 3 } });
    // Only this plain approval, without `known`, makes the change anew, after which both ways have
    // to lead to the same design.
    if (open) expect(await next.approveDraft(threadId)).toMatchObject({ ok: true });
    expect(design(root)).toEqual(after);
    const closed = next.events().filter(({ type }) => type === "DraftClosed");
    // Matching against an array also fixes its length, so a second `DraftClosed` from the repeated
    // request or from the hub's start would fail.
    expect(closed).toMatchObject([{ outcome: "approved", files: { length: 3 } }]);
    await next.close();
    return { code, made: !open };
  });
});

it("takes its half of an approval out of what the person has saved since", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  writeFileSync(join(scene.root, "amp.kicad_sch"), sheet("10k", "100k", "1k"));
  const threadId = hub.createThread(projectId, { mode: "review" });
  const draft = (await draftFolder(hub, threadId, true))!;
  writeFileSync(join(draft.root, "amp.kicad_sch"), EDITED);
  writeFileSync(join(draft.root, "new.kicad_sch"), sheetOf("staged"));
  const done: SchEditDone = { ok: true, files: [], summary: ["Staged"], placed: [], changes: [], pins: "kept" };
  await draftEdited(hub, threadId, draft, { ops: [] }, done);
  await hub.close();

  // Kills the approval before `new.kicad_sch` gets its name, when `amp.kicad_sch` already has the
  // staged text. The check inside makes sure of that half state before the person's save goes over
  // it.
  const cutOffBefore = (saved: string, open: boolean) =>
    afterKill(scene, "approveDraft(id)", threadId, "new.kicad_sch", (root) => {
      expect(design(root)).toMatchObject({ "amp.kicad_sch": EDITED });
      writeFileSync(join(root, "amp.kicad_sch"), saved);
      if (open) writeFileSync(join(root, "~amp.kicad_sch.lck"), "");
    });
  // As if the person had opened the half written sheet and set R1 alone: 22k and 2k are the
  // approval's, 47k is the person's.
  const both = sheet("22k", "47k", "2k");
  // `$&` puts the matched text back, so R0 keeps 22k and gains a part number after it. Setting the
  // value back to 10k would leave a number that was chosen for 22k.
  const bought = EDITED.replace('"22k")', '$&\n\t\t(property "MPN" "RC-22K")');
  // In the first row R0 and R2 go back to 10k and 1k and R1 stays at 47k. In the second nothing of
  // the approval is left, as R0 has a third value and R2 is gone. In the third the part number
  // holds the value in place, and in the fourth the lock does, so the file stays as saved and is
  // named as left.
  for (const [saved, kept, left, open] of [
    [both, sheet("10k", "47k", "1k"), [], false],
    [sheet("33k", "100k"), sheet("33k", "100k"), [], false],
    [bought, bought, ["amp.kicad_sch"], false],
    [both, both, ["amp.kicad_sch"], true],
  ] as const) {
    const { root, hub: next } = await cutOffBefore(saved, open);
    expect(design(root)["amp.kicad_sch"]).toBe(kept);
    const { outside = [], version, cutOff: told = [] } = next.state.projects[projectId]!;
    expect(outside).toMatchObject([{ files: ["amp.kicad_sch"] }]);
    const history = next.history(projectId);
    // What the person saved has to be in the history also when the hub then changes it. If the
    // file stayed as saved, the newest version holds it, and if the half was taken out, that is a
    // version of its own and the save is its parent.
    const found = kept === saved ? version! : (await history.commitInfo(version!))!.parent!;
    expect(String(await history.read(found, "amp.kicad_sch"))).toBe(saved);
    // What stays is told at once, and is none of the person's.
    expect(told.map(({ files }) => files)).toEqual(left.length > 0 ? [left] : []);
    const notices = next.state.threads[threadId]!.items.filter(({ kind }) => kind === "notice");
    expect(notices).toMatchObject(told.map(({ at, files }) => ({ files, cutOff: at })));
    // The person's change is counted from here. With the half still in the file that is the
    // approval's text, otherwise the text before it, so in the first row the change goes from 10k,
    // 100k, 1k to 10k, 47k, 1k and names R1 only.
    const was = left.length > 0 ? EDITED : sheet("10k", "100k", "1k");
    expect(String(await history.read(outside[0]!.before, "amp.kicad_sch"))).toBe(was);
    const cutOff = expect.stringContaining("amp.kicad_sch may still hold some of them");
    const answer = await next.approveDraft(threadId);
    // While a half may remain, approving again is refused with a conflict, since the draft would
    // be compared with a design that already holds some of it.
    if (left.length > 0) expect(answer).toMatchObject({ conflict: cutOff });
    else expect(answer).not.toMatchObject({ conflict: cutOff });
    // Discarding answers with the files in which some of the draft may remain, an empty list when
    // the start has taken all of it out.
    expect(await next.discardDraft(threadId)).toEqual(left);
    const [said] = stagedSince(next, next.state.threads[threadId]!);
    expect(said).toEqual(left.length > 0 ? cutOff : expect.stringContaining("they are not in the design"));
    await next.close();
  }

  // Once KiCad lets go of it.
  const { root, hub: next } = await cutOffBefore(both, true);
  // The lock was there during the start, so the half is still in the sheet. With the lock gone,
  // discarding the draft takes it out late: R0 and R2 go back, R1 keeps 47k, and the project's
  // list of cut off files is emptied.
  rmSync(join(root, "~amp.kicad_sch.lck"));
  expect(await next.discardDraft(threadId)).toEqual([]);
  expect(design(root)["amp.kicad_sch"]).toBe(sheet("10k", "47k", "1k"));
  expect(next.state.projects[projectId]!.cutOff).toEqual([]);
  await next.close();
});

it("tells a restore that it had written, and takes back one that was half written", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const before = design(scene.root);
  const { commit } = await hub.createCheckpoint(projectId, "v1");
  for (const name of ["amp.kicad_sch", "new.kicad_sch"]) writeFileSync(join(scene.root, name), sheetOf("edited"));
  writeFileSync(join(scene.root, "amp.kicad_pro"), JSON.stringify({ mine: 1 }));
  const edited = design(scene.root);
  await hub.close();

  // Here `id` is the script's own variable, which holds what `afterKill` was given as its third
  // argument: the commit to go back to, not a chat.
  const change = `restore("${projectId}", id)`;
  const calls = await sweep(async (step) => {
    const { code, root, hub: next } = await afterKill(scene, change, commit, step);
    const told = next.state.projects[projectId]!.restores;
    // The restore counts as made once the project's state tells it, and the files have to agree
    // with that: all three as at the checkpoint, or all three as edited.
    const made = told.length > 0;
    expect(design(root)).toEqual(made ? before : edited);
    // As the page asks that had no answer.
    const answer = await next.restore(projectId, commit, { known: 0 }).catch(messageOf);
    if (!made) expect(answer).toBe("Not restored. The connection to the hub was lost meanwhile.");
    else {
      expect(answer).toMatchObject({ ok: true, files: { length: 3 } });
      expect(told).toMatchObject([{ to: commit, files: { length: 3 } }]);
      const { before: from, after } = told[0]!;
      // The entry that the next hub has told has to be complete enough to undo from: its `before`
      // and `after` take all three files back to the edited state, also where the killed hub never
      // came to tell it.
      await next.restore(projectId, from!, { undo: true, after: after! });
      expect(design(root)).toEqual(edited);
    }
    await next.close();
    return { code, made };
  });

  // The person saves a file of it before the next start, in which there may be nothing of it.
  const own = JSON.stringify({ mine: 1, later: 1 });
  const all = ["amp.kicad_pro", "amp.kicad_sch", "new.kicad_sch"];
  const PRO = ["amp.kicad_pro"];
  // A kill at `amp.kicad_sch` leaves only `amp.kicad_pro` restored, one at the last step leaves
  // all three. "saved" can't be told apart from the restore's text, so after a half it is listed
  // as cut off. `own` still has `mine`, which the restore had removed: after a half nothing of it
  // remains there, and after a whole restore that file counts as lost.
  for (const [step, saved, kept, files, left, lost, theirs] of [
    ["amp.kicad_sch", "saved", edited, [], PRO, [], PRO],
    [calls, "saved", before, all, [], [], PRO],
    ["amp.kicad_sch", own, edited, [], [], [], []],
    // As by a KiCad that still had the file as it was before.
    [calls, own, before, all, [], PRO, []],
  ] as const) {
    const save = (root: string) => writeFileSync(join(root, "amp.kicad_pro"), saved);
    const { root, hub: next } = await afterKill(scene, change, commit, step, save);
    // In all four rows the person's save stays byte for byte. Only the files beside it follow
    // whether the restore was kept or taken back.
    expect(design(root)).toEqual({ ...kept, "amp.kicad_pro": saved });
    await next.exclusive(projectId, () => tellFound(next, projectId));
    const { restores, cutOff = [], overKicad = [], outside = [] } = next.state.projects[projectId]!;
    expect(restores.flatMap((told) => told.files.map(({ path }) => path))).toEqual(files);
    expect(cutOff.flatMap((told) => told.files)).toEqual(left);
    expect(overKicad.flatMap((told) => told.lost)).toEqual(lost);
    expect(outside.flatMap((told) => told.files)).toEqual(theirs);
    await next.close();
  }
});

it("tells a restore as made in a file in which the person has set back only some of it since", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  writeFileSync(join(scene.root, "amp.kicad_sch"), sheet("10k", "100k", "1k"));
  const { commit } = await hub.createCheckpoint(projectId, "v1");
  writeFileSync(join(scene.root, "amp.kicad_sch"), EDITED);
  // Has the edit told before the restore, so that it is an entry of its own and the last entry of
  // `outside` further down is the save that came after.
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  await hub.close();

  const change = `restore("${projectId}", id)`;
  // Runs once to the end only for the number of steps, which is the step to kill at below, by when
  // the sheet is written.
  const whole = await afterKill(scene, change, commit, 0);
  await whole.hub.close();
  // The restore took R0 from 22k to 10k and R2 from 2k to 1k. In the first save R0 is set back but
  // R2 still has 1k, so part of the restore is there. In the second neither value is, so its
  // change to this file counts as lost, though the restore itself is told in both.
  for (const [saved, lost] of [
    [sheet("22k", "47k", "1k"), []],
    // As by a KiCad that still had the file as it was before.
    [sheet("22k", "47k", "2k"), ["amp.kicad_sch"]],
  ] as const) {
    const save = (root: string) => writeFileSync(join(root, "amp.kicad_sch"), saved);
    const { hub: next } = await afterKill(scene, change, commit, whole.code, save);
    await next.exclusive(projectId, () => tellFound(next, projectId));
    const { restores, overKicad = [], outside = [] } = next.state.projects[projectId]!;
    expect(restores).toMatchObject([{ to: commit, files: [{ path: "amp.kicad_sch" }] }]);
    expect(overKicad.flatMap((told) => told.lost)).toEqual(lost);
    expect(outside.at(-1)).toMatchObject({ files: ["amp.kicad_sch"] });
    await next.close();
  }
});

it("takes its half of an Undo out of what the person has saved since, or tells the two apart", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  writeFileSync(join(scene.root, "amp.kicad_sch"), EDITED);
  writeFileSync(join(scene.root, "new.kicad_sch"), sheetOf("old"));
  const { commit } = await hub.createCheckpoint(projectId, "v1");
  writeFileSync(join(scene.root, "amp.kicad_sch"), sheet("10k", "100k", "1k"));
  writeFileSync(join(scene.root, "new.kicad_sch"), sheetOf("new"));
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  await hub.close();

  const both = sheet("22k", "47k", "2k");
  // The checkpoint holds 22k, 100k, 2k, so here it is the restore that has written 22k and 2k.
  // Without a lock these go back to 10k and 1k around the person's 47k. With one the file stays,
  // is listed as cut off, and the person's change is counted from the restored text instead.
  for (const [open, kept, was] of [
    [false, sheet("10k", "47k", "1k"), sheet("10k", "100k", "1k")],
    [true, both, EDITED],
  ] as const) {
    const killed = afterKill(scene, `restore("${projectId}", id)`, commit, "new.kicad_sch", (root) => {
      expect(design(root)).toMatchObject({ "amp.kicad_sch": EDITED, "new.kicad_sch": sheetOf("new") });
      writeFileSync(join(root, "amp.kicad_sch"), both);
      if (open) writeFileSync(join(root, "~amp.kicad_sch.lck"), "");
    });
    const { root, hub: next } = await killed;
    expect(design(root)).toMatchObject({ "amp.kicad_sch": kept, "new.kicad_sch": sheetOf("new") });
    await next.exclusive(projectId, () => tellFound(next, projectId));
    const { cutOff = [], outside = [] } = next.state.projects[projectId]!;
    expect(cutOff.flatMap(({ files }) => files)).toEqual(open ? ["amp.kicad_sch"] : []);
    expect(outside).toMatchObject([{ files: ["amp.kicad_sch"] }]);
    const { before, after } = outside[0]!;
    const history = next.history(projectId);
    const read = async (version: string) => String(await history.read(version, "amp.kicad_sch"));
    // In either case the two versions differ in R1 alone, from 100k to 47k, so none of the hub's
    // own half is told as the person's.
    expect([await read(before), await read(after)]).toEqual([was, kept]);
    await next.close();
  }
});

it("takes its half of an Undo out of a part to which the person has given another value since, and leaves that", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  // Puts both properties before the brackets that close the part and the sheet, and `$&` writes
  // those brackets again. That pattern is found because the sheet has just one part, which is also
  // its end.
  const part = (value: string, footprint: string, mpn = "") =>
    sheet(value).replace("\n\t)\n)", `\n\t\t(property "Footprint" "${footprint}")\n\t\t(property "MPN" "${mpn}")$&`);
  const save = (root: string, text: string) => writeFileSync(join(root, "amp.kicad_sch"), text);
  save(scene.root, part("220k", "0204"));
  writeFileSync(join(scene.root, "new.kicad_sch"), sheetOf("old"));
  const { commit } = await hub.createCheckpoint(projectId, "v1");
  save(scene.root, part("240k", "0207"));
  writeFileSync(join(scene.root, "new.kicad_sch"), sheetOf("new"));
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  await hub.close();

  // The half restore had written 220k and 0204 over 240k and 0207. The person's 250k is neither
  // value and stays, while 0204 is still the restore's and goes back to 0207. With a part number
  // in the same part the footprint is left too, and the sheet is told as cut off.
  for (const [saved, kept, left] of [
    [part("250k", "0204"), part("250k", "0207"), []],
    // This one is bought for the footprint that the person saw.
    [part("250k", "0204", "RN-0204"), part("250k", "0204", "RN-0204"), ["amp.kicad_sch"]],
  ] as const) {
    const change = `restore("${projectId}", id)`;
    const killed = afterKill(scene, change, commit, "new.kicad_sch", (root) => save(root, saved));
    const { root, hub: next } = await killed;
    expect(design(root)).toMatchObject({ "amp.kicad_sch": kept, "new.kicad_sch": sheetOf("new") });
    expect((next.state.projects[projectId]!.cutOff ?? []).flatMap(({ files }) => files)).toEqual(left);
    await next.close();
  }
});

it("takes back all of an Undo, Redo or restore, also what an earlier try had done that was cut off", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const footprint = (value: string, i: number) =>
    `(footprint "R" (uuid "${i}") (at ${i} 0) (property "Reference" "R${i}") (property "Value" "${value}"))`;
  const version = async (value: string) => {
    writeFileSync(join(scene.root, "amp.kicad_sch"), sheet(value));
    writeFileSync(join(scene.root, "amp.kicad_pcb"), board(value, "1k"));
    return (await hub.createCheckpoint(projectId, value)).commit;
  };
  const board = (...values: string[]) => `(kicad_pcb (version 20241229) ${values.map(footprint).join(" ")})`;
  // The order matters: `to` is the state at 10k and `after` the later one at 22k, and the scene is
  // left at 22k, from which the copies below start.
  const [to, after] = [await version("10k"), await version("22k")];
  const files = ["amp.kicad_pcb", "amp.kicad_sch"];
  const applied = { type: "DesignApplied", projectId, source: {} as never, label: "R0", summary: [] } as const;
  // Tells the step from 10k to 22k as an applied change, so that there is something for the Undo
  // to take back.
  hub.commit({ ...applied, before: to, after, files });
  const undo = [to, { after, undo: true }] as const;
  // Makes the same request twice: the first try is killed with the board at `is` and the sheet
  // still at `was`, the second goes through in the next hub. What it returns in `back` are the
  // arguments that take the request back.
  const tried = async (version: string, request: { after?: string; undo: boolean }, [was, is]: [string, string]) => {
    const change = `restore("${projectId}", id, ${JSON.stringify(request)})`;
    // The person saves R1 in what the first try has written, and has that open in KiCad when the hub starts.
    const { root, hub: next } = await afterKill(scene, change, version, "amp.kicad_sch", (root) => {
      expect(design(root)).toMatchObject({ "amp.kicad_sch": sheet(was), "amp.kicad_pcb": board(is, "1k") });
      writeFileSync(join(root, "amp.kicad_pcb"), board(is, "2k"));
      writeFileSync(join(root, "~amp.kicad_pcb.lck"), "");
    });
    // The lock had to be there during the start, so that the first try's half stayed in the board.
    // It has to go before the second try, which writes that board.
    rmSync(join(root, "~amp.kicad_pcb.lck"));
    const holds = (value: string) =>
      expect(design(root)).toMatchObject({ "amp.kicad_sch": sheet(value), "amp.kicad_pcb": board(value, "2k") });
    // The second try finds the board already at the wanted value, so its own writes are not the
    // whole change. The versions in `back` have to cover the first try's half as well, or taking
    // it back would leave R0 of the board behind.
    const made = await next.restore(projectId, version, request);
    if (!made.ok) throw new Error("Not made again.");
    return { next, root, holds, back: [made.before!, { after: made.after! }] as const };
  };
  // R0 goes from 22k to 10k, back to 22k and to 10k again, in the sheet and the board alike. The
  // person's 2k at R1 of the board lasts through all three, which `holds` checks each time.
  const undone = await tried(...undo, ["22k", "10k"]);
  undone.holds("10k");
  await undone.next.restore(projectId, ...undone.back);
  undone.holds("22k");
  await undone.next.restore(projectId, ...undo);
  undone.holds("10k");
  await undone.next.close();

  // Another change is undone in between.
  const { next, root, holds, back } = await tried(...undo, ["22k", "10k"]);
  // Moves R1 of the board from 2k to 3k and undoes that alone, so `holds` finds 2k again. The
  // first Undo has to be taken back as fully after this as without it.
  writeFileSync(join(root, "amp.kicad_pcb"), board("10k", "3k"));
  const { commit: later } = await next.createCheckpoint(projectId, "later");
  next.commit({ ...applied, before: back[1].after, after: later, files: ["amp.kicad_pcb"] });
  await next.restore(projectId, back[1].after, { after: later, undo: true });
  holds("10k");
  await next.restore(projectId, ...back);
  holds("22k");
  await next.close();

  // A restore without `undo` sets files to the version as a whole, so R1 of the board is 1k and
  // the person's 2k is gone from it. Taking it back has to bring the 2k back together with 22k.
  const restored = await tried(to, { undo: false }, ["22k", "10k"]);
  expect(design(restored.root)).toMatchObject({ "amp.kicad_pcb": board("10k", "1k") });
  await restored.next.restore(projectId, ...restored.back);
  restored.holds("22k");
  await restored.next.close();

  // This changes the scene itself and so has to come last: the runs above need copies at 22k, the
  // Redo below needs copies at 10k.
  const first = await hub.restore(projectId, ...undo);
  if (!first.ok) throw new Error("Not undone.");
  const redone = await tried(first.before!, { after: first.after!, undo: false }, ["10k", "22k"]);
  redone.holds("22k");
  await redone.next.restore(projectId, ...undo);
  redone.holds("10k");
  await redone.next.close();
});

const SETTINGS = '{ "edited": 1 }';
/** KiCad's, while it has the sheet open. */
const LOCK = "~amp.kicad_sch.lck";

/** Changes two files as the edits' pipelines do. */
const WRITE = `
  const { changeThroughKicad, ownStep, snapshot } = await import("@gavrovesk/hub/hub/steps");
  const { readHashed } = await import("@gavrovesk/hub/files");
  const { writeFiles } = await import("@gavrovesk/hub/design/write");
  const files = ["amp.kicad_sch", "amp.kicad_pro"];
  const write = async (_held, heldNow) => {
    await heldNow(files);
    const found = await Promise.all(files.map((path) => readHashed(root + "/" + path)));
    const writes = files.map((path, i) => ({ path, data: ${JSON.stringify([EDITED, SETTINGS])}[i], expect: found[i].hash }));
    await writeFiles(root, [...writes, ...beside]);
  };`;

type Beside = Pick<FileWrite, "path" | "data" | "expect">;

/**
 * It lies in `.gavrovesk`, which `design` skips, so the checks on it read the file by its path.
 */
const TARGETS = { path: ".gavrovesk/impedance.json", data: '{ "targets": [{ "class": "usb" }] }' };

/** A turn in which a tool of ours does so. */
const edit = (projectId: string, beside: readonly Beside[]) => `exclusive("${projectId}", async () => {
  const beside = ${JSON.stringify(beside)};${WRITE}
  const chat = { threadId: id, turnId: "turn" };
  hub.commit({ type: "TurnStarted", ...chat });
  await snapshot(hub, id, null);
  hub.commit({ type: "TurnBaseRecorded", ...chat, commit: await hub.history("${projectId}").begin(id), tree: null });
  hub.commit({ type: "ToolStarted", ...chat, toolId: "call", name: "mcp__vesk__sch_edit", input: {} });
  await changeThroughKicad(hub, "${projectId}", id, [], write, () => files);
  hub.commit({ type: "DesignEdited", projectId: "${projectId}", threadId: id, files, summary: [] });
  return { ok: await ownStep(hub, id) };
})`;

it("gives an agent's edit that it had written to its turn, and takes back one that was half written", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  writeFileSync(join(scene.root, "amp.kicad_sch"), sheet("10k", "100k", "1k"));
  const before = design(scene.root);
  const edited = { ...before, "amp.kicad_sch": EDITED, "amp.kicad_pro": SETTINGS };
  const threadId = hub.createThread(projectId);
  await hub.close();

  // Steps may be a number or a name, and `beside` adds files to the edit that are written after
  // its own two. The design is read before the answer, so `found` is the state that the start
  // left, whatever `undo` does later.
  const killedAt = async (
    step: number | string,
    meanwhile?: (root: string, log: EventStore) => void,
    ...beside: Beside[]
  ) => {
    const { code, root, hub: next } = await afterKill(scene, edit(projectId, beside), threadId, step, meanwhile);
    const { turns, steps, items, designTurns } = next.state.threads[threadId]!;
    // The edit counts as made when the turn has a recorded step. The check on `designTurns` below
    // holds the second count of changes to the same answer.
    const [version] = turns.turn?.steps ?? [];
    const found = design(root);
    const undo = () => next.restore(projectId, turns.turn!.base!, { undo: true, after: version! });
    expect(designTurns?.turn?.changes ?? 0).toBe(version === undefined ? 0 : 1);
    return { code, root, next, made: version !== undefined, found, undo, step: steps.at(-1), items };
  };
  const calls = await sweep(async (step) => {
    const { code, root, next, made, found, undo, items } = await killedAt(step);
    expect(found).toEqual(made ? edited : before);
    const call = items.find((item) => item.kind === "tool");
    // The turn's snapshot comes before `ToolStarted`, so an early kill can leave a turn without
    // the call.
    if (call) expect(call.state).toBe(made ? "ok" : "stopped");
    const told = () => doneWhenCutOff(next, next.state.threads[threadId]!, "Go on.");
    if (made && code === null) expect(told()).toContain("1 design step (amp.kicad_pro, amp.kicad_sch).");
    if (made) expect(await undo()).toMatchObject({ ok: true, files: { length: 2 } });
    // There is nothing to tell the agent in two cases: the edit was never made, or it was made and
    // the Undo just above has taken it out again.
    expect(told()).toBeNull();
    expect(design(root)).toEqual(before);
    await next.close();
    return { code, made };
  });

  // The person saves a file of it before the next start.
  const save = (root: string) => writeFileSync(join(root, "amp.kicad_sch"), "saved");
  const half = await killedAt("amp.kicad_pro", (root) => {
    expect(design(root)).toMatchObject({ "amp.kicad_sch": EDITED, "amp.kicad_pro": before["amp.kicad_pro"] });
    save(root);
  });
  const notice = { kind: "notice", files: ["amp.kicad_sch"] };
  // The sheet's text can't be parted from the edit's, so the save stays and a notice names the
  // file. The settings were not written yet and are as before.
  expect(half).toMatchObject({ made: false, found: { ...before, "amp.kicad_sch": "saved" } });
  expect(half.items.at(-1)).toMatchObject(notice);
  await half.next.close();
  // What a save holds nothing of was not written there yet.
  const ahead = JSON.stringify({ mine: 1 });
  // Here the person saves the file that the edit had not come to. The sheet can go back without
  // touching that save, so there is nothing to give notice of.
  const first = await killedAt("amp.kicad_pro", (root) => writeFileSync(join(root, "amp.kicad_pro"), ahead));
  expect(first).toMatchObject({ made: false, found: { ...before, "amp.kicad_pro": ahead } });
  expect(first.items.filter(({ kind }) => kind === "notice")).toEqual([]);
  await first.next.close();
  const whole = await killedAt(calls, save);
  expect(whole).toMatchObject({ made: true, found: { ...edited, "amp.kicad_sch": "saved" } });
  expect(whole.items.at(-1)).toMatchObject(notice);
  // The Undo takes back the settings, where it knows what the edit did, and names the sheet as
  // unsure instead of writing over the save.
  expect(await whole.undo()).toMatchObject({ ok: true, files: [{ path: "amp.kicad_pro" }], unsure: ["amp.kicad_sch"] });
  expect(design(whole.root)).toEqual({ ...before, "amp.kicad_sch": "saved" });
  await whole.next.close();

  // A half is taken out of what the person saved.
  const both = sheet("22k", "47k", "2k");
  const theirs = sheet("10k", "47k", "1k");
  const taken = await killedAt("amp.kicad_pro", (root) => writeFileSync(join(root, "amp.kicad_sch"), both));
  expect(taken).toMatchObject({ made: false, found: { ...before, "amp.kicad_sch": theirs } });
  expect(taken.items.filter(({ kind }) => kind === "notice")).toEqual([]);
  await taken.next.exclusive(projectId, () => tellFound(taken.next, projectId));
  // The person's entry runs from the sheet before the edit to the merged one: R1 from 100k to 47k
  // and nothing of R0 or R2.
  const { outside: [saved] = [] } = taken.next.state.projects[projectId]!;
  const versions = [saved!.before, saved!.after].map((at) => taken.next.history(projectId).read(at, "amp.kicad_sch"));
  expect((await Promise.all(versions)).map(String)).toEqual([before["amp.kicad_sch"], theirs]);
  await taken.next.close();

  // What a save adds to the edit, or sets back of it, is the person's own change, also for the agent. A half stays
  // while KiCad has the file open.
  for (const [step, settings] of [["amp.kicad_pro"], ["amp.kicad_pro", ahead], [calls]]) {
    const isWhole = step === calls;
    const cut = await killedAt(step!, (root) => {
      writeFileSync(join(root, "amp.kicad_sch"), both);
      if (!isWhole) writeFileSync(join(root, LOCK), "");
      if (settings) writeFileSync(join(root, "amp.kicad_pro"), String(settings));
    });
    const { next, root, step: version, items } = cut;
    // The start has to see the lock, the Undo below must not, as it is to write that sheet.
    rmSync(join(root, LOCK), { force: true });
    const files = isWhole ? ["amp.kicad_pro", "amp.kicad_sch"] : ["amp.kicad_sch"];
    expect(version?.files.map(({ path }) => path)).toEqual(files);
    expect(version).not.toHaveProperty("others");
    expect(items.find((item) => item.kind === "tool")).toMatchObject({ state: isWhole ? "ok" : "stopped" });
    expect(items.filter((item) => item.kind === "notice")).toMatchObject(isWhole ? [] : [notice]);
    await next.exclusive(projectId, () => tellFound(next, projectId));
    // The person's change begins at the version of the edit's step. Otherwise the edit's 22k and
    // 2k would be counted as the person's too.
    expect(next.state.projects[projectId]!.outside).toMatchObject([
      { before: version!.commit, files: [notice.files[0]] },
    ]);
    expect(await changedOutside(next, next.state.threads[threadId]!)).toContain("outside this chat");
    // The Undo turns 22k and 2k back into 10k and 1k and leaves 47k, which gives `theirs`.
    // Settings that the person saved are no part of the step and stay as well.
    expect(await cut.undo()).toMatchObject({ ok: true, files: { length: files.length } });
    const kept = { "amp.kicad_sch": theirs, ...(settings && { "amp.kicad_pro": settings }) };
    expect(design(root)).toEqual({ ...before, ...kept });
    await next.close();
  }

  // R0 still has the edit's 22k while R2 is set back to 1k. One value that remains is enough for
  // the step to keep the sheet among its files.
  const setBack = await killedAt(calls, (root) =>
    writeFileSync(join(root, "amp.kicad_sch"), sheet("22k", "100k", "1k")),
  );
  expect(setBack.step!.files.map(({ path }) => path)).toEqual(["amp.kicad_pro", "amp.kicad_sch"]);
  await setBack.next.close();

  // KiCad had the sheet open from before the edit, which was told as made and is taken back.
  const over = await killedAt(calls, (root) => writeFileSync(join(root, "amp.kicad_sch"), theirs));
  expect(over).toMatchObject({ made: false, found: { ...before, "amp.kicad_sch": theirs } });
  await over.next.close();

  // No version holds the impedance targets, which may have been there before.
  const earlier = '{ "targets": [] }';
  mkdirSync(dirname(join(scene.root, TARGETS.path)), { recursive: true });
  writeFileSync(join(scene.root, TARGETS.path), earlier);
  const rules = { path: "amp.kicad_dru", data: "" };
  // The targets come before the rules in the list, so they are written when the kill comes. The
  // start has to put back the earlier text, not just remove the file.
  const cut = await killedAt(rules.path, undefined, { ...TARGETS, expect: contentHash(earlier) }, rules);
  expect([cut.made, cut.items.filter(({ kind }) => kind === "notice")]).toEqual([false, []]);
  expect(readFileSync(join(cut.root, TARGETS.path), "utf8")).toBe(earlier);
  await cut.next.close();
  // From here on the file does not exist before the edit, so undoing it has to remove it.
  rmSync(join(scene.root, TARGETS.path));
  const classes = await killedAt("DesignEdited", undefined, TARGETS);
  expect(readFileSync(join(classes.root, TARGETS.path), "utf8")).toBe(TARGETS.data);
  expect(await classes.undo()).toMatchObject({ ok: true });
  expect(existsSync(join(classes.root, TARGETS.path))).toBe(false);
  await classes.next.close();

  // An earlier start failed before it came to this, and the chat has gone on.
  const late = await killedAt("amp.kicad_pro", (_root, log) => {
    log.append({ type: "TurnEnded", threadId, turnId: "turn", status: "interrupted" });
    log.append({ type: "TurnStarted", threadId, turnId: "later" });
    log.append({ type: "TurnBaseRecorded", threadId, turnId: "later", commit: "v1", tree: null });
  });
  expect(late).toMatchObject({ made: false, found: { ...before, "amp.kicad_sch": EDITED } });
  expect(late.items.at(-1)).toMatchObject({ kind: "notice", files: ["amp.kicad_sch", "amp.kicad_pro"] });
  await late.next.close();
});

/** A turn in which a tool of ours stages one more change. */
const stageMore = (projectId: string) => `exclusive("${projectId}", async () => {
  const { draftFolder } = await import("@gavrovesk/hub/hub/drafts/folder");
  const { draftEdited } = await import("@gavrovesk/hub/hub/drafts/record");
  const chat = { threadId: id, turnId: "turn" };
  hub.commit({ type: "TurnStarted", ...chat });
  hub.commit({ type: "ToolStarted", ...chat, toolId: "call", name: "mcp__vesk__sch_edit", input: {} });
  const draft = await draftFolder(hub, id, true);
  fs.writeFileSync(draft.root + "/amp.kicad_sch", "new.lib and more.lib");
  step("written");
  const files = [{ path: "models/more.lib", data: ".model more D" }];
  await draftEdited(hub, id, draft, { ops: [], files }, { placed: [], summary: ["More"] });
  return { ok: true };
})`;

/** What the next hub's start does after that, which is killed as well. */
const dropMore = (projectId: string) => `exclusive("${projectId}", async () => {
  const { dropUntold } = await import("@gavrovesk/hub/hub/drafts/folder");
  const chat = { threadId: id, turnId: "turn" };
  hub.commit({ type: "TurnStarted", ...chat });
  hub.commit({ type: "TurnEnded", ...chat, status: "interrupted", error: "hub restarted" });
  const { renameSync } = fs;
  fs.renameSync = (from, to) => {
    step(from + " is renamed");
    renameSync(from, to);
  };
  syncBuiltinESMExports();
  await dropUntold(hub, id);
})`;

it("takes a further staged change that it had not told out of the draft again", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId, { mode: "review" });
  const draft = (await draftFolder(hub, threadId, true))!;
  writeFileSync(join(draft.root, "amp.kicad_sch"), NAMING);
  const done: SchEditDone = { ok: true, files: [], summary: ["Staged"], placed: [], changes: [], pins: "kept" };
  await draftEdited(hub, threadId, draft, { ops: [], files: [MODEL] }, done);
  await hub.close();

  // The next hub may have been killed as soon as it had told the turn's end.
  const end = { threadId, turnId: "turn", status: "interrupted", error: HUB_RESTARTED } as const;
  const again = (_root: string, log: EventStore) => void log.append({ type: "TurnEnded", ...end });
  // The first three runs stop with the further sheet in the draft folder but without its
  // `DraftChanged`, so the draft has to go back to naming one model. Step 0 is not killed and
  // shows that the change does last when it was told: both models, and a call that is ok.
  for (const [step, text, models, state, meanwhile] of [
    ["written", NAMING, ["new.lib"], "stopped"],
    ["written", NAMING, ["new.lib"], "stopped", again],
    ["DraftChanged", NAMING, ["new.lib"], "stopped"],
    [0, "new.lib and more.lib", ["more.lib", "new.lib"], "ok"],
  ] as const) {
    const { root, hub: next } = await afterKill(scene, stageMore(projectId), threadId, step, meanwhile);
    expect(next.state.threads[threadId]!.items.find(({ kind }) => kind === "tool")).toMatchObject({ state });
    // Read before the approval, which closes the draft. The loop below then holds the draft and
    // the approved design to the same text and models.
    const staged = design(await next.workingRoot(threadId));
    expect(await next.approveDraft(threadId)).toMatchObject({ ok: true });
    for (const files of [staged, design(root)]) {
      expect(files["amp.kicad_sch"]).toBe(text);
      expect(
        Object.keys(files)
          .filter((name) => name.endsWith(".lib"))
          .sort(),
      ).toEqual(models);
    }
    await next.close();
  }

  // The record of what was staged beside the design is nowhere else.
  for (const step of ["draft.json", ".new is renamed"]) {
    const { code, root, hub: next } = await afterKill(scene, dropMore(projectId), threadId, step);
    // The names are matched as text, so this makes sure that such a rename took place and the
    // child did not simply run to its end.
    expect(code).toBeNull();
    expect(await next.approveDraft(threadId)).toMatchObject({ ok: true });
    expect(design(root)).toMatchObject({ "amp.kicad_sch": NAMING, "new.lib": MODEL.data });
    await next.close();
  }
});

/** A change of the person's own. */
const apply = (projectId: string) => `exclusive("${projectId}", async () => {
  const beside = [];${WRITE}
  const { withChangeNoted } = await import("@gavrovesk/hub/hub/parts/interrupted");
  const { recordForPerson } = await import("@gavrovesk/hub/hub/parts/record");
  const changing = { type: "DesignApplied", projectId: "${projectId}", source: {}, label: "tune", summary: [] };
  return withChangeNoted(hub, changing, async () => {
    const { kept: before } = await changeThroughKicad(hub, "${projectId}", null, [], write, () => files);
    const { after } = await recordForPerson(hub, "${projectId}", "vesk edit");
    hub.commit({ ...changing, files, before, after });
    return { ok: true };
  });
})`;

it("gives the person's own change that it had written its Undo, and takes back one that was half written", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const before = design(scene.root);
  // The change belongs to no chat, as the empty id below shows. This one is there to receive the
  // notice about the file that was saved over a half.
  const threadId = hub.createThread(projectId);
  await hub.close();
  await sweep(async (step) => {
    const { code, root, hub: next } = await afterKill(scene, apply(projectId), "", step);
    const { applies = [] } = next.state.projects[projectId]!;
    const [told] = applies;
    expect(applies.length).toBeLessThan(2);
    expect(design(root)).toEqual(told ? { ...before, "amp.kicad_sch": EDITED, "amp.kicad_pro": SETTINGS } : before);
    // The told entry has to carry both versions, as the Undo needs them to bring the two files
    // back.
    if (told) await next.restore(projectId, told.before, { undo: true, after: told.after! });
    expect(design(root)).toEqual(before);
    await next.close();
    return { code, made: told !== undefined };
  });

  // The person saves a file of the half before the next start.
  const save = (root: string) => writeFileSync(join(root, "amp.kicad_sch"), "saved");
  const { root, hub: next } = await afterKill(scene, apply(projectId), "", "amp.kicad_pro", save);
  expect(design(root)).toEqual({ ...before, "amp.kicad_sch": "saved" });
  expect(next.state.threads[threadId]!.items).toMatchObject([{ kind: "notice", files: ["amp.kicad_sch"] }]);
  const [cutOff] = next.state.projects[projectId]!.cutOff!;
  expect(cutOff!.files).toEqual(["amp.kicad_sch"]);
  expect(next.state.threads[threadId]!.items).toMatchObject([{ cutOff: cutOff!.at }]);
  // The cut off entry keeps the version from before the change, so the person can still go back to
  // it from the save.
  await next.restore(projectId, cutOff!.before!);
  expect(design(root)).toEqual(before);
  await next.close();
});

it("tells what was saved while a chat was at work, also when it was killed before it did", async () => {
  const scene = await stage({ watch: false, script: { turns: [[{ hang: "polite" }]] } });
  const { hub, projectId, root } = scene;
  const look = (hub: Hub) => hub.exclusive(projectId, () => tellFound(hub, projectId));
  const threadId = hub.createThread(projectId);
  // The scripted turn hangs, so the chat is at work while the files change, and the poll waits
  // until that turn is in the state.
  await hub.send(threadId, "Go.");
  await expect.poll(() => Object.keys(scene.thread(threadId).turns)).toHaveLength(1);
  writeFileSync(join(root, "amp.kicad_sch"), EDITED);
  await look(hub);
  // The first copy is taken after the save was looked at and before the chat records it, the
  // second at the moment `StepRecorded` is told. The copying is synchronous, so nothing of this
  // hub runs on in between.
  const left = [copyOf(scene)];
  hub.subscribe((message) => {
    if (message.kind === "event" && message.event.type === "StepRecorded") left.push(copyOf(scene));
  });
  await snapshot(hub, threadId, null);
  expect(left).toHaveLength(2);
  for (const { home, root: copy } of left) {
    writeFileSync(join(copy, "amp.kicad_sch"), sheet("1k"));
    const next = await nextHub(scene, home);
    await look(next);
    const values = next.state.projects[projectId]!.outside!.map(async ({ after }) =>
      /"Value" "(\w+)"/.exec(String(await next.history(projectId).read(after, "amp.kicad_sch")))?.at(1),
    );
    // The pattern finds the first value in the sheet, R0's. Each next hub has to list the two
    // saves apart: 22k from before the kill, once, and 1k from after it.
    expect(await Promise.all(values)).toEqual(["22k", "1k"]);
    await next.close();
  }
});

it("tells a save once that two chats at work have recorded, though one of them went on from it", async () => {
  const hang = [{ hang: "polite" as const }];
  const scene = await stage({ watch: false, script: { turns: [hang, hang] } });
  const { hub, projectId, root } = scene;
  const chats = [hub.createThread(projectId), hub.createThread(projectId)] as const;
  for (const id of chats) {
    await hub.send(id, "Go.");
    await expect.poll(() => Object.keys(scene.thread(id).turns)).toHaveLength(1);
  }
  writeFileSync(join(root, "amp.kicad_sch"), EDITED);
  // Both chats record the same save, one after the other, and the project still has to list it
  // once.
  for (const id of chats) await snapshot(hub, id, null);
  expect(hub.state.projects[projectId]!.outside).toHaveLength(1);
  const data = EDITED.replace("22k", "33k");
  // The chat's own write, noted as its own so that 33k is not taken for another save. The chat's
  // newest version now differs from the other chat's, which still ends at 22k.
  await hub.writers.noting(chats[0], root, () => writeFiles(root, [{ path: "amp.kicad_sch", data }]));
  await ownStep(hub, chats[0]);
  const next = await nextHub(scene, copyOf(scene).home);
  const told: unknown[] = [];
  // Subscribed after the start, so the list holds only what `tellFound` tells. Any entry would be
  // the known save told again, or the chat's own write told as the person's.
  next.subscribe((message) => {
    if (message.kind === "event" && message.event.type === "DesignObserved") told.push(message.event.outside);
  });
  await next.exclusive(projectId, () => tellFound(next, projectId));
  expect(told.filter(Boolean)).toEqual([]);
  await next.close();
});

/** Notes the same in the Brief or the layout plan, in a chat's turn or as the person. */
const record = (projectId: string, kind: "brief" | "layout", by: "agent" | "person") => `${kind}().then((document) => {
  const chat = { threadId: id, turnId: "turn" };
  hub.commit({ type: "TurnStarted", ...chat });
  const call = { toolId: "call" };
  hub.commit({ type: "ToolStarted", ...chat, ...call, name: "mcp__vesk__${kind}_edit", input: {} });
  const context = "${by}" === "agent"
    ? { by: { kind: "agent", threadId: id }, ...chat, ...call }
    : { by: { kind: "person" }, threadId: null, turnId: null };
  const op = "${kind}" === "brief"
    ? { op: "note", id: "new", title: "New", text: "new" }
    : { op: "decision", group: "edges", title: "New", text: "new", reason: "new" };
  return document.edit("${projectId}", [op], context);
})`;

it.each([
  ["brief", "agent"],
  ["layout", "person"],
] as const)("tells a change of the %s that was cut off as the %s’s, or has none of it", async (kind, by) => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root: amp } = scene;
  const threadId = hub.createThread(projectId);
  const person = { by: { kind: "person" }, threadId: null, turnId: null } as const;
  // Puts an entry in first, so the documents exist and the change that is cut off is the second in
  // the log.
  await (await hub.brief()).edit(projectId, [{ op: "note", id: "old", title: "Old", text: "old" }], person);
  const old = { op: "decision", group: "edges", title: "Old", text: "old", reason: "old" } as const;
  await (await hub.layout()).edit(projectId, [old], person);
  await hub.close();
  const textsIn = (root: string) =>
    ["json", "md"].map((end) => readFileSync(join(root, `.gavrovesk/${kind}.${end}`), "utf8"));
  const before = textsIn(amp);

  // Splits the log after the entry that the scene made. What is in `later` came from the killed
  // change or from the start after it, and an empty one means that the change was not made.
  const killedAt = async (step: number | string, meanwhile?: (root: string) => void) => {
    const { code, root, hub: next } = await afterKill(scene, record(projectId, kind, by), threadId, step, meanwhile);
    const document = await next[kind]();
    await document.sync(projectId);
    const { log, outside } = next.state.projects[projectId]![kind]!;
    const [first, ...later] = log;
    return { code, root, next, document, made: later.length > 0, first, later, outside };
  };
  await sweep(async (step) => {
    const { code, root, next, document, made, later, outside } = await killedAt(step);
    const [json, md] = textsIn(root);
    // The two files are written one after the other but have to agree: both have the new entry or
    // neither has.
    expect([json!.includes("New"), md!.includes("New"), outside]).toEqual([made, made, null]);
    if (!made) expect([json, md]).toEqual(before);
    else {
      expect(later).toMatchObject([{ rev: 2, by: { kind: by }, after: await document.head(projectId) }]);
      const call = next.state.threads[threadId]!.items.find((item) => item.kind === "tool");
      // The call is ok only when the change was the agent's. For a change by the person the open
      // call had no part in it, and the restart stops it.
      expect(call?.state).toBe(by === "agent" ? "ok" : "stopped");
      if (by === "agent") expect(await document.undoTurn(threadId, "turn")).toMatchObject({ reverted: { length: 1 } });
    }
    expect(readdirSync(next.restoresRoot)).toEqual([]);
    await next.close();
    return { code, made };
  });

  // What somebody has edited since is a change of its own.
  const edited = await killedAt(`${kind}.md`, (root) => {
    const file = join(root, `.gavrovesk/${kind}.json`);
    writeFileSync(file, readFileSync(file, "utf8").replace('"New"', '"Newer"'));
  });
  // The cut off change is kept under its own author and the later edit follows as a second entry,
  // instead of the two being told as one.
  expect(edited.later).toMatchObject([{ by: { kind: by } }, { by: { kind: "outside" }, labels: { length: 1 } }]);
  await edited.next.close();
});
