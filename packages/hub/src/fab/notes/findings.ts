// What the design's checks and analyses found, as things to see to before ordering. They keep nobody from it: whoever
// orders may know better.

import { plannedPinTitle } from "@gavrovesk/protocol/kicad/plannedpin";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { partErrorsText } from "@gavrovesk/protocol/kicad/reports";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { allOf, clipLine, firstFew, joined, labelled, plural } from "@gavrovesk/protocol/text";
import type { PlannedNetStatus } from "@gavrovesk/protocol/wire/library";
import type { JudgedAnalysis, UncheckedNeed, UnrunAnalysis } from "@gavrovesk/protocol/wire/sim";
import type { CopperAntenna } from "../../em/printed.js";
import type { DesignCheck, DesignFindings } from "../../hub/findings.js";
import { IN_KICAD } from "../gap.js";
import { fewOf } from "../rules.js";
import { type Form, type NotesInput, place, todo } from "./form.js";

/** Where the person sees it, and by which tool an agent does. */
type Seen = readonly [where: string, tool: string];

/**
 * The satisfies clause makes the compiler demand an entry for each DesignCheck, so designFaults
 * can look a check up without a fallback.
 */
const CHECKS = {
  ERC: ["Review", "checks_run"],
  DRC: ["Review", "checks_run"],
  "Layout rules": ["Review", "layout_check"],
  Impedance: ["Review", "impedance_check"],
} as const satisfies Record<DesignCheck, Seen>;

/**
 * Keyed by the kind of analysis, for one without a setup of its own: seenOf puts Simulate in place
 * of the first text when there is a setupId.
 */
const ANALYSES = {
  bench: ["Simulate", "sim_run"],
  feed: ["Layout › Impedance", "em_result"],
  antenna: ["Layout › RF", "em_result"],
  thermal: ["Simulate", "thermal_run"],
} as const satisfies Record<JudgedAnalysis["kind"], Seen>;

/**
 * Takes a judged analysis as well as one that has not run, which has no `last`. A feed without a
 * setup and without a run gives "Layout › Impedance" and em_run; once it has a run that is not
 * stale, the tool is em_result. A bench keeps sim_run either way.
 */
function seenOf({ kind, setupId, last }: UnrunAnalysis & Partial<JudgedAnalysis>): Seen {
  const [where, tool] = ANALYSES[kind];
  // em_result only tells what there is.
  const isToRun = (!last || last.status === "stale") && tool === "em_result";
  return [setupId ? "Simulate" : where, isToRun ? "em_run" : tool];
}

/** What the design as it is now is not known to pass. */
interface Unknown {
  /**
   * The long name goes into the action's text and the short one into its summary; notKnown writes
   * both.
   */
  name: string;
  short: string;
  seen: Seen;
}

/**
 * Adds to the form in the order in which things are to be read, so moving a block moves its entry
 * in the notes. What is known to be wrong is told at once; what is merely not known is gathered in
 * lists and told near the end, one entry for each list.
 */
