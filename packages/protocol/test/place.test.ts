// Replies, hand edits, saved versions and restores of every kind in a random order: a reply is told as in
// place just when the design has what it did. Here a design is the set of the changes in it, each in a file
// of its own; a reply makes two.

import { isTakenBack, movedBy, originsOf, turnPlace } from "@gavrovesk/protocol/documents";
import type { EventBody, HubEvent } from "@gavrovesk/protocol/events";
import { foldAll } from "@gavrovesk/protocol/fold";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import { expect, test } from "vitest";
import { random, rounds } from "../../../testing/kicad.js";

const inProject = { projectId: "amp" };

/**
 * Gives the files that are in exactly one of the two sets. {a, b} and {b, c} give a and c, and the
 * Set keeps a file in both from being looked at twice.
 */
const differing = (was: ReadonlySet<string>, made: ReadonlySet<string>): string[] =>
  [...new Set([...was, ...made])].filter((file) => was.has(file) !== made.has(file));

/**
 * A project's life told twice: as the set of changes that the design has, and as the events that
 * the hub would keep of it. Each action changes `design` and tells the events that belong to it,
 * so a test can fold the events and compare the outcome with the plain sets.
 */
class Story {
  readonly next: () => number;
  readonly events: HubEvent[] = [];
  /**
   * The index in this list, as text, is the version's commit in the events.
   */
  readonly versions: { design: ReadonlySet<string>; at: number }[] = [];
  /**
   * `base` and `end` are versions, and `files` are the reply's own two changes. A reply gets here
   * only after its turn has ended.
   */
  readonly replies: { threadId: string; base: string; end: string; files: readonly string[] }[] = [];
  /** As an Undo of each asks for it. */
  readonly restores: [to: string, undid: string, threadId: string | null][] = [];
  /**
   * The set is replaced and never changed in place, since `versions` keeps the same object: adding
   * to it would rewrite the versions recorded earlier.
   */
  design: ReadonlySet<string> = new Set();
  /**
   * Milliseconds. Each action moves this clock itself, as `tell` only stamps the event with it.
   */
  at = 1e6;

  /** @param sheet holds all changes, in place of files of their own */
  constructor(
    seed: number,
    readonly sheet: string | null = null,
  ) {
    this.next = random(seed);
    this.tell({ type: "ProjectAdded", ...inProject, name: "Amplifier", root: "/amp" });
    // Version 0 is the empty design, so `restore` has something to choose from even at the first
    // step.
    this.record();
  }

  tell(body: EventBody): void {
    this.events.push({ ...body, seq: this.events.length + 1, at: this.at });
  }

  pick<Item>(items: readonly Item[]): Item | undefined {
    // An empty list gives undefined, as the index is then 0. Callers whose list may be empty must
    // check for that.
    return items[Math.floor(this.next() * items.length)];
  }

  /**
   * Sorted, so that the same changes give the same tree in whatever order they were made. `put`
   * relies on this to see that nothing changed.
   */
  tree = () => `tree of ${[...this.design].sort().join()}`;
  designOf = (version: string) => this.versions[Number(version)]!.design;

  record(): string {
    // The version's time is cut to whole seconds while the clock goes on in milliseconds: the
    // first one is recorded at 1000300 and has the time 1000000. Versions close together can thus
    // share a time.
    this.at += 300;
    // `push` returns the new length, so one less is the index of the version just added.
    return String(this.versions.push({ design: this.design, at: Math.floor(this.at / 1000) * 1000 }) - 1);
  }

