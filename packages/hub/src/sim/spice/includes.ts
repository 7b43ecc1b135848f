// Replaces a deck's .include and .lib cards by the text of their files, so that ngspice gets one text and
// opens no model itself. Here it is decided which files a simulation may read. Every deck that holds a
// stranger's text passes here.

import { realpath, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { isSpiceValue } from "@gavrovesk/protocol/spice";
import { exists, hashFile, readFile, sha256 } from "../../files.js";
import { relativeIn } from "../../paths.js";
import { MB } from "../../run.js";
import { offThread } from "../../threads.js";
import { ANALYSES, stripComment } from "./deck.js";
import { cardLines, cardText, guardDeck, linesOf } from "./guard.js";

export const MAX_MODEL_BYTES = 8 * MB;
const MAX_TOTAL_BYTES = 8 * MAX_MODEL_BYTES;
/** What any reading counts as, or small files that include one another many times over would be read for hours. */
const LEAST_BYTES = 4096;
const MAX_DEPTH = 8;
/** More than this is inlined in a thread. */
export const LARGE_TEXT = MB / 4;

export const ENCRYPTED =
  /\$CDNENC(?:START|FINISH)|^[ \t]*\*+[ \t]*LTspice[ \t]+Encrypted|^[ \t]*\*[ \t]*Encrypted[ \t]+(?:PSpice|model)/im;
export const IS_ENCRYPTED =
  "an encrypted model: ngspice cannot read it. Ask the vendor for an unencrypted SPICE model.";
const OUTSIDE =
  "outside the project’s folders: Vesk reads models from the project (and the two folders above it) or ~/Documents/KiCad. Copy the model into the project.";

/** Where models are read from. */
export interface ModelPlaces {
  allowed: readonly string[];
  /** What the deck's own paths are relative to. */
  base: string;
  /**
   * A chat's draft of the project at `of`. It holds only the models that were added in it; the rest is the project's.
   */
  draft?: { root: string; of: string };
}

export const NOT_FOUND = "not found";
/** What an issue names for a file when it is about the whole text. */
export const THE_CIRCUIT = "the circuit";

export interface IncludeIssue {
  file: string;
  text: string;
  /** The deck must not run. */
  fatal: boolean;
}

export interface Inlined {
  text: string;
  /** The models and their data files by their real paths, in the order of their first reading. */
  files: { path: string; sha: string }[];
  issues: IncludeIssue[];
}

export function allowedFolders(root: string, home?: string): string[] {
  const folders = [resolve(root), resolve(root, ".."), resolve(root, "../..")];
  return [...new Set(folders), ...(home ? [join(home, "Documents", "KiCad")] : [])];
}

/** Never fails for a bad file: one answer lists every problem. */
export async function inlineIncludes(deck: string, places: ModelPlaces): Promise<Inlined> {
  const small = deck.length > LARGE_TEXT ? null : await new Inliner(places, LARGE_TEXT).inline(deck);
  return small ?? offThread(import.meta.url, inlineHere, [deck, places]);
}

/** For a thread. */
export async function inlineHere(deck: string, places: ModelPlaces): Promise<Inlined> {
  return (await new Inliner(places, Number.POSITIVE_INFINITY).inline(deck))!;
}

/** Empty when the deck may run. */
export const fatalText = (issues: readonly IncludeIssue[]): string =>
  issues
    .filter(({ fatal }) => fatal)
    .map(({ file, text }) => `${basename(file)}: ${text}`)
    .join("; ");

/** Where a file of the project is read: in the draft when that has it. */
export async function drafted(path: string, { draft }: Pick<ModelPlaces, "draft">): Promise<string> {
  const inside = draft && relativeIn(draft.of, path);
  return inside && (await exists(join(draft.root, inside)).catch(() => false)) ? join(draft.root, inside) : path;
}

/** Many models are Latin-1. Read as UTF-8, their "1µ" would become 1. */
export function modelText(bytes: Buffer): string {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return bytes.toString("latin1");
  }
}

export function withoutControls(text: string): string {
  let inside = false;
  const kept = linesOf(text).filter((line) => {
    const dropped = inside || /^\s*\.control\b/i.test(line);
    inside = dropped && !/^\s*\.endc\b/i.test(line);
    return !dropped;
  });
  return kept.join("\n");
}

