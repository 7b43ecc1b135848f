import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { type CstList, child, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { fchild, format, toForm } from "@gavrovesk/kicad/format";
import { randomUuid } from "@gavrovesk/kicad/util";
import { expect, test } from "vitest";
import { DEMOS, demoBoards, filesBelow, kicadCli, pcbnew, random, rounds, scratch } from "../../../testing/kicad.js";

const ENDINGS = [".kicad_pcb", ".kicad_sch", ".kicad_sym", ".kicad_mod"];

/** What KiCad 9 and 10 write otherwise than they usually do. */
const ODD = [
  "tinytapeout-demo.kicad_pcb", // the drawn texts of a render cache have one point a line
  "RoyalBlue54L-Feather.kicad_pcb", // some settings of pads lack their line breaks
];

/** A footprint among KiCad 10's demos with a bracket too many. */
const BROKEN = "CONN-SMD_5P-P0.50_HCTL_HC-FPC-05-09-5RLTAG.kicad_mod";

/** Whether KiCad 9 or 10 saved the file itself; other versions and scripts lay out theirs in their own ways. */
function isOwn(text: string): boolean {
  const header = text.slice(0, 300);
  const version = /\(generator_version "([\d.]+)"\)/.exec(header)?.[1];
  return Number(version) >= 9 && /\(generator "(pcbnew|eeschema|kicad_symbol_editor)"\)/.test(header);
}

test("what KiCad saved is written back byte for byte", () => {
  const next = random(9);
  const files = ["demos", "template", "symbols", "footprints"]
    .flatMap((dir) => ENDINGS.flatMap((ending) => filesBelow(join(DEMOS, "..", dir), ending)))
    .filter((file) => !ODD.includes(basename(file)))
    .map((file) => ({ file, order: next() }))
    .sort((a, b) => a.order - b.order);
  let checked = 0;
  for (const { file } of files) {
    if (checked === rounds(300)) break;
    const text = readFileSync(file, "utf8");
    if (!isOwn(text)) continue;
    checked++;
    if (basename(file) === BROKEN) {
      expect(() => parseCst(text)).toThrow("a second top-level list at byte 3273");
      continue;
    }
    const root = parseCst(text);
    // Item by item, since the forms of the largest board would fill the memory.
    const changed = root.items.find(
      (item) => item.kind === "list" && format(toForm(text, item), 1) !== textOf(text, item),
    );
    expect(changed && textOf(text, changed).slice(0, 200), file).toBeUndefined();
    if (text.length < 1e7) expect(`${format(toForm(text, root))}\n` === text, file).toBe(true);
  }
  expect(checked).toBeGreaterThan(200);
});

/** Random edits of the items that a text has most of. Answers how many tracks or wires the text then has. */
function change(edit: TextEdit, kind: string, next: () => number): number {
  const items = parseCst(edit.text).items.filter((item): item is CstList => item.kind === "list");
  let count = 0;
  for (const item of items) {
    if (item.name !== kind) continue;
    count++;
    const copy = () => {
      const form = toForm(edit.text, item);
      const uuid = fchild(form, "uuid");
      if (uuid) uuid.items = [{ atom: `"${randomUuid()}"` }];
      count++;
      return form;
    };
    const choice = next() * 40;
    if (choice < 1) edit.insertAfter(item, copy());
    else if (choice < 2) edit.insertBefore(item, copy());
    else if (choice < 3) edit.replaceList(item, toForm(edit.text, item));
    else if (choice < 4) edit.replace(child(item, "uuid")!, `(uuid "${randomUuid()}")`);
    else if (choice < 6) {
      edit.remove(item);
      count--;
    }
  }
  return count;
}

/** The edited text, computed from the bytes of the old one. */
function spliced({ text, splices, eol }: TextEdit): Buffer {
  const old = Buffer.from(text);
  const parts: Buffer[] = [];
  let done = 0;
  for (const splice of splices.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    parts.push(old.subarray(done, splice.start), Buffer.from(splice.text.replaceAll("\n", eol)));
    done = splice.end;
  }
  return Buffer.concat([...parts, old.subarray(done)]);
}

test("random edits leave every other byte alone, and KiCad reads the result", () => {
  const next = random(10);
  const boards = demoBoards();
  const sheets = filesBelow(DEMOS, ".kicad_sch").filter((file) => isOwn(readFileSync(file, "utf8")));
  const dir = scratch("edits");
  const written: { file: string; tracks: number }[] = [];
  for (let round = 0; round < rounds(10); round++) {
    const onBoard = round % 2 === 0;
    const from = onBoard ? boards : sheets;
    const source = from[Math.floor(next() * from.length)]!;
    const text = readFileSync(source, "utf8");
    const edit = new TextEdit(next() < 0.3 ? text.replace(/\r?\n/g, "\r\n") : text);
    const tracks = change(edit, onBoard ? "segment" : "wire", next);
    const result = edit.apply();
    expect(Buffer.from(result).equals(spliced(edit)), source).toBe(true);
    const file = join(dir, `${round}${source.slice(-10)}`);
    writeFileSync(file, result);
    const kind = onBoard ? "segment" : "wire";
    const items = parseCst(result).items.filter((item) => item.kind === "list" && item.name === kind);
    expect(items, source).toHaveLength(tracks);
    if (onBoard) written.push({ file, tracks });
    else kicadCli("sch", "export", "netlist", "-o", join(dir, "out.net"), file);
  }
  const counts = pcbnew(
    `
for file in sys.argv[1:]:
    board = pcbnew.LoadBoard(file)
    tracks = board.Tracks()
    print(file, sum(tracks[i].Type() == pcbnew.PCB_TRACE_T for i in range(len(tracks))))
`,
    ...written.map(({ file }) => file),
  );
  expect(counts.match(/^\/.*$/gm)).toEqual(written.map(({ file, tracks }) => `${file} ${tracks}`));
});
