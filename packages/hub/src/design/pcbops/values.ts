// What the fields of a `pcb_edit` call may hold, as tests of values that an agent sent.

import { isRecord } from "@gavrovesk/protocol/json";

/** An operation as it was asked for. */
export type Fields = Readonly<Record<string, unknown>>;

/** Refuses the call with a sentence that tells what is needed. */
export type Need = (ok: boolean, what: string) => void;

/**
 * NaN and the infinities fail, so the range tests built on this compare finite numbers only.
 */
export const isNum = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);
/**
 * Leaves out the lower bound but takes the upper: above(0, 20) fails 0 and passes 20.
 */
export const above =
  (least: number, most = Number.POSITIVE_INFINITY) =>
  (value: unknown) =>
    isNum(value) && value > least && value <= most;
/**
 * Takes both bounds, unlike `above`.
 */
export const within =
  (least: number, most = Number.POSITIVE_INFINITY) =>
  (value: unknown) =>
    isNum(value) && value >= least && value <= most;
/**
 * Length counts UTF-16 units. With `least` left at 0 the empty string passes.
 */
export const isText =
  (most: number, least = 0) =>
  (value: unknown): value is string =>
    typeof value === "string" && value.length >= least && value.length <= most;
/**
 * The pattern must not have the g or y flag: `test` would then keep its position from one call to
 * the next.
 */
export const matches = (pattern: RegExp) => (value: unknown) => typeof value === "string" && pattern.test(value);
/**
 * Compares without conversion, so "1" does not pass for 1.
 */
export const oneOf =
  (...values: unknown[]) =>
  (value: unknown) =>
    values.includes(value);
/**
 * The length is tested before the entries, so an overlong list is turned down without a walk
 * through it.
 */
export const isList =
  (of: (value: unknown) => boolean, least = 0, most = Number.POSITIVE_INFINITY) =>
  (value: unknown): value is readonly unknown[] =>
    Array.isArray(value) && value.length >= least && value.length <= most && value.every(of);

export const isPt = isList(isNum, 2, 2);
export const isPts = (least: number, most = 400) => isList(isPt, least, most);
export const isRef = matches(/^[^\s"()]{1,40}$/);
/**
 * The last dot parts reference from pin, so +3.3V.1 is pin 1 of +3.3V. This tests the form only:
 * +3.3V alone passes too, as +3 and 3V.
 */
export const isPad = (value: unknown) => isText(60)(value) && /^[^\s"()]+\.[^.\s"()]+$/.test(value);
export const isNet = isText(200, 1);
export const isLayer = matches(/^(?:F|B|In\d+)\.Cu$/);
export const isBlock = matches(/^[a-z][a-z0-9_]{0,39}$/);
/**
 * Equal diameters fail, since no copper would be left around the hole.
 */
export const isVia = (value: unknown) =>
  isRecord(value) && isNum(value.size) && isNum(value.drill) && value.size > value.drill;
export const isRect = (value: unknown) => isRecord(value) && isPt(value.at) && isPt(value.size);
/**
 * A `rect` that is given decides alone, even if it is null; `polygon` is read only without one.
 */
export const isShape = (value: unknown) =>
  isRecord(value) && (value.rect !== undefined ? isRect(value.rect) : isPts(3)(value.polygon));
/** A record that has only these keys, each with a value of this kind. */
export const hasOnly = (keys: readonly string[], of: (value: unknown) => boolean) => (value: unknown) =>
  isRecord(value) && Object.entries(value).every(([key, held]) => keys.includes(key) && of(held));

/**
 * Null does not count as left out: it goes to the test.
 */
export const optional = (value: unknown, is: (value: unknown) => boolean) => value === undefined || is(value);
export const count = (...given: boolean[]) => given.filter(Boolean).length;
export const isGiven = (value: unknown) => value !== undefined;
/**
 * The lookarounds bar a space at either end, while spaces inside pass.
 */
export const isName = matches(/^(?! )[\w .+-]{1,40}(?<! )$/);
export const isSomeText = (value: unknown) => typeof value === "string" && value !== "";
/**
 * Corners must be in ascending order: [0, 0, 10, 0] fails for having no height.
 */
export const isBox = ([x1, y1, x2, y2]: number[]) => x1! < x2! && y1! < y2!;

// Fields that several operations share

export const checkTracks = ({ tracks }: Fields, need: Need) =>
  need(
    optional(tracks, oneOf("refuse", "remove", "leave")),
    "tracks is 'remove' (clears the copper on the part's pads, then moves it) or 'leave' (moves it and reports the open ends)",
  );

export function checkPlacing(asked: Fields, need: Need): void {
  checkTracks(asked, need);
  need(optional(asked.reason, isText(500)), "reason is a sentence");
  need(isRef(asked.ref), "ref is a footprint’s reference, as the board names it (J6, +3.3V)");
}

export const checkGroup = ({ group }: Fields, need: Need) =>
  need(optional(group, isText(40)), "group names a net group or a routing step (RS-n)");

export const checkWidth = ({ width }: Fields, need: Need) => need(optional(width, above(0, 20)), "width is mm");

/**
 * `refs` and `axis` are required here, whereas `tracks` may be missing.
 */
export function checkArranging(asked: Fields, need: Need): void {
  need(isList(isRef, 2, 200)(asked.refs), "refs lists 2 to 200 references");
  need(oneOf("x", "y")(asked.axis), "axis is 'x' (a column) or 'y' (a row)");
  checkTracks(asked, need);
}
