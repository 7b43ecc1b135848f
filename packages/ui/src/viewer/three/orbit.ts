// The camera of the board's 3D view: it orbits a target, with or without perspective. The board lies in the x–z plane.

import { OrthographicCamera, PerspectiveCamera, type Sphere, Vector3 } from "three";
import { OrbitControls } from "three/addons/controls/OrbitControls.js";
import type { VIEW_DIRECTIONS } from "../../lib/view-state.js";
import { FIELD_OF_VIEW, fittingDistance } from "./stand.js";

export type ViewName = (typeof VIEW_DIRECTIONS)[number]["id"];

/** Straight above or below, the camera would not know which way is up: on both sides it is the board's upper edge. */
const OFF_POLE = 0.0001;

/** From the target to the camera. */
const VIEW_VECTORS: Record<ViewName, [number, number, number]> = {
  top: [0, 1, OFF_POLE],
  bottom: [0, -1, -OFF_POLE],
  front: [0, 0, 1],
  back: [0, 0, -1],
  left: [-1, 0, 0],
  right: [1, 0, 0],
  iso: [0.25, 1.1, 1],
};

export type SceneControls = Pick<Orbit, "view" | "snap" | "rotate" | "setOrtho" | "zoomBy" | "fit">;

export class Orbit {
  readonly perspective = new PerspectiveCamera(FIELD_OF_VIEW, 1, 0.001, 100);
  private readonly flat = new OrthographicCamera(-1, 1, 1, -1, 0.001, 100);
  camera: PerspectiveCamera | OrthographicCamera = this.perspective;
  private readonly controls: OrbitControls;
  private center = new Vector3();
  private radius = 1;
  /** The view that the camera was given, until it is moved from there. */
  private fitted: ViewName | null = null;

  constructor(
    canvas: HTMLCanvasElement | null,
    private readonly render: () => void,
  ) {
    this.controls = new OrbitControls(this.camera, canvas);
    this.controls.zoomToCursor = true;
    this.controls.addEventListener("change", render);
    this.controls.addEventListener("start", () => (this.fitted = null));
  }

  /** Takes the measure of a model, and leaves the camera where it is. */
  surround({ center, radius }: Sphere): void {
    Object.assign(this, { center, radius });
    for (const camera of [this.perspective, this.flat]) Object.assign(camera, { near: radius / 100, far: 40 * radius });
    Object.assign(this.controls, { minDistance: 0.05 * radius, maxDistance: 12 * radius });
  }

  view(name: ViewName): void {
    this.place(new Vector3(...VIEW_VECTORS[name]), this.radius * fittingDistance(this.perspective));
    this.fitted = name;
  }

  /** After the canvas has changed its size: a board that was in view as a whole stays so. */
  resized(): void {
    if (this.fitted) this.view(this.fitted);
    else this.refresh();
  }

  fit(): void {
    this.view("iso");
  }

  /** Onto the nearest axis. */
  snap(): void {
    const offset = this.offset();
    const lengths = offset.toArray().map(Math.abs);
    const axis = lengths.indexOf(Math.max(...lengths));
    const sign = offset.getComponent(axis) < 0 ? -1 : 1;
    this.place(new Vector3(0, 0, axis === 1 ? sign * OFF_POLE : 0).setComponent(axis, sign), offset.length());
  }

  rotate(degrees: number): void {
    const offset = this.offset().applyAxisAngle(new Vector3(0, 1, 0), (degrees * Math.PI) / 180);
    this.place(offset, offset.length());
  }

  setOrtho(on: boolean): void {
    const next = on ? this.flat : this.perspective;
    if (next === this.camera) return;
    next.position.copy(this.camera.position);
    next.quaternion.copy(this.camera.quaternion);
    this.camera = this.controls.object = next;
    this.settle();
  }

  zoomBy(factor: number): void {
    this.fitted = null;
    if (this.camera === this.flat) this.flat.zoom *= factor;
    else this.camera.position.copy(this.offset().divideScalar(factor).add(this.controls.target));
    this.controls.update();
    this.refresh();
  }

  /** Gives the flat camera the size that things have in perspective at the target, and draws. */
  refresh(): void {
    const { aspect } = this.perspective;
    const half = this.offset().length() * Math.tan((FIELD_OF_VIEW * Math.PI) / 360);
    Object.assign(this.flat, { left: -half * aspect, right: half * aspect, top: half, bottom: -half });
    this.camera.updateProjectionMatrix();
    this.render();
  }

  dispose(): void {
    this.controls.dispose();
  }

  private offset(): Vector3 {
    return this.camera.position.clone().sub(this.controls.target);
  }

  private place(direction: Vector3, distance: number): void {
    this.fitted = null;
    this.controls.target.copy(this.center);
    this.camera.position.copy(direction.setLength(distance).add(this.center));
    this.settle();
  }

  private settle(): void {
    this.flat.zoom = 1;
    this.controls.update();
    this.refresh();
  }
}
