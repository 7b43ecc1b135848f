// The cards of results in a chat's timeline, by the kind of item, fetched when first shown.

import type { ProjectState, ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import type { ComponentType } from "react";
import { lazyView } from "../kit.js";
import type { ChatActions } from "../shell/actions.js";

export type ResultKind = "sim" | "thermal" | "rf" | "fab";

export interface CardProps<Kind extends ResultKind> {
  item: ThreadItemOf<Kind>;
  thread: ThreadState;
  project: ProjectState;
  actions: ChatActions;
}

export const RESULT_CARDS: { [Kind in ResultKind]: ComponentType<CardProps<Kind>> } = {
  sim: lazyView(() => import("./cards/analyses.js"), "SimCard"),
  thermal: lazyView(() => import("./cards/analyses.js"), "ThermalCard"),
  rf: lazyView(() => import("./cards/analyses.js"), "RfCard"),
  fab: lazyView(() => import("./cards/FabCard.js"), "FabCard"),
};
