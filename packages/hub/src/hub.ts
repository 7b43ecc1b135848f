// The hub's centre: it holds what the process knows and has running of every project and chat. Each method is one line
// into the module of its topic in the folder `hub`; its comment is there. State changes by `commit` alone.

import { AsyncResource } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { METHOD_ACCESS } from "@gavrovesk/protocol/access";
import type { ModelRef } from "@gavrovesk/protocol/agents";
import type {
  Author,
  BoardCheckCounts,
  CommentAnchor,
  EventBody,
  EventType,
  MessageContext,
  PointTarget,
  ThreadAnchor,
  ThreadMode,
} from "@gavrovesk/protocol/events";
import { foldAll } from "@gavrovesk/protocol/fold";
import type { HubState, ThreadState } from "@gavrovesk/protocol/state";
import type { AgentConnection, LimitWindow } from "@gavrovesk/protocol/wire/agents";
import type { ProjectView } from "@gavrovesk/protocol/wire/chats";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { AgentConnections } from "./agents/probes.js";
import type { ProviderService } from "./agents/providers.js";
import { AgentSettingsStore } from "./agents/settings.js";
import { AgentStore } from "./agents/store.js";
import { AGENT_TEMPLATES } from "./agents/templates.js";
import { Auth } from "./auth.js";
import type { Dialect } from "./design/gate.js";
import type { DesignPlots } from "./design/plot.js";
import type { EditorBoard, NewFile, PcbOp, SchEditDone, SheetOp } from "./design/types.js";
import { DeviceAccess } from "./devices/access.js";
import type { DriverEvent, GateCall, Harness } from "./drivers/types.js";
import { type DesignHistory, VeskBranch } from "./history.js";
import * as agents from "./hub/agents.js";
import * as comments from "./hub/comments.js";
import * as core from "./hub/core.js";
import * as drafts from "./hub/drafts.js";
import * as edits from "./hub/edits.js";
import * as gate from "./hub/gate.js";
import * as held from "./hub/held.js";
import * as parts from "./hub/parts.js";
import * as projects from "./hub/projects.js";
import * as restore from "./hub/restore.js";
import * as services from "./hub/services.js";
import * as steps from "./hub/steps.js";
import * as turns from "./hub/turns.js";
import type {
  DraftEdit,
  DraftFolder,
  DraftMeta,
  HubListener,
  HubOptions,
  LiveDriver,
  OwnStep,
  RestoreRequest,
  RoutableCheck,
  SendOptions,
  ThroughKicad,
  TurnEnd,
  Written,
} from "./hub/types.js";
import { type Services, servicesOf } from "./hub/wirings.js";
import { KicadLink } from "./kicad/api/link.js";
import { keepChecksIn } from "./kicad/checks.js";
import { kicadCliVersion } from "./kicad/cli.js";
import type { GlbCache, GlbVariant } from "./kicad/glb.js";
import type { NetlistCache } from "./kicad/netlist.js";
import type { BoardSide } from "./layout/model.js";
import type { Walk } from "./layout/walk.js";
import { makeWalk } from "./layout/wiring.js";
import { TOOL_NAMES } from "./mcp/names.js";
import { VERSION } from "./shipped/version.js";
import type { BoardPlace } from "./threads/boardthread.js";
import { Usage } from "./usage.js";
import type { ProjectWatcher } from "./watch.js";

export type { HubListener, HubOptions } from "./hub/types.js";

type Timer = NodeJS.Timeout;

export class Hub {
  readonly opts: HubOptions;
  /** The log's events folded; replaced by `commit`, never changed in place. */
  state: HubState;
  closed = false;
  readonly listeners = new Set<HubListener>();
  /** By project: its recorded versions; the end of its queue of changes; and the change under way. */
  readonly histories = new Map<string, DesignHistory>();
  readonly writeLocks = new Map<string, Promise<void>>();
  readonly holders = new Map<string, { what: string; since: number }>();
  readonly veskBranch: VeskBranch;
  /** Where timers and services start, so that they don't keep the rights of the tool call that asked for them. */
  readonly #context = new AsyncResource("Hub");

