// Editing boards by layout operations: many tracks added to a middling board, and one footprint moved on the largest.
import { readFileSync } from "node:fs";
import { BoardFile } from "@gavrovesk/kicad/board";
import { type BoardItemOp, editItems } from "@gavrovesk/kicad/pcbops";
import { DEMOS, pcbnewTime, type Row, time } from "./bench.js";

const MOVE = `
start = time.time()
board = pcbnew.LoadBoard(sys.argv[1])
board.FindFootprintByReference("IC45").Move(pcbnew.VECTOR2I(1000000, 0))
pcbnew.SaveBoard("/dev/null", board, True)
print((time.time() - start) * 1000)`;

export function rows(): Row[] {
  const read = (file: string) => new BoardFile(file, readFileSync(`${DEMOS}/${file}`, "utf8"));
  const video = "video/video.kicad_pcb";
  const nets = read(video).netNames();
  const segments = Array.from({ length: 1000 }, (_, i): BoardItemOp => {
    const layer = i % 2 ? "F.Cu" : "B.Cu";
    return { op: "track", net: nets[i % nets.length]!, segments: [{ from: [i, 0], to: [i, 9], width: 0.2, layer }] };
  });
  const large = "vme-wren/vme-wren.kicad_pcb";
  const move: BoardItemOp = { op: "move", ref: "IC45", by: [1, 0] };
  const turn: BoardItemOp = { op: "flip", ref: "IC45" };
  const open = read(large);
  return [
    { what: "add 1,000 tracks one by one", on: video, ours: time(() => editItems(read(video), segments)), under: 2000 },
    {
      what: "read the board and move a footprint",
      on: large,
      ours: time(() => editItems(read(large), [move])),
      kicad: pcbnewTime(MOVE, `${DEMOS}/${large}`),
      under: 2000,
    },
    { what: "move a footprint", on: large, ours: time(() => editItems(open, [move])) },
    { what: "flip a footprint", on: large, ours: time(() => editItems(open, [turn])) },
  ];
}
