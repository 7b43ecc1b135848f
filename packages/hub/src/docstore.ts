import { join } from "node:path";
import type { DocChange, DocRevision, DocSource, NewNames } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import type { DocEditResult, TurnAccepted, TurnUndone } from "@gavrovesk/protocol/wire/documents";
import { writeNew } from "./design/write/place.js";
import { Trash, trashOf } from "./design/write/trash.js";
import { ConflictError, writeCheck, writeFiles, writeWitness } from "./design/write.js";
import { DocumentChain } from "./docstore/chain.js";
import { type Following, withNewNames } from "./docstore/newnames.js";
import * as turns from "./docstore/turns.js";
import {
  type ChangeContext,
  type Current,
  type Doc,
  type DocChanged,
  type DocItem,
  type DocumentFiles,
  type DocumentOrigin,
  type DocumentSpec,
  type DocumentStoreHost,
  type Invalid,
  PERSON_CONTEXT,
  type Stamp,
  UnreadableWrite,
} from "./docstore/types.js";
import { readOrNull, requireFolder, sha256 } from "./files.js";
import { giveWay } from "./giveway.js";
import type { DocumentFile } from "./history.js";

export { CHAIN_WALK } from "./docstore/chain.js";
export type { AcceptRules, TurnHook } from "./docstore/turns.js";
export * from "./docstore/types.js";

/** Events carry no more changes than this, except for a chat's own edit, which its undo goes by. */
const MAX_CHANGES = 40;
const MIB = 1_048_576;

/** What the function that makes a change answers. */
export type Applied<D, Refusal, Result> =
  { ok: false; refusal: Refusal } | { ok: true; doc: D; changes: DocChange[]; result(rev: number): Result };

/** An item that somebody changed in the file, and what the product last wrote of it. */
interface Bumped<I> {
  rev: number;
  at: number;
  own: I | null;
}

interface Memory<I> {
  /** Hashes of what the store last wrote or recorded; another one on disk was changed outside. */
  lastWritten: string | null;
  lastMd: string | null;
  /** Emptied by the next write, which puts the marks into the file. */
  bumped: Map<string, Bumped<I>>;
  /** Hashes of an unreadable file already reported, and of an edited Markdown twin already recorded. */
  unreadable: string | null;
  mdRecorded: string | null;
}

/** A revision that is being written, from before its first file until it is told. */
interface Writing {
  /** The chain's newest version before, and the one to come; null for one that could not be recorded whole. */
  head: string | null;
  commit: string | null;
  json: { was: string | null; is: string };
  md: { was: string | null; is: string; text: string };
  told: readonly DocChanged[];
}

/** One revision to be written. */
export interface Revision<D> {
  source: DocSource;
  context: ChangeContext;
  changes: DocChange[];
  undo?: DocRevision["undo"];
  turns?: DocRevision["turns"];
  /** The document as made from older Markdown, recorded before the revision. */
  migration?: D | null;
  /** Further files that only the version holds. */
  extra?: DocumentFile[];
}

export class DocumentStore<D extends Doc, I extends DocItem> {
  readonly host: DocumentStoreHost;
  readonly spec: DocumentSpec<D, I>;
  readonly chain: DocumentChain<D, I>;
  readonly #memories = new Map<string, Promise<Memory<I>>>();
  readonly #known = new Map<string, { source: DocumentOrigin; doc: D }>();
  readonly #queues = new Map<string, Promise<unknown>>();
  readonly #seen = new Map<string, Map<string, number>>();
  /** By project: what a killed hub, or a write that failed half-way, left untold is settled before the next read. */
  readonly #settling = new Map<string, Promise<void>>();
  readonly #waiting = new Map<string, { timer: NodeJS.Timeout; done: Promise<void>; finish(): void }>();

  constructor(host: DocumentStoreHost, spec: DocumentSpec<D, I>) {
    this.host = host;
    this.spec = spec;
    this.chain = new DocumentChain(host, spec);
  }