  readonly auth: Auth;
  readonly deviceAccess: DeviceAccess;
  readonly usageStats: Usage;
  readonly agents: AgentStore;
  readonly agentStore: AgentSettingsStore;
  readonly kicadLink: KicadLink;
  /** KiCad's major version, for the usage statistics. */
  kicadMajor: number | null = null;
  readonly privateDir: string;
  readonly draftsRoot: string;
  readonly partsRoot: string;

  // Made at their first use
  readonly services: Services = servicesOf(this);
  walkFacts: Walk | null = null;
  glbCache: GlbCache | null = null;
  netlistCache: NetlistCache | null = null;
  designPlots: DesignPlots | null = null;
  /** By project: the timer that makes its 3D models. */
  readonly prebuilds = new Map<string, Timer>();

  /** By project: its folder's watcher; the timer that records the design as found; whether its board changed since. */
  readonly watchers = new Map<string, ProjectWatcher>();
  readonly observing = new Map<string, Timer>();
  readonly boardTouched = new Set<string>();
  /** By project: what the person looks at. */
  readonly views = new Map<string, ProjectView>();

  /** By chat: its agent program; the message that goes next whatever happens; a stop before the agent had its message. */
  readonly live = new Map<string, LiveDriver>();
  readonly nextUp = new Map<string, string>();
  readonly stopping = new Set<string>();
  /** By chat: when clients were last told that its agent is busy. */
  readonly heard = new Map<string, number>();

  /** By agent: whether its program refuses a tool call that the hub can't answer; how much of its plan is used. */
  readonly refusing = new Map<string, boolean>();
  readonly limits = new Map<string, readonly LimitWindow[]>();
  connectionsProbe: AgentConnections | null = null;
  providerService: ProviderService | null = null;

  /** By root folder: its real path. */
  readonly realRoots = new Map<string, string>();
  /** By chat: the versions that the design tools made in the running turn, by commit; the last history failure told. */
  readonly ownSteps = new Map<string, Map<string, OwnStep>>();
  readonly historyErrors = new Map<string, string>();
  /** By chat: stops the routing search of its edit. By project: the last check of what can be routed. */
  readonly searches = new Map<string, AbortController>();
  readonly routableChecks = new Map<string, RoutableCheck>();
  /** By board file: KiCad's copy after a write that KiCad did not reload. */
  readonly missedReloads = new Map<string, string>();
  heldTimer: Timer | null = null;

  constructor(opts: HubOptions) {
    this.opts = opts;
    const { dataDir } = opts;
    const home = dataDir ?? null;
    const folder = (name: string) =>
      dataDir ? join(dataDir, name) : join(tmpdir(), `gavrovesk-${name}-${randomUUID().slice(0, 8)}`);

    this.veskBranch = new VeskBranch(core.branchHost(this));
    this.kicadLink = new KicadLink(opts.kicadSockets ?? (async () => []));
    this.auth = opts.auth ?? Auth.ephemeral();
    this.privateDir = opts.privateDir ?? core.USER_TMP;
    if (dataDir) keepChecksIn(join(dataDir, "checks"));
    this.draftsRoot = folder("drafts");
    this.partsRoot = folder("parts");

    this.agents = new AgentStore(home, opts.harnesses);
    this.agentStore = new AgentSettingsStore(home);
    this.agentStore.onChange(() => agents.settingsChanged(this));
    this.agents.onChange((state) => {
      core.push(this, { kind: "agents", state });
      agents.settingsChanged(this);
    });

    this.deviceAccess = new DeviceAccess({ dir: home, deviceKey: (token) => this.auth.deviceKey(token) });
    this.deviceAccess.onChange((state) => core.push(this, { kind: "devices", state }));
    this.usageStats = new Usage({
      dir: home,
      version: VERSION,
      kicad: () => this.kicadMajor,
      known: () => ({
        tools: TOOL_NAMES,
        methods: new Set(Object.keys(METHOD_ACCESS)),
        agents: new Set(AGENT_TEMPLATES.map(({ id }) => id)),
      }),
      ...opts.usage,
    });
    this.usageStats.onChange((state) => core.push(this, { kind: "usage", state }));

    if (opts.kicadCli)
      kicadCliVersion(opts.kicadCli).then(
        (version) => {
          this.kicadMajor = Number.parseInt(version ?? "", 10) || null;
        },
        () => {},
      );

    this.state = foldAll(opts.store.all());
    core.recover(this);
    if (opts.watch !== false) for (const id of Object.keys(this.state.projects)) this.watch(id);
    this.watchHeld();
    for (const service of Object.values(this.services)) service.start();
  }

