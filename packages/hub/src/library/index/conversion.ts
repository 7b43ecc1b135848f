// "12 V to 3.3 V converter": which voltage a part is to make of which. Few descriptions name both, and one that has all
// the words may still be that of a step-up converter, which 12 V would destroy.

export interface Conversion {
  from: number;
  to: number;
  /** What is sought, without the voltages. */
  rest: string;
}

const VOLTS = "(\\d+(?:[.,]\\d+)?)\\s*V?";
const ASKED = new RegExp(`(?<![\\w.])${VOLTS}\\s*(?:to|->|→)\\s*(\\d+(?:[.,]\\d+)?)\\s*V(?!\\w)`, "i");
const CONVERTER = /convert|regulat|buck|boost|step|ldo|dc[-/ ]?dc/i;
/** "3-17V input", "4.5V–60Vin", "input range: 2.7V - 5.5V". */
const RANGE = `${VOLTS}\\s*(?:-|–|\\.{2,3}|to)\\s*${VOLTS}`;
const INPUT_RANGE = new RegExp(
  `${RANGE}\\s*(?:V?in\\b|input)|(?:Vin|input(?: voltage)?(?: range)?):?\\s+${RANGE}`,
  "i",
);
/** Its only input voltage, or the most that it takes: "24V input". */
const INPUT = /(\d+(?:\.\d+)?)\s*V?\s*(?:Vin\b|input)/i;
const MOST_INPUT = /Vin\s+(\d+(?:\.\d+)?)\s*V/i;
const UP = /step[- ]?up|boost/i;
const DOWN = /step[- ]?down|buck|up\/down|sepic|flyback/i;
const MAINS = /AC[-/]?DC|off-?line/i;
const FIXED = /^(?!.*adjust).*fixed/i;
const ISOLATED = /isolat/i;
/** "3.3V", "3V3" */
const VOLTAGE = /(?<![\d.])(\d+(?:\.\d+)?)\s*V(\d?)(?![a-z])/gi;

/** Null where no converter is sought: an amplifier's "2.7 V to 5.5 V" is its supply. */
export function conversionIn(query: string): Conversion | null {
  const [asked, from, to] = ASKED.exec(query) ?? [];
  const rest = query.replace(asked ?? "", " ").replace(/[,;:]+(?=\s|$)/g, " ");
  return asked !== undefined && CONVERTER.test(rest) ? { from: read(from!), to: read(to!), rest } : null;
}

/** Of a part that doesn't say that it makes the voltage. */
const UNSAID = 4;
/** Of one that says that it can't do it. */
const CANNOT = 10;

/** Whether a part says that it makes the voltage, or at least that it steps that way. */
export const fits = (text: string, conversion: Conversion): boolean => misfit(text, conversion) <= UNSAID;

/** How far a part is from it, by its description. */
export function misfit(text: string, { from, to, rest }: Conversion): number {
  const [range = "", ...ends] = INPUT_RANGE.exec(text) ?? [];
  const [least = 0, most = Number.POSITIVE_INFINITY] = ends.filter((end) => end !== undefined).map(read);
  const [input = "", only] = (range === "" && INPUT.exec(text)) || [];
  const limit = only ?? MOST_INPUT.exec(text)?.[1];
  const [wrong, right] = from > to ? [UP, DOWN] : [DOWN, UP];
  const saysHow = from === to || right.test(text);
  if (from < least || from > most || (limit !== undefined && from > read(limit))) return CANNOT;
  if (MAINS.test(text) || (!saysHow && wrong.test(text))) return CANNOT;
  const others = text.replace(range, " ").replace(input, " ");
  const makes = [...others.matchAll(VOLTAGE)].some(
    ([, volts, tenths]) => read(tenths ? `${volts}.${tenths}` : volts!) === to,
  );
  if (!makes && FIXED.test(text)) return CANNOT;
  const isUnasked = ISOLATED.test(text) && !ISOLATED.test(rest);
  const isOther = only !== undefined && read(only) !== from;
  return (makes ? 0 : UNSAID) + (isOther || isUnasked ? 2 : 0) + (saysHow ? 0 : 1);
}

const read = (volts: string): number => Number(volts.replace(",", "."));
