// What each passive part is for, which capacitor decouples which supply pin, and which parts can anchor a floorplan.

export { type AnchorCandidate, anchorCandidates } from "./roles/anchors.js";
export { assignDecoupling, type DecouplingAssignment } from "./roles/decoupling.js";
export { type SchematicPlace, schematicPlaces } from "./roles/drawn.js";
export { farads } from "./roles/parts.js";
export { entriesOf, guardsOf, measuringLines, type PassiveRole, passiveRoles, shuntsAt } from "./roles/passives.js";
export {
  type NetPin,
  type NetTopology,
  netsOf,
  type Pin,
  type PinGap,
  type PinRef,
  topology,
} from "./roles/topology.js";
