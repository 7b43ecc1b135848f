// The hub's one place for panels. It keeps the reading of each project's board, which the order files use too. Planning,
// building and saving a panel are not built yet, and are refused.

import type { Author } from "@gavrovesk/protocol/events";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { KikitStatus, PanelBuild, PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { type Fab, fabOf, fabs, inferFab } from "../fab/registry.js";
import { orderMarker } from "../fab/rules.js";
import { readProfile } from "../fab/settings.js";
import { fabThread } from "../fab/thread.js";
import { notBuilt } from "../hub/core.js";
import { named } from "../threads.js";
import type { BoardReading, readBoard } from "./reading.js";
import { sourceSha } from "./source.js";

const READING = new URL("./reading.js", import.meta.url).href;

export interface PanelServiceOptions {
  /** The project's folder, also while it holds no design. */
  root(projectId: string): string;
  design(projectId: string): Promise<{ root: string; design: Design }>;
}

export interface KikitState {
  status: KikitStatus;
  kicad: { major: number } | null;
}

export class PanelService {
  readonly #options: PanelServiceOptions;
  /** By project. `key` names the board and its hash; those who ask while it is read share the one reading. */
  readonly #readings = new Map<string, { key: string; reading: Promise<BoardReading> }>();

  constructor(options: PanelServiceOptions) {
    this.#options = options;
  }

  /** The board as it is saved now. Fails when there is none, or it can't be read. */
  async board(projectId: string): Promise<BoardReading> {
    const { root, design } = await this.#options.design(projectId);
    const keyOf = (sha: string) => JSON.stringify([root, design, sha]);
    const key = keyOf(await sourceSha(root, design));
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
      ({ src }) => (entry.key = keyOf(src.sha)),
      () => (entry.key = ""),
    );
    return entry.reading;
  }

  /** The fab in use: the saved profile's, for which the board is not read; else the one that the board names. */
  async fab(projectId: string): Promise<Fab> {
    const saved = await readProfile(this.#options.root(projectId));
    if (saved) return fabOf(saved.fab);
    const board = await this.board(projectId).catch(() => null);
    return inferFab(board?.fab ?? null, board?.parts).fab;
  }

  status: (projectId: string) => Promise<PanelStatus> = refuse;
  set: (projectId: string, patch: unknown, options: { replace: boolean }) => Promise<PanelStatus> = refuse;
  buildForPerson: (projectId: string) => Promise<PanelBuild> = refuse;
  save: (
    projectId: string,
    by: Author,
    options: { buildId?: string; force: boolean; overwrite: boolean },
  ) => Promise<{ files: string[]; folder: string }> = refuse;
  /** A build's file by its role. */
  file: (projectId: string, buildId: string, role: string) => Promise<string | null> = refuse;
  /** The KiKit for the KiCad of the project's board. */
  kikit: (projectId: string) => Promise<KikitState> = refuse;
  /** A copy of a build's board whose 3D models can be found. */
  board3d: (projectId: string, buildId: string) => Promise<string> = refuse;
}

const refuse = (): Promise<never> => Promise.reject(notBuilt("Building panels"));
