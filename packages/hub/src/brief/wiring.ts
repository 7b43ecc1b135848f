// The Brief in the hub.

import { join } from "node:path";
import type { BriefMethods } from "@gavrovesk/protocol/wire/brief";
import { VESK_FOLDER } from "../design/gate/paths.js";
import { whyUnwritable } from "../design/write/unwritable.js";
import { PERSON_CONTEXT } from "../docstore/types.js";
import { revision, text } from "../handlers/params.js";
import { designNames, designParts } from "../hub/services.js";
import { documentHost, type Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import type { BriefService, BriefServiceHost } from "./service.js";

/**
 * Connects the Brief service to the hub: how it is made, which requests reach it and how it is
 * closed. Handlers turn raw parameters into checked values, then await `hub.brief()` for the
 * service and pass its answer on. Only the writable check does without the service, looking at the
 * project's folder instead.
 */
export const briefWiring: Wiring<BriefService, BriefMethods> = {
  // The service module is loaded when the service is first made; the import at the top is of types
  // only and loads nothing.
  make: async (hub) => new (await import("./service.js")).BriefService(hostOf(hub)),
  handlers: (hub) => ({
    "brief.read": async ({ projectId }) => (await hub.brief()).read(text(projectId)),
    "brief.edit": async ({ projectId, ops }) => {
      const [brief, { parseOps }] = await Promise.all([hub.brief(), import("./model.js")]);
      const read = parseOps(ops);
      // parseOps gives an array of operations or something else that says why not; the latter goes
      // back as the answer and nothing is edited.
      return Array.isArray(read) ? brief.edit(text(projectId), read, PERSON_CONTEXT) : read;
    },
    "brief.writable": async ({ projectId }) =>
      (await whyUnwritable(join(hub.requireProject(text(projectId)).root, VESK_FOLDER), null)) === null,
    "brief.undoTurn": async ({ threadId, turnId, redo }) =>
      (await hub.brief()).undoTurn(text(threadId), text(turnId), redo === true),
    "brief.accept": async ({ threadId, turnId }) => (await hub.brief()).accept(text(threadId), text(turnId)),
    "brief.markdown": async ({ projectId }) => ({ text: await (await hub.brief()).markdown(text(projectId)) }),
    "brief.index": async ({ projectId }) => ({ items: await (await hub.brief()).index(text(projectId)) }),
    "brief.at": async ({ projectId, commit }) => {
      const at = revision(commit);
      return (await hub.brief()).at(text(projectId), at);
    },
    "brief.restore": async ({ projectId, commit }) => {
      // A null commit is a value of its own here and reaches the service as null; only other
      // values go through `revision`.
      const to = commit === null ? null : revision(commit);
      return (await hub.brief()).restore(text(projectId), to);
    },
    "brief.importEdited": async ({ projectId }) => (await hub.brief()).importEdited(text(projectId)),
  }),
  document: { name: "brief", what: "Brief", observed: (brief, projectId) => brief.observed(projectId) },
  close: (brief) => brief.close(),
};

const hostOf = (hub: Hub): BriefServiceHost => ({
  ...documentHost(hub),
  // Resolves to true or rejects with the error of `hub.design`, so a caller has to handle the
  // rejection and will not see false.
  hasDesign: (projectId) => hub.design(projectId).then(() => true),
  names: (projectId) => designNames(hub, projectId),
  checks: (projectId) => hub.checkEnv(projectId),
  parts: (projectId, named) => designParts(hub, projectId, named),
});
