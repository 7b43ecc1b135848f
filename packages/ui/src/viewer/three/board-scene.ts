// The board as KiCad exports it, lit and shadowed. It is drawn only when the camera, the size or the model changes.

import {
  ACESFilmicToneMapping,
  Box3,
  Color,
  DirectionalLight,
  HemisphereLight,
  type Object3D,
  PCFShadowMap,
  PMREMGenerator,
  Scene,
  Sphere,
  Vector3,
} from "three";
import { RoomEnvironment } from "three/addons/environments/RoomEnvironment.js";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { cutAtEdge } from "./edge.js";
import { glbJson, tuneMaterials } from "./materials.js";
import { merged } from "./merge.js";
import { Orbit, type SceneControls } from "./orbit.js";
import { createRenderer, discard, endRenderer, fillContainer } from "./stand.js";

export interface BoardScene {
  controls: SceneControls;
  /**
   * Replaces the model, unless it is called off or a later load has begun meanwhile. Bytes that cannot be read fail and
   * change nothing.
   */
  load(bytes: ArrayBuffer, signal: AbortSignal): Promise<void>;
  dispose(): void;
}

/** Null in a browser without WebGL. */
export function createBoardScene(container: HTMLElement): BoardScene | null {
  const renderer = createRenderer(container, "Board in 3D");
  if (!renderer) return null;
  Object.assign(renderer, {
    toneMapping: ACESFilmicToneMapping,
    toneMappingExposure: 1.05,
    localClippingEnabled: true,
  });
  // The light stands still, so the shadows are made once for each model.
  Object.assign(renderer.shadowMap, { enabled: true, type: PCFShadowMap, autoUpdate: false });

  const generator = new PMREMGenerator(renderer);
  const room = new RoomEnvironment();
  const surroundings = generator.fromScene(room, 0.04);
  room.dispose();
  const scene = new Scene();
  Object.assign(scene, {
    background: new Color("#17181a"),
    environment: surroundings.texture,
    environmentIntensity: 0.55,
  });
  const key = new DirectionalLight("white", 2.2);
  key.castShadow = true;
  key.shadow.mapSize.set(2048, 2048);
  Object.assign(key.shadow, { bias: -0.0002, normalBias: 0.02 });
  scene.add(key, key.target, new HemisphereLight("white", "#303030", 0.6));

  let frame = 0;
  const draw = () => {
    cancelAnimationFrame(frame);
    frame = 0;
    renderer.render(scene, orbit.camera);
  };
  const orbit = new Orbit(renderer.domElement, () => {
    frame ||= requestAnimationFrame(draw);
  });
  const sizes = new ResizeObserver(() => {
    fillContainer(renderer, container, orbit.perspective);
    orbit.resized();
    // At once: a canvas is blank after a change of its size.
    draw();
  });
  sizes.observe(container);

  let model: Object3D | undefined;
  let loads = 0;
  return {
    controls: orbit,
    async load(bytes, signal) {
      const json = glbJson(bytes);
      const number = ++loads;
      const { scene: parsed, parser } = await new GLTFLoader().parseAsync(bytes, "");
      if (number !== loads || signal.aborted) return;
      tuneMaterials(json, parsed, (material) => parser.associations.get(material)?.materials);
      cutAtEdge(parsed, (mesh) => json.meshes?.[parser.associations.get(mesh)?.meshes ?? -1]?.name);
      const first = !model;
      if (model) discard(model);
      scene.add((model = merged(parsed)));
      const bounds = new Box3().setFromObject(model).getBoundingSphere(new Sphere());
      aim(key, bounds);
      renderer.shadowMap.needsUpdate = true;
      orbit.surround(bounds);
      fillContainer(renderer, container, orbit.perspective);
      if (first) orbit.fit();
      else orbit.refresh();
    },
    dispose() {
      loads++;
      sizes.disconnect();
      cancelAnimationFrame(frame);
      if (model) discard(model);
      for (const held of [orbit, key, surroundings, generator]) held.dispose();
      endRenderer(renderer);
    },
  };
}

function aim(light: DirectionalLight, { center, radius: r }: Sphere): void {
  light.position.copy(new Vector3(0.6, 2.2, 1).multiplyScalar(r).add(center));
  light.target.position.copy(center);
  const reach = 1.3 * r;
  Object.assign(light.shadow.camera, {
    left: -reach,
    right: reach,
    top: reach,
    bottom: -reach,
    near: 0.1 * r,
    far: 6 * r,
  });
  light.shadow.camera.updateProjectionMatrix();
}
