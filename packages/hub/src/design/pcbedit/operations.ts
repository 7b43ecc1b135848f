// Carries out the operations of one `pcb_edit` call in memory, in their order, each on what those before it left. Any
// that can't be done refuses the whole call.

import { join } from "node:path";
import { BoardFile, type FootprintInfo, shapeDistance } from "@gavrovesk/kicad/board";
import { EditError, textOf } from "@gavrovesk/kicad/errors";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import {
  type BoardExpectation,
  type BoardItemOp,
  type BoardItemsResult,
  editItems,
  zoneNode,
} from "@gavrovesk/kicad/pcbops";
import { editBoard, type RenameNetsOp } from "@gavrovesk/kicad/pcbsync";
import {
  type ConnectResult,
  copperCutOff,
  copperItems,
  copperServing,
  padsOf,
  ripUpSet,
  servedNear,
  stretches,
  withHanging,
} from "@gavrovesk/kicad/route";
import type { Box } from "@gavrovesk/protocol/box";
import { unreadText } from "@gavrovesk/protocol/kicad/sheets";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round1, round3 } from "@gavrovesk/protocol/rounding";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import type { Reason, Refused } from "@gavrovesk/protocol/wire/design";
import { type HashedText, nullIfMissing, readHashed } from "../../files.js";
import { listSchematics, unreadSheets } from "../../kicad/designs.js";
import { undrawnParts } from "../../kicad/undrawn.js";
import { barriersOnBoard } from "../../layout/barriers.js";
import { offBoard } from "../../layout/checks/survey.js";
import { groupNets, zoneFit } from "../../layout/copperfit.js";
import { drainedPads } from "../../layout/drained.js";
import {
  clearInset,
  hidesFace,
  insetToEdge,
  isMount,
  leftByOutline,
  mouthInset,
  shoulderInset,
} from "../../layout/edges.js";
import { movesFixed, oneSideDecision } from "../../layout/gate.js";
import type { ClassRow } from "../../layout/model.js";
import { IMPEDANCE_JSON, keepClasses, netclassWrite } from "../../layout/netclasses.js";
import { openingOps } from "../../layout/place/walled.js";
import { rule } from "../../layout/rules.js";
import { type ArmField, armFields, barredBy, farFrom, isBehind } from "../../layout/slots.js";
import { boardMajor } from "../../layout/walk/project.js";
import { LARGE } from "../around/large.js";
import { changesPads } from "../boardend.js";
import { connectOffLoop } from "../connectpool.js";
import { isRouted } from "../copper/routed.js";
import type { CopperSettings, ThinTrack } from "../copper/types.js";
import {
  type CopperStep,
  connectJob,
  connectLayer,
  copperOps,
  inBoardNames,
  rulesOf,
  thinFaults,
  zoneNet,
} from "../copper.js";
import type { ConnectOp, EdgeOp, TrackOp } from "../pcbops/types.js";
import {
  type CopperOp,
  copperOn,
  drilledThrough,
  freshShorts,
  isArranged,
  isKind,
  isSearch,
  isStill,
  itemOps,
  itemsUnder,
  type NetclassesOp,
  padsOnPads,
  shortLines,
  shortsAt,
  shortTexts,
  standsAt,
  thatMove,
  withLeads,
} from "../pcbops.js";
import { hasFills, refill } from "../refill.js";
import type { PcbOp } from "../types.js";
import type { EditJob, HubCalls } from "./job.js";
import { copperSettings } from "./settings.js";
import { syncOps } from "./sync.js";
import { likeNotes, stoodBetween } from "./widths.js";

/** How near to a pad's middle copper ends there, in mm. */
const AT_PAD = 0.1;

/** The sentence that refuses a call. */
export class Refusal extends Error {
  constructor(
    sentence: string,
    readonly reasons?: readonly Reason[],
  ) {
    super(sentence);
  }

  answer(): Refused {
    const { message: error, reasons } = this;
    return { ok: false, error, ...(reasons && { reasons }) };
  }
}

export const refuse = (sentence: string): never => {
  throw new Refusal(sentence);
};

/** Refuses a call for what KiCad finds on the changed board. */
export function refuseFound(reason: Reason & { found: readonly string[] }): never {
  const text = `Not done: ${reason.text}. Nothing was written.`;
  throw new Refusal(textOf({ ...reason, text }), [reason]);
}

/** Null when there is no such file. */
const readText = (root: string, file: string) => readHashed(join(root, file)).catch(nullIfMissing);

/** The design as a call finds it. */
export interface Start {
  project: HashedText | null;
  /** The board's text to work on; its hash is that of the file. */
  board: HashedText | null;
  read: BoardFile | null;
  /** The text is KiCad's copy, which holds unsaved work. */
  fromEditor: boolean;
}

export async function readStart({ root, design, ops, open, boardSha }: EditJob, hub: HubCalls): Promise<Start> {
  const [project, board] = await Promise.all([
    readText(root, design.pro),
    design.pcb === null ? null : readText(root, design.pcb),
  ]);
  if (boardSha && board?.hash !== boardSha)
    refuse("Not done: the board changed while this step was worked out. Nothing was written; repeat the call.");
  const asks = open && board !== null && ops.some((op) => !isKind(op, "project"));
  const copy = asks ? await hub.openBoard() : null;
  const text = copy ?? board?.text;
  return {
    project,
    board: copy === null ? board : { text: copy, hash: board!.hash },
    read: text === undefined ? null : readBoard(design.pcb!, text),
    fromEditor: copy !== null,
  };
}

