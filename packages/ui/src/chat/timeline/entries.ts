// A chat's items as the rows of its timeline.

import type { ThreadItem, ThreadItemOf } from "@gavrovesk/protocol/state";

export type Call = ThreadItemOf<"tool" | "pcb-step">;

/** `key` is the place of the entry's first item in the chat, which never changes. */
export type Entry = { key: number; calls: Call[] } | { key: number; item: Exclude<ThreadItem, Call> };

/** Calls in a row form one entry, and a card of next steps comes after all else of its turn. */
export function groupTimeline(items: readonly ThreadItem[]): Entry[] {
  const entries: Entry[] = [];
  const waiting: Entry[] = [];
  let calls: Call[] | null = null;
  for (const [key, item] of items.entries()) {
    if (item.kind === "tool" || item.kind === "pcb-step") {
      if (!calls) entries.push({ key, calls: (calls = []) });
      calls.push(item);
      continue;
    }
    calls = null;
    if (isUserMessage(item)) entries.push(...waiting.splice(0));
    (item.kind === "next-steps" ? waiting : entries).push({ key, item });
  }
  return [...entries, ...waiting];
}

export const isUserMessage = (item: ThreadItem): boolean => item.kind === "message" && item.role === "user";

/**
 * Agents are told to put what goes beyond a few sentences after a line of "---". One in a code block is not that line.
 */
export function splitDetails(text: string): { shown: string; details: string } {
  const lines = text.split("\n");
  let fenced = false;
  const at = lines.findIndex((line, at) => {
    if (/^\s*(?:```|~~~)/.test(line)) fenced = !fenced;
    return !fenced && line.trim() === "---" && lines.slice(0, at).some((above) => above.trim());
  });
  if (at < 0) return { shown: text, details: "" };
  return {
    shown: lines.slice(0, at).join("\n"),
    details: lines
      .slice(at + 1)
      .join("\n")
      .trim(),
  };
}
