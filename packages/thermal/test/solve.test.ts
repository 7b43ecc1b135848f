/*
 * Checks the thermal solver from whole boards down to its geometry helpers. The first group
 * compares solved boards with closed formulas, the second holds the preconditioners, the coarse
 * blocks, the stop flag and the refusals to account, and the third works on grids of a few cells
 * whose shares can be counted by hand. The boards come from one builder whose defaults a test
 * overrides. Lengths go in as millimetres while the formulas are in metres, hence the powers of
 * ten in the expected values.
 */
import { airAt, fanAir, radiation, SIGMA, stillAir } from "@gavrovesk/thermal/air";
import { factorCoarse } from "@gavrovesk/thermal/coarse";
import { coverage, gridOver, type Polygon } from "@gavrovesk/thermal/grid";
import type { ThermalInput } from "@gavrovesk/thermal/input";
import { buildModel } from "@gavrovesk/thermal/model";
import { solveThermal } from "@gavrovesk/thermal/solve";
import { describe, expect, test } from "vitest";

const rect = (x1: number, y1: number, x2: number, y2: number): Polygon => [
  [
    [x1, y1],
    [x2, y1],
    [x2, y2],
    [x1, y2],
  ],
];
/**
 * One source with a single pad, so the shape alone decides where the watts enter, on layer 0.
 */
const heat = (watts: number, shape: Polygon) => [{ id: "U1", watts, layer: 0, pads: [{ shape }] }];
/**
 * Constant coefficients for both faces and no radiation make the problem linear. The faces
 * together take 16 W/m²K, the 16 in the formulas below.
 */
const FIXED = { ambient: 25, top: 10, bottom: 6, emissivity: 0 };

/** A board of solid copper layers with 1 W in a corner. */
function board(width: number, height: number, layers: number, more: Partial<ThermalInput> = {}): ThermalInput {
  // The outline doubles as the copper of the layers, so they cover the board fully. `more` is
  // spread last and replaces whole fields, not parts of them.
  const outline = [rect(0, 0, width, height)];
  return {
    outline,
    layers: Array.from({ length: layers }, (_, l) => ({ name: `L${l}`, thickness: 0.035, copper: outline })),
    dielectrics: Array.from({ length: layers - 1 }, () => ({ thickness: 0.5 })),
    vias: [],
    sources: heat(1, rect(2, 2, 4, 4)),
    boundary: { ambient: 25 },
    ...more,
  };
}

