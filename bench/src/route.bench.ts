// Reading what stands in a track's way, and the searches, on demo boards. KiCad has no such search of its own.
import { readFileSync } from "node:fs";
import { BoardFile } from "@gavrovesk/kicad/board";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { connectPath, copperItems, obstacles } from "@gavrovesk/kicad/route";
import { routeStep } from "@gavrovesk/kicad/steproute";
import { DEMOS, type Row, time } from "./bench.js";

const rules = { clearance: () => 0.2, edge: 0.5 };

export function rows(): Row[] {
  const large = readFileSync(`${DEMOS}/vme-wren/vme-wren.kicad_pcb`, "utf8");
  const text = readFileSync(`${DEMOS}/video/video.kicad_pcb`, "utf8");
  const video = new BoardFile("video.kicad_pcb", text);
  const all = obstacles(video);
  const long = { net: "/TVRAM2", from: "U12.6", to: "U3.16", layer: "B.Cu", width: 0.2, corridor: 6 };

  const nets = ["/TVRAM2"];
  const edit = new TextEdit(text);
  for (const { net, node } of copperItems(video)) if (nets.includes(net ?? "")) edit.remove(node);
  const stripped = new BoardFile("video.kicad_pcb", edit.apply());
  const step = {
    nets,
    layers: ["F.Cu", "B.Cu"],
    viaBudget: 2,
    refs: [],
    geometry: new Map(),
    direction: new Map(),
    cost: { bend: 0.2, via: 2, against: 1.5 },
  };
  const on = "video.kicad_pcb";
  return [
    {
      what: "read a board's obstacles",
      on: "vme-wren.kicad_pcb, 70 MB",
      ours: time(() => obstacles(new BoardFile("vme-wren.kicad_pcb", large))),
    },
    { what: "search a connection over 2,000,000 states", on, ours: time(() => connectPath(video, all, long, rules)) },
    { what: "route a net of 9 pads in a step", on, ours: time(() => routeStep(stripped, step, rules), 1) },
  ];
}
