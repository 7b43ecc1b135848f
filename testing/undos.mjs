// Looks for Undos that take out or bring back the wrong thing. On a sheet of three resistors it makes random rows of
// the person's edits, replies of two chats at once, Undos, Redos and restored versions, as the product offers them.
// After each restore it compares the values in the file with those that should stand: for each resistor the newest that
// is not undone. It needs no KiCad, but the compiled code (`npx tsc -b`).
//
//     node testing/undos.mjs FROM COUNT [STEPS]    makes the rows of COUNT seeds from FROM on, of 14 steps or so many
//     node testing/undos.mjs FROM COUNT STEPS back    sets the clock back by an hour time and again: all must end alike
//
// A row ends with its first fault. The first row of each kind is printed step by step, as "Undo A1 ab0→a00": what was
// done, and the three values before and after. A1 is an edit, C2 a chat's reply, S4 what somebody saved meanwhile,
// "restore 3" the third restore, Undo or Redo. For another row, call it with that seed and a COUNT of 1, and with the
// same STEPS.
//
//     undone-back  a value that was undone stands in the file again
//     value        another value stands there than should
//     idle         an Undo or Redo was offered, and had nothing to do
//     error        a restore failed otherwise than by naming what has changed since
//     crash        something else failed
//     check        a version was offered that the reckoning here doesn't know
//     advice       what a refusal names first can't be done, or doesn't help
//     named        a refused Undo names others as in its way than the change whose value stands there
//
// What should stand is this file's own reckoning (`#reckon`): first see which of the two is wrong. After a
// wrong value it also names the changes that the product tells to be in the design, out of it or partly there,
// where the reckoning has another.

import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { writeFiles } from "@gavrovesk/hub/design/write";
import { threadChain } from "@gavrovesk/hub/history";
import { Hub } from "@gavrovesk/hub/hub";
import { requireThread } from "@gavrovesk/hub/hub/core";
import { recordTold } from "@gavrovesk/hub/hub/outside";
import { recordForPerson } from "@gavrovesk/hub/hub/parts/record";
import { beforeWrite, ownStep, snapshot } from "@gavrovesk/hub/hub/steps";
import { EventStore } from "@gavrovesk/hub/store";
import { isTakenBack, originsOf, turnPlace, undoneBy } from "@gavrovesk/protocol/documents";
import { failureCode } from "@gavrovesk/protocol/failure";
import { random } from "./random.mjs";

/** @typedef {import("@gavrovesk/hub/history").Chain} Chain */
/** @typedef {import("@gavrovesk/hub/history").Sources} Sources */
/** @typedef {import("@gavrovesk/protocol/state").RestoreRecord} RestoreRecord */
/** @typedef {{ parent: string | null, tree: string, files: Map<string, string>, at: number, message: string }} Version */
/**
 * An edit or a reply.
 * @typedef {{ name: string, threadId: string | null, before: string, after: string, at: number }} Change
 */
/**
 * What a restore did with a value. The one that is `over` counts as never done, until this is taken back itself.
 * @typedef {{ by: number, isIn?: boolean, over: number | undefined }} Did
 */
/** One value that a change wrote. @typedef {{ change: string, part: number, value: string, did: Did[] }} Write */
/** @typedef {{ first: string | number, again: boolean, taken?: Restored }} About */
/** @typedef {{ before: string | null, after: string, moved: Set<Write>, it: About | null }} Restored */
/** @typedef {{ to: string, request: { after?: string | undefined, undo?: boolean }, label: string }} Offer */

const SHEET = "amp.kicad_sch";
const PARTS = ["R1", "R2", "R3"];
const TURN = "turn";

const [from = Number.NaN, count = 0, steps = 14] = process.argv.slice(2, 5).map(Number);
const goesBack = process.argv[5] === "back";
if (!Number.isInteger(from) || !count || !steps) {
  console.error("Usage: node testing/undos.mjs FROM COUNT [STEPS [back]]");
  process.exit(2);
}

