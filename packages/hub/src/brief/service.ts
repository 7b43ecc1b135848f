// Keeps the Briefs of all projects. Files, revisions and what was changed outside are the document store's business;
// here is what only a Brief has.

import { briefLabel } from "@gavrovesk/protocol/brief";
import {
  type Brief,
  type BriefDecision,
  type BriefItem,
  type BriefQuestion,
  type Candidate,
  candidateStatus,
  candidatesOf,
  findItem,
  itemsOf,
  LIMITS,
  type Requirement,
  statusOf,
} from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { BriefStatus } from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import type { BriefIndexEntry, BriefReading } from "@gavrovesk/protocol/wire/brief";
import type { DocEditResult, Refusal, TurnAccepted, TurnUndone } from "@gavrovesk/protocol/wire/documents";
import { DocumentService, ifKnown } from "../docstore/service.js";
import {
  type AcceptRules,
  type ChangeContext,
  type DocumentStoreHost,
  PERSON_CONTEXT,
  type TurnHook,
} from "../docstore.js";
import { blockersOf, type CheckEnv, type PlacedPart } from "./checks.js";
import { checkMermaid, diagramErrorText } from "./diagram.js";
import { authorPhrase, briefLine, briefMarkdown } from "./markdown.js";
import { put, todayOf } from "./model.js";
import { applyOps } from "./ops.js";
import { BRIEF_SPEC } from "./spec.js";
import { briefStatus, type ChoiceFault, choiceFaults, linksToDesign } from "./status.js";

/** What fails of the questions about the design counts as not known. */
export interface BriefServiceHost extends DocumentStoreHost {
  hasDesign(projectId: string): Promise<boolean>;
  /** The design's part references and net names. */
  names?(projectId: string): Promise<ReadonlySet<string> | null>;
  checks?(projectId: string): Promise<CheckEnv | null>;
  parts?(projectId: string, named: readonly string[]): Promise<readonly PlacedPart[] | null>;
}

export interface BriefChangeContext extends ChangeContext {
  /** For an agent: the design tools, which its questions and decisions may not name. */
  tools?: ReadonlySet<string>;
}

export type BriefEditResult = DocEditResult<BriefItem>;

const MOST_NEWS = 6;

export class BriefService extends DocumentService<Brief, BriefItem> {
  readonly #host: BriefServiceHost;

  constructor(host: BriefServiceHost) {
    super(host, BRIEF_SPEC);
    this.#host = host;
  }

  /** Never writes. */
  async read(projectId: string): Promise<BriefReading> {
    const found = await this.peek(projectId);
    return { ...found, status: await this.status(projectId, found.brief) };
  }

  /** The Brief without its checks. */
  async peek(projectId: string): Promise<Omit<BriefReading, "status">> {
    const { doc, source, missing, invalid } = await this.store.read(projectId);
    return { brief: doc, source, missing, invalid };
  }

  async markdown(projectId: string): Promise<string> {
    return briefMarkdown((await this.peek(projectId)).brief);
  }

  async index(projectId: string): Promise<BriefIndexEntry[]> {
    return itemsOf((await this.peek(projectId)).brief).flatMap(({ kind, id, item }) =>
      kind === "summary" ? [] : { id, kind, label: briefLabel(kind, item), status: statusOf(kind, item) },
    );
  }

  async status(projectId: string, brief: Brief): Promise<BriefStatus> {
    const host = this.#host;
    const [design, checks, parts, names] = await Promise.all([
      ifKnown(() => host.hasDesign(projectId)),
      ifKnown(() => host.checks?.(projectId)),
      // Only candidates and links are compared with the design, whose netlist may take KiCad seconds.
      brief.candidates.length > 0 ? ifKnown(() => host.parts?.(projectId, refsIn(brief))) : null,
      linksToDesign(brief).length > 0 ? ifKnown(() => host.names?.(projectId)) : null,
    ]);
    return briefStatus(brief, { design: design ?? false, checks, parts, names });
  }

  /** What the Brief leaves open before work starts. */
  async blockers(projectId: string): Promise<string[]> {
    const { brief, status } = await this.read(projectId);
    return blockersOf(brief, status);
  }

