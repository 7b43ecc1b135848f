// What one-line scripts and script files may write. Code is judged by patterns of its language and never resolved to
// the exact files: it may write, or it surely reads only. Scripts can be a megabyte long and are read on the hub's
// event loop, so no pattern here may look at the same text again and again.
import { quoteWords } from "../../env.js";
import { pathish, type Rule, type Steps } from "./command.js";
import { perlOptions } from "./files.js";
import { KNOWN_MODULES, readsOnly } from "./known.js";
import { DESIGN_NAME, isDesignFile, VESK_FOLDER, VESK_NAME } from "./paths.js";
import { type Deed, type Search, searchOf } from "./search.js";
import { kikit } from "./tools.js";

export const INTERPRETERS = /^(?:python[\d.]*|node|ruby|perl|php|deno|bun|osascript|[gmn]?awk)$/;

type Language = "python" | "js" | "ruby" | "perl" | "php" | "awk";

function languageOf(program: string): Language | undefined {
  if (program.startsWith("python")) return "python";
  if (program === "node" || program === "deno" || program === "bun") return "js";
  if (program === "ruby" || program === "perl" || program === "php") return program;
  return program.endsWith("awk") ? "awk" : undefined;
}

/** Any of some patterns, given as the alternatives of one. */
const any = (...patterns: RegExp[]): RegExp => new RegExp(patterns.map(({ source }) => source).join("|"));

