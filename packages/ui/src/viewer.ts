// Pictures of the design, for every stage that shows one. The 3D views and their library load when first shown.

import { lazyView } from "./kit.js";

export { CameraChoices, ZoomButtons3D } from "./viewer/Corners3D.js";
export type { SceneControls } from "./viewer/three/orbit.js";
export { type Shown, useShownFile } from "./viewer/useShownFile.js";
export { ViewerCanvas } from "./viewer/ViewerCanvas.js";
export type { CameraPlace, LayerRow, PickPoint, ViewerHost } from "./viewer/ViewerHost.js";
export { type Status, ViewStatus } from "./viewer/ViewStatus.js";

export const Board3DLazy = lazyView(() => import("./viewer/Board3D.js"), "Board3D");
export const EmModel3DLazy = lazyView(() => import("./viewer/EmModel3D.js"), "EmModel3D");
