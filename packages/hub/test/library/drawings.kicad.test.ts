import { cpSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { atomsOf, childrenOf, firstOf, parseCst } from "@gavrovesk/kicad/cst";
import { properties } from "@gavrovesk/kicad/schematic";
import type { LibrarySearch, PartInspection } from "@gavrovesk/protocol/wire/library";
import { expect, it } from "vitest";
import { DEMOS, filesBelow, SYMBOLS, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { client, served } from "../server/clients.js";
import { put } from "./fixtures.js";

const SVG = expect.stringContaining("<svg");

it("shows a client the parts of its design and of the libraries as KiCad draws them", async () => {
  const [earlier, cache] = [scratch("earlier"), scratch("cache")];
  cpSync(join(DEMOS, "stickhub"), earlier, { recursive: true });
  const site = await served({ design: join(DEMOS, "stickhub"), kicads: KICADS, cacheDir: join(cache, "glb") });
  const { hub, root, projectId } = site.stage;
  const local = await client(site.local, site.token);
  const ask = local.ask.bind(local);
  const inspect = async (ref: string) => (await ask("part.inspect", { projectId, ref })) as PartInspection;

  const sheet = parseCst(readFileSync(filesBelow(root, ".kicad_sch")[0]!, "utf8"));
  const renamed = childrenOf(sheet, "symbol").filter((symbol) => firstOf(symbol, "lib_name"));
  expect(renamed.length).toBeGreaterThan(0);
  for (const ref of [...renamed.map((symbol) => properties(symbol).get("Reference")!), "U1"])
    expect(await inspect(ref)).toMatchObject({ ref, symbolSvg: SVG, ...(ref[0] !== "#" && { footprintSvg: SVG }) });
  const drawn = readdirSync(join(cache, "previews"));
  const chip = await inspect("U1");
  expect(chip).toMatchObject({ sheet: "StickHub.kicad_sch", dnp: false, inBom: true });
  expect(chip.board?.pads).toContainEqual({ pad: expect.any(String), net: "GND" });
  expect(readdirSync(join(cache, "previews"))).toEqual(drawn);
  expect(await inspect("U999")).toBeNull();

  const other = await hub.addProject(earlier);
  const row = (name: string, folder = SYMBOLS) =>
    `(lib (name "${name}")(type "KiCad")(uri "${folder}/${name}.kicad_sym"))`;
  cpSync(join(SYMBOLS, "power.kicad_sym"), join(earlier, "own.kicad_sym"));
  put(earlier, { "sym-lib-table": `(sym_lib_table ${row("own", earlier)})` });
  put(root, {
    "sym-lib-table": `(sym_lib_table ${row("74xx")} ${row("power")})`,
    "fp-lib-table": `(fp_lib_table (lib (name "lands")(type "KiCad")(uri "\${KIPRJMOD}/lands.pretty")))`,
    "lands.pretty/Post.kicad_mod": `(footprint "Post" (pad "1" thru_hole circle (at 0 0) (size 2 2) (drill 1) (layers "*.Cu")))`,
    "lands.pretty/Bodiless.kicad_mod": `(footprint "Bodiless" (model "\${KICAD9_3DMODEL_DIR}/none.wrl"))`,
  });
  const library = await hub.library();
  await library.refresh(true);
  const { inDesign, used } = (await ask("library.search", { projectId, query: chip.value })) as LibrarySearch;
  expect(inDesign.map(({ ref }) => ref)).toContain("U1");
  const { footprints } = (await ask("library.search", { projectId, query: "Bodiless" })) as LibrarySearch;
  expect(footprints).toMatchObject([{ lib: "lands", model: expect.stringMatching(/^(unknown|missing)$/) }]);
  const { symbolHash, footprint } = used[0]!;
  expect(await ask("library.usedPreview", { symbolHash, footprint })).toEqual({ symbol: SVG, footprint: SVG });
  expect(await ask("library.usedPreview", { symbolHash: "none", footprint: "" })).toEqual({
    symbol: null,
    footprint: null,
  });

  const derived = library.index.searchSymbols("74HC00").find((hit) => hit.extends)!;
  const preview = (lib: string, name: string, projectId?: string) =>
    ask("library.preview", { projectId, kind: "symbol", lib, name });
  expect(await preview("74xx", derived.name)).toEqual({ svg: expect.stringContaining(derived.name) });
  expect(await preview("power", "-5V")).toEqual({ svg: expect.stringContaining("-5V") });
  expect(await preview("power", "none")).toEqual({ svg: null });
  expect(await preview("own", "-5V", other)).toEqual({ svg: SVG });
  expect(await preview("own", "-5V", projectId), "KiCad has none here").toEqual({ svg: null });

  const post = await ask("library.preview", { projectId, kind: "footprint", lib: "lands", name: "Post" });
  expect(post, "the front's copper over the back's").toEqual({
    svg: expect.stringMatching(/4D7FC4(?!.*4D7FC4).*C83434/s),
  });

  const { text } = (await library.index.symbol("74xx", "74LS00"))!;
  const second = (await (await hub.inspector()).symbolSvg(text, `74xx:${atomsOf(parseCst(text))[0]}`, 2))!;
  const numbers = [...second.matchAll(/<desc>(\d+)<\/desc>/g)].map(([, number]) => number);
  expect([...new Set(numbers)].sort()).toEqual(["4", "5", "6"]);
});
