import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseCst, textOf } from "@gavrovesk/kicad/cst";
import { EditError } from "@gavrovesk/kicad/errors";
import { editSheet, netsCalled, type SheetOp } from "@gavrovesk/kicad/ops";
import { key, ownRefs, pointAt, properties, symbolPins } from "@gavrovesk/kicad/schematic";
import { boxAround } from "@gavrovesk/kicad/sheettexts";
import { bodyBox } from "@gavrovesk/kicad/swap";
import { type Box, boxesMeet, commonBox, grow } from "@gavrovesk/protocol/box";
import { expect, test } from "vitest";
import { copyOf, kicadCli, kicadMajor, random, rounds } from "../../../testing/kicad.js";
import { broken, type Design, librarySymbols, type Netlist, netlistOf, readDesign, writeSheets } from "./design.js";

/** Root sheets whose designs KiCad reads within a second or two. */
const DESIGNS = [
  "complex_hierarchy/complex_hierarchy.kicad_sch",
  "ecc83/ecc83-pp.kicad_sch",
  "simulation/ibis/ibis.kicad_sch",
  "simulation/subsheets/mainsheet.kicad_sch",
  "simulation/power_supplies/boost/smps-com.kicad_sch",
  "pic_programmer/pic_programmer.kicad_sch",
  "video/video.kicad_sch",
  "stickhub/StickHub.kicad_sch",
];

const LIBRARY = librarySymbols(
  "Device:C",
  "Device:D_TVS",
  "Device:R",
  "Device:R_Potentiometer",
  "Diode:2BZX84Cxx",
  "Diode:BAV99",
  "Amplifier_Operational:LM358",
  "power:GND",
  "power:+3V3",
  "power:PWR_FLAG",
  "Connector:Screw_Terminal_01x04",
);

function open(path: string): Design {
  const cut = path.lastIndexOf("/");
  return readDesign(join(copyOf(path.slice(0, cut)), path.slice(cut + 1)));
}

/** The design as this KiCad saves it; only KiCad 10 can do that without a screen. */
function saved(design: Design): Design {
  if (kicadMajor() < 10) return design;
  for (const sheet of design.project.sheets.keys()) kicadCli("sch", "upgrade", "--force", join(design.dir, sheet));
  return readDesign(join(design.dir, design.root));
}

