// Hard schematic edits on KiCad's demos, through the agent's tool. What counts is KiCad's netlist of the saved files.

import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { netlistOf, pinNets } from "@gavrovesk/hub/design/schedit";
import { expect, test } from "vitest";
import { DEMOS, kicadMajor, scratch } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";
import { chat } from "./chat.js";

async function open(demo?: string) {
  const { call, stage } = await chat({ design: demo ? join(DEMOS, demo) : scratch("empty"), kicads: KICADS });
  if (!demo) await call("project_create", { name: "new" });
  const netlist = () => netlistOf(KICAD, stage.root, `${basename(demo ?? "new")}.kicad_sch`);
  const edit = (sheet: string, ...ops: object[]) => call("sch_edit", { sheet, ops });
  /** Edits, and answers the nets by REF.PIN. */
  const saved = async (sheet: string, ...ops: object[]) => {
    expect(await edit(sheet, ...ops)).toMatch(/^Saved /);
    return Object.fromEntries(pinNets(await netlist()));
  };
  return { call, edit, saved, netlist, root: stage.root };
}

/** A new part beyond the drawn page. */
const part = (ref: string, lib = "Device:R", more = {}) => {
  const at = [508, 50.8 * (Number(ref.slice(-1)) + 1)];
  return { op: "place", lib, ref, as: ref.toLowerCase(), at, ...more };
};
const connect = (net: string, ...pins: string[]) => ({ op: "connect", net, pins });
const disconnect = (pin: string) => ({ op: "disconnect", pin });

test("connect joins the net that is meant, or says how to", async () => {
  const { edit, saved } = await open("pic_programmer");
  for (const global of [undefined, true])
    expect(await edit("pic_sockets", part("R90"), { ...connect("VPP_ON", "R90.1"), global })).toMatch(
      /^✗ VPP_ON is the net \/VPP_ON, .* global label .* \/pic_sockets\/VPP_ON\.$/,
    );
  expect(await edit("pic_sockets", part("R90"), part("R91"), connect("VPP_ON", "R90.1", "R91.1"))).toContain(
    "VPP_ON is a new net on this sheet",
  );
  const below = await saved("pic_sockets", connect("VPP-MCLR", "R90.2"), connect("/pic_sockets/PC-DATA-IN", "R91.2"));
  expect(below).toMatchObject({
    "R90.1": "/pic_sockets/VPP_ON",
    "R90.2": below["R18.2"],
    "R91.2": "/pic_sockets/PC-DATA-IN",
  });

  await saved("", disconnect("R18.2"), disconnect("D2.1"), connect("NEW", "D2.1"));
  const back = await saved("", connect("/VPP/MCLR", "R18.2"));
  expect(back).toMatchObject({ "R18.2": back["R90.2"], "D2.1": "/NEW" });
  expect(await edit("", disconnect("Q2.1"))).toMatch(/^Saved |^✗ Q2\.1 is held at .* by /);
});

