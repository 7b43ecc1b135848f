// What a tool of the agent's own or of another server writes, judged by its name and its input.
import { fileURLToPath } from "node:url";
import { isText } from "@gavrovesk/protocol/json";
import { quoteWords } from "../../env.js";
import { wordSet } from "./command.js";
import type { Within } from "./paths.js";

type Input = Readonly<Record<string, unknown>>;

/** Words of a tool's name that say that it writes, or runs commands. */
const WRITES =
  wordSet(`write edit create delete remove move rename copy patch save upload mkdir append replace apply insert update
  put set add modify make touch commit checkout switch reset restore revert stash merge rebase pull clone init clean truncate
  overwrite extract unzip export convert format generate install download sync undo redo`);
/** The same as the first word of a name: `place_component`, but not `find_place`. */
const CHANGES = wordSet("place route rotate flip align refill annotate draw");
/** First words of tools that answer something, and words of those that may only make it for the answer. */
const ANSWERS = wordSet("get list read show find search check describe query count calculate");
const MAKES = wordSet("convert format generate extract");
const RUNS = wordSet("run exec execute shell bash terminal eval");

/** Words of a key that names files or folders, and words that do so at its end: not in `target_timezone`. */
const FILES = wordSet("path paths file files dir directory folder");
const PLACES = wordSet(
  "filename filepath uri uris notebook dest destination target to source from out output root location",
);

/** Keys that carry what is to be written. */
const CONTENT = wordSet("content contents newText new_string new_str text data diff patch edits");

/** Keys of what lies with some service. */
const ELSEWHERE = wordSet("url owner repo channel issue ticket page recipient");

/** Keys that carry a command, the most usual first. */
const COMMANDS = ["command", "cmd", "script", "argv", "code", "commands"];

const wordsOf = (name: string): string[] =>
  name
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .toLowerCase()
    .split(/[^a-z]+/);

/** A command as a shell would be given it; some programs give its words in a list. */
export function commandText(command: unknown): string | null {
  if (isText(command)) return command;
  return Array.isArray(command) && command.length > 0 && command.every(isText) ? quoteWords(command) : null;
}

/** Every text of an input with its key, however deep it lies. */
function textsOf(value: unknown, key = ""): { key: string; text: string }[] {
  if (isText(value)) return [{ key, text: value }];
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([name, inner]) => textsOf(inner, Array.isArray(value) ? key : name));
}

/** The files that a patch names in its text: a unified diff's, or those of the form that Codex uses. */
const PATCHED =
  /^(?:--- (?:a\/)?([^\t\n]+).*\n\+\+\+ (?:b\/)?([^\t\n]+)|\*\*\* (?:(?:Add|Update|Delete) File|Move to): (.+))/gm;

const patchedIn = (text: string): string[] =>
  [...text.matchAll(PATCHED)].flatMap(([, ...names]) => names.filter((name) => name !== undefined));

export const carriesContent = (input: unknown): boolean =>
  typeof input === "object" &&
  input !== null &&
  Object.entries(input).some(([key, value]) => (!Array.isArray(input) && CONTENT.has(key)) || carriesContent(value));

/** The texts of an input that lead into the project. */
export function namedPaths(input: Input, within: Within): string[] {
  return pathsIn(input).filter((path) => (within(path) ?? within.alt?.(path) ?? null) !== null);
}

/** The texts of an input that name files or folders. */
function pathsIn(input: Input): string[] {
  return textsOf(input).flatMap(({ key, text }) => {
    const patched = patchedIn(text);
    if (patched.length > 0) return patched;
    const path = /^file:\/\//i.test(text) ? pathOf(text) : text;
    if (!path || path.length > 4096 || /\n|^[a-z][a-z0-9+.-]*:\/\//i.test(path)) return [];
    const keyWords = wordsOf(key);
    const rooted = /^(?:[/\\~]|[A-Za-z]:[/\\])/.test(path);
    const named =
      rooted ||
      keyWords.some((word) => FILES.has(word)) ||
      PLACES.has(keyWords.at(-1)!) ||
      /^[^\s@]+\.[a-z]\w{0,9}$/i.test(path);
    return named ? [path] : [];
  });
}

function pathOf(uri: string): string | null {
  try {
    return fileURLToPath(uri);
  } catch {
    return null;
  }
}

/** The command that a tool runs; its own name when nobody can read it. */
function commandOf(tool: string, words: readonly string[], input: Input): string | null {
  const key = COMMANDS.find((name) => commandText(input[name]) !== null);
  const runs = words.some((word) => RUNS.has(word));
  if (key === undefined) return runs ? quoteWords([tool]) : null;
  if (!runs && !/^(?:command|cmd)$/.test(key)) return null;
  const text = commandText(input[key])!;
  const language = [...words, ...wordsOf(isText(input.language) ? input.language : "")];
  if (language.includes("python")) return quoteWords(["python3", "-c", text]);
  if (language.some((word) => /^(?:node|js|javascript)$/.test(word))) return quoteWords(["node", "-e", text]);
  const more = isText(input[key]) ? commandText(input.args) : null;
  return more === null ? text : `${text} ${more}`;
}

/** What a tool of another server writes. No agent program passes on whether its server calls it read-only. */
export function toolWrites(tool: string, input: Input, within: Within): { writes: string[]; command: string | null } {
  const words = wordsOf(tool.split("__").at(-1)!);
  const verbs = words.filter((word, i) => WRITES.has(word) || (i === 0 && CHANGES.has(word)));
  const writes = carriesContent(input) || verbs.length > 0 ? namedPaths(input, within) : [];
  // One that names no place writes what its server has open, which may be the design.
  const open =
    tool.startsWith("mcp__") &&
    !ANSWERS.has(words[0]!) &&
    verbs.some((word) => !MAKES.has(word)) &&
    pathsIn(input).length === 0 &&
    !Object.keys(input).some((key) => ELSEWHERE.has(key));
  return { writes, command: commandOf(tool, words, input) ?? (open ? quoteWords([tool]) : null) };
}
