// Finds the line at which a text stops being JSON. Node 20's own parser names no position for an unexpected token,
// which is the commonest slip of a hand edit.

const BLANKS = /[ \t\r\n]*/y;
const TOKEN =
  /[{}[\],:]|"(?:[^"\\\x00-\x1f]|\\["\\/bfnrt]|\\u[0-9a-fA-F]{4})*"|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null/y;

/** For a text that failed to parse, counted from 1. One that ends too early fails on its last line. */
export function jsonErrorLine(text: string): number {
  const at = faultAt(text);
  return (at < text.length ? text.slice(0, at) : text.replace(/\n$/, "")).split("\n").length;
}

/** No token holds a line feed, so the start of the first one that is out of place is on the line of the fault. */
function faultAt(text: string): number {
  const closers: string[] = [];
  let wanted: "value" | "key" | ":" | "," = "value";
  let mayClose = false;
  for (let at = 0; ; at = TOKEN.lastIndex) {
    BLANKS.lastIndex = at;
    BLANKS.test(text);
    const start = (TOKEN.lastIndex = BLANKS.lastIndex);
    const token = TOKEN.exec(text)?.[0];
    if (token === undefined) return start;

    if (mayClose && token === closers.at(-1)) {
      closers.pop();
      wanted = ",";
    } else if (wanted === "value" && (token === "{" || token === "[")) {
      closers.push(token === "{" ? "}" : "]");
      wanted = token === "{" ? "key" : "value";
    } else if (wanted === "value" && !/^[}\],:]/.test(token)) wanted = ",";
    else if (wanted === "key" && token.startsWith('"')) wanted = ":";
    else if (wanted === ":" && token === ":") wanted = "value";
    else if (wanted === "," && token === "," && closers.length > 0) wanted = closers.at(-1) === "}" ? "key" : "value";
    else return start;
    mayClose = wanted === "," || token === "{" || token === "[";
  }
}
