// The hub's centre: it holds what the process knows and has running of every project and chat. Each method is one line
// into the module of its topic in the folder `hub`; its comment is there. Only what outsiders call is a method: the
// topics call each other's functions. State changes by `commit` alone.

import { AsyncResource } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { METHOD_ACCESS } from "@gavrovesk/protocol/access";
import type {
  Author,
  CommentAnchor,
  EventBody,
  EventType,
  MessageContext,
  PointTarget,
  ThreadMode,
} from "@gavrovesk/protocol/events";
import { foldAll } from "@gavrovesk/protocol/fold";
import type { HubState } from "@gavrovesk/protocol/state";
import type { Task, Waiting } from "@gavrovesk/protocol/wire";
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
import { checkEnv } from "./brief/checkenv.js";
import type { DesignPlots } from "./design/plot.js";
import { DeviceAccess } from "./devices/access.js";
import { type DesignHistory, VeskBranch } from "./history.js";
import * as agents from "./hub/agents.js";
import * as comments from "./hub/comments.js";
import * as core from "./hub/core.js";
import * as drafts from "./hub/drafts.js";
import * as edits from "./hub/edits.js";
import * as gate from "./hub/gate.js";
import { MissedReloads } from "./hub/held/missed.js";
import * as held from "./hub/held.js";
import { LastFound } from "./hub/lastfound.js";
import * as parts from "./hub/parts.js";
import * as projects from "./hub/projects.js";
import type { Named } from "./hub/renumbered.js";
import { Replies } from "./hub/replies.js";
import * as restore from "./hub/restore.js";
import * as services from "./hub/services.js";
import * as steps from "./hub/steps.js";
import * as turns from "./hub/turns.js";
import type {
  ChatEventBody,
  CommentAnswer,
  FitWhere,
  HubListener,
  HubOptions,
  LiveDriver,
  NewChat,
  OwnStep,
  RestoreRequest,
  RoutableCheck,
  SchEdit,
  SectionHolder,
  SendOptions,
} from "./hub/types.js";
import { type Services, servicesOf } from "./hub/wirings.js";
import { Writers } from "./hub/writers.js";
import { KicadLink } from "./kicad/api/link.js";
import { keepChecksIn, onChecked } from "./kicad/checks.js";
import type { GlbCache, GlbVariant } from "./kicad/glb.js";
import type { NetlistCache } from "./kicad/netlist.js";
import { type Kicad, majorOf, NO_KICADS, type Register } from "./kicad/register.js";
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
  readonly startedAt: number;
  closed = false;
  readonly listeners = new Set<HubListener>();
  /** By project: its recorded versions; the end of its queue of changes; and the change under way. */
  readonly histories = new Map<string, DesignHistory>();
  readonly writeLocks = new Map<string, Promise<void>>();
  readonly holders = new Map<string, SectionHolder>();
  readonly veskBranch: VeskBranch;
  /** Where timers and services start, so that they don't keep the rights of the tool call that asked for them. */
  readonly #context = new AsyncResource("Hub");

  readonly auth: Auth;
  readonly deviceAccess: DeviceAccess;
  readonly usageStats: Usage;
  readonly agents: AgentStore;
  readonly agentStore: AgentSettingsStore;
  readonly kicadLink: KicadLink;
  readonly kicads: Register;
  /** That of the last answer, for the usage statistics alone. */
  kicadMajor: number | null = null;
  readonly privateDir: string;
  readonly draftsRoot: string;
  readonly restoresRoot: string;
  readonly namesRoot: string;
  readonly partsRoot: string;
  readonly datasheetsRoot: string;
  readonly simRoot: string;

  // Made at their first use
  readonly services: Services = servicesOf(this);
  walkFacts: Walk | null = null;
  glbCache: GlbCache | null = null;
  netlistCache: NetlistCache | null = null;
  designPlots: DesignPlots | null = null;
  /** By project: the timer that makes its 3D models. */
  readonly prebuilds = new Map<string, Timer>();

  /**
   * By project: its folder's watcher; the timer that records the design as found, and then the work itself; whether its
   * board changed since.
   */
  readonly watchers = new Map<string, ProjectWatcher>();
  readonly observing = new Map<string, Timer>();
  readonly looks = new Map<string, Promise<void>>();
  readonly boardTouched = new Set<string>();
  /** By project: when its board was last read for order files. */
  readonly ordered = new Map<string, number>();
  /** By project: whose names of parts and nets its documents have. */
  readonly named = new Map<string, Named>();
  /** By project: earlier names of its files, with those of today, as the last Undo or Redo found them. */
  readonly renamed = new Map<string, ReadonlyMap<string, string>>();
  /** The chats that the last hub's end cut off, until the design is recorded as that left it. */
  readonly cutOff = new Set<string>();
  /** By project: what the person looks at. */
  readonly views = new Map<string, ProjectView>();

  /**
   * By chat: its agent program; the message that goes next whatever happens; a stop before the agent had its message.
   */
  readonly live = new Map<string, LiveDriver>();
  readonly nextUp = new Map<string, string>();
  readonly stopping = new Set<string>();
  /** By chat: its steps and its turn's end that a full disk kept out of the log. */
  readonly unstored = new Map<string, ChatEventBody[]>();
  readonly replies: Replies;
  /** By chat: when clients were last told that its agent is busy. */
  readonly heard = new Map<string, number>();

  /** By agent: whether its program refuses a tool call that the hub can't answer; how much of its plan is used. */
  readonly refusing = new Map<string, boolean>();
  readonly limits = new Map<string, readonly LimitWindow[]>();
  /** By project: what the pages were told that it waits for. */
  readonly waits = new Map<string, Waiting>();
  /** By id: what the pages were told is under way. */
  readonly tasks = new Map<string, Task>();
  /** By id: the analyses under way. */
  readonly runs = new Map<string, RunProgress>();
  connectionsProbe: AgentConnections | null = null;
  /** The programs that a chat last found signed out: their templates, or agents with a sign-in of their own. */
  readonly refusedAgents = new Set<string>();
  providerService: ProviderService | null = null;

  /** By root folder: its real path. */
  readonly realRoots = new Map<string, string>();
  /** Who wrote each project's files last. */
  readonly writers = new Writers();
  /** By chat: the versions that the design tools made in the running turn, by commit; the last history failure told. */
  readonly ownSteps = new Map<string, Map<string, OwnStep>>();
  readonly historyErrors = new Map<string, string>();
  /** The chats' running calls that found nothing to change, as the chat's id and the call's. */
  readonly idleCalls = new Set<string>();
  /** By chat: stops the routing search of its edit. By project: the last check of what can be routed. */
  readonly searches = new Map<string, AbortController>();
  readonly routableChecks = new Map<string, RoutableCheck>();
  /** By board file: KiCad's copy after a write that KiCad did not reload. */
  readonly missedReloads: MissedReloads;
  heldTimer: Timer | null = null;
  readonly lastFound: LastFound;
  /** Stops hearing of KiCad's checks. */
  readonly endChecked: () => void;
  /** By chat: how its changes that wait for KiCad last failed to go in; what their last refusal depended on. */
  readonly heldFailures = new Map<string, held.HeldFailure>();
  readonly heldTried = new Map<string, string>();
  /** The chats whose staged changes the person is discarding: from then on they go in by themselves no more. */
  readonly discarding = new Set<string>();

  constructor(opts: HubOptions) {
    this.opts = opts;
    this.startedAt = opts.store.now();
    this.kicads = opts.kicads ?? NO_KICADS;
    const { dataDir } = opts;
    const home = dataDir ?? null;
    const folder = (name: string) =>
      dataDir ? join(dataDir, name) : join(tmpdir(), `gavrovesk-${name}-${randomUUID().slice(0, 8)}`);

    this.veskBranch = new VeskBranch(core.branchHost(this));
    this.kicadLink = new KicadLink(opts.kicadSockets ?? (async () => []));
    this.auth = opts.auth ?? Auth.ephemeral();
    this.privateDir = opts.privateDir ?? core.USER_TMP;
    if (dataDir) keepChecksIn(join(dataDir, "checks"));
    this.lastFound = new LastFound(dataDir ? join(dataDir, "found") : null);
    this.endChecked = onChecked((...news) => projects.checked(this, ...news));
    this.missedReloads = new MissedReloads(folder("kicad-copies"));
    this.draftsRoot = folder("drafts");
    this.restoresRoot = folder("restores");
    this.namesRoot = folder("names");
    this.partsRoot = folder("parts");
    this.datasheetsRoot = folder("datasheets");
    this.simRoot = folder("sim");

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

    this.kicads.onChange(() =>
      this.outside(() => {
        core.kicadChanged(this);
        projects.compareAgain(this);
      }),
    );
    void this.kicad();

    this.replies = new Replies(opts.store);
    this.state = foldAll(opts.store.all());
    core.recover(this);
    if (opts.watch !== false) for (const id of Object.keys(this.state.projects)) projects.watch(this, id);
    held.watchHeld(this);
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
  designOrNull(projectId: string) {
    return core.designOrNull(this, projectId);
  }
  history(projectId: string) {
    return core.history(this, projectId);
  }
  exclusive<T>(projectId: string, job: () => Promise<T>, what?: string) {
    return core.exclusive(this, projectId, job, what);
  }
  toolProgress(threadId: string, tool: string, text: string | null, title?: string) {
    core.push(this, { kind: "progress", threadId, tool, text, ...(title !== undefined && { title }) });
  }
  devices() {
    return this.deviceAccess;
  }
  usage() {
    return this.usageStats;
  }
  /** The KiCad in use. Ask at each use: it may be another one by now. */
  async kicad(): Promise<Kicad | null> {
    const kicad = await this.kicads.current();
    this.kicadMajor = (kicad && majorOf(kicad)) || null;
    return kicad;
  }
  /** The KiCad whose Python reads boards of a major version. */
  kicadFor(major: number): Promise<Kicad | null> {
    return this.kicads.forBoard(major);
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
  boardGlb(projectId: string, commit?: string | null, variant?: GlbVariant) {
    return services.boardGlb(this, projectId, commit, variant);
  }
  panelGlb(projectId: string, buildId: string, variant?: GlbVariant) {
    return services.panelGlb(this, projectId, buildId, variant);
  }
  designParts(projectId: string, named?: readonly string[]) {
    return services.designParts(this, projectId, named);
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
  readFile(projectId: string, relPath: string, commit?: string | null, options?: { confined?: boolean }) {
    return projects.readFile(this, projectId, relPath, commit, options);
  }

  // hub/turns.ts

  createThread(projectId: string, chosen?: NewChat) {
    return turns.createThread(this, projectId, chosen);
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
  liveTurn(threadId: string) {
    return turns.liveTurn(this, threadId);
  }

  // hub/agents.ts

  harnesses() {
    return this.agents.harnesses();
  }
  listHarnesses() {
    return agents.listHarnesses(this);
  }
  writeAgentSettings(settings: unknown) {
    return this.agentStore.write(settings, this.harnesses());
  }
  agentSettings() {
    return agents.agentSettings(this);
  }
  setThreadModel(threadId: string, model: unknown) {
    agents.setThreadModel(this, threadId, model);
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
    return agents.addAgent(this, input);
  }
  updateAgent(id: string, patch: Parameters<AgentStore["update"]>[1]) {
    return agents.updateAgent(this, id, patch);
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
  resolveComment(projectId: string, commentId: string, answer: CommentAnswer) {
    comments.resolveComment(this, projectId, commentId, answer);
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
    return checkEnv(this, projectId);
  }

  // hub/gate.ts

  preToolHook(threadId: string, payload: unknown) {
    return gate.preToolHook(this, threadId, payload);
  }
  beforeTool(threadId: string, payload: unknown) {
    return gate.beforeTool(this, threadId, payload);
  }
  toolHook(threadId: string, payload: unknown) {
    return gate.toolHook(this, threadId, payload);
  }
  inPlan(threadId: string | null) {
    return gate.inPlan(this, threadId);
  }
  asChat<T>(threadId: string, run: () => T) {
    return gate.asChat(this, threadId, run);
  }

  // hub/steps.ts

  designChanges(threadId: string, since?: string) {
    return steps.designChanges(this, threadId, since);
  }

  // hub/edits.ts

  editSchematic(projectId: string, edit: SchEdit) {
    return edits.editSchematic(this, projectId, edit);
  }
  editPcb(projectId: string, call: edits.PcbCall) {
    return edits.editPcb(this, projectId, call);
  }
  createProject(projectId: string, threadId: string | null, input: { name?: string; layers?: number; kicad?: number }) {
    return edits.createProject(this, projectId, threadId, input);
  }
  routable(projectId: string, threadId: string | null, board: BoardPlace, net?: string | null) {
    return edits.routable(this, projectId, threadId, board, net);
  }
  fits(projectId: string, board: BoardPlace, ref: string, where?: FitWhere) {
    return edits.fits(this, projectId, board, ref, where);
  }

  // hub/restore.ts

  restore(projectId: string, to: string, request?: RestoreRequest) {
    return restore.restore(this, projectId, to, request);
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

  workingRoot(threadId: string) {
    return drafts.workingRoot(this, threadId);
  }
  noteDraft(threadId: string, note: string) {
    drafts.noteDraft(this, threadId, note);
  }
  endIfMade(threadId: string) {
    return drafts.endIfMade(this, threadId);
  }
  approveDraft(threadId: string, options?: drafts.ApprovalOptions) {
    return drafts.approveDraft(this, threadId, options);
  }
  previewDraft(threadId: string) {
    return drafts.previewDraft(this, threadId);
  }
  discardDraft(threadId: string) {
    return drafts.discardDraft(this, threadId);
  }

  // hub/held.ts

  openInKicad(projectId: string) {
    return held.openInKicad(this, projectId);
  }
  unsavedNow(projectId: string) {
    return held.unsavedNow(this, projectId);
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
  removeKicadPlugin() {
    return held.removeKicadPlugin(this);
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
  applyDesign(projectId: string, source: unknown, known?: number) {
    return parts.applyDesign(this, projectId, source, known);
  }
  datasheet(projectId: string, query: { source?: string; mpn?: string; part?: string }) {
    return parts.datasheet(this, projectId, query);
  }
}
