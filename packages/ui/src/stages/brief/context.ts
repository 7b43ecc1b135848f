// What the Brief stage hands to its sections.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { BriefStatus } from "@gavrovesk/protocol/brief/status";
import type { Author } from "@gavrovesk/protocol/state";
import { createContext, useContext, useState, useSyncExternalStore } from "react";
import { useClient, useSnapshot } from "../../client.js";
import { useOwned } from "../../desk.js";
import { useOnChange } from "../../kit.js";
import { authorText } from "../../lib/history.js";
import { BriefDocument } from "./document.js";

/** Nothing in it changes with a typed key or a chat's event: every row of the document reads it. */
export interface BriefContextValue {
  /** A past revision while one is viewed. */
  brief: Brief;
  status: BriefStatus;
  api: BriefDocument;
  /** Neither a past revision nor a file that does not read. */
  editable: boolean;
  /** The item in the drawer. */
  selected: string | null;
  /** The items that a chat's card points at. */
  marked: ReadonlySet<string>;
  open(id: string): void;
  /** Opens the library finder for a function. */
  search(functionId: string): void;
  ask(text: string): void;
}

export const BriefContext = createContext<BriefContextValue | null>(null);

export const useBrief = (): BriefContextValue => useContext(BriefContext)!;

/** Nothing tells the page when the library's index is built, and the candidates' checks with it. */
const INDEXING_MS = 3000;

export function useBriefDocument(projectId: string, version: string) {
  const client = useClient();
  const api = useOwned("brief", (tell) => new BriefDocument(client, projectId, tell));
  const connection = useSnapshot((snapshot) => snapshot.connected && snapshot.hellos);
  useOnChange(`${connection} ${version}`, () => connection && api.changed());
  const state = useSyncExternalStore(api.subscribe, () => api.state);
  const pending = connection && state.read?.status.pending;
  useOnChange(pending, () => {
    const timer = pending ? setInterval(() => api.changed(), INDEXING_MS) : undefined;
    return () => clearInterval(timer);
  });
  return { api, ...state };
}

/** `onDone` runs when the edit is saved or given up for `theirs`, and the page shows the result. */
export function useBriefSave(onDone?: (theirs: boolean) => void) {
  const { api } = useBrief();
  const [busy, setBusy] = useState(false);
  const save = async (op: BriefOp, was?: object, form = false) => {
    setBusy(true);
    const { saved, theirs = false } = await api.edit([op], was, form);
    if (saved || theirs) {
      await api.reading;
      onDone?.(theirs);
    }
    setBusy(false);
  };
  return { busy, save };
}

export const useAuthorText = (by: Author | null): string => useSnapshot(({ state }) => authorText(by, state.threads));
