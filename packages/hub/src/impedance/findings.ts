// What the check says of one measured line.

import { segmentDistance } from "@gavrovesk/kicad/board";
import { isByPads } from "@gavrovesk/protocol/layout/status";
import { sum, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { atLeast, round1, round2 } from "@gavrovesk/protocol/rounding";
import { capitalize, firstFew, labelled, toleranceText } from "@gavrovesk/protocol/text";
import type {
  ControlledLine,
  ImpedanceFinding,
  LineReport,
  PlaneProblem,
  SectionReport,
  Verdict,
} from "@gavrovesk/protocol/wire/impedance";
import { isOnlyReported } from "../layout/classify.js";
import { isLong, isRunning, LEAST, misses, stretchesOf } from "./stretches.js";
import type { TracedLine } from "./trace.js";
import { place } from "./words.js";

/** A finding, and whether it is that a section could not be solved. */
export interface LineFinding extends ImpedanceFinding {
  /**
   * Set wherever the solver gave no impedance, also on the short or launch sections that only get
   * an info note.
   */
  isUnsolved?: true;
}

/**
 * The line's label is left out here because `lineFindings` puts it on every finding in one place,
 * at the end.
 */
type Said = Omit<LineFinding, "line">;

/** A section with ground on one side only, and its impedance with as near a ground on both. */
export interface BareSide {
  /**
   * `bareSide` reads its ends, layer, width, length and impedance, and counts on `z` being solved.
   */
  section: SectionReport;
  /**
   * The gap to the ground on the side that has it; it sets how far from the track the vias are
   * proposed.
   */
  g: number;
  even: number;
}

/**
 * Gathers what each helper has to say, null meaning nothing, and drops the nulls at the end. An
 * unrouted line gets at most one finding: that its copper is unfinished, or nothing where it has
 * no tracks at all. `bare` comes from the caller, so without it no missing side of ground is told.
 */
export function lineFindings(traced: TracedLine, bare: readonly BareSide[] = []): LineFinding[] {
  const { report, hasTracks } = traced;
  const { line } = report;
  const open = `${line.label}: its copper does not join two pads yet; nothing to measure.`;
  // Made before the list below, though told after the whole line's finding, because `wholeFinding`
  // must know whether a stretch has already raised a warning or an error.
  const stretches = stretchesOf(line, report.sections).map((section) => sectionFinding(line, section, report.verdict));
  // Plane faults and unsolved stretches count too, not just missed impedances. Info notes don't,
  // so a line that is off only through short pieces is still told as a whole.
  const isToldOff = stretches.some((one) => one && one.severity !== "info");
  const said =
    report.status === "unrouted"
      ? [hasTracks ? unmeasured(open) : null]
      : [
          report.open ? unmeasured(`${line.label}: ${openText(report.open)}.`) : null,
          nothingToMeasure(report),
          wholeFinding(traced, bare, isToldOff),
          bareLaunches(report),
          antennaRoom(report),
          narrowPlane(traced),
          overSupply(traced),
          ...stretches,
          ...traced.partnerFaults.map((fault) => partnerFinding(line, fault)),
          ...launchFindings(traced),
          ...report.stubs.map((stub) => stubNote(report, stub)),
          skewNote(report),
        ];
  // Such a line works whatever it measures.
  const most = isOnlyReported(line.nets) ? { severity: "info" as const } : {};
  // `most` is spread after the finding, so it lowers any severity to info while `fault` and `off`
  // stay as they were.
  return said.flatMap((one) => (one ? { ...one, ...most, line: line.label } : []));
}

const note = (text: string, at: Said["at"] = null): Said => ({ severity: "info", text, at });

/**
 * Stays at info severity: the fault code alone marks that there is no figure for the line.
 */
const unmeasured = (text: string): Said => ({ ...note(text), fault: "unmeasured" });

/**
 * Worded to follow a label and a colon, without a full stop, which the caller adds.
 */
export const openText = (open: readonly string[]): string =>
  `no copper joins ${firstFew(open, 4, ", ")} to the rest, which alone is measured`;

/**
 * Speaks only where there is neither an impedance nor a verdict that says yes or no. A verdict
 * with `holds` null, as for a line without a known frequency, has its reason told here as
 * unmeasured; a failing one is left to `wholeFinding`.
 */
function nothingToMeasure({ line, length, coupled, sections, z, whole, verdict }: LineReport): Said | null {
  if (z !== null || (verdict && verdict.holds !== null)) return null;
  if (verdict) return unmeasured(`${line.label}: ${verdict.why}.`);
  const without = `${line.label} has no section to measure`;
  const about = whole === null ? "" : `, at about ${Math.round(whole)} Ω on the whole`;
  const antenna = sections.find((section) => section.antenna !== undefined)?.antenna;
  const inRoom = antenna === undefined ? "" : ` or in ${antenna}'s room without ground`;
  // `every` is also true of an empty list, so a line without any section ends here as well.
  if (sections.every(({ kind }) => kind === "launch"))
    return unmeasured(`${without}: its ${round2(length)} mm lie by its pads and vias${inRoom}${about}.`);
  // A pair can have tracks away from its pads and still no coupled section. `coupled` then tells
  // whether its tracks meet briefly by the pads or, at 0, not at all.
  if (line.pair && !sections.some(({ kind }) => kind === "coupled")) {
    const beside = coupled ? `side by side for ${round2(coupled)} mm only, by its pads` : "nowhere side by side";
    return unmeasured(`${without}: its tracks run ${beside}.`);
  }
  return null;
}

/** What the line as a whole does wrong, together with ground on one side where that is why. */
function wholeFinding(traced: TracedLine, bare: readonly BareSide[], isToldOff: boolean): Said | null {
  const { line, z, sections, verdict } = traced.report;
  // A failed verdict is told here only if no stretch has been told off, so one cause does not give
  // two warnings.
  const isOff = verdict?.holds === false && !isToldOff;
  // Without an impedance for its running part, or with a failed verdict, the line is judged with
  // its pads included, and `bareSide` then counts launch sections too.
  const isWhole = z === null || isOff;
  const cause = bareSide(traced, bare, isWhole);
  // A missing verdict counts as not holding, so the warning stays. Only a verdict that holds
  // brings it down to info.
  const severity = isWhole && !verdict?.holds ? "warning" : "info";
  // Here the verdict is no complaint of its own, so the missing ground is the only thing left to
  // tell, or nothing if there is none.
  if (!isOff) return cause && { ...cause, severity, text: `${line.label}: ${cause.text}` };
  const text = `${line.label}: ${verdict.why}.`;
  if (cause) return { ...cause, severity, text: `${text} ${capitalize(cause.text)}` };
  return { severity, text, at: sections.find((section) => misses(section.z!, line))!.from };
}

/** Room for a via's ring and a little more, in mm. */
const VIA_ROOM = 0.4;
/** A section's places lie on the line between its ends, or as near to it where that bends, in mm. */
const IN_SECTION = 0.3;

/**
 * Goes on from the line's label. `isWhole` where no stretch tells that it misses its target: it counts by its pads,
 * too.
 */
function bareSide(
  { report: { line }, ground, beside, shunted }: TracedLine,
  all: readonly BareSide[],
  isWhole: boolean,
): Omit<Said, "severity"> | null {
  // A side is left out as soon as one shunted place lies within `IN_SECTION` of its section.
  const isFree = ({ section: { from, to } }: BareSide) =>
    !shunted.some((place) => segmentDistance(place, from, to) < IN_SECTION);
  const bare = all.filter((side) => isFree(side) && (isWhole || isRunning(side.section)));
  // The lengths are added up before `isLong` judges them, so several short bare pieces can matter
  // together where none would alone.
  const length = round2(sum(bare.map(({ section }) => section.length)));
  if (!bare[0] || !isLong({ length }, line)) return null;
  const { section, g, even } = bare[0];
  // The mean is weighted by length: 2 mm at 60 Ω and 1 mm at 66 Ω give (120 + 66) / 3 = 62 Ω. The
  // layer, width, gap and `even` in the text are the first section's alone.
  const z = sum(bare.map(({ section }) => section.z! * section.length)) / length;
  const { layer, from: at, w } = section;
  // Half the track's width, the gap to the ground and the via's room add up to a distance from the
  // track's middle, not from its edge.
  const offset = atLeast(w / 2 + g + VIA_ROOM, 1);
  const about = `about ${Math.round(z)} Ω over ${length} mm on ${layer}, first at ${place(at)}, as ground is missing on one side`;
  const missing = `${about}; with ground on both it has ${Math.round(even)} Ω.`;
  const isIn = (place: Point) =>
    bare.some(({ section: { from, to } }) => segmentDistance(place, from, to) < IN_SECTION);
  // Only what stands beside a bare section counts, and a part that stands beside several is named
  // once. If anything is found, the advice is to move it, since proposing vias would be of no use
  // there.
  const inTheWay = unique(beside.flatMap(({ at, what }) => (isIn(at) ? what : [])));
  if (inTheWay.length > 0) {
    const [stands, it] = inTheWay.length === 1 ? ["stands", "it"] : ["stand", "them"];
    return {
      text: `${missing} ${capitalize(firstFew(inTheWay, 3, ", "))} ${stands} beside it, where no ground via finds room: move ${it} or the line.`,
      at,
    };
  }
  // The ready-made call needs a ground net's name; without one only the advice is given. It
  // stitches along the line's first net.
  return {
    text: `${missing} A pour stays there only where ground vias hold it: set some beside the line.`,
    ...(ground && {
      call: `pcb_edit stitch {net: "${ground}", along: {net: "${line.nets[0]}", offset: ${offset}, pitch: 1}}`,
    }),
    at,
  };
}

/**
 * Covers sections with no reference that nobody else reports: those with a `problem` go to
 * `planeFinding`, and those in an antenna's room to `antennaRoom`.
 */
function bareLaunches({ line, sections }: LineReport): Said | null {
  const isBare = ({ structure, problem, antenna }: SectionReport) =>
    structure === "none" && problem === null && antenna === undefined;
  const bare = sections.filter(isBare);
  if (!bare[0]) return null;
  const length = round2(sum(bare.map((section) => section.length)));
  const { from } = bare[0];
  return note(
    `${line.label}: no reference plane under ${length} mm by its pads (a pad's cutout), first at ${place(from)}.`,
    from,
  );
}

function antennaRoom({ line, sections }: LineReport): Said | null {
  const inside = sections.filter(({ antenna }) => antenna !== undefined);
  if (!inside[0]) return null;
  // The length is that of all the sections inside, while the antenna's name and the place are
  // taken from the first.
  const length = round2(sum(inside.map((section) => section.length)));
  const { antenna, from } = inside[0];
  return note(
    `${line.label}: ${length} mm lie in ${antenna}'s own room without ground, as antennas want it, from ${place(from)}.`,
    from,
  );
}

const narrowPlane = ({ report, narrow }: TracedLine): Said | null =>
  narrow &&
  note(
    `${report.line.label}: its plane narrows beside it (an edge or a void within W/2 + 3H) over ${round2(narrow.length)} mm, first at ${place(narrow.at)}.`,
    narrow.at,
  );

const overSupply = ({ report, supplies }: TracedLine): Said | null =>
  supplies.length > 0 ? note(`${report.line.label}: its reference is a supply's plane: ${supplies.join(", ")}.`) : null;

/**
 * The order of the checks matters. A plane problem is told before anything about impedance, a
 * section without structure is left to the notes on the whole line, and only then does a null `z`
 * mean that solving failed.
 */
function sectionFinding(line: ControlledLine, section: SectionReport, whole?: Verdict): Said | null {
  const { label, target } = line;
  const { structure, layer, kind, from: at, z, s, problem } = section;
  const length = round2(section.length);
  const where = `on ${layer} at ${place(at)}`;
  if (problem !== null) return planeFinding(problem, `${label} `, section);
  if (structure === "none") return null;
  if (z === null) {
    const unsolved = note(`${label}: a ${length} mm ${structure} section ${where} could not be solved.`, at);
    // Only a long section away from the pads makes this an error; otherwise it stays a note, still
    // marked `isUnsolved`.
    const isFault = isLong(section, line) && kind !== "launch";
    return {
      ...unsolved,
      ...(isFault && { severity: "error", fault: "unsolved", off: bareOff(section) }),
      isUnsolved: true,
    };
  }
  if (!target || !misses(z, line)) return null;
  if (isRunning(section) && isLong(section, line)) {
    const text = `${label}: ${round1(z)} Ω over ${length} mm ${where}; target ${target.ohms} Ω ${toleranceText(target.tolerance)}`;
    // The 2 widens the tolerance: for 50 Ω at 10% a stretch is far off when it is more than 10 Ω
    // away.
    const far = misses(z, line, 2) ? farOff(whole) : null;
    const fault = far?.isFault && { severity: "error" as const, fault: "far-off" as const };
    // `fault` comes last so that its error replaces the warning. Where the whole line holds it is
    // false, which spreads to nothing, and the warning stays.
    return { severity: "warning", text: text + (far?.told ?? "."), at, off: ohmsOff(line, [section]), ...fault };
  }
  // Launches have their own notes in `launchFindings`, and pieces under 0.1 mm are passed over.
  if (kind === "launch" || section.length < 0.1) return null;
  const which = kind === "uncoupled" ? kind : "short";
  return note(
    `${label}: ${which} section of ${length} mm ${where}, ${round1(z)} Ω${s === null ? "" : ` at S ${s}`}.`,
    at,
  );
}

/** How a stretch that misses its target by more than twice the tolerance is told: a fault, unless the whole line holds. */
export function farOff(whole: Verdict | undefined): { told: string; isFault: boolean } {
  const told = ", beyond twice the tolerance";
  // Without a verdict nothing speaks for the line, so the stretch is a fault.
  return whole?.holds ? { told: `${told}; yet ${whole.why}.`, isFault: false } : { told: `${told}.`, isFault: true };
}

/**
 * Names the pair's second net, as these faults are on the other track. `pair` must be set, so a
 * single line may not have partner faults.
 */
const partnerFinding = (
  { label, pair }: ControlledLine,
  { problem, at, length }: TracedLine["partnerFaults"][number],
) => planeFinding(problem, `${label}: ${pair![1]} `, { from: at, length });

/** By the line's pads it is short, and on two layers other pins' tracks may have to pass there. */
const planeFinding = (problem: PlaneProblem, who: string, where: Pick<SectionReport, "from" | "length">): Said => ({
  severity: isByPads(problem) ? "warning" : "error",
  text: `${who}${problem.text}.`,
  fault: problem.fault,
  off: bareOff(where),
  at: where.from,
});

/** A short gap in a plane may become a little longer with each new fill, and is the same one. */
export const bareOff = ({ length }: Pick<SectionReport, "length">): number => Math.max(LEAST, round2(length));

/** A line sends back the more, the further it is off its target and the longer it is so. */
export const ohmsOff = ({ target }: Pick<ControlledLine, "target">, stretches: readonly SectionReport[]): number =>
  round2(sum(stretches.map(({ z, length }) => Math.abs(z! - target!.ohms) * length)));

/** Where a line, or a pair's other track, lacks its planes. */
export const planeFindings = (
  line: ControlledLine,
  sections: readonly SectionReport[],
  partnerFaults: TracedLine["partnerFaults"],
): Said[] =>
  [
    ...stretchesOf(line, sections).map((section) => sectionFinding(line, section)),
    ...partnerFaults.map((fault) => partnerFinding(line, fault)),
  ].flatMap((found) => (found && isOfPlane(found) ? found : []));

/**
 * Goes by the fault's code and not by severity, since a plane's fault may be a warning or an
 * error.
 */
const isOfPlane = ({ fault }: Said) => fault === "no-plane" || fault === "void" || isByPads({ fault });

const launchFindings = ({ report: { line, launches }, ends }: TracedLine) =>
  ends.map(({ name, at, width, covered, g, ref }, i) => {
    // `ends` and `launches` run in step: the same index must mean the same end of the line in
    // both.
    const { z } = launches[i]!;
    if (z === null || !misses(z, line)) return null;
    const what = `a ${width} mm ${covered ? "track on the pad" : "pad"} over ${ref}`;
    const beside = g === null ? "" : `, ground ${round2(g)} mm beside`;
    return note(`${line.label}: launch at ${name} about ${round1(z)} Ω (${what}${beside}).`, at);
  });

/** A pin at which the line itself ends is where the stub begins; a pair's second net ends at the same parts. */
function stubNote({ line, launches }: LineReport, { length, to, net }: LineReport["stubs"][number]): Said {
  const partOf = (pad: string) => pad.split(".")[0];
  // A stub on a named net is compared by part, any other by exact pad. If the line ends at J1.A6,
  // then J1.A7 counts as an end for a stub with `net`, but as a far pad for one without.
  const isEnd = (pad: string) => launches.some((end) => (net ? partOf(end.pad) === partOf(pad) : end.pad === pad));
  const far = to.filter((pad) => !isEnd(pad));
  const ends = to.filter(isEnd);
  // With pads U1.3, where the line ends, and R5.1, the note says from U1.3 to R5.1. If all the
  // pads are ends there is no far side, so they are all named after "to".
  const from = far.length > 0 ? labelled(" from ", ends.join(", ")) : "";
  const where = from + labelled(" to ", (far.length > 0 ? far : to).join(", "));
  return note(`${line.label}: a ${round2(length)} mm stub${labelled(" on ", net)}${where}.`);
}

function skewNote({ line, skew, coupled, uncoupled }: LineReport): Said | null {
  // Silent both where no skew was measured and where it is exactly 0.
  if (!skew?.mm) return null;
  const time = skew.ps === null ? "" : ` (${skew.ps} ps)`;
  return note(`${line.label}: skew ${skew.mm} mm${time}; coupled ${coupled} mm, apart ${uncoupled} mm.`);
}
