// Reading, hashing and replacing files. Files in a project folder are changed by `design/write` alone.

export { type RetryOptions, renameRetry, retryBusy, scratchRm } from "./files/busy.js";
export { addFile, digest, hashFile, knownHash, sha256 } from "./files/hash.js";
export { copyFile, openFile, readFile, readFileSync } from "./files/plain.js";
export {
  codeOf,
  exists,
  formerFolder,
  type HashedText,
  isFile,
  isMissing,
  isReachable,
  namesIn,
  nullIfMissing,
  readCopyOrNull,
  readHashed,
  readJsonOrNull,
  readObject,
  readOrNull,
  readTextOrNull,
  requireFolder,
  settingsText,
  statOrNull,
} from "./files/read.js";
export { replaceFile, replaceJson, replacePrivate, replaceWith, writePrivate } from "./files/replace.js";
export { newTmpFolder, tmpRoot, useOwnTmp } from "./files/tmp.js";
export { stampOf, stepAfter, unlessUnchanged } from "./files/unchanged.js";
