// Indexing KiCad's standard libraries, asking the index, inspecting a part of the large board, and reading a real PDF.
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatasheetStore } from "@gavrovesk/hub/design/datasheets";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { PartInspector } from "@gavrovesk/hub/kicad/inspect";
import { LibraryService } from "@gavrovesk/hub/library/service";
import { DEMOS, KICADS, type Row, withLongestHold } from "./bench.js";

export async function rows(): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const inspector = new PartInspector(() => KICADS.current(), join(home, "previews"));
  const projects = ["video", "stickhub"].map((demo) => join(DEMOS, demo));
  const library = new LibraryService({
    home,
    kicad: () => KICADS.current(),
    projects: () => projects,
    inspector: async () => inspector,
  });
  const rows: Row[] = [];
  const measure = async (...job: Parameters<typeof withLongestHold>) => rows.push(...(await withLongestHold(...job)));
  try {
    await measure("first index", "standard libraries", () => library.refresh(), 90_000);
    await measure("refresh, nothing changed", "standard libraries", () => library.refresh(true), 2000);
    rows.push({
      what: "  library files read",
      on: "standard libraries",
      ours: library.index.progress.total,
      unit: "files",
      under: 1,
    });
    for (const query of ["R", "con", "CP2102", "QFN-24 0.5", "buck"])
      await measure("library search", query, () => library.search(query, null), 100);
    const { lib, name } = library.index.searchSymbols("STM32H743").at(-1)!;
    await measure("one symbol", `${lib}:${name}`, () => library.index.symbol(lib, name), 10);

    const root = join(DEMOS, "vme-wren");
    const [design] = await discoverDesigns(root);
    await measure("inspect a part", "vme-wren", async () => {
      if (!(await inspector.inspect(root, design!, "C1"))?.footprintSvg) throw new Error("C1 was not drawn.");
    });
    const pdf = join(root, "vme-wren.pdf");
    if (existsSync(pdf)) await measure("keep a PDF", "vme-wren.pdf", () => new DatasheetStore(home).add(pdf));
    return rows;
  } finally {
    library.close();
    inspector.close();
    rmSync(home, { recursive: true, force: true });
  }
}
