// What an agent's shell command would write, found by reading it and never by running it. This is the walk over a command
// text; what single programs write is told by the rules in the files beside it. The analysis leans to the safe side: a text
// that it cannot read, a program that nobody described and a path that a variable hides never count as writing nothing.

import { homedir } from "node:os";
import { posix, resolve } from "node:path";
import { quoteWords } from "../../env.js";
import { CODE_RULE, INTERPRETERS } from "./code.js";
import {
  type Command,
  copyTargets,
  pathish,
  type Rule,
  type ShellOptions,
  type Steps,
  type WriteOptions,
  wordSet,
} from "./command.js";
import { FILE_RULES } from "./files.js";
import { harmless, readsOnly, runsProgram } from "./known.js";
import {
  DESIGN_NAME,
  endsInOneOf,
  holds,
  isDesignFile,
  lastName,
  leadsToVeskFolder,
  VARIABLES,
  VESK_FOLDER,
  VESK_NAME,
} from "./paths.js";
import { type Deed, KEEPS_CONTENT, listed, type Search, searchesOf } from "./search.js";
import { TOOL_RULES } from "./tools.js";
import { PS_RULES, WINDOWS_RULES } from "./windows.js";
import { cmdAsPowerShell, type Dialect, type Token, words } from "./words.js";
import { mergeWrites, noWrites, type ShellWrites } from "./writes.js";

/** What one command text would write. */
export function shellWrites(
  command: string,
  dialect: "sh" | "powershell" = "sh",
  options: ShellOptions = {},
  depth = 0,
): ShellWrites {
  const whole: Whole = {
    places: new Set(["."]),
    variables: new Map(),
    searches: [],
    dotglob: false,
    written: new Set(),
    scripts: new Map(),
  };
  const { writes } = new Reading(command, dialect, options, depth, whole);
  for (const unseen of writes.unseen) {
    unseen.searches ??= whole.searches;
    // from a list that nobody can read
    if (unseen.searches.length > 0) continue;
    if (DESIGN_NAME.test(command)) writes.wholesale ??= unseen.what;
    if (VESK_NAME.test(command)) writes.veskDocuments ??= `${unseen.what} in ${VESK_FOLDER}`;
  }
  // The text that was read of such a script need not be the one that runs. Names are compared, not paths, since a link
  // or a variable may spell the same folder in another way.
  const written = [...whole.written, ...writes.unlisted.flatMap(({ paths }) => paths)];
  for (const [script, names] of whole.scripts)
    if (written.some((path) => endsInOneOf(path, names)))
      writes.unlisted.push({ what: `${script}, a script that the same command writes`, paths: [] });
  return writes;
}

/** What a command would write in any of the dialects that its shell may speak. */
export function shellWritesIn(command: string, dialects: readonly Dialect[], options: ShellOptions = {}): ShellWrites {
  const writes = noWrites();
  for (const dialect of dialects) {
    if (dialect === "cmd") mergeWrites(writes, shellWrites(cmdAsPowerShell(command), "powershell", options));
    mergeWrites(writes, shellWrites(command, dialect === "sh" ? "sh" : "powershell", options));
  }
  return writes;
}

const MAX_DEPTH = 4;

const SEPARATORS = wordSet("; ;; && || | & |&");
const PIPES = wordSet("| |&");
const REDIRECTS = /^\d*(?:>|>>|>\||&>|&>>|>&|<>)$/;

/** Programs that run the command after them, with their options that take the next word as a value. */
const WRAPPERS = new Map(
  Object.entries({
    sudo: "-u -g -C -h -p -U -D --user --group --chdir",
    command: "",
    builtin: "",
    env: "-u -C --unset --chdir",
    nice: "-n --adjustment",
    time: "",
    nohup: "",
    exec: "-a",
    xargs: "-I -L -n -P -s -E -d -a --max-args --max-procs --delimiter --arg-file",
    timeout: "-s -k --signal --kill-after",
    caffeinate: "-t -w",
    stdbuf: "-i -o -e",
  }).map(([name, options]) => [name, wordSet(options)]),
);

/** Words that may stand before a program. */
const RESERVED = wordSet("! { } do then else elif if while until");
/** Words of loops and cases, after which nothing runs. */
const NO_COMMAND = wordSet("for select case esac done fi in");

const CHANGES_FOLDER = wordSet("cd chdir pushd popd set-location push-location pop-location sl");

