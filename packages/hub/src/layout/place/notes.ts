// What the answer to placing a block says of the parts that stay where they are, or that have no room.

import { firstFew } from "@gavrovesk/protocol/text";
import type { LayoutFacts } from "../context.js";
import { type LayoutRegion, regionName } from "../model.js";
import type { PassiveRole } from "../roles.js";

/** Without a name of its own, a region is called after its part, which is not what is meant. */
export const regionInWords = (region: LayoutRegion): string => {
  const name = regionName(region);
  return name === region.name && name !== region.id ? name : `region ${name}`;
};

/** Of parts that are not on the board yet, with what brings them there. */
export const absentNotes = (health: LayoutFacts["health"], refs: readonly string[]): string[] =>
  refs.map((ref) => {
    const { footprint = "ok" } = health?.find((part) => part.ref === ref) ?? {};
    if (footprint === "ok") return `${ref} is not on the board; sync brings it.`;
    const why =
      footprint === "none"
        ? "it has no footprint (part_swap gives it one)"
        : "no library here has its footprint (LW-002)";
    return `${ref} is not on the board, nor can sync bring it: ${why}.`;
  });

export const lentNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `${refs.join(", ")} ${stay(refs)}, beside another block's part that needs ${refs.length > 1 ? "them" : "it"}; also: [refs] has them placed here.`,
      ]
    : [];

/** Of parts that were drawn after the others of their region had their places. */
export const lateNotes = (region: LayoutRegion, refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `${firstFew(refs, 8, ", ")} of ${regionInWords(region)} still ${refs.length > 1 ? "wait" : "waits"} beside the board: call place_block {region: "${region.id}"}, after giving it more room if it had none for ${refs.length > 1 ? "them" : "it"}.`,
      ]
    : [];

/** Of capacitors that are placed at another chip than the one that they are drawn beside. */
export const givenNotes = (roles: readonly PassiveRole[], refs: readonly string[]): string[] =>
  roles.flatMap(({ ref, net, beside, lender }) =>
    refs.includes(ref) && beside && lender
      ? `${ref} is drawn beside ${lender}, but goes to ${beside}, which has no capacitor of its own on ${net}: draw one beside it.`
      : [],
  );

export const refsOf = (ops: readonly { ref: string }[]) => ops.map(({ ref }) => ref);

export const stay = (refs: readonly string[]) => (refs.length === 1 ? "stays where it is" : "stay where they are");

export const homelessNotes = (refs: readonly string[]): string[] =>
  refs.length > 0 ? [`${refs.join(", ")} found no room on the board and ${stay(refs)}.`] : [];

/** `region` names it, with what stands there already. */
export const outsideNotes = (refs: readonly string[], region: string): string[] =>
  refs.length > 0
    ? [
        `${refs.join(", ")} found no room in ${region} and ${refs.length === 1 ? "lies" : "lie"} outside it; give the region more room and place it again.`,
      ]
    : [];

export const alongNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `${refs.join(", ")} of another region ${refs.length === 1 ? "is" : "are"} placed as well: what protects lines that lead here stands in them, at their connector.`,
      ]
    : [];

export const routedNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `${firstFew(refs, 8, ", ")} ${stay(refs)}, with ${refs.length > 1 ? "their" : "its"} tracks; also: [refs] with tracks: "remove" has ${refs.length > 1 ? "them" : "it"} placed anew.`,
      ]
    : [];

export const calledNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `Placed for a reason, and moved with the block all the same: ${firstFew(refs, 8, ", ")}. What must stay is fixed with layout_edit edge {id, fixed: true, reason}.`,
      ]
    : [];

/** What there is to say of the parts that no place is searched for. */
export function stayingNotes(
  held: readonly string[],
  left: readonly string[],
  planned: readonly string[],
  cards: readonly string[],
): string[] {
  return [
    ...(held.length > 0 ? [`${held.join(", ")} ${stay(held)} (fixed or at an edge).`] : []),
    ...(left.length > 0
      ? [`${left.join(", ")} ${stay(left)} (placed for a reason, or an edge item); also: [refs] has them placed anew.`]
      : []),
    ...(planned.length > 0 ? [`${planned.join(", ")}: placed as the layout plan records.`] : []),
    ...cards.map((ref) => `${ref}: on the outline’s tab that its gold fingers fit.`),
  ];
}