  /**
   * @param sheet holds what the reply does
   * @param chats at work at once: the versions of each have what others did by then
   */
  reply(sheet?: string, chats = 1): void {
    const turnId = "turn";
    const made = Array.from({ length: chats }, (_, i) => {
      // `replies` grows only at the end of `reply`, so `i` is what keeps chats that work at once
      // apart: after two replies, the next two are t2 and t3.
      const [threadId, base, tree] = [`t${this.replies.length + i}`, this.record(), this.tree()];
      this.tell({ type: "ThreadCreated", threadId, ...inProject, title: "", harness: "agent", mode: "direct" });
      this.tell({ type: "TurnStarted", threadId, turnId });
      this.tell({ type: "TurnBaseRecorded", threadId, turnId, commit: base, tree });
      // `end` starts at the base and moves on with each step, so it is also the parent of the next
      // one.
      return { threadId, base, end: base, files: [threadId, `${threadId}+`] };
    });
    // An agent may try something else first, and go back itself.
    const [alone] = chats === 1 && this.next() < 0.4 ? made : [];
    const tried = `${alone?.threadId}-`;
    // Two steps: one adds the attempt, the next returns to the design from before it. The list is
    // built before the loop assigns `design`, so its second entry is still the old set.
    for (const design of alone ? [new Set([...this.design, tried]), this.design] : []) {
      this.design = design;
      this.at += 1000;
      // The old `end` is read as the parent before the assignment in the same list replaces it.
      const [parent, commit] = [alone!.end, (alone!.end = this.record())];
      const files = [{ status: "M", path: sheet ?? tried }] as const;
      const step = { commit, parent, toolId: null, files, tree: this.tree() };
      this.tell({ type: "StepRecorded", threadId: alone!.threadId, step });
    }
    // Each reply is in here once for each of its changes. Drawing from it at random mixes the
    // steps of two chats, and still gives each reply exactly its two.
    const left = made.flatMap((reply) => reply.files.map(() => reply));
    while (left.length > 0) {
      const [reply] = left.splice(Math.floor(this.next() * left.length), 1) as [(typeof made)[number]];
      const { threadId, end: parent, files } = reply;
      // The first draw of a reply makes `t0`, the second `t0+`, as the first is in the design by
      // then.
      const path = files.find((file) => !this.design.has(file))!;
      // What the design gained since this reply's last version came from the other chat. This must
      // be worked out before the reply's own change is added, or that would count as someone
      // else's. A reply that works alone has no others.
      const others = differing(this.designOf(parent), this.design).map((path) => ({ path, by: null }));
      this.design = new Set([...this.design, path]);
      // The history knows whole seconds.
      this.at += 1000;
      const commit = (reply.end = this.record());
      // The step lists all files that differ from its parent, also those of the other chat;
      // `others` tells which of them aren't the reply's.
      const changed = [sheet ?? path, ...others.map(({ path }) => path)].map(
        (path) => ({ status: "M", path }) as const,
      );
      const step = { commit, parent, toolId: null, files: changed, tree: this.tree(), others };
      this.tell({ type: "StepRecorded", threadId, step });
    }
    // The turns end only after the steps of all chats, so two replies overlap for their whole
    // length.
    for (const { threadId } of made) {
      this.at += 5000;
      this.tell({ type: "TurnEnded", threadId, turnId, status: "completed" });
    }
    this.replies.push(...made);
  }

  twoReplies = () => this.reply(undefined, 2);

  /** What a change did between two versions, which may have more: a reply's have what others did meanwhile. */
  changed(to: string, undid: string): string[] {
    // When the two versions are the base and end of a reply, only its own two files count. For
    // other pairs, such as those of a restore, no reply is found and each difference counts.
    const reply = this.replies.find(({ base, end }) => base === to && end === undid);
    return differing(this.designOf(to), this.designOf(undid)).filter((file) => reply?.files.includes(file) ?? true);
  }

  edit(): void {
    // The time in the name makes each edit a change of its own, provided that the clock has moved
    // since the last. `restoresTold` knows hand edits by how this name starts.
    this.design = new Set([...this.design, `by hand ${this.at}`]);
    this.tell({ type: "DesignObserved", ...inProject, tree: this.tree() });
  }

  /**
   * All restores, Undos and Redos end here. It sets the design and tells one event with the
   * versions before and after; `more` comes last in that event, so it can replace the defaults.
   */
  put(design: ReadonlySet<string>, to: string, more: Partial<EventBody<"DesignRestored">>): void {
    // Both must be taken before `design` is replaced, since they describe what the way back leads
    // to.
    const [before, beforeTree] = [this.record(), this.tree()];
    // Each change is on the board, too.
    const own = this.sheet === null ? differing(this.design, design) : [this.sheet];
    const files = ["amp.kicad_pcb", ...own].map((path) => ({ status: "M", path }) as const);
    this.design = design;
    const trees = { beforeTree, afterTree: this.tree() };
    // Without a difference there is no event and nothing to take back. The version recorded as
    // `before` stays in the list all the same.
    if (trees.afterTree === beforeTree) return;
    const after = this.record();
    const restored = { ...inProject, to, before, after, files, threadId: null, undo: false, ...trees, ...more };
    this.tell({ type: "DesignRestored", ...restored });
    this.restores.push([before, after, restored.threadId]);
  }

  restore(): void {
    // This may choose a version that equals the present design, in which case `put` tells nothing.
    const version = Math.floor(this.next() * this.versions.length);
    const { design, at } = this.versions[version]!;
    this.put(design, String(version), { toAt: at });
  }

