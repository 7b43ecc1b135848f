// The services of a project, each made at its first use and kept. What is not built yet has no maker here: asked for by a
// client or an agent it refuses with a sentence, while the hub's own questions get the answer of an empty one.

import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { TurnStatus } from "@gavrovesk/protocol/events";
import { netAliases } from "@gavrovesk/protocol/kicad/nets";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { entryOf } from "@gavrovesk/protocol/state";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import { DesignPlots } from "../design/plot.js";
import { isCommitId, settingsChain } from "../history.js";
import type { Hub } from "../hub.js";
import { NO_KICAD_CLI } from "../kicad/cli.js";
import { GlbCache, type GlbVariant } from "../kicad/glb.js";
import { NetlistCache } from "../kicad/netlist.js";
import { emptyLayout, type LayoutRecord } from "../layout/model.js";
import { Walk } from "../layout/walk.js";
import { logFailure, notBuilt, projectName, push, requireProject } from "./core.js";
import type {
  BriefService,
  EmService,
  Fab,
  FabOutputs,
  ImpedanceService,
  KikitState,
  LayoutService,
  LibraryIndex,
  LibraryService,
  PanelService,
  PartInspector,
  SimService,
  SystemService,
  ThermalService,
} from "./interfaces.js";

interface Services {
  brief: BriefService;
  layout: LayoutService;
  sim: SimService;
  thermal: ThermalService;
  em: EmService;
  walk: Walk;
  library: LibraryService;
  system: SystemService;
  panels: PanelService;
  fab: FabOutputs;
  impedance: ImpedanceService;
  inspector: PartInspector;
}

const NAMES: Readonly<Record<keyof Services, string>> = {
  brief: "The Brief",
  layout: "The layout plan",
  sim: "Simulation",
  thermal: "Thermal analysis",
  em: "EM analysis",
  walk: "Reading the layout's facts",
  library: "The parts library",
  system: "The machine's setup",
  panels: "Building panels",
  fab: "Writing order files",
  impedance: "The impedance calculator",
  inspector: "The part inspector",
};

/** How each service is made, with what it needs of the hub. */
const makers: { readonly [Name in keyof Services]?: (hub: Hub) => Services[Name] } = {
  walk: (hub) =>
    new Walk({
      design: (projectId) => hub.design(projectId),
      cli: () => hub.kicadCli,
      netlist: (root, sch) => hub.netlists().get(root, sch),
      configHome: join(hub.opts.dataDir ?? hub.privateDir, "kicad-config"),
    }),
};

export const has = (name: keyof Services): boolean => makers[name] !== undefined;

function make<Name extends keyof Services>(hub: Hub, name: Name): Services[Name] {
  const maker = makers[name];
  if (!maker) throw notBuilt(NAMES[name]);
  // Outside the tool call that may have asked first: the service's timers and workers would keep its chat's rights.
  return hub.outside(() => maker(hub));
}

export const brief = (hub: Hub): BriefService => (hub.briefService ??= make(hub, "brief"));
export const layout = (hub: Hub): LayoutService => (hub.layoutService ??= make(hub, "layout"));
export const sim = (hub: Hub): SimService => (hub.simService ??= make(hub, "sim"));
export const thermal = (hub: Hub): ThermalService => (hub.thermalService ??= make(hub, "thermal"));
export const em = (hub: Hub): EmService => (hub.emService ??= make(hub, "em"));
export const walk = (hub: Hub): Walk => (hub.walkFacts ??= make(hub, "walk"));
export const library = (hub: Hub): LibraryService => (hub.libraryService ??= make(hub, "library"));
export const system = (hub: Hub): SystemService => (hub.systemService ??= make(hub, "system"));
export const panels = (hub: Hub): PanelService => (hub.panelService ??= make(hub, "panels"));
export const fab = (hub: Hub): FabOutputs => (hub.fabOutputs ??= make(hub, "fab"));
export const impedance = (hub: Hub): ImpedanceService => (hub.impedanceService ??= make(hub, "impedance"));
export const inspector = (hub: Hub): PartInspector => (hub.partInspector ??= make(hub, "inspector"));

export const netlists = (hub: Hub): NetlistCache => (hub.netlistCache ??= new NetlistCache(needKicad(hub)));
export const glb = (hub: Hub): GlbCache => (hub.glbCache ??= new GlbCache(hub.glbDir, needKicad(hub)));
export const plots = (hub: Hub): DesignPlots =>
  (hub.designPlots ??= new DesignPlots(join(dirname(hub.glbDir), "plots")));

export const glbDir = (hub: Hub): string => hub.opts.cacheDir ?? join(tmpdir(), "gavrovesk-cache", "glb");

/** KiCad's command-line tool, or the sentence that it is missing. */
export function needKicad(hub: Hub): string {
  if (!hub.kicadCli) throw new Error(NO_KICAD_CLI);
  return hub.kicadCli;
}

// What the hub itself asks of the services

/** The layout plan as it stands. */
export const layoutRecord = async (hub: Hub, projectId: string): Promise<LayoutRecord> =>
  has("layout") ? (await layout(hub).peek(projectId)).layout : emptyLayout();

