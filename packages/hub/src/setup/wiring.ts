// The machine's setup in the hub, and what it tells of a project.

import type { ProjectInfo, SystemMethods } from "@gavrovesk/protocol/wire/system";
import { maybeText, text } from "../handlers/params.js";
import { notBuilt, requireProject } from "../hub/core.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import type { SystemService } from "./service.js";

export const systemWiring: Wiring<SystemService, SystemMethods> = {
  title: "The machine's setup",
  handlers: (hub) => ({
    "system.status": async ({ refresh }) => (await hub.system()).status(Boolean(refresh)),
    "system.act": async ({ item, action, value }) =>
      (await hub.system()).act(text(item), text(action), maybeText(value)),
    "system.installs": async () => ({ installs: await (await hub.system()).installs() }),
    "project.info": ({ projectId }) => projectInfo(hub, text(projectId)),
  }),
  close: (system) => system.close(),
};

/** What the Project dialog shows. */
export async function projectInfo(hub: Hub, projectId: string): Promise<ProjectInfo> {
  requireProject(hub, projectId);
  throw notBuilt("The project's information");
}
