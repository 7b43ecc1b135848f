// Projects: folders that the person opened. Each is watched, and what changes in it goes to those who need to know.

import { existsSync, statSync } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { CheckRun, CheckRuns, Design } from "@gavrovesk/protocol/kicad/reports";
import { entryOf, type ProjectState } from "@gavrovesk/protocol/state";
import { inside, recoverWrites } from "../design/write.js";
import { inheritNumbers } from "../fab/numbers.js";
import { formerFolder, isReachable, namesIn, readFile as read } from "../files.js";
import { GitError } from "../history/git.js";
import { formerPlace, isPrivate, listHistory } from "../history/repository.js";
import { DesignHistory, isCommitId } from "../history.js";
import type { Hub } from "../hub.js";
import { chooseProject, discoverDesigns, keepFirst, showChoice } from "../kicad/designs.js";
import { canonical, fromHome, relativeIn, samePath } from "../paths.js";
import { type FileChange, ProjectWatcher } from "../watch.js";
import { within } from "../within.js";
import { guardHistories, logFailure, placeOf, projectName, push, requireProject, shortId } from "./core.js";
import { dropUntold } from "./drafts/folder.js";
import { closeEmpty, settleApproval } from "./drafts/interrupted.js";
import { leftInDesign } from "./drafts/left.js";
import { followBoard } from "./edits/follow.js";
import { settleEdit } from "./edits/interrupted.js";
import { followCutOff } from "./edits/mended.js";
import { reloadMissed } from "./held/editor.js";
import { isOfLibrary } from "./held/files.js";
import { nameThen } from "./namethen.js";
import { tellFound } from "./outside.js";
import { settleChange } from "./parts/interrupted.js";
import { followNames, forgetNames, isLeftBehind, noteNames, readNetsAhead } from "./renumbered.js";
import { followApart } from "./restore/apart.js";
import { settleRestore } from "./restore/interrupted.js";
import { documentsChanged, prebuild3d } from "./services.js";
import { recordBetweenCalls, recordFailed } from "./steps.js";
import { dismiss } from "./turns.js";
import { chatsOf } from "./writers.js";

/** Opens a folder as a project, which may be named by its project file. One that is open already keeps its id. */
export async function addProject(hub: Hub, named: string): Promise<string> {
  // Typed as the page shows it.
  const path = resolve(fromHome(named));
  const found = statSync(path, { throwIfNoEntry: false });
  const isProject = found?.isFile() && path.endsWith(".kicad_pro");
  if (!isProject && !found?.isDirectory()) throw new Error(`Not a folder: ${path}`);
  const root = canonical(isProject ? dirname(path) : path);
  const openThere = () => Object.values(hub.state.projects).find((project) => samePath(project.root, root));
  const before = openThere();
  if (before) await leaveToOther(hub, before.id, true);
  if (isProject) await chooseProject(root, basename(path), openThere() !== undefined);
  const [design] = await discoverDesigns(root);
  const former = openThere() ? null : await formerProject(hub, root, design);
  // Looked for after the wait, so that a folder added twice at once is one project.
  const open = openThere();
  if (open) return open.id;
  if (former?.hasMoved && entryOf(hub.state.projects, former.id)) {
    moveProject(hub, former.id, { ...placeOf(root), ...(former.from && { from: former.from }) });
    return former.id;
  }
  if (hub.opts.dataDir && samePath(join(root, ".gavrovesk"), hub.opts.dataDir))
    throw new Error(`${path} can’t be a project: Vesk keeps its own files there. Open a folder inside it.`);
  const projectId = shortId();
  const name = design ? basename(design.pro, ".kicad_pro") : basename(root);
  if (former && hub.opts.dataDir) inheritNumbers(hub.opts.dataDir, former.id, projectId);
  hub.commit({ type: "ProjectAdded", projectId, name, ...placeOf(root) });
  guardHistories(hub);
  if (hub.opts.watch !== false) watch(hub, projectId);
  return projectId;
}

interface Former {
  id: string;
  /** Its chats and its history go on in the new folder. Otherwise that is a copy, or the project was taken out. */
  hasMoved: boolean;
  /** Where the person's repository had it. */
  from?: string | undefined;
}

/** By folder: two at once would get in each other's way in its history. */
const lookedFor = new Map<string, Promise<Former | null>>();