/** Operations that a careful person could ask for, and the existing parts and pins they concern. */
function somethingToDo(design: Design, file: string, netlist: Netlist, rnd: () => number, round: number) {
  const pick = <T>(list: readonly T[]): T | undefined => list[Math.floor(rnd() * list.length)];
  const sheet = design.project.sheet(file);
  const paths = design.project.instancePaths(file);
  const points = sheet.connectionPoints();
  const ends = new Map<string, number>();
  for (const [a, b] of sheet.segments()) for (const end of [key(a), key(b)]) ends.set(end, (ends.get(end) ?? 0) + 1);
  const pins = sheet.symbols().flatMap((sym) => {
    const lib = sheet.placedLib(sym);
    const ref = ownRefs(sym, paths)[0] ?? "";
    return lib && netlist.parts.has(ref)
      ? symbolPins(sym, lib)
          .filter(({ type }) => type !== "no_connect") // KiCad never joins these to a net
          .map((pin) => ({ sym, pin, id: `${ref}.${pin.number}`, ref, refs: ownRefs(sym, paths) }))
      : [];
  });
  const alone = pins.filter(({ id }) => (netlist.nets.get(netlist.pins.get(id) ?? "")?.length ?? 0) === 1);
  // Two nets that share their last part cannot both be joined by a label of one sheet: KiCad's netlist refuses that.
  const namesakes = (net: string) => [...netlist.nets.keys()].filter((other) => lastPart(other) === lastPart(net));
  const nets = [...new Set(pins.map(({ id }) => netlist.pins.get(id) ?? ""))].filter(
    (net) => net !== "" && !/^unconnected-|[\s()]/.test(net) && namesakes(net).length === 1,
  );
  const ops: SheetOp[] = [];
  const touched = new Set<string>();
  const turn = () => ({
    rotation: pick([0, 90, 180, 270])!,
    mirror: pick([undefined, "x" as const, "y" as const]),
  });
  let column = 0;
  const at = () => [635 + 25.4 * column++, 25.4 + round * 25.4] as [number, number];

  /** The pins of parts drawn in one unit: an operation moves or deletes one unit only. */
  const single = () =>
    pins.filter(({ ref, sym }) => !touched.has(ref) && !pins.some((other) => other.ref === ref && other.sym !== sym));

  const choices: (() => void)[] = [
    () => {
      const handle = `part${column}`;
      ops.push({ op: "place", lib: pick(["Device:R", "Device:R_Potentiometer"])!, at: at(), as: handle, ...turn() });
      const net = pick(nets);
      if (net) ops.push({ op: "connect", net, pins: [`${handle}.1`] });
      ops.push({ op: "connect", net: `NEW_${round}`, pins: [`${handle}.2`], global: rnd() < 0.5 });
    },
    () => {
      const ref = `U${900 + round * 10 + column}`;
      ops.push({ op: "place", lib: "Amplifier_Operational:LM358", at: at(), ref, unit: 2, value: "DUAL", ...turn() });
      ops.push({ op: "place", lib: "Amplifier_Operational:LM358", at: at(), ref, unit: 1, as: `${ref}a`, ...turn() });
      ops.push({ op: "connect", net: pick(nets) ?? "OUT", pins: [`${ref}.1`] });
      ops.push({ op: "no_connect", pin: `${ref}.7` });
    },
    () => {
      const handle = `power${column}`;
      const lib = pick(["power:GND", "power:PWR_FLAG"])!;
      ops.push({ op: "place", lib, at: at(), as: handle, ...turn() });
      ops.push({ op: "connect", net: "GND", pins: [`${handle}.1`] });
    },
    () => {
      const [x, y] = at();
      const [a, b] = [`a${column}`, `b${column}`];
      ops.push({ op: "place", lib: "Device:R", at: [x, y], as: a });
      ops.push({ op: "place", lib: "Device:R", at: [x + 12.7, y], as: b });
      ops.push({
        op: "wire",
        points: [
          [x, y + 3.81],
          [x, y + 7.62],
          [x + 12.7, y + 7.62],
          [x + 12.7, y + 3.81],
        ],
      });
      ops.push({
        op: "wire",
        points: [
          [x + 5.08, y + 7.62],
          [x + 5.08, y + 10.16],
        ],
      });
      ops.push({ op: "junction", at: [x + 5.08, y + 7.62] });
      ops.push({ op: "label", name: `JOINED_${round}_${column}`, at: [x + 5.08, y + 10.16], rotation: 270 });
      column++;
    },
    () => {
      const pin = pick(alone.filter(({ ref }) => !touched.has(ref)));
      const net = pick(nets);
      if (!pin || !net) return;
      for (const ref of pin.refs) touched.add(ref);
      ops.push({ op: "disconnect", pin: pin.id }, { op: "connect", net, pins: [pin.id] });
    },
    () => {
      // A pin with two wires, or another pin right on it, has to be cleared by hand.
      const free = pins.filter(({ pin, ref }) => {
        const there = points.get(key(pin.at)) ?? [];
        const others = there.filter((what) => /^(pin|sheet pin|junction)/.test(what));
        return !touched.has(ref) && others.length === 1 && (ends.get(key(pin.at)) ?? 0) <= 1;
      });
      const pin = pick(free);
      if (!pin) return;
      for (const ref of pin.refs) touched.add(ref);
      ops.push({ op: "disconnect", pin: pin.id });
      const net = pick(nets);
      if (net && rnd() < 0.5) ops.push({ op: "connect", net, pins: [pin.id] });
    },
    () => {
      const pin = pick(single());
      if (!pin) return;
      for (const ref of pin.refs) touched.add(ref);
      ops.push({ op: "delete", target: pin.ref });
    },
    () => {
      const pin = pick(single());
      if (!pin) return;
      for (const ref of pin.refs) touched.add(ref);
      ops.push({ op: "move", target: pin.ref, at: at(), rotation: turn().rotation });
      const net = pick(nets);
      if (net) ops.push({ op: "connect", net, pins: [pin.id] });
    },
    () => {
      const pin = pick(pins.filter(({ ref }) => !touched.has(ref)));
      if (!pin) return;
      ops.push({ op: "set_fields", target: pin.ref, fields: { Note: `checked “${round}”`, Datasheet: "~" } });
      ops.push({ op: "set_flags", target: pin.ref, dnp: rnd() < 0.5, in_bom: rnd() < 0.5 });
    },
  ];
  const accepted: SheetOp[] = [];
  while (accepted.length < 6) {
    ops.length = 0;
    pick(choices)!();
    try {
      const context = { library: LIBRARY, pinNets: netlist.pins };
      editSheet(design.project, file, [...accepted, ...ops], context);
      accepted.push(...ops);
    } catch (error) {
      if (!(error instanceof EditError)) throw error;
    }
  }
  return { ops: accepted, touched };
}