  /** An Undo or Redo, which is refused when one of its files has changed since. */
  takeOut(to: string, undid: string, threadId: string | null): void {
    // `to` is the version to go back to and `undid` the one whose changes are taken out. An Undo
    // of a reply passes its base and end, the way back of a restore its before and after.
    const [was, made] = [this.designOf(to), this.designOf(undid)];
    const changed = this.changed(to, undid);
    // Each file must still be as `undid` had it. That holds for removed changes too: if the
    // restore took one out, it must still be absent.
    if (changed.some((file) => this.design.has(file) !== made.has(file))) return;
    const files = [...this.design, ...was];
    // Only the changed files are set as `was` has them; the rest stays as it is now. With a design
    // of {a, b, x}, an empty `was` and the changes a and b, x is left.
    const without = new Set(files.filter((file) => (changed.includes(file) ? was : this.design).has(file)));
    this.put(without, to, { undid, threadId });
  }

  placeOf(threadId: string) {
    // The place comes from folding the whole log anew, so nothing in it rests on the sets kept
    // here. The turn must have ended, or there is no item to find.
    const { projects, threads } = foldAll(this.events);
    const end = threads[threadId]!.items.find(({ kind }) => kind === "turn-end")!;
    return turnPlace(projects.amp!, threads[threadId]!, "turn", end.at)!;
  }

  /**
   * Each restore that the design is wholly as it left, or not at all; and whether that is told. Where an Undo or Redo
   * of a reply was taken back, it stays so when an older version does the same: that has its own Undo.
   */
  restoresTold() {
    const { projects, threads } = foldAll(this.events);
    const project = projects.amp!;
    const origins = originsOf(project, threads);
    return project.restores.flatMap((restore, place) => {
      const made = this.designOf(restore.after!);
      const changed = differing(this.designOf(restore.before!), made);
      // Only for an Undo or Redo, which has `undid`, are the later restores of whole versions
      // looked at. `project.restores` has the oldest first, so the slice holds what came after
      // this one.
      const older = project.restores.slice(place + 1).filter(({ undid }) => restore.undid && !undid);
      // Equal presence is what counts: a change that the restore took out stands as long as it is
      // absent.
      const isIn = (design: ReadonlySet<string>, file: string) => design.has(file) === made.has(file);
      // A file counts as standing only if it also was as this restore left it right before each of
      // those later restores. Otherwise an older version would seem to put a taken-back Undo in
      // effect again. Hand edits are exempt.
      const wasIn = (file: string) =>
        file.startsWith("by") || older.every(({ before }) => isIn(this.designOf(before!), file));
      const standing = changed.filter((file) => isIn(this.design, file) && wasIn(file)).length;
      // A restore that stands only in part is left out, as neither answer would be right for it.
      if (standing > 0 && standing < changed.length) return [];
      return { isGone: standing === 0, isTold: isTakenBack(project, origins, restore) };
    });
  }

  /** Does what a reply's card offers, which may leave a file in which others changed the same. */
  undoOrRedo(): void {
    const reply = this.pick(this.replies);
    if (!reply) return;
    const { threadId, base, end } = reply;
    const { place, part, redo } = this.placeOf(threadId);
    const undo = { commit: base, after: end };
    // In place offers Undo and undone offers Redo; undone in part offers both, so either may be
    // chosen.
    const way = place === "in-place" ? undo : part ? this.pick([undo, redo!])! : redo!;
    const [was, made] = [this.designOf(way.commit), this.designOf(way.after!)];
    const changed = this.changed(way.commit, way.after!);
    // The files still as the chosen way left them, which are the ones that it can still change.
    const there = changed.filter((file) => this.design.has(file) === made.has(file));
    // An action that is offered must have something to do; otherwise the fold and the design
    // disagree.
    expect(there, `what is left to do of ${threadId}`).not.toEqual([]);
    // A Redo needs all of its files unchanged, whereas an Undo may take out what is left.
    if (way === redo && there.length < changed.length) return;
    // At times an Undo leaves the first file and names it in `kept`, which makes the reply undone
    // in part. With only one file left nothing is kept, so there is something to take out each
    // time.
    const kept = way === undo && there.length > 1 && this.next() < 0.4 ? there.slice(0, 1) : [];
    const taken = there.filter((file) => !kept.includes(file));
    const design = [...this.design, ...was].filter((file) => (taken.includes(file) ? was : this.design).has(file));
    const inPart = kept.length > 0 && { kept };
    this.put(new Set(design), way.commit, { undid: way.after!, threadId, ...inPart });
  }

