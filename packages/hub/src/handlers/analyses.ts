// Simulation, thermal analysis, impedance and EM analysis.

import { isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { PERSON_CONTEXT } from "../docstore/types.js";
import { notBuilt } from "../hub/core.js";
import type { Hub } from "../hub.js";
import { type Params, text } from "./params.js";

/** Most nets that one impedance check answers for. */
const MAX_NETS = 32;

/**
 * Gives a band only when both ends are finite numbers and stop lies above start, else null. So {
 * start: 1, stop: 3 } passes, while { start: 3, stop: 3 }, a missing end or Infinity gives null.
 * The plots are then asked for with null, and the request does not fail here.
 */
function bandOf(value: unknown): { start: number; stop: number } | null {
  const { start, stop } = recordOf(value);
  // Number.isFinite does not convert, so the text "5" is refused. The calls of Number change
  // nothing in a value that got this far: they are there for the types, which still say unknown.
  const valid = Number.isFinite(start) && Number.isFinite(stop) && Number(stop) > Number(start);
  return valid ? { start: Number(start), stop: Number(stop) } : null;
}

/**
 * What comes in is untyped, so most options are narrowed here: a flag counts when it is exactly
 * true, and a view or an analysis that isn't one of the known words becomes null or undefined. The
 * project's ID is mostly passed on as it came. Edits and runs that take a context get
 * PERSON_CONTEXT from here, so a client has no say in it.
 */
export function analysisHandlers(hub: Hub) {
  // Stands in for both calculator methods. It names no parameters, so a call without them gets
  // this error too. It throws at once and returns no promise, so whoever calls these handlers must
  // be ready for both kinds of failure.
  const noCalculator = () => {
    throw notBuilt("The impedance calculator");
  };
  return {
    "sim.status": () => hub.sim().status(),
    "sim.health": ({ projectId }: Params) => hub.sim().health(projectId),
    "sim.read": ({ projectId }: Params) => hub.sim().read(projectId),
    "sim.edit": ({ projectId, ops }: Params) => hub.sim().edit(projectId, listOf(ops), PERSON_CONTEXT),
    "sim.undoTurn": ({ threadId, turnId, redo }: Params) => hub.sim().undoTurn(threadId, turnId, redo === true),
    "sim.run": ({ projectId, benchId }: Params) => hub.sim().start(projectId, text(benchId), PERSON_CONTEXT),
    "sim.runSetup": ({ projectId, setupId, analysis }: Params) =>
      hub
        .sim()
        .runSetup(
          projectId,
          text(setupId),
          PERSON_CONTEXT,
          analysis === "tune" || analysis === "match" ? analysis : undefined,
        ),
    "sim.rfLatest": ({ projectId, setupId }: Params) => hub.sim().rfLatest(projectId, text(setupId)),
    "sim.cancel": async ({ projectId, setupId, benchId }: Params) => {
      // The setup goes first: when both IDs are given, the bench is left running. An empty setupId
      // counts as none, and then benchId is needed.
      if (setupId) await hub.sim().cancelSetup(projectId, text(setupId));
      else await hub.sim().cancel(projectId, text(benchId));
      return {};
    },
    "sim.vectors": ({ run, probes, points }: Params) =>
      hub.sim().vectors(text(run), {
        ...(Array.isArray(probes) && { probes: probes.map(text) }),
        ...(typeof points === "number" && { points }),
      }),
    "sim.list": ({ projectId }: Params) => hub.sim().list(projectId),
    "sim.plot": ({ projectId, setupId }: Params) => hub.sim().plot(projectId, text(setupId)),
    "sim.smith": ({ projectId, setupId }: Params) => hub.sim().smith(projectId, text(setupId)),
    "sim.polar": ({ projectId, setupId }: Params) => hub.sim().polar(projectId, text(setupId)),
    "sim.overlay": ({ projectId, setupId, layer, view }: Params) =>
      hub.sim().overlay(projectId, text(setupId), isText(layer) ? layer : null, view === "field" ? view : null),
    "sim.running": ({ projectId }: Params) => hub.sim().running(text(projectId)),

    "thermal.run": ({ projectId, caseId }: Params) => hub.thermal().run(projectId, text(caseId), PERSON_CONTEXT),
    "thermal.result": ({ projectId, caseId }: Params) => hub.thermal().result(projectId, text(caseId)),
    "thermal.latest": ({ projectId }: Params) => hub.thermal().latest(projectId),
    "thermal.cancel": async ({ projectId }: Params) => {
      // Unlike thermal.run this takes no caseId: the project alone says what to cancel. The empty
      // answer comes once the service is done with it, and a failure goes to the client instead.
      await hub.thermal().cancel(projectId);
      return {};
    },

    "impedance.calc": noCalculator,
    "impedance.templates": noCalculator,
    "impedance.board": ({ projectId, nets }: Params) =>
      hub.impedanceBoard(projectId, Array.isArray(nets) ? nets.filter(isText).slice(0, MAX_NETS) : undefined),

    "em.status": ({ projectId }: Params) => hub.em().status(projectId),
    "em.install": () => hub.em().install(),
    "em.plan": ({ projectId, request, cached }: Params) =>
      hub.em().plan(projectId, request, { cached: cached === true }),
    "em.run": ({ projectId, request }: Params) => hub.em().run(projectId, request),
    "em.antennaPlan": ({ projectId, setupId, antenna, request, quick, cached }: Params) => {
      // Made once, so that each of the four ways below plans with the same two flags.
      const options = { quick: quick === true, cached: cached === true };
      // The order decides when several are given: a setup, then a footprint, then a net, then the
      // request. With antenna { footprint: "A1", net: "RF" } the footprint is planned and the net
      // ignored, and request is looked at in the last case alone.
      if (isText(setupId)) return hub.sim().antennaPlan(projectId, setupId, options);
      const { footprint, net } = recordOf(antenna);
      if (isText(footprint)) return hub.em().planAlone(projectId, { footprint }, options);
      // Tested for being there, not for being text, so a net of the wrong kind goes to text and
      // does not silently turn into a plan for the request. A footprint that isn't text is passed
      // over.
      if (net) return hub.em().planAlone(projectId, { net: text(net) }, options);
      return hub.em().planAntenna(projectId, request, options);
    },
    "em.antennaRun": ({ projectId, request }: Params) => hub.em().runAntenna(projectId, request),
    "em.tune": ({ projectId, request }: Params) => hub.em().tuneAntenna(projectId, request),
    "em.match": ({ projectId, request }: Params) => hub.em().match(projectId, request),
    "em.plots": ({ projectId, antenna, band }: Params) => hub.em().plots(projectId, text(antenna ?? ""), bandOf(band)),
    "em.cancel": async ({ projectId }: Params) => {
      await hub.em().cancel(projectId);
      return {};
    },
    "em.model": ({ projectId, id, setupId }: Params) => {
      // An id is looked up among the EM service's models and wins over a setupId, which the
      // simulation resolves to its own. With neither the answer is null, not an error.
      if (isText(id)) return hub.em().model(projectId, { id });
      return isText(setupId) ? hub.sim().emModel(projectId, setupId) : null;
    },
  };
}
