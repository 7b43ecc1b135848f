// What a panel's settings alone say against the fab's rules and our own.

import { allOf, bracketed, capitalize } from "@gavrovesk/protocol/text";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelSettings } from "@gavrovesk/protocol/wire/panel";
import { type Fab, tierLabel } from "../fab/registry.js";
import { orderMarker } from "../fab/rules.js";
import { railGap } from "./edges.js";
import { Findings, figure, mm } from "./findings.js";

/** 0.7 − 0.4 is less than 0.3 in floating point. */
const NOISE = 1e-9;

/**
 * Exactly one of the two cut checks runs, chosen by the cut type, and then the four that hold for
 * either. They return nothing: each adds to the same `out`, so a new check needs only this
 * signature and a place in the list.
 */
export function settingsFindings(settings: PanelSettings, fab: Fab): FabFinding[] {
  const out = new Findings(fab, "settings");
  const cuts = settings.cuts.type === "vcut" ? vCuts : mouseBites;
  for (const check of [cuts, rails, fiducials, tooling, railText]) check(out, settings);
  return out.all;
}

/**
 * The row of holes runs on by `prolong` past both sides of the tab, and the added 1 counts the
 * hole at its start. Width 2.4, no prolonging and pitch 0.8 make 4 holes: the division comes out
 * just under 3, and without NOISE the floor would lose one.
 */
export const holesPerTab = ({ tabs, cuts }: PanelSettings): number =>
  Math.floor((tabs.width + 2 * cuts.prolong) / cuts.pitch + NOISE) + 1;

function mouseBites(out: Findings, settings: PanelSettings): void {
  const { tabs, cuts } = settings;
  const { call } = out.fab;
  const full = tabs.type === "full";

  // Full tabs skip this check and the hole count below, which both rest on `tabs.width`; they get
  // a finding of their own at the end instead.
  const narrowest = out.number("P-21", "min");
  if (!full && tabs.width < narrowest)
    out.add(
      "P-21",
      `Tab width ${figure(tabs.width)} · min ${narrowest} mm`,
      `Tabs are ${mm(tabs.width)} wide; mouse-bite tabs need at least ${narrowest} mm.`,
    );

  const [min, max] = [out.number("P-22", "min"), out.number("P-22", "max")];
  // Both limits are allowed values. They are compared as they stand, without NOISE, because
  // nothing here has been calculated.
  if (cuts.drill < min || cuts.drill > max)
    out.add(
      "P-22",
      `Holes ${figure(cuts.drill)} · ${min}–${max} mm`,
      `Mouse-bite holes are ${mm(cuts.drill)}; ${capitalize(call)} drills ${min} to ${max} mm.`,
    );

  // The web is what remains between the edges of two neighbouring holes, not between their
  // centres. It falls to zero or below once the holes meet, and this same finding covers that.
  const [web, floor] = [cuts.pitch - cuts.drill, out.number("P-22w", "web")];
  if (web < floor - NOISE)
    out.add(
      "P-22w",
      `Web ${figure(web)} · min ${floor} mm`,
      `The web between holes is ${mm(web)} (pitch ${mm(cuts.pitch)} − hole ${mm(cuts.drill)}); ${call}'s floor is ${floor} mm.`,
    );
  // Only too few holes are a finding; the upper number is there for the message alone.
  const [count, fewest] = [holesPerTab(settings), out.number("P-22w", "holes")];
  if (!full && count < fewest)
    out.add(
      "P-22w",
      `Holes per tab ${count} · min ${fewest}`,
      `${count} holes per tab; ${call}'s guide asks for ${fewest} to ${out.number("P-22w", "holesMax")}.`,
    );

  gaps(out, settings);
  if (full)
    out.add(
      "F-tabs",
      "Full tabs won’t break",
      "Full-width tabs leave nothing to break between mouse bites: use automatic or fixed tabs.",
    );
}

