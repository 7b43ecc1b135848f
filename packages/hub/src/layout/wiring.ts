// The layout plan in the hub, and the walk that reads a design for it.

import { join } from "node:path";
import type { EventBody } from "@gavrovesk/protocol/events";
import { isPhaseId, type PhaseId } from "@gavrovesk/protocol/layout";
import type { ThermalFields } from "@gavrovesk/protocol/sim/document";
import type { LayoutMethods } from "@gavrovesk/protocol/wire/layout";
import { PERSON_CONTEXT } from "../docstore/types.js";
import { revision, text } from "../handlers/params.js";
import { logFailure } from "../hub/core.js";
import { followPlan } from "../hub/edits/follow.js";
import { partsAtPins, reasonedPlaces } from "../hub/edits/reasons.js";
import { keepFound } from "../hub/lastfound.js";
import { fabOf } from "../hub/services.js";
import { documentHost, type Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import type { LayoutService, LayoutServiceHost } from "./service.js";
import { Walk } from "./walk.js";

/**
 * The hub's requests to the layout plan. Fields arrive unproven, so ids and names go through
 * `text`, commits through `revision` and the group through `groupOf` before the service or the
 * walk gets them.
 */
export const layoutWiring: Wiring<LayoutService, LayoutMethods> = {
  // The service's module is loaded when the service is made; the import at the top brings in its
  // type only.
  make: async (hub) => new (await import("./service.js")).LayoutService(hostOf(hub)),
  handlers: (hub) => ({
    "layout.read": async ({ projectId }) => {
      // What was read is handed to keepFound before it is returned, so a failure there fails the
      // read as well.
      const found = await (await hub.layout()).read(text(projectId));
      await keepFound(hub, text(projectId), "layout", found);
      return found;
    },
    "layout.edit": async ({ projectId, ops }) => {
      const [layout, { parseLayoutOps }] = await Promise.all([hub.layout(), import("./model/opshapes.js")]);
      // The parser gives a list for operations it could read. Anything else it gives is itself the
      // answer to the request, and the plan isn't edited.
      const read = parseLayoutOps(ops);
      return Array.isArray(read) ? layout.edit(text(projectId), read, PERSON_CONTEXT) : read;
    },
    "layout.check": async ({ projectId, group }) => (await hub.layout()).check(text(projectId), groupOf(group)),
    "layout.waive": async ({ projectId, rule, target, reason }) =>
      (await hub.layout()).waive(text(projectId), text(rule), text(target), text(reason ?? "")),
    "layout.netClass": async ({ projectId, net }) => {
      // This question goes to the walk and not to the layout service, so it doesn't cause the
      // service to be made.
      const { root, design } = await hub.design(text(projectId));
      const netClass = await hub.walk().classOnBoard(root, design, text(net));
      // An undefined class leaves the key out of the answer altogether; a caller tests for its
      // presence.
      return netClass === undefined ? {} : { netClass };
    },
    "layout.undoTurn": async ({ threadId, turnId, redo }) =>
      (await hub.layout()).undoTurn(text(threadId), text(turnId), redo === true),
    "layout.at": async ({ projectId, commit }) => {
      // Checked first, so that a commit that `revision` refuses fails before the service is asked
      // for.
      const at = revision(commit);
      return (await hub.layout()).at(text(projectId), at);
    },
    "layout.restore": async ({ projectId, commit }) => {
      // Null has a meaning of its own here and goes to the service as it is; only other values are
      // read as a revision.
      const to = commit === null ? null : revision(commit);
      return (await hub.layout()).restore(text(projectId), to);
    },
  }),
  document: { name: "layout", what: "layout", observed: (layout, projectId) => layout.observed(projectId) },
  close: (layout) => layout.close(),
};

/**
 * The service's view of the hub: the common document host, with the survey and the staged places
 * added and `commit` replaced by one that also sets off the following of the board.
 */
function hostOf(hub: Hub): LayoutServiceHost {
  const host = documentHost(hub);
  return {
    ...host,
    survey: (projectId, root) => hub.walk().survey(projectId, root),
    stagedPlaces: async (threadId) => (await import("./staged.js")).stagedPlaces(hub, threadId),
    commit(body) {
      // The event is committed before the following starts, so a commit that throws sets nothing
      // off. The following isn't awaited: the service gets its event at once.
      const event = host.commit(body);
      if (body.type === "LayoutChanged") followRevision(hub, body);
      return event;
    },
  };
}

/**
 * Any revision of the plan may change which of its steps the board holds. An agent's own edit
 * tells it, and so sees to it.
 */
function followRevision(hub: Hub, { projectId, source, by }: Extract<EventBody, { type: "LayoutChanged" }>): void {
  // Without the test of `source`, a revision that came from the board would start another round of
  // following the board.
  if (source === "board" || by.kind === "agent") return;
  const failed = logFailure("Following the board in a changed layout plan");
  // Nobody awaits this promise, so its errors end here: they are logged, or dropped once the hub
  // is closed.
  hub.outside(() => followPlan(hub, projectId)).catch((error) => (hub.closed ? null : failed(error)));
}

/** Every board edit needs the walk, so it is loaded with the hub; the rules are loaded in its thread only. */
export const makeWalk = (hub: Hub): Walk =>
  new Walk({
    // The walk is given functions, not values, so each service or piece of state is looked up when
    // the walk asks. That lets the walk exist before the library, the brief or the simulation is
    // made.
    design: (projectId) => hub.design(projectId),
    kicad: () => hub.kicad(),
    kicadFor: (major) => hub.kicadFor(major),
    netlist: (root, sch, kicad) => hub.netlists().get(root, sch, kicad),
    health: async (netlist, projectDir) => (await hub.library()).health(netlist, projectDir),
    brief: async (projectId) => (await (await hub.brief()).peek(projectId)).brief,
    watts: async (projectId) => hottest((await (await hub.sim()).read(projectId)).doc.thermal),
    fab: (projectId) => fabOf(hub, projectId),
    reasoned: (projectId) => reasonedPlaces(Object.values(hub.state.threads), hub.requireProject(projectId)),
    atPins: (projectId) => partsAtPins(Object.values(hub.state.threads), hub.requireProject(projectId)),
    // Outside the tool call that asked: the solves may go on long after it.
    measure: (survey, layout) =>
      hub.outside(async () =>
        (await import("../impedance/answers.js")).measureLines(survey, layout, await hub.impedance()),
      ),
    configHome: join(hub.opts.dataDir ?? hub.privateDir, "kicad-config"),
  });

/** The most that each part turns to heat in any of the cases: one may be of a part that sleeps. */
function hottest(cases: readonly Pick<ThermalFields, "power">[]): Map<string, number> {
  // A part with 0.2 W in one case and 1.5 W in another ends at 1.5, whatever the order of the
  // cases. The comparison starts from 0, so a negative figure counts as 0. A part that no case
  // lists is absent from the map, not present with 0.
  const most = new Map<string, number>();
  for (const { ref, watts } of cases.flatMap(({ power }) => power)) most.set(ref, Math.max(watts, most.get(ref) ?? 0));
  return most;
}

/**
 * An unknown group throws, unlike unreadable operations in `layout.edit`, which are answered with
 * what the parser returned.
 */
function groupOf(group: unknown): PhaseId {
  if (!isPhaseId(group)) throw new Error("Unknown group of checks.");
  return group;
}
