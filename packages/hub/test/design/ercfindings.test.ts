/*
 * Compares two ERC runs and expects only real differences as fresh or gone. Each row gives the
 * findings before and after; compareErc also gets a key function and a callback that yields the
 * pin-to-net maps of both schematics. Those maps let it recognise a finding whose pins or net name
 * changed while the fault stayed the same.
 */
import { compareErc } from "@gavrovesk/hub/design/ercfindings";
import { findingKey } from "@gavrovesk/hub/design/pcbedit/findings";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { expect, it } from "vitest";

/**
 * The uuid is the pin's own name unless more overrides it, so findings on the same pins are
 * identical.
 */
const found = (type: string, pins: string[], more: Partial<Finding["items"][number]> = {}): Finding => ({
  ...{ source: "erc", severity: "error", type, description: type, excluded: false, file: "a.kicad_sch" },
  items: pins.map((pin) => {
    const [ref, number] = pin.split(".");
    return { description: `Symbol ${ref} Pin ${number} [Input, Line]`, uuid: pin, x: 0, y: 0, ...more };
  }),
});
const supply = (ref: string, net: string) => found("power_pin_not_driven", [`${ref}.1`], { supply: net });
const undriven = (pin: string) => found("pin_not_driven", [pin]);
const conflict = (...pins: string[]) => found("pin_to_pin", pins);
const wire = (uuid: string) => found("wire_dangling", ["W.1"], { uuid });
const nets = (of: Record<string, string>) =>
  new Map(Object.entries(of).flatMap(([net, pins]) => pins.split(" ").map((pin) => [pin, net] as const)));

// U1 comes to a net of U5 and U7.
const WERE = nets({ "Net-(U5-A)": "U5.2 U7.2", BUSY: "U5.4 U7.4", VCC: "U5.5" });
/**
 * The net of U5.2 and U7.2 has a new name here, so it can be recognised only by the pins both maps
 * share.
 */
const ARE = nets({ "Net-(U1-A)": "U1.2 U5.2 U7.2", BUSY: "U1.4 U5.4 U7.4", VCC: "U1.5 U5.5", IN: "U1.1" });

// Findings are matched one to one. In "a nearer pin" a single old conflict accounts for one of the
// two new ones on BUSY, and the second is fresh. In "a further pin" the unchanged pair is matched
// first, which leaves the pair with U1.
it.each<[string, Finding[], Finding[], fresh: Finding[], gone: Finding[]]>([
  ["another power symbol", [supply("#PWR0102", "VCC")], [supply("#PWR1", "VCC")], [], []],
  ["a part in place of the power symbol", [supply("#PWR1", "VCC")], [found("power_pin_not_driven", ["U1.5"])], [], []],
  [
    "another net",
    [supply("#PWR1", "VCC")],
    [supply("#PWR2", "GND")],
    [supply("#PWR2", "GND")],
    [supply("#PWR1", "VCC")],
  ],
  ["another first part, by which the net is called", [undriven("U5.2")], [undriven("U1.2")], [], []],
  ["a further net", [undriven("U5.2")], [undriven("U1.2"), undriven("U1.1")], [undriven("U1.1")], []],
  [
    "a nearer pin",
    [conflict("U5.4", "U7.4")],
    [conflict("U1.4", "U5.4"), conflict("U1.4", "U7.4")],
    [conflict("U1.4", "U7.4")],
    [],
  ],
  [
    "a further pin",
    [conflict("U5.4", "U7.4")],
    [conflict("U1.4", "U5.4"), conflict("U5.4", "U7.4")],
    [conflict("U1.4", "U5.4")],
    [],
  ],
  ["another lone wire", [wire("a")], [wire("b")], [], []],
])("finds new and gone what only one run has: %s", async (_, before, after, fresh, gone) => {
  expect(await compareErc(before, after, findingKey, async () => [WERE, ARE])).toEqual({ fresh, gone });
});