const lastPart = (net: string) => net.slice(net.lastIndexOf("/") + 1);

/**
 * How the pins outside an edit hang together: the named nets by name, the others by their pins. Of a name only the last
 * part counts, since a net that gets a label on a higher sheet is named after that one.
 */
function outside(netlist: Netlist, isOutside: (ref: string) => boolean): string[] {
  return [...netlist.nets]
    .map(([name, pins]) => {
      const own = pins.filter((pin) => isOutside(pin.slice(0, pin.lastIndexOf("."))));
      return own.length === 0
        ? ""
        : `${/^(Net-|unconnected-)\(/.test(name) ? "" : lastPart(name)}: ${own.sort().join(" ")}`;
    })
    .filter((net) => net !== "")
    .sort();
}

/** A sheet's items in their order. */
function items(text: string): string[] {
  return parseCst(text).items.map((item) => textOf(text, item));
}

test("random edits keep their promises and leave the rest of the netlist alone", () => {
  const total = rounds(12);
  const rnd = random(4);
  let done = 0;
  for (let d = 0; done < total; d++) {
    let design = saved(open(DESIGNS[d % DESIGNS.length]!));
    let before = netlistOf(design);
    const files = [...design.project.sheets.keys()].filter((file) => design.project.instancePaths(file).length > 0);
    for (let i = 0; i < Math.ceil(total / DESIGNS.length / 6) && done < total; i++) {
      const file = files[Math.floor(rnd() * files.length)]!;
      const { ops, touched } = somethingToDo(design, file, before, rnd, i + 1);
      const result = editSheet(design.project, file, ops, { library: LIBRARY, pinNets: before.pins });
      design = writeSheets(design, result.files);
      const after = netlistOf(design);
      const about = `${design.root} ${file} ${JSON.stringify(ops)}`;
      expect(broken(result.expect, after), about).toEqual([]);
      const isOutside = (ref: string) => before.parts.has(ref) && !touched.has(ref);
      expect(outside(after, isOutside), about).toEqual(outside(before, isOutside));
      if (kicadMajor() >= 10) {
        const written = result.files.get(file)!;
        kicadCli("sch", "upgrade", "--force", join(design.dir, file));
        expect(items(readFileSync(join(design.dir, file), "utf8")), about).toEqual(items(written));
        writeSheets(design, result.files);
      }
      before = after;
      done += ops.length;
    }
  }
});

// ibis and smps-com keep the references of the projects that they were copied from, pic_programmer has parts whose
// first unit in the file is not the lowest.
test.each([
  "simulation/ibis/ibis.kicad_sch",
  "simulation/power_supplies/boost/smps-com.kicad_sch",
  "pic_programmer/pic_programmer.kicad_sch",
])("fields set in %s show on the part they were set on", (path) => {
  const design = open(path);
  const file = design.root;
  const sheet = design.project.sheet(file);
  const paths = design.project.instancePaths(file);
  const refs = new Set(sheet.symbols().flatMap((sym) => ownRefs(sym, paths)));
  const ops = [...refs]
    .filter((ref) => !ref.startsWith("#"))
    .map((target): SheetOp => ({ op: "set_fields", target, fields: { Value: `value of ${target}` } }));
  const { parts } = netlistOf(writeSheets(design, editSheet(design.project, file, ops, { library: LIBRARY }).files));
  expect(parts.size).toBeGreaterThan(10);
  for (const [ref, fields] of parts)
    if (refs.has(ref)) expect(fields.get("Value")).toBe(`value of ${ref}`);
    else expect(fields.get("Value")).not.toMatch(/^value of/);
});

