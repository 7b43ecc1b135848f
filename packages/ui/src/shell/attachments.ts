// The things that go with the next message to the agent.

import type { NewNames } from "@gavrovesk/protocol/events";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { useMemo } from "react";
import { type Desk, useKeptOn } from "../desk.js";
import { type DragPayload, useActions } from "../kit.js";
import { anchorNow } from "../lib/anchors.js";
import { bomLineLabel, valuesOf } from "../lib/bom.js";
import { type BriefMap, briefChipLabel, type DesignIndex, partLabel } from "../lib/design-index.js";
import type { PickedItem, SelectedLine } from "../stages/inputs.js";
import type { ProjectDesign } from "./design.js";

/** Two with one key are the same. */
export interface Attachment extends PickedItem {
  key: string;
  /** The key of a line of the bill of materials. */
  line?: string;
  /** The parts of that line. */
  refs?: readonly string[];
  /** The id of an item of the Brief. */
  brief?: string;
  /** By a plain click: whatever is picked or ticked next takes its place. */
  clicked?: true;
}

export function useAttachments(desk: Desk, { index, briefIndex }: ProjectDesign) {
  const [kept, setAll] = useKeptOn<readonly Attachment[]>(desk, "attachments", []);
  const all = useMemo(
    () => kept.map((item) => ({ ...item, label: labelNow(item, index, briefIndex) })),
    [kept, index, briefIndex],
  );
  const actions = useActions({
    /** With Shift the thing is toggled; without, it becomes the only one. */
    attach: (item: Attachment, shift: boolean) =>
      setAll((all) => {
        if (!shift) return [{ ...item, clicked: true }];
        const others = all.filter(({ key }) => key !== item.key);
        return others.length < all.length ? others : [...all.map(({ clicked, ...other }) => other), item];
      }),
    /** As plain clicks on each: on none of them, what others have left goes. */
    attachOnly: (items: readonly Attachment[]) =>
      setAll((all) =>
        items.length > 0
          ? items.map((item) => ({ ...item, clicked: true as const }))
          : all.filter(({ clicked }) => !clicked),
      ),
    add(payload: DragPayload) {
      const item = attachmentOf(payload);
      const isThere = ({ key }: Attachment) => key === item.key;
      setAll((all) => (all.some(isThere) ? all.map((one) => (isThere(one) ? item : one)) : [...all, item]));
    },
    followNames: (names: NewNames) => setAll((all) => all.flatMap((item) => attachmentNow(item, names) ?? [])),
    remove: (key: string) => setAll((all) => all.filter((item) => item.key !== key)),
    /** In place of what was picked before, but for the lines, which are ticked. Null for a part of one of these. */
    pickPart: (ref: string | null) =>
      setAll((all) => [
        ...all.filter(({ line }) => line !== undefined),
        ...(ref === null ? [] : [{ ...attachmentOf({ ref }), clicked: true as const }]),
      ]),
    /** A part goes with its line, and not once more by itself. */
    selectLines: (lines: readonly SelectedLine[]) =>
      setAll((all) => {
        const isTick = lines.length > all.filter(({ line }) => line !== undefined).length;
        const others = all.filter(({ line, clicked }) => line === undefined && !(isTick && clicked));
        return [
          ...others.filter(({ ref }) => !lines.some(({ refs }) => ref && refs.includes(ref))),
          ...lines.map(({ key, label, refs }) => attachmentOf({ line: { key, label, refs } })),
        ];
      }),
  });
  return { all, ...actions };
}

function attachmentNow(item: Attachment, names: NewNames): Attachment | null {
  const { ref, net, uuid } = item;
  const anchor = ref ? { ref } : net && !uuid ? { net } : null;
  if (!anchor) return item;
  const now = anchorNow(anchor, names);
  return now && { ...item, ...attachmentOf(now) };
}

/** The agent is told it, and what it names may have changed since it was picked, such as a part's value. */
function labelNow({ ref, refs = [], brief, label }: Attachment, index: DesignIndex | null, items: BriefMap | null) {
  if (ref) return partLabel(index, ref);
  const parts = refs.flatMap((one) => index?.parts.get(one) ?? []);
  const [first] = parts;
  if (first)
    return bomLineLabel({ refs: parts.map(({ ref }) => ref), value: valuesOf(parts), footprint: first.footprint });
  const item = brief === undefined ? undefined : items?.get(brief);
  return item ? briefChipLabel(item.id, item.label) : label;
}

export function attachmentOf(payload: DragPayload): Attachment {
  if ("ref" in payload) return { key: `ref:${payload.ref}`, label: payload.ref, ref: payload.ref };
  if ("net" in payload)
    return { key: `net:${payload.net}`, label: `net ${unescapeNet(payload.net)}`, net: payload.net };
  if ("note" in payload) return { key: `note:${payload.note}`, label: payload.note };
  if ("line" in payload) {
    const { key, label, refs } = payload.line;
    return { key: `line:${key}`, label, line: key, refs };
  }
  const { id, label } = payload.brief;
  return { key: `brief:${id}`, label: briefChipLabel(id, label), brief: id };
}
