// Splits a command text the way the shell would, as far as the write gate needs: words with their quotes resolved,
// operators, the bodies of here-documents, and the commands inside substitutions, which run too. One pass; a text that
// does not close its quotes reads as null, and the gate then expects the worst.

/** "sh" is every POSIX shell, also Git Bash; "cmd" is Windows' command interpreter. */
export type Dialect = "sh" | "powershell" | "cmd";

export interface Token {
  text: string;
  /** An operator; every bracket and line end reads as ";". */
  op?: true;
  /** The ";" of a bracket. */
  bracket?: "(" | ")";
  /** A PowerShell word right after a comma: one more value of the list before it. */
  list?: true;
  /** A PowerShell word that begins with a quote: a text, never a command. */
  quoted?: true;
  /** The body of a here-document. */
  input?: true;
  /** How many of the text's substitutions run before the command that this belongs to; nothing for none. */
  runs?: number;
}

/** Longest first. ">>>" is none of a shell's, but must not read as a redirection. */
const OPERATORS = ";;& &>> <<< >>> ;; ;& && &> || |& >> >| >& << <> <& ; & | > <".split(" ");

const ARRAY = /^[A-Za-z_]\w*(?:\[\w*\])?\+?=$/;
/** What names a variable in PowerShell, up to its value. */
const PS_ASSIGNED = /^\$[\w:.]+[-+*/%]?=$/;
/**
 * Longer words are no names. They are not even looked at: a word that grows piece by piece would be copied each time.
 */
