// Undo and Redo of changes that others have gone on with: what a press does, what it offers
// next, and what is told of it.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeFiles } from "@gavrovesk/hub/design/write";
import { threadChain } from "@gavrovesk/hub/history";
import { recordTold } from "@gavrovesk/hub/hub/outside";
import { recordForPerson } from "@gavrovesk/hub/hub/parts/record";
import { beforeWrite, ownStep, snapshot } from "@gavrovesk/hub/hub/steps";
import type { RestoreRequest } from "@gavrovesk/hub/hub/types";
import { isTakenBack, originsOf, undoneBy } from "@gavrovesk/protocol/documents";
import { timeMark } from "@gavrovesk/protocol/text";
import { afterEach, expect, it, vi } from "vitest";
import { type Stage, stage } from "./stage.js";

// The clock and the environment variable apply to the whole process, so they are set back after
// each test, even a failed one.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * The place in this list matters: the first letter of a string such as "ab0" is the value of R1,
 * the second that of R2 and the third that of R3.
 */
const REFS = ["R1", "R2", "R3"];

/** @param values "-" for a part that isn't there */
const sheet = (values: readonly string[], refs: readonly string[]) =>
  `(kicad_sch\n\t(version 20250114)\n\t(lib_symbols\n\t\t(symbol "Device:R")\n\t)${refs
    .map((ref, i) =>
      values[i] === "-"
        ? ""
        : `\n\t(symbol\n\t\t(lib_id "Device:R")\n\t\t(at 0 0 0)\n\t\t(uuid "a0000000-0000-0000-0000-00000000000${i}")` +
          `\n\t\t(property "Reference" "${ref}")\n\t\t(property "Value" "${values[i]}")\n\t)`,
    )
    .join("")}\n)\n`;

/**
 * The bounds that an apply, a reply and a restore have in common. As all of them fit this shape,
 * an Undo can itself be handed to `takeBack` or `redo`.
 */
interface Change {
  before: string | null;
  after?: string | null;
}

/** A sheet of three parts, which several go on with. */
class Sheet {
  /**
   * The test's own clock in whole seconds. It starts at the real time and is moved on by `#later`
   * alone.
   */
  #second = Math.floor(Date.now() / 1000);
  readonly #file: string;
  constructor(
    readonly scene: Stage,
    readonly refs: readonly string[] = REFS,
  ) {
    this.#file = join(scene.root, "amp.kicad_sch");
    // Only `Date` is replaced. Timers stay real, so asynchronous work that waits for one does not
    // hang.
    vi.useFakeTimers({ toFake: ["Date"] });
  }

  /**
   * A getter, so that each use reads the project from the hub's present state and not from one
   * kept since the start.
   */
  get project() {
    return this.scene.hub.state.projects[this.scene.projectId]!;
  }