  /** Runs something apart from the tool call under way. */
  outside<T>(run: () => T): T {
    return this.#context.runInAsyncScope(run);
  }

  // hub/core.ts

  commit<Type extends EventType>(body: EventBody<Type>) {
    return core.commit(this, body);
  }
  subscribe(listener: HubListener) {
    return core.subscribe(this, listener);
  }
  events() {
    return this.opts.store.all();
  }
  requireProject(projectId: string) {
    return core.requireProject(this, projectId);
  }
  design(projectId: string) {
    return core.design(this, projectId);
  }
  history(projectId: string) {
    return core.history(this, projectId);
  }
  exclusive<T>(projectId: string, job: () => Promise<T>, what?: string) {
    return core.exclusive(this, projectId, job, what);
  }
  quiet(thread: ThreadState) {
    return core.quiet(this, thread);
  }
  factory(harness: Harness) {
    return core.factory(this, harness);
  }
  alive(threadId: string) {
    core.alive(this, threadId);
  }
  toolProgress(threadId: string, tool: string, text: string | null) {
    core.push(this, { kind: "progress", threadId, tool, text });
  }
  devices() {
    return this.deviceAccess;
  }
  usage() {
    return this.usageStats;
  }
  get kicadCli() {
    return this.opts.kicadCli ?? null;
  }
  setKicadCli(cli: string | null) {
    core.setKicadCli(this, cli);
  }
  close() {
    return core.close(this);
  }

  // The services: hub/wirings.ts

  brief() {
    return this.services.brief.get();
  }
  layout() {
    return this.services.layout.get();
  }
  sim() {
    return this.services.sim.get();
  }
  thermal() {
    return this.services.thermal.get();
  }
  em() {
    return this.services.em.get();
  }
  library() {
    return this.services.library.get();
  }
  system() {
    return this.services.system.get();
  }
  panels() {
    return this.services.panels.get();
  }
  fab() {
    return this.services.fab.get();
  }
  impedance() {
    return this.services.impedance.get();
  }
  inspector() {
    return this.services.inspector.get();
  }
  datasheets() {
    return this.services.datasheets.get();
  }
  walk(): Walk {
    return (this.walkFacts ??= this.outside(() => makeWalk(this)));
  }

  // hub/services.ts

  netlists() {
    return services.netlists(this);
  }
  glb() {
    return services.glb(this);
  }
  plots() {
    return services.plots(this);
  }
  get glbDir() {
    return services.glbDir(this);
  }
  tellRun(projectId: string, runId: string, progress: RunProgress | null) {
    services.tellRun(this, projectId, runId, progress);
  }
  prebuild3d(projectId: string, delayMs?: number) {
    services.prebuild3d(this, projectId, delayMs);
  }
  boardGlb(projectId: string, commit?: string | null, variant?: GlbVariant) {
    return services.boardGlb(this, projectId, commit, variant);
  }
  panelGlb(projectId: string, buildId: string, variant?: GlbVariant) {
    return services.panelGlb(this, projectId, buildId, variant);
  }
  designParts(projectId: string) {
    return services.designParts(this, projectId);
  }
  designNames(projectId: string) {
    return services.designNames(this, projectId);
  }
  recordSettings(projectId: string, message: string) {
    return services.recordSettings(this, projectId, message);
  }
  status() {
    return services.status(this);
  }