test("a pin joins the net that power symbols give a name, whatever KiCad calls it", () => {
  const design = open("video/video.kicad_sch");
  const { pins, nets } = netlistOf(design);
  expect(nets.has("VCC")).toBe(false);
  expect(netsCalled(design.project, pins, "VCC")).toEqual(["+5V"]);
  // one sheet has such symbols, the other has none
  for (const sheet of ["pal-ntsc.kicad_sch", "modul.kicad_sch"]) {
    const ops: SheetOp[] = [
      { op: "place", lib: "Device:R", at: [25.4, 25.4], as: "r" },
      { op: "connect", net: "VCC", pins: ["r.1"] },
    ];
    const {
      expect: promises,
      files,
      summary,
    } = editSheet(design.project, sheet, ops, { library: LIBRARY, pinNets: pins });
    expect(summary.join()).toMatch(/to VCC \(power symbol\), which KiCad calls \+5V/);
    const after = netlistOf(writeSheets(design, files));
    expect(broken(promises, after)).toEqual([]);
    const { ref } = promises.find(({ kind }) => kind === "pin-on-net")!;
    expect(after.pins.get(`${ref}.1`)).toBe("+5V");
  }
  // but not on a sheet whose own label has the name
  const edit = (on: Design, ...ops: SheetOp[]) =>
    editSheet(on.project, on.root, ops, { library: LIBRARY, pinNets: netlistOf(on).pins });
  const place = (as: string, x: number): SheetOp => ({ op: "place", lib: "Device:R", at: [x, 25.4], as });
  const labeled = edit(design, place("r", 25.4), { op: "label", name: "VCC", at: [25.4, 21.59] });
  const own = writeSheets(design, labeled.files);
  const { files, summary } = edit(own, place("s", 38.1), { op: "connect", net: "VCC", pins: ["s.1"] });
  expect(summary.at(-1)).toBe("connected s.1 to VCC");
  expect([...netlistOf(writeSheets(own, files)).pins].filter(([, net]) => net === "/VCC")).toHaveLength(2);
});

test("a pin joins a net that its sheet draws under another name", () => {
  const design = open("video/video.kicad_sch");
  const { pins } = netlistOf(design);
  const result = editSheet(
    design.project,
    "modul.kicad_sch",
    [
      { op: "place", lib: "Device:R", at: [25.4, 25.4], as: "r" },
      { op: "connect", net: "/BLUE_OUT", pins: ["r.1"] },
    ],
    { library: LIBRARY, pinNets: pins },
  );
  const promise = result.expect.find(({ kind }) => kind === "pin-on-net");
  expect(promise).toMatchObject({ anyName: true, beside: expect.stringMatching(/^[A-Z]+\d+\.\w+$/) });
  const after = netlistOf(writeSheets(design, result.files));
  expect(broken(result.expect, after)).toEqual([]);
});

test("the name of a supply lies beside its symbol where that is turned to its side", () => {
  const design = open("ecc83/ecc83-pp.kicad_sch");
  const supply: SheetOp = { op: "place", lib: "power:+3V3", at: [700, 90] };
  const ops = [90, 270].flatMap((rotation): SheetOp[] => [
    { op: "place", lib: "Device:R", at: [635, rotation], rotation, as: `r${rotation}` },
    { op: "connect", net: "GND", pins: [`r${rotation}.1`] },
    { op: "connect", net: "+3V3", pins: [`r${rotation}.2`] },
  ]);
  const context = { library: LIBRARY, pinNets: netlistOf(design).pins };
  writeSheets(design, editSheet(design.project, design.root, [supply, ...ops], context).files);
  kicadCli("sch", "export", "svg", "-o", design.dir, join(design.dir, design.root));
  const plot = readFileSync(join(design.dir, "ecc83-pp.svg"), "utf8");
  const names = [...plot.matchAll(/<desc>(GND|\+3V3)<\/desc>(.*?)<\/g>/gs)].flatMap(([, name, strokes]) => {
    const points = [...strokes!.matchAll(/([\d.]+) ([\d.]+)\n/g)];
    const [x, y] = [1, 2].map((i) => points.map((point) => Number(point[i]) - (i === 1 ? 635 : 0)));
    const lies = Math.max(...y!) - Math.min(...y!) < 1.5;
    // the wire out of the resistor's pin ends at 6.35 mm, the symbol 2.54 mm further
    const side = Math.max(...x!) < -8.5 ? "left" : Math.min(...x!) > 8.5 ? "right" : "over the symbol";
    return Math.abs(x![0]!) < 30 ? [`${name} ${lies ? "lies" : "stands"} ${side}`] : [];
  });
  expect(names.sort()).toEqual(["+3V3 lies left", "+3V3 lies right", "GND lies left", "GND lies right"]);
});

