// Which antenna or feed a view is about, and how an RF setup stands in its form. Frequencies are Hz unless they say
// MHz.

import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { rounded } from "@gavrovesk/protocol/rounding";
import { isAntennaPart, mayBeAntenna, type Placed } from "@gavrovesk/protocol/sim";
import type { RfBand, RfMatch, RfSetup, RfSpan, RfTune } from "@gavrovesk/protocol/sim/document";
import type { AntennaResult, EmProjectStatus, RfBlock } from "@gavrovesk/protocol/wire/em";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { SimSetupRow } from "@gavrovesk/protocol/wire/sim";

/**
 * Settles which antenna or feed is meant, finds its setups, results and tab states, and converts
 * setup fields to form values and back. A subject is a footprint or a net: `pickedSubject` takes
 * it from the selection, and `rfSubject` from results, setups and the board. `findRfSetup` leads
 * from the subject to a setup, and `rfResultFor` from that setup's id to a result. Setups hold
 * hertz, with `toMhz` and `fromMhz` as the way to and from megahertz. Nothing here keeps state or
 * changes its arguments.
 */
export type RfSubject = { footprint: string } | { net: string };
export type RfTab = "antenna" | "tune" | "match";

/**
 * Letters, digits and at most one closing letter, over the whole text: "U3" and "AE1A" fit, "/ANT"
 * and "50" don't.
 */
export const REF_PATTERN = /^[A-Za-z]+\d+[A-Za-z]?$/;

export const armKey = (subject: RfSubject): string => ("footprint" in subject ? subject.footprint : subject.net);

export function subjectOf({ kind, footprint, net }: RfSetup): RfSubject | null {
  // An antenna's footprint outranks its net. For a feed the footprint is passed over and only the
  // net counts.
  if (kind === "antenna" && footprint) return { footprint };
  return net ? { net } : null;
}

/** The last picked part that may be an antenna, else the last picked net. */
export function pickedSubject(picked: readonly Partial<Placed>[], nets: readonly string[]): RfSubject | null {
  // Searches from the end, so that the latest fitting pick wins even if other parts were picked
  // after it.
  const footprint = picked.findLast(({ ref, ...part }) => ref && mayBeAntenna({ ref, ...part }))?.ref;
  const net = nets.at(-1);
  // Parts and nets come in separate lists with no common order, so a part wins even over a net
  // that was picked later.
  return footprint ? { footprint } : net ? { net } : null;
}

/** While nothing is picked: the antenna that was last analysed or set up, else the board's only one. */
export function rfSubject(
  antennas: readonly Pick<AntennaResult, "antenna" | "at">[],
  setups: readonly RfSetup[],
  { parts, nets }: { parts: readonly Placed[]; nets: readonly string[] },
): RfSubject | null {
  // With neither parts nor nets there is no board to look names up in, so `named` goes by their
  // form instead.
  const unknown = parts.length === 0 && nets.length === 0;
  const named = (name: string): RfSubject | null => {
    // On a known board a name must still exist there. Otherwise it becomes null and is filtered
    // out below, so a removed antenna is not chosen.
    if (unknown ? REF_PATTERN.test(name) : parts.some(({ ref }) => ref === name)) return { footprint: name };
    return (unknown ? name.startsWith("/") : nets.includes(name)) ? { net: name } : null;
  };
  // Names that lead nowhere are dropped before the newest is taken, or one of them could hide an
  // older, usable entry. The sort is stable and results stand before setups, so a result wins at
  // equal times.
  const [newest] = [
    ...antennas.map(({ antenna, at }) => ({ subject: named(antenna), at })),
    ...setups.filter(({ kind }) => kind === "antenna").map((setup) => ({ subject: subjectOf(setup), at: setup.at })),
  ]
    .filter(({ subject }) => subject)
    .sort((a, b) => b.at - a.at);
  // Two are taken to tell exactly one from several: with a second antenna part the choice is open,
  // and the answer is null.
  const [only, another] = parts.filter(isAntennaPart);
  return newest?.subject ?? (only && !another ? { footprint: only.ref } : null);
}