describe("against formulas", () => {
  test("an evenly heated sheet rises by its power over what both faces take", () => {
    const { min, max, stats } = solveThermal(
      board(40, 30, 1, { sources: heat(2, rect(0, 0, 40, 30)), boundary: FIXED }),
    );
    // The board is 12e-4 m² and sheds 16 · 12e-4 = 0.0192 W/K, so 2 W raise it by about 104.2 K.
    // Checking the coolest and the hottest spot shows that the sheet is even.
    for (const { t } of [min, max]) expect(Math.abs((t - 25) / (2 / (16 * 12e-4)) - 1)).toBeLessThan(1e-4);
    // Coefficients that do not depend on the temperature leave nothing to correct in a second
    // pass.
    expect(stats.outer).toBe(1);
  });

  test("a strip heated at one end follows the fin equation", () => {
    const { layers, stats } = solveThermal(
      board(100, 10, 1, { sources: heat(0.5, rect(0, 0, 0.25, 10)), boundary: FIXED }),
    );
    // Conductivity times thickness, about 0.0135 W/K. With 16 W/m²K lost from the faces, m is
    // about 34.5 per metre.
    const sheet = 385 * 35e-6;
    const m = Math.sqrt(16 / sheet);
    // The first row has 400 cells of 0.25 mm along the 100 mm. The source fills just the first
    // column, and each temperature is compared at the middle of its cell.
    for (const [ix, t] of layers[0]!.t.subarray(0, 400).entries()) {
      const rise = (0.5 * Math.cosh(m * (0.1 - (ix + 0.5) * 25e-5))) / (sheet * 0.01 * m * Math.sinh(m * 0.1));
      expect(Math.abs((t - 25) / rise - 1)).toBeLessThan(0.01);
    }
    expect(stats.balance.error).toBeLessThanOrEqual(1e-5);
  });

  test("heat that must cross the board meets the dielectric and a barrel side by side", () => {
    // One cell per layer leaves no spreading sideways, and with `top` at 0 the heat can leave only
    // through the bottom. The full 0.1 W therefore crosses the board.
    const cell = { cell: 10, sources: heat(0.1, rect(0, 0, 10, 10)), boundary: { ...FIXED, top: 0 } };
    const drop = (vias: ThermalInput["vias"]) => {
      const { max, min } = solveThermal(board(10, 10, 2, { ...cell, vias }));
      return max.t - min.t;
    };
    const dielectric = (1e-4 * 0.3) / 5e-4;
    // A hollow barrel of 0.3 mm with a wall of 0.025 mm, as long as the dielectric and one copper
    // layer: about 0.0155 W/K beside the dielectric's 0.06. The drop falls from about 1.67 K to
    // 1.32 K.
    const barrel = (385 * Math.PI * (0.15e-3 ** 2 - 0.125e-3 ** 2)) / 535e-6;
    expect(drop([])).toBeCloseTo(0.1 / dielectric, 2);
    // The via at x = 50 lies off the 10 mm board and must add nothing. The span from 3 to 0 is
    // reversed and runs past the two layers, yet has to count as one full barrel.
    const vias = [5, 50].map((x) => ({ at: [x, 5] as [number, number], drill: 0.3, from: 3, to: 0 }));
    expect(drop(vias)).toBeCloseTo(0.1 / (dielectric + barrel), 2);
  });

  test("a gap round a heated pad holds back as much heat in cells that are wider than it", () => {
    // The hole in the pour leaves 0.2 mm round the pad: narrower than a 0.25 mm cell, but four
    // cells wide at 0.05 mm. The fine grid thus serves as the reference for the coarse one.
    const pad = rect(8.4, 4.15, 11.35, 6.8);
    const pour = [...rect(0, 0, 20, 12), ...rect(8.2, 3.95, 11.55, 7)];
    const sheet = board(20, 12, 2, { sources: heat(1, pad), boundary: { ...FIXED, top: 100 } });
    const layers = sheet.layers.with(0, { name: "top", thickness: 0.035, copper: [pad, pour] });
    const [coarse, fine] = [0.25, 0.05].map((cell) => solveThermal({ ...sheet, layers, cell }).sources[0]!.mean - 25);
    expect(Math.abs(coarse! / fine! - 1)).toBeLessThan(0.03);
  });

  test.each([2, 200])("in free air the passes end where convection and radiation take all of %d W", (watts) => {
    const { max, stats } = solveThermal(board(40, 40, 1, { cell: 2, sources: heat(watts, rect(0, 0, 40, 40)) }));
    const rise = max.t - 25;
    // The 0.01 m is the board's area over its perimeter, 1600 mm² / 160 mm. The heat is even, so
    // the hottest spot stands for the whole board.
    const convected = (stillAir("top", rise, 25, 0.01) + stillAir("bottom", rise, 25, 0.01)) * rise;
    const radiated = 2 * 0.9 * SIGMA * ((max.t + 273.15) ** 4 - 298.15 ** 4);
    expect(((convected + radiated) * 16e-4) / watts).toBeCloseTo(1, 2);
    expect(stats.balance.error).toBeLessThanOrEqual(1e-5);
  });

  test("the air's figures", () => {
    expect([airAt(200).k, airAt(275).k, airAt(900).k]).toEqual([
      0.0223,
      expect.closeTo(0.0243, 9),
      expect.closeTo(0.0373, 9),
    ]);
    // At a film of 300 K: Ra = 1.829e6 over 0.1 m and 20 K, and Re = 6293 at 1 m/s.
    expect(stillAir("top", 20, 16.85, 0.1)).toBeCloseTo(5.22, 2);
    expect(stillAir("bottom", 20, 16.85, 0.1)).toBeCloseTo(2.45, 2);
    expect(fanAir(1, 16.85, 20, 0.1)).toBeCloseTo(12.34, 2);
    expect(radiation(-1, 80, 25)).toBe(0);
  });
});

