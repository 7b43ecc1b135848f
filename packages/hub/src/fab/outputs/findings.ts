// What the person should know about order files that could be made all the same.

import { posix } from "node:path";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import { firstFew, joined, plural } from "@gavrovesk/protocol/text";
import type { FabFinding, OrderTarget } from "@gavrovesk/protocol/wire/fab";
import { figure } from "../../panel/findings.js";
import { PIECES } from "../../panel/tabs.js";
import type { Fab } from "../registry.js";
import { fewOf, finding, firstOf, hasRule, veskFinding } from "../rules.js";
import { FAB_PATH } from "../settings.js";
import type { OrderReading } from "./jobs.js";

/**
 * Built once when the module loads and shared by whoever reports it. To vary it, spread it into a
 * new object as errorBeforeEdits does, rather than changing it in place.
 */
export const UNSAVED = veskFinding(
  "F-kicad",
  "outputs",
  "warning",
  "The KiCad board editor has unsaved changes to this board: these files are from the board as last saved. Save in KiCad, then make them again.",
  "Unsaved in KiCad · save, rewrite",
);

/**
 * `checked` says whether DRC has run on the panel since the edits. If so, this is mere
 * information; if not, it is a warning that asks for the run.
 */
export function editedPanel(checked: boolean): FabFinding {
  const text = "The saved panel was changed since Vesk built it: these files are made from it as it is now";
  return checked
    ? veskFinding("F-outputs", "outputs", "info", `${text}, and KiCad’s DRC has checked it again.`, "Panel edited")
    : veskFinding("F-outputs", "outputs", "warning", `${text}. Run KiCad’s DRC on it.`, "Panel edited · run DRC");
}

/** Of what was found in a panel that somebody went on with since: it may no longer be so. */
export const beforeEdits = (text: string): string => `Before the panel was edited: ${text}`;

/** An error that the panel was saved with. It stays one unless its like was looked for again: `checked` is for DRC. */
export const errorBeforeEdits = (error: FabFinding, checked: boolean): FabFinding => ({
  ...error,
  severity: error.rule === PIECES || (checked && error.stage === "drc") ? "warning" : "error",
  text: beforeEdits(error.text),
});

/** Of an edited panel, on which somebody may have meant the others. */
export const otherNumbers = (refs: readonly string[]): FabFinding =>
  veskFinding(
    "F-outputs",
    "outputs",
    "warning",
    `The panel has other part numbers than the board: ${firstOf(refs)}. These files have the board’s.`,
    `Numbers are the board’s: ${fewOf(refs)}`,
  );

/** Nobody but KiCad knows whether it holds unsaved changes. */
export const panelOpen = (panel: string): FabFinding =>
  veskFinding(
    "F-kicad",
    "outputs",
    "warning",
    `KiCad has ${panel} open: changes that are not saved there are not in these files. Save and close it in KiCad, then make the files again.`,
    "Panel open in KiCad · save, close, rewrite",
  );

/** Of a board that KiCad 9 plots: a later one makes them for the plots. */
export function withoutTeardrops(names: readonly string[], target: OrderTarget): FabFinding {
  // Counted with repeats but listed without: three entries of which two are alike count as 3,
  // followed by two names.
  const what = plural(names.length, "pad or via lacks", "pads or vias lack");
  const text = `${what} the teardrops that the board asks for: ${firstOf(unique(names))}.`;
  // A panel holds its own copy of the board, so teardrops made in the board reach the plots after
  // the panel is built again. That step must stand between saving and writing.
  const again = `save, ${target === "panel" ? "build the panel again, " : ""}and write these files again`;
  return veskFinding(
    "F-teardrops",
    "outputs",
    "warning",
    `${text} KiCad 9 makes them only in its board editor: refill the zones there (key B), ${again}.`,
    `No teardrops: ${fewOf(unique(names))}`,
  );
}

/**
 * The counterpart of editsLeftOut: here the files follow the saved panel and lack the board's
 * changes, there they follow a newer build and lack the panel's edits. Both are errors, as either
 * set of files misses work somebody did.
 */
export const OLDER_PANEL = veskFinding(
  "F-outputs",
  "outputs",
  "error",
  "The board changed since the saved panel was built: these files have the board as it was then.",
  "Panel older than the board",
);

export const editsLeftOut = (panel: string): FabFinding =>
  veskFinding(
    "F-outputs",
    "outputs",
    "error",
    `${panel} was edited since Vesk saved it, and these files hold none of those edits: they are from a newer build.`,
    "Panel edits not in the files",
  );

/** Both ways out, since either loses something. */
export function editedPanelRefusal(panel: string, toPerson: boolean): string {
  // The text has two readers. A person is told what to click and what to ask of an agent; an agent
  // is told what the person can do and which `panel` value to pass to fab_outputs.
  const save = `${toPerson ? "Save" : "The person can save"} a new build in its place in Fab › Panel (the edited one goes into the trash)`;
  const files = "of the edited one as it is, without the board’s changes";
  const asIs = toPerson
    ? `have an agent write the files ${files}`
    : `write the files ${files} (fab_outputs with panel: "saved")`;
  // The one way that drops the edits is told to agents alone, and tied to the person's wish, so
  // that an agent doesn't choose it just to get past the refusal.
  const other = toPerson ? "" : ' Only if the person wants the files without those edits: panel: "build".';
  return `${panel} was edited since Vesk saved it, and the board changed since: files from a new build would lack those edits. ${save}, or ${asIs}.${other}`;
}