export const findRfSetup = (
  setups: readonly RfSetup[],
  subject: RfSubject,
  kind: RfSetup["kind"],
): RfSetup | undefined => rfSetupsOf(setups, subject, kind)[0];

export const rfSetupsOf = (setups: readonly RfSetup[], subject: RfSubject, kind: RfSetup["kind"]): RfSetup[] =>
  setups.filter((setup) => {
    if (setup.kind !== kind) return false;
    if ("footprint" in subject) return setup.footprint === subject.footprint;
    // An antenna setup with a footprint belongs to that footprint even if it names this net too,
    // so it is not the net's. Feeds go by net alone.
    return setup.net === subject.net && (kind === "feed" || !setup.footprint);
  });

export function rfResultFor({ id, kind }: RfSetup, status: EmProjectStatus | null) {
  // A result without a list of setups belongs to none.
  const isOwn = ({ setups }: { setups?: string[] }) => setups?.includes(id) ?? false;
  // `kind` is returned beside `r` so that callers can tell a feed's result from an antenna's.
  if (kind === "feed") {
    const r = status?.results.find(isOwn);
    return r ? { kind, r } : null;
  }
  const r = status?.antennas.find(isOwn);
  return r ? { kind, r } : null;
}

export const rfAnalysis = ({ analysis }: RunProgress): RfTab => analysis ?? "antenna";

/** Why an antenna can't be tuned, and what helps. `name` is its footprint's or its net's. */
export const noArm = (name: string): string =>
  `Only an open arm in tracks can be tuned. ${REF_PATTERN.test(name) && isIc(name) ? "This antenna is matched inside its module." : "A match can bring this antenna more power."}`;

const BLOCKED = { analysis: "Antenna first", footprint: "No arm" } as const;

/** `run`: the tab has something to run at all. `current`: its result still holds. */
export function rfTabState(row: SimSetupRow | undefined, tab: RfTab, blocked: RfBlock) {
  // Must come before the general case, which would report `run: true`. Without an arm the tune tab
  // has nothing to run, while other tabs go on to show the block as a badge.
  if (tab === "tune" && blocked === "footprint") return { badge: null, run: false, current: false };
  if (blocked) return { badge: BLOCKED[blocked], run: true, current: false };
  // The antenna's last run is on the row itself, those of the other tabs under their own key.
  const last = (tab === "antenna" ? row : row?.[tab])?.last;
  // Any status other than "stale" and "running" counts as current.
  const current = Boolean(last && last.status !== "stale" && last.status !== "running");
  return { badge: current ? "Current" : null, run: true, current };
}

/**
 * Puts names that pass `first` ahead: if only `b` passes, 1 - 0 is positive and `b` moves up. A
 * tie gives 0 and falls to natural order.
 */
const firstThose = (first: (name: string) => boolean) => (a: string, b: string) =>
  Number(first(b)) - Number(first(a)) || naturalOrder(a, b);

/** The parts that may be antennas, those first that are called so. */
export function antennaRefs(parts: readonly Placed[]): string[] {
  // `mayBeAntenna` decides which parts are listed; this narrower set only decides which lead.
  const antennas = new Set(parts.filter(isAntennaPart).map(({ ref }) => ref));
  return parts
    .filter(mayBeAntenna)
    .map(({ ref }) => ref)
    .sort(firstThose((ref) => antennas.has(ref)));
}

/**
 * The word must stand by itself or before a digit: "/ANT1" and "RF_IN" fit, "/PERF" doesn't.
 * `rfNetsFirst` sorts by this last, and as sorting is stable, known feeds still lead within each
 * group.
 */
const RF_NET = /(^|[/_])(RF|ANT|ANTENNA|LORA|RFIO|RF_IO)($|[_\d])/i;

