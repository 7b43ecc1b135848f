// A second canvas over the viewer's, for the UI's own marks. It looks at the camera in every frame, in the same frame in
// which the viewer moves its picture, so that no mark trails behind.

import { useEffect, useRef, useState } from "react";
import { loadImage } from "../lib/files.js";
import { MARK_ORDER, type Mark } from "../lib/marks.js";
import { drawMarks } from "./draw-marks.js";
import { ImageCache } from "./ImageCache.js";
import type { ViewerHost } from "./ViewerHost.js";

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
    let drawn = "";
    let frame = requestAnimationFrame(function draw() {
      frame = requestAnimationFrame(draw);
      const key = `${host.viewKey()},${devicePixelRatio}`;
      if (key === drawn || !host.viewer.outline) return;
      drawn = key;
      const { width, height } = host.viewer.camera;
      element.width = Math.round(width * devicePixelRatio);
      element.height = Math.round(height * devicePixelRatio);
      const context = element.getContext("2d")!;
      context.scale(devicePixelRatio, devicePixelRatio);
      drawMarks({ context, width, height, images, toScreen: (x, y) => host.toScreen(x, y) }, ordered, dim);
    });
    return () => cancelAnimationFrame(frame);
  }, [host, marks, dim, images, arrivals]);

  return <canvas ref={canvas} className="marks" />;
}