/**
 * Spacing counts only where there is more than one board, and the rail gap only where there are
 * rails. With several boards the rail gap is told only if it is the narrower: at spacing 2 a gap
 * of 2 adds nothing, while a gap of 1 is judged as well. A single board has no spacing, so its
 * rail gap is always judged.
 */
function gaps(out: Findings, settings: PanelSettings): void {
  const { layout, rails, tabs } = settings;
  const several = layout.rows * layout.cols > 1;
  const gap = rails.type === "none" ? null : railGap(settings);
  if (several) spacing(out, layout.spacing, "Spacing", `Boards are ${mm(layout.spacing)} apart`);
  if (gap !== null && (!several || gap < layout.spacing))
    spacing(out, gap, "Rail gap", `The rails are ${mm(gap)} from the boards`);
  // Collects what the boards touch, so that one finding can name both. Full tabs are left out
  // because `mouseBites` already reports them under the same rule.
  const touched = [...(several && layout.spacing === 0 ? ["each other"] : []), ...(gap === 0 ? ["the rails"] : [])];
  if (touched.length > 0 && tabs.type !== "full")
    out.add(
      "F-tabs",
      "Boards touch · mouse bites",
      `The boards touch ${allOf(touched)}, so nothing is milled between their tabs and they won’t break out: leave a gap, or use V-cuts.`,
    );
}

/**
 * `text` is the start of a sentence that is finished here, so callers pass it without a full stop.
 * With a minimum of 1 and 2 advised, 0.5 is a warning, 1 and 1.5 are infos, and 2 gives nothing.
 */
function spacing(out: Findings, apart: number, what: string, text: string): void {
  const { call } = out.fab;
  const [least, advised] = [out.number("P-20", "min"), out.number("P-20", "recommended")];
  const short = `${what} ${figure(apart)}`;
  const aside = bracketed(out.words("P-20", "aside"));
  if (apart < least)
    out.add("P-20", `${short} · min ${least} mm`, `${text}; below ${call}’s ${least} mm minimum.`, "warning");
  else if (apart < advised)
    out.add(
      "P-20",
      `${short} · ${advised} mm advised`,
      `${text}; ${advised} mm is ${call}’s recommendation${aside}.`,
      "info",
    );
}

/**
 * The three checks don't exclude each other, so one panel can get all of their findings.
 */
function vCuts(out: Findings, { assembly, layout: { spacing }, tabs }: PanelSettings): void {
  const [economic, standard] = [tierLabel(out.fab, "economic"), tierLabel(out.fab, "standard")];
  if (assembly === "economic")
    out.add(
      "P-02",
      `${economic}: no V-cut`,
      `${economic} does not take V-cut panels: use mouse bites, or ${standard}.`,
    );
  if (spacing > 0)
    out.add("P-15", `Spacing ${figure(spacing)} · V-cut 0 mm`, `V-cut boards touch; the spacing is ${mm(spacing)}.`);
  if (tabs.type !== "full")
    out.add("F-tabs", "V-cut needs full tabs", "V-cut panels join boards along whole edges: tabs “full”.", "warning");
}

function rails(out: Findings, { assembly, rails: { type, width }, fiducials, tooling }: PanelSettings): void {
  if (type === "none") {
    if (assembly === "standard")
      out.add("P-30", "No rails", `${tierLabel(out.fab, "standard")} needs rails on two opposite edges.`);
    // One fiducial or one hole is enough: without rails neither has a place off the boards.
    if (fiducials.count + tooling.count > 0)
      out.add(
        "F-rail",
        "No rails for fiducials or holes",
        "Without rails the fiducials and tooling holes land on the boards: have none of either.",
      );
    // Without rails their width means nothing, so it must not reach the check below.
    return;
  }
  // Economic and standard assembly share one minimum; only bare boards have another.
  const least = out.number("P-30", assembly === "none" ? "bare" : "pcba");
  const needs = assembly === "none" ? "bare boards need" : "assembly needs";
  if (width < least)
    out.add("P-30", `Rails ${figure(width)} · min ${least} mm`, `Rails are ${mm(width)} wide; ${needs} ${least} mm.`);
}

