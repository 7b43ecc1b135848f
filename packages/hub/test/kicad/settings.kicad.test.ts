/*
 * Two scratch folders stand in for the person's KiCad settings and for the hub's own copy of them,
 * and the tests check what passes from the first to the second. `beforeAll` points the environment
 * at `personal` and the hub at `ours` before KiCad is looked up. The tests share these folders,
 * `kicad` and `process.env`, so what one leaves behind is there for the next. The last test looks
 * at failures instead, and at how their output is cut down to a single sentence.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { netlistOf } from "@gavrovesk/hub/design/schedit";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { type Kicad, Kicads } from "@gavrovesk/hub/kicad/register";
import { agentKicadConfig, cliFailure, kicadEnv, useKicadConfig } from "@gavrovesk/hub/kicad/settings";
import { exportSpice } from "@gavrovesk/hub/sim/export";
import { afterAll, beforeAll, expect, it } from "vitest";
import { DEMOS, kicadMajor, scratch } from "../../../../testing/kicad.js";

/**
 * Spread into a new object, as `process.env` itself would show every later change.
 */
const env = { ...process.env };
const personal = scratch("personal");
const ours = scratch("ours");
const version = `${kicadMajor()}.0`;

let kicad: Kicad;

beforeAll(async () => {
  process.env.KICAD_CONFIG_HOME = personal;
  useKicadConfig(ours);
  kicad = (await new Kicads().current())!;
});
afterAll(() => {
  process.env = env;
});

const write = (folder: string, name: string, text: string) => {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), text);
};
const copied = (name: string) =>
  existsSync(join(ours, version, name)) ? readFileSync(join(ours, version, name), "utf8") : null;

it("runs KiCad with the person's libraries and variables, in a folder of its own", async () => {
  const common = (vars: object, folder: string) =>
    JSON.stringify({ environment: { vars }, system: { working_dir: folder } });
  // settings of an older KiCad serve until this one has its own
  write(join(personal, "8.0"), "sym-lib-table", "eight");
  // The copy written to `ours` further down has the same variable and differs only in
  // `working_dir`, "/scratch" against "/a".
  write(join(personal, "8.0"), "kicad_common.json", common({ A: "1" }, "/a"));
  // Where another user's KiCad runs, kicad-cli complains of the shared one in place of telling why it failed.
  const env = await kicadEnv(kicad, { X: "1" });
  // The caller's own variables come through beside the two that the hub sets.
  expect(env).toMatchObject({ X: "1", KICAD_CONFIG_HOME: ours, TMPDIR: join(ours, "tmp") });
  expect(existsSync(env.TMPDIR!)).toBe(true);
  expect(copied("sym-lib-table")).toBe("eight");

  // what only KiCad's last working folder tells apart stays; any other change of ours is undone
  write(join(ours, version), "kicad_common.json", common({ A: "1" }, "/scratch"));
  // The person's folder has a `sym-lib-table`, so ours must return to "eight"; it has no
  // `fp-lib-table`, so the one that KiCad made stays.
  write(join(ours, version), "sym-lib-table", "changed by KiCad");
  write(join(ours, version), "fp-lib-table", "made by KiCad");
  await kicadEnv(kicad);
  expect(copied("kicad_common.json")).toContain("/scratch");
  expect(copied("sym-lib-table")).toBe("eight");
  expect(copied("fp-lib-table")).toBe("made by KiCad");

  // From here the person has a folder for this version, which takes the place of "8.0" as the
  // source.
  write(join(personal, version), "sym-lib-table", "this one");
  write(join(personal, version), "fp-lib-table", "theirs");
  // Two callers at once must not spoil each other's copy.
  await Promise.all([kicadEnv(kicad), agentKicadConfig(kicad)]);
  expect([copied("sym-lib-table"), copied("fp-lib-table")]).toEqual(["this one", "theirs"]);
  expect(readFileSync(join(ours, "8.0/sym-lib-table"), "utf8")).toBe("eight");
  // Unlike the table that KiCad made itself, this one came from the person, so its removal is
  // carried over to ours.
  rmSync(join(personal, version, "fp-lib-table"));
  await kicadEnv(kicad);
  expect(copied("fp-lib-table")).toBeNull();
});

