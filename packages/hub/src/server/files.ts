// What the routes share that answer a file of a project: a run's picture, a datasheet, a panel's board.

import type { ServerResponse } from "node:http";
import { entryOf } from "@gavrovesk/protocol/state";
import type { Hub } from "../hub.js";
import { answer, IMMUTABLE } from "./answers.js";

/** A GET whose credential has been checked. */
export interface Get {
  hub: Hub;
  response: ServerResponse;
  query: URLSearchParams;
  /** Whether it came from another device. */
  remote: boolean;
}

export type Route = (get: Get) => Promise<void> | void;

export const field = (query: URLSearchParams, name: string): string => query.get(name) ?? "";

/** What was looked for, or null: here a failure means that it isn't there. */
export const found = <T>(look: () => Promise<T>): Promise<T | null> => look().catch(() => null);

/** The same in the project that the request names; null too when the hub has none of that id. */
export async function foundInProject<T>(
  { hub, query }: Get,
  look: (projectId: string) => Promise<T>,
): Promise<T | null> {
  const projectId = field(query, "project");
  return entryOf(hub.state.projects, projectId) ? found(() => look(projectId)) : null;
}

/** Answers what can never change under the same address. */
export function sendFixed(
  response: ServerResponse,
  data: Uint8Array | string | null | undefined,
  type: string,
  headers: Readonly<Record<string, string>> = {},
): void {
  if (data) answer(response, 200, data, type, { ...IMMUTABLE, ...headers });
  else answer(response, 404, "Not found");
}