const SHELLS = wordSet("sh bash zsh dash ksh fish");
const POWERSHELLS = wordSet("pwsh powershell");

/** Programs that change what is in the files they are given. */
const CHANGES = wordSet("tee sed gsed perl truncate dd");

/** Programs that write into the current folder whatever files they are given. */
const FILLS_HERE =
  wordSet(`split csplit cc gcc g++ c++ clang clang++ as ld make ninja cmake ar jar cpio unar unrar cabextract
  pdflatex xelatex lualatex latexmk iverilog`);

/** Stands for every folder of temporary files. */
const TEMPORARY = "/tmp/temporary";
/** The folders that a shell knows by names. */
const FOLDERS = new Map([
  ["HOME", homedir()],
  ["USERPROFILE", homedir()],
  ["PWD", "."],
  ...["TMPDIR", "TMP", "TEMP", "RUNNER_TEMP"].map((name): [string, string] => [name, TEMPORARY]),
]);
/** In these, programs keep files of their own. */
const KEEPS_FILES = /^(?:HOME|TMPDIR|TMP|TEMP|XDG_\w+|KICAD\w*)$/;

/** Calls of .NET that write files, static or on an object. */
const DOTNET_WRITE = new RegExp(
  [
    String.raw`\[(?:System\.)?IO\.(?:File|Directory)\]::\s*(?:Write|Append|Delete|Move|Copy|Replace|Create|Open)`,
    String.raw`\[(?:System\.)?IO\.(?:StreamWriter|FileStream)\]::new`,
    String.raw`\bNew-Object\s+(?:-TypeName\s+)?(?:System\.)?IO\.(?:StreamWriter|FileStream)\b`,
    String.raw`\.(?:Delete|MoveTo|CopyTo|(?:Create|Write|Append|Save)\w*)\s*\(`,
  ].join("|"),
  "i",
);

/** Names of writers, for a text that cannot be read. */
const SH_WRITER_NAME = />|\b(?:sed|perl|tee|cp|mv|rm|dd)\b/;
const PS_WRITER_NAME = new RegExp(
  String.raw`>|\b(?:(?:Set|Add|Clear)-Content|(?:Remove|Copy|Move|Rename|New)-Item|Out-File|Tee-Object|` +
    String.raw`del|erase|rename|xcopy|robocopy|mklink|replace|expand)\b`,
  "i",
);

const ONE_VARIABLE = /^(?:\$\{[^{}]*\}|\$\([\s\S]*\)|`[^`]*`|[$@](?:env:)?\w+|\$[@*])$/i;
const MAKES_TEMPORARY = /^(?:\$\(|`)\s*mktemp\b/;

/** Where a `cd` leads that a variable hides. */
const UNKNOWN_PLACE = "?";
/** How many folders or texts are followed before anything counts as possible. */
const MANY = 8;
/** Longer words name no files. */
const LONGEST_WORD = 4096;

/** What a variable may hold: some texts, and what the searches found when there are any. */
interface Value {
  texts: Set<string>;
  searches?: readonly Search[];
}

/** What is known of the whole command, with all that is nested in it. */
interface Whole {
  /** Folders in which the next command may run. */
  places: ReadonlySet<string>;
  variables: Map<string, Value>;
  searches: Search[];
  /** Whether `*` stands for names with a dot, too. */
  dotglob: boolean;
  /** Every path that it writes, temporary ones too; a variable in one stands as a pattern. */
  written: Set<string>;
  /** The scripts that were read, each with its name and the names of the folders on the way to it. */
  scripts: Map<string, string[]>;
}

/** What stands before a command's program. */
interface Leading {
  index: number;
  xargs: boolean;
  moved: boolean;
  assigned: { name: string; text: string }[];
  /** A text with the program and its first arguments, from `env -S`. */
  split?: string;
}

/** One command of a text, with the operators around it. */
interface Part {
  tokens: Token[];
  before: string;
  after: string;
  /** In how many brackets, loops and conditions the next command stands. */
  depth: number;
  /** How many of the text's substitutions have run with it. */
  runs: number;
}

/** One command text, read once. */
class Reading implements Steps {
  readonly writes = noWrites();
  readonly namesDesign: boolean;
  readonly namesVesk: boolean;
  /** Searches of this pipeline, and those of the present command's substitutions, from these places in the list on. */
  private pipeline = 0;
  private substituted: readonly Search[] = [];
  /** Searches of the present command itself. */
  found: readonly Search[] = [];

