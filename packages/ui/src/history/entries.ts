// The rows of the History panel: everything that changed a project, worked out from the folded state alone.

import {
  approvalsOf,
  filesOfTurn,
  isTakenBack,
  leftApart,
  type Made,
  type Origins,
  originsOf,
  overKicad,
  type Redo,
  stepsOfTurn,
  turnPlace,
  type Undone,
  undoneBy,
} from "@gavrovesk/protocol/documents";
import type { FileChange } from "@gavrovesk/protocol/events";
import { unique } from "@gavrovesk/protocol/lists";
import { activityWords } from "@gavrovesk/protocol/progress";
import {
  type ById,
  type DocCard,
  type DocLogEntry,
  entryOf,
  ownFiles,
  type ProjectApply,
  type ProjectState,
  type ProjectSwap,
  type RestoreRecord,
  type SimCard,
  type Step,
  type ThreadItemOf,
  type ThreadState,
  type TurnRecord,
} from "@gavrovesk/protocol/state";
import { replacedRefs } from "@gavrovesk/protocol/swap";
import { clipLine, clipMiddle, firstFew, joined, lastPart, plural } from "@gavrovesk/protocol/text";
import { briefChipLabel } from "../lib/design-index.js";
import {
  apartLines,
  apartText,
  authorText,
  chatLabel,
  chatsText,
  followedText,
  type HistoryGroup,
  itemsText,
  keptFiles,
  leftText,
  lostNow,
  restoreToast,
  resumedTurns,
  revisionLabel,
  revisionSourceText,
  shortDate,
  stagedFiles,
  turnRequests,
  wayBack,
} from "../lib/history.js";
import { capitalize } from "../lib/text.js";
import { toolTitle } from "../lib/tool-words.js";
import { approvedTurns, redoneWords, redoVerb } from "../lib/turns.js";

/** A state of the design that the design stage can show. */
export interface DesignVersion {
  id: string;
  name: string;
  commit: string;
  /** The design's git tree in it, where known. */
  tree?: string | null | undefined;
  at: number;
  /** The version that a reply or a step of it started from. */
  before?: string;
  /** What changed since `before`. */
  files?: readonly string[];
  /** What others did to the design's files meanwhile. */
  meanwhile?: Meanwhile;
  /** The workbench made it, not the person. */
  auto?: boolean;
  restorable?: boolean;
  /** What staged changes do to the impedance targets, which no version holds. */
  targets?: readonly string[];
}

export interface Meanwhile {
  /** Who did it, in words. */
  title: string;
  /** Of the design after it: what is compared later holds more of theirs. */
  tree: string;
  /** In order: a file in the version before a change of theirs, and after. */
  changes: readonly { path: string; from: string | null; to: string }[];
}

export type HistoryAction = DocumentAction | { on: "setups"; label: "Restore"; id: string } | DesignAction;

/** The whole Brief or layout plan goes back to a revision. */
export interface DocumentAction {
  on: "brief" | "layout";
  label: "Restore";
  commit: string;
}

/** A Restore takes back all that came later, so it asks first. */
export type AskedAction = DocumentAction | DesignAction;

export interface DesignAction {
  on: "design";
  label: "Undo" | "Redo" | "Redo all" | "Restore";
  commit: string;
  after: string | null;
  threadId: string | null;
  undo: boolean;
  tip?: string;
}

/** The whole design goes back to a version. */
export const restoreTo = (commit: string): DesignAction => ({
  on: "design",
  label: "Restore",
  commit,
  after: null,
  threadId: null,
  undo: false,
  tip: "Replace your files with this version",
});

/** Whether the files are just so: nothing is to be restored. */
export const isAsNow = (project: ProjectState, { commit, tree }: Pick<DesignVersion, "commit" | "tree">): boolean =>
  commit === project.version || (project.tree !== null && tree === project.tree);

export interface StepEntry {
  id: string;
  /** Among the steps that the row counts; 0 for what others did while the chat worked. */
  number: number;
  title: string;
  tip: string;
  version: DesignVersion;
}

