// A KiCad board or sheet on a canvas. The page's thread only keeps the camera and moves the last picture to where the
// camera is now; a worker reads the text and paints the next sharp picture. Nothing here ever moves the camera by
// itself.

import type { Box } from "@gavrovesk/protocol/box";
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { Camera, type XY } from "./camera.js";
import { watchGestures } from "./gestures.js";
import type { SheetPlace } from "./page.js";
import { type Look, type View, windowOf } from "./paint.js";
import type { Candidate, Outline } from "./scene.js";
import { Thread } from "./thread.js";
import type { ViewerJobs } from "./worker.js";

export interface ViewerOptions {
  selectionColor: string;
  /** Which of several things under a click is meant. */
  choose(candidates: Candidate[]): Candidate;
  /** After a click: the uuid of what it hit. */
  onSelect(id: string | null): void;
  /** The person has panned or pinched. */
  onMove(): void;
  /** The camera has a new viewport. */
  onResize(): void;
}

interface Picture {
  bitmap: ImageBitmap;
  view: View;
  /** Of the text and the look that it shows. */
  edition: number;
}

export class Viewer {
  readonly camera = new Camera();
  /** Of the text that was loaded last. */
  outline: Outline | undefined;
  private currentLook: Look = { hidden: [], zones: true, sheet: true, top: "F.Cu", nets: [] };
  private readonly thread = new Thread<ViewerJobs>(
    () => new Worker(new URL("./worker.js", import.meta.url), { type: "module" }),
  );
  private readonly ending = new AbortController();
  private readonly sizes = new ResizeObserver(() => this.resize());
  private edition = 0;
  private picture: Picture | undefined;
  /** An earlier picture of a wider view, which fills the edges while the camera moves. */
  private backdrop: Picture | undefined;
  private selected: Box | undefined;
  private painting = false;
  private tellPainted = () => {};
  /** Done when the first picture has been made, or has failed. For a big board that is well after its load. */
  readonly painted = new Promise<void>((resolve) => (this.tellPainted = resolve));
  private loading: Promise<unknown> = Promise.resolve();
  private lastLoad = 0;
  private frame = 0;

  constructor(
    readonly canvas: HTMLCanvasElement,
    private readonly kind: TextKind,
    private readonly options: ViewerOptions,
  ) {
    const drag = (from: XY, to: XY, factor: number) => {
      this.camera.move((from.x - to.x) / this.camera.zoom, (from.y - to.y) / this.camera.zoom);
      if (factor !== 1) this.camera.zoomAt(factor, to);
      options.onMove();
      this.redraw();
    };
    watchGestures(canvas, { drag, click: (at) => void this.pick(at) }, this.ending.signal);
    this.measure();
    this.sizes.observe(canvas);
    this.watchPixelRatio();
  }

  /**
   * Reads a file: a Blob, whose bytes never pass through the page's thread. The old picture stays until the new one
   * is painted. Answers false for a text that was passed over because a newer one came while it waited.
   */
  load(fileName: string, file: Blob, place?: SheetPlace): Promise<boolean> {
    const number = ++this.lastLoad;
    const loaded = this.loading.then(async () => {
      if (number !== this.lastLoad) return false;
      this.thread.revive();
      this.outline = await this.thread.ask("load", this.kind, fileName, file, place);
      this.selected = undefined;
      this.edition++;
      this.redraw();
      return true;
    });
    // The caller hears of the failure; the next load only waits.
    this.loading = loaded.catch(() => {});
    return loaded;
  }

  get look(): Look {
    return this.currentLook;
  }

  setLook(change: Partial<Look>): void {
    const look = { ...this.currentLook, ...change };
    if (JSON.stringify(look) === JSON.stringify(this.currentLook)) return;
    this.currentLook = look;
    this.edition++;
    this.redraw();
  }

  /** Whether the canvas shows the sharp picture of what is loaded, chosen and looked at now. */
  get sharp(): boolean {
    return this.frame === 0 && this.isCurrent();
  }

