// Fills in the order form from top to bottom, and writes the notes as text.

import { posix } from "node:path";
import { FINISH_LABEL } from "@gavrovesk/protocol/fabs";
import { layerLabel, type OwnNames } from "@gavrovesk/protocol/kicad/layers";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { round4 } from "@gavrovesk/protocol/rounding";
import { capitalize, joined, toleranceText } from "@gavrovesk/protocol/text";
import type { BoardFab, FabFinding, NoteAction, NoteLine, OrderNotesResult } from "@gavrovesk/protocol/wire/fab";
import { isFree } from "../../layout/classify.js";
import { beforeEdits, UNROUTED } from "../outputs/findings.js";
import { COPPER_SIDES, copperTexts, finishLabel, finishOfBoard, otherWeights } from "../profile.js";
import { type Fab, fabOf, tierLabel } from "../registry.js";
import { fewOf, firstOf, hasRule, orderMarker, rulesOf } from "../rules.js";
import { designFaults } from "./findings.js";
import {
  answer,
  answerSize,
  type ControlledClass,
  type Form,
  type MeasuredPanel,
  type NotesInput,
  place,
  todo,
} from "./form.js";
import { buildName, checkBuild, panelContents, panelDelivery, panelHoles, panelTooling, scoredThin } from "./panel.js";

/** Shown beside a rule that the person must confirm. */
const TOPIC: ReadonlyMap<string, string> = new Map([
  ["P-02", "V-cut"],
  ["P-11", "V-cut size"],
  ["P-14", "V-cut clearance"],
  ["P-15", "V-cut spacing"],
  ["P-16", "V-cut size"],
  ["P-20", "Spacing"],
  ["P-21", "Tab width"],
  ["P-22", "Bite holes"],
  ["P-22w", "Bite web"],
  ["P-23", "Tab count"],
  ["P-30", "Rails"],
  ["P-31", "Edge clearance"],
  ["P-33", "Fiducials"],
  ["P-33p", "Fiducial position"],
  ["P-34", "Tooling holes"],
  ["P-36", "Rail text"],
  ["P-40", "Panel size"],
  ["P-41", "Panel size"],
  ["P-50", "Order number"],
  ["P-53", "Panel CPL"],
  ["P-54", "Production file"],
]);

/**
 * The form is filled by side effect: the helpers push to `lines` and `missing`, and the order of
 * the calls is the order in the notes. The text is written last, from the filled form. The steps
 * that leave out repeats compare with what is in `missing` by then, so they have to come after
 * those that fill it.
 */