  takeBack(): void {
    const restore = this.pick(this.restores);
    // Taking a restore back is a restore as well and joins the list, so a later step can take that
    // back in turn.
    if (restore) this.takeOut(...restore);
  }
}

test("a reply is told as in place just when the design has what it did", () => {
  const seen = { "in-place": 0, undone: 0, "undone in part": 0 };
  for (let seed = 0; seed < rounds(150); seed++) {
    const story = new Story(seed);
    for (let step = 0; step < 14; step++) {
      story.at += 2000;
      // `undoOrRedo` is listed twice to be drawn twice as often as the others.
      story[story.pick(["reply", "twoReplies", "edit", "restore", "undoOrRedo", "undoOrRedo", "takeBack"] as const)!]();
      for (const { isGone, isTold } of story.restoresTold())
        expect(isTold, `a restore's way back after step ${step} of story ${seed}`).toBe(isGone);
      for (const { threadId } of story.replies) {
        const { place, part } = story.placeOf(threadId);
        const [first, second] = [threadId, `${threadId}+`].map((path) => story.design.has(path));
        // A reply's two changes differ when just one of them is in the design, which is in part;
        // otherwise the first speaks for both.
        const is = first !== second ? "undone in part" : first ? "in-place" : "undone";
        expect(part ? `${place} in part` : place, `${threadId} after step ${step} of story ${seed}`).toBe(is);
        seen[is]++;
      }
    }
  }
  // Guards against stories that pass because a case hardly came up: with 150 rounds, each of the
  // three must be seen more than 15 times.
  expect(Math.min(...Object.values(seen))).toBeGreaterThan(rounds(150) / 10);
});

test("an older version that was restored stands until it is taken back itself, also where all changes are in one sheet", () => {
  const story = new Story(1, "amp.kicad_sch");
  for (let n = 0; n < 3; n++) story.reply();
  const [, kept] = story.replies;
  const { design, at } = story.versions[Number(kept!.end)]!;
  const isGone = () => story.restoresTold()[0]!.isTold;
  // Goes back to the end of t1, which takes out t2. This is the first restore, the one that
  // `isGone` asks about.
  story.put(design, kept!.end, { toAt: at });
  // Takes out t1 as well. The first restore still stands, since t2 is still absent.
  story.takeOut(kept!.base, kept!.end, kept!.threadId);
  expect(isGone()).toBe(false);
  // Brings t2 back, and with it ends what the first restore did.
  story.takeOut(...story.restores[0]!);
  expect(isGone()).toBe(true);
  story.edit();
  expect(isGone()).toBe(true);
  // The third restore was the one that brought t2 back, so undoing it puts the first in effect
  // again.
  story.takeOut(...story.restores[2]!);
  expect(isGone()).toBe(false);
});

test("an older version whose restore was taken back twice, between which its changes went one by one, is not in effect", () => {
  const story = new Story(1, "amp.kicad_sch");
  for (let n = 0; n < 2; n++) story.reply();
  const [first, second] = story.replies;
  story.put(new Set(), first!.base, { toAt: story.versions[Number(first!.base)]!.at });
  story.takeOut(...story.restores[0]!);
  for (const { base, end, threadId } of [second!, first!]) story.takeOut(base, end, threadId);
  // Both replies have been taken out one by one, so the design is again as the first restore left
  // it, and its way back is accepted a second time.
  story.takeOut(...story.restores[0]!);
  story.edit();
  // `takeOut` refuses without a word; this shows that the second way back did happen.
  expect(story.design).toContain("t0");
  expect(story.restoresTold()[0]).toEqual({ isGone: true, isTold: true });

  const { projects, threads } = foldAll(story.events);
  const moved = (restore: RestoreRecord) => {
    const { out, back } = movedBy(projects.amp!, Object.values(threads), restore);
    return [out, back].map(({ chats }) => chats.map(({ id }) => id).join());
  };
  // Oldest first: the restore takes out both replies, its way back returns them, each Undo takes
  // out one, and the last way back returns both.
  expect(projects.amp!.restores.map(moved)).toEqual([
    ["t0,t1", ""],
    ["", "t0,t1"],
    ["t1", ""],
    ["t0", ""],
    ["", "t0,t1"],
  ]);
});

