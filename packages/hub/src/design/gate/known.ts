// What is known to read, in one place. Whatever isn't here, or in the rule of a program, counts as writing.
import { wordSet } from "./command.js";

/** Programs that write nothing but their output. */
const READS =
  wordSet(`ls cat head tail less more grep egrep fgrep rg ag ack wc diff cmp comm file stat du df tree realpath
  readlink basename dirname pwd which whereis type echo printf true false test [ [[ ]] : date cal printenv uname whoami id
  groups hostname arch sw_vers cut tr paste join nl fold fmt column rev tac expand unexpand od hexdump strings md5 md5sum
  shasum sha1sum sha256sum sha512sum b2sum cksum sum jq seq expr bc factor numfmt sleep wait cd pushd popd export unset set
  shopt alias unalias read mapfile readarray local declare typeset readonly shift return exit break continue let getopts jobs kill ps
  pgrep lsof ss free uptime lscpu lsblk nproc tty mdls mdfind pdfinfo pdffonts help history getconf locale tput clear zcat
  bzcat xzcat zgrep zless zipinfo fc-list identify ffprobe apt-cache bat batcat stty`);

const PS_READS =
  wordSet(`resolve-path split-path join-path sort-object where-object group-object compare-object out-string
  out-host out-null write-output write-host write-verbose foreach-object set-location push-location pop-location ls dir gci
  cat gc type echo sls select where ? % foreach sort measure cd sl pwd gl gi gp write cls clear try catch finally elseif`);
const PS_READ_VERB = /^(?:get|select|measure|test|format|convertto|convertfrom)-/;

/** What package managers do when they list. */
const LISTINGS = new Map(
  Object.entries({
    pip: "list show freeze check index help",
    "uv pip": "list show freeze check tree",
    "uv python": "list find dir",
    "uv tool": "list dir",
    npm: "ls list ll la view info show outdated root prefix explain help",
    pnpm: "ls list why outdated root",
    yarn: "list info why",
    apt: "list show search policy",
    brew: "list ls info search deps outdated config",
    conda: "list info search",
    gem: "list info search",
    cargo: "tree metadata search",
    flatpak: "list info search",
    snap: "list info find",
    dpkg: "-l -L -s -S --list --listfiles --status --search",
    "dpkg-query": "-l -L -s -S -W --list --listfiles --status --search --show",
    rpm: "-q -qa -ql -qi",
  }).map(([name, words]) => [name, wordSet(words)]),
);

const RUNS =
  /^--(?!no-)(?:[a-z]+-)*(?:program|bin|command|exec|pre|pager|hook|script|action|editor|ext-diff|upload-pack)(?:=|$)/;

/** Whether a program without a rule of its own writes nothing. */
export function readsOnly(name: string, args: readonly string[], dialect: string): boolean {
  if (args.length === 1 && /^--?(?:version|help)$/.test(args[0]!)) return true;
  const first = args.find((arg) => !arg.startsWith("--")) ?? args[0] ?? "";
  if (LISTINGS.has(`${name} ${first}`))
    return readsOnly(`${name} ${first}`, args.slice(args.indexOf(first) + 1), dialect);
  const listings = LISTINGS.get(name.replace(/^pip[\d.]+$/, "pip"));
  if (listings) return listings.has(first);
  return READS.has(name) || (dialect === "powershell" && (PS_READS.has(name) || PS_READ_VERB.test(name)));
}

/** The option by which a program runs another one; KiCad's Flatpak has a rule of its own. */
export const runsProgram = (args: readonly string[]): string | undefined =>
  args.find((arg) => RUNS.test(arg) && arg !== "--command=kicad-cli");

/** Variables that change what programs show, and not what they do. */
const SHOWS =
  /^(?:LC_\w+|LANG(?:UAGE)?|TZ|IFS|TERM|COLUMNS|LINES|NO_COLOR|FORCE_COLOR|CLICOLOR|CI|DISPLAY|MPLBACKEND|QT_QPA_PLATFORM|OMP_NUM_THREADS|PYTHON(?:UNBUFFERED|IOENCODING|DONTWRITEBYTECODE|UTF8|WARNINGS|HASHSEED)|GIT_(?:OPTIONAL_LOCKS|TERMINAL_PROMPT))$/;

/**
 * Whether a variable can be set without changing what programs run or write.
 * @param exported whether programs see it; others of the command's own are the shell's alone
 */
export function harmless(name: string, text: string, exported: boolean): boolean {
  if (SHOWS.test(name) || /^[a-z_][a-zA-Z0-9_]*$/.test(name)) return true;
  if (/^(?:GIT_)?PAGER$/.test(name)) return text === "" || text === "cat";
  return !exported && process.env[name] === undefined && !/^(?:PATH|ENV|BASH_\w+|GIT_\w+|LD_\w+|CDPATH)$/.test(name);
}

/** Modules that write nothing by being there; what a script does with them is judged by its calls. */
export const KNOWN_MODULES: Readonly<Partial<Record<string, ReadonlySet<string>>>> = {
  python:
    wordSet(`__future__ abc argparse array ast base64 binascii bisect bz2 calendar cmath codecs collections colorsys
    configparser contextlib copy csv dataclasses datetime decimal difflib enum errno fileinput fnmatch fractions functools
    getpass glob gzip hashlib heapq html http importlib inspect io ipaddress itertools json keyword locale logging lzma math mimetypes
    numbers operator os pathlib pickle platform pprint queue random re sched secrets select shelve shlex shutil signal
    sqlite3 stat statistics string struct subprocess sys sysconfig tarfile tempfile textwrap threading time timeit token
    tokenize traceback types typing unicodedata unittest urllib uuid warnings weakref xml zipfile zlib zoneinfo
    numpy scipy pandas matplotlib sympy networkx shapely PIL yaml tomllib requests tabulate sexpdata pcbnew kipy kiutils wx`),
  js: wordSet(`assert buffer child_process console crypto events fs http https module os path perf_hooks process querystring
    readline stream string_decoder timers tty url util worker_threads zlib`),
};