/** A feature's distance from the panel's edge across its rail, and the other one. */
const onRails = ({ type }: PanelSettings["rails"], { hoffset, voffset }: { hoffset: number; voffset: number }) =>
  type === "left-right" ? ([hoffset, voffset] as const) : ([voffset, hoffset] as const);

/**
 * Having none is an error for standard assembly, an info for other assembly, and nothing for bare
 * boards. Size and distance from the edge matter only to assembly, but the fit on the rail is
 * checked for bare boards too.
 */
function fiducials(out: Findings, { assembly, rails, fiducials }: PanelSettings): void {
  const { count, opening } = fiducials;
  const { call } = out.fab;
  if (count === 0) {
    if (assembly === "standard")
      out.add(
        "P-33",
        "No fiducials",
        `${tierLabel(out.fab, "standard")} needs 3 or 4 fiducials on the rails.`,
        "error",
      );
    else if (assembly !== "none")
      out.add("P-33", "No fiducials", `No fiducials: ${capitalize(call)} adds its own or assembles without.`, "info");
    return;
  }
  if (assembly !== "none") fiducialSize(out, fiducials);
  if (rails.type === "none") return;
  const [centre] = onRails(rails, fiducials);
  const wanted = out.number("P-33p", "centre");
  // A deviation of 0.01 mm either way is let through: with 5 wanted, 5.01 passes and 5.02 does
  // not.
  if (assembly !== "none" && Math.abs(centre - wanted) > 0.01 + NOISE)
    out.add(
      "P-33p",
      `Fiducials in ${figure(centre)} · ${wanted} mm`,
      `Fiducial centers are ${mm(centre)} from the panel edge; ${call}’s capabilities page says ${wanted} mm.`,
    );
  // The radius is that of the mask opening, not of the copper, since the opening is meant to be
  // the larger.
  onRail(out, "Fiducials", "Fiducial openings", rails, fiducials, opening / 2);
}

/**
 * An opening no larger than its copper is told first and alone; the comparison with the fab's
 * sizes, which must match exactly, comes only after that.
 */
function fiducialSize(out: Findings, { copper, opening }: PanelSettings["fiducials"]): void {
  const call = capitalize(out.fab.call);
  const [theirCopper, theirOpening] = [out.number("P-33", "copper"), out.number("P-33", "opening")];
  if (opening <= copper)
    out.add(
      "P-33",
      `Fiducial opening ${figure(opening)} ≤ copper ${figure(copper)}`,
      `The fiducial opening (${mm(opening)}) must be larger than its copper (${mm(copper)}); ${call}: ${theirCopper} mm copper, ${theirOpening} mm opening.`,
    );
  else if (copper !== theirCopper || opening !== theirOpening)
    out.add(
      "P-33",
      `Fiducials ${figure(copper)}/${figure(opening)} · ${theirCopper}/${theirOpening} mm`,
      `Fiducials are ${mm(copper)} copper with a ${mm(opening)} opening; ${call} asks for ${theirCopper} mm and ${theirOpening} mm.`,
      "warning",
    );
}

/**
 * The message says that holes are needed for economic assembly only if this fab offers that tier.
 */
function tooling(out: Findings, { assembly, rails, tooling }: PanelSettings): void {
  const { fab } = out;
  if (tooling.count === 0) {
    const needed = bracketed(
      fab.services.assembly.some(({ id }) => id === "economic") && `needed for ${tierLabel(fab, "economic")}`,
    );
    if (assembly !== "none")
      out.add(
        "P-34",
        "No tooling holes",
        `No tooling holes: ${capitalize(fab.call)} drills its own${needed}.`,
        assembly === "economic" ? "warning" : "info",
      );
    return;
  }
  if (assembly !== "none") toolingSize(out, tooling);
  if (rails.type !== "none") onRail(out, "Tooling holes", "Tooling holes", rails, tooling, tooling.diameter / 2);
}

