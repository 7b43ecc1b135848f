/*
 * Holds our reading and writing of boards against KiCad's own, on its demo boards. The first test
 * needs no KiCad run: it takes numbers and pad layers from the files, puts them through our
 * conversions and expects the same text back. The other two ask KiCad's Python module, for layer
 * names by arguments and for pads through a JSON file that the script rewrites in place.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import {
  angleText,
  BoardFile,
  expandLayers,
  LAYER_IDS,
  mmText,
  padLayersText,
  padShape,
  shapeDistance,
  toIU,
} from "@gavrovesk/kicad/board";
import { atomsOf, child, childrenOf, walk } from "@gavrovesk/kicad/cst";
import type { Point } from "@gavrovesk/protocol/point";
import { expect, test } from "vitest";
import { demoBoards, pcbnew, random, rounds, scratch } from "../../../testing/kicad.js";

const read = (file: string) => new BoardFile(basename(file), readFileSync(file, "utf8"));

/**
 * Lists whose numbers are all lengths. "at" is not among them, since its third number is an angle.
 */
const LENGTHS = new Set(["start", "mid", "end", "center", "xy", "size", "width", "thickness", "clearance", "offset"]);

test("lengths, angles and pad layers are written as KiCad writes them", () => {
  const wrong = new Set<string>();
  // A set, so that a mismatch found on many boards is reported once.
  const check = (ours: string, theirs: string) => ours !== theirs && wrong.add(`${ours} for ${theirs}`);
  for (const file of demoBoards()) {
    const board = read(file);
    // Boards of other versions may still hold what those wrote.
    if (!/generator_version "(9|10)\.0"/.test(board.text.slice(0, 200))) continue;
    for (const footprint of childrenOf(board.root, "footprint"))
      for (const list of walk(footprint)) {
        const atoms = atomsOf(list).filter((atom) => list.name === "pad" || !Number.isNaN(Number(atom)));
        if (LENGTHS.has(list.name)) for (const atom of atoms) check(mmText(toIU(atom)), atom);
        if (list.name === "at") {
          for (const atom of atoms.slice(0, 2)) check(mmText(toIU(atom)), atom);
          if (atoms[2] !== undefined) check(angleText(Number(atoms[2])), atoms[2]);
        }
        if (list.name === "pad") {
          const layers = atomsOf(child(list, "layers"));
          // Joined texts are compared, so the order of the layers counts too.
          check(padLayersText(new Set(expandLayers(layers))).join(), layers.join());
        }
      }
  }
  expect([...wrong].slice(0, 20)).toEqual([]);
});

test("layer ids are KiCad's", () => {
  // One name is printed per id, in the order asked, which is the map's own order and so that of
  // its keys below.
  const names = pcbnew(
    "for id in sys.argv[1:]: print(pcbnew.LSET.Name(int(id)))",
    ...[...LAYER_IDS.values()].map(String),
  );
  expect(names.trim().split("\n")).toEqual([...LAYER_IDS.keys()]);
});

/**
 * Overwrites `at`, `net`, `box` and `hits` with KiCad's answers and passes the rest through. KiCad
 * counts in nanometres, hence the factor 1e6.
 */
const KICAD_PADS = `
boards = json.load(open(sys.argv[1]))
for board in boards:
    loaded = pcbnew.LoadBoard(board["file"])
    pads = {}
    for footprint in loaded.Footprints():
        for pad in footprint.Pads():
            pads[pad.m_Uuid.AsString()] = pad
    for asked in board["pads"]:
        pad = pads[asked["uuid"]]
        asked["at"] = [pad.GetPosition().x / 1e6, pad.GetPosition().y / 1e6]
        asked["net"] = pad.GetNetname()
        polygon = pcbnew.SHAPE_POLY_SET()
        pad.TransformShapeToPolygon(polygon, pcbnew.F_Cu, 0, 1000, pcbnew.ERROR_INSIDE)
        copper = polygon.BBox()
        asked["box"] = {"x1": copper.GetLeft() / 1e6, "y1": copper.GetTop() / 1e6}
        asked["box"] |= {"x2": copper.GetRight() / 1e6, "y2": copper.GetBottom() / 1e6}
        asked["hits"] = [pad.HitTest(pcbnew.VECTOR2I(round(x * 1e6), round(y * 1e6))) for x, y in asked["points"]]
json.dump(boards, open(sys.argv[1], "w"))
`;