export interface HistoryEntry {
  id: string;
  at: number;
  group: HistoryGroup;
  title: string;
  /** Who or what made it; may be empty. */
  source: string;
  /** The title tells only that something was done, and the source what: on so many lines at most. */
  told?: number;
  tip: string;
  version?: DesignVersion;
  act?: HistoryAction;
  /** The change is undone in part. */
  partly?: true | undefined;
  /** What takes back the rest of it, unless its button does. */
  rest?: (Redo & { threadId: string | null }) | undefined;
  /** Of a reply that has more than one. */
  steps?: StepEntry[];
  /** The id of a saved version. */
  checkpoint?: string;
  brief?: DocLogEntry;
  /** Of a reply in which others alone changed the design: when it began, and its steps. */
  found?: { since: number; steps: readonly Step[] };
}

const TITLE_LENGTH = 80;
const NAME_LENGTH = 40;
const FILE_LENGTH = 27;

/** The newest first. */
export function projectHistoryEntries(project: ProjectState, threads: ById<ThreadState>): HistoryEntry[] {
  const chats = Object.values(threads).filter((thread) => thread.projectId === project.id);
  const ofChats = chats.flatMap((chat) => chatHistoryEntries(project, chat));
  const outside = outsideEntries(project, chats);
  return [
    // Above the row of the version that they name.
    ...savedEntries(project, versionsOf([...ofChats, ...outside])),
    ...foundOnce(ofChats, project, threads),
    ...cutOffEntries(project),
    ...undoEntries(project, threads),
    ...outside,
    ...goneEntries(project),
    ...briefEntries(project.brief, threads),
    ...layoutEntries(project.layout, threads),
    ...removedSetups(project.sim, threads),
  ].sort((a, b) => b.at - a.at);
}

/**
 * Each chat at work records what others do, and has a row of it when it did nothing itself. What another chat did has a
 * row of its own, and so has what the person saved; an older hub did not tell that apart, and then one is enough.
 */
function foundOnce(
  entries: readonly HistoryEntry[],
  { outside = [] }: ProjectState,
  threads: ById<ThreadState>,
): HistoryEntry[] {
  const told = new Set(outside.map(({ tree }) => tree));
  return entries.filter(({ found }) => {
    if (!found) return true;
    const { since, steps } = found;
    const untold = steps.filter(({ tree, at = 0, others = [] }, i) => {
      // A step may hold a chat's edit beside what the person saved just then.
      const isSaved = (path: string) =>
        outside.some(
          (save) => save.files.includes(path) && save.at > (steps[i - 1]?.at ?? since) && save.at < at + LATE_MS,
        );
      const isTold = ({ by, path }: (typeof others)[number]) => (by === null ? isSaved(path) : entryOf(threads, by));
      return !told.has(tree) && !others.every(isTold);
    });
    for (const { tree } of untold) told.add(tree);
    return untold.length > 0;
  });
}

/** So long after a chat has recorded what the person saved, it may get its own row. */
const LATE_MS = 10_000;

/** The versions of the chats' replies, of their steps, of approvals and of what was changed outside. */
export const historyVersions = (project: ProjectState, chats: readonly ThreadState[]): DesignVersion[] =>
  versionsOf([...chats.flatMap((chat) => chatHistoryEntries(project, chat)), ...outsideEntries(project, chats)]);

const versionsOf = (entries: readonly HistoryEntry[]): DesignVersion[] =>
  entries
    .flatMap((entry) => [entry, ...(entry.steps ?? [])])
    .flatMap(({ version }) => (version ? { ...version, auto: true } : []));

/** Also of a reply that is not at its end: its steps are in the files. */
function chatHistoryEntries(project: ProjectState, chat: ThreadState): HistoryEntry[] {
  const { runningTurn: running } = chat;
  const requests = turnRequests(chat);
  const resumed = resumedTurns(chat);
  const steps = new Map(chat.steps.map((step) => [step.commit, step]));
  const calls = new Map(chat.items.filter((item) => item.kind === "tool").map((call) => [call.id, call]));
  const entryFor = (end: TurnEnd) =>
    replyEntry(project, chat, end, {
      request: requests.get(end.turnId),
      resumed: resumed.has(end.turnId),
      steps,
      calls,
    }) ?? [];
  const entries = chat.items.flatMap((item) => {
    if (item.kind === "draft") return approvalEntry(project, chat, item, requests) ?? [];
    return item.kind === "turn-end" ? entryFor(item) : [];
  });
  return running === null ? entries : entries.concat(entryFor({ turnId: running, at: chat.updatedAt }));
}

