// The model files that a design includes, the model that each part has of them, and what is wrong with it. Benches and
// the list of models take their sentences from here.

import { basename, resolve } from "node:path";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { quantity } from "@gavrovesk/protocol/partvalue";
import { isSpiceValue } from "@gavrovesk/protocol/spice";
import { capitalize, firstFew, joined, lastPart } from "@gavrovesk/protocol/text";
import { sha256 } from "../files.js";
import { isConnector, isJumper, isMechanical, isTestPoint } from "../layout/roles/parts.js";
import { givesNoValue } from "./drawnvalue.js";
import { type CircuitPart, isBareModel, isSemiconductor, type KicadCircuit } from "./spice/circuit.js";
import { isParam, readDeck, type SpiceDeck } from "./spice/deck.js";
import { includedBy, inlineHere, type ModelPlaces, NOT_FOUND, THE_CIRCUIT } from "./spice/includes.js";

export interface ModelFile {
  /** The netlist's card that includes it. */
  card: string;
  path: string;
  /** The subcircuits and models that a part can name, as written. */
  defines: string[];
  /** Of what the other files define, all that stands in its text, too. */
  names?: readonly string[];
  /** Whether it holds for the whole circuit, as it sets parameters or has elements of its own. */
  isGlobal?: boolean;
  /** Why it can't be read. */
  fault: string | null;
  /** The file that the fault is in: this one, or one that it includes. */
  faultIn?: string | undefined;
  /** Of its text with all that it includes. */
  sha?: string;
}

/** A design as its parts' models are judged. */
export interface ModelledDesign {
  circuit: KicadCircuit;
  netlist: Netlist;
  files: readonly ModelFile[];
  /** What KiCad said while it exported. */
  errors: readonly string[];
  /** The files beside the design's own: there lies many a library that the schematic names on another computer. */
  beside: readonly string[];
}

export interface PartModel {
  name: string;
  /** The path of the file that it is in, or should be in. */
  file: string | null;
  fault: ModelFault | null;
  /** What is odd about it, behind the part's reference: "runs with …". */
  doubt?: string;
  /** The part's value, where its model is another part's. Somebody may have chosen it as the nearest to be had. */
  standsFor?: string;
}

export interface ModelFault {
  /** The file that it is about; empty when it is about none. */
  file: string;
  /** What follows the file's name: " is missing", or ": an encrypted model". */
  says: string;
  /** Ways out that were not said yet: "put it back". */
  mend: string[];
}

const NAMES_SHOWN = 5;

/** Reads every model file that the netlist's include cards name; call it in a thread. */
export async function modelFiles(cards: KicadCircuit["includes"], places: ModelPlaces): Promise<ModelFile[]> {
  const files: ModelFile[] = [];
  const texts: string[] = [];
  for (const { text: card, tokens } of cards) {
    const path = resolve(places.base, includedBy(card)?.name ?? tokens[1] ?? "");
    const { text, issues } = await inlineHere(card, places);
    const fatal = issues.find((issue) => issue.fatal);
    const faultIn = fatal?.file === THE_CIRCUIT ? undefined : fatal?.file;
    const nested = faultIn !== undefined && basename(faultIn) !== basename(path);
    const fault = fatal ? joined([nested && basename(faultIn), fatal.text], ": ") : null;
    const deck = readDeck(text);
    files.push({ card, path, defines: definedIn(deck), isGlobal: isGlobal(deck), fault, faultIn, sha: sha256(text) });
    texts.push(text);
  }
  return files.map((file, i) => {
    const own = new Set(file.defines.map(modelKey));
    const others = new Set(files.flatMap(({ defines }) => defines.map(modelKey)).filter((name) => !own.has(name)));
    return { ...file, names: others.size > 0 ? unique(wordsOf(texts[i]!).filter((word) => others.has(word))) : [] };
  });
}

/** The files that a deck needs; the text is the rest of it. */
export function filesFor(files: readonly ModelFile[], text: string): Set<ModelFile> {
  const words = new Set(wordsOf(text));
  const found = new Set<ModelFile>();
  for (let size = -1; size !== found.size; ) {
    size = found.size;
    for (const file of files) {
      if (found.has(file) || !(file.isGlobal || file.defines.some((name) => words.has(modelKey(name))))) continue;
      found.add(file);
      for (const name of file.names ?? []) words.add(name);
    }
  }
  return found;
}