const LONGEST_NAME = 200;
const PLAIN = /[^\s'"`\\$(){},;|&<>#@]+/y;

interface HereDocument {
  delimiter: string;
  /** Leading tabs of its last line do not count. */
  tabs: boolean;
  /** Substitutions in its body run. */
  live: boolean;
}

/**
 * @param inner gets the texts of the command substitutions, in the order met
 */
export function words(command: string, dialect: "sh" | "powershell", inner: string[] = []): Token[] | null {
  const sh = dialect === "sh";
  const escaping = sh ? "\\" : "`";
  const tokens: Token[] = [];
  const documents: HereDocument[] = [];
  let awaited: { tabs: boolean } | undefined;
  let word: string | undefined;
  let quoted = false;
  let list = false;
  let i = 0;

  const emit = (token: Token) => tokens.push(inner.length > 0 ? { ...token, runs: inner.length } : token);
  const isNow = (pattern: RegExp): boolean => word !== undefined && word.length <= LONGEST_NAME && pattern.test(word);
  const add = (text: string) => {
    word = (word ?? "") + text;
  };
  const endWord = () => {
    if (word !== undefined) {
      if (awaited) documents.push({ delimiter: word, tabs: awaited.tabs, live: !quoted });
      else emit({ text: word, ...(list ? { list } : {}), ...(quoted && !sh ? { quoted } : {}) });
      awaited = undefined;
    }
    word = undefined;
    quoted = false;
    list = false;
  };
  const separate = (text = ";", more: Partial<Token> = {}) => {
    endWord();
    emit({ text, op: true, ...more });
  };
  /** Takes a substitution whose "$" stands at i; false when it does not close. */
  const substitution = (): boolean => {
    const end = closing(command, i + 1);
    if (end < 0) return false;
    const body = command.slice(i + 2, end);
    if (command[i + 2] === "(" && command[end - 1] === ")" && closing(command, i + 2) === end - 1)
      inner.push(...substitutions(body));
    else inner.push(body);
    add(command.slice(i, end + 1));
    i = end + 1;
    return true;
  };
  /** Takes what stands between backquotes. */
  const backquotes = (): boolean => {
    const end = closingQuote(command, i, "`");
    if (end < 0) return false;
    inner.push(command.slice(i + 1, end).replace(/\\([`\\$])/g, "$1"));
    add(command.slice(i, end + 1));
    i = end + 1;
    return true;
  };
  const doubleQuotes = (): boolean => {
    add("");
    for (i++; i < command.length; ) {
      const c = command[i]!;
      if (c === '"') {
        if (sh || command[i + 1] !== '"') {
          i++;
          return true;
        }
        add('"');
        i += 2;
      } else if (c === escaping) {
        const next = command[i + 1] ?? "";
        if (next !== "\n" || !sh) add(next);
        i += 2;
      } else if (c === "$" && command[i + 1] === "(") {
        if (!substitution()) return false;
      } else if (c === "`" && sh) {
        if (!backquotes()) return false;
      } else {
        const from = i++;
        while (i < command.length && !'"`\\$'.includes(command[i]!)) i++;
        add(command.slice(from, i));
      }
    }
    return false;
  };

  // Looking for the ends of nested brackets again and again must not take for ever.
  let budget = 4 * command.length;
  let calculation = -1;
  /** The end of an arithmetic command `((…))`; -1 when the brackets are two subshells, which run commands. */
  const arithmetic = (from: number): number => {
    if (budget < 0) return -1;
    const end = closing(command, from);
    budget -= (end < 0 ? command.length : end) - from;
    if (end < 0 || command[end - 1] !== ")" || closing(command, from + 1) !== end - 1) return -1;
    return /[\w"'}]\s+["'$\w]/.test(command.slice(from + 2, end - 1)) ? -1 : end;
  };

  while (i < command.length) {
    PLAIN.lastIndex = i;
    const run = PLAIN.exec(command)?.[0];
    if (run) {
      add(run);
      i += run.length;
      continue;
    }
    const c = command[i]!;
    const next = command[i + 1];
    // `$x="text"`: the text is a value of its own.
    if (!sh && (c === "'" || c === '"') && isNow(PS_ASSIGNED)) endWord();
    if (c === "'") {
      if (word === undefined || awaited) quoted = true;
      const end = command.indexOf("'", i + 1);
      if (end < 0) return null;
      add(command.slice(i + 1, end));
      i = end + 1;
      if (!sh && command[i] === "'") add("'");
    } else if (c === '"') {
      if (word === undefined || awaited) quoted = true;
      if (!doubleQuotes()) return null;
    } else if (c === escaping) {
      if (next === undefined) add(c);
      else if (next !== "\n" && !(next === "\r" && command[i + 2] === "\n")) add(next);
      if (awaited) quoted = true;
      i += next === "\r" && command[i + 2] === "\n" ? 3 : 2;
    } else if (c === "$" && next === "(" && sh) {
      if (!substitution()) return null;
    } else if (c === "$" && next === "'" && sh) {
      const end = closingQuote(command, i + 1, "'");
      if (end < 0) return null;
      add(command.slice(i + 2, end).replace(/\\([\s\S])/g, "$1"));
      i = end + 1;
    } else if (c === "$" && next === '"' && sh) {
      i++;
    } else if (c === "$" && next === "{" && !sh) {
      const end = command.indexOf("}", i);
      if (end < 0) return null;
      add(command.slice(i, end + 1));
      i = end + 1;
    } else if (c === "`" && sh) {
      if (!backquotes()) return null;
    } else if (!sh && /^@["']\r?\n/.test(command.slice(i, i + 4))) {
      const end = command.indexOf(`\n${next}@`, i);
      if (end < 0) return null;
      const body = command.slice(command.indexOf("\n", i) + 1, end);
      if (next === '"') inner.push(...substitutions(body));
      quoted ||= word === undefined;
      add(body);
      i = end + 3;
    } else if (c === "#" && word === undefined) {
      const end = command.indexOf("\n", i);
      i = end < 0 ? command.length : end;
    } else if (c === "<" && next === "#" && !sh) {
      const end = command.indexOf("#>", i);
      i = end < 0 ? command.length : end + 2;
    } else if (c === "\n") {
      endWord();
      i++;
      for (const document of documents.splice(0)) {
        const [body, end] = hereDocument(command, i, document);
        tokens.push({ text: body, input: true });
        if (document.live) inner.push(...substitutions(body));
        i = end;
      }
      separate();
    } else if (/\s/.test(c)) {
      endWord();
      i++;
    } else if (c === "," && !sh) {
      endWord();
      list = true;
      i++;
    } else if (c === "(" && sh && isNow(ARRAY)) {
      const end = closing(command, i);
      if (end < 0) return null;
      inner.push(...substitutions(command.slice(i + 1, end)));
      add(command.slice(i, end + 1));
      i = end + 1;
    } else if (c === "(" && sh && next === "(" && word === undefined && (calculation = arithmetic(i)) > 0) {
      inner.push(...substitutions(command.slice(i + 2, calculation - 1)));
      separate();
      i = calculation + 1;
    } else if (c === "(" || c === ")" || (!sh && (c === "{" || c === "}"))) {
      separate(";", sh ? { bracket: c as "(" | ")" } : {});
      i++;
    } else if (sh && (c === "<" || c === ">") && next === "(") {
      const end = closing(command, i + 1);
      if (end < 0) return null;
      inner.push(command.slice(i + 2, end));
      add("/dev/fd/63");
      i = end + 1;
    } else if (";|&<>".includes(c)) {
      const operator = OPERATORS.find((text) => command.startsWith(text, i))!;
      i += operator.length;
      // ">&2" copies a descriptor, ">&-" closes it; ">&name" writes a file.
      const copy =
        operator === ">&" || operator === "<&" ? /^(?:\d+-?|-)(?=[\s;|&<>()]|$)/.exec(command.slice(i, i + 20)) : null;
      let descriptor = "";
      if ((c === "<" || c === ">") && isNow(/^\d+$/) && !quoted) {
        descriptor = word!;
        word = undefined;
      }
      if (copy) {
        endWord();
        i += copy[0].length;
        continue;
      }
      separate(descriptor + (operator === ";;&" || operator === ";&" ? ";;" : operator));
      if (sh && operator === "<<") {
        const tabs = command[i] === "-";
        if (tabs) {
          tokens.at(-1)!.text += "-";
          i++;
        }
        awaited = { tabs };
      }
    } else {
      add(c);
      i++;
    }
  }
  endWord();
  return tokens;
}

/** A here-document's body from the start of a line on, and where reading goes on after it. */
function hereDocument(command: string, from: number, { delimiter, tabs }: HereDocument): [body: string, end: number] {
  for (let start = from; start < command.length; ) {
    const end = command.indexOf("\n", start);
    const line = command.slice(start, end < 0 ? command.length : end).replace(/\r$/, "");
    if ((tabs ? line.replace(/^\t+/, "") : line) === delimiter)
      return [command.slice(from, Math.max(from, start - 1)), end < 0 ? command.length : end + 1];
    if (end < 0) break;
    start = end + 1;
  }
  return [command.slice(from), command.length];
}

/** The command substitutions in a text that is no command itself, such as a here-document. */
function substitutions(text: string): string[] {
  const found: string[] = [];
  for (let i = 0; i < text.length; i++) {
    const c = text[i];
    if (c === "\\") i++;
    else if (c === "`") {
      const end = closingQuote(text, i, "`");
      if (end < 0) return found;
      found.push(text.slice(i + 1, end));
      i = end;
    } else if (c === "$" && text[i + 1] === "(") {
      if (text[i + 2] === "(") {
        i += 2;
        continue;
      }
      const end = closing(text, i + 1);
      // What does not close here may still run, up to the text's end.
      found.push(text.slice(i + 2, end < 0 ? text.length : end));
      if (end < 0) return found;
      i = end;
    }
  }
  return found;
}

/** The next quote of a kind that no backslash escapes. */
function closingQuote(text: string, from: number, quote: string): number {
  for (let i = from + 1; i < text.length; i++) {
    if (text[i] === "\\") i++;
    else if (text[i] === quote) return i;
  }
  return -1;
}

const COMMAND_START = /(?:[(;|&{\n]|\b(?:do|then|else))\s*$/;

/** The index of the bracket that closes the one at from; -1 when none does. */
function closing(command: string, from: number): number {
  let depth = 0;
  // The bracket after a pattern of `case` closes nothing.
  let cases = 0;
  const documents: HereDocument[] = [];
  for (let i = from; i < command.length; i++) {
    const c = command[i];
    if (c === "\\") {
      i++;
    } else if (c === "'" || c === '"') {
      i = c === "'" ? command.indexOf("'", i + 1) : closingQuote(command, i, '"');
      if (i < 0) return -1;
    } else if (c === "(") {
      depth++;
    } else if (c === ")") {
      if (cases > 0 && depth === 1) continue;
      if (--depth === 0) return i;
    } else if (c === "#" && /\s/.test(command[i - 1] ?? "")) {
      const end = command.indexOf("\n", i);
      if (end < 0) return -1;
      i = end - 1;
    } else if (c === "<" && command[i + 1] === "<" && depth === 1) {
      const [, tabs, quote, delimiter] = /^<<(-?)\s?(["'\\]?)([\w.-]+)/.exec(command.slice(i, i + 80)) ?? [];
      if (delimiter) documents.push({ delimiter, tabs: tabs === "-", live: quote === "" });
      i++;
    } else if (c === "\n" && documents.length > 0) {
      for (const document of documents.splice(0)) i = hereDocument(command, i + 1, document)[1] - 1;
    } else if (c === "c" && COMMAND_START.test(command.slice(Math.max(from, i - 9), i))) {
      if (/^case\s/.test(command.slice(i, i + 5))) cases++;
    } else if (c === "e" && cases > 0 && /[\s;]esac\b/.test(command.slice(i - 1, i + 5))) {
      cases--;
    }
  }
  return -1;
}

/** The dialects in which to read the commands of a tool that does not say which shell it runs. */
export function dialectsFor(tool: string | null, system: string = process.platform): Dialect[] {
  const name = tool
    ?.trim()
    .toLowerCase()
    .replace(/\.exe$/, "");
  const windows = system === "win32";
  if (name === "powershell" || name === "pwsh") return windows ? ["powershell"] : ["sh", "powershell"];
  if (!windows) return ["sh"];
  return name === "cmd" ? ["cmd"] : ["sh", "powershell", "cmd"];
}

/**
 * A line for Windows' command interpreter, rewritten so that it can be read by PowerShell's rules, variables included.
 */
export const cmdAsPowerShell = (line: string): string =>
  line
    .replace(/\^([\s\S])/g, "$1")
    .replace(/%([A-Za-z_]\w*)%/g, "$env:$1")
    .replace(/%%?([A-Za-z])\b/g, "$$$1")
    .replace(/(?<=^|\s)\/[a-z](?=\s|$)/gi, (option) => (/[ck]/i.test(option) ? option : ""));
