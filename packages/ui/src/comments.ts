// Comments on the design, for the Review stage and the inspectors. They are only ever the folded state: nothing changes
// here before the hub's event has come.

import "./comments/comments.css";

export { CommentsSection } from "./comments/CommentsSection.js";
export { InspectorComments } from "./comments/InspectorComments.js";