it("checks with KiCad's stock libraries where the person has no table", async () => {
  // Without `force`, `rmSync` throws on a missing folder, so both must exist by now.
  for (const folder of [personal, ours]) rmSync(folder, { recursive: true });
  const root = scratch("stock");
  cpSync(join(DEMOS, "ecc83"), root, { recursive: true });
  const design = { pro: "ecc83-pp.kicad_pro", sch: "ecc83-pp.kicad_sch", pcb: null };
  // Taken from the end: the first axial resistor gets "Misspelt", the second the 0603 name, and
  // any further ones the 0402 name.
  const ids = ["Resistor_SMD:R_0603_1608Metric", "Resistor_SMD:Misspelt"];
  const text = readFileSync(join(root, design.sch), "utf8");
  const named = text.replace(
    /(?<="Footprint" ")[^"]*R_Axial[^"]*/g,
    () => ids.pop() ?? "Resistor_SMD:R_0402_1005Metric",
  );
  write(root, design.sch, named);
  write(root, design.pro, "{}");
  const { findings } = await runChecks(root, design, kicad);
  // Just one finding may name the library, which shows that the correctly spelt footprints were
  // found in it.
  expect(findings.flatMap(({ description }) => (description.includes("Resistor_SMD") ? description : []))).toEqual([
    expect.stringContaining("Misspelt"),
  ]);

  // the result holds only while the person's tables stay
  write(join(personal, version), "fp-lib-table", "(fp_lib_table\n)\n");
  // The person's table now lists no library at all, so a result kept from the run before would be
  // wrong.
  const without = (await runChecks(root, design, kicad)).findings;
  expect(without.filter(({ description }) => description.includes("does not include")).length).toBeGreaterThan(0);
  rmSync(join(personal, version, "fp-lib-table"));
  expect((await runChecks(root, design, kicad)).findings).toEqual(findings);
});

it("has a “µ” read where the hub was started without a locale", async () => {
  // They stay unset for the tests that follow, until `afterAll` puts the environment back.
  for (const name of ["LANG", "LC_ALL", "LC_CTYPE"]) delete process.env[name];
  const { text } = await exportSpice(kicad, join(DEMOS, "pic_programmer"), "pic_programmer.kicad_sch");
  expect(text).toMatch(/^C1 .* 100u$/m);
});

it("says in one sentence why KiCad did not do its work", async () => {
  const folder = scratch("newer");
  write(
    folder,
    "b.kicad_pcb",
    '(kicad_pcb\n\t(version 99990101)\n\t(generator "pcbnew")\n\t(generator_version "99.0")\n)',
  );
  expect(await cliFailure("DRC", "Failed to load", join(folder, "b.kicad_pcb"), kicad)).toBe(
    `DRC failed: b.kicad_pcb was saved by KiCad 99.0; the KiCad Vesk uses here is ${kicad.version}, which cannot read it. Install KiCad 99.0 or later.`,
  );
  write(
    folder,
    "b.kicad_sch",
    '(kicad_sch\n\t(version 99990101)\n\t(generator "eeschema")\n\t(generator_version "99.0")\n)',
  );
  await expect(netlistOf(kicad, folder, "b.kicad_sch")).rejects.toThrow("b.kicad_sch was saved by KiCad 99.0");
  // A minor version of 99 leads up to the next major one, so 98.99 must give the advice to install
  // 99.0.
  write(
    folder,
    "c.kicad_pcb",
    '(kicad_pcb\n\t(version 99990101)\n\t(generator "pcbnew")\n\t(generator_version "98.99")\n)',
  );
  expect(await cliFailure("DRC", "Failed to load", join(folder, "c.kicad_pcb"), kicad)).toMatch(
    /Install KiCad 99\.0 or/,
  );
  // Lines on substituted fonts are no reason for a failure. Without them the last line left is
  // told, here "Failed to load" and not "a"; where nothing is left, the sentence says "no output".
  const fonts = "12:00: Font 'Arial' not found; substituting 'DejaVu Sans'.\n";
  expect(await cliFailure("ERC", `a\nFailed to load\n${fonts}`, undefined, kicad)).toBe("ERC failed: Failed to load");
  expect(await cliFailure("ERC", fonts, undefined, kicad)).toBe("ERC failed: no output");
});
