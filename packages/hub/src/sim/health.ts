// How each part of the design will be simulated, and what about that is likely not what the person meant.

import { basename } from "node:path";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { formatSi, formatSpice, isSpiceValue, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { bracketed, joined, plural } from "@gavrovesk/protocol/text";
import { MODEL_KINDS, type ModelHealth, type ModelHealthRow, type ModelKind } from "@gavrovesk/protocol/wire/sim";
import { beginsWithNumber } from "./bench/values.js";
import { type CircuitPart, isBareModel, isSemiconductor, type KicadCircuit } from "./spice/circuit.js";
import { isParam, modelsOf, readDeck, subcktsOf } from "./spice/deck.js";
import { inlineHere, type ModelPlaces } from "./spice/includes.js";

export interface IncludeFacts {
  /** The file that defines each subcircuit and model, by its name in lower case. */
  defined: Map<string, string>;
  issues: { file: string; text: string }[];
}

type Verdict = Omit<ModelHealthRow, "ref" | "value" | "sheet">;

const UNIT: Readonly<Record<string, string>> = { R: "Ω", C: "F", L: "H" };

export function modelHealth(
  netlist: Netlist,
  circuit: KicadCircuit,
  includes: IncludeFacts,
  errors: string[],
): ModelHealth {
  const elements = new Map(circuit.parts.map((part) => [part.ref, part]));
  const rows = netlist.parts
    .filter(({ ref }) => !ref.startsWith("#"))
    .map((part) => {
      const { ref, value, sheet } = part;
      return { ref, value, sheet, ...judge(part, elements.get(ref), circuit, includes) };
    })
    .sort((a, b) => naturalOrder(a.ref, b.ref));
  const counts = MODEL_KINDS.map((kind) => [kind, rows.filter((row) => row.kind === kind).length]);
  const controls = `${plural(circuit.controls, "ngspice .control section")} (never run by Vesk)`;
  const directives = [...circuit.directives, ...(circuit.controls > 0 ? [controls] : [])];
  return { rows, counts: Object.fromEntries(counts), directives, errors };
}

/** Reads every model file that the netlist's include cards name; call it in a thread. */
export async function includeFacts(cards: KicadCircuit["includes"], places: ModelPlaces): Promise<IncludeFacts> {
  const facts: IncludeFacts = { defined: new Map(), issues: [] };
  for (const card of cards) {
    const { text, files, issues } = await inlineHere(card.text, places);
    facts.issues.push(...issues.map(({ file, text }) => ({ file, text })));
    const deck = readDeck(text);
    for (const name of [...subcktsOf(deck), ...modelsOf(deck)].map(({ name }) => name.toLowerCase()))
      if (!facts.defined.has(name)) facts.defined.set(name, files[0]?.path ?? card.tokens[1] ?? "");
  }
  return facts;
}

const verdict = (kind: ModelKind, detail: string, note: string, problem = false): Verdict => ({
  kind,
  detail,
  note,
  problem,
});

function judge(part: NetlistPart, element: CircuitPart | undefined, circuit: KicadCircuit, includes: IncludeFacts) {
  if (circuit.missing.includes(part.ref))
    return verdict("missing", "Left out", "no model: left out of every simulation");
  if (!element) return withoutElement(part, circuit);
  if (part.dnp)
    return verdict("excluded", "DNP", "do not populate: left out of runs unless a bench asks for them (options.dnp)");
  const { letter } = element;
  const tail = element.tail.join(" ");
  if ("RCL".includes(letter)) return passive(part, element);
  if (letter === "X") return subcircuit(part, element, includes);
  if (isSemiconductor(element)) return semiconductor(part, element, circuit, includes);
  if (!"VI".includes(letter)) return verdict("typed", `${letter} · ${tail}`, `${letter} element: ${tail}`);
  const what = letter === "V" ? "Voltage" : "Current";
  return verdict("source", `${what} · ${tail || "—"}`, `${what.toLowerCase()} source: ${tail || "no value"}`);
}

/** A part that KiCad wrote as a code model, such as a potentiometer, is in every deck but reaches none of its nets. */
function withoutElement({ ref }: NetlistPart, { loose }: KicadCircuit): Verdict {
  const card = loose.find(({ name }) => [name, name.slice(1)].includes(ref));
  if (!card) return verdict("excluded", "In schematic", "excluded from simulation in the schematic");
  const note = `${card.name} is kept as KiCad wrote it: Vesk does not know its nodes, so it is on none of the bench’s nets`;
  return verdict("typed", "Not connected", note, true);
}

function passive(part: NetlistPart, { letter, tail }: CircuitPart): Verdict {
  const [value = "", ...rest] = tail;
  const { "Sim.Device": device, "Sim.Params": params } = part.fields;
  const kind = device ? "typed" : "value";
  if (!beginsWithNumber(value))
    return verdict(kind, `“${tail.join(" ")}” not a value`, `“${tail.join(" ")}” is not a value: left out`, true);
  const number = parseSpiceNumber(value)!;
  const read = formatSi(number, UNIT[letter]);
  const loose = rest.filter((token) => !token.includes("="));
  const shown = part.value.trim();
  const doubts = [
    (loose.length > 0 || !isSpiceValue(value)) && {
      note: `only ${formatSpice(number)} is read of “${[value, ...loose].join(" ")}”`,
      flag: "Partly read",
      problem: false,
    },
    letter === "R" &&
      /\dM(?![eE][gG])/.test(shown) &&
      number < 0.01 && {
        note: `Value “${part.value}” reads as ${read} in SPICE (M is milli); write Meg`,
        flag: "M = milli",
        problem: true,
      },
    (/^\$\{SIM\.PARAMS\}$/i.test(shown) || (Boolean(params) && shown === params!.trim())) && {
      note: `Value shows the model’s parameters (\${SIM.PARAMS}), so the bill of materials and the board read “${params || part.value}”`,
      flag: "Value = Sim params",
      problem: false,
    },
    letter === "L" &&
      number >= 1e-4 &&
      looksLikeBead(part) && {
        note: `a ferrite-bead symbol simulated as ${read}`,
        flag: "Bead as inductor",
        problem: true,
      },
  ].filter((doubt) => doubt !== false);
  const large = tooLarge(part, letter, number);
  const base = device ? `${read} from its Sim fields${bracketed(params)}` : `${read} from its value`;
  return verdict(
    kind,
    [large ? `${read}?` : read, ...doubts.map(({ flag }) => flag)].join(" · "),
    joined([base, ...doubts.map(({ note }) => note), large && `${read} is ${large}`], "; "),
    large !== null || doubts.some(({ problem }) => problem),
  );
}

function tooLarge({ lib, value }: NetlistPart, letter: string, number: number): string | null {
  if (letter === "L" && number >= 0.01)
    return "a very large inductance for a board part (an EIA code such as 330M means 33 µH)";
  return letter === "C" && number >= 1 && !/super|edlc/i.test(`${lib} ${value}`) ? "a very large capacitor" : null;
}

const looksLikeBead = ({ lib, footprint, fields, value }: NetlistPart) =>
  /ferrite|bead/i.test([lib, footprint, fields.Description].join(" ")) || /\d *R? *@ *[\d.]+ *[kMG]?Hz/i.test(value);

function subcircuit({ fields }: NetlistPart, { tail }: CircuitPart, { defined, issues }: IncludeFacts): Verdict {
  const subckt = tail.find((token) => !isParam(token))?.toLowerCase() ?? "";
  const model = fields["Sim.Name"] || subckt;
  const library = fields["Sim.Library"] ?? "";
  const row = (detail: string, note: string, problem: boolean) => ({
    ...verdict("vendor", detail, note, problem),
    model,
    library,
  });
  const file = defined.get(subckt);
  if (file !== undefined)
    return row(`${model} · ${basename(file)}`, `subcircuit ${model} from ${basename(file)}`, false);
  const name = library.split(/[/\\]/).at(-1)!;
  const issue = name !== "" && issues.find(({ file }) => file.endsWith(name));
  if (issue) return row(`${name}: ${issue.text.split(": ")[0]}`, `${library}: ${issue.text}`, true);
  return row(`${model} not found`, `subcircuit ${model} is not in the included models${bracketed(library)}`, true);
}

function semiconductor(
  part: NetlistPart,
  element: CircuitPart,
  circuit: KicadCircuit,
  includes: IncludeFacts,
): Verdict {
  const { "Sim.Type": type, "Sim.Params": params, "Sim.Library": library = "" } = part.fields;
  const device = part.fields["Sim.Device"] || element.letter;
  const model = element.tail.findLast((token) => !token.includes("="))?.toLowerCase() ?? "";
  if (model.startsWith("__") && isBareModel(circuit, model)) {
    const note = `the simulator’s default ${device}${bracketed(type)} parameters, not ${part.value}’s`;
    return verdict("generic", joined([device, type, "model"], " "), note);
  }
  if (model.startsWith("__")) {
    const note = `built-in ${device} model with parameters from its Sim fields${bracketed(params)}`;
    return verdict("typed", joined([`${device} model`, params], " · "), note);
  }
  const file = includes.defined.get(model);
  if (file === undefined)
    return { ...verdict("vendor", `${model} not found`, `model ${model} is not in the included models`, true), model };
  return {
    ...verdict("vendor", `${model} · ${basename(file)}`, `model ${model} from ${basename(file)}`),
    model,
    library,
  };
}
