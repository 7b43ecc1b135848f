/*
 * Runs calc from an input to its model, values, flags and errors, and then the width search by
 * itself on made-up impedances. Most cases start from one microstrip, TRACK, and override a few of
 * its fields. Those that go through quick ask for the closed form, while ownFlags and the target
 * cases leave the method to calc. The stackup cases come first and read the templates directly,
 * without a line.
 */
import type { ImpedanceInput } from "@gavrovesk/protocol/impedance";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { calc } from "@gavrovesk/tline/calc";
import { jlcStackup, jlcTemplate, jlcTemplates } from "@gavrovesk/tline/fab/jlcpcb";
import type { LineSection } from "@gavrovesk/tline/line";
import { synthesise } from "@gavrovesk/tline/synthesis";
import { describe, expect, it } from "vitest";

/**
 * The leading space and the lower case are deliberate: the expected models name JLC04161H-7628, so
 * the lookup has to see past both.
 */
const TRACK: ImpedanceInput = { structure: "microstrip", stackup: { template: " jlc04161h-7628" }, layer: 1, w: 0.35 };
/**
 * The case's own fields come last, so it can replace the method too, or take the width away with
 * w: undefined.
 */
const quick = (input: object) => calc({ ...TRACK, method: "closed-form", ...input });
const ownFlags = (input: object) => calc({ ...TRACK, ...input }).flags.map(({ text }) => text);
const copper: CalcLayer = { kind: "copper", thickness: 0.035 };

describe("the stackup data", () => {
  it("holds 41 templates whose plies are symmetric and add up to their totals", () => {
    expect(new Set(jlcTemplates().map(({ name }) => name)).size).toBe(41);
    for (const template of jlcTemplates().filter(({ plies }) => plies)) {
      const { layers } = jlcStackup(template);
      const sum = layers.reduce((total, { thickness }) => total + thickness, 0);
      // A template without a stated total is compared with its own sum, which passes whatever the
      // plies are.
      expect(sum).toBeCloseTo(template.total ?? sum, 9);
      expect(template.plies).toEqual(template.plies!.toReversed());
      expect(layers.filter(({ kind }) => kind === "copper")).toHaveLength(template.layers);
    }
  });

  it.each([
    ["JLC04161H-7628", 4.38, []],
    ["JLC0220", 4.53, []],
    ["JLC0212", 4.5, [/^The fab’s core thickness for this board is not in the snapshot/]],
    [
      "JLC06161H-7628",
      4.6,
      [/^Core 0.4 mm: no calculator Dk in the snapshot; the published 4.6 is used$/, /^The middle ply/],
    ],
  ])("gives %s the calculator's permittivity, or says why not", (name, er, notes) => {
    const found = jlcStackup(jlcTemplate(name)!, "calculator");
    expect(found.layers.find((layer) => layer.name === "core")).toMatchObject({ er });
    // The mapped list fixes the number and order of the notes, so an empty one demands that there
    // are none.
    expect(found.notes).toEqual(notes.map((note) => expect.stringMatching(note)));
  });
});

