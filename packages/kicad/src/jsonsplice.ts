// Changes single values in a JSON text, such as KiCad's project file, and leaves every other character as it was,
// comments included. Offsets count characters.

export interface Span {
  start: number;
  end: number;
}

export interface JsonMember {
  /** The key of an object's member, the index of an array's. */
  key: string | number;
  /** Where the member begins: at its key, or in an array at its value. */
  entry: number;
  span: Span;
}

export type JsonPath = readonly (string | number)[];

/** Passes over JSON without building it. */
export class Scanner {
  position: number;

  constructor(
    readonly text: string,
    position = 0,
  ) {
    this.position = position;
  }

  /** Passes white space and comments. */
  skip(): void {
    const rest = /(?:[ \t\r\n]+|\/\/[^\n]*|\/\*[\s\S]*?(?:\*\/|$))*/y;
    rest.lastIndex = this.position;
    rest.exec(this.text);
    this.position = rest.lastIndex;
  }

  /** Reads a string and answers it decoded. */
  string(): string {
    const start = this.position;
    if (this.text[start] !== '"') throw new Error(`expected a string at ${start}`);
    let end = start + 1;
    while (end < this.text.length && this.text[end] !== '"') end += this.text[end] === "\\" ? 2 : 1;
    this.position = Math.min(end + 1, this.text.length);
    return JSON.parse(this.text.slice(start, this.position)) as string;
  }

  /** Passes one value of any kind. */
  value(): Span {
    this.skip();
    const start = this.position;
    const first = this.text[start];
    if (first === '"') this.string();
    else if (first === "{" || first === "[") this.container(first === "{" ? "}" : "]");
    else {
      // A slash can only begin a comment here.
      while (this.position < this.text.length && !/[\s,\]}/]/.test(this.text[this.position]!)) this.position++;
    }
    return { start, end: this.position };
  }

  private container(closing: "}" | "]"): void {
    this.position++;
    this.skip();
    if (this.text[this.position] === closing) {
      this.position++;
      return;
    }
    while (true) {
      if (closing === "}") {
        this.skip();
        this.string();
        this.skip();
        if (this.text[this.position] !== ":") throw new Error(`expected : at ${this.position}`);
        this.position++;
      }
      this.value();
      this.skip();
      const next = this.text[this.position];
      if (next !== "," && next !== closing) throw new Error(`expected , or ${closing} at ${this.position}`);
      this.position++;
      if (next === closing) return;
    }
  }
}

/** The members of the object or array at an offset, which must have been scanned whole; none for other values. */
export function members(text: string, offset: number): JsonMember[] | undefined {
  const scanner = new Scanner(text, offset);
  scanner.skip();
  const opening = text[scanner.position];
  if (opening !== "{" && opening !== "[") return undefined;
  scanner.position++;
  const found: JsonMember[] = [];
  while (true) {
    scanner.skip();
    const entry = scanner.position;
    if (text[entry] === (opening === "{" ? "}" : "]")) return found;
    let key: string | number = found.length;
    if (opening === "{") {
      key = scanner.string();
      scanner.skip();
      scanner.position++;
    }
    found.push({ key, entry, span: scanner.value() });
    scanner.skip();
    if (text[scanner.position] === ",") scanner.position++;
  }
}

/** Where the value at a path stands. */
export function jsonSpan(text: string, path: JsonPath): Span | undefined {
  let span: Span | undefined = new Scanner(text).value();
  for (const key of path) {
    span = members(text, span.start)?.find((member) => member.key === key)?.span;
    if (!span) return undefined;
  }
  return span;
}

/** The white space that begins the line of an offset. */
export function indentAt(text: string, offset: number): string {
  const line = text.lastIndexOf("\n", offset - 1) + 1;
  return /^[ \t]*/.exec(text.slice(line))![0];
}

export function formatJson(value: unknown, indent = ""): string {
  return JSON.stringify(value, null, 2).replaceAll("\n", `\n${indent}`);
}

/** The text with the value at the path replaced, or added as the last member of its object. */
export function spliceJson(text: string, path: JsonPath, value: unknown): string {
  const put = (start: number, end: number, added: string) => text.slice(0, start) + added + text.slice(end);
  const old = jsonSpan(text, path);
  if (old) return put(old.start, old.end, formatJson(value, indentAt(text, old.start)));

  const key = path.at(-1);
  const parentPath = path.slice(0, -1);
  const parent = jsonSpan(text, parentPath);
  if (!parent || text[parent.start] !== "{" || typeof key !== "string") {
    throw new Error(`no object at ${parentPath.join(".")} to add ${key} to`);
  }
  const siblings = members(text, parent.start)!;
  const outer = indentAt(text, parent.start);
  const indent = siblings.length ? indentAt(text, siblings[0]!.entry) : `${outer}  `;
  const member = `\n${indent}${JSON.stringify(key)}: ${formatJson(value, indent)}`;
  if (!siblings.length) return put(parent.start, parent.end, `{${member}\n${outer}}`);
  const end = siblings.at(-1)!.span.end;
  return put(end, end, `,${member}`);
}
