import type { KeyboardEvent, PointerEvent } from "react";

export interface SplitterProps {
  label: string;
  /** The pane's size and its range, for screen readers. */
  size: { value: number; min: number; max: number };
  onStart(): void;
  /** `distance`: pixels to the right of where the drag began. */
  onDrag(distance: number): void;
  onReset(): void;
}

const KEY_STEP_PX = 16;

/** The handle between two panes. The arrow keys move it too. */
export function Splitter({ label, size, onStart, onDrag, onReset }: SplitterProps) {
  const press = (event: PointerEvent<HTMLElement>) => {
    event.preventDefault();
    const { currentTarget: handle, clientX: from } = event;
    const mark = (on: boolean) => {
      handle.classList.toggle("dragging", on);
      document.body.classList.toggle("resizing", on);
    };
    const drag = new AbortController();
    const release = () => {
      drag.abort();
      mark(false);
    };
    onStart();
    handle.setPointerCapture(event.pointerId);
    mark(true);
    addEventListener("pointermove", ({ clientX }) => onDrag(clientX - from), drag);
    addEventListener("pointerup", release, drag);
    addEventListener("pointercancel", release, drag);
  };
  const step = ({ key }: KeyboardEvent) => {
    if (key !== "ArrowLeft" && key !== "ArrowRight") return;
    onStart();
    onDrag(key === "ArrowLeft" ? -KEY_STEP_PX : KEY_STEP_PX);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: an <hr> is a rule, not a handle
    <div
      className="splitter"
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={size.value}
      aria-valuemin={size.min}
      aria-valuemax={size.max}
      title="Drag to resize · Double-click to reset"
      tabIndex={0}
      onPointerDown={press}
      onKeyDown={step}
      onDoubleClick={() => onReset()}
    />
  );
}
