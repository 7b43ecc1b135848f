// One behaviour for every 2D picture of a board or sheet: the wheel, fitting and framing, picks, layers and lit nets.
// A view that the person never moved keeps fitting itself to new versions and sizes; one that they moved stays put.

import { areaOf, type Box, grow } from "@gavrovesk/protocol/box";
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import type { XY } from "@gavrovesk/viewer/camera";
import type { SheetPlace } from "@gavrovesk/viewer/page";
import type { BoardLayer } from "@gavrovesk/viewer/scene";
import { Viewer } from "@gavrovesk/viewer/viewer";

/** Where a click fell, and how far from it counts as a hit; all in mm. */
export interface PickPoint {
  x: number;
  y: number;
  tol: number;
}

export interface LayerRow extends BoardLayer {
  visible: boolean;
}

/** Where the person has moved the camera. */
export interface CameraPlace {
  center: XY;
  zoom: number;
}

export type SelectListener = (id: string | null, shift: boolean, point: PickPoint | null) => void;

const PICK_PIXELS = 4;
/** The pixels in one unit of a wheel event, by its `deltaMode`: pixels, lines, pages. */
const WHEEL_UNITS = [1, 16, 400];

const longerSide = (box: Box) => Math.max(box.x2 - box.x1, box.y2 - box.y1);

export class ViewerHost {
  readonly viewer: Viewer;
  private fitted = true;
  private home: Box | null = null;
  private shiftDown = false;
  private downAt: XY | null = null;
  private visible: (layer: string) => boolean = () => true;
  private readonly selectListeners: SelectListener[] = [];
  private readonly ending = new AbortController();

  constructor(
    private readonly canvas: HTMLCanvasElement,
    readonly kind: TextKind,
  ) {
    this.viewer = new Viewer(canvas, kind, {
      selectionColor: "rgba(224, 138, 76, 0.22)",
      choose: (candidates) => candidates.reduce((best, next) => (areaOf(next.box) < areaOf(best.box) ? next : best)),
      onSelect: (id) => this.selected(id),
      onMove: () => {
        this.fitted = false;
      },
      onResize: () => {
        if (this.fitted) this.fit();
      },
    });
    const options = { capture: true, passive: false, signal: this.ending.signal };
    canvas.parentElement?.addEventListener("wheel", (event) => this.wheel(event), options);
    canvas.addEventListener("pointerdown", (event) => this.pointerDown(event), options);
    if (location.hash.includes("debug")) debugList().push(this.viewer);
  }

  onSelect(listener: SelectListener): void {
    this.selectListeners.push(listener);
  }

  /** Answers once the file is read; fails for one whose brackets are broken. */
  async show(fileName: string, file: Blob, place?: SheetPlace): Promise<void> {
    if (!(await this.viewer.load(fileName, file, place))) return;
    this.setLayers(this.visible);
    if (this.fitted) this.fit();
  }

  fit(): void {
    this.fitted = true;
    const { outline, camera } = this.viewer;
    if (!outline) return;
    const { board, page } = outline;
    camera.show(this.home ?? (board ? grow(board, 0.06 * longerSide(board)) : page));
    this.viewer.redraw();
  }

  /** From now on `fit` shows this box; null for the whole drawing again. */
  fitTo(box: Box | null): void {
    this.home = box && grow(box, 0.08 * longerSide(box) + 1);
    this.fit();
  }

  /** Null while the view fits itself. */
  place(): CameraPlace | null {
    const { center, zoom } = this.viewer.camera;
    return this.fitted ? null : { center, zoom };
  }

  goTo(place: CameraPlace): void {
    this.fitted = false;
    Object.assign(this.viewer.camera, place);
    this.viewer.redraw();
  }

  zoomBy(factor: number): void {
    const { width, height } = this.viewer.camera;
    this.zoomAt(factor, { x: width / 2, y: height / 2 });
  }

  zoomAt(factor: number, point: XY): void {
    this.fitted = false;
    this.viewer.camera.zoomAt(factor, point);
    this.viewer.redraw();
  }