  /** The document now. Records nothing. */
  async current(projectId: string): Promise<Current<D>> {
    const found = await this.read(projectId);
    return { ...found, head: await this.chain.head(projectId) };
  }

  /**
   * The same without the chain's newest version: while the file reads, no git is started,
   * which a large hub does slowly.
   */
  async read(projectId: string): Promise<Omit<Current<D>, "head">> {
    const { spec } = this;
    const root = this.host.root(projectId);
    await requireFolder(root);
    // A look at the document goes on; the next change or look for changes outside fails on it.
    await this.#settleWrite(projectId).catch(() => {});
    const disk = await readFiles(root, spec.json, spec.md);
    const memory = await this.#memory(projectId, disk);
    const found = await this.#read(projectId, disk, memory);
    found.doc.rev = Math.max(found.doc.rev, this.#knownRev(projectId));
    this.#known.set(projectId, { source: found.source, doc: found.doc });
    return { disk, ...found };
  }

  /** What the last read found, or nulls before any. */
  known(projectId: string): { source: DocumentOrigin | null; doc: D | null } {
    return this.#known.get(projectId) ?? { source: null, doc: null };
  }

  at(projectId: string, commit: string): Promise<D | null> {
    return this.chain.docAt(projectId, commit);
  }

  /** The file's bytes exactly as a version holds them. */
  bytesAt(projectId: string, commit: string): Promise<Buffer | null> {
    return this.chain.bytesAt(projectId, commit);
  }

  head(projectId: string): Promise<string | null> {
    return this.chain.head(projectId);
  }

  /** The Markdown twin as somebody edited it, from the file or from the version that kept it. */
  async editedExport(projectId: string): Promise<string | null> {
    const current = await this.current(projectId);
    if (!this.#isOwnExport(current, await this.#memories.get(projectId)!)) return current.disk.md!.toString("utf8");
    const kept = this.spec.record(this.host.state(), projectId)?.mdEdited?.commit;
    return kept ? ((await this.chain.bytesAt(projectId, kept, this.chain.mdName))?.toString("utf8") ?? null) : null;
  }

  /** Notes which revision of these items a chat has read. */
  saw(threadId: string, items: Iterable<{ id: string; rev: number }>): void {
    const seen = this.seenOf(threadId);
    for (const { id, rev } of items) seen.set(id, Math.max(rev, seen.get(id) ?? rev));
  }

  /** A chat knows what it wrote. What stood in its way it has read only once it was shown that. */
  markRead(threadId: string, outcome: DocEditResult): void {
    if (!outcome.ok) return;
    const seen = this.seenOf(threadId);
    for (const { id, op } of outcome.changes)
      if (op === "removed") seen.delete(id);
      else seen.set(id, outcome.rev);
  }

  /**
   * The project's chats that had read these items at their last revisions have read them at this one: it changed
   * nothing that they decide on.
   */
  readAlike(projectId: string, items: ReadonlyMap<string, number>, rev: number): void {
    const { threads } = this.host.state();
    for (const [threadId, seen] of this.#seen)
      if (entryOf(threads, threadId)?.projectId === projectId)
        for (const [id, last] of items) if ((seen.get(id) ?? -1) >= last) seen.set(id, rev);
  }

  seenOf(threadId: string): Map<string, number> {
    let seen = this.#seen.get(threadId);
    if (!seen) this.#seen.set(threadId, (seen = new Map()));
    return seen;
  }

  /** A document file may have changed: looks once the project is quiet. Settles after that look, or at `close`. */
  observed(projectId: string, delay = 500): Promise<void> {
    const before = this.#waiting.get(projectId);
    clearTimeout(before?.timer);
    const { promise: done, resolve: finish } = before
      ? { promise: before.done, resolve: before.finish }
      : withResolvers();
    // Outside any tool call, whose rights the timer would keep.
    const timer = writeCheck.exit(() =>
      setTimeout(() => {
        this.#waiting.delete(projectId);
        this.sync(projectId).then(finish, finish);
      }, delay),
    );
    this.#waiting.set(projectId, { timer, done, finish });
    return done;
  }

  /** Records what was changed outside the product. */
  sync(projectId: string): Promise<void> {
    return this.queued(projectId, async () => {
      if (entryOf(this.host.state().projects, projectId)) await this.settled(projectId);
    });
  }

  close(): void {
    for (const { timer, finish } of this.#waiting.values()) {
      clearTimeout(timer);
      finish();
    }
    this.#waiting.clear();
  }

  /**
   * One change as one revision, all or nothing. `apply` gets a copy of the document to change, the revision that the
   * change will be, and its time; it stamps the items it changes.
   */
  change<Refusal, Result>(
    projectId: string,
    context: ChangeContext,
    refuse: (sentence: string) => Refusal,
    apply: (
      doc: D,
      rev: number,
      at: number,
      current: Current<D>,
    ) => Applied<D, Refusal, Result> | Promise<Applied<D, Refusal, Result>>,
    source: DocSource = "edit",
  ): Promise<Refusal | Result> {
    return this.revise(projectId, async (current, save) => {
      if (current.invalid) return refuse(this.spec.unreadableText(current.invalid));
      const at = this.now();
      const migration = this.migrated(current, at);
      const start = migration ?? current.doc;
      const rev = start.rev + 1;
      // A full document takes tens of milliseconds to read, to change and to write.
      await giveWay();
      const applied = await apply(structuredClone(start), rev, at, current);
      await giveWay();
      if (!applied.ok) return applied.refusal;
      if (applied.changes.length === 0) return applied.result(current.doc.rev);
      try {
        await save(applied.doc, { source, context, changes: applied.changes, migration });
      } catch (error) {
        if (error instanceof UnreadableWrite) return refuse(error.message);
        throw error;
      }
      return applied.result(rev);
    });
  }

  /**
   * Writes the document of a version, or without one the document as it stands, as a new revision. `keep` carries over
   * what must never go back, such as the counters of ids.
   */
  restore(
    projectId: string,
    commit: string | null,
    keep: (next: D, now: D) => void,
    missing: string,
  ): Promise<{ rev: number }> {
    return this.revise(projectId, async (current, save) => {
      const target = commit === null ? current.doc : await this.asNamedNow(projectId, commit);
      if (!target) throw new Error(missing);
      const next = structuredClone(target);
      keep(next, current.doc);
      const migration = this.migrated(current, this.now());
      const rev = (migration ?? current.doc).rev + 1;
      const changes = this.broughtBack(current.doc, next, rev);
      const differs = changes.length > 0 || this.spec.reordered?.(current.doc, next);
      if (!differs && !current.invalid && !current.missing) return { rev: current.doc.rev };
      const extra =
        current.invalid && current.disk.json
          ? [{ name: this.chain.jsonName.replace(/\.json$/, ".invalid.json"), data: current.disk.json }]
          : [];
      const places = turns.placesAfter(this, projectId, next, changes);
      await save(next, { source: "restore", context: PERSON_CONTEXT, changes, turns: places, migration, extra });
      return { rev };
    });
  }

  /** Gives the parts and nets that the document names their new names, unless it has them. */
  follow(projectId: string, names: NewNames, { cameAlong, isWritten, writing }: Following): Promise<void> {
    return this.revise(projectId, async (current, save) => {
      if (current.source !== "json" || current.missing || isWritten(current.disk.jsonHash)) return;
      if (current.invalid) throw new Error(this.spec.unreadableText(current.invalid));
      const last = this.spec.record(this.host.state(), projectId)?.log.at(-1);
      if (last?.source === "outside" && cameAlong(this.spec.json)) return;
      const next = withNewNames(current.doc, names);
      next.rev = current.doc.rev + 1;
      const changes = this.broughtBack(current.doc, next, next.rev);
      if (changes.length === 0) return;
      const revs = new Map(changes.map(({ id }) => [id, this.spec.find(current.doc, id)?.item.rev ?? 0]));
      this.spec.sort(next);
      await writing(sha256(this.spec.serialize(next)));
      const context = { ...PERSON_CONTEXT, by: { kind: "outside" } } as const;
      await save(next, { source: "renumbered", context, changes });
      // What a chat has read of "R7" may be another part's by now, while a net's old name is nobody's.
      if (names.parts.length === 0) this.readAlike(projectId, revs, next.rev);
    });
  }

  /** A version of the document, with the names that its parts and nets have now. */
  async asNamedNow(projectId: string, commit: string): Promise<D | null> {
    const doc = await this.at(projectId, commit);
    const { renumbered = [] } = entryOf(this.host.state().projects, projectId) ?? {};
    if (!doc || renumbered.length === 0) return doc;
    const told = this.spec.record(this.host.state(), projectId)?.log.find(({ after }) => after === commit);
    const at = told?.at ?? (await this.host.history(projectId).commitInfo(commit))?.at ?? 0;
    // What was written between the schematic's save and that has the old names, unless it came along with the save.
    const isOwn = told !== undefined && told.source !== "outside";
    return renumbered
      .filter(({ savedAt, at: followed = savedAt }) => (isOwn ? followed : savedAt) > at)
      .reduce(withNewNames, doc);
  }

  /** Undoes what a chat's turn did to the document, item by item, or does it again. */
  undoTurn(threadId: string, turnId: string, redo = false, hook?: turns.TurnHook<D>): Promise<TurnUndone> {
    return turns.undoTurn(this, threadId, turnId, redo, hook);
  }

  /** Affirms every proposal that a chat's turn left and that is still as the turn left it. */
  accept(threadId: string, turnId: string, rules: turns.AcceptRules<D, I>): Promise<TurnAccepted> {
    return turns.accept(this, threadId, turnId, rules);
  }

  /** The person's change to a copy of the document; one that throws writes nothing. */
  personal<T>(
    projectId: string,
    source: DocSource,
    change: (doc: D) => T,
  ): Promise<{ rev: number; value: T; changes: DocChange[] }> {
    return this.revise(projectId, async (current, save) => {
      if (current.invalid) throw new Error(this.spec.unreadableText(current.invalid));
      const at = this.now();
      const migration = this.migrated(current, at);
      const start = migration ?? current.doc;
      const next = structuredClone(start);
      const value = change(next);
      const rev = start.rev + 1;
      const changes = this.restamp(start, next, { rev, at, by: PERSON_CONTEXT.by });
      if (changes.length === 0) return { rev: current.doc.rev, value, changes };
      await save(next, { source, context: PERSON_CONTEXT, changes, migration });
      return { rev, value, changes };
    });
  }

  /** The changes between two documents; every item that the second has added or changed gets this stamp. */
  restamp(from: D, to: D, stamp: Stamp): DocChange[] {
    return this.#stamped(from, to, stamp);
  }

  /** The same for items put back: they keep their author and time. */
  broughtBack(from: D, to: D, rev: number): DocChange[] {
    return this.#stamped(from, to, { rev });
  }

  #stamped(from: D, to: D, stamp: Partial<Stamp>): DocChange[] {
    const changes = this.spec.diff(from, to);
    for (const { id, op } of changes) if (op !== "removed") Object.assign(this.spec.find(to, id)?.item ?? {}, stamp);
    return changes;
  }

  /**
   * Runs a job on the settled document in the project's queue, once more from the start when the files change between
   * its reading and its writing. `save` writes a revision, and must be the job's last step.
   */
  revise<T>(
    projectId: string,
    job: (current: Current<D>, save: (next: D, revision: Revision<D>) => Promise<void>) => Promise<T>,
  ): Promise<T> {
    return this.queued(projectId, async () => {
      for (let attempt = 1; ; attempt++) {
        const current = await this.settled(projectId);
        try {
          return await job(current, (next, revision) => this.#write(projectId, current, next, revision));
        } catch (error) {
          if (!(error instanceof ConflictError)) throw error;
          if (attempt === 2)
            throw new Error(`${this.spec.label} kept changing on disk while saving; nothing was saved.`);
        }
      }
    });
  }

  /** By which items are dated: whether a turn's change is still there is told from that and the log. */
  now(): number {
    return this.host.now?.() ?? Date.now();
  }

  /** One job after the other for each project; a failure reaches only its own caller. */
  queued<T>(projectId: string, job: () => Promise<T>): Promise<T> {
    const turn = (this.#queues.get(projectId) ?? Promise.resolve()).then(job);
    this.#queues.set(
      projectId,
      turn.catch(() => {}),
    );
    return turn;
  }

  /** The document, converted again from the older Markdown that it was read from. */
  migrated(current: Current<D>, at: number): D | null {
    if (current.legacy === null || !this.spec.legacy) return null;
    return this.spec.legacy.convert(current.legacy, { rev: current.doc.rev + 1, at });
  }

  /** Why a document would not read back, or null. */
  unreadableWhy(doc: D): string | null {
    const copy = structuredClone(doc);
    this.spec.sort(copy);
    const read = this.spec.parse(this.spec.serialize(copy));
    return read.ok ? null : read.error;
  }

  async #read(projectId: string, disk: DocumentFiles, memory: Memory<I>) {
    const { spec } = this;
    const found = {
      source: "json" as DocumentOrigin,
      missing: false,
      invalid: null as Invalid | null,
      legacy: null as string | null,
    };
    if (disk.json) {
      const read = this.#parse(disk.json);
      if (!read.ok) {
        const last = await this.#lastValid(projectId);
        return { ...found, doc: last?.doc ?? spec.empty(), invalid: { error: read.error, line: read.line } };
      }
      for (const [id, bumped] of memory.bumped) this.#markOutside(read.doc, id, bumped);
      return { ...found, doc: read.doc };
    }
    const last = await this.#lastValid(projectId);
    if (last) return { ...found, doc: last.doc, missing: true };
    const markdown = disk.md?.toString("utf8") ?? "";
    if (spec.legacy && markdown.trim() !== "" && !spec.legacy.isExport(markdown)) {
      const doc = spec.legacy.convert(markdown, { rev: 0, at: 0 });
      return { ...found, doc, source: "legacy" as const, legacy: markdown };
    }
    return { ...found, doc: spec.empty(), source: "none" as const };
  }

  async #lastValid(projectId: string) {
    return this.chain.lastValid(projectId, await this.chain.head(projectId));
  }

  #parse(bytes: Buffer) {
    if (bytes.length > this.spec.limit) return { ok: false as const, error: this.#tooLarge(), line: null };
    return this.spec.parse(bytes.toString("utf8"));
  }

  #tooLarge(): string {
    return `larger than ${Math.round(this.spec.limit / MIB)} MB`;
  }

