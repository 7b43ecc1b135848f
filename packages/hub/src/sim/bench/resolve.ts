// What the deck of a bench, or of one point of its sweep, is going to hold: the design's parts and the bench's own
// elements, each with its value and its model, and why a part is not in it. Nothing is refused here: `lacks` reads from
// this what is wrong, and `writeDeck` writes it down.

import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { quantity, varies } from "@gavrovesk/protocol/partvalue";
import { inBenchScope, NO_MODEL, NOT_POPULATED, NOT_SIMULATED } from "@gavrovesk/protocol/sim";
import type { Bench, BenchElement } from "@gavrovesk/protocol/sim/document";
import { isSpiceValue, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { listed } from "@gavrovesk/protocol/text";
import type { Exclusion } from "@gavrovesk/protocol/wire/sim";
import { type Bead, beadText } from "../bead.js";
import {
  filesFor,
  kicadComplaint,
  type ModelFile,
  type ModelFinder,
  type ModelledDesign,
  modelFinder,
  modelWants,
  needsNoModel,
  type PartModel,
} from "../models.js";
import { type CircuitPart, isModelOf, type LooseCard, unwrittenParts } from "../spice/circuit.js";
import { letterOf, nodeTokens } from "../spice/deck.js";
import { Namer } from "./namer.js";
import { netFinder } from "./nets.js";
import { type BenchProbe, GROUND_VECTOR, isNoiseProbe, probeVectors, readProbe, uniqueProbes } from "./probes.js";
import {
  analysisLine,
  beginsWithNumber,
  type DeckNames,
  forDeck,
  isClearValue,
  isReason,
  misread,
  passiveValue,
  type Reason,
  shortest,
  sourceValue,
  strictNumber,
  valueWords,
  withDc,
} from "./values.js";

export const LEFT_OUT = "left out by the bench";
export const OUT_OF_SCOPE = "outside the bench’s scope";
/** A hole, a test pad or a connector, which changes no result. */
export const NEEDS_NONE = "needs no model";

/** Subcircuits and transistors, which need a supply or a signal. */
const ACTIVE = "XQMJZ";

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
  /**
   * The design's model files. One that nothing in the deck needs is left out: the run would else be one of another
   * circuit whenever somebody adds a model for a part that the bench hasn't got.
   */
  files: (ModelFile & { out: boolean })[];
  /** Parts that the bench takes in or leaves out by name, and that the design does not have. */
  strangers: string[];
  /** Sheets that the bench names, and on which the design has no part. */
  emptySheets: string[];
  /** Its .model cards, but for those of parts that are not in the deck, and its parameters and subcircuits. */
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
  /** A part's reference, or its own name. */
  ref: string;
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
  /** What its pins on those nets only take from them; null where one of them may drive its net, or none is known. */
  takes?: ("power" | "signal" | null)[];
  /** What these pins are called. */
  called?: string[];
  /** Empty while it is not in the deck. */
  nodes: string[];
  /** Its value or model, and parameters. */
  tail: readonly string[] | Reason;
  /** A value of the bench's or of the schematic, as typed. */
  typed: string;
  /** What gives it another value than the schematic: "Override", or "Sweep". */
  given: string | null;
  /** The schematic's own value, where the bench's override is another. */
  drawn?: { text: string; ratio: number } | undefined;
  /** The same, where the part's own Sim fields have another. */
  shown?: { text: string; ratio: number } | undefined;
  /** The deck has less than the value says: "10k NTC" as "10k". Ratings and tolerances are none of a deck's. */
  readAs?: { from: string; to: string } | undefined;
  /** Its value is read as another than was meant: "“1F” is 1 fF here; write 1". */
  misread?: string | undefined;
  /** Why its value can't go into the deck: "its value “TBD” is not a number". */
  unread?: string;
  bead?: Bead;
  model: PartModel | null;
  /** Why it is not in the deck. */
  out: string | null;
  /** What a part without a model needs to have one, where that can be told. */
  wants?: string | null;
  /** The 0 V sources at its first pins. Their current flows from the node into the element. */
  ammeters: { node: string; source: string; inner: string }[];
}