describe("the calculator", () => {
  const prepreg = { thickness: 0.2104, er: 4.4, name: "7628" };
  const core = { thickness: 1.065, er: 4.6, name: "core" };

  // Objects may hold more than is listed here, but arrays must match in length. The bottom track
  // refers to L2, so its dielectric runs through the prepreg, the voided L3 and the core.
  it.each([
    [{}, { stackup: "JLC04161H-7628 (published Dk)", refs: ["L2"], below: [prepreg], fill: null, mask: { er: 3.8 } }],
    [
      { structure: "stripline", layer: "In1.Cu" },
      { refs: ["L1", "L3"], above: [prepreg], below: [core], fill: 4.4, t: 0.0152, mask: null },
    ],
    [
      { layer: "b.cu", refs: ["L2"], mask: "none" },
      { layer: "L4", below: [prepreg, { er: 4.4, name: "L3 voided" }, core], mask: null },
    ],
    [
      { er: 3.5 },
      { stackup: "JLC04161H-7628, εr 3.5 throughout", below: [{ er: 3.5 }], notes: ["εr 3.5 for every dielectric"] },
    ],
  ])("cuts the line out of the stackup: %j", (input, model) => expect(quick(input).model).toMatchObject(model));

  // Each sentence need only occur somewhere in the message. Where an input has two faults, the
  // case also fixes which is reported: layer 2 without a width is refused for the layer.
  it.each([
    [{ structure: "coax" }, "Unknown structure coax. Structures: microstrip, cpwg, stripline, diff-microstrip,"],
    [{ stackup: { template: "X" } }, "Unknown JLCPCB template X. Templates: JLC04161H-7628, JLC04161H-3313,"],
    [{ stackup: { template: "JLC06161H-7628D" } }, "holds its total thickness only (1.5804 mm). Give the stackup’s"],
    [{ stackup: { layers: [copper, copper] } }, "No dielectric between the line and its reference."],
    [{ layer: "In3.Cu" }, "No copper layer In3.Cu: the stackup has L1–L4 (F.Cu, In1.Cu–In2.Cu, B.Cu)."],
    [{ layer: 2, w: undefined }, "microstrip is for an outer layer; L2 is an inner layer"],
    [{ refs: [1] }, "An outer-layer line has one reference plane, on the board side of L1."],
    [{ structure: "stripline", layer: 2, refs: [3, 4] }, "needs a reference plane on each side of L2"],
    [{ structure: "diff-cpwg", s: 0.2 }, "diff-cpwg needs the gap to coplanar ground (g)."],
    [{ s: 0.2, g: 0.2 }, "microstrip is a single line; s is for pairs."],
    [{ solve: { for: "g", target: 50 } }, "microstrip has no coplanar ground; use cpwg."],
    [{ solve: { for: "w", target: 50, max: 0.05 } }, "The search range must be positive, min below max."],
    [{ structure: "cpwg", w: 0.0005, g: 0.2 }, "The model gives no impedance for these dimensions."],
  ])("refuses %j", (input, sentence) => expect(() => quick(input)).toThrow(sentence));

  // The whole list of flags must match, so an extra one fails as well. A width exactly at the
  // minimum of 0.09 mm raises none. The f·h of 2.10 is 10 GHz times the 0.2104 mm prepreg.
  it.each([
    [{ w: 0.09 }, []],
    [{ w: 0.0899 }, ["W 0.0899 mm is under JLCPCB’s minimum track width, 0.09 mm on multilayer boards"]],
    [{ f: 10 }, ["f·h 2.10 GHz·mm: dispersion negligible, values are quasi-static"]],
    [
      { stackup: { layers: [copper, { kind: "dielectric", thickness: 1, er: 4.5, erAssumed: 4.5 }, copper] } },
      ["εr assumed 4.5: dielectric 1"],
    ],
    [
      { solve: { for: "w", target: 120 } },
      [
        expect.stringMatching(
          /^Unreachable: the narrowest track searched \(0.09 mm, JLCPCB’s minimum\) gives \d+\.\d\d Ω$/,
        ),
      ],
    ],
    [
      { structure: "diff-microstrip", solve: { for: "s", target: 120 } },
      [expect.stringMatching(/^Unreachable: Zdiff stays below 99\.\d\d Ω \(twice one/)],
    ],
  ])("flags %j", (input, texts) => expect(ownFlags(input)).toEqual(texts));

  it("takes the fab's mask and rules", () => {
    // TRACK is 0.35 mm wide, so a least track of 0.4 mm must raise the flag, and a mask of no
    // thickness must leave none in the model.
    const least = { track: 0.4, space: 0.4 };
    const fab = {
      call: "the fab",
      mask: { onCopper: 0, onLaminate: 0, er: 3 },
      rules: { twoLayer: least, multilayer: least },
    };
    expect(quick({ fab })).toMatchObject({
      model: { mask: null },
      flags: [{ text: expect.stringContaining("under the fab’s minimum") }],
    });
  });

  it.each<Partial<ImpedanceInput>>([
    { w: undefined, solve: { for: "w", target: 50 } },
    { structure: "diff-microstrip", w: 0.2, solve: { for: "s", target: 100 } },
    { structure: "cpwg", w: 0.3, solve: { for: "g", target: 50 } },
    { structure: "diff-stripline", layer: 2, w: undefined, s: 0.2, solve: { for: "w", target: 90 } },
  ])("meets a target in a few solves: %j", (input) => {
    const { z0, zdiff, synthesis, model } = calc({ ...TRACK, ...input });
    // The limit is synthesise's default tolerance of 0.01 Ω. The evaluations counted below are
    // distinct trial values, and eight is half of its default budget.
    expect(Math.abs((z0 ?? zdiff!) - input.solve!.target)).toBeLessThanOrEqual(0.01);
    expect(synthesis).toMatchObject({ reachable: true, value: model[input.solve!.for] });
    expect(synthesis!.evaluations).toBeLessThan(8);
  });

  it("lets a pair's permittivities rise with frequency, and keeps the odd mode first", () => {
    const { eeff, eeffEven, delay, dispersion } = quick({ structure: "diff-microstrip", s: 0.2, f: 20 });
    const rising = [eeff, dispersion!.eeff, eeffEven!, dispersion!.eeffEven!, 4.4];
    // The Set drops equal values, so the sorted list would come out shorter if two were the same:
    // the rise has to be strict. Each mode grows with frequency, yet the dispersed odd one stays
    // below the static even one, and all stay below the laminate's 4.4.
    expect(rising).toEqual([...new Set(rising)].sort((a, b) => a - b));
    // Light takes 3.33564 ps per mm in vacuum. The delay follows the static odd-mode εeff although
    // a frequency is given.
    expect(delay).toBeCloseTo(3.33564 * Math.sqrt(eeff), 4);
  });

  it("ends where the closed form has no value", () => {
    // The closed form has no value at this least width, as the refusals above show. The default
    // method does reach it and reports the limit, while the closed form must fall back on a finite
    // trial.
    const input = { structure: "cpwg", w: undefined, g: 0.2, solve: { for: "w", target: 200, min: 0.0005 } } as const;
    expect(ownFlags(input)[0]).toBe("Unreachable: the narrowest track searched (0.0005 mm) gives 117.88 Ω");
    expect(Number.isFinite(quick(input).z0)).toBe(true);
  });
});

describe("the search", () => {
  // The line can be empty because the impedance reads only w. With no slope given, the first step
  // divides the error by 25, half the target, in ln(w).
  const search = (z: (w: number) => number, maxEvaluations = 80) =>
    synthesise({} as LineSection, "w", 50, ({ w }) => z(w), { min: 0.01, max: 10, seed: 1, maxEvaluations });

  it("closes in on a jump, and keeps to its budget", () => {
    // No width gives 50 Ω here. From 1 the trials go to about 0.67, 0.45, 0.301 and 0.20, where
    // the sign changes, and the bracket then shrinks onto 0.3 until it counts as collapsed. Those
    // five trials use up the smaller budget below.
    const jump = (w: number) => (w < 0.3 ? 60 : 40);
    expect(search(jump)).toMatchObject({ reachable: true, value: expect.closeTo(0.3, 6) });
    expect(search(jump, 5).evaluations).toBe(5);
  });

  it("answers the best finite trial, and fails without one", () => {
    // The seed gives 40 Ω and the next trial, at about 0.67, gives NaN, so the search returns to
    // the seed after two evaluations. When the seed itself has no value there is nothing to return
    // to, and it throws.
    expect(search((w) => (w < 0.9 ? Number.NaN : 40))).toMatchObject({ value: 1, z: 40, evaluations: 2 });
    expect(() => search(() => Number.NaN)).toThrow("The model gives no impedance at w = 1 mm");
  });
});
