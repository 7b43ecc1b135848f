// The order form's answers that describe a panel made by the customer.

import { isDeepStrictEqual } from "node:util";
import { round2, round3 } from "@gavrovesk/protocol/rounding";
import { allOf, plural } from "@gavrovesk/protocol/text";
import type { PanelSettings } from "@gavrovesk/protocol/wire/panel";
import { VESK } from "../../shipped/version.js";
import { answer, answerSize, type Form, type MeasuredPanel, type NotesInput, place, todo } from "./form.js";

type Panel = NonNullable<NotesInput["panel"]>;

/**
 * Leaving "none" out of the key type makes the compiler ask for words when a rail type is added.
 * panelContents therefore has to deal with "none" before it looks anything up here.
 */
const RAIL: Record<Exclude<PanelSettings["rails"]["type"], "none">, string> = {
  "top-bottom": "top and bottom",
  "left-right": "left and right",
  frame: "all four edges",
};

/**
 * Without a build there is one to-do and nothing else is compared. An edited panel gets its own
 * to-do, and can get a second one below for an unsaved or outdated build.
 */
export function checkBuild(form: Form, input: NotesInput, panel: Panel): void {
  const { build } = input;
  if (!build) {
    const where = place(input, "Fab › Panel", "panel_build");
    todo(form, `No panel build: build the panel (${where}).`, "No panel build");
    return;
  }
  const { buildId, edited } = build;
  if (edited) {
    const text = `The saved panel was edited since it was built (${buildId}): sizes and counts are read from it as it is now. Check its rails yourself.`;
    todo(form, text, "Panel edited · check rails");
  }
  // The `!` relies on `lastBuild` being set whenever `buildCurrent` is true. When it is false,
  // `newest` equals `buildId`, so the unsaved-build branch can't be taken and changeSince decides.
  const newest = panel.buildCurrent ? panel.lastBuild!.id : buildId;
  const change = changeSince(build, panel);
  // This comes before `change`, since a current build that merely isn't saved calls for saving,
  // not for another rebuild.
  if (newest !== buildId) {
    const text = `The order files and these notes are of the saved panel (build ${buildId}), not of build ${newest}. Save that build to order it.`;
    todo(form, text, "Last build not saved");
  } else if (change) todo(form, `${change} since panel build ${buildId}. Rebuild the panel.`, "Panel out of date");
}

/** Why the panel is not the one that would be built now. */
function changeSince(build: MeasuredPanel, panel: Panel): string | null {
  const { sourceSha, settings, saved, otherRules, otherVesk } = build;
  // The first cause that applies is the one told: if both the board and the settings changed, the
  // person reads of the board alone.
  if (panel.boardSha !== sourceSha) return "Out of date: the board changed";
  // Compared by content, since the two settings are separate objects. A build without settings
  // skips this test.
  if (settings && !isDeepStrictEqual(settings, panel.settings)) return "The panel settings changed";
  if (otherRules) return "The design rules changed";
  if (otherVesk) return "The way Vesk makes panels changed";
  if (saved || panel.buildCurrent) return null;
  // Reached when no recorded cause applies, yet the build is neither `saved` nor current. What
  // remains is told by version: a last build by this same VESK leaves the fab as the cause. With
  // no last build, `undefined` differs from VESK, so the update is named.
  return panel.lastBuild?.vesk === VESK ? "The fab changed" : "Vesk was updated";
}

export function panelDelivery(form: Form, panel: Panel, build: MeasuredPanel | null, quantity: number | null): void {
  // The build is taken whole: if it has no settings, the grid is left out below instead of being
  // borrowed from the panel's present settings, which may describe another layout.
  const { settings } = build ?? panel;
  const source = build ? sourceOf(build) : "panel settings";
  // The measured count wins, even when it is 0. Without a build, 2 rows of 5 columns give 10.
  const boards = build?.summary.boards ?? panel.settings.layout.rows * panel.settings.layout.cols;
  const grid = settings ? ` (${gridWords(settings.layout)})` : "";
  answer(form, "delivery", `${form.fab.order.values.panel} · ${plural(boards, "board")}${grid}`, source);
  if (build) answerSize(form, build.summary, "the panel, measured", source);
  else if (panel.plan) answerSize(form, panel.plan.panel, "the panel, planned", "panel plan");
  if (quantity !== null && boards > 0) {
    // With 25 boards ordered and 10 to a panel, this gives 3 panels and 30 boards, marked as
    // rounded up because 30 is not 25. The test for `boards > 0` keeps a zero out of the division.
    const count = Math.ceil(quantity / boards);
    const panels = plural(count, "panel");
    const rounded = count * boards === quantity ? "" : ", rounded up to whole panels";
    answer(
      form,
      "quantity",
      `${panels} (${plural(count * boards, "board")}; profile: ${plural(quantity, "board")}${rounded})`,
      "profile",
      panels,
    );
  }
  answer(form, "designs", "1 (copies of one board)", source, "1");
}

