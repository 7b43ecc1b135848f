// Ties KiCad's SPICE netlist to the design: each element to its part, each node to its net. One reading serves every
// bench and every point of a sweep.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { Bead } from "../bead.js";
import { ANALYSES, letterOf, modelsOf, nodeTokens, readDeck, type SpiceCard } from "./deck.js";

export interface KicadCircuit {
  title: string;
  parts: CircuitPart[];
  /**
   * References of the parts that KiCad wrote without a model, or left out though the schematic doesn't exclude them:
   * they have none, KiCad could not load it, or it says nothing.
   */
  missing: string[];
  /** Elements that stand for no part, or whose nodes can't be told from the rest. */
  loose: LooseCard[];
  models: SpiceCard[];
  includes: SpiceCard[];
  /** Parameters, options and whole subcircuits: they go into every deck. */
  keep: string[];
  /** The netlist's own analyses, and how many .control blocks it has. Neither is ever run. */
  directives: string[];
  controls: number;
  /** KiCad's net names, by the names of their nodes. */
  nets: Map<string, string>;
}

export interface LooseCard extends SpiceCard {
  ref: string | undefined;
}

export interface CircuitPart {
  ref: string;
  /** The element's: "XU1" for U1. */
  name: string;
  letter: string;
  /** Net names, or the node as written where no net is known. */
  nodes: string[];
  /** What follows the nodes: value or model, and parameters. */
  tail: string[];
  /** Of a ferrite bead, for which KiCad has no model. */
  bead?: Bead;
}

const KEEP: ReadonlySet<string> = new Set(["param", "func", "global", "options", "option", "opt", "temp", "csparam"]);

export function readCircuit(spice: string, netlist: Netlist): KicadCircuit {
  const deck = readDeck(spice);
  const refs = new Map(netlist.parts.map(({ ref }) => [ref.toLowerCase(), ref]));
  const models = new Set(modelsOf(deck).map(({ name }) => name));
  const circuit: KicadCircuit = {
    title: deck.title ?? "KiCad schematic",
    parts: [],
    missing: [],
    loose: [],
    models: [],
    includes: [],
    keep: [],
    directives: [],
    controls: 0,
    nets: netsByNode(netlist),
  };
  for (const [card, ...block] of inBlocks(deck.cards)) {
    if (card.kind === "element") addElement(circuit, card, refs, models);
    else if (card.name === "control") circuit.controls++;
    else if (card.name === "model") circuit.models.push(card);
    else if (["include", "inc", "lib"].includes(card.name)) {
      // KiCad 9 includes the project's folder for a library that it does not find.
      if (!/[/\\]["']?$/.test(card.text)) circuit.includes.push(card);
    } else if (ANALYSES.has(card.name)) circuit.directives.push(card.text);
    else if (card.name === "subckt" || KEEP.has(card.name))
      circuit.keep.push([card, ...block].map(({ text }) => text).join("\n"));
  }
  // KiCad's own order changes with parts that a bench has nothing to do with, and its run would
  // seem to be of another circuit.
  circuit.parts.sort((a, b) => naturalOrder(a.ref, b.ref));
  circuit.missing.sort(naturalOrder);
  circuit.loose.sort((a, b) => naturalOrder(a.name, b.name));
  circuit.models.sort((a, b) => naturalOrder(a.tokens[1] ?? "", b.tokens[1] ?? ""));
  return circuit;
}

/** The design's parts that a circuit does not know of. */
export function unwrittenParts({ missing, parts, loose }: KicadCircuit, netlist: Netlist): NetlistPart[] {
  const written = new Set([...missing, ...[...parts, ...loose].map(({ ref }) => ref)]);
  return netlist.parts.filter(({ ref }) => !ref.startsWith("#") && !written.has(ref));
}

export type Element = Pick<CircuitPart, "letter" | "tail" | "bead">;

/** The circuit with elements, by reference, for parts with two pins that have no model of KiCad's. */
export function withElements(
  circuit: KicadCircuit,
  { nets }: Netlist,
  elements: ReadonlyMap<string, Element>,
): KicadCircuit {
  const lacking = circuit.missing.filter((ref) => elements.has(ref));
  if (lacking.length === 0) return circuit;
  const pins = nets.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => ({ ref, pin, net: name })));
  const pinsOf = groupBy(pins, ({ ref }) => ref);
  const added = lacking.flatMap((ref): CircuitPart[] => {
    const element = elements.get(ref)!;
    const own = (pinsOf.get(ref) ?? []).sort((a, b) => naturalOrder(a.pin, b.pin));
    const name = ref.startsWith(element.letter) ? ref : element.letter + ref;
    return own.length === 2 ? [{ ref, name, nodes: own.map(({ net }) => net), ...element }] : [];
  });
  const known = new Set(added.map(({ ref }) => ref));
  return {
    ...circuit,
    parts: [...circuit.parts, ...added],
    missing: circuit.missing.filter((ref) => !known.has(ref)),
  };
}