/** Nets get their nodes' names in the order in which they are met, so the order of the steps is the deck's. */
export function resolve(design: ModelledDesign, bench: Bench, { vary = null, sense }: ResolveOptions): BenchCircuit {
  const { circuit, netlist, files } = design;
  const netOf = netFinder(netlist, bench);
  const ground = netOf(bench.ground);
  const namer = new Namer(isReason(ground) ? bench.ground : ground, circuit);
  const modelOf = modelFinder(design);
  const whyOut = exclusionFinder(design, bench, modelOf);
  const given = valuesOf(bench, vary);
  const wanted = uniqueProbes(bench).filter((probe) => !(bench.analysis.kind === "noise" && isNoiseProbe(probe)));
  const wire = wiring(namer, bench, wanted);
  const drawn = new Map(netlist.parts.map((part) => [part.ref, part]));
  const takenBy = pinReader(netlist);
  const nameAt = pinNamer(netlist);

  const missing = [...circuit.missing, ...notSimulated(design)].map((ref): DeckElement => {
    const by = given.get(ref)?.by ?? null;
    const part = netlist.parts.find((one) => one.ref === ref);
    const about = { ref, name: ref, tail: { reason: NO_MODEL }, model: modelOf(ref), out: whyOut(ref) };
    return { ...BLANK, ...about, given: by, wants: part ? modelWants(part) : null };
  });
  const parts = circuit.parts.map((part): DeckElement => {
    const { ref, name, letter, nodes: nets } = part;
    const own = drawn.get(ref);
    const value = partValue(part, given.get(ref), own?.value);
    const shown = given.has(ref) || !own?.fields["Sim.Params"] ? undefined : shownValue(letter, value, own.value);
    // The symbols of sources may have pins of any type.
    const takes = ACTIVE.includes(letter) ? nets.map((net) => takenBy(ref, net)) : [];
    const called = nets.map((net) => nameAt(ref, net));
    const about = {
      ref,
      name,
      letter,
      nets,
      takes,
      called,
      model: modelOf(ref),
      out: whyOut(ref) ?? value.unread ?? null,
    };
    return wire({ ...BLANK, ...about, ...value, shown, given: given.get(ref)?.by ?? null }, sense?.(part));
  });
  // SPICE text on the schematic is in every bench that does not leave it out by its name.
  const outOf = ({ ref, name }: LooseCard) =>
    ref !== undefined ? whyOut(ref) : bench.exclude.includes(name) ? LEFT_OUT : null;
  const loose = circuit.loose.map((card) => ({ ...looseCard(card, namer), out: outOf(card) }));
  const own = bench.elements.map((element) => wire(ownElement(element, netOf, vary)));

  const names = new Set(
    [...parts.filter(isInDeck), ...own, ...loose.filter(({ out }) => out === null)].map(({ name }) =>
      name.toLowerCase(),
    ),
  );
  const elements = [...missing, ...parts.map((part) => withInductors(part, names)), ...own];
  const deckNames: DeckNames = {
    node: (text) => {
      const net = netOf(text);
      return isReason(net) ? net : namer.node(net);
    },
    element: (target) => {
      const found =
        elements.find((one) => !one.own && one.ref === target) ??
        elements.find((one) => one.own && one.ref.toLowerCase() === target.toLowerCase());
      return found?.out ? { reason: `${target} is not in this bench (${found.out})` } : found;
    },
  };
  const analysis = analysisLine(bench.analysis, deckNames);
  const probes = wanted.map((probe) => ({ probe, read: probeVectors(probe, deckNames) }));
  const needed = new Set(elements.flatMap(({ out, model }) => (out === null && model?.file) || []));
  const away = parts.filter((part) => !isInDeck(part)).map(({ ref }) => ref);
  const models = circuit.models.filter(({ tokens }) => !away.some((ref) => isModelOf(tokens[1] ?? "", ref)));
  const keep = [...models.map(({ text }) => text), ...circuit.keep];
  const inDeck = [...elements.filter(isInDeck).map(({ tail }) => (isReason(tail) ? "" : tail.join(" "))), ...keep];
  const named = filesFor(files, [...inDeck, ...loose.map(({ text }) => text)].join("\n"));
  const refs = new Set([...netlist.parts.map(({ ref }) => ref), ...circuit.loose.map(({ name }) => name)]);
  const celsius = vary?.target === "temp" ? vary.value : bench.options.temp;
  return {
    bench,
    vary,
    title: circuit.title,
    ground: isReason(ground) ? { reason: ground.reason + listed("; the design has ", groundsOf(netlist)) } : ground,
    elements,
    loose: loose.map((element) => withInductors(element, names)),
    files: files.map((file) => {
      const fault = file.fault ?? (kicadComplaint(design, file.path) && "KiCad can’t read it");
      return { ...file, fault, out: !needed.has(file.path) && (fault !== null || !named.has(file)) };
    }),
    strangers: [...new Set([...(bench.scope?.parts ?? []), ...bench.exclude])].filter((ref) => !refs.has(ref)),
    emptySheets: bench.scope.sheets.filter((name) => {
      const alone = { scope: { sheets: [name], parts: [] } };
      return !netlist.parts.some(({ ref, sheet }) => inBenchScope(alone, ref, sheet ?? undefined));
    }),
    keep,
    tolerance: numberOf(bench.options.reltol, "not a number"),
    temperature: numberOf(celsius, `“${celsius}” is not a number`),
    analysis,
    probes,
    saves: savesOf(bench, probes, sense ? elements : []),
    nodes: namer.map,
  };
}