// Versions are told apart by the second, and nobody wants to wait for it.
let clock = 1_800_000_000_000;
let times = 0;
const passTime = () => {
  clock += 5000;
  if (goesBack && ++times % 7 === 0) clock -= 3_600_000;
};
const RealDate = Date;
globalThis.Date = /** @type {any} */ (
  class extends RealDate {
    /** @param {[number]} time */
    constructor(...time) {
      super(...(time.length > 0 ? time : /** @type {[number]} */ ([clock])));
    }
    /** @override */
    static now() {
      return clock;
    }
  }
);
// The hub logs every restore that it refuses.
console.error = () => {};

const folder = mkdtempSync(join(tmpdir(), "vesk-undos-"));
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
mkdirSync(join(folder, "home"));
const hub = new Hub({
  store: new EventStore(":memory:"),
  baseUrl: () => "http://127.0.0.1:1",
  dataDir: join(folder, "home"),
  privateDir: join(folder, "run"),
  harnesses: [{ id: "stand-in", label: "Stand-in", driver: "stream-json", command: "/bin/true", args: [] }],
  prebuild3d: false,
  mcp: false,
  library: false,
  watch: false,
});
hub.kicad = async () => null;

/** @param {number} seed */
async function row(seed) {
  const next = random(seed * 7919 + 13);
  /** @template Item @param {readonly Item[]} list */
  const pick = (list) => list[Math.floor(next() * list.length)];
  // Each value is written once, so that it names its change.
  let letter = "a".charCodeAt(0);
  const fresh = () => String.fromCharCode(letter++);
  /** @param {number} chance @param {(part: number) => string} otherwise */
  const some = (chance, otherwise) => PARTS.map((_, part) => (next() < chance ? fresh() : otherwise(part))).join("");
  /** @param {() => string} make @param {string} unwanted */
  const except = (make, unwanted) => {
    for (;;) {
      const values = make();
      if (values !== unwanted) return values;
    }
  };

  const project = await new Project(seed).begin();
  for (let step = 0; step < steps && project.faults.length === 0; step++) {
    const dice = next();
    project.refused = undefined;
    try {
      if (project.changes.length === 0 || dice < 0.25) {
        const old = project.values;
        await project.edit(except(() => some(0.45, (part) => old.charAt(part)), old));
      } else if (dice < 0.32) {
        const writes = Array.from({ length: 1 + Math.floor(next() * 3) }, () => {
          const values = except(() => some(0.4, () => "."), "...");
          const dice = next();
          return { chat: dice < 0.2 ? null : dice < 0.6 ? 0 : 1, values };
        });
        await project.reply(writes);
      } else {
        const offer = pick(dice < 0.42 ? project.versions() : project.offers());
        if (offer) await project.restore(offer);
        if (project.refused && next() < 0.5) await project.heed();
      }
    } catch (error) {
      project.fail("crash", String(/** @type {Error} */ (error).stack));
    }
  }
  project.end();
  return project;
}

/** A project, what was done in it, and the reckoning of what should stand. */
class Project {
  /** @type {string[]} */
  story = [];
  /** @type {{ kind: string, what: string }[]} */
  faults = [];
  /** @type {Change[]} */
  changes = [];
  /** All, in the order in which they were made. @type {Write[]} */
  writes = [];
  /** Those that are not undone. @type {Set<Write>} */
  standing = new Set();
  /** The same in each version. @type {Map<string, Set<Write>>} */
  standingIn = new Map();
  /** @type {Restored[]} */
  restores = [];
  named = 0;
  /** What was refused last, and why. @type {{ offer: Offer, message: string } | undefined} */
  refused = undefined;

  /** @param {number} seed */
  constructor(seed) {
    this.root = join(folder, `row-${seed}`);
    this.file = join(this.root, SHEET);
    this.id = "";
  }

