// What a chat's turn did to a document, taken back, done again or accepted item by item. An item goes back only where
// nobody has touched it since the turn, and nobody else did during it.
import type { Author, DocChange, DocTurnPlace } from "@gavrovesk/protocol/events";
import { plainOrder } from "@gavrovesk/protocol/order";
import { type DocTurn, entryOf, type TurnChange } from "@gavrovesk/protocol/state";
import type { Skipped, TurnAccepted, TurnUndone } from "@gavrovesk/protocol/wire/documents";
import type { DocumentStore } from "../docstore.js";
import type { Version } from "./chain.js";
import { type Doc, type DocItem, PERSON_CONTEXT } from "./types.js";

/** Lets a kind keep items back: it may change the next document and move ids from `reverted` to `skipped`. */
export type TurnHook<D> = (
  next: D,
  now: D,
  items: readonly TurnChange[],
  reverted: string[],
  skipped: Skipped[],
) => void;

export interface AcceptRules<D, I> {
  /** Whether an item is a proposal. */
  affirmable(kind: string, item: I): boolean;
  /** Affirms an item of the next document in place; false when it can't be. */
  affirm(next: D, kind: string, item: I): boolean;
}

const ONLY_MOVED = "only moved; an earlier revision has the old order";

interface Planned<I> {
  kind: string;
  id: string;
  item: I | null;
}

export function undoTurn<D extends Doc, I extends DocItem>(
  store: DocumentStore<D, I>,
  threadId: string,
  turnId: string,
  redo: boolean,
  hook?: TurnHook<D>,
): Promise<TurnUndone> {
  return withTurn(store, threadId, turnId, (projectId, items, isPartly) =>
    store.revise(projectId, async (current, save) => {
      const { spec } = store;
      if (current.invalid) throw new Error(spec.unreadableText(current.invalid));
      const past = new Past(store, projectId, threadId);
      const planned: Planned<I>[] = [];
      const kept: Skipped[] = [];
      for (const change of items) {
        const { kind, id } = change;
        // Of a turn that is undone in part, the rest needs no redo, and what is out no undo.
        if (isPartly && redo !== isOut(spec.find(current.doc, id)?.item, change)) continue;
        const found = await past.target(change, current.doc, redo);
        if ("why" in found) kept.push({ id, why: found.why });
        else planned.push({ kind, id, item: found.item });
      }

      const build = (taken: readonly Planned<I>[], left: readonly Skipped[]) => {
        const next = structuredClone(current.doc);
        for (const { kind, id, item } of taken) spec.put(next, kind, id, structuredClone(item));
        const reverted = taken.map(({ id }) => id);
        const skipped = [...kept, ...left];
        hook?.(next, current.doc, items, reverted, skipped);
        return { next, reverted, skipped };
      };
      let built = build(planned, []);
      if (store.unreadableWhy(built.next) !== null) {
        const { taken, left } = readable(store, current.doc, planned);
        built = build(taken, left);
      }

      const { next, reverted, skipped } = built;
      const rev = current.doc.rev + 1;
      const changes = store.broughtBack(current.doc, next, rev);
      if (changes.length === 0) return { rev: current.doc.rev, reverted, skipped };
      const undo = { threadId, turnId, redo };
      const places = placesAfter(store, projectId, next, changes);
      await save(next, { source: "undo", context: PERSON_CONTEXT, changes, undo, turns: places });
      return { rev, reverted, skipped };
    }),
  );
}

export function accept<D extends Doc, I extends DocItem>(
  store: DocumentStore<D, I>,
  threadId: string,
  turnId: string,
  rules: AcceptRules<D, I>,
): Promise<TurnAccepted> {
  return withTurn(store, threadId, turnId, (projectId, items) =>
    store.revise(projectId, async (current, save) => {
      const { spec } = store;
      if (current.invalid) throw new Error(spec.unreadableText(current.invalid));
      const past = new Past(store, projectId, threadId);
      const next = structuredClone(current.doc);
      const accepted: string[] = [];
      const skipped: string[] = [];
      for (const { kind, id, to } of [...items].sort(byKindAndNumber)) {
        const left = to === null ? null : await past.itemAt(to, id);
        if (!left || !rules.affirmable(kind, left)) continue;
        const now = spec.find(next, id)?.item ?? null;
        const untouched = now !== null && spec.same(kind, now, left);
        (untouched && rules.affirm(next, kind, now) ? accepted : skipped).push(id);
      }
      const rev = current.doc.rev + 1;
      const changes = store.restamp(current.doc, next, { rev, at: store.now(), by: PERSON_CONTEXT.by });
      if (changes.length === 0) return { rev: current.doc.rev, accepted, skipped };
      await save(next, { source: "accept", context: { by: PERSON_CONTEXT.by, threadId, turnId }, changes });
      return { rev, accepted, skipped };
    }),
  );
}