export function orderNotes(input: NotesInput): OrderNotesResult {
  const { target, board, written, compared } = input;
  const { quantity, assembly, fab: id } = input.profile.profile;
  const fab = fabOf(id);
  const form: Form = { fab, lines: [], missing: [] };
  // For the board target both of these are null, even if the input has a panel, and the null
  // checks below then skip the panel's steps.
  const panel = target === "panel" ? input.panel : null;
  const build = panel && input.build;

  // First, so that the design's faults lead the list of what is to do. Only an order without any
  // part to assemble is put ahead of them, by orderFiles.
  designFaults(form, input);
  if (panel) checkBuild(form, input, panel);
  answer(form, "fabricator", fab.name, "profile");
  if (panel) panelDelivery(form, panel, build, quantity);
  else {
    answer(form, "delivery", fab.order.values.single, "order target: the board");
    // Without a readable board the size is left unanswered. The quantity below is likewise given
    // only when the profile has one, and its absence is told as something to do.
    if (board) answerSize(form, board, "the board outline", "board");
    if (quantity !== null) answer(form, "quantity", String(quantity), "profile");
  }
  if (quantity === null) todo(form, "Quantity: not set in the profile.", "Quantity unset");
  layerBuild(form, input, build);
  // Pushed straight to the lines, not through `answer`: what decides is whether the fab has the
  // rule, not whether its form has a label for the field.
  if (target === "panel" && hasRule(fab, "P-54")) {
    form.lines.push({ label: "Confirm production file", value: "Yes", source: "P-54" });
  }
  orderNumber(form, input);
  const sides = assembly.sides === "both" ? "both sides" : `${assembly.sides} side`;
  answer(form, "assembly", assembly.type === "none" ? "No" : `${tierLabel(fab, assembly.type)} · ${sides}`, "profile");
  if (build && assembly.type !== "none") panelTooling(form, build);
  if (build) {
    panelContents(form, build);
    scoredThin(form, build, input.profile);
  }
  antennas(form, input);
  orderFiles(form, input);
  // Differences from the schematic are added whatever state the order files are in; orderFiles
  // does not handle them.
  form.missing.push(...compared.flatMap(asAction));

  const confirm = rulesToConfirm(fab, input.panelFindings, target === "panel" && assembly.type !== "none");
  // The order files' findings name the parts without the fab's number, too, but for those that were to be left off.
  const isNumbered = written !== null && !input.filesFault;
  // Once there are order files without a fault, their own findings stand for the profile's
  // findings about parts, so those with refs are dropped here. Findings without refs stay in any
  // case.
  const ofProfile = input.profile.findings.filter(({ refs }) => !refs || !isNumbered).flatMap(asAction);
  // This has to follow orderFiles: a finding is dropped when its exact text is in `missing`
  // already, and the order files may have brought the same one.
  form.missing.push(...panelFaults(form, input), ...ofProfile.filter(({ text }) => !isListed(form, text)));
  const { lines, missing } = form;
  // The result of the last writing is handed on only while its files are all there and unchanged.
  // With one file edited or gone it would describe something else than what lies in the folder, so
  // it becomes null.
  const isWhole = input.filesChanged.length + input.filesMissing.length === 0;
  return {
    target,
    fab: fab.name,
    lines,
    confirm,
    text: notesText(input, form, confirm, build && buildName(build)),
    missing,
    written: isWhole && written ? { ...written, findings: [...written.findings, ...compared] } : null,
    outdated: input.filesFault,
  };
}

/**
 * Writes plain text with the values in one column. The sections for the fab's confirmation and for
 * what is to do are left out when they have no rows.
 */
export function notesText(
  { target, board }: Pick<NotesInput, "target" | "board">,
  { fab, lines, missing }: Form,
  confirm: readonly NoteLine[],
  build: string | null,
): string {
  // The longest label sets the column, but it is at least 12 wide, plus 2. With "Controlled lines"
  // (16 characters) as the longest, the values start after 18. The rows to confirm use the same
  // width.
  const width = Math.max(12, ...lines.map(({ label }) => label.length)) + 2;
  const row = ({ label, value }: NoteLine) => `${label} `.padEnd(width) + value;
  const what = (board?.name ?? "board") + (target === "panel" ? " panel" : "") + (build ? ` (${build})` : "");
  const rows = [`${fab.order.title} · ${what}`, ...lines.map(row)];
  if (confirm.length > 0) rows.push("", `Confirm with ${fab.call}`, ...confirm.map(row));
  if (missing.length > 0) rows.push("", "Before ordering", ...missing.map(({ text }) => `- ${text}`));
  return `${rows.join("\n")}\n`;
}

/** Whether a finding rests on a rule that only the fab itself can settle. */
function toConfirm(fab: Fab, { rule: id }: FabFinding): boolean {
  // Divides the panel's findings: rulesToConfirm takes those for which this is true, panelFaults
  // the others. A finding without a rule that the fab has is a fault and not a question.
  const rule = rulesOf(fab).get(id ?? "");
  return rule !== undefined && rule.confidence !== "verified";
}

/**
 * Only what the profile or the board gives is answered; the finish alone has a fallback that may
 * ask for a choice.
 */