  async begin() {
    mkdirSync(this.root);
    writeFileSync(join(this.root, "amp.kicad_pro"), "{}");
    writeFileSync(this.file, "(kicad_sch (version 20250114))\n");
    this.id = await hub.addProject(this.root);
    hub.histories.set(this.id, /** @type {any} */ (new VersionsInMemory(this.root)));
    const { after } = await this.#apply("000");
    this.standingIn.set(after, new Set());
    return this;
  }

  end() {
    rmSync(this.root, { recursive: true, force: true });
  }

  get state() {
    return hub.requireProject(this.id);
  }

  /** What the file holds, a letter for each part. */
  get values() {
    return [...readFileSync(this.file, "utf8").matchAll(/"Value" "(.*?)"/g)].map(([, value]) => value).join("");
  }

  /** @param {string} kind @param {string} what */
  fail(kind, what) {
    this.faults.push({ kind, what });
  }

  /** @param {string} values */
  async edit(values) {
    const name = `A${++this.named}`;
    const old = this.values;
    const { before, after, at } = await this.#apply(values);
    this.#note(name, old, values);
    this.standingIn.set(after, new Set(this.standing));
    this.changes.push({ name, threadId: null, before, after, at });
    this.story.push(`edit ${name} ${old}→${values}`);
  }

