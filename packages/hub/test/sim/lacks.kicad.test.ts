// Benches that lack something, on KiCad's demos: each says what, in words by which one can mend it.

import { cpSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BenchFields } from "@gavrovesk/protocol/sim/document";
import { expect, it } from "vitest";
import { DEMOS, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { chat } from "../mcp/chat.js";

type Fields = Partial<BenchFields>;

const OP: Fields = { analysis: { kind: "op" } };
/**
 * The stop is “1Meg” because SPICE reads M as milli: a bench below that stops at “1M” is refused,
 * as 0.001 Hz is below its start of 100 Hz.
 */
const AC: Fields = { analysis: { kind: "ac", sweep: "dec", points: 5, start: "1", stop: "1Meg" } };
/**
 * The step of 10 µs is longer than the 1 µs edges of the pulses below, which is what brings the
 * warning about a ripple that the run may miss.
 */
const TRAN: Fields = { analysis: { kind: "tran", step: "10u", stop: "3m" } };
/**
 * This leaves out the amplifier and both its supplies, so it must still run when the amplifier's
 * library is missing, misnamed or unreadable.
 */
const WITHOUT_U1: Fields = { ...OP, scope: { sheets: [], parts: ["R1", "R2", "C1", "C2", "V1"] } };
/**
 * It is used where V1 is excluded or out of scope, so that the bench's own source takes its place.
 * Its id is what the warnings and the sweep name.
 */
const source = (value: string) => ({ id: "VIN", kind: "V", pos: "/lowpass", neg: "GND", value }) as const;
/** VDD and VSS. */
const supplies = (value: string) => ["V2", "V3"].map((ref) => ({ ref, value }));
/**
 * With “1M” this is 1 mΩ across the supply and not 1 MΩ, which the bench runs with but has to warn
 * of.
 */
const load = (value: string) => ({ id: "RLOAD", kind: "R", pos: "VDD", neg: "GND", value }) as const;
/** 43 million values, and 53 million with those of VDD and VSS. */
const FULL: Fields = {
  analysis: { kind: "tran", step: "1n", stop: "4.8m" },
  elements: [load("10k")],
  probes: ["V(/lowpass)", ...["R1", "R2", "C1", "C2", "V1", "V2", "V3", "RLOAD"].map((ref) => `I(${ref})`)],
};

/**
 * Each design has a name, a function that spoils a copy of the demo, and benches with the answer
 * that each must get. The benches of a design share one chat and run in this order. A pattern with
 * “(?!.*Warning)” and the s flag passes only if no warning follows on any later line, so those
 * rows guard against false alarms: supplies that ramp from 0 to 5 V by the end of a transient, for
 * example, must not count as off, while “dc 0” must.
 */
const DESIGNS: [name: string, spoil: (folder: string) => void, benches: [Fields, RegExp][]][] = [
  [
    "without its library",
    (folder) => rmSync(join(folder, "ad8051.lib")),
    [
      [OP, /did not run.*\nError: U1: ad8051\.lib is missing\. Put it back .*, or exclude it from the bench\n/],
      [WITHOUT_U1, /: ran · /],
    ],
  ],
  [
    "with a wrong name in Sim.Name",
    (folder) => {
      const sheet = join(folder, "sallen_key.kicad_sch");
      // Only the symbol's model name changes, and the library keeps AD8051, so the message can
      // offer the name that is there.
      writeFileSync(sheet, readFileSync(sheet, "utf8").replace('"Sim.Name" "AD8051"', '"Sim.Name" "AD8015"'));
    },
    [
      [OP, /\nError: U1: ad8051\.lib has no model AD8015 \(it has AD8051\)\. Set Sim\.Name to one that it has, or/],
      [WITHOUT_U1, /: ran · /],
    ],
  ],
  [
    "with a library that KiCad can't read",
    (folder) => writeFileSync(join(folder, "ad8051.lib"), "\n.subckt open a b\n", { flag: "a" }),
    [
      [OP, /\nError: U1: ad8051\.lib can’t be read by KiCad \(\d+:.*\)\. Mend that line of it, /],
      [
        WITHOUT_U1,
        /: ran .*\nWarning: ad8051\.lib is left out \(KiCad can’t read it\); no part in this bench needs it/s,
      ],
    ],
  ],
  [
    "with a model in PSpice's words",
    (folder) => {
      const library = join(folder, "ad8051.lib");
      // The new line goes in before the first .ENDS, and so inside the subcircuit. Its if() is
      // PSpice's form of a condition, which the expected message quotes back with the whole line.
      const text = readFileSync(library, "utf8").replace(/^\.ENDS/im, "B99 99 0 V = {if(time > 1, 1, 2)}\n.ENDS");
      writeFileSync(library, text);
      const settings = join(folder, "sallen_key.kicad_pro");
      // The project's mode is set as well, since it decides which dialect ngspice accepts, and the
      // demo's own setting might let the line pass.
      writeFileSync(settings, readFileSync(settings, "utf8").replace(/"model_mode": \d/, '"model_mode": 0'));
    },
    [[OP, /\nError: U1: ngspice could not read ad8051\.lib: .* 'if', in “B99 99 0 V = .*”\. The compatibility mode/]],
  ],
  [
    "with sources whose values are none",
    (folder) => {
      const sheet = join(folder, "sallen_key.kicad_sch");
      // The s flag lets the match run over lines, from the reference to the nearest following
      // value of “10”. The symbol must therefore still have that value, or the match would run on
      // into a later one.
      const valued = (text: string, ref: string, value: string) =>
        text.replace(new RegExp(`("Reference" "${ref}".*?"Value" )"10"`, "s"), `$1"${value}"`);
      // The two values fail at different stages. “BATTERY” is no number at all, so the source is
      // left out with a warning, while “5 2 oops” begins like one and gets as far as ngspice,
      // which rejects it. The first bench excludes V3 so that its error can't hide the warning
      // about V2.
      writeFileSync(sheet, valued(valued(readFileSync(sheet, "utf8"), "V2", "BATTERY"), "V3", "5 2 oops"));
    },
    [
      [{ ...OP, exclude: ["V3"] }, /: ran .*\nWarning: V2 is left out, as its value “BATTERY” is not a number; /s],
      [
        OP,
        /\nError: V3: ngspice could not read the circuit: .*oops.*\. Mend its value, or exclude it from the bench\n/,
      ],
    ],
  ],
  [
    "as it is",
    () => {},
    [
      [OP, /: ran · (?!.*Warning)/s],
      [
        { ...AC, overrides: [{ ref: "V1", value: "dc 1" }], sweep: { target: "V1", values: ["0", "2"] } },
        /: ran .*Warning: No source has an AC value, so every /s,
      ],
      [
        { ...OP, exclude: ["R1"], sweep: { target: "R1", values: ["1k", "2k"] } },
        /Sweep R1: R1 is not in this bench \(left out by the bench\), so its value would change nothing/,
      ],
      [{ ...AC, exclude: ["V1"], elements: [source("1")] }, /: ran .*Warning: No source has an AC value, so every /s],
      [
        { ...OP, scope: { sheets: [], parts: ["U1", "R1", "R2", "C1", "C2"] }, elements: [source("1")] },
        /: ran .*\nWarning: U1 has no supply on VDD and VSS: nothing in this bench drives that\./s,
      ],
      [
        { ...AC, overrides: supplies("dc 0") },
        /: ran .*\nWarning: U1 is off: there is no voltage between its supply pins \(VDD, VSS\)/s,
      ],
      [
        { ...TRAN, overrides: supplies("dc 0") },
        /: ran .*\nWarning: U1 is off: there is no voltage between its supply pins \(VDD, VSS\)/s,
      ],
      [{ ...TRAN, overrides: supplies("pwl(0 0 1m 0 2m 5)") }, /: ran · (?!.*Warning)/s],
      [
        {
          ...TRAN,
          exclude: ["V1"],
          elements: [source("pulse(0 1 0 1u 1u 50u 100u)")],
          measures: [{ id: "ripple", fn: "pp", of: "V(/lowpass)" }],
        },
        /: ran .*\nWarning: ripple: VIN switches in 1 µs and the run’s steps are longer, .*\. maxStep "1u" makes sure/s,
      ],
      [
        {
          ...TRAN,
          overrides: [{ ref: "V1", value: "pulse(0 1 0 1u 1u 50u 100u)" }],
          measures: [{ id: "ripple", fn: "pp", of: "V(/lowpass)" }],
        },
        /: ran .*\nWarning: ripple: V1 switches in 1 µs and /s,
      ],
      // Too large or not, it is small enough.
      [
        {
          ...TRAN,
          overrides: [{ ref: "V1", value: "pulse(0 1 0 1u 1u 50u 100u)" }],
          measures: [{ id: "ripple", fn: "pp", of: "V(/lowpass)" }],
          checks: [{ id: "small", measure: "ripple", max: "9" }],
        },
        /: ran · (?!.*Warning: ripple)/s,
      ],
      // It has no room for the supplies that nobody asked for.
      [{ ...FULL, options: { timeout: 1 } }, /\nError: stopped after 1 s/],
      [
        { ...TRAN, exclude: ["V1"], elements: [source("sin(0 1 1k)")], sweep: { target: "VIN", values: ["2"] } },
        /Sweep VIN: in a transient its sin\(…\) counts, not its DC value; .* such as “sin\(0 2 1k\)”/,
      ],
      // ngspice has 9 V there, by the amplifier's bias current.
      [
        {
          ...OP,
          exclude: ["V1"],
          measures: [{ id: "bias", fn: "final", of: "V(Net-(U1-+))" }],
          checks: [{ id: "low", measure: "bias", max: "1" }],
        },
        /: ran .*\| low \| — \| bias: nothing in this bench drives V\(Net-\(U1-\+\)\) \|/s,
      ],
      [AC, /: ran · (?!.*Warning)/s],
      [{ ...OP, elements: [load("1M")] }, /: ran .*\nWarning: RLOAD: “1M” is 1 mΩ here; write 1Meg/s],
      [
        { analysis: { kind: "ac", sweep: "dec", points: 5, start: "100", stop: "1M" } },
        /Error: Analysis: stop 1M is below start 100: M is milli; write 1Meg\n/,
      ],
    ],
  ],
];

it("tells that a bench's fault may be mended once the missing file is back", async () => {
  const { call, stage } = await chat({ design: join(DEMOS, "simulation/sallen_key"), kicads: KICADS }, "plan");
  const library = join(stage.root, "ad8051.lib");
  // Without an encoding this is a buffer, so the library goes back byte for byte.
  const text = readFileSync(library);
  rmSync(library);
  await call("sim_bench_edit", { ops: [{ op: "add", bench: { name: "Try", ...OP } }] });
  expect(await call("sim_run", { bench: "SB-1" })).toContain("ad8051.lib is missing");
  // The library is still missing, just as it was in the run, so nothing has changed yet. Only its
  // return makes the failed result out of date.
  expect(await call("sim_status")).not.toContain("changed since");
  writeFileSync(library, text);
  expect(await call("sim_status")).toContain("the models changed since");
});

it("says why a multiplier has no AC value", async () => {
  const { call } = await chat({ design: join(DEMOS, "simulation/analog-multiplier"), kicads: KICADS }, "plan");
  // The id isn't handed to the edit, which numbers benches by itself, so the calls must come in
  // the order SB-1, SB-2.
  const run = async (id: string, stimulus: string) => {
    const overrides = [
      { ref: "V1", value: stimulus },
      { ref: "V2", value: "dc 2" },
    ];
    const measures = [{ id: "g", of: "V(/out)", fn: "gain", at: "1k" }];
    await call("sim_bench_edit", { ops: [{ op: "add", bench: { name: "Try", ...AC, overrides, measures } }] });
    return call("sim_run", { bench: id });
  };
  expect(await run("SB-1", "dc 0 ac 1")).toMatch(
    /\nWarning: No AC value at V\(\/out\): ngspice’s mult has none while /,
  );
  // With V2 at 2 V the output follows V1 with a gain of 2, and 20·log10(2) is 6.02 dB. The 1 mV of
  // DC on V1 is enough to give the multiplier an AC value, which it lacks at exactly 0 V.
  expect(await run("SB-2", "dc 1m ac 1")).toMatch(/: ran · (?!.*Warning).*6\.02 dB/s);
});

it("tells a thermal case of a part without a supply, and of a sweep", async () => {
  const { call, stage } = await chat({ design: join(DEMOS, "simulation/sallen_key"), kicads: KICADS }, "plan");
  const overrides = supplies("dc 0");
  // Both kinds of run have to find that the amplifier is off, from a single operating point and
  // from a whole transient.
  for (const [i, kind] of [OP, TRAN].entries()) {
    const sweep = { target: "temp", values: ["0", "85"] };
    await call("sim_bench_edit", { ops: [{ op: "add", bench: { name: "Try", ...kind, overrides, sweep } }] });
    // This asks the hub directly, without a sim_run first, so the reasons come from the power
    // reading itself and not from an earlier report.
    const { left } = await (await stage.hub.sim()).benchPower(stage.projectId, `SB-${i + 1}`);
    expect(left).toContain(`SB-${i + 1}: U1 is off: there is no voltage between its supply pins (VDD, VSS)`);
    expect(left).toContainEqual(expect.stringMatching(/’s sweep of temp is left out/));
  }
});

it.each(DESIGNS)("says what the benches of sallen_key lack %s", async (_name, spoil, benches) => {
  const design = scratch("design");
  // Each design gets its own copy, since spoiling it rewrites or deletes files that the other
  // designs need as they were.
  cpSync(join(DEMOS, "simulation/sallen_key"), design, { recursive: true });
  spoil(design);
  const { call } = await chat({ design, kicads: KICADS }, "plan");
  // A bench's id follows from its place in the list, as each one is added just before its run: the
  // first is SB-1. One that fails stays in the document and must not disturb those after it.
  for (const [i, [bench, said]] of benches.entries()) {
    await call("sim_bench_edit", { ops: [{ op: "add", bench: { name: "Try", ...bench } }] });
    expect(await call("sim_run", { bench: `SB-${i + 1}` })).toMatch(said);
  }
});
