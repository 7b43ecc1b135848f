// What the shell knows of the open project's design.

import { useMemo } from "react";
import { kicadMissing, useAsk, useSnapshot } from "../client.js";
import { byId, designIndex } from "../lib/design-index.js";
import type { DesignInfo } from "../stages/inputs.js";
import type { Place } from "./route.js";
import { designsVersion, designVersions } from "./versions.js";

/** An agent's step writes several files; one question follows them all. */
export const SETTLE_MS = 300;

const NO_DESIGNS: DesignInfo = {
  designs: [],
  schematics: [],
  unused: [],
  unread: [],
  sheets: 0,
  pages: [],
  loose: [],
  oldBoard: null,
  oldSheets: [],
  variables: [],
};

export type ProjectDesign = ReturnType<typeof useProjectDesign>;

export function useProjectDesign({ project, threads }: Place) {
  const projectId = project?.id ?? "";
  const params = project && { projectId };

  const files = useSnapshot((snapshot) => snapshot.files);
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  const anyDesign = useMemo(() => designsVersion({ files, hellos }, project), [files, hellos, project]);
  const designs = useAsk("project.designs", params, { version: anyDesign, delayMs: SETTLE_MS });
  const info = designs.error === null ? designs.answer : NO_DESIGNS;
  const design = info?.designs[0] ?? null;
  const board = design?.pcb ?? null;
  const versions = useMemo(() => designVersions({ files, hellos }, project, info), [files, hellos, project, info]);

  const netlist = useAsk("design.netlist", design?.sch ? params : null, { version: versions.netlist });
  const boardNames = useAsk("design.boardNames", design?.sch && board ? params : null, {
    version: `${versions.netlist} ${versions.board}`,
    delayMs: SETTLE_MS,
  });
  const briefIndex = useAsk("brief.index", params, { version: versions.briefData, delayMs: SETTLE_MS });
  const panel = useAsk("panel.get", board ? params : null, { version: versions.fab });
  const { ordered } = project ?? {};
  // Nobody watches the folder of the order files, where an agent's command may delete them.
  const atWork = threads.some(({ runningTurn }) => runningTurn);
  const ordersStale = useAsk("fab.outdated", board && ordered ? params : null, {
    version: `${versions.fab} ${ordered?.at} ${atWork}`,
    delayMs: SETTLE_MS,
  });

  return {
    /** Null until the hub has answered. */
    info,
    /** Why the folder could not be read. */
    folderError: designs.error,
    readFolder: designs.refresh,
    /** The folder's first design: the one that the stages show. */
    design,
    board,
    versions,
    /** A stage that failed for want of KiCad is made anew when it has come. */
    kicadMissing: useSnapshot(kicadMissing),
    index: useMemo(
      () => netlist.answer && designIndex(netlist.answer, boardNames.answer ?? []),
      [netlist.answer, boardNames.answer],
    ),
    netlist,
    briefIndex: useMemo(() => briefIndex.answer && byId(briefIndex.answer.items), [briefIndex.answer]),
    panel,
    panelStale: Boolean(!panel.loading && panel.answer?.saved && panel.answer.stale),
    ordersStale: ordersStale.answer ?? [],
  };
}
