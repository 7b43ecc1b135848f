// What was found lately in recorded versions and their texts. An Undo asks the same of the same versions for each way
// that may be open to it, and all of it once more whenever the person has answered a question about it.

import { sha256 } from "../files.js";

const answers = new Map<string, Promise<unknown>>();

/** So many characters of answers are kept, texts among them: some fifty versions of a middling board. */
const ROOM = 1 << 26;
/**
 * No longer text is kept, nor what is found in one: a few such would take all the room, and
 * the hub's time to hash them.
 */
const LONGEST = ROOM >> 3;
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
  const known = isKept && (answers.get(key) as Promise<Answer> | undefined);
  if (known) return known;
  const answer = (async () => find())();
  if (!isKept) return answer;
  answers.set(key, answer);
  const keep = (length: number) => {
    if (answers.get(key) !== answer) return;
    if (length > LONGEST) answers.delete(key);
    else if (length > left) forget();
    else left -= length;
  };
  answer.then(
    (found) => keep(key.length + lengthOf(found)),
    () => keep(Infinity),
  );
  return answer;
}

/** Of names and ids; longer texts go by their hashes. */
const LONG = 200;

const lengthOf = (found: unknown): number =>
  typeof found === "string" ? found.length : (JSON.stringify(found)?.length ?? Infinity);