/** Where a plot's texts lie, each with its text. KiCad plots those on a symbol's pin or beside a filled body twice. */
const textsIn = (plot: string): [text: string, box: Box][] =>
  [...plot.matchAll(/<desc>([^<]+)<\/desc>(.*?)<\/g>/gs)].map(([, text = "", strokes = ""]) => {
    const points = [...strokes.matchAll(/([\d.]+) ([\d.]+)\n/g)].map(([, x, y]) => ({ x: Number(x), y: Number(y) }));
    return [text, boxAround(points)];
  });

test("the texts of parts that are turned to their side lie flat, and on nothing", () => {
  const design = open("ecc83/ecc83-pp.kicad_sch");
  const parts = ["C", "R", "D_TVS", "C"].flatMap((name, column) =>
    ([90, 270] as const).flatMap((rotation, i) =>
      [undefined, "x" as const, "y" as const].map((mirror, j) => {
        const row = i * 3 + j;
        const ref = `${name[0]}9${column}${row}`;
        const at: [number, number] = [635 + 25.4 * column, 50.8 + 7.62 * row];
        return { lib: `Device:${name}`, ref, value: `47uF ${column}${row}V`, at, rotation, mirror };
      }),
    ),
  );
  // The last column is placed upright, and turned afterwards.
  const place = parts.map(({ rotation, ...part }): SheetOp => {
    return { op: "place", ...part, ...(part.at[0] < 711 && { rotation }) };
  });
  const turn = parts.slice(-6).map(({ ref, at, rotation }): SheetOp => ({ op: "move", target: ref, at, rotation }));
  const context = { library: LIBRARY, pinNets: netlistOf(design).pins };
  const { project } = writeSheets(design, editSheet(design.project, design.root, [...place, ...turn], context).files);
  kicadCli("sch", "export", "svg", "-o", design.dir, join(design.dir, design.root));
  const plot = readFileSync(join(design.dir, "ecc83-pp.svg"), "utf8");
  const named = new Set(parts.flatMap(({ ref, value }) => [ref, value]));
  const texts = new Map(textsIn(plot).filter(([text]) => named.has(text)));
  expect(texts.size).toBe(named.size);
  const sheet = project.sheet(design.root);
  const drawn = sheet.symbols().flatMap((symbol) => {
    const library = sheet.placedLib(symbol)!;
    const body = bodyBox(symbol, library)!;
    const { x, y } = pointAt(symbol);
    const pins = symbolPins(symbol, library).map(({ at }): Box => boxAround([at, { x: (x + at.x) / 2, y }]));
    return x < 600 ? [] : [...pins, { x1: body.x0, y1: body.y0, x2: body.x1, y2: body.y1 }];
  });
  const faults = [...texts].flatMap(([name, box], i) => {
    const over = [...[...texts.values()].slice(i + 1), ...drawn].some((other) => {
      const { x1, y1, x2, y2 } = commonBox(box, other);
      return Math.min(x2 - x1, y2 - y1) >= 0;
    });
    return [...(box.y2 - box.y1 > 2 ? [`${name} stands`] : []), ...(over ? [`${name} lies on something`] : [])];
  });
  expect(faults).toEqual([]);
});

test("a supply pin that each unit of its part draws is taken off at all of them", () => {
  const design = open("pic_programmer/pic_programmer.kicad_sch");
  const before = netlistOf(design).pins;
  const ops: SheetOp[] = [{ op: "disconnect", pin: "U2.14" }];
  const after = netlistOf(
    writeSheets(design, editSheet(design.project, design.root, ops, { library: LIBRARY, pinNets: before }).files),
  ).pins;
  const changed = [...before].filter(([pin, net]) => after.get(pin) !== net).map(([pin]) => pin);
  expect([changed, after.get("U2.14")]).toEqual([["U2.14"], expect.stringMatching(/^unconnected-/)]);
});

