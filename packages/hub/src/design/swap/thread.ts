// The text work of a part swap, in threads: the plan and the new sheets, and what KiCad's netlist of them means for the
// board. Texts pass between these calls and the hub in files of the scratch folder.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { type CstList, textOf } from "@gavrovesk/kicad/cst";
import { EditError } from "@gavrovesk/kicad/errors";
import { reachOf } from "@gavrovesk/kicad/excerpt";
import type { EditExpectation } from "@gavrovesk/kicad/ops";
import type { PadNetRequest } from "@gavrovesk/kicad/pcbsync";
import { firstAtom, type SchematicProject, type SheetFile } from "@gavrovesk/kicad/schematic";
import {
  carriedPads,
  checkCarry,
  placedUnits,
  planSwap,
  refusedFor,
  type SwapPlan,
  swapSymbol,
} from "@gavrovesk/kicad/swap";
import { refuseNewer, refuseOlder } from "@gavrovesk/kicad/versions";
import { refAndPin } from "@gavrovesk/protocol/kicad/pins";
import { type Netlist, type NetlistPart, type UndrawnPart, undrawnText } from "@gavrovesk/protocol/kicad/reports";
import type { Point } from "@gavrovesk/protocol/point";
import { messageOf, plural } from "@gavrovesk/protocol/text";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import { nullIfMissing, readFile, readHashed, readTextOrNull } from "../../files.js";
import type { BoardExpectation } from "../../kicad/boardfacts.js";
import { majorOf } from "../../kicad/register.js";
import { renamedOn } from "../../kicad/renamed.js";
import { boardMajor } from "../../layout/walk/project.js";
import { type ChangedBoard, endBoard } from "../boardend.js";
import { freshShorts, padsOnPads, shortLines, shortsAt } from "../pcbops.js";
import { fillerOf } from "../refill.js";
import {
  checkExpectations,
  classChanges,
  classText,
  keptOnBoard,
  partChanges,
  pinNets,
  sharedNumbers,
} from "../schedit/changes.js";
import {
  type ChangedSheet,
  type DesignCopy,
  type NetlistExport,
  putSheets,
  readNetlist,
  readSheets,
  type SymbolOffer,
  takeSymbol,
} from "../sheets.js";
import {
  type BoardChange,
  type BoardChangeInput,
  type BoardView,
  boardChange,
  boardView,
  netRenames,
  numberedPads,
} from "./boardchange.js";
import { flagsOf } from "./view.js";

export interface PlanJob {
  copy: DesignCopy;
  request: PartSwapRequest;
  /** What the libraries have for the symbol that the request names. */
  offer: SymbolOffer | null;
  before: NetlistExport;
  /** The folder for the new sheets. */
  to: string;
}

/** The new sheets, which lie in files of the scratch folder. */
export interface SwappedSheets {
  sheets: ChangedSheet[];
  summary: string[];
  expect: EditExpectation[];
}

export type Planned =
  | { refused: string; unknownSymbol?: true }
  | {
      plan: SwapPlan;
      /** The part's footprint in the netlist. */
      footprint: string;
      /** A plan with errors is refused with them. */
      swap: SwappedSheets | { refused: string };
      board: BoardLook | null;
    };

