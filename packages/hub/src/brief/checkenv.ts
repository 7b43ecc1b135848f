// Gathers from the hub what the checks of a Brief's candidates read.

import { dirname, join } from "node:path";
import { entryOf } from "@gavrovesk/protocol/state";
import { partsManifest } from "../hub/parts/datasheets.js";
import { libraryIndex } from "../hub/services.js";
import type { Hub } from "../hub.js";
import { settingsVersion } from "../kicad/settings.js";
import { kicadVariables } from "../library/tables.js";
import type { CheckEnv } from "./checks/env.js";

export async function checkEnv(hub: Hub, projectId: string): Promise<CheckEnv | null> {
  const project = entryOf(hub.state.projects, projectId);
  if (!project) return null;
  const { root } = project;
  const main = await hub.designOrNull(projectId);
  // The design's `pro` path is relative to the root: "hw/main.kicad_pro" gives the folder "hw"
  // below it. Without a main design the root itself serves.
  const folder = main ? dirname(join(root, main.design.pro)) : root;
  const index = await libraryIndex(hub);
  const [{ datasheets }, kicad] = await Promise.all([partsManifest(root), hub.kicad()]);
  let vars: ReturnType<typeof kicadVariables> | undefined;
  return {
    env: {
      root,
      folder,
      kicad,
      index,
      datasheets,
      made: (partId) => hub.madeFiles(partId),
      // Looked up on the first call only. The promise itself is kept, so callers that overlap
      // share one lookup, and also share its rejection.
      vars: () => (vars ??= kicadVariables(kicad, folder)),
      sheets: await hub.datasheets(),
    },
    kicad: kicad?.version ? settingsVersion(kicad.version) : null,
    pending: index?.progress.state === "indexing",
  };
}
