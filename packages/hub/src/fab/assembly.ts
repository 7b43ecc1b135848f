// The two files of an assembly order, the bill of materials and the placement list, in a fab's own columns.

export { bomCsv, cplCsv } from "./assembly/csv.js";
export { leftOffFindings, numberRule, unbuyable } from "./assembly/findings.js";
export {
  type AssemblyInput,
  type AssemblyResult,
  assemblyFiles,
  type BomLine,
  boughtSha,
  type PlacementRow,
  padCentre,
  withoutNumber,
} from "./assembly/parts.js";
export { valueFindings } from "./assembly/values.js";
