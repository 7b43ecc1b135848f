// Runs every benchmark beside this file (or those whose names hold a word of the command line) and prints
// one table, row by row as they come. Each has a process of its own, so that none finds the code warm or
// the memory full from another.
import { fork } from "node:child_process";
import { once } from "node:events";
import { readdirSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Row } from "./bench.js";

/** For one benchmark. The longest, that of the idle hub, takes six minutes. */
const PATIENCE_MS = 20 * 60_000;
/** How wide the columns are at least: the rows are printed before the widest is known. */
const WIDTHS = [60, 34, 9, 10, 6, 9, 12];

if (process.send) {
  const { rows } = (await import(`./${process.argv[2]}`)) as { rows: () => Row[] | Promise<Row[]> };
  process.send(await rows(), () => process.exit());
} else await runAll(process.argv.slice(2));

async function runAll(wanted: string[]): Promise<void> {
  const files = readdirSync(new URL(".", import.meta.url))
    .filter((name) => name.endsWith(".bench.js") && (wanted.length === 0 || wanted.some((word) => name.includes(word))))
    .sort();
  const rows: Row[] = [];
  const failed: string[] = [];
  print(["what", "on", "ours", "target", "", "KiCad", "ours / KiCad"]);
  for (const file of files) {
    const child = fork(fileURLToPath(import.meta.url), [file], { serialization: "advanced", timeout: PATIENCE_MS });
    const [status] = await once(
      child.on("message", (its: Row[]) => {
        rows.push(...its);
        for (const row of its) print(cellsOf(row));
      }),
      "close",
    );
    if (status !== 0) failed.push(file);
  }
  const judged = rows.filter(({ under }) => under !== undefined);
  console.log(`\n${judged.filter(isMet).length} of ${judged.length} targets met.`);
  if (failed.length === 0) return;
  console.error(`Failed: ${failed.join(", ")}`);
  process.exitCode = 1;
}

function isMet({ ours, under }: Row): boolean {
  return under === undefined || ours < under;
}

function cellsOf(row: Row): string[] {
  const { what, on, ours, under, kicad, unit = "ms" } = row;
  const shown = (value: number) => `${value.toFixed(value < 10 && !Number.isInteger(value) ? 2 : 0)} ${unit}`;
  const target = under === undefined ? ["", ""] : [`< ${shown(under)}`, isMet(row) ? "met" : "MISSED"];
  return [what, on, shown(ours), ...target, ...(kicad ? [shown(kicad), (ours / kicad).toFixed(3)] : ["", ""])];
}

function print(cells: string[]): void {
  const padded = (cell: string, i: number) => (i < 2 ? cell.padEnd(WIDTHS[i]!) : cell.padStart(WIDTHS[i]!));
  console.log(cells.map(padded).join("  ").trimEnd());
}
