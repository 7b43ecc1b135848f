// The write gate: what an agent's own file edits and shell commands would write, and what its chat's mode allows. The
// design tools do not pass it; their own pipelines check them.
export { carriesContent, commandText, namedPaths, toolWrites } from "./gate/calls.js";
export type { ShellOptions } from "./gate/command.js";
export {
  type HistoryPlace,
  historyHit,
  type Naming,
  namedFiles,
  planHit,
  privateHistory,
  reviewHit,
  searchHit,
  veskDocumentHit,
} from "./gate/decisions.js";
export {
  braces,
  hostPath,
  isDesignFile,
  isVeskDocument,
  namesDesignFile,
  takesVeskDocuments,
  VESK_DOCUMENTS,
  type Within,
  withinHost,
} from "./gate/paths.js";
export { projectFiles, remembered } from "./gate/reader.js";
export { shellWrites, shellWritesIn } from "./gate/shell.js";
export { cmdAsPowerShell, type Dialect, dialectsFor, words } from "./gate/words.js";
export type { ShellWrites } from "./gate/writes.js";
