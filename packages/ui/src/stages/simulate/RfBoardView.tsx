/*
 * Mounts the viewer for one board file and drives it through the host that the canvas hands back.
 * The host is kept in state, so its arrival renders again and lets the effects reach it; until
 * then their optional calls do nothing. The overlay gives both the marks and the focus to fit.
 */
import type { BoardOverlay } from "@gavrovesk/protocol/overlay";
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { useDesign, useOnChange, ZoomButtons } from "../../kit.js";
import { netIn } from "../../lib/design-index.js";
import { fileUrl } from "../../lib/files.js";
import { resultMarks } from "../../lib/marks.js";
import { useShownFile, ViewerCanvas, type ViewerHost } from "../../viewer.js";

interface RfBoardViewProps {
  projectId: string;
  path: string;
  version: string;
  overlay: BoardOverlay | null;
  /** To highlight. */
  net?: string | null;
  /** The corner controls. */
  children: ReactNode;
}

/** The board with an analysis' marks on it, framed on what they are about. */
export function RfBoardView({ projectId, path, version, overlay, net, children }: RfBoardViewProps) {
  const [host, setHost] = useState<ViewerHost | null>(null);
  const { status } = useShownFile(host, { url: fileUrl(projectId, path), path, version, missing: "Can’t read" });
  useEffect(() => host?.setSheet(false), [host]);
  const { index } = useDesign();
  const lit = net ? netIn("pcb", index, net).name : null;
  useEffect(() => host?.highlightNets(lit ? [lit] : []), [host, lit]);
  // The focus is compared as JSON, so an equal one in a new overlay object doesn't move the view.
  useOnChange(JSON.stringify([host === null, overlay?.focus]), () => host?.fitTo(overlay?.focus ?? null));
  return (
    <ViewerCanvas kind="pcb" onHost={setHost} status={status} marks={useMemo(() => resultMarks(overlay), [overlay])}>
      {children}
      <ZoomButtons onZoom={(factor) => host?.zoomBy(factor)} onFit={() => host?.fit()} />
    </ViewerCanvas>
  );
}
