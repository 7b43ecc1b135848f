// Reading the largest demo board and changing one item of it, beside KiCad's own loading of the same file.
import { readFileSync } from "node:fs";
import { BoardFile } from "@gavrovesk/kicad/board";
import { type CstList, child, childrenOf, parseCst } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { L } from "@gavrovesk/kicad/format";
import { DEMOS, pcbnewTime, type Row, time } from "./bench.js";

export function rows(): Row[] {
  const file = `${DEMOS}/vme-wren/vme-wren.kicad_pcb`;
  const text = readFileSync(file, "utf8");
  // Each UTF-16 unit beyond ASCII becomes one question mark, so both texts have the same length
  // and differ only in their characters. The ratio of the two times then shows what such
  // characters cost.
  const ascii = text.replace(/[^\x00-\x7f]/g, "?");
  const kicad = pcbnewTime(
    "start = time.time()\npcbnew.LoadBoard(sys.argv[1])\nprint((time.time() - start) * 1000)",
    file,
  );
  // Gives the whole text with footprint 700, counted from 0, moved. The list must come from
  // parsing this same `text`, which the edit is applied to. Each call starts from the unchanged
  // text, so runs don't add up.
  const moved = (list: CstList) => {
    const edit = new TextEdit(text);
    edit.replaceList(child(childrenOf(list, "footprint")[700]!, "at")!, L("at", 100, 100));
    return edit.apply();
  };
  const root = parseCst(text);
  const on = "vme-wren.kicad_pcb, 70 MB";
  // Kept in a variable since it is also a measure for others: if a parse takes 1,500 ms, an edit
  // with a parse after it must stay under 2,000.
  const parse = time(() => parseCst(text));
  const plain = time(() => parseCst(ascii));
  return [
    { what: "parse a board", on, ours: parse, kicad, under: kicad / 10 },
    { what: "  against the same with ASCII only", on, ours: parse / plain, unit: "times", under: 3 },
    { what: "change one item and parse", on, ours: time(() => parseCst(moved(root))), kicad, under: parse + 500 },
    { what: "change one item, give the bytes to write", on, ours: time(() => Buffer.from(moved(root))) },
    { what: "read all footprints", on, ours: time(() => new BoardFile(file, text).footprints()), kicad },
    {
      what: "read all pads",
      on,
      ours: time(() => new BoardFile(file, text).footprints().map(({ pads }) => pads)),
      kicad,
    },
    {
      what: "find and move a footprint",
      on,
      ours: time(() => {
        // Each run pays for two readings: one to find the footprint, and one of the edited text to
        // read its new place.
        const board = new BoardFile(file, text);
        const { node } = board.footprint("IC45")!;
        const edit = new TextEdit(text);
        edit.replaceList(child(node, "at")!, L("at", 100, 100));
        return new BoardFile(file, edit.apply()).footprint("IC45")!.at;
      }),
      kicad,
    },
  ];
}
