// Which paths the write gate protects: the design's files, and the project's own documents in `.gavrovesk`. A path here
// may be a shell word with braces and file patterns in it; what it could name counts, not what exists.

/** A path as an agent names it, from the project's root, to the path as the project names it; nothing outside it. */
export interface Within {
  (path: string): string | null | undefined;
  /** On Windows, the path read the way Git Bash, WSL and Cygwin name drives. */
  alt?: (path: string) => string | null | undefined;
}

const slashed = (path: string): string => path.replaceAll("\\", "/").replace(/^\.\//, "");

export const lastName = (path: string): string =>
  path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);

const DESIGN_ENDING = /\.(?:kicad_(?:pcb|sch|pro|sym|mod|dru)|step|stp)$/i;
const LIBRARY_TABLE = /^(?:fp|sym)-lib-table$/i;

export const isDesignFile = (path: string): boolean =>
  DESIGN_ENDING.test(path) || LIBRARY_TABLE.test(lastName(path) || path);

/** A design file named anywhere in a command line or a script, or a pattern for all of KiCad's files. */
export const DESIGN_NAME = /\.kicad_(?:(?:pcb|sch|pro|sym|mod|dru)\b|[*?[{])|\b(?:fp|sym)-lib-table\b/i;

/** One name for each kind of design file, to try file patterns on. */
export const DESIGN_SAMPLES: readonly string[] = [
  ".kicad_pcb",
  ".kicad_sch",
  ".kicad_pro",
  ".kicad_sym",
  ".kicad_mod",
  ".kicad_dru",
  ".step",
  ".stp",
  "fp-lib-table",
  "sym-lib-table",
];

export const VESK_FOLDER = ".gavrovesk";
export const VESK_DOCUMENTS: readonly string[] = [
  "brief.json",
  "brief.md",
  "plan.json",
  "layout.json",
  "layout.md",
  "sim.json",
  "sim.md",
].map((name) => `${VESK_FOLDER}/${name}`);

/** The documents' folder named anywhere in a text. */
export const VESK_NAME = /\.gavrovesk\b/i;

export const isVeskDocument = (path: string): boolean => VESK_DOCUMENTS.includes(slashed(path).toLowerCase());

/** What a shell puts in the place of a variable or a substitution is anything. */
export const VARIABLES = /\$\{[^{}]*\}|\$\([^()]*\)|`[^`]*`|\$(?:env:)?\w+|\$[@*#?$!-]/gi;

/** The document that a path names, by its own name or through variables, braces and patterns. */
export function documentNamed(word: string): string | undefined {
  const path = word.replace(VARIABLES, "*");
  if (isVeskDocument(path)) return path;
  return /[*?[{]/.test(path) ? VESK_DOCUMENTS.find((document) => liesIn(path, document)) : undefined;
}

/** The project's private history. */
export const HISTORY_FOLDER = `${VESK_FOLDER}/history.git`;

/** Whether the last name of a path, or a pattern in it, can be one of these names. */
export const endsInOneOf = (path: string, names: readonly string[]): boolean =>
  braces(withoutRanges(path)).some((word) => {
    const last = lastName(word.replace(/(?:[/\\]\.?)+$/, ""));
    return names.includes(last) || names.some(patternOf(last));
  });

/**
 * Whether a name in a shell's word is an entry's, or a pattern for it. Patterns leave out dot
 * names unless they have the dot.
 */
const namesEntry = (name: string, entry: string): boolean =>
  name.toLowerCase() === entry.toLowerCase() ||
  (/[*?[]/.test(name) && (name.startsWith(".") || !entry.startsWith(".")) && matches(name, entry));

/** The names on the ways that a path's braces make. */
const waysOf = (path: string): string[][] =>
  braces(withoutRanges(slashed(path))).map((word) => word.split("/").filter((name) => name !== "" && name !== "."));

/** Whether a path of the project names another one, or a folder that holds it. */
export const takes = (path: string, inner: string): boolean => {
  const entries = inner.split("/");
  return waysOf(path).some(
    (names) => names.length <= entries.length && names.every((name, i) => namesEntry(name, entries[i]!)),
  );
};

/** Whether a path of the project names a folder or something in it. */
export const liesIn = (path: string, folder: string): boolean => {
  const entries = folder.split("/");
  return waysOf(path).some((names) =>
    entries.every((entry, i) => names[i] !== undefined && namesEntry(names[i], entry)),
  );
};

/** Whether an absolute path, or a pattern for one, names a folder or one that it lies in. */
export function holds(path: string, inner: string): boolean {
  const names = (text: string) => text.split(/[/\\]/).filter(Boolean);
  const [outer, whole] = [names(path), names(inner)];
  return outer.length <= whole.length && outer.every((name, i) => name === whole[i] || matches(name, whole[i]!));
}

/** Whether deleting or moving a path of the project takes its documents along. */
export const takesVeskDocuments = (path: string): boolean => isVeskDocument(path) || takes(path, VESK_FOLDER);

/** Whether a path can name a design file, also through braces and patterns. */
export function namesDesignFile(path: string): boolean {
  const { words, complete } = expandBraces(withoutRanges(path));
  return !complete || words.some((word) => isDesignFile(word) || patternNamesDesignFile(lastName(word)));
}

function patternNamesDesignFile(name: string): boolean {
  const first = name.search(/[*?[]/);
  if (first < 0) return false;
  const start = name.slice(0, first);
  // "board.kicad_pc?" has a part of the ending before its pattern.
  const stem = start.replace(/\.[^.]*$/, "");
  const fits = patternOf(name);
  return DESIGN_SAMPLES.some((s) => [s, `x${s}`, start + s, `${start}x${s}`, stem + s].some(fits));
}

/** `{a..f}` counts as any text. */
const withoutRanges = (word: string): string =>
  word.replace(/\{[^{},]*\}/g, (group) => (group.includes("..") ? "*" : group));

/** A word's brace expansions in order, the first thousand of them. */
export const braces = (word: string): string[] => expandBraces(word).words;

const MAX_WORDS = 1000;
const MAX_TEXT = 1 << 20;

/** `complete` is false when there are more expansions than anybody writes: expanding goes on no further. */
function expandBraces(word: string): { words: string[]; complete: boolean } {
  const words: string[] = [];
  const open = [word];
  let text = 0;
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    const group = firstGroup(next);
    if (!group) {
      words.push(next);
      continue;
    }
    const [from, to] = group;
    const choices = next.slice(from + 1, to).split(",");
    text += next.length * choices.length;
    if (words.length + open.length + choices.length > MAX_WORDS || text > MAX_TEXT) return { words, complete: false };
    const [before, after] = [next.slice(0, from), next.slice(to + 1)];
    for (const choice of choices.reverse()) open.push(before + choice + after);
  }
  return { words, complete: true };
}

/** The first group that holds a comma and no other brace. */
function firstGroup(word: string): [from: number, to: number] | undefined {
  let from = -1;
  let comma = false;
  for (let i = word.indexOf("{"); i >= 0 && i < word.length; i++) {
    const c = word[i];
    if (c === "{") {
      from = i;
      comma = false;
    } else if (c === "," && from >= 0) {
      comma = true;
    } else if (c === "}") {
      if (from >= 0 && comma) return [from, i];
      from = -1;
    }
  }
  return undefined;
}

const ANY = "?";
const RUN = "*";
type PatternPart = typeof ANY | typeof RUN | { character: string } | { set: (character: string) => boolean };

export const matches = (pattern: string, name: string): boolean => patternOf(pattern)(name);

/**
 * A test for the names that a shell's file pattern fits as a whole, letters in any case. A broken pattern fits nothing.
 */
function patternOf(pattern: string): (name: string) => boolean {
  const parts = patternParts(pattern.toLowerCase());
  return (name) => parts !== undefined && partsFit(parts, name.toLowerCase());
}

function partsFit(parts: readonly PatternPart[], text: string): boolean {
  const fits = (part: PatternPart, character: string) =>
    part === ANY || (typeof part === "object" && ("set" in part ? part.set(character) : part.character === character));
  // Goes back to the last `*` only, so the time is at most the product of both lengths.
  let [p, t, run, from] = [0, 0, -1, 0];
  while (t < text.length) {
    const part = parts[p];
    if (part === RUN) {
      run = p++;
      from = t;
    } else if (part !== undefined && fits(part, text[t]!)) {
      p++;
      t++;
    } else if (run >= 0) {
      p = run + 1;
      t = ++from;
    } else {
      return false;
    }
  }
  return parts.slice(p).every((part) => part === RUN);
}

function patternParts(pattern: string): PatternPart[] | undefined {
  const parts: PatternPart[] = [];
  for (let i = 0; i < pattern.length; i++) {
    const c = pattern[i]!;
    if (c === "*") {
      if (parts.at(-1) !== RUN) parts.push(RUN);
    } else if (c === "?") {
      parts.push(ANY);
    } else if (c === "[") {
      const negated = pattern[i + 1] === "!" || pattern[i + 1] === "^";
      const from = i + (negated ? 2 : 1);
      const to = pattern.indexOf("]", from + 1);
      const set = to < 0 ? undefined : characterSet(pattern.slice(from, to));
      if (!set) return undefined;
      parts.push({ set: (character) => set(character) !== negated });
      i = to;
    } else {
      parts.push({ character: c });
    }
  }
  return parts;
}

function characterSet(text: string): ((character: string) => boolean) | undefined {
  const ranges: [string, string][] = [];
  for (let i = 0; i < text.length; i++) {
    const from = text[i]!;
    const to = text[i + 1] === "-" && i + 2 < text.length ? text[(i += 2)]! : from;
    if (to < from) return undefined;
    ranges.push([from, to]);
  }
  return (character) => ranges.some(([from, to]) => character >= from && character <= to);
}

/**
 * The Windows path of a drive as Git Bash (`/d/work`), WSL (`/mnt/d/work`) and Cygwin name it; any other path
 * unchanged.
 */
export function hostPath(path: string, system: string = process.platform): string {
  if (system !== "win32") return path;
  const [, prefix, drive, rest] = /^\/(mnt\/|cygdrive\/)?([a-z])(\/[\s\S]*)?$/i.exec(path) ?? [];
  if (!drive || (!prefix && rest === undefined)) return path;
  return `${drive.toUpperCase()}:${(rest ?? "/").replaceAll("/", "\\")}`;
}

export function withinHost(within: Within, system: string = process.platform): Within {
  if (system !== "win32") return within;
  const alt = (path: string) => within(hostPath(path, system));
  return Object.assign((path: string) => within(path) ?? alt(path), { alt });
}
