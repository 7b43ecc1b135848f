// What an agent's shell command would write, found by reading it and never by running it. This is the walk over
// a command text; what single programs write is told by the rules in the files beside it. The analysis leans to
// the safe side: a text that it cannot read, a program that nobody described and a path that a variable hides
// never count as writing nothing.

import { quoteWords } from "../../env.js";
import { CODE_RULE, INTERPRETERS } from "./code.js";
import {
  type Command,
  copyTargets,
  given,
  pathish,
  type Rule,
  type ShellOptions,
  type Steps,
  type WriteOptions,
  wordSet,
} from "./command.js";
import { FILE_RULES } from "./files.js";
import { harmless, readsOnly, runsProgram } from "./known.js";
import { assignment, commandOf, type Part, partsOf, RESERVED, sorted, textOf } from "./parts.js";
import { DESIGN_NAME, endsInOneOf, isDesignFile, lastName, VARIABLES, VESK_FOLDER, VESK_NAME } from "./paths.js";
import { isTemporary, Places } from "./places.js";
import { bounded, type Deed, KEEPS_CONTENT, listed, PLACEHOLDERS, type Search, searchesOf } from "./search.js";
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
    places: new Places(options),
    searches: [],
    functions: new Set(),
    dotglob: false,
    written: new Set(),
    texts: new Map(),
    scripts: new Map(),
  };
  const { writes } = new Reading(command, dialect, options, depth, whole);
  const all = bounded(whole.searches);
  for (const unseen of writes.unseen) {
    unseen.searches ??= all;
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

const PIPES = wordSet("| |&");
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

/** Words of loops and cases, after which nothing runs. */
const NO_COMMAND = wordSet("for select case esac done fi in");

const CHANGES_FOLDER = wordSet("cd chdir pushd popd set-location push-location pop-location sl");

const SHELLS = wordSet("sh bash zsh dash ksh fish");
/** Their options that take the next word, also at the end of joined ones: `-euo pipefail`. */
const SHELL_VALUE = /^(?:[-+][a-zA-Z]*[oO]|--(?:rcfile|init-file))$/;
const POWERSHELLS = wordSet("pwsh powershell");

/** Programs that change what is in the files they are given. */
const CHANGES = wordSet("tee sed gsed perl truncate dd");

/** Programs that write into the current folder whatever files they are given. */
const FILLS_HERE =
  wordSet(`split csplit cc gcc g++ c++ clang clang++ as ld make ninja cmake ar jar cpio unar unrar cabextract
  pdflatex xelatex lualatex latexmk iverilog`);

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

/** The program that a script names as its own, with its options. */
const SHEBANG = /^#!\s*(?:\S*\/env\s+(?:-S\s+)?)?(?:\S*\/)?([\w.+-]+[^\r\n]*)/;

/** Names of writers, for a text that cannot be read. */
const SH_WRITER_NAME = />|\b(?:sed|perl|tee|cp|mv|rm|dd)\b/;
const PS_WRITER_NAME = new RegExp(
  String.raw`>|\b(?:(?:Set|Add|Clear)-Content|(?:Remove|Copy|Move|Rename|New)-Item|Out-File|Tee-Object|` +
    String.raw`del|erase|rename|xcopy|robocopy|mklink|replace|expand)\b`,
  "i",
);

/** What is written there is thrown away or seen at once. */
const IS_SHOWN = /^\/dev\/(?:null|tty|std(?:out|err))$/;

const ONE_VARIABLE = /^(?:\$\{[^{}]*\}|\$\([\s\S]*\)|`[^`]*`|[$@](?:env:)?\w+|\$[@*])$/i;

const FUNCTION = /(?<![\w-])([\w-]{1,60})[ \t]*\(\s*\)\s*\{|\bfunction\s+([\w-]{1,60})/g;

/** What is known of the whole command, with all that is nested in it. */
interface Whole {
  places: Places;
  searches: Search[];
  /** Functions that it defines, in lower case. */
  functions: Set<string>;
  /** Whether `*` stands for names with a dot, too. */
  dotglob: boolean;
  /** Every path that it writes, temporary ones too; a variable in one stands as a pattern. */
  written: Set<string>;
  /** Texts of files that it writes, as far as they are known. */
  texts: Map<string, string>;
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

/** One command text, read once. */
class Reading implements Steps {
  readonly writes = noWrites();
  private readonly places: Places;
  /** Where this pipeline's searches begin in the list of all. */
  private pipeline = 0;
  /** Searches of the present command's substitutions. */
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
    this.places = whole.places;
    const namesDesign = DESIGN_NAME.test(text);
    const inner: string[] = [];
    const tokens = words(text, dialect, inner);
    if (!tokens) {
      const writer = dialect === "sh" ? SH_WRITER_NAME : PS_WRITER_NAME;
      this.unlisted("a command Vesk could not read");
      if (namesDesign && writer.test(text)) this.wholesale("a command Vesk could not read");
    } else {
      if (dialect === "powershell" && DOTNET_WRITE.test(text)) {
        this.unlisted("a .NET file call");
        if (namesDesign) this.wholesale("a .NET file call");
      }
      for (const [, name, other] of text.matchAll(FUNCTION)) whole.functions.add((name ?? other)!.toLowerCase());
      this.parts(partsOf(tokens, dialect), inner);
    }
    for (const list of ["files", "folders", "removed"] as const)
      this.writes[list] = this.writes[list].filter((path) => path !== "");
  }

  // ---- the steps of the rules ----

  write(targets: readonly (string | null | undefined)[], by: string, options: WriteOptions = {}): undefined {
    for (const target of targets) {
      if (!target || IS_SHOWN.test(target)) continue;
      for (const path of this.places.expanded(target)) {
        const readings = this.places.everywhere(path);
        if (by === "mkdir") for (const reading of readings) this.places.make(reading);
        if (by !== "mkdir" && !ONE_VARIABLE.test(path))
          for (const reading of readings) this.whole.written.add(reading.replace(VARIABLES, "*"));
        const what = options.what?.(target) ?? `${by} on ${target}`;
        if (this.places.isHidden(path)) this.hidden(path, by, what, options);
        else {
          if (this.whole.dotglob && /[*?[]/.test(path)) this.unseen(by, options.deed ?? "edits", listed([path], true));
          for (const reading of readings) {
            if (isTemporary(reading)) continue;
            this.writes[options.folder ? "folders" : "files"].push(reading);
            if (options.exports) this.writes.exports.push(reading);
            if (!this.writes.by.has(reading)) this.writes.by.set(reading, by);
          }
        }
      }
    }
  }

  remove(targets: readonly string[], by: string, deed: Deed = "removes"): undefined {
    this.write(targets, by, { deed });
    for (const path of targets.flatMap((target) => (target ? this.places.expanded(target) : []))) {
      if (this.places.isHidden(path)) continue;
      const readings = this.places.everywhere(path).filter((reading) => !isTemporary(reading));
      this.writes.removed.push(...readings);
      if (readings.some((reading) => this.places.holdsProject(reading))) {
        this.write(["."], by);
        this.writes.removed.push(".");
      }
    }
  }

  unseen(what: string, deed: Deed, searches?: readonly Search[]): undefined {
    const known = searches && searches.length > 0 ? bounded(searches) : null;
    const told = known === null && this.writes.unseen.some((other) => other.searches === null && other.deed === deed);
    if (!told) this.writes.unseen.push({ what, deed, searches: known });
  }

  unlisted(what: string, paths: string[] = []): undefined {
    const readings = paths
      .flatMap((path) => this.places.expanded(path))
      .flatMap((path) => this.places.everywhere(path));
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
    const places = this.places.now;
    const writes = this.inner(text, dialect);
    this.places.now = places;
    return writes;
  }

  nested(text: string, dialect: "sh" | "powershell"): undefined {
    mergeWrites(this.writes, this.read(text, dialect));
  }

  sourced(text: string, dialect: "sh" | "powershell"): undefined {
    mergeWrites(this.writes, this.inner(text, dialect));
  }

  private inner(text: string, dialect: "sh" | "powershell"): ShellWrites {
    if (this.depth < MAX_DEPTH) return new Reading(text, dialect, this.options, this.depth + 1, this.whole).writes;
    return { ...noWrites(), unlisted: [{ what: "commands nested too deep", paths: [] }] };
  }

  expanded(words: readonly string[]): string[] {
    return words.flatMap((word) => this.places.expanded(word));
  }

  isOutside(path: string): boolean {
    return this.places.isOutside(path);
  }

  copies(sources: readonly string[], destination: string): string[] {
    const isFolder = (path: string) => this.places.everywhere(path).some((place) => this.options.isFolder?.(place));
    return this.places.expanded(destination).flatMap((folder) => copyTargets(sources, folder, isFolder));
  }

  // ---- the walk ----

  /** Reads the commands in their order, as each `cd` and each variable counts for those after it. */
  private parts(parts: readonly Part[], inner: readonly string[]): undefined {
    let run = 0;
    const substitutions = (end: number) => {
      const first = this.whole.searches.length;
      for (; run < end; run++) this.nested(inner[run]!, this.dialect);
      this.substituted = this.whole.searches.slice(first);
    };
    /** After `cd x &&` everything up to the end of that chain runs in x, or not at all. */
    let chain: { places: ReadonlySet<string>; depth: number } | undefined;
    let depth = 0;
    for (const part of parts) {
      const { tokens, before, after } = part;
      if (!PIPES.has(before)) this.pipeline = this.whole.searches.length;
      substitutions(part.runs);
      const places = this.places.now;
      this.command(tokens);
      if (places !== this.places.now) {
        if (after === "&&" && before !== "||" && !PIPES.has(before)) chain ??= { places, depth };
        else if (depth > 0 || before !== ";" || after !== ";" || !this.places.exist()) this.places.orIn(places);
      }
      depth = part.depth;
      if (chain && after !== "&&" && !PIPES.has(after) && depth <= chain.depth) {
        this.places.orIn(chain.places);
        chain = undefined;
      }
    }
    substitutions(inner.length);
  }

  /** A variable gets a text, which can change what programs run and where they write. */
  private assign(name: string, text: string, exported = false): undefined {
    if (KEEPS_FILES.test(name) && exported) this.unlisted(`${name}=${text}`, [text]);
    else if (!harmless(name, text, exported)) this.unlisted(`${name}=${text}`);
    this.places.assign(name, text, this.substituted);
  }

  /** A target that a variable, a splat or a substitution hides. */
  private hidden(path: string, by: string, what: string, { exports, deed = "edits" }: WriteOptions): undefined {
    if (isDesignFile(path.replace(VARIABLES, ""))) this.wholesale(what);
    const variable = /^(?:\.[/\\])*[$@]\{?(?:env:)?(\w+)/i.exec(path)?.[1];
    if (!exports && !KEEPS_CONTENT.test(by))
      this.unseen(what, deed, variable ? this.places.searchesOf(variable) : this.substituted);
    this.unlisted(what);
  }

  // ---- one command ----

  private command(tokens: readonly Token[]): undefined {
    const { args, redirected, input } = sorted(tokens, this.options.system ?? process.platform);
    this.write(redirected, "a redirection", { what: (target) => `a redirection to ${target}` });
    const places = this.places.now;
    const leading = this.skipLeading(args);
    if (leading === null) return;
    const left = args.slice(leading.index);
    if (leading.split !== undefined) return this.nested(`${leading.split} ${quoteWords(left.map(textOf))}`, "sh");
    const [program, ...rest] = this.dialect === "powershell" ? commandOf(left) : left;
    for (const { name, text } of leading.assigned) this.assign(name, text, program !== undefined);
    if (!program) return;
    const words = rest.map(textOf);
    if (program.text === "cat" && words.length === 0 && !/[$`]/.test(input)) this.keepText(tokens, redirected, input);
    const end = words.indexOf("--");
    const [word = program.text, ...others] = this.places.expanded(program.text);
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
    if (leading.moved) this.places.now = places;
  }

  /** A file that gets its whole text from a here-document, such as a script that the command then runs. */
  private keepText(tokens: readonly Token[], files: readonly string[], text: string): undefined {
    const [file, ...others] = files
      .flatMap((path) => this.places.expanded(path))
      .flatMap((path) => this.places.everywhere(path));
    if (
      file === undefined ||
      others.length > 0 ||
      text === "" ||
      tokens.some((token) => token.op && token.text.includes(">>"))
    )
      return;
    this.whole.texts.set(file, text);
    // what others wrote there before is gone
    this.whole.written.delete(file);
  }

  /** Where the program stands, after reserved words, assignments and wrappers; null when nothing runs. */
  private skipLeading(args: readonly Token[]): Leading | null {
    const leading: Leading = { index: 0, xargs: false, moved: false, assigned: [] };
    let i = 0;
    const enter = (folder: string) => {
      this.places.enter(folder);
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
    const { name, args } = command;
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
    const known = this.writes.unlisted.length;
    this.described(command);
    // What may write may do so to the files that it is given.
    if (command.xargs && this.writes.unlisted.length > known) this.unseen(`xargs ${name}`, "edits", this.piped());
  }

  /** Runs a program that has no rule in the tables. */
  private described(command: Command): undefined {
    const { name, args, plain } = command;
    if (CHANGES_FOLDER.has(name))
      return this.places.enter(
        args.find((arg) => arg === "-" || !arg.startsWith("-")) ?? (name.startsWith("pop") ? "-" : "~"),
      );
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
      for (const variable of plain) this.places.fill(variable, [...this.piped(), ...this.substituted]);
    if (readsOnly(name, args, this.dialect) && !/[/\\$`]/.test(command.word.replace(/^(?:\/usr)?\/bin\//, ""))) return;
    // Its body was read where it stands.
    if (this.whole.functions.has(name)) return;
    const interpreter = /[/\\]/.test(command.word) && SHEBANG.exec(this.script(command.word) ?? "")?.[1];
    if (interpreter && !command.xargs)
      return this.nested(`${interpreter} ${quoteWords([command.word, ...args])}`, "sh");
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
      from: search.from.flatMap((from) => this.places.expanded(from)).flatMap((from) => this.places.searched(from)),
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

  private shell({ name, args, input, xargs }: Command): undefined {
    let start = 0;
    while (/^[-+]/.test(args[start] ?? "")) start += SHELL_VALUE.test(args[start]!) ? 2 : 1;
    const [first, ...rest] = args.slice(start);
    const isText = args.slice(0, start).some((arg) => /^-[a-zA-Z]*c[a-zA-Z]*$/.test(arg));
    let text: string | undefined;
    let passed: readonly string[] = [];
    if (isText && first !== undefined) {
      text = first;
      passed = rest.slice(1);
    } else if (input) {
      text = input;
    } else {
      text = first === undefined ? undefined : this.script(first);
      passed = rest;
      if (text === undefined) return this.unlisted(first === undefined ? name : `${name} ${first}`);
    }
    const writes = this.read(withArguments(text, passed), "sh");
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
    const readings = this.places.expanded(path).flatMap((reading) => this.places.everywhere(reading));
    const texts = readings.map((reading) => this.whole.texts.get(reading) ?? this.options.read?.(reading));
    const found = [...new Set(texts.filter((text) => text !== null && text !== undefined))];
    if (found.length === 0) return undefined;
    this.whole.scripts.set(
      path,
      readings.flatMap((reading) => reading.split(/[/\\]/).filter((name) => name !== "" && name !== ".")),
    );
    return found.join("\n");
  }
}

const unquoted = (line: string): string => (/^"[\s\S]*"$/.test(line) && line.length > 1 ? line.slice(1, -1) : line);

/** A script with its numbered parameters replaced by what it is given. */
const withArguments = (text: string, args: readonly string[]): string =>
  args.length === 0
    ? text
    : text
        .replace(/\$(?:([1-9])|\{([1-9])\})/g, (parameter, a, b) => args[Number(a ?? b) - 1] ?? parameter)
        .replace(/"?\$(?:[@*]|\{[@*]\})"?/g, () => quoteWords(args));

/** What `xargs -I` puts the names that it gets in the place of. */
const isPlaceholder = (path: string): boolean => /^(?:\.\/)?(?:\{\}|%)(?:\/|$)/.test(path);

const source: Rule = ({ name, plain }, steps) => {
  const [script, ...args] = plain;
  const text = script === undefined ? undefined : steps.script(script);
  if (text !== undefined) steps.sourced(withArguments(text, args), /\.ps1$/i.test(script!) ? "powershell" : "sh");
  else steps.unlisted(script === undefined ? name : `${name} ${script}`);
};

/** bash's `shopt -s dotglob`, and zsh's `setopt`, which calls it by several names and in any case. */
const globs: Rule = ({ args }, steps) => {
  if (args.some((arg) => /^(?:dotglob|globdots)$/i.test(arg.replaceAll("_", "")))) steps.globDots();
};

const PARALLEL_VALUES =
  wordSet(`-j -P -a -n -N -L -X -C -d -I --jobs --arg-file --max-args --colsep --delimiter --delay --timeout
  --retries --joblog --results --tmpdir --workdir --wd`);

/** GNU parallel has a shell run its words, for each name that it gets or that stands after ":::". */
const parallel: Rule = ({ name, args }, steps) => {
  const { values } = given(args, PARALLEL_VALUES);
  steps.write(values("--joblog", "--results"), name);
  let start = 0;
  while (args[start]?.startsWith("-")) start += PARALLEL_VALUES.has(args[start]!) ? 2 : 1;
  const end = args.findIndex((arg, i) => i >= start && /^:::/.test(arg));
  const words = args.slice(start, end < 0 ? args.length : end);
  if (end >= 0) steps.search(listed(args.slice(end + 1)));
  if (words.length === 0) return steps.unlisted(name);
  const text = words.join(" ").replace(PLACEHOLDERS, "{}");
  steps.nested(`xargs -I{} sh -c ${quoteWords([text.includes("{}") ? text : `${text} {}`])}`, "sh");
};

const RULES: ReadonlyMap<string, Rule> = new Map<string, Rule>([
  ...FILE_RULES,
  ...TOOL_RULES,
  ["eval", ({ args }, steps) => steps.sourced(args.join(" "), steps.dialect)],
  ["source", source],
  [".", source],
  ["trap", ({ plain: [command] }, steps) => (command === undefined ? undefined : steps.nested(command, "sh"))],
  ["alias", ({ args }, steps) => steps.nested(args.map((arg) => /=([\s\S]*)$/.exec(arg)?.[1]).join("\n"), "sh")],
  ["parallel", parallel],
  ["shopt", globs],
  ["setopt", globs],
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
