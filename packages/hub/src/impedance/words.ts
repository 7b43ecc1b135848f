// How the check rounds, and writes a place.

import type { Point } from "@gavrovesk/protocol/point";

export const round1 = (value: number): number => Math.round(value * 10) / 10;

export const round2 = (value: number): number => Math.round(value * 100) / 100;

export const place = ([x, y]: Point): string => `${round2(x)}, ${round2(y)}`;
