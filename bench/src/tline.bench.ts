// One field solve under the fab's mask: what a person waits for in the calculator, and a
// board's check for each section.
import { calc } from "@gavrovesk/tline/calc";
import { type Row, time } from "./bench.js";

export function rows(): Row[] {
  const line = { stackup: { template: "JLC04161H-7628" }, layer: 1 };
  // Each run has a width of its own, or the cache would answer.
  let w = 0.3;
  const single = () => calc({ ...line, structure: "microstrip", w: (w += 0.001) });
  const pair = () => calc({ ...line, structure: "diff-cpwg", w: (w += 0.001), s: 0.2, g: 0.15 });
  return [
    { what: "solve a line's field", on: "a microstrip", ours: time(single), under: 1000 },
    { what: "solve a line's field", on: "a coplanar pair", ours: time(pair), under: 1500 },
  ];
}
