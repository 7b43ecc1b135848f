// What the person types into the Brief stays in the browser until the hub has saved it, through a closed page or a lost
// connection.

import { recordOf } from "@gavrovesk/protocol/json";
import { readStored, writeStored } from "./storage.js";

export interface BriefDraft {
  text: string;
  /** The revision of the Brief that it was typed on. */
  base: number;
}

export const briefDraftKey = (projectId: string, itemId: string): string => `gavrovesk.brief.${projectId}.${itemId}`;

export function readBriefDraft(projectId: string, itemId: string): BriefDraft | null {
  const stored = readStored(briefDraftKey(projectId, itemId));
  if (stored === null) return null;
  try {
    const { text, base } = recordOf(JSON.parse(stored));
    if (typeof text === "string" && typeof base === "number") return { text, base };
  } catch {
    // Not JSON: the text alone is a draft, too.
  }
  return { text: stored, base: 0 };
}

/** Null removes it. */
export function writeBriefDraft(projectId: string, itemId: string, draft: BriefDraft | null): void {
  writeStored(briefDraftKey(projectId, itemId), draft && JSON.stringify(draft));
}

/** What a field shows when it opens. */
export function draftState(
  stored: BriefDraft | null,
  saved: { text: string; rev: number },
): BriefDraft & { unsaved: boolean } {
  if (stored && stored.text !== saved.text) return { ...stored, unsaved: true };
  return { text: saved.text, base: saved.rev, unsaved: false };
}
