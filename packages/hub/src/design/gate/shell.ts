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
import {
  DESIGN_NAME,
  documentNamed,
  endsInOneOf,
  HISTORY_NAME,
  holds,
  isDesignFile,
  isVeskDocument,
  lastName,
  leadsToVeskFolder,
  namesDesignFile,
  VESK_FOLDER,
  VESK_NAME,
} from "./paths.js";
import { TOOL_RULES } from "./tools.js";
import { PS_RULES, WINDOWS_RULES } from "./windows.js";
import { cmdAsPowerShell, type Dialect, type Token, words } from "./words.js";
import { mergeWrites, noWrites, type ShellWrites, writesAnything } from "./writes.js";

/** What one command text would write. */
export function shellWrites(
  command: string,
  dialect: "sh" | "powershell" = "sh",
  options: ShellOptions = {},
  depth = 0,
): ShellWrites {
  const whole: Whole = { places: new Set(), written: new Set(), scripts: new Map() };
  const { writes } = new Reading(command, dialect, options, depth, whole);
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

/** Programs that write nothing but their output. */
const READS =
  wordSet(`ls cat head tail less more grep egrep fgrep rg ag ack wc diff cmp comm file stat du df tree realpath
  readlink basename dirname pwd which whereis type echo printf true false test [ [[ ]] : date cal printenv uname whoami id
  hostname arch sw_vers cut tr paste join nl fold fmt column rev tac unexpand od hexdump strings md5 md5sum shasum sha1sum
  sha256sum sha512sum cksum sum jq seq expr bc sleep wait cd pushd popd export unset set alias unalias read local declare
  typeset readonly shift return exit break continue let ps pgrep lsof nproc mdls mdfind pdfinfo pdffonts man help history
  getconf locale tput zcat bzcat xzcat zgrep zless`);

const PS_READS =
  wordSet(`resolve-path split-path join-path sort-object where-object group-object compare-object out-string
  out-host out-null write-output write-host write-verbose foreach-object set-location push-location pop-location ls dir gci
  cat gc type echo sls select where ? % foreach sort measure cd sl pwd gl gi gp write cls clear try catch finally elseif`);
const PS_READ_VERB = /^(?:get|select|measure|test|format|convertto|convertfrom)-/;

const CHANGES_FOLDER = wordSet("cd chdir pushd set-location push-location sl");

const SHELLS = wordSet("sh bash zsh dash ksh fish");
const POWERSHELLS = wordSet("pwsh powershell");

/** Programs whose file arguments are written. */
const WRITERS =
  wordSet(`tee sed gsed perl cp install rsync ln mv rm unlink truncate shred dd touch mkdir rmdir chmod chown chgrp
  ditto`);

/** Programs that write into the current folder whatever files they are given. */
const FILLS_HERE =
  wordSet(`split csplit cc gcc g++ c++ clang clang++ as ld make ninja cmake ar jar cpio unar unrar cabextract
  pdflatex xelatex lualatex latexmk iverilog`);

const TEMP_DIR = /^\$(?:(?:env:)?(?:TMPDIR|TMP|TEMP)|RUNNER_TEMP|\{(?:TMPDIR|TMP|TEMP|RUNNER_TEMP)\})(?=[/\\]|$)/i;
const HERE = /^(?:\$PWD|\$\{PWD\}|\$\(pwd\)|`\s*pwd\s*`)(?=[/\\]|$)/;
const HOME = /^(?:~|\$HOME|\$\{HOME\}|\$env:(?:HOME|USERPROFILE))(?=[/\\]|$)/i;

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

const VARIABLES = /\$\{[^{}]*\}|\$\([^()]*\)|`[^`]*`|\$(?:env:)?\w+|\$[@*#?$!-]/gi;
const ONE_VARIABLE = /^(?:\$\{[^{}]*\}|\$\([\s\S]*\)|`[^`]*`|[$@](?:env:)?\w+|\$[@*])$/i;
const MAKES_TEMPORARY = /^(?:\$\(|`)\s*mktemp\b/;

/** Where a `cd` leads that a variable hides. */
const UNKNOWN_PLACE = "?";
const MAX_PLACES = 8;

/** What is known of the whole command, with all that is nested in it. */
interface Whole {
  /** Folders that some `cd` leads to. A command may fail, so the project's root always counts too. */
  places: Set<string>;
  /** Every path that it writes, temporary ones too; a variable in one stands as a pattern. */
  written: Set<string>;
  /** The scripts that were read, each with its name and the names of the folders on the way to it. */
  scripts: Map<string, string[]>;
}

/** One command text, read once. */
class Reading implements Steps {
  readonly writes = noWrites();
  readonly namesDesign: boolean;
  readonly namesVesk: boolean;
  /** Variables that hold temporary paths. */
  private readonly temporary = new Set<string>();
  private readonly assigned = new Set<string>();
  private veskVariables: ReadonlySet<string> | undefined;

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
      this.enterFolders(tokens);
      for (const command of inner) this.nested(command, dialect);
      for (const command of commandsOf(tokens, dialect)) this.command(command);
    }
    for (const list of ["files", "folders", "removed"] as const)
      this.writes[list] = this.writes[list].filter((path) => path !== "");
  }

  // ---- the steps of the rules ----

  write(targets: readonly (string | null | undefined)[], by: string, options: WriteOptions = {}): undefined {
    for (const target of targets) {
      if (!target) continue;
      const path = this.named(target);
      if (by !== "mkdir" && !ONE_VARIABLE.test(path))
        for (const reading of [path, ...this.everywhere(path)]) this.whole.written.add(reading.replace(VARIABLES, "*"));
      if (this.isTemporary(target)) continue;
      if (path.startsWith("@") || isHidden(path)) {
        this.hidden(path, options.what?.(target) ?? `${by} on ${target}`, options);
        continue;
      }
      for (const reading of [path, ...this.elsewhere(path)]) {
        this.writes[options.folder ? "folders" : "files"].push(reading);
        if (!this.writes.by.has(reading)) this.writes.by.set(reading, by);
      }
    }
  }

  remove(targets: readonly string[], by: string): undefined {
    this.write(targets, by);
    for (const target of targets) {
      if (!target || this.isTemporary(target)) continue;
      const path = this.named(target);
      if (isHidden(path)) continue;
      this.writes.removed.push(path, ...this.elsewhere(path));
      if ([path, ...this.everywhere(path)].some((reading) => this.holdsProject(reading))) {
        this.write(["."], by);
        this.writes.removed.push(".");
      }
    }
  }

  unlisted(what: string, paths: string[] = []): undefined {
    this.writes.unlisted.push({ what, paths });
  }

  wholesale(what: string): undefined {
    this.writes.wholesale ??= what;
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
      (this.options.isFolder !== undefined && [path, ...this.everywhere(path)].some(this.options.isFolder));
    return copyTargets(sources, this.named(destination), isFolder);
  }

  // ---- paths ----

  /** Follows every `cd` before anything is judged: what stands in a substitution runs after them, too. */
  private enterFolders(tokens: readonly Token[]): undefined {
    for (let i = 0; i < tokens.length; i++) {
      if (tokens[i]!.op || !CHANGES_FOLDER.has(tokens[i]!.text.toLowerCase())) continue;
      while (/^-./.test(tokens[i + 1]?.text ?? "")) i++;
      const folder = tokens[i + 1];
      if (folder?.text !== "-") this.enter(!folder || folder.op ? "~" : folder.text);
    }
  }

  private enter(folder: string): undefined {
    const path = this.named(folder);
    if (leadsToVeskFolder(path)) this.whole.places.add(path);
    for (const place of [".", ...this.whole.places]) {
      if (this.whole.places.size >= MAX_PLACES || isHidden(path)) this.whole.places.add(UNKNOWN_PLACE);
      else this.whole.places.add(joined(place, path));
    }
  }

  private isTemporary(target: string): boolean {
    if (/(?:^|[/\\])\.\.(?:[/\\]|$)/.test(target)) return false;
    const variable = /^\$\{?(\w+)\}?(?=[/\\]|$)/.exec(target)?.[1];
    if (variable !== undefined && this.temporary.has(variable)) return true;
    return TEMP_DIR.test(target) && !(variable !== undefined && this.assigned.has(variable));
  }

  /** A path without the names that a shell has for the current and the home folder. */
  private named(target: string): string {
    return target.replace(HERE, ".").replace(HOME, () => homedir());
  }

  /** What a relative path names after each `cd` so far. */
  private everywhere(path: string): string[] {
    if (isRooted(path)) return [];
    return [...this.whole.places].map((place) =>
      place === UNKNOWN_PLACE ? path.replace(/^(?:\.\.?[/\\])+|^\.\.$/, "") || "." : joined(place, path),
    );
  }

  /** Those of them that tell more than the path itself: a way up and out of a folder, or into the documents' folder. */
  private elsewhere(path: string): string[] {
    if (this.whole.places.size === 0) return [];
    const up = /(?:^|[/\\])\.\.(?:[/\\]|$)/.test(path);
    return [...new Set(this.everywhere(path))].filter((reading) => up || leadsToVeskFolder(reading));
  }

  /** Whether a path takes the whole project along. */
  private holdsProject(path: string): boolean {
    const { root } = this.options;
    if (root === undefined) return /^\.\.(?:[/\\]\.\.)*[/\\]?$/.test(path);
    return path !== "." && holds(resolve(root, path), root);
  }

  /** A target that a variable, a splat or a substitution hides. */
  private hidden(path: string, what: string, options: WriteOptions): undefined {
    const rest = path.replace(VARIABLES, "");
    const whole = ONE_VARIABLE.test(path);
    if (isDesignFile(rest) || (whole && !options.exports && this.namesDesign)) this.wholesale(what);
    const document = isVeskDocument(`${VESK_FOLDER}/${lastName(rest)}`) && this.namesVesk;
    if (document || HISTORY_NAME.test(path) || documentNamed(path.replace(VARIABLES, "*")) || this.holdsVeskPath(path))
      this.veskDocuments(what);
    this.unlisted(what);
  }

  /** Whether a path uses a variable that was set to a path in the documents' folder. */
  private holdsVeskPath(path: string): boolean {
    if (!this.namesVesk) return false;
    this.veskVariables ??= new Set(
      [
        ...this.text.matchAll(/\b(\w{1,60})=["']?[^\s;"']{0,200}\.gavrovesk\b/gi),
        ...this.text.matchAll(/\b(?:for|foreach)\s*\(?\$?(\w{1,60})\s+in\s[^;\n]{0,200}\.gavrovesk\b/gi),
      ].map(([, name]) => name!),
    );
    return [...path.matchAll(/\$\{?(\w+)/g)].some(([, name]) => this.veskVariables!.has(name!));
  }

  // ---- one command ----

  private command(tokens: readonly Token[]): undefined {
    const { args, redirected, input } = sorted(tokens, this.options.system ?? process.platform);
    const leading = this.skipLeading(args);
    if (leading === null) {
      // `command -v` only looks a program up, but its redirection may still hit what matters.
      const files = redirected.filter((path) => namesDesignFile(path) || documentNamed(this.named(path)));
      this.write(files, "a redirection");
      return;
    }
    this.write(redirected, "a redirection", { what: (target) => `a redirection to ${target}` });
    const left = args.slice(leading.index);
    const [program, ...rest] = this.dialect === "powershell" ? commandOf(left) : left;
    if (leading.split !== undefined) {
      this.nested(`${leading.split} ${quoteWords(args.slice(leading.index).map((token) => token.text))}`, "sh");
      return;
    }
    if (!program) return;
    const words = rest.map((token) => token.text);
    const end = words.indexOf("--");
    this.run({
      word: program.text,
      name: lastName(program.text)
        .toLowerCase()
        .replace(/\.exe$/, ""),
      args: words,
      listed: rest.map((token) => token.list === true),
      plain: words.filter((word, i) => !word.startsWith("-") || (end >= 0 && i > end)),
      input,
      xargs: leading.xargs,
    });
  }

  /** Where the program stands, after reserved words, assignments and wrappers; null when nothing runs. */
  private skipLeading(args: readonly Token[]): { index: number; xargs: boolean; split?: string } | null {
    let xargs = false;
    let i = 0;
    for (; i < args.length; i++) {
      const word = args[i]!.text;
      if (RESERVED.has(word) || this.assignment(word)) continue;
      if (word === "function") {
        i++;
        continue;
      }
      const name = lastName(word);
      const values = WRAPPERS.get(name);
      if (!values) break;
      if (name === "xargs") xargs = true;
      for (; i + 1 < args.length; i++) {
        const option = args[i + 1]!.text;
        if (name === "command" && /^-[pvV]*[vV]/.test(option)) return null;
        const value = args[i + 2]?.text ?? "";
        const split = name === "env" ? /^(?:-[a-z0]*S|--split-string(?:=|$))([\s\S]*)$/.exec(option) : null;
        if (split) return { index: i + (split[1] ? 2 : 3), xargs, split: split[1] || value };
        if (/^(?:-C|-D|--chdir)$/.test(option) && values.has(option)) this.enter(value);
        if (option.startsWith("--chdir=")) this.enter(option.slice("--chdir=".length));
        if (!option.startsWith("-") && !/^\d+(?:\.\d+)?[smhd]?$/.test(option)) break;
        if (values.has(option)) i++;
      }
    }
    return { index: i, xargs };
  }

  private assignment(word: string): boolean {
    const [, name, value] = /^([A-Za-z_]\w*)(?:\[[^\]]*\])?\+?=([\s\S]*)$/.exec(word) ?? [];
    if (name === undefined) return false;
    if (MAKES_TEMPORARY.test(value!) && !this.assigned.has(name)) this.temporary.add(name);
    else this.temporary.delete(name);
    this.assigned.add(name);
    return true;
  }

  private run(command: Command): undefined {
    const { name, args } = command;
    const rules: (Rule | undefined)[] = [
      WINDOWS_RULES.get(name),
      this.dialect === "powershell" ? PS_RULES.get(name) : undefined,
    ];
    if (!rules[0] && !rules[1] && NO_COMMAND.has(name)) return;
    rules.push(RULES.get(name));
    for (const rule of rules) {
      const found = rule ? rule(command, this) : "pass";
      if (found === "pass") continue;
      if (found) this.marked(command, found);
      return;
    }
    if (SHELLS.has(name)) return this.shell(command);
    if (POWERSHELLS.has(name)) return this.powershell(command);
    if (INTERPRETERS.test(name)) {
      CODE_RULE(command, this);
      return;
    }
    if (/^(?:export|local|declare|readonly|typeset)$/.test(name)) for (const arg of args) this.assignment(arg);
    if (READS.has(name)) return;
    if (this.dialect === "powershell" && (PS_READS.has(name) || PS_READ_VERB.test(name))) return;
    // Asking any program for its version or its help writes nothing.
    if (args.length === 1 && /^--(?:version|help)$/.test(args[0]!) && !/[/\\$`]/.test(command.word)) return;
    const paths = pathish(args);
    // Paths outside the project excuse a program only when it surely writes nowhere else.
    const last = command.plain.at(-1);
    const stray =
      last !== undefined && args.at(-1) === last && pathish([last]).length === 0 && !/^\d+$|:\/\//.test(last);
    const own = /^(?!\/|~|\$|[A-Za-z]:).*[/\\]/.test(command.word);
    // An argument of several words may be a command.
    const line = args.some((arg) => /\s/.test(arg));
    if (paths.length > 0 && (own || stray || line || FILLS_HERE.has(name))) paths.push(".");
    this.unlisted(name, paths);
  }

  /** A command whose rule told the files it writes. */
  private marked({ name, xargs }: Command, targets: readonly string[]): undefined {
    const what = xargs ? `xargs ${name}` : name;
    if (xargs && WRITERS.has(name) && this.namesDesign) this.wholesale(what);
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
    if (xargs && this.namesDesign && writesAnything(writes)) this.wholesale(`xargs ${name}`);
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

  /** A script's text. After a `cd` it may be one of several; what any of them writes counts. */
  script(path: string): string | undefined {
    const named = this.named(path);
    const readings = [named, ...this.everywhere(named)];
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

const isHidden = (path: string): boolean => /[$`]/.test(path);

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

/** Cuts a text's tokens into commands, without the tests of `[[ … ]]` and the patterns of `case`, which run nothing. */
function commandsOf(tokens: readonly Token[], dialect: string): Token[][] {
  const commands: Token[][] = [];
  let current: Token[] = [];
  let own: string[] = [];
  let cases = 0;
  let pattern = false;
  for (let i = 0; i < tokens.length; i++) {
    const token = tokens[i]!;
    if (pattern) {
      if (token.bracket === ")") {
        pattern = false;
        commands.push(current);
        current = [];
        own = [];
      }
      if (token.op || token.text !== "esac") continue;
      pattern = false;
    }
    if (token.op && SEPARATORS.has(token.text)) {
      commands.push(current);
      current = [];
      own = [];
      pattern = token.text === ";;" && cases > 0;
      continue;
    }
    current.push(token);
    if (dialect !== "sh" || token.op || token.input || (own.length === 0 && RESERVED.has(token.text))) continue;
    if (own.length > 2) continue;
    own.push(token.text);
    if (own.length === 1 && token.text === "case") cases++;
    if (own.length === 1 && token.text === "esac") cases = Math.max(0, cases - 1);
    if (own.length === 3 && own[0] === "case" && token.text === "in") pattern = true;
    if (own.length === 1 && token.text === "[[") i = endOfTest(tokens, i);
  }
  commands.push(current);
  return commands.filter((command) => command.length > 0);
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