type TurnEnd = Pick<ThreadItemOf<"turn-end">, "turnId" | "at">;

/** By turn. */
type Requests = ReadonlyMap<string, string>;

interface Reply {
  request: string | undefined;
  /** It goes on with the request of an earlier reply, which has a row of the same title. */
  resumed: boolean;
  /** All of the chat's, by commit and by id. */
  steps: ReadonlyMap<string, Step>;
  calls: ReadonlyMap<string, ThreadItemOf<"tool">>;
}

/** The id of the version that a reply, or one of its steps, left. */
export const replyVersion = (chatId: string, turnId: string): string => `turn-${chatId}-${turnId}`;
export const stepVersion = (commit: string): string => `step-${commit}`;
/** Of the version that an approval left. */
export const approvedVersion = (chatId: string, at: number): string => `approved-${chatId}-${at}`;

const CHANGED_OUTSIDE = "Changed outside Gavro Vesk";

/** What others did while an agent was at work. */
function byOthers(steps: readonly Step[]): string {
  const by = steps.flatMap(({ others = [] }) => others.map(({ by }) => by));
  const chats = by.some((chat) => chat !== null) && "by another chat";
  if (by.includes(null)) return joined([CHANGED_OUTSIDE, chats], " and ");
  return joined(["Changed meanwhile", chats], " ");
}

/** Of a chat's steps, if the chat did anything in them itself. */
function meanwhileOf(steps: readonly Step[]): { meanwhile?: Meanwhile } {
  const changes = steps.flatMap(({ parent: from, commit: to, others = [] }) =>
    others.filter(({ too }) => !too).map(({ path }) => ({ path, from, to })),
  );
  if (changes.length === 0 || ownFiles(steps).length === 0) return {};
  return { meanwhile: { title: byOthers(steps), tree: steps.at(-1)!.tree, changes } };
}

const before = (what: "change" | "reply"): string => `Replace your files with the version before this ${what}`;

const pathsOf = (files: readonly FileChange[]): string[] => [...new Set(files.map(({ path }) => path))];

/** When the person last wrote to a chat before a time. */
const askedBefore = ({ items }: ThreadState, time = 0): number =>
  items.findLast((item) => item.kind === "message" && item.role === "user" && item.at <= time)?.at ?? 0;

