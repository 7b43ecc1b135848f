// The services of a project that the hub offers to its clients and to agents, as their callers see them. A service that
// is not built yet has only its type here, and its accessor (see services.ts) refuses with a sentence. Whoever builds
// one moves its type to the service's own module and gives services.ts its maker.

import type { Author, DocChange } from "@gavrovesk/protocol/events";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { PhaseId } from "@gavrovesk/protocol/layout";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { KeptResults } from "../design/apply.js";
import type { ChangeContext, Doc, DocItem, DocumentStore } from "../docstore.js";
import type { LayoutRecord } from "../layout/model.js";
import type { InstalledLibraries } from "../library/tables.js";

export type DocEdit =
  | { ok: true; rev: number; ids?: string[]; changes: DocChange[]; warnings: string[]; notes: string[] }
  | { ok: false; errors: string[]; conflicts: { id: string; rev: number }[] };

/** What the Brief and the layout plan offer alike; most of it is their store's. */
export interface DocumentService<D extends Doc>
  extends Pick<DocumentStore<D, DocItem>, "undoTurn" | "head" | "at" | "bytesAt" | "observed" | "close"> {
  edit(projectId: string, ops: readonly unknown[], context: ChangeContext): Promise<DocEdit>;
  restore(projectId: string, commit: string | null): Promise<unknown>;
}

export interface Brief {
  rev: number;
  summary: { title: string };
}

export interface BriefService extends DocumentService<Brief> {
  read(
    projectId: string,
  ): Promise<{ brief: Brief; source: string; missing: boolean; invalid: unknown; status: object }>;
  peek(projectId: string): Promise<{ brief: Brief; source: string; missing: boolean; invalid: unknown }>;
  accept(threadId: string, turnId: string): Promise<unknown>;
  markdown(projectId: string): Promise<string>;
  index(projectId: string): Promise<{ id: string; kind: string; label: string; status: string }[]>;
  importEdited(projectId: string): Promise<{ rev: number }>;
  /** Reads the Brief once when nothing is known of it; never fails. */
  probe(projectId: string): Promise<void>;
  /** What others than this chat changed since then, at most six labels and a count. */
  news(projectId: string, threadId: string, since: number): string[];
  /** What the Brief leaves open before work starts. */
  blockersOf(brief: Brief, status: object): string[];
  /** The text of brief.md. */
  render(brief: Brief): string;
}

export interface LayoutService extends DocumentService<LayoutRecord> {
  read(projectId: string, root?: string): Promise<{ layout: LayoutRecord; invalid: unknown; status: object }>;
  peek(projectId: string): Promise<{ layout: LayoutRecord; source: string; missing: boolean; invalid: unknown }>;
  check(projectId: string, group: PhaseId): Promise<unknown>;
  waive(projectId: string, rule: string, target: string, reason: string): Promise<{ rev: number; id: string }>;
  /** Sets routing steps' states from the board, as one revision. */
  boardSteps(
    projectId: string,
    moves: readonly { id: string; state: "active" | "done" }[],
    context: ChangeContext,
  ): Promise<unknown>;
  /** The text of layout.md. */
  render(layout: LayoutRecord): string;
}

/** The full-text index of symbols, footprints and parts used before. */
export interface LibraryIndex extends InstalledLibraries {
  readonly progress: { state: string };
  /** The copy of a symbol ("Lib:Name") in the schematic of the newest earlier board that has one. */
  usedSymbolFor(libId: string): { libId: string; text: string; folder: string | null } | null;
}

export interface LibraryService {
  readonly index: LibraryIndex;
  refresh(): Promise<void>;
  search(query: string, netlist: Netlist | null, limit: number): Promise<unknown>;
  problems(root: string | null, netlist: Netlist | null): Promise<unknown>;
  health(netlist: Netlist, root: string, distributor?: string | null): Promise<unknown>;
  preview(kind: string, lib: string, name: string): Promise<string | null>;
  usedPreview(symbolHash: string, footprint: string, libId: string | null): Promise<unknown>;
  close(): void;
}

export interface PartInspector {
  inspect(root: string, design: Design, ref: string): Promise<unknown>;
}

export interface Datasheet {
  /** 16 hexadecimal digits. */
  id: string;
  file: string;
  pages: number;
  title: string;
}

export interface DatasheetStore {
  /** Keeps the PDF of a link or a file, each PDF once. */
  add(source: string): Promise<Datasheet>;
  get(id: string): Promise<Datasheet | null>;
  pageImage(id: string, page: number): Promise<string | null>;
}

export interface ImpedanceService {
  calc(input: unknown, from?: object): Promise<unknown>;
  drop(from: object): void;
  close(): void;
}

