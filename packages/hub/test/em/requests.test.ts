// What EM checks may be asked for, and how RF setups ask and are judged.

import { withSetups } from "@gavrovesk/hub/em/owners";
import {
  antennaKeyOf,
  emAntennaRequest,
  emMatchRequest,
  emRequest,
  emTuneRequest,
  feedKeyOf,
} from "@gavrovesk/hub/em/requests";
import { rfKey, rfMatchRequest, rfOwnKey, rfRequest, setupFor, setupsWithKey, sweepFor } from "@gavrovesk/hub/sim/rf";
import { judgedRf, rfRow, unrunRf } from "@gavrovesk/hub/sim/rfrows";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type { AntennaResult, EmProjectStatus, SetupResults } from "@gavrovesk/protocol/wire/em";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import { expect, test } from "vitest";

const sweep = { start: 2e9, stop: 3e9 };
const band = { start: 2.4e9, stop: 2.4835e9 };
const antenna = { net: "/ANT", sweep, band };
const tune = { ...antenna, target: { kind: "band" } };

test.each<[(raw: unknown) => unknown, unknown, string]>([
  [emRequest, undefined, "Name the net to check."],
  [emRequest, { net: "RF", sweep: { start: 999_999, stop: 2e9 } }, "The sweep must run"],
  [emRequest, { net: "RF", sweep: { start: 1e6, stop: 2e10 + 1 } }, "The sweep must run"],
  [emRequest, { net: "RF", sweep, margin: null }, "The margin round the feed must be 0.5–5 mm."],
  [emAntennaRequest, { ...antenna, footprint: "AE1" }, "Name the antenna"],
  [emAntennaRequest, { ...antenna, band: { start: 4e9, stop: 5e9 } }, "Give the band"],
  [emAntennaRequest, { ...antenna, band: undefined }, "Give the band"],
  [emAntennaRequest, { ...antenna, margin: 0.5 }, "The margin round the antenna must be 1–200 mm."],
  [emAntennaRequest, { ...antenna, omit: ["L1"] }, "name the port pad"],
  [emTuneRequest, { ...tune, net: " ", footprint: "AE1" }, "AE1 is a footprint"],
  [emTuneRequest, { ...tune, dimension: "feed" }, "The dimension tuning changes is the arm"],
  [emTuneRequest, antenna, "Give the target"],
  [emTuneRequest, { ...antenna, target: { kind: "resonance", f: 3e9 } }, "must lie inside the sweep"],
  [emTuneRequest, { ...tune, tolerance: 0 }, "The tolerance must be over 0"],
  [emMatchRequest, { ...antenna, q: { capacitor: null } }, "A component Q must be 1–1000."],
])("a request is refused with its reason (%#)", (check, raw, reason) => {
  expect(() => check(raw)).toThrow(reason);
});

test("a request is put in order, and equal checks have one key", () => {
  const feed = emRequest({ net: " RF ", sweep, ends: ["U1.1"], bands: [band, { start: 2, stop: 1 }] });
  expect(feed).toEqual({ net: "RF", sweep, bands: [band] });
  expect(feedKeyOf(feed)).not.toBe(feedKeyOf({ ...feed, bands: [{ name: "ISM", ...band }] }));
  const clipped = emAntennaRequest({ ...antenna, band: { name: "wide", start: 1e9, stop: 2.5e9 } });
  expect(clipped.band).toEqual({ name: "wide", start: 2e9, stop: 2.5e9 });
  expect(antennaKeyOf(clipped)).toBe(antennaKeyOf(emAntennaRequest({ ...antenna, band: { start: 2e9, stop: 2.5e9 } })));
  expect(emMatchRequest({ ...antenna, omit: ["L1"], q: { inductor: 1000 } })).toEqual({
    kind: "match",
    ...antenna,
    q: { inductor: 1000 },
  });
});

test.each([
  [2400, 2483.5, 2200, 2690],
  [868, 870, 790, 940],
  [13.56, 13.57, 12, 15],
  [1, 2, 1, 3],
  [19_000, 19_500, 17_480, 20_000],
])("a band of %d to %d MHz is swept from %d to %d", (start, stop, from, to) => {
  expect(sweepFor([{ start: start * 1e6, stop: stop * 1e6 }])).toEqual({ start: from * 1e6, stop: to * 1e6 });
});

