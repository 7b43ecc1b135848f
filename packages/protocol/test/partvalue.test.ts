import { isOutgrown, outgrownNumbers } from "@gavrovesk/protocol/partvalue";
import { expect, it } from "vitest";

it.each([
  ["MFR-25FBF52-2K2", "2K2", "10K", true],
  ["C17414", "2.2k 1%", "10k 1%", true],
  ["C21002", "2.2k", "10k", true],
  ["SN74LS125N", "74LS125", "74HC125", true],
  ["C309458", "CC0402KRX7R6BB104", "10uF", true],
  // The same, or corrected to what the number says.
  ["C17414", "2K2", "2.2 kΩ", false],
  ["C23185", "50R", "49.9R", false],
  ["RC0603FR-0710KL", "10", "10k", false],
  ["ERJ-3EKF1002V", "1k", "10k", false],
  ["GRM188R71H104KA93D", "10n", "100nF 50V", false],
  ["SRN6045-4R7Y", "47uH", "4.7u", false],
  ["C309458", "CC0402KRX7R6BB104", "0.1uF", false],
  ["C17477", "0805W8F0000T5E", "0R", false],
  ["C25334", "RLP25FEER100", "0.1R", false],
  // Makers seldom write these values into their numbers.
  ["C8598", "BZX84C5V1LT1G", "5.1V", false],
  ["C32346", "Q13FC1350000400", "32.768kHz", false],
  // Names say nothing of what is bought.
  ["1935161", "Pump 1", "Pump 2", false],
])("whether %s outlives a change from %s to %s", (number, was, now, outgrown) => {
  expect(isOutgrown(number, was, now)).toBe(outgrown);
});

it("takes a kept number for right where another kept one names the new value", () => {
  const kept = (old: string, now: string) => {
    const fields = { LCSC: "C17414", MPN: "RC0603FR-0710KL" };
    return outgrownNumbers({ value: old, fields }, { value: now, fields }).map(([name]) => name);
  };
  expect([kept("1k", "10k"), kept("10k", "1k")]).toEqual([[], ["MPN", "LCSC"]]);
});
