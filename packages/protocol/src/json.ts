// Reading JSON of which nothing is sure: what programs print, what clients send, what people edit.

import { plainOrder } from "./order.js";

export type Json = Readonly<Record<string, unknown>>;

export const isRecord = (value: unknown): value is Json =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export const recordOf = (value: unknown): Json => (isRecord(value) ? value : {});

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

export const isText = (value: unknown): value is string => typeof value === "string";

/** A text that says something, or undefined. */
export const filled = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined;

/** A count: 0 for what is not a finite number. */
export const countOf = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);

export const numberOrNull = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null);

/** With the keys of every object in order. */
export const stableJson = (value: unknown): string =>
  JSON.stringify(value, (_, inner) =>
    isRecord(inner) ? Object.fromEntries(Object.entries(inner).sort(([a], [b]) => plainOrder(a, b))) : inner,
  );
