// The parts of a change in one file: its own versions, without what others did there in between.

import type { Steps } from "./reordered.js";

/** A part of a change: from one version to another. */
export interface Span {
  from: string | null;
  to: string;
  /** The items, by their uuids, in which it stays. */
  kept?: readonly string[];
}

/** The steps that wrote some of the files, as one where they follow each other. */
export function spansOf(steps: Steps, some: RegExp | string): Span[] {
  const spans: Span[] = [];
  for (const { from, to, files, kept } of steps) {
    if (!files.some((path) => (typeof some === "string" ? path === some : some.test(path)))) continue;
    const last = spans.at(-1);
    if (last?.to === from && last.kept === kept) last.to = to;
    else spans.push({ from, to, ...(kept && { kept }) });
  }
  return spans;
}