/** All that may name a model, as `modelKey` has it. */
const wordsOf = (text: string): string[] => (text.match(/[^\s(){}=,:'"]+/g) ?? []).map(modelKey);

/** Null for a part that needs no model, or whose model can't be told. */
export type ModelFinder = (ref: string) => PartModel | null;

export function modelFinder(design: ModelledDesign): ModelFinder {
  const { circuit, netlist, files } = design;
  const parts = new Map(netlist.parts.map((part) => [part.ref, part]));
  const elements = new Map(circuit.parts.map((element) => [element.ref, element]));
  const typed = definedIn(readDeck([...circuit.models.map(({ text }) => text), ...circuit.keep].join("\n")));
  /** The file of each name; null for one that the schematic itself defines. */
  const places = new Map<string, ModelFile | null>();
  for (const file of files.toReversed()) for (const name of file.defines) places.set(modelKey(name), file);
  for (const name of typed) places.set(modelKey(name), null);
  const find: ModelFinder = (ref) => {
    const [part, element] = [parts.get(ref), elements.get(ref)];
    const named = part?.fields["Sim.Name"] ?? "";
    if (!element) return part && circuit.missing.includes(ref) ? libraryModel(design, part, named, false) : null;
    const words = element.tail.filter((token) => !isParam(token));
    const name = element.letter === "X" ? words[0] : isSemiconductor(element) ? words.at(-1) : undefined;
    if (name === undefined) return null;
    const known = words.map(modelKey).find((key) => places.has(key));
    const file = known === undefined ? undefined : places.get(known);
    // KiCad's own copy of a library's model, for a part with other parameters. Without the library it is empty.
    if (file === null && part && name.toLowerCase().startsWith(`${ref.toLowerCase()}.`))
      return libraryModel(design, part, named, !isBareModel(circuit, name));
    if (file && part && file === fileOf(files, part)) return libraryModel(design, part, known!, true);
    const own = fileOf(files, part);
    if (file && !file.fault && own && own.sha !== file.sha && own.defines.some((one) => modelKey(one) === known))
      return { name, file: file.path, fault: null, doubt: runsWith(name, titleOf(file.path), titleOf(own.path)) };
    if (known !== undefined) return { name, file: file?.path ?? null, fault: file?.fault ? unread(file) : null };
    const mend = ["choose a model in KiCad", "add one"];
    const nowhere = { name, file: null, fault: { file: "", says: `no model file has ${name}`, mend } };
    return (part && libraryModel(design, part, named, false)) ?? nowhere;
  };
  return (ref) => {
    const [model, part] = [find(ref), parts.get(ref)];
    const name = part?.fields["Sim.Name"];
    return model && name && isForAnother(name, part.value) ? { ...model, standsFor: part.value } : model;
  };
}

/**
 * Whether a model's name is another part's: "BAT46" for a 1N4007, but not "Q2N3904" for an MMBT3904. A part of the same
 * family has the same model: a TL072 that of the TL071.
 */
function isForAnother(name: string, value: string): boolean {
  if (quantity(value) !== null || !/[a-z]\d{2}/i.test(value)) return false;
  const [own, drawn] = [name, value].map((text) => text.match(/\d{2,}/g) ?? []);
  const isAlike = (one: string, other: string) =>
    one.startsWith(other) || other.startsWith(one) || one.slice(0, -1) === other.slice(0, -1);
  return own!.length > 0 && !own!.some((one) => drawn!.some((other) => isAlike(one, other)));
}

/**
 * Parts for which nobody has chosen a model have none, like the diodes beside them, whatever KiCad exports: of its own
 * LED, which maps its pins for a model, it writes the value for that model's name. And of any symbol with two pins it
 * takes the reference's first letter for its kind, so that LED1 is an inductor and a jumper VDD1 a source.
 */
export function withoutUnchosen(design: ModelledDesign): KicadCircuit {
  const { circuit, netlist } = design;
  const parts = new Map(netlist.parts.map((part) => [part.ref, part]));
  const modelOf = modelFinder(design);
  const isUnchosen = (element: CircuitPart) => {
    const part = parts.get(element.ref);
    if (part && hasModelFields(part)) return false;
    if (!isSemiconductor(element)) return part !== undefined && isOfOtherKind(part, element);
    const model = modelOf(element.ref);
    return model !== null && model.file === null && model.fault !== null;
  };
  const unchosen = circuit.parts.filter(isUnchosen);
  if (unchosen.length === 0) return circuit;
  return {
    ...circuit,
    parts: circuit.parts.filter((part) => !unchosen.includes(part)),
    missing: [...circuit.missing, ...unchosen.map(({ ref }) => ref)],
  };
}

/**
 * A part that took another's place keeps its reference, and by that KiCad takes an inductor R18 of 3.9n for a resistor:
 * here it is what its symbol says.
 */
export function asDrawn(circuit: KicadCircuit, { parts }: Netlist): KicadCircuit {
  const kinds = new Map(
    parts.flatMap((part) => {
      const kind = hasModelFields(part) ? undefined : PASSIVE.find((letter) => KINDS[letter]!.test(part.prefix ?? ""));
      return kind ? [[part.ref, kind] as const] : [];
    }),
  );
  const drawn = circuit.parts.map((part) => {
    const kind = kinds.get(part.ref) ?? part.letter;
    const isOther = kind !== part.letter && PASSIVE.includes(part.letter);
    return isOther ? { ...part, letter: kind, name: `${kind}${part.name}` } : part;
  });
  return { ...circuit, parts: drawn };
}

const PASSIVE: readonly string[] = ["R", "C", "L"];

/** Whether somebody has chosen how KiCad simulates it. */
export const hasModelFields = ({ fields }: NetlistPart): boolean =>
  Object.keys(fields).some((name) => /^(?:Sim\.(?!Pins$)|Spice_)/.test(name));

/** The prefixes of symbols that are simulated as what their letter says. */
const KINDS: Readonly<Record<string, RegExp>> = {
  R: /^(?:R|RT|TH)$/,
  C: /^CP?$/,
  L: /^(?:L|FB)$/,
  V: /^(?:VS?|BT)$/,
  I: /^IS?$/,
};

/** A symbol of somebody's own may have any prefix; its part then is what a plain reference such as R1 says. */
const isOfOtherKind = ({ ref, prefix }: NetlistPart, { letter }: CircuitPart): boolean =>
  prefix !== undefined && KINDS[letter]?.test(prefix.replace(/\W+$/, "")) === false && !/^[A-Z]\d*$/i.test(ref);

/** ngspice takes the first of two models with one name. */
const runsWith = (name: string, file: string, own: string) =>
  `runs with ${file}’s ${name}, not with ${own}’s, as both files have one. Rename it in ${own} and in Sim.Name`;

/**
 * What a part lacks to have a model whose fields name one without a value, or of whose value KiCad makes none: a
 * potentiometer or a ferrite bead. Null for any other part.
 */
export function modelWants(part: NetlistPart): string | null {
  const { lib, value, prefix, fields } = part;
  if (givesNoValue(part))
    return `Sim.Params “${fields["Sim.Params"]}” gives no value; write one there, or remove the Sim fields`;
  if (prefix === "FB") return "a ferrite bead has a model only with its impedance as its value: “600R@100MHz”";
  if (!/potentiometer|trimmer/i.test(lib ?? "")) return null;
  const ohms = isSpiceValue(value) ? value : "10k";
  return `a potentiometer has no model without Sim fields: Sim.Device R, Sim.Type POT, Sim.Params “r=${ohms} pos=0.5”, Sim.Pins “1=r0 2=wiper 3=r1”`;
}

/**
 * Whether a circuit lacks nothing without a part, as it joins no nets: a hole, a test pad or a connector. Its symbol
 * tells, as a module may stand on pin headers.
 */
export function needsNoModel(part: NetlistPart): boolean {
  const drawn = { ...part, footprint: "" };
  const isIdle = isMechanical(drawn) || isTestPoint(drawn) || (isConnector(drawn) && !isJumper(drawn));
  return isIdle && modelWants(part) === null;
}

export const faultText = ({ file, says, mend }: ModelFault): string => joined([file + says, eitherOf(mend)], ". ");

/** "Put it back, or exclude it" */
export const eitherOf = (ways: readonly string[]): string =>
  capitalize(joined([ways.slice(0, -1).join(", "), ways.at(-1)], ", or "));

/** The names that a card outside them can reach: a subcircuit's own models stay inside it. */
export function definedIn({ cards }: SpiceDeck): string[] {
  const names: string[] = [];
  let depth = 0;
  for (const { kind, name: word, tokens } of cards) {
    if (kind !== "dot") continue;
    if (depth === 0 && (word === "subckt" || word === "model") && tokens[1] !== undefined) names.push(tokens[1]);
    if (word === "subckt") depth++;
    else if (word === "ends") depth = Math.max(0, depth - 1);
  }
  return names;
}

function isGlobal({ cards }: SpiceDeck): boolean {
  let depth = 0;
  for (const { kind, name: word } of cards) {
    if (kind === "dot" && word === "subckt") depth++;
    else if (kind === "dot" && word === "ends") depth = Math.max(0, depth - 1);
    else if (depth === 0 && !(kind === "dot" && word === "model")) return true;
  }
  return false;
}

/** A part's model by the library that the schematic names; null when it names none. */
function libraryModel(design: ModelledDesign, part: NetlistPart, name: string, isLoaded: boolean): PartModel | null {
  const { "Sim.Library": library = "" } = part.fields;
  if (library === "") return null;
  const title = titleOf(library);
  const file = fileOf(design.files, part);
  const fault = (says: string, ...mend: string[]): PartModel => {
    return { name, file: file?.path ?? libraryPath(library), fault: { file: title, says, mend } };
  };
  // KiCad 9 writes the project's folder for a library that it does not find.
  if (!file || file.fault === NOT_FOUND) {
    const found = design.beside.includes(title) && library !== title;
    const back = found
      ? `set Sim.Library to ${title}, which is in the design’s folder (the schematic names ${library})`
      : `put it back (the schematic names ${library})`;
    return fault(" is missing", back, "add it again");
  }
  if (file.fault) return { name, file: file.path, fault: unread(file) };
  // KiCad then has none of its models, and takes the pins of a subcircuit in any order.
  const said = kicadComplaint(design, library);
  if (said)
    return fault(
      ` can’t be read by KiCad (${said})`,
      "mend that line of it",
      "add the models without the rest of the file",
    );
  const isThere = file.defines.some((one) => modelKey(one) === modelKey(name));
  if (isThere && isLoaded) return { name, file: file.path, fault: null };
  if (isThere) return fault(` has ${name}, but KiCad can’t load it`, "choose the model again in KiCad");
  // An empty file, or the page of a link that is dead.
  if (file.defines.length === 0) return fault(" holds no SPICE model", "put the maker’s model into it", "add another");
  const has = firstFew(file.defines.toSorted(byLikeness(name)), NAMES_SHOWN, ", ");
  return fault(` has no model ${name} (it has ${has})`, "set Sim.Name to one that it has");
}

/** From the design's folder. */
export const libraryPath = (library: string): string => library.replace(/^\$\{KIPRJMOD\}[/\\]/, "");

/** Where and why KiCad gave up reading a library: "306:50: expected newline". */
export function kicadComplaint({ errors }: Pick<ModelledDesign, "errors">, library: string): string | null {
  const complaints = errors.map((line) => /([^/\\]+):(\d+:\d+: .+)$/.exec(line));
  return complaints.find((found) => found?.[1] === titleOf(library))?.[2] ?? null;
}

function unread({ path, fault }: ModelFile): ModelFault {
  if (fault === NOT_FOUND)
    return { file: titleOf(path), says: " is missing", mend: [`put it back at ${path}`, "add it again"] };
  return { file: path, says: `: ${fault!.replace(/\.$/, "")}`, mend: [] };
}

/** The included file that the part's fields name. KiCad writes one of its own for an IBIS model. */
const fileOf = (files: readonly ModelFile[], part: NetlistPart | undefined): ModelFile | undefined => {
  const library = titleOf(part?.fields["Sim.Library"] ?? "");
  return files.find(({ path }) => part && [library, `${part.ref}.cache`].includes(titleOf(path)));
};

/** Paths are of the machine on which the schematic was drawn. */
const titleOf = (path: string) => lastPart(path.replaceAll("\\", "/"));

/** ngspice finds "nmos" in "nmos.1", a model for some sizes. */
const modelKey = (name: string) => name.toLowerCase().replace(/\.\d+$/, "");

/** The more pairs of letters two names share, the more they are alike. */
const byLikeness = (name: string) => {
  const pairsOf = (text: string) => Array.from(text.slice(1), (char, i) => (text[i]! + char).toLowerCase());
  const pairs = new Set(pairsOf(name));
  const likeness = (other: string) => {
    const others = pairsOf(other);
    return others.filter((pair) => pairs.has(pair)).length / (others.length + pairs.size);
  };
  return (a: string, b: string) => likeness(b) - likeness(a);
};
