// The KiCad that runs beside the workbench: what it holds open, and its selection, which the inspector follows.

import type { KicadSelection } from "@gavrovesk/protocol/wire/kicad";
import { useRef } from "react";
import { useAsk, useCan, useClient, useSnapshot } from "../client.js";
import { useActions, useKeyedState, useOnChange, useStoredSwitch } from "../kit.js";
import { timeNow } from "../lib/time.js";
import type { ProjectDesign } from "./design.js";
import type { Following } from "./following.js";
import type { Place } from "./route.js";
import type { Selection } from "./selection.js";
import type { Toasts } from "./toast.js";

const OPEN_FILES_MS = 4000;
const SELECTION_MS = 700;

const NO_FILES: readonly string[] = [];

export type Kicad = ReturnType<typeof useKicad>;

export function useKicad(
  { projectId, stage }: Place,
  { design }: ProjectDesign,
  selection: Selection,
  following: Following,
  toasts: Toasts,
) {
  const client = useClient();
  const can = useCan();
  const connected = useSnapshot((snapshot) => snapshot.connected);
  const [followed, setFollow] = useStoredSwitch("gavrovesk.followKicad");
  const watched = projectId && design && connected && can("kicad.openFiles") ? { projectId } : null;
  const { answer } = useAsk("kicad.openFiles", watched, { version: design?.pro, everyMs: OPEN_FILES_MS });
  const live = answer?.live ?? null;
  useOnChange(answer?.files, () => answer && toasts.openInKicad(answer.files));

  const inspectFirst = ({ parts: [ref], nets: [name] }: KicadSelection, inspect: Following["follow"]) => {
    if (ref) inspect({ kind: "part", ref }, "layout");
    else if (name) inspect({ kind: "net", name });
  };

  // A selection that we made in KiCad must not come back as the person's: `generation` rises when a show begins and
  // when it ends, and an answer that was asked under another one is dropped.
  const seen = useRef({ key: null as string | null, shows: 0, generation: 0 }).current;
  const polled = followed && watched && live?.board ? watched : null;
  useOnChange(polled && `${projectId} ${live?.board} ${stage}`, () => {
    if (!polled) return;
    seen.key = null;
    let stopped = false;
    let timer: number | undefined;
    const poll = async () => {
      const { generation } = seen;
      // KiCad does not answer while it is busy or shows a dialog.
      const now = await client.request("kicad.selection", polled).catch(() => null);
      if (stopped) return;
      timer = window.setTimeout(poll, SELECTION_MS);
      if (!now || seen.shows > 0 || seen.generation !== generation) return;
      if (seen.key !== null && seen.key !== selectionKey(now)) inspectFirst(now, following.follow);
      seen.key = selectionKey(now);
    };
    void poll();
    return () => {
      stopped = true;
      clearTimeout(timer);
    };
  });

  const actions = useActions({
    openFile: (file: string | null) =>
      toasts.runToasted(() => {
        if (!projectId || !file) throw new Error("No file");
        return client.request("kicad.launch", { projectId, file });
      }),
    reveal: (file?: string | null) =>
      toasts.runToasted(() => projectId && client.request("os.reveal", { projectId, ...(file && { file }) })),
    async show(what: { refs: string[] } | { net: string }) {
      if (!projectId) return;
      seen.shows++;
      seen.generation++;
      await toasts.runToasted(async () => {
        seen.key = selectionKey((await client.request("kicad.show", { projectId, ...what })).selection);
      });
      seen.shows--;
      seen.generation++;
    },
    /** For the button in KiCad's toolbar. */
    takeSelection: () =>
      toasts.runToasted(async () => {
        const now = projectId && (await client.request("kicad.selection", { projectId }));
        const isOpen = design?.pcb && answer?.files.includes(design.pcb);
        if (!now) throw new Error(isOpen ? "KiCad’s live link does not answer" : "Board not open in KiCad");
        const things = now.parts.length > 0 ? now.parts.map((ref) => ({ ref })) : now.nets.map((net) => ({ net }));
        if (things.length === 0) toasts.show({ text: now.other ? "No part or net selected" : "Nothing selected" });
        for (const thing of things) selection.add(thing);
        inspectFirst(now, selection.inspectTarget);
      }),
  });

  /** Null while that can't be told. */
  const known = answer?.files ?? null;
  const openedAt = useOpenedAt(projectId, known !== null && !(design?.pcb && known.includes(design.pcb)));
  return { openFiles: known ?? NO_FILES, known, openedAt, live, follow: followed, setFollow, ...actions };
}

/**
 * When KiCad was seen to open the board and read its file; 0 where it had it open before this page, and never ending
 * while it is closed, since it will read the file then.
 */
function useOpenedAt(projectId: string | null, closed: boolean): number {
  const [last, setLast] = useKeyedState(projectId, { closed, at: 0 });
  if (last.closed !== closed) setLast({ closed, at: closed ? 0 : timeNow() });
  return closed ? Number.POSITIVE_INFINITY : last.at;
}

const selectionKey = ({ parts, nets }: KicadSelection): string => `${parts.join(",")}|${nets.join(",")}`;
