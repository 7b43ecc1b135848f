// What the operations that carry a schematic's changes onto a board take and answer. Footprints are named by their
// reference, library footprints by "Library:Name", pads by their number.
import type { FootprintFlags } from "../footprint.js";
import type { BoardExpectation } from "../pcbops/types.js";

/** What a pad is to be connected to, with KiCad's function and type of the pin that it stands for. */
export interface PadNetRequest {
  net: string;
  pinfunction?: string;
  pintype?: string;
}

export interface SwapFootprintOp {
  op: "swap_footprint";
  ref: string;
  footprint: string;
  /** The library footprint's text. */
  libText: string;
  /** Null takes a pad off its net; a pad that is not named keeps the net of the old pad of its number. */
  padNets: ReadonlyMap<string, PadNetRequest | null>;
  /** Null removes a field. */
  fields?: ReadonlyMap<string, string | null>;
  flags?: FootprintFlags;
}

export interface SetPadNetsOp {
  op: "set_pad_nets";
  ref: string;
  padNets: ReadonlyMap<string, PadNetRequest | null>;
}

export interface RenameNetOp {
  op: "rename_net";
  from: string;
  to: string;
}

export interface RenameNetsOp {
  op: "rename_nets";
  /** Old names to new names. */
  renames: ReadonlyMap<string, string>;
  /** Whether a net may take the name of another and so join it. */
  join?: boolean;
}

export interface AddFootprintOp {
  op: "add_footprint";
  ref: string;
  footprint: string;
  libText: string;
  /** In mm. */
  at: readonly [x: number, y: number];
  angle: number;
  side: "front" | "back";
  value: string;
  fields?: ReadonlyMap<string, string>;
  /** The symbol's path in the schematic. */
  path: string | null;
  sheetname?: string;
  sheetfile?: string;
  padNets: ReadonlyMap<string, PadNetRequest>;
  /** Instead of the library footprint's. */
  flags?: FootprintFlags;
}

export interface RemoveFootprintOp {
  op: "remove_footprint";
  ref: string;
}

export interface RenameFootprintOp {
  op: "rename";
  ref: string;
  /** The new reference. One that ends in "~sync" is a stopover for footprints that exchange theirs. */
  to: string;
}

export interface SetFootprintFieldsOp {
  op: "set_fields";
  ref: string;
  /** Null removes a field. */
  fields: ReadonlyMap<string, string | null>;
}

/** What is null or absent stays. */
export interface RelinkOp {
  op: "relink";
  ref: string;
  path?: string | null;
  sheetname?: string | null;
  sheetfile?: string | null;
}

export interface SetFootprintFlagsOp extends FootprintFlags {
  op: "set_flags";
  ref: string;
}

export type BoardOp =
  | SwapFootprintOp
  | SetPadNetsOp
  | RenameNetOp
  | RenameNetsOp
  | AddFootprintOp
  | RemoveFootprintOp
  | RenameFootprintOp
  | SetFootprintFieldsOp
  | RelinkOp
  | SetFootprintFlagsOp;

/** Copper that met a footprint's pads before an edit, meets no pad of its own net there after it, and has to go on. */
export interface UnconnectedCopper {
  kind: "segment" | "arc" | "via";
  uuid: string;
  /** In mm. */
  at: [x: number, y: number];
  /** The layer on which it met the footprint. */
  layer: string;
  /** Empty when it has none. */
  net: string;
  /** The pad of another net that it meets now. */
  pad?: { number: string; net: string | undefined };
}

export interface BoardEditOptions {
  uuid?: () => string;
  /** The text of the project file, which sets the look of added fields. */
  project?: string;
}

export interface BoardEditResult {
  text: string;
  summary: string[];
  expect: BoardExpectation[];
  /** The nets that the operations brought onto the board. */
  addedNets: string[];
  unconnected: UnconnectedCopper[];
  /** What was not done or is doubtful. */
  warnings: string[];
}
