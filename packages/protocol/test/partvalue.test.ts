/*
 * Pins down when a part number is left behind by a change of value or footprint, and what is said
 * of it. Numbers that spell a value are decoded and compared with the old and the new one, while
 * opaque stock codes can only be judged by whether the value really changed. The later tests carry
 * this over to whole sets of fields, to numbers that came with a symbol, to texts beside a value
 * and to searching. Most are tables whose last column is the expected result.
 */
import {
  followingText,
  isOutgrown,
  otherPackage,
  outgrownNumbers,
  placeOfPart,
  symbolsNumbers,
} from "@gavrovesk/protocol/partvalue";
import { expect, it } from "vitest";

// Columns are the number, the old value, the new value and whether the number is now wrong. Values
// are compared by size, not spelling: 2K2 and 2.2 kΩ are equal, and 50R to 49.9R is too close to
// count. A number that spells the new value is right whatever stood there before: 1002 in
// ERJ-3EKF1002V is 100 with two zeros, 10k, so going from 1k to 10k corrects the value. A rating
// counts when it changes, as from 16V to 25V, but not when it is merely added.
it.each([
  ["MFR-25FBF52-2K2", "2K2", "10K", true],
  ["C17414", "2.2k 1%", "10k 1%", true],
  ["C21002", "2.2k", "10k", true],
  ["C25778", "330kR", "300kR", true],
  ["SN74LS125N", "74LS125", "74HC125", true],
  ["C309458", "CC0402KRX7R6BB104", "10uF", true],
  ["0402WGF1000TCE", "100R", "0R", true],
  ["RC0603FR-0710RL", "10R", "0R", true],
  ["C1608X7R1H103K", "10nF", "100nF", true],
  ["EEEFK1C471P", "470u 16V", "470u 25V", true],
  ["C14663", "100n/16V", "100n/50V", true],
  // The same, or corrected to what the number says.
  ["GRM188R71H104KA93D", "100n 16V", "100n 50V", false],
  ["EEEFK1C471P", "470u 25V", "470u 16V", false],
  ["EEEFK1C471P", "470u", "470u 16V", false],
  ["C17414", "2K2", "2.2 kΩ", false],
  ["C23185", "50R", "49.9R", false],
  ["RC0603FR-0710KL", "10", "10k", false],
  ["ERJ-3EKF1002V", "1k", "10k", false],
  ["GRM188R71H104KA93D", "10n", "100nF 50V", false],
  ["SRN6045-4R7Y", "47uH", "4.7u", false],
  ["C309458", "CC0402KRX7R6BB104", "0.1uF", false],
  ["C17477", "0805W8F0000T5E", "0R", false],
  ["RC0402JR-070RL", "10k", "0R", false],
  ["CRCW06030000Z0EA", "10k", "0", false],
  ["C25334", "RLP25FEER100", "0.1R", false],
  ["RC0603FR-071ML", "1M 1%", "1Meg 1%", false],
  // Makers seldom write these values into their numbers.
  ["C8598", "BZX84C5V1LT1G", "5.1V", false],
  ["C32346", "Q13FC1350000400", "32.768kHz", false],
  // Names say nothing of what is bought.
  ["1935161", "Pump 1", "Pump 2", false],
])("whether %s outlives a change from %s to %s", (number, was, now, outgrown) => {
  expect(isOutgrown(number, was, now)).toBe(outgrown);
});

// Here values may be whole names, so the reference is passed to tell what kind of part they
// describe. The third row keeps its 10K and is still outgrown, because the number names the
// package R1206 and the value now says R0805.
it.each([
  ["T350C225K035AT", "C4", "CTEB_2.2UF_35V_10%_254-500X840", "10uF", true],
  ["NRC12F1002TRF", "R15", "R1206_10K_1%_0.25W_100PPM", "R1206_22K_1%_0.25W_100PPM", true],
  ["R1206_10K_1%", "R15", "R1206_10K_1%", "R0805_10K_1%", true],
  // The same, or corrected to what the number says.
  ["R1206_10K_1%", "R15", "R1206_10K_1%", "10k", false],
  ["NRC12F1002TRF", "R15", "10k", "R1206_10K_1%", false],
  ["NRC12F1002TRF", "R15", "R1206_22K_1%", "R1206_10K_1%", false],
  ["R1206_22K_1%", "R15", "R1206_10K_1%", "R1206_22K_1%", false],
  // 5 mΩ is no 5 MΩ.
  ["C21002", "R15", "R2512_5m_1%", "5m", false],
])("whether %s of %s outlives a change from %s to %s", (number, ref, was, now, outgrown) => {
  expect(isOutgrown(number, was, now, ref)).toBe(outgrown);
});

