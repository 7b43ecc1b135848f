// The short notes beside the stages in the rail.

import { isSinglePinNet } from "@gavrovesk/protocol/kicad/nets";
import { plural } from "@gavrovesk/protocol/text";
import type { OutdatedOrder } from "@gavrovesk/protocol/wire/fab";
import type { DesignIndex } from "../lib/design-index.js";
import { linesOf } from "../lib/text.js";
import type { StageId } from "../stages/list.js";

export interface Badge {
  text: string;
  tone: "warn" | "error" | "progress";
  title?: string;
}

interface ReviewFacts {
  errors: number;
  warnings: number;
  /** Both ERC and DRC have run. */
  checked: boolean;
  /** The design has changed since. */
  changed: boolean;
}

export interface BadgeFacts {
  /** Null until it is known. */
  design: { sheets: number } | "none" | null;
  openQuestions: number;
  /**
   * Lines of the bill of materials that the libraries do not cover; `stale` when they were counted before it changed.
   */
  gaps: { count: number; stale: boolean } | null;
  nets: DesignIndex["nets"] | null;
  /** Checks of the benches, and other analyses; `stale` when all were made before the design changed. */
  failing: { count: number; stale: boolean };
  /** Some analysis was made before the design changed, whatever came of it. */
  simulatedBefore: boolean;
  /** Null before any check has run. */
  review: ReviewFacts | "loading" | null;
  panelStale: boolean;
  ordersStale: readonly OutdatedOrder[];
}

const READING: Badge = { text: "…", tone: "progress", title: "Reading the findings" };

const dated = (text: string, isStale = false) => (isStale ? `${text}, stale` : text);

export function stageBadges(facts: BadgeFacts): Partial<Record<StageId, Badge>> {
  const { design, openQuestions, gaps, nets, failing, simulatedBefore, review, panelStale, ordersStale } = facts;
  const singlePin = [...(nets?.values() ?? [])].filter(isSinglePinNet).length;

  const badges: Partial<Record<StageId, Badge>> = {};
  if (openQuestions > 0) badges.brief = { text: `${openQuestions} open`, tone: "warn" };
  if (gaps?.count) badges.parts = { text: dated(plural(gaps.count, "gap"), gaps.stale), tone: "warn" };
  if (singlePin > 0) badges.nets = { text: `${singlePin} single-pin`, tone: "warn" };
  if (failing.count > 0) badges.simulate = { text: dated(`${failing.count} fail`, failing.stale), tone: "error" };
  else if (simulatedBefore) badges.simulate = { text: "Out of date", tone: "progress" };
  if (panelStale || ordersStale.length > 0) {
    const panel = panelStale && "Saved panel: built before the board’s last change";
    const orders = ordersStale.map(({ target, why }) => `Order files for the ${target}: ${why}`);
    badges.fab = { text: "Out of date", tone: "warn", title: linesOf(panel, ...orders) };
  }

  if (design === "none") badges.schematic = badges.layout = { text: "None", tone: "progress" };
  else if (design) {
    if (design.sheets > 1) badges.schematic = { text: `${design.sheets} sheets`, tone: "progress" };
    // Nothing there would read as no findings, and a large board takes a minute.
    if (review === "loading") return { ...badges, review: READING };
    const counted = (count: number, what: string) => dated(plural(count, what), review?.changed);
    if (review?.errors) badges.review = { text: counted(review.errors, "error"), tone: "error" };
    // Warnings of other checks would pass for all that there is.
    else if (!review?.checked) badges.review = { text: "Not run", tone: "progress" };
    else if (review.warnings) badges.review = { text: counted(review.warnings, "warning"), tone: "warn" };
    else if (review.changed) badges.review = { text: "Out of date", tone: "progress" };
  }
  return badges;
}
