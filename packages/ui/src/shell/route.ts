// Where the person is: project, stage and chat. It is kept in the address's fragment, so that a reload comes back to
// it, and the browser's Back to the stages and projects before.

import { entryOf, type HubState } from "@gavrovesk/protocol/state";
import { useEffect, useMemo, useState } from "react";
import { useSnapshot } from "../client.js";
import { useOnChange, useStable } from "../kit.js";
import { readStored, writeStored } from "../lib/storage.js";
import { isStageId, type StageId } from "../stages/list.js";
import type { Shell } from "./state.js";

export interface HashRoute {
  project: string | null;
  stage: StageId;
  thread: string | null;
}

export type Place = ReturnType<typeof usePlace>;

/** What a page shows that is opened without an address: the project that was open last. */
const LAST = "gavrovesk.project";

/** Marks the browser's history entries that the page has written, and not the person by hand. */
const OURS = "gavrovesk";

export function usePlace() {
  const state = useSnapshot((snapshot) => snapshot.state);
  const [route, setRoute] = useState(() => {
    const route = readRoute(location.hash);
    return { ...route, project: route.project ?? readStored(LAST) };
  });
  const { project, thread } = resolveRoute(state, route);
  const projectId = project?.id ?? null;
  useOnChange(projectId, () => projectId !== null && writeStored(LAST, projectId));
  const threads = useMemo(
    () => Object.values(state.threads).filter((thread) => thread.projectId === projectId),
    [state.threads, projectId],
  );

  // Whether the agent's pointer or KiCad's selection opened the stage, and not the person.
  const [followed, setFollowed] = useState(false);
  // How often a stage was opened, also the one that showed already.
  const [visits, setVisits] = useState(0);
  const [left] = useState(() => new Map<string | null, string | null>());
  const goTo = (change: Partial<HashRoute>, follows: boolean, write: (next: HashRoute) => void) => {
    setFollowed(follows);
    if (change.stage) setVisits((visits) => visits + 1);
    const next = { ...route, project: projectId ?? route.project, ...change };
    // Another project opens with the chat that was open there: a message that is half typed is meant for that one.
    if (change.project !== undefined && change.project !== projectId) {
      left.set(projectId, thread?.id ?? null);
      next.thread = change.thread ?? left.get(change.project) ?? null;
    }
    setRoute(next);
    write(next);
  };
  const navigate = useStable((change: Partial<HashRoute>, follows?: boolean) =>
    goTo(change, follows === true, (next) => {
      const moves = projectId !== null && (next.project !== projectId || next.stage !== route.stage);
      if (!moves) return history.replaceState(history.state, "", routeHash(next));
      history.replaceState(OURS, "", routeHash({ project: projectId, stage: route.stage, thread: thread?.id ?? null }));
      history.pushState(OURS, "", routeHash(next));
    }),
  );
  /** After Back, Forward or a change by hand. Only the last opens another chat: Back is about what lies beside it. */
  const readAddress = useStable(() => {
    const { project, stage, thread } = readRoute(location.hash);
    const change = { stage, ...(project && { project }), ...(thread && history.state !== OURS && { thread }) };
    goTo(change, false, (next) => history.replaceState(OURS, "", routeHash(next)));
  });

  /** Opens the chat that a message has made, unless the person has gone elsewhere meanwhile. */
  const openMade = useStable((made: { projectId: string; threadId: string }) => {
    if (thread === null && projectId === made.projectId) navigate({ thread: made.threadId });
  });

  return {
    state,
    project,
    projectId,
    stage: route.stage,
    visits,
    followed,
    thread,
    threads,
    navigate,
    readAddress,
    openMade,
  };
}

export function useAddress({ place: { readAddress }, selection: { uncoverStage } }: Shell): void {
  useEffect(() => {
    const follow = () => {
      uncoverStage();
      readAddress();
    };
    addEventListener("hashchange", follow);
    return () => removeEventListener("hashchange", follow);
  }, [readAddress, uncoverStage]);
}

export function readRoute(hash: string): HashRoute {
  const fields = new URLSearchParams(hash.replace(/^#/, ""));
  const stage = fields.get("s");
  return { project: fields.get("p"), stage: isStageId(stage) ? stage : "layout", thread: fields.get("t") };
}

/**
 * A chat brings its own project. Without either, or when that has been taken out of the hub, the first one is shown.
 */
export function resolveRoute({ projects, threads }: HubState, route: HashRoute) {
  const thread = entryOf(threads, route.thread ?? "");
  // The chats of a project stay when it goes.
  const own = thread && entryOf(projects, thread.projectId);
  const project = own ?? entryOf(projects, route.project ?? "") ?? Object.values(projects)[0] ?? null;
  return { project, thread: (own && thread) ?? null };
}

function routeHash({ project, stage, thread }: HashRoute): string {
  // The viewers look for this word whenever one is made.
  const debug = new URLSearchParams(location.hash.slice(1)).has("debug") ? "&debug" : "";
  return `#${new URLSearchParams({ ...(project && { p: project }), s: stage, ...(thread && { t: thread }) })}${debug}`;
}