  /**
   * Strings the values together in the order of the file, such as "ab0". A part written as "-" is
   * not in the file and leaves no gap: "-00" reads back as "00".
   */
  get values(): string {
    return [...readFileSync(this.#file, "utf8").matchAll(/"Value" "(.*?)"/g)].map(([, value]) => value).join("");
  }

  /** @param values a letter for each part */
  async apply(values: string): Promise<Change & { at: number }> {
    const { hub, projectId } = this.scene;
    this.#later();
    // The version before has to be recorded ahead of the write, so that anything changed in the
    // folder until then falls outside this change. The one after is recorded once the file is
    // written.
    const before = (await recordTold(hub, projectId))!;
    writeFileSync(this.#file, sheet([...values], this.refs));
    const { after } = await recordForPerson(hub, projectId, "apply");
    const change = { label: values, files: ["amp.kicad_sch"], summary: [], source: { kind: "tuning" } as never };
    hub.commit({ type: "DesignApplied", projectId, ...change, before, after: after! });
    // Returns the record as the hub keeps it, since `placeOf` also needs its time.
    return this.project.applies!.at(-1)!;
  }

  /**
   * Two chats at work at one time, each of which gives some parts a value in its turn; null for a save in between.
   * @param turns a letter for each part, or "." for one that stays as it is
   */
  async reply(...turns: [chat: 0 | 1 | null, values: string][]): Promise<[Change, Change]> {
    const { hub, projectId, root } = this.scene;
    const chats = [hub.createThread(projectId), hub.createThread(projectId)] as const;
    // Both chats can use the same turn id because turns are looked up within their thread.
    const turnId = "turn";
    // Both turns start, and have their base recorded, before any of the writes. The base of either
    // chat therefore lacks what the other does meanwhile, which is what makes the two replies
    // overlap.
    for (const threadId of chats) {
      this.#later();
      hub.commit({ type: "TurnStarted", threadId, turnId });
      await snapshot(hub, threadId, null);
      const commit = await hub.history(projectId).begin(threadChain(threadId));
      hub.commit({ type: "TurnBaseRecorded", threadId, turnId, commit, tree: null });
    }
    for (const [chat, values] of turns) {
      this.#later();
      // Begins with the values in the file at this moment, so a turn builds on what the other chat
      // has just written. With "a00" in the file, the turn ".b." writes "ab0".
      const data = sheet(
        [...this.values].map((value, i) => (values[i] === "." ? value : values[i]!)),
        this.refs,
      );
      // A save by somebody else goes straight to the file, with none of the steps that would put
      // it down to a chat.
      if (chat === null) {
        writeFileSync(this.#file, data);
        continue;
      }
      const threadId = chats[chat];
      // The order is what credits the write to the right chat: `beforeWrite` comes first, the
      // write itself runs under `noting`, and `ownStep` closes it. Without the first, something
      // saved just before could pass for the chat's own.
      await beforeWrite(hub, threadId);
      this.#later();
      await hub.writers.noting(threadId, root, () => writeFiles(root, [{ path: "amp.kicad_sch", data }]));
      await ownStep(hub, threadId);
    }
    this.#later();
    for (const threadId of chats) {
      await snapshot(hub, threadId, null);
      hub.commit({ type: "TurnEnded", threadId, turnId, status: "completed" });
    }
    // A reply reaches from its base to its last own step. Writes of the other chat can lie within
    // these bounds without belonging to it.
    const made = chats.map((threadId): Change => {
      const { base, steps } = this.scene.thread(threadId).turns[turnId]!;
      return { before: base!, after: steps.at(-1)! };
    });
    return [made[0]!, made[1]!];
  }

  /** Puts the whole design back to a version. Answers the way back, as `takeBack` does. */
  restore = (version: string) => this.#restore(version, {});
  /**
   * `after` is left out of the request when there is none, instead of being passed as null.
   */
  takeBack = ({ before, after }: Change, partly = false) =>
    this.#restore(before!, { undo: true, partly, ...(after && { after }) });
  /** As History brings back what an Undo took out. */
  redo = ({ before, after }: Change) => this.#restore(before!, { after: after! });

  /**
   * Returns the bounds of the restore itself. That makes chains possible: `takeBack` of a change
   * is an Undo, `takeBack` of that result a Redo, and so on.
   */
  async #restore(to: string, request: RestoreRequest): Promise<Change> {
    this.#later();
    const restored = await this.scene.hub.restore(this.scene.projectId, to, request);
    if (!restored.ok) throw new Error("Not restored.");
    return restored;
  }

  /** What is told of a change: "in", "out" or "partly". */
  placeOf({ before, after, at }: Change & { at: number }): string {
    // The time goes along with the two versions, and an answer with `part` set means that
    // something of the change is still in the design.
    const undone = undoneBy(this.project, before!, after!, at);
    return undone ? (undone.part ? "partly" : "out") : "in";
  }

  /** Whether History offers to take a restore back. */
  offers({ before }: Change): boolean {
    // The version before a restore identifies its record here, so two restores must not begin at
    // the same version.
    const { scene, project } = this;
    const record = project.restores.find((made) => made.before === before)!;
    return !isTakenBack(project, originsOf(project, scene.hub.state.threads), record);
  }

  /**
   * Moves `Date` and git's committer date on together by five seconds. Git keeps times in whole
   * seconds, so without this several versions could fall into one second and their order by time
   * would be lost.
   */
  #later() {
    this.#second += 5;
    vi.setSystemTime(this.#second * 1000);
    vi.stubEnv("GIT_COMMITTER_DATE", `@${this.#second} +0000`);
  }
}

it("takes back what a Redo of a part has brought back, and nothing that it had left out", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const change = await sheet.apply("aa0");
  const undo = await sheet.takeBack(change);
  await sheet.apply("0b0");
  await expect(sheet.takeBack(undo)).rejects.toMatchObject({ code: "partly" });
  // R1 is still as the Undo left it and gets its a back. R2 has had b since and is left out, so
  // the design goes from 0b0 to ab0.
  const redo = await sheet.takeBack(undo, true);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["ab0", "partly"]);
  // by its own row, and that of the change
  const again = await sheet.takeBack(redo);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["0b0", "out"]);
  await sheet.takeBack(again);
  expect(sheet.values).toBe("ab0");
  // This time the change is taken back and not the Redo. The b on R2 is no value of the change, so
  // it neither blocks the Undo nor goes with it, and no `partly` is needed.
  await sheet.takeBack(change);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["0b0", "out"]);
});