  // hub/projects.ts

  addProject(root: string) {
    return projects.addProject(this, root);
  }
  removeProject(projectId: string) {
    projects.removeProject(this, projectId);
  }
  watch(projectId: string) {
    projects.watch(this, projectId);
  }
  observe(projectId: string, delayMs?: number) {
    projects.observe(this, projectId, delayMs);
  }
  readFile(projectId: string, relPath: string, commit?: string | null) {
    return projects.readFile(this, projectId, relPath, commit);
  }

  // hub/turns.ts

  createThread(
    projectId: string,
    harness?: string | null,
    title?: string | null,
    mode?: ThreadMode,
    model?: ModelRef | null,
    anchor?: ThreadAnchor | null,
  ) {
    return turns.createThread(this, projectId, harness, title, mode, model, anchor);
  }
  renameThread(threadId: string, title: string) {
    turns.renameThread(this, threadId, title);
  }
  setMode(threadId: string, mode: ThreadMode) {
    turns.setMode(this, threadId, mode);
  }
  send(threadId: string, text: string, context?: MessageContext, options?: SendOptions) {
    return turns.send(this, threadId, text, context, options);
  }
  unqueue(threadId: string, messageId: string) {
    turns.unqueue(this, threadId, messageId);
  }
  sendNow(threadId: string, messageId: string) {
    return turns.sendNow(this, threadId, messageId);
  }
  interrupt(threadId: string) {
    turns.interrupt(this, threadId);
  }
  stopTurn(threadId: string) {
    turns.stopTurn(this, threadId);
  }
  liveTurn(threadId: string) {
    return turns.liveTurn(this, threadId);
  }
  start(threadId: string, text: string, context?: MessageContext, options?: SendOptions) {
    return turns.start(this, threadId, text, context, options);
  }
  dequeue(threadId: string, messageId: string) {
    return turns.dequeue(this, threadId, messageId);
  }
  afterTurn(threadId: string, end: TurnEnd) {
    return turns.afterTurn(this, threadId, end);
  }
  driverFor(threadId: string) {
    return turns.driverFor(this, threadId);
  }
  onDriverEvent(threadId: string, live: LiveDriver, event: DriverEvent) {
    return turns.onDriverEvent(this, threadId, live, event);
  }

  // hub/agents.ts

  harnesses() {
    return this.agents.harnesses();
  }
  listHarnesses() {
    return agents.listHarnesses(this);
  }
  refusesUnanswered(harnessId: string) {
    return agents.refusesUnanswered(this, harnessId);
  }
  effectiveSettings() {
    return agents.effectiveSettings(this);
  }
  writeAgentSettings(settings: unknown) {
    return this.agentStore.write(settings, this.harnesses());
  }
  agentSettings() {
    return agents.agentSettings(this);
  }
  turnOptions(threadId: string, stage?: string) {
    return agents.turnOptions(this, threadId, stage);
  }
  setThreadModel(threadId: string, model: unknown) {
    agents.setThreadModel(this, threadId, model);
  }
  noteResolved(threadId: string, sent: string | null, real: string | null | undefined) {
    agents.noteResolved(this, threadId, sent, real);
  }
  noteAgentModels(connections: readonly AgentConnection[]) {
    agents.noteAgentModels(this, connections);
  }
  discoverAgents() {
    return agents.discoverAgents(this);
  }
  agentConnections() {
    return agents.agentConnections(this);
  }
  agentConnectionsFor(probe: AgentConnections) {
    this.connectionsProbe = probe;
  }
  providers() {
    return agents.providers(this);
  }
  addProvider(agent: string, provider: unknown) {
    return agents.addProvider(this, agent, provider);
  }
  agentsState() {
    return this.agents.state();
  }
  addAgent(input: Parameters<AgentStore["add"]>[0]) {
    return this.agents.add(input);
  }
  updateAgent(id: string, patch: Parameters<AgentStore["update"]>[1]) {
    return this.agents.update(id, patch);
  }
  removeAgent(id: string) {
    return this.agents.remove(id);
  }
  onDemand(threadId: string) {
    return agents.onDemand(this, threadId);
  }