function replyEntry(project: ProjectState, chat: ThreadState, end: TurnEnd, reply: Reply): HistoryEntry | null {
  const { turnId } = end;
  const turn = entryOf(chat.turns, turnId);
  const last = turn?.steps.at(-1);
  if (!turn?.base || !last) return null;
  const steps = turn.steps.flatMap((commit) => reply.steps.get(commit) ?? []);
  const own = filesOfTurn(chat, turnId);
  // A reply may go on for long after its last change, and one that was cut off ends with the next start. What others
  // did stands where it began: a restore of the version before it takes back all rows above.
  const recordedAt = steps.at(own.length > 0 ? -1 : 0)?.at ?? end.at;
  // Its last version may only have what the person saved since.
  const at = (own.length > 0 && steps.findLast((step) => ownFiles([step]).length > 0)?.at) || recordedAt;
  const paths = own.length > 0 ? own : pathsOf(steps.flatMap(({ files }) => files));
  if (paths.length === 0) return null;
  // What others did meanwhile can't be told from the chat's own work, or there is nothing but that.
  const whole =
    own.length === 0 || steps.some(({ others }) => others?.some(({ path, unsure }) => unsure && own.includes(path)));
  const counted = own.length > 0 ? steps.filter((step) => ownFiles([step]).length > 0) : steps;
  const id = replyVersion(chat.id, turnId);
  const asked = reply.request ? clipLine(reply.request, TITLE_LENGTH) : plural(paths.length, "file");
  const title = own.length > 0 ? asked : byOthers(steps);
  const place = turnPlace(project, chat, turnId, end.at);
  const undone = place?.place === "undone" ? place : null;
  const atWork = chat.runningTurn === turnId;
  const restore: HistoryAction = {
    on: "design",
    label: "Restore",
    commit: turn.base,
    after: null,
    threadId: own.length > 0 ? chat.id : null,
    undo: false,
    tip: before(own.length > 0 ? "reply" : "change"),
  };
  const change = { commit: turn.base, after: last };
  const back = whole && !undone?.redo ? { act: restore } : takeBack(project, chat.id, change, undone);
  return {
    id,
    at,
    group: "design",
    title,
    source:
      own.length > 0
        ? joined([chatLabel(chat), reply.resumed && "resumed", atWork && "at work"], " · ")
        : "While an agent worked",
    tip: paths.join("\n"),
    ...(own.length === 0 && { found: { since: askedBefore(chat, steps[0]?.at), steps } }),
    version: {
      id,
      name: clipLine(title, NAME_LENGTH),
      commit: last,
      tree: reply.steps.get(last)?.tree,
      before: turn.base,
      files: paths,
      at: recordedAt,
      ...meanwhileOf(steps),
    },
    steps:
      turn.steps.length > 1
        ? steps.map((step, i) => {
            const uncalled = atWork || i < steps.length - 1 ? changedText(step) : "End of reply";
            return stepEntry(
              step,
              counted.indexOf(step) + 1,
              reply,
              steps[i - 1]?.commit ?? turn.base!,
              recordedAt,
              uncalled,
            );
          })
        : undefined,
    ...(!atWork && back),
  };
}

/** Of a step that no call is known to have made: not every agent announces its calls. */
const changedText = (step: Step): string =>
  `Changed ${firstFew(
    ownFiles([step]).map((path) => clipMiddle(lastPart(path), FILE_LENGTH)),
    2,
    ", ",
  )}`;

/** @param uncalled what the agent's own work is called that no call is known to have made */
function stepEntry(
  step: Step,
  number: number,
  { calls }: Reply,
  before: string,
  at: number,
  uncalled: string,
): StepEntry {
  const { commit, toolId, files } = step;
  const isOwn = ownFiles([step]).length > 0;
  // Others may have saved while a call ran that changed nothing itself.
  const call = isOwn ? calls.get(toolId ?? "") : undefined;
  const id = stepVersion(commit);
  // A reply may have many steps by one tool: what it was called for tells them apart.
  const what = call ? activityWords(call.name, call.input) : isOwn ? uncalled : byOthers([step]);
  return {
    id,
    number,
    title: number > 0 ? `${number} · ${what}` : what,
    tip: [...(call ? [toolTitle(call.name, call.input)] : []), ...pathsOf(files)].join("\n"),
    version: {
      id,
      name: clipLine(number > 0 ? `Step ${number} · ${what}` : what, NAME_LENGTH),
      commit,
      before,
      files: pathsOf(files),
      at,
      ...meanwhileOf([step]),
    },
  };
}

function approvalEntry(
  project: ProjectState,
  chat: ThreadState,
  closed: ThreadItemOf<"draft">,
  requests: Requests,
): HistoryEntry | null {
  const { outcome, before, step, held, files, at } = closed;
  if (outcome !== "approved" || !before) return null;
  const id = approvedVersion(chat.id, at);
  const undone = step ? undoneBy(project, before, step, at) : null;
  const lost = lostNow(project, closed, undone);
  const title = `${held ? "Applied" : "Approved"} · ${keptFiles(stagedFiles(closed), lost)}`;
  // A chat may have many of these, and is called by its first request.
  const answered = requestsFor(chat, closed, requests);
  const asked = answered.join(" · ");
  return {
    id,
    at,
    group: "design",
    title,
    source: joined([asked, chatLabel(chat)], " · "),
    told: answered.length > 1 ? 3 : 2,
    tip: [...requestsFor(chat, closed, requests, TITLE_LENGTH), ...pathsOf(files), ...lostLine(lost)].join("\n"),
    version: step
      ? { id, name: `${asked || chatLabel(chat)} · ${title}`, commit: step, before, files: pathsOf(files), at }
      : undefined,
    ...(files.length > 0 &&
      takeBack(project, chat.id, { commit: before, after: step }, undone, "the approved changes")),
  };
}

