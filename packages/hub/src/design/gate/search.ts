// Writers whose files no text names: `grep -rl R1 . | xargs sed -i …`, `for f in $(ls -A)`, `find … -delete`. Which
// files they get is up to a search, and a search without limits comes across everything below the folder where it
// begins, the design's history and the project's documents too.
import { type Command, given, wordSet } from "./command.js";
import { braces, lastName, matches } from "./paths.js";

export interface Search {
  /** The folders where it begins. */
  from: string[];
  /** Patterns for the names that it asks for; none for every name. */
  names: string[];
  /** Patterns for names and paths that it leaves out: by themselves, or with all that is below. */
  without: string[];
  pruned: string[];
  /** Whether it looks at names that begin with a dot. */
  dots: boolean;
  /** Whether it gives files only, and no folder. */
  files: boolean;
  /** How many folders down it looks. */
  depth: number;
}

/** What is done to the files that are found. Only removals and moves take folders with all that is in them. */
export type Deed = "edits" | "removes" | "moves";

export interface Unseen {
  what: string;
  deed: Deed;
  /** What may have found the files; null when any search of the command may have. */
  searches: readonly Search[] | null;
}

const everything: Omit<Search, "from"> = {
  names: [],
  without: [],
  pruned: [],
  dots: true,
  files: false,
  depth: Number.POSITIVE_INFINITY,
};

export const searchOf = (from: readonly string[], limits: Partial<Search> = {}): Search => ({
  ...everything,
  from: from.length > 0 ? [...from] : ["."],
  ...limits,
});

/**
 * Whether a search that begins at a folder comes across a path, or across a folder that holds it.
 * @param from one of its folders; both paths are the project's
 */
export function finds(search: Search, from: string, path: string, deed: Deed): boolean {
  const start = from === "." ? [] : from.split("/");
  const names = path.split("/");
  if (start.length >= names.length || !start.every((name, i) => name === names[i] || matches(name, names[i]!)))
    return false;
  const fits = (patterns: readonly string[], way: readonly string[]) => {
    const [name, inner] = [way.at(-1)!, way.join("/")];
    return patterns.some((pattern) =>
      pattern.includes("/")
        ? [inner, `./${inner}`, way.slice(start.length).join("/")].some((each) => matches(pattern, each))
        : matches(pattern, name),
    );
  };
  for (let end = start.length + 1; end <= names.length && end - start.length <= search.depth; end++) {
    const way = names.slice(0, end);
    if (fits(search.pruned, way)) return false;
    const asked = search.names.length === 0 || fits(search.names, way);
    if (way.at(-1)!.startsWith(".") && !search.dots && !(asked && search.names.some((name) => name.startsWith("."))))
      return false;
    const taken = end === names.length || (!search.files && deed !== "edits");
    if (taken && asked && !fits(search.without, way)) return true;
  }
  return false;
}

/** More searches than anybody writes count as one that finds everything. */
export const bounded = (searches: readonly Search[]): readonly Search[] =>
  searches.length > 100 ? [searchOf([])] : searches;

/** What these programs do to a file leaves its bytes as they are. */
export const KEEPS_CONTENT = /^(?:ch(?:mod|own|grp)|touch|mkdir)$/;

/** A search for the words of a list, which may have patterns. */
export function listed(words: readonly string[], dots = false): Search[] {
  const folders = new Map<string, string[]>();
  for (const word of words.flatMap(braces)) {
    const name = lastName(word.replace(/[/\\]+$/, ""));
    const folder = word.slice(0, word.lastIndexOf(name)).replace(/[/\\]+$/, "") || (/^[/\\]/.test(word) ? "/" : ".");
    const names = folders.get(folder);
    if (names) names.push(name);
    else folders.set(folder, [name]);
  }
  return [...folders].map(([folder, names]) => searchOf([folder], { names, dots, depth: 1 }));
}

/** What git lists is never its own, and the project's documents only where the person has git keep them. */
const GIT_LEAVES_OUT = [".git", ".gavrovesk"];

const FD_VALUES = wordSet("-e -t -d -E --extension --type --max-depth --exclude");
const GREP_VALUES = wordSet(
  "-e -f -g -t -m -A -B -C --regexp --file --include --exclude --exclude-dir --ignore-dir --glob --iglob",
);