function layerBuild(form: Form, input: NotesInput, build: MeasuredPanel | null): void {
  const { profile, board, sources } = input.profile;
  const { layers, thickness, finish } = profile;
  answer(form, "layers", String(layers), "profile");
  answer(form, "thickness", `${thickness} mm`, "profile");
  const targets = targetsIn(input);
  // When the plan can't be read, this gets an empty list and goes by the net classes' names.
  // controlledLines gets the null itself, because it words an unreadable plan otherwise than one
  // without targets.
  impedanceControl(form, input, targets ?? []);
  controlledLines(form, input, targets);
  const copper = copperTexts(profile, board);
  for (const side of COPPER_SIDES) {
    // A weight that is there only by default is marked as such in its source, so that nobody takes
    // it for a choice.
    const isUsual = sources.some(({ field, from }) => field === `${side}Oz` && from === "default");
    const known = otherWeights(side, profile, board).length > 0 ? "profile; board stackup" : "profile";
    const source = isUsual ? "profile: the usual, as the board has no stackup" : known;
    if (copper[side]) answer(form, `${side}Copper`, copper[side], source);
  }
  if (finish) answer(form, "finish", FINISH_LABEL[finish], "profile");
  else finishToChoose(form, board);
  // A board that can't be read becomes an empty object: the values are then undefined and their
  // answers are skipped.
  const { mask, silkscreen, castellated, platedEdge, finest, vias, unprinted } = board ?? {};
  if (mask) answer(form, "mask", mask, "board setup");
  if (silkscreen) answer(form, "silkscreen", silkscreen, "board setup");
  if (castellated) answer(form, "castellated", "Yes", "board");
  if (platedEdge) answer(form, "edgePlating", "Yes", "board setup");
  // The holes that the panel adds count towards the finest ones, too, so they are told together
  // with the board's own and the source names both.
  const ownHoles = build && panelHoles(build);
  if (finest || ownHoles) {
    const source = ownHoles ? "board; panel" : "board";
    form.lines.push({ label: "Finest", value: joined([finest, ownHoles], "; "), source });
  }
  if (vias) form.lines.push({ label: "Vias", value: vias.join(", "), source: "board" });
  if (unprinted) {
    const refs = sortedNames(unprinted);
    const value = `References that the silkscreen doesn’t show: ${firstOf(refs)}`;
    form.lines.push({ label: "Not printed", value, source: "board", short: `References: ${fewOf(refs)}` });
  }
}

/** A fab that doesn't offer the board's finish leaves it open. */
function finishToChoose(form: Form, board: BoardFab | null): void {
  // Called when the profile has no finish. One that the board's setup gives and the fab offers is
  // answered as it is; otherwise nothing is answered and there is something to do, which names the
  // board's finish if it has one.
  const own = finishOfBoard(form.fab, board?.stackup);
  const asked = finishLabel(board?.stackup);
  const text = "Surface finish: not chosen in the profile";
  if (own !== null) answer(form, "finish", own, "board setup");
  else if (asked === null) todo(form, `${text}.`, "Finish unset");
  else todo(form, `${text}; the board’s setup asks for ${asked}.`, `Finish unset, board asks for ${asked}`);
}

/**
 * Answers the impedance question and then the stackup question. The early returns leave out both
 * the rest and the stackup.
 */
function impedanceControl(form: Form, input: NotesInput, targets: readonly Target[]): void {
  const { profile, board, sources } = input.profile;
  const { layers, impedance, stackup } = profile;
  const { call, name, stackups, capabilities } = form.fab;
  const range = capabilities.impedance;
  // Below four layers an impedance that nobody ordered needs no answer.
  if (layers < 4 && !impedance) return;
  // If the fab's range were 4 to 32 layers, a two layer board with impedance ordered would get
  // "Not offered (4–32 L)". Where the fab gives no range, the request is answered like that of a
  // board with more layers.
  if (layers < 4 && range) {
    const counts = `${range.min}–${range.max}`;
    const value = `Requested, but ${call} controls impedance on ${counts} layer boards only`;
    answer(form, "impedance", value, `profile; ${name} capabilities`, `Not offered (${counts} L)`);
    return;
  }
  // KiCad leaves “Impedance controlled” unticked: that alone is nobody's “No”.
  const isChosen = sources.some(({ field, from }) => field === "impedance" && from === "profile");
  // Targets that the design sets come first; the names of KiCad's classes are a stand-by for when
  // there are none.
  const asking = targets.length > 0 ? targets.map(({ name }) => name) : askingClasses(input);
  if (!impedance && !isChosen && asking.length > 0) {
    // Begins in lower case because it serves twice: capitalized as the answer, and after a colon
    // in the action.
    const text = "not chosen in the profile, though net classes ask for an impedance";
    answer(form, "impedance", capitalize(text), "profile; net classes", "Not chosen");
    todo(form, `Impedance control: ${text}: ${firstOf(asking)}.`, "Impedance control unset");
  } else answer(form, "impedance", impedance ? "Yes" : "No", "profile");
  // A fab without a list of stackups gets no answer about one.
  if (stackups === null) return;
  if (stackup === null) answer(form, "stackup", "Not chosen: the form’s default", "profile", "Default");
  else if (board?.match?.exact && board.match.template === stackup) {
    // Said only when the match is exact and is the very template chosen. A near match, or an exact
    // one with another template, gives just the name.
    answer(form, "stackup", `${stackup} (matches the board’s dielectrics)`, "profile; board stackup", stackup);
  } else answer(form, "stackup", stackup, "profile", stackup);
}