/**
 * Which turns of the project's chats are in a document, and which are not, of those of whose changes the revision that
 * leads to it takes some out or brings some back.
 */
export function placesAfter<D extends Doc, I extends DocItem>(
  { host, spec }: DocumentStore<D, I>,
  projectId: string,
  next: D,
  changes: readonly DocChange[],
): DocTurnPlace[] {
  const state = host.state();
  const touched = new Set(changes.map(keyOf));
  const isTouched = (change: TurnChange) => touched.has(keyOf(change));
  const placeOf = (threadId: string, turnId: string): DocTurnPlace[] => {
    const turn = spec.turn(state, threadId, turnId);
    const items = Object.values(turn?.items ?? {});
    if (!turn || !items.some(isTouched)) return [];
    // What somebody has removed by hand is no undo.
    const out = items.filter((item) => (isTouched(item) || turn.undone) && isOut(spec.find(next, item.id)?.item, item));
    const part = out.length > 0 && out.length < items.length;
    return [{ threadId, turnId, undone: out.length > 0, ...(part && { part }) }];
  };
  return Object.values(state.threads)
    .filter((thread) => thread.projectId === projectId)
    .flatMap(({ id, items, runningTurn }) => {
      const ended = items.flatMap((item) => (item.kind === "turn-end" ? item.turnId : []));
      return [...ended, ...(runningTurn ? [runningTurn] : [])].flatMap((turnId) => placeOf(id, turnId));
    });
}

const keyOf = ({ kind, id }: Pick<TurnChange, "kind" | "id">): string => `${kind}:${id}`;

/**
 * Whether an item lacks what a turn did to it. Whoever changed it further went on with that; and one that was put back
 * has kept its time.
 */
const isOut = (item: DocItem | undefined, { op, since }: TurnChange): boolean =>
  op === "removed" ? item !== undefined : item === undefined || item.at < since;

/** Finds what a chat's turn changed, before anything waits. */
async function withTurn<D extends Doc, I extends DocItem, T>(
  store: DocumentStore<D, I>,
  threadId: string,
  turnId: string,
  job: (projectId: string, items: readonly TurnChange[], isPartly: boolean) => Promise<T>,
): Promise<T> {
  const state = store.host.state();
  const thread = entryOf(state.threads, threadId);
  if (!thread) throw new Error("Chat not found.");
  if (thread.runningTurn) throw new Error("This chat is running. Stop it or wait for it to finish first.");
  const turn: DocTurn | null | undefined = store.spec.turn(state, threadId, turnId);
  if (!turn) throw new Error(store.spec.noTurn);
  return job(thread.projectId, Object.values(turn.items), turn.part === true);
}

/** The document's versions, each read once, with the names that parts have now. */
class Past<D extends Doc, I extends DocItem> {
  readonly #store: DocumentStore<D, I>;
  readonly #projectId: string;
  readonly #threadId: string;
  readonly #docs = new Map<string, Promise<D | null>>();
  readonly #spans = new Map<string, Promise<Version[] | null>>();

  constructor(store: DocumentStore<D, I>, projectId: string, threadId: string) {
    this.#store = store;
    this.#projectId = projectId;
    this.#threadId = threadId;
  }

