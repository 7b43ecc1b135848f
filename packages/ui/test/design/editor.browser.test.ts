// The workbench beside KiCad's board editor, which runs with its API on.

import { join } from "node:path";
import { apiSockets } from "@gavrovesk/hub/kicad/api/client";
import { KicadLink } from "@gavrovesk/hub/kicad/api/link";
import { expect, onTestFinished, test } from "vitest";
import { look } from "../../../../testing/browser.js";
import { openEditor } from "../../../../testing/kicad.js";
import { openDesign } from "./page.js";

test("a part that is selected in KiCad opens in the inspector, and Show in KiCad selects it there", async () => {
  const { page, root } = await openDesign("layout", { demo: "ecc83" });
  const pcb = join(root, "ecc83-pp.kicad_pcb");
  const link = new KicadLink(apiSockets);
  onTestFinished(() => link.close());
  await openEditor("pcbnew", pcb, { api: true });
  await page.getByTitle("Linked: KiCad reloads the board after each change").waitFor();
  const inspector = page.getByRole("complementary", { name: "Inspector" });

  // The page takes the first selection that it sees as the state of things, so we select until one is news.
  let turn = 0;
  await expect
    .poll(
      async () => {
        await link.show(pcb, { refs: [`R${1 + (turn++ % 2)}`] });
        return inspector.count();
      },
      { interval: 1000 },
    )
    .toBe(1);
  await link.show(pcb, { refs: ["U1"] });
  await inspector.getByText("U1", { exact: true }).first().waitFor();
  await look(page, "following-kicad");

  await page.getByTitle(/^Following KiCad \d/).click();
  await link.show(pcb, { refs: ["C1"] });
  await page.getByRole("button", { name: "Show in KiCad" }).click();
  await expect.poll(async () => (await link.selection(pcb))?.parts).toEqual(["U1"]);
});
