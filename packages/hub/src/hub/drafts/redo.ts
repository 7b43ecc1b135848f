// Brings a draft onto a design that moved since: its files laid over the new version when they are not the ones that
// moved, else its edits made again there by the same pipelines, and checked as strictly.

import type { StagedChecks } from "@gavrovesk/protocol/events";
import { type CheckReport, type Design, type Finding, problemTexts } from "@gavrovesk/protocol/kicad/reports";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { readDraftBlock } from "@gavrovesk/protocol/recorded";
import type { DraftState, Step } from "@gavrovesk/protocol/state";
import { bracketed, firstFew, messageOf } from "@gavrovesk/protocol/text";
import type { Refused } from "@gavrovesk/protocol/wire/design";
import { boardCounts } from "../../design/counts.js";
import { isKind } from "../../design/pcbops.js";
import { asRecorded } from "../../design/restore.js";
import type { SheetOp } from "../../design/types.js";
import { type FileWrite, writeFiles } from "../../design/write.js";
import { tmpRoot } from "../../files.js";
import { type DesignHistory, draftChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { drcProblems } from "../../kicad/checks.js";
import type { Kicad } from "../../kicad/register.js";
import { inScratchFolder } from "../../kicad/scratch.js";
import type { LayoutFacts } from "../../layout/walk.js";
import { requireProject, requireThread } from "../core.js";
import { boardDrc, faultsText, unreviewedFaults } from "../edits/faults.js";
import { boardInput, configHome } from "../edits.js";
import * as pipelines from "../pipelines.js";
import { renumbered, renumberedOnBoard } from "../references.js";
import { libraryIndex, needKicad } from "../services.js";
import { someFiles } from "../steps.js";
import { readTargets } from "../targets.js";
import type { DraftEdit, DraftMeta } from "../types.js";
import { freshFolder, layOut, tellDraft } from "./folder.js";
import { readDraftMeta, writeDraftMeta } from "./meta.js";

/**
 * Works on a version in a scratch folder; `record` answers the changed folder as a version. Its chain is gone
 * afterwards, while the version stays readable.
 */
async function onScratch<T>(
  hub: Hub,
  history: DesignHistory,
  name: "overlay" | "replay",
  threadId: string,
  version: string | null,
  work: (root: string, record: (message: string) => Promise<Step | null>) => Promise<T>,
): Promise<T> {
  const chain = draftChain(`${threadId}-${name}`);
  const kicad = (await hub.kicad()) ?? { scratch: tmpRoot() };
  const make = () =>
    inScratchFolder(kicad, `gavrovesk-${name}-`, async (dir) => {
      const root = await layOut(history, version, dir);
      try {
        return await work(root, async (message) => {
          await history.dropChain(chain);
          return history.capture(chain, null, message, { workTree: dir });
        });
      } finally {
        await history.dropChain(chain).catch(() => {});
      }
    });
  const made = (lastOn.get(chain.id) ?? Promise.resolve()).then(make);
  const settled = made.then(
    () => {},
    () => {},
  );
  lastOn.set(chain.id, settled);
  return made.finally(() => lastOn.get(chain.id) === settled && lastOn.delete(chain.id));
}

/**
 * The last work on each chain, for which the next waits. An approval beside a preview of the same changes would find
 * its version recorded already, and take that for no change.
 */
const lastOn = new Map<string, Promise<void>>();

/** The draft's files laid over a version; answers the result's commit. */
export async function overlayDraft(
  hub: Hub,
  projectId: string,
  threadId: string,
  before: string | null,
  head: string,
  files: readonly string[],
): Promise<string> {
  const writes = await stagedWrites(hub, projectId, head, files);
  return (await overlay(hub, projectId, threadId, before, writes)) ?? head;
}

/** What gives these files what a draft has in them. */
export async function stagedWrites(
  hub: Hub,
  projectId: string,
  head: string,
  files: readonly string[],
): Promise<FileWrite[]> {
  const history = hub.history(projectId);
  const staged = await history.tree(head);
  const writes: FileWrite[] = [];
  for (const path of files) writes.push(await asRecorded(history, staged, path));
  return writes;
}

/** A version with these files; null where that is the empty design. */
export const overlay = (
  hub: Hub,
  projectId: string,
  threadId: string,
  before: string | null,
  writes: FileWrite[],
): Promise<string | null> =>
  onScratch(hub, hub.history(projectId), "overlay", threadId, before, async (root, record) => {
    await writeFiles(root, writes);
    return (await record("draft on the current design"))?.commit ?? null;
  });

/** Makes the draft the given version on a new base, to be reviewed again. */
export async function rebaseDraft(hub: Hub, threadId: string, base: string | null, version: string): Promise<void> {
  const { draft, projectId } = requireThread(hub, threadId);
  const meta = await readDraftMeta(hub, threadId);
  const targets = await readTargets(requireProject(hub, projectId).root);
  const made = draft?.held && { made: meta.made ?? { base: draft.base, head: draft.head } };
  const lines = draft?.summary.includes(REAPPLIED) ? [] : [REAPPLIED];
  await remakeDraft(hub, threadId, { ...meta, base, targets, ...made }, version, lines);
}

const REAPPLIED = "reapplied to the current design after it changed";

/**
 * Whether changes that are to go in by themselves wait for the person, who has been asked to review them on
 * what others had changed. Where that has changed again since, they are once more as the chat made them, and
 * only what is still so is told.
 */
export async function waitsForReview(hub: Hub, threadId: string, version: string | null): Promise<boolean> {
  const { projectId, draft } = requireThread(hub, threadId);
  const blocked = draft?.held?.blocked ?? null;
  if (!draft || blocked === null || !asksForReview(blocked)) return false;
  const { targets: _, ...meta } = await readDraftMeta(hub, threadId);
  const { made } = meta;
  const since = made && version !== null ? await hub.history(projectId).diff(draft.base, version) : [];
  const where = [...draft.files.map(({ path }) => path), ...(draft.held?.where ?? [])];
  if (!made || made.head === null || !since.some(({ path }) => where.includes(path))) return true;
  // The reason stays until the next answer, which takes KiCad seconds, and `made` for a try that gets none.
  await remakeDraft(hub, threadId, { ...meta, base: made.base }, made.head, []);
  const again = requireThread(hub, threadId).draft!;
  const asked = { base: draft.base, head: draft.head, why: blocked, heads: [draft.head, again.head] };
  await writeDraftMeta(hub, threadId, { ...(await readDraftMeta(hub, threadId)), asked });
  return false;
}

export const asksForReview = (blocked: string): boolean => ["changed", "unreviewed"].includes(readDraftBlock(blocked));

async function remakeDraft(
  hub: Hub,
  threadId: string,
  meta: DraftMeta,
  version: string,
  lines: readonly string[],
): Promise<void> {
  const { projectId } = requireThread(hub, threadId);
  const history = hub.history(projectId);
  const { dir } = await freshFolder(hub, projectId, threadId, version, meta);
  const chain = draftChain(threadId);
  await history.dropChain(chain);
  // Remade twice within a second, the draft would have one head on two designs, and who reviewed it on one approve both.
  await history.capture(chain, null, `draft remade on ${meta.base ?? "an empty design"}`, { workTree: dir });
  const head = (await history.head(chain)) ?? version;
  await tellDraft(hub, threadId, meta, head, lines);
}

export interface Replayed {
  ok: true;
  /** Null where the edits change nothing there. */
  head: string | null;
  fullLists: readonly string[];
  /** Null where no edit works on the board. */
  checked: StagedChecks | null;
  /** What DRC finds there by staged net classes, whose makers can't do it otherwise: the person may want them so. */
  byRules: readonly Finding[];
}

/**
 * The draft's edits made again on a version. `why` not goes on with a sentence about what has changed since; where KiCad
 * did not judge them, the next try may go well.
 */
export async function replayDraft(
  hub: Hub,
  threadId: string,
  before: string | null,
): Promise<Replayed | { ok: false; why: string; unjudged?: boolean }> {
  const { projectId, draft } = requireThread(hub, threadId);
  const { edits, replayable, left = [] } = await readDraftMeta(hub, threadId);
  const refused = (why: string) => ({ ok: false as const, why });
  if (left.length > 0) {
    const files = someFiles(unique(left.map(({ path }) => path)));
    const next = left.some(({ to }) => to)
      ? "Close the design in KiCad and try again, or have them redone on the current design."
      : "They must be redone on the current design.";
    return refused(`, and applying them was cut off: ${files} may still hold some of them. ${next}`);
  }
  if (!replayable || edits.length === 0)
    return refused(", and the edits cannot be reapplied. They must be redone on the current design.");
  if (!(await hub.kicad())) return refused("; reapplying the edits requires kicad-cli.");

  const history = hub.history(projectId);
  return onScratch(hub, history, "replay", threadId, before, async (root, record) => {
    const { design } = await hub.design(projectId);
    const anew = await numberedAnew(hub, history, [draft!.base, before], { root, design, edits });
    if (anew !== null) return refused(anew);
    const replay = new Replay(hub, projectId, root, design, draft!);
    const why = await replay.run(edits);
    if (why !== null) return { ...refused(why), unjudged: replay.unjudged };
    const step = await record("draft made again on the current design");
    const isSame = !step || step.tree === (await history.treeOf(before));
    const { fullLists, checked, byRules } = replay;
    return { ok: true, head: isSame ? null : step.commit, fullLists, checked, byRules };
  });
}

/** Why edits can't be made again where KiCad has annotated their parts anew: they would change others. */
async function numberedAnew(
  hub: Hub,
  history: DesignHistory,
  [base, now]: readonly [string | null, string | null],
  { root, design, edits }: { root: string; design: Design; edits: readonly DraftEdit[] },
): Promise<string | null> {
  if (base === null || now === null) return null;
  const changed = (await history.diff(base, now)).map(({ path }) => path);
  const [sheets, board] = [".kicad_sch", ".kicad_pcb"].map((ending) => changed.some((path) => path.endsWith(ending)));
  if (!sheets && !board) return null;
  const moved = await inScratchFolder((await hub.kicad()) ?? { scratch: tmpRoot() }, "gavrovesk-base-", async (dir) => {
    const earlier = await layOut(history, base, dir);
    const none: ReadonlyMap<string, string> = new Map();
    return {
      sch: sheets ? await renumbered(earlier, root, design) : none,
      pcb: board ? await renumberedOnBoard(earlier, root, design) : none,
    };
  });
  const parts = (["sch", "pcb"] as const).flatMap((kind) => {
    const asked = edits.map((edit) => (edit.kind === "swap" ? edit.request : edit.kind === kind && edit.ops));
    const named = new Set(JSON.stringify(asked).match(/[A-Za-z_]+\d+/g));
    // The part of an edit may be gone, and its reference be another's.
    return [...moved[kind]].flatMap(([was, is]) => (named.has(was) || named.has(is) ? `${was} is ${is} now` : []));
  });
  if (parts.length === 0) return null;
  return `, and their parts are annotated anew: ${firstFew(sortedNames(new Set(parts)), 3, ", ")}. The changes must be redone on the current design.`;
}

/** Makes edits again in a folder. Each step answers why it can't, or null. */
class Replay {
  /** The DRC findings before the first edit that works on the board, and the KiCad that found them. */
  #start: { kicad: Kicad; report: CheckReport } | null = null;
  readonly #steps: StagedChecks["steps"][number][] = [];
  checked: StagedChecks | null = null;
  unjudged = false;
  /** The types of DRC faults of which the edits may add some here: KiCad's list of them was full. */
  fullLists: readonly string[] = [];
  byRules: readonly Finding[] = [];

  constructor(
    readonly hub: Hub,
    readonly projectId: string,
    readonly root: string,
    readonly design: Design,
    readonly staged: Pick<DraftState, "base" | "head">,
  ) {}

  async run(edits: readonly DraftEdit[]): Promise<string | null> {
    try {
      for (const edit of edits) {
        const why = await this.#again(edit);
        if (why !== null) return why;
      }
      return await this.#newFaults(edits);
    } finally {
      // The readings of a folder that is about to go.
      if (this.#start) this.hub.walk().forget(this.projectId);
    }
  }

  #again(edit: DraftEdit): Promise<string | null> {
    if (edit.kind === "part") return this.#part(edit);
    if (edit.kind === "pcb") return this.#board(edit);
    return edit.kind === "swap" ? this.#swap(edit) : this.#sheet(edit);
  }

  async #part({ partId, overwrite }: Extract<DraftEdit, { kind: "part" }>): Promise<string | null> {
    const part = await pipelines.readMadePart(this.hub.partsRoot, partId);
    if (!part)
      return `, and part ${partId} is no longer available to save again. The changes must be redone on the current design.`;
    try {
      const { writes } = await pipelines.savePlan(this.root, part, overwrite);
      await writeFiles(this.root, writes);
      return null;
    } catch (error) {
      return `, and part ${part.spec.name} could not be saved again: ${messageOf(error)}`;
    }
  }

  async #board({ ops, layout: then }: Extract<DraftEdit, { kind: "pcb" }>): Promise<string | null> {
    const input = await boardInput(this.hub, this.projectId, await this.#boardFacts());
    // What the plan says of nets and layers by now, nobody has reviewed.
    const layout = { ...input.layout, ...then };
    const outcome = await answered(pipelines.changeBoard({ ...input, layout, ops, apply: true, report: true }));
    if (!outcome.ok) return `, and the board step no longer applies: ${firstReason(outcome)}`;
    const { drc, counts: found } = outcome.step;
    this.#steps.push({ drc, ...(found && { open: found.open }) });
    return null;
  }

  async #boardFacts(): Promise<LayoutFacts> {
    const facts = await this.hub.walk().facts(this.projectId, this.root);
    const { checks, kicad = null } = facts;
    const used = kicad ?? (await needKicad(this.hub));
    const isChecked = checks && drcProblems(checks).length === 0;
    this.#start ??= { kicad: used, report: isChecked ? checks : await this.#drc(used) };
    return facts;
  }

  async #swap({ request }: Extract<DraftEdit, { kind: "swap" }>): Promise<string | null> {
    // Another footprint takes other room.
    if (this.design.pcb !== null && (request.footprint ?? request.symbol) !== undefined) await this.#boardFacts();
    const outcome = await answered(
      pipelines.swapPart({
        ...(await this.#input()),
        kicadFor: (major) => this.hub.kicadFor(major),
        configHome: configHome(this.hub),
        request,
        apply: true,
      }),
    );
    return outcome.ok ? null : `, and replacing ${request.ref} no longer applies: ${reason(outcome)}`;
  }

  async #sheet({ sheet, ops, files = [], placed }: Extract<DraftEdit, { kind: "sch" }>): Promise<string | null> {
    const make = async (again: readonly SheetOp[]) =>
      answered(pipelines.editSchematic({ ...(await this.#input()), sheet, ops: again, files }));
    // Where a number is taken by now, the edit as it was asked for tells what the part would be called instead.
    const staged = await make(withRefs(ops, placed));
    const outcome = staged.ok ? staged : await make(ops);
    if (!outcome.ok) return `, and the edits no longer apply: ${reason(outcome)}`;
    const now = outcome.placed.map(({ refs }) => refs.join(","));
    const then = placed.map((refs) => refs.join(","));
    if (now.join("|") === then.join("|")) return null;
    const taken = sortedNames(
      new Set(placed.flat().filter((ref) => !outcome.placed.some(({ refs }) => refs.includes(ref)))),
    );
    // Later edits, and the chat itself, name the parts as they were staged.
    return `. If reapplied, the new parts would be numbered ${now.join(", ") || "differently"} instead of ${then.join(", ")}. Give what is ${firstFew(taken, 3, ", ")} by now another number in KiCad to keep them, or have them redone on the current design.`;
  }

  async #input() {
    const { hub, root, design } = this;
    return { root, design, kicad: await needKicad(hub), index: await libraryIndex(hub), openInKicad: [] };
  }

  #drc(kicad: Kicad): Promise<CheckReport> {
    return boardDrc(this.root, this.design, kicad);
  }

  async #newFaults(edits: readonly DraftEdit[]): Promise<string | null> {
    if (!this.#start) return null;
    const { kicad, report: before } = this.#start;
    const after = await this.#drc(kicad);
    const problems = [...drcProblems(before), ...after.problems];
    this.unjudged = problems.length > 0;
    if (this.unjudged) return `, and DRC did not run on them made again (${problemTexts(problems)}).`;
    this.checked = { counts: boardCounts(before.findings, after.findings), steps: this.#steps };
    const { faults, full } = await unreviewedFaults(this.hub, this.projectId, [before, after], this.staged);
    this.fullLists = full;
    if (faults.length === 0) return null;
    if (edits.every((edit) => edit.kind === "pcb" && edit.ops.every((op) => isKind(op, "project")))) {
      this.byRules = faults;
      return null;
    }
    return `, and made again they add ${faultsText(faults)}`;
  }
}

/** The edit with its new parts called as they were when it was staged, whatever numbers are free now. */
function withRefs(ops: readonly SheetOp[], placed: readonly (readonly string[])[]): SheetOp[] {
  let next = 0;
  return ops.map((op) => {
    const ref = op.op === "place" ? placed[next++]?.[0] : undefined;
    return ref !== undefined ? ({ ...op, ref } as SheetOp) : op;
  });
}

/** A pipeline's failure is one more reason why an edit can't be made again. */
const answered = <Result>(edit: Promise<Result>): Promise<Result | Refused> =>
  edit.catch((error) => ({ ok: false, error: messageOf(error) }));

const reason = ({ error, failed = [] }: Refused): string =>
  `${error.replace(/^Not done: /, "")}${bracketed(failed.join("; "))}`;

/** The first of a board step's reasons, without what helps: who approves can't draw the tracks another way. */
function firstReason(refused: Refused): string {
  const [first, ...others] = refused.reasons ?? [];
  const { text, found = [] } = first ?? { text: reason(refused) };
  const what = found.length > 0 ? `${text.replace(/[.:]$/, "")}: ${firstFew(found, 3, "; ")}` : text;
  return `${what}${others.length > 0 ? ` (and ${others.length} more)` : ""}`;
}
