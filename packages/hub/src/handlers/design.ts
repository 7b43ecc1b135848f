// The design as it is and as it was: checks, bill of materials, plots, netlist, versions.

import { rm } from "node:fs/promises";
import { isText } from "@gavrovesk/protocol/json";
import type { BomRow, Netlist } from "@gavrovesk/protocol/kicad/reports";
import { isCommitId } from "../history.js";
import { notBuilt } from "../hub/core.js";
import { needKicad } from "../hub/services.js";
import type { Hub } from "../hub.js";
import { exportBom } from "../kicad/bom.js";
import { runChecks } from "../kicad/checks.js";
import { type Params, words } from "./params.js";

/** The design's netlist, empty without a schematic. */
export async function designNetlist(hub: Hub, projectId: string): Promise<Netlist> {
  const { root, design } = await hub.design(projectId);
  return design.sch === null ? { parts: [], nets: [] } : hub.netlists().get(root, design.sch);
}

/** The distributor whose part numbers count as a source; null where none is chosen. */
export const sourcing = (hub: Hub, projectId: string): Promise<string | null> =>
  Promise.resolve()
    .then(() => hub.fab().sourcingDistributor(projectId))
    .catch(() => null);

export function designHandlers(hub: Hub) {
  /** KiCad's bill of materials, as the design is now or as a version recorded it. */
  const bomRows = async (cli: string, projectId: string, root: string, sch: string, commit: unknown) => {
    if (!commit) return exportBom(cli, root, sch);
    if (!isText(commit) || !isCommitId(commit)) throw new Error("Invalid version ID.");
    const version = await hub.history(projectId).checkout(commit);
    try {
      return await exportBom(cli, version.root, sch);
    } finally {
      await rm(version.dir, { recursive: true, force: true });
    }
  };
  return {
    "review.checks": async ({ projectId }: Params) => {
      const { root, design } = await hub.design(projectId);
      const { findings, problems } = await runChecks(root, design, needKicad(hub), { fresh: true });
      return { ranAt: Date.now(), findings, problems };
    },
    "review.bom": async ({ projectId, commit }: Params) => {
      const { root, design } = await hub.design(projectId);
      const cli = needKicad(hub);
      if (design.sch === null) return { rows: [] };
      const distributor = await sourcing(hub, projectId);
      const sourced = ({ mpn, suppliers }: BomRow) =>
        mpn !== "" || (distributor !== null && Object.hasOwn(suppliers, distributor));
      const rows = await bomRows(cli, projectId, root, design.sch, commit);
      return { rows: rows.map((row) => ({ ...row, sourced: sourced(row) })) };
    },
    "design.plot": async ({ projectId, kind }: Params) => {
      const { root, design } = await hub.design(projectId);
      return hub.plots().info(root, design, kind === "board" ? "board" : "schematic");
    },
    "design.netlist": ({ projectId }: Params) => designNetlist(hub, projectId),
    "design.stackup": () => {
      throw notBuilt("The fab registry");
    },
    "design.apply": ({ projectId, source }: Params) => hub.applyDesign(projectId, source),
    "history.restore": ({ projectId, commit, force, threadId, undo, after }: Params) =>
      hub.restore(projectId, commit, {
        force: force === true,
        threadId: threadId ?? null,
        undo: undo === true,
        after: isText(after) ? after : undefined,
      }),
    "history.checkpoint": ({ projectId, name, commit }: Params) =>
      hub.createCheckpoint(projectId, words(name, "A name"), commit ?? null),
    "history.removeCheckpoint": async ({ projectId, checkpointId }: Params) => {
      await hub.removeCheckpoint(projectId, checkpointId);
      return null;
    },
    "history.fork": ({ projectId, commit, folder }: Params) => hub.forkRevision(projectId, commit, folder),
  };
}
