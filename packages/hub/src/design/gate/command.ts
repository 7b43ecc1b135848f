// What the rules for single programs share: a command as they see it, the steps by which they record what it writes, and
// the ways in which most programs read their arguments.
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
  /** The targets are a tool's exports: naming its input does not make the command a rewrite of it. */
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
  remove(targets: readonly string[], by: string): undefined;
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
  /** The text of a script; undefined when nobody can read it. */
  script(path: string): string | undefined;
  /** The first of some scripts that there is. */
  firstScript(paths: readonly string[]): string | undefined;
  /** Whether a path surely lies outside the project. */
  isOutside(path: string): boolean;
  /** `copyTargets`, knowing which folders there are. */
  copies(sources: readonly string[], destination: string): string[];
}

/**
 * Records what a command writes. A rule that only finds the files which its program writes answers them, and none where it
 * writes something unseen; "pass" leaves the command to the rules after it.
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

/** The paths that a copy creates: its destination, or the sources' names in it when it is a folder, by its look or in truth. */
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

/** An option's value, as the next argument, after "=" or joined to a short option. */
export function optionValue(args: readonly string[], short: string | null, long: string | null): string | null {
  for (const [i, arg] of args.entries()) {
    if (arg === short || arg === long) return args[i + 1] ?? null;
    if (long && arg.startsWith(`${long}=`)) return arg.slice(long.length + 1);
    if (short && arg.length > 2 && arg.startsWith(short) && !arg.startsWith("--")) return arg.slice(2);
  }
  return null;
}

/** Whether an option word of letters, such as `-czf`, holds one of some letters. */
export const hasLetter = (args: readonly string[], letters: string): boolean =>
  args.some((arg) => /^-[a-z]+$/i.test(arg) && [...arg.slice(1)].some((letter) => letters.includes(letter)));

export const hasOption = (args: readonly string[], ...options: string[]): boolean =>
  args.some((arg) => options.includes(arg));

/** The arguments that are neither options nor the values of some of them. */
export const withoutValues = (args: readonly string[], options: readonly string[]): string[] =>
  args.filter((arg, i) => !arg.startsWith("-") && !options.includes(args[i - 1] ?? ""));

export const wordSet = (names: string): ReadonlySet<string> => new Set(names.split(/\s+/));