const setup = (fields: Partial<RfSetup>): RfSetup =>
  ({
    ...{ id: "RF-1", name: "RF", kind: "antenna", net: "/ANT", footprint: null, ends: null, bands: [band], sweep },
    ...{ margin: null, rev: 1, at: 0, by: { kind: "person" } },
    ...fields,
  }) as RfSetup;

test("a setup asks for its own check, Tune and Match, and a check finds its setup", () => {
  expect(() => rfRequest(setup({ bands: [] }))).toThrow("RF-1 has no band.");
  // what em_run solves of the same feed without a band
  expect(rfOwnKey(setup({ kind: "feed", bands: [] }))).toBe(feedKeyOf(emRequest({ net: "/ANT", sweep })));
  expect(rfOwnKey(setup({ bands: [] }))).toBeNull();
  const chip = setup({ id: "RF-2", footprint: "AE1", match: { q: { inductor: 20, capacitor: null }, parts: [] } });
  expect(rfMatchRequest(chip)).toEqual({ kind: "match", footprint: "AE1", sweep, band, q: { inductor: 20 } });
  expect(rfKey(chip, "tune")).toBeNull();
  const rf = [setup({ id: "RF-3", bands: [sweep] }), chip, setup({}), setup({ id: "RF-4", kind: "feed" })];
  expect(setupsWithKey({ rf }, "tune", rfKey(setup({}), "tune")!)).toEqual(["RF-1"]);
  expect(setupFor({ rf }, { kind: "antenna", footprint: null, net: "/ANT", band })).toBe("RF-1");
  expect(setupFor({ rf }, { kind: "antenna", footprint: null, net: "/ANT", band: { start: 1, stop: 2 } })).toBe("RF-3");
  expect(setupFor({ rf }, { kind: "feed", net: "/ANT", bands: [] })).toBe("RF-4");
});

test("a setup's row goes stale with the board or the setup, and shows a run on its own line", () => {
  const own = setup({});
  const result = {
    kind: "antenna",
    antenna: "/ANT",
    status: "note",
    band: { s11: -7.25 },
    at: 5,
    boardSha: "a",
    key: rfOwnKey(own),
    setups: ["RF-1"],
  };
  const em = (boardSha: string) => ({ antennas: [result], boardSha }) as unknown as EmProjectStatus;
  const tuned = { kind: "tune", status: "proposed", op: { by: -2.7 }, at: 6, boardSha: "a" };
  const kept = { tune: { request: tune, result: tuned }, match: null } as unknown as SetupResults;
  expect(rfRow(own, em("a"), { analysis: "match", since: 9 } as RunProgress, kept)).toMatchObject({
    subtitle: "/ANT · 2400–2483.5 MHz",
    last: { at: 5, status: "warn", verdict: "S11 −7.3 dB" },
    tune: { last: { status: "ok", verdict: "−2.7 mm" }, blocked: null },
    match: { last: { at: 9, status: "running" } },
  });
  const slashed = setup({ kind: "feed", net: "/{slash}PCRD" });
  expect(rfRow(slashed, null, undefined, kept).subtitle).toBe("//PCRD · 2400–2483.5 MHz");
  const stale = { last: { status: "stale" }, tune: { last: { status: "stale" } } };
  expect(rfRow(own, em("b"), undefined, kept)).toMatchObject(stale);
  expect(rfRow(setup({ margin: 9 }), em("a"), undefined, kept)).toMatchObject(stale);
  expect(rfRow(setup({ id: "RF-2", footprint: "AE1" }), em("a"), undefined, { tune: null, match: null })).toMatchObject(
    {
      last: null,
      tune: { blocked: "footprint" },
      match: { blocked: "analysis" },
    },
  );
});

