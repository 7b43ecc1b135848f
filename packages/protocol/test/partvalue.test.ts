import { isOutgrown, outgrownNumbers } from "@gavrovesk/protocol/partvalue";
import { expect, it } from "vitest";

it.each([
  ["MFR-25FBF52-2K2", "2K2", "10K", true],
  ["C17414", "2.2k 1%", "10k 1%", true],
  ["C21002", "2.2k", "10k", true],
  ["SN74LS125N", "74LS125", "74HC125", true],
  // The same, or corrected to what the number says.
  ["C17414", "2K2", "2.2 kΩ", false],
  ["C23185", "50R", "49.9R", false],
  ["RC0603FR-0710KL", "10", "10k", false],
  ["ERJ-3EKF1002V", "1k", "10k", false],
  ["GRM188R71H104KA93D", "10n", "100nF 50V", false],
  ["SRN6045-4R7Y", "47uH", "4.7u", false],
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