/** @param feeds the lines that are known to have a target impedance */
export const rfNetsFirst = (nets: readonly string[], feeds: readonly string[] = []): string[] =>
  nets
    .toSorted(firstThose((net) => feeds.includes(net)))
    .toSorted((a, b) => Number(RF_NET.test(b)) - Number(RF_NET.test(a)));

/** A list's entries, with the current one first where the list lacks it. */
export const withCurrent = (current: string | null, list: readonly string[]): readonly string[] =>
  current && !list.includes(current) ? [current, ...list] : list;

/**
 * The loose comparison catches null and undefined but lets 0 through as a value.
 */
export const toMhz = (hertz: number | null | undefined): number | null =>
  hertz == null ? null : rounded(hertz / 1e6, 3);

/** Whole hertz: 433.05 × 10⁶ is not quite one as a product. */
export const fromMhz = (mhz: number): number => Math.round(mhz * 1e6);

export const bandRange = (startMhz: number, stopMhz: number): RfBand => ({
  name: `${rounded(startMhz, 3)}–${rounded(stopMhz, 3)} MHz`,
  start: fromMhz(startMhz),
  stop: fromMhz(stopMhz),
});

/**
 * Built by `bandRange`, so the ends are whole hertz, as `bandPreset` needs for its exact
 * comparison.
 */
export const RF_BAND_PRESETS: readonly { id: string; label: string; bands: RfBand[] }[] = [
  { id: "433", label: "433.05–434.79 MHz", bands: [bandRange(433.05, 434.79)] },
  { id: "868", label: "863–870 MHz", bands: [bandRange(863, 870)] },
  { id: "915", label: "902–928 MHz", bands: [bandRange(902, 928)] },
  { id: "868-915", label: "863–870 and 902–928 MHz", bands: [bandRange(863, 870), bandRange(902, 928)] },
  { id: "2g4", label: "2400–2483.5 MHz", bands: [bandRange(2400, 2483.5)] },
  { id: "5g", label: "5150–5850 MHz", bands: [bandRange(5150, 5850)] },
];

export function bandPreset(bands: readonly RfSpan[]): string | null {
  // Compares the ends as text, so number and order of the bands matter and their names don't.
  const ends = (list: readonly RfSpan[]) => list.map(({ start, stop }) => `${start}–${stop}`).join();
  return RF_BAND_PRESETS.find((preset) => ends(preset.bands) === ends(bands))?.id ?? null;
}

export interface TuneFields {
  target: RfTune["target"]["kind"];
  f: number | null;
  tolerance: number | null;
}

export function tuneTargetFields({ tune, bands: [band] }: RfSetup): TuneFields {
  // Only the first band counts: 863 to 870 MHz gives 866.5 MHz as the proposed frequency.
  const middle = band ? (band.start + band.stop) / 2 : null;
  const f = tune?.target.kind === "resonance" ? tune.target.f : middle;
  return { target: tune?.target.kind ?? "band", f, tolerance: tune?.tolerance ?? null };
}

/**
 * A resonance without a frequency can't be stored, so it falls back to the band target.
 */
export const tuneTargetValue = ({ target, f, tolerance }: TuneFields): RfTune => ({
  target: target === "resonance" && f !== null ? { kind: "resonance", f } : { kind: "band" },
  tolerance,
});

export const matchSettings = ({ match }: RfSetup): RfMatch =>
  match ?? { q: { inductor: null, capacitor: null }, parts: [] };

/**
 * Upper case comes before the set, so "ae1, AE1; 50" gives just "AE1". Words that are no reference
 * are dropped without notice.
 */
export const refList = (text: string): string[] => [
  ...new Set(
    text
      .toUpperCase()
      .split(/[\s,;]+/)
      .filter((word) => REF_PATTERN.test(word)),
  ),
];

/** Past the end, it is appended. */
export const replaceAt = <Item>(list: readonly Item[], index: number, item: Item): Item[] =>
  list.toSpliced(index, 1, item);
