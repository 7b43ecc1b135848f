// The machine's setup in the hub, and what it tells of a project.

import { join } from "node:path";
import type { ProjectInfo, SystemMethods } from "@gavrovesk/protocol/wire/system";
import { maybeText, text } from "../handlers/params.js";
import { projectChain, threadChain } from "../history.js";
import { agentsSeen } from "../hub/agents.js";
import { logFailure, push, requireProject } from "../hub/core.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import { discoverDesigns } from "../kicad/designs.js";
import { useNgspiceOverride } from "../sim/engine/find.js";
import type { SystemService } from "./service.js";

/**
 * The service is built by `make` and reached again through `hub.system()`. The callbacks given to
 * it look things up on the hub when they are called, so they see its state at that moment.
 */
export const systemWiring: Wiring<SystemService, SystemMethods> = {
  async make(hub) {
    // Both modules load side by side, and only once the service is made.
    const [{ SystemService }, { findEm }] = await Promise.all([import("./service.js"), import("../em/install.js")]);
    // When this option is undefined, the spread in `probes` adds no key at all, instead of one
    // that holds undefined.
    const { kicadRunning } = hub.opts;
    const system = new SystemService({
      home: homeOf(hub),
      kicads: hub.kicads,
      emInstall: async (onProgress, signal) => (await hub.em()).install(onProgress, signal),
      setNgspice(lib) {
        useNgspiceOverride(lib);
        // Without a simulation service made so far there is no engine to reset, and this does not
        // make one.
        hub.services.sim.made?.engine.reset();
      },
      onChange: (state) => push(hub, { kind: "system", state }),
      agents: () => hub.agents.state().agents,
      refused: hub.refusedAgents,
      onAgents: (connections) => hub.outside(() => agentsSeen(hub, connections)),
      agentInstalled(template) {
        // It remembers the program as missing.
        hub.connectionsProbe?.invalidate();
        // Installing a template that an agent already has adds no second agent.
        if (!hub.agents.state().agents.some((agent) => agent.template === template)) hub.addAgent({ template });
        void hub.outside(() => hub.discoverAgents());
      },
      probes: {
        // Only the service knows of an install that is under way or has failed, and without it there is none.
        emStatus: async () => hub.services.em.made?.installStatus() ?? (await findEm(homeOf(hub))).status,
        simulator: async () => (await hub.sim()).engine.status(),
        plugin: async () => (await hub.kicadPlugin()).installed,
        installPlugin: () => hub.installKicadPlugin(),
        removePlugin: () => hub.removeKicadPlugin(),
        ...(kicadRunning && { kicadRunning }),
      },
    });
    // Subscribed only after construction, as the callback needs `system`. It passes no list:
    // `agents` above reads the current one.
    hub.agents.onChange(() => system.agentsChanged());
    return system;
  },
  handlers: (hub) => ({
    "system.status": async ({ refresh }) => (await hub.system()).status(Boolean(refresh)),
    "system.act": async ({ item, action, value }) =>
      (await hub.system()).act(text(item), text(action), maybeText(value)),
    "system.installs": async () => ({ installs: await (await hub.system()).installs() }),
    "project.info": ({ projectId }) => projectInfo(hub, text(projectId)),
  }),
  // Nobody waits for this promise, so a failure is logged here; otherwise it would be an unhandled
  // rejection.
  kicadChanged: (system) => void system.kicadChanged().catch(logFailure("Looking at this computer")),
  close: (system) => system.close(),
};

/** What the Project dialog shows. */
export async function projectInfo(hub: Hub, projectId: string): Promise<ProjectInfo> {
  const { root } = requireProject(hub, projectId);
  // With chats t1 and t2, `chains` below holds three entries: the project's own first, then one
  // for each chat.
  const chats = Object.values(hub.state.threads).filter((thread) => thread.projectId === projectId);
  // a folder that is gone
  const [design = null] = await discoverDesigns(root).catch(() => []);
  // This calls the function of the same name in the imported module, not itself.
  return (await import("./projectinfo.js")).projectInfo({
    root,
    design,
    kicad: await hub.kicad(),
    history: hub.history(projectId),
    chains: [projectChain(projectId), ...chats.map(({ id }) => threadChain(id))],
    home: { drafts: hub.draftsRoot, parts: hub.partsRoot, panels: join(homeOf(hub), "cache", "panels", projectId) },
  });
}

/**
 * Only a null or undefined `dataDir` falls back to `privateDir`; an empty string would be kept.
 * The service's home, the `findEm` lookup and the panel cache all go through here, so they stay in
 * one folder.
 */
const homeOf = (hub: Hub) => hub.opts.dataDir ?? hub.privateDir;
