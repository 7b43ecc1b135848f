// Whether a bench's passed check proves anything: 0 A into a chip that has no model keeps to any limit. What a figure
// depends on is followed from its probe through the circuit, up to the nets that an ideal source holds.

import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { NO_MODEL } from "@gavrovesk/protocol/sim";
import { firstFew } from "@gavrovesk/protocol/text";
import type { CheckResult, MeasureResult } from "@gavrovesk/protocol/wire/sim";
import { bareProbe, readProbe, uniqueProbes } from "./probes.js";
import { type BenchCircuit, inBench, inductorsOf, isInDeck } from "./resolve.js";
import { isReason } from "./values.js";

const PARTS_SHOWN = 3;
/** A part's pins that change nothing on their nets. */
const IDLE: ReadonlySet<string | null> = new Set(["input", "no_connect"]);

type Element = ReturnType<typeof inBench>[number];

/**
 * The checks, of which none has passed without a part that its figure depends on, nor failed where nothing flows but
 * through such parts; and what to say where one has passed on the simulator's default parts. `generic` are the
 * references of those.
 */
export function proven(
  circuit: BenchCircuit,
  netlist: Pick<Netlist, "nets">,
  generic: readonly string[],
  { measures, checks }: { measures: readonly Pick<MeasureResult, "id" | "of">[]; checks: readonly CheckResult[] },
): { checks: CheckResult[]; doubts: string[] } {
  const restsOn = dependence(circuit, netlist);
  const guessed = new Map<string, string[]>();
  const others = otherParts(circuit);
  const lent = new Map<string, string[]>();
  const judged = checks.map((check): CheckResult => {
    const of = check.pass !== null && measures.find(({ id }) => id === check.measure)?.of;
    if (!of) return check;
    const { elements, missing, isCut } = restsOn(of);
    // Any other figure that fails without a part may well be a fault of the design.
    if (!check.pass && !isCut) return check;
    if (missing.length > 0) {
      const [are, few] = [missing.length > 1 ? "are" : "is", firstFew(missing, PARTS_SHOWN, ", ")];
      return { ...check, pass: null, text: `${check.text}, not judged: ${few} ${are} left out` };
    }
    for (const ref of generic) if (elements.has(ref)) guessed.set(ref, [...(guessed.get(ref) ?? []), check.id]);
    for (const { ref, text } of others) if (elements.has(ref)) lent.set(text, [...(lent.get(text) ?? []), check.id]);
    return check;
  });
  const doubts = [...lent].map(([text, ids]) => `Passed with ${text}: ${ids.join(", ")}`);
  if (guessed.size === 0) return { checks: judged, doubts };
  const refs = [...guessed.keys()].sort(naturalOrder);
  const passed = unique([...guessed.values()].flat()).join(", ");
  const own = refs.length > 1 ? "models of their own" : "a model of its own";
  const doubt = `Passed with ngspice’s default model for ${firstFew(refs, PARTS_SHOWN, ", ")}, not with ${own}: ${passed}`;
  return { checks: judged, doubts: [doubt, ...doubts] };
}

/**
 * Whether a figure that the bench asks for depends on a part: what is odd about another one casts no doubt on the run.
 * Where it asks for none, all parts count.
 */
export function concernedIn(circuit: BenchCircuit): (part: { ref: string }) => boolean {
  const wanted = uniqueProbes(circuit.bench);
  if (wanted.length === 0) return () => true;
  const restsOn = dependence(circuit, { nets: [] });
  const refs = new Set(wanted.flatMap((of) => [...restsOn(of).elements]));
  return ({ ref }) => refs.has(ref);
}

/** The parts in the deck that run with another part's model: "the model BAT46 for D2, which is 1N4007". */
const otherParts = ({ elements }: BenchCircuit): { ref: string; text: string }[] =>
  elements.flatMap((one) =>
    isInDeck(one) && one.model?.standsFor
      ? { ref: one.ref, text: `the model ${one.model.name} for ${one.ref}, which is ${one.model.standsFor}` }
      : [],
  );

