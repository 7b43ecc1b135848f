// What the shell knows of the open project's design, and the change keys with which the stages read it.

import { useMemo } from "react";
import { useAsk, useFileKey, useSnapshot } from "../client.js";
import { byId, designIndex } from "../lib/design-index.js";
import type { DesignInfo } from "../stages/inputs.js";
import type { Place } from "./route.js";

/** An agent's step writes several files; one question follows them all. */
export const SETTLE_MS = 300;

const NO_DESIGNS: DesignInfo = { designs: [], schematics: [], sheets: 0 };

export type ProjectDesign = ReturnType<typeof useProjectDesign>;

export function useProjectDesign({ project }: Place) {
  const projectId = project?.id ?? "";
  const params = project && { projectId };

  const kicadFiles = useSnapshot((snapshot) => snapshot.files);
  const anyKicadFile = useMemo(() => kicadVersions(kicadFiles, projectId), [kicadFiles, projectId]);
  const designs = useAsk("project.designs", params, { version: key(project?.tree, anyKicadFile), delayMs: SETTLE_MS });
  const info = designs.error === null ? designs.answer : NO_DESIGNS;
  const design = info?.designs[0] ?? null;
  const board = design?.pcb ?? null;

  const sheets = useFileKey(projectId, ...(info?.schematics ?? []));
  const boardFile = useFileKey(projectId, board);
  const briefData = key(project?.brief?.rev ?? 0, useFileKey(projectId, ".gavrovesk/brief.json"));
  const panelFile = useFileKey(projectId, ".gavrovesk/panel.json");
  const layoutFiles = useFileKey(projectId, ".gavrovesk/layout.json", board, design?.pro);
  const versions = {
    /** The count of sheets is in it because a new one has no version until it changes. */
    sheets: key(info?.schematics.length, sheets),
    part: key(sheets, boardFile),
    design: key(sheets, boardFile, useFileKey(projectId, design?.pro)),
    nets: key(sheets, useFileKey(projectId, ".gavrovesk/plan.json")),
    board: key(project?.tree, boardFile),
    briefData,
    /** The Brief's checks also follow the datasheets that are kept, and what is placed. */
    brief: key(briefData, useFileKey(projectId, ".gavrovesk/brief.md", ".gavrovesk/parts.json"), sheets),
    sim: key(project?.tree, project?.sim?.rev ?? 0, useFileKey(projectId, ".gavrovesk/sim.json")),
    fab: key(boardFile, panelFile, useFileKey(projectId, ".gavrovesk/fab.json"), project?.panel?.build),
    layout: key(project?.layout?.rev, project?.layout?.head, layoutFiles, sheets),
  };

  const kicadMissing = useSnapshot(
    ({ system }) => system?.rows.some(({ id, dot }) => id === "kicad" && dot !== "ready") ?? false,
  );
  const netlist = useAsk("design.netlist", design?.sch ? params : null, {
    version: key(versions.sheets, `${kicadMissing}`),
  });
  const briefIndex = useAsk("brief.index", params, { version: briefData, delayMs: SETTLE_MS });
  const panelAsked = useAsk("panel.get", board ? params : null, {
    version: key(boardFile, panelFile, project?.panel?.saved, project?.panel?.build),
  });
  const panel = panelAsked.loading ? null : panelAsked.answer;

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
    /** What failed for want of KiCad is asked again when it has come. */
    kicadMissing,
    index: useMemo(() => netlist.answer && designIndex(netlist.answer), [netlist.answer]),
    netlistError: netlist.error,
    briefIndex: useMemo(() => briefIndex.answer && byId(briefIndex.answer.items), [briefIndex.answer]),
    panel,
    panelStale: Boolean(panel?.saved && panel.stale),
  };
}

const key = (...parts: (string | number | null | undefined)[]): string => parts.join("|");

/** Changes with every KiCad file of the project, also with one that no known design names yet. */
function kicadVersions(files: Readonly<Record<string, string>>, projectId: string): string {
  const own = (name: string) => name.startsWith(`${projectId}:`) && /\.kicad_(?:pro|sch|pcb)$/.test(name);
  return Object.entries(files)
    .filter(([name]) => own(name))
    .join();
}
