// Keeps the layout plans of all projects. Files, revisions and what was changed outside are the document store's
// business, and what the design looks like is the walk's; here the two meet.

import { layoutSummary, PHASES, type PhaseId } from "@gavrovesk/protocol/layout";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import type { LayoutStatus, PhaseCheck, RuleHit } from "@gavrovesk/protocol/layout/status";
import { unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import type { DocEditResult, TurnUndone } from "@gavrovesk/protocol/wire/documents";
import type { LayoutReading } from "@gavrovesk/protocol/wire/layout";
import type { StepMove } from "../design/types.js";
import { OpError, refuse } from "../docstore/ops.js";
import { DocumentService, ifKnown } from "../docstore/service.js";
import { type ChangeContext, type DocumentStoreHost, PERSON_CONTEXT, type TurnHook } from "../docstore.js";
import type { FootprintPlace } from "./edges.js";
import { widthForKind } from "./ipc.js";
import { putItem, sameContent, waiversIn } from "./model/items.js";
import { findItem, type LayoutEntry, type LayoutItem, type LayoutRecord } from "./model.js";
import { resolveFixed, resolveRegions } from "./ops/shorthand.js";
import { applyLayoutOps, type LayoutOpsContext, phaseOfRule } from "./ops.js";
import { LAYOUT_SPEC } from "./spec.js";
import type { Survey, WalkFacts } from "./walk/survey.js";

export interface LayoutServiceHost extends DocumentStoreHost {
  /** The design as it is now in a folder, by default the project's. Fails when there is none. */
  survey(projectId: string, root?: string): Promise<Pick<Survey, "walkFacts" | "check" | "floorplan" | "overlays">>;
  /** Where a chat's staged changes leave the parts; null when it has none. */
  stagedPlaces(threadId: string): Promise<ReadonlyMap<string, FootprintPlace> | null>;
}

export type LayoutEditResult = DocEditResult<LayoutItem>;

/** How long the review waits for the impedance check's field solves, among all groups, and alone or for a waiver. */
const SOLVES_MS = { status: 10_000, alone: 45_000 };

export class LayoutService extends DocumentService<LayoutRecord, LayoutItem> {
  readonly #host: LayoutServiceHost;

  constructor(host: LayoutServiceHost) {
    super(host, LAYOUT_SPEC);
    this.#host = host;
  }

  /** Never writes. The plan is always the project's; `root` is the folder whose design it is checked against. */
  async read(projectId: string, root?: string): Promise<LayoutReading> {
    const found = await this.peek(projectId);
    return { ...found, status: await this.status(projectId, found.layout, root) };
  }

  /** The plan without its checks. */
  async peek(projectId: string): Promise<Omit<LayoutReading, "status">> {
    const { doc, source, missing, invalid } = await this.store.read(projectId);
    return { layout: doc, source: source === "none" ? source : "json", missing, invalid };
  }

  async item(projectId: string, id: string): Promise<LayoutEntry | null> {
    return findItem((await this.peek(projectId)).layout, id);
  }

  async check(projectId: string, phase: PhaseId, root?: string): Promise<PhaseCheck> {
    const { layout } = await this.peek(projectId);
    const survey = await this.#host.survey(projectId, root);
    return applyWaivers(await survey.check(phase, layout, SOLVES_MS.alone), layout);
  }

  /** What can't be told of the design is left out. */
  async status(projectId: string, layout: LayoutRecord, root?: string): Promise<LayoutStatus> {
    const survey = await ifKnown(() => this.#host.survey(projectId, root));
    const facts = await ifKnown(() => survey?.walkFacts());
    const checks: LayoutStatus["checks"] = {};
    for (const phase of PHASES) {
      const check = await ifKnown(() => survey?.check(phase, layout, SOLVES_MS.status));
      if (check) checks[phase] = applyWaivers(check, layout);
    }
    const classes = facts?.proposal ?? [];
    const classed = new Set(layout.classes.flatMap(({ nets }) => nets));
    return {
      rev: layout.rev,
      board: facts?.board ?? layout.board,
      kicad: facts?.kicad ?? null,
      writable: facts?.writable ?? true,
      checks,
      proposal: { classes, unclassified: classes.flatMap(({ nets }) => nets).filter((net) => !classed.has(net)) },
      kicadClasses: facts?.kicadClasses ?? {},
      summary: layoutSummary(layout),
      warnings: facts ? warningsOf(layout, facts) : [],
      ...(facts && { edges: facts.edges }),
      ...(await ifKnown(() => survey?.overlays(layout))),
    };
  }

  /** All operations as one revision, or none. Like `read`, it takes the design from `root`. */
  async edit(
    projectId: string,
    asked: readonly LayoutOp[],
    context: ChangeContext,
    root?: string,
  ): Promise<LayoutEditResult> {
    const refused = (text: string): LayoutEditResult => ({ ok: false, errors: [{ text }], conflicts: [] });
    const survey = await ifKnown(() => this.#host.survey(projectId, root));
    const facts = await ifKnown(() => survey?.walkFacts());
    const { by } = context;
    const fixes = asked.some((op) => op.op === "edge" && op.fixed === true);
    const staged = fixes && by.kind === "agent" ? await ifKnown(() => this.#host.stagedPlaces(by.threadId)) : null;
    const known = {
      by,
      seen: by.kind === "agent" ? this.store.seenOf(by.threadId) : undefined,
      names: facts?.names ?? null,
      kicadNames: facts?.kicadNames,
      classWidths: facts?.classWidths,
      groundClearances: facts?.groundClearances,
      clearances: facts?.clearances,
      least: facts?.least,
      edges: facts?.edgeReadings,
      proposal: facts?.proposal ?? [],
    };
    const apply = (
      start: LayoutRecord,
      some: readonly LayoutOp[],
      more: Pick<LayoutOpsContext, "rev" | "at" | "findingOf">,
    ) => {
      const widthFor: LayoutOpsContext["widthFor"] = (current, kind) =>
        widthForKind(kind, current, start.settings.deltaT, facts?.defaultWidth ?? 0.2);
      return applyLayoutOps(start, some, { ...known, ...more, widthFor });
    };
    let ops: LayoutOp[];
    try {
      ops = resolveFixed(asked, staged ?? facts?.places);
      const adopted = ops.flatMap((op) => (op.op === "region" && op.adopt ? op.id : []));
      if (adopted.length > 0) {
        // They are proposed for the plan that the other operations leave, where a region may have gone.
        const { layout: start } = await this.peek(projectId);
        const others = ops.filter((op) => op.op !== "waiver" && !(op.op === "region" && op.adopt));
        const { layout } = apply(start, others, { rev: start.rev + 1, at: this.store.now() });
        const regions = layout.regions.filter(({ id }) => !adopted.includes(id));
        const plan = await ifKnown(() => survey?.floorplan({ ...layout, regions }));
        ops = resolveRegions(ops, plan, layout.regions);
      }
    } catch (error) {
      if (error instanceof OpError) return refused(error.message);
      throw error;
    }
    // What is waived is what the other operations leave, or else what was there before them.
    const others = ops.filter(({ op }) => op !== "waiver");
    const waived = others.length === ops.length ? null : (await this.peek(projectId)).layout;
    const left =
      waived && others.length > 0 ? apply(waived, others, { rev: waived.rev + 1, at: this.store.now() }) : null;
    const plans = waived && (left?.errors.length === 0 ? [left.layout, waived] : [waived]);
    const findingOf = plans && (await this.#findingOf(plans, ops, survey));
    // The store may run the step twice, so the chat's read marks change only afterwards.
    const outcome = await this.store.change<LayoutEditResult, LayoutEditResult>(
      projectId,
      context,
      refused,
      (start, rev, at) => {
        const { layout, errors, conflicts, ...done } = apply(start, ops, { rev, at, ...(findingOf && { findingOf }) });
        if (errors.length > 0 || conflicts.length > 0) return { ok: false, refusal: { ok: false, errors, conflicts } };
        layout.board ??= facts?.board ?? null;
        return { ok: true, doc: layout, changes: done.changes, result: (saved) => ({ ok: true, rev: saved, ...done }) };
      },
    );
    if (by.kind === "agent") this.store.markRead(by.threadId, outcome);
    return outcome;
  }

  /** The hits that are to be waived: each is that of the first plan which has it. */
  async #findingOf(plans: readonly LayoutRecord[], ops: readonly LayoutOp[], survey: Pick<Survey, "check"> | null) {
    const waivers = ops.filter((op) => op.op === "waiver");
    const phases = new Set(waivers.flatMap(({ rule }) => phaseOfRule(rule) ?? []));
    const found: RuleHit[][] = [];
    const hitsOn = (rule: string, target: string | undefined) =>
      found
        .map((hits) => hits.filter((hit) => hit.rule === rule && (hit.target === target || hit.on === target)))
        .find(({ length }) => length > 0) ?? [];
    for (const layout of plans) {
      const checks = await Promise.all(
        [...phases].map((phase) => ifKnown(() => survey?.check(phase, layout, SOLVES_MS.alone))),
      );
      found.push(checks.flatMap((check) => check?.hits ?? []));
      if (waivers.every(({ rule, target }) => hitsOn(rule, target).length > 0)) break;
    }
    return (rule: string, target: string) => {
      const hits = hitsOn(rule, target);
      const own = hits.find((hit) => hit.target === target);
      const targets = unique(hits.map((hit) => `"${hit.target}"`));
      if (!own && targets.length > 1)
        refuse(`${rule} has several findings on ${target}: waive ${targets.join(" or ")}.`);
      return own ?? hits[0] ?? aloneIn(found.flat(), rule, target);
    };
  }

  /**
   * Sets routing steps' states from the board, as one revision; null when none moved. That is no change to what
   * somebody has planned: the steps keep their author and time, so an Undo and its Redo leave them as they were.
   * `judged` is the plan that the board was held against: a step that has changed since is not known to be done.
   */
  async boardSteps(
    projectId: string,
    moves: readonly StepMove[],
    judged: LayoutRecord,
    context: ChangeContext,
  ): Promise<{ rev: number } | null> {
    let moved = new Map<string, number>();
    const saved = await this.store.change<never, { rev: number } | null>(
      projectId,
      context,
      (sentence) => {
        throw new Error(sentence);
      },
      (doc, rev, _at, current) => {
        for (const { id, state } of moves) {
          const [step, before] = [doc, judged].map(({ steps }) => steps.find((each) => each.id === id));
          if (!step || step.state === "deferred") continue;
          if (state !== "done" || (before && sameContent("step", before, step))) step.state = state;
        }
        const changes = this.store.broughtBack(current.doc, doc, rev);
        moved = new Map(
          current.doc.steps.flatMap(({ id, rev }) => (changes.some((one) => one.id === id) ? [[id, rev]] : [])),
        );
        return { ok: true, doc, changes, result: (saved) => (changes.length > 0 ? { rev: saved } : null) };
      },
      "board",
    );
    if (saved) this.store.readAlike(projectId, moved, saved.rev);
    return saved;
  }

  /** The person's waiver of what a rule found. */
  async waive(projectId: string, rule: string, target: string, reason: string): Promise<{ rev: number; id: string }> {
    const outcome = await this.edit(projectId, [{ op: "waiver", rule, target, reason }], PERSON_CONTEXT);
    if (outcome.ok) return { rev: outcome.rev, id: outcome.ids[0]! };
    throw new Error(outcome.errors[0]?.text ?? outcome.conflicts.map(({ id }) => `${id} changed meanwhile`).join("; "));
  }

  undoTurn(threadId: string, turnId: string, redo = false): Promise<TurnUndone> {
    return this.store.undoTurn(threadId, turnId, redo, keepNetsInOneRow);
  }

  /** Without a commit, the last valid revision. */
  restore(projectId: string, commit: string | null = null): Promise<{ rev: number }> {
    return this.store.restore(projectId, commit, keepCounters, "No layout at that version.");
  }
}

/** One of the things that a hit names, which can be waived by itself. */
function aloneIn(hits: readonly RuleHit[], rule: string, target: string): Pick<RuleHit, "target" | "off"> | undefined {
  const hit = hits.find((one) => one.rule === rule && one.names?.includes(target));
  const off = hit?.off?.[hit.names!.indexOf(target)];
  return off === undefined ? undefined : { target, off: [off] };
}

export function applyWaivers(check: PhaseCheck, layout: LayoutRecord): PhaseCheck {
  const waiverOf = waiversIn(layout);
  const hits = check.hits.map((hit) => ({ ...hit, waived: waiverOf(hit) ?? null }));
  return { ...check, hits, blocking: hits.filter(({ severity, waived }) => severity === "error" && !waived).length };
}

function warningsOf(layout: LayoutRecord, { board, names }: WalkFacts): LayoutStatus["warnings"] {
  const warnings: LayoutStatus["warnings"] = [];
  if (board && layout.board && board !== layout.board)
    warnings.push({ id: "board", text: `layout.json is for ${layout.board}; the project's board is ${board}.` });
  for (const { id, nets } of layout.classes) {
    const gone = nets.filter((net) => names && !names.nets.has(net));
    if (gone.length === 0) continue;
    const what = gone.length === 1 ? "a net" : "nets";
    warnings.push({ id, text: `${id} lists ${what} no longer in the design: ${firstFew(gone, 5, ", ")}.` });
  }
  return warnings;
}

/** An undo leaves a class row as it is when it would bring back a net that another row holds now. */
const keepNetsInOneRow: TurnHook<LayoutRecord> = (next, now, _items, reverted, skipped) => {
  const clash = () => {
    for (const row of next.classes.filter(({ id }) => reverted.includes(id)))
      for (const net of row.nets) {
        const other = next.classes.find((each) => each !== row && each.nets.includes(net));
        if (other) return { id: row.id, why: `${net} is in ${other.id} now; a net is in one row` };
      }
    return null;
  };
  // A row that stays keeps its nets, which may in turn be those of another row that was put back.
  for (let found = clash(); found; found = clash()) {
    const { id } = found;
    putItem(next, "class", id, now.classes.find((row) => row.id === id) ?? null);
    reverted.splice(reverted.indexOf(id), 1);
    skipped.push(found);
  }
};

function keepCounters({ next }: LayoutRecord, now: LayoutRecord): void {
  for (const prefix of ["LD", "RS"] as const) next[prefix] = Math.max(next[prefix], now.next[prefix]);
}