it("offers no way back for what another Undo has taken back, though an older version came in between", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const change = await sheet.apply("aa0");
  const later = await sheet.apply("ab0");
  // R2 has b from the later change, so the Undo takes the a off R1 alone and leaves 0b0. The two
  // restores after it go to ab0 and back again.
  const undo = await sheet.takeBack(change, true);
  const redo = await sheet.takeBack(undo);
  await sheet.takeBack(redo);
  expect(sheet.values).toBe("0b0");
  const last = await sheet.takeBack(undo);
  await sheet.apply("abc");
  // Goes from abc to ab0, which takes off the c but leaves the a that `last` had brought back on
  // R1. That restore can thus still be taken back.
  await sheet.restore(later.after!);
  expect([sheet.values, sheet.offers(last)]).toEqual(["ab0", true]);
  // Now the a on R1 goes by way of the change itself. With that, nothing is left for `last` to
  // take back, so it must no longer be offered.
  await sheet.takeBack(change, true);
  expect([sheet.values, sheet.placeOf(change), sheet.offers(last)]).toEqual(["0b0", "partly", false]);
});

it("takes no change for undone in part that stays as it is while the rest of an older version goes", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  const start = await sheet.apply("000");
  const [one, other] = [await sheet.apply("a00"), await sheet.apply("ab0")];
  const whole = await sheet.restore(start.after!);
  await sheet.apply("0c0");
  // R1 gets its a back, but R2 has had c since and keeps it. The first change is thus entirely in
  // the design, while the second, which had set only R2, is entirely out.
  await sheet.takeBack(whole, true);
  expect([sheet.values, sheet.placeOf(one), sheet.placeOf(other)]).toEqual(["ac0", "in", "out"]);
});

it("does a change again as it was, though an older version came and went since others were undone", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const change = await sheet.apply("bbb");
  const later = await sheet.apply("bcc");
  const last = await sheet.apply("bdc");
  // R2 is at d by now, so only R3 goes back, from c to b. The older version that comes and goes
  // next must not blur that this half of the change is undone already.
  await sheet.takeBack(later, true);
  await sheet.takeBack(await sheet.restore(later.after!));
  for (const each of [last, later]) await sheet.takeBack(each);
  // All three values of the change are in the design at this point. R1 goes back to the a of the
  // first change, and the other two to 0.
  const undo = await sheet.takeBack(change);
  await sheet.takeBack(await sheet.takeBack(first));
  expect(sheet.values).toBe("a00");
  // The Redo has to find b for all three parts, although R1 was taken to 0 and back to a in
  // between by another Undo.
  await sheet.takeBack(undo);
  expect(sheet.values).toBe("bbb");
});

it("takes out what the taking back of an older version has brought back of a change, and no more", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  const start = await sheet.apply("000");
  const change = await sheet.apply("aa0");
  const whole = await sheet.restore(start.after!);
  await sheet.apply("0bb");
  // Of the aa0 that the older version had removed, only the a on R1 comes back, since R2 has had b
  // since.
  await sheet.takeBack(whole, true);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["abb", "partly"]);
  // No `partly` is needed although R2 differs from the change's a: that a is not in the design, so
  // there is nothing of the change to take out there.
  await sheet.takeBack(change);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["0bb", "out"]);
});

it("undoes a change of what an earlier one had been taken out of before, though the rest of that went later", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const other = await sheet.apply("bb0");
  const later = await sheet.apply("bc0");
  await sheet.takeBack(other, true);
  // The later change goes, and R2 falls from c to the b below it. Of the first change this b is
  // still in the design, while its b on R1 has been taken out.
  await sheet.takeBack(later);
  expect(sheet.values).toBe("0b0");
  const change = await sheet.apply("cb0");
  // R1 has c from a newer change, but the first change was removed from R1 long before. So the c
  // is not in the way, and R2 goes to 0 without `partly`.
  await sheet.takeBack(other);
  expect(sheet.values).toBe("c00");
  // What the newest change replaced on R1 was 0, the state after the partial Undo. Going back to b
  // would revive a value that is undone.
  await sheet.takeBack(change);
  expect(sheet.values).toBe("000");
});

it("brings a change back whole, though what it had replaced is undone by now", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const other = await sheet.apply("bb0");
  const undo = await sheet.takeBack(other);
  await sheet.takeBack(first);
  // The Undo had left R1 at a, and it is 0 now because the first change is gone as well. The Redo
  // must not take this for foreign work and has to set R1 to b all the same.
  await sheet.takeBack(undo);
  expect([sheet.values, sheet.placeOf(first), sheet.placeOf(other)]).toEqual(["bb0", "out", "in"]);
  // The value under b was a when the change was made. As the change that set it is undone, R1 goes
  // to 0 and not to a.
  await sheet.takeBack(other);
  expect(sheet.values).toBe("000");
});

it("takes no change for gone that others have gone on with, after an older version came and went", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const other = await sheet.apply("00a");
  const change = await sheet.apply("b0a");
  await sheet.apply("c0a");
  // Goes from c0a to b0a and back to c0a. For a moment b stood on R1 again, but in the end c lies
  // over it as before.
  await sheet.takeBack(await sheet.restore(change.after!));
  await sheet.takeBack(other);
  // The c still covers the b, so the Undo is refused. The change remains "in": it is hidden under
  // a newer value but not undone.
  await expect(sheet.takeBack(change)).rejects.toMatchObject({ code: "changed-since" });
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["c00", "in"]);
});