/** What others changed in the Brief since then. */
export const briefNews = (hub: Hub, projectId: string, threadId: string, since: number): string[] =>
  has("brief") ? brief(hub).news(projectId, threadId, since) : [];

/** The fab whose rules the project's board follows, where that can be told. */
export const fabOf = async (hub: Hub, projectId: string): Promise<Fab | undefined> =>
  has("panels")
    ? panels(hub)
        .fab(projectId)
        .catch(() => undefined)
    : undefined;

/** The library index; null in a hub that keeps none. */
export const libraryIndex = (hub: Hub): LibraryIndex | null =>
  has("library") && (hub.opts.dataDir || hub.libraryService) ? library(hub).index : null;

/** Has every document service look at its files, or only at that of the given path. */
export function documentsChanged(hub: Hub, projectId: string, path?: string): void {
  const name = projectName(hub, projectId);
  const documents = [
    { name: "brief", what: "Brief", read: () => brief(hub).observed(projectId) },
    { name: "layout", what: "layout", read: () => layout(hub).observed(projectId) },
    { name: "sim", what: "simulation benches", read: () => sim(hub).store.observed(projectId) },
  ] as const;
  for (const document of documents) {
    const files = [`.gavrovesk/${document.name}.json`, `.gavrovesk/${document.name}.md`];
    if (has(document.name) && (path === undefined || files.includes(path)))
      document.read().catch(logFailure(`Reading ${name}'s ${document.what}`));
  }
}

// 3D models

/** Makes the board's 3D models a while after the last call, so that a burst of saves makes them once. */
export function prebuild3d(hub: Hub, projectId: string, delayMs = 2500): void {
  if (!hub.kicadCli || hub.opts.prebuild3d === false) return;
  clearTimeout(hub.prebuilds.get(projectId));
  const build = async () => {
    hub.prebuilds.delete(projectId);
    const found = await hub.design(projectId).catch(() => null);
    if (!found?.design.pcb) return;
    const board = join(found.root, found.design.pcb);
    await hub.glb().get(board, "shell");
    await hub.glb().get(board, "full");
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
  const version = await hub.history(projectId).checkout(commit);
  try {
    return await hub.glb().get(join(version.root, design.pcb), variant);
  } finally {
    await rm(version.dir, { recursive: true, force: true });
  }
}

export async function panelGlb(
  hub: Hub,
  projectId: string,
  buildId: string,
  variant: GlbVariant = "full",
): Promise<string> {
  requireProject(hub, projectId);
  return hub.glb().get(await hub.panels().board3d(projectId, buildId), variant);
}

// What the netlist names

/** The design's parts; null without a KiCad tool, a design or a schematic. */
export async function designParts(hub: Hub, projectId: string): Promise<NetlistPart[] | null> {
  const found = hub.kicadCli ? await hub.design(projectId).catch(() => null) : null;
  if (!found?.design.sch) return null;
  return (await hub.netlists().get(found.root, found.design.sch)).parts;
}

/** Every part reference, and every way in which a net may be written; null without a KiCad tool or a schematic. */
export async function designNames(hub: Hub, projectId: string): Promise<Set<string> | null> {
  if (!hub.kicadCli) return null;
  const { root, design } = await hub.design(projectId);
  if (!design.sch) return null;
  const { parts, nets } = await hub.netlists().get(root, design.sch);
  return new Set([...parts.map(({ ref }) => ref), ...netAliases(nets).keys()]);
}

// Analyses, panels, settings

export const tellRun = (hub: Hub, projectId: string, runId: string, progress: RunProgress | null): void =>
  push(hub, { kind: "run", projectId, runId, progress });

/** A chat's EM check has ended. */
export async function emRan(
  _hub: Hub,
  _projectId: string,
  _threadId: string,
  _request: unknown,
  _result: unknown,
): Promise<void> {
  throw notBuilt(NAMES.em);
}

/** The impedance of the board's controlled lines as routed, or only of those with the given nets. */
export async function impedanceBoard(_hub: Hub, _projectId: string, _nets?: readonly string[]): Promise<object> {
  throw notBuilt(NAMES.impedance);
}

/** Installs KiKit for the KiCad of the project's board where it is missing. */
export async function installKikit(hub: Hub, projectId: string): Promise<KikitState["status"]> {
  const before = await hub.panels().kikit(projectId);
  if (before.status.state === "ready") return before.status;
  if (!before.kicad) throw new Error(before.status.error ?? "No KiCad found.");
  const row = `kikit:${before.kicad.major}`;
  await hub.system().act(row, "install");
  const { status } = await hub.panels().kikit(projectId);
  if (status.state !== "ready") throw new Error(hub.system().failure(row) ?? "Canceled");
  return status;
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

export interface HubStatus {
  running: { threadId: string; projectId: string; title: string }[];
  /** The last turns that ended, oldest first. */
  ended: { threadId: string; projectId: string; title: string; status: TurnStatus; seq: number }[];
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
  return { running, ended };
}

/** What the Project dialog shows. */
export async function projectInfo(hub: Hub, projectId: string): Promise<object> {
  requireProject(hub, projectId);
  throw notBuilt("The project's information");
}
