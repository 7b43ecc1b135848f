// What the design tells for the sections of `layout_get`. Each export is a question for the walk's thread, and answers
// null when the design lacks what it reads.

export { blocks } from "./blocks.js";
export { anchors, edges, part, placement, regions } from "./parts.js";
export { layers } from "./stackup.js";