it("offers no way back any more that has found nothing to do, until the design changes", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const undo = await sheet.takeBack(await sheet.apply("a00"));
  await sheet.apply("a0b");
  expect(sheet.offers(undo)).toBe(true);
  // R1 already has the a that this would bring, set by the last apply. No value changes, and
  // offering the same step again would be pointless.
  await sheet.redo(undo);
  expect([sheet.values, sheet.offers(undo)]).toEqual(["a0b", false]);
  // Another value on R3 is enough to make the offer return, although R1 is as it was. That nothing
  // was to be done holds for one state of the design only.
  await sheet.apply("a0c");
  expect(sheet.offers(undo)).toBe(true);
});

it("does a change again that lies under a newer one, though no file changes, and offers that no more", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const newer = await sheet.apply("b00");
  const whole = await sheet.restore(first.after!);
  const undo = await sheet.takeBack(first);
  // Removes the older version, so b is on R1 again. The first change, undone in the meantime,
  // stays out under it.
  await sheet.takeBack(whole);
  expect([sheet.values, sheet.placeOf(first), sheet.offers(undo)]).toEqual(["b00", "out", true]);
  // The visible value stays b, yet the step counts: from now on a lies under b again, and the
  // first change is told as "in".
  await sheet.redo(undo);
  expect([sheet.values, sheet.placeOf(first), sheet.offers(undo)]).toEqual(["b00", "in", false]);
  await sheet.apply("b0c");
  // Unlike a step that found nothing to do, this one has done its work. The next change of the
  // design must not bring the offer back.
  expect(sheet.offers(undo)).toBe(false);
  await expect(sheet.takeBack(first)).rejects.toMatchObject({ code: "changed-since" });
  // R1 falls to the a that was put back underneath, not to 0. This shows what the Redo without a
  // changed file was good for.
  await sheet.takeBack(newer);
  expect(sheet.values).toBe("a0c");
  await sheet.takeBack(first);
  expect([sheet.values, sheet.placeOf(first)]).toEqual(["00c", "out"]);
});

it("tells a change to be out once each of its parts has been left out by one restore or another", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  const start = await sheet.apply("000");
  const change = await sheet.apply("0ab");
  const undo = await sheet.takeBack(change);
  await sheet.apply("0c0");
  // R3 gets its b back, while R2 keeps c. The change's a on R2 is thus left out by this restore.
  await sheet.takeBack(undo, true);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["0cb", "partly"]);
  const whole = await sheet.restore(start.after!);
  await sheet.apply("00d");
  // This time R3 is left out, as it has had d since, and R2 gets c again. The a was left out
  // before and the b is left out now, so nothing of the change remains.
  await sheet.takeBack(whole, true);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["0cd", "out"]);
});

it("takes out what an older version has brought back of a reply, though others went on while that ended", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  // The sheet goes from a0a to b0a. The first reply has lost R1 to the other chat but still holds
  // R3, which is what its Undo can take.
  const [one, two] = await sheet.reply([0, "a.a"], [1, "b.."]);
  await sheet.takeBack(one, true);
  expect(sheet.values).toBe("b00");
  // The version at the end of the second reply also contains the first one's a on R3, so that
  // value comes back with it although it was undone.
  await sheet.restore(two.after!);
  expect(sheet.values).toBe("b0a");
  await sheet.takeBack(one, true);
  expect(sheet.values).toBe("b00");
});

it("brings back no value of a reply that is undone in just that part", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  // The first chat writes twice: a on R1, then c on R1 and R2 after the other chat's b. The sheet
  // goes from a00 by way of b00 to cc0.
  const [one, two] = await sheet.reply([0, "a.."], [1, "b.."], [0, "cc."]);
  const undo = await sheet.takeBack(one);
  const later = await sheet.apply("d00");
  // R1 has d from a later change and is left out, so just R2 gets its c. The reply stays undone
  // where R1 is concerned.
  await sheet.takeBack(undo, true);
  // Under d lies the b of the second reply. The first reply's c on R1 must not show up, as the
  // Redo did not bring it back.
  await sheet.takeBack(later);
  expect(sheet.values).toBe("bc0");
  // Below b there was once the a of the first reply, and that is undone on R1, too. So R1 goes
  // down to 0.
  await sheet.takeBack(two);
  expect(sheet.values).toBe("0c0");
});

it("brings back no value of a change that is undone when what is left of a later one goes", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a0b");
  await sheet.apply("c0b");
  const change = await sheet.apply("def");
  const undo = await sheet.takeBack(change);
  await sheet.restore(first.after!);
  await sheet.takeBack(first);
  // The Undo of the last change had left c0b, and the sheet is at 000 now. Still all of d, e and f
  // come back.
  await sheet.takeBack(undo);
  expect(sheet.values).toBe("def");
  // When the change was made, R1 had c and R3 had b. The b belongs to the first change, which is
  // undone, and the c went with the older version, so all three parts go to 0.
  await sheet.takeBack(change);
  expect([sheet.values, sheet.placeOf(first), sheet.placeOf(change)]).toEqual(["000", "out", "out"]);
});

