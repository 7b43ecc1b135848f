// A small project made with KiCad: an L-shaped feed from U1 to J1, and an antenna in tracks behind a π network.

import { join } from "node:path";
import { expect } from "vitest";
import { pcbnew, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { chat } from "../mcp/chat.js";

/**
 * The arguments of a check in MHz. The net's name has a leading slash because that is how KiCad
 * writes the label RF of the root sheet on the board.
 */
export const FEED = { net: "/RF", sweep_mhz: [2000, 3000], bands_mhz: [{ name: "ISM", start: 2400, stop: 2483.5 }] };
/**
 * Fed at L1.2, the pad on the antenna's side of the network, so the parts themselves stay out of
 * what is solved. The band is the feed's own object, so a change there applies to both.
 */
export const ANTENNA = { net: "/ANT", feed: "L1.2", sweep_mhz: [2000, 3000], band_mhz: FEED.bands_mhz[0]! };

/**
 * Python for KiCad's interpreter, which gets the board's path as its argument and saves over that
 * file. L1 is turned upright, which puts its pads at y = 114.485 and 113.515, where the tracks
 * end. The ground covers y from 110 to 122, so the antenna's track, which climbs to y = 104,
 * leaves it for the last 6 mm and along its arm. Its islands are kept when filling, whatever they
 * connect to.
 */
const LAYOUT = `
board = pcbnew.LoadBoard(sys.argv[1])
at = lambda x, y: pcbnew.VECTOR2I(pcbnew.FromMM(x), pcbnew.FromMM(y))
places = {"U1": (103, 119, 0), "J1": (109, 114, 0), "U2": (118, 119, 0), "C1": (120, 116, 0), "L1": (118, 114, 90), "C2": (120, 112.5, 0)}
for ref, (x, y, angle) in places.items():
    part = board.FindFootprintByReference(ref)
    part.SetPosition(at(x, y))
    part.SetOrientationDegrees(angle)
tracks = [
    ("/RF", [(103, 119), (109, 119), (109, 114)]),
    ("/SRC", [(118, 119), (118, 116), (118, 114.485)]), ("/SRC", [(118, 116), (119.52, 116)]),
    ("/ANT", [(118, 113.515), (118, 112.5), (118, 104), (127, 104)]), ("/ANT", [(118, 112.5), (119.52, 112.5)]),
]
for net, points in tracks:
    for a, b in zip(points, points[1:]):
        track = pcbnew.PCB_TRACK(board)
        track.SetStart(at(*a)); track.SetEnd(at(*b)); track.SetWidth(pcbnew.FromMM(0.35)); track.SetNet(board.FindNet(net))
        board.Add(track)
for drawing in list(board.GetDrawings()):
    board.Delete(drawing)
edge = pcbnew.PCB_SHAPE(board, pcbnew.SHAPE_T_RECT)
edge.SetStart(at(100, 100)); edge.SetEnd(at(134, 122)); edge.SetLayer(pcbnew.Edge_Cuts)
board.Add(edge)
ground = pcbnew.ZONE(board)
ground.SetLayer(pcbnew.In1_Cu); ground.SetNet(board.FindNet("GND")); ground.SetIslandRemovalMode(pcbnew.ISLAND_REMOVAL_MODE_NEVER)
ground.Outline().NewOutline()
for corner in [(100, 110), (134, 110), (134, 122), (100, 122)]:
    ground.Outline().Append(at(*corner))
board.Add(ground)
pcbnew.ZONE_FILLER(board).Fill(board.Zones())
pcbnew.SaveBoard(sys.argv[1], board, True)
`;

/** Answers its folder. */
export async function makeRadio(): Promise<string> {
  const { call, stage } = await chat({ design: scratch("empty"), kicads: KICADS });
  const pad = { lib: "Connector:TestPoint", footprint: "TestPoint:TestPoint_Pad_1.0x1.0mm" };
  const capacitor = { lib: "Device:C", footprint: "Capacitor_SMD:C_0402_1005Metric" };
  // Both shunts are DNP and the series part is 0R, so the π network starts out as a plain link.
  const parts = [
    { ...pad, ref: "U1" },
    { ...pad, ref: "J1" },
    { ...pad, ref: "U2" },
    { ...capacitor, ref: "C1", value: "DNP" },
    { lib: "Device:L", footprint: "Inductor_SMD:L_0402_1005Metric", ref: "L1", value: "0R", fields: { MPN: "OLD-0R" } },
    { ...capacitor, ref: "C2", value: "DNP" },
    { lib: "power:GND", as: "gnd" },
  ];
  const nets = {
    RF: ["U1.1", "J1.1"],
    SRC: ["U2.1", "C1.1", "L1.1"],
    ANT: ["L1.2", "C2.1"],
    GND: ["C1.2", "C2.2", "gnd.1"],
  };
  // Symbols go side by side, 25.4 mm apart. Placing comes before connecting, because the
  // connections name pins of parts that have to exist.
  const ops = [
    ...parts.map((part, i) => ({ op: "place", at: [50.8 + 25.4 * i, 76.2], ...part })),
    ...Object.entries(nets).map(([net, pins]) => ({ op: "connect", net, pins })),
  ];
  expect(await call("project_create", { name: "radio", layers: 4 })).toMatch(/^Created/);
  expect(await call("sch_edit", { ops })).toMatch(/^Saved/);
  // The sync brings the footprints and nets from the schematic to the board, and the layout script
  // looks both up by name, so it has to run last.
  expect(await call("pcb_edit", { ops: [{ op: "sync" }, { op: "stackup", count: 4 }] })).not.toMatch(/^✗/);
  pcbnew(LAYOUT, join(stage.root, "radio.kicad_pcb"));
  return stage.root;
}
