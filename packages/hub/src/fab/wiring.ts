// The fab, its stackups and the order files in the hub.

import { isText } from "@gavrovesk/protocol/json";
import type { FabMethods } from "@gavrovesk/protocol/wire/fab";
import { maybeText, PERSON, text } from "../handlers/params.js";
import { commit, exclusive } from "../hub/core.js";
import { tellOrdered } from "../hub/outside.js";
import type { Wiring } from "../hub/wiring.js";
import { openInKicad } from "../kicad/held.js";
import type { FabOutputs } from "./service.js";

/**
 * Builds the fab service for the hub and answers requests with it. `make` gives the service
 * functions that reach back into the hub, and the handlers read the parameters, get the service
 * from `hub.fab()` and pass the call on. The service, rules, board and impedance modules are
 * imported inside the functions that use them, so loading the wiring does not by itself load them.
 */
export const fabWiring: Wiring<FabOutputs, FabMethods> = {
  async make(hub) {
    const [panels, { FabOutputs }] = await Promise.all([hub.panels(), import("./service.js")]);
    return new FabOutputs({
      dataDir: hub.opts.dataDir ?? hub.privateDir,
      design: (projectId) => hub.design(projectId),
      commit: (event) => commit(hub, event),
      netlist: async (root, sch) => hub.netlists().get(root, sch),
      findings: async (projectId) => (await import("../hub/findings.js")).designFindings(hub, projectId),
      async classes(projectId) {
        const service = await hub.layout();
        const { layout, invalid } = await service.peek(projectId);
        // An invalid layout gives null, which differs from the empty list of a valid layout
        // without classes.
        if (invalid) return null;
        const { linesMade } = await import("../impedance/answers.js");
        // The line data is an extra: if it fails, the map stays empty and the classes are still
        // returned.
        const lines = new Map(await linesMade(hub, projectId, layout).catch(() => []));
        // A class without an entry spreads undefined, which adds nothing. Where both have a field
        // of the same name, the one from `lines` wins.
        return layout.classes.map((row) => ({ ...row, ...lines.get(row.id) }));
      },
      kicads: hub.kicads,
      panels,
      tellOrdered: (projectId) => tellOrdered(hub, projectId),
      unsavedInKicad: (projectId) => hub.unsavedNow(projectId),
      openInKicad: (root, paths) => openInKicad(root, paths, hub.opts.kicadRunning),
      exclusive: (projectId, job, what) => exclusive(hub, projectId, job, what),
      record: (projectId, message) => hub.recordSettings(projectId, message),
    });
  },
  // Only a literal true resets a profile, so "true" or 1 keeps the earlier choices. A notes target
  // other than "panel" means the board.
  handlers: (hub) => ({
    "fab.get": async ({ projectId }) => (await hub.fab()).settings(text(projectId)),
    "fab.set": async ({ projectId, patch }) => (await hub.fab()).setSettings(text(projectId), patch),
    "fab.outputs": async ({ projectId, request }) => (await hub.fab()).write(text(projectId), request, PERSON),
    "fab.rules": async ({ projectId, fab }) => {
      const [{ fabOf }, { allRules }] = await Promise.all([import("./registry.js"), import("./rules.js")]);
      // A project id decides the fab; the `fab` parameter counts only without one.
      return allRules(isText(projectId) ? await (await hub.fab()).fab(projectId) : fabOf(maybeText(fab)));
    },
    "fab.profile": async ({ projectId }) => (await hub.fab()).profile(text(projectId)),
    "fab.setProfile": async ({ projectId, patch, reset }) =>
      (await hub.fab()).setProfile(text(projectId), patch, { reset: reset === true }),
    "fab.notes": async ({ projectId, target }) =>
      (await hub.fab()).notes(text(projectId), target === "panel" ? target : "board"),
    "fab.outdated": async ({ projectId }) => (await hub.fab()).outdated(text(projectId)),
    "fab.wrongNumbers": async ({ projectId }) => (await hub.fab()).wrongNumbers(text(projectId)),
    "design.stackup": async ({ projectId }) => {
      const { root, design } = await hub.design(text(projectId));
      const { designStackup } = await import("./board.js");
      return designStackup(root, design, await (await hub.fab()).fab(text(projectId)));
    },
  }),
};
