// What git, KiCad's command-line tool, KiKit and the downloaders write.
import { type Command, hasLetter, hasOption, optionValue, type Rule, type Steps, wordSet } from "./command.js";
import { lastName } from "./paths.js";
import { searchOf } from "./search.js";

// ---- git ----

const GIT_READS =
  wordSet(`status log show diff blame annotate rev-parse ls-files ls-tree ls-remote cat-file describe grep
  shortlog whatchanged name-rev merge-base rev-list for-each-ref show-ref show-branch check-ignore check-attr help version
  var count-objects verify-commit verify-tag diff-tree diff-files diff-index range-diff cherry fsck merge-tree`);

const BRANCH_CHANGES =
  /^(?:-[dDmMcCuf]|--(?:delete|move|copy|force|set-upstream-to|unset-upstream|edit-description|track|no-track))/;

/** Subcommands that only read when they list, by the arguments after them. */
const GIT_LISTS = new Map<string, (args: readonly string[]) => boolean>([
  [
    "branch",
    (args) =>
      args.some((arg) => /^(?:--list|-l|--show-current|--(?:no-)?(?:contains|merged)|--points-at)(?:=|$)/.test(arg)) ||
      args.every((arg) => arg.startsWith("-") && !BRANCH_CHANGES.test(arg)),
  ],
  ["tag", (args) => args.length === 0 || args.some((arg) => /^(?:-l|--list|-n\d*)$/.test(arg))],
  ["remote", (args) => /^(?:show|get-url)?$/.test(args.find((arg) => !arg.startsWith("-")) ?? "")],
  [
    "config",
    (args) =>
      args.some((arg) => /^(?:--get(?:-all|-regexp|-urlmatch|-color|-colorbool)?|--list|-l)$/.test(arg)) ||
      (args.filter((arg) => !arg.startsWith("-")).length === 1 &&
        !args.some((arg) => /^(?:--(?:un|re|ed)|-e)/.test(arg))),
  ],
  ["archive", (args) => !args.some((arg) => /^(?:-o|--output)/.test(arg))],
  ["hash-object", (args) => !args.includes("-w")],
  [
    "symbolic-ref",
    (args) => args.filter((arg) => !arg.startsWith("-")).length === 1 && !hasOption(args, "-d", "--delete"),
  ],
  ["stash", ([first]) => first === "list" || first === "show"],
  ["worktree", ([first]) => first === "list"],
  ["notes", ([first]) => first === undefined || first === "list" || first === "show"],
  ["reflog", (args) => args.length === 0 || args[0] === "show" || args.every((arg) => arg.startsWith("-"))],
  ["submodule", ([first]) => first === undefined || first === "status" || first === "summary"],
  ["lfs", ([first]) => ["ls-files", "status", "env", "version"].includes(first ?? "")],
]);

const GIT_REWRITES = wordSet(
  "checkout restore reset stash apply am cherry-pick revert merge rebase pull switch clean mv rm",
);
const STASH_REWRITES = wordSet("push save pop apply branch");
const GIT_VALUES = wordSet("-C -c --git-dir --work-tree --namespace --exec-path --config-env");
/** Options before the subcommand that run nothing. */
const GIT_OPTIONS =
  /^(?:-[CP]|--(?:git-dir|work-tree|namespace)(?:=.*)?|--(?:no-pager|no-optional-locks|literal-pathspecs|glob-pathspecs|version|help|bare))$/;
/** Settings that change what git shows. */
const GIT_SHOWS =
  /^(?:(?:color|log|column|advice|i18n)\.[\w.]+=.*|core\.(?:quotepath|abbrev)=.*|core\.pager=(?:cat)?|safe\.directory=.*|diff\.(?:renames|noprefix|context)=.*)$/i;

