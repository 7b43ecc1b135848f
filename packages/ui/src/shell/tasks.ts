// What is under way and no view tells: this page was loaded anew since, another one asked, or the person has turned to
// another stage.

import { withTimes } from "@gavrovesk/protocol/text";
import { useSyncExternalStore } from "react";
import { useClient, useSnapshot } from "../client.js";
import type { Desk } from "../desk.js";
import { useOnChange } from "../kit.js";
import { shortDate } from "../lib/history.js";
import type { Place } from "./route.js";
import type { ToastNote, Toasts } from "./toast.js";

/** The note of what is under way in the project. One that fails is told as if this page had asked. */
export function useTasks({ projectId }: Place, toasts: Toasts, desk: Desk): ToastNote | null {
  const client = useClient();
  const tasks = useSnapshot((snapshot) => snapshot.tasks);
  useOnChange(tasks, () => {
    const going = Object.entries(tasks).filter(([, { error }]) => error === undefined);
    if (going.length === Object.keys(tasks).length) return;
    for (const { projectId, what, error } of Object.values(tasks))
      if (error !== undefined)
        toasts.of(projectId).show({ text: `${what}: ${withTimes(error, shortDate)}`, error: true });
    client.set({ tasks: Object.fromEntries(going) });
  });
  const isShown = useSyncExternalStore(desk.subscribe, () => desk.isAtWork());
  const task = Object.values(tasks).find((task) => task.projectId === projectId && task.error === undefined);
  return task && !isShown ? { text: `${task.what}…`, waits: true } : null;
}