export function designFaults(form: Form, input: NotesInput): void {
  if (!input.design) {
    const text = "What the checks and analyses of the design found can’t be read: look at Review and Simulate.";
    todo(form, text, "Checks unknown · see Review");
    return;
  }
  const {
    errors,
    offTarget,
    overloaded,
    shells,
    conflicts,
    noPads,
    choices,
    open,
    ofParts,
    oldFills,
    mayBeMore,
    analyses,
    emerge,
  } = input.design;
  // True when one of the antennas printed in the board's copper goes by this subject, which keeps
  // an IC's antenna in the list below.
  const isOfCopper = (subject: string) => input.antennas.some(({ subjects }) => subjects.includes(subject));
  // A radio module's antenna is matched inside it: no analysis of the board's copper can be made of it.
  const unrun = input.design.unrun.filter(
    ({ kind, subject = "", unsolvable }) =>
      !unsolvable && (kind !== "antenna" || !isIc(subject) || isOfCopper(subject)),
  );
  // Three lists for what has no valid result: it can be run now, it needs EMerge first, or it is
  // running already. Checks and analyses share them, and notKnown turns each list into a single
  // entry.
  const unknown: Unknown[] = [];
  const barred: Unknown[] = [];
  const running: Unknown[] = [];
  // An analysis without a setup can't be found in the running set, so it counts as not running.
  const runs = ({ setupId }: UnrunAnalysis) => setupId !== null && input.design!.running.has(setupId);
  // Only feeds and antennas wait for EMerge; a bench or a thermal analysis goes to `unknown`
  // whether or not it is installed.
  const toRun = ({ kind }: UnrunAnalysis) => (!emerge && (kind === "feed" || kind === "antenna") ? barred : unknown);
  for (const [check, count] of errors) {
    const seen: Seen = CHECKS[check];
    // A count that is no number means there is no result: a truthy one says that the check is
    // running, a falsy one that nothing is known. A count of zero is a pass and adds nothing.
    if (typeof count !== "number") (count ? running : unknown).push({ name: check, short: check, seen });
    else if (count > 0) {
      // Parts, old fills and unconnected items are told of the DRC alone. The other checks get
      // empty values, so that the same lines below can word them all.
      const [own, old, loose] = check === "DRC" ? [ofParts, oldFills, open] : [[], 0, 0];
      const least = check === "DRC" && mayBeMore ? "at least " : "";
      // KiCad and Review count them apart.
      const opens = loose > 0 && plural(loose, "unconnected item");
      // The count includes the unconnected items. With 5 found and 2 of them loose this says 3
      // errors, and `besides` adds the 2 items; with 2 found and both loose it names the items
      // here, and `besides` is false.
      const found = `${check}: ${least}${count > loose || !opens ? plural(count - loose, "error") : opens}`;
      const besides = count > loose && opens;
      const byFills = old > 0 && `${old} of them by old zone fills, which are made anew for the order files`;
      const why = [...own.map((each) => `${each.count} for ${each.short}`), old > 0 && `${old} by old zone fills`];
      // Errors that a part is meant to have are still told, but they don't make the entry an
      // error.
      const meant = sum(own.map((each) => (each.isMeant ? each.count : 0)));
      // The last argument sets the severity. With 6 found, 3 of them meant and 2 by old fills, 6 >
      // 5 and it is an error; with 5 found it would be a plain entry. Unconnected items stay in
      // the count and so do make it one.
      todo(
        form,
        `${joined([found, joined([partErrorsText(own), byFills, besides], "; ")], ", ")} (${place(input, ...seen)}).`,
        joined([found, ...why, besides, seen[0]], " · "),
        count > meant + old,
      );
    }
  }
  if (offTarget > 0) {
    const found = `Impedance: ${plural(offTarget, "line")} outside the tolerance`;
    todo(form, `${found} (${place(input, ...CHECKS.Impedance)}).`, `${found} · ${CHECKS.Impedance[0]}`);
  }
  if (overloaded.length > 0) {
    const seen = CHECKS["Layout rules"];
    const text = `Tracks, vias or pours too small for the recorded currents: ${firstFew(overloaded, NETS_NAMED, ", ")}`;
    todo(form, `${text} (${place(input, ...seen)}).`, `Too thin for its current: ${fewOf(overloaded)} · ${seen[0]}`);
  }
  // One entry for each shell, since each is a place of its own to redraw.
  for (const { shell, nets } of shells) {
    const text = `Only solder mask keeps ${firstFew(nets, NETS_NAMED, ", ")} off ${shell}`;
    const advice = "Draw the tracks there anew, round it.";
    const seen = CHECKS["Layout rules"];
    todo(form, `${text} (${place(input, ...seen)}). ${advice}`, `${fewOf(nets)} under ${shell} · ${seen[0]}`);
  }
  if (conflicts > 0) {
    const text = `The board is connected otherwise than its schematic: ${plural(conflicts, "warning")} of the DRC`;
    const advice = `Update the board from the schematic ${IN_KICAD}.`;
    todo(form, `${text} (${place(input, ...CHECKS.DRC)}). ${advice}`, "Connected unlike the schematic · Review");
  }
  if (noPads.count > 0) {
    // The DRC also tells of those that are connected to nothing.
    const pins = `${plural(noPads.count, "connected pin")} of ${fewOf(noPads.refs)}`;
    const text = `No pad for ${pins}: the footprint lacks it`;
    const advice = "Choose another footprint, unless other pads of the part have the net.";
    todo(form, `${text} (${place(input, ...CHECKS.DRC)}). ${advice}`, `No pad for ${pins} · Review`);
  }
  for (const { name, text } of choices) {
    const where = place(input, "Brief", "brief_get");
    todo(form, `${name}, not as the Brief has it: ${text} (${where}).`, `${name} not as chosen · Brief`);
  }
  unmadeNets(form, input, input.design.unmade);
  // An analysis gets at most one entry from the chain of conditions below, and the first that
  // holds wins: failed, then stale, unjudged, doubted, uncounted, warned. Changing their order
  // changes what is told of a run to which several apply.
  for (const analysis of analyses) {
    const { setupId, name, failed, failedWith, doubted, unjudged, uncounted, last } = analysis;
    const [seen, isStale] = [seenOf(analysis), last.status === "stale"];
    const named = joined([setupId, name], " ");
    const short = setupId ?? name;
    // A run that broke off has no other verdict.
    const verdict = last.verdict !== "Failed" && last.verdict;
    const found = joined([named, verdict], ", ");
    // Told besides whatever the chain below says. The warning branch leaves out runs that have
    // this, so that a warning is not told twice.
    if (last.outlived) {
      const text = `${named} (${place(input, ...seen)}): ${last.outlived.map(({ text }) => text).join(" ")}`;
      todo(form, text, joined([short, verdict, seen[0]], " · "));
    }
    // A failure comes before staleness: a failed run stays an error after the design has changed,
    // and only its wording says that it is out of date. A stale run that had not failed is merely
    // listed as one to run.
    if (failed) {
      const what = `${found}${labelled(" with ", failedWith)} (${place(input, ...seen)})`;
      const text = isStale
        ? `Failed, and not run again since the design or the setup changed: ${what}.`
        : `Failed: ${what}.`;
      todo(form, text, joined([`${short} failed`, verdict, isStale ? "out of date" : seen[0]], " · "), true);
    } else if (isStale) (runs(analysis) ? running : toRun(analysis)).push({ name: named, short, seen });
    else if (unjudged) {
      const text = `A check could not be judged: ${found} (${place(input, ...seen)}).`;
      todo(form, text, `${short} not judged · ${seen[0]}`);
    } else if (doubted) {
      const text = `Passed, with doubts about the result: ${found} (${place(input, ...seen)}).`;
      todo(form, text, `${short} in doubt · ${seen[0]}`);
    } else if (uncounted) {
      // Names em_match instead of the tool in `seen`, as it is the match that is lacking and not
      // the run.
      const text = `Not judged with its match: ${found} (${place(input, seen[0], "em_match")}).`;
      todo(form, text, `${short} not judged with its match · ${seen[0]}`);
    } else if (last.status === "warn" && !last.outlived) {
      const text = `With a warning: ${found} (${place(input, ...seen)}).`;
      todo(form, text, joined([`${short} warns`, verdict, seen[0]], " · "));
    }
  }
  // The antennas that already have an analysis, judged or still to run. Without this list, an
  // antenna in the copper would be told a second time as having none.
  const subjects = [...analyses, ...unrun].flatMap(({ kind, subject }) => (kind === "antenna" && subject) || []);
  const unplanned = input.antennas.filter((antenna) => !antenna.subjects.some((one) => subjects.includes(one)));
  const antennas: Unknown[] = [];
  // Antennas without an analysis are given the shape of an unrun one, so that one loop sorts both
  // kinds.
  for (const analysis of [...unrun, ...unplanned.map(unasked)]) {
    const { kind, setupId, name } = analysis;
    const one = { name: joined([setupId, name], " "), short: setupId ?? name, seen: seenOf(analysis) };
    // Running comes first. An antenna then goes to its own list even without EMerge, because its
    // entry also warns of detuning; the rest are sorted by toRun.
    (runs(analysis) ? running : kind === "antenna" ? antennas : toRun(analysis)).push(one);
  }
  notKnown(
    form,
    input,
    "No antenna analysis known",
    "No antenna analysis",
    antennas,
    emerge ? DETUNED : DETUNED + NO_EMERGE,
  );
  notKnown(form, input, "Still running when these notes were made", "Still running", running);
  notKnown(form, input, "To run on the design as it is now", "To run", unknown);
  notKnown(form, input, "Can’t run yet", "Needs EMerge", barred, NO_EMERGE);
  openQuestions(form, input, input.design.questions);
  uncheckedNeeds(form, input, input.design.unchecked);
}

