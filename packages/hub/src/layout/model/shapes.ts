// The fixed sets of words, and the points, that both layout.json and the operations on it use.

import { CLASS_KINDS, PHASES, STEP_KINDS } from "@gavrovesk/protocol/layout";
import type { Point } from "@gavrovesk/protocol/point";
import { z } from "zod";

export const WORDS = {
  status: z.enum(["proposed", "accepted"]),
  decisionStatus: z.enum(["proposed", "accepted", "superseded"]),
  phase: z.enum(PHASES),
  classKind: z.enum(CLASS_KINDS),
  stepKind: z.enum(STEP_KINDS),
  groupKind: z.enum(["bus", "interface", "function"]),
  mode: z.enum(["single", "diff"]),
  count: z.literal([2, 4, 6]),
  layerRole: z.enum(["signal", "ground", "power", "mixed"]),
  direction: z.enum(["h", "v"]),
  outline: z.enum(["rect", "rounded", "polygon"]),
  edgeKind: z.enum(["connector", "switch", "indicator", "antenna", "mount", "keepout", "other"]),
  edge: z.enum(["top", "bottom", "left", "right", "cutout"]),
  screw: z.enum(["M2", "M2.5", "M3", "M4"]),
  keepout: z.enum(["circle", "rect", "polygon"]),
  side: z.enum(["front", "back"]),
  passiveRole: z.enum([
    "decoupling",
    "bulk",
    "bootstrap",
    "feedback",
    "hot-loop",
    "crystal-load",
    "esd",
    "pull",
    "series",
    "led",
    "filter",
    "other",
  ]),
};

/** So many values. Not a tuple: some agents' programs refuse a tool whose schema holds one. */
export const exactly = <Tuple extends unknown[]>(count: Tuple["length"], shape: z.ZodType<Tuple[number]>) =>
  z.array(shape).length(count) as unknown as z.ZodType<Tuple>;

export const POINT = exactly<Point>(2, z.number());
export const BOX = exactly<[number, number, number, number]>(4, z.number());