  // hub/comments.ts

  addComment(projectId: string, anchor: CommentAnchor, text: string, author: Author) {
    return comments.addComment(this, projectId, anchor, text, author);
  }
  resolveComment(projectId: string, commentId: string, resolved: boolean, by: Author, note?: string | null) {
    comments.resolveComment(this, projectId, commentId, resolved, by, note);
  }
  removeComment(projectId: string, commentId: string) {
    comments.removeComment(this, projectId, commentId);
  }
  setView(projectId: string, view: Omit<ProjectView, "at">) {
    comments.setView(this, projectId, view);
  }
  point(threadId: string, targets: readonly PointTarget[], caption: string | null) {
    comments.point(this, threadId, targets, caption);
  }
  proposeSteps(threadId: string, proposal: comments.Proposal) {
    return comments.proposeSteps(this, threadId, proposal);
  }
  checkEnv(projectId: string) {
    return comments.checkEnv(this, projectId);
  }

  // hub/gate.ts

  preToolHook(threadId: string, payload: unknown) {
    return gate.preToolHook(this, threadId, payload);
  }
  toolHook(threadId: string, payload: unknown) {
    return gate.toolHook(this, threadId, payload);
  }
  gateAcp(threadId: string, call: GateCall) {
    return gate.gateAcp(this, threadId, call);
  }
  gateDecision(threadId: string, writes: readonly string[], command: string | null, dialects?: readonly Dialect[]) {
    return gate.gateDecision(this, threadId, writes, command, dialects);
  }
  mayWrite(threadId: string | null, running: string | null) {
    return gate.mayWrite(this, threadId, running);
  }
  inPlan(threadId: string | null) {
    return gate.inPlan(this, threadId);
  }
  asChat<T>(threadId: string, run: () => T) {
    return gate.asChat(this, threadId, run);
  }

  // hub/steps.ts

  snapshot(threadId: string, toolId: string | null, byTool?: boolean, counts?: BoardCheckCounts | null) {
    return steps.snapshot(this, threadId, toolId, byTool, counts);
  }
  keptStep(projectId: string, threadId: string, kept: string, pcb: string) {
    return steps.keptStep(this, projectId, threadId, kept, pcb);
  }
  turnStartsAt(projectId: string, threadId: string, kept: string) {
    return steps.turnStartsAt(this, projectId, threadId, kept);
  }
  firstStep(threadId: string) {
    return steps.firstStep(this, threadId);
  }
  ownStep(threadId: string, facts: readonly string[], counts: BoardCheckCounts | null, written?: Written) {
    return steps.ownStep(this, threadId, facts, counts, written);
  }
  changedOutside(thread: ThreadState) {
    return steps.changedOutside(this, thread);
  }
  designChanges(threadId: string, since?: string) {
    return steps.designChanges(this, threadId, since);
  }

  // hub/edits.ts

