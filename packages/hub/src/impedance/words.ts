// How the check rounds, and writes a place.

import type { Point } from "@gavrovesk/protocol/point";
import { round2 } from "../layout/lists.js";

export const round1 = (value: number): number => Math.round(value * 10) / 10;

export const place = ([x, y]: Point): string => `${round2(x)}, ${round2(y)}`;
