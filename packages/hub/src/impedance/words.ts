// How the check rounds, and writes a place.

import type { Point } from "@gavrovesk/protocol/point";
import { round2 } from "@gavrovesk/protocol/rounding";

export const place = ([x, y]: Point): string => `${round2(x)}, ${round2(y)}`;
