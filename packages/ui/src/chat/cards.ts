// The cards of results in a chat's timeline, by the kind of item, fetched when first shown. An item whose kind is not
// listed has no card. A row reads:
//
//     sim: lazyView(() => import("./cards/SimCard.js"), "SimCard"),

import type { ProjectState, ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import type { ComponentType } from "react";
import type { ChatActions } from "../shell/actions.js";

export type ResultKind = "sim" | "thermal" | "rf" | "fab";

export interface CardProps<Kind extends ResultKind> {
  item: ThreadItemOf<Kind>;
  thread: ThreadState;
  project: ProjectState;
  actions: ChatActions;
}

export const RESULT_CARDS: { [Kind in ResultKind]?: ComponentType<CardProps<Kind>> } = {};