/** The node that KiCad's SPICE export writes for a net: "V_{CC}" is "VCC", "~{RST}" is "_RST", "D[1]" is "D_1_". */
export const spiceNetName = (name: string): string =>
  unescapeNet(name)
    .replace(/[_^]\{|(?<=~)\{|\}/g, "")
    .replace(/[\s%()<>,[\]~]/g, "_");

/** The parts' nodes that stand for no known net. KiCad calls one that no pin takes "NC-…". */
export function strayNodes({ parts, nets }: KicadCircuit): string[] {
  const known = new Set(nets.values());
  return [...new Set(parts.flatMap(({ nodes }) => nodes))].filter((node) => !known.has(node) && !/^NC[-_]/.test(node));
}

export const isSemiconductor = ({ letter }: CircuitPart): boolean => "DQJMZ".includes(letter);

/**
 * Whether one of KiCad's built-in models, such as "__D1", sets nothing. A level or a channel's kind is no parameter.
 */
export const isBareModel = ({ models }: KicadCircuit, name: string): boolean =>
  models
    .filter(({ tokens }) => tokens[1]?.toLowerCase() === name.toLowerCase())
    .every(({ tokens }) => tokens.slice(3).every((token) => /^(?:level=|version=|[np]chan$)/i.test(token)));

/** The references of the parts that run on the simulator's default parameters. */
export const genericParts = (circuit: KicadCircuit): string[] =>
  circuit.parts
    .filter((part) => isSemiconductor(part) && part.tail.some((token) => isOwnModel(token, part.ref)))
    .filter(({ ref }) => isBareModel(circuit, `__${ref}`))
    .map(({ ref }) => ref);

/** Whether KiCad wrote a .model card for one part alone: "__D1", or "Q1.IRF540N". */
export const isModelOf = (name: string, ref: string): boolean =>
  isOwnModel(name, ref) || name.toLowerCase().startsWith(`${ref.toLowerCase()}.`);

const isOwnModel = (token: string, ref: string) => token.toLowerCase() === `__${ref.toLowerCase()}`;

/** "J1 __J1", or "U1 a b U1.AD8051": a model that KiCad could not load, on an element named by the reference itself. */
const isWithoutModel = ({ name, tokens }: SpiceCard, ref: string) =>
  (tokens.length === 2 && isOwnModel(tokens[1]!, ref)) ||
  (name.toLowerCase() === ref.toLowerCase() &&
    tokens.slice(2).some((token) => token.toLowerCase().startsWith(`${ref.toLowerCase()}.`)));

function netsByNode({ nets }: Netlist): Map<string, string> {
  const byNode = new Map<string, string>();
  for (const { name } of nets) if (!byNode.has(spiceNetName(name))) byNode.set(spiceNetName(name), name);
  // KiCad writes a ground that is a sheet's label without the sheet.
  const labelOf = (net: string) => net.split("/").at(-1)!;
  for (const ground of ["GND", "0"]) {
    const [only, more] = nets.filter(({ name }) => labelOf(name).toUpperCase() === ground);
    if (!only || more) continue;
    for (const node of [ground, labelOf(only.name)]) if (!byNode.has(node)) byNode.set(node, only.name);
  }
  return byNode;
}

/** Each card alone, but a .control or .subckt card with all up to its end. */
function inBlocks(cards: readonly SpiceCard[]): [SpiceCard, ...SpiceCard[]][] {
  const blocks: [SpiceCard, ...SpiceCard[]][] = [];
  const ends: string[] = [];
  for (const card of cards) {
    if (ends.length > 0) blocks.at(-1)!.push(card);
    else blocks.push([card]);
    if (card.kind !== "dot") continue;
    if (card.name === ends.at(-1)) ends.pop();
    else if (card.name === "subckt" && ends.at(-1) !== "endc") ends.push("ends");
    else if (card.name === "control" && ends.length === 0) ends.push("endc");
  }
  return blocks;
}

function addElement(circuit: KicadCircuit, card: SpiceCard, refs: Map<string, string>, models: Set<string>): void {
  const { name, tokens } = card;
  const ref = refs.get(name.toLowerCase()) ?? refs.get(name.slice(1).toLowerCase());
  const positions = nodeTokens(card, models);
  // The netlist of the board may lack a part that is not on it.
  if (isWithoutModel(card, ref ?? name)) circuit.missing.push(ref ?? name);
  else if (ref === undefined || positions === null) circuit.loose.push({ ...card, ref });
  else {
    const nodes = positions.map((at) => circuit.nets.get(tokens[at]!) ?? tokens[at]!);
    circuit.parts.push({ ref, name, letter: letterOf(card), nodes, tail: tokens.slice(nodes.length + 1) });
  }
}