/** Plans the swap and carries it out on the sheets. */
export async function planOnSheets({ copy, request, offer, before, to }: PlanJob): Promise<Planned> {
  const read = await readSheets(copy).catch((error: Error) => error);
  if (read instanceof Error) return { refused: read.message };
  const { project, hashes } = read;
  const netlist = await readNetlist(before);
  const { ref, symbol, ...changes } = request;
  const part = netlist.parts.find((each) => each.ref === ref);
  const own = symbolOf(project, ref);
  const lacking = part ? null : undrawnText(undrawnOf(project, ref));
  if (lacking) return { refused: lacking };
  if (!part && own)
    return { refused: `${ref} is kept off the board, and only parts on it can be replaced here: replace it in KiCad.` };
  if (!part) return { refused: `No part ${ref} in the KiCad netlist of this design.` };

  const lib = symbol || own;
  if (!lib) return { refused: `${ref} has no symbol to keep; name the new one (symbol: "Lib:Name").` };
  const found = lib === own || !offer ? null : takeSymbol(lib, offer, project);
  if (lib !== own && !found)
    return {
      refused: `The symbol ${lib} is in none of the project’s or the installed libraries, and no earlier board used it.`,
      unknownSymbol: true,
    };
  const context = { library: new Map(found ? [[lib, found.symbol]] : []), pinNets: pinNets(netlist) };
  const asked = { ref, lib, ...changes };
  const planned = attempt(() => planSwap(project, asked, context));
  if ("refused" in planned) return planned;
  const { pcb } = copy.design;
  const board = pcb === null ? null : await lookAtBoard(join(copy.folder, pcb), planned.done.refs);
  const plan = refusedFor(planned.done, board ? boardFaults(pcb!, board) : []);
  // The plan may tell already that a number is another value's.
  if (plan.fields.length > 0 && !plan.warnings.some((line) => line.includes(", the number of the "))) {
    const parts = swappedParts(netlist, plan);
    plan.warnings.push(...sharedNumbers(parts.find((each) => each.ref === ref)!, parts).map((line) => `${line}.`));
  }
  const answer = { plan, footprint: part.footprint, board };
  if (plan.errors.length > 0) return { ...answer, swap: { refused: plan.errors.join(" ") } };
  const swapped = attempt(() => swapSymbol(project, asked, context));
  if ("refused" in swapped) return { ...answer, swap: swapped };
  const { files, summary, expect, covered } = swapped.done;
  plan.warnings.push(...covered);
  return { ...answer, swap: { sheets: await putSheets(to, files, hashes), summary, expect } };
}

/** Why the board cannot follow, whatever the pin map. */
function boardFaults(pcb: string, { fault, version }: BoardLook): string[] {
  if (fault !== null) return [`${pcb} could not be read (${fault}), so the board cannot follow.`];
  const format = attempt(() => {
    refuseOlder("board", pcb, version);
    refuseNewer("board", pcb, version);
  });
  return "refused" in format ? [format.refused] : [];
}

function attempt<T>(work: () => T): { done: T } | { refused: string } {
  try {
    return { done: work() };
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return { refused: error.message };
  }
}

/** The "Lib:Name" of a placed part's symbol. */
const symbolOf = (project: SchematicProject, ref: string): string =>
  libIdAmong(project, ref, (sheet) => sheet.symbols());

/** The part, where its sheet lacks that symbol. */
function undrawnOf(project: SchematicProject, ref: string): UndrawnPart[] {
  const lib = libIdAmong(project, ref, (sheet) => sheet.undrawn());
  return lib ? [{ ref, lib }] : [];
}

function libIdAmong(project: SchematicProject, ref: string, among: (sheet: SheetFile) => readonly CstList[]): string {
  const [first] = placedUnits(project, ref);
  const symbols = first ? among(project.sheet(first.file)) : [];
  const placed = symbols.find((symbol) => firstAtom(symbol, "uuid") === first?.uuid);
  return placed ? firstAtom(placed, "lib_id") : "";
}

export interface BoardLook {
  hash: string;
  /** Its format's. */
  version: number;
  /** The major version of its KiCad. */
  major: number;
  /** Why the board can't be read. */
  fault: string | null;
  /** In characters. */
  size: number;
  /** Where it has the parts, and how far these reach, in mm; their footprints' "Lib:Name" and pad numbers. */
  places: readonly { ref: string; at: Point; reach: number; footprint: string; pads: readonly string[] }[];
}

/** Null when there is no such file. */
export async function lookAtBoard(file: string, refs: readonly string[]): Promise<BoardLook | null> {
  const found = await readHashed(file).catch(nullIfMissing).catch(messageOf);
  if (!found) return null;
  if (typeof found === "string") return { hash: "", version: 0, major: 0, fault: found, size: 0, places: [] };
  const { hash, text } = found;
  try {
    const board = new BoardFile(file, text);
    return {
      hash,
      version: board.version,
      major: boardMajor(board),
      fault: null,
      size: text.length,
      places: refs.flatMap((ref) => {
        const footprint = board.footprint(ref);
        if (!footprint) return [];
        const { at, libId, node } = footprint;
        return { ref, at, reach: reachOf(textOf(text, node)), footprint: libId, pads: numberedPads(footprint) };
      }),
    };
  } catch (error) {
    return { hash, version: 0, major: 0, fault: (error as Error).message, size: text.length, places: [] };
  }
}

