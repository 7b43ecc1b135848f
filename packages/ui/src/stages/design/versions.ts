// Which versions the design stage can show and compare with, and which one a comparison starts from.

import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import type { ProjectState, ThreadState } from "@gavrovesk/protocol/state";
import { replacedRefs } from "@gavrovesk/protocol/swap";
import type { DraftPreview } from "@gavrovesk/protocol/wire/chats";
import type { DesignVersion, Meanwhile } from "../../history/entries.js";
import { dateTimeText } from "../../lib/text.js";
import { onClock } from "../../lib/time.js";
import type { DesignViewState } from "../../lib/view-state.js";

/** How many of each kind of the workbench's own versions are offered. */
const RECENT = 10;

/** @param preview the chat's staged changes on the design as it is now, where that is known */
export function compareVersions(
  project: ProjectState,
  thread: ThreadState | null,
  preview: DraftPreview | null = null,
): DesignVersion[] {
  const { checkpoints, restores, swaps = [], applies = [] } = project;
  const saved = new Set(checkpoints.map(({ commit }) => commit));
  const before = (kind: string, what: string, { before: commit, at }: { before?: string | null; at: number }) =>
    commit && !saved.has(commit) ? [{ id: `${kind}-${at}`, name: `Before ${what}`, commit, at, auto: true }] : [];
  const trees = new Set<string | null>();
  const restored = restores.toReversed().filter(({ before, beforeTree, files }) => {
    const tree = beforeTree ?? before;
    return before && files.length > 0 && !saved.has(before) && !trees.has(tree) && trees.add(tree);
  });
  const own = [
    ...restored
      .slice(0, RECENT)
      .flatMap((restore) => before("before", restore.undo ? "Undo" : restore.undid ? "Redo" : "restore", restore)),
    ...swaps.slice(-RECENT).flatMap((swap) => before("swap", `replacing ${replacedRefs(swap)}`, swap)),
    ...(thread?.items ?? []).flatMap((item) =>
      item.kind === "swap" ? before("swap", `replacing ${replacedRefs(item.swap)}`, item) : [],
    ),
    ...applies.slice(-RECENT).flatMap((apply) => before("apply", apply.label, apply)),
  ].sort((a, b) => a.at - b.at);
  return [
    ...checkpoints.map(({ id, name, commit, at }) => ({ id, name, commit, at })),
    ...own.map((version) => ({ ...version, name: `${version.name} · ${timeAmong(own, version)}` })),
    ...(thread ? stagedVersions(thread, preview) : []),
  ];
}

type Timed = Pick<DesignVersion, "name" | "at">;

/** With its seconds where another of the name has the same minute. */
function timeAmong(versions: readonly Timed[], version: Timed): string {
  const timeOf = ({ at }: Timed, seconds?: boolean) => dateTimeText(onClock(at), seconds);
  const text = timeOf(version);
  const alike = versions.filter((other) => other.name === version.name && timeOf(other) === text);
  return alike.length > 1 ? timeOf(version, true) : text;
}

function stagedVersions({ id, draft }: ThreadState, preview: DraftPreview | null): DesignVersion[] {
  if (!draft) return [];
  const { at, targets } = draft;
  const { base, head } = preview ?? draft;
  const start = base === draft.base ? "Staged start" : "Your files";
  const shown = { auto: true, restorable: false, ...(targets && { targets }) };
  const staged = { id: `draft-${id}`, name: "Staged changes", commit: head, at, ...shown };
  return base ? [{ id: `draftbase-${id}`, name: start, commit: base, at, auto: true }, staged] : [staged];
}

export const versionLabel = ({ name, auto }: DesignVersion): string => (auto ? name : `“${name}”`);

export interface CompareBase {
  value: DesignViewState["base"];
  label: string;
  commit: string;
}

type Steps = Pick<ProjectState, "previous"> & Partial<Pick<ProjectState, "tree" | "outside" | "restores">>;

/**
 * The version that the last change of the shown one started from, whoever made it; without `shown`, the last change
 * that the files have of this `kind`: a reply may have edited the schematic and then the board.
 */
export function previousStep(
  project: Steps,
  threads: readonly ThreadState[],
  kind: TextKind,
  shown?: DesignVersion,
): string | null {
  if (!shown) return lastChange(project, threads, kind) ?? project.previous ?? null;
  // A reply may have many steps. An approval has one, and its chat's version before may be much older.
  if (shown.before && shown.id.startsWith("approved-")) return shown.before;
  const step = threads.flatMap(({ steps }) => steps).find(({ commit }) => commit === shown.commit);
  return step?.parent ?? shown.before ?? null;
}

