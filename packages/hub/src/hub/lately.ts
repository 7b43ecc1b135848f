// What was found in texts lately. An Undo asks the same of the same versions for each way that may be open to it, and all of
// it once more whenever the person has answered a question about it.

/** Texts that questions were about, each with the number that stands for it in these. */
const texts = new Map<string, number>();
const answers = new Map<string, Promise<unknown>>();

/** So many characters of texts are kept: some fifty versions of a middling board. */
const ROOM = 1 << 26;
/** Of a text longer than that nothing is kept: a few such would take all the room, and hundreds of megabytes. */
const LONGEST = ROOM >> 3;
let left = ROOM;
let next = 0;

function forget(): void {
  texts.clear();
  answers.clear();
  left = ROOM;
}

/** The person may think about what an Undo asks for as long. */
const KEPT_MS = 600_000;
const idle = setTimeout(forget, KEPT_MS).unref();

/**
 * The answer to a question, as it was found for the same one lately or is found now. Nothing but the question may decide it,
 * and nobody may change it. A failure is not kept, nor an answer of undefined: it may be found the next time.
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
    return isKept ? placeOf(part) : null;
  });
  if (!isKept) return (async () => find())();
  const known = answers.get(key) as Promise<Answer> | undefined;
  if (known) return known;
  const answer = (async () => find())();
  answers.set(key, answer);
  const drop = () => answers.get(key) === answer && answers.delete(key);
  const isLeft = (found: Answer) => found === undefined || (typeof found === "string" && found.length > LONGEST);
  answer.then((found) => isLeft(found) && drop(), drop);
  return answer;
}

/** Of names and ids; longer texts go by their numbers. */
const LONG = 200;

function placeOf(text: string): { text: number } {
  const known = texts.get(text);
  if (known !== undefined) return { text: known };
  if (text.length > left) forget();
  left -= text.length;
  texts.set(text, next);
  return { text: next++ };
}
