// Picks a real part for each value of a matching network, and writes the schematic edits that would fit it.

import { distributorOf, isSourcingField, MAKER_FIELDS, MPN_FIELDS } from "@gavrovesk/protocol/fabs";
import { sizeCode } from "@gavrovesk/protocol/kicad/libid";
import { passiveNamed, passiveOf } from "@gavrovesk/protocol/kicad/passives";
import type { MatchElement } from "@gavrovesk/protocol/matching";
import { partFlags } from "@gavrovesk/protocol/partvalue";
import type {
  MatchOp,
  MatchSlot,
  MatchSolution,
  PartChoice,
  SlotSetting,
  SourcingFieldNames,
} from "@gavrovesk/protocol/wire/em";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import type { DrawnAs, Fields } from "./sourcing.js";
import { formatLike, formatValue, kindOfValue, parseValue } from "./values.js";

export interface KnownPart {
  libId: string;
  value: string;
  footprint: string | null;
  lcsc: string | null;
  mpn: string | null;
  maker?: string | null;
}

/** The parts library. */
export interface PartSource {
  /** On earlier boards; `folder` is that of the latest. */
  used(query: string): (KnownPart & { folder: string })[];
  library(kind: "L" | "C", size: string): { libId: string; footprint: string } | null;
}

/** Where parts are looked for, and how the project writes them down. */
export interface Shelf {
  project: readonly KnownPart[];
  source: PartSource | null;
  names: SourcingFieldNames;
  /** By reference. */
  fields: ReadonlyMap<string, Fields>;
}

/** What a part is by its symbol, which may have been replaced under the same reference. */
export const kindNow = ({ ref, kind }: Pick<MatchSlot, "ref" | "kind">, drawnAs: DrawnAs): MatchSlot["kind"] =>
  passiveNamed(drawnAs.get(ref)?.libId ?? "") ?? kind;

/**
 * The same of the board's part. Where a sheet has another value, it has gone on, and its symbol may be another part's.
 */
export const heldKind = (part: Pick<MatchSlot, "ref" | "kind" | "value">, drawnAs: DrawnAs): MatchSlot["kind"] =>
  drawnAs.get(part.ref)?.value === part.value ? kindNow(part, drawnAs) : part.kind;

export const heldParts = (slots: readonly MatchSlot[], drawnAs: DrawnAs): MatchSlot[] =>
  slots.map((slot) => ({ ...slot, kind: heldKind(slot, drawnAs) }));

/** Of the parts by their symbols, those that are of another kind than their references say. */
export const replacedIn = (drawnAs: DrawnAs): DrawnAs =>
  new Map(
    [...drawnAs].filter(([ref, { libId }]) => (passiveNamed(libId) ?? passiveOf({ ref })) !== passiveOf({ ref })),
  );

/** `elements` holds one entry for each slot. */
export function settle(
  slots: readonly MatchSlot[],
  elements: readonly (MatchElement | undefined)[],
  shelf: Shelf,
): Pick<MatchSolution, "settings" | "swaps" | "ops" | "notes"> {
  const settings = slots.map((slot, i) => settingOf(slot, elements[i], shelf));
  const swaps = slots.flatMap((slot, i) => (slot.kind === settings[i]!.kind ? [] : swapOf(settings[i]!, shelf)));
  return {
    settings,
    ...(swaps.length > 0 && { swaps }),
    ops: slots.flatMap((slot, i) => opsOf(slot, settings[i]!, shelf)),
    notes: slots.flatMap((slot, i) => noteOf(slot, settings[i]!) ?? []),
  };
}

/** One of this project, else one used before, else the library's plain symbol. */
export function pickPart(
  ref: string,
  { kind, value }: Pick<MatchElement, "kind" | "value">,
  size: string,
  { project, source, names }: Omit<Shelf, "fields">,
): PartChoice {
  const text = formatValue(value, kind);
  const numberOf = ({ lcsc }: KnownPart) => (names.distributor?.id === "LCSC" && lcsc) || null;
  const fits = (part: KnownPart) =>
    (kindOfValue(part.value) ?? passiveNamed(part.libId)) === kind &&
    Math.abs((parseValue(part.value) ?? Number.NaN) - value) <= 0.01 * value &&
    (size === "" || sizeCode(part.footprint ?? "") === size);
  const rank = (part: KnownPart) => (part.mpn ? 0 : 2) + (numberOf(part) ? 0 : 1);
  const best = <Part extends KnownPart>(parts: readonly Part[]) =>
    parts.filter(fits).sort((a, b) => rank(a) - rank(b))[0];
  const chosen = (part: KnownPart) => ({
    ref,
    libId: part.libId,
    value: part.value,
    footprint: part.footprint || null,
    number: numberOf(part),
    mpn: part.mpn || null,
    ...(part.maker && { maker: part.maker }),
  });

  const own = best(project);
  if (own) return { ...chosen(own), source: "project", from: "this project" };
  const used = source && best(source.used(`${text} ${size}`.trim()));
  if (used) return { ...chosen(used), source: "used", from: `used before (${used.folder})` };
  const plain = source?.library(kind, size);
  const unnumbered = { ref, value: text, number: null, mpn: null };
  if (!plain)
    return { ...unnumbered, source: "none", libId: null, footprint: null, from: "no part found for this value" };
  return {
    ...unnumbered,
    source: "library",
    ...plain,
    from: `${plain.libId} with ${plain.footprint}: no part number on file`,
  };
}