describe("the solver", () => {
  // Copper on just part of the top layer makes the conductances uneven, which gives the
  // preconditioners something to tell apart. Later tests spread this board into a new object and
  // leave it unchanged.
  const patchy = board(30, 20, 2, { cell: 0.5 });
  patchy.layers = patchy.layers.with(0, { name: "top", thickness: 0.035, copper: [rect(0, 0, 20, 5)] });

  test("gives the same temperatures with each preconditioner, and soonest with two levels", () => {
    const [jacobi, mic, two] = (["jacobi", "mic", "two-level"] as const).map((preconditioner) =>
      solveThermal({ ...patchy, solver: { preconditioner } }),
    );
    for (const { layers } of [jacobi!, mic!]) {
      // A NaN in either map would make the maximum NaN and fail the test, so this also shows that
      // no cell lacks a temperature.
      const apart = layers.flatMap(({ t }, l) => [...t].map((each, c) => Math.abs(each - two!.layers[l]!.t[c]!)));
      expect(Math.max(...apart)).toBeLessThan(0.001);
    }
    expect(two!.stats.iterations).toBeLessThan(mic!.stats.iterations);
    expect(mic!.stats.iterations).toBeLessThan(jacobi!.stats.iterations);
  });

  test("keeps the coarse system small and its band narrow", () => {
    const { system, blocks, grid } = buildModel(board(100, 80, 4));
    expect(grid).toMatchObject({ cell: 0.29, nx: 345, ny: 276 });
    // Blocks of 12 cells cut 345 × 276 into 29 × 23 = 667 per layer, 2668 over four layers. The
    // band of 92 is 23 · 4, the blocks across the shorter side in all layers.
    expect([blocks!.size, blocks!.count, factorCoarse(system, blocks!).band]).toEqual([12, 2668, 92]);
  });

  test.each([
    ["still", "The board’s position (it lies flat)"],
    ["fan", "The fan’s own speed (1 m/s along the board)"],
  ] as const)("tells what it takes for granted of %s air", (air, text) => {
    expect(solveThermal({ ...patchy, boundary: { ambient: 25, air }, left: ["more"] }).left.slice(-2)).toEqual([
      text,
      "more",
    ]);
  });

  // The flag is set before the start, yet the solve gets as far as its report at 50. The 0 in
  // `seen` comes from the model stage.
  test("stops at the fiftieth iteration", () => {
    const seen: number[] = [];
    const control = {
      stop: Int32Array.of(1),
      onProgress: ({ iteration }: { iteration: number }) => seen.push(iteration),
    };
    expect(() => solveThermal({ ...patchy, solver: { preconditioner: "jacobi" } }, control)).toThrow("Stopped");
    expect(seen).toEqual([0, 50]);
  });

  test.each<[Partial<ThermalInput>, string | RegExp]>([
    [{ layers: [] }, "No copper layers"],
    [{ dielectrics: [] }, "2 copper layers need 1 dielectrics, not 0"],
    [{ outline: [] }, "The outline has no area"],
    [{ cell: 0 }, "The cell size must be positive"],
    [{ outline: [rect(0, 0, 0.1, 0.1)] }, "No cell of the grid is on the board"],
    [{ sources: [{ id: "U7", watts: 1, layer: 2, pads: [] }] }, "U7: no layer 2"],
    [{ sources: heat(50, rect(2, 2, 4, 4)), solver: { maxOuter: 2 } }, "The temperatures did not settle in 2 passes"],
    [{ solver: { maxIterations: 2 } }, /^The solve did not converge in 2 iterations \(residual \d\.\d\de[-+]\d\)$/],
  ])("refuses %j", (change, message) => {
    expect(() => solveThermal({ ...patchy, ...change })).toThrow(message);
  });
});

describe("geometry", () => {
  const grid = gridOver([rect(0, 0, 4, 1)], 1, 1);
  // In the first case the cells are 1 × 1: the first rectangle covers 0.5 · 0.5 of cell 0 and 1 ·
  // 0.5 of cell 1, and the second, cut at the board's edge, the last 0.25 of cell 3.
  test.each<[string, Polygon[], number[]]>([
    ["parts of cells", [rect(0.5, 0, 2, 0.5), rect(3.75, -5, 9, 5), rect(-3, 0, -1, 1)], [0.25, 0.5, 0, 0.25]],
    ["an overlap counts once", [rect(0, 0, 1.5, 1), rect(1.25, 0, 1.75, 1), rect(0.5, 0, 1, 1)], [1, 0.75, 0, 0]],
    ["an inner ring is a hole", [[...rect(0, -1, 4, 2), ...rect(1, 0, 2, 1)]], [1, 0, 1, 1]],
    [
      "a slope",
      [
        [
          [
            [0, 0],
            [2, 0],
            [0, 1],
          ],
        ],
      ],
      [0.75, 0.25, 0, 0],
    ],
  ])("coverage: %s", (_, polygons, shares) => {
    expect([...coverage(polygons, grid)]).toEqual(shares);
  });

  test("pads share the heat by weight, and one off the board passes its share on", () => {
    // The third pad misses the board, so 0.45 and 0.05 share the 2 W as 1.8 and 0.2. The second
    // pad covers two cells, which get 0.1 each.
    const pads = [
      { shape: rect(-1, 0, 1, 1), weight: 0.45 },
      { shape: rect(2, 0, 4, 1), weight: 0.05 },
      { shape: rect(20, 0, 21, 1), weight: 0.5 },
    ];
    const { sources } = buildModel(board(4, 1, 1, { cell: 1, sources: [{ id: "U1", watts: 2, layer: 0, pads }] }));
    expect([...sources[0]!.watts]).toEqual([1.8, 0.1, 0.1].map((watts) => expect.closeTo(watts, 9)));
  });

  test("without heat on the board everything is at the ambient, and a cut-out has no temperature", () => {
    // The hole takes 16 of the 100 cells and the default pad lies inside it, so no heat goes in.
    // Cell 22 is column 2 of row 2, also in the hole.
    const outline = [[...rect(0, 0, 10, 10), ...rect(1, 1, 5, 5)]];
    const { max, sources, layers, stats } = solveThermal(board(10, 10, 2, { cell: 1, outline }));
    expect([max.t, stats.cells, stats.balance.error, layers[1]!.t[22]]).toEqual([25, 84, 0, Number.NaN]);
    expect(sources).toEqual([{ id: "U1", watts: 0, layer: 0, mean: 25, max: 25, hot: null }]);
  });
});
