// The layout plan: how a project's board is to be laid out. It is kept as .gavrovesk/layout.json, whose reader is in
// the folder `model`; this file is loaded with the hub.

import type { LayoutRecord } from "@gavrovesk/protocol/layout/document";
import { RULES_CHECKED } from "./rules.js";

export * from "@gavrovesk/protocol/layout/document";

export const LAYOUT_JSON = ".gavrovesk/layout.json";
export const LAYOUT_MD = ".gavrovesk/layout.md";

export const emptyLayout = (): LayoutRecord => ({
  format: 1,
  rev: 0,
  next: { LD: 1, RS: 1 },
  board: null,
  settings: { fab: "jlcpcb", deltaT: 20, rules: RULES_CHECKED },
  classes: [],
  groups: [],
  layers: null,
  outline: null,
  edges: [],
  regions: [],
  anchors: [],
  passives: [],
  steps: [],
  decisions: [],
});
