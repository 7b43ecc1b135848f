// What a bench lacks to run, and what makes its result another than one would think. Each sentence names the part, the
// file and the way out: ngspice would find most of these too, but in words that only it understands, or not at all.

import { basename } from "node:path";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { NO_MODEL, NOT_POPULATED, NOT_SIMULATED } from "@gavrovesk/protocol/sim";
import type { Bench, MeasureFn } from "@gavrovesk/protocol/sim/document";
import { formatSi, formatSpice, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { firstFew, joined, labelled } from "@gavrovesk/protocol/text";
import type { RunIndex } from "../cache/keep.js";
import { nameFault } from "../elementname.js";
import type { SimJob } from "../engine/job.js";
import { isFrequency } from "../measures.js";
import { eitherOf, type ModelFault } from "../models.js";
import { islands } from "./islands.js";
import { probeKey } from "./probes.js";
import { concernedIn } from "./proof.js";
import { type BenchCircuit, type DeckElement, inBench, inductorsOf, isInDeck, noiseSource } from "./resolve.js";
import { beginsWithNumber, frequenciesOf, isReason, milliDoubt, type Reason, runSize } from "./values.js";

/** What one run may keep: 400 MB. */
const MAX_VALUES = 50_000_000;
const FILES_SHOWN = 3;
const PROBES_SHOWN = 3;
/** In a source's value, with its phase. */
const AC_VALUE = /\bac\b(?:[\s=]*[+-]?[\d.]\S*){0,2}/i;
/** Below this, a resistor to the ground joins two grounds. */
const TIE_OHMS = 100;
/** A measure's points on the x axis. */
const FREQUENCIES = ["from", "to", "at"] as const;

/** ngspice's name for the mode that takes the words of both. */
const BOTH = "ltpsa";
/** How ngspice 44 and 47 name a line of the deck. Only Vesk has that, so the line itself is quoted. */
const DECK_LINE =
  /\s*\b(?:(?:at|in|on|netlist|error in netlist line no\. \d+, new internal) )?line (?:no\. )?(\d+)(?: or its substitute| from file)?:?/gi;
const QUOTED_LENGTH = 120;
/** A source's function up to its amplitude, and what follows that. */
const AMPLITUDE = /\b((?:pulse|sin|exp|sffm)\s*\(\s*[^\s,()]+[\s,]+)[^\s,()]+([^()]*\))/i;

export interface Lacks {
  /** With any, the deck must not run. */
  errors: string[];
  /** What makes the result another than one would think. */
  doubts: string[];
  /** What else is not as the design has it. */
  notes: string[];
}

export function lacks(circuit: BenchCircuit): Lacks {
  const { bench, ground, elements, loose, tolerance, temperature, analysis, probes } = circuit;
  const keys = (some: readonly { name: string }[]) => new Set(some.map(({ name }) => name.toLowerCase()));
  const taken = keys([...elements.filter(({ own }) => !own), ...loose]);
  const inDeck = keys(inBench(circuit));
  const refusal = (what: string, answer: unknown) => (isReason(answer) ? [`${what}: ${answer.reason}`] : []);
  return {
    errors: [
      ...refusal("Ground", ground),
      ...givenInVain(circuit),
      ...modelFaults(elements),
      ...elements.flatMap((element) => refusal(nameOf(element), elementFault(element, elements, taken, inDeck))),
      ...refusal("reltol", tolerance),
      ...refusal("Temperature", temperature),
      ...refusal("Analysis", analysis),
      ...probes.flatMap(({ probe, read }) => refusal(`${askedBy(bench, probe)} ${probe}`, read)),
      ...noStimulus(circuit),
      ...sameForAll(circuit),
      ...tooMuch(circuit),
    ],
    doubts: [
      ...readOtherwise(circuit),
      ...otherUnits(circuit.bench),
      ...elements.flatMap((one) => (isInDeck(one) && one.misread ? [`${one.ref}: ${one.misread}`] : [])),
      ...unread(circuit),
      ...overridden(circuit, (element) => !isWithinPart(element.letter, element.drawn!)),
      ...elements.flatMap((one) =>
        isInDeck(one) && one.shown && !isWithinPart(one.letter, one.shown)
          ? [`${one.ref} is ${one.typed} by its Sim fields, and drawn as ${one.shown.text}: correct one of them`]
          : [],
      ),
      ...wanting(circuit),
      ...leftOutOfScope(circuit),
      ...circuit.elements.flatMap((one) =>
        isInDeck(one) && one.model?.doubt ? [`${one.ref} ${one.model.doubt}`] : [],
      ),
      ...unheard(circuit),
      ...unconnected(circuit),
      ...unsupplied(circuit),
      ...unbiased(circuit),
      ...withoutBulk(circuit),
      ...strange(circuit),
      ...circuit.loose.flatMap(({ ref, nodes, out }) => (nodes || out ? [] : [unwired(ref)])),
    ],
    notes: [
      ...overridden(circuit, (one) => isWithinPart(one.letter, one.drawn!)),
      ...leftOut(circuit),
      ...isolated(circuit),
    ],
  };
}

/** The field in which the person finds it. */
function askedBy({ probes, measures }: Bench, probe: string): string {
  const isIt = (other: string) => probeKey(other) === probeKey(probe);
  const measure = probes.some(isIt) ? undefined : measures.find(({ of }) => isIt(of));
  return measure ? `Measure ${measure.id} of` : "Probe";
}

/**
 * ngspice's own complaint, with the parts and the file that it is about. The models of most makers are written for
 * PSpice or LTspice, whose words ngspice knows only in their compatibility mode.
 */
export function explained(
  { elements }: BenchCircuit,
  { deck, behavior }: SimJob,
  { error, unread }: Pick<RunIndex, "error" | "unread">,
): string | null {
  if (unread === undefined) return joined([error, loopIn(elements, error ?? "")], ". ");
  // ngspice counts no empty ones.
  const lines = deck.split("\n").filter((line) => line.trim() !== "");
  const at = Number([...unread.matchAll(DECK_LINE)][0]?.[1] ?? 0);
  const file = includedAt(lines.slice(0, at));
  const card = lines[at - 1]?.trim().slice(0, QUOTED_LENGTH);
  const isAbout = ({ name, model }: DeckElement) =>
    file === undefined ? card?.startsWith(`${name} `) : model?.file && basename(model.file) === file;
  const refs = elements.filter((one) => isInDeck(one) && isAbout(one));
  const who = sortedNames(refs.map(({ ref }) => ref)).join(", ");
  const words = card ? joined(unread.replaceAll(DECK_LINE, "").split(/\s*·\s*/), " · ") : unread;
  const said = joined([words, card && `“${card}”`], ", in ");
  const about = joined([who, `ngspice could not read ${file ?? "the circuit"}: ${said}`], ": ");
  const own = file === undefined && refs.length > 0 ? ". Mend its value, or exclude it from the bench" : "";
  if (behavior === BOTH || own) return about + own;
  return `${about}. The compatibility mode may be the cause: in KiCad’s simulator, set it to “PSpice and LTSpice” (Edit Analysis Tab… › Compatibility mode)`;
}

/** ngspice names the current that nothing limits, as between two sources on one net. */
function loopIn(elements: readonly DeckElement[], error: string): string {
  const [, name] = /singular matrix:\s+check node (\w+)#branch/i.exec(error) ?? [];
  const element = elements.find((one) => one.name.toLowerCase() === name?.toLowerCase());
  return element
    ? `${element.ref} is in a loop of sources or coils alone, where nothing limits the current: take one out, or put a resistor in series`
    : "";
}

/** ngspice's code model `mult` divides by each input's DC value to find what that input's signal adds. */
export function unsolved({ deck }: SimJob, { unsolved = [] }: Pick<RunIndex, "unsolved">): string[] {
  if (unsolved.length === 0) return [];
  const why = /^\s*\.model\s+\S+\s+mult\b/im.test(deck)
    ? "ngspice’s mult has none while an input of it is at 0 V DC. Give that input’s source a small one: “dc 1m ac 1”"
    : "ngspice could not work it out";
  return [`No AC value at ${firstFew(unsolved, PROBES_SHOWN, ", ")}: ${why}`];
}

/** The file of the design's own include card in which the lines end. */
function includedAt(lines: readonly string[]): string | undefined {
  const open: string[] = [];
  for (const line of lines) {
    const [, end, title] = /^\* ---- (end )?(.+)$/.exec(line) ?? [];
    if (end) open.pop();
    else if (title !== undefined) open.push(title);
  }
  return open.at(0);
}

/** "Override R5", or the element alone. */
const nameOf = ({ ref, own, given }: DeckElement) => (given && !own ? `${given} ${ref}` : ref);

/** A value for a part that is not in the deck would change nothing. */
function givenInVain({ bench, vary, elements }: BenchCircuit): string[] {
  const asked = [
    ...bench.overrides.filter(({ ref }) => ref !== vary?.target).map(({ ref }) => ["Override", ref] as const),
    ...(vary && vary.target !== "temp" ? [["Sweep", vary.target] as const] : []),
  ];
  return asked.flatMap(([what, ref]) => labelled(`${what} ${ref}: `, whyInVain(elements, ref)) || []);
}

/** Why a value for this part would change nothing; null if it would. */
export function whyInVain(elements: readonly DeckElement[], ref: string): string | null {
  const alike = elements.filter((one) => one.ref.toLowerCase() === ref.toLowerCase());
  const found = alike.find((one) => one.own || one.ref === ref);
  if (!found)
    return `no such part in the circuit${labelled(", which has ", alike.map((one) => one.ref).join(" and "))}`;
  return found.out === null ? null : `${ref} is not in this bench (${found.out}), so its value would change nothing`;
}

/** One sentence for all parts with the same fault. */
function modelFaults(elements: readonly DeckElement[]): string[] {
  const faults = new Map<string, { fault: ModelFault; refs: string[]; files: Set<string> }>();
  for (const { ref, out, model } of elements) {
    if (out !== null || !model?.fault) continue;
    const { file, says } = model.fault;
    // Several files may be outside the project's folders; only one "is" missing.
    const key = says.startsWith(":") ? says : file + says;
    const same = faults.get(key) ?? { fault: model.fault, refs: [], files: new Set() };
    same.refs.push(ref);
    same.files.add(file);
    faults.set(key, same);
  }
  return [...faults.values()].map(({ fault: { says, mend }, refs, files }) => {
    const exclude = `exclude ${refs.length > 1 ? "them" : "it"} from the bench`;
    const ways = mend.length > 0 ? [...mend, exclude] : [`or ${exclude}`];
    return `${refs.sort(naturalOrder).join(", ")}: ${firstFew([...files], FILES_SHOWN, ", ")}${says}. ${eitherOf(ways)}`;
  });
}

/**
 * `taken` are the names of the design's own elements, and `inDeck` those of all that are in the deck, in lower case.
 */
function elementFault(
  element: DeckElement,
  elements: readonly DeckElement[],
  taken: ReadonlySet<string>,
  inDeck: ReadonlySet<string>,
): Reason | null {
  const { ref, own, name, letter, nodes, tail, out, model, ammeters } = element;
  if (out !== null || model?.fault) return null;
  if (own) {
    const reason = nameFault(ref, letter);
    if (reason) return { reason };
    if (taken.has(name.toLowerCase())) return { reason: "the design has an element of that name; choose another" };
    if (elements.find((one) => one.own && one.name.toLowerCase() === name.toLowerCase()) !== element)
      return { reason: "used twice in the bench" };
  }
  if (isReason(tail)) return tail;
  const [source = ""] = "FHW".includes(letter) ? tail : [];
  if (/^v\w*$/i.test(source) && !inDeck.has(source.toLowerCase()))
    return {
      reason: `follows the current of ${source}, which is not in this bench: take that in too, or exclude ${ref}`,
    };
  if (own && nodes[0] === nodes[1]) return { reason: "both ends on one net" };
  if (ammeters.some((meter) => taken.has(meter.source)))
    return { reason: "the design has an element named like Vesk’s ammeters (vfsense…)" };
  return null;
}

/** A noise analysis refers its noise to a source with an AC value. */
function noStimulus(circuit: BenchCircuit): string[] {
  const source = noiseSource(circuit);
  if (!source || !"VI".includes(source.letter) || hasAc(source)) return [];
  return [`Analysis: the input source ${source.ref} has no AC value; give it one, as in “dc 0 ac 1”`];
}

/** Sweeps whose every point gives the same result. */
function sameForAll({ bench, vary, elements }: BenchCircuit): string[] {
  const swept = elements.find((element) => element.given === "Sweep" && isInDeck(element));
  if (!vary || !swept || !"VI".includes(swept.letter) || !beginsWithNumber(vary.value)) return [];
  const { analysis } = bench;
  if (analysis.kind === "dc" && analysis.source.toLowerCase() === vary.target.toLowerCase())
    return [`Sweep ${vary.target}: the DC analysis sweeps it already; sweep another part, or none`];
  const source = [swept.tail].flat().join(" ");
  const stimulus = /\b(?:pulse|sin|pwl|exp|sffm|am)(?=\s*\()/i.exec(source)?.[0];
  if (analysis.kind !== "tran" || !stimulus) return [];
  const own = AMPLITUDE.exec(source);
  const whole = own ? own[1]!.toLowerCase() + vary.value + own[2]! : `pulse(0 ${vary.value} 0 1u 1u 1m 2m)`;
  return [
    `Sweep ${vary.target}: in a transient its ${stimulus.toLowerCase()}(…) counts, not its DC value; give whole sources as values, such as “${whole}”`,
  ];
}

export function tooMuch({ bench, elements, nodes, saves }: BenchCircuit): string[] {
  const all = nodes.size + elements.filter(({ own }) => !own).length;
  const vectors = bench.options.saveAll ? all : Math.max(1, saves.length);
  const size = runSize(bench.analysis);
  const values = size ? Math.round(size.points * size.values * vectors) : 0;
  if (!size || values <= MAX_VALUES) return [];
  const over = `${vectors} vectors over ${Math.round(size.points).toLocaleString("en")} ${size.unit}`;
  return [`The run would keep about ${Math.round(values / 1e6)} million values (${over}): ${size.less}`];
}

const leftOut = ({ files, elements, loose }: BenchCircuit): string[] => [
  ...loose.flatMap((element) => {
    const { name, out } = element;
    const alone = inductorsOf(element).filter((coil) => elements.some((one) => one.name === coil && isInDeck(one)));
    return out !== null && alone.length > 0 ? [`${name}, which couples ${alone.join(", ")}, is left out: ${out}`] : [];
  }),
  ...files.flatMap(({ path, out, fault }) =>
    out && fault ? [`${basename(path)} is left out (${fault.split(": ")[0]}); no part in this bench needs it`] : [],
  ),
];

const isolated = (circuit: BenchCircuit): string[] => {
  const { ground } = circuit;
  return isReason(ground)
    ? []
    : islands(circuit).flatMap(({ net, fed }) =>
        fed ? [`No direct current can flow between ${net} and ${ground} in this bench, so ${net} counts as 0 V`] : [],
      );
};

/** M is milli in SPICE, and people who type it mean mega. This looks at every text that is read in Ω or in Hz. */
function readOtherwise({ bench, elements, analysis: line }: BenchCircuit): string[] {
  const { analysis, measures, checks } = bench;
  const { kind } = analysis;
  type Typed = readonly [what: string, text: string | undefined, unit: "Ω" | "Hz"];
  const given = elements.filter(isInDeck).flatMap(({ ref, letter, typed }): Typed[] => {
    if (letter === "R") return [[ref, typed, "Ω"]];
    return "VI".includes(letter) ? frequenciesOf(typed).map((text) => [ref, text, "Hz"] as const) : [];
  });
  const swept: Typed[] =
    kind === "ac" || kind === "noise"
      ? [
          ...(isReason(line) ? [] : [analysis.start, analysis.stop]).map((text) => ["Analysis", text, "Hz"] as const),
          ...measures.flatMap((one) => FREQUENCIES.map((field) => [`${one.id} ${field}`, one[field], "Hz"] as const)),
        ]
      : [];
  const limits = checks
    .filter((check) => measures.some(({ id, fn }) => id === check.measure && isFrequency(fn, kind)))
    .flatMap(({ id, min, max }): Typed[] => [
      [`${id} min`, min, "Hz"],
      [`${id} max`, max, "Hz"],
    ]);
  return [...given, ...swept, ...limits].flatMap(([what, text = "", unit]) => milliDoubt(what, text, unit));
}

/** Measures in their probe's own unit. */
const IN_OWN_UNIT: readonly MeasureFn[] = ["min", "max", "avg", "rms", "pp", "final", "at"];

const WITH_UNIT = /[\d\sTGkmuµμnp](V|A|W|s|Hz|Ω)$/;

/** Limits of a voltage that are written in A, say. */
function otherUnits({ analysis, measures, checks }: Bench): string[] {
  if (analysis.kind === "ac" || analysis.kind === "noise") return [];
  return measures.flatMap(({ id, of, fn }) => {
    const unit = /^V\(/i.test(of) ? "V" : /^I\(/i.test(of) ? "A" : null;
    if (unit === null || !IN_OWN_UNIT.includes(fn)) return [];
    const own = checks.filter(({ measure }) => measure === id);
    const limits = own.flatMap((check) => (["min", "max"] as const).map((end) => [check.id, end, check[end]] as const));
    return limits.flatMap(([check, end, text = ""]) => {
      const [, written = unit] = WITH_UNIT.exec(text.trim()) ?? [];
      return written === unit ? [] : [`${check} ${end}: “${text}” is in ${written}, and ${id} in ${unit}`];
    });
  });
}

/** Of an element whose nodes Vesk can't read, and which keeps those that KiCad gave it. */
export const unwired = (ref: string): string =>
  `${ref} is on none of the bench’s nets, as Vesk can’t tell its nodes: the result is that of a circuit without it`;

/** A load that changes with time is no load here, nor is one that nobody has chosen yet. */
function unread({ elements }: BenchCircuit): string[] {
  const left = elements.filter(({ out, unread }) => out !== null && out === unread);
  return [...groupBy(left, ({ out }) => out)].map(([why, parts]) => {
    const refs = parts.map(({ ref }) => ref).sort(naturalOrder);
    return refs.length > 1
      ? `${refs.join(", ")} are left out, as ${why!.replace(/^its/, "their")}; give each one in the bench’s overrides`
      : `${refs[0]} is left out, as ${why}; give it one in the bench’s overrides`;
  });
}

/** The design may have changed since somebody gave the bench its value. */
const overridden = ({ elements }: BenchCircuit, isMeant: (element: DeckElement) => boolean): string[] =>
  elements.flatMap((one) =>
    isInDeck(one) && one.drawn && isMeant(one)
      ? [`${one.ref} is ${one.typed} on this bench, and ${one.drawn.text} in the design`]
      : [],
  );

/**
 * Whether a part as drawn may have the bench's value: by its tolerance, and a capacitor or coil has less under voltage
 * or current, down to a tenth.
 */
const isWithinPart = (letter: string, { ratio }: { ratio: number }): boolean =>
  letter === "R" ? Math.abs(ratio - 1) < 0.011 : ratio > 0.099 && ratio < 1.21;

/** One sentence for all parts that lack the same. */
function wanting({ elements }: BenchCircuit): string[] {
  const left = elements.filter(({ out, wants }) => out === NO_MODEL && wants);
  return [...groupBy(left, ({ wants }) => wants)].map(([wants, parts]) => {
    const refs = parts.map(({ ref }) => ref).sort(naturalOrder);
    return `${refs.join(", ")} ${refs.length > 1 ? "are" : "is"} left out: ${wants}`;
  });
}

/** Whoever names a part for a bench expects it there. */
const leftOutOfScope = ({ bench, elements }: BenchCircuit): string[] =>
  elements.flatMap(({ ref, own, out }) =>
    !own && bench.scope.parts.includes(ref) && (out === NOT_SIMULATED || out === NOT_POPULATED)
      ? [`${ref} is in the bench’s scope, but left out: ${out}`]
      : [],
  );

const strange = ({ strangers, emptySheets }: BenchCircuit): string[] => [
  ...(strangers.length > 0 ? [`The bench names ${strangers.join(", ")}, which the design does not have`] : []),
  ...emptySheets.map((name) => `The bench’s scope: no part is drawn in a sheet file “${name}”`),
];

/** An AC analysis has only AC values for a stimulus. */
function unheard(circuit: BenchCircuit): string[] {
  const sources = inBench(circuit).filter(({ letter }) => "VI".includes(letter));
  if (circuit.bench.analysis.kind !== "ac" || sources.some(hasAc)) return [];
  return ["No source has an AC value, so every result is 0. Give one such a value: “dc 5 ac 1”"];
}

const hasAc = ({ tail }: Pick<DeckElement, "tail">): boolean => {
  const found = /\bac\b[\s=]*(\S*)/i.exec([tail].flat().join(" "));
  return found !== null && parseSpiceNumber(found[1]!) !== 0;
};

/** A part whose supply comes from outside the bench has 0 V, and its circuit then looks like one that does nothing. */
function unsupplied(circuit: BenchCircuit): string[] {
  const unfedNets = unfed(circuit);
  const parts = circuit.elements.filter(isInDeck).filter(concernedIn(circuit));
  return parts.flatMap((element) => {
    const dead = unique(unfedNets(element)).join(" and ");
    return dead === ""
      ? []
      : [
          `${element.ref} has no supply on ${dead}: nothing in this bench drives that. Give it the voltage it has to have`,
        ];
  });
}

/**
 * Finds the nets of a part's supply pins that nothing feeds. A supply is followed through resistors, inductors and
 * diodes.
 */
export function unfed(circuit: BenchCircuit): (element: DeckElement) => string[] {
  const all = inBench(circuit);
  const isFed = (node: string, ref: string, seen: Set<string>): boolean =>
    all.some((one) => {
      const at = one.nodes?.indexOf(node) ?? -1;
      if (at < 0 || one.letter === "C" || one.ref === ref) return false;
      if (!"RLD".includes(one.letter)) return !("takes" in one && one.takes?.[at]);
      return one.nodes!.some((next) =>
        next === "0" ? isTie(one) : !seen.has(next) && isFed(next, ref, seen.add(next)),
      );
    });
  return ({ ref, takes = [], nodes, nets }) =>
    nets.filter((_, i) => {
      const node = nodes[i]!;
      return takes[i] === "power" && node !== "0" && !isFed(node, ref, new Set([node]));
    });
}

/** What gets through transistors that are off looks like a gain. */
function unbiased(circuit: BenchCircuit): string[] {
  const { analysis } = circuit.bench;
  const all = inBench(circuit);
  // An initial condition may drive a transient, and AC without a source has a sentence of its own.
  if (!all.some(({ letter }) => "VIB".includes(letter)))
    return analysis.kind === "ac" || (analysis.kind === "tran" && analysis.uic)
      ? []
      : ["The bench has no source, so all that its models don’t drive is 0. Give it one (elements): V “dc 5”"];
  // A JFET conducts at 0 V, as an attenuator may mean it to.
  const transistors = all.filter(({ letter }) => "QM".includes(letter));
  const off = transistors.filter(concernedIn(circuit)).map(({ ref }) => ref);
  const isSupply = ({ letter, tail }: (typeof all)[number]) =>
    "XAB".includes(letter) || ("VI".includes(letter) && /[1-9{']/.test([tail].flat().join(" ").replace(AC_VALUE, "")));
  if (off.length === 0 || analysis.kind === "dc" || all.some(isSupply)) return [];
  const [have, few] = [off.length > 1 ? "have" : "has", firstFew(off, FILES_SHOWN, ", ")];
  return [`No source has a DC value, so ${few} ${have} no bias. Give the supply one: “dc 5”`];
}

/** KiCad gives a terminal that no pin takes a node of its own, "NC-…". */
const withoutBulk = ({ elements }: BenchCircuit): string[] =>
  elements
    .filter((one) => isInDeck(one) && one.letter === "M" && one.nets[3]?.startsWith("NC-"))
    .map(
      ({ ref }) =>
        `${ref} has no body diode, as its bulk is on no pin. In Sim.Pins, give the pin that is S also B: “n=S n=B”, n being its number`,
    );

/** Whether it joins a net to the ground, as a divider's resistor does not. */
const isTie = ({ letter, tail }: Pick<DeckElement, "letter" | "tail">): boolean =>
  letter === "L" || (letter === "R" && !isReason(tail) && parseSpiceNumber(tail[0] ?? "")! < TIE_OHMS);

/** Whether the open inputs are all those of some units, as of the half of a dual op amp that a bench has no use for. */
function isOfOtherUnits({ takes = [], called = [] }: DeckElement, open: readonly number[]): boolean {
  const inputs = [...takes.keys()].filter((i) => takes[i] === "signal");
  const shares = [...groupBy(inputs, (i) => called[i]!)].map(([name, alike]) => ({
    name,
    all: alike.length,
    open: alike.filter((i) => open.includes(i)).length,
  }));
  const [first] = shares;
  const isLikeFirst = (one: (typeof shares)[number]) => one.all === first!.all && one.open === first!.open;
  return first !== undefined && first.open < first.all && shares.every((one) => one.name !== "" && isLikeFirst(one));
}

/** What is alone on its net is driven by nothing and drives nothing. */
function unconnected(circuit: BenchCircuit): string[] {
  const { elements, probes } = circuit;
  const all = inBench(circuit).flatMap(({ nodes }) => nodes ?? []);
  const count = (node: string) => all.filter((one) => one === node).length;
  const alone = elements.filter(isInDeck).flatMap((element) => {
    const { ref, own, takes, nodes, nets } = element;
    const isAlone = (i: number) => (own || takes?.[i] === "signal") && nodes[i] !== "0" && count(nodes[i]!) === 1;
    const open = [...nets.keys()].filter(isAlone);
    return isOfOtherUnits(element, open) ? [] : open.map((i) => `${ref}: nothing else in this bench is on ${nets[i]}`);
  });
  const dead = probes.filter(
    ({ read }) =>
      !isReason(read) && read.vectors.some((vector) => /^v\((?!0\))/.test(vector) && count(vector.slice(2, -1)) === 0),
  );
  return [...alone, ...dead.map(({ probe }) => `${probe}: nothing in this bench is on that net`)];
}

/** Periods from which on the errors of single steps add up in a filter that the pulses swing. */
const MANY_PERIODS = 20;

/**
 * What to do about steps that are longer than the edges of a pulse that goes on and on, where a ripple is measured: a
 * coil and a capacitor behind it swing by the steps' errors, and a ripple of 2 mV reads as 12 mV. One that is small
 * enough all the same needs nothing: `passed` has the ids of the checks that did.
 */
export function coarseSteps({ bench, elements, loose }: BenchCircuit, passed: ReadonlySet<string>): string[] {
  const { analysis, measures, checks } = bench;
  const isSmall = (id: string) => {
    const own = checks.filter(({ measure }) => measure === id);
    return own.length > 0 && own.every((check) => check.min === undefined && passed.has(check.id));
  };
  const ripples = measures.flatMap(({ fn, id }) => (fn === "pp" && !isSmall(id) ? id : []));
  if (analysis.kind !== "tran" || ripples.length === 0) return [];
  const longest = parseSpiceNumber(analysis.maxStep || analysis.step) ?? 0;
  const stop = parseSpiceNumber(analysis.stop) ?? 0;
  const sources = [...elements.filter(isInDeck), ...loose.filter(({ out }) => out === null)];
  return sources.flatMap(({ ref, letter, tail }) => {
    const value = "VI".includes(letter) && !isReason(tail) ? tail.join(" ") : "";
    const inside = /\bpulse\s*\(([^)]*)\)/i.exec(value)?.[1] ?? "";
    const [, , , rise, fall, , period] = inside
      .split(/[\s,]+/)
      .filter(Boolean)
      .map(parseSpiceNumber);
    if (!rise || !fall || !period || stop < MANY_PERIODS * period) return [];
    const edge = Math.min(rise, fall);
    if (longest <= edge * 1.000001) return [];
    return `${ripples.join(", ")}: ${ref} switches in ${formatSi(edge, "s")} and the run’s steps are longer, which can show too large a ripple. maxStep "${formatSpice(edge)}" makes sure`;
  });
}