it("undoes the latest change of a part, whatever came back of an older one since, and went again", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  const start = await sheet.apply("000");
  const older = await sheet.apply("a0b");
  const whole = await sheet.restore(start.after!);
  await sheet.apply("c00");
  const latest = await sheet.apply("d00");
  // An Undo and a Redo of the same change, which leave d00. The d now counts as having come back
  // by a restore, and it still has to be recognised as the latest value of R1.
  await sheet.redo(await sheet.takeBack(latest));
  // The older version had taken a and b away. R1 has d by now and keeps it, so only the b returns
  // on R3.
  await sheet.takeBack(whole, true);
  expect(sheet.values).toBe("d0b");
  await sheet.takeBack(older, true);
  // Takes the b off R3 and leaves R1. The next Undo then has to find c below d, and not the a of
  // this older change.
  await sheet.takeBack(latest);
  expect([sheet.values, sheet.placeOf(older), sheet.placeOf(latest)]).toEqual(["c00", "out", "out"]);
});

it("refuses to take a restore back over a change that has come back since, though an earlier one led to the same", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  await sheet.apply("b00");
  const one = await sheet.restore(first.after!);
  await sheet.takeBack(first);
  const two = await sheet.restore(first.after!);
  // Leads back over the first of the two older versions, so b from the second apply is on R1
  // again.
  const undo = await sheet.takeBack(one);
  expect(sheet.values).toBe("b00");
  // The second restore had put a on R1, and b has come back over it since. The first restore had
  // led to the same a, which must not make this look like the state that the second one left. What
  // is in the way is an Undo, so the advice is to redo.
  await expect(sheet.takeBack(two)).rejects.toThrow(/R1 by your Undo, .*Redo that first$/);
  await sheet.redo(undo);
  await sheet.takeBack(two);
  expect(sheet.values).toBe("000");
});

it.each([
  ["that an Undo gave back", [], "b", 3],
  ["that was an undone change's, too", ["c"], "c", 1],
])("names as in the way of an Undo who set the value %s", async (_, undone, value, others) => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  // In the second row c is set and undone before it is set again for good. The same value then has
  // two origins, of which only the later one counts.
  for (const each of undone) await sheet.takeBack(await sheet.apply(`${each}00`));
  const set = await sheet.apply(`${value}00`);
  const over = await sheet.apply("d00");
  // These applies change R3 alone, but each of them writes d on R1 again. None of them may be
  // taken for the one who set R1.
  for (let i = 1; i <= others; i++) await sheet.apply(`d0${i}`);
  // Takes d off R1, and the value of `set` comes to light. With three further applies in the first
  // row the sheet goes from d03 to b03.
  await sheet.takeBack(over);
  // The time has to be that of the apply that first wrote the value, not that of the Undo through
  // which it came back.
  await expect(sheet.takeBack(first)).rejects.toThrow(`(R1 by you, ${timeMark(set.at)}). Undo that first`);
  await sheet.takeBack(set);
  await sheet.takeBack(first);
  expect(sheet.values).toBe(`00${others}`);
});

it.each([
  ["another chat", 1, /\(R1 by chat “New chat”, reply of [^;]*\)\. Undo that first/],
  ["somebody in KiCad", null, /\(R1 by you, [^;]*\)\. Undo that first/],
] as const)(
  "names as in the way of an Undo %s, who had set, while a reply ran, a value over which that went on",
  async (_, who, said) => {
    const sheet = new Sheet(await stage({ watch: false }));
    await sheet.apply("000");
    const first = await sheet.apply("a00");
    // The first chat's base has a on R1. The value b comes in while it runs, and it then writes d
    // over that, so the b is in neither its base nor its result.
    const [over, other] = await sheet.reply([who, "b.."], [0, "d.."]);
    for (let i = 1; i <= 3; i++) await sheet.apply(`d0${i}`);
    // The base would give a, but the value that d replaced was b. So R1 goes to b, and whoever set
    // that is in the way of the next Undo.
    await sheet.takeBack(over);
    await expect(sheet.takeBack(first)).rejects.toThrow(said);
    // A save from outside belongs to no chat and is found among the project's outside changes. In
    // the other row it is the second chat's reply that has to go first.
    await sheet.takeBack(who === null ? sheet.project.outside!.at(-1)! : other);
    await sheet.takeBack(first);
    expect(sheet.values).toBe("003");
  },
);

