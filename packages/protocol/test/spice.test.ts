/*
 * Checks how component values are read as SPICE and KiCad write them, and written for people and
 * for the simulator.
 */
import { formatSi, formatSpice, inUnit, isSpiceValue, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { expect, it } from "vitest";

it("reads numbers as SPICE and KiCad write them", () => {
  // A suffix can stand in for the decimal point, so 4k7 is 4700. M is milli and only MEG is mega:
  // 1M5 is 0.0015.
  const read = {
    "4k7": 4700,
    "-2R2": -2.2,
    "4u7": 4.7e-6,
    "4meg7": 4.7e6,
    "1M5": 1.5e-3,
    "1MEG": 1e6,
    "1mil": 2.54e-5,
  };
  const more = {
    "12V": 12,
    "100nF": 1e-7,
    "1e3k": 1e6,
    " .5μ ": 5e-7,
    "10 k": 10,
    "1,5": null,
    abc: null,
    "": null,
    "1e999": null,
  };
  for (const [text, value] of Object.entries({ ...read, ...more })) expect(parseSpiceNumber(text), text).toBe(value);
  expect(["10k", "100nF", "1.5e-3", "2R2", "4.7kΩ", "1.5k7"].every(isSpiceValue)).toBe(true);
  expect(["10k 1%", "3V3", "10k%", ""].some(isSpiceValue)).toBe(false);
});

// People get four digits and a prefix chosen after rounding, so 999.96 becomes 1 kV. The simulator
// gets six digits.
it.each([
  [-4700, "-4.7 kV", "-4.7k"],
  [1.5e-6, "1.5 µV", "1.5u"],
  [999.96, "1 kV", "999.96"],
  [1.2345678e8, "123.5 MV", "123.457Meg"],
  [5e16, "50000 TV", "50000T"],
  [1.5e-16, "1.500e-16 V", "1.5e-16"],
  [0, "0 V", "0"],
])("writes %d for people and for the simulator", (value, people, spice) => {
  expect([formatSi(value, "V"), formatSpice(value)]).toEqual([people, spice]);
});

// Digits aren't rounded here, and an expression in braces stays as typed.
it("tells a typed number with its unit and all its digits", () => {
  expect([inUnit("85u", "s"), inUnit("2.4835G", "Hz"), inUnit("{stop}", "s")]).toEqual([
    "85 µs",
    "2.4835 GHz",
    "{stop} s",
  ]);
});
