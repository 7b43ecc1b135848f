/*
 * Checks small shared rules, each on its own: which parts a bench covers, how RF and thermal
 * results are graded, what the Setup button counts, how a pairing link is written and how a
 * stackup becomes calculator layers.
 */
import { pairingLink } from "@gavrovesk/protocol/devices";
import { setupCount } from "@gavrovesk/protocol/setup";
import { antennaStatus, feedStatus, inBenchScope } from "@gavrovesk/protocol/sim";
import { calcLayers } from "@gavrovesk/protocol/stackup";
import { notInBench, thermalTone, thermalVerdict } from "@gavrovesk/protocol/thermal";
import { expect, test } from "vitest";

test("a bench covers the parts that its scope names, by sheet or by reference", () => {
  const covers = (sheets: string[], parts: string[], sheet?: string) =>
    inBenchScope({ scope: { sheets, parts } }, "R1", sheet);
  // An empty scope covers all parts.
  expect(covers([], [])).toBe(true);
  expect(covers(["other"], ["R1"], "sub/power.kicad_sch")).toBe(true);
  // A sheet may be named with or without its folder and its extension, but a folder that is given
  // must match.
  for (const scoped of ["power", "power.kicad_sch", "sub/power", "sub/power.kicad_sch"])
    expect(covers([scoped], [], "sub/power.kicad_sch")).toBe(true);
  expect(covers(["other/power"], [], "sub/power.kicad_sch")).toBe(false);
  // A part whose sheet isn't known can't be covered by a sheet's name.
  expect(covers(["power"], [])).toBe(false);
});

test("RF and thermal results are graded, bounds included", () => {
  // Each bound belongs to the better grade: -15 is still ok and -10 still a note. NaN compares
  // false with any bound and must end as a warning.
  expect([-15, -14.9, -10, -9.9, Number.NaN].map(feedStatus)).toEqual(["ok", "note", "note", "warning", "warning"]);
  expect([-10, -9.9, -6, -5.9].map(antennaStatus)).toEqual(["ok", "note", "note", "warning"]);
  expect(thermalTone({ max: { t: 84.9 }, parts: [{ tj: 85 }, {}] })).toBe("warn");
  expect(thermalTone({ max: { t: 125 }, parts: [] })).toBe("fail");
  expect(thermalTone({ max: { t: 84.9 }, parts: [{}] })).toBe("ok");
  const verdict = (t: number, tj: number | null) => thermalVerdict({ max: { t }, parts: [{ ref: "U1", tj }] });
  // The board's maximum is told unless a junction has a worse grade. At 86 and 90 °C both warn, so
  // the board is named; at 70 and 90.3 °C only the junction does, so U1 is.
  expect([verdict(70, null), verdict(70, 84), verdict(86, 90)]).toEqual(["Max 70.0 °C", "Max 70.0 °C", "Max 86.0 °C"]);
  expect([verdict(70, 90.3), verdict(86, 140.3)]).toEqual(["U1 Tj 90.3 °C", "U1 Tj 140.3 °C"]);
  // Of the two notes only the one from `notInBench` shows up in the verdict. It raises the tone to
  // a warning although 45 °C is ok.
  const lacking = (refs: string[]) => ({ max: { t: 45 }, parts: [], left: ["Power: SB-2", notInBench("SB-2", refs)] });
  const some = [["U3"], Array.from({ length: 22 }, (_, i) => `R${i}`)].map(lacking);
  expect(some.map((one) => `${thermalTone(one)} ${thermalVerdict(one)}`)).toEqual([
    "warn Max 45.0 °C · no power: U3",
    "warn Max 45.0 °C · no power for 22 parts",
  ]);
  // Once U3 is among the parts, even without a junction temperature, the note about it no longer
  // counts.
  const typed = { ...lacking(["U3"]), parts: [{ ref: "U3", tj: null }] };
  expect(`${thermalTone(typed)} ${thermalVerdict(typed)}`).toBe("ok Max 45.0 °C");
});

test("the Setup button counts what is missing", () => {
  const required = [
    { group: "required", dot: "missing" },
    { group: "required", dot: "missing" },
  ];
  const agent = (dot: string) => ({ group: "agents", dot });
  // Agents add one in all, and only while none is ready: two required entries and the agents make
  // 3.
  expect(setupCount([...required, agent("missing"), agent("sign-in")])).toBe(3);
  expect(setupCount([...required, agent("missing"), agent("ready")])).toBe(2);
  expect(setupCount(required)).toBe(2);
});

test("a pairing link carries any computer name", () => {
  // Name and hosts have characters that would break the query, such as the ampersand and the
  // colons of IPv6, so they must be percent-encoded.
  const link = pairingLink("Ann’s lab & 'PC'", ["10.0.0.2", "fe80::1"], 4870, "c0de", "f1nger");
  expect(link).toBe(
    "gavrovesk://pair?v=1&n=Ann%E2%80%99s%20lab%20%26%20'PC'&h=10.0.0.2%2Cfe80%3A%3A1&p=4870&c=c0de&f=f1nger",
  );
});

test("a stackup becomes calculator layers, or nothing when it is no board", () => {
  const mask = { name: "F.Mask", kind: "mask", thickness: 0.01 } as const;
  const copper = { name: "F.Cu", kind: "copper", thickness: 0.035 } as const;
  const core = { name: "dielectric 1", kind: "core", thickness: 1.51, er: 4.2 } as const;
  const layer = { kind: "dielectric", thickness: 1.51, type: "core", name: "dielectric 1" };
  // Solder masks are left out of the layers, so index 1 is the ply between the two coppers.
  const calc = (middle: Parameters<typeof calcLayers>[0]["plies"][number], er: string[] = []) =>
    calcLayers({ plies: [mask, copper, middle, copper, mask], unset: { thickness: [], er } })?.[1];
  expect(calc(core)).toEqual({ ...layer, er: 4.2 });
  // A permittivity listed as unset keeps its 4.2 and gets the assumed 4.5 beside it; one that is
  // absent is replaced by 4.5.
  expect(calc(core, ["dielectric 1"])).toEqual({ ...layer, er: 4.2, erAssumed: 4.5 });
  expect(calc({ ...core, er: undefined })).toEqual({ ...layer, er: 4.5, erAssumed: 4.5 });
  // A dielectric without a known thickness, or coppers with none between them, can't be
  // calculated, so there are no layers at all.
  expect(calc({ ...core, thickness: 0 })).toBeUndefined();
  expect(calcLayers({ plies: [copper, core, copper], unset: { thickness: ["dielectric 1"], er: [] } })).toBeUndefined();
  expect(calcLayers({ plies: [copper, copper] })).toBeUndefined();
  expect(calcLayers({ plies: [core, copper, copper] })).toBeUndefined();
});