it("names as in the way of an Undo who set the value that came to light with another Undo", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const set = await sheet.apply("b00");
  const undo = await sheet.takeBack(set);
  const over = await sheet.apply("c00");
  // The c was written while `set` was undone, so at this moment R1 goes to a and not to b.
  const undoOver = await sheet.takeBack(over);
  await sheet.redo(undo);
  await sheet.redo(undoOver);
  // When c was made it replaced a. Since then `set` has been done again below it, so b is what
  // comes to light.
  await sheet.takeBack(over);
  expect(sheet.values).toBe("b00");
  await expect(sheet.takeBack(first)).rejects.toThrow(`(R1 by you, ${timeMark(set.at)}). Undo that first`);
});

it("names no change as in the way of an Undo that is undone below one that is", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const below = await sheet.apply("b00");
  const set = await sheet.apply("c00");
  const undo = await sheet.takeBack(set);
  await sheet.takeBack(below);
  await sheet.redo(undo);
  // R1 has c again, and the b below it stays undone. The change that set b is therefore no
  // obstacle, and the message names the one that set c.
  await expect(sheet.takeBack(first)).rejects.toThrow(`(R1 by you, ${timeMark(set.at)}). Undo that first`);
});

it("names as in the way of an Undo who set a value, though that was undone and done again around other Undos", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const other = await sheet.apply("a0b");
  const set = await sheet.apply("c0b");
  const undo = await sheet.takeBack(set);
  await sheet.takeBack(other);
  // Brings c back on R1, where it had replaced a. R3 has lost its b in the meantime, so the sheet
  // is at c00 and no longer as it was before the Undo.
  await sheet.redo(undo);
  await sheet.apply("cd0");
  await expect(sheet.takeBack(first)).rejects.toThrow(`(R1 by you, ${timeMark(set.at)}). Undo that first`);
});

it("takes the rest of an older version back, though a sheet that this had taken away is back already", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  const start = await sheet.apply("000");
  // The file is written before the apply records its first version, so it belongs to no apply. The
  // version in `start` does not have it, and going back there removes it.
  writeFileSync(join(sheet.scene.root, "more.kicad_sch"), "(kicad_sch)\n");
  const change = await sheet.apply("a00");
  const whole = await sheet.restore(start.after!);
  const later = await sheet.apply("b00");
  // R1 has b and is left out, but the additional sheet comes back. One item of the restore is thus
  // settled while the other is still open.
  await sheet.takeBack(whole, true);
  await sheet.takeBack(later);
  expect([sheet.values, sheet.placeOf(change), sheet.offers(whole)]).toEqual(["000", "out", true]);
  // The sheet is there already and must not stop this. What is left of the restore is the a on R1,
  // which can return now that b is gone.
  await sheet.takeBack(whole);
  expect([sheet.values, sheet.placeOf(change)]).toEqual(["a00", "in"]);
});

it("takes off again, with an older version, what had been undone and done again in part meanwhile", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  const start = await sheet.apply("000");
  const change = await sheet.apply("aa0");
  // Goes to 000 and back to aa0. `back` is the second of these steps, so taking it back puts the
  // older version in force again.
  const back = await sheet.takeBack(await sheet.restore(start.after!));
  const undo = await sheet.takeBack(change);
  await sheet.apply("0b0");
  await sheet.takeBack(undo, true);
  expect(sheet.values).toBe("ab0");
  // The a on R1 has been undone and brought back since `back`, but it is the same change that this
  // had returned. It goes, while the b on R2 is newer and stays.
  await sheet.takeBack(back, true);
  expect(sheet.values).toBe("0b0");
});

it("brings back no value of an undone change that had come back with an older version", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const change = await sheet.apply("b00");
  await sheet.redo(await sheet.takeBack(change));
  const whole = await sheet.restore(first.after!);
  await sheet.takeBack(first);
  // The older version had put a over b, and that a was undone while it stood. Taking the version
  // back brings b all the same.
  await sheet.takeBack(whole);
  expect(sheet.values).toBe("b00");
  // Below b lies the a of the first change, which was undone while the older version stood. So R1
  // goes to 0.
  await sheet.takeBack(change);
  expect([sheet.values, sheet.placeOf(first), sheet.placeOf(change)]).toEqual(["000", "out", "out"]);
});

it("keeps a change that was done again in part since, when a later one over it goes with an older version", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  const start = await sheet.apply("000");
  const undo = await sheet.takeBack(await sheet.apply("abc"));
  await sheet.apply("d0e");
  const whole = await sheet.restore(start.after!);
  const redo = await sheet.takeBack(undo);
  const back = await sheet.takeBack(whole);
  await sheet.takeBack(redo, true);
  // The middle value of the first change comes back. On R1 and R3 the later d and e lie over it,
  // so the result is dbe and not abc.
  await sheet.takeBack(undo, true);
  expect(sheet.values).toBe("dbe");
  // With this the older version is in force again, and d and e go with it. What the Redo had
  // brought back of the first change lies below them and comes to light.
  await sheet.takeBack(back);
  expect(sheet.values).toBe("abc");
});

