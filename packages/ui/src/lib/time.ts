// Spans and times as a chat shows them. All are given in milliseconds.

import { clockTime, type Lag } from "@gavrovesk/protocol/clock";
import { plural } from "@gavrovesk/protocol/text";

let lags: readonly Lag[] | undefined;

/** Of the state that the page shows. */
export const noteLags = (known: readonly Lag[] | undefined): void => {
  lags = known;
};

/** How many ms the hub's clock is ahead of this page's, which may be another computer's. */
let ahead = 0;

/** @param told the Date of the hub's answer, in whole seconds, to what was asked at that time on this page's clock. */
export function noteClock(told: string | null, asked: number): void {
  const second = Date.parse(told ?? "");
  if (Number.isNaN(second)) return;
  const [least, most] = [second - Date.now(), second + 1000 - asked];
  ahead = least > 0 || most < 0 ? (least + most) / 2 : 0;
}

/** The time now on the hub's clock, by which all times are that the hub tells. */
export const timeNow = (): number => Date.now() + ahead;

/** When something in the log was done, as the hub's clock told it: to be shown, or compared with the time now. */
export const onClock = (at: number): number => clockTime(at, lags);

/** "45 s", "2 min", "1 h 5 min". */
export function durationText(span: number): string {
  const seconds = Math.max(0, Math.round(span / 1000));
  if (seconds < 60) return `${seconds} s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes} min`;
  return `${Math.floor(minutes / 60)} h${minutes % 60 ? ` ${minutes % 60} min` : ""}`;
}

/** "1:12", "1:02:03". */
export function clockText(span: number): string {
  const seconds = Math.max(0, Math.floor(span / 1000));
  const minutes = Math.floor(seconds / 60);
  const two = (count: number) => String(count % 60).padStart(2, "0");
  return `${minutes < 60 ? minutes : `${Math.floor(minutes / 60)}:${two(minutes)}`}:${two(seconds)}`;
}

/** How a date is written: with its year where that isn't this one. */
export function dayFormat(at: number, now = timeNow()): Intl.DateTimeFormatOptions {
  const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear();
  return { month: "short", day: "numeric", ...(!isThisYear && { year: "numeric" }) };
}

export const dayText = (at: number, now?: number): string =>
  new Date(at).toLocaleDateString(undefined, dayFormat(at, now));

export const dayTimeText = (at: number): string =>
  new Date(at).toLocaleString(undefined, { ...dayFormat(at), hour: "numeric", minute: "2-digit" });

export const timeOfDay = (date: Date): string =>
  date.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });

const SIX_DAYS = 6 * 86_400_000;

/** The time of day, after the weekday or the date unless that is today. */
export function timeText(at: number, now: number): string {
  const date = new Date(at);
  const time = timeOfDay(date);
  if (date.toDateString() === new Date(now).toDateString()) return time;
  const near = Math.abs(now - at) < SIX_DAYS;
  return `${near ? date.toLocaleDateString(undefined, { weekday: "short" }) : dayText(at, now)} ${time}`;
}

/** When a paired device was last heard from. */
export function lastSeenText(at: number | null, now: number): string {
  if (!at) return "Not seen";
  const minutes = Math.floor((now - at) / 60_000);
  const [hours, days] = [Math.floor(minutes / 60), Math.floor(minutes / 1440)];
  if (minutes < 1) return "Seen just now";
  if (days >= 30) return `Seen ${new Date(at).toLocaleDateString()}`;
  return `Seen ${days ? plural(days, "day") : hours ? plural(hours, "hour") : plural(minutes, "minute")} ago`;
}