/** The names that a command may give to others; none when it lists no files. */
export function searchesOf(command: Command): Search[] {
  const { name, args, plain } = command;
  if (name === "get-childitem" || name === "gci" || args.some((arg) => PS_OPTION.test(arg)))
    return [childItems(command)];
  switch (name) {
    case "find":
      return [findSearch(args)];
    case "fd":
    case "fdfind": {
      const action = args.findIndex((arg) => FD_ACTIONS.includes(arg));
      const { has, values, files } = given(args.slice(0, action < 0 ? args.length : action), FD_VALUES);
      const [pattern, ...from] = files;
      const endings = values("-e", "--extension").map((ending) => `*.${ending}`);
      const dots = has("-H", "-u", "--hidden", "--unrestricted");
      const names = endings.length > 0 ? endings : pattern && pattern !== "." ? [`*${pattern}*`] : [];
      return [searchOf(from, { names, dots })];
    }
    case "ls":
    case "dir": {
      const { has } = given(args);
      if (plain.length > 0 && !has("-a", "-A", "-R")) return listed(plain);
      return [
        searchOf(plain, {
          dots: has("-a", "-A", "-f", "--all", "--almost-all"),
          depth: has("-R") ? Number.POSITIVE_INFINITY : 1,
        }),
      ];
    }
    case "echo":
    case "printf":
      return listed(plain);
    case "git": {
      const [action, ...rest] = plain;
      if (!/^(?:ls-files|grep|diff|status|show)$/.test(action ?? "")) return [];
      return [searchOf([], { names: rest.filter((word) => /[*?]/.test(word)), pruned: GIT_LEAVES_OUT, files: true })];
    }
    case "grep":
    case "egrep":
    case "fgrep":
    case "zgrep":
    case "rg":
    case "ag":
    case "ack": {
      const { has, values, files } = given(args, GREP_VALUES);
      const from = files.slice(has("-e", "-f", "--regexp", "--file", "--files") ? 0 : 1);
      const grep = name.endsWith("grep");
      if (grep && !has("-r", "-R", "--recursive", "--dereference-recursive")) return listed(from);
      const globs = values("--include", "--glob", "--iglob", "-g").flatMap(braces);
      return [
        searchOf(from, {
          names: globs.filter((glob) => !glob.startsWith("!")),
          without: values("--exclude").flatMap(braces),
          pruned: [
            ...values("--exclude-dir", "--ignore-dir").flatMap(braces),
            ...globs.flatMap((g) => /^!(.*)/.exec(g)?.[1] ?? []),
          ],
          dots: grep || has("--hidden", "-.") || args.some((arg) => /^-uu+$/.test(arg)),
          files: true,
        }),
      ];
    }
    default:
      return [];
  }
}

/** Parameters by which PowerShell's `ls` and `dir` are told from the others. */
const PS_OPTION = /^-(?:Recurse|Filter|Include|Exclude|Force|LiteralPath)$/i;

function childItems({ args, plain }: Command): Search {
  const after = (option: RegExp) => args.filter((_, i) => option.test(args[i - 1] ?? ""));
  const names = after(/^-(?:filter|include)$/i);
  const without = after(/^-exclude$/i);
  const from = plain.filter((word) => !names.includes(word) && !without.includes(word));
  const recurses = args.some((arg) => /^-r(?:ecurse)?$/i.test(arg));
  return searchOf(from, {
    names,
    without,
    depth: recurses ? Number.POSITIVE_INFINITY : 1,
    files: args.includes("-File"),
  });
}

export const FIND_ACTIONS = ["-exec", "-execdir", "-ok", "-okdir"];
export const FD_ACTIONS = ["-x", "-X", "--exec", "--exec-batch"];

/** What fd and parallel put a name that they get, or a piece of it, in the place of. Without any it comes last. */
export const PLACEHOLDERS = /\{(?:\/{0,2}|\/?\.)\}/g;

function findSearch(args: readonly string[]): Search {
  const first = args.findIndex((arg) => !/^-[HLPEXdsx]$/.test(arg));
  const rest = first < 0 ? [] : args.slice(first);
  const end = rest.findIndex((arg) => /^[-(!]/.test(arg));
  const tests = end < 0 ? [] : rest.slice(end);
  // "-name x -prune -o …" leaves x out
  const prune = tests.findLastIndex((test, i) => test === "-prune" && /^-(?:o|or)$/.test(tests[i + 1] ?? ""));
  const found: Record<"names" | "without" | "pruned", string[]> = { names: [], without: [], pruned: [] };
  let alternatives = 1;
  for (let i = 0; i < tests.length && !FIND_ACTIONS.includes(tests[i]!); i++) {
    if (/^-(?:o|or)$/.test(tests[i]!) && i > prune + 1) alternatives++;
    if (!/^-i?(?:name|path|wholename)$/.test(tests[i]!)) continue;
    const kind = i < prune ? "pruned" : /^(?:!|-not)$/.test(tests[i - 1] ?? "") ? "without" : "names";
    found[kind].push(tests[i + 1] ?? "");
  }
  // "-name x -o -type f" finds every file
  if (found.names.length < alternatives) found.names = [];
  const after = (test: string) => (tests.includes(test) ? tests[tests.indexOf(test) + 1] : undefined);
  const depth = Number(after("-maxdepth") ?? Number.POSITIVE_INFINITY);
  return searchOf(end < 0 ? rest : rest.slice(0, end), {
    ...found,
    files: after("-type") === "f" || tests.includes("-delete"),
    depth: Number.isNaN(depth) ? Number.POSITIVE_INFINITY : depth,
  });
}
