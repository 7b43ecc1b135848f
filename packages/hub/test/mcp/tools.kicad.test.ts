// What agents are told of a design, against KiCad's own netlist as a plain script reads it.

import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { escapeRegExp } from "@gavrovesk/protocol/text";
import { expect, test } from "vitest";
import { DEMOS, kicadMajor, rounds, scratch, tool } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { chat, rowsOf } from "./chat.js";

/** Prints [[ref, value, footprint, symbol]] and [[net, [[ref, pin, function, type]]]] of a root sheet. */
const NETLIST = `
import json, re, subprocess, sys
sheet, out = sys.argv[1:]
export = ["kicad-cli", "sch", "export", "netlist", "--format", "kicadsexpr", "-o", out, sheet]
subprocess.run(export, check=True, stdout=subprocess.DEVNULL)
stack = [[]]
for bracket, quoted, word in re.findall(r'([()])|("(?:[^"\\\\]|\\\\.)*")|([^\\s()"]+)', open(out).read()):
    if bracket == "(": stack.append([])
    elif bracket: stack[-2].append(stack.pop())
    else: stack[-1].append(re.sub(r"\\\\(.)", lambda m: {"n": "\\n"}.get(m[1], m[1]), quoted[1:-1]) if quoted else word)
root = stack[0][0]
every = lambda list, name: [item for item in list if item[0] == name]
word = lambda list, name: (every(list, name) or [["", ""]])[0][1]
ten = " 10." in word(every(root, "design")[0], "tool")
def node(net):
    ref, pin, function, type = (word(net, name) for name in ("ref", "pin", "pinfunction", "pintype"))
    return [ref, pin, function[:-len(pin) - 1] if ten and function.endswith("_" + pin) else function, type]
def part(comp):
    source = every(comp, "libsource")[0]
    return [word(comp, "ref"), word(comp, "value"), word(comp, "footprint") or "—", word(source, "lib") + ":" + word(source, "part")]
parts = [part(comp) for comp in every(every(root, "components")[0], "comp")]
nets = [[word(net, "name"), [node(each) for each in every(net, "node")]] for net in every(every(root, "nets")[0], "net")]
print(json.dumps([parts, nets]))
`;

type Pin = [ref: string, pin: string, fn: string, type: string];
type Netlist = [parts: [ref: string, value: string, footprint: string, symbol: string][], nets: [string, Pin[]][]];

test("parts and nets are told as KiCad's netlist has them", async () => {
  const { call, stage } = await chat({ design: join(DEMOS, "vme-wren"), kicads: KICADS });
  const { design, root } = await stage.hub.design(stage.projectId);
  const script = ["-c", NETLIST, join(root, design.sch!), join(scratch(), "out.net")];
  const [parts, nets]: Netlist = JSON.parse(tool("python3", script));
  const clean = (cell: string) => cell.replaceAll("|", "/").replace(/\s*\n\s*/g, " ");
  /** So many of them, from all over the design. */
  const some = <T>(all: T[]) => all.filter((_, i) => i % Math.ceil(all.length / rounds(60)) === 0);

  const values = new Map(parts.map(([ref, value]) => [ref, value]));
  for (const [name, nodes] of some(nets)) {
    const told = await call("net_get", { name });
    expect(told.split("\n")[0]).toBe(`# ${name}`);
    expect(rowsOf(told)).toEqual(nodes.map((node) => [...node, values.get(node[0])!].map(clean)));
  }
  // KiCad has to load the board for it, and no call waits for that long. KiCad 9's netlist has
  // another class than its board.
  const classes = `class DDR4_CMD ${kicadMajor() < 10 ? "on the board, Default in the schematic " : ""}·`;
  await expect.poll(() => call("net_get", { name: "/DDR4-PS.A0" })).toContain(classes);

  const pins = new Map<string, string[]>(parts.map(([ref]) => [ref, []]));
  for (const [name, nodes] of nets)
    for (const [ref, ...pin] of nodes)
      pins.get(ref)!.push([...pin, name.startsWith("unconnected-") ? "(not connected)" : name].map(clean).join());
  for (const [ref, value, footprint, symbol] of some(parts)) {
    const told = await call("part_get", { ref });
    // KiCad leaves out the library of a symbol with a copy of its own on the sheet, and numbers the copy.
    const named = symbol.replace(/^(:.*)_\d+$/, "$1");
    const library = symbol.startsWith(":") ? "[^:]+" : "";
    const about = new RegExp(`^${escapeRegExp(`Footprint: ${footprint} · symbol `)}${library}${escapeRegExp(named)}$`);
    expect(told.split("\n").slice(0, 2)).toEqual([`# ${ref}: ${value}`, expect.stringMatching(about)]);
    expect(rowsOf(told).map(String).sort()).toEqual(pins.get(ref)!.sort());
  }
});

