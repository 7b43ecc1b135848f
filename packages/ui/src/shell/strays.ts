// Texts that have lost their place: the part, net or staged changes that they are about have gone, or their side chat has
// moved to the agent pane. Nobody gets at them there any more, so they go on in the composer.

import { isText } from "@gavrovesk/protocol/json";
import { useEffect } from "react";
import { bringToComposer } from "../chat/sending.js";
import { useOnChange } from "../kit.js";
import { anchorKey } from "../lib/anchors.js";
import type { Shell } from "./state.js";

/** The subjects of texts that end with what they are about. */
const ABOUT = /^(comment|side chat|replace|changes needed) (?:net )?(.+?)(?: aside| by .+)?$/;

export function useStrays({ desk, place: { thread, threads }, design: { index } }: Shell): void {
  // A part that is on the board alone is in no index: only what has been in one can have gone from it.
  const known = desk.own("known names", () => new Set<string>());
  useOnChange(index, () => {
    for (const name of [...(index?.parts.keys() ?? []), ...(index?.nets.keys() ?? [])]) known.add(name);
  });
  const subjectOfChat = thread?.anchor && anchorKey(thread.anchor);
  const hasGone = (name: string) =>
    index !== null && known.has(name) && !index.parts.has(name) && !index.nets.has(name);
  const isStray = (kind: string, about: string): boolean => {
    if (kind === "changes needed") return threads.some(({ id, draft }) => id === about && !draft);
    return hasGone(about) || (kind === "side chat" && about === subjectOfChat);
  };

  useEffect(() => {
    for (const [subject, value] of desk.unseen()) {
      const [, kind, about] = ABOUT.exec(subject) ?? [];
      if (!kind || !about || !isStray(kind, about)) continue;
      desk.drop(subject);
      const isClear = kind === "changes needed" || about === subjectOfChat;
      if (isText(value)) bringToComposer(desk, isClear ? value : `${about}: ${value}`);
    }
  });
}