export interface SimService {
  readonly store: Pick<DocumentStore<Doc, DocItem>, "observed" | "close">;
  read(projectId: string): Promise<{ doc: unknown; invalid: unknown; missing: boolean }>;
  edit(projectId: string, ops: readonly unknown[], context: ChangeContext): Promise<DocEdit>;
  undoTurn(threadId: string, turnId: string, redo: boolean): Promise<unknown>;
  status(): Promise<{ version: string | null }>;
  health(projectId: string): Promise<unknown>;
  start(projectId: string, benchId: string, context: ChangeContext): Promise<unknown>;
  runSetup(projectId: string, setupId: string, context: ChangeContext, analysis?: "tune" | "match"): Promise<unknown>;
  rfLatest(projectId: string, setupId: string): Promise<unknown>;
  /** An antenna setup's kept Tune or Match. */
  rfKept(
    projectId: string,
    setupId: string,
    kind: "tune" | "match",
  ): Promise<{ stale: boolean; result: unknown } | null>;
  cancel(projectId: string, benchId: string): Promise<void>;
  cancelSetup(projectId: string, setupId: string): Promise<void>;
  vectors(run: string, options: { probes?: string[]; points?: number }): Promise<unknown>;
  list(projectId: string): Promise<unknown>;
  plot(projectId: string, setupId: string): Promise<unknown>;
  smith(projectId: string, setupId: string): Promise<unknown>;
  polar(projectId: string, setupId: string): Promise<unknown>;
  overlay(projectId: string, setupId: string, layer: string | null, view: "field" | null): Promise<unknown>;
  running(projectId: string): RunProgress[];
  emModel(projectId: string, setupId: string): Promise<unknown>;
  antennaPlan(projectId: string, setupId: string, options: { quick: boolean; cached: boolean }): Promise<unknown>;
  /** Looks for ngspice again at the next use. */
  resetEngine(): void;
}

export interface ThermalService {
  run(projectId: string, caseId: string, context: ChangeContext): Promise<unknown>;
  result(projectId: string, caseId: string): Promise<unknown>;
  latest(projectId: string): Promise<unknown>;
  cancel(projectId: string): Promise<void>;
  /** One layer's heat map as a PNG. */
  raster(projectId: string, runId: string, layer: string): Promise<Uint8Array | null>;
}

export interface EmService extends KeptResults {
  status(projectId: string): Promise<unknown>;
  install(onProgress?: (text: string) => void, signal?: AbortSignal): Promise<unknown>;
  plan(projectId: string, request: unknown, options: { cached: boolean }): Promise<unknown>;
  run(projectId: string, request: unknown): Promise<unknown>;
  planAntenna(projectId: string, request: unknown, options: { quick: boolean; cached: boolean }): Promise<unknown>;
  planAlone(projectId: string, antenna: object, options: { quick: boolean; cached: boolean }): Promise<unknown>;
  runAntenna(projectId: string, request: unknown): Promise<unknown>;
  tuneAntenna(projectId: string, request: unknown): Promise<unknown>;
  match(projectId: string, request: unknown): Promise<unknown>;
  plots(projectId: string, antenna: string, band: { start: number; stop: number } | null): Promise<unknown>;
  cancel(projectId: string): Promise<void>;
  model(projectId: string, subject: { id: string }): Promise<unknown>;
  touchstone(projectId: string, runId: string): Promise<{ name: string; data: Uint8Array | string } | null>;
  field(projectId: string, runId: string): Promise<Uint8Array | null>;
  /** Deletes the folders of old runs. */
  prune(): Promise<void>;
}

/** A board manufacturer, as the registry describes it. */
export interface Fab {
  id: string;
  name: string;
}

export interface FabOutputs {
  fab(projectId: string): Promise<Fab>;
  sourcingDistributor(projectId: string): Promise<string | null>;
  settings(projectId: string): Promise<unknown>;
  setSettings(projectId: string, patch: unknown): Promise<unknown>;
  write(projectId: string, request: unknown, by: Author): Promise<unknown>;
  profile(projectId: string): Promise<unknown>;
  setProfile(projectId: string, patch: unknown, options: { reset: boolean }): Promise<unknown>;
  notes(projectId: string, target: "board" | "panel"): Promise<unknown>;
}

export interface PanelService {
  /** The fab that the project's board follows. */
  fab(projectId: string): Promise<Fab | undefined>;
  status(projectId: string): Promise<unknown>;
  set(projectId: string, patch: unknown, options: { replace: boolean }): Promise<unknown>;
  buildForPerson(projectId: string): Promise<unknown>;
  save(
    projectId: string,
    by: Author,
    options: { buildId?: string; force: boolean; overwrite: boolean },
  ): Promise<unknown>;
  file(projectId: string, buildId: string, role: string): Promise<string | null>;
  /** The KiKit for the KiCad of the project's board. */
  kikit(projectId: string): Promise<KikitState>;
  /** A copy of a build's board whose 3D models can be found. */
  board3d(projectId: string, buildId: string): Promise<string>;
  cacheDir(projectId: string): string;
}

export interface KikitState {
  status: { state: string; error: string | null };
  kicad: { major: number } | null;
}

export interface SystemService {
  status(refresh?: boolean): Promise<unknown>;
  act(item: string, action: string, value?: string): Promise<unknown>;
  installs(): Promise<unknown>;
  /** A row's last failure in full. */
  failure(id: string): string | null;
  close(): void;
}