test("an older version whose restore was taken back is not in effect again once another one is restored", () => {
  const story = new Story(1, "amp.kicad_sch");
  for (let n = 0; n < 2; n++) story.reply("amp.kicad_sch");
  const [first] = story.replies;
  const { base, end, threadId } = first!;
  story.takeOut(base, end, threadId);
  story.put(story.designOf(end), end, { toAt: story.versions[Number(end)]!.at });
  // The later restore has to go first. While it stands, t0 is in the design, and the way back of
  // the Undo that removed t0 would be refused.
  for (const place of [1, 0]) story.takeOut(...story.restores[place]!);
  story.at += 2000;
  const kept = story.record();
  story.reply("amp.kicad_sch");
  story.put(story.designOf(kept), kept, { toAt: story.versions[Number(kept)]!.at });
  const { projects, threads } = foldAll(story.events);
  const [, older] = projects.amp!.restores;
  // The second restore had taken out t1, which is in the design again. The last restore removes
  // only t2 and must not change that.
  expect(isTakenBack(projects.amp!, originsOf(projects.amp!, threads), older!)).toBe(true);
});

test("a restored version takes along what the person saved since, not what it has, and its Undo brings that back", () => {
  const story = new Story(1);
  story.reply();
  const [{ base, end, threadId }] = story.replies as [(typeof story.replies)[number]];
  story.edit();
  // Has the hand edit already, but is five seconds older than the version that the save is told
  // with.
  const early = story.record();
  story.at += 5000;
  const saved = story.record();
  const outside = { before: end, files: ["amp.kicad_pcb"] };
  story.tell({ type: "DesignObserved", projectId: "amp", tree: story.tree(), commit: saved, outside });
  story.at += 5000;
  story.put(new Set(), base, { toAt: story.versions[Number(base)]!.at });
  story.takeOut(...story.restores[0]!);
  story.takeOut(base, end, threadId);
  story.edit();
  story.put(story.designOf(early), early, { toAt: story.versions[Number(early)]!.at });
  const { amp } = foldAll(story.events).projects;
  const persons = amp!.restores.map((restore) => {
    // No threads are passed, as only the person's share is compared here.
    const { out, back } = movedBy(amp!, [], restore);
    return [out.person, back.person];
  });
  // Going back to the base takes the save out and the way back returns it. The Undo of the reply
  // doesn't touch it, and the early version already has what was saved.
  expect(persons).toEqual([
    [true, false],
    [false, true],
    [false, false],
    [false, false],
  ]);
});

test("a version has nothing of a reply that it knows from after the agent had gone back itself, before it went on", () => {
  const story = new Story(1);
  story.edit();
  const [first] = story.design;
  const [threadId, turnId] = ["t0", "turn"];
  let parent = story.record();
  const base = parent;
  story.tell({ type: "ThreadCreated", threadId, ...inProject, title: "", harness: "agent", mode: "direct" });
  story.tell({ type: "TurnStarted", threadId, turnId });
  story.tell({ type: "TurnBaseRecorded", threadId, turnId, commit: base, tree: story.tree() });
  // `path` is the file that the step names, and `design` lists all that the design then has
  // besides the first hand edit.
  const step = (path: string, ...design: string[]) => {
    story.design = new Set([first!, ...design]);
    story.at += 1000;
    const commit = story.record();
    // The step by hand is listed as another's change, so it isn't part of the reply.
    const others = path === "by hand" ? [{ path, by: null }] : [];
    const files = [{ status: "M", path } as const];
    story.tell({
      type: "StepRecorded",
      threadId,
      step: { commit, parent, toolId: null, files, tree: story.tree(), others },
    });
    // After the last step, `parent` is the end of the reply, which the Undo below names as
    // `undid`.
    parent = commit;
  };
  step("moved", "moved");
  step("moved");
  step("by hand", "by hand");
  step("valued", "by hand", "valued");
  story.tell({ type: "TurnEnded", threadId, turnId, status: "completed" });
  expect(story.placeOf(threadId)).toMatchObject({ place: "in-place" });

  const without = new Set([first!, "by hand"]);
  // This calls `put` directly, since the reply isn't in `replies`: `takeOut` would take the change
  // by hand for the reply's and remove it too.
  story.put(without, base, { undid: parent, threadId });
  const named = story.record();
  story.at += 2000;
  // Without this edit the design would equal the named version, and the next `put` would tell no
  // event.
  story.edit();
  story.put(without, named, { toAt: story.versions[Number(named)]!.at });
  expect(story.placeOf(threadId)).toMatchObject({ place: "undone" });
  expect(story.placeOf(threadId)).not.toHaveProperty("part");
});
