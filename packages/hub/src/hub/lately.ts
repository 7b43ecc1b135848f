// What was found lately in recorded versions and their texts. An Undo asks the same of the same versions for each way
// that may be open to it, and all of it once more whenever the person has answered a question about it.

import { promisify } from "node:util";
import { deserialize, serialize } from "node:v8";
import { deflateRaw, inflateRaw } from "node:zlib";
import { sha256 } from "../files.js";

/** The long ones are packed. */
const answers = new Map<string, Promise<unknown> | Uint8Array>();
const pack = promisify<Uint8Array, { level: number }, Uint8Array>(deflateRaw);
const unpack = promisify<Uint8Array, Uint8Array>(inflateRaw);

/**
 * So many bytes of answers are kept: a hundred texts of a board of 4 MB. An Undo after an afternoon's work of several
 * asks for eighty, and where all have no room it finds each of them many times.
 */
const ROOM = 1 << 27;
/** Longer answers are packed: texts of sheets and boards. */
const PLAIN = 1 << 16;
/**
 * No longer text is kept, nor what is found in one: a few such would take all the room, and
 * the hub's time to hash them.
 */
const LONGEST = 1 << 23;
let left = ROOM;

function forget(): void {
  answers.clear();
  left = ROOM;
}

/** The person may think about what an Undo asks for as long. */
const KEPT_MS = 600_000;
const idle = setTimeout(forget, KEPT_MS).unref();

/**
 * The answer to a question, as it was found for the same one lately or is found now. Nothing but the
 * question may decide it, and nobody may change it. A failure is not kept, nor an answer of undefined:
 * it may be found the next time.
 * @param question plain data; its first word tells it from others
 */
export function lately<Answer>(
  question: readonly [string, ...unknown[]],
  find: () => Answer | Promise<Answer>,
): Promise<Answer> {
  idle.refresh();
  let isKept = true;
  const key = JSON.stringify(question, (_, part) => {
    if (typeof part !== "string" || part.length <= LONG) return part;
    isKept &&= part.length <= LONGEST;
    return isKept && { sha: sha256(part) };
  });
  const known = isKept && answers.get(key);
  if (known) return known instanceof Uint8Array ? unpack(known).then(deserialize) : (known as Promise<Answer>);
  const answer = (async () => find())();
  if (!isKept) return answer;
  answers.set(key, answer);
  const drop = () => {
    if (answers.get(key) === answer) answers.delete(key);
  };
  const keep = async (found: Answer) => {
    const length = key.length + lengthOf(found);
    if (length > LONGEST) return drop();
    const packed = length > PLAIN ? await pack(serialize(found), { level: 1 }) : null;
    if (answers.get(key) !== answer) return;
    const size = packed ? key.length + packed.length : length;
    if (size > left) return forget();
    left -= size;
    if (packed) answers.set(key, packed);
  };
  answer.then(keep).catch(drop); // whoever asked is told of a failure
  return answer;
}

/** Of names and ids; longer texts go by their hashes. */
const LONG = 200;

const lengthOf = (found: unknown): number =>
  typeof found === "string" ? found.length : (JSON.stringify(found)?.length ?? Infinity);