const lostLine = (lost: readonly string[] = []) =>
  lost.length > 0 ? [`Taken back by KiCad’s save: ${lost.join(", ")}`] : [];

/** Nothing brings back a change that was taken out when the result was not recorded. */
function takeBack(
  project: ProjectState,
  threadId: string | null,
  change: Redo,
  undone: Undone | null,
  what?: string,
): Pick<HistoryEntry, "act" | "partly" | "rest"> {
  const { redoes, way, rest } = wayBack(project, change, undone);
  const tip = redoes ? `Reapply ${redoneWords(way, what)}` : `Revert ${redoneWords(null, what)}`;
  const label = redoes ? redoVerb(way) : "Undo";
  return {
    act: way ? { on: "design", label, commit: way.commit, after: way.after, threadId, undo: !redoes, tip } : undefined,
    partly: undone?.part,
    rest: rest ? { ...rest, threadId } : undefined,
  };
}

/** What the person saved in KiCad, or git checked out. */
const outsideEntries = (project: ProjectState, chats: readonly ThreadState[]): HistoryEntry[] =>
  (project.outside ?? []).map(({ before, after, tree, files, at, maybe, tookBack = [], tookAll = [] }) => {
    const id = `outside-${at}`;
    const undone = undoneBy(project, before, after, at);
    const [one, ...more] = chats.filter((chat) => maybe?.includes(chat.id));
    const by = one && `Maybe by ${more.length > 0 ? chatsText([one, ...more]) : chatLabel(one)}`;
    const restore = project.restores.find(({ after }) => after && tookBack.includes(after));
    const [theirs, ...others] = chats.filter(
      (chat) =>
        chat.steps.some(({ commit }) => tookBack.includes(commit)) ||
        approvalsOf([chat]).some(({ step }) => step && tookBack.includes(step)),
    );
    const back = [
      restore &&
        `Took back ${tookAll.includes(restore.after!) ? "" : "some of "}your ${restore.undo ? "Undo" : restore.undid ? "Redo" : "restore"}`,
      theirs &&
        (others.length > 0
          ? `Took back changes by ${chatsText([theirs, ...others])}`
          : `Took back a change by ${chatLabel(theirs)}`),
    ];
    return {
      id,
      at,
      group: "design",
      title: CHANGED_OUTSIDE,
      source: joined([by, plural(files.length, "file"), ...back], " · "),
      told: 2,
      tip: files.join("\n"),
      version: { id, name: CHANGED_OUTSIDE, commit: after, tree, before, files, at },
      ...takeBack(project, null, { commit: before, after }, undone, "these changes"),
    };
  });

/** Where the list of them ends, so that nobody takes it for whole. */
const goneEntries = ({ outsideGone: at }: ProjectState): HistoryEntry[] =>
  at === undefined
    ? []
    : [
        {
          id: "outside-gone",
          at,
          group: "design",
          title: "Earlier changes outside Gavro Vesk",
          source: "No longer listed",
          tip: "Go back further by a reply or a saved version",
        },
      ];

/**
 * Each stands where its version was made, which may be long before it got a name: a restore takes back all above it.
 */
function savedEntries(project: ProjectState, versions: readonly DesignVersion[]): HistoryEntry[] {
  const madeAt = new Map(versions.map(({ commit, at }) => [commit, at]));
  return project.checkpoints.map(({ id, name, commit, at, tree }) => ({
    id: `cp-${id}`,
    at: madeAt.get(commit) ?? at,
    group: "design",
    title: `“${name}”`,
    source: "Saved version",
    tip: `Commit ${commit.slice(0, 7)}`,
    version: { id, name, commit, at },
    checkpoint: id,
    ...(!isAsNow(project, { commit, tree }) && { act: restoreTo(commit) }),
  }));
}