  editSchematic(
    projectId: string,
    threadId: string | null,
    sheet: string | null,
    ops: readonly SheetOp[],
    files?: readonly NewFile[],
  ) {
    return edits.editSchematic(this, projectId, threadId, sheet, ops, files);
  }
  schStep(
    projectId: string,
    threadId: string | null,
    sheet: string | null,
    ops: readonly SheetOp[],
    files?: readonly NewFile[],
  ) {
    return edits.schStep(this, projectId, threadId, sheet, ops, files);
  }
  editPcb(projectId: string, threadId: string | null, ops: readonly unknown[], apply: boolean) {
    return edits.editPcb(this, projectId, threadId, ops, apply);
  }
  pcbStep(
    projectId: string,
    threadId: string | null,
    ops: readonly PcbOp[],
    apply: boolean,
    gate: () => Promise<string | null>,
    signal?: AbortSignal,
  ) {
    return edits.pcbStep(this, projectId, threadId, ops, apply, gate, signal);
  }
  createProject(projectId: string, threadId: string | null, input: { name?: string; layers?: number; kicad?: number }) {
    return edits.createProject(this, projectId, threadId, input);
  }
  routable(projectId: string, threadId: string | null, board: BoardPlace, net?: string | null) {
    return edits.routable(this, projectId, threadId, board, net);
  }
  fits(projectId: string, board: BoardPlace, ref: string, side?: BoardSide | null, near?: string | null) {
    return edits.fits(this, projectId, board, ref, side, near);
  }

  // hub/restore.ts

  restore(projectId: string, to: string, request?: RestoreRequest) {
    return restore.restore(this, projectId, to, request);
  }
  changeFrom(projectId: string, before: string) {
    return restore.changeFrom(this, projectId, before);
  }
  restoreNow(
    projectId: string,
    to: string,
    request: RestoreRequest,
    viaKicad: readonly string[],
    board: EditorBoard | null,
  ) {
    return restore.restoreNow(this, projectId, to, request, viaKicad, board);
  }
  restoreOwn(threadId: string, to: string) {
    return restore.restoreOwn(this, threadId, to);
  }
  createCheckpoint(projectId: string, name: string, commit?: string | null) {
    return restore.createCheckpoint(this, projectId, name, commit);
  }
  removeCheckpoint(projectId: string, checkpointId: string) {
    return restore.removeCheckpoint(this, projectId, checkpointId);
  }
  forkRevision(projectId: string, commit: string, folder: string) {
    return restore.forkRevision(this, projectId, commit, folder);
  }

  // hub/drafts.ts

  draftDir(threadId: string) {
    return drafts.draftDir(this, threadId);
  }
  readDraftMeta(threadId: string) {
    return drafts.readDraftMeta(this, threadId);
  }
  writeDraftMeta(threadId: string, meta: DraftMeta) {
    return drafts.writeDraftMeta(this, threadId, meta);
  }
  draftFolder(threadId: string | null, open: boolean, held?: readonly string[]) {
    return drafts.draftFolder(this, threadId, open, held);
  }
  draftChanged(threadId: string, draft: DraftFolder, edit: DraftEdit, summary: readonly string[]) {
    return drafts.draftChanged(this, threadId, draft, edit, summary);
  }
  draftEdited(
    threadId: string,
    draft: DraftFolder,
    sheet: string | null,
    ops: readonly SheetOp[],
    outcome: SchEditDone,
    files?: readonly NewFile[],
  ) {
    return drafts.draftEdited(this, threadId, draft, sheet, ops, outcome, files);
  }
  workingRoot(threadId: string) {
    return drafts.workingRoot(this, threadId);
  }
  noteDraft(threadId: string, note: string) {
    drafts.noteDraft(this, threadId, note);
  }
  approveDraft(threadId: string, options?: { force?: boolean; head?: string }) {
    return drafts.approveDraft(this, threadId, options);
  }
  approveNow(
    threadId: string,
    options: { force?: boolean; head?: string },
    viaKicad: readonly string[],
    board?: EditorBoard | null,
  ) {
    return drafts.approveNow(this, threadId, options, viaKicad, board);
  }
  netlistAt(projectId: string, commit: string | null, sch: string) {
    return drafts.netlistAt(this, projectId, commit, sch);
  }
  changeOf(projectId: string, from: string | null, to: string) {
    return drafts.changeOf(this, projectId, from, to);
  }
  overlayDraft(projectId: string, threadId: string, before: string | null, head: string, files: readonly string[]) {
    return drafts.overlayDraft(this, projectId, threadId, before, head, files);
  }
  rebaseDraft(threadId: string, base: string | null, version: string) {
    return drafts.rebaseDraft(this, threadId, base, version);
  }
  replayDraft(threadId: string, before: string | null) {
    return drafts.replayDraft(this, threadId, before);
  }
  discardDraft(threadId: string) {
    return drafts.discardDraft(this, threadId);
  }
  dropDraft(threadId: string) {
    return drafts.dropDraft(this, threadId);
  }
  pendingDraftOf(author: Author) {
    return drafts.pendingDraftOf(this, author);
  }
  followBoard(projectId: string) {
    return drafts.followBoard(this, projectId);
  }