/** What the operations made of the design, and what KiCad must read of it. */
export interface Edited {
  /** The board before and after; null without one. */
  start: BoardFile | null;
  board: BoardFile | null;
  /** The operations as they were carried out. */
  ops: PcbOp[];
  project: string | null;
  /** The impedance targets as they were read and as they are to be. */
  targets: { before: HashedText | null; after: string } | null;
  /** What the operations did, and what the checks found, in lines. */
  summary: string[];
  checks: string[];
  /** Those of the summary that tell what no operation says: copper that went with a part, or another place for it. */
  unasked: string[];
  /** Those by which an operation says that it changed nothing. */
  idle: string[];
  /** Those of which one operation of the call may have dozens. */
  many: string[];
  /** Whether an operation has changed the board, which later ones may have put back. */
  touched: boolean;
  warnings: string[];
  parts: BoardExpectation[];
  copper: CopperStep[];
  /** The outline that was drawn. */
  outline: Box | null;
  /** The nets that the call works on. */
  nets: Set<string>;
  segments: number;
  vias: number;
  layers: Set<string>;
  /** The tracks and vias that were cleared, by their uuids. */
  cleared: string[];
  wroteCopper: boolean;
  /** Copper went or parts moved, so that zones can spread. */
  vacated: boolean;
  needsFill: boolean;
  /** The rows of the class table that were written, all of them without ids. */
  classes: { ids?: readonly string[] } | null;
}

/** The parts that an operation names. */
export function partsOf(op: PcbOp): readonly string[] {
  if ("refs" in op) return op.refs;
  return "ref" in op && op.ref !== undefined ? [op.ref] : [];
}

const isByItem = (op: PcbOp): boolean => op.op === "remove_copper" && op.uuids !== undefined;

/** What somebody draws by hand, each without the others. */
const DRAWN: ReadonlySet<PcbOp["op"]> = new Set(["track", "pair", "via"]);

/** Whether an operation tells of dozens of things, or is one of dozens that stand for a single one of the call. */
const hasMany = (op: PcbOp): boolean =>
  op.op === "sync" || (op.op === "track" && (op.routed === true || op.repeated === true));

/** The parts that are placed with their blocks. */
export const arrangedIn = ({ memory, ops }: EditJob): string[] =>
  memory ? [] : ops.filter((op) => isArranged(op) && !isStill(op)).flatMap(partsOf);

export async function carryOut(job: EditJob, start: Start, hub: HubCalls, signal: AbortSignal): Promise<Edited> {
  const missed: string[] = [];
  try {
    return await carriedOut(job, start, hub, signal, missed);
  } catch (error) {
    if (!(error instanceof Refusal) || missed.length === 0) throw error;
    throw new Refusal(`${error.message}\nEarlier in this call: ${firstFew(missed, 4, "; ")}.`, error.reasons);
  }
}

/** @param missed gets what removals say that found no copper, which may be what a later operation is refused for */
async function carriedOut(
  job: EditJob,
  start: Start,
  hub: HubCalls,
  signal: AbortSignal,
  missed: string[],
): Promise<Edited> {
  const { layout } = job;
  const fixed = movesFixed(layout, job.ops);
  if (fixed !== null) refuse(fixed);
  const { read } = start;
  const edited: Edited = {
    start: read,
    board: read,
    ops: [],
    project: start.project?.text ?? null,
    targets: null,
    summary: [],
    checks: [],
    unasked: [],
    idle: [],
    many: [],
    touched: false,
    warnings: [],
    parts: [],
    copper: [],
    outline: null,
    nets: new Set(),
    segments: 0,
    vias: 0,
    layers: new Set(),
    cleared: [],
    wroteCopper: false,
    vacated: false,
    needsFill: false,
    classes: null,
  };

  const settings = copperSettings(layout, edited.project, job.kicadClasses, read);
  const run = new Operations(job, edited, hub, settings, signal);
  // What else can't be drawn is told in the same answer.
  const refused = new Map<string, Reason>();
  // Of the operations, only a sync changes which nets there are.
  let named = read;
  for (const op of job.ops) {
    if (refused.size > 0 && op.op === "connect") continue;
    const before = edited.board?.text;
    const told = edited.summary.length;
    try {
      edited.ops.push(await run.carryOut(named ? inBoardNames(named, op, job.called?.names) : op));
      if (edited.board?.text !== before) edited.touched = true;
      else if (!isKind(op, "project")) edited.idle.push(...edited.summary.slice(told));
      // Made again, a removal finds nothing: its items have gone one by one before it.
      if (op.op === "remove_copper" && edited.board?.text === before && !edited.ops.some(isByItem))
        missed.push(...edited.summary.slice(told));
      if (edited.board?.text !== before && hasMany(op)) edited.many.push(...edited.summary.slice(told));
      if (op.op === "sync") named = edited.board;
    } catch (error) {
      const isDrawn = DRAWN.has(op.op);
      // It may only follow from what was refused before.
      if (refused.size > 0 && (!isDrawn || error instanceof Refusal)) break;
      if (error instanceof Refusal) throw error;
      const { message } = error as Error;
      refused.set(message, error instanceof EditError ? error.reason : { text: message });
      if (!isDrawn) break;
    }
  }
  // Only with all that is drawn it is known what flows through a branch.
  if (refused.size === 0) for (const text of run.tooThin()) refused.set(text, { text });
  if (refused.size > 0) throw new Refusal(`Not done: ${[...refused.keys()].join("\n")}`, [...refused.values()]);
  if (job.opens && edited.board) {
    const { ops, notes } = openingOps(edited.board, arrangedIn(job), { layout, settings: run.settings });
    for (const op of ops) edited.ops.push(await run.carryOut({ ...op, arranged: true }));
    edited.warnings.push(...notes);
  }
  refuseDrilled(edited);
  edited.warnings.push(
    ...run.unclassed(),
    ...run.leftUnderPads(),
    ...strayHoles(edited),
    ...strayParts(edited, job),
    ...outsideOutline(edited),
    ...shorts(edited),
    ...drained(edited),
    ...behindPins(edited, job),
    ...farFromPins(edited, job),
    ...barred(edited, job),
  );
  return edited;
}

/**
 * Refuses a part that was put onto another net's track or pad, or drilled through a track. Of those that were placed
 * with their block it tells, and of tracks that were to be left.
 */