/** KiCad's net classes that are named for an impedance, without those that the plan frees of it. */
function askingClasses({ controlled, namedForOhms }: NotesInput): string[] {
  // A freed row gives its KiCad class name. Names that ask for an impedance are then kept unless
  // they are among these.
  const free = (controlled ?? []).flatMap((row) => (isFree(row) ? row.kicad : []));
  return namedForOhms.filter((name) => !free.includes(name));
}

interface Target {
  /** "USB 90 Ω differential ±15%". */
  name: string;
  /** The same, with how its lines are drawn. */
  value: string;
}

/** What the design asks of its lines; null when the layout plan can't be read. */
function targetsIn({ controlled, design, profile: { board } }: NotesInput): Target[] | null {
  // Returned before the classes that the design names are looked at, so an unreadable plan gives
  // null even if there are some.
  if (!controlled) return null;
  const planned = controlled.flatMap((row) => {
    if (!row.target || isFree(row)) return [];
    const name = `${row.kicad || row.id} ${targetText(row.target)}`;
    return { name, value: joined([name, drawnAs(row, board?.names)], ", ") };
  });
  // These classes have no row with a drawn width here, so their name serves as the full value as
  // well.
  const named = (design?.named ?? []).map(({ cls, target }) => `${cls} ${targetText(target!)}`);
  return [...planned, ...named.map((name) => ({ name, value: name }))];
}

/** With the dielectrics that their widths were figured on. */
function controlledLines(form: Form, input: NotesInput, targets: Target[] | null): void {
  // Three outcomes: an unreadable plan gives something to do, a plan without targets gives that or
  // nothing, and targets give one line with all of them.
  const { profile, board } = input.profile;
  if (!targets) {
    const text = "The layout plan can’t be read: tell the fab yourself which lines have an impedance to hold.";
    todo(form, text, "Controlled lines unknown");
    return;
  }
  if (targets.length === 0) {
    // Once the design has a list of named classes, an empty list of targets is final and nothing
    // is added. Before that, the classes that ask are told as still to come, provided that
    // impedance control is ordered.
    const asking = input.design?.named ? [] : askingClasses(input);
    if (!profile.impedance || asking.length === 0) return;
    const text = `Controlled lines: those of ${firstOf(asking)} are told here once the design’s checks have run.`;
    todo(form, text, "Controlled lines unknown");
    return;
  }
  // A gap of 0.2 mm with a permittivity of 4.1 reads "0.2 mm of εr 4.1"; one without a
  // permittivity gives its thickness alone.
  const plies = board?.stackup?.gaps.map(({ thickness, er }) =>
    joined([`${round4(thickness)} mm`, er !== null && `of εr ${er}`], " "),
  );
  form.lines.push({
    label: "Controlled lines",
    value: joined(
      [
        ...targets.map(({ value }) => value),
        plies && `figured on ${plies.join(", ")}`,
        !profile.impedance && "impedance control isn’t ordered",
      ],
      "; ",
    ),
    source: "net classes; board stackup",
    short: joined([targets.map(({ name }) => name).join(", "), !profile.impedance && "not ordered"], "; "),
  });
}

const targetText = ({ mode, ohms, tolerance }: NonNullable<ControlledClass["target"]>): string =>
  `${ohms} Ω${mode === "diff" ? " differential" : ""} ${toleranceText(tolerance)}`;

/**
 * Describes one class's lines in the order size, layers, ground and miss. The last two are about
 * the drawn size, so without a size they are left out, while the layers are still told.
 */