test("no pin is found by a name that the symbol's own drawing denies", () => {
  const design = open("ecc83/ecc83-pp.kicad_sch");
  const connect =
    (pin: string, lib = "Diode:BAV99") =>
    () => {
      const place: SheetOp = { op: "place", lib, at: [635, 90], as: "d" };
      const ops: SheetOp[] = [place, { op: "connect", net: "GND", pins: [`d.${pin}`] }];
      return editSheet(design.project, design.root, ops, { library: LIBRARY, pinNets: netlistOf(design).pins });
    };
  expect(connect("A")).toThrow(
    "“d.A” may be another pin than its name says. Write its number: d.1 (K), d.2 (A), d.3 (K).",
  );
  expect(connect("2")).not.toThrow();
  // The one anode of a pair that has it in common is surely that; its cathodes are two.
  expect(connect("A", "Diode:2BZX84Cxx")).not.toThrow();
  expect(connect("K", "Diode:2BZX84Cxx")).toThrow("d.1 (K), d.2 (K), d.3 (A)");
});

test.each([
  ["GND first", [1, 0, 2, 3]],
  ["labels first", [0, 2, 1, 3]],
])("what names the pins of a connector can be read, %s", (_, order) => {
  const design = open("ecc83/ecc83-pp.kicad_sch");
  const nets = ["INPUT_A", "GND", "OUT_B", "+3V3"];
  const supply: SheetOp = { op: "place", lib: "power:+3V3", at: [400, 90] };
  const ops = [0, 90, 180, 270].flatMap((rotation): SheetOp[] => [
    { op: "place", lib: "Connector:Screw_Terminal_01x04", value: "J", at: [635 + rotation, 90], rotation, as: "j" },
    ...order.map((i): SheetOp => ({ op: "connect", net: nets[i]!, pins: [`j.${i + 1}`] })),
  ]);
  const context = { library: LIBRARY, pinNets: netlistOf(design).pins };
  const { project } = writeSheets(design, editSheet(design.project, design.root, [supply, ...ops], context).files);
  kicadCli("sch", "export", "svg", "-o", design.dir, join(design.dir, design.root));
  const plot = readFileSync(join(design.dir, "ecc83-pp.svg"), "utf8");
  const drawn = new Map<string, Box>();
  for (const [name, box] of textsIn(plot)) {
    if (nets.includes(name) && box.x1 > 600) drawn.set(`${name} at ${box.x1}, ${box.y1}`, box);
  }
  expect(drawn.size).toBe(16);
  const sheet = project.sheet(design.root);
  for (const symbol of sheet.symbols().filter((each) => pointAt(each).x > 600)) {
    const { x0, y0, x1, y1 } = bodyBox(symbol, sheet.placedLib(symbol)!)!;
    drawn.set(`${properties(symbol).get("Reference")} at ${x0}, ${y0}`, { x1: x0, y1: y0, x2: x1, y2: y1 });
  }
  expect(covered(drawn, nets)).toEqual([]);
});