function shorts({ start, board, ops }: Edited): string[] {
  const moved = ops.flatMap((op) =>
    isKind(op, "part", "parts")
      ? partsOf(op).map((ref) => ({ ref, left: op.tracks === "leave", arranged: isArranged(op) }))
      : [],
  );
  return moved.flatMap(({ ref, left, arranged }) => {
    const onPads = freshShorts(padsOnPads, start!, board!, ref);
    const [onPad] = onPads;
    if (onPad && !arranged)
      refuse(
        `Not done: that puts ${onPad.text}, a short. Place it elsewhere, or move ${onPad.other} away in the same edit.`,
      );
    const fresh = freshShorts(shortsAt, start!, board!, ref);
    const [short] = fresh;
    if (short && !arranged && !left)
      refuse(
        `Not done: that puts ${short.text}, ${short.isCut ? "which cuts it" : "a short"}. Place it elsewhere, or take that copper off first (remove_copper before it in the same call).`,
      );
    // KiCad gives a track that leads to no other pad the net of this one, without a word.
    const isUntold = ({ net, isCut }: (typeof fresh)[number]) =>
      left && !isCut && board!.footprint(ref)!.pads.some((pad) => pad.net === net);
    const untold = fresh.filter(isUntold);
    const told = fresh.filter((each) => !isUntold(each));
    return [
      ...shortLines(ref, onPads, told, "remove_copper"),
      ...(untold.length > 0
        ? [
            `Left on another pad’s copper: ${shortTexts(untold)}. Take that off (remove_copper), or place ${ref} elsewhere.`,
          ]
        : []),
    ];
  });
}

/** The pads that parts were put onto vias with. */
function drained({ start, board, ops }: Edited): string[] {
  const moved = new Set(ops.flatMap((op) => (isKind(op, "part", "parts") ? partsOf(op) : [])));
  const now = board && moved.size > 0 ? drainedPads(board, undefined, moved) : [];
  if (now.length === 0) return [];
  const had = drainedPads(start!, undefined, moved).map(({ ref, pad }) => `${ref}.${pad}`);
  const fresh = now.flatMap(({ ref, pad, at }) =>
    had.includes(`${ref}.${pad}`) ? [] : `${ref}.${pad} (${at.join(", ")})`,
  );
  if (fresh.length === 0) return [];
  return [
    `Over a via’s hole, into which the solder runs: ${firstFew(fresh, 8, "; ")}. Place the part elsewhere or set the via beside the pad, unless vias are ordered filled.`,
  ];
}

/** The parts that were put beside a pin, but on the other side of the board. */
function behindPins({ board }: Edited, { ops, layout }: EditJob): string[] {
  const behind = ops.flatMap((op) =>
    op.op === "place_near" && isBehind(board!, op.ref, op.anchor) ? `${op.ref} (${op.anchor})` : [],
  );
  if (behind.length === 0) return [];
  const decision = oneSideDecision(layout);
  const why = decision
    ? `${decision.id} keeps every part on one side.`
    : "flip brings a part over, and board_get fits finds room there.";
  return [
    `On the other side of the board from the pin served, a via away: ${firstFew(unique(behind), 8, ", ")}. ${why}`,
  ];
}

/** The parts that found no room beside their pins. */
function farFromPins({ board }: Edited, { ops }: EditJob): string[] {
  const far = ops.flatMap((op) => {
    if (op.op !== "place_near" || op.within) return [];
    const away = farFrom(board!, op.ref, op.anchor);
    return away > rule("LW-503").params.warn ? `${op.ref} (${round1(away)} mm from ${op.anchor})` : [];
  });
  if (far.length === 0) return [];
  return [
    `Not beside the pin served: ${firstFew(unique(far), 8, ", ")}. Where tracks are in the way there, take them off first (remove_copper before it in the same call).`,
  ];
}

/** The parts that were put beside a pin where their tracks can't lead there straight. */
function barred({ board }: Edited, { ops, layout: { classes } }: EditJob): string[] {
  return ops.flatMap((op) => {
    if (op.op !== "place_near" || op.within) return [];
    const net = barredBy(board!, op.ref, op.anchor, barriersOnBoard(classes, board!.footprint(op.ref)!));
    return net === undefined
      ? []
      : `${net}, which no other line may cross, lies between ${op.ref} and ${op.anchor}: the track has to go round. Make room on the pin’s side, and place ${op.ref} anew.`;
  });
}

/** Refuses mounting holes through tracks, vias and pads, whatever their nets. */
function refuseDrilled({ board, ops }: Edited): void {
  const through = ops.flatMap((op) => {
    if (op.op !== "mounting_hole") return [];
    const { tracks, pads } = drilledThrough(board!, op);
    const cut = [...pads, ...tracks];
    return cut.length > 0
      ? { text: `at ${op.at.join(", ")} through ${firstFew(cut, 4, ", ")}`, isPads: pads.length > 0 }
      : [];
  });
  const way = through.some(({ isPads }) => isPads)
    ? "move the parts there away in the same edit"
    : "take that copper off first (remove_copper before it in the same call)";
  if (through.length > 0)
    refuse(
      `Not done: that drills a mounting hole ${through.map(({ text }) => text).join("; ")}. Place it elsewhere, or ${way}.`,
    );
}

/** New mounting holes that lie beside the board, of which KiCad says nothing. */
function strayHoles({ board, ops }: Edited): string[] {
  const holes = ops.flatMap((op) => (op.op === "mounting_hole" ? [op.at] : []));
  const box = board && holes.length > 0 ? boardOutline(board).box : null;
  const off = box ? offBoard(board!) : [];
  const stray = holes.filter((hole) => off.some((part) => standsAt(part, hole)));
  if (!box || stray.length === 0) return [];
  return [
    `${plural(stray.length, "mounting hole")} off the board, which reaches from ${reachOf(box)}: ${stray.map((at) => at.join(", ")).join("; ")}.`,
  ];
}

const reachOf = ({ x1, y1, x2, y2 }: Box): string => `${x1}, ${y1} to ${x2}, ${y2}`;