function toolingSize(out: Findings, { diameter, maskMargin }: PanelSettings["tooling"]): void {
  const { call } = out.fab;
  const sizes = out.numbers("P-34", "sizes");
  const written = sizes.map((size) => (Number.isInteger(size) ? size.toFixed(1) : `${size}`));
  const short = `Tooling holes ${figure(diameter)} · ${written.join(" or ")} mm`;
  // A match within 0.005 mm still gives an info, because the pages name more than one size and the
  // fab has to confirm. With a listed size of 2, 2.004 matches and 2.01 is a warning.
  if (sizes.some((size) => Math.abs(size - diameter) <= 0.005))
    out.add(
      "P-34",
      short,
      `Tooling holes ${mm(diameter)}: ${call}’s pages give ${written.join(" mm and ")} mm; confirm with ${call}.`,
      "info",
    );
  else
    out.add(
      "P-34",
      short,
      `Tooling holes are ${mm(diameter)}; ${call}’s pages give ${written.join(" mm or ")} mm.`,
      "warning",
    );

  const theirMargin = out.number("P-34", "maskMargin");
  // The margin lies on both sides, so it counts twice: diameter 2 with margin 0.6 opens 3.2. Both
  // openings use the panel's own diameter, so they differ by the margins alone.
  const [opening, theirs] = [diameter + 2 * maskMargin, diameter + 2 * theirMargin];
  if (maskMargin > 0.5)
    out.add(
      "P-34",
      `Tooling mask ${figure(opening)} · ${mm(theirs)}`,
      `The tooling holes' mask opening is ${mm(opening)} (margin ${mm(maskMargin)} each side); ${call}’s article: ${theirMargin} mm, a ${mm(theirs)} opening.`,
      "warning",
    );
}

/**
 * Callers must rule out panels without rails first, since `onRails` takes every type but
 * "left-right" for the other pair. A feature that ends exactly at the rail's inner edge fits.
 */
function onRail(
  out: Findings,
  short: string,
  what: string,
  rails: PanelSettings["rails"],
  offsets: { hoffset: number; voffset: number },
  radius: number,
): void {
  const { width } = rails;
  const [across, along] = onRails(rails, offsets);
  const reach = across + radius;
  if (reach <= width + NOISE) return;
  const swapped = `${mm(offsets.voffset)} across, ${mm(offsets.hoffset)} in`;
  // Swapping is advised only where it would help. On left-right rails 5 wide, hoffset 6 with
  // radius 1 reaches 7 and is too far; voffset 3 would reach 4, so the advice is given.
  const advice = along + radius <= width + NOISE ? ` Swap their offsets for these rails: ${swapped}.` : "";
  out.add(
    "F-rail",
    `${short} ${figure(reach)} in · rail ${mm(width)}`,
    `${what} reach ${mm(reach)} in; the rail is ${mm(width)} wide.${advice}`,
  );
}

/**
 * The marker is searched for as a pattern, anywhere in the text and in either case. Finding it
 * replaces the advice to keep the text short, and blank text gives nothing.
 */
function railText(out: Findings, { text }: PanelSettings): void {
  const call = capitalize(out.fab.call);
  const marker = orderMarker(out.fab);
  if (marker !== undefined && new RegExp(marker, "i").test(text))
    out.add(
      "P-50",
      `Remove ${marker}`,
      `Remove ${marker} from the rail text: ${call} no longer prints order numbers (since ${out.words("P-50", "since")}) and asks that it not be added.`,
    );
  else if (text.trim() !== "")
    out.add("P-36", "Rail text: keep short", `${call} prints its QC marks on the rails; keep the rail text short.`);
}
