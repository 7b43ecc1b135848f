// What an electromagnetic check models, in 3D and in the theme's colours.

import type { EmModelView } from "@gavrovesk/protocol/emmodel";
import { useEffect, useRef, useState } from "react";
import { Color, DirectionalLight, HemisphereLight, PerspectiveCamera, Scene, Sphere, Vector3 } from "three";
import { OrbitControls } from "three/addons/controls/OrbitControls.js";
import { CanvasCorner, IconButton } from "../kit.js";
import { buildEmScene, type EmColors } from "./three/em-scene.js";
import {
  createRenderer,
  discard,
  endRenderer,
  FIELD_OF_VIEW,
  fillContainer,
  fittingDistance,
  NO_WEBGL,
} from "./three/stand.js";
import { ViewStatus } from "./ViewStatus.js";

export function EmModel3D({ model }: { model: EmModelView }) {
  const container = useRef<HTMLDivElement>(null);
  // Undefined until the effect has run, null where no renderer could be made; only null brings up
  // the message.
  const [stand, setStand] = useState<ReturnType<typeof createStand>>();
  useEffect(() => {
    const made = createStand(container.current!);
    setStand(made);
    return () => made?.dispose();
  }, []);
  // A new model is shown and then framed, in that order, since `fit` measures what `show` built. A
  // theme change only rebuilds in the new colours, so the person's camera stays where it is.
  useEffect(() => {
    if (!stand) return;
    stand.show(model);
    stand.fit();
    return onThemeChange(() => stand.show(model));
  }, [stand, model]);

  return (
    <div ref={container} className="viewer solid">
      <ViewStatus status={stand === null ? { text: NO_WEBGL } : null} />
      <CanvasCorner at="br">
        <IconButton c="fit" onClick={() => stand?.fit()} />
      </CanvasCorner>
    </div>
  );
}

/**
 * No animation loop runs: a frame is drawn only when the controls report a change, the container's
 * size changes, or `show` or `fit` ends in `resize`.
 */
function createStand(container: HTMLElement) {
  const renderer = createRenderer(container, "EM model in 3D");
  if (!renderer) return null;
  const light = new DirectionalLight("white", 1.4);
  // The light's target is in the scene too, because three.js updates its world matrix there once
  // `fit` moves it.
  const scene = new Scene().add(light, light.target, new HemisphereLight("white", "#404040", 1.6));
  const camera = new PerspectiveCamera(FIELD_OF_VIEW, 1, 0.01, 10_000);
  const render = () => renderer.render(scene, camera);
  const controls = Object.assign(new OrbitControls(camera, renderer.domElement), { zoomToCursor: true });
  controls.addEventListener("change", render);
  const resize = () => {
    fillContainer(renderer, container, camera);
    render();
  };
  const sizes = new ResizeObserver(resize);
  sizes.observe(container);
  let built: ReturnType<typeof buildEmScene> | undefined;
  return {
    show(model: EmModelView) {
      const colors = themeColors(container);
      if (built) discard(built.group);
      built = buildEmScene(model, colors);
      scene.add(built.group).background = colors.background;
      resize();
    },
    fit() {
      // Before the first `show` this is an empty sphere with radius -1 at the origin, which the
      // next line raises to 1.
      const { center, radius } = built?.frame.getBoundingSphere(new Sphere()) ?? new Sphere();
      const n = Math.max(1, radius);
      camera.position.copy(new Vector3(0.35, 0.9, 0.75).setLength(n * fittingDistance(camera) * 1.05).add(center));
      // The clipping range grows with the model: a radius of 20 gives 0.1 to 8000, and anything
      // under 1 counts as 1, giving 0.005 to 400.
      Object.assign(camera, { near: n / 200, far: 400 * n });
      light.position.set(n, 3 * n, 2 * n).add(center);
      for (const aimed of [controls.target, light.target.position]) aimed.copy(center);
      // Turns the camera to the new target after it was placed by hand.
      controls.update();
      resize();
    },
    dispose() {
      sizes.disconnect();
      controls.dispose();
      if (built) discard(built.group);
      endRenderer(renderer);
    },
  };
}

/** Read through an element's own colour: a token may be a `light-dark()`, which only the browser can resolve. */
function themeColors(container: HTMLElement): EmColors {
  const probe = container.appendChild(document.createElement("span"));
  const read = (token: string, fallback: string) => {
    probe.style.color = `var(${token}, ${fallback})`;
    const { color } = getComputedStyle(probe);
    // A computed colour in another form, such as `rgba(…)` with transparency or `oklch(…)`, gives
    // way to the fallback.
    return new Color(color.startsWith("rgb(") ? color : fallback);
  };
  const colors = {
    background: read("--canvas", "#000"),
    ply: read("--info", "#6ca4f8"),
    signal: read("--accent", "#e08a4c"),
    ground: read("--ok", "#3fb37f"),
    other: read("--text-3", "#6f6f78"),
    port: read("--warn", "#e0a63a"),
  };
  probe.remove();
  return colors;
}

/**
 * Listens to both the system's scheme and the root element's own attributes, as either can change
 * the tokens. The caller must run the returned function to stop both.
 */
function onThemeChange(changed: () => void): () => void {
  const scheme = matchMedia("(prefers-color-scheme: dark)");
  const root = new MutationObserver(changed);
  scheme.addEventListener("change", changed);
  root.observe(document.documentElement, { attributeFilter: ["data-theme", "class"] });
  return () => {
    scheme.removeEventListener("change", changed);
    root.disconnect();
  };
}
