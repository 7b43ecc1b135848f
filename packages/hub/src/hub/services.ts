// What the hub works out with the help of its services and of its caches of KiCad's exports.

import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { DISTRIBUTORS } from "@gavrovesk/protocol/fabs";
import { netAliases } from "@gavrovesk/protocol/kicad/nets";
import type { Design, Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { entryOf } from "@gavrovesk/protocol/state";
import type { HubStatus } from "@gavrovesk/protocol/wire/chats";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import { DesignPlots } from "../design/plot.js";
import { noteNumbers } from "../fab/numbers.js";
import type { Fab } from "../fab/registry.js";
import { statOrNull } from "../files.js";
import { isCommitId, settingsChain } from "../history.js";
import type { Hub } from "../hub.js";
import { GlbCache, type GlbVariant } from "../kicad/glb.js";
import { NetlistCache } from "../kicad/netlist.js";
import { partsBeside } from "../kicad/offboard.js";
import { type Kicad, noKicad } from "../kicad/register.js";
import { type SentNets, sentNets } from "../kicad/renamed.js";
import { inScratchFolder } from "../kicad/scratch.js";
import type { BoardPlan } from "../layout/boardplan.js";
import type { LayoutRecord } from "../layout/model.js";
import type { LibraryIndex } from "../library/index.js";
import { logFailure, projectName, push, requireProject } from "./core.js";
import { nameThen } from "./namethen.js";

export function netlists(hub: Hub): NetlistCache {
  const { dataDir } = hub.opts;
  const note = (root: string, netlist: Netlist) => {
    const project = Object.values(hub.state.projects).find((one) => one.root === root);
    if (dataDir && project) noteNumbers(dataDir, project.id, "schematic", netlist.parts);
  };
  return (hub.netlistCache ??= new NetlistCache(() => needKicad(hub), note));
}

/**
 * Which value each part number is for is noted as a netlist is read. Settles once that is done, so that what changes a
 * value then leaves its number known as the old one's.
 */
export const numbersNoted = async (hub: Hub, root: string, { sch }: Design): Promise<void> => {
  // A schematic that KiCad can't read is the change's own to tell of.
  if (sch !== null)
    await netlists(hub)
      .get(root, sch)
      .catch(() => {});
};
export const glb = (hub: Hub): GlbCache => (hub.glbCache ??= new GlbCache(hub.glbDir, () => needKicad(hub)));
export const plots = (hub: Hub): DesignPlots =>
  (hub.designPlots ??= new DesignPlots(join(dirname(hub.glbDir), "plots")));

export const glbDir = (hub: Hub): string => hub.opts.cacheDir ?? join(tmpdir(), "gavrovesk-cache", "glb");

/** The KiCad in use, or the sentence that there is none. */
export async function needKicad(hub: Hub): Promise<Kicad> {
  const kicad = await hub.kicad();
  if (!kicad) throw noKicad();
  return kicad;
}

// What the hub itself asks of the services

/** The layout plan as it stands. */
export async function layoutRecord(hub: Hub, projectId: string): Promise<LayoutRecord> {
  return (await (await hub.layout()).peek(projectId)).layout;
}

/** The same with all that copper is drawn and judged by. */
export async function planForBoard(hub: Hub, projectId: string): Promise<BoardPlan> {
  const brief = hub.brief().then((service) => service.peek(projectId));
  const [{ boardPlan }, layout, known] = await Promise.all([
    import("../layout/boardplan.js"),
    layoutRecord(hub, projectId),
    // One that can't be read tells nothing.
    brief.catch(() => null),
  ]);
  return boardPlan(layout, known?.brief ?? null);
}

/** The fab whose rules the project's board follows, where that can be told. */
export const fabOf = (hub: Hub, projectId: string): Promise<Fab | undefined> =>
  hub
    .fab()
    .then((fab) => fab.fab(projectId))
    .catch(() => undefined);

/** The nets on which RF setups have an antenna. */
export const antennaNets = (hub: Hub, projectId: string): Promise<string[]> =>
  hub
    .sim()
    .then(async (sim) => (await sim.read(projectId)).doc.rf)
    .then((setups) => setups.flatMap(({ kind, net }) => (kind === "antenna" && net ? net : [])))
    .catch(() => []);

/**
 * Whether a part can be bought: `has` tells of "MPN" and of distributors whether it has their number. Null
 * where there is nothing to buy.
 */
export type IsSourced = (ref: string, has: (number: string) => boolean) => boolean | null;

/** As the project's fab buys; by MPN where that can't be told. */
export async function sourcing(hub: Hub, projectId: string): Promise<IsSourced> {
  const found = await hub
    .fab()
    .then((fab) => fab.sourcing(projectId))
    .catch(() => null);
  const any = ["MPN", ...DISTRIBUTORS.map(({ id }) => id)];
  return (ref, has) => {
    const number = found ? found.numberFor(ref) : "MPN";
    const isSourced = number === null ? any.some(has) : has(number);
    // What has a number is bought, though the board may have no solder paste for it.
    return isSourced || (found?.isBought(ref) === false ? null : false);
  };
}

/** The library index; null in a hub that keeps none or can't open it: edits and checks can do without. */
export async function libraryIndex(hub: Hub): Promise<LibraryIndex | null> {
  const { library } = hub.services;
  const service = hub.opts.dataDir ? await library.get().catch(logFailure("Opening the library index")) : library.made;
  return service?.index ?? null;
}

/** Has every document service look at its files, or only at that of the given path. */
export function documentsChanged(hub: Hub, projectId: string, path?: string): void {
  const project = { id: projectId, name: projectName(hub, projectId) };
  for (const service of Object.values(hub.services)) service.documentChanged(project, path);
}

// 3D models

/** In bytes: of boards beyond, KiCad takes minutes and gigabytes for a model that nobody may ever look at. */
const LARGE = 32 * 1_048_576;

/** Makes the board's 3D models a while after the last call, so that a burst of saves makes them once. */
export function prebuild3d(hub: Hub, projectId: string, delayMs = 2500): void {
  if (!hub.opts.kicads || hub.opts.prebuild3d === false) return;
  clearTimeout(hub.prebuilds.get(projectId));
  const build = async () => {
    hub.prebuilds.delete(projectId);
    const found = entryOf(hub.state.projects, projectId) && (await hub.designOrNull(projectId));
    if (!found?.design.pcb || !(await hub.kicad())) return;
    const board = join(found.root, found.design.pcb);
    if (!hub.closed && ((await statOrNull(board))?.size ?? 0) <= LARGE) await hub.glb().ahead(board);
  };
  const failed = logFailure(`Building ${projectName(hub, projectId)}'s 3D model`);
  hub.prebuilds.set(
    projectId,
    hub.outside(() => setTimeout(() => build().catch(failed), delayMs)),
  );
}

/** The model of the project's board, as it is now or as a version recorded it. */
export async function boardGlb(
  hub: Hub,
  projectId: string,
  commit?: string | null,
  variant: GlbVariant = "full",
): Promise<string> {
  const { root, design } = await hub.design(projectId);
  if (!design.pcb) throw new Error("This design has no board.");
  if (!commit) return hub.glb().get(join(root, design.pcb), variant);
  if (!isCommitId(commit)) throw new Error("Invalid version ID.");
  const pcb = await nameThen(hub, projectId, commit, design.pcb);
  return inScratchFolder(await needKicad(hub), "gavrovesk-step-", async (folder) => {
    const version = await hub.history(projectId).materialize(commit, folder);
    return hub.glb().get(join(version, pcb), variant);
  });
}

export async function panelGlb(
  hub: Hub,
  projectId: string,
  buildId: string,
  variant: GlbVariant = "full",
): Promise<string> {
  requireProject(hub, projectId);
  return hub.glb().get(await (await hub.panels()).board3d(projectId, buildId), variant);
}

// What the netlist names

/** The design's netlist, empty without a schematic. */
export async function designNetlist(hub: Hub, projectId: string): Promise<Netlist> {
  const { root, design } = await hub.design(projectId);
  return design.sch === null ? { parts: [], nets: [] } : hub.netlists().get(root, design.sch);
}

/**
 * The netlist's nets, for threads that read the board as drawn; null where KiCad tells none.
 * @param root another copy of the design's folder, such as a draft's
 */
export async function netsForThreads(hub: Hub, projectId: string, root?: string): Promise<SentNets | null> {
  const found = (await hub.kicad()) ? await hub.designOrNull(projectId) : null;
  const sch = found?.design.sch;
  if (!sch) return null;
  const netlist = await hub
    .netlists()
    .get(root ?? found.root, sch)
    .catch(() => null);
  return netlist && sentNets(netlist);
}

/**
 * The design's parts; null without a KiCad tool, a design or a schematic.
 * @param named references that somebody looks for: where the netlist lacks one, its part may be kept off the board
 */
export async function designParts(
  hub: Hub,
  projectId: string,
  named: readonly string[] = [],
): Promise<NetlistPart[] | null> {
  const found = (await hub.kicad()) ? await hub.designOrNull(projectId) : null;
  const sch = found?.design.sch;
  if (!sch) return null;
  const { parts } = await hub.netlists().get(found.root, sch);
  const known = new Set(parts.map(({ ref }) => ref));
  if (named.every((ref) => known.has(ref))) return parts;
  return [...parts, ...(await partsBeside(found.root, sch, known))];
}

/** Every part reference, and every way in which a net may be written; null without a KiCad tool or a schematic. */
export async function designNames(hub: Hub, projectId: string): Promise<Set<string> | null> {
  if (!(await hub.kicad())) return null;
  const { root, design } = await hub.design(projectId);
  if (!design.sch) return null;
  const { parts, nets } = await hub.netlists().get(root, design.sch);
  return new Set([...parts.map(({ ref }) => ref), ...netAliases(nets).keys()]);
}

// Analyses, panels, settings

export function tellRun(hub: Hub, projectId: string, runId: string, progress: RunProgress | null): void {
  if (progress) hub.runs.set(runId, progress);
  else hub.runs.delete(runId);
  push(hub, { kind: "run", projectId, runId, progress });
}

/** Records the project's fab and panel settings as a version of their own. Never fails. */
export async function recordSettings(hub: Hub, projectId: string, message: string): Promise<void> {
  const files = ["fab.json", "panel.json"].map((name) => ({ name, path: `.gavrovesk/${name}` }));
  try {
    await hub.history(projectId).recordFiles(settingsChain(projectId), files, message);
  } catch (error) {
    logFailure(`Recording ${projectName(hub, projectId)}'s fab and panel settings`)(error);
  }
}

export function status(hub: Hub): HubStatus {
  const { threads } = hub.state;
  const running = Object.values(threads)
    .filter(({ runningTurn }) => runningTurn !== null)
    .map(({ id, projectId, title }) => ({ threadId: id, projectId, title }));
  const ended = hub.opts.store.latest("TurnEnded", 10).flatMap(({ threadId, status, seq }) => {
    const thread = entryOf(threads, threadId);
    return thread ? [{ threadId, projectId: thread.projectId, title: thread.title, status, seq }] : [];
  });
  const solved = Array.from(hub.runs.values(), ({ setupId }) => `Solving ${setupId || "an RF check"}`);
  const { em, system } = hub.services;
  const installs = system.made?.isBusy ? "Setting up this computer" : em.made?.isInstalling ? "Installing EMerge" : [];
  const tasks = unique([...Array.from(hub.tasks.values(), ({ what }) => what), ...solved].concat(installs));
  return { running, tasks, ended };
}
