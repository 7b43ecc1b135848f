// Compares what KiCad's ERC finds before and after a change. Of some faults it tells at any one of the things that have
// them, and once another is there it may name that: such findings are the same by their net or sheet.

import type { Finding, FindingItem } from "@gavrovesk/protocol/kicad/reports";
import { unmatched } from "./pcbedit/findings.js";

/** What nothing drives is told once a net, at the pin of its first part (KiCad 9.0.2 and 10.0.6). */
const UNDRIVEN: ReadonlySet<string> = new Set(["power_pin_not_driven", "pin_not_driven"]);

/** Pins that conflict are told in pairs, each with the nearest one on its net. */
const CONFLICT = "pin_to_pin";

/** KiCad 9 names one such wire of a sheet, and another when that goes. */
const LONE_WIRE = "wire_dangling";

export const isUndriven = ({ type }: Finding): boolean => UNDRIVEN.has(type);

const isOfNet = (finding: Finding): boolean => isUndriven(finding) || finding.type === CONFLICT;

/** Each pin's net, by REF.PIN. */
export type PinNets = ReadonlyMap<string, string>;

const NO_NETS: PinNets = new Map();

/** The net whose fault a finding tells, at whichever pins; undefined for all else, and where nobody knows it. */
export const faultyNet = (finding: Finding, nets: PinNets): string | undefined =>
  isOfNet(finding) ? finding.items.flatMap((item) => netAt(item, nets) ?? [])[0] : undefined;

function netAt({ description, supply }: FindingItem, nets: PinNets): string | undefined {
  const [, ref, pin] = /^Symbol (\S+) (?:hidden )?pin (\S+)/i.exec(description) ?? [];
  return supply ?? nets.get(`${ref}.${pin}`);
}

interface ErcChange {
  fresh: Finding[];
  gone: Finding[];
}

/**
 * The findings that only one of two runs has.
 * @param keyOf what makes two findings the same at first sight
 * @param netsOf finds the nets of both runs, for which KiCad may have to read the schematics once more
 */
export async function compareErc(
  before: readonly Finding[],
  after: readonly Finding[],
  keyOf: (finding: Finding) => string,
  netsOf: () => Promise<readonly [before: PinNets, after: PinNets]>,
): Promise<ErcChange> {
  const change = { fresh: unmatched(after, before, keyOf), gone: unmatched(before, after, keyOf) };
  const isAsked = change.fresh.some(isOfNet) && change.gone.some(isOfNet);
  const [were, are] = isAsked ? await netsOf() : [NO_NETS, NO_NETS];
  const now = namesNow(were, are);
  const keys = new Map<Finding, string>();
  const note = (finding: Finding, net: string | undefined) => {
    const { type, description, file } = finding;
    const place = type === LONE_WIRE ? (file ?? "") : net;
    keys.set(finding, place === undefined ? `as it is ${keyOf(finding)}` : [type, description, place].join("|"));
  };
  for (const finding of change.fresh) note(finding, faultyNet(finding, are));
  for (const finding of change.gone) {
    const net = faultyNet(finding, were);
    note(finding, net && (now.get(net) ?? net));
  }
  const lastingKey = (finding: Finding) => keys.get(finding)!;
  return {
    fresh: unmatched(change.fresh, change.gone, lastingKey),
    gone: unmatched(change.gone, change.fresh, lastingKey),
  };
}

/** What each earlier net is called now: a label, or another first part, gives the same net another name. */
function namesNow(were: PinNets, are: PinNets): Map<string, string> {
  const names = new Map<string, string>();
  for (const [pin, net] of were) {
    const now = are.get(pin);
    if (now !== undefined && (now === net || !names.has(net))) names.set(net, now);
  }
  return names;
}
