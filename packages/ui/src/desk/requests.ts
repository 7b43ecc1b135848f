// What a view may be asked to do. A request is carried out once, by the first view that can, and is gone: a view
// that is made later finds none.

import type { Box } from "@gavrovesk/protocol/box";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import type { RegionBox } from "@gavrovesk/protocol/layout/status";
import type { Point } from "@gavrovesk/protocol/point";
import type { SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import type { AskRequest } from "../chat/inputs.js";

/** Where a design view's camera goes. All is in millimetres. */
export type CameraTarget =
  | { kind: "parts"; refs: readonly string[] }
  | { kind: "net"; name: string }
  /** Each of the points is marked, and each of the lines, as tracks and wires run. */
  | {
      kind: "place";
      file: string;
      at: readonly Readonly<Point>[];
      lines?: readonly (readonly Readonly<Point>[])[];
      /**
       * Tracks, wires or edges that the file's view looks up: they stand for the points wherever it has any of them.
       */
      lineIds?: readonly string[] | undefined;
      /** The part that the points are about. */
      ref?: string | undefined;
      /** KiCad's finding about them: where its place on a track can be told, that one point stands for all. */
      finding?: Pick<Finding, "type" | "items"> | undefined;
    }
  /** Each of the planned regions is marked, and the parts are in view with them. */
  | { kind: "regions"; file: string; regions: readonly RegionBox[]; refs: readonly string[] }
  | { kind: "box"; box: Box }
  /** What stands out in the picture. The camera stays where any of that is in sight. */
  | { kind: "marked" };

/** Of each kind only the latest counts. */
export interface Requests {
  camera: CameraTarget & {
    /** The person did not ask for it. */
    follows?: boolean;
  };
  /** The stage's drawer opens the inspector. */
  inspector: object;
  /** An item of the Brief. */
  brief: { id: string };
  /** A setup of the Simulate stage, and a circuit bench's run that may not be its last. */
  bench: { benchId: string; tab?: string | undefined; run?: SimRunSummary | undefined };
  /** A net for the impedance pane. */
  impedance: { net: string };
  /** A panel is built. */
  panel: object;
  /** For the agent pane's composer. */
  ask: AskRequest;
  /** For the side chat about the part or net of this name. */
  askBeside: { name: string; label: string; text: string };
}

export type RequestKind = keyof Requests;
