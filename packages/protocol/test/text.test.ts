import { placeOfQuery, timeMark, toleranceText, wildcards, withTimes } from "@gavrovesk/protocol/text";
import { expect, it } from "vitest";

// The glob must cover the whole text, whatever the case, and a dot is only a dot. The last row
// would take a backtracking pattern ages.
it.each([
  ["*:SOT?23*", "Package:sot-23-5", true],
  ["*:SOT?23*", "SOT-23", false],
  ["a*b*b", "a-b", false],
  ["a*b*b", "a-bb", true],
  ["R.1", "R-1", false],
  [`${"*a".repeat(20)}*b`, "a".repeat(3000), false],
])("compares %s with a text, in no time", (glob, text, matches) => {
  expect(wildcards(glob).test(text)).toBe(matches);
});

// Every word must be found: 0805 is at place 2 and 100nf at place 1, which gives 3. As 0603 is
// nowhere, its query gives -1.
it.each([
  ["100N", 1],
  ["0805 100nf", 3],
  ["100nF 0603", -1],
  [" ", 0],
])("looks for “%s” in what a part is called", (query, place) => {
  expect(placeOfQuery(query, ["C1", "100nF", "Capacitor_SMD:C_0805_2012Metric"])).toBe(place);
});

it("has a page write the times in a sentence of the hub's", () => {
  const sentence = `R1 by you, ${timeMark(1000)}; R2 by you, ${timeMark(2000)}`;
  expect(withTimes(sentence, (at) => `${at} ms`)).toBe("R1 by you, 1000 ms; R2 by you, 2000 ms");
});

it("writes a tolerance as it was set", () => {
  expect([0.1, 0.075, 0.07, 0.125].map(toleranceText)).toEqual(["±10%", "±7.5%", "±7%", "±12.5%"]);
});