function formerProject(hub: Hub, root: string, design: Design | undefined): Promise<Former | null> {
  const known = lookedFor.get(root);
  if (known) return known;
  // Without git, nothing tells.
  const found = findFormer(hub, root, design).catch(() => null);
  lookedFor.set(root, found);
  return found.finally(() => lookedFor.delete(root));
}

/** The project whose versions came along with this folder. */
async function findFormer(hub: Hub, root: string, design: Design | undefined): Promise<Former | null> {
  const history = new DesignHistory(root);
  const isFrom = async (id: string) => {
    const repo = await history.existing();
    const version = repo && (await history.head({ kind: "projects", id }));
    if (!version) return false;
    // The person's own repository has those of all projects in it.
    return isPrivate(repo) || Boolean(design && (await history.read(version, design.pro).catch(() => null)));
  };
  const { folder } = placeOf(root);
  // A copy has the versions of what it was copied from as well, and is the later project.
  for (const project of Object.values(hub.state.projects).reverse()) {
    const { id, root: former } = project;
    if (await isReachable(former)) continue;
    if (folder !== undefined && folder === project.folder) {
      const from = formerPlace(root, former);
      const moved = new DesignHistory(root, [...(from ? [from] : []), ...(project.formerly ?? [])]);
      if ((await lastFiles(moved, project))?.size) return { id, hasMoved: true, from };
    }
    if (await mayComeBack(former)) continue;
    if (await isFrom(id)) return { id, hasMoved: true };
  }
  for (const id of await history.chainIds("projects")) if (await isFrom(id)) return { id, hasMoved: false };
  return null;
}

/** The design's files in a project's last version, as far as this history has it. */
async function lastFiles(history: DesignHistory, { id, version }: ProjectState) {
  const last = version ?? (await history.head({ kind: "projects", id }));
  return last ? history.tree(last).catch(() => null) : null;
}

/** Where the systems show other disks, each as long as it is connected. */
const DISKS = /^\/(?:Volumes|mnt|(?:run\/)?media(?:\/[^/]+)?)$/;

/** Whether a missing folder may be on a disk that isn't connected: that has left an empty folder, or none. */
async function mayComeBack(folder: string): Promise<boolean> {
  let above = dirname(folder);
  while (above !== dirname(above) && !(await isReachable(above))) above = dirname(above);
  return DISKS.test(above) || (await namesIn(above).catch(() => [])).length === 0;
}

/**
 * Tells whether another folder lies at a project's path now, as its own was deleted or moved away. Once that has a
 * design, or is `opened` as a project, this one lets go of the path: it stays as a project whose folder is gone, and
 * goes on when that is opened where it is now.
 */
function leaveToOther(hub: Hub, projectId: string, opened = false): Promise<boolean> {
  const left = (leaving.get(projectId) ?? Promise.resolve(false)).then(() => lookAgain(hub, projectId, opened));
  leaving.set(
    projectId,
    left.catch(() => false),
  );
  return left;
}

/** By project, for the same reason as what is looked for by folder. */
const leaving = new Map<string, Promise<boolean>>();

async function lookAgain(hub: Hub, projectId: string, opened: boolean): Promise<boolean> {
  const project = entryOf(hub.state.projects, projectId);
  if (!project?.folder || project.tree === null || !(await isReachable(project.root))) return false;
  const { root, folder } = project;
  const now = placeOf(root);
  if (now.folder === undefined || now.folder === folder) return false;
  const designs = await discoverDesigns(root);
  // Without git, nothing tells.
  const isOther = await hasOther(root, project, designs).catch(() => null);
  if (isOther === null || hub.closed || !entryOf(hub.state.projects, projectId)) return false;
  // Back from a backup, or with a branch.
  if (!isOther) hub.commit({ type: "ProjectMoved", projectId, ...now });
  else if (opened || designs.length > 0) {
    const former = formerName(hub, root);
    const from = formerPlace(former, root);
    moveProject(hub, projectId, { root: former, folder, ...(from && { from }) });
  }
  return isOther;
}

