// A sweep's runs as one chart.

import { join } from "node:path";
import { keep } from "@gavrovesk/hub/sim/cache/keep";
import { measureRun } from "@gavrovesk/hub/sim/cache/read";
import { type LabelledRun, plotOf } from "@gavrovesk/hub/sim/plot";
import { expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

it("draws 40 runs of 5 probes in under 3 MB, with the peak of each", async () => {
  const dir = scratch("runs");
  // 5001 samples, 1 µs apart, cover 0 to 5 ms.
  const time = Float64Array.from({ length: 5001 }, (_, i) => i * 1e-6);
  const probes = ["a", "b", "c", "d", "e"].map((net) => {
    return { probe: `V(${net})`, unit: "V" as const, vectors: [`v(${net})`], combine: "one" as const };
  });
  // One that a measure calls by another of its net's names is no curve of its own.
  const asked = [...probes, { ...probes[0]!, probe: "V(/a)" }];
  const runs: LabelledRun[] = [];
  for (let k = 0; k < 40; k++) {
    // Each run has a spike of 100 + k that is a single sample wide, at sample 100k + 50, on a sine
    // that stays within ±1. The last lies at 3950, well inside the run. Thinning that merely
    // skipped samples would lose most of them.
    const wave = time.map((t, i) => (i === 100 * k + 50 ? 100 + k : Math.sin(1e4 * t + k)));
    // All five probes share the run's wave, so a run's peak is the same whichever net is drawn.
    const vectors = probes.map(({ vectors: [name] }) => ({ name: name!, re: wave, im: null }));
    const scale = { name: "time", re: time, im: null };
    const about = { type: "done", plot: "tran1", ok: true, error: null, version: null, ms: 0 } as const;
    const reply = { ...about, missing: [], output: [], scale, vectors };
    const folder = join(dir, String(k));
    // Only net e of run 7 is marked as not driven, so exactly one of the 200 curves should say so
    // in its label.
    const undriven = k === 7 ? ["e"] : [];
    const index = await keep(folder, reply, { probes: asked, analysis: "tran", names: new Map(), undriven });
    runs.push({ label: `R1=${k}`, run: { id: String(k), folder, index } });
  }
  const plot = (await plotOf("tran", runs, "Family"))!;
  // The curves come probe by probe, and within a probe run by run: 5 × 40 = 200. The sixth probe,
  // V(/a), adds none. Number() is there because a y need not be a plain number in the plot's type.
  expect(plot.series.map(({ y }) => Math.max(...y.map(Number)))).toEqual(
    probes.flatMap(() => runs.map((_, k) => 100 + k)),
  );
  const said = plot.series.flatMap(({ label }) => (label.includes("not driven") ? label : []));
  expect(said).toEqual(["V(e) R1=7 (not driven)"]);
  // Written whole, 200 curves of 5001 points are about a million values, which leaves less than
  // three characters for each. The limit can be met only by thinning, and the peaks above must
  // survive it.
  expect(JSON.stringify(plot).length).toBeLessThan(3e6);
});

it("draws output and input noise on one axis, unless the input is a current", async () => {
  const at = Float64Array.of(10, 100);
  // Runs the same noise data through keep, measureRun and plotOf. Nothing but the unit of the
  // input differs between calls, so a difference in the axes comes from it alone.
  const axesOf = async (unit: "V" | "A") => {
    const folder = scratch("noise");
    const vectors = ["onoise_spectrum", "inoise_spectrum"].map((name) => ({ name, re: at, im: null }));
    const about = { type: "done", plot: "noise1", ok: true, error: null, version: null, ms: 0 } as const;
    const reply = { ...about, missing: [], output: [], scale: { name: "frequency", re: at, im: null }, vectors };
    const index = await keep(folder, reply, { probes: [], analysis: "noise", names: new Map(), input: unit });
    const run = { id: "1", folder, index };
    const sweep = { sweep: "dec", points: 2, start: "10", stop: "1k" } as const;
    const analysis = { kind: "noise", output: "a", source: "V1", ...sweep } as const;
    const measures = [{ id: "M1", of: "V(a)", fn: "max" as const }];
    const measured = await measureRun(run, { analysis, measures, checks: [] });
    // Asking a noise run for a node's voltage puts an error on that measure and does not throw, so
    // the run can still be plotted afterwards.
    expect(measured.measures[0]!.error).toBe("a noise run keeps only onoise and inoise, not V(a)");
    const plot = (await plotOf("noise", [{ label: null, run }], "Noise"))!;
    return [plot.y, plot.y2, ...plot.series.map(({ axis }) => axis)];
  };
  const axis = (unit: string) => ({ label: "Noise", unit, log: true });
  // With a voltage input both densities are in V/√Hz and share the left axis. A current input is
  // in A/√Hz, which has no common scale with the output, so it moves to a second axis on the
  // right.
  expect(await axesOf("V")).toEqual([axis("V/√Hz"), null, "left", "left"]);
  expect(await axesOf("A")).toEqual([axis("V/√Hz"), axis("A/√Hz"), "left", "right"]);
});

it("keeps each net of an operating point once, whatever its probe calls it", async () => {
  // The keys are the simulator's vector names, the values the nets as KiCad writes them, with a
  // slash inside a name as {slash}.
  const nets = { n_ab: "V(/A{slash}B)", n_out: "V(/OUT)", n_in: "V(/IN)" };
  const vectors = Object.keys(nets).map((name, i) => ({ name, re: Float64Array.of(i), im: null }));
  const about = { type: "done", plot: "op1", ok: true, error: null, version: null, ms: 0 } as const;
  // The first probe reads n_ab and the second n_out, each under a spelling other than the map's: a
  // plain slash, and no leading slash. Nothing probes n_in.
  const probes = ["V(/A/B)", "V(OUT)"].map((probe, i) => {
    return { probe, unit: "V" as const, vectors: [`v(${vectors[i]!.name})`], combine: "one" as const };
  });
  const reply = { ...about, missing: [], output: [], scale: null, vectors };
  const { series } = await keep(scratch("op"), reply, { probes, analysis: "op", names: new Map(Object.entries(nets)) });
  // Three vectors give three series. The probed nets appear under the probe's spelling and are not
  // repeated under the map's, and n_in, which no probe asked for, is kept under its mapped name.
  expect(series.map(({ probe }) => probe)).toEqual(["V(/A/B)", "V(OUT)", "V(/IN)"]);
});
