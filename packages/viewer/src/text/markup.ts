// What a text as the file has it stands for: variables, escaped characters, overbars, sub- and superscripts.

/** The value of a variable; absent for one that is not known, which then stays as written. */
export type Variables = (name: string) => string | undefined;

const ESCAPES = new Map(
  Object.entries({
    dblquote: '"',
    quote: "'",
    lt: "<",
    gt: ">",
    backslash: "\\",
    slash: "/",
    bar: "|",
    comma: ",",
    colon: ":",
    space: " ",
    dollar: "$",
    tab: "\t",
    return: "\n",
    brace: "{",
  }),
);

/** A variable's value may name further variables, or itself. */
const DEEPEST = 4;

export function shownText(written: string, variables?: Variables): string {
  if (!written.includes("{")) return written;
  let text = written;
  for (let depth = 0; variables && depth < DEEPEST && text.includes("${") && text.length < 10_000; depth++)
    text = text.replace(/\$\{([^{}]*)\}/g, (whole, name) => variables(name) ?? whole);
  return text.replace(/(?<![$~^_])\{([a-z]+)\}/g, (whole, name) => ESCAPES.get(name) ?? whole);
}

/** A stretch of one line that is set in one way. */
export interface Run {
  text: string;
  overbar: boolean;
  /** "^" for a superscript, "_" for a subscript. */
  script: string;
}

export function runsOf(line: string): Run[] {
  if (!/[~^_]\{.*\}/.test(line)) return [{ text: line, overbar: false, script: "" }];
  const runs: Run[] = [];
  const open: string[] = [];
  for (const [token] of line.matchAll(/[~^_]?\{|\}|[^~^_{}]+|[~^_]/g)) {
    if (token.length === 2 && token[1] === "{") open.push(token[0]!);
    else if (token === "}" && open.length > 0 && open.at(-1) !== "{") open.pop();
    else {
      if (token === "{") open.push(token);
      if (token === "}") open.pop();
      const [overbar, script] = [open.includes("~"), open.findLast((mark) => "^_".includes(mark)) ?? ""];
      const last = runs.at(-1);
      if (last?.overbar === overbar && last.script === script) last.text += token;
      else runs.push({ text: token, overbar, script });
    }
  }
  return runs;
}
