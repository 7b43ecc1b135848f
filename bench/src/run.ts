// Runs every benchmark beside this file (or those whose names hold a word of the command line) and prints one table.
import { readdirSync } from "node:fs";
import type { Row } from "./bench.js";

const wanted = process.argv.slice(2);
const files = readdirSync(new URL(".", import.meta.url))
  .filter((name) => name.endsWith(".bench.js") && (wanted.length === 0 || wanted.some((word) => name.includes(word))))
  .sort();

const ms = (value: number | undefined) => (value === undefined ? "" : value.toFixed(value < 10 ? 2 : 0));
const table: string[][] = [["what", "on", "ours, ms", "KiCad, ms", "ours / KiCad"]];
for (const file of files) {
  const { rows } = (await import(`./${file}`)) as { rows: () => Row[] | Promise<Row[]> };
  for (const { what, on, ours, kicad } of await rows())
    table.push([what, on, ms(ours), ms(kicad), kicad ? (ours / kicad).toFixed(3) : ""]);
}
const widths = table[0]!.map((_, column) => Math.max(...table.map((row) => row[column]!.length)));
for (const row of table)
  console.log(row.map((cell, i) => (i < 2 ? cell.padEnd(widths[i]!) : cell.padStart(widths[i]!))).join("  "));