/** `trash` is the folder that has them now. */
export const editsReplaced = (paths: readonly string[], trash: string): FabFinding =>
  veskFinding(
    "F-outputs",
    "outputs",
    "warning",
    `Changed since Vesk wrote them, and now written anew without those changes: ${firstOf(paths)}. The changed ones are in ${trash}.`,
    `Your edits replaced: ${fewOf(paths.map((path) => posix.basename(path)))}`,
  );

/**
 * The paths are cut to file names, as the folder is named in front of them.
 */
export const otherPlots = (folder: string, paths: readonly string[]): FabFinding =>
  veskFinding(
    "F-outputs",
    "outputs",
    "warning",
    `${folder}/ also holds plots that are not of this order: ${firstOf(paths.map((path) => posix.basename(path)))}. Send the zip, which has only its own.`,
    `Other plots in ${posix.basename(folder)}/`,
  );

export const BROKEN_SETTINGS = veskFinding(
  "F-outputs",
  "outputs",
  "warning",
  `${FAB_PATH} can’t be read: its leave-offs and rotation corrections were not used.`,
);

/** Its rule. */
export const UNROUTED = "F-unrouted";

/** Of a board whose zones KiCad 10 filled for the plots, but not to be read. */
export const readUnfilled = (fault: string): FabFinding =>
  veskFinding(
    "F-zones",
    "outputs",
    "warning",
    `What is unrouted was read from the zones as they were last filled: KiCad could not fill them anew (${fault}).`,
  );

/**
 * Zones may have been filled by another KiCad, or by other rules than the project has now.
 * @param keptGap by which they are kept off the board's edge, in mm, where the project has no rule for that
 */
export function filledAnew(
  was: ReadonlyMap<string, number>,
  is: ReadonlyMap<string, number>,
  keptGap: number | null,
): FabFinding[] {
  // A plane that lost all its copper is no longer among them.
  const planes = unique([...was.keys(), ...is.keys()]);
  // A plane missing on one side counts as 0 there, so one that lost its copper reads like "GND
  // 1200 → 0 mm²", and a newly filled one starts from 0.
  const areas = planes.map((plane) => ({ plane, area: is.get(plane) ?? 0, before: was.get(plane) ?? 0 }));
  // A change must exceed both 1 mm² and a thousandth of the former area. A plane of 5000 mm² has
  // to differ by more than 5 mm², while one of 300 mm² is held to the 1 mm², since its thousandth
  // is just 0.3.
  const changed = areas.filter(({ area, before }) => Math.abs(area - before) > Math.max(1, SLIGHT * before));
  if (changed.length === 0) return [];
  // Whole numbers are enough here: a change of more than 1 mm² can't round to the same figure on
  // both sides.
  const told = changed.map(({ plane, area, before }) => `${plane} ${before.toFixed(0)} → ${area.toFixed(0)} mm²`);
  // A number in `keptGap` means that the project lacks the edge rule these files were filled by.
  // Filling in KiCad before setting it would give other copper than the plots have, hence the
  // order of the steps in the text.
  const way =
    keptGap === null
      ? "Fill them in KiCad, too (key B)"
      : `Set the copper-to-edge rule in KiCad to ${keptGap} mm first (Board Setup › Constraints), as without it KiCad fills them up to the board’s edge. Then fill them there, too (key B)`;
  const text = `These files have the zones as the board’s rules fill them now, not as the board has them: ${firstFew(told, 3, ", ")}. ${way}, and save: only then its DRC and Vesk’s checks judge the same copper.`;
  return [veskFinding("F-zones", "outputs", "warning", text, "Zones filled anew · fill them in KiCad")];
}

/** The share of a plane that may change without a word. */
const SLIGHT = 0.001;

