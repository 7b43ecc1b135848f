// What git, KiCad's command-line tool, KiKit and the downloaders write.
import { posix } from "node:path";
import { quoteWords } from "../../env.js";
import { type GivenRule, given, type Rule, rules, type Steps, wordSet } from "./command.js";
import { lastName } from "./paths.js";
import { searchOf } from "./search.js";

// ---- git ----

const GIT_READS =
  wordSet(`status log show diff blame annotate rev-parse ls-files ls-tree ls-remote cat-file describe grep
  shortlog whatchanged name-rev merge-base rev-list for-each-ref show-ref show-branch check-ignore check-attr help version
  var count-objects verify-commit verify-tag diff-tree diff-files diff-index range-diff cherry fsck merge-tree`);

/**
 * Needed because some changing options stand alone: `git branch --edit-description` names no
 * branch, yet it changes something. `git branch -vv` passes as a listing, while `git branch new`
 * already fails for its bare word.
 */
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
    (args) => args.filter((arg) => !arg.startsWith("-")).length === 1 && !given(args).has("-d", "--delete"),
  ],
  ["stash", ([first]) => first === "list" || first === "show"],
  ["worktree", ([first]) => first === "list"],
  ["notes", ([first]) => first === undefined || first === "list" || first === "show"],
  ["reflog", (args) => args.length === 0 || args[0] === "show" || args.every((arg) => arg.startsWith("-"))],
  ["submodule", ([first]) => first === undefined || first === "status" || first === "summary"],
  ["lfs", ([first]) => ["ls-files", "status", "env", "version"].includes(first ?? "")],
]);

/**
 * `stash` stands here and in GIT_OWN; STASH_KEEPS decides by the word after it which set counts.
 */
const GIT_REWRITES = wordSet(
  "checkout restore reset stash apply am cherry-pick revert merge rebase pull switch clean mv rm bisect",
);
/** Where they don't rewrite files, these write in git's own folder only, or something new. */
const GIT_OWN =
  wordSet(`add stage commit push fetch tag branch remote config notes stash gc prune repack pack-refs reflog update-ref
  update-index symbolic-ref hash-object maintenance archive bundle format-patch init clone worktree`);
/**
 * Matched against the word after `git lfs`, so `git lfs pull`, which changes working files, is
 * left out.
 */
const LFS_OWN = wordSet("push fetch track untrack install uninstall lock unlock locks logs prune");
/**
 * Limited to these subcommands because `-n` means something else elsewhere: `git commit -n` skips
 * hooks and still commits.
 */
const GIT_DRY_RUNS = wordSet("clean add rm mv prune push");
/** The first words after `git stash` with which it leaves the files alone. */
const STASH_KEEPS = wordSet("drop clear create store");
/**
 * Their value is the next word. If one were missing here, `git -C sub status` would take `sub` for
 * the subcommand.
 */
const GIT_VALUES = wordSet("-C -c --git-dir --work-tree --namespace --exec-path --config-env");
/** Options before the subcommand that run nothing. */
const GIT_OPTIONS =
  /^(?:-[CP]|--(?:git-dir|work-tree|namespace)(?:=.*)?|--(?:no-pager|no-optional-locks|literal-pathspecs|glob-pathspecs|version|help|bare))$/;
/** Settings that change what git shows. */
const GIT_SHOWS =
  /^(?:(?:color|log|column|advice|i18n)\.[\w.]+=.*|core\.(?:quotepath|abbrev)=.*|core\.pager=(?:cat)?|safe\.directory=.*|diff\.(?:renames|noprefix|context)=.*)$/i;

/**
 * Judges the options before the subcommand first, returns early for what only reads or is a dry
 * run, and reports the rest as a write to the folder git works in.
 */
