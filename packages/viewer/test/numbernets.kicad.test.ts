/*
 * Checks numberNets against pcbnew itself. A script has pcbnew load a board, save it in its own
 * format, load that copy and list the pads, tracks and zones that have a net name. The test then
 * runs numberNets on the same copy, parses the result and builds its own list of "uuid net" lines,
 * which must be equal.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { atoms, child, children, isList, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { numberNets } from "@gavrovesk/viewer/numbernets";
import { expect, test } from "vitest";
import { DEMOS, demoBoards, pcbnew, rounds, scratch } from "../../../testing/kicad.js";

const SAVE_AND_LIST = `
board = pcbnew.LoadBoard(sys.argv[1])
pcbnew.SaveBoard(sys.argv[2], board, True)
board = pcbnew.LoadBoard(sys.argv[2])
items = [*board.GetPads(), *board.GetTracks(), *board.Zones()]
# KiCad 10 writes no uuid for a teardrop, so zones are known by their nets alone.
name = lambda item: "zone" if item.GetClass() == "ZONE" else item.m_Uuid.AsString()
print(json.dumps(sorted(name(item) + " " + item.GetNetname() for item in items if item.GetNetname())))
`;

const boards = rounds(1) > 1 ? demoBoards() : [join(DEMOS, "pic_programmer/pic_programmer.kicad_pcb")];

test.each(boards)("every pad and copper item of %s, as this KiCad saves it, has the net that KiCad reads", (board) => {
  const saved = join(scratch("nets"), "saved.kicad_pcb");
  const theirs: string[] = JSON.parse(pcbnew(SAVE_AND_LIST, board, saved));
  const root = parseSexpr(numberNets(readFileSync(saved, "utf8")))!;
  const table = new Map(children(root, "net").map((net) => atoms(net) as [string, string]));
  const ours = root.items
    .filter(isList)
    .flatMap((item) =>
      item.name === "footprint" ? children(item, "pad") : /^(segment|arc|via|zone)$/.test(item.name) ? [item] : [],
    )
    .flatMap((item) => {
      // The item holds only the number of its net, and the name comes from the root's net table.
      // An item without a net, or whose net has an empty name, yields nothing, just as the script
      // filters by GetNetname().
      const net = table.get(atoms(child(item, "net"))[0] ?? "");
      return net ? `${item.name === "zone" ? "zone" : atoms(child(item, "uuid"))[0]} ${net}` : [];
    });
  // The plain sort goes by character codes, as Python's does; a locale's order would differ.
  expect(ours.sort()).toEqual(theirs);
});
