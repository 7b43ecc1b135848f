// What goes to the makers: usage statistics and feedback.

import type { Empty } from "./empty.js";

export interface UsageMethods {
  "usage.status": { params: Empty; result: UsageState };
  "usage.set": { params: { share: boolean }; result: UsageState };
  /** `barred`: why no message can be sent. */
  "feedback.about": { params: Empty; result: { app: string; version: string; os: string; barred: string | null } };
  "feedback.send": { params: { message: string; email?: string | null }; result: { ok: true } };
}

/** One UTC day's counts, and what they were counted on. */
export interface UsageReport {
  v: 1;
  /** Random, and new for every report, so that nobody can tell which reports come from one computer. */
  id: string;
  /** YYYY-MM-DD */
  day: string;
  vesk: string;
  os: string;
  osVersion: string;
  arch: string;
  locale: string;
  /** KiCad's major version. */
  kicad: number | null;
  counts: Record<string, number>;
}

export interface SentReport {
  report: UsageReport;
  /** Milliseconds since the epoch. */
  sentAt: number;
}

export interface UsageState {
  /** The person's answer; null before there is one, which counts as "share". */
  choice: "share" | "none" | null;
  /** The hub's environment forbids it, or this build names nobody to send it to. */
  blocked: boolean;
  /** What today's report would say so far; null while nothing is shared. */
  today: UsageReport | null;
  last: SentReport | null;
}
