// EM analysis in the hub.

import { join } from "node:path";
import { isText, recordOf } from "@gavrovesk/protocol/json";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type { EmMethods } from "@gavrovesk/protocol/wire/em";
import { readFile } from "../files.js";
import { text } from "../handlers/params.js";
import { logFailure } from "../hub/core.js";
import { designNetlist, fabOf, layoutRecord, libraryIndex, netsForThreads, tellRun } from "../hub/services.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import { field, foundInProject, type Get, sendFixed } from "../server/files.js";
import { emConsented, setEmConsent } from "../setup/choices.js";
import { named, offThread } from "../threads.js";
import type { feedNets } from "./feeds.js";
import type { EmService } from "./service.js";

/**
 * Joins the EM service to the hub: how it is made, what the wire methods and the two download
 * routes call, and when it is pruned and closed. Wire parameters are checked or narrowed here
 * before most calls; a `request` is handed on as it came.
 */
export const emWiring: Wiring<EmService, EmMethods> = {
  async make(hub) {
    // Loaded when the service is made, not with this module, whose own import of the service is of
    // its type alone.
    const [{ EmService }, { indexParts }] = await Promise.all([import("./service.js"), import("./parts.js")]);
    // Consent is kept under the same folder as the service's data, so both follow this fallback.
    const dataDir = hub.opts.dataDir ?? hub.privateDir;
    return new EmService({
      dataDir,
      // These are functions, not values, so that the service asks the hub at the time of use and
      // sees a design, netlist or setup as it then is.
      now: () => hub.opts.store.now(),
      design: (projectId) => hub.design(projectId),
      nets: (projectId) => netsForThreads(hub, projectId),
      calc: async (input) => (await hub.impedance()).calc(input),
      // A missing library index is passed on as it is instead of being indexed.
      parts: () => libraryIndex(hub).then((index) => index && indexParts(index)),
      fab: (projectId) => fabOf(hub, projectId),
      consent: { given: () => emConsented(dataDir), record: () => setEmConsent(dataDir, true) },
      installEnded() {
        // Tells the system service only if it has been made already; an install is no reason to
        // make it. Nothing waits for this, so a failure is logged here and does not reach the
        // installer.
        const told = hub.outside(async () => hub.services.system.made?.solverChanged());
        told.catch(logFailure("Looking at this computer"));
      },
      run: (projectId, runId, progress) => tellRun(hub, projectId, runId, progress),
      setups: (projectId) => rfSetups(hub, projectId),
      // If the nets can't be worked out, the service gets an empty list and goes on.
      lines: (projectId) => linesOf(hub, projectId).catch(() => []),
    });
  },
  handlers: (hub) => ({
    "em.status": async ({ projectId }) => (await hub.em()).status(text(projectId)),
    "em.install": async () => (await hub.em()).install(),
    "em.stopPreparing": async () => {
      (await hub.em()).stopPreparing();
      return {};
    },
    "em.plan": async ({ projectId, request, cached }) =>
      (await hub.em()).plan(text(projectId), request, { cached: cached === true }),
    "em.run": async ({ projectId, request }) => (await hub.em()).run(text(projectId), request),
    "em.feeds": ({ projectId }) => feedsOf(hub, text(projectId)),
    "em.antennaAt": async ({ projectId, ref }) =>
      (await hub.em()).antennaAt(text(projectId), isText(ref) ? ref : undefined),
    "em.antennaPlan": async ({ projectId, setupId, antenna, request, quick, cached }) => {
      // Only a literal true switches an option on; the text "true" or a 1 counts as false.
      const options = { quick: quick === true, cached: cached === true };
      // The order decides when several are given: a saved setup, which the simulation service
      // plans, then a footprint, then a net, and last the request itself.
      if (isText(setupId)) return (await hub.sim()).rf.antennaPlan(text(projectId), setupId, options);
      const { footprint, net } = recordOf(antenna);
      if (isText(footprint)) return (await hub.em()).planAlone(text(projectId), { footprint }, options);
      // Any net that is not empty is taken here and goes through `text`, so one of the wrong type
      // is not quietly planned as a request.
      if (net) return (await hub.em()).planAlone(text(projectId), { net: text(net) }, options);
      return (await hub.em()).planAntenna(text(projectId), request, options);
    },
    "em.antennaRun": async ({ projectId, request }) => (await hub.em()).runAntenna(text(projectId), request),
    "em.tune": async ({ projectId, request }) => (await hub.em()).tuneAntenna(text(projectId), request),
    "em.match": async ({ projectId, request }) => (await hub.em()).match(text(projectId), request),
    "em.plots": async ({ projectId, antenna, band }) =>
      (await hub.em()).plots(text(projectId), text(antenna ?? ""), bandOf(band)),
    "em.cancel": async ({ projectId }) => {
      (await hub.em()).cancel(text(projectId));
      return {};
    },
    "em.model": async ({ projectId, id, setupId }) => {
      // A run's id goes before a setup's; with neither the answer is null.
      if (isText(id)) return (await hub.em()).model(text(projectId), { id });
      return isText(setupId) ? (await hub.sim()).rf.model(text(projectId), setupId) : null;
    },
  }),
  routes: { "/api/em/touchstone": touchstone, "/api/em/field": fieldPicture },
  start: {
    afterMs: 10_000,
    what: "Pruning the EM runs",
    // Without a data folder of its own the hub skips this pruning.
    when: ({ opts }) => Boolean(opts.dataDir),
    run: (em) => em.prune(),
  },
  close: (em) => em.close(),
};

