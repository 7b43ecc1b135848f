// Where the paths of a command lead: through its `cd`s, its variables, and the names that a shell has for folders. What
// may be one of several things counts as each of them.
import { homedir } from "node:os";
import { posix, resolve } from "node:path";
import { fromHome } from "../../paths.js";
import { pathish, type ShellOptions } from "./command.js";
import { holds } from "./paths.js";
import { bounded, listed, type Search } from "./search.js";

/** Stands for every folder of temporary files. */
const TEMPORARY = "/tmp/temporary";
const MAKES_TEMPORARY = /^(?:\$\(\s*mktemp\b[^()]*\)|`\s*mktemp\b[^`]*`)/;

/** The folders that a shell knows by names. */
const FOLDERS = new Map([
  ["HOME", homedir()],
  ["USERPROFILE", homedir()],
  ["PWD", "."],
  ...["TMPDIR", "TMP", "TEMP", "RUNNER_TEMP"].map((name): [string, string] => [name, TEMPORARY]),
]);

/** Where a `cd` leads that a variable hides. */
const UNKNOWN = "?";
/** How many folders or texts are followed before anything counts as possible. */
const MANY = 8;
/** Longer words name no files. */
const LONGEST_WORD = 4096;

/** What a variable may hold: some texts, and what the searches found when there are any. */
interface Value {
  texts: Set<string>;
  searches?: readonly Search[];
}

export class Places {
  /** The folders in which the next command may run. */
  now: ReadonlySet<string> = new Set(["."]);
  readonly #variables = new Map<string, Value>();
  readonly #made = new Set<string>();
  readonly #options: ShellOptions;

  constructor(options: ShellOptions) {
    this.#options = options;
  }

  enter(folder: string): undefined {
    const places = new Set<string>();
    // "-" is wherever it was before
    for (const path of folder === "-" ? [".", "$OLDPWD"] : this.expanded(folder))
      for (const reading of this.isHidden(path) ? [UNKNOWN] : this.everywhere(path)) places.add(reading);
    this.now = places.size > MANY ? new Set([".", UNKNOWN]) : places;
  }

  /** The next command may also run in these. */
  orIn(places: ReadonlySet<string>): undefined {
    this.now = new Set([...places, ...this.now]);
  }

  /** Whether a `cd` to where it leads now could not fail. */
  exist(): boolean {
    return [...this.now].every((place) => this.#made.has(place) || this.#options.isFolder?.(place) === true);
  }

  make(folder: string): undefined {
    this.#made.add(folder);
  }

  /** Adds what a variable may hold. All that it held before counts on: the command that changes it may not run. */
  assign(name: string, text: string, found: readonly Search[]): undefined {
    const { texts, searches = [] } = this.#valueOf(name) ?? { texts: new Set<string>() };
    const readings = this.expanded(text);
    const hidden = readings.some((reading) => this.isHidden(reading));
    for (const reading of readings) if (!this.isHidden(reading)) texts.add(reading);
    const many = texts.size > MANY;
    const value: Value = { texts: many ? new Set() : texts };
    if (hidden || many || searches.length > 0)
      value.searches = bounded([...searches, ...(hidden ? found : []), ...(many ? listed([...texts]) : [])]);
    this.#variables.set(name, value);
  }

  /** A variable gets what somebody reads into it. */
  fill(name: string, searches: readonly Search[]): undefined {
    this.#variables.set(name, { texts: new Set(), searches });
  }

  searchesOf(name: string): readonly Search[] | undefined {
    return this.#variables.get(name)?.searches;
  }

  #valueOf(name: string): Value | undefined {
    const folder = FOLDERS.get(name.toUpperCase());
    return this.#variables.get(name) ?? (folder === undefined ? undefined : { texts: new Set([folder]) });
  }

  /** A word as the shell may read it: with its variables' texts, as far as they are known. */
  expanded(word: string): string[] {
    let readings = [
      fromHome(word.replace(MAKES_TEMPORARY, TEMPORARY).replace(/^(?:\$\(pwd\)|`\s*pwd\s*`)(?=[/\\]|$)/, ".")),
    ];
    if (word.length > LONGEST_WORD) return readings;
    for (const [variable, plain, braced, other] of word.matchAll(
      /\$(?:env:)?(\w+)|\$\{(\w+)(?::?-([^{}$`]{0,200}))?\}/gi,
    )) {
      const value = this.#valueOf((plain ?? braced)!);
      if (!value) continue;
      const texts = [...value.texts, ...(value.searches ? [variable] : []), ...(other ? [other] : [])];
      // one text may be a list of files
      if (word === variable) texts.push(...texts.flatMap(filesIn));
      readings = readings.flatMap((reading) => texts.map((text) => reading.replace(variable, () => text)));
      if (readings.length > MANY * MANY) return [word];
    }
    return readings;
  }

  /** Whether nobody can tell which folder a path leads to. */
  isHidden(path: string): boolean {
    if (/^(?:\.[/\\])*[@$`]|^~[^/\\]|^[/\\]proc[/\\]/.test(path)) return true;
    const variable = path.search(/[$`]/);
    const { root } = this.#options;
    if (variable < 0 || root === undefined || !isRooted(path) || path.startsWith("/tmp/")) return false;
    return root.startsWith(path.slice(0, variable));
  }

  /** What a path names in each folder where the command may run. */
  everywhere(path: string): string[] {
    if (isRooted(path)) return [path];
    return [...this.now].map((place) => {
      if (place === UNKNOWN) return path.replace(/^(?:\.\.?[/\\])+|^\.\.$/, "") || ".";
      return place === "." ? path : posix.normalize(`${place}/${path.replaceAll("\\", "/")}`);
    });
  }

  /** The folders in which a search may begin; the project's own when it begins above. */
  searched(from: string): string[] {
    if (this.isHidden(from)) return ["."];
    return this.everywhere(from).map((folder) => (this.holdsProject(folder) ? "." : folder));
  }

  /** Whether a path surely lies outside the project, links aside. */
  isOutside(path: string): boolean {
    const { root } = this.#options;
    const readings = this.expanded(path).flatMap((reading) => this.everywhere(reading));
    return readings.every(
      (reading) =>
        root !== undefined && isRooted(reading) && !this.isHidden(reading) && !holds(root, resolve(root, reading)),
    );
  }

  /** Whether a path takes the whole project along. */
  holdsProject(path: string): boolean {
    const { root } = this.#options;
    if (root === undefined) return /^\.\.(?:[/\\]\.\.)*[/\\]?$/.test(path);
    return path !== "." && holds(resolve(root, path), root);
  }
}

const isRooted = (path: string): boolean => /^(?:[/\\~]|[A-Za-z]:)/.test(path);

export const isTemporary = (path: string): boolean => path.startsWith(TEMPORARY) && !path.includes("..");

function filesIn(text: string): string[] {
  const words = text.split(/\s+/);
  return words.length > 1 && pathish(words).length === words.length ? words : [];
}