/** The parts that were put beside the board: whoever counts from its corner means another place. */
function strayParts({ start, board }: Edited, { ops }: EditJob): string[] {
  const put = ops.flatMap((op) => (isKind(op, "part", "parts") ? partsOf(op).map((ref) => ({ ref, op: op.op })) : []));
  const box = start && board && put.length > 0 ? boardOutline(board).box : null;
  if (!box) return [];
  const offOn = (some: BoardFile) => new Set(offBoard(some).map(({ reference }) => reference));
  const [were, are] = [offOn(start!), offOn(board!)];
  // Parts that wait beside the board may be moved there.
  const stray = put.filter(({ ref, op }) => are.has(ref) && (!were.has(ref) || op === "place")).map(({ ref }) => ref);
  if (stray.length === 0) return [];
  return [`Off the board, which reaches from ${reachOf(box)}: ${firstFew(unique(stray), 12, ", ")}.`];
}

/** What stood on the board or at its edge, and no longer does where only the outline has changed. */
function outsideOutline({ start, board, ops }: Edited): string[] {
  if (!start || !board || !ops.some(({ op }) => op === "outline")) return [];
  const moved = new Set(ops.flatMap(partsOf));
  const left = leftByOutline(start, board).flatMap(({ ref, by }) => (moved.has(ref) ? [] : `${ref} (${by} mm)`));
  const were = new Set(offBoard(start).map(({ reference }) => reference));
  // Before the first outline parts wait, while a hole has its place.
  const had = boardOutline(start).box !== null;
  const off = offBoard(board).filter((part) => !were.has(part.reference) && (had || isMount(part)));
  const names = off.map(({ reference }) => reference);
  return [
    ...(left.length > 0
      ? [
          `The edge at which these stood is farther out now: ${left.join(", ")}. edge {ref, edge, along, inset} puts a part at it again.`,
        ]
      : []),
    ...(off.length > 0
      ? [
          `The new outline leaves ${firstFew(names, 12, ", ")} off the board: draw it larger, or move what belongs on it.`,
        ]
      : []),
  ];
}

function readBoard(file: string, text: string): BoardFile {
  try {
    return new BoardFile(file, text);
  } catch (error) {
    return refuse(`Not done: ${file} could not be read: ${(error as Error).message}`);
  }
}

/** The nets that a copper operation works on. */
function workedOn(board: BoardFile, op: CopperOp): readonly string[] {
  switch (op.op) {
    case "zone_edit":
    case "zone_delete":
      // fails when the name stands for no zone, or for several
      zoneNode(board, op.zone);
      return [zoneNet(board, op.zone) ?? []].flat();
    case "remove_copper":
    case "cleanup":
      return op.groupNets ?? [op.net ?? []].flat();
    case "pair":
      return op.nets;
    case "stitch":
      return [op.along?.net ?? op.net];
    default:
      return [op.net];
  }
}

/** Settles what an operation leaves to the board and the layout plan, so that made again it does the same. */
function settled(layout: EditJob["layout"], board: BoardFile, op: CopperOp) {
  if (op.op === "connect") return { ...op, layer: connectLayer(board, op) };
  if (op.op !== "remove_copper" && op.op !== "cleanup") return op;
  const { group, groupNets: known, net } = op;
  if (group === undefined || known || net !== undefined) return op;
  return { ...op, groupNets: groupNets(layout, group) ?? refuse(`Not done: no group or routing step ${group}.`) };
}

/**
 * The same of a part that was moved or flipped from where it was: others may have done that, too. One whose place was
 * looked for has got that place: another would be found where others have changed the board.
 */
function stood(board: BoardFile, op: PcbOp): PcbOp {
  if (isSearch(op)) {
    const { ref, tracks, arranged } = op;
    const { at, angle: rotation, side } = board.footprint(ref)!;
    return { op: "place", ref, at, rotation, side, ...(tracks && { tracks }), ...(arranged && { arranged }) };
  }
  if ((op.op !== "move" && op.op !== "flip") || isStill(op)) return op;
  const { at, side } = board.footprint(op.ref)!;
  if (op.op === "flip") return { ...op, to: side };
  const { by: _, ...rest } = op;
  return { ...rest, op: "place", at };
}

/**
 * Whether a board goes by the fills that it has until it is written: on a large one KiCad needs minutes for new ones.
 */
export const keepsFills = ({ largeFrom = LARGE }: Pick<EditJob, "largeFrom">, { text }: BoardFile): boolean =>
  text.length >= largeFrom && text.includes("(filled_polygon");

/** The board with its zones as KiCad fills them. */
export async function filled(job: EditJob, board: BoardFile, hub: HubCalls): Promise<BoardFile> {
  const { root, design, kicad, pcbnew, configHome } = job;
  if (!hasFills(board.text) || keepsFills(job, board)) return board;
  const request = { root, pcb: design.pcb!, text: board.text, major: boardMajor(board), kicad, pcbnew, configHome };
  const done = await refill(request, (each) => hub.fillZones(each));
  if ("error" in done) return refuse(`Not done: KiCad could not refill the zones (${done.error}).`);
  return new BoardFile(board.file, done.text);
}

/** How long the search for one connection may take. */
const SEARCH_MS = 5000;
/** How far inside the board's edge, in mm, a socket's mouth may be without a word. */
const AT_EDGE = 0.2;

const offered = ({ inset, isHeld }: NonNullable<ReturnType<typeof insetToEdge>>, end: string): string =>
  `Inset ${inset} ${isHeld ? "brings it as near as its pads allow" : `puts ${end} on the edge`}.`;

/** How wide the tracks were that had joined the same pads, for one that tells no width of its own. */
function stoodFor({ start, vacated }: Edited, board: BoardFile, settings: CopperSettings, op: ConnectOp | TrackOp) {
  if (!start || !vacated || op.width !== undefined || (op.op === "track" && op.routed)) return [];
  const { net } = op;
  const points = op.op === "track" ? op.path.flatMap((leg) => ("via" in leg ? [leg.via] : leg.points)) : [];
  const padAt = (point: Point | undefined) => {
    const pad = point && padsOf(board).find((pad) => pad.net === net && shapeDistance(pad.shape, point) === 0);
    return pad && `${pad.ref}.${pad.number}`;
  };
  const [from, to] = [op.from ?? padAt(points[0]), op.to ?? padAt(points.at(-1))];
  return typeof from === "string" && typeof to === "string"
    ? stoodBetween(start, board, settings, { net, from, to })
    : [];
}

