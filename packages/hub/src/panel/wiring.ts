// Panels in the hub.

import { CodedError } from "@gavrovesk/protocol/failure";
import type { KikitStatus, PanelMethods } from "@gavrovesk/protocol/wire/panel";
import { fabThread } from "../fab/thread.js";
import { readFile } from "../files.js";
import { PERSON, text } from "../handlers/params.js";
import { commit, exclusive } from "../hub/core.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import { openInKicad } from "../kicad/held.js";
import { TEXT } from "../server/answers.js";
import { field, foundInProject, type Get, sendFixed } from "../server/files.js";
import type { PanelService } from "./service.js";

/**
 * Connects the hub to its panel service: it builds the service out of callbacks into the hub, maps
 * panel requests to the service's methods, and serves the files of a build over HTTP. The handlers
 * and the file route get the service from `hub.panels()` on each request. Installing KiKit is the
 * exception in its path: the hub's system does the work, and the panel service only tells the
 * status before and after.
 */
export const panelWiring: Wiring<PanelService, PanelMethods> = {
  async make(hub) {
    // Whatever is asked of a panel or its fab begins with the board, which is read there.
    fabThread.start(new URL("./reading.js", import.meta.url).href);
    // The import at the top brings in the type alone, so this module doesn't load the service
    // until `make` runs.
    const { PanelService } = await import("./service.js");
    return new PanelService({
      dataDir: hub.opts.dataDir ?? hub.privateDir,
      now: () => hub.opts.store.now(),
      commit: (event) => commit(hub, event),
      openInKicad: (root, paths) => openInKicad(root, paths, hub.opts.kicadRunning),
      exclusive: (projectId, job, what) => exclusive(hub, projectId, job, what),
      record: (projectId, message) => hub.recordSettings(projectId, message),
      kicads: () => hub.kicads.all(),
      // Looked up at each call, not fixed when the service is made.
      root: (projectId) => hub.requireProject(projectId).root,
      design: (projectId) => hub.design(projectId),
    });
  },
  // A flag counts only when it is exactly `true`; "true" or 1 is taken as false. An empty
  // `buildId` is left out, as if none were given.
  handlers: (hub) => ({
    "panel.get": async ({ projectId }) => (await hub.panels()).status(text(projectId)),
    "panel.set": async ({ projectId, patch, replace }) =>
      (await hub.panels()).set(text(projectId), patch, { replace: replace === true }),
    "panel.build": async ({ projectId }) => (await hub.panels()).buildForPerson(text(projectId)),
    "panel.save": async ({ projectId, buildId, force, overwrite }) =>
      (await hub.panels()).save(text(projectId), PERSON, {
        ...(buildId ? { buildId: text(buildId) } : {}),
        force: force === true,
        overwrite: overwrite === true,
      }),
    "kikit.install": ({ projectId }) => installKikit(hub, text(projectId)),
  }),
  routes: { "/api/panel-file": panelFile },
  close: (panels) => panels.close(),
};

/** Installs KiKit for the KiCad of the project's board where it is missing. */
export async function installKikit(hub: Hub, projectId: string): Promise<KikitStatus> {
  const panels = await hub.panels();
  const before = await panels.kikit(projectId);
  if (before.status.state === "ready") return before.status;
  if (!before.status.kicad) throw new Error(before.status.error ?? "No KiCad found.");
  // The row depends on the major version alone: major 9 gives "kikit:9".
  const row = `kikit:${before.status.kicad.major}`;
  const system = await hub.system();
  await system.act(row, "install");
  // Success is judged by a fresh status, not by what `act` returns.
  const { status } = await panels.kikit(projectId);
  if (status.state === "ready") return status;
  const failure = system.failure(row);
  // No recorded failure while KiKit still isn't ready is taken as a cancellation.
  throw failure === null ? new CodedError("stopped", "Canceled") : new Error(failure);
}

/**
 * Also the list of roles that may be asked for: any other yields a null path without reaching the
 * service.
 */
const PANEL_FILES: ReadonlyMap<string, string> = new Map([
  ["preview", "image/png"],
  ["pcb", TEXT],
  ["drc", "application/json"],
]);

async function panelFile(get: Get): Promise<void> {
  const { hub, query, response } = get;
  const role = query.get("role") ?? "preview";
  const type = PANEL_FILES.get(role);
  const data = await foundInProject(get, async (projectId) => {
    const path = type ? await (await hub.panels()).file(projectId, field(query, "build"), role) : null;
    return path === null ? null : readFile(path);
  });
  sendFixed(response, data, type ?? TEXT);
}
