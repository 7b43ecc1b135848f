// How views reach the client. A view draws again only when the field that it reads has changed.

import { deviceAllowed, type Method } from "@gavrovesk/protocol/access";
import { createContext, useCallback, useContext, useSyncExternalStore } from "react";
import type { HubClient } from "./HubClient.js";
import { type ClientSnapshot, fileKey } from "./snapshot.js";

export const ClientContext = createContext<HubClient | null>(null);

export const useClient = (): HubClient => useContext(ClientContext)!;

/** `pick` answers a part of the snapshot or a plain value, never a new record or list. */
export function useSnapshot<Value>(pick: (snapshot: ClientSnapshot) => Value): Value {
  const client = useClient();
  return useSyncExternalStore(client.subscribe, () => pick(client.snapshot));
}

/** A text that changes whenever one of these files of the project may have: a `version` for `useAsk`. */
export function useFileKey(projectId: string, ...paths: (string | null | undefined)[]): string {
  return useSnapshot((snapshot) => fileKey(snapshot, projectId, paths));
}

/** A text that changes whenever an analysis of the project begins or ends, whoever asked for it. */
export const useRunsOf = (projectId: string | null): string =>
  useSnapshot(({ runs }) =>
    Object.values(runs)
      .filter((run) => run.projectId === projectId)
      .map(({ runId }) => runId)
      .join(),
  );

/** The computer that the hub runs on, which isn't the one that a paired device's page is on. */
export const useHubComputer = (): string => useSnapshot(({ device, hub }) => (device && hub) || "this computer");

export type Can = (method: Method) => boolean;

/** Whether this page may send a method, to leave out what a paired device would be refused. */
export function useCan(): Can {
  const access = useSnapshot((snapshot) => snapshot.access);
  return useCallback((method) => access === null || deviceAllowed(method, access), [access]);
}
