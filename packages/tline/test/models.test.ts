// The closed forms against worked figures, and the field solver against exact results.

import { cpwg, diffCpwg } from "@gavrovesk/tline/coplanar";
import { coupledMicrostrip, coupledStripline } from "@gavrovesk/tline/coupled";
import { kRatio } from "@gavrovesk/tline/elliptic";
import { jlcMask } from "@gavrovesk/tline/fab/jlcpcb";
import { grade } from "@gavrovesk/tline/fd/grid";
import { ETA0, type LineSection } from "@gavrovesk/tline/line";
import { microstrip, microstripWidthWheeler } from "@gavrovesk/tline/microstrip";
import { CACHE_SIZE, closedForm, fieldSolve } from "@gavrovesk/tline/models";
import { stripline, striplineCohn, striplineWidthPozar } from "@gavrovesk/tline/stripline";
import { describe, expect, it } from "vitest";

/**
 * Checks the closed-form impedance formulas against worked figures and range warnings, then the
 * field solver against exact thin striplines, its own known figures, and the rules of its grid and
 * cache. Solver and warning cases start from OUTER or INNER, whose plies this builder makes, and
 * override some fields. Lengths are in millimetres, which the cache test needs when it speaks of
 * whole nanometres.
 */
const ply = (thickness: number, er = 4.3) => [{ thickness, er }];
const OUTER: LineSection = {
  structure: "microstrip",
  w: 0.3,
  s: null,
  g: null,
  t: 0.035,
  below: ply(0.2),
  above: null,
  fill: 4.3,
  mask: null,
};
const INNER: LineSection = { ...OUTER, structure: "stripline", above: ply(0.2) };
/**
 * closeTo passes a difference under half a unit of the last digit: 0.005 at two digits, 0.00005 at
 * four.
 */
const near = (value: number, digits = 2) => expect.closeTo(value, digits);
/**
 * A null impedance divides as 0, so its error comes out as 1 and fails the limits below instead of
 * slipping through.
 */
const off = (value: number | null, exact: number) => Math.abs(value! / exact - 1);

describe("closed forms", () => {
  // The formulas run while the table is built, so one that throws breaks the collecting of the
  // tests, not just its own row. toMatchObject ignores result keys that a row doesn't list.
  it.each([
    ["a thin strip in air", microstrip(1, 1, 0, 1), { z0: near(126.42), eeff: 1 }],
    ["microstrip", microstrip(0.3, 0.2, 0.035, 4.3), { z0: near(55.08), eeff: near(3.0664, 4), ur: near(1.6517, 4) }],
    ["stripline", stripline(0.15, 0.2, 0.2, 0.0175, 4), { z0: near(53.67), eeff: near(4, 9) }],
    ["a thin pair", coupledMicrostrip(0.2, 0.2, 0.2, 0, 4.3), { zOdd: near(61.14), zEven: near(81.74) }],
    [
      "a thick pair",
      coupledMicrostrip(0.2, 0.2, 0.2, 0.035, 4.3),
      { zOdd: near(54.98), zEven: near(75.21), eeffOdd: near(2.87, 3), eeffEven: near(3.353, 3) },
    ],
    ["a stripline pair", coupledStripline(0.15, 0.2, 0.435, 0.035, 4), { zOdd: near(43.04), zEven: near(54.6) }],
    ["cpwg", cpwg(0.3, 0.15, 0.2, 0.035, 4.3), { z0: near(50.14), eeff: near(2.793, 3) }],
    ["cpwg with far ground", cpwg(0.3, 1, 0.2, 0.035, 4.3), { z0: near(55.08), uncapped: near(61.18) }],
    [
      "a coplanar pair",
      diffCpwg(0.2, 0.2, 0.15, 0.2, 0.035, 4.3),
      { zOdd: near(54.29), zEven: near(73.77), eeffOdd: near(2.561, 3) },
    ],
    ["Cohn's stripline", [striplineCohn(1, 1, 1)], [near(65.4)]],
    ["Wheeler's widths", [50, 30].map((z) => microstripWidthWheeler(z, 4.3)), [near(1.9447, 4), near(4.1428, 4)]],
    ["Pozar's widths", [50, 100].map((z) => striplineWidthPozar(z, 4)), [near(0.50148, 5), near(0.09517, 5)]],
  ])("give the worked figures: %s", (_, found, expected) => expect(found).toMatchObject(expected));

  // The first two rows sit on either side of a limit: w 0.002 over the 0.2 ply gives 0.01 and
  // passes, 0.001 gives 0.005 and is flagged. Likewise 0.4008 over 0.2 is 2.004, just past 2.
  it.each<[Partial<LineSection>, string[]]>([
    [{ w: 0.002 }, []],
    [{ w: 0.001 }, ["W/h 0.005 outside Hammerstad–Jensen’s 0.01–100"]],
    [{ mask: { onCopper: 0.002, onLaminate: 0.008, er: 3.8 } }, ["mask thickness (µm) 5 outside the mask fit’s 10–40"]],
    [
      { ...INNER, above: ply(0.4008), g: 0.2 },
      [
        "Off-center ratio 2.004 above 2: capacitance averaging reads high (about +5 % at 4)",
        "Coplanar ground not modeled",
      ],
    ],
    [{ ...INNER, w: 5 }, ["W/b 11.5: Wheeler’s formula is rated for C = 8(b − t)/(πW) above 0.25"]],
    [
      { structure: "diff-cpwg", w: 0.2, s: 0.2, g: 2, mask: jlcMask() },
      [
        "Experimental (Vesk’s own derivation)",
        "G/h 10.00 above 1: reads high (fringing to the lower ground left out)",
        "Capped at the same pair as edge-coupled microstrip (Zdiff 110.0 Ω, Zcm 37.6 Ω)",
        "Solder mask not modeled",
      ],
    ],
  ])("say where they are out of their range: %j", (line, texts) => {
    expect(closedForm({ ...OUTER, ...line }).flags.map(({ text }) => text)).toEqual(texts);
  });
});