function gridWords({ rows, cols, alternate }: PanelSettings["layout"]): string {
  // A 2 by 5 layout with "both" reads "2 × 5, alternate rows and columns turned 180°". "none"
  // passes through here too, but is dropped in the next line.
  const turned = alternate === "both" ? "rows and columns" : alternate;
  return `${rows} × ${cols}${alternate === "none" ? "" : `, alternate ${turned} turned 180°`}`;
}

export function panelTooling(form: Form, build: MeasuredPanel): void {
  const { toolingHoles, toolingDrill } = build.summary;
  const by = toolingHoles > 0 ? "customer" : form.fab.call;
  const where = toolingHoles > 0 ? `In the file (${toolingHoles} × ${toolingDrill ?? "—"} mm NPTH)` : "Not in the file";
  answer(form, "tooling", `${where}: added by ${by}`, sourceOf(build), `Added by ${by}`);
}

/** The finest that the panel adds to its boards' holes: fabs price by the smallest drill of all. */
export function panelHoles({ summary, settings }: MeasuredPanel): string | null {
  // The default steps in when the summary has no `biteDrill`; without settings either, the bites
  // add no drill to the list.
  const { mouseBites, biteDrill = settings?.cuts.drill, toolingHoles, toolingDrill } = summary;
  // `false`, a missing drill and 0 all become an empty list, which flatMap drops, so Math.min sees
  // real sizes. Bites of 0.5 mm beside tooling holes of 1.5 mm give 0.5. An empty list must return
  // null, as Math.min of nothing is Infinity.
  const drills = [mouseBites > 0 && biteDrill, toolingHoles > 0 && toolingDrill].flatMap((drill) => drill || []);
  return drills.length > 0 ? `the panel's own holes from ${round3(Math.min(...drills))} mm` : null;
}

export function panelContents(form: Form, build: MeasuredPanel): void {
  const rails = build.settings?.rails;
  const { fiducials, fiducialCopper, fiducialOpening, toolingHoles, toolingDrill, vcuts, tabs, mouseBites } =
    build.summary;
  // `long` goes into the answer and `short` into its brief form, in the order pushed. `name` is
  // for what the fab must not add again, so "no rails" has none.
  const features: { name?: string; long: string; short: string }[] = [];
  // Nothing in an edited panel's file tells its rails from its boards.
  if (rails)
    features.push(
      rails.type === "none"
        ? { long: "no rails", short: "No rails" }
        : { name: "rails", long: `rails ${RAIL[rails.type]}, ${round2(rails.width)} mm`, short: "Rails" },
    );
  if (fiducials > 0) {
    const sizes = `${fiducialCopper ?? "—"} mm copper, ${fiducialOpening ?? "—"} mm opening`;
    features.push({ name: "fiducials", long: `${fiducials} fiducials (${sizes})`, short: `${fiducials} fiducials` });
  }
  if (toolingHoles > 0) {
    const long = `${toolingHoles} tooling holes ${toolingDrill ?? "—"} mm`;
    features.push({ name: "tooling holes", long, short: `${toolingHoles} holes` });
  }
  if (vcuts > 0)
    features.push({
      name: "V-cuts",
      long: `${plural(vcuts, "V-cut line")} on Edge.Cuts`,
      short: plural(vcuts, "V-cut"),
    });
  if (mouseBites > 0) {
    const long = `${plural(tabs, "tab")} with ${mouseBites} mouse-bite holes`;
    features.push({ name: "mouse bites", long, short: plural(tabs, "tab") });
  }
  // Known settings put in a rails entry, even for "none", so this happens when the settings are
  // missing and the other counts are zero.
  if (features.length === 0) return;
  const source = sourceOf(build);
  answer(
    form,
    "contents",
    features.map(({ long }) => long).join("; "),
    source,
    features.map(({ short }) => short).join(" · "),
  );
  const names = features.flatMap(({ name }) => name ?? []);
  if (names.length > 0)
    answer(form, "remark", `Panel by customer: ${allOf(names)} are in the Gerbers; do not add.`, source);
}

/** The panel's own rules go by the board's thickness, and the profile may order another. */
export function scoredThin(form: Form, { summary }: MeasuredPanel, { profile, board }: NotesInput["profile"]): void {
  const { call, capabilities } = form.fab;
  // A fab without V-cut limits gets 0, which no thickness falls below, so the to-do stays away.
  const least = capabilities.vcut?.minThickness ?? 0;
  // A board that is itself too thin is left to the panel's own rules. With a limit of 0.8 mm and a
  // profile of 0.6 mm, a 1.6 mm board gets the to-do and a 0.6 mm one doesn't; an unknown board
  // thickness gets it as well.
  if (summary.vcuts === 0 || profile.thickness >= least || (board && board.thickness < least)) return;
  const text = `The profile orders ${profile.thickness} mm, and ${call} scores V-cuts on ${least} mm and thicker`;
  todo(form, `${text}: use mouse bites, or order thicker boards.`, `V-cuts need ${least} mm`, true);
}

export const buildName = ({ buildId, edited }: MeasuredPanel): string =>
  `build ${buildId}${edited ? ", edited since" : ""}`;

const sourceOf = (build: MeasuredPanel) => `panel ${buildName(build)}`;