const swapTitle = (swap: ProjectSwap): string => `${replacedRefs(swap)} replaced with ${swap.to}`;
const applyTitle = ({ label }: ProjectApply): string => `${capitalize(label)} applied`;

function madeTitle(change: NonNullable<Made["change"]>): string {
  if ("ref" in change) return swapTitle(change);
  return "label" in change ? applyTitle(change) : outsideTitle(change);
}

/** All saves from outside have one name: what speaks of one of them tells it by its time. */
const outsideTitle = ({ at }: { at: number }): string => `${CHANGED_OUTSIDE}, ${shortDate(at)}`;

/**
 * What a restore was of: a chat's reply, what was applied or replaced outside one, or a version of
 * the whole design; else empty.
 */
function restoredWhat(
  project: ProjectState,
  threads: ById<ThreadState>,
  restore: RestoreRecord,
  origins: Origins = originsOf(project, threads),
  isUndone = restore.undo,
): string {
  const chat = entryOf(threads, restore.threadId ?? "");
  const { earlier, made } = origins.get(restore)!;
  if (earlier && !made) {
    // Both are called restored, but this one brought back what the older version had taken out.
    const isBack = !restore.undo && !earlier.undo;
    const since = isBack && (savedName(project, earlier) || changeFrom(project, threads, earlier));
    if (since) return `All since ${since}`;
    const last = isBack && versionName(project, threads, earlier);
    return last ? `All after ${last}` : restoredWhat(project, threads, earlier, origins, isUndone);
  }
  if (restore.undid === undefined) {
    const saved = savedName(project, restore);
    const later = saved ? "" : changeFrom(project, threads, restore);
    const last = saved || later ? "" : versionName(project, threads, restore);
    const place = later ? `before ${later}` : last && `after ${last}`;
    // "Undone" and then "After …" would tell the opposite.
    const went = isUndone && !restore.undo ? place && `Restore to ${place}` : capitalize(place);
    return joined([saved, went, chat && chatLabel(chat)], " · ");
  }
  if (chat) return joined([made && askedFor(chat, made), chatLabel(chat)], " · ");
  if (made?.change) return madeTitle(made.change);
  return earlier ? restoredWhat(project, threads, earlier, origins, isUndone) : "";
}

const SHORT_LENGTH = 36;

/** The same for a note, which has less room. A save from outside is told from others by its time, at the very end. */
export function restoredInShort(project: ProjectState, threads: ById<ThreadState>, restore: RestoreRecord): string {
  const what = restoredWhat(project, threads, restore);
  return what.includes(CHANGED_OUTSIDE) ? what : clipLine(what, SHORT_LENGTH);
}

function savedName({ checkpoints }: ProjectState, { to, threadId }: RestoreRecord): string {
  const saved = threadId === null && checkpoints.find(({ commit }) => commit === to);
  return saved ? `“${saved.name}”` : "";
}

/** The change that led to the version that a restore went back to, where none went on from just that. */
function versionName(project: ProjectState, threads: ById<ThreadState>, { to }: RestoreRecord): string {
  const saved = project.outside?.find(({ after }) => after === to);
  if (saved) return `“${outsideTitle(saved)}”`;
  const chats = Object.values(threads).filter(({ projectId }) => projectId === project.id);
  const version = historyVersions(project, chats).find(({ commit }) => commit === to);
  return version ? `“${version.name}”` : "";
}