  // hub/held.ts

  openInKicad(projectId: string) {
    return held.openInKicad(this, projectId);
  }
  kicadHolds(projectId: string, files: readonly string[]) {
    return held.kicadHolds(this, projectId, files);
  }
  heldBeforeWriting(projectId: string) {
    return held.heldBeforeWriting(this, projectId);
  }
  heldBeyondKicad(projectId: string) {
    return held.heldBeyondKicad(this, projectId);
  }
  waitsForKicad(threadId: string | null, writes: RegExp) {
    return held.waitsForKicad(this, threadId, writes);
  }
  heldChats() {
    return held.heldChats(this);
  }
  watchHeld() {
    held.watchHeld(this);
  }
  applyHeld() {
    return held.applyHeld(this);
  }
  throughKicad<Result>(
    projectId: string,
    files: readonly string[],
    run: ThroughKicad<Result>,
    wroteBoard: (result: Result) => boolean,
  ) {
    return held.throughKicad(this, projectId, files, run, wroteBoard);
  }
  kicadBoardState(abs: string, copy: string, disk: string) {
    return held.kicadBoardState(this, abs, copy, disk);
  }
  kicadBoard(projectId: string) {
    return held.kicadBoard(this, projectId);
  }
  unsavedNow(projectId: string) {
    return held.unsavedNow(this, projectId);
  }
  kicadUnsaved(projectId: string) {
    return held.kicadUnsaved(this, projectId);
  }
  kicadLive(projectId: string) {
    return held.kicadLive(this, projectId);
  }
  kicadShow(projectId: string, target: { refs?: readonly string[]; net?: string }) {
    return held.kicadShow(this, projectId, target);
  }
  kicadSelection(projectId: string) {
    return held.kicadSelection(this, projectId);
  }
  kicadPlugin() {
    return held.kicadPlugin(this);
  }
  installKicadPlugin() {
    return held.installKicadPlugin(this);
  }
  launchKicad(projectId: string, file: string) {
    return held.launchKicad(this, projectId, file);
  }
  reveal(projectId: string, file?: string) {
    return held.reveal(this, projectId, file);
  }

  // hub/parts.ts

  makePart(threadId: string, spec: unknown) {
    return parts.makePart(this, threadId, spec);
  }
  madeFiles(partId: string) {
    return parts.madeFiles(this, partId);
  }
  partPreview(partId: string) {
    return parts.partPreview(this, partId);
  }
  savePart(threadId: string, partId: string, options?: { overwrite?: boolean }) {
    return parts.savePart(this, threadId, partId, options);
  }
  swapPart(projectId: string, threadId: string | null, request: PartSwapRequest, apply: boolean) {
    return parts.swapPart(this, projectId, threadId, request, apply);
  }
  applyDesign(projectId: string, source: unknown) {
    return parts.applyDesign(this, projectId, source);
  }
  datasheet(projectId: string, query: { source?: string; mpn?: string; part?: string }) {
    return parts.datasheet(this, projectId, query);
  }
}