  /** @param margin in mm; without one, enough to show the box's surroundings */
  zoomTo({ x1, y1, x2, y2 }: Box, margin?: number): void {
    const [width, height] = [Math.max(2, x2 - x1), Math.max(2, y2 - y1)];
    const [x, y] = [(x1 + x2) / 2, (y1 + y2) / 2];
    const box = { x1: x - width / 2, y1: y - height / 2, x2: x + width / 2, y2: y + height / 2 };
    this.fitted = false;
    this.viewer.camera.show(grow(box, margin ?? Math.max(width, height) * 0.35 + 6));
    this.viewer.redraw();
  }

  /** As much of the board or sheet as is in sight. */
  view(): Box {
    const { camera } = this.viewer;
    const { x: x1, y: y1 } = camera.toBoard({ x: 0, y: 0 });
    const { x: x2, y: y2 } = camera.toBoard({ x: camera.width, y: camera.height });
    return { x1, y1, x2, y2 };
  }

  layers(): LayerRow[] {
    return (this.viewer.outline?.layers ?? []).map((layer) => ({ ...layer, visible: this.visible(layer.name) }));
  }

  /** Holds for later loads too, so that no hidden layer flashes up with a new version. */
  setLayers(visible: (layer: string) => boolean): void {
    this.visible = visible;
    this.viewer.setLook({ hidden: this.layers().flatMap((layer) => (layer.visible ? [] : layer.name)) });
  }

  setZones(shown: boolean): void {
    if (this.kind === "pcb") this.viewer.setLook({ zones: shown });
  }

  /** The drawing sheet round a board. */
  setSheet(shown: boolean): void {
    if (this.kind === "pcb") this.viewer.setLook({ sheet: shown });
  }

  /** The copper layer that lies on the others: without a name the front's, as usual. */
  setTop(layer = "F.Cu"): void {
    if (this.kind === "pcb") this.viewer.setLook({ top: layer });
  }

  highlightNets(names: readonly string[]): void {
    if (this.kind === "pcb") this.viewer.setLook({ nets: names });
  }

  /** In CSS pixels on the canvas. */
  toScreen(x: number, y: number): XY {
    return this.viewer.camera.toScreen({ x, y });
  }

  /** Changes whenever the picture moves. */
  viewKey(): string {
    const { center, zoom, width, height } = this.viewer.camera;
    return [center.x, center.y, zoom, width, height].join(",");
  }

  dispose(): void {
    this.ending.abort();
    this.viewer.dispose();
  }

  private onCanvas({ clientX, clientY }: MouseEvent): XY {
    const { left, top } = this.canvas.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  private pointerDown(event: PointerEvent): void {
    this.shiftDown = event.shiftKey;
    this.downAt = this.onCanvas(event);
  }

  private selected(id: string | null): void {
    const { camera } = this.viewer;
    const point = this.downAt && { ...camera.toBoard(this.downAt), tol: PICK_PIXELS / camera.zoom };
    for (const listener of this.selectListeners) listener(id, this.shiftDown, point);
  }

  private wheel(event: WheelEvent): void {
    if (!this.viewer.outline) return;
    event.preventDefault();
    event.stopPropagation();
    const unit = WHEEL_UNITS[event.deltaMode] ?? 1;
    const amount = event.deltaY * unit;
    if (event.shiftKey) {
      this.fitted = false;
      this.viewer.camera.move((amount || event.deltaX * unit) / this.viewer.camera.zoom, 0);
      this.viewer.redraw();
      return;
    }
    // Browsers tell a pinch on a touchpad as the wheel with Ctrl, in small and mostly broken amounts.
    const notch = Math.abs(amount) >= 50 && Number.isInteger(amount);
    this.zoomAt(Math.exp(-amount * (event.ctrlKey && !notch ? 0.01 : 0.0022)), this.onCanvas(event));
  }
}

/** For the browser's console. */
function debugList(): Viewer[] {
  const page = globalThis as { __veskViewers?: Viewer[] };
  return (page.__veskViewers ??= []);
}
