// What a change does to the connections: KiCad's netlists of two recorded versions, compared.

import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { type FileWrite, writeFiles } from "../../design/write.js";
import type { Hub } from "../../hub.js";
import { inScratchFolder } from "../../kicad/scratch.js";
import * as pipelines from "../pipelines.js";
import { needKicad } from "../services.js";
import type { NetlistEffect } from "../types.js";

/**
 * KiCad's netlist of a recorded version, or of what some writes make of it; an empty one for none, or when it lacks the
 * schematic.
 */
export async function netlistAt(
  hub: Hub,
  projectId: string,
  commit: string | null,
  sch: string,
  writes: readonly FileWrite[] = [],
): Promise<Netlist> {
  const nothing: Netlist = { parts: [], nets: [] };
  if (commit === null) return nothing;
  const kicad = await needKicad(hub);
  return inScratchFolder(kicad, "gavrovesk-check-", async (dir) => {
    const root = await hub.history(projectId).materialize(commit, dir);
    // the hashes are those of the project's own files
    await writeFiles(
      root,
      writes.map(({ expect, ...write }) => write),
    );
    return existsSync(join(root, sch)) ? pipelines.netlistOf(kicad, root, sch) : nothing;
  });
}

/** What going from one version to the other does in KiCad's netlist; null when KiCad can't tell. */
export async function changeOf(
  hub: Hub,
  projectId: string,
  from: string | null,
  to: string,
): Promise<NetlistEffect | null> {
  const found = (await hub.kicad()) ? await hub.designOrNull(projectId) : null;
  const sch = found?.design.sch;
  if (!sch) return null;
  const [before, after] = await Promise.all([from, to].map((version) => netlistAt(hub, projectId, version, sch)));
  return {
    lines: new Set([...pipelines.connectionChanges(before!, after!), ...pipelines.partChanges(before!, after!)]),
    duplicates: usedTwice(after!.parts),
  };
}

/** The references that more than one part has. */
export function usedTwice(parts: Netlist["parts"]): string[] {
  const seen = new Set<string>();
  const twice = new Set<string>();
  for (const { ref } of parts) (seen.has(ref) ? twice : seen).add(ref);
  return [...twice];
}
