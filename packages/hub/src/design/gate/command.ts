// What the rules for single programs share: a command as they see it, the steps by which they record what it writes,
// and the ways in which most programs read their arguments.
import { lastName } from "./paths.js";
import type { Deed, Search } from "./search.js";
import type { ShellWrites } from "./writes.js";

/** What the gate may know of the disk. Paths are as a command names them, from the project's root. */
export interface ShellOptions {
  /** The text of a script that a command runs. */
  read?: ((path: string) => string | null | undefined) | undefined;
  isFolder?: ((path: string) => boolean) | undefined;
  /** The project's root, to see when a command takes away a folder that holds it. */
  root?: string | undefined;
  /** Node's name of the operating system; the running one unless given. */
  system?: string | undefined;
}

export interface Command {
  /** The program as typed. */
  word: string;
  /** Its name: no folder, no ".exe", in lower case. */
  name: string;
  args: string[];
  /** For each argument, whether it continues a PowerShell list. */
  listed: boolean[];
  /** The arguments that do not begin with "-". */
  plain: string[];
  /** Here-documents and here-strings. */
  input: string;
  /** Whether `xargs` adds arguments that nobody sees. */
  xargs: boolean;
}

export interface WriteOptions {
  /** The targets are folders that get files of unknown names. */
  folder?: boolean;
  /** The targets are a tool's exports, or git's own: no design file that they don't name changes. */
  exports?: boolean;
  /** Words for one target that a variable hides. */
  what?: (target: string) => string;
  deed?: Deed;
}

export interface Steps {
  readonly options: ShellOptions;
  readonly dialect: "sh" | "powershell";
  readonly text: string;
  write(targets: readonly (string | null | undefined)[], by: string, options?: WriteOptions): undefined;
  remove(targets: readonly string[], by: string, deed?: Deed): undefined;
  /** A command that may write places it does not name. */
  unlisted(what: string, paths?: string[]): undefined;
  /** A command that changes files which a search finds: one of these, or any of the whole command. */
  unseen(what: string, deed: Deed, searches?: readonly Search[]): undefined;
  /** A command that can rewrite files without naming them; the first one counts. */
  wholesale(what: string): undefined;
  veskDocuments(what: string): undefined;
  /** From here on, `*` stands for names with a dot, too. */
  globDots(): undefined;
  /** Notes searches of this command, for it and for those that get their files from it. */
  search(searches: readonly Search[]): readonly Search[];
  /** What this command's own searches find. */
  readonly found: readonly Search[];
  /** What the searches of its pipeline find. */
  piped(): readonly Search[];
  /** A text one level deeper, without recording it. */
  read(text: string, dialect: "sh" | "powershell"): ShellWrites;
  /** A text one level deeper. */
  nested(text: string, dialect: "sh" | "powershell"): undefined;
  /** The same for a text that this shell runs itself: where its `cd`s lead, the next command runs. */
  sourced(text: string, dialect: "sh" | "powershell"): undefined;
  /** The text of a script; undefined when nobody can read it. */
  script(path: string): string | undefined;
  /** The first of some scripts that there is. */
  firstScript(paths: readonly string[]): string | undefined;
  /** Words with the texts of their variables, as far as these are known. */
  expanded(words: readonly string[]): string[];
  /** Whether a path surely lies outside the project. */
  isOutside(path: string): boolean;
  /** `copyTargets`, knowing which folders there are. */
  copies(sources: readonly string[], destination: string): string[];
}

/**
 * Records what a command writes. A rule that only finds the files which its program writes answers them, and none where
 * it writes something unseen; "pass" leaves the command to the rules after it.
 */
export type Rule = (command: Command, steps: Steps) => string[] | "pass" | undefined;

/** The words that may be paths; an option stands for its value. */
export function pathish(words: readonly string[]): string[] {
  return words
    .map((word) => (word.startsWith("-") ? (/=([\s\S]*)$/.exec(word)?.[1] ?? "") : word))
    .filter(
      (word) =>
        !/^[a-z][a-z0-9+.-]*:\/\//i.test(word) &&
        (word === "." || word.startsWith("~") || /[/\\]/.test(word) || word === ".." || FILE_NAME.test(word)),
    );
}

const FILE_NAME = /^[^\s%{}=]*\.\w{1,10}$/;

/**
 * The paths that a copy creates: its destination, or the sources' names in it when it is a
 * folder, by its look or in truth.
 */
export function copyTargets(
  sources: readonly string[],
  destination: string,
  isFolder?: (path: string) => boolean,
): string[] {
  if (!isFolder?.(destination)) {
    const folder = /^\.\.?$|[/\\]$/.test(destination) || sources.length > 1;
    if (!folder || /^(?:[A-Za-z]:|[/\\~])/.test(destination)) return [destination];
  }
  const place = destination.replace(/[/\\]+$/, "");
  return sources.map((source) => `${place}/${lastName(source.replace(/[/\\]+$/, ""))}`);
}

/** A command's options, and its words that are none. */
export interface Given {
  /** Whether one of some options is there. */
  has(...names: string[]): boolean;
  /** The values of some options, in their order. */
  values(...names: string[]): string[];
  files: string[];
}

/** A rule for a program that reads its options as most do. */
export type GivenRule = (command: Command & Given, steps: Steps) => ReturnType<Rule>;

/** Rows for the table of rules: the programs, those of their options that take a value, and what they write. */
export function rules(names: string, valued: string, rule: GivenRule): [string, Rule][] {
  const takeValues = wordSet(valued);
  const read: Rule = (command, steps) => rule({ ...command, ...given(command.args, takeValues) }, steps);
  return names.split(" ").map((name) => [name, read]);
}

/** Letters may be joined, as in `-czf`; a value stands in the rest of its option's word, or in the next one. */
export function given(args: readonly string[], takeValues: ReadonlySet<string> = new Set()): Given {
  const options: { name: string; value: string | undefined }[] = [];
  const files: string[] = [];
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!;
    if (arg === "--") {
      files.push(...args.slice(i + 1));
      break;
    }
    const [, long, inline] = /^(--[^=]+)(?:=([\s\S]*))?$/.exec(arg) ?? [];
    if (long !== undefined)
      options.push({ name: long, value: inline ?? (takeValues.has(long) ? args[++i] : undefined) });
    else if (!arg.startsWith("-")) files.push(arg);
    else
      for (let at = 1; at < arg.length; at++) {
        const name = `-${arg[at]}`;
        const taken = takeValues.has(name);
        options.push({ name, value: taken ? arg.slice(at + 1) || args[++i] : undefined });
        if (taken) break;
      }
  }
  return {
    has: (...names) => options.some(({ name }) => names.includes(name)),
    values: (...names) => options.flatMap(({ name, value }) => (names.includes(name) ? (value ?? []) : [])),
    files,
  };
}

export const wordSet = (names: string): ReadonlySet<string> => new Set(names.split(/\s+/));
