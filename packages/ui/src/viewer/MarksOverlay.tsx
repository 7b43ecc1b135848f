// A second canvas over the viewer's, for the UI's own marks. It looks at the camera in every frame, in the same frame
// in which the viewer moves its picture, so that no mark trails behind. Very many marks are drawn over several frames
// when the camera rests; until then their last picture is shown, and moves along.

import { Camera } from "@gavrovesk/viewer/camera";
import { useEffect, useRef, useState } from "react";
import { loadImage } from "../lib/files.js";
import { MARK_ORDER, type Mark } from "../lib/marks.js";
import { drawMarks, markSteps, type Overlay, shade } from "./draw-marks.js";
import { ImageCache } from "./ImageCache.js";
import type { ViewerHost } from "./ViewerHost.js";

/** More than a frame has time to draw. */
const MANY = 5000;
/** For them in each frame, in ms: it also has the board's picture to move. */
const SHARE = 10;

export function MarksOverlay({ host, marks, dim }: { host: ViewerHost; marks: readonly Mark[]; dim: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [arrivals, setArrivals] = useState(0);
  const [images] = useState(() => new ImageCache(loadImage, () => setArrivals((count) => count + 1)));
  useEffect(() => images.keep(marks.flatMap((mark) => (mark.kind === "image" ? mark.url : []))), [images, marks]);
  useEffect(() => () => images.dispose(), [images]);

  const last = useRef<Picture>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a picture that has arrived must be drawn
  useEffect(() => {
    const element = canvas.current!;
    const ordered = marks.toSorted((a, b) => MARK_ORDER[a.kind] - MARK_ORDER[b.kind]);
    const isMany = ordered.length > MANY;
    // Of other marks it still serves until these are drawn.
    if (!isMany || last.current?.host !== host) last.current = undefined;
    let [seen, drawn] = ["", ""];
    let next: { picture: Picture; steps: Iterator<void> } | undefined;
    let frame = requestAnimationFrame(function draw() {
      frame = requestAnimationFrame(draw);
      const key = `${host.viewKey()},${devicePixelRatio}`;
      const moves = key !== seen;
      seen = key;
      if (key === drawn || !host.viewer.outline) return;
      const camera = Object.assign(new Camera(), host.viewer.camera);
      if (!isMany) {
        drawn = key;
        return drawMarks(overlayOn(element, camera, images), ordered, dim);
      }
      if (moves && last.current) next = undefined;
      else {
        if (!next) {
          const picture = { host, key, camera, canvas: document.createElement("canvas") };
          next = { picture, steps: markSteps(overlayOn(picture.canvas, camera, images), ordered, dim) };
        }
        if (isDoneInTime(next.steps)) {
          last.current = next.picture;
          next = undefined;
        } else if (!moves) return;
      }
      const picture = last.current;
      drawn = picture?.key === key ? key : "";
      const context = cleared(element, camera);
      if (picture) show(picture, context, drawn ? null : camera, dim);
    });
    return () => cancelAnimationFrame(frame);
  }, [host, marks, dim, images, arrivals]);

  return <canvas ref={canvas} className="marks" />;
}

/** Of very many marks. */
interface Picture {
  host: ViewerHost;
  /** Of the view for which it was drawn. */
  key: string;
  camera: Camera;
  canvas: HTMLCanvasElement;
}

/** Empties the canvas, and has it drawn on in CSS pixels. */
function cleared(canvas: HTMLCanvasElement, { width, height }: Camera): CanvasRenderingContext2D {
  canvas.width = Math.round(width * devicePixelRatio);
  canvas.height = Math.round(height * devicePixelRatio);
  const context = canvas.getContext("2d")!;
  context.scale(devicePixelRatio, devicePixelRatio);
  return context;
}

function overlayOn(canvas: HTMLCanvasElement, camera: Camera, images: ImageCache): Overlay {
  const { width, height } = camera;
  return { context: cleared(canvas, camera), width, height, images, toScreen: (x, y) => camera.toScreen({ x, y }) };
}

function isDoneInTime(steps: Iterator<void>): boolean {
  const start = performance.now();
  while (performance.now() - start < SHARE) if (steps.next().done) return true;
  return false;
}

/** `moved` is the camera where it isn't as it was for the picture. */
function show(picture: Picture, context: CanvasRenderingContext2D, moved: Camera | null, dim: boolean): void {
  const { canvas, camera } = picture;
  if (!moved) {
    context.resetTransform();
    context.drawImage(canvas, 0, 0);
    return;
  }
  const { x, y } = moved.toScreen(camera.toBoard({ x: 0, y: 0 }));
  const scale = moved.zoom / camera.zoom;
  const place = [x, y, camera.width * scale, camera.height * scale] as const;
  if (dim) shade(context, moved.width, moved.height);
  context.clearRect(...place);
  context.drawImage(canvas, ...place);
}
