// Finds what a part swap adds to KiCad's checks. Two findings are the same when they are of one kind about one thing:
// KiCad may name any segment of a track.

import { type Finding, fullListsText, isLive } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, sortedNames } from "@gavrovesk/protocol/lists";
import { compareErc } from "../ercfindings.js";
import { judgeUnseen, lastingText, netsInItems, opened, unmatched } from "../pcbedit/findings.js";

/** The text by which the findings of two runs are compared. `refs` are the swapped part's references. */
export function findingKey(finding: Finding, refs: readonly string[]): string {
  const { source, type, items } = finding;
  const things =
    netsInItems(finding) ??
    items.map((thing) => {
      const piece = copperPiece(thing);
      if (piece !== null) return piece;
      const { description: item, uuid, supply } = thing;
      // drawn anew, a power symbol has another number
      if (supply !== undefined) return `Supply ${supply}`;
      const [, ref, pin] = /^Symbol (\S+) (?:Hidden )?[Pp]in \S+ (\[.*)$/s.exec(item) ?? [];
      // a replaced pin is known by its name, whatever its number
      if (ref !== undefined && refs.includes(ref)) return `Symbol ${ref} pin ${pin}`;
      // KiCad names a symbol with its value
      if (source === "erc")
        return item
          .replace(/^(Symbol (\S+)) \[.*\]$/s, (all, symbol, own) => (refs.includes(own) ? symbol : all))
          .replace(/^(Symbol #\D+)\d+/, "$1");
      // a replaced footprint has other pads
      return isOf(refs, item) ? item : (uuid ?? item);
    });
  return [source, type, lastingText(finding), ...things.sort()].join("|");
}

/** A piece of a net's tracks, whichever it is; null for any other item. */
function copperPiece({ description }: Finding["items"][number]): string | null {
  // "Track (arc) [GND] on F.Cu" is a piece of a track as well
  const [, kind, net] = /^(Track|Via|Arc)(?: \(arc\))? (\[.*?\])(?=[\s,]|$)/.exec(description) ?? [];
  return kind === undefined ? null : `${kind} ${net}`;
}

/** Whether an item of the board's check is one of these parts, or a piece of it. */
const isOf = (refs: readonly string[], item: string): boolean =>
  [...item.matchAll(/(?:\bof|^Footprint) (\S+)/g)].some(([, ref]) => refs.includes(ref!));

/** The live findings that were not there before. */
export function added(before: readonly Finding[], after: readonly Finding[], refs: readonly string[]): Finding[] {
  const fresh = new Set(unmatched(after, before, (finding) => findingKey(finding, refs)));
  const open = new Set(opened(before, after));
  return after.filter((finding) =>
    finding.source === "unconnected" ? open.has(finding) : fresh.has(finding) && isLive(finding),
  );
}

const lineOf = ({ description, items }: Finding): string =>
  items.length === 0 ? description : `${description}: ${items.map((item) => item.description).join("; ")}`;

const SHORT = "shorting_items";
/** What KiCad finds as well of two things that touch. */
const OF_SHORTS = ["hole_clearance", "solder_mask_bridge"];

/** Shorts come first: a part put down on a dense board brings dozens of findings. */
const gravity = ({ type, severity }: Finding): number => (type === SHORT ? 0 : severity === "error" ? 1 : 2);

/**
 * A line for each new finding on the board, those with the same words in one, and one for what full lists leave open:
 * of their types, only what is of the new part is known to be new. While the fills are `stale`, made for the old pads,
 * those of zones around the part are told in one: KiCad's command-line tool checks fills as they were saved. Where
 * `onlyFields` changed, nothing but a text can have come too near to something.
 */
export function newBoardFindings(
  before: readonly Finding[],
  after: readonly Finding[],
  refs: readonly string[],
  stale: boolean,
  onlyFields = false,
): string[] {
  // KiCad 10.0.6 now and then misses a library that it is still loading
  const ofLibrary = ({ type, items }: Finding) =>
    type === "lib_footprint_issues" &&
    !items.some((item) => refs.some((ref) => item.description === `Footprint ${ref}`));
  const onBoard = (findings: readonly Finding[]) =>
    findings.filter((finding) => finding.source !== "erc" && !ofLibrary(finding));
  const [had, has] = [onBoard(before), onBoard(after)];
  const { fresh, full: cut } = judgeUnseen(had, has, added(had, has, refs), ({ items }) =>
    items.some(({ description }) => isOf(refs, description)),
  );
  const full = onlyFields ? cut.filter((type) => /^(?:silk|text)_/.test(type)) : cut;
  const isStale = ({ items }: Finding) =>
    stale &&
    items.some(({ description }) => /^Zone\b/.test(description)) &&
    items.some(({ description }) => isOf(refs, description));
  const old = fresh.filter(isStale).length;
  const thingsOf = ({ items }: Finding) =>
    sortedNames(items.map(({ uuid, description }) => uuid ?? description)).join();
  const shorted = new Set(fresh.filter(({ type }) => type === SHORT).map(thingsOf));
  const told = fresh
    .filter((one) => !isStale(one) && !(OF_SHORTS.includes(one.type) && shorted.has(thingsOf(one))))
    .sort((a, b) => gravity(a) - gravity(b));
  const lines = [...groupBy(told.map(lineOf), (line) => line)].map(([line, { length }]) =>
    length > 1 ? `${line} (×${length})` : line,
  );
  if (full.length > 0) lines.push(fullListsText(full));
  if (old === 0) return lines;
  const count = `${old} DRC ${old === 1 ? "finding" : "findings"}`;
  return [
    `Zone fills around ${refs.join(", ")} were made for the old pads (${count}). Refill zones in KiCad (Edit › Fill All Zones) before running DRC or plotting.`,
    ...lines,
  ];
}

/**
 * A line for each new finding in the schematic but the new part's open pins, which the swap tells by itself.
 * @param netsOf as `compareErc` asks for them
 */
export async function newErcFindings(
  before: readonly Finding[],
  after: readonly Finding[],
  refs: readonly string[],
  netsOf: Parameters<typeof compareErc>[3],
): Promise<string[]> {
  const erc = (findings: readonly Finding[]) => findings.filter(({ source }) => source === "erc");
  const ownPin = (text: string) =>
    refs.some((ref) => text.startsWith(`Symbol ${ref} Pin `) || text.startsWith(`Symbol ${ref} Hidden pin `));
  const { fresh } = await compareErc(erc(before), erc(after), (finding) => findingKey(finding, refs), netsOf);
  return fresh
    .filter(isLive)
    .filter(({ type, items }) => type !== "pin_not_connected" || !items.every((item) => ownPin(item.description)))
    .map((finding) => lineOf(finding) + (finding.file === null ? "" : ` (${finding.file})`));
}
