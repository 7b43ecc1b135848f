// The file view's side of its worker: hooks that ask about the shown file.

import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { messageOf } from "@gavrovesk/protocol/text";
import { Thread } from "@gavrovesk/viewer/thread";
import { useEffect, useRef, useState } from "react";
import { authFetch } from "../../client.js";
import { useKeyedState, useOnChange, useStable } from "../../kit.js";
import { fileUrl } from "../../lib/files.js";
import type { Shown } from "../../viewer.js";
import type { ChangeRow, Versions } from "./items.js";
import type { ItemJobs } from "./items-worker.js";

/** The worker, told to open a file. It answers in order, so whatever is asked of it now is about that file. */
export interface OpenFile extends Pick<Shown, "url" | "path" | "version"> {
  thread: Thread<ItemJobs>;
}

/** A new record for each load; null while nothing is shown. */
export function useOpenFile(kind: TextKind, shown: Shown | null): OpenFile | null {
  const thread = useRef<Thread<ItemJobs>>(null);
  const [open, setOpen] = useState<OpenFile | null>(null);
  useEffect(
    () => () => {
      thread.current?.end();
      thread.current = null;
    },
    [],
  );
  useOnChange(shown, () => {
    if (!shown) return setOpen(null);
    thread.current ??= new Thread(() => new Worker(new URL("./items-worker.ts", import.meta.url), { type: "module" }));
    thread.current.revive();
    thread.current.ask("open", kind, shown.file, shown.place?.uuidPath).catch(unlessFailed(thread.current));
    const { url, path, version } = shown;
    setOpen({ url, path, version, thread: thread.current });
  });
  return open;
}

/**
 * The worker's script does not come while the hub is away. The file is loaded anew when it is back, with a new worker.
 */
export const unlessFailed = (thread: OpenFile["thread"]) => (error: unknown) => {
  if (!thread.failed) throw error;
};

/**
 * Asks again for each load and each new `key`. The last answer stays until the next one comes, unless it is about
 * another file; null without a key. The second value tells whether it is the answer to what is asked now.
 */
export function useAnswer<Answer>(
  open: OpenFile | null,
  key: string | null,
  ask: (thread: OpenFile["thread"], signal: AbortSignal) => Promise<Answer>,
): [answer: Answer | null, current: boolean] {
  const [last, setLast] = useState<{ open: OpenFile; key: string; answer: Answer } | null>(null);
  const askNow = useStable(ask);
  useEffect(() => {
    if (!open || key === null) return setLast(null);
    const leaving = new AbortController();
    void askNow(open.thread, leaving.signal).then(
      (answer) => leaving.signal.aborted || setLast({ open, key, answer }),
      unlessFailed(open.thread),
    );
    return () => leaving.abort();
  }, [open, key, askNow]);
  if (key === null) return [null, true];
  return [last && last.open.path === open?.path ? last.answer : null, last?.open === open && last?.key === key];
}

/** The rows, or why there are none. A failure must never read as "no changes", nor as everything added. */
export type Comparison = { rows: readonly ChangeRow[] } | { failure: string };

/**
 * @param baseUrl null when the base is the shown version itself
 * @param meanwhile the file before and after each change of others, null where it was not there yet
 * @param project as of `FileItems.changesSince`
 */
export async function compareWith(
  baseUrl: string | null,
  meanwhile: Versions<string | null>,
  project: Versions<string | null>,
  thread: OpenFile["thread"],
  signal: AbortSignal,
): Promise<Comparison> {
  const rows: ChangeRow[] = [];
  if (baseUrl === null) return { rows };
  try {
    const files = new Map<string | null, Blob | null>([[null, null]]);
    for (const url of new Set([baseUrl, ...meanwhile.flat(), ...project.flat()])) {
      if (url !== null) files.set(url, await fileAt(url, signal));
    }
    signal.throwIfAborted();
    const fetched = (versions: Versions<string | null>) =>
      versions.map(([before, after]) => [files.get(before) ?? null, files.get(after) ?? null] as const);
    if (!(await thread.ask("compare", files.get(baseUrl) ?? null, fetched(meanwhile), fetched(project))))
      return { failure: "The brackets of one of the two files do not match." };
    for (;;) {
      const portion = await thread.ask("changes", rows.length);
      if (portion.length === 0 || signal.aborted) return { rows };
      rows.push(...portion);
    }
  } catch (error) {
    return { failure: messageOf(error) };
  }
}

/** Null for a version that lacks the file. */
async function fileAt(url: string, signal: AbortSignal): Promise<Blob | null> {
  const answer = await authFetch(url, { signal });
  if (!answer.ok && answer.status !== 404) throw new Error(await answer.text());
  return answer.ok ? answer.blob() : null;
}

/** Whether a file of the design was saved since a version and differs from it; never without a version. */
export function useSavedSince(projectId: string, file: string, commit: string | null, version: string): boolean {
  const [saved, setSaved] = useKeyedState(`${projectId} ${file} ${commit}`, false);
  const differs = useStable(async (signal: AbortSignal) => {
    const textAt = async (commit: string | null) => (await fileAt(fileUrl(projectId, file, commit), signal))?.text();
    const [was, is] = await Promise.all([textAt(commit), textAt(null)]);
    return is !== undefined && is !== was;
  });
  const key = commit && [projectId, file, commit, version].join();
  useEffect(() => {
    if (key === null) return;
    const leaving = new AbortController();
    void differs(leaving.signal).then(
      (answer) => leaving.signal.aborted || setSaved(answer),
      () => {}, // the picture tells that the hub can't be reached
    );
    return () => leaving.abort();
  }, [key, differs, setSaved]);
  return saved;
}

/**
 * Those of some sheets in which anything changed; null when that can't be told.
 * @param urls a sheet's two versions
 */
export async function changedSheets(
  sheets: readonly string[],
  urls: (sheet: string) => readonly [string, string],
  thread: OpenFile["thread"],
  signal: AbortSignal,
): Promise<string[] | null> {
  const changed: string[] = [];
  try {
    for (const sheet of sheets) {
      const [before, after] = await Promise.all(urls(sheet).map((url) => fileAt(url, signal)));
      if (await thread.ask("differs", before!, after!)) changed.push(sheet);
    }
    return changed;
  } catch {
    return null;
  }
}
