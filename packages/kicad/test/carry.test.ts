/*
 * Checks how a part swap is judged by comparing the nets before and after it. Each row gives the
 * pins that should carry over, both netlists as maps from pin to net, and the exact complaints
 * expected; an empty list means that the swap kept its connections. Pins that share a net are
 * judged by their mates, and a pin alone on its net by the net's name.
 */
import type { EditExpectation } from "@gavrovesk/kicad/ops";
import { checkCarry } from "@gavrovesk/kicad/swap";
import { expect, test } from "vitest";

/** Nets written "NET: PIN PIN". */
const nets = (...lines: string[]) =>
  new Map(
    lines.flatMap((line) => {
      const [net = "", pins = ""] = line.split(": ");
      // The map runs from pin to net, so a pin listed twice would keep only its last net.
      return pins.split(" ").map((pin) => [pin, net] as const);
    }),
  );

/** U1 or another part carries its pins, written "3→5". */
const swapped = (ref: string, ...carry: string[]): EditExpectation => ({
  kind: "carry",
  ref,
  carry: carry.map((pair) => ({ from: pair.split("→")[0]!, to: pair.split("→")[1]! })),
  stacks: [],
});

/** As KiCad 10's crystals: 2 and 4, the ground pins, are one point. */
const crystal = (...carry: string[]) => ({ ...swapped("X1", ...carry), stacks: [["2", "4"]] }) as EditExpectation;

// In the second row U1.3 with R1.1 should become U1.5 with R1.1; the extra U1.6 upsets the group,
// so each of the three pins is reported. For lone pins GND to VCC is a fault, but Net-(U1-A) to
// Net-(U1-B) is not. Stacked pins come along by themselves: moving 3 to 2 on the crystal also puts
// 4 on GND. In the last row the reference "U.5" has a dot of its own, so only the last dot splits
// off the pin.
test.each<[string, EditExpectation[], Map<string, string>, Map<string, string>, string[]]>([
  ["a moved pin keeps its mates", [swapped("U1", "3→5")], nets("/A: U1.3 R1.1 C2.2"), nets("/A: C2.2 R1.1 U1.5"), []],
  [
    "a new pin on a foreign wire",
    [swapped("U1", "3→5")],
    nets("/A: U1.3 R1.1"),
    nets("/A: R1.1 U1.5 U1.6"),
    [
      "R1.1 is joined with U1.5 U1.6, not U1.5",
      "U1.5 is joined with R1.1 U1.6, not R1.1",
      "U1.6 is joined with R1.1 U1.5, not nothing",
    ],
  ],
  [
    "one old pin on two new ones",
    [swapped("U1", "3→5", "3→6")],
    nets("GND: U1.3"),
    nets("GND: U1.5", "unconnected-(U1-X-Pad6): U1.6"),
    [
      "U1.5 is joined with nothing, not U1.6",
      "U1.6 is joined with nothing, not U1.5",
      "U1.6 lost its connection to GND",
    ],
  ],
  [
    "new pins on one point, open",
    [crystal("1→1", "2→3")],
    nets("/A: X1.1 U1.1", "/B: X1.2 U1.2"),
    nets("/A: X1.1 U1.1", "/B: X1.3 U1.2", "Net-(X1-G-Pad2): X1.2 X1.4"),
    [],
  ],
  [
    "new pins on one point, one of them for an old pin",
    [crystal("1→1", "3→2")],
    nets("/A: X1.1 U1.1", "GND: X1.3 U1.3"),
    nets("/A: X1.1 U1.1", "GND: X1.2 X1.4 U1.3"),
    [],
  ],
  ["a dropped pin", [swapped("U1", "1→1")], nets("/A: U1.1 U1.2 R1.1"), nets("/A: U1.1 R1.1"), []],
  [
    "pins alone on their nets",
    [swapped("U1", "1→1", "2→2", "3→3")],
    nets("GND: U1.1", "+5V: U1.2", "Net-(U1-A): U1.3"),
    nets("VCC: U1.1", "Net-(U1-B): U1.3"),
    ["U1.1 is on VCC, not GND", "U1.2 lost its connection to +5V"],
  ],
  [
    "both uses of a sheet",
    [swapped("U1", "1→2"), swapped("U.5", "1→2")],
    nets("/a/N: U1.1 R1.1", "/b/N: U.5.1 R2.1"),
    nets("/a/N: U1.2 R1.1", "/b/N: R2.1", "/b/M: U.5.1"),
    ["R2.1 is joined with nothing, not U.5.2", "U.5.2 is joined with nothing, not R2.1"],
  ],
])("%s", (_, expectations, before, after, failures) => {
  // The order of the complaints is compared too.
  expect(checkCarry(expectations, before, after)).toEqual(failures);
});