describe("the field solver", () => {
  it.each([
    [0.15, 0.2, 0.4],
    [0.1, 0.05, 1],
    [1, 0.3, 0.5],
  ])("is within 0.5 percent of the exact thin striplines: w %d, gap %d, b %d", (w, gap, b) => {
    // The exact solutions hold for a strip of no thickness midway between the planes, hence t 0
    // and half of b on either side.
    const line = { ...INNER, w, t: 0, below: ply(b / 2), above: ply(b / 2) };
    const exact = (k: number) => ETA0 / (4 * Math.sqrt(4.3)) / kRatio(k);
    // With w 0.15, gap 0.2 and b 0.4, tanh(w) is 0.529 and tanh(w + gap) 0.880, so k is 0.466 for
    // the even mode and 0.602 for the odd. The smaller k gives the higher impedance.
    const tanh = (width: number) => Math.tanh((Math.PI * width) / (2 * b));
    const pair = fieldSolve({ ...line, structure: "diff-stripline", s: gap });
    const errors = [
      off(fieldSolve(line).z0, exact(tanh(w))),
      off(pair.zeven, exact(tanh(w) * tanh(w + gap))),
      off(pair.zodd, exact(tanh(w) / tanh(w + gap))),
      off(fieldSolve({ ...line, g: gap }).z0, exact(tanh(w) / tanh(w + 2 * gap))),
    ];
    expect(Math.max(...errors)).toBeLessThan(0.005);
    expect(pair.eeff).toBeCloseTo(4.3, 6);
  });

  it("gives the known figures of its grid, bare and under mask", () => {
    expect([fieldSolve(OUTER).z0, fieldSolve({ ...OUTER, mask: jlcMask() }).z0]).toEqual([near(55.03), near(52.84)]);
  });

  it("finds the same on the whole section as on half of it, and little else on a finer grid", () => {
    const pair: LineSection = { ...OUTER, structure: "diff-cpwg", s: 0.2, g: 0.15, mask: jlcMask() };
    const [half, full] = [fieldSolve(pair), fieldSolve(pair, { full: true })];
    expect(Math.max(off(full.zodd, half.zodd!), off(full.zeven, half.zeven!))).toBeLessThan(0.0005);
    expect(off(fieldSolve(OUTER, { split: 2 }).z0, fieldSolve(OUTER).z0!)).toBeLessThan(0.002);
  });

  it("grades through every key, and takes keys that all but coincide as one", () => {
    // If both keys of a close pair were kept, a cell 5e-8 wide would lie between them. What stays
    // must be 0.5 itself and the end 1, not their neighbours.
    const lines = grade(0, 1, [0.5, 0.5 + 5e-8, 1 - 5e-8], [{ at: 0.5, size: 0.01 }], 1.1);
    expect([lines[0], lines.at(-1), lines.includes(0.5)]).toEqual([0, 1, true]);
    expect(Math.min(...lines.slice(1).map((x, i) => x - lines[i]!))).toBeGreaterThan(0.009);
  });

  it("refuses copper too thin for any grid", () => {
    expect(() => fieldSolve({ ...OUTER, t: 1e-18 })).toThrow("differ too much in size");
  });

  it("keeps the solutions that were used last, by whole nanometres", () => {
    const solve = (w: number) => fieldSolve({ ...INNER, w }, { cell: 0.05 });
    const [kept, dropped] = [solve(0.3000001), solve(0.4)];
    // The loop adds CACHE_SIZE - 1 widths to the two above, one more than the cache holds. Reading
    // 0.3 in each round keeps it recent, so 0.4 has to go although 0.3 was solved first. 0.3000001
    // and 0.3000004 both round to 300000 nm and share an entry.
    for (let i = 1; i < CACHE_SIZE; i++) {
      expect(solve(0.3000004)).toBe(kept);
      solve(1 + i / 100);
    }
    expect(solve(0.4)).not.toBe(dropped);
  });
});
