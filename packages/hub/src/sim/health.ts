// How each part of the design will be simulated, and what about that is likely not what the person meant.

import { basename } from "node:path";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { NOT_SIMULATED } from "@gavrovesk/protocol/sim";
import { formatSi, formatSpice, isSpiceValue, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { bracketed, joined, plural } from "@gavrovesk/protocol/text";
import { MODEL_KINDS, type ModelHealth, type ModelHealthRow, type ModelKind } from "@gavrovesk/protocol/wire/sim";
import { beadText, looksLikeBead } from "./bead.js";
import { unwired } from "./bench/lacks.js";
import { withWholeParams } from "./bench/resolve.js";
import { beginsWithNumber, isClearValue, megOf, misread, PASSIVE_UNITS, valueWords } from "./bench/values.js";
import { givesNoValue } from "./drawnvalue.js";
import { faultText, type ModelledDesign, modelFinder, modelWants, needsNoModel, type PartModel } from "./models.js";
import { type CircuitPart, isBareModel, isSemiconductor, type KicadCircuit } from "./spice/circuit.js";

/**
 * What `judge` decides about a part; `modelHealth` adds the ref, value and sheet that it leaves
 * out.
 */
type Verdict = Omit<ModelHealthRow, "ref" | "value" | "sheet">;

/**
 * Judges the parts of the netlist, not the elements of the circuit, so one that never became an
 * element still gets a row saying why. References that begin with # are dropped before anything is
 * judged or counted.
 */
export function modelHealth(design: ModelledDesign): ModelHealth {
  const { netlist, circuit, errors } = design;
  // Keyed by reference for the lookup in `judge`; should two elements share one, the later wins.
  const elements = new Map(circuit.parts.map((part) => [part.ref, part]));
  const modelOf = modelFinder(design);
  const rows = netlist.parts
    .filter(({ ref }) => !ref.startsWith("#"))
    .map((part) => {
      const { ref, value, sheet } = part;
      return { ref, value, sheet, ...judge(part, elements.get(ref), circuit, modelOf(ref)) };
    })
    .sort((a, b) => naturalOrder(a.ref, b.ref));
  // Goes through MODEL_KINDS and not through the rows, so that a kind without parts is there with
  // 0.
  const counts = MODEL_KINDS.map((kind) => [kind, rows.filter((row) => row.kind === kind).length]);
  const controls = `${plural(circuit.controls, "ngspice .control section")} (never run by Vesk)`;
  const directives = [...circuit.directives, ...(circuit.controls > 0 ? [controls] : [])];
  return { rows, counts: Object.fromEntries(counts), directives, errors: [...errors] };
}

const verdict = (kind: ModelKind, detail: string, note: string, problem = false): Verdict => ({
  kind,
  detail,
  note,
  problem,
});

/**
 * The first case that fits wins, so their order matters. Parts that the circuit lists as missing
 * come first, as they would else pass for ones without an element; among them a model that was
 * found counts before `needsNoModel`, and only what has neither is "Left out".
 */
function judge(
  part: NetlistPart,
  element: CircuitPart | undefined,
  circuit: KicadCircuit,
  model: PartModel | null,
): Verdict {
  if (circuit.missing.includes(part.ref) && model) return vendor(part, model, "model");
  if (circuit.missing.includes(part.ref) && needsNoModel(part))
    return verdict("excluded", "Needs no model", "joins no nets of the circuit, and needs no model");
  if (circuit.missing.includes(part.ref))
    return verdict("missing", "Left out", joined(["no model: left out of every simulation", modelWants(part)], "; "));
  if (!element) return withoutElement(part, circuit);
  // Asked only once the part is known to have an element: a DNP part listed as missing has been
  // judged by its model above.
  if (part.dnp)
    return verdict("excluded", "DNP", "do not populate: left out of runs unless a bench asks for them (options.dnp)");
  const { letter } = element;
  const tail = element.tail.join(" ");
  // Comes before the cases with a model, so a resistor, capacitor or inductor is judged by its
  // value even where `modelOf` finds one.
  if ("RCL".includes(letter)) return passive(part, element);
  if (letter === "X" && model) return vendor(part, model, "subcircuit");
  if (isSemiconductor(element) && model) return semiconductor(part, element, circuit, model);
  if (letter === "A") {
    // A .model card's second token is its name and the rest its type and parameters. Names are
    // compared without case, as SPICE does; without such a card, the tail itself is shown.
    const card = circuit.models.find(({ tokens }) => tokens[1]?.toLowerCase() === tail.toLowerCase());
    const kind = card?.tokens.slice(2).join(" ") ?? tail;
    return verdict("typed", kind, `ngspice’s code model ${kind}`);
  }
  // Also takes an X or a semiconductor for which no model was found, since both cases above ask
  // for one.
  if (!"VI".includes(letter)) return verdict("typed", `${letter} · ${tail}`, `${letter} element: ${tail}`);
  const what = letter === "V" ? "Voltage" : "Current";
  return verdict("source", `${what} · ${tail || "—"}`, `${what.toLowerCase()} source: ${tail || "no value"}`);
}

function withoutElement({ ref }: NetlistPart, { loose }: KicadCircuit): Verdict {
  return loose.some((card) => card.ref === ref)
    ? verdict("typed", "Not connected", unwired(ref), true)
    : verdict("excluded", "In schematic", NOT_SIMULATED);
}

/**
 * Finds the number that SPICE reads for an R, C or L, then gathers reasons to doubt it. A bead
 * returns early, as it has an impedance instead of one value.
 */
function passive(part: NetlistPart, { letter, tail, bead }: CircuitPart): Verdict {
  if (bead) return verdict("value", bead.impedance, `a ferrite bead of ${beadText(bead)}`);
  const [value = "", ...rest] = valueWords(part.ref, letter, withWholeParams(tail));
  const { "Sim.Device": device, "Sim.Params": params } = part.fields;
  const isDrawn = givesNoValue(part);
  // With a Sim.Device that gives no value, the number is not from the Sim fields, so it counts as
  // "value" and the note says so.
  const kind = device && !isDrawn ? "typed" : "value";
  // Has to stay ahead of the parsing, whose result is taken as not null.
  if (!beginsWithNumber(value))
    return verdict(kind, `“${tail.join(" ")}” not a value`, `“${tail.join(" ")}” is not a value: left out`, true);
  const number = parseSpiceNumber(value)!;
  const read = formatSi(number, PASSIVE_UNITS[letter]);
  // Words with "=" are parameters, such as tc1=0.01; only the others cast doubt on the value.
  const loose = rest.filter((token) => !token.includes("="));
  const shown = part.value.trim();
  const wrong = misread(letter, tail, shown);
  const written = [value, ...loose].join(" ");
  // A value known to be misread skips this, to be told below with its number instead of as
  // unclear.
  if (!wrong && !isClearValue(letter, written)) {
    const note = `“${written}” can’t be read for sure: left out; write one value, or give one in the bench’s overrides`;
    return verdict(kind, `“${written}” not clear`, note, true);
  }
  // Several may hold at once: the flags go into the short detail, the notes into the long text.
  // For a resistor of 1M, SPICE reads 0.001, which is below 0.01, and so "M = milli" is flagged.
  const doubts = [
    wrong !== undefined && { note: wrong, flag: "Misread", problem: true },
    !wrong &&
      (loose.length > 0 || !isSpiceValue(value)) && {
        note: `only ${formatSpice(number)} is read of “${written}”`,
        flag: "Partly read",
        problem: false,
      },
    letter === "R" &&
      megOf(shown) !== null &&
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
      (looksLikeBead(part) || /\d *R? *@ *[\d.]+ *[kMG]?Hz/i.test(part.value)) && {
        note: `a ferrite-bead symbol simulated as ${read}`,
        flag: "Bead as inductor",
        problem: true,
      },
  ].filter((doubt) => doubt !== false);
  const large = tooLarge(part, letter, number);
  const base = kind === "typed" ? `${read} from its Sim fields${bracketed(params)}` : `${read} from its value`;
  // A doubt alone does not make a problem: "Partly read" and "Value = Sim params" are only told,
  // while a value that is too large always counts.
  return verdict(
    kind,
    [large ? `${read}?` : read, ...doubts.map(({ flag }) => flag)].join(" · "),
    joined(
      [
        base,
        isDrawn && `Sim.Params “${params}” gives none, so KiCad’s own simulator leaves it out`,
        ...doubts.map(({ note }) => note),
        large && `${read} is ${large}`,
      ],
      "; ",
    ),
    large !== null || doubts.some(({ problem }) => problem),
  );
}

/**
 * Limits are in henries and farads: 330M on an inductor is 0.33 H, far above 0.01. A capacitor
 * from 1 F up passes if its library or value names a supercapacitor.
 */
function tooLarge({ lib, value }: NetlistPart, letter: string, number: number): string | null {
  if (letter === "L" && number >= 0.01)
    return "a very large inductance for a board part (an EIA code such as 330M means 33 µH)";
  return letter === "C" && number >= 1 && !/super|edlc/i.test(`${lib} ${value}`) ? "a very large capacitor" : null;
}

/**
 * A fault hides everything else about the model. A doubt replaces the usual note and makes the row
 * a problem, but the detail still names the model and its place.
 */
function vendor({ fields }: NetlistPart, { name, file, fault, doubt }: PartModel, what: string): Verdict {
  const model = fields["Sim.Name"] || name;
  const about = { model, library: fields["Sim.Library"] ?? "" };
  if (fault) {
    // Cuts at the first ": " that has something before it, so one that opens the text stays and
    // joins it to the file's name: ": not found: x" becomes ": not found".
    const detail = fault.says.split(/(?<=.): /)[0]!;
    return { ...verdict("vendor", basename(fault.file) + detail, faultText(fault), true), ...about };
  }
  const place = file === null ? "the schematic" : basename(file);
  const note = doubt ?? `${what} ${model} from ${place}`;
  return { ...verdict("vendor", `${model} · ${place}`, note, doubt !== undefined), ...about };
}

/**
 * Tells a model with a name of its own, which is judged as a vendor's, from one whose name begins
 * with "__". The latter is "generic" if bare, with nothing but the simulator's defaults, and else
 * "typed" from the Sim fields.
 */
function semiconductor(part: NetlistPart, element: CircuitPart, circuit: KicadCircuit, model: PartModel): Verdict {
  const { "Sim.Type": type, "Sim.Params": params } = part.fields;
  const device = part.fields["Sim.Device"] || element.letter;
  if (!model.name.startsWith("__")) return vendor(part, model, "model");
  if (isBareModel(circuit, model.name)) {
    const note = `the simulator’s default ${device}${bracketed(type)} parameters, not ${part.value}’s`;
    return verdict("generic", joined([device, type, "model"], " "), note);
  }
  const note = `built-in ${device} model with parameters from its Sim fields${bracketed(params)}`;
  return verdict("typed", joined([`${device} model`, params], " · "), note);
}