  /** What an item goes back to (null removes it), or why it stays. */
  async target(
    { kind, id, from, to }: TurnChange,
    now: D,
    redo: boolean,
  ): Promise<{ item: I | null } | { why: string }> {
    if (to === null) return { why: "Revision not recorded" };
    const before = from === null ? null : await this.itemAt(from, id);
    const after = await this.itemAt(to, id);
    const [expected, target] = redo ? [before, after] : [after, before];
    const current = this.#store.spec.find(now, id)?.item ?? null;
    if (!this.#same(kind, current, expected)) return { why: "changed since" };
    // Items go back, not their places: one that was only moved must not be told as taken back.
    if (from !== null && this.#same(kind, before, after) && (await this.#reordered(from, to)))
      return { why: ONLY_MOVED };
    const why = await this.#otherAuthor(kind, id, from, to, before);
    return why === null ? { item: target && current ? this.#withOwn(target, current) : target } : { why };
  }

  async itemAt(commit: string, id: string): Promise<I | null> {
    const doc = await this.#docAt(commit);
    return (doc && this.#store.spec.find(doc, id)?.item) ?? null;
  }

  #docAt(commit: string): Promise<D | null> {
    return remembered(this.#docs, commit, () => this.#store.asNamedNow(this.#projectId, commit));
  }

  async #reordered(from: string, to: string): Promise<boolean> {
    const [before, after] = [await this.#docAt(from), await this.#docAt(to)];
    return before !== null && after !== null && this.#store.spec.reordered?.(before, after) === true;
  }

  #same(kind: string, a: I | null, b: I | null): boolean {
    return a === null || b === null ? a === b : this.#store.spec.same(kind, a, this.#withOwn(b, a));
  }

  /** An item with what only the hub tells of it as another version has it: no turn changed that. */
  #withOwn(item: I, from: I): I {
    return this.#store.spec.withOwn?.(item, from) ?? item;
  }

  /** Whether somebody else changed the item between the turn's first and last change to it. */
  async #otherAuthor(kind: string, id: string, from: string | null, to: string, before: I | null) {
    const span = await remembered(this.#spans, `${from} ${to}`, () =>
      this.#store.chain.span(this.#projectId, from, to),
    );
    if (span === null) return "history incomplete";
    let last = before;
    for (const version of span.toReversed()) {
      const item = await this.itemAt(version.commit, id);
      if (this.#same(kind, item, last)) continue;
      last = item;
      const by = this.#authorOf(version, item);
      if (by?.kind === "person") return "changed by the person during the turn";
      if (by?.kind !== "agent") return "changed outside Vesk during the turn";
      if (by.threadId !== this.#threadId) return "changed by another chat during the turn";
    }
    return null;
  }

  /** Who changed an item in a version, or removed it. */
  #authorOf({ commit, source }: Version, item: I | null): Author | undefined {
    // an edit of the file, and an item put back, leave the name of whoever changed the item before
    if (source === "outside") return { kind: "outside" };
    if (source === "restore" || source === "undo") return PERSON_CONTEXT.by;
    if (item) return item.by;
    const { host, spec } = this.#store;
    return spec.record(host.state(), this.#projectId)?.log.find(({ after }) => after === commit)?.by;
  }
}

/** As many of the planned items as leave the document readable, pass after pass; the others with the reader's words. */
function readable<D extends Doc, I extends DocItem>(
  store: DocumentStore<D, I>,
  now: D,
  planned: readonly Planned<I>[],
): { taken: Planned<I>[]; left: Skipped[] } {
  const { spec } = store;
  const doc = structuredClone(now);
  const taken: Planned<I>[] = [];
  let rest = [...planned];
  for (;;) {
    const left: Planned<I>[] = [];
    const skipped: Skipped[] = [];
    for (const plan of rest) {
      const tried = structuredClone(doc);
      spec.put(tried, plan.kind, plan.id, structuredClone(plan.item));
      const why = store.unreadableWhy(tried);
      if (why === null) {
        spec.put(doc, plan.kind, plan.id, structuredClone(plan.item));
        taken.push(plan);
      } else {
        left.push(plan);
        skipped.push({ id: plan.id, why: `would leave ${spec.label} unreadable: ${why}` });
      }
    }
    if (left.length === rest.length) return { taken, left: skipped };
    rest = left;
  }
}

function byKindAndNumber(a: TurnChange, b: TurnChange): number {
  const number = ({ id }: TurnChange) => (id.includes("-") ? Number(id.slice(id.indexOf("-") + 1)) : 0);
  return plainOrder(a.kind, b.kind) || number(a) - number(b) || plainOrder(a.id, b.id);
}

function remembered<T>(known: Map<string, T>, key: string, make: () => T): T {
  let value = known.get(key);
  if (value === undefined) known.set(key, (value = make()));
  return value;
}