export const isInDeck = ({ out, tail }: DeckElement): boolean => out === null && !isReason(tail);

/** What the deck holds of the design and of the bench. */
export const inBench = ({ elements, loose }: BenchCircuit): (DeckElement | LooseElement)[] => [
  ...elements.filter(isInDeck),
  ...loose.filter(({ out }) => out === null),
];

/** To which a noise analysis refers its noise. */
export const noiseSource = ({ bench: { analysis }, elements }: BenchCircuit): DeckElement | undefined =>
  analysis.kind === "noise"
    ? elements.find((one) => isInDeck(one) && one.ref.toLowerCase() === analysis.source.toLowerCase())
    : undefined;

/** The parts that are not in the deck on purpose or for want of a model. */
export const exclusions = ({ elements, loose }: BenchCircuit): Exclusion[] =>
  [...elements, ...loose.filter(({ nodes }) => nodes === null)].flatMap(({ ref, out }) =>
    out === null ? [] : [{ ref, why: out }],
  );

/** Which inductors a K element couples. */
export const inductorsOf = ({ letter, tail }: DeckElement | LooseElement): readonly string[] =>
  letter === "K" && !isReason(tail) ? tail.slice(0, -1) : [];

const numberOf = (text: string | undefined, reason: string) =>
  text === undefined ? null : (strictNumber(text) ?? { reason });

export const probesOf = ({ probes }: BenchCircuit): BenchProbe[] =>
  probes.flatMap(({ read }) => (isReason(read) ? [] : [read]));

const BLANK = {
  own: false,
  letter: "",
  nets: [],
  nodes: [],
  typed: "",
  given: null,
  model: null,
  out: null,
  ammeters: [],
} satisfies Partial<DeckElement>;

const groundsOf = ({ nets }: Netlist): string[] =>
  nets.map(({ name }) => name).filter((name) => /(?:^|\/)(?:0|\w*GND\w*|VSS|Earth)$/i.test(name));

/** The parts that the schematic excludes from simulation. */
const notSimulated = ({ circuit, netlist }: ModelledDesign): string[] =>
  unwrittenParts(circuit, netlist).map(({ ref }) => ref);

/** Says why a part is not in the deck. One whose model can't be had is in it: that is a fault. */
function exclusionFinder(design: ModelledDesign, bench: Bench, modelOf: ModelFinder) {
  const { circuit, netlist } = design;
  const unwanted = new Set(notSimulated(design));
  const parts = new Map(netlist.parts.map((part) => [part.ref, part]));
  const missing = new Set(circuit.missing);
  return (ref: string): string | null => {
    const part = parts.get(ref);
    const { sheet, dnp } = part ?? {};
    if (bench.exclude.includes(ref)) return LEFT_OUT;
    if (!inBenchScope(bench, ref, sheet ?? undefined)) return OUT_OF_SCOPE;
    const lacks = unwanted.has(ref) ? NOT_SIMULATED : missing.has(ref) && !modelOf(ref) ? NO_MODEL : null;
    if (lacks) return part && needsNoModel(part) ? NEEDS_NONE : lacks;
    return dnp && !bench.options.dnp ? NOT_POPULATED : null;
  };
}

/** Tells what a part's pin on a net is called. */
function pinNamer({ nets }: Netlist) {
  const names = new Map(
    nets.flatMap(({ name, nodes }) => nodes.map(({ ref, fn }) => [`${ref}\n${name}`, fn ?? ""] as const)),
  );
  return (ref: string, net: string): string => names.get(`${ref}\n${net}`) ?? "";
}

