// A view's picture of a board or sheet, with its marks, its status line and its corner controls.

import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { classes, useStable } from "../kit.js";
import type { Mark } from "../lib/marks.js";
import { MarksOverlay } from "./MarksOverlay.js";
import { ViewerHost } from "./ViewerHost.js";
import { type Status, ViewStatus } from "./ViewStatus.js";

export interface ViewerCanvasProps {
  kind: TextKind;
  /** Gets the host once it is made, and null when it is gone. */
  onHost(host: ViewerHost | null): void;
  status: Status | null;
  marks?: readonly Mark[];
  /** Darkens all but the box marks. */
  dim?: boolean;
  /** The corner controls. */
  children?: ReactNode;
}

const NO_MARKS: readonly Mark[] = [];

export function ViewerCanvas({ kind, onHost, status, marks = NO_MARKS, dim = false, children }: ViewerCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [host, setHost] = useState<ViewerHost | null>(null);
  const tell = useStable((made: ViewerHost | null) => {
    setHost(made);
    onHost(made);
  });
  useEffect(() => {
    const made = new ViewerHost(canvas.current!, kind);
    tell(made);
    return () => {
      tell(null);
      made.dispose();
    };
  }, [kind, tell]);

  return (
    <div className={classes("viewer", kind === "sch" && "sheet")}>
      <canvas ref={canvas} role="img" aria-label={kind === "sch" ? "Schematic" : "Board"} />
      {host && (marks.length > 0 || dim) && <MarksOverlay host={host} marks={marks} dim={dim} />}
      <ViewStatus status={status} />
      {children}
    </div>
  );
}
