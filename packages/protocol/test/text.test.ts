import { wildcards } from "@gavrovesk/protocol/text";
import { expect, it } from "vitest";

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