test("what names a pin that is wired can be read, and joins what it is drawn on", () => {
  const design = open("ecc83/ecc83-pp.kicad_sch");
  const supply: SheetOp = { op: "place", lib: "power:+3V3", at: [400, 90] };
  const nets = ["GATE", "+3V3", "GND"];
  const part = (as: string, x: number, y: number, rotation = 0): SheetOp => {
    return { op: "place", lib: "Device:R", at: [x, y], rotation, as, value: "100k" };
  };
  const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
  // a row whose wire has a branch, and a column
  const ops = nets.flatMap((net, i): SheetOp[] => {
    const x = 635 + 76.2 * i;
    const [a, b, c, d, e] = ["a", "b", "c", "d", "e"].map((name) => `${name}${i}`);
    return [
      ...[part(a!, x, 90, 90), part(b!, x + 22.86, 90, 90), part(c!, x + 12.7, 97.62)],
      wire([x + 3.81, 90], [x + 12.7, 90], [x + 19.05, 90]),
      wire([x + 12.7, 90], [x + 12.7, 93.81]),
      ...[part(d!, x, 120), part(e!, x, 135.24)],
      wire([x, 123.81], [x, 131.43]),
      ...[`${a}.2`, `${d}.2`].map((pin): SheetOp => ({ op: "connect", net, pins: [pin] })),
    ];
  });
  const context = { library: LIBRARY, pinNets: netlistOf(design).pins };
  const edited = editSheet(design.project, design.root, [supply, ...ops], context);
  // nothing is told to lie or end where it shouldn't, but for the room that it is given beside the sheet
  expect(edited.summary.filter((line) => !/^(placed|drew|connected|outside the sheet’s frame:) /.test(line))).toEqual(
    [],
  );
  const written = writeSheets(design, edited.files);
  expect(broken(edited.expect, netlistOf(written))).toEqual([]);
  kicadCli("sch", "export", "svg", "-o", design.dir, join(design.dir, design.root));
  const plot = readFileSync(join(design.dir, "ecc83-pp.svg"), "utf8");
  const names = textsIn(plot).filter(([name, box]) => nets.includes(name) && box.x1 > 600);
  const drawn = new Map(names.map(([name, box]) => [`${name} at ${box.x1}, ${box.y1}`, box]));
  expect(drawn.size).toBe(6);
  const sheet = written.project.sheet(design.root);
  for (const symbol of sheet.symbols().filter((each) => pointAt(each).x > 600)) {
    const { x0, y0, x1, y1 } = bodyBox(symbol, sheet.placedLib(symbol)!)!;
    drawn.set(`${properties(symbol).get("Reference")} at ${x0}, ${y0}`, { x1: x0, y1: y0, x2: x1, y2: y1 });
  }
  const isCrossed = ([, box]: [string, Box]) =>
    sheet.segments().some((ends) => boxesMeet(grow(box, -0.15), boxAround(ends)));
  expect([...covered(drawn, nets), ...[...drawn].filter(isCrossed)]).toEqual([]);
});

/** Which of some texts and bodies lie on each other. */
const covered = (drawn: ReadonlyMap<string, Box>, texts: readonly string[]): string[] =>
  [...drawn].flatMap(([name, box], i) =>
    [...drawn].slice(i + 1).flatMap(([other, its]) => {
      const { x1, y1, x2, y2 } = commonBox(box, its);
      // Texts need a gap; a symbol's body and a text may touch.
      const most = [name, other].every((each) => texts.includes(each.split(" ")[0]!)) ? -0.2 : 0.1;
      return Math.min(x2 - x1, y2 - y1) > most ? [`${name} over ${other}`] : [];
    }),
  );

test("pins of buses, of ports with other names and on rails come off their nets, and go back on them", () => {
  let design = open("kit-dev-coldfire-xilinx_5213/kit-dev-coldfire-xilinx_5213.kicad_sch");
  const pins = ["MCU_PORT201.2", "MCU_PORT201.57", "MCU_PORT201.58", "R209.1"];
  const warnings = () => {
    const report = join(design.dir, "erc.json");
    kicadCli("sch", "erc", "--format", "json", "--severity-all", "-o", report, join(design.dir, design.root));
    const { sheets } = JSON.parse(readFileSync(report, "utf8"));
    return sheets
      .flatMap(({ violations }: { violations: { type: string }[] }) => violations.map(({ type }) => type))
      .sort();
  };
  const change = (opFor: (pin: string) => SheetOp) => {
    const context = { library: LIBRARY, pinNets: netlistOf(design).pins };
    const { files } = editSheet(design.project, "in_out_conn.kicad_sch", pins.map(opFor), context);
    design = writeSheets(design, files);
    return netlistOf(design);
  };
  const [before, found] = [netlistOf(design), warnings()];
  for (const named of [(net: string) => net, lastPart]) {
    const off = change((pin) => ({ op: "disconnect", pin }));
    for (const pin of pins) expect(off.nets.get(off.pins.get(pin)!), pin).toEqual([pin]);
    const back = change((pin) => ({ op: "connect", net: named(before.pins.get(pin)!), pins: [pin] }));
    expect([back.pins, warnings()]).toEqual([before.pins, found]);
  }
});
