// What the deck of a bench, or of one point of its sweep, is going to hold: the design's parts and the bench's own
// elements, each with its value and its model, and why a part is not in it. Nothing is refused here: `lacks` reads from
// this what is wrong, and `writeDeck` writes it down.

import { inBenchScope, NO_MODEL } from "@gavrovesk/protocol/sim";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import { isSpiceValue, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import type { Exclusion } from "@gavrovesk/protocol/wire/sim";
import { type ModelFile, type ModelledDesign, modelFinder, type PartModel } from "../models.js";
import type { CircuitPart } from "../spice/circuit.js";
import { letterOf, nodeTokens, type SpiceCard } from "../spice/deck.js";
import { Namer } from "./namer.js";
import { netFinder } from "./nets.js";
import { type BenchProbe, GROUND_VECTOR, isNoiseProbe, probeVectors, readProbe, uniqueProbes } from "./probes.js";
import {
  analysisLine,
  beginsWithNumber,
  type DeckNames,
  forDeck,
  isReason,
  passiveValue,
  type Reason,
  shortest,
  sourceValue,
  strictNumber,
  withDc,
} from "./values.js";

export const LEFT_OUT = "left out by the bench";
export const OUT_OF_SCOPE = "outside the bench’s scope";
export const NOT_POPULATED = "do not populate";

export interface ResolveOptions {
  /** A sweep's point. */
  vary?: { target: string; value: string } | null;
  /** Whether the current into each of a part's pins is measured. */
  sense?(part: CircuitPart): boolean;
}

export interface BenchCircuit {
  bench: Bench;
  vary: { target: string; value: string } | null;
  title: string;
  ground: string | Reason;
  /** The design's parts, and then the bench's own elements. */
  elements: DeckElement[];
  /** What the schematic has besides its parts. Without `nodes`, an element is kept as KiCad wrote it. */
  loose: LooseElement[];
  /** The design's model files. One that can't be read is in the deck only while an element there needs it. */
  files: (ModelFile & { out: boolean })[];
  /** Its .model cards, parameters and subcircuits. */
  keep: string[];
  /** Null where the bench sets none. */
  tolerance: string | Reason | null;
  temperature: string | Reason | null;
  analysis: string | Reason;
  probes: { probe: string; read: BenchProbe | Reason }[];
  saves: string[];
  /** The deck's nodes by their nets, without the ground. */
  nodes: Map<string, string>;
}

export interface LooseElement {
  name: string;
  letter: string;
  nodes: string[] | null;
  tail: readonly string[];
  text: string;
  out: string | null;
}

export interface DeckElement {
  /** A part's reference, or the id of the bench's own element. */
  ref: string;
  own: boolean;
  /** Its name in the deck, and the letter with which SPICE tells its kind. */
  name: string;
  letter: string;
  nets: string[];
  /** Empty while it is not in the deck. */
  nodes: string[];
  /** Its value or model, and parameters. */
  tail: readonly string[] | Reason;
  /** A value of the bench's or of the schematic, as typed. */
  typed: string;
  /** What gives it another value than the schematic: "Override", or "Sweep". */
  given: string | null;
  /** The value was not taken as KiCad wrote it: "10k 1%" as "10k". */
  readAs?: { from: string; to: string } | undefined;
  model: PartModel | null;
  /** Why it is not in the deck. */
  out: string | null;
  /** The 0 V sources at its first pins. Their current flows from the node into the element. */
  ammeters: { node: string; source: string; inner: string }[];
}

export function resolve(design: ModelledDesign, bench: Bench, { vary = null, sense }: ResolveOptions): BenchCircuit {
  const { circuit, netlist, files } = design;
  const netOf = netFinder(netlist, bench.ground);
  const ground = netOf(bench.ground);
  const namer = new Namer(isReason(ground) ? bench.ground : ground, circuit);
  const modelOf = modelFinder(design);
  const about = new Map(netlist.parts.map((part) => [part.ref, part]));
  const given = valuesOf(bench, vary);
  const probes = uniqueProbes(bench).filter((probe) => !(bench.analysis.kind === "noise" && isNoiseProbe(probe)));
  const currents = probes.map(readProbe).flatMap(({ current, args }) => (current ? args : []));

  const whyOut = (ref: string): string | null => {
    if (bench.exclude.includes(ref)) return LEFT_OUT;
    if (!inBenchScope(bench, ref, about.get(ref)?.sheet ?? undefined)) return OUT_OF_SCOPE;
    if (circuit.missing.includes(ref) && !modelOf(ref)) return NO_MODEL;
    return about.get(ref)?.dnp && !bench.options.dnp ? NOT_POPULATED : null;
  };

  let metered = 0;
  /** Puts an element into the deck, with 0 V sources at its first `count` pins. */
  const wire = (element: DeckElement, count: number): DeckElement => {
    const nodes = element.nets.map((net) => namer.node(net));
    const tail = isReason(element.tail) ? element.tail : namer.inTail(element.letter, element.tail);
    const k = count > 0 ? metered++ : 0;
    const ammeters = nodes
      .slice(0, count)
      .map((node, i) => ({ node, source: `vfsense${k}_${i}`, inner: `ns${k}_${i}` }));
    return { ...element, nodes, tail, ammeters };
  };
  /** ngspice keeps a voltage source's current; that of R, C, L and I in all but an AC analysis. */
  const pinsMetered = ({ ref, own, letter, nets }: DeckElement): number => {
    const probed = currents.some((target) => target === ref || (own && target.toLowerCase() === ref.toLowerCase()));
    const known = letter === "V" || ("RCLI".includes(letter) && bench.analysis.kind !== "ac");
    return probed && !known && nets.length === 2 ? 1 : 0;
  };

  const missing = circuit.missing.map((ref): DeckElement => {
    const none = { name: ref, letter: "", nets: [], nodes: [], tail: { reason: NO_MODEL }, typed: "", ammeters: [] };
    return { ref, own: false, ...none, given: given.get(ref)?.by ?? null, model: modelOf(ref), out: whyOut(ref) };
  });
  const parts = circuit.parts.map((part): DeckElement => {
    const { ref, name, letter, nodes: nets } = part;
    const value = partValue(part, given.get(ref));
    const out = whyOut(ref) ?? value.unread ?? null;
    const { tail, typed, readAs } = value;
    const by = given.get(ref)?.by ?? null;
    const bare = { ref, own: false, name, letter, nets, nodes: [], tail, typed, readAs, given: by, ammeters: [] };
    const element: DeckElement = { ...bare, model: modelOf(ref), out };
    if (out !== null || isReason(tail)) return element;
    return wire(element, sense?.(part) ? nets.length : pinsMetered(element));
  });
  const loose = circuit.loose.map((card) => looseCard(card, namer));
  const own = bench.elements.map(({ id, kind, pos, neg, value }): DeckElement => {
    const swept = vary?.target.toLowerCase() === id.toLowerCase() ? vary.value : null;
    const typed = swept ?? value;
    const nets = [pos, neg].map(netOf);
    const refused = nets.findIndex(isReason);
    const read = "VI".includes(kind) ? sweptSource(sourceValue(value), swept) : passiveValue(typed);
    const element: DeckElement = {
      ref: id,
      own: true,
      name: id,
      letter: kind,
      nets: nets.filter((net) => typeof net === "string"),
      nodes: [],
      tail: isReason(read) ? read : [read],
      typed,
      given: swept === null ? null : "Sweep",
      model: null,
      out: null,
      ammeters: [],
    };
    if (refused < 0) return wire(element, pinsMetered(element));
    return { ...element, tail: { reason: `${["pos", "neg"][refused]}: ${(nets[refused] as Reason).reason}` } };
  });

  const inDeck = new Set([...parts.filter(isInDeck), ...own, ...loose].map(({ name }) => name.toLowerCase()));
  /** A coupling goes with its inductors. */
  const coupled = <Element extends DeckElement | LooseElement>(element: Element): Element => {
    const apart =
      element.letter === "K" &&
      [element.tail]
        .flat()
        .slice(0, -1)
        .find((name) => typeof name === "string" && !inDeck.has(name.toLowerCase()));
    return apart ? { ...element, out: element.out ?? `${apart} is not in the bench` } : element;
  };
  const elements = [...missing, ...parts.map(coupled), ...own];
  const names: DeckNames = {
    node: (text) => {
      const net = netOf(text);
      return isReason(net) ? net : namer.node(net);
    },
    element: (target) => {
      const found =
        elements.find(({ ref, own }) => !own && ref === target) ??
        elements.find(({ ref, own }) => own && ref.toLowerCase() === target.toLowerCase());
      return found?.out ? { reason: `${target} is not in this bench (${found.out})` } : found;
    },
  };
  const celsius = vary?.target === "temp" ? vary.value : bench.options.temp;
  const analysis = analysisLine(bench.analysis, names);
  const read = probes.map((probe) => ({ probe, read: probeVectors(probe, names) }));
  const sensed = sense ? elements.flatMap(({ ammeters }) => ammeters) : [];
  const vectors = [
    ...read.flatMap((one) => (isReason(one.read) ? [] : one.read.vectors)),
    ...sensed.flatMap(({ node, source }) => [`v(${node})`, `${source}#branch`]),
  ];
  const needed = new Set(elements.flatMap(({ out, model }) => (out === null && model?.file) || []));
  return {
    bench,
    vary,
    title: circuit.title,
    ground,
    elements,
    loose: loose.map(coupled),
    files: files.map((file) => ({ ...file, out: file.fault !== null && !needed.has(file.path) })),
    tolerance: numberOf(bench.options.reltol, "not a number"),
    temperature: numberOf(celsius, `“${celsius}” is not a number`),
    keep: [...circuit.models.map(({ text }) => text), ...circuit.keep],
    analysis,
    probes: read,
    // With a .save of anything but its own results, ngspice does not run a noise analysis.
    saves: bench.analysis.kind === "noise" ? [] : [...new Set(vectors)].filter((vector) => vector !== GROUND_VECTOR),
    nodes: namer.map,
  };
}

export const isInDeck = ({ out, tail }: DeckElement): boolean => out === null && !isReason(tail);

/** The parts that are not in the deck on purpose or for want of a model. */
export const exclusions = ({ elements }: BenchCircuit): Exclusion[] =>
  elements.flatMap(({ ref, out }) => (out === null ? [] : [{ ref, why: out }]));

const numberOf = (text: string | undefined, reason: string) =>
  text === undefined ? null : (strictNumber(text) ?? { reason });

export const probesOf = ({ probes }: BenchCircuit): BenchProbe[] =>
  probes.flatMap(({ read }) => (isReason(read) ? [] : [read]));

interface Given {
  by: "Override" | "Sweep";
  value: string;
}

/** The values that the bench gives to parts, by reference. */
function valuesOf({ overrides }: Bench, vary: ResolveOptions["vary"]): Map<string, Given> {
  const given = new Map(overrides.map(({ ref, value }): [string, Given] => [ref, { by: "Override", value }]));
  if (vary) given.set(vary.target, { by: "Sweep", value: vary.value });
  return given;
}

type Value = Pick<DeckElement, "tail" | "typed" | "readAs"> & { unread?: string };

function partValue({ ref, letter, tail }: CircuitPart, given: Given | undefined): Value {
  const [value = "", ...rest] = withWholeParams(tail);
  const params = rest.filter((token) => token.includes("="));
  const passive = "RCL".includes(letter);
  if (given) {
    const typed = given.value;
    const other = { reason: `only R, C, L and sources take a value here; ${ref} is a ${letter} element` };
    const source = () => (given.by === "Sweep" ? sweptSource(tail.join(" "), typed) : sourceValue(typed));
    const read = passive ? passiveValue(typed) : "VI".includes(letter) ? source() : other;
    return { typed, tail: isReason(read) ? read : [read, ...(passive ? params : [])] };
  }
  if (!passive) return { typed: "", tail };
  if (!beginsWithNumber(value)) return { typed: value, tail, unread: `its value “${tail.join(" ")}” is not a number` };
  if (isSpiceValue(value) && params.length === rest.length) return { typed: value, tail: [forDeck(value), ...params] };
  const to = shortest(parseSpiceNumber(value)!);
  const from = tail.filter((token) => !token.includes("=")).join(" ");
  return { typed: value, tail: [to, ...params], readAs: { from, to } };
}

/** "tc1 = 0.1" as one token. */
function withWholeParams(tail: readonly string[]): string[] {
  const whole: string[] = [];
  for (const token of tail) {
    const last = whole.at(-1);
    if (last !== undefined && (token.startsWith("=") || last.endsWith("="))) whole[whole.length - 1] = last + token;
    else whole.push(token);
  }
  return whole;
}

/** A number sweeps a source's DC value alone: its AC value and its function are the stimulus. */
function sweptSource(source: string | Reason, value: string | null): string | Reason {
  if (value === null || isReason(source)) return source;
  return beginsWithNumber(value) && isSpiceValue(value) ? withDc(source, value) : sourceValue(value);
}

function looseCard(card: SpiceCard, namer: Namer): LooseElement {
  const { name, text, tokens } = card;
  const letter = letterOf(card);
  const count = nodeTokens(card)?.length;
  if (!count) return { name, letter, text, nodes: null, tail: tokens.slice(1), out: null };
  const nodes = tokens.slice(1, count + 1).map((node) => namer.written(node));
  return { name, letter, text, nodes, tail: namer.inTail(letter, tokens.slice(count + 1)), out: null };
}