/** Whether the folder at a project's path, which is not the one that it had, has nothing of the project. */
async function hasOther(root: string, project: ProjectState, designs: readonly Design[]): Promise<boolean> {
  const history = new DesignHistory(root, project.formerly);
  const repo = await history.existing();
  if (repo && isPrivate(repo)) return !(await history.chainIds("projects")).includes(project.id);
  if (!repo && designs.length === 0) return true;
  // The person's own repository has the versions of what lay there before, too; cloned anew, or unpacked from a backup
  // that left out hidden files, there are none.
  const files = repo && (await lastFiles(history, project));
  const isItsOwn = (pro: string) => (files?.size ? files.has(pro) : pro === `${project.name}.kicad_pro`);
  return designs.length > 0 && !designs.some(({ pro }) => isItsOwn(pro));
}

/** What a folder is called whose path another one has. */
function formerName(hub: Hub, root: string): string {
  const taken = (name: string) =>
    existsSync(name) || Object.values(hub.state.projects).some((project) => samePath(project.root, name));
  let at = 1;
  while (taken(formerFolder(root, at))) at++;
  return formerFolder(root, at);
}

function moveProject(hub: Hub, projectId: string, place: { root: string; folder?: string; from?: string }): void {
  listHistory(requireProject(hub, projectId).root, true);
  hub.watchers.get(projectId)?.stop();
  hub.watchers.delete(projectId);
  hub.histories.delete(projectId);
  hub.commit({ type: "ProjectMoved", projectId, ...place });
  guardHistories(hub);
  // Their programs work in the folder that is gone.
  for (const thread of Object.values(hub.state.threads)) if (thread.projectId === projectId) dismiss(hub, thread.id);
  if (hub.opts.watch !== false) watch(hub, projectId);
}

/** Takes a project out of the hub. Its files and its chats stay; their agent programs end. */
export function removeProject(hub: Hub, projectId: string): void {
  const { root } = requireProject(hub, projectId);
  hub.commit({ type: "ProjectRemoved", projectId });
  listHistory(root, true);
  hub.watchers.get(projectId)?.stop();
  hub.watchers.delete(projectId);
  void forgetNames(hub, projectId).catch(logFailure("Forgetting whose names the documents had"));
  void hub.lastFound.forget(projectId).catch(logFailure("Forgetting what was last found of a design"));
  for (const thread of Object.values(hub.state.threads)) if (thread.projectId === projectId) dismiss(hub, thread.id);
}

/**
 * Watches a project's folder, and puts right there what a killed hub left half done: pages may have read that by now.
 */
export function watch(hub: Hub, projectId: string): void {
  const project = entryOf(hub.state.projects, projectId);
  if (!project || hub.watchers.has(projectId)) return;
  const { root, name } = project;
  const watcher = new ProjectWatcher(root, (change) => changed(hub, projectId, root, change));
  hub.watchers.set(projectId, watcher);
  const isWatched = () => hub.watchers.get(projectId) === watcher;
  const tidy = async () => {
    // The watcher's first look holds up the whole hub while a disk doesn't answer.
    await stat(root).catch(() => {});
    if (isWatched()) await watcher.start();
    await tidyUp(hub, projectId, root);
  };
  const begin = () => {
    if (!isWatched()) return;
    documentsChanged(hub, projectId);
    prebuild3d(hub, projectId, 8000);
    // The design may have been changed while no hub ran.
    if (project.tree !== null) void observeLeft(hub, projectId);
  };
  hub.outside(() => {
    hub
      .exclusive(projectId, tidy, "the tidying up after an interrupted write")
      .catch(logFailure(`Tidying up ${name} after an interrupted write`))
      .then(begin);
    // At once, before anything changes the design.
    if (project.tree === null)
      hub
        .exclusive(projectId, () => recordOpened(hub, projectId), "a version of the design as found")
        .catch(logFailure(`Recording ${name} as opened`));
  });
}

/** Puts right what a killed hub left half done: first each file, then the restore, edit or approval that wrote it. */
async function tidyUp(hub: Hub, projectId: string, root: string): Promise<void> {
  // On a full disk it fails once the files are back at their names.
  await recoverWrites(root).catch(logFailure("Clearing away after an interrupted write"));
  await settleRestore(hub, projectId).catch(logFailure("Settling an interrupted restore"));
  await settleChange(hub, projectId).catch(logFailure("Settling an interrupted change of the person's"));
  for (const { id, title, draft } of chatsOf(hub, projectId)) {
    await settleEdit(hub, id).catch(logFailure(`Settling an interrupted edit of “${title}”`));
    if (!draft) continue;
    await settleApproval(hub, id).catch(logFailure(`Settling an interrupted approval of “${title}”`));
    await dropUntold(hub, id).catch(logFailure(`Taking back an interrupted change of “${title}”`));
  }
  for (const { id, title, draft } of chatsOf(hub, projectId)) {
    if (!draft) continue;
    await leftInDesign(hub, id).catch(logFailure(`Taking out a part of the changes of “${title}”`));
    // The turn that took them back may have had no end of its own.
    await closeEmpty(hub, id).catch(logFailure(`Ending the staged changes of “${title}”`));
  }
  await reloadMissed(hub, projectId).catch(logFailure("Having KiCad reload a board after an interrupted change"));
}

