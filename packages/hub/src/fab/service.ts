// The fab's side of a project: its profile, the settings of its order files, the files themselves, and the notes for
// the order form. It keeps nothing between calls. What clients and agents send is checked here.

import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { LeftOffReason } from "@gavrovesk/protocol/orderfiles";
import { messageOf } from "@gavrovesk/protocol/text";
import type {
  FabFinding,
  FabProfile,
  FabSettings,
  OrderFilesRequest,
  OrderFilesResult,
  OrderNotesResult,
  OrderTarget,
  OutdatedOrder,
  ProfileStatus,
} from "@gavrovesk/protocol/wire/fab";
import type { PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { z } from "zod";
import { giveWay } from "../giveway.js";
import { logFailure } from "../hub/core.js";
import { readProject } from "../kicad/project.js";
import { namedOhms } from "../layout/classify/rows.js";
import { givenClasses } from "../layout/walk/project.js";
import type { BoardReading } from "../panel/reading.js";
import { readPanelFile } from "../panel/settings.js";
import { panelHashes } from "../panel/source.js";
import { boughtSha, leftOffFindings, valueFindings, withoutNumber } from "./assembly.js";
import { checked } from "./entry.js";
import { besideSchematic, bySchematic, numberless, numbersBehind, type OrderedDesign, onlyOnBoard } from "./gap.js";
import { orderNotes } from "./notes.js";
import { givenNumbers, noteNumbers } from "./numbers.js";
import type { Actor, FabOutputsOptions } from "./outputs/host.js";
import { judgedNow, orderedPanel } from "./outputs/panel.js";
import { orderFilesIn, savedPanel } from "./outputs/places.js";
import { pluginFolders, tidyRefs, writeOrderFiles } from "./outputs/write.js";
import { chosenIn, faultOf, lastWritten, type WrittenOrder } from "./outputs/written.js";
import { over } from "./profile/patch.js";
import {
  copperTexts,
  finishOfBoard,
  numberFindings,
  profileFindings,
  profileOptions,
  type SeedBasis,
} from "./profile.js";
import { type Fab, fabOf, fabSummary, sourcingLabel } from "./registry.js";
import { pluginTable } from "./rotations.js";
import {
  changeProfile,
  currentProfile,
  readChoices,
  readFabSettings,
  settingsWrite,
  writeFabSettings,
} from "./settings.js";

export type { Actor, FabOutputsOptions } from "./outputs/host.js";

const partsShape = { leaveOff: z.array(z.string()).optional(), rotations: z.record(z.string(), z.number()).optional() };
const folders = z.object({ board: z.string(), panel: z.string() }).partial();
const patchSchema = z.object({ ...partsShape, folder: folders.optional() });
const requestSchema = z.object({
  target: z.enum(["board", "panel"]),
  panel: z.enum(["saved", "build"]).optional(),
  folder: z.string().optional(),
  replace: z.string().optional(),
  ...partsShape,
});

interface ProjectReading {
  root: string;
  design: Design;
  reading: BoardReading | null;
  boardError: string | null;
  basis: SeedBasis;
}

/** By which numbers a project's parts are bought. */
export interface Sourcing {
  /** The one by which the fab buys the part, "MPN" or a distributor; null for a part that is bought by any. */
  numberFor(ref: string): string | null;
  /** False for bare copper and all else that the board keeps out of the BOM, such as test pads. */
  isBought(ref: string): boolean;
}

/** A part without a place in the placement files may still be bought, to be mounted by hand. */
const UNBOUGHT: readonly (LeftOffReason | undefined)[] = [
  "excluded from the BOM",
  "excluded from BOM and placement",
  "board only",
  "no solder paste on its pads",
  "DNP by its value",
  "DNP by a field",
  "a mounting hole",
  "a via",
  "a fiducial",
];

const ORDER_TARGETS: readonly OrderTarget[] = ["board", "panel"];

type AskedPanel = OrderFilesRequest["panel"];

export class FabOutputs {
  readonly #host: FabOutputsOptions;

  constructor(host: FabOutputsOptions) {
    this.#host = host;
  }

  fab(projectId: string): Promise<Fab> {
    return this.#host.panels.fab(projectId);
  }

  /**
   * The chosen fab buys the parts that it assembles, by its own kind of number alone. Whoever mounts the others buys them
   * by any, and so does everybody before a fab is chosen.
   */
  async sourcing(projectId: string): Promise<Sourcing> {
    const { root, reading: board, basis } = await this.#read(projectId);
    const chosen = await readChoices(root);
    const keptOut = board?.allParts.filter(({ out }) => out) ?? [];
    const unbought = new Set(keptOut.flatMap(({ ref, out }) => (UNBOUGHT.includes(out) ? ref : [])));
    const isBought = (ref: string) => !unbought.has(ref);
    const { profile } = await currentProfile(root, basis);
    if (chosen?.fab === undefined || profile.assembly.type === "none") return { numberFor: () => null, isBought };
    const fab = fabOf(profile.fab);
    const { leaveOff } = (await readFabSettings(root, fab)).outputs;
    const others = new Set([...tidyRefs(leaveOff), ...keptOut.map(({ ref }) => ref)]);
    return { numberFor: (ref) => (others.has(ref) ? null : sourcingLabel(fab)), isBought };
  }

  /** The parts that order files lack for another reason than their numbers; none of bare boards. */
  async leftOff(projectId: string): Promise<ReadonlyMap<string, LeftOffReason>> {
    const { root, reading, basis } = await this.#read(projectId);
    const { profile } = await currentProfile(root, basis);
    if (profile.assembly.type === "none") return new Map();
    const { leaveOff } = (await readFabSettings(root)).outputs;
    return new Map([
      ...(reading?.allParts.flatMap(({ ref, out }) => (out ? [[ref, out] as const] : [])) ?? []),
      ...tidyRefs(leaveOff).map((ref) => [ref, "on the leave-off list"] as const),
    ]);
  }

  async settings(projectId: string): Promise<FabSettings> {
    const { root } = await this.#host.design(projectId);
    return readFabSettings(root, await this.fab(projectId));
  }

  async setSettings(projectId: string, raw: unknown): Promise<FabSettings> {
    const { leaveOff, rotations, folder } = checked(patchSchema, raw);
    const { root } = await this.#host.design(projectId);
    const fab = await this.fab(projectId);
    return settingsWrite(this.#host, projectId, "fab outputs", async () => {
      const { outputs } = await readFabSettings(root, fab);
      const patch = { leaveOff: leaveOff && tidyRefs(leaveOff), rotations, folder: over(outputs.folder, folder) };
      const settings: FabSettings = { version: 1, outputs: over(outputs, patch) };
      await writeFabSettings(root, settings, fab);
      return settings;
    });
  }

  async profile(projectId: string): Promise<ProfileStatus> {
    return this.#status(await this.#read(projectId));
  }

  async setProfile(projectId: string, patch: unknown, { reset = false } = {}): Promise<ProfileStatus> {
    const read = await this.#read(projectId);
    await settingsWrite(this.#host, projectId, "fab profile", () =>
      changeProfile(read.root, read.basis, patch ?? {}, reset),
    );
    return this.#status(read);
  }

  /**
   * `written` are order files that were just made, of the panel that was `asked` for: a preview
   * is not found in the project.
   */
  async notes(
    projectId: string,
    target: OrderTarget,
    { toAgent, written, asked }: { toAgent?: boolean; written?: OrderFilesResult; asked?: AskedPanel } = {},
  ): Promise<OrderNotesResult> {
    const findings = this.#host.findings(projectId).catch(logFailure("Reading what the design's checks found"));
    const classes = this.#host.classes(projectId).catch(logFailure("Reading the layout plan"));
    const read = await this.#read(projectId);
    const { root, design, reading } = read;
    const profile = await this.#status(read);
    const panel = target === "panel" ? await this.#host.panels.status(projectId) : null;
    const fab = fabOf(profile.fab.id);
    // An older board's panel may have other parts.
    const ordered = panel?.stale ? null : this.#ordered(projectId, read, profile.profile);
    const last = await lastWritten(this.#host.dataDir, projectId, target, root, fab);
    const saved = panel && (await savedPanel(root, panel, asked ?? lastTaken(panel, last)));
    const build = panel && (await orderedPanel(panel, saved, fab, reading?.src.rules));
    const isLast = panel?.buildCurrent && build?.buildId === panel.lastBuild!.id && !build.edited;
    const planned = (saved && judgedNow(panel!, reading?.facts, fab)) ?? panel?.plan?.findings;
    const { outputs } = await readFabSettings(root, fab);
    // A folder that is set outside the project holds no order files.
    const none = { sent: [], plots: [] };
    const found = last ? none : await orderFilesIn(root, design, outputs.folder[target], panel).catch(() => none);
    const others = found.sent;
    const filesFault = last && (await this.#faultIn(last, read, profile.profile, panel, saved));
    const previewed = written?.files.map(({ path }) => path).filter((path) => !path.endsWith("/")) ?? [];
    const now = await ordered;
    return orderNotes({
      target,
      toAgent,
      profile,
      board: reading?.facts ?? null,
      controlled: (await classes) ?? null,
      namedForOhms: givenClasses(await readProject(root, design.pro)).filter((name) => namedOhms(name) !== null),
      markers: reading?.markers ?? [],
      antennas: reading?.antennas ?? [],
      panel,
      build,
      panelFindings: (isLast ? panel.lastBuild!.findings : planned) ?? [],
      files: last?.there ?? others,
      filesFault,
      filesChanged: last?.changed ?? others,
      filesMissing: last?.missing ?? [],
      otherPlots: others.length > 0 ? [] : found.plots,
      filesElsewhere: (last?.older ?? []).flatMap(([path, sha]) =>
        reading && ![reading.src.sha, ...reading.src.former].includes(sha) ? path : [],
      ),
      written: last && {
        ...last.answer,
        findings: now ? besideSchematic(last.answer.findings, now) : last.answer.findings,
      },
      compared: now ? await bySchematic(now) : filesFault ? [] : (last?.compared ?? []),
      design: (await findings) ?? null,
      preview: written?.preview ? { folder: written.folder, files: previewed } : null,
    });
  }

  /** As the notes have it, without the rest of them. */
  async outdated(projectId: string): Promise<OutdatedOrder[]> {
    const read = await this.#read(projectId);
    const { root, basis } = read;
    const { profile } = await currentProfile(root, basis);
    const fab = fabOf(profile.fab);
    const outdated: OutdatedOrder[] = [];
    for (const target of ORDER_TARGETS) {
      const last = await lastWritten(this.#host.dataDir, projectId, target, root, fab);
      if (!last) continue;
      const panel = target === "panel" ? await this.#host.panels.status(projectId) : null;
      const saved = panel && (await savedPanel(root, panel, lastTaken(panel, last)));
      const why = await this.#faultIn(last, read, profile, panel, saved);
      if (why !== null) outdated.push({ target, why });
    }
    return outdated;
  }

  /** `saved` is the panel that would be plotted, if that is the saved one. */
  async #faultIn(
    last: WrittenOrder,
    { root, reading }: ProjectReading,
    profile: FabProfile,
    panel: PanelStatus | null,
    saved: { file: string; buildId: string } | null,
  ): Promise<string | null> {
    const fab = fabOf(profile.fab);
    const isFormer = reading?.src.former.includes(last.sourceSha);
    const table = last.table && (await pluginTable(fab, last.table.kicad, await pluginFolders(this.#host)));
    return faultOf(last, {
      fab,
      bare: profile.assembly.type === "none",
      sourceSha: isFormer ? last.sourceSha : ((saved ? panel!.saved!.sourceSha : reading?.src.sha) ?? null),
      boughtSha: reading && !(saved && panel!.stale) ? boughtSha(reading.parts, fab) : null,
      plottedSha: saved && (await panelHashes(saved.file, panel!.saved!.written, last.plottedSha)).sha,
      buildId: saved?.buildId ?? (panel?.buildCurrent ? panel.lastBuild!.id : null),
      chosen: chosenIn((await readFabSettings(root, fab)).outputs, reading?.refs ?? []),
      table: table?.sha ?? null,
    });
  }

  /** `tell` hears what is being made. */
  async write(
    projectId: string,
    request: unknown,
    by: Actor,
    tell: (stage: string) => void = () => {},
  ): Promise<OrderFilesResult> {
    const asked = checked(requestSchema, request);
    const { root, basis } = await this.#read(projectId);
    const { profile } = await currentProfile(root, basis);
    return writeOrderFiles(this.#host, projectId, asked, by, profile.assembly.type === "none", tell);
  }

  /**
   * The part numbers that an order would have for other values than their parts', those that only the board has, and
   * those that it would lack; and the parts that it would leave off whatever their numbers. Null for bare boards, which
   * are ordered without any, and where the design can't be read.
   */
  async wrongNumbers(projectId: string): Promise<FabFinding[] | null> {
    const read = await this.#read(projectId);
    const { root, basis } = read;
    const { profile } = await currentProfile(root, basis);
    const ordered = await this.#ordered(projectId, read, profile);
    if (!ordered || ordered.bare) return null;
    const { netlist, placed, given, fab } = ordered;
    return [
      ...numbersBehind(netlist.parts, placed, fab),
      ...numberFindings(fab, numberless(netlist.parts, placed, fab)),
      ...leftOffFindings(placed, fab),
      ...onlyOnBoard(netlist.parts, placed, fab),
      ...(await valueFindings(netlist.parts, placed, given, fab)),
    ];
  }

  /** The design as it is now, to find what is wrong with an order by its schematic; null where that can't be known. */
  async #ordered(
    projectId: string,
    { root, design, reading }: ProjectReading,
    profile: FabProfile,
  ): Promise<OrderedDesign | null> {
    if (!reading) return null;
    const netlist = await this.#netlist(root, design);
    if (!netlist) return null;
    const fab = fabOf(profile.fab);
    const leaveOff = tidyRefs((await readFabSettings(root, fab)).outputs.leaveOff);
    return {
      netlist,
      refs: reading.refs,
      placed: reading.allParts.filter(({ ref }) => !leaveOff.includes(ref)),
      fab,
      bare: profile.assembly.type === "none",
      given: (holder) => givenNumbers(this.#host.dataDir, projectId, holder),
    };
  }

  async #netlist(root: string, { sch }: Design): Promise<OrderedDesign["netlist"] | null> {
    return sch === null ? { parts: [] } : this.#host.netlist(root, sch).catch(() => null);
  }

  /** A board that can't be read counts as none. */
  async #read(projectId: string): Promise<ProjectReading> {
    const { root, design } = await this.#host.design(projectId);
    let reading: BoardReading | null = null;
    let boardError: string | null;
    try {
      reading = await this.#host.panels.board(projectId);
      boardError = reading.factsError;
      // A large one takes tens of milliseconds to come from its thread, and its numbers as long.
      await giveWay();
      noteNumbers(this.#host.dataDir, projectId, "board", reading.allParts);
    } catch (error) {
      boardError = messageOf(error);
    }
    // Only a stored assembly type counts, so the fab that the defaults are for does not matter.
    const { assembly: panelAssembly } = await readPanelFile(root, null, fabOf());
    const basis: SeedBasis = { board: reading?.fab ?? null, panelAssembly };
    return { root, design, reading, boardError, basis };
  }

  async #status({ root, design, reading, boardError, basis }: ProjectReading) {
    const current = await currentProfile(root, basis);
    const fab = fabOf(current.profile.fab);
    const leaveOff = tidyRefs((await readFabSettings(root, fab)).outputs.leaveOff);
    const placed = reading?.allParts.filter(({ ref }) => !leaveOff.includes(ref)) ?? [];
    const isBare = current.profile.assembly.type === "none";
    const isLacking = !isBare && withoutNumber(placed, fab).length > 0;
    const { parts: drawn } = (isLacking && (await this.#netlist(root, design))) || { parts: [] };
    return {
      ...current,
      copper: copperTexts(current.profile, basis.board),
      boardFinish: finishOfBoard(fab, basis.board?.stackup),
      board: basis.board,
      boardError,
      findings: [
        ...numbersBehind(drawn, placed, fab),
        ...profileFindings(current.profile, basis.board, reading?.bottom, numberless(drawn, placed, fab)),
        ...(isBare ? [] : leftOffFindings(placed, fab)),
      ],
      fab: { ...fabSummary(fab), call: fab.call },
      options: profileOptions(fab),
    } satisfies ProfileStatus;
  }
}

/**
 * Where no panel is taken unasked: the saved one, if the last files were made from it in spite of the board as it is.
 */
const lastTaken = ({ edited, stale, saved, boardSha }: PanelStatus, last: WrittenOrder | null): AskedPanel =>
  edited && stale && last?.buildId === saved!.buildId && last.boardSha === boardSha ? "saved" : undefined;