test("pads lie where KiCad has them, on its nets and with its copper", () => {
  const next = random(106);
  /** Far enough from a pad's edge that roundings don't matter, in mm. */
  const clear = 0.01;
  const shapes = new Set<string>();
  const boards = demoBoards().map((file) => {
    const pads = read(file)
      .footprints()
      .flatMap((footprint) =>
        childrenOf(footprint.node, "pad").map((node, i) => {
          // Paired by position: the pads of a footprint must be in the order of their lists.
          const info = footprint.pads[i]!;
          const uuid = atomsOf(child(node, "uuid"))[0] ?? "";
          const copper = padShape(footprint, node);
          const hits: boolean[] = [];
          const points: Point[] = [];
          // A pad of 2 by 1 mm gets 3, so points fall up to 1.5 mm from its place along each axis,
          // some on copper and some beside it.
          const reach = 1.5 * Math.max(...info.size);
          for (let tries = 0; tries < 12; tries++) {
            const point: Point = [info.at[0] + (next() - 0.5) * reach, info.at[1] + (next() - 0.5) * reach];
            const around = [0, 1, 2, 3, 4, 5].map((k) =>
              shapeDistance(copper, [point[0] + clear * Math.cos(k), point[1] + clear * Math.sin(k)]),
            );
            // A hit only when the whole ring of six points around it is on copper.
            const hit = around.every((distance) => distance === 0);
            // Drops points too near the edge on either side: one on copper whose ring leaves it
            // has distance 0. A pad may thus keep fewer than 12.
            if (!hit && shapeDistance(copper, point) < clear) continue;
            points.push(point);
            hits.push(hit);
          }
          return { uuid, at: info.at, net: info.net ?? "", hits, points, shape: info.shape, box: info.box };
        }),
      )
      // Some boards use a uuid twice.
      .filter(({ uuid }, _, all) => uuid !== "" && all.filter((pad) => pad.uuid === uuid).length === 1);
    // A few of each shape on each board.
    const few = pads.filter(
      ({ shape }, i) => pads.slice(0, i).filter((pad) => pad.shape === shape).length < rounds(40),
    );
    for (const { shape } of few) shapes.add(shape);
    return { file, pads: few };
  });
  // Without this, demo boards lacking a shape would let the test pass with that shape unchecked.
  expect([...shapes]).toEqual(expect.arrayContaining(["circle", "custom", "oval", "rect", "roundrect"]));
  const exchange = join(scratch("pads"), "boards.json");
  writeFileSync(exchange, JSON.stringify(boards));
  pcbnew(KICAD_PADS, exchange);
  // Read only after the script has run; `boards` still holds our own values.
  const kicads = JSON.parse(readFileSync(exchange, "utf8")) as typeof boards;
  for (const [i, { file, pads }] of boards.entries())
    for (const [k, { box, ...pad }] of pads.entries()) {
      const { box: kicadBox, ...kicadPad } = kicads[i]!.pads[k]!;
      // Must match exactly, while the box, taken out above, is allowed a tolerance.
      expect(pad, `${file} ${pad.shape}`).toEqual(kicadPad);
      // KiCad's chords of an arc lie up to 0.005 mm inside it.
      for (const side of ["x1", "y1", "x2", "y2"] as const)
        expect(Math.abs(box[side] - kicadBox[side]), `${file} ${pad.shape} ${side}`).toBeLessThan(0.006);
    }
});