/** What was changed next after the version that a restore went back to: a reply by its request, or what was applied. */
function changeFrom(project: ProjectState, threads: ById<ThreadState>, { to, threadId }: RestoreRecord): string {
  const { id, applies = [], swaps = [], outside = [] } = project;
  const isNext = ([, { base, steps }]: [string, TurnRecord]) => base === to && steps.length > 0;
  /** What others alone changed while an agent worked. */
  let found = "";
  for (const chat of Object.values(threads)) {
    if (chat.projectId !== id || (threadId !== null && chat.id !== threadId)) continue;
    const approved = chat.items.find((item) => item.kind === "draft" && item.before === to);
    const turnId = Object.entries(chat.turns).find(isNext)?.[0] ?? "";
    const steps = stepsOfTurn(chat, turnId);
    const isOwn = approved || ownFiles(steps).length > 0;
    const what = approved ? askedFor(chat, approved) : requestIn(turnRequests(chat), turnId);
    if (isOwn && what) return `“${what}”`;
    if (!isOwn && steps.length > 0) found ||= `“${byOthers(steps)}”`;
  }
  const isIt = ({ before }: NonNullable<Made["change"]>) => before === to;
  const made = swaps.find(isIt) ?? applies.find(isIt);
  if (made) return madeTitle(made);
  const [last, next] = [outside.find(({ after }) => after === to), outside.find(isIt)].map((save) =>
    save ? `“${outsideTitle(save)}”` : "",
  );
  // Two saves of one minute have one name, and it was the first whose version the person chose.
  return found || (next === last ? "" : next!);
}

const askedFor = (chat: ThreadState, made: Pick<Made, "at">): string =>
  requestsFor(chat, made, turnRequests(chat)).join(" · ");

/** The requests that a change answers. What was staged was approved after its reply, or after several. */
function requestsFor(chat: ThreadState, { at: madeAt }: Pick<Made, "at">, requests: Requests, length = NAME_LENGTH) {
  const approval = chat.items.filter((item) => item.kind === "draft").find(({ at }) => at === madeAt);
  const approved = approval ? approvedTurns(chat, approval) : [];
  const last = chat.items.filter((item) => item.kind === "turn-end").findLast(({ at }) => at <= madeAt);
  const turns = approved.length > 0 ? approved : [last?.turnId ?? ""];
  return unique(turns.flatMap((turnId) => requestIn(requests, turnId, length) || []));
}

const requestIn = (requests: Requests, turnId: string, length = NAME_LENGTH): string =>
  clipLine(requests.get(turnId) ?? "", length);

function cutOffEntries({ cutOff = [] }: ProjectState): HistoryEntry[] {
  const tip = before("change");
  const outside = cutOff.filter(({ threadId }) => threadId === undefined);
  return outside.map(({ before: commit, files, at }) => ({
    id: `cut-off-${at}`,
    at,
    group: "design",
    title: "A change was cut off",
    source: `Maybe still in ${files.join(", ")}`,
    tip: `These files may still hold what it did there:\n${files.join("\n")}`,
    act: commit ? { on: "design", label: "Restore", commit, after: null, threadId: null, undo: false, tip } : undefined,
  }));
}

/** What was applied, replaced or restored outside a chat's reply. */
function undoEntries(project: ProjectState, threads: ById<ThreadState>): HistoryEntry[] {
  const { applies = [], swaps = [], restores } = project;
  const origins = originsOf(project, threads);
  type Change = { at: number; before: string | null; after?: string | null; undo?: boolean; threadId?: string | null };
  const entry = (kind: string, title: string, change: Change, source = "", tip = ""): HistoryEntry => {
    const { at, before: commit, after = null, undo: wasUndo = false, threadId = null } = change;
    // What an Undo left was not always recorded, and is then taken back like any other change.
    const undo = !wasUndo || !after;
    return {
      id: `${kind}-${at}`,
      at,
      group: "design",
      title,
      source,
      tip,
      act: commit
        ? { on: "design", label: undo ? "Undo" : "Redo", commit, after: after || null, threadId, undo }
        : undefined,
    };
  };
  /** One that was taken out of the design goes back in as what took it out is undone. */
  const made = (kind: string, title: string, change: Change): HistoryEntry => {
    const { at, before, after } = change;
    const by = authorText({ kind: "person" }, threads);
    if (!before || !after) return entry(kind, title, change, by);
    const undone = undoneBy(project, before, after, at);
    const { redoes, way, rest } = wayBack(project, { commit: before, after }, undone);
    const back = { at, before: way?.commit ?? null, after: way?.after ?? null, undo: true };
    const stands = redoes || !way ? back : change;
    return {
      ...entry(kind, title, stands, by),
      partly: undone?.part,
      rest: rest ? { ...rest, threadId: null } : undefined,
    };
  };
  const restored = (restore: RestoreRecord): HistoryEntry => {
    const isBack = isTakenBack(project, origins, restore);
    const lost = overKicad(project, restore.after)?.lost;
    // One that was taken back itself has no way left: what it had restored offers that.
    const isOver = isBack || lost?.length === restore.files.length;
    const { items = [], followed, kept = [] } = restore;
    const title = restoreToast(restore.undo, restore.files.length, [...items, ...kept], lost);
    const apart = leftApart(project, restore.after);
    const left = joined([itemsText(items), followedText(followed), leftText(kept), apartText(apart, "still ")], " · ");
    const what = joined([restoredWhat(project, threads, restore, origins), left], " · ");
    // Of many parts, the row names a few.
    const stayed = [itemsText(items, Infinity), followedText(followed, Infinity)].filter((text) => text !== "");
    const tip = [...lostLine(lost), ...stayed, ...(kept.length > 1 ? kept : []), ...apartLines(apart)].join("\n");
    const change = isOver ? { ...restore, before: null } : restore;
    return { ...entry("restore", title, change, what, tip), told: left === "" ? 2 : Infinity };
  };
  return [
    ...applies.map((apply) => made("apply", applyTitle(apply), apply)),
    ...swaps.map((swap) => made("swap", swapTitle(swap), swap)),
    ...restores.filter(({ files }) => files.length > 0).map(restored),
  ];
}

