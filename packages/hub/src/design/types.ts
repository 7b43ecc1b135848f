// What the checked edits of a design take and answer. A folder `root` is the project's own or a chat's draft; paths are
// relative to it. Every edit is checked by KiCad on a scratch copy and written whole or not at all; a refusal is an
// answer with `ok` false and a sentence, never an exception.

import type { EditExpectation, PlacedPart, SheetOp } from "@gavrovesk/kicad/ops";
import type { PartSpec } from "@gavrovesk/kicad/part";
import type { BoardCheckCounts, PartCheck, PcbStep, RoutingStepFacts, SwapView } from "@gavrovesk/protocol/events";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { Refused } from "@gavrovesk/protocol/wire/design";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import type { Fab } from "../fab/registry.js";
import type { Kicad } from "../kicad/register.js";
import type { BoardPlan } from "../layout/boardplan.js";
import type { HotLoop } from "../layout/place/hotloop.js";
import type { LibraryIndex } from "../library/index.js";
import type { PcbOp } from "./pcbops/types.js";
import type { FileWrite } from "./write.js";

export type { EditExpectation, PcbOp, PlacedPart, SheetOp };

export interface NewFile {
  path: string;
  data: Uint8Array | string;
}

/** The board as KiCad's board editor holds it, for a change that goes through that editor. */
export interface EditorBoard {
  /**
   * `text` is KiCad's copy when it holds work that is not saved, else the file's text; `expect` is the hash of the
   * file. Fails with a sentence that says that nothing was written.
   */
  read(): Promise<{ text: string; expect: string; unsaved: boolean }>;
  /**
   * Whether the editor still holds what it held then: a search may give the person minutes to go on. Fails like `read`.
   */
  holds(): Promise<boolean>;
  /**
   * Records KiCad's unsaved work as a version of its own, once per change; null when there is none.
   * @param before the version that all but the board is taken from in place of the disk
   */
  keep(before?: string | null): Promise<string | null>;
}

/** What an edit is told of a running KiCad. */
export interface KicadHolds {
  /** The files that KiCad has open as the change starts. */
  openInKicad: readonly string[];
  /** Asked just before writing, with every path about to be written: those that KiCad holds by then. */
  heldNow?: HeldNow | undefined;
  /** Given only when KiCad's board editor holds the board and can be made to reload it. */
  board?: Pick<EditorBoard, "read"> | undefined;
}

export type HeldNow = (files: readonly string[]) => Promise<string[]>;

interface EditBase {
  root: string;
  design: Design;
  /** The KiCad to run. */
  kicad: Kicad;
  /** From how many characters on a board counts as too large for KiCad's DRC of all of it. */
  largeFrom?: number;
}

// Schematic edits

export interface SchEditInput extends EditBase, KicadHolds {
  /** A schematic file or its name; null for the root sheet. */
  sheet: string | null;
  ops: readonly SheetOp[];
  index: LibraryIndex | null;
  /** Further files to add in the same step. */
  files?: readonly NewFile[];
  /** References that new parts don't get unless asked for. */
  taken?: readonly string[];
}

export interface SchEditDone {
  ok: true;
  /** In write order. */
  files: string[];
  summary: string[];
  placed: readonly PlacedPart[];
  /** What changed in the netlist, in words. */
  changes: string[];
  pins: PinsSince;
}

/**
 * What an edit did to the pins that were there: "moved" when any has left its net, for another or for none; else
 * "removed" when any is gone, as are those of a part that has another reference now.
 */
export type PinsSince = "kept" | "moved" | "removed";

export type SchEditResult = SchEditDone | Refused;

// Board edits