const git: Rule = ({ args }, steps) => {
  let folder = ".";
  let i = 0;
  // In `git -c color.ui=never log`, the setting matches GIT_SHOWS, the extra step skips it, and i
  // ends at 2, on `log`. With `core.pager=less` nothing matches and `-c` is reported as unlisted,
  // since a pager is a program that git runs.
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
  const { has, values, files } = given(rest, wordSet("--output -e --exclude"));
  // Must come before the return for reading subcommands: `git diff --output=x` writes a file
  // although `diff` is in GIT_READS.
  steps.write(values("--output"), by);
  // `-O` opens the matching files in a pager, which may be any program, so it is reported before
  // `grep` returns as a mere read.
  if (subcommand === "grep" && rest.some((arg) => arg.startsWith("-O"))) steps.unlisted("git grep -O");
  // A subcommand without an entry in GIT_LISTS gives undefined here and goes on. `git tag`
  // returns, while `git tag v1` has an argument but no listing option and is judged below.
  if (GIT_READS.has(subcommand) || GIT_LISTS.get(subcommand)?.(rest)) return;
  if (GIT_DRY_RUNS.has(subcommand) && has("-n", "--dry-run")) return;
  // The project's private history may be named as the repository, by the option or by the variable.
  const repositories = [...steps.text.matchAll(/\bGIT_DIR=["']?([^\s;"']+)/g)].map(([, path]) => path);
  // The variable is looked for in the whole command text, so an assignment in an earlier command
  // counts too. `--git-dir` is read only from the words before the subcommand.
  steps.write([...repositories, ...given(args.slice(0, i), GIT_VALUES).values("--git-dir")], by);
  const [action = ""] = rest;
  // A bare `git stash` has the action "", which is not in STASH_KEEPS, so it counts as rewriting:
  // it takes the changes out of the working files.
  const rewrites = GIT_REWRITES.has(subcommand) && !(subcommand === "stash" && STASH_KEEPS.has(action));
  const leaves = GIT_OWN.has(subcommand) || (subcommand === "lfs" && LFS_OWN.has(action));
  if (rewrites) steps.wholesale(by);
  const cleans = subcommand === "clean";
  const takesNewFiles = cleans ? has("-d") : subcommand === "stash" && has("-u", "-a", "--include-untracked", "--all");
  // Paths after `clean` are relative to the `-C` folder: `git -C hw clean -d out` searches
  // `hw/out`. Without paths the whole folder is searched.
  const from = cleans && files.length > 0 ? files.map((file) => posix.join(folder, file)) : [folder];
  // Names given with `-e` are spared, so the search skips them, with outer slashes cut: `/build/`
  // becomes `build`. Under `-X` git removes just the ignored files, and a pattern of `-e` adds to
  // those, so there it must not be skipped.
  const pruned = [".git", ...(has("-X") ? [] : values("-e", "--exclude")).map((name) => name.replace(/^\/|\/$/g, ""))];
  if (takesNewFiles) steps.unseen(by, "removes", steps.search([searchOf(from, { pruned })]));
  // `exports` is true for `git commit`, and false for `git checkout` as well as for a subcommand
  // that none of the sets knows.
  steps.write([folder], by, { exports: !rewrites && leaves });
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

/**
 * Tells the design file from option values, which stand among the same words.
 */
const KICAD_INPUT = /\.(?:kicad_(?:sch|pcb|pro|sym|mod|jobset)|pretty)$/i;

const kicadCli: GivenRule = ({ args, has, values }, steps) => {
  // The verbs are the leading plain words; `3dpdf` needs its own test because it begins with a
  // digit. In `pcb export 3dpdf main.kicad_pcb` the dot ends them, so end is 3. When every
  // argument is a plain word, end is -1 and all are verbs.
  const end = args.findIndex((arg) => !/^[a-z][a-z0-9-]*$/.test(arg) && !/^3dpdf$/.test(arg));
  const verbs = args.slice(0, end < 0 ? args.length : end);
  const upgrades = args.includes("upgrade");
  if (upgrades) steps.wholesale("kicad-cli … upgrade");
  if (verbs.length === 0 || /^(?:version|help)$/.test(verbs[0]!) || has("-h", "--help", "-v", "--version")) return;
  const by = ["kicad-cli", ...verbs].join(" ");
  const outputs = values("-o", "--output");
  steps.write(outputs, by, { exports: true });
  // Drops options but keeps their values: `--format json main.kicad_sch` leaves `json` and
  // `main.kicad_sch`. That is why the input is picked by its ending first, and by being last only
  // when no ending fits.
  const words = args.slice(verbs.length).filter((arg) => !arg.startsWith("-"));
  const input = words.findLast((word) => KICAD_INPUT.test(word)) ?? words.at(-1);
  if (input === undefined) return;
  // An upgrade without `-o` overwrites its input, and `--save-board` saves the checked board back
  // to its own file.
  if ((upgrades && outputs.length === 0) || has("--save-board")) steps.write([input], by);
  if (outputs.length === 0 && !upgrades)
    steps.write(defaultOutputs(verbs, values("--format")[0], input), by, { exports: true });
};

/** Without -o, KiCad 9 and 10 write into the current folder, wherever the input lies. */
function defaultOutputs(verbs: readonly string[], format: string | undefined, input: string): string[] {
  // The caller has returned already when there are no verbs, so the last one exists.
  const verb = verbs.at(-1)!;
  // `hw/main.kicad_sch` gives `main`, and `drc` then yields `main-drc.rpt`, or `main-drc.json`
  // with `--format json`.
  const stem = lastName(input).replace(/\.[^.]*$/, "");
  if (verb === "erc" || verb === "drc") return [`${stem}-${verb}.${format === "json" ? "json" : "rpt"}`];
  if (verb === "import") return [`${stem}.kicad_pcb`];
  if (verbs.includes("export")) {
    // Netlists and positions get other endings in other formats.
    const ending = format === undefined ? KICAD_EXPORTS.get(verb) : undefined;
    // An export with an unknown ending or a given format may write any name, so the whole current
    // folder is reported.
    return [ending ? stem + ending : "."];
  }
  return verb === "render" || verbs[0] === "jobset" ? ["."] : [];
}

/**
 * KiCad's Flatpak is run as `flatpak run --command=kicad-cli org.kicad.KiCad`, and then takes kicad-cli's arguments.
 */
const flatpak: Rule = ({ args }, steps) => {
  // Without the app's name, app is -1 and the slice below is empty, so the rule passes.
  // `--command` counts only before the name, because words after it go to the app itself. They are
  // quoted again so that a path with spaces stays one word when the nested line is read.
  const app = args.indexOf("org.kicad.KiCad");
  if (args[0] !== "run" || !args.slice(1, Math.max(app, 1)).includes("--command=kicad-cli")) return "pass";
  return steps.nested(quoteWords(["kicad-cli", ...args.slice(app + 1)]), "sh");
};

export function kikit(args: readonly string[], steps: Steps): undefined {
  // Only options are dropped, not their values. For `fab` and `present` the last remaining word is
  // taken as the output folder.
  const [subcommand, ...rest] = args.filter((arg) => !arg.startsWith("-"));
  const by = subcommand ? `kikit ${subcommand}` : "kikit";
  if (subcommand === "fab" || subcommand === "present") return steps.write([rest.at(-1) ?? "."], by);
  if (subcommand === "drc") return;
  // Each board is written with its project and its rules.
  const boards = args.filter((arg) => arg.endsWith(".kicad_pcb")).slice(1);
  // The first board is the input and is skipped. `kikit panelize a.kicad_pcb b.kicad_pcb` reports
  // `b.kicad_pcb`, `b.kicad_pro` and `b.kicad_dru`.
  for (const board of boards)
    steps.write(
      ["pcb", "pro", "dru"].map((kind) => board.replace(/pcb$/, kind)),
      by,
    );
}

// ---- simulations and builds ----

/** Commands of a netlist's `.control` section that write or run something. */
const SPICE_WRITES =
  /^[ \t]*(?:write|wrdata|wrs2p|hardcopy|snsave|shell|source)\b|^[ \t]*(?:print|echo|show\w*|listing|display)\b[^\n]*>/im;

/**
 * The second alternative matches at the very end of the text, so search never gives -1. A netlist
 * without `.control` therefore yields "", not its last character.
 */
const controlOf = (netlist: string): string => netlist.slice(netlist.search(/^[ \t]*\.control\b|(?![\s\S])/im));

const ngspice: GivenRule = ({ name, has, files, values, input }, steps) => {
  if (has("-v", "-h", "--version", "--help")) return;
  steps.write(values("-o", "-r", "--output", "--rawfile", "--soa-log"), name);
  // A file whose text is not available is replaced by one with `source`, which SPICE_WRITES
  // matches, so it counts as writing.
  const commands = files.map((file) => controlOf(steps.script(file) ?? ".control\nsource"));
  if (input) commands.push(input);
  // With neither file nor input nothing is known of the commands to come, so that is unlisted too.
  if (commands.length === 0 || commands.some((text) => SPICE_WRITES.test(text))) steps.unlisted(name, [...files, "."]);
};

const make: GivenRule = ({ has }) => (has("-n", "--dry-run", "--just-print", "--recon") ? undefined : "pass");

const RUN_VALUES = wordSet(
  "-p -C --package --with --with-requirements --python --directory --project --extra --group --env-file --index-url",
);

/** `uv run fix.py`, `npx rimraf x`: what they run counts, beside what they may install first. */
const runner: Rule = ({ name, args }, steps) => {
  if (name !== "npx" && args[0] !== "run") return "pass";
  let start = name === "npx" ? 0 : 1;
  // `uv run --with rich fix.py` goes from 1 to 3, past the option and its value. `--with=rich` is
  // not in RUN_VALUES and counts as one word.
  while (args[start]?.startsWith("-")) start += RUN_VALUES.has(args[start]!) ? 2 : 1;
  const line = args.slice(start);
  if (line.length > 0) steps.nested(quoteWords(line[0]!.endsWith(".py") ? ["python3", ...line] : line), "sh");
  return "pass";
};

// ---- downloads ----

const CURL_FILES = (
  "-o -c -D --output --cookie-jar --dump-header --stderr --trace --trace-ascii --etag-save --libcurl --hsts " +
  "--alt-svc"
).split(" ");
/**
 * In wget `-o` names the log; the download goes to `-O`. In curl `-o` names the download.
 */
const WGET_FILES = ["-o", "-a", "--output-file", "--append-output"];

/** An address as these programs take it, with or without its scheme. */
const urlOf = (word: string): URL | null => {
  // The slashes are required, since `host:8080/a.zip` would otherwise parse with `host:` as its
  // scheme.
  const url = /^[a-z][a-z0-9+.-]*:\/\//i.test(word) ? word : `http://${word}`;
  return URL.canParse(url) ? new URL(url) : null;
};

/** The name under which a download of an address is kept. */
function nameOf(word: string): string | undefined {
  try {
    // The query is left out and escapes are resolved: a path `/lib/a%20b.zip` gives `a b.zip`. A
    // path that ends in a slash gives undefined.
    return decodeURIComponent(urlOf(word)?.pathname.split("/").at(-1) ?? "") || undefined;
  } catch {
    return undefined; // a broken escape
  }
}

/**
 * A lone `-` stands for standard output, not a file.
 */
const written = (files: readonly string[]): string[] => files.filter((file) => file !== "-");

const curl: GivenRule = ({ name, has, values, files }, steps) => {
  steps.write(written(values(...CURL_FILES)), name);
  if (has("-O", "--remote-name", "--remote-name-all")) steps.write(files.map(nameOf), name);
};

const wget: GivenRule = ({ name, has, values, files }, steps) => {
  if (has("--spider")) return;
  steps.write(values(...WGET_FILES), name);
  const document = values("-O", "--output-document").at(-1);
  // With `-O` all downloads go into this one file, so folder and address names no longer matter.
  if (document !== undefined) return steps.write(written([document]), name);
  const folder = values("-P", "--directory-prefix").at(-1);
  const tree = has("-r", "-m", "--recursive", "--mirror");
  // A recursive download lands in a folder named after the host. Otherwise `-P libs/` and
  // `host/a.zip` give `libs/a.zip`, and an address without a file name gives `index.html`.
  const names = files.map((url) => (tree ? urlOf(url)?.host : nameOf(url)) || "index.html");
  steps.write(
    names.map((file) => (folder ? `${folder.replace(/\/$/, "")}/${file}` : file)),
    name,
  );
  // A list of addresses in a file gives files of any name.
  if (has("-i", "--input-file")) steps.write([folder || "."], name);
};

/**
 * The string between names and rule lists the options that take a value. A missing one would let
 * its value pass for a file or an address.
 */
export const TOOL_RULES: readonly [string, Rule][] = [
  ["git", git],
  ...rules("kicad-cli", "-o --output --format", kicadCli),
  ["flatpak", flatpak],
  ["kikit", ({ args }, steps) => kikit(args, steps)],
  ...rules("ngspice", "-D -o -r -t --define --output --rawfile --soa-log --term", ngspice),
  ["npx", runner],
  ["uv", runner],
  ["poetry", runner],
  ["pipenv", runner],
  ["pdm", runner],
  ...rules("make gmake", "-C -f -I -o -W", make),
  ...rules(
    "curl",
    `${CURL_FILES.join(" ")} -A -b -C -d -e -E -F -H -K -m -P -Q -r -t -T -u -U -w -x -X -y -Y -z`,
    curl,
  ),
  ...rules(
    "wget",
    `${WGET_FILES.join(" ")} -O -P -t -T -w -e -i -B -U -l -A -R -D -X -I -Q --output-document --directory-prefix
    --input-file`,
    wget,
  ),
];