export function libSection(text: string, name: string): string | null {
  const lines = linesOf(text);
  const start = lines.findIndex((line) => {
    const [word, section = "", more] = wordsOf(line.toLowerCase());
    return word === ".lib" && more === undefined && unquoted(section) === name.toLowerCase();
  });
  if (start < 0) return null;
  const end = lines.findIndex((line, i) => i > start && /^\s*\.endl(?:\s|$)/i.test(line));
  return lines.slice(start + 1, end < 0 ? undefined : end).join("\n");
}

/** The file that an .include or .lib card names. A .lib with one plain word begins a section and names none. */
export function includedBy(line: string): { name: string; section?: string } | null {
  if (!/^\s*\.(?:include|inc|lib)\s/i.test(line)) return null;
  const [word, name, section] = wordsOf(stripComment(line)).map(unquoted);
  if (name === undefined) return null;
  if (word!.toLowerCase() !== ".lib") return { name };
  return section !== undefined ? { name, section } : /[/\\.]/.test(name) ? { name } : null;
}

/** The word of a card that belongs to a circuit, and so not into a model. */
export function analysisWord(line: string): string | null {
  const word = /^\s*\.(\w+)/.exec(line)?.[1]?.toLowerCase();
  return word !== undefined && (word === "end" || ANALYSES.has(word)) ? `.${word}` : null;
}

const wordsOf = (line: string): string[] => line.match(/"[^"]*"|'[^']*'|\S+/g) ?? [];