  #markOutside(doc: D, id: string, { rev, at, own }: Bumped<I>): void {
    const found = this.spec.find(doc, id);
    if (!found) return;
    if (this.spec.markOutside) this.spec.markOutside(found.item, { rev, at }, own);
    else Object.assign(found.item, { rev, at, by: { kind: "outside" } });
  }

  #knownRev(projectId: string): number {
    return this.spec.record(this.host.state(), projectId)?.rev ?? 0;
  }

  #memory(projectId: string, disk: DocumentFiles): Promise<Memory<I>> {
    let memory = this.#memories.get(projectId);
    if (!memory) {
      memory = this.#remember(projectId, disk);
      this.#memories.set(projectId, memory);
      memory.catch(() => this.#memories.delete(projectId));
    }
    return memory;
  }

  /** What an earlier run of the hub knew, from the project's record and the chain. */
  async #remember(projectId: string, disk: DocumentFiles): Promise<Memory<I>> {
    const head = await this.chain.head(projectId);
    const memory: Memory<I> = {
      lastWritten: null,
      lastMd: null,
      bumped: new Map(),
      unreadable: null,
      mdRecorded: null,
    };
    const record = this.spec.record(this.host.state(), projectId);
    const last = record?.log.at(-1);
    const unchained = last !== undefined && last.after === null && last.source !== "outside";
    if (unchained || (head === null && (record?.rev ?? 0) > 0)) {
      memory.lastWritten = disk.jsonHash;
      memory.lastMd = disk.mdHash;
    } else if (head !== null) {
      const bytes = await this.chain.bytesAt(projectId, head);
      if (bytes && this.spec.parse(bytes.toString("utf8")).ok) memory.lastWritten = sha256(bytes);
      const { own, commit, outside } = await this.chain.sinceOwn(projectId, head);
      for (const { rev, at, doc, before } of outside)
        for (const id of this.#changedIds(before, doc))
          if (!memory.bumped.has(id))
            memory.bumped.set(id, { rev, at, own: (own && this.spec.find(own, id)?.item) ?? null });
      // Another version of Vesk may have written it, with other words.
      const md = commit && (await this.chain.bytesAt(projectId, commit, this.chain.mdName));
      if (own) memory.lastMd = sha256(md ?? this.spec.render(own));
    }
    return memory;
  }

  #changedIds(from: D, to: D): string[] {
    const changed = this.spec.diff(from, to).filter(({ op }) => op !== "removed");
    return [...new Set([...changed.map(({ id }) => id), ...(this.spec.outsideIds?.(from, to) ?? [])])];
  }

  /** The document now, after recording what was changed outside the product. */
  async settled(projectId: string): Promise<Current<D>> {
    await this.#settleWrite(projectId);
    const current = await this.current(projectId);
    const memory = await this.#memories.get(projectId)!;
    const { disk, invalid } = current;
    if (disk.json && disk.jsonHash !== memory.lastWritten) {
      if (invalid) this.#reportUnreadable(projectId, disk.jsonHash, invalid, memory);
      else await this.#recordOutside(projectId, current, memory);
    }
    if (current.source === "json" && disk.mdHash !== memory.mdRecorded && !this.#isOwnExport(current, memory))
      await this.#recordMarkdown(projectId, current, memory);
    return current;
  }

  /** Tells of an unreadable file once, also across a restart. */
  #reportUnreadable(projectId: string, hash: string | null, invalid: Invalid, memory: Memory<I>): void {
    if (memory.unreadable === hash) return;
    const told = this.spec.record(this.host.state(), projectId)?.invalid;
    const same = memory.unreadable === null && told?.error === invalid.error && told.line === invalid.line;
    if (!same) this.host.commit(this.spec.unreadable(projectId, invalid));
    memory.unreadable = hash;
  }

  /** Somebody changed the file: its bytes become a revision as they are, and the file is left alone. */
  async #recordOutside(projectId: string, current: Current<D>, memory: Memory<I>): Promise<void> {
    const { spec, chain } = this;
    const { disk, doc, head } = current;
    const record = spec.record(this.host.state(), projectId);
    // Nothing is known of it yet, as on a new computer: it came with the project, and nobody changed it since.
    const first = head === null && !record?.rev && !record?.invalid;
    const last = first ? doc : ((await chain.lastValid(projectId, head))?.doc ?? spec.empty());
    const changes = spec.diff(last, doc);
    const ids = this.#changedIds(last, doc);
    if (changes.length > 0 || ids.length > 0 || memory.unreadable !== null || record?.invalid || head === null) {
      const rev = first ? Math.max(doc.rev, 1) : Math.max(doc.rev, record?.rev ?? 0) + 1;
      const at = this.now();
      const files = [{ name: chain.jsonName, data: disk.json! }];
      const commit = await chain.commit(projectId, files, head, rev, "outside");
      const moved = commit !== null && (await chain.advance(projectId, commit, head));
      const own = head === null ? null : (await chain.sinceOwn(projectId, head)).own;
      for (const id of ids) {
        const before = memory.bumped.get(id);
        const bumped = { rev, at, own: before ? before.own : ((own && spec.find(own, id)?.item) ?? null) };
        memory.bumped.set(id, bumped);
        this.#markOutside(doc, id, bumped);
      }
      doc.rev = rev;
      const told = this.#changed(projectId, doc, {
        source: "outside",
        context: { by: { kind: "outside" }, threadId: null, turnId: null },
        changes,
        before: head,
        after: moved ? commit : null,
      });
      this.host.commit(told);
      if (moved) current.head = commit;
    }
    memory.lastWritten = disk.jsonHash;
    memory.unreadable = null;
  }

  /** Somebody edited the generated Markdown: its text is kept, since the next write replaces it. */
  async #recordMarkdown(projectId: string, current: Current<D>, memory: Memory<I>): Promise<void> {
    const { spec, chain } = this;
    const { disk, doc, head, invalid } = current;
    const md = disk.md!;
    const kept = spec.record(this.host.state(), projectId)?.mdEdited?.commit;
    if (!kept || !(await chain.bytesAt(projectId, kept, chain.mdName))?.equals(md)) {
      const json =
        disk.json && !invalid
          ? disk.json
          : ((await chain.lastValid(projectId, head))?.bytes ?? Buffer.from(spec.serialize(doc)));
      const files = [
        { name: chain.jsonName, data: json },
        { name: chain.mdName, data: md },
      ];
      const commit = await chain.commit(projectId, files, head, doc.rev, "markdown");
      const moved = commit !== null && (await chain.advance(projectId, commit, head));
      this.host.commit(spec.mdEdited(projectId, moved ? commit : null));
      if (moved) current.head = commit;
    }
    memory.mdRecorded = disk.mdHash;
  }

  #isOwnExport({ disk, doc }: Current<D>, memory: Memory<I>): boolean {
    return !disk.md || disk.mdHash === memory.lastMd || disk.md.toString("utf8") === this.spec.render(doc);
  }

  /** Writes one revision; throws a `ConflictError`, with nothing written, when the files are not as they were read. */
  async #write(projectId: string, current: Current<D>, next: D, revision: Revision<D>): Promise<void> {
    const { spec, chain } = this;
    const { disk, head, legacy } = current;
    const { source, migration = null, extra = [] } = revision;
    next.rev = (migration ?? current.doc).rev + 1;
    spec.sort(next);
    const json = spec.serialize(next);
    const read = this.#parse(Buffer.from(json));
    if (!read.ok) throw new UnreadableWrite(`${spec.label} would not read back (${read.error}); nothing was saved.`);
    await giveWay();
    const md = spec.render(next);

    const migrated =
      migration &&
      (await chain.commit(
        projectId,
        [
          { name: chain.jsonName, data: spec.serialize(migration) },
          { name: chain.mdName, data: legacy! },
        ],
        head,
        migration.rev,
        "migrate",
      ));
    const parent = migrated ?? head;
    const commit = await chain.commit(
      projectId,
      [{ name: chain.jsonName, data: json }, { name: chain.mdName, data: md }, ...extra],
      parent,
      next.rev,
      source,
    );

    // What does not read is kept in the trash when there is no history to keep it.
    if (commit === null && current.invalid && disk.json)
      await writeNew(await new Trash(trashOf(disk.root)).place(spec.json), disk.json, 0o644);
    const told = [this.#changed(projectId, next, { ...revision, before: parent, after: commit })];
    if (migration)
      told.unshift(
        this.#changed(projectId, migration, {
          source: "migrate",
          context: { by: { kind: "outside" }, threadId: null, turnId: null },
          changes: spec.diff(spec.empty(), migration),
          before: head,
          after: migrated,
        }),
      );
    const writing: Writing = {
      head,
      commit: migration && migrated === null ? null : commit,
      json: { was: disk.jsonHash, is: sha256(json) },
      md: { was: disk.mdHash, is: sha256(md), text: md },
      told,
    };
    await this.host.notes.write(projectId, spec.name, writing);
    try {
      await writeFiles(disk.root, [
        { path: spec.json, data: json, expect: disk.jsonHash },
        { path: spec.md, data: md, expect: disk.mdHash },
      ]);
      this.#known.set(projectId, { source: "json", doc: next });
      await this.#tellWritten(projectId, writing);
    } catch (error) {
      this.#settling.delete(projectId);
      throw error;
    }
  }

  /** Ends a write that was cut off: what reached the document is its author's change, and else there was none. */
  #settleWrite(projectId: string): Promise<void> {
    let settling = this.#settling.get(projectId);
    if (!settling) {
      // Whose call is the first to look doesn't matter, also where that may not write.
      settling = writeCheck.exit(() => writeWitness.exit(() => this.#finishWrite(projectId)));
      this.#settling.set(projectId, settling);
      settling.catch(() => this.#settling.delete(projectId));
    }
    return settling;
  }

  async #finishWrite(projectId: string): Promise<void> {
    const { host, spec } = this;
    const writing = await host.notes.read<Writing>(projectId, spec.name);
    if (!writing) return;
    const root = host.root(projectId);
    await requireFolder(root);
    const disk = await readFiles(root, spec.json, spec.md);
    const { md, told } = writing;
    const isTold = this.#knownRev(projectId) >= told.at(-1)!.rev;
    if (isTold || !this.#isWritten(disk, writing)) return host.notes.drop(projectId, spec.name);
    if (disk.mdHash === md.was && md.was !== md.is)
      await writeFiles(disk.root, [{ path: spec.md, data: md.text, expect: md.was }]);
    await this.#tellWritten(projectId, writing);
  }

  /** Somebody may have edited the document since, which then still has the revision's number. */
  #isWritten({ json: bytes, jsonHash, mdHash }: DocumentFiles, { json, md, told }: Writing): boolean {
    if (jsonHash === json.is || (mdHash === md.is && md.is !== md.was)) return true;
    const read = bytes && jsonHash !== json.was && this.#parse(bytes);
    return read ? read.ok && read.doc.rev === told.at(-1)!.rev : false;
  }

  /** Tells a revision whose files are written, and leads the chain to it. */
  async #tellWritten(projectId: string, { head, commit, json, md, told }: Writing): Promise<void> {
    const { chain, host, spec } = this;
    const written = { lastWritten: json.is, lastMd: md.is, bumped: new Map(), unreadable: null, mdRecorded: null };
    Object.assign((await this.#memories.get(projectId)) ?? {}, written);
    const moved =
      commit !== null && ((await chain.advance(projectId, commit, head)) || (await chain.head(projectId)) === commit);
    for (const revision of told)
      if (revision.rev > this.#knownRev(projectId))
        host.commit(moved ? revision : { ...revision, before: head, after: null });
    await host.notes.drop(projectId, spec.name);
  }

  #changed(
    projectId: string,
    doc: D,
    revision: Omit<Revision<D>, "migration" | "extra"> & { before: string | null; after: string | null },
  ): DocChanged {
    const { source, context, changes, before, after, undo, turns = [] } = revision;
    const shown = source === "edit" && context.turnId !== null ? changes : changes.slice(0, MAX_CHANGES);
    const more = changes.length - shown.length;
    const fields: DocRevision = { projectId, ...context, source, rev: doc.rev, before, after, changes: shown, more };
    if (undo) fields.undo = undo;
    if (turns.length > 0) fields.turns = turns;
    return this.spec.changed(fields, doc);
  }
}

async function readFiles(root: string, json: string, md: string): Promise<DocumentFiles> {
  const [jsonBytes, mdBytes] = await Promise.all([readOrNull(join(root, json)), readOrNull(join(root, md))]);
  const hash = (bytes: Buffer | null) => bytes && sha256(bytes);
  return { root, json: jsonBytes, jsonHash: hash(jsonBytes), md: mdBytes, mdHash: hash(mdBytes) };
}

function withResolvers(): { promise: Promise<void>; resolve(): void } {
  let resolve!: () => void;
  const promise = new Promise<void>((done) => {
    resolve = done;
  });
  return { promise, resolve };
}
