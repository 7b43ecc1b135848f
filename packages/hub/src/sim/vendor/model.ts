// Reads a maker's model, chooses what of it the parts are to use, and writes the deck that tries it alone. What can't
// be used is refused with a sentence.

import { basename, isAbsolute } from "node:path";
import { readFile, statOrNull } from "../../files.js";
import { modelsOf, readDeck, subcktsOf } from "../spice/deck.js";
import { cardLines, defused, linesOf } from "../spice/guard.js";
import { analysisWord, ENCRYPTED, IS_ENCRYPTED, includedBy, MAX_MODEL_BYTES, modelText } from "../spice/includes.js";

export interface ChosenModel {
  /** Of a .model in lower case, as its field has it: KiCad and ngspice find it in any. */
  name: string;
  /** The name as the file has it, for sentences. */
  written: string;
  kind: "subckt" | "model";
  /** Of a .model. */
  type: string | null;
  /** A subcircuit's nodes, or a device's terminals in the order of KiCad's Sim.Pins. */
  nodes: string[];
  /** The comments above a subcircuit, where makers list its pins. */
  comments: string[];
}

const DEVICES = new Map([
  ["D", { letter: "D", terminals: ["A", "K"] }],
  ...["NPN", "PNP"].map((type) => [type, { letter: "Q", terminals: ["C", "B", "E"] }] as const),
  ...["NMOS", "PMOS", "VDMOS"].map((type) => [type, { letter: "M", terminals: ["D", "G", "S"] }] as const),
  ...["NJF", "PJF"].map((type) => [type, { letter: "J", terminals: ["D", "G", "S"] }] as const),
] as [string, { letter: string; terminals: readonly string[] }][]);

/** `source` is what sentences call it. */
export async function readModel(given: { file?: string | undefined; text?: string | undefined }) {
  const text = given.file ? await fileText(given.file) : given.text;
  if (!text?.trim()) throw new Error("Give the model as file or text.");
  return { text: defused(text), source: given.file ? basename(given.file) : "the given text" };
}

/** Call it in a thread for a large text. */
export function chooseModel(text: string, source: string, name?: string): ChosenModel {
  if (ENCRYPTED.test(text)) throw new Error(`${source} is ${IS_ENCRYPTED}`);
  if (/^[ \t]*\.control\b/im.test(text))
    throw new Error(
      `${source} has an ngspice .control section (commands). Vesk keeps models without them; remove it from the file.`,
    );
  const includes = linesOf(text).filter(includedBy).slice(0, 3);
  if (includes.length > 0)
    throw new Error(
      `${source} includes other files (${includes.map((line) => line.trim()).join("; ")}): put the models it needs into one file and add that.`,
    );
  const deck = readDeck(text);
  const subckts = subcktsOf(deck).map(({ name, nodes, comments }): ChosenModel => {
    return { name, written: name, kind: "subckt", type: null, nodes, comments };
  });
  const names = new Map(deck.cards.map(({ line, tokens }) => [line, tokens[1]]));
  const models = modelsOf(deck).map(({ name, type, line }): ChosenModel => {
    const nodes = [...(DEVICES.get(type)?.terminals ?? [])];
    return { name, written: names.get(line) ?? name, kind: "model", type, nodes, comments: [] };
  });
  const all = [...subckts, ...models];
  if (all.length === 0) throw new Error(`${source} defines no .subckt or .model.`);
  const chosen = name
    ? all.find((one) => one.name.toLowerCase() === name.toLowerCase())
    : [all, subckts].find((some) => some.length === 1)?.[0];
  if (!chosen) throw new Error(`${source} defines ${all.map((one) => one.written).join(", ")}: say which with name.`);
  if (chosen.type !== null && !DEVICES.has(chosen.type))
    throw new Error(
      `${chosen.written} is a ${chosen.type} model; Vesk maps D, NPN, PNP, NMOS, PMOS, VDMOS, NJF and PJF models, and subcircuits.`,
    );
  return chosen;
}

/** One instance of the model, each node with 1 MΩ to ground. Its own analyses and .end are left out, as in a run. */
export function smokeDeck(text: string, { name, type, nodes }: ChosenModel): string {
  const letter = type === null ? "X" : DEVICES.get(type)!.letter;
  const pins = nodes.map((_, i) => `t${i}`);
  return [
    "* Vesk: can ngspice read this model?",
    ...cardLines(linesOf(text)).flatMap((card) => (analysisWord(card[0]!) ? [] : card)),
    [`${letter}1`, ...pins, ...(letter === "M" ? [pins[2]] : []), name].join(" "),
    ...pins.map((pin, i) => `RVESK${i} ${pin} 0 1Meg`),
    ".op",
    ".end",
  ].join("\n");
}

async function fileText(file: string): Promise<string> {
  if (!isAbsolute(file)) throw new Error("file: an absolute path");
  const found = await statOrNull(file);
  if (!found?.isFile()) throw new Error(`${file}: not found`);
  if (found.size > MAX_MODEL_BYTES) throw new Error(`${file}: over 8 MB`);
  const bytes = await readFile(file);
  if (bytes.subarray(0, 65_536).includes(0))
    throw new Error(`${file}: not a text file (an encrypted or binary model?). ngspice reads text models.`);
  return modelText(bytes);
}