function changed(hub: Hub, projectId: string, root: string, { path, version }: FileChange): void {
  push(hub, { kind: "file", projectId, path, version });
  if (path.endsWith(".kicad_pcb")) {
    hub.glbCache?.stopAhead(join(root, path));
    if (version) prebuild3d(hub, projectId);
    hub.kicadLink.invalidate(join(root, path));
    hub.boardTouched.add(projectId);
  }
  if (isOfLibrary(path)) hub.services.library.made?.outdate();
  documentsChanged(hub, projectId, path);
  if (path.startsWith(".gavrovesk/")) {
    if (version) void showChoice(root).catch(logFailure("Showing git which design comes first"));
    if (!isLeftBehind(hub, projectId)) return;
  }
  if (version) observe(hub, projectId);
  else void observeLeft(hub, projectId); // its disk may be gone
}

/** KiCad has checked a folder's files; a draft's are not the project's. */
export function checked(hub: Hub, root: string, design: Design, check: keyof CheckRuns, run: CheckRun): void {
  for (const project of Object.values(hub.state.projects)) {
    if (project.root !== root) continue;
    hub.lastFound.keep(project.id, design, check, run);
    push(hub, { kind: "checked", projectId: project.id });
  }
}

/** Records the design as found on disk, once it has been left alone for a while. */
export function observe(hub: Hub, projectId: string, delayMs = 1500): void {
  clearTimeout(hub.observing.get(projectId));
  const look = async () => {
    if (!hub.holders.has(projectId)) await readNetsAhead(hub, projectId);
    if (hub.observing.get(projectId) !== timer) return; // asked for anew meanwhile
    hub.observing.delete(projectId);
    if (hub.closed || !entryOf(hub.state.projects, projectId)) return;
    // Queued behind an edit, it would stand between that and the agent's next one.
    if (hub.holders.has(projectId)) return observe(hub, projectId);
    const own = hub
      .exclusive(projectId, () => recordFound(hub, projectId), "a version of the design as found")
      .catch((error) => logFailure(`Recording ${projectName(hub, projectId)} as found on disk`)(error))
      .finally(() => hub.looks.get(projectId) === own && hub.looks.delete(projectId));
    hub.looks.set(projectId, own);
  };
  const timer = hub.outside(() => setTimeout(look, delayMs));
  hub.observing.set(projectId, timer);
}

/** An edit may hold the project for minutes. */
const SETTLED_MS = 10_000;

/**
 * Waits until the project's documents name parts and nets as the schematic does that was saved a moment ago. For a run
 * whose verdict is kept: it would measure another net. Not for a caller that holds the project's section.
 */
export async function settled(hub: Hub, projectId: string): Promise<void> {
  if (hub.observing.has(projectId)) observe(hub, projectId, 0);
  const until = hub.opts.store.now() + SETTLED_MS;
  while (hub.observing.has(projectId) && hub.opts.store.now() < until) await sleep(20);
  await within(hub.looks.get(projectId) ?? Promise.resolve(), until - hub.opts.store.now());
}

/** Observes a folder that has a history. One whose disk isn't mounted is empty, and has to stay so. */
async function observeLeft(hub: Hub, projectId: string): Promise<void> {
  if (!(await isReachable(requireProject(hub, projectId).root))) return;
  const recorded = await hub
    .history(projectId)
    .existing()
    .catch(() => null); // without git nothing is recorded
  if (recorded && !hub.closed) observe(hub, projectId);
}

/** Those whose projects KiCad has had open. */
const opened = new WeakSet<ProjectWatcher>();

/**
 * Records a design that KiCad has open, if that failed when its project was opened, as without git. Asked every few
 * seconds, it does so once, as it may fail again.
 */
