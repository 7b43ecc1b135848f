// The plan's items, whatever their kind: their content, how two plans differ, and putting one in its place.

import type { DocChange } from "@gavrovesk/protocol/events";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type LabelledLayoutItem, layoutLabel } from "@gavrovesk/protocol/layout";
import type { LayoutDecision } from "@gavrovesk/protocol/layout/document";
import type { RuleHit } from "@gavrovesk/protocol/layout/status";
import { groupBy } from "@gavrovesk/protocol/lists";
import { byIdNumber, OUTSIDE, pick } from "../../docstore/format.js";
import {
  idOf,
  itemsOf,
  type LayoutEntry,
  type LayoutItem,
  type LayoutItems,
  type LayoutKind,
  type LayoutRecord,
  type ListKind,
  listOf,
} from "../model.js";

/** Steps too are kept by their numbers, not by their `order`. */
export function sortNumbered({ decisions, steps }: LayoutRecord): void {
  decisions.sort(byIdNumber);
  steps.sort(byIdNumber);
}

const CONTENT: { [Kind in LayoutKind]: (item: LayoutItems[Kind]) => object } = {
  class: (item) => ({
    ...pick(item, "id", "kind", "kicad", "nets", "pairs", "current", "voltage"),
    target: item.target && pick(item.target, "mode", "ohms", "tolerance"),
    ...pick(item, "rate", "width", "clearance"),
    via: item.via && pick(item.via, "size", "drill"),
    pair: item.pair && pick(item.pair, "width", "gap"),
    ...pick(item, "layers", "viaBudget", "status", "reason", "origin"),
  }),
  group: (item) => pick(item, "id", "name", "kind", "nets", "refs", "status", "reason"),
  layers: (item) => ({
    ...pick(item, "count", "template"),
    roles: item.roles.map((role) => pick(role, "layer", "role", "net", "direction")),
    vias: item.vias.map((via) => pick(via, "size", "drill", "kind")),
    ...pick(item, "status", "reason"),
  }),
  outline: (item) => pick(item, "shape", "size", "radius", "origin", "points", "status", "reason"),
  edge: (item) => ({
    ...pick(item, "id", "kind", "edge", "along", "inset", "rotation"),
    hole: item.hole && pick(item.hole, "size", "drill", "keepout"),
    shape: item.shape && pick(item.shape, "kind", "points", "layers"),
    ...(item.fixed && { fixed: pick(item.fixed, "at", "rotation", "side") }),
    ...pick(item, "status", "reason"),
  }),
  region: (item) => ({
    ...pick(item, "id", "name", "box", "groups"),
    ...(item.blocks.length > 0 && { blocks: item.blocks }),
    ...pick(item, "status", "reason"),
  }),
  anchor: (item) => pick(item, "ref", "region", "position", "rotation", "side", "status", "reason"),
  passive: (item) => pick(item, "ref", "role", "anchor", "status", "reason"),
  step: (item) => ({
    ...pick(item, "id", "order", "title", "kind", "nets", "layers", "viaBudget", "refs"),
    ...pick(item, "state", "status", "reviewed", "reason", "defer"),
  }),
  decision: (item) => ({
    ...pick(item, "id", "phase", "kind", "title", "text", "reason", "rule", "target", "links", "status"),
    ...(item.agreed && { agreed: true }),
    ...(item.names && { names: item.names }),
    ...(item.off && { off: item.off }),
  }),
};

/** An item's own fields as the file has them, without who changed it and when. Its lists are the item's own. */
export const contentOf = (kind: string, item: LayoutItem): object => CONTENT[kind as LayoutKind](item as never);

export const sameContent = (kind: string, a: LayoutItem, b: LayoutItem): boolean =>
  JSON.stringify(contentOf(kind, a)) === JSON.stringify(contentOf(kind, b));

export function changeOf(
  kind: string,
  id: string,
  before: LayoutItem | null,
  after: LayoutItem | null,
): DocChange | null {
  const item = after ?? before;
  if (!item || (before && after && sameContent(kind, before, after))) return null;
  const op = !after ? "removed" : before ? "changed" : "added";
  const waives = "rule" in item && item.rule && unescapeNet(`${item.rule} ${item.target}`);
  return { kind, id, op, label: layoutLabel(kind, item as LabelledLayoutItem), ...(waives && { waives }) };
}

const keyOf = ({ kind, id }: LayoutEntry) => `${kind} ${id}`;
const byKey = (layout: LayoutRecord) => new Map(itemsOf(layout).map((entry) => [keyOf(entry), entry]));