const unquoted = (word: string) => word.replace(/^["']|["']$/g, "");

/** A parameter that names a data file. In a model's card ngspice takes any separator for the "=". */
const FILE_PARAMETER = /(?<=file)\s*=\s*("[^"]*"|'[^']*'|[^\s"')]+)/gi;
const MODEL_FILE_PARAMETER = /(?<=^\s*\S+\s+\S+\s.*file)[\s=,(]+("[^"]*"|'[^']*'|[^\s"')]+)/gi;

function looksLikeText(bytes: Buffer): boolean {
  const start = bytes.subarray(0, 65_536);
  const bad = start.filter((byte) => (byte < 9 && byte !== 7) || (byte > 13 && byte < 32 && byte !== 27));
  return bad.length === 0 || bad.length < start.length / 100;
}

interface Source {
  /** For issues. */
  name: string;
  folder: string;
  depth: number;
}

class Inliner {
  readonly #places: ModelPlaces;
  readonly #budget: number;
  #allowed: string[] = [];
  #total = 0;
  readonly #files = new Map<string, string>();
  readonly #issues: IncludeIssue[] = [];
  readonly #notes = new Map<string, IncludeIssue>();

  constructor(places: ModelPlaces, budget: number) {
    this.#places = places;
    this.#budget = budget;
  }

  /** Null when the files are larger than the budget. */
  async inline(deck: string): Promise<Inlined | null> {
    const { allowed, base, draft } = this.#places;
    const folders = [...allowed, ...(draft ? [draft.root] : [])];
    this.#allowed = await Promise.all(folders.map((folder) => realpath(folder).catch(() => resolve(folder))));
    const expanded = await this.#expand(deck, { name: THE_CIRCUIT, folder: base, depth: 0 });
    if (this.#total > this.#budget) return null;
    const { text, refusals } = guardDeck(expanded);
    for (const refusal of refusals) this.#refuse(THE_CIRCUIT, refusal);
    const files = [...this.#files].map(([path, sha]) => ({ path, sha }));
    return { text, files, issues: [...this.#issues, ...this.#notes.values()] };
  }

  async #expand(text: string, source: Source): Promise<string> {
    const pieces: (string | null)[] = [];
    for (const card of cardLines(linesOf(withoutControls(text)))) {
      const included = includedBy(card[0]!);
      const word = source.depth > 0 && analysisWord(card[0]!);
      if (included) pieces.push(await this.#include(included, source));
      else if (word) this.#note(basename(source.name), `its own ${word} is left out`);
      else if (/file/i.test(cardText(card))) pieces.push(await this.#withDataFiles(card, source));
      else pieces.push(card.join("\n"));
    }
    return pieces.filter((piece) => piece !== null).join("\n");
  }

  async #include({ name, section }: { name: string; section?: string }, source: Source): Promise<string | null> {
    if (source.depth >= MAX_DEPTH) return this.#refuse(source.name, `includes nested more than ${MAX_DEPTH} deep`);
    if (this.#total > Math.min(this.#budget, MAX_TOTAL_BYTES) && source.depth > 0) return null;
    const path = resolve(source.folder, name);
    const found = await drafted(path, this.#places);
    const file = await this.#read(found);
    if (typeof file === "string") return this.#refuse(path, file);
    const text = section === undefined ? file.text : libSection(file.text, section);
    if (text === null) return this.#refuse(file.real, `has no section ${section}`);
    const folder = dirname(found === path ? file.real : path);
    const title = basename(file.real).replace(/\s/g, " ");
    const body = await this.#expand(text, { name: file.real, folder, depth: source.depth + 1 });
    const head = `* ---- ${title}${section === undefined ? "" : ` (${section})`}`;
    return [head, ...(body ? [body] : []), `* ---- end ${title}`].join("\n");
  }

  /** Or why it is not read. */
  async #read(path: string): Promise<{ real: string; text: string } | string> {
    const real = await realpath(path).catch(() => null);
    if (real === null) return NOT_FOUND;
    if (!this.#mayRead(real)) return OUTSIDE;
    const info = await stat(real).catch(() => null);
    if (!info?.isFile()) return "not a file";
    if (info.size > MAX_MODEL_BYTES) return `${(info.size / MB).toFixed(1)} MB, over the 8 MB Vesk reads`;
    this.#total += Math.max(info.size, LEAST_BYTES);
    if (this.#total > Math.min(this.#budget, MAX_TOTAL_BYTES)) return "the included models together are too large";
    const bytes = await readFile(real).catch(() => null);
    if (!bytes) return "cannot be read";
    if (!looksLikeText(bytes)) return "not a text file (an encrypted or binary model?): ngspice cannot read it";
    const text = modelText(bytes);
    if (ENCRYPTED.test(text)) return IS_ENCRYPTED;
    this.#files.set(real, sha256(bytes));
    return { real, text };
  }

  /**
   * ngspice opens a data file itself, from a folder of its own, so the path is made absolute. The file's hash goes into
   * the deck, whose text names a run in the cache.
   */
  async #withDataFiles(card: string[], source: Source): Promise<string | null> {
    const text = cardText(card, (line) => stripComment(line).replace(/;[^"]*$/, ""));
    const parameter = /^\s*\.model/i.test(text) ? MODEL_FILE_PARAMETER : FILE_PARAMETER;
    const hashes: string[] = [];
    let [rewritten, from] = ["", 0];
    for (const { 0: whole, 1: value = "", index } of text.matchAll(parameter)) {
      if (isSpiceValue(value)) continue; // "profile=2"
      const written = unquoted(value);
      const path = await drafted(resolve(source.folder, written), this.#places);
      const real = await realpath(path).catch(() => path);
      if (!this.#mayRead(real) || /[{"]/.test(real))
        return this.#refuse(source.name, `reads ${written}, outside the project’s folders`);
      if (!(await stat(real).catch(() => null))?.isFile()) return this.#refuse(path, NOT_FOUND);
      const sha = await hashFile(real).catch(() => "unreadable");
      this.#files.set(real, sha);
      hashes.push(`* data ${sha}`);
      rewritten += `${text.slice(from, index)}="${real.replaceAll("\\", "/")}"`;
      from = index + whole.length;
    }
    // What was read is what goes on: ngspice may end a comment elsewhere than we do.
    return [...hashes, rewritten + text.slice(from)].join("\n");
  }

  #mayRead(real: string): boolean {
    return this.#allowed.some((folder) => relativeIn(folder, real) !== null);
  }

  #refuse(file: string, text: string): null {
    if (!this.#issues.some((issue) => issue.file === file && issue.text === text))
      this.#issues.push({ file, text, fatal: true });
    return null;
  }

  #note(file: string, text: string): void {
    this.#notes.set(`${file}: ${text}`, { file, text, fatal: false });
  }
}
