// Finds the names of parts, nets and Brief items in running text, and marks them as inline code: so they become chips
// by the same rule as what the author put in backticks.

import { isBriefId } from "@gavrovesk/protocol/brief";
import { type BriefMap, type DesignIndex, netByAlias } from "../../lib/design-index.js";

export interface MarkdownNode {
  type: string;
  value?: string;
  children?: MarkdownNode[];
}

const LEFT_ALONE = new Set(["inlineCode", "code", "link", "linkReference", "definition", "html"]);

/** In a sentence these say what a thing is, though a net may be called so, too. */
const KINDS = new Set(
  "AC ADC ANT BLE CAN DAC DC FAN GNSS GPS I2C IR LAN LCD LED LIN LORA MOTOR NFC OLED PUMP PWM RF RGB RS232 RS485 RTC SD SPI UART USB UV VALVE WIFI".split(
    " ",
  ),
);

/** How many words a net's full name may have: those of the sheets that it lies in, and its own. */
const DEEPEST = 12;

export function chipLinker(index: DesignIndex | null, brief: BriefMap | null): (tree: MarkdownNode) => void {
  // A net called "reset" or "A" would turn ordinary words into chips.
  const isLoud = (word: string) => word.length > 1 && word === word.toUpperCase() && /[A-Z0-9_]/.test(word);
  const isNet = (word: string) =>
    isLoud(word) && !KINDS.has(word) && index !== null && netByAlias(index, word) !== null;
  const linkable = (word: string) => index?.parts.has(word) || isNet(word) || (isBriefId(word) && brief?.has(word));

  const split = (text: string, isFirst: boolean): MarkdownNode[] => {
    const nodes: MarkdownNode[] = [];
    let done = 0;
    const tokens = [...text.matchAll(/[\p{L}\p{N}_+\-.#]+/gu)].map(({ 0: token, index: at }) => ({
      at,
      words: [token, token.replace(/[.-]+$/, "")],
    }));
    /** The longest full name of a net, "/Power/EN", that begins with this token: "EN" alone may be another's. */
    const fullName = (from: number): string | undefined => {
      const start = tokens[from]!.at - 1;
      // Of "SDA/SCL" the slash only parts the two.
      const isPath = text[start] === "/" && (start === 0 ? isFirst : /[\s([“"']/.test(text[start - 1]!));
      if (!isPath) return undefined;
      return tokens
        .slice(from, from + DEEPEST)
        .flatMap(({ at, words }) => words.filter(isLoud).map((word) => text.slice(start, at) + word))
        .findLast((name) => index?.nets.has(name));
    };
    for (const [i, { at, words }] of tokens.entries()) {
      if (at < done) continue;
      const full = fullName(i);
      const name = full ?? words.find(linkable);
      if (!name) continue;
      const start = full ? at - 1 : at;
      nodes.push({ type: "text", value: text.slice(done, start) }, { type: "inlineCode", value: name });
      done = start + name.length;
    }
    return [...nodes, { type: "text", value: text.slice(done) }].filter((node) => node.value);
  };
  const walk = (node: MarkdownNode): void => {
    if (!node.children || LEFT_ALONE.has(node.type)) return;
    node.children.forEach(walk);
    node.children = node.children.flatMap((child, at) =>
      child.type === "text" && child.value ? split(child.value, at === 0) : child,
    );
  };
  return walk;
}

/** Longer code must be free to break. */
const LONGEST_KEPT = 24;

/** A browser breaks a line at any chip, also between it and its bracket or its comma: this ties them together. */
export function keepPunctuation(node: MarkdownNode): void {
  const { children } = node;
  if (!children) return;
  children.forEach(keepPunctuation);
  const take = (from: MarkdownNode | undefined, pattern: RegExp): MarkdownNode[] => {
    const value = from?.type === "text" && pattern.exec(from.value!)?.[0];
    if (!value) return [];
    from.value = from.value!.replace(pattern, "");
    return [{ type: "text", value }];
  };
  node.children = children.map((child, at) => {
    if (child.type !== "inlineCode" || child.value!.length > LONGEST_KEPT) return child;
    const run = [...take(children[at - 1], /[([“]+$/), child, ...take(children[at + 1], /^[)\]”.,;:!?]+/)];
    const data = { hName: "span", hProperties: { className: "together" } };
    return run.length > 1 ? { type: "together", data, children: run } : child;
  });
}