it("knows a connector's voltage for the name that it is", () => {
  const [was, now] = ["24V BATTERY", "12V BATTERY"].map((value) => ({ value, fields: { MPN: "1715721" } }));
  const outgrown = (ref: string, footprint = "") => outgrownNumbers(was!, { ref, footprint, ...now! }).length;
  // The same change of text counts for K1 but not for J1, where the voltage only labels what is
  // plugged in.
  expect([outgrown("J1"), outgrown("K1")]).toEqual([0, 1]);
  // It took the place of a chip, whose reference it has.
  expect(outgrown("U5", "TerminalBlock_Phoenix:MKDS-1,5-2")).toBe(0);
});

it("takes a kept number for right where another kept one names the new value", () => {
  // Both sides get the same fields, so both numbers are kept and only the value differs.
  const kept = (old: string, now: string) => {
    const fields = { LCSC: "C17414", MPN: "RC0603FR-0710KL" };
    return outgrownNumbers({ value: old, fields }, { value: now, fields }).map(([name]) => name);
  };
  // Going to 10k, the MPN spells 10K and thereby vouches for the LCSC number, which says nothing
  // by itself. Going to 1k nothing vouches, and both are told, the MPN first although the fields
  // list it last.
  expect([kept("1k", "10k"), kept("10k", "1k")]).toEqual([[], ["MPN", "LCSC"]]);
});

it("tells also the number of a further part that was bought in the old one's place", () => {
  const further = { MPN_ALT: "B-1", "LCSC 2": "C7", "Part Number": "D-1", "Digikey Part Number 2": "E-1" };
  const fields = { MPN: "A-1", LCSC: "C1", Manufacturer: "A", "Manufacturer 2": "B", Note2: "1", ...further };
  // Only the main MPN and LCSC number are replaced. The makers and Note2 stay too, but they are no
  // part numbers and must not be told.
  const changed = { ...fields, MPN: "A-2", LCSC: "C2" };
  const kept = Object.entries(further);
  expect(outgrownNumbers({ value: "1k", fields }, { value: "33k", fields: changed })).toEqual(kept);
  const [was, now] = ["R:R_0402_1005Metric", "R:R_0603_1608Metric"] as const;
  // A new package outgrows the same numbers as a new value does, in the same order; no value is
  // given here.
  expect(otherPackage({ footprint: was, fields }, { footprint: now, fields: changed }).numbers).toEqual(kept);
});

// The name has to match up to a break in the number: SRN6045TA begins SRN6045TA-4R7M, but SRN6045
// does not count, since TA follows it directly.
it.each([
  ["L_Bourns-SRN6045TA", "L_Bourns_SRN6045TA", []],
  ["L_Bourns_SRN6045TA", "L_Bourns_SRN6045", ["MPN", "LCSC"]],
  ["L_0805_2012Metric", "L_Bourns_SRN6045TA", []],
])("takes a kept number from %s to %s for right where the new name begins it", (was, now, told) => {
  const fields = { MPN: "SRN6045TA-4R7M", LCSC: "C2041784" };
  expect(otherPackage({ footprint: was, fields }, { footprint: now, fields }).numbers.map(([name]) => name)).toEqual(
    told,
  );
});