/**
 * For the long texts; the short ones leave the number to fewOf.
 */
const NETS_NAMED = 8;

const PLANNED_SHOWN = 8;

function unmadeNets(form: Form, input: NotesInput, nets: readonly PlannedNetStatus[]): void {
  if (nets.length === 0) return;
  // Only the first eight nets are told with a pin; the rest follow by name. Each net must have at
  // least one pin that isn't "ok", since the first such pin is read without a check. With three of
  // them off, the net shows the first and "+2".
  const told = nets.slice(0, PLANNED_SHOWN).map(({ name, pins }) => {
    const off = pins.filter(({ state }) => state !== "ok");
    return `${name} (${plannedPinTitle(off[0]!)}${off.length > 1 ? `, +${off.length - 1}` : ""})`;
  });
  const text = `Planned, and otherwise in the schematic: ${allOf([...told, ...nets.slice(PLANNED_SHOWN).map(({ name }) => name)])}`;
  const short = `${fewOf(nets.map(({ name }) => name))} not as planned · Nets`;
  todo(form, `${text} (${place(input, "Nets", "connections_get")}). Mend the schematic or the plan.`, short);
}

/** Of the others the Brief has the texts. */
const NEEDS_QUOTED = 8;

/**
 * The first eight items are quoted, each clipped to 80 characters, and later ones are given by id
 * alone, so a long Brief can't swamp the notes.
 */
