// Reads SPICE text (KiCad's netlist, a maker's model) into cards, one for each logical line. It never fails: text that
// is not SPICE gives odd cards. Unlike SPICE itself, it takes the first line for no title.

export interface SpiceDeck {
  title: string | null;
  cards: SpiceCard[];
  comments: { line: number; text: string }[];
}

export interface SpiceCard {
  /** With its continuation lines, without inline comments. */
  text: string;
  /** Where it starts, from 1. */
  line: number;
  kind: "dot" | "element";
  /** A dot card's word in lower case without the dot; an element's name as written. */
  name: string;
  tokens: string[];
}

export interface SubcktInfo {
  name: string;
  nodes: string[];
  params: string[];
  line: number;
  /** `line` while no `.ends` closes it. */
  end: number;
  /** From just above it, where makers list the pins. */
  comments: string[];
}

export interface ModelInfo {
  /** In lower case. */
  name: string;
  /** In upper case: "D", "NPN". */
  type: string;
  line: number;
}

/** The words of the cards that run an analysis or ask for its output. */
export const ANALYSES: ReadonlySet<string> = new Set(
  "op dc ac tran noise tf pz sens disto four pss sp meas measure save probe print plot ic nodeset width step".split(
    " ",
  ),
);

const COMMENT_WINDOW = 12;

export function readDeck(text: string): SpiceDeck {
  const comments: SpiceDeck["comments"] = [];
  const logical: { text: string; line: number }[] = [];
  for (const [i, physical] of text.split("\n").entries()) {
    const line = physical.replaceAll("\t", " ").trim();
    if (line.startsWith("*")) {
      comments.push({ line: i + 1, text: line.slice(1).trim() });
      continue;
    }
    const bare = stripComment(line);
    const last = logical.at(-1);
    if (bare.startsWith("+") && last) last.text += ` ${bare.slice(1).trim()}`;
    else if (bare !== "") logical.push({ text: bare.replace(/^\+/, ""), line: i + 1 });
  }
  const cards = logical.filter(({ text }) => text.trim() !== "").map(({ text, line }) => cardOf(text.trim(), line));
  return { title: cards.find(isDot("title"))?.tokens.slice(1).join(" ") ?? null, cards, comments };
}

/** Splits at white space outside brackets and quotes. */
export function tokenize(line: string): string[] {
  const tokens: string[] = [];
  let [start, depth, quote] = [0, 0, ""];
  for (let i = 0; i < line.length; i++) {
    const char = line[i]!;
    if (quote) quote = char === quote ? "" : quote;
    else if (char === '"' || char === "'") quote = char;
    else if ("({[".includes(char)) depth++;
    else if (")}]".includes(char)) depth = Math.max(0, depth - 1);
    else if (depth === 0 && char.trim() === "") {
      if (i > start) tokens.push(line.slice(start, i));
      start = i + 1;
    }
  }
  return start < line.length ? [...tokens, line.slice(start)] : tokens;
}

export function stripComment(line: string): string {
  for (const { 0: found, index } of line.matchAll(/"[^"]*"?|(?<=^|\s)(?:[;$]|\/\/)/g))
    if (!found.startsWith('"')) return line.slice(0, index).trimEnd();
  return line;
}

export const letterOf = ({ name }: Pick<SpiceCard, "name">): string => name.charAt(0).toUpperCase();

export const isParam = (token: string): boolean => token.includes("=") || isParamsWord(token);

/**
 * The positions of an element's nodes among its tokens; null when its letter has no known layout. `models` are the
 * text's model names in lower case.
 */
export function nodeTokens(card: SpiceCard, models: ReadonlySet<string> = new Set()): number[] | null {
  const count = card.kind === "dot" ? 0 : nodeCount(card, models);
  return count === null ? null : Array.from({ length: Math.min(count, card.tokens.length - 1) }, (_, i) => i + 1);
}

export function subcktsOf({ cards, comments }: SpiceDeck): SubcktInfo[] {
  const subckts: SubcktInfo[] = [];
  let open: SubcktInfo | null = null;
  let above = 0;
  for (const { kind, name: word, tokens, line } of cards) {
    if (kind !== "dot") continue;
    const [, name, ...rest] = tokens;
    if (word === "subckt" && name !== undefined) {
      const first = rest.findIndex((token, i) => isParam(token) || rest[i + 1]?.startsWith("="));
      const nodes = first < 0 ? rest : rest.slice(0, first);
      while ((comments[above]?.line ?? line) < line - COMMENT_WINDOW) above++;
      const near = comments.slice(above, above + COMMENT_WINDOW).filter((comment) => comment.line < line);
      const params = rest.slice(nodes.length).filter((token) => !isParamsWord(token));
      open = { name, nodes, params, line, end: line, comments: near.map(({ text }) => text) };
      subckts.push(open);
    } else if (word === "ends" && open) {
      open.end = line;
      open = null;
    }
  }
  return subckts;
}

export const modelsOf = ({ cards }: SpiceDeck): ModelInfo[] =>
  cards
    .filter(isDot("model"))
    .flatMap(({ tokens: [, name, type = ""], line }) =>
      name === undefined ? [] : [{ name: name.toLowerCase(), type: type.replace(/\(.*/s, "").toUpperCase(), line }],
    );

const isParamsWord = (token: string) => token.toLowerCase() === "params:";

const isDot = (word: string) => (card: SpiceCard) => card.kind === "dot" && card.name === word;

function cardOf(text: string, line: number): SpiceCard {
  const tokens = tokenize(text);
  const first = tokens[0]!;
  return first.startsWith(".")
    ? { text, line, kind: "dot", name: first.slice(1).toLowerCase(), tokens }
    : { text, line, kind: "element", name: first, tokens };
}

function nodeCount(card: SpiceCard, models: ReadonlySet<string>): number | null {
  const letter = letterOf(card);
  const [, , , fourth = "", fifth = "", sixth] = card.tokens;
  const namesModel = sixth !== undefined && !isParam(sixth);
  if ("RCLVIDBFHW".includes(letter)) return 2;
  if ("EG".includes(letter)) return /^(?:poly|value|vol|cur|table|laplace|freq)\b|=/i.test(fourth) ? 2 : 4;
  if ("JZU".includes(letter)) return 3;
  if ("STO".includes(letter)) return 4;
  // KiCad writes a power MOSFET without its bulk: "MQ1 d g s IRF540N".
  if (letter === "M") return namesModel ? 4 : 3;
  if (letter === "Q") return namesModel && !models.has(fifth.toLowerCase()) && models.has(sixth.toLowerCase()) ? 4 : 3;
  // Plain ports, such as a potentiometer's: "ARV1 a wiper b pot". Others are typed, left open, or vectors in brackets.
  if (letter === "A") return card.tokens.some((token) => /[%~[\]]|^null$/i.test(token)) ? null : card.tokens.length - 2;
  if (letter !== "X") return letter === "K" ? 0 : null;
  const subckt = card.tokens.findLastIndex((token) => !isParam(token));
  return Math.max(0, subckt - (isParamsWord(card.tokens[subckt - 1] ?? "") ? 2 : 1));
}