/** Parts whose tracks went before a place was searched for them. */
interface Cleared {
  refs: readonly string[];
  /** The edit as it was until then. */
  before: Omit<Edited, "ops">;
  /** The operation that places the last of them. */
  last: PcbOp;
}

/** Whether an item has no uuid, and is named by its offset in the board's text. */
const isOffset = (uuid: string): boolean => uuid.startsWith("@");

/**
 * The tracks and vias that end on some parts' pads, each up to the next pad or branch: where two of a net leave a pad
 * side by side, they touch further on. Without those named by offsets in the text, which name others after an edit.
 */
const leadingTo = (board: BoardFile, refs: readonly string[]): ReadonlySet<string> => {
  const ending = stretches(board, [...copperServing(board, new Set(refs), false)]);
  return new Set(ending.flatMap(({ uuid }) => (isOffset(uuid) ? [] : uuid)));
};

/**
 * A step without a change is not recorded, nor is the reason that it was to give its part. What the plan says of the
 * part's edge stays: without one, nobody would miss it there.
 */
const standing = ([ref]: readonly string[], op: PcbOp, { edges }: EditJob["layout"]): string => {
  const there = `${ref} stands there already`;
  const recorded = edges.find(({ id }) => id === ref);
  if (!("reason" in op) || !op.reason || recorded?.reason === op.reason) return there;
  const place = op.op === "edge" ? `kind, edge: "${op.edge}", ` : "edge: null, ";
  const item = `{id: "${ref}", ${recorded ? "" : place}reason}`;
  return `${there}; to have it stay there for your reason, record that: layout_edit edge ${item}`;
};

/** What an edit has made up to now, which later operations leave alone. */
const asItIs = ({ ops: _, ...edited }: Edited): Omit<Edited, "ops"> => ({
  ...edited,
  summary: [...edited.summary],
  checks: [...edited.checks],
  unasked: [...edited.unasked],
  idle: [...edited.idle],
  many: [...edited.many],
  warnings: [...edited.warnings],
  parts: [...edited.parts],
  copper: [...edited.copper],
  nets: new Set(edited.nets),
  layers: new Set(edited.layers),
  cleared: [...edited.cleared],
});

class Operations {
  /** The last board whose zones were filled for a stitch. */
  #filled: BoardFile | null = null;
  /** A block's parts go one by one, and most of them change no antenna's arm. */
  #arms: readonly ArmField[] | null = null;
  #cleared: Cleared | null = null;
  /** Parts that move together, the board as it was before their tracks went, and the operation that moves the last. */
  readonly #moving: { refs: readonly string[]; before: BoardFile; last: PcbOp }[] = [];
  /** Nets that got a new name, which KiCad has in none of its classes, with their rows of the class table. */
  readonly #unclassed = new Map<string, ClassRow>();
  /** Parts of which the schematic has put pads onto other nets. */
  readonly #rewired = new Set<string>();
  readonly #thin: ThinTrack[] = [];

  constructor(
    readonly job: EditJob,
    readonly edited: Edited,
    readonly hub: HubCalls,
    public settings: ReturnType<typeof copperSettings>,
    readonly signal: AbortSignal,
  ) {}

  /** Answers the operation as it was done. */
  async carryOut(op: PcbOp): Promise<PcbOp> {
    const { board } = this.edited;
    if (op.op === "netclasses") await this.#classes(op);
    else if (op.op === "sync") await this.#sync(board);
    else {
      if (!board) return refuse("Not done: no board.");
      if (isKind(op, "copper", "zone")) return this.#asItStood(board, op);
      if (op.op === "edge" && op.rotation === undefined && hidesFace(board, op.ref))
        this.edited.warnings.push(
          `${op.ref} kept its angle: its footprint doesn’t tell at which end the plug goes in. Give its rotation.`,
        );
      const done = op.op === "edge" ? this.#offEdge(board, op) : op;
      await this.#item(board, done);
      if (done.op === "edge") {
        this.#tellBarrel(done);
        this.#tellMouth(done);
      }
      return stood(this.edited.board!, done);
    }
    return op;
  }

