// The operating points of KiCad's simulation demos, against the ngspice program on KiCad's own netlist.

import { cpSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore/types";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { Circuits, schematicSha } from "@gavrovesk/hub/sim/design";
import { spiceNetName } from "@gavrovesk/hub/sim/spice/circuit";
import { expect, it } from "vitest";
import { DEMOS, kicadCli, rounds, scratch, tool } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";
import { stage } from "../hub/stage.js";

const ALL = [
  "power_supplies/buck_conv",
  "power_supplies/royer",
  "gain_control",
  "class-d",
  "sallen_key",
  "subsheets",
  "laser_driver",
];

async function inFolderWithBlank(demo: string, prepare: (folder: string) => void = () => {}) {
  const design = scratch("design");
  cpSync(join(DEMOS, "simulation", demo), join(design, "My Design"), { recursive: true });
  prepare(join(design, "My Design"));
  const { hub, projectId, root } = await stage({ design, kicads: KICADS, watch: false });
  const sim = await hub.sim();
  const run = async (bench: object) => {
    await sim.edit(projectId, [{ op: "add", bench: { name: "Demo", ...bench } }], PERSON_CONTEXT);
    const again = () => sim.start(projectId, "SB-1", PERSON_CONTEXT);
    return { summary: await again(), again };
  };
  const changed = async () => (await sim.outcome(projectId, "SB-1"))!.changed;
  return { sim, projectId, run, changed, folder: join(root, "My Design") };
}

it("reads a schematic again that is saved while KiCad reads it, and takes no part of one", async () => {
  const root = join(scratch("saved"), "design");
  cpSync(join(DEMOS, "simulation", "sallen_key"), root, { recursive: true });
  const design = (await discoverDesigns(root))[0]!;
  const where = { design, root, places: { allowed: [root], base: root } };
  const sheet = join(root, design.sch!);
  let kicad = KICAD;
  const reads: string[] = [];
  const netlist = async () => {
    if (reads.push("") === 1)
      writeFileSync(sheet, readFileSync(sheet, "utf8").replace(/"Value" "100n"/, '"Value" "77n"'));
    return { parts: [], nets: [] };
  };
  const circuits = new Circuits({ kicad: async () => kicad, netlist });
  const { schematicSha: sha, circuit } = await circuits.of(where);
  expect(sha).toBe(await schematicSha(root, design));
  expect(JSON.stringify(circuit)).toContain("77n");
  expect(reads).toHaveLength(2);

  const full = `trap "" XFSZ; ulimit -f 0; KICAD_CONFIG_HOME=${scratch("config")} exec "$@"`;
  const args = ["-c", full, "sh", KICAD.cli.file, ...KICAD.cli.args];
  kicad = { ...KICAD, stamp: "full", cli: { file: "/bin/sh", args } };
  await expect(circuits.of(where)).rejects.toThrow("full disk");
});

it.each(ALL.slice(0, rounds(3)))("finds ngspice's own operating point of %s", async (demo) => {
  const { sim, run, folder } = await inFolderWithBlank(demo);
  const project = readdirSync(folder).find((name) => name.endsWith(".kicad_pro"))!;
  const cwd = scratch("judge");
  kicadCli(
    "sch",
    "export",
    "netlist",
    "--format",
    "spice",
    "-o",
    join(cwd, "kicad.cir"),
    join(folder, project.replace(/pro$/, "sch")),
  );
  const netlist = readFileSync(join(cwd, "kicad.cir"), "utf8");
  const circuit = netlist
    .replace(/^\.control$.*?^\.endc$/gms, "")
    .replace(/^\.(?:tran|ac|probe|save|ic|end)\b.*$/gim, "");
  writeFileSync(join(cwd, ".spiceinit"), "set ngbehavior=ltpsa\n");
  writeFileSync(
    join(cwd, "op.cir"),
    `${circuit}\n.options rshunt=1e12\n.control\nop\nset filetype=ascii\nwrite op.raw\nquit\n.endc\n.end\n`,
  );
  tool("ngspice", ["-b", "op.cir"], { cwd });
  const [, variables, values] = readFileSync(join(cwd, "op.raw"), "utf8").split(/^(?:Variables|Values):\n/m);
  const numbers = values!.trim().split(/\s+/).slice(1).map(Number);
  const judged = new Map(
    variables!
      .trim()
      .split("\n")
      .map((line, i) => [line.trim().split("\t")[1]!, numbers[i]!]),
  );

  const { summary } = await run({ analysis: { kind: "op" }, ground: /\sGND\s/.test(netlist) ? "GND" : "0" });
  expect(summary).toMatchObject({ ok: true, error: null, excluded: [] });
  const nodes = (await sim.cache.samples(summary.id)).series.filter(({ unit }) => unit === "V");
  expect(nodes.length).toBeGreaterThan(3);
  for (const { name, values } of nodes) {
    const volts = judged.get(`v(${spiceNetName(name.slice(2, -1)).toLowerCase()})`)!;
    expect(Math.abs(values[0]! - volts), `${name} is ${volts}`).toBeLessThan(1e-6 + 1e-5 * Math.abs(volts));
  }
});

it("reads a model's data file, and runs again when that has changed", async () => {
  const { run, folder, changed } = await inFolderWithBlank("up-down-counter");
  const { summary, again } = await run({
    analysis: { kind: "tran", step: "1u", stop: "200u" },
    measures: [{ id: "swing", of: "V(/q1)", fn: "pp" }],
  });
  expect(summary).toMatchObject({ error: null, measures: [{ value: expect.closeTo(5, 0) }] });
  const table = join(folder, "state-3bit-count.in");
  writeFileSync(table, readFileSync(table, "utf8").replaceAll("1z", "0s"));
  expect(await changed()).toBe("models");
  expect(await again()).toMatchObject({ cached: false, measures: [{ value: 0 }] });
  expect(await changed()).toBeNull();
});

it("knows a part that is not on the board: whether it is fitted, and on which sheet", async () => {
  const { run } = await inFolderWithBlank("subsheets", (folder) => {
    const file = join(folder, "mainsheet.kicad_sch");
    const off = (item: string) => item.replace("(on_board yes)", "(on_board no)");
    const text = readFileSync(file, "utf8")
      .replace(/\n\t\(symbol\n(?:\t\t.*\n)+?\t\t\(property "Reference" "R3"/, off)
      .replace(/\n\t\(sheet\n(?:\t\t.*\n)+/, (sheet) => off(sheet).replace("(dnp no)", "(dnp yes)"));
    writeFileSync(file, text);
  });
  const scope = { sheets: ["mainsheet"], parts: ["C2"] };
  const { summary } = await run({ analysis: { kind: "op" }, scope, probes: ["I(R3)"] });
  expect(summary).toMatchObject({ error: null, excluded: [{ ref: "C2", why: "do not populate" }], outside: 7 });
});

it("tells parts that the schematic excludes from those whose model has no value, and takes the drawn one if clear", async () => {
  const { run, sim, projectId } = await inFolderWithBlank("subsheets", (folder) => {
    const file = join(folder, "mainsheet.kicad_sch");
    const exclude = (item: string) => item.replace("(exclude_from_sim no)", "(exclude_from_sim yes)");
    const field = (name: string, text: string) => `(property "${name}" "${text}" (at 0 0 0))`;
    const empty = (kind: string) => field("Sim.Device", kind) + field("Sim.Params", String.raw`${kind}=\"\"`);
    const text = readFileSync(file, "utf8")
      .replace(/\n\t\(symbol\n(?:\t\t.*\n)+?\t\t\(property "Reference" "R3"/, exclude)
      .replace(/\n\t\(sheet\n(?:\t\t.*\n)+/, exclude)
      .replace(/(?=\(property "Reference" "R2")/, field("Sim.Enable", "0"))
      .replace(/(?=\(property "Reference" "C1")/, empty("C"))
      .replace(/(?=\(property "Reference" "R1")/, empty("R"))
      .replace('"Value" "100"', '"Value" "TBD"');
    writeFileSync(file, text);
  });
  const { rows } = await sim.health(projectId);
  expect(rows.map(({ ref, kind }) => `${ref} ${kind}`).slice(0, 6)).toEqual([
    "C1 value",
    "C2 excluded",
    "C3 value",
    "R1 missing",
    "R2 excluded",
    "R3 excluded",
  ]);
  expect(rows[0]!.note).toMatch(/^1 µF from its value; .* KiCad’s own simulator leaves it out$/);
  const { summary } = await run({ analysis: { kind: "op" }, overrides: [{ ref: "C1", value: "2u" }] });
  expect(summary.excluded).toContainEqual({ ref: "R1", why: "no model" });
  expect(summary.doubts).toEqual([
    "C1 is 2u on this bench, and 1u in the design",
    'R1 is left out: Sim.Params “R=""” gives no value; write one there, or remove the Sim fields',
  ]);
});