test("an antenna solved for a Match, without its network's parts, counts for no check of the board", () => {
  const solved = { kind: "antenna", status: "warning", band: { s11: -2 }, feed: "L1.2" };
  const antennas = [
    { ...solved, antenna: "AE1" },
    { ...solved, antenna: "AE1 at L1.2", omit: ["L1"] },
    { ...solved, antenna: "AE2 at L1.2" }, // as older versions kept it
    { ...solved, antenna: "AE3", status: "note", uncounted: ["L2 0R"] },
  ];
  const judged = judgedRf([], { results: [], antennas } as unknown as EmProjectStatus);
  expect(judged).toMatchObject([
    { name: "AE1", failed: true, uncounted: false },
    { name: "AE3", failed: false, uncounted: true },
  ]);
});

test("each setup of an antenna has its own result, and the freshest that holds stands for the antenna", () => {
  const rf = [setup({ name: "Mine, never run" }), setup({ id: "RF-2", sweep: { start: 2.2e9, stop: 2.69e9 } })];
  const result = (at: number, more: object) =>
    ({
      kind: "antenna",
      antenna: "/ANT",
      feed: "L1.2",
      band: { ...band, s11: -12 },
      status: "ok",
      boardSha: "a",
      at,
      ...more,
    }) as unknown;
  const judge = (...results: unknown[]) => {
    const antennas = withSetups(results as AntennaResult[], rf);
    const em = { results: [], antennas, boardSha: "a" } as unknown as EmProjectStatus;
    const rows = rf.map((one) => rfRow(one, em, undefined, { tune: null, match: null }).last?.at ?? null);
    return [...rows, ...judgedRf(rf, em).map(({ setupId, last }) => `${setupId} ${last.at}`)];
  };
  const [first, second] = rf.map((one) => ({ setupId: one.id, key: rfOwnKey(one) }));
  expect(judge(result(5, second!))).toEqual([null, 5, "RF-2 5"]);
  expect(judge(result(6, first!), result(5, second!))).toEqual([6, 5, "RF-1 6"]);
  expect(judge(result(6, { ...first, boardSha: "b" }), result(5, second!))).toEqual([6, 5, "RF-2 5"]);
  // An agent's, of a sweep that no setup has
  expect(judge(result(6, { key: "other" }), result(5, second!))).toEqual([6, 5, "RF-2 5"]);
  expect(judge(result(6, { key: "other", band: { start: 5e9, stop: 5.5e9 } }), result(5, second!))).toEqual([
    null,
    5,
    "RF-2 5",
  ]);

  // What a Match solved of the board as it is, under the setup's own name: nothing is left to run for its band.
  const verdict = (...results: unknown[]) => {
    const antennas = results as AntennaResult[];
    const em = { results: [], antennas, boardSha: "a" } as unknown as EmProjectStatus;
    return judgedRf([setup({ ends: ["AE1.1", "AE1.2"] })], em).map(({ setupId, last }) => `${setupId} ${last.status}`);
  };
  const solved = { setupId: "RF-1", setups: ["RF-1"], key: "of the match", omit: ["L1"] };
  expect(verdict(result(6, solved))).toEqual(["RF-1 ok"]);
  expect(verdict(result(6, { ...solved, boardSha: "b" }))).toEqual(["RF-1 stale"]);
  expect(verdict(result(6, { ...solved, band: { start: 5e9, stop: 5.5e9 } }))).toEqual(["RF-1 stale"]);

  // What one has answered, the other need not ask; its second band nobody has.
  const unrun = (setups: RfSetup[], ...results: unknown[]) => {
    const antennas = withSetups(results as AntennaResult[], setups);
    return unrunRf(setups, { results: [], antennas } as unknown as EmProjectStatus).map(({ setupId }) => setupId);
  };
  const wide = setup({ id: "RF-3", bands: [{ start: 5e9, stop: 5.5e9 }] });
  const feed = setup({ id: "RF-4", kind: "feed" });
  expect(unrun([...rf, wide, feed])).toEqual(["RF-1", "RF-2", "RF-3", "RF-4"]);
  // As a click on a net's Simulate makes it, and as an agent may that gives the sweep alone
  expect(unrun([setup({ kind: "feed", bands: [], sweep: null })])).toEqual([]);
  expect(unrun([setup({ kind: "feed", bands: [] })])).toEqual(["RF-1"]);
  expect(unrun([...rf, wide, feed], result(5, second!))).toEqual(["RF-3", "RF-4"]);
});