  /**
   * A part's copper keeps the project's distance from the board's edge, and its print is not cut there, also where the
   * part is asked to stand nearer.
   */
  #offEdge(board: BoardFile, op: EdgeOp): EdgeOp {
    const { edge } = this.settings;
    const { inset, needs } = clearInset(board, op, edge);
    if (!needs) return op;
    const why = needs === "copper" ? `as copper keeps ${edge} mm from it` : "which would cut the print";
    const told = `edge: ${inset} mm inside the ${op.edge} edge, not ${op.inset} mm, ${why}: ${op.ref}`;
    this.edited.summary.push(told);
    this.edited.unasked.push(told);
    return { ...op, inset };
  }

  /** The inset is the courtyard's, and that has a socket's barrel in it. */
  #tellBarrel(op: EdgeOp): void {
    const { ref, edge, inset } = op;
    const { board, warnings } = this.edited;
    const within = board && shoulderInset(board, ref, edge);
    const out = within ? insetToEdge(board, op, within, this.settings.edge) : null;
    if (!within || !out || inset - out.inset <= rule("LW-302").params.inset) return;
    warnings.push(
      `${ref}’s barrel lies over the board, so that no plug goes on: its body ends ${round1(within)} mm inside the ${edge} edge. ${offered(out, "that end")}`,
    );
  }

  /** A courtyard reaches beyond the mouth of the socket. */
  #tellMouth(op: EdgeOp): void {
    const { ref, edge } = op;
    const { board, warnings } = this.edited;
    const within = board && mouthInset(board, ref, edge);
    if (!within || within < AT_EDGE) return;
    const out = insetToEdge(board, op, within, this.settings.edge);
    warnings.push(
      `${ref}’s mouth is ${round1(within)} mm inside the ${edge} edge, where the housing of a plug may meet the board first. ${out ? offered(out, "it") : "Its pads let it go no farther out."}`,
    );
  }

  get #project(): { project?: string } {
    const { project } = this.edited;
    return project === null ? {} : { project };
  }

  /** A track without a width is as wide as what the call has taken off between its pads, if that finds room. */
  async #asItStood(board: BoardFile, op: CopperOp): Promise<CopperOp> {
    const { edited, settings } = this;
    if (op.op !== "connect" && op.op !== "track") return this.#copper(board, op);
    const widths = stoodFor(edited, board, settings, op);
    // The router tells it itself.
    if (widths.length === 0 && op.width === undefined && !(op.op === "track" && op.routed))
      for (const note of likeNotes([op.net], settings)) if (!edited.summary.includes(note)) edited.summary.push(note);
    for (const width of widths) {
      try {
        const done = await this.#copper(board, { ...op, width });
        const usual = settings.geometry(op.net).width;
        const [stood] = widths;
        edited.summary.push(
          width === stood
            ? `${op.net} is as wide as what stood there, ${width} mm (its class: ${usual} mm)`
            : `${op.net} is ${width} mm wide, where ${stood} mm stood: there is no room for that`,
        );
        return done;
      } catch (error) {
        if (!(error instanceof EditError)) throw error;
      }
    }
    return this.#copper(board, op);
  }

  async #copper(board: BoardFile, asked: CopperOp): Promise<CopperOp> {
    const { edited, job } = this;
    const op = settled(job.layout, board, asked);
    for (const net of workedOn(board, op)) edited.nets.add(net);
    const clash = isKind(op, "zone") ? zoneFit(job.layout, board, [op]) : null;
    if (clash !== null) refuse(clash);

    const searched = new Map<CopperOp, ConnectResult>();
    if (op.op === "connect") {
      const { spec, rules } = connectJob(board, op, this.settings, job.antennas);
      searched.set(op, await connectOffLoop(board, { ...spec, timeLimit: SEARCH_MS }, rules, this.signal));
    }
    // A stitching via must meet the pour as it will be.
    const isStale = op.op === "stitch" && edited.needsFill && board !== this.#filled && !job.memory;
    const removed = this.#draw(isStale ? await filled(job, board, this.hub) : board, op, searched);
    if (op.op === "stitch") this.#filled = edited.board;
    edited.wroteCopper = true;
    edited.needsFill = true;
    edited.vacated ||= removed > 0;
    return op;
  }

  /** Why some of the tracks are too thin for what can flow there. */
  tooThin(): string[] {
    const { board } = this.edited;
    return board ? thinFaults(board, this.settings, this.#thin) : [];
  }

  /** Answers how many tracks and vias went. */
  #draw(board: BoardFile, op: CopperOp, searched?: ReadonlyMap<CopperOp, ConnectResult>): number {
    const { edited } = this;
    const { antennas = [] } = this.job;
    const plan = copperOps(board, [op], this.settings, { ...this.#project, antennas, ...(searched && { searched }) });
    edited.board = plan.board;
    this.#arms = null;
    edited.copper.push({ expect: plan.expect, nets: plan.nets });
    this.#thin.push(...plan.thin);
    if (op.op === "remove_copper") {
      for (const net of plan.nets) edited.nets.add(net);
      const left = new Set(copperItems(plan.board).map(({ uuid }) => uuid));
      edited.cleared.push(...copperItems(board).flatMap(({ uuid }) => (left.has(uuid) ? [] : uuid)));
    }
    edited.segments += plan.segments;
    edited.vias += plan.vias;
    for (const layer of plan.layers) edited.layers.add(layer);
    edited.summary.push(...plan.summary);
    edited.warnings.push(...plan.warnings);
    return plan.removed.segments + plan.removed.vias;
  }

  async #item(start: BoardFile, op: Exclude<PcbOp, CopperOp>): Promise<void> {
    const { edited, hub } = this;
    const { antennas, layout } = this.job;
    const arms = (board: BoardFile) => (this.#arms ??= armFields(board, antennas));
    if ("tracks" in op && op.tracks === "remove") this.#clearFor(start, op);
    const board = edited.board ?? start;
    const barriers = (part: FootprintInfo) => barriersOnBoard(layout.classes, part);
    const oneSide = oneSideDecision(layout) !== undefined;
    const changes = await itemOps(board, [op], (id) => hub.footprint(id), {
      copper: rulesOf(this.settings),
      arms,
      barriers,
      oneSide,
    });
    if (changes.length === 0 && isKind(op, "part", "parts") && !isArranged(op))
      edited.summary.push("axis" in op ? `${op.op}: the parts stand so already` : standing([op.ref], op, layout));
    const done = this.#change(board, changes);
    const moving = this.#moving.find(({ last }) => last === op);
    if (moving) this.#clearUnder(moving.refs);
    if (op.op === "outline") edited.outline = done.outline;
    if (this.#cleared?.last === op) this.#giveBack(this.#cleared);
  }

  #change(board: BoardFile, changes: readonly BoardItemOp[]): BoardItemsResult {
    const { edited } = this;
    const done = editItems(board, changes, this.#project);
    edited.board = done.board;
    const moved = new Set(done.expect.map(({ ref }) => ref));
    const touchesCopper = (ref: string) => copperOn(board, ref) > 0 || copperOn(done.board, ref) > 0;
    if (this.#arms && (done.copper || [...moved].some(touchesCopper))) this.#arms = null;
    edited.parts = edited.parts.filter(({ kind, ref }) => kind !== "footprint" || !moved.has(ref));
    edited.parts.push(...done.expect);
    edited.summary.push(...done.summary);
    edited.warnings.push(...done.warnings);
    if (done.copper) edited.needsFill = edited.vacated = true;
    return done;
  }

  /**
   * Takes off the tracks of what an operation moves; of a block once: no part finds its place
   * before those of all are gone.
   */
  #clearFor(start: BoardFile, op: PcbOp): void {
    const { ops } = this.job;
    const group = isArranged(op) ? ops.filter(isArranged) : [op];
    if (op !== group[0]) return;
    const refs = unique(
      group.some(isSearch) ? group.flatMap(partsOf) : group.flatMap((each) => thatMove(start, each, partsOf(each))),
    );
    const last = group.at(-1)!;
    const isAlone = group.length === 1 || ops.indexOf(last) - ops.indexOf(op) === group.length - 1;
    this.#cleared = isAlone && group.some(isSearch) ? { refs, before: asItIs(this.edited), last } : null;
    this.#moving.push({ refs, before: this.edited.board!, last });
    this.#clear(refs);
  }

  /**
   * Parts that found their place where they stood already keep their tracks, but for those that others were put in the
   * way of.
   */
  #giveBack({ refs, before, last }: Cleared): void {
    const { edited } = this;
    const [was, is] = [before.board!, edited.board!];
    const moved = refs.flatMap((ref) => {
      const { at, angle, side } = is.footprint(ref)!;
      return standsAt(was.footprint(ref)!, at, angle, side)
        ? []
        : { op: "place" as const, ref, at, rotation: angle, side };
    });
    const isMoved = (ref: string) => moved.some((each) => each.ref === ref);
    if (!refs.some((ref) => !isMoved(ref) && copperOn(was, ref) > 0)) return;
    const outcome = asItIs(edited);
    Object.assign(edited, before);
    this.#clear(moved.map(({ ref }) => ref));
    this.#change(edited.board!, moved);
    const areOnCopper = () => moved.some(({ ref }) => shortsAt(edited.board!, ref, this.#gapOf(ref)).length > 0);
    if (areOnCopper())
      this.#makeWay(
        was,
        refs,
        moved.map(({ ref }) => ref),
      );
    if (areOnCopper()) Object.assign(edited, outcome);
    else if (moved.length === 0 && !isArranged(last)) edited.summary.push(standing(refs, last, this.job.layout));
  }

  /** Takes off the tracks of some parts that others were put on, as far as the next pads. */
  #makeWay(before: BoardFile, refs: readonly string[], moved: readonly string[]): void {
    const board = this.edited.board!;
    const ending = leadingTo(before, refs);
    const under = new Set(moved.flatMap((ref) => itemsUnder(board, ref, ending, rulesOf(this.settings))));
    const items = copperItems(board).filter(({ uuid }) => under.has(uuid));
    const gone = withHanging(board, items, false).map(({ uuid }) => uuid);
    this.#takeOff(before, refs, unique([...gone, ...copperCutOff(before, new Set(moved), under, isRouted)]));
  }

  /** What the pads of a part keep from copper of other nets, in mm. */
  #gapOf(ref: string): number {
    const { pads } = this.edited.board!.footprint(ref)!;
    return Math.max(0, ...pads.map(({ net = null }) => this.settings.geometry(net).clearance));
  }

  /** Takes off the tracks that serve some parts, with what joins only these. */
  #clear(refs: readonly string[]): void {
    const board = this.edited.board!;
    this.#takeOff(board, refs, [...copperServing(board, new Set(refs))]);
  }

  /**
   * Tracks that joined others at the pads of parts that moved go all the same where one of
   * these has come to lie on them, and with them what of the router's leads nowhere then.
   */
  #clearUnder(moved: readonly string[]): void {
    const { edited, settings } = this;
    const onCopper = moved.filter((ref) => shortsAt(edited.board!, ref, this.#gapOf(ref)).length > 0);
    for (const { refs, before } of this.#moving) {
      const own = onCopper.filter((ref) => refs.includes(ref));
      if (own.length === 0) continue;
      const ending = leadingTo(before, refs);
      const under = own.flatMap((ref) => itemsUnder(edited.board!, ref, ending, rulesOf(settings)));
      const cutOff = copperCutOff(before, new Set(refs), new Set(under), isRouted);
      this.#takeOff(before, refs, unique([...under, ...cutOff]));
    }
  }

  /** @param before the board on which the tracks and vias end on the parts' pads */
  #takeOff(before: BoardFile, refs: readonly string[], uuids: readonly string[]): void {
    const { edited } = this;
    // Items without a uuid go all at once.
    const isApart = refs.length > 1 && uuids.length > 0 && !uuids.some(isOffset);
    const own = isApart ? refs.map((ref) => ({ ref, uuids: copperServing(before, new Set([ref]), false) })) : [];
    const ofPart = groupBy(uuids, (uuid) => own.find((each) => each.uuids.has(uuid))?.ref ?? refs[0]!);
    for (const [near, those] of ofPart) {
      // An earlier one may have taken them along.
      const there = new Set(copperItems(edited.board!).map(({ uuid }) => uuid));
      const uuids = those.filter((uuid) => isOffset(uuid) || there.has(uuid));
      if (uuids.length === 0) continue;
      const told = edited.summary.length;
      this.#draw(edited.board!, { op: "remove_copper", near, uuids });
      edited.unasked.push(...edited.summary.slice(told));
      edited.wroteCopper = edited.needsFill = edited.vacated = true;
    }
  }

  async #sync(board: BoardFile | null): Promise<void> {
    const { edited, hub, job } = this;
    if (!board) return refuse("Not done: no board. The PCB Editor, opened in KiCad’s project window, creates it.");
    if (!job.design.sch) return refuse("Not done: this design has no schematic that the board could follow.");
    if (!job.netlist) return refuse("Not done: sync needs the schematic’s netlist (kicad-cli).");
    const unread = await unreadSheets(job.root, job.design, await listSchematics(job.root, job.design));
    const undrawn = await undrawnParts(job.root, job.design.sch, job.netlist);
    const { ops, notes } = await syncOps(
      board,
      { ...job.netlist, undrawn },
      (id) => hub.footprint(id),
      unread.length === 0,
    );
    if (unread.length > 0) notes.unshift(unreadText(unread));
    edited.warnings.push(...notes);
    if (ops.length === 0) {
      const isInStep = notes.length === 0;
      edited.summary.push(
        `sync: ${isInStep ? "the board is in step with the schematic" : "nothing that sync itself can do"}.`,
      );
      return;
    }
    const done = editBoard(board, ops, this.#project);
    const rewired = ops.flatMap((op) => (op.op === "set_pad_nets" ? op.ref : []));
    edited.board = withLeads(board, new BoardFile(board.file, done.text), rewired);
    this.#arms = null;
    // The person may have moved parts in KiCad without filling the zones anew.
    edited.needsFill = true;
    if (changesPads(board, edited.board, ops)) edited.vacated = true;
    for (const ref of rewired) this.#rewired.add(ref);
    edited.parts.push(...done.expect);
    edited.summary.push(...done.summary.map((line) => `sync: ${line}`));
    edited.warnings.push(
      ...done.warnings,
      ...ops.flatMap((op) => (op.op === "rename_nets" ? this.#classless(op) : [])),
    );
    // Supplies may have come to the board, or lead on by other parts.
    this.settings = copperSettings(job.layout, edited.project, job.kicadClasses, edited.board);
  }

  /**
   * Classes are given by a net's name, so that one with a new name may have lost its own. It may have got another, too.
   */
  #classless({ renames }: RenameNetsOp): string[] {
    const usual = this.settings.geometry(null);
    // What a pattern of the project gives the new names, only the netlist tells: the board has the old ones.
    const classes = new Map(this.job.netlist?.nets.map(({ name, netClass }) => [name, netClass]));
    return [...renames].flatMap(([from, to]) => {
      if (!classes.has(to)) return []; // what the schematic no longer has
      const [was, is] = [this.settings.geometry(from), this.settings.geometry(to)];
      const isUsual = (classes.get(to) ?? "Default") === "Default";
      // The plan has followed the net, while KiCad knows its class by the old name.
      if (is.row && is.row.kicad !== "Default" && isUsual) {
        this.#unclassed.set(to, is.row);
        return [];
      }
      if (was.like !== undefined || is.row || is.width !== usual.width || is.clearance !== usual.clearance) return [];
      if (!isUsual) return [];
      if (was.width === is.width && was.clearance === is.clearance && !was.row?.kind) return [];
      const widths = was.width === is.width ? "" : ` (tracks ${was.width} mm wide, ${is.width} mm now)`;
      return `${to} doesn’t have the class that it had as ${from}${widths}: name it in the class’s row (layout_edit class), then write that (netclasses).`;
    });
  }

  /**
   * Asked at the end of a call, which may have cleared it, too. KiCad gives such tracks the pad's net as it opens the
   * board, so that its findings name another net than the file has.
   */
  leftUnderPads(): string[] {
    const { start, board } = this.edited;
    const left = [...this.#rewired].flatMap((ref) => {
      const shorts = freshShorts(shortsAt, start!, board!, ref).filter(({ isCut }) => !isCut);
      const byNet = groupBy(shorts, ({ net }) => net);
      byNet.delete("");
      return [...byNet].flatMap(([net, own]) => {
        const there = own.map(({ at, text }) => ({
          text,
          served: new Set(ripUpSet(board!, [net], { at, r: AT_PAD }).map(({ uuid }) => uuid)),
          call: `remove_copper {net: "${net}", at: [${at.map(round3).join(", ")}], r: ${AT_PAD}}, cleanup {net: "${net}"}`,
        }));
        // What leads to the part's other pads is right, and stays.
        const hasOthers = board!.footprint(ref)!.pads.some((pad) => pad.net === net);
        if (hasOthers && there.every(({ served }) => served.size > 0)) return there;
        const { served } = servedNear(board!, [net], ref);
        return { text: own[0]!.text, served, call: `remove_copper {net: "${net}", near: "${ref}"}` };
      });
    });
    if (left.length === 0) return [];
    // What one call takes off may serve several parts: one for each of the others would find nothing.
    const calls: (typeof left)[] = [];
    for (const short of left.sort((a, b) => b.served.size - a.served.size)) {
      const call = calls.find(([first]) => [...short.served].every((uuid) => first!.served.has(uuid)));
      if (call && short.served.size > 0) call.push(short);
      else calls.push([short]);
    }
    const texts = calls.map((shorts) => `${shorts.map(({ text }) => text).join(" and ")}: ${shorts[0]!.call}`);
    return [`Shorts, as tracks still lead to pads that are on other nets now: ${firstFew(texts, 6, "; ")}.`];
  }

  /** Asked at the end of a call, which may have written the class table, too. */
  unclassed(): string[] {
    const written = this.edited.classes;
    const isWritten = ({ id }: ClassRow) => written !== null && (written.ids?.includes(id) ?? true);
    const nets = [...this.#unclassed].flatMap(([net, row]) => (isWritten(row) ? [] : net));
    return nets.length > 0
      ? [`KiCad has ${firstFew(nets, 8, ", ")} in no class: write the class table (netclasses).`]
      : [];
  }

  async #classes({ classes: ids }: NetclassesOp): Promise<void> {
    const { edited, job } = this;
    const { root, design } = job;
    const layout = job.called?.plan ?? job.layout;
    if (edited.project === null) return refuse(`Not done: ${design.pro} is missing.`);
    if (layout.classes.length === 0)
      return refuse("Not done: the class table is empty. Record its rows with layout_edit class first.");
    const unknown = ids?.find((id) => !layout.classes.some((row) => row.id === id));
    if (unknown !== undefined) return refuse(`Not done: no class row ${unknown}.`);

    const before = edited.targets?.before ?? (await readText(root, IMPEDANCE_JSON));
    const targets = edited.targets?.after ?? before?.text ?? null;
    const { pro, impedance, summary, open } = netclassWrite(edited.project, layout, targets, ids);
    const kept = keepClasses(pro, layout, ids);
    if (summary.length === 0)
      summary.push(
        kept === pro
          ? "the project already holds the table."
          : "each net has its class as a pattern again, which KiCad keeps.",
      );
    edited.summary.push(...[...summary, ...open].map((line) => `netclasses: ${line}`));
    // Its classes say how far a pour keeps off each net.
    if (kept !== edited.project) edited.needsFill = true;
    edited.project = kept;
    this.settings = copperSettings(job.layout, kept, job.kicadClasses, edited.board);
    if (impedance !== null) edited.targets = { before, after: impedance };
    const all = !ids || (edited.classes && !edited.classes.ids);
    edited.classes = all ? {} : { ids: [...(edited.classes?.ids ?? []), ...ids] };
  }
}
