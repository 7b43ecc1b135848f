// One change, taken out of a file that others have changed as well.

import { unique } from "@gavrovesk/protocol/lists";
import { type FileWrite, inside } from "../../design/write.js";
import { nullIfMissing, readHashed } from "../../files.js";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { type Left, withoutChange } from "../texts.js";
import type { Extent } from "../writers.js";
import { readLike } from "./format.js";
import type { Reordered } from "./order.js";

/** A part of a change: from one version to another. */
export interface Span {
  from: string | null;
  to: string;
}

/** The steps that wrote some of the files, as one where they follow each other. */
export function spansOf(steps: Extent["steps"], some: RegExp | string): Span[] {
  const spans: Span[] = [];
  for (const { from, to, files } of steps) {
    if (!files.some((path) => (typeof some === "string" ? path === some : some.test(path)))) continue;
    const last = spans.at(-1);
    if (last?.to === from) last.to = to;
    else spans.push({ from, to });
  }
  return spans;
}

export interface FileWithout {
  /** None when nothing of the change is left there. */
  write: FileWrite | null;
  isNew: boolean;
  /** As in `Left`. */
  anew: readonly string[];
  beside?: boolean;
  /** What the change was found by, where that is not its own steps: the file without it and with it. */
  states?: readonly [string, string];
}

/** A part of a change that can't be taken out of a text, since others changed the same. */
export interface Stuck {
  /** The file as it is, and what is left of it without the parts that can be taken out. */
  now: string;
  text: string;
  before: string;
  after: string;
  /** The version that the part led to. */
  to: string;
}

/**
 * The write that takes a change out of a file and leaves what others did to it. Several chats work on the one board, and
 * KiCad completes the project file of a board that is only looked at: none of them could ever be undone otherwise. Null
 * when the file was not there all the time.
 */
export async function fileWithout(
  hub: Hub,
  projectId: string,
  path: string,
  steps: Extent["steps"],
  order: Reordered | null,
): Promise<FileWithout | Stuck | null> {
  const now = await readHashed(inside(requireProject(hub, projectId).root, path)).catch(nullIfMissing);
  if (!now) return null;
  const kind = (/(?:pcb|pro)$/.exec(path)?.[0] ?? "sch") as "pcb" | "pro" | "sch";
  const at = (version: string) => readLike(hub, projectId, version, path, now.text);

  // One by one, as a board may have 70 MB.
  const takenOut = async (text: string | null, steps: Extent["steps"]): Promise<Left | Stuck | null> => {
    if (text === null) return null;
    let left: Left = { text, isNew: false };
    for (const { from, to } of spansOf(steps, path).toReversed()) {
      const before = from === null ? null : await at(from);
      const after = await at(to);
      if (before === null || after === null) return null;
      const without = await withoutChange(kind, left.text, before, after);
      if (!without) return { now: now.text, text: left.text, before, after, to };
      left = { text: without.text, isNew: left.isNew || without.isNew, ...both(left, without) };
    }
    return left;
  };
  const written = (left: Left): FileWithout => {
    const isSame = left.text === now.text;
    if (isSame) return { write: null, isNew: false, anew: [] };
    const { isNew, anew = [], beside } = left;
    return { write: { path, data: left.text, expect: now.hash }, isNew, anew, ...(beside && { beside }) };
  };
  if (!order) {
    const left = await takenOut(now.text, steps);
    return left && !isStuck(left) ? written(left) : left;
  }
  const start = await at(order.version);
  const [less, more] = [await takenOut(start, order.without), await takenOut(start, order.with)];
  if (!less || !more) return null;
  if (isStuck(less) || isStuck(more)) return isStuck(less) ? less : (more as Stuck);
  const left = await withoutChange(kind, now.text, less.text, more.text);
  if (!left) return { now: now.text, text: now.text, before: less.text, after: more.text, to: order.version };
  return { ...written({ ...left, ...both(less, left) }), states: [less.text, more.text] };
}

export const isStuck = (left: object): left is Stuck => "to" in left;

const both = (one: Left, other: Left): Pick<Left, "anew" | "beside"> => ({
  anew: unique([...(one.anew ?? []), ...(other.anew ?? [])]),
  beside: one.beside || other.beside || false,
});
