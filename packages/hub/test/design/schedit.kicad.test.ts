// Schematic edits on KiCad's demos, judged by KiCad. GAVROVESK_ROUNDS=200 makes a long run.

import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { connectionChanges, editSchematic, netChanges, netlistOf, partChanges } from "@gavrovesk/hub/design/schedit";
import { swapPart } from "@gavrovesk/hub/design/swap";
import type { SchEditDone, SchEditInput, SheetOp } from "@gavrovesk/hub/design/types";
import { sha256 } from "@gavrovesk/hub/files";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { NetlistCache } from "@gavrovesk/hub/kicad/netlist";
import type { Kicad } from "@gavrovesk/hub/kicad/register";
import { SheetFile } from "@gavrovesk/kicad/schematic";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { Refused } from "@gavrovesk/protocol/wire/design";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { copyOf, random, rounds, scratch } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";

const tmp = scratch("tmp");
beforeAll(() => void vi.stubEnv("TMPDIR", tmp));
afterAll(() => {
  vi.unstubAllEnvs();
  expect(readdirSync(tmp).filter((name) => /^gavrovesk-(?!kicad-config)|^gvz-/.test(name))).toEqual([]);
});

/** A demo in a subfolder of a project, and a way to edit its schematic. */
async function open(demo: string) {
  const root = scratch("project");
  cpSync(copyOf(demo), join(root, "hardware"), { recursive: true });
  const design = (await discoverDesigns(root))[0]!;
  const edit = (sheet: string | null, ops: SheetOp[], more: Partial<SchEditInput> = {}) =>
    editSchematic({ root, design, kicad: KICAD, sheet, ops, index: null, openInKicad: [], ...more });
  const read = (file: string) => readFileSync(join(root, file), "utf8");
  return { root, design, edit, read };
}

const done = (result: SchEditDone | Refused): SchEditDone => {
  if (!result.ok) throw new Error([result.error, ...(result.failed ?? [])].join("\n"));
  return result;
};
const told = (result: SchEditDone | Refused) => (result.ok ? result : result.error);

const FOOTPRINT = "Resistor_SMD:R_0603_1608Metric";

