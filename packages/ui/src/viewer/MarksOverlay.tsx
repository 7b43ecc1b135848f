// A second canvas over the viewer's, for the UI's own marks. It looks at the camera in every frame, in the same frame
// in which the viewer moves its picture, so that no mark trails behind. The picture of very many marks moves along,
// too, and is drawn anew when the camera rests.

import type { XY } from "@gavrovesk/viewer/camera";
import { useEffect, useRef, useState } from "react";
import { loadImage } from "../lib/files.js";
import { MARK_ORDER, type Mark } from "../lib/marks.js";
import { drawMarks, shade } from "./draw-marks.js";
import { ImageCache } from "./ImageCache.js";
import type { ViewerHost } from "./ViewerHost.js";

/** More than a frame has time to draw. */
const MANY = 5000;

export function MarksOverlay({ host, marks, dim }: { host: ViewerHost; marks: readonly Mark[]; dim: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [arrivals, setArrivals] = useState(0);
  const [images] = useState(() => new ImageCache(loadImage, () => setArrivals((count) => count + 1)));
  useEffect(() => images.keep(marks.flatMap((mark) => (mark.kind === "image" ? mark.url : []))), [images, marks]);
  useEffect(() => () => images.dispose(), [images]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a picture that has arrived must be drawn
  useEffect(() => {
    const element = canvas.current!;
    const ordered = marks.toSorted((a, b) => MARK_ORDER[a.kind] - MARK_ORDER[b.kind]);
    const { camera } = host.viewer;
    let [seen, drawn] = ["", ""];
    let last: Picture | undefined;
    let frame = requestAnimationFrame(function draw() {
      frame = requestAnimationFrame(draw);
      const key = `${host.viewKey()},${devicePixelRatio}`;
      const moves = key !== seen;
      seen = key;
      if (key === drawn || !host.viewer.outline) return;
      const { width, height } = camera;
      element.width = Math.round(width * devicePixelRatio);
      element.height = Math.round(height * devicePixelRatio);
      const context = element.getContext("2d")!;
      context.scale(devicePixelRatio, devicePixelRatio);
      if (moves && last) {
        drawn = "";
        const { x, y } = camera.toScreen(last.corner);
        const place = [x, y, (last.width * camera.zoom) / last.zoom, (last.height * camera.zoom) / last.zoom] as const;
        if (dim) shade(context, width, height);
        context.clearRect(...place);
        context.drawImage(last.canvas, ...place);
        return;
      }
      drawn = key;
      drawMarks({ context, width, height, images, toScreen: (x, y) => host.toScreen(x, y) }, ordered, dim);
      if (ordered.length > MANY)
        last = { canvas: copyOf(element), corner: camera.toBoard({ x: 0, y: 0 }), zoom: camera.zoom, width, height };
    });
    return () => cancelAnimationFrame(frame);
  }, [host, marks, dim, images, arrivals]);

  return <canvas ref={canvas} className="marks" />;
}

interface Picture {
  canvas: HTMLCanvasElement;
  /** The design's point in its top left corner. */
  corner: XY;
  zoom: number;
  width: number;
  height: number;
}

function copyOf(canvas: HTMLCanvasElement): HTMLCanvasElement {
  const copy = document.createElement("canvas");
  Object.assign(copy, { width: canvas.width, height: canvas.height });
  copy.getContext("2d")!.drawImage(canvas, 0, 0);
  return copy;
}
