// The tooltips that say where the profile's values, and a finding's rule, come from.

import { rounded } from "@gavrovesk/protocol/rounding";
import { joined } from "@gavrovesk/protocol/text";
import type { BoardFab, FabFinding, FabRule, ProfileSource } from "@gavrovesk/protocol/wire/fab";
import { linesOf } from "../text.js";

/**
 * Put before a colon and the source's text. For "profile" that text is what would hold without the
 * choice, hence "Otherwise".
 */
export const SOURCE_LABELS = {
  board: "Board",
  project: "Panel settings",
  default: "Default",
  profile: "Chosen. Otherwise",
};

/**
 * The lines keep the order of `sources`, not that of `fields`.
 */
export const sourceLines = (sources: readonly ProfileSource[], ...fields: ProfileSource["field"][]): string =>
  linesOf(...sources.map(({ field, from, text }) => fields.includes(field) && `${SOURCE_LABELS[from]}: ${text}`));

export function boardStackupLine(board: BoardFab | null): string {
  if (!board?.stackup) return "";
  const { stackup, match } = board;
  // A gap without a known εr shows its thickness alone.
  const gaps = stackup.gaps.map(({ thickness, er }) => `${rounded(thickness, 4)} mm${er === null ? "" : ` εr ${er}`}`);
  // Copper comes in mm and is shown in µm: 0.035 becomes 35.
  const copper = stackup.copper.map((mm) => `${rounded(mm * 1000, 1)} µm`);
  // An assumed match is not named, as the board itself doesn't bear it out.
  const template = match && !match.assumed && `${match.exact ? "matches" : "closest to"} ${match.template}`;
  return joined([`Board stackup: dielectrics ${gaps.join(" / ")}`, `copper ${copper.join(" / ")}`, template], " · ");
}

export const FINDING_STAGE_LABELS = {
  settings: "Settings",
  plan: "Plan",
  built: "Built panel",
  drc: "DRC",
  outputs: "Order files",
};

const CONFIDENCE_WORDS = { verified: "Verified", conflict: "Sources disagree", unverified: "Unverified" };

/** A check of our own has no rule that anybody could look up. */
export function findingTitle({ text, short, stage, rule: id }: FabFinding, rules: readonly FabRule[]): string {
  // The finding's rule is looked up by id, and may not be among `rules`.
  const rule = rules.find((one) => one.id === id);
  // The stage and id, then a block with the rule's text, confidence and sources. Without a rule
  // this is undefined and adds nothing.
  const about = rule && [
    `${FINDING_STAGE_LABELS[stage]} · ${id}`,
    linesOf(`${id}: ${rule.text}`, `${CONFIDENCE_WORDS[rule.confidence]}, checked ${rule.checked}`, ...rule.sources),
  ];
  // The full text is added only where the finding has a short form too.
  return joined([short && text, ...(about ?? [])], "\n\n");
}