/** Tells what a part's pins take from a net, by their electrical types. */
function pinReader({ nets }: Netlist) {
  const types = new Map<string, Set<string | null>>();
  const keyOf = (ref: string, net: string) => `${ref}\n${net}`;
  for (const { name, nodes } of nets)
    for (const { ref, type } of nodes) {
      const key = keyOf(ref, name);
      types.set(key, (types.get(key) ?? new Set()).add(type));
    }
  return (ref: string, net: string): "power" | "signal" | null => {
    const found = types.get(keyOf(ref, net));
    if (!found || [...found].some((type) => type !== "power_in" && type !== "input")) return null;
    return found.has("power_in") ? "power" : "signal";
  };
}

/**
 * Connects an element of the deck, with a 0 V source where its current is asked for and ngspice keeps none: it has that
 * of a voltage source, and of R, C, L and I in all but an AC analysis.
 */
function wiring(namer: Namer, bench: Bench, probes: readonly string[]) {
  const currents = probes.map(readProbe).flatMap(({ current, args }) => (current ? args : []));
  const kept = bench.analysis.kind === "ac" ? "V" : "VRCLI";
  let metered = 0;
  return (element: DeckElement, allPins = false): DeckElement => {
    const { ref, own, letter, nets, tail } = element;
    if (element.out !== null || isReason(tail)) return element;
    const nodes = nets.map((net) => namer.node(net));
    const probed = currents.some((target) => target === ref || (own && target.toLowerCase() === ref.toLowerCase()));
    // ngspice would give the current of a bead's inductor alone
    const isKept = kept.includes(letter) && !element.bead;
    const count = allPins ? nodes.length : probed && nodes.length === 2 && !isKept ? 1 : 0;
    const k = count > 0 ? metered++ : 0;
    const meter = (node: string, i: number) => ({ node, source: `vfsense${k}_${i}`, inner: `ns${k}_${i}` });
    return { ...element, nodes, tail: namer.inTail(letter, tail), ammeters: nodes.slice(0, count).map(meter) };
  };
}

function ownElement(
  { id, kind, pos, neg, value }: BenchElement,
  netOf: ReturnType<typeof netFinder>,
  vary: ResolveOptions["vary"],
): DeckElement {
  const swept = vary?.target.toLowerCase() === id.toLowerCase() ? vary.value : null;
  const typed = swept ?? value;
  const [from, to] = [netOf(pos, true), netOf(neg, true)];
  const read = "VI".includes(kind) ? sweptSource(sourceValue(value), swept) : passiveValue(typed);
  const given = swept === null ? null : "Sweep";
  const about = { ...BLANK, ref: id, own: true, name: id, letter: kind, typed, given, misread: misread(kind, [typed]) };
  if (isReason(from)) return { ...about, tail: { reason: `pos: ${from.reason}` } };
  if (isReason(to)) return { ...about, tail: { reason: `neg: ${to.reason}` } };
  return { ...about, nets: [from, to], tail: isReason(read) ? read : [read] };
}

/** A coupling goes with its inductors. `names` are those in the deck, in lower case. */
function withInductors<Element extends DeckElement | LooseElement>(element: Element, names: ReadonlySet<string>) {
  const apart = inductorsOf(element).find((name) => !names.has(name.toLowerCase()));
  return apart ? { ...element, out: element.out ?? `${apart} is not in this bench` } : element;
}

function savesOf({ analysis }: Bench, probes: BenchCircuit["probes"], sensed: readonly DeckElement[]): string[] {
  // With a .save of anything but its own results, ngspice does not run a noise analysis.
  if (analysis.kind === "noise") return [];
  const vectors = [
    ...probes.flatMap(({ read }) => (isReason(read) ? [] : read.vectors)),
    ...sensed.flatMap(({ ammeters }) => ammeters.flatMap(({ node, source }) => [`v(${node})`, `${source}#branch`])),
  ];
  return [...new Set(vectors)].filter((vector) => vector !== GROUND_VECTOR);
}

interface Given {
  by: "Override" | "Sweep";
  value: string;
  /** What the bench's own override says, when the part is swept too. */
  override?: string | undefined;
}

/** The values that the bench gives to parts, by reference. */
function valuesOf({ overrides }: Bench, vary: ResolveOptions["vary"]): Map<string, Given> {
  const given = new Map(overrides.map(({ ref, value }): [string, Given] => [ref, { by: "Override", value }]));
  if (vary) given.set(vary.target, { by: "Sweep", value: vary.value, override: given.get(vary.target)?.value });
  return given;
}

