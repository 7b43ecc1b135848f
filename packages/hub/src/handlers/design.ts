// The design as it is and as it was: checks, bill of materials, plots, netlist, versions.

import { existsSync } from "node:fs";
import { join } from "node:path";
import { isText } from "@gavrovesk/protocol/json";
import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import type { DesignMethods, SourcedBomRow } from "@gavrovesk/protocol/wire/design";
import { isCommitId } from "../history.js";
import { knownRuns } from "../hub/lastfound.js";
import { nameThen } from "../hub/namethen.js";
import { withOldFills } from "../hub/oldfills.js";
import { designNetlist, needKicad, netsForThreads, sourcing } from "../hub/services.js";
import type { Hub } from "../hub.js";
import { exportBom } from "../kicad/bom.js";
import { runEachCheck } from "../kicad/checks.js";
import type { Kicad } from "../kicad/register.js";
import { fileNames, RENAMED } from "../kicad/renamed.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { boardThread } from "../threads/boardthread.js";
import { asSent, type HandlersOf, words } from "./params.js";

/**
 * Most of these first ask the hub for the project's folder and its design, in which the schematic
 * or the board can be null. The bill of materials and the board's names answer such a gap with an
 * empty list.
 */
export function designHandlers(hub: Hub): HandlersOf<DesignMethods> {
  /** KiCad's bill of materials, as the design is now or as a version recorded it. */
  const bomRows = async (kicad: Kicad, projectId: string, root: string, sch: string, commit: unknown) => {
    // Without a version the export runs on the project's own folder, as its files are on disk now.
    if (!commit) return exportBom(kicad, root, sch);
    // Has to stand before the next lines, which hand the ID on to the name lookup and to the
    // history.
    if (!isText(commit) || !isCommitId(commit)) throw new Error("Invalid version ID.");
    // The schematic may have had another name in that version. If it is b.kicad_sch now and was
    // a.kicad_sch then, looking for today's name would find no file and give an empty list.
    const then = await nameThen(hub, projectId, commit, sch);
    return inScratchFolder(kicad, "gavrovesk-step-", async (folder) => {
      // The path that comes back, not the scratch folder itself, is the root for the export. The
      // export runs inside this callback because it reads the files just laid out there.
      const version = await hub.history(projectId).materialize(commit, folder);
      // A chat that made the project began without a schematic.
      return existsSync(join(version, then)) ? exportBom(kicad, version, then) : [];
    });
  };
  return {
    "review.checks": async ({ projectId }) => {
      const { root, design } = await hub.design(asSent(projectId));
      // Asks for fresh results, where review.known and review.last answer from what earlier runs
      // left.
      const { erc, drc } = await runEachCheck(root, design, await needKicad(hub), { fresh: true });
      // Just the board's result is adjusted for old fills; the schematic's goes out as it came.
      return { erc, drc: await withOldFills(hub, root, design, drc) };
    },
    "review.known": ({ projectId }) => knownRuns(hub, asSent(projectId)),
    "review.last": async ({ projectId }) => {
      const { design } = await hub.design(asSent(projectId));
      // Both are read against the design as it is now, side by side. If one read fails, the whole
      // answer does.
      const [layout, impedance] = await Promise.all([
        hub.lastFound.read(asSent(projectId), design, "layout"),
        hub.lastFound.read(asSent(projectId), design, "impedance"),
      ]);
      return { layout, impedance };
    },
    "review.bom": async ({ projectId, commit }) => {
      const { root, design } = await hub.design(asSent(projectId));
      const kicad = await needKicad(hub);
      // Past this line the schematic has a name, which bomRows needs for today's export and for
      // finding the older file alike.
      if (design.sch === null) return { rows: [] };
      const isSourced = await sourcing(hub, asSent(projectId));
      // Answers whether a row carries a number of the given name. MPN is a field of its own and
      // must not be empty; any other name is looked up among the row's suppliers. With mpn "" and
      // suppliers { X: "1" }, "MPN" gives false and "X" true. Object.hasOwn keeps inherited names
      // such as "constructor" from counting.
      const sourced = ({ ref, mpn, suppliers }: BomRow) =>
        isSourced(ref, (number) => (number === "MPN" ? mpn !== "" : Object.hasOwn(suppliers, number)));
      // The version decides the rows alone. Sourcing and the parts left off are asked for by
      // project, without the commit, so an old version's rows are judged by what holds now.
      const rows = await bomRows(kicad, asSent(projectId), root, design.sch, commit);
      const leftOff = await (await hub.fab()).leftOff(asSent(projectId));
      const judged = (row: BomRow): SourcedBomRow => {
        const why = leftOff.get(row.ref);
        // The reason is added just when there is one, so for other rows the key is absent, not
        // undefined.
        return { ...row, sourced: sourced(row), ...(why && { leftOff: why }) };
      };
      return { rows: rows.map(judged) };
    },
    "design.plot": async ({ projectId, kind }) => {
      const { root, design } = await hub.design(asSent(projectId));
      // Whatever isn't "board" gets the schematic, a missing kind included.
      return hub.plots().info(await hub.kicad(), root, design, kind === "board" ? "board" : "schematic");
    },
    "design.netlist": ({ projectId }) => designNetlist(hub, asSent(projectId)),
    "design.boardNames": async ({ projectId }) => {
      const { root, design } = await hub.design(asSent(projectId));
      const nets = await netsForThreads(hub, asSent(projectId));
      // Both a board and the nets are needed; when one is missing the answer is an empty list, not
      // an error.
      if (design.pcb === null || !nets) return [];
      return boardThread.ask({ root, file: design.pcb, nets }, RENAMED, fileNames, []);
    },
    "design.schematicSha": async ({ projectId }) => {
      const { root, design } = await hub.design(asSent(projectId));
      // Loaded at the first call, so that starting the hub's handlers does not pull in this module
      // here; later calls get the loaded one.
      return (await import("../sim/design.js")).schematicSha(root, design);
    },
    "design.apply": ({ projectId, source, known }) =>
      hub.applyDesign(asSent(projectId), source, typeof known === "number" ? known : undefined),
    "history.restore": ({ projectId, commit, force, threadId, undo, after, partly, withFaults, known }) =>
      hub.restore(asSent(projectId), asSent(commit), {
        force: force === true,
        threadId: asSent(threadId ?? null),
        undo: undo === true,
        after: isText(after) ? after : undefined,
        partly: partly === true,
        withFaults: withFaults === true,
        known: typeof known === "number" ? known : undefined,
      }),
    "history.checkpoint": ({ projectId, name, commit }) =>
      hub.createCheckpoint(asSent(projectId), words(name, "A name"), asSent(commit ?? null)),
    "history.removeCheckpoint": async ({ projectId, checkpointId }) => {
      // Waited for, so null is answered after the checkpoint's removal went through.
      await hub.removeCheckpoint(asSent(projectId), asSent(checkpointId));
      return null;
    },
    "history.fork": ({ projectId, commit, folder }) =>
      hub.forkRevision(asSent(projectId), asSent(commit), words(folder, "A folder")),
  };
}
