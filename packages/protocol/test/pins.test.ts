/*
 * Checks which pads a pin number stands for: bracketed lists and ascending ranges are expanded,
 * any other text stays one pad.
 */
import { expect, test } from "vitest";
import { pinNumbers } from "../src/kicad/pins.js";

test.each([
  ["7", ["7"]],
  ["A-1", ["A-1"]],
  ["[2,13]", ["2", "13"]],
  ["[1-4]", ["1", "2", "3", "4"]],
  ["[A9-A11, EP]", ["A9", "A10", "A11", "EP"]],
  ["[4-1]", ["[4-1]"]],
  ["[A1-B2]", ["[A1-B2]"]],
  ["[]", ["[]"]],
])("the pin %s stands for the pads %j", (number, pads) => expect(pinNumbers(number)).toEqual(pads));