/** None when the project's setups can't be read: a check needs no setup. */
export const rfSetups = (hub: Hub, projectId: string): Promise<{ rf: readonly RfSetup[] }> =>
  hub
    .sim()
    .then(async (sim) => (await sim.read(projectId)).doc)
    .catch(() => ({ rf: [] }));

/**
 * The work is done on another thread, which gets the module's address, the function's name and
 * plain data. The type-only import of `feedNets` ties that name to its signature without loading
 * the module here.
 */
async function feedsOf(hub: Hub, projectId: string): Promise<string[]> {
  const [{ classes }, netlist] = await Promise.all([layoutRecord(hub, projectId), designNetlist(hub, projectId)]);
  return offThread(import.meta.resolve("./feeds.js"), named<typeof feedNets>("feedNets"), [classes, netlist]);
}

/** The nets that the project keeps to 50 Ω. */
async function linesOf(hub: Hub, projectId: string): Promise<string[]> {
  const [{ fiftyOhmNets }, { parse }] = await Promise.all([
    import("./match/lines.js"),
    import("../layout/netclasses.js"),
  ]);
  const { root, design } = await hub.design(projectId);
  // A project file that can't be read or parsed becomes null, and the net classes are still used.
  // A failing design or layout record does reject, which the caller turns into an empty list.
  const project = await readFile(join(root, design.pro), "utf8")
    .then(parse)
    .catch(() => null);
  return fiftyOhmNets((await layoutRecord(hub, projectId)).classes, project);
}

/**
 * Null unless both ends are finite numbers and the stop lies above the start. Numbers sent as text
 * are refused, and so is a band of no width.
 */
function bandOf(value: unknown): { start: number; stop: number } | null {
  const { start, stop } = recordOf(value);
  const valid = Number.isFinite(start) && Number.isFinite(stop) && Number(stop) > Number(start);
  return valid ? { start: Number(start), stop: Number(stop) } : null;
}

async function touchstone(get: Get): Promise<void> {
  const { hub, query, response } = get;
  const kept = await foundInProject(get, async (projectId) =>
    (await hub.em()).touchstone(projectId, field(query, "run")),
  );
  // The name goes between quotes in a header, so whatever could end the quotes or the line becomes
  // an underscore: "Patch antenna #2.s1p" is offered as "Patch_antenna__2.s1p".
  const name = kept?.name.replace(/[^A-Za-z0-9._-]/g, "_");
  sendFixed(response, kept?.data, "application/octet-stream", {
    "content-disposition": `attachment; filename="${name}"`,
  });
}

/**
 * Looks up the run within the project as `touchstone` does, but sends the picture without a file
 * name, so it isn't marked as a download.
 */
async function fieldPicture(get: Get): Promise<void> {
  const { hub, query, response } = get;
  const picture = await foundInProject(get, async (projectId) =>
    (await hub.em()).field(projectId, field(query, "run")),
  );
  sendFixed(response, picture, "image/png");
}