test("a part is told with what its board has otherwise, by which it is ordered", async () => {
  const { call, stage } = await chat({ design: join(DEMOS, "ecc83"), kicads: KICADS });
  const file = join(stage.root, "ecc83-pp.kicad_pcb");
  expect(await call("part_get", { ref: "R4" })).not.toContain("The board still has");
  const shown = readFileSync(file, "utf8");
  writeFileSync(
    file,
    shown.replace('"Value" "47K"', '"Value" "48K"').replace(/(\(pad "2"[\s\S]*?\(net (?:\d+ )?)"[^"]+"/, '$1"OLD"'),
  );
  const told = await Promise.all(["R1", "R2", "R3", "R4"].map((ref) => call("part_get", { ref })));
  expect(told.join("\n").match(/The board still has 48K, and order files go by it/g)).toHaveLength(1);
  const all = ["C1", "C2", "P1", "P2", "P3", "P4", "R1", "R2", "R3", "R4", "U1"];
  const nets = await Promise.all(all.map((ref) => call("part_get", { ref })));
  expect(nets.join("\n").match(/The board still has (?:48K, )?pin 2 on OLD, and/g)).toHaveLength(1);
  const at = nets.findIndex((text) => text.includes("pin 2 on OLD"));
  const name = rowsOf(nets[at]!)
    .find(([pin]) => pin === "2")!
    .at(-1);
  expect(await call("net_get", { name })).toContain(
    `The board still has other nets at ${all[at]}.2 (OLD): pcb_edit sync.`,
  );
  writeFileSync(file, readFileSync(file, "utf8").replace(/\(attr through_hole\)/, "(attr through_hole dnp)"));
  const parts = await Promise.all(all.map((ref) => call("part_get", { ref })));
  expect(parts.join("\n").match(/still has .*marked “do not populate”/g)).toHaveLength(1);
  writeFileSync(file, shown.replace(/\(footprint "[^":]*:?[^"]*"/, '(footprint "Other:One"'));
  const swapped = await Promise.all(all.map((ref) => call("part_get", { ref })));
  const advice =
    /still has One, and order files go by it: part_swap \{ref: "\w+", footprint: "[^"]+", apply: true\}\.$/gm;
  expect(swapped.join("\n").match(advice)).toHaveLength(1);
});

test("what is drawn outside the project's folder alone isn't told as shown in the schematic", async () => {
  const { call, stage } = await chat({ design: join(DEMOS, "pic_programmer"), kicads: KICADS });
  const sheet = join(stage.root, "pic_programmer.kicad_sch");
  mkdirSync(join(stage.root, "../shared"));
  renameSync(join(stage.root, "pic_sockets.kicad_sch"), join(stage.root, "../shared/sockets.kicad_sch"));
  const drawn = readFileSync(sheet, "utf8").replace('"pic_sockets.kicad_sch"', '"../shared/sockets.kicad_sch"');
  writeFileSync(sheet, drawn);
  const away =
    "drawn on ../shared/sockets.kicad_sch outside the project’s folder. The inspector tells the pins and nets.";
  expect(await call("show", { targets: ["P2.1", "R8", "GND", "R99"] })).toBe(
    `Showing the person R8, net GND. Not in the Schematic stage: P2.1, ${away} Not found: R99.`,
  );
  expect(stage.events("AgentPointed")[0]!.targets[0]).toEqual({ kind: "part", ref: "R8" });
  expect(await call("show", { targets: ["P2"] })).toBe(`Not in the Schematic stage: P2, ${away}`);
});

test("a net is found by any name that the sheets give it, and told by KiCad's", async () => {
  const { call } = await chat({ design: join(DEMOS, "video"), kicads: KICADS });
  expect(await call("net_get", { name: "VCC" })).toMatch(/^# \+5V\n“VCC” on the sheets; KiCad calls it \+5V\.\n/);
  expect(await call("nets_find", { query: "VCC" })).toMatch(/^The sheets also call \+5V “VCC”\.\n\n1 net\n/);
  expect(await call("board_get", { what: "pads", net: "VCC" })).toBe(
    await call("board_get", { what: "pads", net: "+5V" }),
  );
  expect(await call("board_get", { what: "pads", net: "VCX" })).toBe("✗ No net named “VCX”. Try nets_find.");
  expect(await call("show", { targets: ["VCC", "VCX"] })).toBe("Showing the person net +5V. Not found: VCX.");
  // Two sheets call different nets so.
  const several = "✗ “BLUE” names 2 nets: /BLUE_OUT, /RED_OUT. Use the full name.";
  expect(await call("comment_add", { on: "BLUE", text: "Which?" })).toBe(several);
  expect(await call("board_get", { what: "pads", net: "BLUE" })).toBe(several);
});
