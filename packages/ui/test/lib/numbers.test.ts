/*
 * Checks how numbers are written for people and read back from what they type. Output uses a real
 * minus sign and SI prefixes; input may have a decimal comma, and text that could mean two numbers
 * gives null or a hint.
 */
import { expect, test } from "vitest";
import { formatFixed, formatNumber, formatQuantity, parseNumber, unclearText } from "../../src/lib/numbers.js";

// Digits before the point are never cut: 123.4 to 2 digits stays 123. In binary −1.005 lies
// slightly nearer zero, so plain toPrecision would give −1.00 where −1.01 is expected.
test.each([
  [123.456, 4, "123.5"],
  [-0.5, 4, "−0.5"],
  [100, 4, "100"],
  [123.4, 2, "123"],
  [999.96, 4, "1000"],
  [85.05, 3, "85.1"],
  [-1.005, 3, "−1.01"],
  [-1e-13, 4, "0"],
  [-0, 4, "0"],
  [Number.NaN, 4, "—"],
])("%d to %d digits reads %s", (value, digits, text) => expect(formatNumber(value, digits)).toBe(text));

test.each([
  [4700, "Ω", "4.7 kΩ"],
  [-0.002, "V", "−2 mV"],
  [1e-6, "s", "1 µs"],
  [1.0005e-9, "F", "1.001 nF"],
  [3e-17, "F", "0.03 fF"],
  [1e-19, "F", "0 F"],
  [5e15, "Hz", "5000 THz"],
  [999_960, "Hz", "1000 kHz"],
  [Number.NEGATIVE_INFINITY, "Ω", "−∞ Ω"],
  [-12.3, "dB", "−12.3 dB"],
  [1200, null, "1200"],
])("%d in %s reads %s", (value, unit, text) => expect(formatQuantity(value, unit)).toBe(text));

test("a number that rounds to zero has no sign", () => expect(formatFixed(-0.04, 1)).toBe("0.0"));

// "1,000" may be 1 or 1000 and is rejected, while "0,125" can only be a decimal, as no thousands
// group follows a lone 0.
test.each([
  [" 0,125 ", 0.125],
  ["12,5", 12.5],
  ["-.5e3", -500],
  ["1,000", null],
  ["1,000.5", null],
  ["3.3V", null],
])("%j typed is %d", (text, number) => expect(parseNumber(text)).toBe(number));

test("a comma that may part the thousands is unclear, as is a point in a whole number", () => {
  const texts = [unclearText("1,500"), unclearText("0,125"), unclearText("1.000")];
  expect(texts).toEqual(["unclear: write 1.5 or 1500", null, null]);
  const whole = ["1.000", "1.125"].map((text) => unclearText(text, true));
  expect(whole).toEqual(["unclear: write 1 or 1000", "unclear: write 1125"]);
});