  /** Where the design does not hold the parts chosen in the Brief, or these fall short of what it needs. */
  async choiceFaults(projectId: string): Promise<ChoiceFault[]> {
    const { brief } = await this.peek(projectId);
    const isChosen = brief.candidates.some(({ status }) => status === "chosen");
    return isChosen ? choiceFaults(brief, await ifKnown(() => this.#host.parts?.(projectId, refsIn(brief)))) : [];
  }

  async openQuestions(projectId: string): Promise<BriefQuestion[]> {
    return (await this.peek(projectId)).brief.questions.filter(({ status }) => status === "open");
  }

  /** The Brief on one line. */
  async line(projectId: string): Promise<string> {
    return briefLine((await this.peek(projectId)).brief);
  }

  /** Reads the Brief when nothing is known of it yet, before a chat's reply may change it. Never fails. */
  async probe(projectId: string): Promise<void> {
    if (!this.#card(projectId)?.rev && this.store.known(projectId).doc === null)
      await ifKnown(() => this.peek(projectId));
  }

  /** What others than this chat have changed since a time. */
  news(projectId: string, threadId: string, since: number): string[] {
    const { threads } = this.#host.state();
    const titleOf = (id: string) => entryOf(threads, id)?.title;
    const log = (this.#card(projectId)?.log ?? []).filter(
      ({ at, by, source }) => at > since && source !== "migrate" && !(by.kind === "agent" && by.threadId === threadId),
    );
    // An item's last change tells what holds now; one that was undone and done again is as the chat knows it.
    const told = new Map<string, { first: string; line: string | null }>();
    for (const { labels, by, redo } of log)
      for (const label of labels) {
        const [item = "", what = ""] = label.split(/ (.*)/);
        const first = told.get(item)?.first ?? what;
        const isBack = redo && ((first === "removed" && what === "added") || (first === "added" && what === "removed"));
        told.delete(item);
        told.set(item, { first, line: isBack ? null : `${label} ${authorPhrase(by, titleOf)}` });
      }
    const lines = [...told.values()].flatMap(({ line }) => line ?? []);
    return lines.length > MOST_NEWS ? [...lines.slice(0, MOST_NEWS), `+${lines.length - MOST_NEWS} more`] : lines;
  }

  /** All operations as one revision, or none. */
  async edit(
    projectId: string,
    ops: readonly BriefOp[],
    { tools, ...context }: BriefChangeContext,
  ): Promise<BriefEditResult> {
    const unparsed = await diagramErrors(ops);
    if (unparsed.length > 0) return { ok: false, errors: unparsed, conflicts: [] };

    const { by } = context;
    const seen = by.kind === "agent" ? this.store.seenOf(by.threadId) : undefined;
    // The store may run the step twice, so the chat's read marks change only afterwards.
    const outcome = await this.store.change<BriefEditResult, BriefEditResult>(
      projectId,
      context,
      (text) => ({ ok: false, errors: [{ text }], conflicts: [] }),
      async (start, rev, at) => {
        const names = ops.some(hasLinks) ? await ifKnown(() => this.#host.names?.(projectId)) : null;
        const { brief, errors, conflicts, ...done } = applyOps(start, ops, {
          by,
          rev,
          at,
          today: todayOf(Date.now()),
          seen,
          names,
          tools,
        });
        if (errors.length > 0 || conflicts.length > 0) return { ok: false, refusal: { ok: false, errors, conflicts } };
        return { ok: true, doc: brief, changes: done.changes, result: (saved) => ({ ok: true, rev: saved, ...done }) };
      },
    );
    if (by.kind === "agent") this.store.markRead(by.threadId, outcome);
    return outcome;
  }

  undoTurn(threadId: string, turnId: string, redo = false): Promise<TurnUndone> {
    return this.store.undoTurn(threadId, turnId, redo, keepNamedFunctions);
  }

  /** Agrees, accepts and chooses what a turn proposed and recommended. */
  accept(threadId: string, turnId: string): Promise<TurnAccepted> {
    return this.store.accept(threadId, turnId, ACCEPTING);
  }

  /** Without a commit, the last valid revision. */
  restore(projectId: string, commit: string | null = null): Promise<{ rev: number }> {
    return this.store.restore(projectId, commit, keepCounters, "No Brief at that version.");
  }

  /** Makes a note of a brief.md that was edited by hand. */
  async importEdited(projectId: string): Promise<{ rev: number }> {
    const edited = await this.store.editedExport(projectId);
    if (edited === null) throw new Error("brief.md was not edited outside Vesk.");
    const text = edited
      .replace(/^\uFEFF?<!--.*?-->/, "")
      .trim()
      .slice(0, LIMITS.prose);
    const { brief } = await this.peek(projectId);
    let id = "brief_md";
    for (let n = 2; findItem(brief, id); n++) id = `brief_md_${n}`;
    const outcome = await this.edit(
      projectId,
      [{ op: "note", id, title: "Imported from brief.md", text }],
      PERSON_CONTEXT,
    );
    if (!outcome.ok) throw new Error(outcome.errors[0]?.text ?? "brief.md could not be imported.");
    return { rev: outcome.rev };
  }

  #card(projectId: string) {
    return entryOf(this.#host.state().projects, projectId)?.brief;
  }
}

const hasLinks = (op: BriefOp): boolean =>
  Boolean(("links" in op && op.links?.length) || ("requirements" in op && op.requirements?.length));

async function diagramErrors(ops: readonly BriefOp[]): Promise<Refusal[]> {
  const errors: Refusal[] = [];
  for (const [i, op] of ops.entries()) {
    if (op.op !== "diagram" || !op.mermaid?.trim()) continue;
    const check = await checkMermaid(op.mermaid);
    const text = check.ok ? null : `Mermaid does not parse: ${diagramErrorText(op.mermaid, check)}`;
    if (text !== null) errors.push({ where: `ops[${i}] (diagram ${op.id}): `, text });
  }
  return errors;
}

/** An undo leaves a function that candidates still name. */
const keepNamedFunctions: TurnHook<Brief> = (next, now, _items, reverted, skipped) => {
  for (const item of now.functions) {
    const { id } = item;
    if (!reverted.includes(id) || findItem(next, id) || candidatesOf(next, id).length === 0) continue;
    put(next, "function", id, item);
    reverted.splice(reverted.indexOf(id), 1);
    skipped.push({ id, why: "candidates name it" });
  }
};

const refsIn = ({ functions }: Brief): string[] => functions.flatMap(({ refs }) => refs);

const ACCEPTING: AcceptRules<Brief, BriefItem> = {
  affirmable: (kind, item) => statusOf(kind, item) === (kind === "candidate" ? "recommended" : "proposed"),
  affirm(next, kind, item) {
    if (kind === "requirement") (item as Requirement).status = "agreed";
    else if (kind === "decision") (item as BriefDecision).status = "accepted";
    else {
      const candidate = item as Candidate;
      if (candidatesOf(next, candidate.function).map(candidateStatus).includes("chosen")) return false;
      Object.assign(candidate, { status: "chosen", decidedBy: PERSON_CONTEXT.by });
    }
    return true;
  },
};

function keepCounters({ next }: Brief, now: Brief): void {
  for (const prefix of ["REQ", "Q", "DEC", "CAND"] as const) next[prefix] = Math.max(next[prefix], now.next[prefix]);
}
