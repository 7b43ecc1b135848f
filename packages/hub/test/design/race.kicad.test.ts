/*
 * Runs KiCad's saving against the hub's writing on one board file, to show that no save disappears
 * without a trace. A Python process saves the board under a numbered title for each number sent to
 * it, while the loop reads, edits and writes the same file. After each save its number is looked
 * for, and this goes on until enough of the hub's writes have succeeded.
 */
import { spawn } from "node:child_process";
import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { ConflictError, writeFiles } from "@gavrovesk/hub/design/write";
import { sha256 } from "@gavrovesk/hub/files";
import { expect, it } from "vitest";
import { DEMOS, rounds, scratch } from "../../../../testing/kicad.js";

// Saves the board under a new title for each line that it reads, and then says which.
const SAVER = `
import sys, pcbnew
board = pcbnew.LoadBoard(sys.argv[1])
print("ready", flush=True)
for line in sys.stdin:
    board.GetTitleBlock().SetTitle("save " + line.strip() + ".")
    pcbnew.SaveBoard(sys.argv[1], board, True)
    print(line.strip(), flush=True)
`;

/** The number of the save that a board holds; our own writes keep it. */
const saveIn = (text: string) => Number(/"save (\d+)\."/.exec(text)?.[1] ?? 0);

it("never loses a save of KiCad's that it had not read", async () => {
  const root = scratch("race");
  cpSync(join(DEMOS, "ecc83"), root, { recursive: true });
  const name = "ecc83-pp.kicad_pcb";
  const board = join(root, name);
  const script = join(scratch("python"), "saver.py");
  writeFileSync(script, SAVER);
  const kicad = spawn("python3", [script, board], { stdio: ["pipe", "pipe", "ignore"] });
  const lines = createInterface({ input: kicad.stdout })[Symbol.asyncIterator]();
  // Skips lines until the word comes; the end of the output means that the process is gone.
  const said = async (word: string) => {
    for (let line = await lines.next(); !line.done; line = await lines.next()) if (line.value === word) return;
    throw new Error("KiCad ended");
  };
  await said("ready");

  const wanted = rounds(50);
  const seen = new Set<number>();
  let written = 0;
  let conflicts = 0;
  for (let save = 1; written < wanted; save++) {
    kicad.stdin.write(`${save}\n`);
    let saving = true;
    const saved = said(String(save)).then(() => {
      saving = false;
    });
    while (saving) {
      // as the hub does: a board that is only half there is not edited
      const text = existsSync(board) ? readFileSync(board, "utf8") : "";
      if (!text.endsWith(")\n")) {
        // saving changes in a callback, so the loop must let the event loop read the saver's
        // output. Awaiting a promise that is already resolved would not do that.
        await new Promise(setImmediate);
        continue;
      }
      // With 0 writes done, a final ")\n" becomes ")\n\n"; with 1 it gets a single line end. The
      // title stays as it is, so saveIn still finds the number.
      const edited = text.replace(/\n*$/, written % 2 ? "\n" : "\n\n");
      try {
        // The hash is that of the text as read, so a write is a conflict if KiCad has replaced the
        // board since.
        await writeFiles(root, [{ path: name, data: edited, expect: sha256(text) }]);
        seen.add(saveIn(text));
        written++;
      } catch (error) {
        expect(error).toBeInstanceOf(ConflictError);
        conflicts++;
      }
    }
    await saved;
    const trash = join(root, ".gavrovesk/trash");
    const kept = () =>
      existsSync(trash)
        ? readdirSync(trash, { recursive: true, encoding: "utf8" }).filter((file) => file.endsWith("kicad_pcb"))
        : [];
    // A save is accounted for if it is still the board, if a successful write was based on it, or
    // if the trash holds it. seen grows only after writeFiles has returned, so a conflict does not
    // count.
    const found =
      saveIn(readFileSync(board, "utf8")) === save ||
      seen.has(save) ||
      kept().some((file) => saveIn(readFileSync(join(trash, file), "utf8")) === save);
    expect([save, found]).toEqual([save, true]);
    expect(readdirSync(root).filter((file) => file.includes(".vesk-"))).toEqual([]);
  }
  kicad.stdin.end();
  if (process.env.GAVROVESK_ROUNDS) console.log({ written, conflicts });
});