export function beforeFirstSave(hub: Hub, projectId: string): void {
  const watcher = hub.watchers.get(projectId);
  if (!watcher || opened.has(watcher)) return;
  opened.add(watcher);
  if (entryOf(hub.state.projects, projectId)?.tree === null) observe(hub, projectId, 0);
}

const AGAIN_MS = 10_000;

/**
 * Tries again to record a version where the last one failed. Nobody hears that a folder can be written again, or a full
 * disk has room: the project would count as one without Undo until its design changes.
 */
export function retryFailed(hub: Hub, projectId: string, delayMs = AGAIN_MS): void {
  if (requireProject(hub, projectId).historyError && !hub.observing.has(projectId)) observe(hub, projectId, delayMs);
}

/** How many files KiCad had open when that was last asked. */
const openBefore = new WeakMap<ProjectWatcher, number>();

/**
 * Looks again at what is told of files that KiCad may save, once it has closed one: nobody hears
 * of that when it saves nothing.
 */
export function followClosed(hub: Hub, projectId: string, open: readonly string[]): void {
  const watcher = hub.watchers.get(projectId);
  if (!watcher) return;
  const before = openBefore.get(watcher) ?? 0;
  openBefore.set(watcher, open.length);
  if (open.length >= before) return;
  const { cutOff = [], overKicad = [] } = requireProject(hub, projectId);
  if (cutOff.length > 0 || overKicad.some((change) => change.open.length > 0)) observe(hub, projectId, 0);
}

/**
 * Compares boards and schematics again that are told to differ: without KiCad, nobody could tell whether they still do.
 */
export function compareAgain(hub: Hub): void {
  for (const { id, apart = [] } of Object.values(hub.state.projects)) if (apart.length > 0) observe(hub, id);
}

/**
 * Records a design as the person opened it: else its first change could be neither told nor undone. A folder without
 * one waits for a change, as it may be any.
 */
async function recordOpened(hub: Hub, projectId: string): Promise<void> {
  if (hub.closed || !entryOf(hub.state.projects, projectId)) return;
  if (await hub.designOrNull(projectId)) await recordFound(hub, projectId);
}

async function recordFound(hub: Hub, projectId: string): Promise<void> {
  if (await leaveToOther(hub, projectId)) return;
  const { root, name, version } = requireProject(hub, projectId);
  const nameBefore = async (pro: string) => (version ? nameThen(hub, projectId, version, pro) : pro);
  await keepFirst(root, name, nameBefore).catch(logFailure(`Keeping which design of ${name} comes first`));
  // The log may have had no room for it.
  await settleRestore(hub, projectId).catch(logFailure("Telling an earlier restore"));
  await settleChange(hub, projectId).catch(logFailure("Telling an earlier change"));
  await noteNames(hub, projectId).catch(logFailure("Noting whose names the documents have"));
  await tellFound(hub, projectId);
  await followNames(hub, projectId);
  await followCutOff(hub, projectId).catch(logFailure("Looking for what a change that was cut off has left"));
  await followApart(hub, projectId).catch(logFailure("Comparing board and schematic again"));
  await recordBetweenCalls(hub, projectId);
  await recordFailed(hub, projectId);
  if (hub.boardTouched.delete(projectId))
    await followBoard(hub, projectId).catch(
      logFailure(`Following ${projectName(hub, projectId)}'s board in its routing steps`),
    );
}

/**
 * A project file's bytes, from disk or as a version recorded it, under whichever name. `confined` is for another
 * device, which must not read this computer's other files through a link in the project.
 */
export async function readFile(
  hub: Hub,
  projectId: string,
  relPath: string,
  commit?: string | null,
  { confined = false } = {},
): Promise<Buffer> {
  const { root } = requireProject(hub, projectId);
  const file = inside(root, relPath);
  if (!commit) {
    const real = confined ? await realpath(file) : file;
    if (confined && relativeIn(canonical(root), real) === null)
      throw new Error(`Not a file in the project: ${relPath}`);
    return read(real);
  }
  if (!isCommitId(commit)) throw new Error("Invalid version ID.");
  const history = hub.history(projectId);
  const name = relative(root, file).split(sep).join("/");
  return history.read(commit, name).catch(async (error) => {
    const then = error instanceof GitError ? name : await nameThen(hub, projectId, commit, name);
    if (then === name) throw error;
    return history.read(commit, then);
  });
}