function settingOf(slot: MatchSlot, element: MatchElement | undefined, shelf: Shelf): SlotSetting {
  const { ref, kind, topology, footprint } = slot;
  if (!element) {
    const empty =
      topology === "series" ? ({ fit: "link", text: "0R" } as const) : ({ fit: "dnp", text: "not fitted" } as const);
    return { ref, kind, topology, value: 0, part: null, ...empty };
  }
  const { value } = element;
  const own = fieldsOf(ref, shelf);
  const number = [...own].find(([name, text]) => MPN_FIELDS.test(name) && text)?.[1] ?? null;
  // A coil's symbol may have got a capacitor's value and number already.
  const isKind = kind === element.kind || (number !== null && kindOfValue(textOf(slot, own)) === element.kind);
  const isHeld = isKind && holds(slot, value, own);
  const project = isHeld ? shelf.project.filter(({ mpn }) => (mpn || null) === number) : shelf.project;
  return {
    ref,
    fit: "element",
    kind: element.kind,
    topology,
    value,
    text: formatLike(value, element.kind, textOf(slot, own)),
    part: pickPart(ref, element, footprint, { ...shelf, project }),
  };
}

const textOf = (slot: MatchSlot, own: Fields): string => own.get("Value") ?? slot.value;

/** Whether a place's part has a value, however that is written. */
const holds = (slot: MatchSlot, value: number, own: Fields): boolean =>
  Math.abs((parseValue(textOf(slot, own)) ?? Number.NaN) - value) <= 1e-3 * value;

/** Only what differs: a part that has the value already is somebody's choice. */
function opsOf(slot: MatchSlot, setting: SlotSetting, shelf: Shelf): MatchOp[] {
  const { ref: target, kind } = slot;
  const isLeftOff = setting.fit === "dnp";
  const ops: MatchOp[] = partFlags(slot).dnp === isLeftOff ? [] : [{ op: "set_flags", target, dnp: isLeftOff }];
  const own = fieldsOf(target, shelf);
  if (isLeftOff || kind !== setting.kind || holds(slot, setting.value, own)) return ops;
  ops.push({ op: "set_fields", target, fields: Object.fromEntries(newFields(setting, own, shelf.names)) });
  return ops;
}

/** The place's pads stay as they are, since the antenna was solved with them. */
function swapOf(setting: SlotSetting, shelf: Shelf): PartSwapRequest {
  const { ref, kind, part } = setting;
  const own = fieldsOf(ref, shelf);
  const footprint = own.get("Footprint");
  const { Value: value, ...fields } = Object.fromEntries(newFields(setting, own, shelf.names));
  const symbol = part?.libId && passiveNamed(part.libId) === kind ? part.libId : `Device:${kind}`;
  return { ref, symbol, ...(footprint && { footprint }), value: value!, fields };
}

const fieldsOf = (ref: string, { fields }: Shelf): Fields => fields.get(ref) ?? new Map<string, string>();

const newFields = (setting: SlotSetting, own: Fields, names: SourcingFieldNames) =>
  [...wantedFields(setting, own, names)].filter(([name, text]) => text !== null || own.get(name));

/**
 * Every part number that the symbol has names the old value, and would be bought: each is replaced
 * or cleared, as its maker is.
 */
function wantedFields({ text, part }: SlotSetting, own: Fields, { mpn, distributor }: SourcingFieldNames) {
  const names = [...own.keys()];
  const wanted = new Map<string, string | null>([["Value", text]]);
  // Those of a part that has been chosen for the value already stay together.
  if (part?.mpn && names.some((name) => MPN_FIELDS.test(name) && own.get(name) === part.mpn)) {
    for (const [name, now] of own) if (now && isSourcingField(name)) wanted.set(name, now);
    return wanted;
  }
  for (const name of names) if (isSourcingField(name)) wanted.set(name, null);
  const numberField = names.find((name) => MPN_FIELDS.test(name)) ?? mpn;
  wanted.set(numberField, part?.mpn ?? null);
  if (part?.maker) wanted.set(names.find((name) => MAKER_FIELDS.test(name)) ?? "Manufacturer", part.maker);
  if (distributor)
    wanted.set(
      names.find((name) => distributorOf(name)?.id === distributor.id) ?? distributor.field,
      part?.number ?? null,
    );
  return wanted;
}

function noteOf({ ref, kind, value }: MatchSlot, { fit, part, text }: SlotSetting): string | null {
  if (fit === "dnp")
    return `${ref} is not fitted: its do-not-populate flag is set (Value ${value || "empty"} stays), and the BOM and placement files leave it off.`;
  if (fit === "element") {
    if (part?.mpn || part?.number) return null;
    return part?.source === "none"
      ? `${ref}: no part found for ${text}; Value only.`
      : `${ref}: no part number on file for ${text}: choose a part before you order.`;
  }
  const what =
    kind === "R" ? "a resistor" : "not a resistor symbol, so swap the part for a 0 Ω resistor if the BOM must say so";
  return `${ref} is a 0 Ω link here (Value 0R); it is ${what}.`;
}