const quoted = (items: readonly Pick<UncheckedNeed, "id" | "text">[]): string =>
  allOf(items.map(({ id, text }, i) => (i < NEEDS_QUOTED ? `${id} “${clipLine(text, 80)}”` : id)));

/** The design goes by a guess there. */
function openQuestions(form: Form, input: NotesInput, questions: DesignFindings["questions"]): void {
  if (questions.length === 0) return;
  const text = `Not answered yet: ${quoted(questions)} (${place(input, "Brief", "brief_get")}).`;
  todo(form, text, `${fewOf(questions.map(({ id }) => id))} not answered · Brief`);
}

/** Such as a size, a quantity, or what the board must not have. */
function uncheckedNeeds(form: Form, input: NotesInput, needs: readonly UncheckedNeed[]): void {
  if (needs.length === 0) return;
  const text = `Needs that nothing here checks: ${quoted(needs)} (${place(input, "Brief", "brief_get")}).`;
  todo(
    form,
    `${text} Compare the design with them yourself.`,
    `No check for ${fewOf(needs.map(({ id }) => id))} · Brief`,
  );
}

/**
 * Without a setupId it can't count as running, and without a `last` seenOf sends an agent to
 * em_run.
 */
const unasked = ({ name }: CopperAntenna): UnrunAnalysis => ({ kind: "antenna", setupId: null, name });

/**
 * Begins with a space because notKnown puts the reason straight after its full stop. NO_EMERGE
 * does too, and can so be added to this one.
 */
const DETUNED = " The board’s size, ground and thickness can move an antenna’s resonance by over 10%.";

const NO_EMERGE = " It needs EMerge, which isn’t installed.";

function notKnown(
  form: Form,
  input: NotesInput,
  why: string,
  short: string,
  all: readonly Unknown[],
  reason = "",
): void {
  // Callers pass their lists without looking whether they are empty; an empty one adds no entry.
  if (all.length === 0) return;
  // Gathers the places (index 0) and the tools (index 1) apart, without repeats. A bench and a
  // thermal analysis give "Simulate" once and both of their tools.
  const [where, tools] = [0, 1].map((i) => allOf(unique(all.map(({ seen }) => seen[i]!))));
  const text = `${why}: ${allOf(all.map(({ name }) => name))} (${place(input, where!, tools!)}).${reason}`;
  todo(form, text, `${short}: ${fewOf(all.map((one) => one.short))}`);
}