test("connect reaches the second use of a shared sheet", async () => {
  const { saved, netlist } = await open("complex_hierarchy");
  const before = pinNets(await netlist());
  const place = { ...part("R0"), ref: undefined };
  for (const [use, pin] of [
    ["horizontal", "Q201.1"],
    ["vertical", "Q302.1"],
  ] as const) {
    const net = `/ampli_ht_${use}/PIEZO_IN`;
    const nets = await saved(
      "ampli_ht",
      { ...place, at: [508, 25.4 * use.length] },
      connect(net, "r0.1"),
      connect(before.get(pin)!, "r0.2"),
    );
    expect(before.get(pin)).toMatch(/^Net-\(/);
    expect(new Set(Object.values(nets).filter((its) => its.endsWith("PIEZO_IN"))).size).toBe(2);
  }
});

test("a part's units on other sheets change and go with it", async () => {
  const { edit, saved, netlist, root } = await open("pic_programmer");
  const unit = (n: number) => part("U90", "Amplifier_Operational:LM358", { unit: n });
  await saved("", unit(1));
  await saved("pic_sockets", unit(2));
  const change = [
    { op: "set_fields", target: "U90", fields: { Value: "TL072" } },
    { op: "set_flags", target: "U90", dnp: true },
  ];

  const file = join(root, "pic_programmer.kicad_sch");
  const text = readFileSync(file, "utf8");
  writeFileSync(file, text.replace(/\(version \d+\)/, "(version 20221000)"));
  expect(await edit("pic_sockets", ...change)).toContain("✗ pic_programmer.kicad_sch is in an older KiCad format");
  writeFileSync(file, text);

  await saved("pic_sockets", ...change);
  expect((await netlist()).parts.find(({ ref }) => ref === "U90")).toMatchObject({ value: "TL072", dnp: true });
  await saved("", ...["U90", "U2", "U2", "U2", "U2"].map((target) => ({ op: "delete", target })));
  expect((await netlist()).parts.filter(({ ref }) => ref === "U90" || ref === "U2")).toEqual([]);
});

test("in a new project supplies are global, flags give way, and stacked pins are one", async () => {
  const { edit, saved } = await open();
  const nets = await saved(
    "",
    part("J1", "Connector:USB_C_Receptacle_USB2.0_16P"),
    ...[part("R2"), part("R3"), { op: "no_connect", pin: "R3.2" }],
    ...[connect("VBUS", "J1.A4", "R2.1"), connect("+3V3", "R2.2"), connect("AUDIO_IN", "R3.1")],
  );
  expect(nets).toMatchObject({ "J1.B9": "VBUS", "R2.2": "+3V3", "R3.1": "/AUDIO_IN" });
  const said = await edit("", connect("GND", "R3.2", "J1.GND"), connect("DP", "J1.D+"));
  expect(said).toMatch(/took the no-connect flag off R3\.2.*→ GND/s);
  expect(said.match(/did not connect .*/g)).toEqual(["did not connect J1.B6 (D+)"]);
  const freed = await saved("", disconnect("J1.A4"));
  expect(Object.keys(freed).filter((pin) => freed[pin] === "VBUS")).toEqual(["R2.1"]);
});

test.runIf(kicadMajor() >= 10)(
  "pins of several numbers are connected and carried, and private fields stay so",
  async () => {
    const { call, saved, netlist, root } = await open();
    const driver = part("U1", "Driver_Motor:DRV8434PWP");
    const nets = await saved("", driver, part("R2"), connect("VM", "U1.13", "R2.1"), { op: "no_connect", pin: "U1.4" });
    expect(nets).toMatchObject({ "U1.2": "/VM", "U1.13": "/VM" });
    expect(Object.keys((await netlist()).parts.find(({ ref }) => ref === "U1")!.fields).join()).not.toMatch(
      /private|KLC/,
    );
    expect(readFileSync(join(root, "new.kicad_sch"), "utf8")).toContain('\n\t\t(property private "KLC_S4.2_DVDD"');

    const swap = async (symbol: string, footprint: string, pins: object) => {
      expect(await call("part_swap", { ref: "U1", symbol, footprint, pins, apply: true })).not.toMatch(/^✗/);
      return [...pinNets(await netlist())].flatMap(([pin, net]) => (net === "/VM" ? pin : []));
    };
    expect(await swap("Device:R", "Resistor_SMD:R_0603_1608Metric", { 13: "1" })).toEqual(["R2.1", "U1.1"]);
    const footprint = "Package_SO:TSSOP-28-1EP_4.4x9.7mm_P0.65mm_EP3.4x9.7mm_Mask3.1x4.05mm_ThermalVias";
    expect(await swap(driver.lib, footprint, { 1: "2" })).toEqual(["R2.1", "U1.2", "U1.13"]);
    expect(await saved("", disconnect("U1.2"))).toMatchObject({ "U1.13": expect.stringMatching(/^unconnected-/) });
  },
);
