// The smallest kind of project document: notes, each an id and a text. It stands in the real folded state as the Brief.
import { type DocumentNotes, type DocumentSpec, DocumentStore } from "@gavrovesk/hub/docstore";
import { briefChain, DesignHistory } from "@gavrovesk/hub/history";
import { emptyCounts } from "@gavrovesk/protocol/brief";
import type { Author, EventBody, HubEvent } from "@gavrovesk/protocol/events";
import { fold } from "@gavrovesk/protocol/fold";
import { emptyState, entryOf } from "@gavrovesk/protocol/state";

/**
 * `rev`, `at` and `by` tell of the note's last change. Comparisons look at the text alone, so a
 * note that is saved again unchanged can keep all three.
 */
export interface Note {
  id: string;
  text: string;
  rev: number;
  at: number;
  by: Author;
}

/**
 * `rev` counts the saves of the whole document; a note's own rev falls behind it while others
 * change.
 */
export interface Notes {
  rev: number;
  notes: Note[];
}

/** A document reads when every text is text and "b" never stands without "a". */
export const NOTES: DocumentSpec<Notes, Note> = {
  name: "brief",
  label: "brief.json",
  json: ".gavrovesk/brief.json",
  md: ".gavrovesk/brief.md",
  limit: 1_048_576,
  chain: briefChain,
  empty: () => ({ rev: 0, notes: [] }),
  parse(text) {
    let doc: Notes;
    try {
      doc = JSON.parse(text);
    } catch {
      return { ok: false, error: "not JSON", line: 1 };
    }
    // This rule makes a file that is valid JSON and still does not read; no single line is at
    // fault, so `line` is null.
    const has = (id: string) => doc.notes.some((note) => note.id === id);
    return has("b") && !has("a") ? { ok: false, error: "b without a", line: null } : { ok: true, doc };
  },
  serialize: (doc) => `${JSON.stringify(doc, null, 2)}\n`,
  render: (doc) => `# Notes\n${doc.notes.map(({ id, text }) => `- ${id}: ${text}\n`).join("")}`,
  // Sorts in place and compares ids as text, so "N-10" comes before "N-9".
  sort: (doc) => doc.notes.sort((a, b) => (a.id < b.id ? -1 : 1)),
  diff(from, to) {
    const change = (id: string, op: "added" | "changed" | "removed") => ({ kind: "note", id, op, label: id });
    const text = (doc: Notes, id: string) => doc.notes.find((note) => note.id === id)?.text;
    // Added notes come first, then changed, then removed. A note counts as changed if the old
    // document has it with another text: from a "one" to a "two" and c "x", c is added and a is
    // changed.
    return [
      ...to.notes.filter(({ id }) => text(from, id) === undefined).map(({ id }) => change(id, "added")),
      ...to.notes
        .filter((note) => ![undefined, note.text].includes(text(from, note.id)))
        .map(({ id }) => change(id, "changed")),
      ...from.notes.filter(({ id }) => text(to, id) === undefined).map(({ id }) => change(id, "removed")),
    ];
  },
  find(doc, id) {
    const item = doc.notes.find((note) => note.id === id);
    return item ? { kind: "note", item } : null;
  },
  same: (_kind, a, b) => a.text === b.text,
  // A replaced note moves to the end, so the order holds only after `sort`. Without an item the
  // note is just removed, and an id that is not there does no harm.
  put(doc, _kind, id, item) {
    doc.notes = [...doc.notes.filter((note) => note.id !== id), ...(item ? [item] : [])];
  },
  unreadableText: ({ error }) => `brief.json does not read: ${error}.`,
  record: (state, projectId) => entryOf(state.projects, projectId)?.brief,
  turn: (state, threadId, turnId) => entryOf(entryOf(state.threads, threadId)?.briefTurns, turnId),
  noTurn: "This turn did not change the Brief.",
  changed: (fields) => ({ type: "BriefChanged", ...fields, counts: emptyCounts(), personQuestions: [] }),
  unreadable: (projectId, invalid) => ({ type: "BriefUnreadable", projectId, ...invalid }),
  mdEdited: (projectId, commit) => ({ type: "BriefMarkdownEdited", projectId, commit }),
  legacy: {
    // Recognises the product's own Markdown by the heading that `render` writes, so the two must
    // change together. Other text, such as "Old words", becomes a single note.
    isExport: (markdown) => markdown.startsWith("# Notes\n"),
    convert: (markdown, { rev, at }) => ({
      rev,
      notes: [{ id: "old", text: markdown.trim(), rev, at, by: { kind: "outside" } }],
    }),
  },
};

/** A project folder with its state, as the hub holds it; `restart` gives a store that remembers nothing. */
export function notesIn(root: string, chats = ["chat", "other"]) {
  // Each commit replaces the state, so stores get a function that reads this variable; the value
  // itself would soon be out of date.
  let state = emptyState();
  const events: HubEvent[] = [];
  const full = { isFull: false };
  // Throws before anything is added, so a full log leaves both events and state as they were.
  // Numbers start at 1 and have no gaps.
  const commit = (body: EventBody) => {
    if (full.isFull) throw new Error("disk full");
    const event = { ...body, seq: events.length + 1, at: Date.now() } as HubEvent;
    events.push(event);
    state = fold(state, event);
    return event;
  };
  // The log is never empty for a test: it starts with the project and its chats, which is why
  // tests compare its length with an earlier one.
  commit({ type: "ProjectAdded", projectId: "p", name: "Notes", root });
  for (const threadId of chats)
    commit({ type: "ThreadCreated", threadId, projectId: "p", title: threadId, harness: "h", mode: "direct" });
  const history = new DesignHistory(root);
  // Lives outside the stores, so it outlasts a restart. Notes are kept as JSON text, so a store
  // gets a fresh object each time, and null for a name that was never written.
  const kept = new Map<string, string>();
  const notes: DocumentNotes = {
    read: async (_, name) => JSON.parse(kept.get(name) ?? "null"),
    write: async (_, name, note) => void kept.set(name, JSON.stringify(note)),
    drop: async (_, name) => void kept.delete(name),
  };
  // Log, state, history and kept notes are shared by the stores; a new one lacks only what the old
  // one held in itself. `found` can throw to stand for missing git, and `spec` can stand for
  // another wording.
  const restart = (found = () => history, spec = NOTES) =>
    new DocumentStore({ state: () => state, root: () => root, history: found, commit, notes }, spec);
  const last = () => events.at(-1) as HubEvent & Record<string, unknown>;
  return { full, commit, events, last, history, restart, state: () => state };
}

/** One chat's change of a note (null removes it), as the design tools make it. */
export function write(
  store: DocumentStore<Notes, Note>,
  by: string | null,
  turnId: string,
  id: string,
  text: string | null,
) {
  const author: Author = by === null ? { kind: "person" } : { kind: "agent", threadId: by };
  // A person's change belongs to no turn, so the turn id is dropped when `by` is null.
  const context = { by: author, threadId: by, turnId: by && turnId };
  return store.change("p", context, String, (doc, rev, at) => {
    // The change goes into a copy, because the diff needs the old document; put into `doc` itself,
    // it would find no difference and count as an empty change.
    const next = structuredClone(doc);
    NOTES.put(next, "note", id, text === null ? null : { id, text, rev, at, by: author });
    return { ok: true, doc: next, changes: NOTES.diff(doc, next), result: (saved) => saved };
  });
}
