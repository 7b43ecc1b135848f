// Holds the stand-in's answers against those of the real solver, where GAVROVESK_EM_PYTHON names one. Its first run
// there takes some ten minutes, since EMerge compiles itself.

import { readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findEm } from "@gavrovesk/hub/em/install";
import { type JobModel, type LineModel, runEmJob, type SweepResult } from "@gavrovesk/hub/em/job";
import { feedModel, runnable } from "@gavrovesk/hub/em/models";
import { dataPath } from "@gavrovesk/hub/shipped/data";
import { EM_SCHEMA } from "@gavrovesk/kicad/em";
import { expect, test, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { boardOf, filled, part, STACKUP, track } from "../../../kicad/test/copper.js";
import { useStandIn } from "./solver.js";

const REAL = process.env.GAVROVESK_EM_PYTHON;
/** Kept, with what the solver has compiled. */
const HOME = join(tmpdir(), "vesk-em-real");

const sweep = { start: 2e9, stop: 3e9 };
const THICK = STACKUP.replace("0.21", "1.51");

function feedOver(stackup: string, width: number): JobModel {
  const ends = ["U1", "J1"].map((ref, i) => part(ref, `${10 + 10 * i} 10`, ["RF", "0 0", width]));
  const board = boardOf(
    stackup,
    '(gr_rect (start 0 0) (end 40 20) (layer "Edge.Cuts"))',
    ...ends,
    track("RF", "10 10", "20 10", { width }),
    filled("GND", "In1.Cu", "plane", 0, 0, 40, 20),
  );
  const model = runnable(feedModel(board, { net: "RF", sweep, margin: 1.8 }));
  return { ...model, air: { above: 1.5, below: 0 }, band: { ...sweep, points: 2 } };
}

const line: LineModel = {
  ...{ schema: EM_SCHEMA, kind: "line", w: 0.35, g: null, side: 1.8, length: 0.6, air: 1.5, f: 2.5e9 },
  ...{ mesh: 0.105, port: 0.1, plies: [{ name: "one", top: 0, bottom: -0.21, er: 4.4, tand: 0.02 }] },
};

/** Two bare pads, as those of a chip antenna. */
const chip: Extract<JobModel, { kind: "antenna" }> = JSON.parse(
  readFileSync(dataPath("em/prepare.json"), "utf8"),
).antenna;
chip.copper[0]!.outer = [
  [0, -0.5],
  [1, -0.5],
  [1, 0.5],
  [0, 0.5],
];

const ohms = (result: object) => (result as { z0: number }).z0;
/** At the middle of the sweep. */
const reflected = (result: object) => Math.hypot(...(result as SweepResult).S[0]![0]![1]!);

test.skipIf(!REAL).each<[string, JobModel, (result: object) => number, number]>([
  ["a line's impedance", line, ohms, 2],
  ["a feed over thin prepreg", feedOver(STACKUP, 0.35), reflected, 0.04],
  ["a feed in a box that loads it", feedOver(THICK, 2.9), reflected, 0.06],
  ["an antenna's bare pads", chip, reflected, 0.05],
])("the stand-in and the solver agree: %s", { timeout: 1_800_000 }, async (_, model, read, within) => {
  const answerOf = async (python: string, home: string) => {
    vi.stubEnv("GAVROVESK_EM_PYTHON", python);
    const { env } = await findEm(home);
    return read((await runEmJob(env!, join(home, "em", "runs"), model, { limitBytes: 8 * 2 ** 30 })).result);
  };
  const standIn = await answerOf(useStandIn(), scratch("home"));
  const real = await answerOf(REAL!, HOME);
  expect(Math.abs(standIn - real)).toBeLessThan(within);
});