/** `bare` boards are ordered without any parts. */
export function* orderFindings(
  order: OrderReading,
  fab: Fab,
  leaveOff: readonly string[],
  bare: boolean,
): Generator<FabFinding> {
  // No finding ends the generator, so a board without an outline is still looked through for the
  // rest and one pass can tell several faults. The checks run as the caller iterates, which means
  // `order` should stay unchanged until then.
  if (!order.outlined) {
    const text = "The board has no outline on Edge.Cuts: no fab can cut it. Draw one, and write the files again.";
    yield veskFinding("F-outputs", "outputs", "error", text, "No outline");
  }
  if (order.looseEnds.length > 0) {
    // Each end is a point whose coordinates are rounded to three decimals, so that the person can
    // find it in the editor.
    const ends = order.looseEnds.map((at) => at.map(round3).join(", "));
    const text = `The board’s outline on Edge.Cuts is not closed: no fab can cut it. It has loose ends at ${firstFew(ends, 2, " and ")}. Close it, and write the files again.`;
    yield veskFinding("F-outputs", "outputs", "error", text, "Outline not closed");
  }
  const { vias, refs, sizes } = order.undrilled;
  if (sizes.length > 0) {
    // `refs` has an entry per pad, so a part may stand in it several times. Two vias and two pads
    // of U1 make 4 holes, told as 2 vias and 2 pads of U1: the count takes the repeats, the names
    // don't.
    const whose = [
      vias > 0 && plural(vias, "via"),
      refs.length > 0 && `${plural(refs.length, "pad")} of ${firstOf(unique(refs))}`,
    ];
    const [count, wide] = [
      vias + refs.length,
      firstOf(
        sizes.map((size) => figure(size, 6)),
        3,
      ),
    ];
    const text = `${plural(count, "hole is", "holes are")} only ${wide} mm wide (${joined(whose, ", ")}): no fab drills under 0.05 mm. Set their sizes, and write the files again.`;
    yield veskFinding("F-outputs", "outputs", "error", text, `${plural(count, "hole")} too fine to drill: ${wide} mm`);
  }
  // Asked of bare boards too, as a mounting hole belongs to the board itself and not to its
  // assembly.
  if (order.cut.length > 0) {
    const text = `The board’s edge cuts through ${order.cut.length === 1 ? "a mounting hole" : "mounting holes"}: ${firstOf(order.cut)}. Move them, or the edge, and write the files again.`;
    yield veskFinding("F-outputs", "outputs", "warning", text, `Cut by the board’s edge: ${fewOf(order.cut)}`);
  }
  // A part beyond the outline matters when parts are placed, so `bare` orders skip this. Putting
  // the part on the leave-off list is offered as the other way out.
  if (!bare && order.outside.length > 0) {
    const text = `Assembled outside the board’s outline: ${firstOf(order.outside)}. Place them on the board, or put them on the leave-off list.`;
    yield veskFinding("F-outputs", "outputs", "error", text, `Off the board: ${fewOf(order.outside)}`);
  }
  if (order.open.length > 0) {
    // A net with several gaps is in `open` once for each: GND, GND and VCC are told as 3
    // connections, but named as two nets.
    const nets = sortedNames(new Set(order.open));
    const which = order.panel ? "panel" : "board";
    const text = `The ${which} has ${plural(order.open.length, "unrouted connection")} by Vesk’s reading (${firstOf(nets)}).`;
    const advice = "Order only when KiCad’s DRC finds nothing unconnected.";
    // A warning and not an error, since this is Vesk's own reading and the text leaves the last
    // word to KiCad's DRC. The exported constant lets other code recognise the finding by its
    // rule.
    yield veskFinding(UNROUTED, "outputs", "warning", `${text} ${advice}`, `Unrouted: ${fewOf(nets)}`);
  }
  const { plugin } = fab.outputs.rotations;
  // A null `sha` is the sign that no table was found. It is worth telling where the fab has a
  // rotation plugin to take one from; other fabs get no finding.
  if (!bare && plugin && order.table.sha === null) {
    const text = `No ${plugin.label} rotation table found; only the corrections given and part fields apply.`;
    yield veskFinding("F-rotation", "outputs", "info", `${text} Check rotations in ${fab.call}’s placement preview.`);
  }
  // A correction that matches no footprint would otherwise go unnoticed, and the parts it was
  // meant for would keep their old angle in the placement file.
  if (!bare && order.idleRotations.length > 0) {
    const text = `Rotations were given for what no footprint on the board is called: ${firstOf(order.idleRotations)}. They turn nothing: give a footprint’s name as the placement file has it, or a /pattern/.`;
    yield veskFinding("F-rotation", "outputs", "warning", text, `Turns nothing: ${fewOf(order.idleRotations)}`);
  }
  if (!bare && order.panel) {
    const text = `Placements for ${order.boards === 1 ? "the one board" : `all ${order.boards} boards`}, designators <ref>_<board> (1 at the top left).`;
    const doubt = `Whether ${fab.call} takes a whole-panel placement file is not stated officially: check the placement preview.`;
    // A fab with rule P-53 gets the finding under that rule, with the doubt about whole-panel
    // files. For others the plain text is enough, as information, and `doubt` goes unused.
    yield hasRule(fab, "P-53")
      ? finding(fab, "P-53", "outputs", `${text} ${doubt}`, undefined, "Panel CPL · check preview")
      : veskFinding("F-outputs", "outputs", "info", text);
  }
  // Names are compared exactly, so "r5" doesn't match R5 and is reported. Each unmatched entry
  // yields its own finding, and bare orders are checked as well.
  for (const ref of leaveOff.filter((one) => !order.refs.includes(one))) {
    const text = `${ref} is on the leave-off list but not on the board.`;
    yield veskFinding("F-leaveoff", "outputs", "warning", text, `Leave-off ${ref} not on board`);
  }
}