/** Finds the parts in the deck that a probe's figure depends on, and those that would be if they had a model. */
function dependence(circuit: BenchCircuit, { nets }: Pick<Netlist, "nets">) {
  const inDeck = inBench(circuit);
  const all = inDeck.filter(({ letter, nodes }) => letter !== "K" && nodes !== null);
  const beside = new Map<string, Element[]>();
  for (const element of all)
    for (const node of unique(element.nodes!)) beside.set(node, [...(beside.get(node) ?? []), element]);
  const coupled = new Map<string, Element[]>();
  for (const names of inDeck.map(inductorsOf)) {
    const coils = all.filter(({ name }) => names.some((one) => one.toLowerCase() === name.toLowerCase()));
    for (const { name } of coils) coupled.set(name, [...(coupled.get(name) ?? []), ...coils]);
  }
  const left = new Set(
    circuit.elements.flatMap(({ ref, out, unread }) =>
      out !== null && (out === NO_MODEL || out === unread) ? ref : [],
    ),
  );
  const open = new Map<string, string[]>();
  for (const { name, nodes } of left.size > 0 ? nets : []) {
    // Between parts that are left out, a net has no node in the deck.
    const node = name === circuit.ground ? "0" : (circuit.nodes.get(name) ?? `net ${name}`);
    const refs = nodes.flatMap(({ ref, type }) => (left.has(ref) && !IDLE.has(type) ? ref : []));
    if (refs.length > 0) open.set(node, refs);
  }

  const landsOf = (ref: string) => [...open].flatMap(([node, refs]) => (refs.includes(ref) ? node : []));
  const isAc = circuit.bench.analysis.kind === "ac";
  /** Whether it lets a current through that lasts. A diode out of ground, as at a coil, lets none. */
  const conducts = ({ letter, nodes }: Element) => (letter === "C" ? isAc : letter !== "D" || nodes![0] !== "0");

  /** Whether what flows through the element has a way back, through the deck or also through what is left out. */
  const hasWayBack = (element: Element, through: "deck" | "all"): boolean => {
    const [from, ...others] = element.nodes!;
    const reached = new Set([from!]);
    for (const node of reached) {
      for (const one of beside.get(node) ?? [])
        if (one !== element && !onlyListens(one, node)) for (const next of one.nodes!) reached.add(next);
      if (through === "all") for (const next of (open.get(node) ?? []).flatMap(landsOf)) reached.add(next);
    }
    return others.some((node) => reached.has(node));
  };

  /** Those of two pins through which nothing flows, such as a diode at a relay that is left out. */
  const idleFor = (probed: ReadonlySet<string>): Set<Element> => {
    const idle = new Set<Element>();
    const isEnd = (node: string, element: Element) =>
      node !== "0" && !probed.has(node) && beside.get(node)!.every((one) => one === element || idle.has(one));
    for (let known = -1; known < idle.size; ) {
      known = idle.size;
      for (const element of all)
        if ("RLCD".includes(element.letter) && element.nodes!.some((node) => isEnd(node, element))) idle.add(element);
    }
    return idle;
  };

  return (of: string): { elements: Set<string>; missing: string[]; isCut: boolean } => {
    const { current, args } = readProbe(of);
    const probed = current
      ? (all.find(({ ref }) => ref === args[0]) ?? all.find(({ ref }) => ref.toLowerCase() === args[0]?.toLowerCase()))
      : undefined;
    const held = new Set(
      all.flatMap((one) => (one.letter === "V" && one !== probed && one.nodes!.includes("0") ? one.nodes! : [])),
    ).add("0");
    const read = circuit.probes.find(({ probe }) => bareProbe(probe) === bareProbe(of))?.read;
    const vectors = read && !isReason(read) ? read.vectors : [];
    const nodesOf = vectors.flatMap((vector) => /^v\((.+)\)$/.exec(vector)?.[1] ?? []);
    // A noise analysis has its own results, to which all parts add.
    const from = probed ? probed.nodes! : read ? nodesOf : beside.keys();
    const reached = new Set([...from].filter((node) => !held.has(node)));
    const elements = new Set(probed ? [probed.ref] : []);
    const idle = idleFor(reached);
    /** The held nets between which something can flow there. */
    const ends = new Set<string>();
    let hasSource = false;
    // a set gives what is added to it while it is walked
    for (const node of reached)
      for (const element of beside.get(node) ?? []) {
        if (onlyListens(element, node)) continue;
        if (!idle.has(element)) elements.add(element.ref);
        hasSource ||= isSource(element);
        if (conducts(element)) for (const end of element.nodes!) if (held.has(end)) ends.add(end);
        for (const { nodes } of [element, ...(coupled.get(element.name) ?? [])])
          for (const next of nodes!) if (!held.has(next)) reached.add(next);
      }
    const missing = unique([...reached].flatMap((node) => open.get(node) ?? [])).sort(naturalOrder);
    const leadsOn = (ref: string) => landsOf(ref).some((node) => !reached.has(node) && !ends.has(node));
    const isDead = !hasSource && ends.size < 2 && missing.some(leadsOn);
    const isCut =
      isDead ||
      (probed !== undefined && missing.length > 0 && !hasWayBack(probed, "deck") && hasWayBack(probed, "all"));
    return { elements, missing, isCut };
  };
}

/** A current into ground is a load. */
const isSource = ({ letter, nodes }: Element): boolean =>
  "VEFGHBX".includes(letter) || (letter === "I" && nodes![1] !== "0");

/** Whether an element's figures depend on the node, and the node's not on the element. */
function onlyListens(element: Element, node: string): boolean {
  const { letter, nodes } = element;
  const takes = letter === "X" && "takes" in element ? element.takes : undefined;
  const isInput = (i: number) =>
    takes?.[i] === "signal" || (letter === "M" && i === 1) || ("EGSB".includes(letter) && i > 1);
  return nodes!.every((one, i) => one !== node || isInput(i));
}
