// The Brief's file, its items and the shapes of its operations. The records are in the protocol's folder `brief`.

export { BRIEF_JSON, BRIEF_MD, checkIds, emptyBrief, parseBrief, serializeBrief } from "./model/file.js";
export {
  changeOf,
  contentOf,
  diffBriefs,
  isNumbered,
  listOf,
  markOutside,
  type NumberedKind,
  PREFIX,
  put,
  sameContent,
  sortNumbered,
  todayOf,
} from "./model/items.js";
export { OP_SCHEMAS, opsSchema, parseOps } from "./model/opshapes.js";
