// The stages in the rail's order.

import { ICONS } from "../kit.js";

/**
 * The key order here becomes the order of STAGE_LIST, and the keys make up StageId. A new key
 * needs an entry of the same name in ICONS, because stageLabel reads its label there.
 */
const HINTS = {
  brief: "Requirements, diagrams, parts",
  parts: "Choose and source parts",
  nets: "Nets, pins and connection plan",
  schematic: "Sheets, symbols and wires",
  simulate: "Circuit, RF, thermal",
  layout: "Board, layers and 3D",
  review: "Checks and changes",
  fab: "Panels and order files",
  enclosure: "Case and panels",
};

/** Also the key of the stage's icon. */
export type StageId = keyof typeof HINTS;

export const stageLabel = (id: StageId): string => ICONS[id].label;

/**
 * Object.hasOwn keeps inherited names such as "toString" from passing as stages.
 */
export const isStageId = (text: string | null): text is StageId => text !== null && Object.hasOwn(HINTS, text);

export const STAGE_LIST = (Object.keys(HINTS) as StageId[]).map((id) => ({
  id,
  label: stageLabel(id),
  hint: HINTS[id],
  ready: id !== "enclosure",
}));