it("brings back no later value of a reply with the version from the middle of it", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  // One chat writes twice in its turn: aa0 first, then ba0. The version between the two knows
  // nothing of the b.
  const [reply] = await sheet.reply([0, "aa."], [0, "b.."]);
  await sheet.apply("ca0");
  const undo = await sheet.takeBack(reply, true);
  const turns = Object.values(sheet.scene.hub.state.threads).flatMap(({ turns }) => Object.values(turns));
  // The turn is found by its base, which is where the reply begins. Its first step is the version
  // right after the first write, with aa0.
  const [middle] = turns.find(({ base }) => base === reply.before)!.steps;
  const back = await sheet.takeBack(await sheet.restore(middle!));
  await sheet.redo(undo);
  expect(sheet.values).toBe("ca0");
  // Puts the version from the middle of the reply in force again. R1 gets the a that was there at
  // that time, and not the b that the reply wrote last.
  await sheet.redo(back);
  expect(sheet.values).toBe("aa0");
});

it("takes no part back from under a newer change, whatever else of it was undone and done again", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const undo = await sheet.takeBack(await sheet.apply("f0g"));
  const newer = await sheet.apply("h00");
  await expect(sheet.redo(undo)).rejects.toMatchObject({ code: "partly" });
  // R3 gets its g back, while R1 keeps h. The f of the change is still out.
  await sheet.takeBack(undo, true);
  const away = await sheet.takeBack(newer);
  // With h gone, the rest of the change can return, so f is on R1 now. The step after this lays h
  // over it again.
  const again = await sheet.redo(undo);
  await sheet.redo(away);
  expect(sheet.values).toBe("h0g");
  // This Redo had brought back the f, which lies under h now. Taking it back in full would have to
  // reach below a newer change, even though that one was away in between.
  await expect(sheet.takeBack(again)).rejects.toMatchObject({ code: "partly" });
});

it("brings back no value that was undone while an older version stood, when that is taken back", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const first = await sheet.apply("a00");
  const change = await sheet.apply("b00");
  const undo = await sheet.takeBack(change);
  await sheet.takeBack(first);
  await sheet.redo(undo);
  // Three restores in a row: to a00, back to b00, and to a00 again. `whole` is the last of them,
  // so the older version is in force after this line.
  const whole = await sheet.takeBack(await sheet.takeBack(await sheet.restore(first.after!)));
  await sheet.redo(undo);
  await sheet.takeBack(change);
  expect(sheet.values).toBe("a00");
  // Both changes are undone by now, one before the older version came and the other while it
  // stood. Taking the version back therefore reveals neither a nor b.
  await sheet.takeBack(whole);
  expect([sheet.values, sheet.placeOf(first), sheet.placeOf(change)]).toEqual(["000", "out", "out"]);
});

it.each([
  ["000", "b0c", "b0c"],
  ["000", "a0c", "00c"],
  // Only KiCad could judge a sheet without the part.
  ["-00", "a0c", "a0c"],
])(
  "leaves what stands since, though the file is as the undone step had left it (%s, %s)",
  async (old, values, left) => {
    const sheet = new Sheet(await stage({ watch: false }));
    const { after: version } = await sheet.apply(old);
    await sheet.apply("a00");
    const change = await sheet.apply(values);
    // Goes to the oldest version and returns to `values`. `back` is the return, and the restores
    // that follow bring the file to the same text by another way.
    const back = await sheet.takeBack(await sheet.restore(version!));
    await sheet.takeBack(change);
    // The file now reads as `back` had left it, but what the undone change had set is here by this
    // newer restore. Equal text alone must not count as proof that nothing has happened since.
    await sheet.restore(change.after!);
    const undone = sheet.takeBack(back);
    // A row whose result equals its input expects a refusal. In the middle row the a on R1 has
    // stood since `back` and goes, while the c on R3 came with the newer restore and stays, which
    // gives 00c.
    if (left === values) await expect(undone).rejects.toMatchObject({ code: "changed-since" });
    else await undone;
    expect(sheet.values).toBe(left);
  },
);

it("leads back to what stood before a Redo, when that is taken back", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const change = await sheet.apply("a00");
  const undo = await sheet.takeBack(change);
  await sheet.redo(undo);
  const later = await sheet.apply("ab0");
  const whole = await sheet.restore(undo.after!);
  // The Redo brings a back while the older version is in force. It is newer than that version and
  // has to hold on its own when the version goes.
  await sheet.redo(undo);
  const back = await sheet.takeBack(whole);
  expect(sheet.values).toBe("ab0");
  // Puts things back to where they were just before the version was taken back. That was a00,
  // after the Redo, and not the 000 of the version itself.
  await sheet.redo(back);
  expect([sheet.values, sheet.placeOf(change), sheet.placeOf(later)]).toEqual(["a00", "in", "out"]);
});

