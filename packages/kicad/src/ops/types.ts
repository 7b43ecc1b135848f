// What the schematic edit operations take and answer. Points are [x, y] in sheet millimetres, angles 0, 90, 180 or 270.
// A target names a placed part by a handle, a uuid or a reference; a pin is written REF.PIN, by number or name.

import type { Point } from "@gavrovesk/protocol/point";
import type { NetsNow } from "./nets.js";

export interface PlaceOp {
  op: "place";
  /** The library symbol, "Lib:Name". */
  lib: string;
  at: Readonly<Point>;
  rotation?: number;
  mirror?: "x" | "y";
  unit?: number;
  ref?: string;
  value?: string;
  footprint?: string;
  fields?: Readonly<Record<string, string>>;
  /** The handle by which later operations of the same call may name the new part. */
  as?: string;
}

export interface MoveOp {
  op: "move";
  target: string;
  at: Readonly<Point>;
  rotation?: number;
  /** Of a part that has several on the sheet. */
  unit?: number;
}

export interface SetFieldsOp {
  op: "set_fields";
  target: string;
  /** Null removes the field. */
  fields: Readonly<Record<string, string | null>>;
}

export interface SetFlagsOp {
  op: "set_flags";
  target: string;
  dnp?: boolean;
  in_bom?: boolean;
  on_board?: boolean;
}

export interface DeleteOp {
  op: "delete";
  target?: string;
  at?: Readonly<Point>;
  only?: "wire" | "label" | "junction" | "no_connect";
}

export interface DisconnectOp {
  op: "disconnect";
  pin: string;
}

export interface WireOp {
  op: "wire";
  points: readonly Readonly<Point>[];
}

export interface LabelOp {
  op: "label";
  name: string;
  at: Readonly<Point>;
  rotation?: number;
  kind?: "local" | "global";
}

export interface JunctionOp {
  op: "junction";
  at: Readonly<Point>;
}

export interface NoConnectOp {
  op: "no_connect";
  pin: string;
}

export interface ConnectOp {
  op: "connect";
  net: string;
  pins: readonly string[];
  global?: boolean;
}

export type SheetOp =
  | PlaceOp
  | MoveOp
  | SetFieldsOp
  | SetFlagsOp
  | { op: "annotate" }
  | DeleteOp
  | DisconnectOp
  | WireOp
  | LabelOp
  | JunctionOp
  | NoConnectOp
  | ConnectOp;

export interface LibrarySymbolText {
  /** "Lib:Name". */
  libId: string;
  /** The library symbol's list exactly as the library file has it. */
  text: string;
  /** The texts of the symbols it derives from, nearest first. */
  ancestors?: readonly string[];
}

export interface SheetEditContext {
  /** The symbols that `place` may embed, by "Lib:Name". */
  library: ReadonlyMap<string, LibrarySymbolText>;
  /** REF.PIN to the name of its net, as KiCad's netlist has it before the edit. */
  pinNets?: ReadonlyMap<string, string>;
  /** Names that parts had before they were numbered for this call, each with the references of those that had it. */
  formerly?: ReadonlyMap<string, ReadonlySet<string>>;
  /** Those of these references that only tell units apart, of which nothing tells which make up one part. */
  apart?: ReadonlySet<string>;
  /** References that new parts don't get unless asked for. */
  taken?: readonly string[];
  /** The uuids of parts whose texts are to leave the places where they lie on the parts themselves. */
  covered?: readonly string[];
  uuid?: () => string;
}

/** One promise about KiCad's netlist after the edit. */
export type EditExpectation =
  | { kind: "part"; ref: string }
  | { kind: "no-part"; ref: string }
  | {
      kind: "pin-on-net";
      ref: string;
      pin: string;
      /** The last "/"-separated part of the net's name. */
      net: string;
      /** A pin (REF.PIN) that was on the net before, or joins it too: KiCad must show both on one net. */
      beside?: string;
      /** The sheet has a name of its own for the net: `beside` alone tells whether the pin is on it. */
      anyName?: true;
      /** Another net has that name, and no pin of this one is known: the pin must not end up alone. */
      notAlone?: true;
      /**
       * Pins that were on different nets of that name: KiCad must not show two of them on this one. Labels of one text
       * on a sheet join, a global one with a local one too.
       */
      apart?: string[];
    }
  | {
      kind: "pin-unconnected";
      ref: string;
      pin: string;
      /** The numbers of the part's pins at that point, when there are several: they stay joined with each other. */
      stack?: string[];
    }
  | {
      /** A part swap: the new pins hold the old pins' connections. */
      kind: "carry";
      ref: string;
      carry: { to: string; from: string }[];
      /** New pins that the symbol draws on one point: they are joined whatever is connected. */
      stacks: string[][];
    };

export interface PlacedPart {
  handle?: string;
  /** One reference per use of the sheet. */
  refs: string[];
  uuid: string;
}

/** A pin (REF.PIN) of a placed or moved part that lies on something: another pin, or what was drawn there before. */
export interface Landing {
  pin: string;
  on: string;
  /** The net there, by its name before the call. */
  net?: string | undefined;
  /** The point, as sentences have it. */
  at: string;
}

/** The symbol of a supply that came in the call, or had no pins before it. */
export interface Supply {
  /** Its pin, as REF.PIN. */
  pin: string;
  name: string;
  /** Whether no pin of the design had that supply. */
  isNew: boolean;
  /** Whether it names nothing, as what it is on has a name already. */
  clashes: boolean;
  /** A pin that it is joined with. */
  beside?: string | undefined;
}

/** A label that leads to no pin but by a wire of the call. */
export interface PinlessLabel {
  name: string;
  /** A pin that it is joined with now, as REF.PIN. */
  beside: string;
}

/** Where a new wire meets what it may not mean. */
export interface Bend {
  /** That it bends there on a pin, a label, or a wire that leads to one, or that it passes over a label. */
  what: string;
  /** A pin that is joined with it now, as REF.PIN. */
  beside: string | undefined;
}

/**
 * The nets that one drawn item joins at the points for which it was drawn: by their names before the call, or the text
 * of a label that leads to no pin; a pin that the call brought or freed, or that tells a piece of a net that was cut,
 * is a net of its own, `ownNet`, and so is a point. Null is one that only KiCad can follow.
 */
export type Link = ReadonlySet<string | null>;

export interface SheetEditResult {
  /** The new text of each sheet that changed. */
  files: Map<string, string>;
  summary: string[];
  placed: PlacedPart[];
  expect: EditExpectation[];
  /** Which nets the call has connected, parted and left alone. */
  nets: Pick<NetsNow, "stays" | "netOf" | "hasJoined" | "isCut">;
  landed: Landing[];
  supplies: Supply[];
  /** What the wires, labels, junctions and supplies join that the call drew. */
  links: () => readonly Link[];
  bends: () => readonly Bend[];
  pinless: () => readonly PinlessLabel[];
  warnings: string[];
}
