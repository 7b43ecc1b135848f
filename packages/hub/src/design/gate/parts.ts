// Cuts the words of a text into its commands, and each command into arguments, redirections and input.
import { wordSet } from "./command.js";
import type { Token } from "./words.js";

const SEPARATORS = wordSet("; ;; && || | & |&");
const REDIRECTS = /^\d*(?:>|>>|>\||&>|&>>|>&|<>)$/;

/** Words that may stand before a program. */
export const RESERVED = wordSet("! { } do then else elif if while until");

/** One command of a text, with the operators around it. */
export interface Part {
  tokens: Token[];
  before: string;
  after: string;
  /** In how many brackets, loops and conditions the next command stands. */
  depth: number;
  /** How many of the text's substitutions have run with it. */
  runs: number;
}

/**
 * Cuts a text's tokens into commands, without the tests of `[[ … ]]` and the patterns of `case`, which run nothing.
 */
export function partsOf(tokens: readonly Token[], dialect: string): Part[] {
  const parts: Part[] = [];
  let current: Token[] = [];
  let own: string[] = [];
  let before = ";";
  let depth = 0;
  let cases = 0;
  let runs = 0;
  let pattern = false;
  const end = (after: string) => {
    parts.push({ tokens: current, before, after, depth, runs });
    current = [];
    own = [];
    before = after;
  };
  for (let i = 0; i < tokens.length; i++) {
    const token = tokens[i]!;
    runs = token.runs ?? runs;
    if (pattern) {
      if (token.bracket === ")") {
        pattern = false;
        end(";");
      }
      if (token.op || token.text !== "esac") continue;
      pattern = false;
    }
    if (token.op && SEPARATORS.has(token.text)) {
      if (token.bracket) depth += token.bracket === "(" ? 1 : -1;
      end(token.text);
      pattern = token.text === ";;" && cases > 0;
      continue;
    }
    current.push(token);
    if (dialect !== "sh" || token.op || token.input) continue;
    if (own.length === 0) {
      if (/^(?:for|select|case|while|until|if|\{)$/.test(token.text)) depth++;
      if (/^(?:done|esac|fi|\})$/.test(token.text)) depth--;
      if (RESERVED.has(token.text)) continue;
    }
    if (own.length > 2) continue;
    own.push(token.text);
    if (own.length === 1 && token.text === "case") cases++;
    if (own.length === 1 && token.text === "esac") cases = Math.max(0, cases - 1);
    if (own.length === 3 && own[0] === "case" && token.text === "in") pattern = true;
    if (own.length === 1 && token.text === "[[") i = endOfTest(tokens, i);
  }
  end(";");
  return parts;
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

/** A command's words, the files its output goes to, and its input. */
export function sorted(
  tokens: readonly Token[],
  system: string,
): { args: Token[]; redirected: string[]; input: string } {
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

/** What runs of a PowerShell statement: the right side of an assignment, and nothing of a value. */
export function commandOf(tokens: readonly Token[]): readonly Token[] {
  let rest = tokens;
  for (;;) {
    const [first, second] = rest;
    if (!first || first.quoted || /^\.?\d[\d.]*$|^[[@]|^\.[a-z]\w*$/i.test(first.text)) return [];
    const [, name, right] = /^([$\w:.{}]+?)[-+*/%]?=([\s\S]*)$/.exec(first.text) ?? [];
    if (name !== undefined) {
      // Without a "$" it is an entry of a table.
      if (!name.startsWith("$")) return [];
      rest = right ? [{ text: right }, ...rest.slice(1)] : rest.slice(1);
    } else if (second && !second.quoted && /^(?:[-+*/%]?=|in)$/.test(second.text)) {
      // an assignment, or the list of a loop
      rest = rest.slice(2);
    } else {
      return first.text.startsWith("$") ? [] : rest;
    }
  }
}

export const textOf = (token: Token): string => token.text;

export function assignment(word: string): { name: string; text: string } | undefined {
  const [, name, text] = /^([A-Za-z_]\w*)(?:\[[^\]]*\])?\+?=([\s\S]*)$/.exec(word) ?? [];
  return name === undefined ? undefined : { name, text: text! };
}