describe.concurrent("one edit", () => {
  it("says of a new part that has no footprint, or one in no library, that it can't come to the board", async () => {
    const { edit } = await open("pic_programmer");
    const place = (ref: string, y: number, footprint: string) =>
      ({ op: "place", lib: "Device:R", at: [25.4, y], ref, footprint }) as const;
    // KiCad's libraries lack the footprint that this symbol brings.
    const driver = { op: "place", lib: "Driver_Motor:LMD18200", at: [25.4, 127], ref: "U98" } as const;
    const ops = [place("R98", 25.4, FOOTPRINT), place("R99", 50.8, "Resistor_SMD:R_0000"), driver];
    expect(
      done(await edit(null, [...ops, place("R97", 76.2, "")])).summary.filter((line) => line.includes("to the board")),
    ).toEqual([
      "R97 can’t come to the board: it has no footprint",
      "R99 can’t come to the board: its footprint Resistor_SMD:R_0000 is in no library Vesk can read",
      expect.stringMatching(/^U98 can’t come to the board: its footprint Package_TO_SOT_THT:TO-220-11_/),
    ]);
    const given: SheetOp = { op: "set_fields", target: "R98", fields: { Footprint: "Resistor_SMD:R_0001" } };
    expect(done(await edit(null, [given])).summary.at(-1)).toMatch(/^R98 can’t come .* Resistor_SMD:R_0001 is in no/);
  });

  it("is written with the board that follows it", async () => {
    const { root, design, edit, read } = await open("pic_programmer");
    const { sch, pcb } = design;
    const result = done(
      await edit(null, [
        { op: "set_fields", target: "R1", fields: { Value: "4k7", "Sim.Type": "x", Note: "fits" } },
        { op: "set_flags", target: "R2", dnp: true },
        { op: "place", lib: "Device:R", at: [25.4, 25.4], value: "1k", as: "new", footprint: FOOTPRINT },
        { op: "connect", net: "VPP", pins: ["new.1"] },
      ]),
    );
    expect(result.files).toEqual([sch, pcb]);
    const [ref] = result.placed[0]!.refs;
    expect(result.placed).toMatchObject([{ handle: "new" }]);
    expect(result.changes).toContain(`${ref}.1 added on VPP`);
    expect(result.summary).toContain(
      `${ref} is not on the board yet; sync the board to bring it there, or update the PCB from the schematic in KiCad.`,
    );
    expect(result.summary.filter((line) => line.startsWith("board: "))).toEqual([
      "board: set Value, Sim.Type, Note on R1",
      "board: set do not populate on R2",
    ]);
    expect(read(pcb!)).toMatch(/\(property "Value" "4k7"/);
    const netlist = (kicad: Kicad) => new NetlistCache(async () => kicad).get(root, sch!);
    const noKicad = { ...KICAD, cli: { file: "false", args: [] } };
    expect(await netlist(noKicad), "as it was exported for the edit").toEqual(
      await netlist({ ...KICAD, stamp: "another" }),
    );

    const setFields = (fields: Record<string, string>) => edit(null, [{ op: "set_fields", target: "R1", fields }]);
    expect(await setFields({ Value: "4k7" })).toMatchObject({ ok: true, files: [], changes: [] });
    await setFields({ MPN: "RES-4K7", Note: "4k7 1%" });
    expect(done(await setFields({ Value: "10k" })).summary).toEqual(
      expect.arrayContaining([
        "R1 is 10k now, but its MPN is still RES-4K7, as when it was 4k7; set the new one's",
        "R1 is 10k now, but its Note still says “4k7 1%”; set it, too",
      ]),
    );
    await setFields({ MPN: "" });
    expect(read(pcb!), "as KiCad 10 misses an empty field, too").toMatch(/\(property "MPN" ""/);

    writeFileSync(join(root, pcb!), read(pcb!).replace('"MPN" ""', '"MPN" "RES-10K"'));
    expect(done(await setFields({ Value: "22k" })).summary).toContain(
      "R1 is 22k now, but its MPN on the board is still RES-10K, as when it was 10k; set the new one's",
    );
    writeFileSync(join(root, pcb!), read(pcb!).replace('"Value" "22k"', '"Value" "10k"'));
    expect(done(await setFields({ MPN: "RES-22K" })).summary).toContain(
      "R1 (10k → 22k) is still of the old value on the board; sync the board, or update the PCB from the schematic in KiCad.",
    );

    writeFileSync(join(root, sch!), read(sch!).replace('"Note" "fits"', `"Note" "\${FILEPATH}"`));
    const older = read(sch!);
    for (const Value of ["1k", "2k"]) {
      const { summary } = done(await edit(null, [{ op: "set_fields", target: "R3", fields: { Value } }]));
      expect(
        summary.filter((line) => line.startsWith("board: ")),
        "not R1, too",
      ).toEqual(["board: set Value on R3"]);
    }
    // The sheet alone went back to what it was.
    writeFileSync(join(root, sch!), older);
    const again = done(await edit(null, [{ op: "set_fields", target: "R3", fields: { Value: "2k" } }]));
    expect([again.files, again.summary.filter((line) => line.startsWith("board: "))]).toEqual([[sch], []]);
    expect(done(await edit(null, [{ op: "disconnect", pin: "R13.2" }])).summary).toContain(
      "The board still has the old connections of R13.2; sync it, or update the PCB from the schematic in KiCad.",
    );
  });

  it("gives a new part no number that another footprint has on the board", async () => {
    const { edit } = await open("ecc83");
    done(await edit(null, [{ op: "delete", target: "R1" }]));
    const place = { op: "place", lib: "Device:R", at: [25.4, 25.4] } as const;
    const refs = async (op: SheetOp) => done(await edit(null, [op])).placed[0]!.refs;
    expect(await refs(place)).not.toEqual(["R1"]);
    expect(await refs({ ...place, at: [50.8, 25.4], ref: "R1" })).toEqual(["R1"]);

    const again = await open("ecc83");
    const file = join(again.root, again.design.sch!);
    const numbered = readFileSync(file, "utf8");
    writeFileSync(file, numbered.replace(/"R\d+"/g, '"R?"'));
    done(await again.edit(null, [{ op: "annotate" }]));
    const resistors = (text: string) => [...new Set(text.match(/"R\d+"/g))].sort();
    expect(resistors(readFileSync(file, "utf8")), "of the parts that the footprints are for").toEqual(
      resistors(numbered),
    );

    const pcb = join(again.root, again.design.pcb!);
    const board = readFileSync(pcb, "utf8");
    const own = board.match(/\n\t\(footprint .*?\n\t\)/gs)!.find((each) => each.includes('"Reference" "R1"'))!;
    const copied = own.replace(/\(path .*/, "").replace(/\(uuid "./g, '(uuid "f');
    writeFileSync(
      pcb,
      board.replace("\n\t(footprint ", () => `${copied}\n\t(footprint `),
    );
    writeFileSync(file, numbered.replaceAll('"R1"', '"R91"'));
    expect(done(await again.edit(null, [place])).placed[0]!.refs, "of a copy on the board").not.toEqual(["R1"]);
  });

  it("works again once a full disk has room", async () => {
    const { edit } = await open("pic_programmer");
    const { file, args } = KICAD.cli;
    // the disk lacks room for a netlist's last bytes, which KiCad doesn't tell
    const full = `trap "" XFSZ; "$@"; ulimit -f $((($(stat -c %s vesk-before.net) - 1) / 512)); exec "$@"`;
    const cli = { file: "sh", args: ["-c", full, "sh", file, ...args] };
    const ops: SheetOp[] = [{ op: "set_fields", target: "R1", fields: { Value: "1k23" } }];
    await expect(edit(null, ops, { kicad: { ...KICAD, cli } })).rejects.toThrow("KiCad could not read");
    expect(await edit(null, ops)).toMatchObject({ ok: true });
  });

  it("tells of a part number that comes with a symbol or from another part, and is another value's", async () => {
    const { root, design, edit, read } = await open("pic_programmer");
    const placed = (lib: string, ref: string, x: number, value: string, LCSC?: string): SheetOp => {
      const fields = LCSC === undefined ? undefined : { LCSC };
      return { op: "place", lib, ref, at: [x, 25.4], value, ...(fields && { fields }) };
    };
    const told = async (...ops: SheetOp[]) =>
      done(await edit(null, ops)).summary.filter((line) => line.includes("its LCSC"));
    expect(await told(placed("Device:C", "C901", 25.4, "0.1uF", "C309458"))).toEqual([]);
    expect(await told(placed("Device:C", "C902", 38.1, "100n", "C309458"))).toEqual([]);
    const other = "but its LCSC C309458 is also that of C901, which is 0.1uF; set the right one";
    expect(await told(placed("Device:C", "C903", 50.8, "10uF", "C309458"))).toEqual([`C903 is 10uF, ${other}`]);
    expect(await told({ op: "set_fields", target: "C903", fields: { LCSC: null } })).toEqual([]);
    const inPackage = (name: string) =>
      told({ op: "set_fields", target: "C901", fields: { Footprint: `Capacitor_SMD:C_${name}` } });
    expect(await inPackage("0603_1608Metric")).toEqual([]);
    expect(await inPackage("0805_2012Metric")).toEqual([
      "C901 has another footprint now, but its LCSC is still C309458, the number of the part in C_0603_1608Metric; set the new one's",
    ]);

    // A symbol that is made for one part, as importers of catalogues write them.
    const [name, inductor] = ["CC0402KRX7R6BB104", "XAL4030-332ME"];
    const sheet = read(design.sch!);
    const own = new SheetFile(design.sch!, sheet).libSymbol("Device:C")!;
    const copy = Buffer.from(sheet).subarray(own.start, own.end).toString();
    const made = [
      [name, "C1525"],
      [inductor, "C408412"],
    ].map(([name, number]) =>
      copy
        .replace('"Device:C"', `"made:${name}"`)
        .replace(/"C(_\d_\d)"/g, `"${name}$1"`)
        .replace('(property "Value" "C"', `(property "Value" "${name}"`)
        .replace(
          /(?=\(property "Footprint")/,
          `(property "LCSC" "${number}" (at 0 0 0) (effects (font (size 1 1)) (hide yes))) `,
        ),
    );
    writeFileSync(join(root, design.sch!), sheet.replace(copy, [copy, ...made].join("\n")));
    expect(await told(placed(`made:${inductor}`, "L901", 88.9, "3.3uH"))).toEqual([]);
    expect(await told(placed(`made:${name}`, "C904", 63.5, "0.1uF"))).toEqual([]);
    expect(await told(placed(`made:${name}`, "C905", 76.2, "10uF"))).toEqual([
      `C905 is 10uF now, but its LCSC is C1525, the number of the ${name} part; set the new one's`,
    ]);
    const warned = async (request: object) => {
      const given = { root, design, kicad: KICAD, index: null, openInKicad: [], configHome: scratch("config") };
      const asked = { kicadFor: (major: number) => KICADS.forBoard(major), apply: false, ...given };
      const { swap } = await swapPart({ ...asked, request: { ref: "C903", symbol: "", ...request } });
      return swap?.warnings.filter((line) => line.includes("LCSC"));
    };
    expect(await warned({ symbol: `made:${name}` })).toEqual([
      `LCSC is C1525, the number of the ${name} part; set that of the 10uF part.`,
    ]);
    expect(await warned({ fields: { LCSC: "C309458" } })).toEqual([`C903 is 10uF, ${other}.`]);
  });

  it("never joins two nets by a part that lands on another one's pin, whatever else it draws", async () => {
    const { edit } = await open("pic_programmer");
    const place: SheetOp = { op: "place", lib: "Device:R", at: [81.28, 167.64], rotation: 180, as: "new" };
    const connect: SheetOp = { op: "connect", net: "GND", pins: ["new.1"] };
    const aside = {
      op: "wire",
      points: [
        [20, 20],
        [30, 20],
      ],
    } satisfies SheetOp;
    const failed = [
      expect.stringMatching(
        /^this joins VCC \(C1\.1\) and GND \(C1\.2\), as R\d+\.1 lies on C1\.1; to join them on purpose/,
      ),
    ];
    expect(await edit(null, [place, connect])).toMatchObject({ ok: false, failed });
    expect(await edit(null, [place, connect, aside])).toMatchObject({ ok: false, failed });
    expect(done(await edit(null, [place])).summary).toContainEqual(expect.stringMatching(/^R\d+\.1 lies on C1\.1$/));
  });

  it("joins no supplies by a power symbol, and nothing to a pin that is marked as not connected", async () => {
    const { edit } = await open("pic_programmer");
    const free = done(
      await edit(null, [
        { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R901" },
        { op: "connect", net: "VCC", pins: ["R901.1"] },
        { op: "connect", net: "GND", pins: ["R901.2"] },
        { op: "place", lib: "Device:R", at: [50.8, 25.4], ref: "R902" },
        { op: "no_connect", pin: "R902.1" },
        { op: "place", lib: "Device:R", at: [76.2, 25.4], ref: "R903" },
        { op: "place", lib: "Device:R", at: [76.2, 33.02], ref: "R904" },
        { op: "place", lib: "power:GND", at: [76.2, 36.83], as: "ground" },
      ]),
    );
    expect(free.summary).toContainEqual(expect.stringMatching(/^R90(3.2|4.1) lies on R90(3.2|4.1)$/));
    const atGround = {
      op: "wire",
      points: [
        [25.4, 29.21],
        [30.48, 29.21],
      ],
    } satisfies SheetOp;
    const failed = (reason: RegExp) => ({ ok: false, failed: [expect.stringMatching(reason)] });
    const short = failed(/^this joins (VCC|GND) \(.*(VCC|GND) \(.*, as #PWR\d+\.1 lies on R901\.1/);
    expect(await edit(null, [{ op: "place", lib: "power:GND", at: [25.4, 21.59] }, atGround])).toMatchObject(short);
    const ground = free.placed.at(-1)!.refs[0]!;
    expect(await edit(null, [{ op: "move", target: ground, at: [25.4, 21.59] }, atGround])).toMatchObject(short);
    const onFlag: SheetOp[] = [
      { op: "place", lib: "Device:R", at: [50.8, 17.78], as: "new" },
      { op: "connect", net: "GND", pins: ["new.2"] },
    ];
    const flagged = failed(
      /^this joins R902\.1, which is marked as not connected, with .*, as R\d+\.2 lies on R902\.1/,
    );
    expect(await edit(null, onFlag)).toMatchObject(flagged);
    expect(await edit(null, onFlag.slice(0, 1))).toMatchObject(flagged);
    done(await edit(null, [...onFlag, { op: "connect", net: "GND", pins: ["R902.1"] }]));
  });

  it("names the power flag that a net keeps whose last part goes", async () => {
    const { edit } = await open("pic_programmer");
    const [at, flag]: [number, number][] = [
      [25.4, 50.8],
      [30.48, 50.8],
    ];
    done(
      await edit(null, [
        { op: "place", lib: "power:+12V", at: at! },
        { op: "place", lib: "power:PWR_FLAG", at: flag! },
        { op: "wire", points: [at!, flag!] },
        { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R901" },
        { op: "connect", net: "+12V", pins: ["R901.1"] },
      ]),
    );
    const left = expect.stringMatching(/^no part is on \+12V now, but these still stand for it: #FLG\d+, #PWR\d+; /);
    expect(done(await edit(null, [{ op: "delete", target: "R901" }])).summary).toContainEqual(left);
  });

  it("takes nets for joined on purpose only where a drawn item leads from one to the other", async () => {
    const { design, edit, read, root } = await open("pic_programmer");
    const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
    const part = (as: string, x: number, y = 50.8): SheetOp => ({ op: "place", lib: "Device:R", at: [x, y], as });
    const resistor = (n: number, x: number) => ({ ...part(`r${n}`, x), ref: `R${n}` }) as SheetOp;
    const connect = (pin: string, net: string): SheetOp => ({ op: "connect", net, pins: [pin] });
    const power = (lib: string, ...at: [number, number]): SheetOp => ({
      op: "place",
      lib: `power:${lib}`,
      at,
      as: lib,
    });
    const base = done(
      await edit(null, [
        ...[640.08, 652.78, 665.48, 678.18, 690.88, 703.58].map((x, i) => resistor(901 + i, x)),
        connect("R901.1", "VCC"),
        connect("R901.2", "GND"),
        wire([652.78, 54.61], [665.48, 54.61]),
        { op: "no_connect", pin: "R904.1" },
        connect("R905.1", "SIG_A"),
        connect("R905.2", "SIG_B"),
        { ...part("r907", 713.74, 48.26), ref: "R907" } as SheetOp,
        connect("R906.1", "VCC"),
        power("VCC", 713.74, 44.45),
        wire([703.58, 44.45], [713.74, 44.45]),
        wire([706.12, 44.45], [706.12, 52.07], [713.74, 52.07]),
        power("+3V3", 609.6, 160.02),
        power("+12V", 619.76, 160.02),
        ...[640.08, 652.78].flatMap((x, i): SheetOp[] => [
          wire([x, 180.34], [x, 185.42]),
          { op: "label", name: `LONE_${i + 1}`, at: [x, 185.42] },
        ]),
        { op: "label", name: "SIG_B", at: [652.78, 38.1] },
        { op: "delete", at: [223.52, 105.41], only: "wire" },
      ]),
    );
    const text = read(design.sch!);
    const second = base.placed.find(({ handle }) => handle === "VCC")!.refs[0]!;
    const first = /"Reference" "(#PWR\d+)"\s+\(at 703\.58 /.exec(text)![1]!;
    const ground = (target: string): SheetOp => ({ op: "set_fields", target, fields: { Value: "GND" } });
    const remove = (target: string): SheetOp => ({ op: "delete", target });
    const lead = wire([665.48, 54.61], [665.48, 62.23]);
    const down = wire([652.78, 54.61], [652.78, 60.96]);
    const local: SheetOp = { op: "label", name: "RAIL", at: [708.66, 44.45] };
    const row = [
      ...[720.09, 730.25, 740.41].map((x, i) => part(`row${i}`, x, 80.01)),
      wire([720.09, 76.2], [730.25, 76.2], [740.41, 76.2]),
    ];
    const lone = part("new", 629.92, 173.99);
    const toLone = (...end: [number, number]) => wire([629.92, 170.18], [652.78, 170.18], [652.78, 180.34], end);
    const cases: [SheetOp[], RegExp | null][] = [
      [[wire([652.78, 54.61], [640.08, 54.61], [630.0, 54.61])], /^this joins .*GND .*Net-\(R90/],
      [[wire([640.08, 44.45], [700.0, 44.45])], /^The label SIG_A at \(690\.88, 44\.45\) would lie on several wires/],
      [[connect("R902.2", "NEW"), wire([665.48, 54.61], [690.88, 54.61], [700, 54.61])], /^this joins .*SIG_B/],
      [[wire([665.48, 46.99], [678.18, 46.99], [685.8, 46.99])], /^this joins R904\.1, which is marked/],
      [
        [part("new", 629.92), wire([652.78, 46.99], [640.08, 46.99], [629.92, 46.99])],
        /^this joins (?=.*VCC)(?=.*R902\.1).*one wire for each pair/,
      ],
      [[power("+9V", 703.58, 44.45)], /^this joins VCC .* and \+9V \(#PWR/],
      [[remove(first), remove(second), power("+9V", 703.58, 44.45)], null],
      [[remove(first), remove(second), power("GND", 703.58, 44.45)], null],
      [[remove(first), remove(second), connect("R906.1", "GND")], null],
      [[part("new", 720.09, 80.01), wire([720.09, 83.82], [720.09, 88.9]), power("GND", 720.09, 88.9)], null],
      [[remove("R905"), part("new", 690.88), connect("new.1", "SIG_A"), connect("new.2", "SIG_B")], null],
      [[ground(first)], /^this joins .*VCC/],
      [[{ op: "set_fields", target: first, fields: { Value: "+9V" } }], /^this joins VCC .* and \+9V \(#PWR/],
      [[ground(first), ground(second)], null],
      [[wire([665.48, 46.99], [678.18, 46.99])], null],
      [[part("new", 665.48, 66.04), connect("new.1", "GND"), lead], null],
      [[down, power("GND", 652.78, 60.96)], null],
      [[power("VCC", 652.78, 54.61), power("GND", 665.48, 54.61)], /^this joins (?=.*VCC)(?=.*GND)/],
      [[ground(first), { op: "set_fields", target: second, fields: { Value: "+9V" } }], /^this joins .*GND/],
      [[local, remove(first), remove(second), power("GND", 703.58, 44.45)], null],
      [[{ op: "disconnect", pin: "R901.1" }, wire([640.08, 46.99], [652.78, 46.99])], null],
      [[{ op: "disconnect", pin: "R901.1" }, power("GND", 640.08, 46.99)], null],
      [[{ op: "disconnect", pin: "R901.1" }, wire([629.92, 46.99], [640.08, 46.99], [652.78, 46.99])], null],
      [[...row, wire([730.25, 76.2], [730.25, 54.61], [703.58, 54.61])], null],
      [[{ op: "disconnect", pin: "R901.1" }, wire([652.78, 46.99], [640.08, 46.99], [640.08, 40])], /R901\.1 is still/],
      [[{ op: "label", name: "SIG_A", at: [659.13, 54.61] }], null],
      [
        [part("new", 652.78, 100.33), power("GND", 645, 54.61), wire([652.78, 96.52], [652.78, 54.61], [645, 54.61])],
        /^this joins (?=.*GND)(?=.*Net-\(R90).*a wire bends at \(652\.78, 54\.61\), on R902\.2/,
      ],
      [
        [
          ...[100.33, 107.95].map((y, i) => part(`new${i}`, 640.08, y)),
          wire([640.08, 104.14], [645.16, 104.14], [645.16, 46.99], [640.08, 46.99], [640.08, 40]),
        ],
        /^this joins VCC /,
      ],
      [[wire([640.08, 46.99], [630, 46.99]), power("+9V", 630, 46.99)], /^this joins VCC .* and \+9V/],
      [[part("new", 640.08, 100.33), power("+9V", 640.08, 96.52), power("+12V", 640.08, 96.52)], /\+9V .*\+12V/],
      [
        [wire([609.6, 160.02], [619.76, 160.02], [619.76, 170.18], [678.18, 170.18], [678.18, 54.61])],
        /^this joins (?=.*\+3V3)(?=.*\+12V).*a wire bends at \(619\.76, 160\.02\), on #PWR/,
      ],
      [
        [
          part("a", 599.44, 163.83),
          part("b", 614.68, 163.83),
          wire([599.44, 160.02], [609.6, 160.02], [614.68, 160.02]),
        ],
        null,
      ],
      // a wire that ends on one drawn later
      [
        [
          ...[640.08, 652.78, 665.48].map((x, i) => part(`row${i}`, x, i === 1 ? 80.01 : 100.33)),
          wire([652.78, 83.82], [652.78, 96.52]),
          wire([640.08, 96.52], [652.78, 96.52], [665.48, 96.52]),
        ],
        null,
      ],
      // a new part's pin at which two wires meet
      [
        [
          ...row.slice(0, 3),
          wire([720.09, 76.2], [730.25, 76.2], [730.25, 66.04]),
          wire([730.25, 76.2], [740.41, 76.2]),
        ],
        null,
      ],
      // a wire that an earlier call has ended on the middle of another one
      [[{ op: "junction", at: [706.12, 44.45] }], null],
      // a label that waits for a wire
      [[wire([652.78, 46.99], [652.78, 30.48])], null],
      [
        [wire([665.48, 54.61], [671.83, 54.61], [671.83, 38.1], [645.16, 38.1])],
        /^this joins (?=.*SIG_B)(?=.*Net-\(R90).*a wire passes over the label SIG_B at \(652\.78, 38\.1\)/,
      ],
      // the same between new parts, one of which has another name
      ...[connect("a.2", "LED_K"), power("+9V", 629.92, 38.1)].map((name): [SheetOp[], RegExp] => [
        [part("a", 629.92, 34.29), part("b", 675.64, 34.29), name, wire([629.92, 38.1], [675.64, 38.1])],
        /^this joins (?=.*SIG_B)(?=.*(LED_K|\+9V)).*a wire passes over the label SIG_B/,
      ]),
      [[wire([233.68, 105.41], [208.28, 105.41])], null],
      [[wire([640.08, 46.99], [645.16, 46.99], [645.16, 38.1], [660.4, 38.1])], /^this joins (?=.*VCC)(?=.*SIG_B)/],
      // labels to which no pin leads yet
      [[lone, toLone(660.4, 180.34)], null],
      [
        [lone, toLone(640.08, 180.34)],
        /^this joins (?=.*LONE_1)(?=.*LONE_2).*bends at \(652\.78, 180\.34\), on the label LONE_2/,
      ],
      [
        [wire([690.88, 46.99], [697.23, 46.99], [697.23, 180.34], [652.78, 180.34], [652.78, 175.26])],
        /^this joins (?=.*SIG_A)(?=.*LONE_2)/,
      ],
      [
        [lone, wire([629.92, 170.18], [640.08, 170.18], [640.08, 180.34]), wire([640.08, 180.34], [652.78, 180.34])],
        null,
      ],
    ];
    const failures: unknown[] = [];
    for (const [ops, refusal] of cases) {
      const result = await edit(null, ops);
      const failed = result.ok ? null : (result.failed ?? [result.error]).join("; ");
      if (refusal ? !failed || !refusal.test(failed) : failed) failures.push([ops, failed]);
      writeFileSync(join(root, design.sch!), text);
    }
    expect(failures).toEqual([]);
  });

  it("judges parts that have no number yet, each for itself", async () => {
    const { root, design, edit, read } = await open("ecc83");
    const part = (ref: string, x: number): SheetOp => ({ op: "place", lib: "Device:R", at: [x, 25.4], ref, as: ref });
    const connect = (net: string, ...pins: string[]): SheetOp => ({ op: "connect", net, pins });
    const parts = [part("R901", 25.4), part("R902", 50.8)];
    done(await edit(null, [...parts, connect("SIG_A", "R901.1", "R902.2"), connect("SIG_B", "R901.2", "R902.1")]));
    writeFileSync(join(root, design.sch!), read(design.sch!).replace(/"R90[12]"/g, '"R?"'));
    const short = await edit(null, [
      { ...part("R903", 25.4), at: [25.4, 17.78] } as SheetOp,
      connect("SIG_B", "R903.2"),
    ]);
    expect(short).toMatchObject({
      ok: false,
      failed: [expect.stringMatching(/^this joins .*SIG_A .*R903\.2 lies on/)],
    });
    const change = (target: string): SheetOp => ({ op: "set_fields", target, fields: { Value: "4k7" } });
    expect(told(await edit(null, [change("R?")]))).toMatch(
      /^2 parts on .* are called R\?\. Number them first, with annotate/,
    );
    const { summary } = done(await edit(null, [{ op: "annotate" }]));
    expect(summary).toContain("annotated 2 references");
    expect(read(design.sch!)).not.toContain('"R?"');
    writeFileSync(join(root, design.sch!), read(design.sch!).replace(/"R1"/g, '"R?"'));
    expect(done(await edit(null, [change("R?")])).summary).toContain("set Value on R?");

    const unit = (n: number, i: number): SheetOp => ({
      ...part(`U90${n}`, 50.8 * (i + 2)),
      ...{ lib: "Amplifier_Operational:LM358", unit: i % 2 === 0 ? 1 : 3 },
    });
    done(await edit(null, [unit(1, 0), unit(1, 1), unit(2, 2), unit(2, 3)]));
    done(await edit(null, [connect("SIG_C", "U901.3", "U902.3")]));
    writeFileSync(join(root, design.sch!), read(design.sch!).replace(/"U90[12]"/g, '"U?"'));
    const unclear =
      /^4 units on .* are called U\?, and nothing tells which of them make up one part: number them in KiCad/;
    const refusal = told(await edit(null, [change("U?")]));
    expect(refusal).toMatch(unclear);
    expect(refusal).toMatch(/, or give the uuid of one: [\da-f-]{36} at \(/);
    const before = read(design.sch!);
    expect(done(await edit(null, [{ op: "annotate" }])).summary).toEqual([expect.stringMatching(unclear)]);
    expect(read(design.sch!)).toBe(before);
    // they are judged each for itself, and keep their name
    const onUnit = [{ ...part("R903", 0), at: [93.98, 19.05] } as SheetOp, connect("SIG_B", "R903.2")];
    expect(await edit(null, onUnit)).toMatchObject({ ok: false, failed: [expect.stringMatching(/SIG_C \(U\?\.3\)/)] });
    const [uuid] = /(?<=LM358"\)[^"]*\(unit 1\)[^"]*\(uuid ")[^"]+/.exec(read(design.sch!))!;
    done(await edit(null, [change("R2"), connect("SIG_D", `${uuid}.2`)]));
    const { changes } = done(await edit(null, [{ op: "disconnect", pin: `${uuid}.2` }]));
    expect(changes).toEqual([expect.stringMatching(/^U\?\.2: \/SIG_D → unconnected/)]);
    done(await edit(null, [{ op: "delete", target: uuid }]));
    expect(read(design.sch!).match(/\(reference "U\?\d*"\)/g)).toEqual(Array(3).fill('(reference "U?")'));
  });

  it("keeps a net in the class that a flag on the wire of a freed or replaced pin gives it", async () => {
    const { root, design, edit, read } = await open("pic_programmer");
    const sch = design.sch!;
    const flagAt = (x: number, y: number, n = 1) =>
      `(netclass_flag "" (length 2.54) (shape round) (at ${x} ${y} 0) (effects (font (size 1.27 1.27)))
        (uuid "5f0c5f0c-0000-4000-8000-00000000000${n}")
        (property "Netclass" "POWER" (at ${x} ${y} 0) (effects (font (size 1.27 1.27)))))`;
    const drawFlag = (text: string) =>
      writeFileSync(
        join(root, sch),
        read(sch).replace(/\n\t\(symbol\n/, (symbol) => `\n${text}${symbol}`),
      );
    const classOf = async (name: string) =>
      (await netlistOf(KICAD, root, sch)).nets.find((net) => net.name === name)?.netClass;
    drawFlag(flagAt(148.59, 129.54));
    expect(await classOf("/CLOCK-RB6")).toMatch("POWER");
    const request = { ref: "R13", symbol: "Device:R_Small" };
    const more = { kicadFor: async () => null, configHome: scratch("config"), index: null, openInKicad: [] };
    expect(await swapPart({ root, design, kicad: KICAD, request, apply: true, ...more })).toMatchObject({ ok: true });
    expect(await classOf("/CLOCK-RB6")).toMatch("POWER");
    done(await edit(null, [{ op: "disconnect", pin: "R13.2" }]));
    expect(await classOf("/CLOCK-RB6")).toMatch("POWER");

    // the wire to a power symbol goes with that one
    done(
      await edit(null, [
        { op: "place", lib: "Device:R", at: [635, 50.8], ref: "R901" },
        { op: "connect", net: "GND", pins: ["R901.2"] },
      ]),
    );
    drawFlag(flagAt(635, 55.88, 2));
    expect(await classOf("GND")).toMatch("POWER");
    done(await edit(null, [{ op: "disconnect", pin: "R901.2" }]));
    expect(await classOf("GND")).toMatch("POWER");
  });

  it.each([1, 2])("joins the wires that cross under a junction, drawn in %d calls", async (calls) => {
    const { root, design, edit } = await open("ecc83");
    const at = { R901: [25.4, 25.4], R902: [50.8, 25.4], R903: [38.1, 36.83] } as const;
    const parts = Object.entries(at).map(([ref, at]): SheetOp => ({ op: "place", lib: "Device:R", at, ref }));
    const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });
    const dot: SheetOp = { op: "junction", at: [38.1, 29.21] };
    // the first one joins nothing, as the wires come later
    const drawn = [...parts, dot, wire([25.4, 29.21], [50.8, 29.21]), wire([38.1, 33.02], [38.1, 25.4])];
    for (const ops of calls === 1 ? [[...drawn, dot]] : [drawn, [dot]]) done(await edit(null, ops));
    const { nets } = await netlistOf(KICAD, root, design.sch!);
    const pins = nets.map(({ nodes }) => nodes.map(({ ref, pin }) => `${ref}.${pin}`).join(" "));
    expect(pins).toContain("R901.2 R902.2 R903.1");
  });

  // alone, as the netlists that the hub keeps are few
  it.sequential("writes no other sheet that KiCad has open, and has KiCad export each netlist once", async () => {
    const { root, design, edit } = await open("pic_programmer");
    const cli = join(root, "counting-cli");
    writeFileSync(cli, `#!/bin/sh\n[ "$1" = sch ] && echo >> "$0.runs"\nexec kicad-cli "$@"\n`, { mode: 0o755 });
    const kicad = await KICADS.named(cli);
    const unit = (n: number): SheetOp => ({
      op: "place",
      lib: "Amplifier_Operational:LM358",
      at: [508, 50.8],
      ref: "U90",
      unit: n,
    });
    done(await edit(null, [unit(1)], { kicad }));
    done(await edit("pic_sockets", [unit(2)], { kicad }));
    const held = { kicad, openInKicad: [design.sch!] };
    expect(told(await edit("pic_sockets", [{ op: "delete", target: "U90" }], held))).toContain(
      `KiCad has ${design.sch} open.`,
    );
    expect(readFileSync(`${cli}.runs`, "utf8")).toHaveLength(3);
  });

  it("is refused whole, with the sentence of the first rule that it breaks", async () => {
    const { root, design, edit, read } = await open("pic_programmer");
    const { sch, pcb } = design;
    const sub = "hardware/pic_sockets.kicad_sch";
    const texts = () => [design.pro, sch!, pcb!, sub].map(read);
    const before = texts();
    const value: SheetOp[] = [{ op: "set_fields", target: "R1", fields: { Value: "1" } }];
    const closing = (files: string) =>
      `KiCad has ${files} open. Save and close it in KiCad first; KiCad overwrites files when it saves.`;

    const footprint: SheetOp = { op: "set_fields", target: "R1", fields: { Footprint: "A:B" } };
    const file = (path: string) => ({ files: [{ path, data: "" }] });
    const refusals: [string, Parameters<typeof edit>][] = [
      [`Sheet nowhere not found. Sheets: ${sch}, ${sub}`, ["nowhere", []]],
      [closing(sub), ["pic_sockets", [], { openInKicad: [sub] }]],
      [closing(pcb!), [null, value, { openInKicad: [pcb!] }]],
      [`No part, label or drawn item R999 on ${sch}.`, [null, [{ op: "delete", target: "R999" }]]],
      [
        "Changing the footprint of R1 here would leave the board behind. Use part_swap {ref, footprint, apply: true} so the board follows.",
        [null, [footprint]],
      ],
      ["../x.lib: not a path inside the project", [null, [], file("../x.lib")]],
      [
        `${design.pro} is already in the project with other contents. Nothing was written.`,
        [null, [], file(design.pro)],
      ],
      [
        `KiCad opened ${sch}, ${pcb} during the check. Nothing was written. Save and close them in KiCad, then try again.`,
        [null, value, { heldNow: async (files) => files.slice(0, 2) }],
      ],
    ];
    const results = await Promise.all(refusals.map(([, args]) => edit(...args)));
    expect(results.map(told)).toEqual(refusals.map(([error]) => error));
    expect(texts()).toEqual(before);

    const late = await edit(null, value, {
      heldNow: async () => {
        writeFileSync(join(root, sch!), `${read(sch!)}\n`);
        return [];
      },
    });
    expect(told(late)).toBe(`${sch} changed on disk during the edit check. Nothing was written; try again.`);
  });

  it("names the two pins that lie on one point, not all that are on the wrong net for it", async () => {
    const { edit } = await open("ecc83");
    const ys = { R901: 25.4, R902: 33.02, R903: 50.8 };
    const parts = Object.entries(ys).map(([ref, y]): SheetOp => ({ op: "place", lib: "Device:R", at: [25.4, y], ref }));
    const connect = (net: string, ...pins: string[]): SheetOp => ({ op: "connect", net, pins });
    const nets = [connect("GND", "R901.2", "R903.1"), connect("+3V3", "R902.1", "R903.2"), connect("OUT", "R901.1")];
    expect(await edit(null, [...parts, ...nets])).toEqual({
      ok: false,
      error: "The KiCad netlist does not match the expected result. Nothing was written.",
      failed: [
        "R901.2 (GND) and R902.1 (+3V3) lie on one point, (25.4, 29.21), which joins the two nets: place one elsewhere",
      ],
    });
  });

  it("joins no two nets that only share a name, on a sheet from another folder", async () => {
    const { root, design, edit, read } = await open("complex_hierarchy");
    renameSync(join(root, "hardware/ampli_ht.kicad_sch"), join(root, "ampli_ht.kicad_sch"));
    writeFileSync(join(root, design.sch!), read(design.sch!).replaceAll("ampli_ht.kicad_sch", "../ampli_ht.kicad_sch"));
    writeFileSync(join(root, "hardware/broken.kicad_sch"), "");
    // the sheet is used twice, and a global label would make one net of both its PIEZO_IN
    const ops = (global: boolean): SheetOp[] => [
      { op: "place", lib: "Device:R", at: [25.4, 25.4], as: "new" },
      { op: "connect", net: "PIEZO_IN", pins: ["new.1"], global },
    ];
    expect(await edit("ampli_ht", ops(true))).toEqual({
      ok: false,
      error: "The KiCad netlist does not match the expected result. Nothing was written.",
      failed: ["P301.1 and P201.1 were on different nets, and are joined on PIEZO_IN"],
    });
    // Here by the name of one of the two sheets in KiCad.
    const { changes, summary } = done(await edit("ampli_ht_horizontal", ops(false)));
    expect(summary[0]).toBe(
      "ampli_ht.kicad_sch draws ampli_ht_vertical, ampli_ht_horizontal: what changed in one changed in all of them",
    );
    expect(changes).toContainEqual(expect.stringMatching(/added on \/ampli_ht_vertical\/PIEZO_IN$/));
  });

  it("adds files beside it, and follows the board that KiCad's editor holds", async () => {
    const { root, design, edit, read } = await open("ecc83");
    const pcb = design.pcb!;
    const text = read(pcb);
    const unsaved = text.replace(/\(paper "A4"\)/, '(paper "A3")');
    expect(unsaved).not.toBe(text);
    mkdirSync(join(root, "models"));
    writeFileSync(join(root, "models/old.lib"), "old");
    const result = done(
      await edit(null, [{ op: "set_fields", target: "R1", fields: { Value: "2k2" } }], {
        files: [
          { path: "models/old.lib", data: "old" },
          { path: "models/new.lib", data: "new" },
        ],
        board: { read: async () => ({ text: unsaved, expect: sha256(text), unsaved: true }) },
      }),
    );
    expect(result.files).toEqual([design.sch, "models/new.lib", pcb]);
    expect(read(pcb)).toContain('(paper "A3")');
    expect(read("models/new.lib")).toBe("new");
  });
});

it("tells what changed between two netlists", () => {
  const netlist = (parts: Record<string, string>, nets: Record<string, string>): Netlist => ({
    parts: Object.entries(parts).map(([ref, value]) => ({ ref, value, footprint: "", sheet: null, fields: {} })),
    nets: Object.entries(nets).map(([name, pins]) => ({
      name,
      netClass: null,
      nodes: pins.split(" ").map((pin) => ({ ref: pin.split(".")[0]!, pin: pin.split(".")[1]!, fn: null, type: null })),
    })),
  });
  const before = netlist(
    { R1: "1k", R2: "1k" },
    { A: "R1.1 R2.1", "unconnected-(a)": "R1.2", "unconnected-(b)": "R2.2", C: "R1.4 R2.4", D: "R1.5" },
  );
  const after = netlist(
    { R1: "2k", R10: "1k" },
    {
      B: "R1.1 R10.1 R1.3",
      GND: "R10.3 R10.4",
      VDDA: "R10.5",
      "unconnected-(c)": "R1.2",
      "unconnected-(d)": "R10.2",
      C: "R1.4",
      D: "R1.5",
    },
  );
  expect(netChanges(before, after)).toEqual([
    "R1.1: A → B",
    "R10.1 added on B",
    "R1.3 added on B",
    "R10.3 added on GND",
    "R10.4 added on GND",
    "R10.5 added on VDDA, with nothing else on it",
    "R10.2 added on unconnected-(d)",
    "R2.1 removed (was on A)",
    "R2.2 removed (was on unconnected-(b))",
    "R2.4 removed (was on C)",
    "R1.4 is alone on C now",
  ]);
  expect(connectionChanges(before, after)).toEqual([
    "R1.1: A → B with R1.3 R10.1",
    "R10.1 added on B with R1.1 R1.3",
    "R1.3 added on B with R1.1 R10.1",
    "R10.3 added on GND",
    "R10.4 added on GND",
    "R10.5 added on VDDA with nothing",
    "R10.2 added on unconnected",
    "R2.1 removed (was on A)",
    "R2.2 removed (was on unconnected)",
    "R2.4 removed (was on C)",
  ]);
  expect(partChanges(before, after)).toEqual(["R1: 1k → 2k", "R10 added (1k)", "R2 removed (1k)"]);
});

it("keeps every promise of random calls", { timeout: 3_600_000 }, async () => {
  const next = random(10);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!;
  const demos = new Map<string, Awaited<ReturnType<typeof open>>>();
  const calls = rounds(3);
  let written = 0;
  for (let i = 0; i < calls; i++) {
    const name = pick(["pic_programmer", "ecc83", "complex_hierarchy", "stickhub", "video"]);
    const demo = demos.get(name) ?? (await open(name));
    demos.set(name, demo);
    const work = scratch("netlist");
    cpSync(demo.root, work, { recursive: true });
    const { parts, nets } = await netlistOf(KICAD, work, demo.design.sch!);
    // the root sheet's own parts, their pins, and the nets that have a name of their own there
    const own = parts.filter(({ path }) => path?.split("/").length === 2).map(({ ref }) => ref);
    const drawn = nets.map((net) => ({ ...net, nodes: net.nodes.filter(({ ref }) => own.includes(ref)) }));
    // a pin that lies on another one has no wire that could be taken away
    const points = new SheetFile("", demo.read(demo.design.sch!)).connectionPoints().values();
    const touching = new Set(
      [...points].filter((there) => there.filter((what) => /^pin /.test(what)).length > 1).flat(),
    );
    const pins = drawn.flatMap(({ nodes }) =>
      nodes.filter(({ ref, pin, type }) => !type?.includes("no_connect") && !touching.has(`pin ${ref}.${pin}`)),
    );
    const names = drawn.filter(({ name, nodes }) => nodes.length > 0 && /^\/?[\w+]+$/.test(name));
    const net = () => (next() < 0.3 ? `NEW_${i}_${Math.floor(next() * 3)}` : pick(names).name.replace("/", ""));
    const place = (): SheetOp[] => {
      const at = [200, 150].map((size) => (Math.floor(next() * size) + 10) * 1.27);
      const as = `new${next()}`.replace(".", "");
      const lib = pick(["Device:R", "Device:C_Polarized", "Timer:NE555D"]);
      return [
        { op: "place", lib, at: [at[0]!, at[1]!], rotation: pick([0, 90, 180, 270]), as },
        { op: "connect", net: net(), pins: [`${as}.1`] },
        { op: "connect", net: net(), pins: [`${as}.2`] },
      ];
    };
    const rewire = (): SheetOp[] => {
      const { ref, pin } = pick(pins);
      return [
        { op: "disconnect", pin: `${ref}.${pin}` },
        { op: "connect", net: net(), pins: [`${ref}.${pin}`] },
      ];
    };
    // each unit of a part goes by an operation of its own
    const remove = (): SheetOp[] => {
      const target = pick(own);
      const units = demo.read(demo.design.sch!).split(`(property "Reference" "${target}"`).length - 1;
      return Array.from({ length: units }, () => ({ op: "delete", target }));
    };
    const ops = Array.from({ length: 1 + Math.floor(next() * 2) }, () => pick([place, rewire, remove])()).flat();

    const result = await demo.edit(null, ops);
    const story = `call ${i} on ${name}: ${JSON.stringify(ops)}`;
    if (result.ok) written++;
    else expect(result.failed, story).toBeUndefined();
    if (process.env.GAVROVESK_ROUNDS) console.log(result.ok ? `${i} ${name}` : `${story}\n  ${result.error}`);
  }
  expect(written).toBeGreaterThan(calls / 2);
});

it("joins by a wire only what lies at its two ends", { timeout: 3_600_000 }, async () => {
  const next = random(47);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!;
  for (const name of ["pic_programmer", "video", "complex_hierarchy"]) {
    const { root, design, edit, read } = await open(name);
    const sch = design.sch!;
    const text = read(sch);
    const before = await netlistOf(KICAD, root, sch);
    const was = new Map(before.nets.flatMap((net) => net.nodes.map(({ ref, pin }) => [`${ref}.${pin}`, net.name])));
    const points = [...new SheetFile("", text).connectionPoints()].flatMap(([place, there]) => {
      const id = there.find((what) => what.startsWith("pin "))?.slice(4);
      const [x = 0, y = 0] = place.split(",").map(Number);
      return id !== undefined && was.has(id) ? [{ at: [x, y] as [number, number], net: was.get(id)! }] : [];
    });
    for (let i = 0; i < rounds(1); i++) {
      const [from, to] = [pick(points), pick(points)];
      const ops: SheetOp[] = [{ op: "wire", points: [from.at, [to.at[0], from.at[1]], to.at] }];
      const result = await edit(null, ops);
      if (process.env.GAVROVESK_ROUNDS)
        console.log(name, result.ok ? result.summary.join(" | ") : (result.failed ?? [result.error]).join(" | "));
      if (!result.ok) continue;
      for (const { nodes } of (await netlistOf(KICAD, root, sch)).nets) {
        const old = new Set(nodes.map(({ ref, pin }) => was.get(`${ref}.${pin}`)!));
        if (old.size > 1) expect([from.net, to.net], JSON.stringify(ops)).toEqual(expect.arrayContaining([...old]));
      }
      writeFileSync(join(root, sch), text);
    }
  }
});

it("joins what wires, supplies and labels lead to, in whatever order they are drawn", {
  timeout: 3_600_000,
}, async () => {
  const next = random(3);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!;
  const { root, design, edit, read } = await open("ecc83");
  const text = read(design.sch!);
  for (let i = 0; i < rounds(3); i++) {
    const places = new Map<string, [number, number]>();
    const ops = [1, 2, 3, 4].map((n): SheetOp[] => {
      const x = 609.6 + 12.7 * n;
      places.set(`R90${n}.1`, [x - 3.81, 50.8]).set(`R90${n}.2`, [x + 3.81, 50.8]);
      return [{ op: "place", lib: "Device:R", at: [x, 50.8], rotation: 90, ref: `R90${n}` }];
    });
    const pins = [...places.keys()];
    const nets = new Map(pins.map((pin) => [pin, pin]));
    // each wire runs at a height of its own, so that no two bend at one point
    const wire = (lane: number, pin: string, ...to: [number, number][]): SheetOp => {
      const [x, y] = places.get(pin)!;
      const down = y + 2.54 * (lane + 1);
      return { op: "wire", points: [[x, y], [x, down], [to[0]?.[0] ?? 604.52, down], ...to] };
    };
    for (const lane of [0, 1, 2, 3]) {
      const [a, b] = [pick(pins), pick(pins)];
      const [was, is] = [nets.get(a), nets.get(b)!];
      if (a === b) continue;
      ops.push([wire(lane, a, places.get(b)!)]);
      for (const [pin, net] of nets) if (net === was) nets.set(pin, is);
    }
    const [grounded, named] = [pick(pins), pick(pins)];
    ops.push([wire(4, grounded)], [{ op: "place", lib: "power:GND", at: [604.52, 63.5] }]);
    ops.push([wire(5, named)], [{ op: "label", name: "SIG", at: [604.52, 66.04] }]);

    const mixed = ops.map((some) => [next(), some] as const).sort(([a], [b]) => a - b);
    const { changes } = done(
      await edit(
        null,
        mixed.flatMap(([, some]) => some),
      ),
    );
    const told = new Map(changes.map((line) => line.split(" added on ") as [string, string]));
    const together = (of: ReadonlyMap<string, string>) =>
      pins.map((pin) => pins.filter((other) => of.get(other) === of.get(pin)).join(" "));
    expect(together(told), JSON.stringify(mixed)).toEqual(together(nets));
    expect(told.get(grounded)).toBe("GND");
    writeFileSync(join(root, design.sch!), text);
  }
});