const git: Rule = ({ args }, steps) => {
  let folder = ".";
  let i = 0;
  for (; i < args.length && args[i]!.startsWith("-"); i++) {
    if (args[i] === "-C") folder = args[i + 1] ?? folder;
    const shows = args[i] === "-c" && GIT_SHOWS.test(args[i + 1] ?? "");
    if (!shows && !GIT_OPTIONS.test(args[i]!)) steps.unlisted(`git ${args[i]}`);
    if (GIT_VALUES.has(args[i]!)) i++;
  }
  const subcommand = args[i];
  if (subcommand === undefined) return;
  const rest = args.slice(i + 1);
  const by = `git ${subcommand}`;
  steps.write([optionValue(rest, null, "--output")], by);
  if (subcommand === "grep" && rest.some((arg) => arg.startsWith("-O"))) steps.unlisted("git grep -O");
  if (GIT_READS.has(subcommand) || GIT_LISTS.get(subcommand)?.(rest)) return;
  // The project's private history may be named as the repository, by the option or by the variable.
  const repositories = [...steps.text.matchAll(/\bGIT_DIR=["']?([^\s;"']+)/g)].map(([, path]) => path);
  steps.write([...repositories, optionValue(args.slice(0, i), null, "--git-dir")], by);
  const action = rest.find((arg) => !arg.startsWith("-"));
  if (GIT_REWRITES.has(subcommand) && (subcommand !== "stash" || !action || STASH_REWRITES.has(action)))
    steps.wholesale(by);
  const takesNewFiles =
    subcommand === "clean"
      ? rest.some((arg) => /^-[a-zA-Z]*d/.test(arg))
      : subcommand === "stash" && (hasLetter(rest, "ua") || hasOption(rest, "--include-untracked", "--all"));
  if (takesNewFiles) steps.unseen(by, "removes", steps.search([searchOf([folder], { pruned: [".git"] })]));
  steps.write([folder], by);
};

// ---- KiCad ----

/** The ending of the file that kicad-cli writes for an export when no -o names one. */
const KICAD_EXPORTS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    netlist: ".net",
    pdf: ".pdf",
    bom: ".csv",
    "python-bom": "-bom.xml",
    step: ".step",
    stp: ".step",
    vrml: ".wrl",
    glb: ".glb",
    stl: ".stl",
    ply: ".ply",
    brep: ".brep",
    xao: ".xao",
    stpz: ".stpz",
    u3d: ".u3d",
    pos: ".pos",
    ipcd356: ".d356",
    gencad: ".cad",
  }),
);

const KICAD_INPUT = /\.(?:kicad_(?:sch|pcb|pro|sym|mod|jobset)|pretty)$/i;

export function kicadCliWrites(args: readonly string[]): {
  by: string;
  outputs: string[];
  defaults: string[];
  wholesale: string | null;
} {
  const end = args.findIndex((arg) => !/^[a-z][a-z0-9-]*$/.test(arg) && !/^3dpdf$/.test(arg));
  const verbs = args.slice(0, end < 0 ? args.length : end);
  const by = ["kicad-cli", ...verbs].join(" ");
  const wholesale = args.includes("upgrade") ? "kicad-cli … upgrade" : null;
  const nothing = { by, outputs: [], defaults: [], wholesale };
  if (verbs.length === 0 || /^(?:version|help)$/.test(verbs[0]!) || hasOption(args, "-h", "--help", "-v", "--version"))
    return nothing;
  const outputs = args.flatMap((arg, i) => {
    if (arg === "-o" || arg === "--output") return args[i + 1] ?? [];
    return arg.startsWith("--output=") ? arg.slice("--output=".length) : [];
  });
  const words = args.slice(verbs.length).filter((arg) => !arg.startsWith("-"));
  const input = words.findLast((word) => KICAD_INPUT.test(word)) ?? words.at(-1);
  const defaults = input !== undefined && args.includes("--save-board") ? [input] : [];
  if (outputs.length === 0 && input !== undefined && wholesale === null)
    defaults.push(...defaultOutputs(verbs, args, input));
  return { by, outputs, defaults, wholesale };
}

/** Without -o, KiCad 9 and 10 write into the current folder, wherever the input lies. */
function defaultOutputs(verbs: readonly string[], args: readonly string[], input: string): string[] {
  const verb = verbs.at(-1)!;
  const stem = lastName(input).replace(/\.[^.]*$/, "");
  const format = optionValue(args, null, "--format");
  if (verb === "erc" || verb === "drc") return [`${stem}-${verb}.${format === "json" ? "json" : "rpt"}`];
  if (verb === "import") return [`${stem}.kicad_pcb`];
  if (verbs.includes("export")) {
    // Netlists and positions get other endings in other formats.
    const ending = format === null ? KICAD_EXPORTS.get(verb) : undefined;
    return [ending ? stem + ending : "."];
  }
  return verb === "render" || verbs[0] === "jobset" ? ["."] : [];
}

const kicadCli: Rule = ({ args }, steps) => {
  const { by, outputs, defaults, wholesale } = kicadCliWrites(args);
  if (wholesale) steps.wholesale(wholesale);
  steps.write(outputs, by, { exports: true });
  steps.write(defaults, by);
};

/** KiCad's Flatpak is run as `flatpak run --command=kicad-cli org.kicad.KiCad`, and then takes kicad-cli's arguments. */
const flatpak: Rule = (command, steps) => {
  const { args } = command;
  const app = args.indexOf("org.kicad.KiCad");
  if (args[0] !== "run" || !args.slice(1, Math.max(app, 1)).includes("--command=kicad-cli")) return "pass";
  return kicadCli({ ...command, args: args.slice(app + 1) }, steps);
};

/** The boards that KiKit writes, each with its project and its rules. */
export function kikitWrites(args: readonly string[]): string[] {
  const subcommand = args.find((arg) => !arg.startsWith("-"));
  if (subcommand === undefined || ["fab", "present", "drc"].includes(subcommand)) return [];
  const boards = args.filter((arg) => arg.endsWith(".kicad_pcb")).slice(1);
  return boards.flatMap((board) => [board, ...["pro", "dru"].map((kind) => board.replace(/pcb$/, kind))]);
}