it("keeps out what was undone after an older version came and went, and offers that version no more", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const change = await sheet.apply("a00");
  const undo = await sheet.takeBack(change);
  // Goes to a00, where the change stood, and back to 000. What `back` took out is the same a that
  // the Undo had taken out before.
  const back = await sheet.takeBack(await sheet.restore(change.after!));
  await sheet.redo(undo);
  expect(sheet.values).toBe("a00");
  // Takes out the a that the Redo had brought. Afterwards there is nothing that a return of the
  // older version should bring back, so `offers` is false for it.
  await sheet.takeBack(change);
  expect([sheet.values, sheet.placeOf(change), sheet.offers(back)]).toEqual(["000", "out", false]);
});

it("takes back the rest of a change of which a Redo had left another item of the same name", async () => {
  // All three parts are called "R?", so a reference does not tell them apart. They differ by the
  // id that `sheet` gives them from their place in the list.
  const sheet = new Sheet(await stage({ watch: false }), ["R?", "R?", "R?"]);
  await sheet.apply("000");
  const change = await sheet.apply("aa0");
  const undo = await sheet.takeBack(change);
  await sheet.apply("b00");
  // The first part has had b since and is left out, while the second gets its a. Going by name,
  // both would be the same item.
  await sheet.takeBack(undo, true);
  expect(sheet.values).toBe("ba0");
  // Only the second part still has something of the change. The first is left out under the same
  // name and must not keep the second from being taken back.
  await sheet.takeBack(change);
  expect(sheet.values).toBe("b00");
});

it("keeps what a Redo of a part shares with a later change, when that is undone", async () => {
  const sheet = new Sheet(await stage({ watch: false }), ["R?", "R?", "R?"]);
  await sheet.apply("000");
  const undo = await sheet.takeBack(await sheet.apply("aac"));
  const later = await sheet.apply("ab0");
  // The first part has a already, set by the later change, and the Redo wants the same value
  // there. The second keeps b, and the third gets its c.
  await sheet.takeBack(undo, true);
  expect(sheet.values).toBe("abc");
  // The second part loses its b. The a on the first was set by this change, too, but since the
  // Redo it also belongs to the earlier one and stays.
  await sheet.takeBack(later);
  expect(sheet.values).toBe("a0c");
});

it("keeps out what several Undos have each taken out in part", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const change = await sheet.apply("abc");
  const over = await sheet.apply("dbc");
  await sheet.apply("dec");
  // R1 and R2 are covered by d and e, so only R3 goes from c to 0. The change is still in force
  // under the other two.
  await sheet.takeBack(change, true);
  // Below d is the a of the first change, which has not been undone for R1. So it comes to light,
  // and the sheet reads ae0.
  await sheet.takeBack(over);
  expect(sheet.values).toBe("ae0");
  const newest = await sheet.apply("afg");
  // A second partial Undo of the same change, which now reaches the a on R1. R2 and R3 have f and
  // g from the newest change.
  await sheet.takeBack(change, true);
  // R3 had been cleared by the first partial Undo and R1 by the second. Both have to be
  // remembered, or the c would come back on R3 when g goes.
  await sheet.takeBack(newest);
  expect(sheet.values).toBe("0e0");
});

it("takes a reply back whole of which a Redo had brought back only a part", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const [reply] = await sheet.reply([0, "a.."], [0, ".b."]);
  const turns = Object.values(sheet.scene.hub.state.threads).flatMap(({ turns }) => Object.values(turns));
  const [middle] = turns.find(({ base }) => base === reply.before)!.steps;
  // The version after the first write lacks the b. So this takes b off, and the Undo that follows
  // has only the a of the reply left to remove.
  const whole = await sheet.restore(middle!);
  const undo = await sheet.takeBack(reply);
  await sheet.takeBack(whole);
  // Brings back the a, which is all that the Undo had removed. The b has come back by the line
  // above, so the reply is whole again through two different restores.
  await sheet.redo(undo);
  expect(sheet.values).toBe("ab0");
  // The Undo has to gather both parts, wherever they came back from, and not just the one that the
  // last Redo had brought.
  await sheet.takeBack(reply);
  expect(sheet.values).toBe("000");
});

it("refuses to take back a reply's part that lies under a newer one, though the reply went on elsewhere", async () => {
  const sheet = new Sheet(await stage({ watch: false }));
  await sheet.apply("000");
  const undo = await sheet.takeBack(await sheet.apply("a0b"));
  // The first chat sets c on R3, the other one puts d over it, and then the first goes on with e
  // on R2. Its last step thus contains a d that is not its own.
  const [reply] = await sheet.reply([0, "..c"], [1, "..d"], [0, ".e."]);
  // Removes the e from R2. The c on R3 lies under d and stays there, which is all that remains of
  // the reply.
  await sheet.takeBack(reply, true);
  await sheet.takeBack(undo, true);
  expect(sheet.values).toBe("a0d");
  // With e gone there is nothing left that could be taken back in part, so the code is
  // "changed-since" and not "partly". The d in the reply's last step must not be mistaken for a
  // value of its own.
  await expect(sheet.takeBack(reply)).rejects.toMatchObject({ code: "changed-since" });
});
