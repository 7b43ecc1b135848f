// The layout plan in the hub, and the walk that reads a design for it.

import { join } from "node:path";
import { isPhaseId, type PhaseId } from "@gavrovesk/protocol/layout";
import type { LayoutMethods } from "@gavrovesk/protocol/wire/layout";
import { revision, text } from "../handlers/params.js";
import { notBuilt } from "../hub/core.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import type { LayoutService } from "./service.js";
import { Walk } from "./walk.js";

export const layoutWiring: Wiring<LayoutService, LayoutMethods> = {
  title: "The layout plan",
  handlers: (hub) => ({
    "layout.read": async ({ projectId }) => (await hub.layout()).read(text(projectId)),
    "layout.edit": () => {
      throw notBuilt("The layout plan");
    },
    "layout.check": async ({ projectId, group }) => {
      const phase = groupOf(group);
      return (await hub.layout()).check(text(projectId), phase);
    },
    "layout.waive": async ({ projectId, rule, target, reason }) =>
      (await hub.layout()).waive(text(projectId), text(rule), text(target), text(reason ?? "")),
    "layout.undoTurn": async ({ threadId, turnId, redo }) =>
      (await hub.layout()).undoTurn(text(threadId), text(turnId), redo === true),
    "layout.at": async ({ projectId, commit }) => {
      const at = revision(commit);
      return (await hub.layout()).at(text(projectId), at);
    },
    "layout.restore": async ({ projectId, commit }) => {
      const to = commit === null ? null : revision(commit);
      return (await hub.layout()).restore(text(projectId), to);
    },
  }),
  document: { name: "layout", what: "layout", observed: (layout, projectId) => layout.observed(projectId) },
  close: (layout) => layout.close(),
};

/** Every board edit needs the walk, so it is loaded with the hub; what only the plan needs of it, it imports when asked. */
export const makeWalk = (hub: Hub): Walk =>
  new Walk({
    design: (projectId) => hub.design(projectId),
    cli: () => hub.kicadCli,
    netlist: (root, sch) => hub.netlists().get(root, sch),
    configHome: join(hub.opts.dataDir ?? hub.privateDir, "kicad-config"),
  });

function groupOf(group: unknown): PhaseId {
  if (!isPhaseId(group)) throw new Error("Unknown group of checks.");
  return group;
}
