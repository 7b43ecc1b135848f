// Mouse, pen and fingers on the canvas: a drag with any button or one finger pans, two fingers zoom, a tap picks. A
// double-click is one tap.
import type { XY } from "./camera.js";

/** How far the primary button or a finger may stray, in CSS pixels, and still have clicked. */
const SLIP = 4;
/** In ms: a finger's next tap that soon is its second. The browser tells that of a mouse alone before a click ends. */
const DOUBLE_TAP = 300;

export interface Gestures {
  /** What lay at one point of the screen is to lie at another, larger by a factor. */
  drag(from: XY, to: XY, factor: number): void;
  click(at: XY): void;
}

export function watchGestures(canvas: HTMLCanvasElement, gestures: Gestures, signal: AbortSignal): void {
  const pointers = new Map<number, XY>();
  let mayClick = false;
  let tappedAt = Number.NEGATIVE_INFINITY;
  const spotOf = (event: PointerEvent): XY => {
    const { left, top } = canvas.getBoundingClientRect();
    return { x: event.clientX - left, y: event.clientY - top };
  };
  const grip = () => {
    const [a, b = a] = [...pointers.values()] as [XY, XY?];
    return { middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }, span: Math.hypot(a.x - b.x, a.y - b.y) };
  };

  const down = (event: PointerEvent) => {
    canvas.setPointerCapture(event.pointerId);
    pointers.set(event.pointerId, spotOf(event));
    const isSecond = event.pointerType === "touch" && event.timeStamp - tappedAt < DOUBLE_TAP;
    mayClick = event.button === 0 && pointers.size === 1 && !isSecond;
    // Else the middle button starts the browser's own scrolling.
    if (event.button === 1) event.preventDefault();
  };
  // The first click of a double-click may have made room for what tells of its part, and so have moved another under
  // the pointer. The browser would also select the text beside the picture.
  const downAgain = (event: MouseEvent) => {
    if (event.detail < 2) return;
    mayClick = false;
    event.preventDefault();
  };
  const move = (event: PointerEvent) => {
    const [last, now] = [pointers.get(event.pointerId), spotOf(event)];
    if (!last || (mayClick && Math.hypot(now.x - last.x, now.y - last.y) <= SLIP)) return;
    mayClick = false;
    const before = grip();
    pointers.set(event.pointerId, now);
    const after = grip();
    gestures.drag(before.middle, after.middle, before.span && after.span ? after.span / before.span : 1);
  };
  const up = (event: PointerEvent) => {
    const at = pointers.get(event.pointerId);
    pointers.delete(event.pointerId);
    if (at && mayClick && event.type === "pointerup") {
      tappedAt = event.timeStamp;
      gestures.click(at);
    }
    mayClick = false;
  };

  canvas.style.touchAction = "none";
  canvas.addEventListener("pointerdown", down, { signal });
  canvas.addEventListener("mousedown", downAgain, { signal });
  canvas.addEventListener("pointermove", move, { signal });
  canvas.addEventListener("pointerup", up, { signal });
  canvas.addEventListener("pointercancel", up, { signal });
  canvas.addEventListener("contextmenu", (event) => event.preventDefault(), { signal });
}
