// Texts that have lost their place: the part, net or staged changes that they are about have gone, or their side chat has
// moved to the agent pane. Nobody gets at them there any more, so they go on in the composer.

import { isText } from "@gavrovesk/protocol/json";
import { useEffect } from "react";
import { bringToComposer } from "../chat/sending.js";
import { useOnChange } from "../kit.js";
import { anchorKey } from "../lib/anchors.js";
import { selectionAnchor } from "./selection.js";
import type { Shell } from "./state.js";

/** The subjects of texts that end with what they are about. */
const ABOUT = /^(comment|side chat|replace|changes needed) (?:net )?(.+?)(?: aside| by .+)?$/;

/** A reason to waive what a layout rule finds at a target. */
const WAIVER = /^waiver (\S+) (.+)$/;

export function useStrays(shell: Shell): void {
  const { desk, place, design, selection, sideChat, review } = shell;
  const { thread, threads } = place;
  const { index } = design;
  // A part that is on the board alone is in no index: only what has been in one can have gone from it.
  const known = desk.own("known names", () => new Set<string>());
  useOnChange(index, () => {
    for (const name of [...(index?.parts.keys() ?? []), ...(index?.nets.keys() ?? [])]) known.add(name);
  });
  const hasGone = (name: string) =>
    index !== null && known.has(name) && !index.parts.has(name) && !index.nets.has(name);
  // Its inspector is there again with the stage.
  const inspected = selection.target && anchorKey(selectionAnchor(selection.target));
  const inPane = thread?.anchor && anchorKey(thread.anchor);
  const beside = sideChat.current && anchorKey(sideChat.current.anchor);
  const isStray = (kind: string, about: string): boolean => {
    if (kind === "changes needed") return threads.some(({ id, draft }) => id === about && !draft);
    if (kind === "side chat" && about === inPane && about !== beside) return true;
    return about !== inspected && hasGone(about);
  };

  useEffect(() => {
    for (const [subject, value] of desk.unseen()) {
      const [, rule, target] = WAIVER.exec(subject) ?? [];
      // It stays in case the finding comes back, but nobody misses it.
      if (rule && target && review.isSettled(rule, target)) desk.keep(subject, value, false);
      const [, kind, about] = ABOUT.exec(subject) ?? [];
      if (!kind || !about || !isStray(kind, about)) continue;
      desk.drop(subject);
      const isClear = kind === "changes needed" || about === inPane;
      if (isText(value)) bringToComposer(desk, isClear ? value : `${about}: ${value}`);
    }
  });
}
