/*
 * Runs one KiCad project through a served hub and asks for its netlist, checks, parts list, plot
 * and model the way a client does. The requests share one project folder and one set of check
 * results, so their order matters: the checks run first, then edits to the folder and a swapped
 * KiCad show when kept results count as old or are not found. A captured version is then compared
 * with the files as they are.
 */
import { appendFileSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { keepChecksIn, keepDrcReport, knownChecks } from "@gavrovesk/hub/kicad/checks";
import { Kicads } from "@gavrovesk/hub/kicad/register";
import type { CheckRuns } from "@gavrovesk/protocol/kicad/reports";
import type { HubMessage } from "@gavrovesk/protocol/wire";
import { expect, it, vi } from "vitest";
import { DEMOS, scratch } from "../../../testing/kicad.js";
import { ask, bearing, client, served } from "./server/clients.js";

const DESIGN = { pro: "ecc83-pp.kicad_pro", pcb: "ecc83-pp.kicad_pcb", sch: "ecc83-pp.kicad_sch" };

it("shows a client the design as KiCad reads it, now and at a version", async () => {
  // KiCad's scratch folders get one of their own, since other tests read versions too.
  vi.stubEnv("TMPDIR", scratch("tmp"));
  const site = await served({
    design: join(DEMOS, "ecc83"),
    kicads: new Kicads(),
    cacheDir: join(scratch("cache"), "glb"),
  });
  const { hub, projectId } = site.stage;
  const own = bearing(site.token);
  const local = await client(site.local, site.token);

  expect(await local.ask("project.designs", { projectId })).toMatchObject({
    designs: [{ pcb: "ecc83-pp.kicad_pcb" }, {}],
    schematics: ["ecc83-pp.kicad_sch"],
    sheets: 1,
  });
  expect(await local.ask("design.netlist", { projectId })).toMatchObject({ parts: expect.any(Array) });
  expect(await local.ask("review.known", { projectId })).toEqual({ erc: null, drc: null });
  const told: HubMessage[] = [];
  // Subscribed before the checks are asked for, since their messages come while that request runs.
  hub.subscribe((message) => message.kind === "checked" && told.push(message));
  const checks = (await local.ask("review.checks", { projectId })) as CheckRuns;
  expect(told).toEqual(["erc", "drc"].map(() => ({ kind: "checked", projectId })));
  expect([checks.erc, checks.drc!.findings.length > 0]).toMatchObject([{ problems: [] }, true]);
  expect(await local.ask("review.known", { projectId })).toEqual(checks);
  // Those of many other designs push these out.
  const { root } = hub.state.projects[projectId]!;
  const [kicad, others] = [(await hub.kicad())!, scratch("others")];
  keepChecksIn(scratch("checks"));
  for (let i = 0; i < 200; i++)
    await keepDrcReport(others, { pro: `${i}.kicad_pro`, pcb: `${i}.kicad_pcb`, sch: null }, kicad, "{}");
  // The direct lookup has lost them, yet the hub still answers for its own project in the next
  // line.
  expect(await knownChecks(root, DESIGN, kicad)).toEqual({ erc: null, drc: null });
  expect(await local.ask("review.known", { projectId })).toEqual(checks);
  // One more byte in the board makes only the DRC result old; ERC still stands, since the
  // schematic is unchanged.
  appendFileSync(join(root, "ecc83-pp.kicad_pcb"), "\n");
  expect(await local.ask("review.known", { projectId })).toEqual({ ...checks, drc: { ...checks.drc, old: true } });
  const inUse = vi.spyOn(hub, "kicad");
  const byOther = { old: true, by: kicad.version };
  // A different KiCad version and no KiCad at all both make the results old, while by keeps naming
  // the version that made them.
  for (const other of [{ ...kicad, version: "99.0.0" }, null]) {
    inUse.mockResolvedValue(other);
    expect(await local.ask("review.known", { projectId })).toMatchObject({ erc: byOther, drc: byOther });
  }
  inUse.mockRestore();
  // Another design of the folder comes first.
  const choice = join(root, ".gavrovesk/project.json");
  mkdirSync(join(root, ".gavrovesk"), { recursive: true });
  writeFileSync(choice, '{ "project": "ecc83-pp_v2.kicad_pro" }');
  // Results belong to a design, not to the folder, so the other one now chosen has none.
  expect(await local.ask("review.known", { projectId })).toEqual({ erc: null, drc: null });
  rmSync(choice);

  const version = await hub.history(projectId).capture({ kind: "projects", id: projectId }, null);
  const now = (await local.ask("review.bom", { projectId })) as { rows: { ref: string; sourced: boolean }[] };
  expect(now.rows.map(({ ref }) => ref)).toContain("U1");
  expect(now.rows.every(({ sourced }) => sourced === false)).toBe(true);
  expect(await local.ask("review.bom", { projectId, commit: version!.commit })).toEqual(now);
  // A name git could resolve is refused here: commit takes an ID only.
  expect(await local.ask("review.bom", { projectId, commit: "HEAD" })).toBe("Invalid version ID.");
  // Must come before the stub is lifted, as tmpdir() reads TMPDIR on each call.
  expect(readdirSync(tmpdir()).filter((name) => name.startsWith("gavrovesk-step-"))).toEqual([]);
  vi.unstubAllEnvs();

  const { key } = (await local.ask("design.plot", { projectId, kind: "board" })) as { key: string };
  // The key from design.plot is part of the address, which lets the answer be cached for a year as
  // immutable.
  const plot = await ask(site.local, "GET", `/api/plot?project=${projectId}&kind=board&key=${key}`, own);
  expect([plot.status, plot.headers["cache-control"], plot.body.slice(0, 5)]).toEqual([
    200,
    "private, max-age=31536000, immutable",
    "%PDF-",
  ]);
  const model = await ask(site.local, "GET", `/api/glb?project=${projectId}&variant=shell`, own);
  expect([model.status, model.body.slice(0, 4)]).toEqual([200, "glTF"]);
});
