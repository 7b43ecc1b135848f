// The controls over a board in 3D. They know the camera only by its controls, so they bring no 3D library along.

import type { RefObject } from "react";
import { IconButton, Segmented, Select, ZoomButtons } from "../kit.js";
import { VIEW_DIRECTIONS } from "../lib/view-state.js";
import type { SceneControls, ViewName } from "./three/orbit.js";

type Controls = RefObject<SceneControls | null>;

const VIEWS = [
  { value: "", label: "View", disabled: true },
  ...VIEW_DIRECTIONS.map(({ id, label }) => ({ value: id, label })),
];

const CAMERAS = [
  { value: "persp", label: "Persp", title: "Perspective" },
  { value: "ortho", label: "Ortho", title: "Orthographic" },
];

/** For the top left corner, beside the switch between 2D and 3D. */
export function CameraChoices(props: { controls: Controls; ortho: boolean; onOrtho(on: boolean): void }) {
  const { controls, ortho, onOrtho } = props;
  return (
    <>
      <Select
        quiet
        label="View"
        value=""
        options={VIEWS}
        onChange={(name) => controls.current?.view(name as ViewName)}
      />
      <Segmented
        label="Camera"
        options={CAMERAS}
        value={ortho ? "ortho" : "persp"}
        onChange={(camera) => onOrtho(camera === "ortho")}
      />
    </>
  );
}

export function ZoomButtons3D({ controls }: { controls: Controls }) {
  return (
    <ZoomButtons onZoom={(factor) => controls.current?.zoomBy(factor)} onFit={() => controls.current?.fit()}>
      <IconButton c="rotate" data-repeats onClick={() => controls.current?.rotate(90)} />
      <IconButton c="snap" onClick={() => controls.current?.snap()} />
    </ZoomButtons>
  );
}