function drawnAs(line: ControlledClass, names?: OwnNames): string {
  const { target, width, pair, layers, beside, besideMax, missed } = line;
  const single = width !== null && `${width} mm wide`;
  const size = target?.mode === "diff" ? pair && `${pair.width} mm wide, ${pair.gap} mm apart` : single;
  // besideMax has three states. With ground 0.15 mm beside the line, a besideMax of 0.4 adds "0.4
  // mm on its other side", null adds "on one side only", and undefined adds nothing, which the
  // condition below sees to.
  const farther = typeof besideMax === "number" ? `, ${round4(besideMax)} mm on its other side` : " on one side only";
  const ground =
    size &&
    typeof beside === "number" &&
    `with ground ${round4(beside)} mm beside it${besideMax === undefined ? "" : farther}`;
  const off = size && typeof missed === "number" && `(that comes to ${missed.toFixed(1)} Ω)`;
  return joined([size, layers && `on ${layers.map((layer) => layerLabel(layer, names)).join(", ")}`, ground, off], " ");
}

function orderNumber(form: Form, { markers }: NotesInput): void {
  const { fab } = form;
  const marker = orderMarker(fab);
  // A fab without a marker gets no line about order numbers. Otherwise the line is always there,
  // and only a marker found in the board's text adds something to do.
  if (marker === undefined) return;
  const since = rulesOf(fab).get("P-50")?.since;
  const value = `Not printed: ${fab.call} stopped printing order numbers in ${since}; do not add ${marker}`;
  form.lines.push({ label: "Order number", value, source: "P-50", short: "No" });
  if (markers.includes(marker)) {
    todo(form, `Remove ${marker} from the board: ${fab.call} asks that it not be added (P-50).`, `Remove ${marker}`);
  }
}

/** However well an antenna is solved, its resonance and its match are only known from a board. */
function antennas({ lines }: Form, { antennas, design }: NotesInput): void {
  // Antennas that can't be solved and don't sit in an IC. designFaults leaves unsolvable ones out
  // of its lists, so this line is where they are told.
  const inBodies = (design?.unrun ?? []).flatMap(({ kind, subject, unsolvable }) =>
    kind === "antenna" && unsolvable && subject && !isIc(subject) ? subject : [],
  );
  const names = unique([...antennas.map(({ name }) => name), ...inBodies]);
  if (names.length === 0) return;
  const value = `${firstOf(names)}: measure resonance and match on a first board before more are made`;
  lines.push({ label: "Antenna", value, source: "board", short: `${fewOf(names)}: measure a first board` });
}

const ONLY_THE_PERSON = "Only the person can replace them, and is asked first; or name another folder";

/**
 * Tells the state of the files in four steps: those in the project, older ones elsewhere, a
 * preview, and none at all. The last is told only when there is no preview either.
 */
