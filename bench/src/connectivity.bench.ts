// Reading what the copper of a board joins, for all nets and for one, beside KiCad's own way of doing it.
import { readFileSync } from "node:fs";
import { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { DEMOS, pcbnewTime, type Row, time } from "./bench.js";

export function rows(): Row[] {
  return ["video/video", "vme-wren/vme-wren"].flatMap((name) => {
    const file = `${DEMOS}/${name}.kicad_pcb`;
    const text = readFileSync(file, "utf8");
    const on = `${name.split("/")[1]}.kicad_pcb`;
    // The clock starts after `pcbnew` is imported, so KiCad's figure holds the loading and the
    // joining but not the start of Python.
    const kicad = pcbnewTime(
      "start = time.time()\nboard = pcbnew.LoadBoard(sys.argv[1])\nboard.BuildConnectivity()\n" +
        "board.GetConnectivity().GetUnconnectedCount(False)\nprint((time.time() - start) * 1000)",
      file,
    );
    // Gives a new board each time, so that every timed run reads the text again and can't use what
    // an earlier run worked out.
    const open = () => new BoardFile(file, text);
    const board = open();
    // Run once without the clock, so that whatever a board reads on first use is not part of the
    // last row.
    connectivity(board);
    return [
      {
        what: "read a board and what its copper joins",
        on,
        ours: time(() => connectivity(open())),
        kicad,
        under: 5000,
      },
      { what: "the same for its net GND", on, ours: time(() => connectivity(open(), ["GND"])) },
      { what: "what the copper of a read board joins", on, ours: time(() => connectivity(board)) },
    ];
  });
}
