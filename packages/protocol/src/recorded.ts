// Sentences that the event log keeps and by which the screens decide. Each stands here with what reads it. Logs live
// for years: whoever rewords a sentence keeps its old wording readable.

import type { NoticeTone, PartCheck, PcbStep, ThreadMode } from "./events.js";
import { movesPart } from "./progress.js";

// What became of a change of the board that KiCad's editor has open (`PcbEdited.kicad`)

export type ReloadOutcome =
  /** The editor shows it, or has closed the board and reads it when it opens it again. */
  | "shown"
  /** KiCad wrote its own board over it. */
  | "saved-over"
  /** It is in the file, and the editor does not show it. */
  | "not-shown";

export const RELOADED = "Reloaded in the KiCad board editor (its undo history starts here).";

export const CLOSED_BEFORE = "The KiCad board editor closed before reloading the board; the change is in the file.";

export const SAVED_OVER = {
  meanwhile: "KiCad saved its board over this change: the board file has the board from KiCad, without this change.",
  beforeReload:
    "KiCad saved its board over this change before reloading: the board file has the board from KiCad, without this change.",
  closing: "The KiCad board editor saved its own board as it closed, over this change.",
} as const;

export function readReload(text: string): ReloadOutcome {
  if (text.startsWith("Reloaded in the KiCad board editor") || text.startsWith(CLOSED_BEFORE)) return "shown";
  return /saved its (?:own )?board\b.*over this change/s.test(text) ? "saved-over" : "not-shown";
}

// Why staged changes did not go into the design (`DraftBlocked.reason`)

export type DraftBlock =
  /** KiCad's board editor holds unsaved work that changes what was reviewed: saving there is all that it needs. */
  | "unsaved"
  /** They are no longer what the person reviewed. */
  | "changed"
  /** They are no longer what was staged, which nobody had to review. */
  | "unreviewed"
  | "conflict";

export const UNSAVED_IN_KICAD =
  "The KiCad board editor has unsaved changes to the board, and on them these changes differ from what was reviewed. Nothing was written. Save the board in KiCad, then approve again.";

/** The same of changes that nobody had to review. */
export const UNSAVED_SINCE_STAGING =
  "The KiCad board editor has unsaved changes to the board, and on them these changes differ from what was staged. Nothing was written. Save the board in KiCad, then apply them.";

export const STAGED_MEANWHILE = "Staged changes were updated. Review them again before approving.";

/** The same of changes that nobody had to review. */
export const HELD_MEANWHILE = "Staged changes were updated. Review them before applying.";

export const changedSinceReview = (differences: readonly string[]): string =>
  `The design changed after these changes were staged, and the result now differs from what was reviewed: ${differences.join("; ")}. Nothing was written. Staged changes were reapplied to the current design. Review them again before approving.`;

export const changedSinceStaging = (differences: readonly string[]): string =>
  `The design changed after these changes were staged: ${differences.join("; ")}. Nothing was written. Review them before applying.`;

/** What such a sentence says that differs; null for any other. */
export const differencesIn = (reason: string): string | null =>
  /(?:reviewed|staged): (.*)\. Nothing was written\./s.exec(reason)?.[1] ?? null;

export function readDraftBlock(reason: string): DraftBlock {
  if (/unsaved changes/i.test(reason)) return "unsaved";
  if (/review them again/i.test(reason)) return "changed";
  return /review them before applying/i.test(reason) ? "unreviewed" : "conflict";
}

/** Whether others have changed the same files so that waiting changes can't be made again there as they are. */
export const mustBeRedone = ({ blocked, where }: { blocked: string | null; where?: readonly string[] }): boolean =>
  blocked !== null && where !== undefined && readDraftBlock(blocked) === "conflict";

// What a chat's mode has to say of changes (`GateNotice`)

export const CHANGED_OUTSIDE: Readonly<Record<ThreadMode, string>> = {
  direct: "Design files changed without KiCad’s checks:",
  plan: "Design files changed during a Plan turn:",
  review: "Design files changed outside staged changes:",
};

export const blockedTool = (tool: string, why: string): string => `Blocked ${tool}. ${why}`;

/** The mode whose rights the files were changed outside of, or the tool call that was refused. */
export type Notice = { changedIn: ThreadMode } | { blocked: string; why: string };

/** Null for a notice in an agent program's own words. */
export function readNotice(tone: NoticeTone, text: string): Notice | null {
  if (text === CHANGED_OUTSIDE.direct) return { changedIn: "direct" };
  if (text === CHANGED_OUTSIDE.plan) return { changedIn: "plan" };
  if (text === CHANGED_OUTSIDE.review || text === "Design files changed outside pending changes:")
    return { changedIn: "review" };
  const [, blocked, why] = (tone === "refused" && /^Blocked (.+?)\. (.+)$/s.exec(text)) || [];
  return blocked && why ? { blocked, why } : null;
}

// The operations of a board step (`PcbEdited.ops`)

/** The words for an operation on one part. */
export const onPart = ({ op, ref }: { op: string; ref: string }): string => `${op} ${ref}`;

/** The part that an operation moved, so that the person can be shown where it is now. */
export const movedPart = ({ op, target }: PcbStep["ops"][number]): string | undefined =>
  movesPart(op) && target.startsWith(`${op} `) ? target.slice(op.length + 1) : undefined;

// The rest

/** Why a turn ended that ran as the hub stopped (`TurnEnded.error`). */
export const HUB_RESTARTED = "hub restarted";

/** The check of a part that was made on a computer without KiCad (`PartMade.checks`). */
export const UNCHECKED_PART: PartCheck = {
  level: "warning",
  text: "kicad-cli not found; files not verified by KiCad",
};

export const isUncheckedPart = ({ level, text }: PartCheck): boolean =>
  level === "warning" && text.startsWith("kicad-cli not found");