  /** To be called after the camera was moved. */
  redraw(): void {
    if (this.ending.signal.aborted) return;
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      this.draw();
    });
    // After the caller's turn, in which it may move the camera or change the look once more.
    setTimeout(() => void this.sharpen());
  }

  dispose(): void {
    this.ending.abort();
    this.sizes.disconnect();
    cancelAnimationFrame(this.frame);
    this.thread.end();
    this.picture?.bitmap.close();
    this.backdrop?.bitmap.close();
  }

  private view(): View {
    const { center, zoom, width, height } = this.camera;
    const pixels = (length: number) => Math.round(length * devicePixelRatio);
    return { ...center, scale: zoom * devicePixelRatio, width: pixels(width), height: pixels(height) };
  }

  private isCurrent(): boolean {
    return this.picture?.edition === this.edition && JSON.stringify(this.picture.view) === JSON.stringify(this.view());
  }

  private async sharpen(): Promise<void> {
    const [view, edition] = [this.view(), this.edition];
    if (this.painting || !this.outline || view.width === 0 || view.height === 0 || this.isCurrent()) return;
    this.painting = true;
    try {
      this.keep({ bitmap: await this.thread.ask("paint", view, this.look), view, edition });
    } finally {
      this.painting = false;
      this.tellPainted();
    }
    this.redraw();
  }

  private keep(picture: Picture): void {
    const earlier = [this.backdrop, this.picture].filter((old) => old !== undefined);
    const useful = earlier.filter((old) => old.edition === picture.edition && old.view.scale <= picture.view.scale);
    [this.backdrop] = useful.sort((a, b) => a.view.scale - b.view.scale);
    for (const old of earlier) if (old !== this.backdrop) old.bitmap.close();
    this.picture = picture;
  }

  private draw(): void {
    const { canvas, picture, outline } = this;
    const view = this.view();
    if (!picture || !outline) return;
    if (canvas.width !== view.width || canvas.height !== view.height)
      Object.assign(canvas, { width: view.width, height: view.height });
    const surface = canvas.getContext("2d")!;
    const { x1: left, y1: top } = windowOf(view);
    const onCanvas = ({ x1, y1, x2, y2 }: Box) =>
      [(x1 - left) * view.scale, (y1 - top) * view.scale, (x2 - x1) * view.scale, (y2 - y1) * view.scale] as const;
    if (this.isCurrent()) surface.drawImage(picture.bitmap, 0, 0);
    else {
      surface.fillStyle = outline.background;
      surface.fillRect(0, 0, view.width, view.height);
      for (const old of [this.backdrop, picture])
        if (old) surface.drawImage(old.bitmap, ...onCanvas(windowOf(old.view)));
    }
    surface.fillStyle = this.options.selectionColor;
    if (this.selected) surface.fillRect(...onCanvas(this.selected));
  }

  private async pick(at: XY): Promise<void> {
    if (!this.outline) return;
    const { x, y } = this.camera.toBoard(at);
    const candidates = await this.thread.ask("candidates", x, y, this.look.hidden);
    const chosen = candidates.length > 1 ? this.options.choose(candidates) : candidates.at(0);
    this.selected = chosen?.box;
    this.redraw();
    this.options.onSelect(chosen?.id || null);
  }

  private measure(): void {
    const { width, height } = this.canvas.getBoundingClientRect();
    Object.assign(this.camera, { width, height });
  }

  private resize(): void {
    this.measure();
    this.options.onResize();
    // At once, or the browser shows the old pixels stretched for a frame.
    this.draw();
    this.redraw();
  }

  /** The window may be moved to another screen without changing its size. */
  private watchPixelRatio(): void {
    const changed = () => {
      this.watchPixelRatio();
      this.resize();
    };
    matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener("change", changed, {
      once: true,
      signal: this.ending.signal,
    });
  }
}