export interface PcbEditInput extends EditBase, Partial<Omit<KicadHolds, "openInKicad">> {
  layout: BoardPlan;
  ops: readonly PcbOp[];
  /** The nets of routing steps that the operations draw, those included that the router found no way for. */
  routed?: readonly string[];
  /** False: try in memory, write nothing. */
  apply: boolean;
  netlist: Netlist | null;
  /** Each net's classes as KiCad resolves them; without them only the project's plain assignments count. */
  kicadClasses?: ReadonlyMap<string, readonly string[]> | null;
  /** Its solder mask lies over controlled lines. */
  fab?: Fab | undefined;
  /** The nets on which RF setups have an antenna. */
  antennas?: readonly string[];
  /** Whose Python reads the board: it fills a KiCad 9 board's zones, and tells the net classes. */
  pcbnew: Kicad | null;
  /** The product's own KiCad settings. */
  configHome: string;
  /** A footprint's text by its library id, as KiCad finds it for the project. */
  footprint: (id: string) => Promise<string | null>;
  /** For an agent: what the checks find is told instead of refused, as far as that is safe. */
  report?: boolean;
  signal?: AbortSignal;
  /** Hears in a few words how far the edit is. */
  tell?: ((stage: string) => void) | undefined;
  /** Only answer the board's text. */
  memory?: boolean;
  /** SHA-256 of the board file that the operations were worked out on; another one refuses them. */
  boardSha?: string | null;
  /** Those of the converters which the operations place. */
  hotLoops?: readonly HotLoop[];
  /** Whether parts that are placed with their block may move a little, to leave the pins beside them their ways out. */
  opens?: boolean;
}

export interface StepMove {
  id: string;
  state: "planned" | "active" | "done";
  /** Of planes, which are done once their zones are filled: the connections that are open all the same. */
  open?: readonly { net: string; count: number }[];
}

export interface PcbEditStep extends Pick<PcbStep, "ops" | "readback" | "drc"> {
  counts?: BoardCheckCounts;
  /** The routing step that the edit served most, and the others that it touched. */
  routing?: RoutingStepFacts | null;
  also?: readonly RoutingStepFacts[];
  /** What the written board means for the other routing steps. */
  moves?: readonly StepMove[];
}

export interface PcbEditDone {
  ok: true;
  applied: boolean;
  files: string[];
  summary: string[];
  warnings: string[];
  step: PcbEditStep;
  /**
   * The operations with what was settled for them on the way, such as a connection's layer: made again on
   * another version, they do the same.
   */
  ops: readonly PcbOp[];
  /** What was measured of the parts that were placed together, on the edited board. */
  measured?: string[];
  /** The board's text; only with `memory`, and where a block's parts were placed. */
  board?: string;
  /** What the edit did, and what the agent is told of the checks. */
  did?: string;
  facts?: string[];
}

export type PcbEditResult = PcbEditDone | Refused;

// Part swaps

export interface SwapInput extends EditBase, KicadHolds {
  /** The KiCad that fills the zones of a board of that major version. */
  kicadFor(major: number): Promise<Kicad | null>;
  /** The product's own KiCad settings. */
  configHome: string;
  index: LibraryIndex | null;
  request: PartSwapRequest;
  apply: boolean;
  /** Whether KiCad judges a plan, too, as it does what is applied; that takes as long. */
  judged?: boolean;
  /**
   * Runs the copying of the design's files, which nobody may write meanwhile. A plan needs no more than that: everybody
   * may edit while KiCad judges it.
   */
  copying?<T>(copy: () => Promise<T>): Promise<T>;
}

export interface SwapDone {
  ok: true;
  applied: boolean;
  swap: SwapView;
  files: string[];
  summary: string[];
  changes: string[];
  counts?: BoardCheckCounts;
}

export type SwapResult = SwapDone | (Refused & { swap?: SwapView; unknownSymbol?: true });

// Made parts

/** A part that an agent made, kept in the hub's home until it is saved. */
export interface MadePart {
  partId: string;
  spec: PartSpec;
  /** The project library that it was made for. */
  library: string;
  checks: readonly PartCheck[];
  summary: readonly string[];
}

/** What saving a made part writes, and the part's names then, "Lib:Name". */
export interface LibraryWrites {
  writes: readonly FileWrite[];
  symbol: string;
  footprint: string;
}

// New projects

export interface NewProjectInput {
  /** The file name without its ending. */
  name: string;
  title: string;
  /** YYYY-MM-DD. */
  date?: string;
  layers?: number | undefined;
  /** The major version of the files' format. */
  format?: number | undefined;
  /** The KiCad that reads designs here, and all there are. */
  kicad: Kicad;
  installed: readonly Kicad[];
}

export interface NewProject {
  name: string;
  format: 9 | 10;
  layers: number;
  title: string;
  /** Project file, schematic and board. */
  files: NewFile[];
  /** The versions of KiCad that loaded them. */
  checkedWith: string[];
  /** The version that it was saved as in a chat's turn. */
  saved?: string;
}