/** A quoted mode that writes, such as "wb" or "r+". */
const MODE = /["'][rbtU]*[wax+][waxrbt+]*["']/;
/** The same, or one that a variable holds. */
const PYTHON_MODE = any(MODE, /,\s*(?:mode\s*=\s*)?[A-Za-z_]\w*\s*(?:,|$)/);

/** Whether the arguments of some call hold a pattern. */
function callHolds(code: string, call: RegExp, argument: RegExp): boolean {
  const calls = new RegExp(call.source, "g");
  while (calls.exec(code)) {
    const start = calls.lastIndex;
    const end = callEnd(code, start);
    if (argument.test(code.slice(start, end))) return true;
    if (code[end] === ")") calls.lastIndex = end;
  }
  return false;
}

const LONGEST_CALL = 400;

function callEnd(code: string, start: number): number {
  const stop = Math.min(code.length, start + LONGEST_CALL);
  for (let i = start, depth = 0; i < stop; i++) {
    if (code[i] === "(") depth++;
    else if (code[i] === ")" && depth-- === 0) return i;
  }
  return stop;
}

/** KiCad's own ways to save a board or a footprint from Python. */
const KICAD_SAVE = /\b(?:SaveBoard|FootprintSave)\s*\(|\.[Ss]ave\s*\(/;

const PYTHON = any(
  /\.(?:write|write_text|write_bytes|writelines|touch|mkdir|unlink|rmdir|rename|symlink_to|hardlink_to|chmod|savefig|tofile|to_file|extractall)\s*\(/,
  /\b(?:runpy|importlib(?!\.(?:util|metadata)\b)|exec_module|create_subprocess_\w+|posix_spawn\w*)\b/,
  /\bos\.(?:remove|unlink|rmdir|removedirs|renames?|replace|mkdir|makedirs|system|popen|spawn\w*|exec\w*|truncate|link|symlink|chmod|chown|utime|mkfifo|open)\b/,
  /\bfrom\s+os\s+import\s+(?!path\b|environ\b|getenv\b)/,
  /\bbasicConfig\s*\([^()\n]{0,200}\bfilename\b/,
  /\bshutil(?:\.(?!which\b|disk_usage\b|get_)|\s+(?:as|import)\b)/,
  /\b(?:subprocess|pty|mkstemp|urlretrieve|sqlite3|ZipFile|TarFile|tarfile|FileHandler|FileIO|fileinput|shelve|dbm)\b/,
  /\.to_(?:csv|excel|json|parquet|pickle|feather|hdf|html|latex|markdown|sql|xml)\s*\(/,
  /\b(?:np|numpy)\.save\w*\s*\(/,
  /(?<![.\w])(?:exec|eval|__import__)\s*\(/,
  /\btempfile\.\w+\([^()\n]{0,200}\bdir\s*=/,
  // A text's has two arguments, a path's one.
  /\.replace\s*\((?:[^(),'"\n]|'[^'\n]{0,200}'|"[^"\n]{0,200}"|\([^()\n]{0,200}\)){1,200}\)/,
  /=\s*open\s*(?:[;\n]|$)/,
  KICAD_SAVE,
  // KiCad's plots, drill files, reports and libraries.
  /\b(?:OpenPlotfile|CreateDrill\w*|CreateMap\w*|WriteDRCReport|Export\w+|Footprint(?:Delete|LibCreate|LibDelete))\s*\(/,
);

const JS = any(
  /\b(?:writeFile|appendFile|createWriteStream|mkdir|mkdtemp|rmdir|rm|unlink|rename|copyFile|cp|symlink|truncate|utimes|chmod|chown|link|open)(?:Sync)?\s*\(/,
  /\b(?:writeFile|appendFile|createWriteStream)/,
  /\bchild_process\b|\bexecSync\b|\bexecFile|\bspawn|\bBun\.(?:write|spawn)/,
  /\bDeno\.(?:write|create|open|mkdir|remove|rename|copyFile|truncate|symlink|link|chmod|run\b|Command\b)/,
  /(?<![.\w])(?:exec|eval|Function)\s*\(/,
  /\bimport\s*\(\s*[^"'\s]/,
);

const RUBY = any(
  /\bFile\.(?:write|binwrite|delete|unlink|rename|symlink|link|chmod|truncate)\b|\b(?:FileUtils|IO\.(?:bin)?write|Dir\.(?:mkdir|rmdir|delete|unlink)|Open3|PTY)\b/,
  /(?:(?<![.\w])|\bKernel\.)(?:system|spawn|exec|eval)\b/,
  /%x[[({]|`|\b(?:require_relative|load)\b/,
  // Ruby's calls may go without brackets.
  /\b(?:File\.(?:open|new)|(?<!\.)open)[ (][^\n;]{0,200}["'][wa]/,
);

const PERL = any(
  /\bopen\b\s*\(?\s*(?:my\s+)?[^,;\n]{1,80},\s*["']?\s*(?:\+?[>|]|\+<)/,
  /\b(?:unlink|rename|mkdir|rmdir|symlink|link|truncate|chmod|system|exec|qx|eval|sysopen|utime)\b/,
  /\bFile::(?:Copy|Path|Temp)\b|\bIO::File\b|`|\b(?:do|require)\s*["']/,
);

const PHP = any(
  /\b(?:file_put_contents|unlink|rename|mkdir|rmdir|copy|symlink|touch|chmod|shell_exec|passthru|proc_open|popen|system|exec|eval)\s*\(/,
  /`|\b(?:include|require)(?:_once)?\b/,
);

const AWK = any(/\|\s*"|"\s*\|\s*getline|\bsystem\s*\(|-i\s*inplace/);

/** Code that may write files or run other programs. */
const MAY_WRITE: Readonly<Record<Language, (code: string) => boolean>> = {
  python: (code) => PYTHON.test(code) || callHolds(code, /\bopen\s*\(/, PYTHON_MODE),
  js: (code) => JS.test(code),
  ruby: (code) => RUBY.test(code) || callHolds(code, /\bFile\.(?:open|new)\s*\(/, /["'][wa]/),
  perl: (code) => PERL.test(code),
  php: (code) => PHP.test(code) || callHolds(code, /\bfopen\s*\(/, MODE),
  awk: (code) => AWK.test(code) || awkPrintsToFile(code),
};

/** Whether awk prints into a file. A ">" in brackets compares, and one in a text is none. */
function awkPrintsToFile(code: string): boolean {
  // Texts, and the patterns that stand where no value can be divided.
  let bare = code.replace(/"(?:\\.|[^"\\\n])*"?|(?<![\w)\]"$]\s{0,9})\/(?:\\.|[^/\\\n])*\/?/g, '""');
  for (let depth = 0; depth < 3; depth++) bare = bare.replace(/\([^()]*\)/g, "");
  return bare.split(/[;|]/).some((statement) => {
    const print = statement.search(/\bprintf?\b/);
    return print >= 0 && statement.indexOf(">", print) >= 0;
  });
}

const WRITE_CALLS = any(
  /(?:write|writeFile|write_text|write_bytes|writelines|writeFileSync|\.to_file)\s*\(/,
  /\b(?:unlink|remove|rename|replace|rmSync|renameSync|copyFile)\w*\s*\(/,
  />\s*["']?[\w./-]*\.kicad_|\bprint\s*>/,
  /\bfileinput\b/,
  // Python's copies onto a design file that lies in no temporary folder.
  /\bshutil\.(?:copy\w*|move)\s*\([^()\n]{0,200},\s*["'](?!\/(?:tmp|var)\/)[^"'\n]{0,200}\.kicad_/,
  KICAD_SAVE,
);

/** A call that writes files, in any language. */
const holdsWriteCall = (code: string): boolean => WRITE_CALLS.test(code) || callHolds(code, /open\s*\(/, MODE);

/** Writing to the terminal writes no file. */
const withoutOutput = (code: string): string =>
  code
    .replace(/(?:\b(?:sys|process)\.|\$)?\bstd(?:out|err)(?:\.buffer)?\.write(?:lines)?\b/gi, "print")
    .replace(/>\s{0,9}"\/dev\/std(?:out|err)"/g, "");

/** A file that is only read, or opened for no more. */
const READ =
  /\b(?:(?<!\.)open\(\s*[bfru]?["'][^"'\n]{1,200}["']\s*(?:,\s*["']r[bt]?["']\s*)?(?:,\s*(?:encoding|newline|errors)\s*=\s*["'][^"'\n]{0,20}["']\s*)*\)|Path\(\s*["'][^"'\n]{1,200}["']\s*\)\.read_(?:text|bytes)\b|readFile(?:Sync)?\(\s*["'`][^"'`\n]{1,200}["'`][^()\n]{0,60}\))/g;

/** A file that was read is opened again, to be written. */
const REOPENED = /\bopen\(\s*\w{1,60}\.name\s*,\s*["'][rbtU]*[wax+]/;

const withoutReads = (code: string): string => code.replace(READ, "read");

// ---- programs that code runs ----

const CHILD =
  /(?:\b(?:subprocess|os|require\(\s?["'](?:node:)?child_process["']\s?\))\.)?\b(?:run|call|check_call|check_output|Popen|getoutput|system|popen|execSync|execFileSync|spawnSync)\(\s{0,9}/g;
/** Its arguments, as far as they are plain texts: a command, its words in a list, or a program and a list. */
const TEXT = String.raw`(?:"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*')`;
const LIST = String.raw`\[\s*(?:${TEXT}\s*(?:,\s*)?)*\]`;
const PLAIN = new RegExp(String.raw`${LIST}|${TEXT}(?=\s*[,)])(?:\s*,\s*${LIST})?`, "y");
const CHILD_MODULE =
  /\bimport\s+(?:\w+\s*,\s*)*subprocess\b(?!\s+as)|\bfrom\s+subprocess\s+import\s+[\w, ]+|\{[\w\s,]*\}\s*(?:=\s*require\(|from)\s*["'](?:node:)?child_process["']/g;
const MOST_CHILDREN = 20;

/**
 * Code without the programs that it runs, as far as they are named in plain text: each is read as a command of its own.
 */
function withoutChildren(code: string, steps: Steps): string {
  let left = "";
  let from = 0;
  let children = 0;
  let plain = true;
  for (const call of code.matchAll(CHILD)) {
    PLAIN.lastIndex = call.index + call[0].length;
    const [given] = PLAIN.exec(code) ?? [];
    if (given === undefined || ++children > MOST_CHILDREN) {
      plain = false;
      continue;
    }
    const texts = [...given.matchAll(new RegExp(TEXT, "g"))].map(([text]) => text.slice(1, -1).replace(/\\(.)/g, "$1"));
    steps.nested(given.endsWith("]") ? quoteWords(texts) : texts.join(" "), "sh");
    left += `${code.slice(from, call.index)}print(`;
    from = call.index + call[0].length + given.length;
  }
  left += code.slice(from);
  return plain && children > 0 ? left.replace(CHILD_MODULE, "") : left;
}

// ---- what code finds, and changes ----

const LISTS =
  /\bPath\(\s*(?:(["'])([^"'\n]{0,200})\1)?\s*\)\.(?:r?glob|iterdir|walk)\b|(?:(?<!\bast\.)\bwalk|\b(?:listdir|scandir|readdir(?:Sync)?|Dir\.(?:entries|children)|Find\.find)|(?<![.\w])find)\s*\(\s*(?:(["'])([^"'\n]{0,200})\3)?|(?<!\bglob)\.(?:rglob|iterdir|glob)\s*\(/g;

/** What takes a file by its name, or asks for what only a path has. */
const OF_FILE =
  /\b(?:open|Path|path\.join|path\.resolve|(?:read|write|append)File(?:Sync)?|os\.\w+|unlink(?:Sync)?|rm(?:Sync)?)\s*\((?=([^()\n]{1,200}))|\b(\w{1,60})\.(?:read_text|write_text|read_bytes|write_bytes|open|unlink|rename|name|is_file)\b/g;

/**
 * Where code asks for names: for their endings or patterns, or by a comparison with a file that it goes through. Other
 * texts, such as a part's value that it looks for in the files, limit no search.
 */
function askedIn(code: string): RegExp {
  const files = new Set([...code.matchAll(OF_FILE)].flatMap(([, args, name]) => name ?? args!.split(/\W+/)));
  const own = ["ext", ...loopNames(code).filter((name) => files.has(name))].join("|");
  const file = String.raw`(?:\b(?:${own})(?:\.(?:name|stem))?|\.suffix|\b(?:splitext|extname)\([^()\n]{0,100}\)(?:\[-?1\])?)(?:\.(?:lower|toLowerCase)\(\))?`;
  const text = String.raw`"[^"\n]{1,200}"|'[^'\n]{1,200}'`;
  const compared = String.raw`\s*(?:[=!]==?|(?:\bnot\s+)?\bin\b)\s*`;
  return new RegExp(
    [
      String.raw`\b(?:ends?_?with\??|r?glob|fnmatch\w*|(?:${own})\.(?:includes|match))\s*\(((?:[^()\n]|\([^()\n]{0,200}\)){1,200})`,
      String.raw`(?<!\bfor\s)${file}${compared}([([{][^)\]}\n]{1,200}|${text})`,
      String.raw`(${text})${compared}${file}(?![\w.([])`,
    ].join("|"),
    "gi",
  );
}

/** The names that a script asks for: `f.endswith(".txt")`, or `if not f.endswith(".txt"): continue`. */
function namesAsked(code: string): string[] {
  const lines = code.split(/[\n;]/);
  const asked = askedIn(code);
  return lines.flatMap((line, i) => {
    const whole = /:\s*$/.test(line) ? `${line} ${lines[i + 1] ?? ""}` : line;
    const skips = /\b(?:continue|next|return)\s*$/.test(whole);
    const tests = line.split(/\b(?:and|or)\b|&&|\|\|/).filter((test) => /\bnot\b|!/.test(test) === skips);
    const texts = tests.flatMap((test) => [...test.matchAll(asked)].map(([, a, b, c]) => (a ?? b ?? c)!));
    return texts.flatMap((text) =>
      [...text.matchAll(/["']\*{0,2}\/?(\*?[\w-]{0,60}\.\w[\w*]{0,20})["']/g)].map(([, name]) => name!),
    );
  });
}

/** The searches of a script. */
function codeSearches(code: string): Search[] {
  const from = [...code.matchAll(LISTS)].map(([, , path, , folder]) => path || folder || ".");
  if (from.length === 0) return [];
  const pruned = [...code.matchAll(/["'](\.git|\.gavrovesk|history\.git)["']/g)].map(([, name]) => name!);
  const names = namesAsked(code).filter((name) => !pruned.includes(name));
  return [searchOf([...new Set(from)], { names: names.map((name) => `*${name}`), pruned })];
}

/** Names that code compares with others, mostly to leave them out. */
const LEFT_OUT =
  /\b(?:not|if\s+\w{1,60})\s+in\s*[([{][^)\]}\n]{0,200}[)\]}]|[!=]==?\s*["'][^"'\n]{0,200}["']|["'][^"'\n]{0,200}["']\s+(?:not\s+)?in\b/g;

const DEEDS: readonly (readonly [Deed, RegExp])[] = [
  ["removes", /\b(?:remove|unlink|rmtree|rmdir|rm|rm_rf?)(?:Sync)?\s*\(/],
  ["moves", /\b(?:rename|renames|replace|move|mv)(?:Sync)?\s*\(/],
  ["edits", /\b(?:write_text|write_bytes|writeFile|truncate|appendFile)(?:Sync)?\s*\(/],
];

/** The variables of a code's loops, and those made of them. */
function loopNames(code: string): string[] {
  const loops =
    /\bfor\s*\(?\s*(?:const|let|var|my)?\s*\$?([\w\s,]{1,80}?)\s+(?:in|of)\b|\b(\w{1,60})\s*\)?\s*=>|\|(\w{1,60})\|/g;
  const names = new Set([...code.matchAll(loops)].flatMap(([, a, b, c]) => (a ?? b ?? c ?? "").split(/[\s,]+/)));
  for (const [, name, value] of code.matchAll(/\b(\w{1,60})\s*=\s*([^=\n;]{1,200})/g))
    if (/join|Path|resolve/.test(value!) && value!.split(/\W+/).some((word) => names.has(word))) names.add(name!);
  names.delete("");
  return [...names].slice(0, 50);
}

/** What code does to the files that it goes through one by one. */
function deedsOf(code: string): Deed[] {
  const names = loopNames(code);
  if (names.length === 0) return [];
  const one = new RegExp(`\\b(?:${names.join("|")})\\b`);
  const ofOne = (call: RegExp, argument = one) =>
    callHolds(code, call, argument) || new RegExp(`${one.source}\\.${call.source}`).test(code);
  const deeds = DEEDS.filter(([, call]) => ofOne(call)).map(([deed]) => deed);
  const opened = new RegExp(`^\\s*[^,]{0,200}${one.source}[^,]{0,200},\\s*(?:mode\\s*=\\s*)?${MODE.source}`);
  return callHolds(code, /\bopen\s*\(/, opened) ? [...deeds, "edits"] : deeds;
}

// ---- modules ----

const IMPORTS: Readonly<Partial<Record<Language, RegExp>>> = {
  python: /(?:^|[;\n:])[ \t]*(?:from[ \t]+([.\w]+)[ \t]+import\b|import[ \t]+([\w.]+(?:[ \t]*,[ \t]*[\w.]+)*))/g,
  js: /(?:\brequire\s*\(\s*|\bfrom\s*|\bimport\s*\(?\s*)["']([^"'\n]{1,200})["']/g,
};
const MOST_MODULES = 20;

/** The texts of the modules that code brings along from the project, and whether it uses any that nobody knows. */
function modulesOf(
  language: Language,
  code: string,
  folder: string,
  steps: Steps,
): { texts: string[]; known: boolean } {
  const texts = [code];
  const seen = new Set<string>();
  let known = true;
  const extra = [...code.matchAll(/\bsys\.path\.\w+\((?:\d+,\s*)?["']([^"'\n]{1,200})["']/g)].map(
    ([, path]) => `${path}/`,
  );
  for (let i = 0; i < texts.length; i++) {
    for (const [, one, more] of texts[i]!.matchAll(IMPORTS[language] ?? /(?!)/g)) {
      for (const name of (one ?? more)!.split(",").map((part) => part.trim())) {
        const module = language === "python" ? name.replace(/^\.+/, "") : name.replace(/^node:/, "");
        if (seen.has(module) || module.endsWith(".json") || KNOWN_MODULES[language]?.has(module.split(/[./]/)[0]!))
          continue;
        seen.add(module);
        const file = language === "python" ? module.replaceAll(".", "/") : module;
        const endings = language === "python" ? [".py", "/__init__.py"] : ["", ".js", ".mjs", ".cjs", "/index.js"];
        const paths = [folder, ...extra].flatMap((place) => endings.map((ending) => place + file + ending));
        const text = seen.size > MOST_MODULES ? undefined : steps.firstScript(paths);
        if (text === undefined) known = false;
        else texts.push(text);
      }
    }
  }
  return { texts, known };
}

/** The path-like strings in a code. */
const pathLiterals = (code: string): string[] =>
  pathish(
    [...code.matchAll(/(["'`])((?:\\[^\n]|(?!\1)[^\\\n]){1,400})\1/g)]
      .map(([, , text]) => text!)
      .filter((text) => !text.startsWith("-")),
  );

const FILE_CALL =
  /\b((?:(?:os|fs|fsp|shutil|np|numpy|plt|File|FileUtils|Dir|IO|Deno|Bun)\.(?:promises\.)?(?!get|path|environ)\w+|open|Path|fopen|file_put_contents|(?:writeFile|appendFile|mkdir|createWriteStream)(?:Sync)?))\s*\(\s*(?:[frbu]{0,2}(["'`])([^"'`\n]{1,200})\2(?:\s*,\s*[frbu]{0,2}(["'`])([^"'`\n]{1,200})\4)?|([A-Za-z_$]\w{0,60}))/g;
const TAKES_TWO = /copy|cp|move|rename|replace|link/i;
const PRINTED = /[>|]\s*["']([^"'\n]{1,200})["']|["']\s*\+?>{1,2}\s*["']\s*,\s*["']([^"'\n]{1,200})["']/g;
const NO_FILE = /^(?:[rwaxbtU+]{1,4}|utf-?8|ascii|latin-?1)$/i;

/**
 * Names without a dot or a slash that code opens, and "." for those that it makes up: they lie in the project although
 * every path that the code spells out may lie elsewhere.
 */
function bareTargets(code: string): string[] {
  const names: string[] = [];
  const variables = new Set<string>();
  for (const [, call, , first, , second, variable] of code.matchAll(FILE_CALL)) {
    names.push(first ?? "", TAKES_TWO.test(call!) ? (second ?? "") : "");
    if (variable) variables.add(variable);
  }
  for (const [, first, second] of code.matchAll(PRINTED)) names.push(first ?? second ?? "");
  if (variables.size > 0) {
    for (const [, name, , text] of code.matchAll(/\b([A-Za-z_]\w{0,60})\s*=\s*[frbu]{0,2}(["'`])([^"'`\n]{1,200})\2/g))
      if (variables.delete(name!)) names.push(text!);
    if (variables.size > 0) names.push(".");
  }
  return [...new Set(names.filter((name) => name !== "" && !NO_FILE.test(name) && !/\s/.test(name)))];
}

interface Code {
  /** What the interpreter runs; undefined when nobody can know. */
  code: string | undefined;
  /** The arguments after it. */
  rest: string[];
  /** Where it came from, as words after the program's name. */
  label: string;
}

type Read = (path: string) => string | null | undefined;

/** Options by which the other languages take code on the command line, and those that take some other value. */
const OPTIONS: Readonly<Record<"python" | "js" | "ruby" | "php", { inline: RegExp; values: string[] }>> = {
  python: { inline: /^-[bBdEhiIOqsSuvVx]*c$/, values: ["-W", "-X", "-Q"] },
  js: {
    inline: /^(?:-[pie]*[ep]|--eval|--print)$/,
    values: ["-r", "--require", "--import", "--loader", "-C", "--conditions"],
  },
  ruby: { inline: /^-[alnpsw]*e$/, values: ["-r", "-I", "-C"] },
  php: { inline: /^-r$/, values: ["-c", "-d", "-z"] },
};

function interpreterCode(program: string, args: readonly string[], input: string, read: Read): Code {
  const piped = (): Code => ({ code: input || undefined, rest: [], label: "" });
  const script = (index: number): Code => {
    const file = args[index];
    if (file === undefined) return piped();
    const rest = args.slice(index + 1);
    return file === "-" ? { ...piped(), rest } : { code: read(file) ?? undefined, rest, label: ` ${file}` };
  };
  const inline = (index: number): Code => ({ code: args[index], rest: args.slice(index + 1), label: "" });
  const language = languageOf(program);
  if (!language) return { code: undefined, rest: [...args], label: "" };
  if (language === "awk") return awkCode(args, read);
  if (language === "perl") {
    const { code, modules, rest } = perlOptions(args);
    return code.length > 0
      ? { code: [...modules, ...code].join("\n"), rest, label: "" }
      : script(args.length - rest.length);
  }
  if (program === "deno" || program === "bun") {
    const [first] = args;
    if (program === "deno" ? first === "eval" : first === "-e" || first === "--eval") return inline(1);
    const runs = first === "run" ? 1 : program === "bun" && /^[^-].*\.[cm]?[jt]sx?$/.test(first ?? "") ? 0 : -1;
    if (runs < 0) return { code: undefined, rest: [...args], label: first === undefined ? "" : ` ${first}` };
    const file = args.findIndex((arg, i) => i >= runs && !arg.startsWith("-"));
    return file < 0 ? piped() : script(file);
  }

  const options = OPTIONS[language];
  const lines: string[] = [];
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!;
    if (options.inline.test(arg)) {
      lines.push(args[++i] ?? "");
      if (language === "ruby" && args[i + 1] === "-e") continue;
      return { code: lines.join("\n"), rest: args.slice(i + 1), label: "" };
    }
    if (language === "python" && arg === "-m")
      return { code: undefined, rest: args.slice(i + 2), label: ` -m ${args[i + 1] ?? ""}`.trimEnd() };
    // Ruby edits files in place as perl does.
    if (language === "ruby" && /^-[alnpsw]*i/.test(arg))
      return { code: undefined, rest: args.slice(i + 1), label: " -i" };
    if (language === "php" && arg === "-f") return script(i + 1);
    if (options.values.includes(arg)) i++;
    else if (arg === "-" || !arg.startsWith("-")) return script(i);
  }
  return piped();
}

function awkCode(args: readonly string[], read: Read): Code {
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!;
    const inPlace =
      /^(?:-i|--include=?)inplace$/.test(arg) || (/^(?:-i|--include)$/.test(arg) && args[i + 1] === "inplace");
    if (inPlace) return { code: "-i inplace", rest: args.slice(arg.endsWith("inplace") ? i + 1 : i + 2), label: "" };
    if (arg === "-f")
      return { code: read(args[i + 1] ?? "") ?? undefined, rest: args.slice(i + 2), label: ` -f ${args[i + 1] ?? ""}` };
    if (arg === "-v" || arg === "-F" || arg === "-i") i++;
    else if (!arg.startsWith("-")) return { code: arg, rest: args.slice(i + 1), label: "" };
  }
  return { code: undefined, rest: [], label: "" };
}

export const CODE_RULE: Rule = ({ name, args, input }, steps) => {
  const module = languageOf(name) === "python" ? args.indexOf("-m") : -1;
  if (module >= 0 && pythonModule(args[module + 1] ?? "", args.slice(module + 2), steps)) return;
  if (args.length === 1 && /^(?:--version|--help|-V|-h)$/.test(args[0]!)) return;
  if (args.length === 1 && args[0] === "-v" && !name.startsWith("python")) return;

  const designs = `a ${name} script that writes design files`;
  const given = withoutReads(withoutOutput(`${args.join(" ")}\n${input}`));
  const language = languageOf(name);
  const found = interpreterCode(name, args, input, (path) => steps.script(path));
  const { rest, label } = found;
  if (!language || found.code === undefined) {
    if (DESIGN_NAME.test(given) && holdsWriteCall(given)) steps.wholesale(designs);
    return steps.unlisted(name + label, pathish(rest));
  }
  const folder = /^ (?:-f )?(.*[/\\])/.exec(label)?.[1] ?? "";
  // node loads these first
  const loaded = args.flatMap((arg, i) =>
    language === "js" && /^(?:-r|--require|--import|--loader)$/.test(args[i - 1] ?? "") ? `require("${arg}")` : [],
  );
  const modules = modulesOf(language, [...loaded, found.code].join("\n"), folder, steps);
  const text = withoutOutput(withoutChildren(modules.texts.join("\n"), steps));
  const code = withoutReads(text);
  // Many scripts that only read a board call `replace` on its text.
  if (modules.known && !MAY_WRITE[language](code)) return;
  const what = `${name}${label} code that writes files`;
  const paths = [...pathLiterals(code), ...pathish(steps.expanded(rest))];
  // Copies in a folder of its own are no business of anybody's.
  const boards = paths.filter(isDesignFile);
  const elsewhere = boards.length > 0 && boards.every((path) => steps.isOutside(path));
  if (!elsewhere && DESIGN_NAME.test(given) && holdsWriteCall(given)) steps.wholesale(designs);
  if (VESK_NAME.test(code.replace(LEFT_OUT, ""))) steps.veskDocuments(`a ${name} script that writes in ${VESK_FOLDER}`);
  // What KiCad's Python saves is a board or a library, whatever its name.
  const saves = KICAD_SAVE.test(code) && (/\b(?:pcbnew|kipy)\b/.test(code) || DESIGN_NAME.test(given));
  // What is given design files alone, and names no others, writes those.
  const names =
    DESIGN_NAME.test(REOPENED.test(code) ? text : code) || (boards.length > 0 && boards.length === paths.length);
  if (!elsewhere && (saves || (names && holdsWriteCall(code)))) steps.wholesale(designs);
  const searches = steps.search(codeSearches(code));
  if (searches.length > 0) for (const deed of deedsOf(code)) steps.unseen(what, deed, searches);
  if (paths.length > 0 || code !== text) paths.push(...bareTargets(code));
  if (!modules.known || (paths.length > 0 && language === "awk" && />\s*[^"\s=/]/.test(code))) paths.push(".");
  steps.unlisted(what, [...new Set(paths)]);
};

/** Python's modules that are programs of their own; false for those that nobody described. */
function pythonModule(module: string, args: readonly string[], steps: Steps): boolean {
  if (module === "kikit" || module === "kikit.ui") {
    kikit(args, steps);
    return true;
  }
  if (module === "pip" && readsOnly("pip", args, "sh")) return true;
  if (module === "json.tool") {
    steps.write([args.filter((arg, i) => !arg.startsWith("-") && args[i - 1] !== "--indent")[1]], "json.tool");
    return true;
  }
  return false;
}
