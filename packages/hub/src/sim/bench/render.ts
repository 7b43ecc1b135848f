// Writes the deck of one bench, or of one point of its sweep. It never stops at a problem: one answer names every reason
// why the bench can't run. Include cards stay in the deck; their files are inlined afterwards.

import { inBenchScope } from "@gavrovesk/protocol/sim";
import type { Bench, BenchElement } from "@gavrovesk/protocol/sim/document";
import { isSpiceValue, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import type { Exclusion } from "@gavrovesk/protocol/wire/sim";
import type { CircuitPart, KicadCircuit } from "../spice/circuit.js";
import { letterOf, nodeTokens, type SpiceCard } from "../spice/deck.js";
import { Namer } from "./namer.js";
import { type BenchProbe, GROUND_VECTOR, isNoiseProbe, probeVectors, readProbe, uniqueProbes } from "./probes.js";
import {
  analysisLine,
  beginsWithNumber,
  type DeckNames,
  forDeck,
  isReason,
  passiveValue,
  type Reason,
  runSize,
  shortest,
  sourceValue,
  strictNumber,
} from "./values.js";

/** What one run may keep: 400 MB. */
export const MAX_VALUES = 50_000_000;
/**
 * A long list of vectors is split so that no single .save card grows without bound: 95 vectors
 * give cards of 40, 40 and 15.
 */
const SAVES_PER_CARD = 40;

export const LEFT_OUT = "left out by the bench";
export const OUT_OF_SCOPE = "outside the bench’s scope";
export const NO_MODEL = "no model";

export interface RenderOptions {
  /** KiCad's name of the net that a bench's text means. */
  resolveNet(name: string): string | Reason;
  sheetOf(ref: string): string | null;
  dnp: ReadonlySet<string>;
  /** A sweep's point, of a part or of "temp". */
  vary?: { target: string; value: string } | null;
  /** Whether the current into each of a part's pins is measured. */
  sense?(part: CircuitPart): boolean;
}

export interface RenderedCircuit {
  text: string;
  /** The deck's nodes by their nets, without the ground. */
  nodes: Map<string, string>;
  sensed: SensedPart[];
  /**
   * A refused probe is missing here and has its reason in `errors`, so this list may be shorter
   * than the bench's own.
   */
  probes: BenchProbe[];
  saves: string[];
  excluded: Exclusion[];
  /** Values that were not taken as KiCad wrote them. */
  readAs: { ref: string; from: string; to: string }[];
  warnings: string[];
  /** With any, the deck must not run. */
  errors: string[];
}

export interface SensedPart {
  ref: string;
  /** The current of each 0 V `source` flows from the node into the part. */
  pins: { node: string; source: string }[];
}

/**
 * A writer serves one call only. Its lists fill up while it writes, and a second `write` on the
 * same one would add everything again.
 */
export const renderCircuit = (circuit: KicadCircuit, bench: Bench, options: RenderOptions): RenderedCircuit =>
  new DeckWriter(circuit, bench, options).write();

/**
 * State builds up as cards are written: `#part` fills `#kept`, `#element` fills `#own`, and both
 * may add to `#ammeters`. The analysis line and the probes look names up there, so they have to
 * come after all elements. Refusals pass through `#checked`, which notes them and lets the writing
 * go on.
 */
class DeckWriter {
  readonly #circuit: KicadCircuit;
  readonly #bench: Bench;
  readonly #options: RenderOptions;
  readonly #namer: Namer;
  readonly #errors: string[] = [];
  readonly #warnings: string[] = [];
  readonly #excluded: Exclusion[] = [];
  readonly #readAs: RenderedCircuit["readAs"] = [];
  readonly #sensed: SensedPart[] = [];
  /** The design's element names in lower case. */
  readonly #taken: ReadonlySet<string>;
  /** The parts in the deck by reference, and the bench's elements by their ids in lower case. */
  readonly #kept = new Map<string, CircuitPart>();
  readonly #own = new Map<string, BenchElement>();
  /** The elements whose currents an AC analysis probes, as written: there ngspice knows only voltage sources' own. */
  readonly #metered: readonly string[];
  /**
   * The 0 V source that carries an element's current, by the element's name in lower case. `#card`
   * fills it, and `probeVectors` is handed it in `write`.
   */
  readonly #ammeters = new Map<string, string>();

  readonly #names: DeckNames = {
    node: (text) => {
      const net = this.#options.resolveNet(text);
      return isReason(net) ? net : this.#namer.node(net);
    },
    // A part of the design has to be named exactly, and it wins over an element of the bench,
    // whose id matches in any case. An element that is not written yet, or a part that was left
    // out, gives undefined.
    element: (target) => {
      const own = this.#own.get(target.toLowerCase());
      return this.#kept.get(target) ?? (own && { name: target, letter: own.kind });
    },
  };

  constructor(circuit: KicadCircuit, bench: Bench, options: RenderOptions) {
    this.#circuit = circuit;
    this.#bench = bench;
    this.#options = options;
    // With a ground that can't be resolved, the bench's own text stands in, so that the rest is
    // still written and its errors are found in the same go.
    this.#namer = new Namer(this.#checked("Ground", options.resolveNet(bench.ground)) ?? bench.ground, circuit);
    // This covers all parts of the design, also those that the bench leaves out, so an element of
    // the bench can't take over the name of an excluded part.
    this.#taken = new Set([...circuit.parts, ...circuit.loose].map(({ name }) => name.toLowerCase()));
    const probes = bench.analysis.kind === "ac" ? uniqueProbes(bench).map(readProbe) : [];
    this.#metered = probes.flatMap(({ current, args }) => (current ? args : []));
  }

  write(): RenderedCircuit {
    const { title, includes, models, keep, loose } = this.#circuit;
    const { id, name, analysis, elements, options } = this.#bench;
    // The first line of a deck is its title. A line break in a name would end it early and turn
    // the remainder into a card, hence control characters become spaces. The order below matters
    // too: nets are handed to the namer as the parts are met, and the analysis comes last because
    // it may name any element. What was refused yields an empty list and vanishes in `flat`.
    const cards = [
      `* ${title}: bench ${id} ${name}`.replace(/\p{Cc}+/gu, " ").trimEnd(),
      ...[...includes, ...models].map(({ text }) => text),
      ...keep,
      ...this.#parts(),
      ...loose.map((card) => this.#loose(card)),
      ...elements.flatMap((element) => this.#checked(element.id, this.#element(element)) ?? []),
      ...this.#settings(),
      this.#checked("Analysis", analysisLine(analysis, this.#names)) ?? [],
    ].flat();
    const probes = uniqueProbes(this.#bench)
      .filter((probe) => !(analysis.kind === "noise" && isNoiseProbe(probe)))
      .flatMap((probe) => this.#checked(`Probe ${probe}`, probeVectors(probe, this.#names, this.#ammeters)) ?? []);
    const sensed = this.#sensed.flatMap(({ pins }) =>
      pins.flatMap((pin) => [`v(${pin.node})`, `${pin.source}#branch`]),
    );
    // With a .save of anything but its own results, ngspice does not run a noise analysis.
    const wanted = analysis.kind === "noise" ? [] : [...probes.flatMap(({ vectors }) => vectors), ...sensed];
    // Two probes may need the same vector, and a pin's node may be probed as well, so each is kept
    // once. The ground's vector is not saved.
    const saves = [...new Set(wanted)].filter((vector) => vector !== GROUND_VECTOR);
    // An estimate for a run that keeps everything: one vector for each node named so far, one for
    // each part of the design, and two for each measured pin.
    const all = this.#namer.map.size + this.#circuit.parts.length + sensed.length;
    // Even a bench without probes is counted with one vector, so a run with far too many points is
    // still refused.
    this.#checkSize(options.saveAll ? all : Math.max(1, saves.length));

    if (analysis.kind === "op" || options.saveAll) cards.push(".save all");
    for (let i = 0; i < saves.length; i += SAVES_PER_CARD)
      cards.push(`.save ${saves.slice(i, i + SAVES_PER_CARD).join(" ")}`);
    return {
      text: [...cards, ".end"].join("\n"),
      nodes: this.#namer.map,
      sensed: this.#sensed,
      probes,
      saves,
      excluded: this.#excluded,
      readAs: this.#readAs,
      warnings: this.#warnings,
      errors: this.#errors,
    };
  }

  #parts(): string[] {
    const { parts, missing } = this.#circuit;
    const { vary, dnp } = this.#options;
    // The sweep's point is set into this map afterwards and so replaces an override of the same
    // part.
    const overrides = new Map(this.#bench.overrides.map(({ ref, value }) => [ref, value]));
    const refs = new Set(parts.map(({ ref }) => ref));
    const noPart = (ref: string) => `no such part in the circuit${missing.includes(ref) ? " (it has no model)" : ""}`;
    // An override of a part that exists but is excluded passes without an error: its value is then
    // never read.
    for (const ref of overrides.keys()) if (!refs.has(ref)) this.#errors.push(`Override ${ref}: ${noPart(ref)}`);
    if (vary && vary.target !== "temp") {
      // Passed over, a misspelt target would give the same result for every value.
      if (refs.has(vary.target)) overrides.set(vary.target, vary.value);
      else this.#errors.push(`Sweep ${vary.target}: ${noPart(vary.target)}`);
    }

    // The bench's own reasons come first: a part without a model that is also out of scope is
    // listed as out of scope.
    for (const ref of missing) this.#excluded.push({ ref, why: this.#whyNot(ref) ?? NO_MODEL });
    return parts.flatMap((part) => {
      const { ref } = part;
      const why = this.#whyNot(ref) ?? (dnp.has(ref) && !this.#bench.options.dnp ? "do not populate" : null);
      if (why !== null) this.#excluded.push({ ref, why });
      // `#tail` gives null after it has noted the reason itself, as an error for a bad override or
      // as an exclusion for an unreadable value. Nothing more is to be reported here.
      const tail = why === null ? this.#tail(part, overrides.get(ref)) : null;
      return tail ? this.#part(part, tail) : [];
    });
  }

  /**
   * Being excluded by name goes before the scope, also for a part that lies outside it.
   */
  #whyNot(ref: string): string | null {
    if (this.#bench.exclude.includes(ref)) return LEFT_OUT;
    return inBenchScope(this.#bench, ref, this.#options.sheetOf(ref) ?? undefined) ? null : OUT_OF_SCOPE;
  }

  /** Null when the part is written nowhere. */
  #tail({ ref, letter, tail }: CircuitPart, override: string | undefined): string[] | null {
    // The value is the first token. Of the others, only those with "=" are parameters.
    const [value = "", ...rest] = tail;
    const params = rest.filter((token) => token.includes("="));
    const passive = "RCL".includes(letter);
    if (override !== undefined) {
      const other = { reason: `only R, C, L and sources take a value here; ${ref} is a ${letter} element` };
      const read = passive ? passiveValue(override) : "VI".includes(letter) ? sourceValue(override) : other;
      const given = this.#checked(`Override ${ref}`, read);
      // R, C and L keep their parameters under a new value, so "10k tc1=0.1" with an override of
      // 22k still has its tc1. For a source, the override replaces the whole tail.
      return given === null ? null : [given, ...(passive ? params : [])];
    }
    if (!passive) return tail;
    if (!beginsWithNumber(value)) {
      this.#excluded.push({ ref, why: `its value “${tail.join(" ")}” is not a number` });
      return null;
    }
    if (isSpiceValue(value) && params.length === rest.length) return [forDeck(value), ...params];
    // For "10k NTC", `rest` holds one token and `params` none, so the deck gets the plain number
    // 10000 in its shortest form, and `readAs` tells that "NTC" was dropped. The number is there
    // to be parsed, since `beginsWithNumber` has let the value through.
    const to = shortest(parseSpiceNumber(value)!);
    this.#readAs.push({ ref, from: tail.filter((token) => !token.includes("=")).join(" "), to });
    return [to, ...params];
  }

  #part(part: CircuitPart, tail: readonly string[]): string[] {
    const { ref, name, letter } = part;
    // From here on, probes and the analysis can name the part. One that is excluded never gets
    // this far.
    this.#kept.set(ref, part);
    const nodes = part.nodes.map((net) => this.#namer.node(net));
    const rest = this.#namer.inTail(letter, tail);
    // A part whose pins are all measured gets a source at each of them; otherwise `#card` adds at
    // most one, for a probed current.
    if (nodes.length === 0 || !this.#options.sense?.(part))
      return this.#checked(ref, this.#card(name, nodes, rest, this.#metered.includes(ref))) ?? [];
    const wired = this.#checked(ref, this.#throughAmmeters(name, nodes, rest, nodes.length));
    if (wired) this.#sensed.push({ ref, pins: wired.pins });
    return wired?.cards ?? [];
  }

  #card(name: string, nodes: string[], tail: readonly string[], metered: boolean): string[] | Reason {
    // Elements of other kinds are written as they are, even when their current is probed.
    if (!metered || !"RCLI".includes(letterOf({ name }))) return [[name, ...nodes, ...tail].join(" ")];
    const wired = this.#throughAmmeters(name, nodes, tail, 1);
    if (isReason(wired)) return wired;
    this.#ammeters.set(name.toLowerCase(), wired.pins[0]!.source);
    return wired.cards;
  }

  /** The element with a 0 V source at each of its first `count` pins. */
  #throughAmmeters(name: string, nodes: string[], tail: readonly string[], count: number) {
    // Each wired element ends up in `#sensed` or in `#ammeters`, so the sum rises by one and the
    // next element gets a fresh number.
    const k = this.#sensed.length + this.#ammeters.size;
    const pins = nodes.slice(0, count).map((node, i) => ({ node, source: `vfsense${k}_${i}` }));
    if (pins.some(({ source }) => this.#taken.has(source)))
      return { reason: "the design has an element named like Vesk’s ammeters (vfsense…)" } as Reason;
    // The element moves to inner nodes, and each source bridges the gap to the real one. For k = 0
    // and one pin, "R1 a b 1k" becomes "R1 ns0_0 b 1k" and "vfsense0_0 a ns0_0 dc 0". At 0 V the
    // source changes no voltage, and its current counts as positive from a into R1.
    const inner = nodes.map((node, i) => (i < count ? `ns${k}_${i}` : node));
    const sources = pins.map(({ node, source }, i) => `${source} ${node} ${inner[i]} dc 0`);
    return { pins, cards: [[name, ...inner, ...tail].join(" "), ...sources] };
  }

  /**
   * The first token is the name. With two nodes, tokens 1 and 2 are translated to the deck's names
   * and the tail starts at token 3.
   */
  #loose(card: SpiceCard): string {
    const count = nodeTokens(card)?.length;
    if (!count) {
      this.#warnings.push(`${card.name}: kept as KiCad wrote it (Vesk does not know its nodes)`);
      return card.text;
    }
    const nodes = card.tokens.slice(1, count + 1).map((node) => this.#namer.written(node));
    return [card.name, ...nodes, ...this.#namer.inTail(letterOf(card), card.tokens.slice(count + 1))].join(" ");
  }

  #element(element: BenchElement): string[] | Reason {
    const { id, kind } = element;
    const key = id.toLowerCase();
    // At most 32 characters. A space or a line break in an id would otherwise spill into the rest
    // of the card.
    if (!/^[A-Za-z]\w{0,31}$/.test(id))
      return { reason: "a name of letters, digits and _, starting with its kind letter" };
    if (letterOf({ name: id }) !== kind) return { reason: `starts with ${kind} (a ${kind} element)` };
    if (this.#taken.has(key)) return { reason: "the design has an element of that name; choose another" };
    if (this.#own.has(key)) return { reason: "used twice in the bench" };
    // Registered before its ends and value are read: if those are refused, a later element with
    // the same id is still reported as a duplicate, and a probe still finds the element.
    this.#own.set(key, element);
    const pos = this.#names.node(element.pos);
    if (isReason(pos)) return { reason: `pos: ${pos.reason}` };
    const neg = this.#names.node(element.neg);
    if (isReason(neg)) return { reason: `neg: ${neg.reason}` };
    // The nodes are compared, not the texts, so two spellings of one net are caught as well.
    if (pos === neg) return { reason: "both ends on one net" };
    const value = "VI".includes(kind) ? sourceValue(element.value) : passiveValue(element.value);
    const metered = this.#metered.some((target) => target.toLowerCase() === key);
    return isReason(value) ? value : this.#card(id, [pos, neg], [value], metered);
  }

  #settings(): string[] {
    const { rshunt, reltol, temp } = this.#bench.options;
    const { vary } = this.#options;
    const temperature = vary?.target === "temp" ? vary.value : temp;
    // An option that is not set gives null without an error, and its card is left out.
    const number = (what: string, text: string | undefined, reason: string) =>
      text === undefined ? null : this.#checked(what, strictNumber(text) ?? { reason });
    const tolerance = number("reltol", reltol, "not a number");
    const celsius = number("Temperature", temperature, `“${temperature}” is not a number`);
    // The shunt is on unless the bench says false. ngspice then puts a resistor of that size from
    // each node to ground, which gives floating nodes a DC path.
    const options = [...(rshunt === false ? [] : ["rshunt=1e12"]), ...(tolerance ? [`reltol=${tolerance}`] : [])];
    return [...(options.length > 0 ? [`.options ${options.join(" ")}`] : []), ...(celsius ? [`.temp ${celsius}`] : [])];
  }

  #checkSize(vectors: number): void {
    const size = runSize(this.#bench.analysis);
    // One million points with 2 values each and 30 vectors make 60 million values, which is above
    // the limit. Exactly `MAX_VALUES` still passes, and so does an analysis for which `runSize`
    // gives nothing.
    const values = size ? Math.round(size.points * size.values * vectors) : 0;
    if (!size || values <= MAX_VALUES) return;
    const over = `${vectors} vectors over ${Math.round(size.points).toLocaleString("en")} ${size.unit}`;
    this.#errors.push(`The run would keep about ${Math.round(values / 1e6)} million values (${over}): ${size.less}`);
  }

  /** Null for a refusal, which is noted behind what it concerns. */
  #checked<T>(what: string, answer: T | Reason): T | null {
    if (!isReason(answer)) return answer;
    this.#errors.push(`${what}: ${answer.reason}`);
    return null;
  }
}
