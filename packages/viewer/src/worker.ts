// The viewer's other thread: it reads the text, keeps the scene and paints the sharp pictures.
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import type { SheetPlace } from "./page.js";
import { type Look, paint, type View } from "./paint.js";
import { candidatesAt, readScene, type Scene } from "./scene.js";
import { serve } from "./thread.js";

let scene: Scene | undefined;
const canvas = new OffscreenCanvas(1, 1);
// On the processor even where there is a GPU, which is slower at a hundred thousand small
// paths and would stall the page.
const surface = canvas.getContext("2d", { alpha: false, willReadFrequently: true })!;

const jobs = {
  /** A text that cannot be read leaves the last scene in place. */
  async load(kind: TextKind, fileName: string, file: Blob, place?: SheetPlace) {
    scene = readScene(kind, fileName, await file.text(), place);
    // A damaged picture is left out.
    for (const picture of scene.layers.flatMap((layer) => layer.pictures))
      picture.decoded = await createImageBitmap(new Blob([picture.bytes])).catch(() => undefined);
    return scene.outline;
  },

  paint(view: View, look: Look) {
    if (canvas.width !== view.width || canvas.height !== view.height)
      Object.assign(canvas, { width: view.width, height: view.height });
    if (scene) paint(surface, scene, view, look);
    return canvas.transferToImageBitmap();
  },

  candidates: (x: number, y: number, hidden: readonly string[]) => (scene ? candidatesAt(scene, x, y, hidden) : []),
};

export type ViewerJobs = typeof jobs;

serve(jobs);