export interface BoardJob {
  copy: DesignCopy;
  plan: SwapPlan;
  footprint: { id: string | null; text: string | null; lacking: string; asked: BoardChangeInput["asked"] };
  before: NetlistExport;
}

/** What the swap would change on the board, and what its new pads would touch. */
export async function previewBoard(
  job: BoardJob,
): Promise<{ board: BoardView; warnings: string[] } | { error: string }> {
  const netlist = await readNetlist(job.before);
  const nets = pinNets(netlist);
  const carry = carriedPads(job.plan.pins);
  const value = job.plan.fields.find(({ name }) => name === "Value")?.to;
  const change = await changeBoard(job, {
    pins: (ref) =>
      new Map(
        carry.flatMap(({ from, to }) => {
          const net = nets.get(`${ref}.${from}`);
          return net === undefined ? [] : [[to, { net }]];
        }),
      ),
    nets: netlist.nets,
    renames: new Map(),
    values: (ref) => value ?? valueIn(netlist, ref),
    flags: (ref) => flagsOf(netlist, ref),
  });
  if ("error" in change) return change;
  const view = boardView(change, job.plan.refs);
  const swapped = swappedParts(netlist, job.plan);
  return {
    board: { ...view, notes: [...view.notes, ...numbersOnBoard(change.board, swapped, job.plan)] },
    warnings: shortsMade(change, job.plan.refs),
  };
}

/** The design's parts with what the swap changes. */
function swappedParts({ parts }: Netlist, { refs, fields }: SwapPlan): NetlistPart[] {
  const value = fields.find(({ name }) => name === "Value")?.to;
  const changed = Object.fromEntries(fields.map(({ name, to }) => [name, to ?? ""]));
  return parts.map((part) =>
    refs.includes(part.ref) ? { ...part, value: value ?? part.value, fields: { ...part.fields, ...changed } } : part,
  );
}

/** What `keptOnBoard` tells of the swapped parts, as they are then. */
function numbersOnBoard(board: BoardFile, parts: readonly NetlistPart[], { refs, fields }: SwapPlan): string[] {
  const changed = fields.map(({ name, to }) => [name, to] as const);
  return parts.filter(({ ref }) => refs.includes(ref)).flatMap((part) => keptOnBoard(board, part, changed));
}

export interface JudgeJob extends BoardJob {
  after: NetlistExport;
  expect: readonly EditExpectation[];
  /** The copy of the design that gets the board's new text; null without a board. */
  to: Omit<ChangedBoard, "pcb" | "text" | "major" | "refill"> | null;
}

export type Judged =
  | { broken: string[] }
  | {
      /** What changed on parts, in words. */
      changes: string[];
      /** The nets that have another name, and by that another class. */
      warnings: string[];
      board:
        | { error: string }
        | {
            view: BoardView;
            changed: boolean;
            /** Whether the zones have their old fills around new pads. */
            stale: boolean;
            /** The version of the board whose zones KiCad filled anew; null for none. */
            filled: number | null;
            summary: string[];
            expect: BoardExpectation[];
            /** The nets that the board only calls otherwise than the schematic does now. */
            renamed: ReadonlyMap<string, string>;
          }
        | null;
    };