export function kikit(args: readonly string[], steps: Steps): undefined {
  const plain = args.filter((arg) => !arg.startsWith("-"));
  const [subcommand, ...rest] = plain;
  const by = subcommand ? `kikit ${subcommand}` : "kikit";
  if (subcommand === "fab" || subcommand === "present") steps.write([rest.at(-1) ?? "."], by);
  else steps.write(kikitWrites(args), by);
}

// ---- downloads ----

const CURL_VALUES = "AbcCdDeEFHKmoPQrtTuUwxXyYz";
const CURL_FILES =
  wordSet(`-o -c -D --output --cookie-jar --dump-header --stderr --trace --trace-ascii --etag-save --libcurl
  --hsts --alt-svc`);
const WGET_VALUES = "OoaPtTweiBUlARDXIQ";

const URL_START = /^[a-z][a-z0-9+.-]*:\/\//i;

/** The name under which a download of a URL is kept. */
export function urlName(url: string): string | null {
  try {
    return decodeURIComponent(new URL(url).pathname.split("/").at(-1)!) || null;
  } catch {
    return null;
  }
}

export function curlWrites(args: readonly string[]): string[] {
  const files: (string | null | undefined)[] = [];
  const urls: string[] = [];
  let named = false;
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!;
    if (arg.startsWith("--")) {
      const [name, value] = split(arg);
      if (name === "--remote-name" || name === "--remote-name-all") named = true;
      else if (CURL_FILES.has(name)) files.push(value ?? args[++i]);
    } else if (!/^-[a-zA-Z]/.test(arg)) {
      urls.push(URL_START.test(arg) ? arg : `http://${arg}`);
    } else {
      for (let at = 1; at < arg.length; at++) {
        const letter = arg[at]!;
        if (letter === "O") named = true;
        if (!CURL_VALUES.includes(letter)) continue;
        const value = arg.slice(at + 1) || args[++i];
        if ("ocD".includes(letter)) files.push(value);
        break;
      }
    }
  }
  if (named) files.push(...urls.map(urlName));
  return files.filter((file): file is string => !!file && file !== "-");
}

function split(option: string): [name: string, value: string | undefined] {
  const at = option.indexOf("=");
  return at < 0 ? [option, undefined] : [option.slice(0, at), option.slice(at + 1)];
}

const WGET_LONG: Readonly<Record<string, string>> = {
  "--output-document": "O",
  "--output-file": "o",
  "--append-output": "a",
  "--directory-prefix": "P",
  "--input-file": "i",
};

export function wgetWrites(args: readonly string[]): string[] {
  if (args.includes("--spider")) return [];
  const logs: string[] = [];
  const urls: string[] = [];
  let tree = false;
  let listed = false;
  let document: string | undefined;
  let folder: string | undefined;
  const take = (letter: string | undefined, value = "") => {
    if (letter === "O") document = value;
    if (letter === "o" || letter === "a") logs.push(value);
    if (letter === "P") folder = value;
    if (letter === "i") listed = true;
  };
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!;
    if (arg.startsWith("--")) {
      const [name, value] = split(arg);
      if (name === "--recursive" || name === "--mirror") tree = true;
      const letter = Object.hasOwn(WGET_LONG, name) ? WGET_LONG[name] : undefined;
      if (letter) take(letter, value ?? args[++i]);
    } else if (/^-[a-zA-Z]/.test(arg)) {
      for (let at = 1; at < arg.length; at++) {
        const letter = arg[at]!;
        if (letter === "r" || letter === "m") tree = true;
        if (!WGET_VALUES.includes(letter)) continue;
        take(letter, arg.slice(at + 1) || args[++i]);
        break;
      }
    } else {
      urls.push(URL_START.test(arg) ? arg : `http://${arg}`);
    }
  }
  if (document !== undefined) return [...logs, ...(document && document !== "-" ? [document] : [])];
  const under = (name: string) => (folder ? `${folder.replace(/\/$/, "")}/${name}` : name);
  const names = urls.map((url) => under((tree ? hostOf(url) : urlName(url)) ?? "index.html"));
  // A list of addresses in a file gives files of any name.
  if (listed) names.push(folder || ".");
  return [...logs, ...names].filter(Boolean);
}

function hostOf(url: string): string | null {
  try {
    return new URL(url).host || null;
  } catch {
    return null;
  }
}

const writer =
  (writes: (args: readonly string[]) => string[]): Rule =>
  ({ name, args }: Command, steps) =>
    steps.write(writes(args), name);

export const TOOL_RULES: readonly [string, Rule][] = [
  ["git", git],
  ["kicad-cli", kicadCli],
  ["flatpak", flatpak],
  ["kikit", ({ args }, steps) => kikit(args, steps)],
  ["curl", writer(curlWrites)],
  ["wget", writer(wgetWrites)],
];
