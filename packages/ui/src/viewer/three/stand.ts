// What the 3D views share: a renderer that fills an element and draws only when asked to, and how it is taken down.

import {
  Material,
  type Mesh,
  type Object3D,
  type PerspectiveCamera,
  SRGBColorSpace,
  Texture,
  WebGLRenderer,
} from "three";

export const FIELD_OF_VIEW = 32;

export const NO_WEBGL = "This browser can’t show 3D: it has no WebGL.";

/** The canvas becomes the container's first child. Null in a browser without WebGL. */
export function createRenderer(container: HTMLElement, label: string): WebGLRenderer | null {
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("webgl2", { antialias: true, alpha: false });
  if (!context) return null;
  const renderer = new WebGLRenderer({ canvas, context, logarithmicDepthBuffer: true });
  renderer.outputColorSpace = SRGBColorSpace;
  Object.assign(canvas, { role: "img", ariaLabel: label });
  container.prepend(canvas);
  return renderer;
}

export function fillContainer(renderer: WebGLRenderer, container: HTMLElement, camera: PerspectiveCamera): void {
  const [width, height] = [Math.max(1, container.clientWidth), Math.max(1, container.clientHeight)];
  renderer.setPixelRatio(devicePixelRatio);
  renderer.setSize(width, height, false);
  camera.aspect = width / height;
  camera.updateProjectionMatrix();
}

/** From how far a ball of radius 1 just fits into the picture. */
export function fittingDistance({ fov, aspect }: PerspectiveCamera): number {
  const half = (fov * Math.PI) / 360;
  return 1 / Math.sin(Math.min(half, Math.atan(Math.tan(half) * aspect)));
}

/** Takes objects out of their scene and frees their geometries, materials and textures. */
export function discard(root: Object3D): void {
  root.removeFromParent();
  root.traverse((object) => {
    const { geometry, material } = object as Partial<Mesh>;
    geometry?.dispose();
    for (const used of [material].flat()) {
      if (!(used instanceof Material)) continue;
      for (const value of Object.values(used)) if (value instanceof Texture) value.dispose();
      used.dispose();
    }
  });
}

/** A browser has only a few WebGL contexts, and does not take one back until it is told to. */
export function endRenderer(renderer: WebGLRenderer): void {
  renderer.dispose();
  renderer.forceContextLoss();
  renderer.domElement.remove();
}