function orderFiles(form: Form, input: NotesInput): void {
  const { filesFault, written, preview, profile } = input;
  // Bare boards are ordered with the Gerbers alone.
  const bare = profile.profile.assembly.type === "none";
  // Applied to the changed and the missing files as well, so a bare board isn't held up by a BOM
  // or a placement file that nobody sends.
  const sent = (paths: readonly string[]) => paths.filter((path) => !bare || path.endsWith(".zip"));
  const files = sent(input.files);
  const label = form.fab.order.fields.files ?? "Order files";
  const source = "order files";
  if (files.length > 0) {
    form.lines.push({ label, value: files.join(", "), source });
    const theirs = firstOf(sent(input.filesChanged));
    const gone = firstOf(sent(input.filesMissing));
    // Stale files have to be written anew in any case, so nothing else is told of them: their
    // missing files and the findings of their making are passed over.
    if (filesFault) {
      const kept = theirs && ` Made elsewhere or changed by hand, and so put into the trash first: ${theirs}.`;
      todo(form, `Order files: ${filesFault}; write them again.${kept}`, "Order files stale");
    } else {
      if (gone) todo(form, `Order files: no longer there: ${gone}; write them again.`, "Order files incomplete");
      if (theirs) {
        // A copied project has its files, and not the record of how they were made.
        const doubt = "made elsewhere, copied or changed by hand, so Vesk can’t tell whether they are of this board";
        // With a record of the writing, or for a person, the advice is to write again. An agent
        // without such a record is told that only the person can replace the files.
        const mayReplace = written !== null || !input.toAgent;
        const way = mayReplace
          ? "Write them again, which puts these into the trash first, or check them yourself."
          : `${ONLY_THE_PERSON}, or check them yourself.`;
        todo(form, `Order files: ${doubt}: ${theirs}. ${way}`, "Order files unverified · write them again");
      } else if (written?.placements === 0 && !bare)
        form.missing.unshift({
          text: "No part would be assembled: the BOM and the placement file are empty.",
          short: "No parts to assemble",
        });
      // Put ahead of each finding when files were changed, because the findings are about the
      // files as they were written. It is joined to the text without a test, so it has to be a
      // text even when nothing was changed.
      const before = theirs && "Before the order files were changed: ";
      // The DRC's errors are named above.
      const isTold = ({ rule }: FabFinding) => rule === UNROUTED && input.design?.open;
      // The unrouted finding is dropped only when the design has a count of open connections above
      // zero. If the design can't be read, or has none, the finding stays.
      const found = written?.findings.flatMap((one) => (isTold(one) ? [] : asAction(one))) ?? [];
      form.missing.push(...found.map((action) => ({ ...action, text: before + action.text })));
    }
  }
  const older = firstOf(input.filesElsewhere);
  if (older) {
    const text = `Order files of the board as it was before are still there: ${older}. Write them again, or delete them.`;
    todo(form, text, `Older order files: ${fewOf(input.filesElsewhere)}`);
  }
  if (preview) {
    const short = sent(preview.files).join(", ");
    form.lines.push({
      label: `${label} (preview)`,
      value: `${short} in Vesk’s cache (${preview.folder})`,
      source,
      short,
    });
    const text = "Order files: a preview in Vesk’s cache; write them into the project from Fab › Order files.";
    todo(form, text, "Order files: preview only");
  } else if (files.length === 0) {
    const where = place(input, "Fab › Order files", "fab_outputs");
    todo(form, `Order files: not written yet (${where}).`, "Order files not written");
    const [other] = input.otherPlots;
    if (other) {
      const text = `The order files’ folder holds plots not known to be Vesk’s: ${firstOf(input.otherPlots, 6)}.`;
      todo(form, `${text} ${ONLY_THE_PERSON}.`, `Other plots in ${posix.dirname(other)}/`);
    }
  }
}

/**
 * Gives a list of one or none, so that flatMap drops what is mere information. A warning loses its
 * severity; only an error keeps it.
 */
const asAction = ({ severity, text, short }: FabFinding): NoteAction[] =>
  severity === "info" ? [] : [{ text, ...(short && { short }), ...(severity === "error" && { severity }) }];

/** What is against the panel and no question to the fab. The order files' findings may name it, too. */
function panelFaults({ fab, missing }: Form, { panelFindings, build }: NotesInput): NoteAction[] {
  const found = panelFindings.filter((one) => !toConfirm(fab, one)).flatMap(asAction);
  // For a panel edited since it was built, only the reworded text is kept. The severity and the
  // short text go, as the fault may be gone by now.
  const faults = build?.edited ? found.map(({ text }) => ({ text: beforeEdits(text) })) : found;
  return faults.filter(({ text }) => !isListed({ missing }, text));
}

/**
 * Compares whole texts, so a finding that was reworded or given a prefix counts as another one.
 */
const isListed = ({ missing }: Pick<Form, "missing">, text: string): boolean =>
  missing.some((told) => told.text === text);

/**
 * One row for each rule, in the order in which the rules first turn up, with the text of the first
 * finding.
 */
function rulesToConfirm(fab: Fab, findings: readonly FabFinding[], assembledPanel: boolean): NoteLine[] {
  const texts = new Map<string, string>();
  for (const found of findings)
    if (toConfirm(fab, found) && !texts.has(found.rule!)) texts.set(found.rule!, found.text);
  // An assembled panel raises this question even without a finding, if the fab has the rule. A
  // finding's own text goes before this general one.
  if (assembledPanel && hasRule(fab, "P-53") && !texts.has("P-53")) {
    const doubt = `${fab.call} does not say officially whether it takes it; check the placement preview in the order.`;
    texts.set("P-53", `One placement file for the whole panel (<ref>_<board>): ${doubt}`);
  }
  return [...texts].map(([id, value]) => ({
    label: id,
    value,
    source: id,
    ...(TOPIC.has(id) && { short: TOPIC.get(id) }),
  }));
}