  /** @param {string} values */
  async #apply(values) {
    passTime();
    const before = await recordTold(hub, this.id);
    writeFileSync(this.file, sheetOf(values));
    const { after } = await recordForPerson(hub, this.id, "apply");
    if (!before || !after) throw new Error("An edit was not recorded.");
    const source = /** @type {const} */ ({ kind: "tune", id: "AE1" });
    const told = { projectId: this.id, label: values, files: [SHEET], summary: [], source, before, after };
    const { at } = hub.commit({ type: "DesignApplied", ...told });
    return { before, after, at };
  }

  /**
   * Two chats at work at once, and somebody who saves the sheet meanwhile.
   * @param {readonly { chat: number | null, values: string }[]} writes in their order, with no chat for a save; "."
   * leaves a part as it is
   */
  async reply(writes) {
    const history = hub.history(this.id);
    const replies = [0, 1].map(() => ({ name: `C${++this.named}`, threadId: hub.createThread(this.id) }));
    for (const { threadId } of replies) {
      passTime();
      hub.commit({ type: "TurnStarted", threadId, turnId: TURN });
      await snapshot(hub, threadId, null);
      const commit = /** @type {string} */ (await history.begin(threadChain(threadId)));
      hub.commit({ type: "TurnBaseRecorded", threadId, turnId: TURN, commit, tree: null });
      this.standingIn.set(commit, new Set(this.standing));
    }
    const told = [];
    /** The save that is yet to be recorded. @type {string | null} */
    let saved = null;
    const noteSaved = () => {
      const { before = "", after = "", at = 0 } = this.state.outside?.at(-1) ?? {};
      if (saved && !this.changes.some((change) => change.after === after))
        this.changes.push({ name: saved, threadId: null, before, after, at });
      saved = null;
    };
    for (const { chat, values } of writes) {
      passTime();
      const { name, threadId } = /** @type {typeof replies[0]} */ (replies[chat ?? 0]);
      if (chat !== null) {
        await beforeWrite(hub, threadId);
        noteSaved();
        passTime();
      }
      const old = this.values;
      const wanted = [...values].map((value, part) => (value === "." ? old.charAt(part) : value)).join("");
      if (chat === null) {
        saved ??= `S${++this.named}`;
        this.#note(saved, old, wanted);
        writeFileSync(this.file, sheetOf(wanted));
        told.push(`${saved} ${old}→${wanted}`);
        continue;
      }
      this.#note(name, old, wanted);
      await hub.writers.noting(threadId, this.root, () =>
        writeFiles(this.root, [{ path: SHEET, data: sheetOf(wanted) }]),
      );
      await ownStep(hub, threadId);
      this.standingIn.set(/** @type {string} */ (await history.head(threadId)), new Set(this.standing));
      told.push(`${name} ${old}→${wanted}`);
    }
    for (const { threadId } of replies) {
      passTime();
      await snapshot(hub, threadId, null);
      noteSaved();
      hub.commit({ type: "TurnEnded", threadId, turnId: TURN, status: "completed" });
    }
    for (const { name, threadId } of replies) {
      const { turns, items } = requireThread(hub, threadId);
      const { base, steps } = /** @type {import("@gavrovesk/protocol/state").TurnRecord} */ (turns[TURN]);
      const after = steps.at(-1);
      const at = items.findLast(({ kind }) => kind === "turn-end")?.at ?? clock;
      if (base && after) this.changes.push({ name, threadId, before: base, after, at });
    }
    this.story.push(`replies ${told.join(", ")}`);
  }

  /** The older versions that can be restored. @returns {Offer[]} */
  versions() {
    return [...this.standingIn].map(([to, standing]) => ({
      to,
      request: {},
      label: `restore version ${this.#expected(standing)}`,
    }));
  }

  /** The Undos and Redos that the product offers, at the changes and in the list of restores. @returns {Offer[]} */
  offers() {
    /** @type {Offer[]} */
    const offers = [];
    for (const change of this.changes) {
      const { name, before, after } = change;
      const undone = this.#undone(change);
      if (undone === undefined) continue;
      const undo = { to: before, request: { after, undo: true } };
      if (!undone) offers.push({ ...undo, label: `Undo ${name}` });
      if (undone?.redo) {
        const { commit, after } = undone.redo;
        offers.push({ to: commit, request: { after: after ?? undefined }, label: `Redo ${name}` });
      }
      if (undone?.part) offers.push({ ...undo, label: `Undo rest of ${name}` });
    }
    const { state } = this;
    const origins = originsOf(state, hub.state.threads);
    for (const [index, restore] of state.restores.entries()) {
      const { files, before, after, undo } = restore;
      if (files.length === 0 || !before || isTakenBack(state, origins, restore)) continue;
      const request = after ? { after, undo: !undo } : { undo: true };
      offers.push({ to: before, request, label: `${undo ? "Redo" : "Undo"} restore ${index + 1}` });
    }
    return offers;
  }

  /**
   * As the product tells it: null for a change that is in the design, undefined for a reply that recorded nothing.
   * @param {Change} change
   */
  #undone({ threadId, before, after, at }) {
    if (!threadId) return undoneBy(this.state, before, after, at);
    const place = turnPlace(this.state, requireThread(hub, threadId), TURN, at);
    return place ? (place.place === "undone" ? place : null) : undefined;
  }

  /** Answers whether it was not refused. @param {Offer} offer */
  async restore({ to, request, label }) {
    passTime();
    const count = this.state.restores.length;
    const old = this.values;
    let how = "";
    let result;
    try {
      result = await hub.restore(this.id, to, request).catch((error) => {
        if (failureCode(error) !== "partly") throw error;
        how = " partly";
        this.#judge(String(error.message), to, request);
        return hub.restore(this.id, to, { ...request, partly: true });
      });
    } catch (error) {
      const { message, stack } = /** @type {Error} */ (error);
      this.story.push(`${label}${how} → refused: ${message}`);
      this.#judge(message, to, request);
      this.refused = { offer: { to, request, label }, message };
      if (!["changed-since", "partly"].includes(failureCode(error) ?? "")) this.fail("error", String(stack));
      return false;
    }
    const record = this.state.restores.slice(count).at(-1);
    const left = record?.kept?.includes(SHEET) ? PARTS : (record?.items ?? []);
    if (record) this.#reckon(record, { to, after: request.after, left });
    const { values } = this;
    const told = `${label}${how}${left.length > 0 ? ` (left ${left.join(" ")})` : ""} ${old}→${values}`;
    this.story.push(told);
    if (request.after && !(result.ok && result.files.length > 0) && !record?.covered) this.fail("idle", told);
    const expected = this.#expected();
    if (values === expected) return true;
    const isBack = PARTS.some((_, part) => {
      const value = values.charAt(part);
      const write = this.writes.findLast((write) => write.part === part && write.value === value);
      return value !== expected.charAt(part) && value !== old.charAt(part) && write && !this.standing.has(write);
    });
    this.fail(isBack ? "undone-back" : "value", [`${told}, expected ${expected}`, ...this.#misplaced()].join("; "));
    return true;
  }

  /**
   * Reckons which writes stand after a restore.
   * @param {RestoreRecord} record
   * @param {{ to: string, after: string | undefined, left: readonly string[] }} asked `left`: the parts that it left alone
   */
  #reckon(record, { to, after: asked, left }) {
    const old = new Set(this.standing);
    const place = this.restores.length;
    const version = this.standingIn.get(to);
    if (asked === undefined && !version) this.fail("check", `Version ${to} is not known.`);
    // Of several restores that an Undo or Redo could take back, the product may choose a later one.
    const way = this.#about(to, asked);
    const it = way?.taken ? (this.#about(record.to, record.undid) ?? way) : way;
    for (const write of this.writes) {
      const isIn = this.standing.has(write);
      if (left.includes(/** @type {string} */ (PARTS[write.part]))) continue;
      if (asked === undefined) {
        if (version && version.has(write) !== isIn) write.did.push({ by: place, isIn: !isIn, over: undefined });
      } else if (it && (typeof it.first === "number" || write.change === it.first)) {
        const isAlone = typeof it.first !== "number";
        if (isAlone && (isIn === it.again || it.taken?.moved.has(write) === false)) continue;
        const last = lastOf(write);
        /** @type {Did} */
        const did = { by: place, over: it.taken && this.restores.indexOf(it.taken) };
        write.did.push(did);
        // An Undo takes a change out, and what brings it back does so, whatever had become of it before.
        if (isAlone && !it.again) did.isIn = false;
        else if ((isAlone || (!it.again && last?.by === did.over && !last?.isIn)) && lastOf(write)?.isIn === false)
          did.isIn = true;
      }
      this.#put(write, lastOf(write)?.isIn ?? true);
    }
    const moved = new Set(this.writes.filter((write) => old.has(write) !== this.standing.has(write)));
    this.restores.push({ before: record.before, after: record.after ?? record.to, moved, it });
    if (record.after) this.standingIn.set(record.after, new Set(this.standing));
  }

  /**
   * What an Undo or Redo is about: a change, by its name, or the restore of a version, by its place.
   * @param {string} to @param {string | undefined} undid @returns {About | null}
   */
  #about(to, undid) {
    const change = this.changes.find(({ before, after }) => before === to && after === undid);
    if (change) return { first: change.name, again: false };
    const taken = this.restores.findLast(({ before, after }) => before === to && after === undid);
    if (!taken) return null;
    const { first, again } = taken.it ?? { first: this.restores.indexOf(taken), again: true };
    return { first, again: !again, taken };
  }

  /** @param {string} change @param {string} old @param {string} values */
  #note(change, old, values) {
    for (const [part, value] of [...values].entries()) {
      if (value === old.charAt(part)) continue;
      const write = { change, part, value, did: [] };
      this.writes.push(write);
      this.standing.add(write);
    }
  }

  /** @param {Write} write @param {boolean} stands */
  #put(write, stands) {
    if (stands) this.standing.add(write);
    else this.standing.delete(write);
  }

  /** @param {number} part */
  #newest(part, standing = this.standing) {
    return this.writes.findLast((write) => write.part === part && standing.has(write));
  }

  #expected(standing = this.standing) {
    return PARTS.map((_, part) => this.#newest(part, standing)?.value ?? "0").join("");
  }

  /** @param {string} message @param {string} to @param {Offer["request"]} request */
  #judge(message, to, request) {
    const wrong = this.#misnamed(message, to, request);
    if (wrong) this.fail("named", `${wrong}: ${message}`);
  }

  /** Does what the last refusal advises, and then once more what was refused. */
  async heed() {
    const { offer, message } = this.refused ?? {};
    const advice = /\. (Undo|Redo) (?:that|those) first$/.exec(message ?? "")?.[1];
    const named = [...(message ?? "").matchAll(/(reply of )?(\d[-\d]+T[\d:.]+Z)/g)].map(([, reply, time = ""]) => ({
      isReply: reply !== undefined,
      time: Date.parse(time),
    }));
    // Only the first few are told.
    if (!offer || !advice || named.length > 2) return;
    this.story.push(`As advised: ${advice}`);
    for (const { isReply, time } of named.sort((a, b) => b.time - a.time)) {
      const change = this.changes.findLast(
        ({ name, threadId }) => isReply === (threadId !== null) && Date.parse(this.#rowOf(name) ?? "") === time,
      );
      const place = this.state.restores.findIndex(({ at }) => at === time);
      const labels = [`Undo ${change?.name}`, `Undo rest of ${change?.name}`, `${advice} restore ${place + 1}`];
      const way = this.offers().find(({ label }) => labels.includes(label));
      if (!way) return this.fail("advice", `There is no ${labels.join(", ")}`);
      // Of two chats at once, either may have written over the other.
      if (!(await this.restore(way)) || this.story.at(-1)?.includes(" partly")) return;
    }
    if (!this.offers().some(({ label }) => label === offer.label)) return;
    // Something below these may be in the way by now.
    const isOld = (/** @type {number} */ time) => this.refused?.message.includes(new Date(time).toISOString());
    if (!(await this.restore(offer)) && named.some(({ time }) => isOld(time)))
      this.fail("advice", "It is refused still");
  }

  /**
   * What is wrong with the changes that a refused Undo names as in its way.
   * @param {string} message @param {string} to @param {Offer["request"]} request
   */
  #misnamed(message, to, { after, undo }) {
    const asked = this.changes.find((change) => change.before === to && change.after === after);
    const named = [...message.matchAll(/((?:R\d(?:, | and )?)+) by ([^;()]*?), (?:reply of )?(\d[-\d]+T[\d:.]+Z)/g)];
    // Only the first few are told.
    if (!asked || !undo || named.length === 0 || / more\b/.test(message)) return null;
    for (const [part, name] of PARTS.entries()) {
      const all = named.filter(([, parts = ""]) => parts.includes(name));
      if (all.length === 0) continue;
      const newest = this.#newest(part);
      const times = all.map(([, , , time]) => time);
      // Who did a change again may be named for it.
      const isRedo = all.some(([, , by]) => by === "your Redo");
      if (newest && newest.change !== asked.name && !isRedo && !times.includes(this.#rowOf(newest.change)))
        return `${name} is by ${newest.change}, ${this.#rowOf(newest.change)}`;
      // A save that came last in a reply's time has the time of that.
      const standing = new Set([...this.standing].map(({ change }) => this.#rowOf(change)));
      const gone = this.writes.find(
        (write) =>
          write.part === part && times.some((time) => time === this.#rowOf(write.change) && !standing.has(time)),
      );
      if (gone) return `${gone.change}, ${this.#rowOf(gone.change)}, is undone`;
    }
    return null;
  }

  /** When History has a change. @param {string} name */
  #rowOf(name) {
    const change = this.changes.find((change) => change.name === name);
    if (!change?.threadId) return change && new Date(change.at).toISOString();
    const { turns, steps } = requireThread(hub, change.threadId);
    const at = steps.findLast(({ commit }) => turns[TURN]?.steps.includes(commit))?.at;
    return at === undefined ? undefined : new Date(at).toISOString();
  }

  /** The changes of which the product tells another place than was reckoned. */
  #misplaced() {
    return this.changes.flatMap((change) => {
      const undone = this.#undone(change);
      if (undone === undefined) return [];
      const told = undone ? (undone.part ? "partly" : "out") : "in";
      const writes = this.writes.filter((write) => write.change === change.name);
      const standing = writes.filter((write) => this.standing.has(write)).length;
      const is = standing === writes.length ? "in" : standing === 0 ? "out" : "partly";
      return told === is ? [] : [`${change.name} is told to be ${told}, and is ${is}`];
    });
  }
}

/**
 * A project's recorded versions without git, which would take most of the time. It has what the hub asks for in these
 * rows; when it asks for more, that is told as a crash.
 */
class VersionsInMemory {
  /** @type {Map<string, Version>} */
  #versions = new Map();
  /** @type {Map<string, Buffer>} */
  #blobs = new Map();
  /** The newest version of each chain. @type {Map<string, string>} */
  #heads = new Map();

  /** @param {string} root */
  constructor(root) {
    this.root = root;
  }

  /** @param {Chain | string} chain @param {string | null} toolId @param {string} [message] @param {Sources} [sources] */
  async capture(chain, toolId, message = "step", sources) {
    const step = this.#add(chain, await this.#files(sources), message, false);
    return step && { ...step, toolId };
  }

  /** @param {Chain} chain @param {string} message @param {Sources} [sources] */
  async mark(chain, message, sources) {
    return { ...this.#add(chain, await this.#files(sources), message, true), toolId: null };
  }

  /** @param {Chain | string} chain */
  async begin(chain) {
    return (await this.head(chain)) ?? this.#add(chain, new Map(), "no design yet", true)?.commit;
  }

  /** @param {Chain | string} chain */
  async head(chain) {
    return this.#heads.get(chainName(chain)) ?? null;
  }

  /** @param {string} commit */
  async has(commit) {
    return this.#versions.has(commit);
  }

  /** @param {string} commit */
  async commitInfo(commit) {
    return this.#versions.get(commit) ?? null;
  }

  /** @param {string | null} commit */
  async treeOf(commit) {
    return commit && this.#version(commit).tree;
  }

  /** @param {string} commit */
  async tree(commit) {
    return new Map([...this.#version(commit).files].map(([path, blob]) => [path, { blob, mode: "100644" }]));
  }

  /** @param {string} commit @param {string} path */
  async read(commit, path) {
    const blob = this.#version(commit).files.get(path);
    if (!blob) throw new Error(`${path} is not in that version.`);
    return this.#blobs.get(blob);
  }

  /** @param {readonly { blob: string }[]} items */
  async readBlobs(items) {
    return items.map(({ blob }) => this.#blobs.get(blob));
  }

  /** @param {string} commit */
  async checkout(commit) {
    const dir = mkdtempSync(join(folder, "checkout-"));
    for (const [path, blob] of this.#version(commit).files)
      writeFileSync(join(dir, path), /** @type {Buffer} */ (this.#blobs.get(blob)));
    return { dir, root: dir };
  }

  /** @param {string | null} from @param {string} to */
  async diffRaw(from, to) {
    return this.#diff(from, to);
  }

  async blobHasher() {
    /** @param {Uint8Array | string} data */
    const hash = async (data) => blobId(Buffer.from(data));
    /** @param {readonly string[]} paths */
    const indexed = async (paths) => paths.map(() => null);
    return { link: hash, asIs: hash, onDisk: async () => [], indexed };
  }

  async ignoresCase() {
    return false;
  }

  async chainIds() {
    return [];
  }

  async mirror() {
    return {};
  }

  /** @param {string} commit */
  #version(commit) {
    const version = this.#versions.get(commit);
    if (!version) throw new Error(`There is no version ${commit}.`);
    return version;
  }

  /** What is to be recorded: each file's blob. @param {Sources} [sources] */
  async #files({ beside, given = [] } = {}) {
    /** @type {Map<string, string>} */
    let files = new Map();
    for (const name of readdirSync(this.root))
      if (/\.kicad_(pcb|sch|pro)$/.test(name)) files.set(name, this.#store(readFileSync(join(this.root, name))));
    const instead = typeof given === "function" ? await given() : given;
    if (beside?.version) {
      const fromDisk = new Set([...beside.but, ...instead.map(({ path }) => path)]);
      const others = [...this.#version(beside.version).files].filter(([path]) => !fromDisk.has(path));
      files = new Map([...[...files].filter(([path]) => fromDisk.has(path)), ...others]);
    }
    for (const { path, data, isGone } of instead) {
      if (!files.has(path) && !isGone) continue;
      if (data === null) files.delete(path);
      else files.set(path, this.#store(Buffer.from(data)));
    }
    return files;
  }

  /** @param {Buffer} data */
  #store(data) {
    const blob = blobId(data);
    this.#blobs.set(blob, data);
    return blob;
  }

  /** @param {Chain | string} chain @param {Map<string, string>} files @param {string} message @param {boolean} always */
  #add(chain, files, message, always) {
    const name = chainName(chain);
    const parent = this.#heads.get(name) ?? null;
    const tree = treeId(files);
    if (!always && tree === (parent ? this.#version(parent).tree : treeId(new Map()))) return null;
    const commit = sha1(`${this.#versions.size} ${tree}`);
    this.#versions.set(commit, { parent, tree, files, at: hub.opts.store.now(), message });
    this.#heads.set(name, commit);
    return { commit, parent, tree, files: this.#diff(parent, commit).map(({ status, path }) => ({ status, path })) };
  }

  /** @param {string | null} from @param {string} to */
  #diff(from, to) {
    const old = from ? this.#version(from).files : new Map();
    const { files } = this.#version(to);
    return [...new Set([...old.keys(), ...files.keys()])].sort().flatMap((path) => {
      const [oldBlob, newBlob] = [old.get(path) ?? null, files.get(path) ?? null];
      if (oldBlob === newBlob) return [];
      const status = oldBlob ? (newBlob ? "M" : "D") : "A";
      return { status, path, oldMode: oldBlob && "100644", newMode: newBlob && "100644", oldBlob, newBlob };
    });
  }
}

/** @param {Chain | string} chain */
function chainName(chain) {
  const { kind, id } = typeof chain === "string" ? threadChain(chain) : chain;
  return `${kind}/${id}`;
}

/** The last that counts. @param {Write} write */
function lastOf({ did }) {
  /** @type {Set<number | undefined>} */
  const taken = new Set();
  return did.findLast(({ by, isIn, over }) => {
    if (taken.has(by)) return false;
    taken.add(over);
    return isIn !== undefined;
  });
}

/** @param {string | Buffer} data */
const sha1 = (data) => createHash("sha1").update(data).digest("hex");
/** As git names it: the hub compares files with versions by these. @param {Buffer} data */
const blobId = (data) => sha1(Buffer.concat([Buffer.from(`blob ${data.length}\0`), data]));
/** @param {Map<string, string>} files */
const treeId = (files) => sha1(JSON.stringify([...files].sort()));

/** @param {string} values */
function sheetOf(values) {
  const symbols = PARTS.map(
    (name, part) => `
	(symbol
		(lib_id "Device:R")
		(at 0 0 0)
		(uuid "a0000000-0000-0000-0000-00000000000${part}")
		(property "Reference" "${name}")
		(property "Value" "${values.charAt(part)}")
	)`,
  );
  return `(kicad_sch
	(version 20250114)
	(lib_symbols
		(symbol "Device:R")
	)${symbols.join("")}
)
`;
}

/** @type {Map<string, number[]>} */
const seedsByFault = new Map();
const started = performance.now();
for (let seed = from; seed < from + count; seed++) {
  const { story, faults } = await row(seed);
  for (const { kind, what } of faults) {
    const seeds = seedsByFault.get(kind);
    if (seeds) seeds.push(seed);
    else {
      seedsByFault.set(kind, [seed]);
      console.log(`--- ${kind}, seed ${seed}\n${story.join("\n")}\n=> ${what}\n`);
    }
  }
}
console.log(`${count} rows in ${Math.round((performance.now() - started) / 1000)} s`);
for (const [kind, seeds] of seedsByFault) console.log(`${kind}: ${seeds.length}, seeds ${seeds.join(" ")}`);
process.exit(seedsByFault.size > 0 ? 1 : 0);
