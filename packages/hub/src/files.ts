// Reading, hashing and replacing files. Files in a project folder are changed by `design/write` alone.

export { type RetryOptions, renameRetry, retryBusy, scratchRm } from "./files/busy.js";
export { digest, hashFile, sha256 } from "./files/hash.js";
export {
  codeOf,
  exists,
  type HashedText,
  isMissing,
  nullIfMissing,
  readHashed,
  readJsonOrNull,
  readObject,
  readOrNull,
  readTextOrNull,
  statOrNull,
} from "./files/read.js";
export { replaceFile, replaceJson, replacePrivate, replaceWith, writePrivate } from "./files/replace.js";
