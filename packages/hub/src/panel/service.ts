// The hub's one place for panels: their settings and plan, one build at a time for each project, and saving. It keeps
// the reading of each project's board, which the order files use too.

import { mkdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { EventBody } from "@gavrovesk/protocol/events";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { messageOf } from "@gavrovesk/protocol/text";
import type {
  BlockedBuild,
  JudgedPanel,
  KikitStatus,
  PanelBuild,
  PanelSettings,
  PanelStatus,
} from "@gavrovesk/protocol/wire/panel";
import { checked } from "../fab/entry.js";
import type { Actor } from "../fab/outputs/host.js";
import { type Fab, fabOf, fabs, inferFab, LEGACY_FAB } from "../fab/registry.js";
import { countFindings, orderMarker } from "../fab/rules.js";
import { changeProfile, currentProfile, readChoices, type SettingsHost, settingsWrite } from "../fab/settings.js";
import { fabThread } from "../fab/thread.js";
import { exists } from "../files.js";
import { type Kicad, ofMajor } from "../kicad/register.js";
import { VESK } from "../shipped/version.js";
import { named } from "../threads.js";
import { type BuildStep, buildPanel, JOBS, SCRIPTS_SHA } from "./build.js";
import { buildFile, isPlainId, listBuilds, readBuild } from "./cache.js";
import type { copyFor3d } from "./jobs.js";
import { installKikit } from "./kikit/install.js";
import { findKikit, type KikitLookup, NO_KICAD } from "./kikit.js";
import { planPanel } from "./plan.js";
import { proposeSettings } from "./proposal.js";
import type { BoardReading, readBoard } from "./reading.js";
import { isEdited, panelFolder, type SaveOptions, saveBuild, stillThere, trusted } from "./save.js";
import { changePanel, patchSchema, readPanelFile, writePanelFile } from "./settings.js";
import { sameRules } from "./source/project.js";
import { asHashedNow, boardPath, exactSha } from "./source.js";

const READING = new URL("./reading.js", import.meta.url).href;

/** Whose KiKit is told of while the board can't be read. */
const NEWEST_KICAD = 10;

export interface PanelServiceOptions extends SettingsHost {
  /** The hub's home. */
  dataDir: string;
  /** By the log's clock, which never goes back: what was done later has the later time. */
  now(): number;
  /** The project's folder, also while it holds no design. */
  root(projectId: string): string;
  design(projectId: string): Promise<{ root: string; design: Design }>;
  commit(event: EventBody<"PanelBuilt" | "PanelSaved">): unknown;
  /** Those of the paths that a KiCad editor holds. */
  openInKicad(root: string, paths: string[]): Promise<string[]>;
  /** Every KiCad of this machine. */
  kicads(): Promise<readonly Kicad[]>;
}

/** A build can't start, because KiKit is not ready. */
export class KikitMissing extends Error {
  constructor(readonly status: KikitStatus) {
    const { version, packages, size, target } = status.install;
    super(
      status.error ??
        `KiKit is not installed for KiCad ${status.kicad?.version ?? ""}. Vesk can install KiKit ${version} (${packages}; ${size}) into ${target}, its own folder; KiCad itself is not changed.`,
    );
  }
}

interface RunningBuild {
  done: Promise<PanelBuild>;
  since: number;
  step: BuildStep | null;
  followers: Set<(step: BuildStep) => void>;
}

export class PanelService {
  readonly #options: PanelServiceOptions;
  /** By project. `key` names the board and its hash; those who ask while it is read share the one reading. */
  readonly #readings = new Map<string, { key: string; reading: Promise<BoardReading> }>();
  readonly #running = new Map<string, RunningBuild>();
  readonly #closing = new AbortController();

  constructor(options: PanelServiceOptions) {
    this.#options = options;
  }

  /** The board as it is saved now. Fails when there is none, or it can't be read. */
  async board(projectId: string): Promise<BoardReading> {
    const { root, design } = await this.#options.design(projectId);
    const keyOf = (exact: string) => JSON.stringify([root, design, exact]);
    const key = keyOf(await exactSha(boardPath(root, design)));
    const known = this.#readings.get(projectId);
    if (known?.key === key) return known.reading;

    const markers = fabs().flatMap((fab) => orderMarker(fab) ?? []);
    const entry = {
      key,
      reading: fabThread.call(READING, named<typeof readBoard>("readBoard"), [root, design, markers]),
    };
    this.#readings.set(projectId, entry);
    // A failure is not kept, and a board that was saved meanwhile goes by the hash of what was read.
    entry.reading.then(
      ({ src }) => (entry.key = keyOf(src.exact)),
      () => (entry.key = ""),
    );
    return entry.reading;
  }

  async fab(projectId: string): Promise<Fab> {
    return fabInUse(this.#options.root(projectId), () => this.board(projectId).catch(() => null));
  }

  /** A board that can't be read has no plan, and is no failure. */
  async status(projectId: string): Promise<PanelStatus> {
    const { board, planError } = await this.#boardIfAny(projectId);
    const [{ root, settings, defaults, saved: last, fab }, kikit, all] = await Promise.all([
      this.#stored(projectId, board),
      this.#findKikit(board?.fab.kicad ?? NEWEST_KICAD),
      this.builds(projectId),
    ]);
    const saved = await stillThere(root, last);
    const { sha: boardSha = null, rules } = board?.src ?? {};
    const builds = all.map((build) => asHashedNow(build, board?.src));
    const isForFab = (build: PanelBuild) => (build.fab ?? LEGACY_FAB) === fab.id;
    const madeWith = (settings: PanelSettings) => builds.filter((build) => isDeepStrictEqual(build.settings, settings));
    const judged = (settings: PanelSettings, otherwise: PanelBuild | undefined): JudgedPanel => {
      const asSet = madeWith(settings);
      const asNow = asSet.filter(
        (build) => build.sourceSha === boardSha && sameRules(build.rules, rules) && build.vesk === VESK,
      );
      const current = asNow.find(isForFab);
      return {
        plan: board?.facts ? planPanel(board.facts, settings, fab) : null,
        lastBuild: current ?? asNow[0] ?? asSet.find(isForFab) ?? otherwise ?? null,
        buildCurrent: current !== undefined,
        drcCurrent: asNow.length > 0,
      };
    };
    const made = saved?.made;
    const standing = saved ? builds.find(({ id }) => id === saved.buildId) : (madeWith(settings)[0] ?? builds[0]);
    const former = made ?? standing;
    // The assembly type is the profile's, and no setting of a panel.
    const own = former && { ...former.settings, assembly: settings.assembly };
    const proposedFor = (id: string) => proposeSettings(board?.facts ?? null, fabOf(id), settings.assembly);
    const byFab = defaults && isDeepStrictEqual(own, proposedFor(standing?.fab ?? LEGACY_FAB));
    return {
      settings,
      defaults,
      // A later trial with other settings is not what the page and its settings speak of.
      ...judged(settings, builds[0]),
      standing:
        own && !isDeepStrictEqual(own, settings)
          ? { settings: own, ...(byFab && { byFab }), ...judged(own, standing) }
          : null,
      planError,
      kikit: kikit.status,
      saved,
      stale: saved !== null && saved.sourceSha !== boardSha,
      otherSettings:
        made !== undefined && !(isDeepStrictEqual(made.settings, settings) && sameRules(made.rules, rules)),
      // Older versions did not keep the hash, and made some zones otherwise.
      otherVesk: saved !== null && made?.scripts !== SCRIPTS_SHA,
      edited: await isEdited(root, saved, this.cacheDir(projectId)),
      building: this.#running.has(projectId),
      boardSha,
    };
  }

  /** A patch's assembly type is the profile's to keep. */
  async set(
    projectId: string,
    patch: unknown,
    { replace = false }: { replace?: boolean | undefined } = {},
  ): Promise<PanelStatus> {
    const given = checked(patchSchema, patch ?? {});
    const { board } = await this.#boardIfAny(projectId);
    await settingsWrite(this.#options, projectId, "panel settings", async () => {
      const { root, basis, fab, settings, otherCut, saved } = await this.#stored(projectId, board);
      const base = replace
        ? { settings: proposeSettings(board?.facts ?? null, fab, settings.assembly) }
        : { settings, otherCut };
      const changed = changePanel(base, given);
      if (given.assembly) await changeProfile(root, basis, { assembly: { type: given.assembly } });
      await writePanelFile(root, { ...changed, saved, assembly: given.assembly ? null : basis.panelAssembly });
    });
    return this.status(projectId);
  }

  /** The KiKit for the KiCad of the project's board. */
  async kikit(projectId: string): Promise<KikitLookup> {
    return this.#findKikit((await this.board(projectId)).fab.kicad ?? NEWEST_KICAD);
  }

  /** For an agent; the person's install goes through the setup, which shows its progress. */
  async install(projectId: string): Promise<KikitStatus> {
    const { status, host } = await this.kikit(projectId);
    if (status.state === "ready") return status;
    if (!host) throw new Error(status.error ?? NO_KICAD);
    await installKikit(this.#options.dataDir, host, { signal: this.#closing.signal });
    return (await this.kikit(projectId)).status;
  }

  /**
   * Joins the project's build when one is under way, and begins another if that one is not of the settings as they are.
   */
  build(projectId: string, threadId: string | null, signal?: AbortSignal): Promise<PanelBuild> {
    const known = this.#running.get(projectId);
    if (known)
      return known.done.then(async (build) => {
        const { buildCurrent, lastBuild } = await this.status(projectId);
        return buildCurrent && lastBuild!.id === build.id ? build : this.build(projectId, threadId, signal);
      });
    const tell = (step: BuildStep) => {
      running.step = step;
      for (const follower of running.followers) follower(step);
    };
    const stop = AbortSignal.any([this.#closing.signal, ...(signal ? [signal] : [])]);
    const done = this.#build(projectId, threadId, stop, tell).finally(() => this.#running.delete(projectId));
    const running: RunningBuild = { done, since: Date.now(), step: null, followers: new Set() };
    this.#running.set(projectId, running);
    return done;
  }

  async buildForPerson(projectId: string): Promise<PanelBuild | BlockedBuild> {
    try {
      return await this.build(projectId, null);
    } catch (error) {
      if (error instanceof KikitMissing && error.status.state === "missing")
        return { blocked: "kikit-missing", kikit: error.status };
      throw error;
    }
  }

  /** Tells the step that the build is on, and each next one, until the answer is called. */
  follow(projectId: string, follower: (step: BuildStep) => void): () => void {
    const running = this.#running.get(projectId);
    running?.followers.add(follower);
    if (running?.step) follower(running.step);
    return () => running?.followers.delete(follower);
  }

  buildingSince(projectId: string): number | null {
    return this.#running.get(projectId)?.since ?? null;
  }

  cacheDir(projectId: string): string {
    if (!isPlainId(projectId)) throw new Error("Invalid project.");
    return join(this.#options.dataDir, "cache", "panels", projectId);
  }

  /** The newest first. */
  async builds(projectId: string): Promise<PanelBuild[]> {
    return listBuilds(this.cacheDir(projectId));
  }

  /** A build's file by its role. */
  async file(projectId: string, buildId: string, role: string): Promise<string | null> {
    const build = await this.#buildOf(projectId, buildId);
    return build && buildFile(this.cacheDir(projectId), build, role);
  }

  /** A copy of a build's board whose 3D models can be found. */
  async board3d(projectId: string, buildId: string): Promise<string> {
    const build = await this.#buildOf(projectId, buildId);
    const pcb = build && buildFile(this.cacheDir(projectId), build, "pcb");
    if (!pcb) throw new Error(`No panel build ${buildId}.`);
    const copy = join(this.cacheDir(projectId), buildId, "view3d", basename(pcb));
    if (await exists(copy)) return copy;
    const { root, design } = await this.#options.design(projectId);
    await mkdir(dirname(copy), { recursive: true });
    await fabThread.call(JOBS, named<typeof copyFor3d>("copyFor3d"), [
      pcb,
      copy,
      join(root, panelFolder(design), ".."),
      build.settings.cuts.type === "vcut",
    ]);
    return copy;
  }

  async save(projectId: string, by: Actor, options: SaveOptions = {}): Promise<{ files: string[]; folder: string }> {
    if (by.kind === "agent" && by.review)
      throw new Error("In a Staged or Plan chat the panel is a preview: the person saves it from the Fab stage.");
    return settingsWrite(this.#options, projectId, "panel saved", async () => {
      const board = await this.board(projectId);
      const { root, basis, settings, otherCut, saved: last } = await this.#stored(projectId, board);
      const openInKicad = (paths: string[]) => this.#options.openInKicad(root, paths);
      const saving = { ...options, board, by, last, cacheDir: this.cacheDir(projectId), openInKicad };
      const builds = (await this.builds(projectId)).map((build) => asHashedNow(build, board.src));
      const saved = await saveBuild(builds, saving);
      await writePanelFile(root, { settings, otherCut, saved, assembly: basis.panelAssembly });
      const { buildId, files } = saved;
      this.#options.commit({
        type: "PanelSaved",
        projectId,
        threadId: by.kind === "agent" ? by.threadId : null,
        buildId,
        files,
      });
      return { files, folder: panelFolder(board.design) };
    });
  }

  /** Stops the builds and installs under way. */
  close(): void {
    this.#closing.abort();
  }

  async #findKikit(major: number): Promise<KikitLookup> {
    return findKikit(this.#options.dataDir, major, await this.#options.kicads());
  }

  async #build(
    projectId: string,
    threadId: string | null,
    signal: AbortSignal,
    onProgress: (step: BuildStep) => void,
  ): Promise<PanelBuild> {
    const board = await this.board(projectId);
    const { facts } = board;
    if (!facts) throw new Error(board.factsError!);
    const { settings, fab } = await this.#stored(projectId, board);
    const found = await this.#findKikit(facts.kicad);
    if (!found.env) throw new KikitMissing(found.status);
    // A Python that belongs to no known KiCad brings no kicad-cli.
    const kicad = found.env.kicad ?? ofMajor(await this.#options.kicads(), facts.kicad);
    if (!kicad) throw new Error(NO_KICAD);

    const kikit = { env: found.env, version: found.status.version! };
    const cacheDir = this.cacheDir(projectId);
    const build = await buildPanel({
      board: { ...board, facts },
      settings,
      fab,
      cacheDir,
      now: () => this.#options.now(),
      kicad,
      kikit,
      signal,
      onProgress,
    });
    const { id: buildId, ok, summary, findings, files } = build;
    if (!this.#closing.signal.aborted)
      this.#options.commit({
        type: "PanelBuilt",
        ...{ projectId, threadId, buildId, ok, boards: summary?.boards ?? 0 },
        ...countFindings(findings),
        ...(summary && { width: summary.width, height: summary.height }),
        preview: files.preview !== undefined,
      });
    return build;
  }

  async #buildOf(projectId: string, buildId: string): Promise<PanelBuild | null> {
    return isPlainId(buildId) ? readBuild(join(this.cacheDir(projectId), buildId)) : null;
  }

  async #boardIfAny(projectId: string): Promise<{ board: BoardReading | null; planError: string | null }> {
    try {
      const board = await this.board(projectId);
      return { board, planError: board.factsError };
    } catch (error) {
      return { board: null, planError: messageOf(error) };
    }
  }

  /** panel.json as it counts: with the profile's assembly type, for the fab in use. */
  async #stored(projectId: string, board: BoardReading | null) {
    const { root, design } = board ?? (await this.#options.design(projectId));
    const fab = await fabInUse(root, async () => board);
    const file = await readPanelFile(root, board?.facts ?? null, fab);
    const { settings, otherCut, defaults, saved } = file;
    const basis = { board: board?.fab ?? null, panelAssembly: file.assembly };
    const { profile } = await currentProfile(root, basis);
    const assembly = profile.assembly.type;
    const own = trusted(saved, design);
    const proposed = proposeSettings(board?.facts ?? null, fab, assembly);
    const counting = defaults ? proposed : { ...settings, assembly };
    return {
      root,
      fab,
      basis,
      defaults: isDeepStrictEqual(counting, proposed),
      settings: counting,
      otherCut,
      saved: own && asHashedNow(own, board?.src),
    };
  }
}

/** The chosen one, for which the board is not read; else the one that the board names. */
async function fabInUse(root: string, read: () => Promise<BoardReading | null>): Promise<Fab> {
  const chosen = (await readChoices(root))?.fab;
  if (chosen !== undefined) return fabOf(chosen);
  return inferFab((await read())?.fab ?? null).fab;
}
