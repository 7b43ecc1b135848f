// Dragging a thing of the design onto the composer.

import type { DragEvent } from "react";

export const DRAG_TYPE = "application/x-gavrovesk";

export type DragPayload =
  | { ref: string }
  | { net: string }
  | { brief: { id: string; label: string } }
  | { note: string }
  | { line: { key: string; label: string; refs: readonly string[] } };

/** `label` is what a drop outside the workbench pastes. */
export function dragProps(payload: DragPayload, label: string) {
  return {
    draggable: true,
    onDragStart(event: DragEvent) {
      // A chip in a row that can be dragged too: the row would overwrite the data.
      event.stopPropagation();
      event.dataTransfer.setData(DRAG_TYPE, JSON.stringify(payload));
      event.dataTransfer.setData("text/plain", label);
      event.dataTransfer.effectAllowed = "copy";
    },
  };
}

export function readDrop(event: DragEvent): DragPayload | null {
  try {
    const payload = JSON.parse(event.dataTransfer.getData(DRAG_TYPE));
    return typeof payload === "object" ? payload : null;
  } catch {
    // Not ours, or not JSON.
    return null;
  }
}