/** Follows the design's versions back from what it is now, as far as all changes are known. */
function lastChange(
  { tree = null, outside = [], restores = [] }: Steps,
  threads: readonly ThreadState[],
  kind: TextKind,
): string | null {
  const changes = [
    ...threads.flatMap(({ steps }) =>
      steps.map(({ commit, parent, tree, files }) => ({
        ...{ before: parent, beforeTree: null, after: commit, tree },
        paths: files.map(({ path }) => path),
      })),
    ),
    ...outside.map(({ before, after, tree, files }) => ({ before, beforeTree: null, after, tree, paths: files })),
    ...restores.map(({ before, beforeTree, after, afterTree, files }) => ({
      ...{ before, beforeTree, after, tree: afterTree },
      paths: files.map(({ path }) => path),
    })),
  ];
  const trees = new Map(changes.map(({ after, tree }) => [after, tree]));
  // By the version and by its tree: an Undo brings back the tree of an earlier version.
  const madeBy = new Map(
    changes.flatMap((change) =>
      change.paths.length > 0 ? [change.tree, change.after].flatMap((id) => (id ? [[id, change] as const] : [])) : [],
    ),
  );
  const seen = new Set<object>();
  for (let change = madeBy.get(tree ?? ""); change && !seen.has(change); ) {
    seen.add(change);
    const { before, beforeTree, paths } = change;
    if (paths.some((path) => path.endsWith(`.kicad_${kind}`))) return before;
    change = madeBy.get(before ?? "") ?? madeBy.get(beforeTree ?? trees.get(before) ?? "");
  }
  return null;
}

/**
 * What "Compare with" offers; nothing where no comparison is possible.
 * @param previous see `previousStep`
 * @param made whose beginning was chosen, if any
 */
export function compareBases(
  versions: readonly DesignVersion[],
  thread: ThreadState | null,
  previous: string | null,
  made?: DesignVersion,
): CompareBase[] {
  const first = thread?.steps[0];
  const ofChat: CompareBase[] = [
    ...(first ? [{ value: "start", label: "Chat start", commit: first.commit } as const] : []),
    ...(previous ? [{ value: "previous", label: "Previous step", commit: previous } as const] : []),
  ];
  const named = versions.map(
    (version): CompareBase => ({ value: `cp:${version.id}`, label: versionLabel(version), commit: version.commit }),
  );
  const before: CompareBase[] = made?.before
    ? [{ value: `before:${made.id}`, label: `Before “${made.name}”`, commit: made.before }]
    : [];
  return [...before, ...ofChat, ...named];
}

/**
 * Shows a row of the history, or the files again. A comparison tells what the row changed, unless the person chose
 * another base from the list; what an earlier comparison was opened with is no such choice.
 */
export function rowView(
  { base, linked }: Pick<DesignViewState, "base"> & Partial<DesignViewState>,
  row: DesignVersion | null,
): Partial<DesignViewState> {
  const checkpoint = row?.id ?? null;
  const isChosen = !linked && base !== "start" && !base.startsWith("before:");
  return isChosen ? { checkpoint } : { checkpoint, base: startOf(row) };
}

/** Of the design's `sheets`, one that a row of the history changed, where it didn't change the one that shows. */
export const sheetOfRow = (row: DesignVersion | null, shown: string, sheets: readonly string[]): string | undefined =>
  row?.files?.includes(shown) ? undefined : sheets.find((sheet) => row?.files?.includes(sheet));

function startOf(shown: DesignVersion | null): DesignViewState["base"] {
  if (shown?.id.startsWith("draft-")) return `cp:${shown.id.replace("draft-", "draftbase-")}`;
  return shown?.before ? `before:${shown.id}` : "start";
}

/**
 * The base that the person chose while it exists, else the chat's start, else the newest version to go back to, else
 * the first: the list shows that one.
 */
export function baseInEffect(
  chosen: DesignViewState["base"],
  bases: readonly CompareBase[],
  versions: readonly DesignVersion[],
): CompareBase | undefined {
  const find = (value: string) => bases.find((base) => base.value === value);
  const newest = versions
    .filter(({ id, restorable }) => restorable !== false && !id.startsWith("draftbase-"))
    .sort((a, b) => a.at - b.at)
    .at(-1);
  return find(chosen) ?? find("start") ?? find(`cp:${newest?.id}`) ?? bases[0];
}

/**
 * Those of others' changes that may have changed a file, each once. It may have had another name then, by which the hub
 * finds it; what changed in the design's `other` files is nothing to it.
 */
export function changesTo(file: string, meanwhile?: Meanwhile, other: readonly string[] = []): Meanwhile["changes"] {
  const kindOf = (path: string) => path.slice(path.lastIndexOf("."));
  const changes = (meanwhile?.changes ?? []).filter(
    ({ path }) => path === file || (kindOf(path) === kindOf(file) && !other.includes(path)),
  );
  return changes.filter(({ to }, i) => changes.findIndex((change) => change.to === to) === i);
}