// Columns are the part's reference, the symbol's value, the part's value and whether the number
// copied from the symbol is wrong. A bare 0.1 on a capacitor is read in microfarads and so equals
// 100nF. Where either side can't be read as a value, nothing is told.
it.each([
  ["C1", "CC0402KRX7R6BB104", "10uF", true],
  ["C1", "GRM21BZ71A226ME15L", "100n", true],
  ["R1", "RC0402FR-075K1L", "10k", true],
  ["R1", "0402WGF1002TCE", "4k7 1%", true],
  ["L1", "2.2uH", "10uH", true],
  ["R1", "R1206_10K_1%_0.25W_100PPM", "1k", true],
  ["C1", "CTEB_2.2UF_35V_10%_254-500X840", "CTEB_4.7UF_35V", true],
  // The same value.
  ["R1", "R1206_10K_1%_0.25W_100PPM", "10k", false],
  ["C1", "CC1206_100NF_50V_10%_X7R", "0.1uF", false],
  ["C1", "CC0402KRX7R6BB104", "0.1uF/25V", false],
  ["C1", "100nF", "0.1", false],
  ["R1", "ERJ2RKF2100X", "210", false],
  ["R1", "RL2512FK-070R01L", "10m / 1W", false],
  // Makers write these in ways of their own.
  ["C1", "16SEPC220MD", "220uF", false],
  ["C1", "FYD0H104ZF", "0.1F", false],
  ["L1", "XAL4030-332ME", "3.3uH", false],
  ["L1", "74437324022", "2.2uH", false],
  // Names.
  ["C1", "C", "10uF", false],
  ["C1", "CAP-0402-X7R-16V", "100n", false],
  ["C1", "0402CG220J500NT", "22pF_NM", false],
  ["J1", "2", "4", false],
])("whether the number that %s has from a symbol for %s is wrong for %s", (ref, symbol, value, wrong) => {
  const numbers: [string, string][] = [["LCSC", "C1525"]];
  const part = { ref, value, fields: { LCSC: "C1525" } };
  expect(symbolsNumbers(part, { value: symbol, numbers })).toEqual(wrong ? numbers : []);
  // A part with a number of its own is left alone, however far its value is from the symbol's.
  expect(symbolsNumbers({ ...part, fields: { LCSC: "C7" } }, { value: symbol, numbers })).toEqual([]);
});

// The result has three forms: a string is the new text, null means that the text is outdated but
// its successor can't be told, and undefined means to leave it. Only as much is taken over as the
// text said before: "10k" beside "10k 1%" becomes "22k", without the tolerance. Values must match
// whole, so 2.2uF is not found within 12.2UF.
it.each([
  ["10k", "10k", "22k", "22k"],
  ["10k", "10k 1%", "22k 1%", "22k"],
  ["100nF", "0.1u", "1u 16V", "1u"],
  ["10k", "R1206_10K_1%_0.25W_100PPM", "22k", "22k"],
  ["2.2uF", "CTEB_2.2UF_35V_10%_254-500X840", "4.7uF", "4.7uF"],
  ["LM358", "LM358", "TL072", "TL072"],
  // What it should say now can't be told.
  ["10k", "10k", "DNP", "DNP"],
  ["10k", "R1206_10K_1%", "R1206_22K_1%", null],
  ["10k NTC", "10k", "22k", null],
  // It says something else, or is still true.
  ["1%", "1", "2", undefined],
  ["±1%", "10k", "22k", undefined],
  ["100nF", "0.1u", "100n", undefined],
  ["10k", "10k", "R1206_10K_1%", undefined],
  ["10k", "R1206_10K_1%", "10k", undefined],
  ["2.2uF", "CTEB_12.2UF", "1uF", undefined],
  ["", "10k", "22k", undefined],
])("what %j beside the value %s says once that is %s", (text, was, now, says) => {
  // toBe keeps null and undefined apart, which a looser check for a missing result would not.
  expect(followingText(text, was, now, "R1")).toBe(says);
});

// The number is the index of the first text that matches, so 805 gives 2, the footprint. Words
// found only in different texts give 4, the length of the list, which ranks them after any single
// match, and -1 means no match. Sizes are converted, so 4700 nF finds 4.7uF, but the unit must
// fit: 4.7uH finds nothing.
it.each([
  ["4.7\u00b5F", 1],
  ["4u7", 1],
  ["4700 nF", 1],
  ["0805 4u7", 4],
  ["4.7uH", -1],
  ["4.7nF", -1],
  ["4", 1],
  ["805", 2],
])("looks for \u201c%s\u201d in what a capacitor of 4.7 uF is called", (query, place) => {
  expect(placeOfPart(query, ["C1", "4.7uF 16V", "Capacitor_SMD:C_0805_2012Metric", "Device:C"])).toBe(place);
});