/** Holds KiCad's netlist of the new sheets to the old connections, and carries the swap onto the board. */
export async function judgeSwap(job: JudgeJob, hub: Parameters<typeof endBoard>[1]): Promise<Judged> {
  const [before, after] = [await readNetlist(job.before), await readNetlist(job.after)];
  const parts = job.plan.refs.map((ref) => ({ kind: "part", ref }) as const);
  const others = (pin: string) => !job.plan.refs.includes(refAndPin(pin)[0]);
  const classes = classChanges(before, after, others);
  const broken = [
    ...checkExpectations(parts, after),
    ...checkCarry(job.expect, pinNets(before), pinNets(after)),
    ...classes.flatMap(({ net, from, isLost }) => (isLost ? `${net} is no longer in the net class ${from}` : [])),
  ];
  if (broken.length > 0) return { broken };
  const changes = partChanges(before, after);
  const warnings = classes.map(
    (change) =>
      `${classText(change)}: KiCad gives the classes by the nets’ names. Put it back in Schematic Setup › Net Classes.`,
  );
  if (job.to === null) return { changes, warnings, board: null };
  const { refs, pins } = job.plan;
  const change = await changeBoard(job, {
    pins: (ref, k10) => padsOf(after, ref, k10),
    nets: before.nets,
    renames: netRenames(before, after, refs, pins.carry),
    values: (ref) => valueIn(after, ref),
    flags: (ref) => flagsOf(after, ref),
  });
  if ("error" in change) return { changes, warnings, board: change };
  const { text, summary, expect } = change.edit;
  const view = boardView(change, refs);
  view.notes = [...view.notes, ...numbersOnBoard(change.board, after.parts, job.plan)];
  if (text === change.board.text)
    return {
      changes,
      warnings,
      board: { view, changed: false, stale: false, filled: null, summary, expect, renamed: new Map() },
    };
  warnings.unshift(...shortsMade(change, refs));
  const renamed = renamedOn({ board: new BoardFile(change.board.file, text), netlist: after });
  const { refill } = change;
  const major = boardMajor(change.board);
  const filler = majorOf(fillerOf({ ...job.to, major }));
  const { zones, fault } = await endBoard({ ...job.to, pcb: job.copy.design.pcb!, text, major, refill }, hub);
  if (zones !== undefined) {
    summary.push(`zones refilled by KiCad ${filler}: ${plural(zones, "zone")}`);
    // A plan's board may be a piece of the whole, with fewer of them.
    view.footprints = [...view.footprints, `All zones refilled by KiCad ${filler}`];
  }
  const stale = fault !== undefined;
  if (stale) view.notes = [...view.notes, `KiCad could not refill the zones: ${fault}`];
  return {
    changes,
    warnings,
    board: { view, changed: true, stale, filled: zones === undefined ? null : major, summary, expect, renamed },
  };
}

/** The new pads stand where the old ones did, and what is there may be another net's. */
function shortsMade({ board: start, edit: { text } }: BoardChange, refs: readonly string[]): string[] {
  if (text === start.text) return [];
  const board = new BoardFile(start.file, text);
  return refs.flatMap((ref) => {
    // KiCad gives a track without a net that of the pad.
    const onCopper = freshShorts(shortsAt, start, board, ref).filter(({ net }) => net !== "");
    return shortLines(ref, freshShorts(padsOnPads, start, board, ref), onCopper);
  });
}

interface Wanted {
  pins(ref: string, k10: boolean): Map<string, PadNetRequest>;
  nets: BoardChangeInput["nets"];
  renames: Map<string, string>;
  values(ref: string): string | null;
  flags(ref: string): ReturnType<typeof flagsOf>;
}

async function changeBoard({ copy: { folder, design }, plan, footprint }: BoardJob, { pins, ...wanted }: Wanted) {
  const pcb = design.pcb!;
  const board = new BoardFile(pcb, await readFile(join(folder, pcb), "utf8"));
  return boardChange({
    ...wanted,
    board,
    refs: plan.refs,
    newSymbol: plan.from !== plan.to,
    fpTo: footprint.id,
    fpText: footprint.text,
    fpLacking: footprint.lacking,
    asked: footprint.asked,
    fields: plan.fields,
    pins: (ref) => pins(ref, board.syntax === 10),
    project: (await readTextOrNull(join(folder, design.pro))) ?? undefined,
  });
}

const valueIn = ({ parts }: Netlist, ref: string): string | null =>
  parts.find((part) => part.ref === ref)?.value ?? null;

/** A part's pads as KiCad's update from the schematic writes them. */
function padsOf({ nets }: Netlist, ref: string, k10: boolean): Map<string, PadNetRequest> {
  const pads = new Map<string, PadNetRequest>();
  for (const { name: net, nodes } of nets)
    for (const { ref: of, pin, fn, type } of nodes) {
      if (of !== ref) continue;
      const pinfunction = fn && (k10 ? `${fn}_${pin}` : fn);
      pads.set(pin, { net, ...(pinfunction && { pinfunction }), ...(type && { pintype: type }) });
    }
  return pads;
}