  constructor(
    readonly text: string,
    readonly dialect: "sh" | "powershell",
    readonly options: ShellOptions,
    private readonly depth: number,
    private readonly whole: Whole,
  ) {
    this.namesDesign = DESIGN_NAME.test(text);
    this.namesVesk = VESK_NAME.test(text);
    const inner: string[] = [];
    const tokens = words(text, dialect, inner);
    if (!tokens) {
      const writer = dialect === "sh" ? SH_WRITER_NAME : PS_WRITER_NAME;
      this.unlisted("a command Vesk could not read");
      if (this.namesDesign && writer.test(text)) this.wholesale("a command Vesk could not read");
    } else {
      if (dialect === "powershell" && DOTNET_WRITE.test(text)) {
        this.unlisted("a .NET file call");
        if (this.namesDesign) this.wholesale("a .NET file call");
      }
      this.parts(partsOf(tokens, dialect), inner);
    }
    for (const list of ["files", "folders", "removed"] as const)
      this.writes[list] = this.writes[list].filter((path) => path !== "");
  }

  // ---- the steps of the rules ----

  write(targets: readonly (string | null | undefined)[], by: string, options: WriteOptions = {}): undefined {
    for (const target of targets) {
      if (!target) continue;
      for (const path of this.expanded(target)) {
        const readings = this.everywhere(path);
        if (by !== "mkdir" && !ONE_VARIABLE.test(path))
          for (const reading of readings) this.whole.written.add(reading.replace(VARIABLES, "*"));
        const what = options.what?.(target) ?? `${by} on ${target}`;
        if (this.isHidden(path)) this.hidden(path, what, options);
        else {
          if (this.whole.dotglob && /[*?[]/.test(path)) this.unseen(by, options.deed ?? "edits", listed([path], true));
          for (const reading of readings) {
            if (isTemporary(reading)) continue;
            this.writes[options.folder ? "folders" : "files"].push(reading);
            if (!this.writes.by.has(reading)) this.writes.by.set(reading, by);
          }
        }
      }
    }
  }

  remove(targets: readonly string[], by: string): undefined {
    this.write(targets, by, { deed: /^(?:mv|mi|move|ren|rni)/i.test(by) ? "moves" : "removes" });
    for (const path of targets.flatMap((target) => (target ? this.expanded(target) : []))) {
      if (this.isHidden(path)) continue;
      const readings = this.everywhere(path).filter((reading) => !isTemporary(reading));
      this.writes.removed.push(...readings);
      if (readings.some((reading) => this.holdsProject(reading))) {
        this.write(["."], by);
        this.writes.removed.push(".");
      }
    }
  }

  unseen(what: string, deed: Deed, searches?: readonly Search[]): undefined {
    this.writes.unseen.push({ what, deed, searches: searches && searches.length > 0 ? searches : null });
  }

  unlisted(what: string, paths: string[] = []): undefined {
    const readings = paths.flatMap((path) => this.expanded(path)).flatMap((path) => this.everywhere(path));
    this.writes.unlisted.push({ what, paths: [...new Set(readings)] });
  }

  wholesale(what: string): undefined {
    this.writes.wholesale ??= what;
  }

  globDots(): undefined {
    this.whole.dotglob = true;
  }

  veskDocuments(what: string): undefined {
    this.writes.veskDocuments ??= what;
  }

  read(text: string, dialect: "sh" | "powershell"): ShellWrites {
    if (this.depth < MAX_DEPTH) return new Reading(text, dialect, this.options, this.depth + 1, this.whole).writes;
    return { ...noWrites(), unlisted: [{ what: "commands nested too deep", paths: [] }] };
  }

  nested(text: string, dialect: "sh" | "powershell"): undefined {
    mergeWrites(this.writes, this.read(text, dialect));
  }

  copies(sources: readonly string[], destination: string): string[] {
    const isFolder = (path: string) =>
      leadsToVeskFolder(lastName(path)) ||
      (this.options.isFolder !== undefined && this.everywhere(path).some(this.options.isFolder));
    return this.expanded(destination).flatMap((folder) => copyTargets(sources, folder, isFolder));
  }

  // ---- paths ----

  /** Reads the commands in their order, as each `cd` and each variable counts for those after it. */
  private parts(parts: readonly Part[], inner: readonly string[]): undefined {
    let run = 0;
    const substitutions = (end: number) => {
      const { places, searches } = this.whole;
      const first = searches.length;
      for (; run < end; run++) this.nested(inner[run]!, this.dialect);
      this.whole.places = places;
      this.substituted = this.whole.searches.slice(first);
    };
    /** After `cd x &&` everything up to the end of that chain runs in x, or not at all. */
    let chain: { places: ReadonlySet<string>; depth: number } | undefined;
    let depth = 0;
    for (const part of parts) {
      const { tokens, before, after } = part;
      if (!PIPES.has(before)) this.pipeline = this.whole.searches.length;
      substitutions(part.runs);
      const places = this.whole.places;
      this.command(tokens);
      if (places !== this.whole.places) {
        if (after === "&&" && before !== "||") chain ??= { places, depth };
        else this.whole.places = new Set([...places, ...this.whole.places]);
      }
      depth = part.depth;
      if (chain && after !== "&&" && !PIPES.has(after) && depth <= chain.depth) {
        this.whole.places = new Set([...chain.places, ...this.whole.places]);
        chain = undefined;
      }
    }
    substitutions(inner.length);
  }

  private enter(folder: string): undefined {
    const places = new Set<string>();
    // "-" is wherever it was before
    for (const path of folder === "-" ? [".", "$OLDPWD"] : this.expanded(folder))
      for (const reading of this.isHidden(path) ? [UNKNOWN_PLACE] : this.everywhere(path)) places.add(reading);
    this.whole.places = places.size > MANY ? new Set([".", UNKNOWN_PLACE]) : places;
  }

  private valueOf(name: string): Value | undefined {
    const folder = FOLDERS.get(name.toUpperCase());
    return this.whole.variables.get(name) ?? (folder === undefined ? undefined : { texts: new Set([folder]) });
  }

  /** Adds what a variable may hold. All that it held before counts on: the command that changes it may not run. */
  private assign(name: string, text: string, exported = false): undefined {
    if (KEEPS_FILES.test(name) && exported) this.unlisted(`${name}=${text}`, [text]);
    else if (!harmless(name, text, exported)) this.unlisted(`${name}=${text}`);
    const value: Value = this.valueOf(name) ?? { texts: new Set() };
    for (const each of MAKES_TEMPORARY.test(text) ? [TEMPORARY] : this.expanded(text)) {
      if (!this.isHidden(each)) value.texts.add(each);
      else value.searches = [...(value.searches ?? []), ...this.substituted];
    }
    if (value.texts.size > MANY) {
      value.searches = [...(value.searches ?? []), ...listed([...value.texts])];
      value.texts.clear();
    }
    this.whole.variables.set(name, value);
  }

  /** A word as the shell may read it: with its variables' texts, as far as they are known. */
  private expanded(word: string): string[] {
    let readings = [
      word.replace(/^(?:\$\(pwd\)|`\s*pwd\s*`)(?=[/\\]|$)/, ".").replace(/^~(?=[/\\]|$)/, () => homedir()),
    ];
    if (word.length > LONGEST_WORD) return readings;
    for (const [variable, plain, braced] of word.matchAll(/\$(?:env:)?(\w+)|\$\{(\w+)\}/gi)) {
      const value = this.valueOf((plain ?? braced)!);
      if (!value) continue;
      const texts = [...value.texts, ...(value.searches ? [variable] : [])];
      // a list of names in one text
      if (word === variable) texts.push(...texts.flatMap((text) => (/\s/.test(text) ? text.split(/\s+/) : [])));
      readings = readings.flatMap((reading) => texts.map((text) => reading.replace(variable, () => text)));
      if (readings.length > MANY * MANY) return [word];
    }
    return readings;
  }

  /** Whether nobody can tell which folder a path leads to. */
  private isHidden(path: string): boolean {
    if (/^(?:\.[/\\])*[@$`]|^~[^/\\]|^[/\\]proc[/\\]/.test(path)) return true;
    const variable = path.search(/[$`]/);
    const { root } = this.options;
    if (variable < 0 || root === undefined || !isRooted(path) || path.startsWith("/tmp/")) return false;
    return root.startsWith(path.slice(0, variable));
  }

  /** The folders in which a search may begin; the project's own when it begins above. */
  private searched(from: string): string[] {
    if (this.isHidden(from)) return ["."];
    return this.everywhere(from).map((folder) => (this.holdsProject(folder) ? "." : folder));
  }

  /** What a path names in each folder where the command may run. */
  private everywhere(path: string): string[] {
    if (isRooted(path)) return [path];
    return [...this.whole.places].map((place) =>
      place === UNKNOWN_PLACE ? path.replace(/^(?:\.\.?[/\\])+|^\.\.$/, "") || "." : joined(place, path),
    );
  }

  /** Whether a path takes the whole project along. */
  private holdsProject(path: string): boolean {
    const { root } = this.options;
    if (root === undefined) return /^\.\.(?:[/\\]\.\.)*[/\\]?$/.test(path);
    return path !== "." && holds(resolve(root, path), root);
  }

  /** A target that a variable, a splat or a substitution hides. */
  private hidden(path: string, what: string, { exports, deed = "edits" }: WriteOptions): undefined {
    if (isDesignFile(path.replace(VARIABLES, ""))) this.wholesale(what);
    const variable = /^(?:\.[/\\])*[$@]\{?(?:env:)?(\w+)/i.exec(path)?.[1];
    if (!exports) this.unseen(what, deed, variable ? this.whole.variables.get(variable)?.searches : this.substituted);
    this.unlisted(what);
  }

  // ---- one command ----

  private command(tokens: readonly Token[]): undefined {
    const { args, redirected, input } = sorted(tokens, this.options.system ?? process.platform);
    this.write(redirected, "a redirection", { what: (target) => `a redirection to ${target}` });
    const places = this.whole.places;
    const leading = this.skipLeading(args);
    if (leading === null) return;
    const left = args.slice(leading.index);
    if (leading.split !== undefined) return this.nested(`${leading.split} ${quoteWords(left.map(textOf))}`, "sh");
    const [program, ...rest] = this.dialect === "powershell" ? commandOf(left) : left;
    for (const { name, text } of leading.assigned) this.assign(name, text, program !== undefined);
    if (!program) return;
    const words = rest.map(textOf);
    const end = words.indexOf("--");
    const [word = program.text, ...others] = this.expanded(program.text);
    this.run({
      word,
      name: lastName(others.length > 0 ? program.text : word)
        .toLowerCase()
        .replace(/\.exe$/, ""),
      args: words,
      listed: rest.map((token) => token.list === true),
      plain: words.filter((word, i) => !word.startsWith("-") || (end >= 0 && i > end)),
      input,
      xargs: leading.xargs,
    });
    // `env -C` moves this command only
    if (leading.moved) this.whole.places = places;
  }

  /** Where the program stands, after reserved words, assignments and wrappers; null when nothing runs. */
  private skipLeading(args: readonly Token[]): Leading | null {
    const leading: Leading = { index: 0, xargs: false, moved: false, assigned: [] };
    let i = 0;
    const enter = (folder: string) => {
      this.enter(folder);
      leading.moved = true;
    };
    for (; i < args.length; i++) {
      const word = args[i]!.text;
      const assigned = assignment(word);
      if (assigned) leading.assigned.push(assigned);
      if (RESERVED.has(word) || assigned) continue;
      if (word === "function") {
        i++;
        continue;
      }
      const name = lastName(word);
      const values = WRAPPERS.get(name);
      if (!values) break;
      if (name === "xargs") leading.xargs = true;
      for (; i + 1 < args.length; i++) {
        const option = args[i + 1]!.text;
        // only looks a program up
        if (name === "command" && /^-[pvV]*[vV]/.test(option)) return null;
        const value = args[i + 2]?.text ?? "";
        const split = name === "env" ? /^(?:-[a-z0]*S|--split-string(?:=|$))([\s\S]*)$/.exec(option) : null;
        if (split) return { ...leading, index: i + (split[1] ? 2 : 3), split: split[1] || value };
        if (/^(?:-C|-D|--chdir)$/.test(option) && values.has(option)) enter(value);
        if (option.startsWith("--chdir=")) enter(option.slice("--chdir=".length));
        if (!option.startsWith("-") && !/^\d+(?:\.\d+)?[smhd]?$/.test(option)) break;
        if (values.has(option)) i++;
      }
    }
    return { ...leading, index: i };
  }

  private run(command: Command): undefined {
    const { name, args, plain } = command;
    this.found = this.search(searchesOf(command));
    const rules: (Rule | undefined)[] = [
      WINDOWS_RULES.get(name),
      this.dialect === "powershell" ? PS_RULES.get(name) : undefined,
    ];
    if (!rules[0] && !rules[1] && NO_COMMAND.has(name)) {
      const [variable, , ...list] = args;
      if (/^(?:for|select)$/.test(name) && variable)
        for (const word of list.length > 0 ? list : ["$@"]) this.assign(variable, word);
      return;
    }
    const option = INTERPRETERS.test(name) || SHELLS.has(name) || name.startsWith("fd") ? undefined : runsProgram(args);
    if (option) this.unlisted(`${name} ${option}`);
    rules.push(RULES.get(name));
    for (const rule of rules) {
      const found = rule ? rule(command, this) : "pass";
      if (found === "pass") continue;
      if (found) this.marked(command, found);
      return;
    }
    if (CHANGES_FOLDER.has(name)) return this.enter(args.find((arg) => arg === "-" || !arg.startsWith("-")) ?? "~");
    if (SHELLS.has(name)) return this.shell(command);
    if (POWERSHELLS.has(name)) return this.powershell(command);
    if (INTERPRETERS.test(name)) {
      CODE_RULE(command, this);
      return;
    }
    if (/^(?:export|local|declare|readonly|typeset)$/.test(name))
      for (const { name: variable, text } of args.flatMap((arg) => assignment(arg) ?? []))
        this.assign(variable, text, name === "export" || args.some((arg) => /^-\w*x/.test(arg)));
    if (/^(?:read|mapfile|readarray)$/.test(name))
      for (const variable of plain)
        this.whole.variables.set(variable, { texts: new Set(), searches: [...this.piped(), ...this.substituted] });
    if (readsOnly(name, args, this.dialect) && !/[/\\$`]/.test(command.word.replace(/^(?:\/usr)?\/bin\//, ""))) return;
    const paths = pathish(args);
    // Paths outside the project excuse a program only when it surely writes nowhere else.
    const last = plain.at(-1);
    const stray =
      last !== undefined && args.at(-1) === last && pathish([last]).length === 0 && !/^\d+$|:\/\//.test(last);
    const own = /^(?!\/|~|\$|[A-Za-z]:).*[/\\]/.test(command.word);
    // An argument of several words may be a command.
    const line = args.some((arg) => /\s/.test(arg));
    if (paths.length > 0 && (own || stray || line || FILLS_HERE.has(name))) paths.push(".");
    this.unlisted(name, paths);
  }

  search(searches: readonly Search[]): readonly Search[] {
    const found = searches.map((search) => ({
      ...search,
      from: search.from.flatMap((from) => this.expanded(from)).flatMap((from) => this.searched(from)),
    }));
    this.whole.searches.push(...found);
    return found;
  }

  /** What this pipeline's searches find. */
  piped(): readonly Search[] {
    return this.whole.searches.slice(this.pipeline);
  }

  /** A command whose rule told the files it writes. */
  private marked({ name, xargs }: Command, targets: readonly string[]): undefined {
    const what = xargs ? `xargs ${name}` : name;
    if (xargs && (CHANGES.has(name) || targets.some(isPlaceholder)) && !KEEPS_CONTENT.test(name))
      this.unseen(what, "edits", this.piped());
    if (xargs || targets.length === 0) this.unlisted(what);
    this.write(targets, name);
  }

  private shell({ name, args, plain, input, xargs }: Command): undefined {
    const option = args.findIndex((arg) => /^-[a-zA-Z]*c[a-zA-Z]*$/.test(arg));
    let text: string | null | undefined;
    let given: readonly string[] = [];
    if (option >= 0 && args[option + 1] !== undefined) {
      text = args[option + 1];
      given = args.slice(option + 3);
    } else if (input) {
      text = input;
    } else {
      const [script] = plain;
      text = script === undefined ? undefined : this.script(script);
      given = plain.slice(1);
      if (text === null || text === undefined) return this.unlisted(script === undefined ? name : `${name} ${script}`);
    }
    const writes = this.read(withArguments(text!, given), "sh");
    if (xargs && [...writes.files, ...writes.removed].some(isPlaceholder))
      this.unseen(`xargs ${name}`, writes.removed.length > 0 ? "removes" : "edits", this.piped());
    mergeWrites(this.writes, writes);
  }

  private powershell({ name, args }: Command): undefined {
    const starts = (arg: string, option: string, least: string) =>
      option.startsWith(arg.toLowerCase()) && arg.length >= least.length;
    if (args.some((arg) => /^-ec$/i.test(arg) || starts(arg, "-encodedcommand", "-e"))) {
      this.wholesale("an encoded PowerShell command");
      return this.unlisted(`${name} -EncodedCommand`);
    }
    const option = args.findIndex((arg) => starts(arg, "-command", "-c"));
    if (option < 0) return this.unlisted(name);
    this.nested(unquoted(args.slice(option + 1).join(" ")), "powershell");
  }

  firstScript(paths: readonly string[]): string | undefined {
    for (const path of paths) {
      const text = this.script(path);
      if (text !== undefined) return text;
    }
    return undefined;
  }

  /** A script's text. After a `cd` it may be one of several; what any of them writes counts. */
  script(path: string): string | undefined {
    const readings = this.expanded(path).flatMap((reading) => this.everywhere(reading));
    const texts = readings.map((reading) => this.options.read?.(reading));
    const found = [...new Set(texts.filter((text) => text !== null && text !== undefined))];
    if (found.length === 0) return undefined;
    this.whole.scripts.set(
      path,
      readings.flatMap((reading) => reading.split(/[/\\]/).filter((name) => name !== "" && name !== ".")),
    );
    return found.join("\n");
  }
}

/** What runs of a PowerShell statement: the right side of an assignment, and nothing of a value. */
function commandOf(tokens: readonly Token[]): readonly Token[] {
  let rest = tokens;
  for (;;) {
    const [first, second] = rest;
    if (!first || first.quoted || /^\.?\d[\d.]*$|^[[@]|^\.[a-z]\w*$/i.test(first.text)) return [];
    const [, name, right] = /^([$\w:.{}]+?)[-+*/%]?=([\s\S]*)$/.exec(first.text) ?? [];
    if (name !== undefined) {
      // Without a "$" it is an entry of a table.
      if (!name.startsWith("$")) return [];
      rest = right ? [{ text: right }, ...rest.slice(1)] : rest.slice(1);
    } else if (second && !second.quoted && /^[-+*/%]?=$/.test(second.text)) {
      rest = rest.slice(2);
    } else {
      return first.text.startsWith("$") ? [] : rest;
    }
  }
}

const isRooted = (path: string): boolean => /^(?:[/\\~]|[A-Za-z]:)/.test(path);

const joined = (place: string, path: string): string =>
  isRooted(path) || place === "." ? path : posix.normalize(`${place}/${path.replaceAll("\\", "/")}`);

const unquoted = (line: string): string => (/^"[\s\S]*"$/.test(line) && line.length > 1 ? line.slice(1, -1) : line);

/** A script with its numbered parameters replaced by what it is given. */
const withArguments = (text: string, args: readonly string[]): string =>
  args.length === 0
    ? text
    : text
        .replace(/\$(?:([1-9])|\{([1-9])\})/g, (parameter, a, b) => args[Number(a ?? b) - 1] ?? parameter)
        .replace(/"?\$(?:[@*]|\{[@*]\})"?/g, () => quoteWords(args));

/** A command's words, the files its output goes to, and its input. */
function sorted(tokens: readonly Token[], system: string): { args: Token[]; redirected: string[]; input: string } {
  const args: Token[] = [];
  const redirected: string[] = [];
  let input = "";
  for (let i = 0; i < tokens.length; i++) {
    const token = tokens[i]!;
    if (token.input) {
      input += `${token.text}\n`;
    } else if (!token.op) {
      args.push(token);
    } else {
      let next = tokens[i + 1];
      if (!next || next.op || next.input) continue;
      if (REDIRECTS.test(token.text)) {
        i++;
        // zsh's ">!" writes over a file that it would otherwise keep.
        if (next.text === "!" && tokens[i + 1] && !tokens[i + 1]!.op) next = tokens[++i]!;
        const copied = token.text.endsWith(">&") && /^(?:\d+|-)$/.test(next.text);
        if (!copied && !isNowhere(next.text, system)) redirected.push(next.text);
      } else if (token.text === "<<<") {
        i++;
        input += `${next.text}\n`;
      } else if (token.text === "<") {
        i++;
      }
    }
  }
  return { args, redirected, input };
}

const isNowhere = (path: string, system: string): boolean =>
  path === "/dev/null" || /^\$null$/i.test(path) || (system === "win32" && /^nul:?$/i.test(path));

const textOf = (token: Token): string => token.text;

function assignment(word: string): { name: string; text: string } | undefined {
  const [, name, text] = /^([A-Za-z_]\w*)(?:\[[^\]]*\])?\+?=([\s\S]*)$/.exec(word) ?? [];
  return name === undefined ? undefined : { name, text: text! };
}

const isTemporary = (path: string): boolean => path.startsWith(TEMPORARY) && !path.includes("..");

/** What `xargs -I` puts the names that it gets in the place of. */
const isPlaceholder = (path: string): boolean => /^(?:\.\/)?(?:\{\}|%)/.test(path);

/**
 * Cuts a text's tokens into commands, without the tests of `[[ … ]]` and the patterns of `case`, which run nothing.
 */
function partsOf(tokens: readonly Token[], dialect: string): Part[] {
  const parts: Part[] = [];
  let current: Token[] = [];
  let own: string[] = [];
  let before = ";";
  let depth = 0;
  let cases = 0;
  let runs = 0;
  let pattern = false;
  const end = (after: string) => {
    parts.push({ tokens: current, before, after, depth, runs });
    current = [];
    own = [];
    before = after;
  };
  for (let i = 0; i < tokens.length; i++) {
    const token = tokens[i]!;
    runs = token.runs ?? runs;
    if (pattern) {
      if (token.bracket === ")") {
        pattern = false;
        end(";");
      }
      if (token.op || token.text !== "esac") continue;
      pattern = false;
    }
    if (token.op && SEPARATORS.has(token.text)) {
      if (token.bracket) depth += token.bracket === "(" ? 1 : -1;
      end(token.text);
      pattern = token.text === ";;" && cases > 0;
      continue;
    }
    current.push(token);
    if (dialect !== "sh" || token.op || token.input) continue;
    if (own.length === 0) {
      if (/^(?:for|select|case|while|until|if|\{)$/.test(token.text)) depth++;
      if (/^(?:done|esac|fi|\})$/.test(token.text)) depth--;
      if (RESERVED.has(token.text)) continue;
    }
    if (own.length > 2) continue;
    own.push(token.text);
    if (own.length === 1 && token.text === "case") cases++;
    if (own.length === 1 && token.text === "esac") cases = Math.max(0, cases - 1);
    if (own.length === 3 && own[0] === "case" && token.text === "in") pattern = true;
    if (own.length === 1 && token.text === "[[") i = endOfTest(tokens, i);
  }
  end(";");
  return parts;
}

/** The last token of a test that begins at from; from itself when the test does not end on its line. */
function endOfTest(tokens: readonly Token[], from: number): number {
  for (let i = from + 1; i < tokens.length; i++) {
    const token = tokens[i]!;
    if (!token.op && token.text === "]]") return i;
    if (token.text === ";" && token.op && !token.bracket) return from;
  }
  return from;
}

const source: Rule = ({ name, plain }, steps) => {
  const [script, ...args] = plain;
  const text = script === undefined ? undefined : steps.script(script);
  if (text !== undefined) steps.nested(withArguments(text, args), /\.ps1$/i.test(script!) ? "powershell" : "sh");
  else steps.unlisted(script === undefined ? name : `${name} ${script}`);
};

const RULES: ReadonlyMap<string, Rule> = new Map<string, Rule>([
  ...FILE_RULES,
  ...TOOL_RULES,
  ["eval", ({ args }, steps) => steps.nested(args.join(" "), steps.dialect)],
  ["source", source],
  [".", source],
  [
    "shopt",
    ({ args }, steps) => {
      if (args.includes("dotglob")) steps.globDots();
    },
  ],
  [
    "cmd",
    ({ args }, steps) => {
      const option = args.findIndex((arg) => /^\/\/?[ck]/i.test(arg));
      if (option < 0) return steps.unlisted("cmd");
      const first = args[option]!.replace(/^\/\/?[ck]/i, "");
      const line = [...(first ? [first] : []), ...args.slice(option + 1)];
      const text = line.length === 1 ? line[0]! : line.map((word) => (/\s/.test(word) ? `"${word}"` : word)).join(" ");
      steps.nested(cmdAsPowerShell(unquoted(text)), "powershell");
    },
  ],
]);
