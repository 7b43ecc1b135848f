// An edit that can't be written says why.

import { readFileSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore/types";
import { expect, it, vi } from "vitest";
import { canMount, whileReadOnly } from "../../../../testing/disks.js";
import { DEMOS } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { stage } from "./stage.js";

/**
 * The file is named once, as the edit, the rename, the link and the expected error must all speak
 * of the same sheet.
 */
const SHEET = "ecc83-pp.kicad_sch";
const OPS: SheetOp[] = [{ op: "place", lib: "ecc83-pp:R", at: [38.1, 152.4], value: "1K" }];

async function amplifier() {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId);
  // This goes through the brief and not a sheet, so the tests see a second way of writing to the
  // project, made in the person's context.
  const retitle = async () => (await hub.brief()).edit(projectId, [{ op: "summary", title: "Amp" }], PERSON_CONTEXT);
  return {
    root,
    retitle,
    // With `chat` false the edit has no thread, which makes it the person's own.
    edit: (chat = true) => hub.editSchematic(projectId, { threadId: chat ? threadId : null, ops: OPS }),
  };
}

it("refuses to edit a sheet that is a link, but not beside a file whose name is not UTF-8", async () => {
  const { root, edit } = await amplifier();
  // The path is built from bytes, since Node would encode a string as UTF-8. In latin1 the "ä" is
  // the single byte E4, and with a plain "u" after it that is no valid UTF-8.
  writeFileSync(Buffer.concat([Buffer.from(`${root}/`), Buffer.from("Geh\xe4use.step", "latin1")]), "solid");
  expect(await edit()).toMatchObject({ ok: true });

  renameSync(join(root, SHEET), join(root, "../shared.kicad_sch"));
  // A link's relative target counts from the folder that holds the link, so this leads to the
  // sheet moved just above.
  symlinkSync("../shared.kicad_sch", join(root, SHEET));
  const before = readFileSync(join(root, SHEET));
  expect(await edit()).toMatchObject({
    ok: false,
    error: `${SHEET} is a link to ../shared.kicad_sch, and Vesk does not write through links. Nothing was written.`,
  });
  // Reading follows the link, so this compares the shared file's bytes and shows that the refusal
  // came before any write.
  expect(readFileSync(join(root, SHEET))).toEqual(before);
});

it.runIf(canMount)("refuses to edit a read-only project, for a chat and for the person", async () => {
  const { root, edit, retitle } = await amplifier();
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  await whileReadOnly(root, async () => {
    for (const chat of [true, false])
      expect(await edit(chat)).toMatchObject({ ok: false, error: expect.stringContaining(`${root} is read-only`) });
    // By its code, the page asks when that has ended.
    await expect(retitle()).rejects.toMatchObject({ code: "read-only" });
  });
  logged.mockRestore();
  // The same edit goes through once the folder can be written again, so a refusal leaves nothing
  // behind that blocks later ones.
  expect(await edit()).toMatchObject({ ok: true });
});