function revisionEntry(on: "brief" | "layout", card: DocCard, { rev, at, labels, after }: DocLogEntry) {
  return {
    id: `${on}-${rev}`,
    at,
    group: on,
    tip: [`Rev ${rev}`, ...labels].join("\n"),
    act: after && after !== card.head ? ({ on, label: "Restore", commit: after } as const) : undefined,
  };
}

function briefEntries(card: DocCard | undefined, threads: ById<ThreadState>): HistoryEntry[] {
  return (card?.log ?? []).map((revision) => {
    const { labels, items = [] } = revision;
    const by = revisionSourceText(revision, threads);
    /** "REQ-3 (Runs from USB) added" for "REQ-3 added". */
    const named = (most: number) =>
      labels.map((words, i) => {
        const [id = "", what = ""] = words.split(/ (.*)/);
        return items[i] === undefined ? words : `${briefChipLabel(id, items[i], most)} ${what}`;
      });
    return {
      ...revisionEntry("brief", card!, { ...revision, labels: named(60) }),
      ...(labels.length > 0
        ? { title: revisionLabel({ ...revision, labels: named(labels.length > 1 ? 32 : 60) }), source: `Brief · ${by}` }
        : { title: `Brief rev ${revision.rev}`, source: by }),
      brief: revision,
    };
  });
}

function layoutEntries(card: DocCard | undefined, threads: ById<ThreadState>): HistoryEntry[] {
  // Revisions from the board only note how far the routing steps have come: the last one before them is what stands.
  return (card?.log ?? [])
    .filter(({ source }) => source !== "board")
    .map((revision, i, all) => {
      const { rev, labels, source } = revision;
      const shown = labels.length > 3 ? [...labels.slice(0, 3), `+${labels.length - 3}`] : labels;
      return {
        ...revisionEntry("layout", card!, revision),
        ...(i === all.length - 1 && { act: undefined }),
        title:
          (source === "renumbered" && "Layout follows new names in the design") ||
          (labels.length > 0 ? `Layout: ${shown.join(", ")}` : `Layout rev ${rev}`),
        source: revisionSourceText(revision, threads),
      };
    });
}

/** Of the simulation setups only what would be lost: a removed one, until it is back. */
const removedSetups = (card: SimCard | undefined, threads: ById<ThreadState>): HistoryEntry[] =>
  (card?.removed ?? []).map(({ id, name, at, by }) => ({
    id: `removed-${id}`,
    at,
    group: "setups",
    title: `${id} ${name} removed`,
    source: authorText(by, threads),
    tip: "",
    act: { on: "setups", label: "Restore", id },
  }));
