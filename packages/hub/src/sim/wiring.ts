// Simulation in the hub.

import { homedir } from "node:os";
import { join } from "node:path";
import { isText, listOf } from "@gavrovesk/protocol/json";
import type { SimMethods } from "@gavrovesk/protocol/wire/sim";
import { PERSON_CONTEXT } from "../docstore/types.js";
import { text } from "../handlers/params.js";
import { settled } from "../hub/projects.js";
import { designNames, tellRun } from "../hub/services.js";
import { keptModel } from "../hub/spicemodels.js";
import { documentHost, type Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import type { SimServiceHost } from "./host.js";
import type { SimService } from "./service.js";

/**
 * Ties the simulation service to the hub: how it is made, which calls reach it, and what is passed
 * on when KiCad changes or the hub closes. No handler holds on to a service; each awaits hub.sim()
 * when its call comes in.
 */
export const simWiring: Wiring<SimService, SimMethods> = {
  async make(hub) {
    // Loaded here and not at the top, where SimService is imported as a type only, so that reading
    // this module does not pull the simulator in. The three load side by side.
    const [{ SimService }, { useNgspiceOverride }, { readChoices }] = await Promise.all([
      import("./service.js"),
      import("./engine/find.js"),
      import("../setup/choices.js"),
    ]);
    // The setup service keeps it up to date, but may not have been made yet.
    if (hub.opts.dataDir) useNgspiceOverride(readChoices(hub.opts.dataDir).ngspice ?? null);
    // Comes after the override, so that the service can't look for ngspice before the saved choice
    // is in place.
    return new SimService(hostOf(hub));
  },
  // Parameters come from outside and are narrowed before the service sees them. An optional one
  // that doesn't fit is dropped, not refused: an analysis of "noise" becomes undefined, a view
  // other than "field" becomes null, and redo counts only when it is exactly true.
  handlers: (hub) => ({
    "sim.status": async () => (await hub.sim()).engine.status(),
    "sim.health": async ({ projectId }) => (await hub.sim()).health(text(projectId)),
    "sim.read": async ({ projectId }) => (await hub.sim()).read(text(projectId)),
    "sim.edit": async ({ projectId, ops }) => (await hub.sim()).edit(text(projectId), listOf(ops), PERSON_CONTEXT),
    "sim.restore": async ({ projectId, id }) => (await hub.sim()).restore(text(projectId), text(id)),
    "sim.undoTurn": async ({ threadId, turnId, redo }) =>
      (await hub.sim()).store.undoTurn(text(threadId), text(turnId), redo === true),
    "sim.run": async ({ projectId, benchId }) =>
      (await hub.sim()).start(text(projectId), text(benchId), PERSON_CONTEXT),
    "sim.runSetup": async ({ projectId, setupId, analysis }) =>
      (await hub.sim()).runSetup(
        text(projectId),
        text(setupId),
        PERSON_CONTEXT,
        analysis === "tune" || analysis === "match" ? analysis : undefined,
      ),
    "sim.rfLatest": async ({ projectId, setupId }) => (await hub.sim()).rf.latest(text(projectId), text(setupId)),
    "sim.cancel": async ({ projectId, setupId, benchId }) => {
      // A setup goes before a bench: when both ids are given, benchId is not looked at. An empty
      // setupId counts as none and leads to the bench.
      if (setupId) await (await hub.sim()).cancelSetup(text(projectId), text(setupId));
      else (await hub.sim()).cancel(text(projectId), text(benchId));
      return {};
    },
    "sim.vectors": async ({ run, probes, points }) =>
      (await hub.sim()).cache.vectors(text(run), {
        ...(Array.isArray(probes) && { probes: probes.map(text) }),
        ...(typeof points === "number" && { points }),
      }),
    "sim.list": async ({ projectId }) => (await hub.sim()).list(text(projectId)),
    "sim.judged": async ({ projectId }) => (await hub.sim()).judged(text(projectId)),
    "sim.unchecked": async ({ projectId }) => (await hub.sim()).unchecked(text(projectId)),
    "sim.plot": async ({ projectId, setupId, run }) =>
      (await hub.sim()).plot(text(projectId), text(setupId), isText(run) ? run : null),
    "sim.smith": async ({ projectId, setupId }) => (await hub.sim()).rf.smith(text(projectId), text(setupId)),
    "sim.polar": async ({ projectId, setupId }) => (await hub.sim()).rf.polar(text(projectId), text(setupId)),
    "sim.overlay": async ({ projectId, setupId, layer, view }) =>
      (await hub.sim()).overlay(
        text(projectId),
        text(setupId),
        isText(layer) ? layer : null,
        view === "field" ? view : null,
      ),
    "sim.running": async ({ projectId }) => (await hub.sim()).running(text(projectId)),
  }),
  document: { name: "sim", what: "simulation benches", observed: (sim, projectId) => sim.store.observed(projectId) },
  kicadChanged: (sim) => sim.engine.reset(),
  close: (sim) => sim.close(),
};

/**
 * Calls are passed on as functions, so the hub is asked anew each time, while cacheDir and home
 * are worked out once, when the host is made. The spread stands first, so a member named below
 * wins over one of the same name from documentHost.
 */
const hostOf = (hub: Hub): SimServiceHost => ({
  ...documentHost(hub),
  design: (projectId) => hub.design(projectId),
  settled: (projectId) => settled(hub, projectId),
  kicad: () => hub.kicad(),
  netlist: (root, sch) => hub.netlists().get(root, sch),
  names: (projectId) => designNames(hub, projectId),
  requirements: async (projectId) => (await (await hub.brief()).peek(projectId)).brief.requirements,
  // Without a watcher for the project this does nothing, and the files are not remembered for a
  // later one.
  follow: (projectId, files) => hub.watchers.get(projectId)?.follow(files),
  cacheDir: join(hub.simRoot, "runs"),
  home: homedir(),
  editFields: (projectId, threadId, sheet, ops, files) => hub.editSchematic(projectId, { threadId, sheet, ops, files }),
  keptModel: (projectId, path) => keptModel(hub, projectId, path),
  thermal: () => hub.thermal(),
  em: () => hub.em(),
  // Looks only at a service that has been made already: asking for progress must not make one, and
  // gives an empty list until then.
  emRuns: (projectId) => hub.services.em.made?.progress(projectId) ?? [],
  run: (...told) => tellRun(hub, ...told),
});