type Value = Pick<DeckElement, "tail" | "typed" | "drawn" | "readAs" | "misread" | "unread" | "bead">;

/** `shown` is its value on the schematic. */
function partValue(part: CircuitPart, given: Given | undefined, shown: string | undefined): Value {
  const { ref, letter, tail, bead } = part;
  const [value = "", ...rest] = valueWords(ref, letter, withWholeParams(tail));
  const params = rest.filter((token) => token.includes("="));
  const passive = "RCL".includes(letter);
  if (given) {
    const typed = given.value;
    const other = {
      reason: `only R, C, L and sources take a value here; ${ref} has its parameters in its Sim fields on the schematic`,
    };
    const unswept = () => (given.override === undefined ? tail.join(" ") : sourceValue(given.override));
    const source = () => (given.by === "Sweep" ? sweptSource(unswept(), typed) : sourceValue(typed));
    const read = passive ? passiveValue(typed) : "VI".includes(letter) ? source() : other;
    return {
      typed,
      tail: isReason(read) ? read : [read, ...(passive ? params : [])],
      misread: misread(letter, [typed]),
      drawn: passive ? drawnValue(partValue(part, undefined, shown), given, shown) : undefined,
    };
  }
  if (bead) return { typed: "", tail: [bead.inductance], bead, readAs: { from: shown ?? "", to: beadText(bead) } };
  // KiCad writes "dc" before whatever value the symbol of a source has, and ngspice then reads none of the deck.
  const word = "VI".includes(letter) && tail.length === 2 && /^dc$/i.test(value) ? rest[0]! : "";
  if (/^[a-z]\w*$/i.test(word)) return { typed: "", tail, unread: `its value “${word}” is not a number` };
  if (!passive) return { typed: "", tail };
  if (!beginsWithNumber(value)) return { typed: value, tail, unread: `its value “${tail.join(" ")}” is not a number` };
  const wrong = misread(letter, tail, shown);
  const from = [value, ...rest.filter((token) => !params.includes(token))].join(" ");
  if (!wrong && !isClearValue(letter, from))
    return { typed: value, tail, unread: `its value “${from}” can’t be read for sure` };
  if (isSpiceValue(value) && params.length === rest.length)
    return { typed: value, tail: [forDeck(value), ...params], misread: wrong };
  const to = shortest(parseSpiceNumber(value)!);
  const readAs = !wrong && varies(from) ? { from, to } : undefined;
  return { typed: value, tail: [to, ...params], misread: wrong, readAs };
}

/** A value that can't be read, or that changes with its surroundings, is what overrides are for. */
function drawnValue(
  { tail, typed, readAs, misread, unread }: Value,
  { by, value, override }: Given,
  shown = typed,
): DeckElement["drawn"] {
  const numberOf = (text: string) => parseSpiceNumber(text) ?? Number.NaN;
  const isOverride = by === "Override" || (override !== undefined && numberOf(override) === numberOf(value));
  if (!isOverride || isReason(tail) || readAs || misread || unread) return undefined;
  const ratio = numberOf(value) / numberOf(tail[0] ?? "");
  return Math.abs(ratio - 1) > 1e-9 ? { text: shown, ratio } : undefined;
}

function shownValue(letter: string, { tail, bead }: Value, text: string): DeckElement["shown"] {
  const value = quantity(text);
  if (!"RCL".includes(letter) || isReason(tail) || bead || !value) return undefined;
  const ratio = parseSpiceNumber(tail[0] ?? "")! / value;
  return Math.abs(ratio - 1) > 1e-9 ? { text, ratio } : undefined;
}

/** "tc1 = 0.1" as one token. */
export function withWholeParams(tail: readonly string[]): string[] {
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

function looseCard(card: LooseCard, namer: Namer): Omit<LooseElement, "out"> {
  const { ref = card.name, name, text, tokens } = card;
  const letter = letterOf(card);
  const count = nodeTokens(card)?.length ?? 0;
  if (count === 0 && letter !== "K") return { ref, name, letter, text, nodes: null, tail: tokens.slice(1) };
  const nodes = tokens.slice(1, count + 1).map((node) => namer.written(node));
  return { ref, name, letter, text, nodes, tail: namer.inTail(letter, tokens.slice(count + 1)) };
}
