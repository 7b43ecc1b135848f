// The names of a deck's nodes. KiCad's own can't stay: ngspice ignores their case, takes any "GND" for the ground, and
// can't name most of them in a .save card. Whatever refers to a renamed node must follow it, or it would read 0 V.

import type { KicadCircuit } from "../spice/circuit.js";
import { tokenize } from "../spice/deck.js";

const MAX_LENGTH = 48;

export class Namer {
  /** The names given so far, by net. */
  readonly map = new Map<string, string>();
  readonly #ground: string;
  readonly #nets: ReadonlyMap<string, string>;
  readonly #netsInAnyCase: ReadonlyMap<string, string>;
  readonly #taken = new Set<string>();

  constructor(ground: string, { nets, keep }: Pick<KicadCircuit, "nets" | "keep">) {
    this.#ground = ground;
    this.#nets = nets;
    this.#netsInAnyCase = new Map([...nets].map(([node, net]) => [node.toLowerCase(), net]));
    // Subcircuits reach a global node by its name.
    for (const node of keep.filter((card) => /^\.global\s/i.test(card)).flatMap((card) => tokenize(card).slice(1))) {
      const net = this.#netOf(node) ?? node;
      if (net !== ground && !/^(?:0|gnd)$/i.test(node)) this.#give(net, node.toLowerCase());
    }
  }

  node(net: string): string {
    if (net === this.#ground) return "0";
    const known = this.map.get(net);
    if (known !== undefined) return known;
    const plain = net.replace(/[^A-Za-z0-9]+/g, "_").replace(/^_|_$/g, "");
    const stem = `n_${plain.toLowerCase() || "net"}`.slice(0, MAX_LENGTH);
    let name = stem;
    for (let i = 2; this.#taken.has(name); i++) name = `${stem}_${i}`;
    return this.#give(net, name);
  }

  /** For a node as a person wrote it into SPICE text on the schematic. */
  written(node: string): string {
    const net = this.#netOf(node);
    return net === undefined && /^(?:0|gnd)$/i.test(node) ? "0" : this.node(net ?? node.toLowerCase());
  }

  /** What follows a controlled source's nodes names more of them: in V(a,b), and behind POLY(n). */
  inTail(letter: string, tail: readonly string[]): readonly string[] {
    if (!"BEG".includes(letter)) return tail;
    const controls = letter === "B" ? 0 : 2 * Number(/^poly\((\d+)\)$/i.exec(tail[0] ?? "")?.[1] ?? 0);
    const rename = (nodes: string) => nodes.replace(/[^\s,]+/g, (node) => this.written(node));
    return tail.map((token, i) =>
      i >= 1 && i <= controls && !token.includes("(")
        ? this.written(token)
        : token.replace(/(?<=\bv\s*\()[^()]*(?=\))/gi, rename),
    );
  }

  #netOf(node: string): string | undefined {
    return this.#nets.get(node) ?? this.#netsInAnyCase.get(node.toLowerCase());
  }

  #give(net: string, name: string): string {
    this.map.set(net, name);
    this.#taken.add(name);
    return name;
  }
}