/** In the order of `to`, removals last. */
export function diffLayouts(from: LayoutRecord, to: LayoutRecord): DocChange[] {
  const [before, after] = [byKey(from), byKey(to)];
  const changes = [...after].map(([key, { kind, id, item }]) =>
    changeOf(kind, id, before.get(key)?.item ?? null, item),
  );
  for (const [key, { kind, id, item }] of before) if (!after.has(key)) changes.push(changeOf(kind, id, item, null));
  return changes.filter((change) => change !== null);
}

/** The items that both plans have and that differ in any field, their revision, time and author included. */
export function outsideIds(from: LayoutRecord, to: LayoutRecord): string[] {
  const before = byKey(from);
  const differs = (entry: LayoutEntry) => {
    const was = before.get(keyOf(entry));
    return was !== undefined && JSON.stringify(was.item) !== JSON.stringify(entry.item);
  };
  return itemsOf(to)
    .filter(differs)
    .map(({ id }) => id);
}

/** Sets an item to a copy of the value, or removes it. */
export function putItem(layout: LayoutRecord, kind: string, id: string, value: LayoutItem | null): void {
  const copy = structuredClone(value);
  if (kind === "layers" || kind === "outline") {
    Object.assign(layout, { [kind]: copy });
    return;
  }
  const list: LayoutItem[] = listOf(layout, kind as ListKind);
  const place = list.findIndex((item) => idOf(kind as ListKind, item) === id);
  if (place >= 0) list.splice(place, 1, ...(copy ? [copy] : []));
  else if (copy) {
    list.push(copy);
    sortNumbered(layout);
  }
}

/**
 * Stamps an item as changed in the file. How far a routing step is only the board can tell, so a step keeps the state
 * of `own`, which is what the hub last wrote of it.
 */
export function markLayoutOutside(
  item: LayoutItem,
  { rev, at }: { rev: number; at: number },
  own: LayoutItem | null,
): void {
  Object.assign(item, { rev, at, by: OUTSIDE });
  if (!("order" in item)) return;
  Object.assign(item, own && "order" in own ? pick(own, "state", "defer") : { state: "planned", defer: null });
}

/** A step that is as far as another version of it. Deferring one is the plan's own, not the board's. */
export function withStateOf(item: LayoutItem, from: LayoutItem): LayoutItem {
  const isTold = (each: LayoutItem) => "order" in each && each.state !== "deferred";
  return isTold(item) && isTold(from) ? { ...item, ...pick(from as LayoutItems["step"], "state") } : item;
}

/**
 * LW-602 tells apart what a line's pads do to its planes, which only LW-704 told before: waivers of that still hold.
 */
const TOLD_BEFORE: ReadonlyMap<string, string> = new Map([["LW-602", "LW-704"]]);

/**
 * Finds the waiver of what a rule found; of several for the same thing the latest. Together
 * they hold for what they name.
 */
export function waiversIn({ decisions }: Pick<LayoutRecord, "decisions">) {
  const waivers = groupBy(
    decisions.filter(
      ({ kind, rule, target, status }) => kind === "waiver" && rule && target && status !== "superseded",
    ),
    ({ rule, target }) => `${rule} ${target}`,
  );
  return (hit: Pick<RuleHit, "rule" | "target" | "on" | "names" | "off">): string | undefined => {
    const { rule, target, on, names = [], off } = hit;
    const older =
      on === undefined
        ? []
        : [
            ...(waivers.get(`${TOLD_BEFORE.get(rule)} ${on}`) ?? []).filter(
              (waiver) => !waiver.names || names.every((name) => waiver.names!.includes(name)),
            ),
            ...(waivers.get(`${rule} ${on}`) ?? []).filter((waiver) => !waiver.names),
          ];
    const own = [...older, ...(waivers.get(`${rule} ${target}`) ?? [])];
    const isWaived = (name: string | undefined, i: number) => own.some((waiver) => isWaivedBy(waiver, name, off?.[i]));
    const holds = names.length > 0 ? names.every(isWaived) : isWaived(undefined, 0);
    return holds ? own.at(-1)?.id : undefined;
  };
}

/** What is off its rule by so much more than it was when somebody waived it is another matter. */
const WORSE = 0.2;
/** Of a figure that is rounded as it is kept. */
const ROUNDED = 1e-3;

/** Whether a waiver holds for one of the things that a hit names, or for a hit that names none. */
export function isWaivedBy(
  { names, off: kept }: Partial<Pick<LayoutDecision, "names" | "off">>,
  name: string | undefined,
  off: number | undefined,
): boolean {
  const place = names && name !== undefined ? names.indexOf(name) : 0;
  const then = kept?.[place];
  const isWorse = off !== undefined && then !== undefined && off > then + WORSE * Math.abs(then) + ROUNDED;
  return place >= 0 && !isWorse;
}
