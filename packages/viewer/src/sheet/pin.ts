// A symbol's pin with its name and number.
import { pinEnds } from "@gavrovesk/protocol/kicad/compare";
import { children } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, flag, numberOf, part, wordAt, wordOf } from "../forms.js";
import { circle, type Path, type Place, placeAt, placed, within } from "../geometry.js";
import { line, write } from "../layer.js";
import { COLORS, inkPen, type Site, sheetText, USUAL_WIDTH } from "./site.js";

/** The size of a pin's circle or wedge. */
const MARK = 0.635;
/** Between a pin's line and a text beside it. */
const TEXT_GAP = 0.254;

// From the pin's end at the body, x outwards and y up or to the left.
const CLOCK = [0, MARK, -2 * MARK, 0, 0, -MARK];
const LOW = [2 * MARK, 0, 2 * MARK, 2 * MARK, 0, 0];
const BUBBLE = circle(MARK, 0, MARK);
const MARKS = new Map<string, Path[]>([
  ["inverted", [BUBBLE]],
  ["clock", [CLOCK]],
  ["inverted_clock", [BUBBLE, CLOCK]],
  ["input_low", [LOW]],
  ["clock_low", [CLOCK, LOW]],
  ["edge_clock_high", [CLOCK, LOW]],
  ["output_low", [[0, 2 * MARK, 2 * MARK, 0]]],
  ["non_logic", [1, -1].map((side) => [-MARK, -side * MARK, MARK, side * MARK])],
]);

/**
 * @param library the library symbol, which says how all its pins are lettered
 * @param symbol the placed symbol, which may choose another of the pin's functions
 */
export function paintPin(site: Site, pin: Form, library: Form, symbol: Form, at: Place): void {
  if (flag(pin, "hide")) return;
  const number = wordOf(pin, "number");
  const chosen = wordOf(
    children(symbol, "pin").find((used) => wordAt(used, 0) === number),
    "alternate",
  );
  const alternate = children(pin, "alternate").find((other) => wordAt(other, 0) === chosen);
  const style = alternate ? wordAt(alternate, 2) : wordAt(pin, 1);
  const length = numberOf(pin, "length");

  const [x, y] = placed(at, ...pinEnds(pin)[1]);
  const inwards = within(at, placeAt(0, 0, -Number(wordAt(part(pin, "at"), 2))));
  const [dx, dy] = [-Math.round(inwards[0]), -Math.round(inwards[1])];
  const vertical = dy !== 0;
  const frame: Place = vertical ? [0, dy, -1, 0, x, y] : [dx, 0, 0, -1, x, y];
  const pen = inkPen(site, COLORS.body, frame);
  line(pen, [style.startsWith("inverted") ? 2 * MARK : 0, 0, length, 0], USUAL_WIDTH);
  for (const mark of MARKS.get(style) ?? []) line(pen, mark, USUAL_WIDTH);
  if (wordAt(pin, 0) === "no_connect")
    for (const side of [0.381, -0.381]) line(pen, [length - 0.381, -side, length + 0.381, side], USUAL_WIDTH);

  const put = (list: string, written: string, x: number, y: number, alignX: number, alignY: number) => {
    const text = sheetText(site, part(pin, list) ?? pin, written);
    const color = list === "name" ? COLORS.pinName : COLORS.pinNumber;
    write(inkPen(site, color, frame), { ...text, x, y, angle: vertical ? 90 : 0, alignX, alignY });
  };
  const names = part(library, "pin_names");
  const name = alternate ? chosen : wordOf(pin, "name");
  const named = name !== "" && name !== "~" && !flag(names, "hide");
  const inside = numberOf(names, "offset", 0.508);
  if (named && inside > 0) put("name", name, -inside, 0, (vertical ? dy < 0 : dx > 0) ? 1 : 0, 0.5);
  else if (named) put("name", name, length / 2, TEXT_GAP, 0.5, 1);
  if (flag(part(library, "pin_numbers"), "hide") || number === "~") return;
  if (named && inside <= 0) put("number", number, length / 2, -TEXT_GAP, 0.5, 0);
  else put("number", number, length / 2, TEXT_GAP, 0.5, 1);
}
