// Whether the plan's class table is complete, sized, and read back by KiCad as it is written (LW-101 to LW-106).

import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { bracketed, firstFew, plural } from "@gavrovesk/protocol/text";
import { SIGNALS } from "../../design/copper/width.js";
import { liveGrounds, mainsNets, PEAK } from "../classify/mains.js";
import { pinWord } from "../classify/names.js";
import { briefCurrents, currentOfNets, interfaceOf, isFree, type ProposedClass } from "../classify.js";
import { clearanceOf, fittedRefs, type LayoutFacts, rowClearance } from "../context.js";
import { classSpacing, maskedSpacing, measuredBy, spacingLimits } from "../ipc.js";
import type { ClassRow, LayoutRecord } from "../model.js";
import { finerThan, valueMismatches } from "../netclasses.js";
import { balancedLines } from "../roles/match.js";
import { topology } from "../roles/topology.js";
import { rule } from "../rules.js";
import { tellOnce, type Verdicts } from "./verdicts.js";
import { NO_BOARD, NO_CLASSES } from "./words.js";

/** The rows that hold each net. */
type Holders = ReadonlyMap<string, readonly { row: ClassRow }[]>;

/**
 * Runs the checks of the class table one after another and writes what they find into `out`. Most
 * of them need only the rows; those that compare with the design also take the netlist, the Brief
 * or the proposal, and pass over or skip their rule where that is absent.
 */
export function checkClasses(
  out: Verdicts,
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
) {
  const { classes: rows } = layout;
  // One entry for each net in each row, so a net that two rows list stays in twice. `coverage`
  // finds double membership by that, and `readback` checks such a net against both rows.
  const held = rows.flatMap((row) => row.nets.map((net) => ({ net, row })));
  const holders = groupBy(held, ({ net }) => net);
  const fitted = fittedRefs(facts);
  // Counts pins on fitted parts only: a net whose other pins sit on parts left unfitted may fall
  // below `minPins`, and then nobody asks for its row. Without a netlist the list is empty.
  const counting = (facts.netlist?.nets ?? [])
    .filter(({ nodes }) => nodes.filter(({ ref }) => fitted.has(ref)).length >= rule("LW-101").params.minPins)
    .map(({ name }) => name);
  // Goes over `counting`, not `held`, so a net in two rows counts once and a net that need not be
  // classed counts not at all. With A and C counting and rows that hold A, A and B, this gives 1
  // of 2.
  const classed = counting.filter((net) => holders.has(net)).length;
  out.fact("Table", `${plural(rows.length, "row")}, ${plural(classed, "net")} classed of ${counting.length}`);
  // That nobody has planned them yet is no fault of the board.
  if (facts.netlist && counting.length > 0 && rows.length === 0) {
    // An empty table gets one answer here instead of a list of all its loose nets, which is why
    // `coverage` is left out. The checks below still run: `unguarded`, for one, can find live
    // grounds and mains nets from the netlist alone.
    if (facts.design.pcb === null) out.skip("LW-101", NO_BOARD);
    else out.hit("LW-101", "table", NO_CLASSES, { severity: "warning" });
  } else coverage(out, facts, layout, counting, holders, proposal);
  unsized(out, layout);
  overloaded(out, layout, holders, proposal);
  outgrown(out, facts, layout);
  unguarded(out, facts, layout);
  untargeted(out, facts, layout);
  for (const row of rows) sizing(out, row, facts, layout);
  beyondSpacing(out, rows, facts);
  pairsTogether(out, rows, holders, proposal);
  coarseSignals(out, rows, proposal);
  readback(out, facts, held);
  ownValues(out, facts, layout);
  out.fact("KiCad classes", facts.classes.map(({ name }) => name).join(", ") || "Default");
}

/**
 * Looks both ways: for nets that should have a row and have none, and for nets in rows that are
 * held more than once or are gone from the design.
 */
function coverage(
  out: Verdicts,
  { netlist }: LayoutFacts,
  layout: LayoutRecord,
  counting: readonly string[],
  holders: Holders,
  proposal: readonly ProposedClass[],
) {
  if (!netlist) return out.skip("LW-101", "The netlist needs kicad-cli and a schematic.");
  const loose = counting.filter((net) => !holders.has(net)).map((name) => ({ name }));
  tellOnce(out, layout, ["LW-101", "unclassed"], loose, (left) => {
    const proposed = left.map(({ name }) => name + bracketed(proposal.find(({ nets }) => nets.includes(name))?.id));
    const are = plural(left.length, "net is", "nets are");
    return `${are} in no class row: ${firstFew(proposed, 6, ", ")}; in brackets the rows that Vesk proposes.`;
  });
  // Takes all names of the netlist rather than `counting`, so that a net with too few fitted pins
  // isn't called gone when a row lists it.
  const known = new Set(netlist.nets.map(({ name }) => name));
  for (const [net, held] of holders) {
    const ids = held.map(({ row }) => row.id).join(", ");
    const isGone = !known.has(net);
    // Being held twice comes first: a net that is in two rows and also gone gets one hit with a
    // sentence added, not two hits under the same name.
    if (held.length > 1) {
      const text = `${net} is in rows ${ids}; a net is in one row.${isGone ? " It is no longer in the design." : ""}`;
      out.hit("LW-101", net, text, { names: held.map(({ row }) => row.id) });
    } else if (isGone) {
      const text = `${net} is in row ${ids} but no longer in the design.`;
      out.hit("LW-101", net, text, { names: ["gone"], severity: "warning" });
    }
  }
}

function unsized(out: Verdicts, layout: LayoutRecord) {
  const { kinds } = rule("LW-102").params;
  // Only null is a missing current; a row with 0 A passes as set.
  const rows = layout.classes.filter(({ kind, current }) => kinds.includes(kind) && current === null);
  const named = rows.map(({ id, kind }) => ({ name: id, kind }));
  tellOnce(out, layout, ["LW-102", "currents"], named, (left) => {
    const list = left.map(({ name, kind }) => `${name} (${kind})`);
    const have = left.length > 1 ? "have no current: set them" : "has no current: set it";
    return `${firstFew(list, 6, ", ")} ${have} from the datasheets or the Brief's power tree.`;
  });
}

/**
 * A line may have become a supply or a load's since its row was made, as with another transistor: its tracks stay those
 * of a signal, and the rules on copper ask for nothing more.
 */
function overloaded(out: Verdicts, layout: LayoutRecord, holders: Holders, proposal: readonly ProposedClass[]) {
  const { kinds } = rule("LW-102").params;
  const carrying = proposal.filter(({ kind }) => kinds.includes(kind));
  // Goes by the kind that the proposal gives a net, and compares it with the row that the net is
  // in now. The result is told once for all such nets, as a warning.
  const found = carrying.flatMap(({ nets, evidence }) =>
    nets.flatMap((name) => {
      // Takes the net's first row only. A net without a row is left to `coverage`, and a row that
      // has a current is taken as decided, whatever its kind.
      const row = holders.get(name)?.[0]?.row;
      if (!row || row.current !== null || !SIGNALS.has(row.kind)) return [];
      // The colon and space belong to the match, so that VCC doesn't take the evidence line of
      // VCC2. Where no line starts with the net, its bare name stands in; further down only what
      // precedes the first "; " is shown.
      return { name, row: row.id, why: evidence.find((line) => line.startsWith(`${name}: `)) ?? name };
    }),
  );
  tellOnce(
    out,
    layout,
    ["LW-102", "loads"],
    found,
    (left) => {
      const rows = unique(left.map(({ row }) => row)).join(", ");
      const why = left.map((each) => each.why.split("; ")[0]!);
      const [net, its] = left.length > 1 ? ["these nets", "their"] : ["this net", "its"];
      return `A supply’s or a load’s current may run on a signal’s tracks (${rows}): ${firstFew(why, 4, "; ")}. Give ${net} a row with ${its} current.`;
    },
    () => ({ severity: "warning" }),
  );
}

/**
 * The rules on copper go by the rows, whose currents stay as they were when those of the Brief's power tree change. What
 * a function's part has to be able to put out may be more than its nets ever carry.
 */
function outgrown(out: Verdicts, { netlist, brief }: LayoutFacts, { classes }: LayoutRecord) {
  if (!netlist || !brief) return;
  // Empties the functions in a copy, so that only the other currents of the Brief count and the
  // caller's Brief stays as it is.
  const currents = briefCurrents({ ...brief, functions: [] }, netlist);
  const { kinds } = rule("LW-102").params;
  for (const { id, kind, nets, current } of classes) {
    const most = currentOfNets(nets, currents);
    // Rows without a current belong to `unsized`, and an equal or smaller current in the Brief is
    // no finding. A row planned for 2 A whose nets now reach 3 A is told, with `off` at 1.
    if (current === null || !kinds.includes(kind) || !most || most.amps <= current) continue;
    const text = `${id} is planned for ${current} A, less than the ${most.amps} A that the Brief has now (${most.from}): correct one of them.`;
    out.hit("LW-102", id, text, { about: "Brief", off: most.amps - current, severity: "warning" });
  }
}

/**
 * Checks one row's spacing twice: the clearance planned for it against what its voltage needs,
 * then what KiCad's own classes give its nets against that plan. A need of 0 ends both.
 */
function sizing(out: Verdicts, row: ClassRow, facts: LayoutFacts, layout: LayoutRecord) {
  const { id, voltage, kicad } = row;
  const need = classSpacing(voltage);
  if (need > 0) {
    const clearance = rowClearance(row, facts, layout);
    // The small tolerance keeps floating-point rounding from failing a clearance that equals the
    // need.
    if (clearance < need - 1e-9) {
      const masked = maskedSpacing(voltage);
      // Say the need is 0.6 mm, the masked value 0.13 mm and the clearance 0.2 mm: the row is
      // still hit with `off` 0.4, but only as information. Below 0.13 mm, or where there is no
      // masked value, the rule's usual severity holds.
      const isMasked = masked !== null && clearance >= masked - 1e-9;
      const text = `${id} at ${voltage} V needs ${need} mm (IPC-2221 Table 6-1, B2, exposed outer copper); its clearance is ${clearance} mm.`;
      const enough = isMasked ? ` That is enough where solder mask covers its tracks (B4: ${masked} mm).` : "";
      out.hit("LW-103", id, text + enough, {
        names: ["clearance"],
        off: need - clearance,
        ...(isMasked && { severity: "info" }),
      });
    }
    // What isn't in KiCad yet, no check of the board goes by.
    const made = Math.min(...row.nets.map(clearanceOf(facts, { classes: [] })));
    // The lower of plan and masked need, so KiCad may keep less than the plan without a hit as
    // long as the masked value is met. With 0.6 mm planned, 0.13 mm masked and 0.1 mm in KiCad,
    // `off` is 0.03. A row without nets makes `made` infinite and never hits.
    const least = Math.min(clearance, maskedSpacing(voltage) ?? need);
    if (facts.design.pcb !== null && facts.classes.some(({ name }) => name === kicad) && made < least - 1e-9)
      out.hit(
        "LW-103",
        id,
        `${id} at ${voltage} V is to keep ${clearance} mm, and by its classes in KiCad it keeps ${made} mm: write the table into the project.`,
        { names: ["KiCad"], off: least - made, call: "pcb_edit netclasses" },
      );
  }
}

/** What no clearance of a row sees to: it is the same for all at a voltage, and told once. */
function beyondSpacing(out: Verdicts, rows: readonly ClassRow[], { hasSpacingRules }: LayoutFacts) {
  // `spacingLimits` serves as the test and, below, as the text: a voltage for which it returns
  // nothing has no limits to tell.
  const dangerous = rows.filter(({ voltage }) => spacingLimits(voltage, hasSpacingRules));
  for (const [voltage, alike] of groupBy(dangerous, (row) => row.voltage)) {
    const ids = alike.map(({ id }) => id);
    const text = `${ids.join(", ")} at ${voltage} V: ${spacingLimits(voltage, hasSpacingRules)}`;
    // The hit goes under the first row's id, so the order of the rows decides where it appears;
    // the other ids are in `names`.
    out.hit("LW-103", ids[0]!, text, { about: "limits", ...(ids.length > 1 && { names: ids }), severity: "info" });
  }
}

/** Without a voltage, what carries the mains keeps no farther from other copper than a signal does. */
function unguarded(out: Verdicts, { netlist, hasSpacingRules }: LayoutFacts, layout: LayoutRecord) {
  if (!netlist) return;
  const t = topology(netlist);
  const mains = mainsNets(t);
  // Live grounds are told whatever the table says, as a row with a voltage doesn't change what the
  // ground is joined to.
  for (const [ground, { ref, line }] of liveGrounds(t, mains)) {
    const text = `${ground} is live: ${ref} joins it to ${line}, which carries the mains. So is all that hangs there, however few volts it has against ${ground}. What people can touch has to keep 5 mm and more from all of that. ${measuredBy(hasSpacingRules)}`;
    out.hit("LW-103", ground, text, { about: "live", severity: hasSpacingRules ? "info" : "warning" });
  }
  // One row with a voltage is enough for a net, even if another row that holds it has none. Only
  // null counts as unrecorded, so 0 V passes.
  const told = new Set(layout.classes.flatMap(({ nets, voltage }) => (voltage === null ? [] : nets)));
  const found = [...mains].flatMap(([name, { pin }]) => (told.has(name) ? [] : { name, pin: pinWord(pin.node) }));
  tellOnce(out, layout, ["LW-103", "mains voltage"], found, (left) => {
    const nets = firstFew(
      left.map(({ name }) => name),
      6,
      ", ",
    );
    const [carry, their, rows] = left.length > 1 ? ["carry", "their", "rows"] : ["carries", "its", "row"];
    return `${nets} ${carry} the mains, which ${left[0]!.pin} takes in, and no voltage is recorded: ${their} clearance is that of a signal. Give ${their} class ${rows} ${PEAK}.`;
  });
}

function untargeted(out: Verdicts, { netlist }: LayoutFacts, layout: LayoutRecord) {
  const { kinds } = rule("LW-104").params;
  const balanced = netlist && balancedLines(netlist);
  // Every net of the row has to be a balanced line; one that isn't makes the whole row need a
  // target. Without a netlist `balanced` is null, and no row that has nets is exempt this way.
  const isBalanced = ({ kind, nets }: ClassRow) => kind === "diff" && nets.every((net) => balanced?.has(net));
  const rows = layout.classes.filter((row) => kinds.includes(row.kind) && !row.target);
  const exempt = rows.flatMap((row) => {
    if (isBalanced(row)) return `${row.id}, which leads to a balun as the chip's maker draws it`;
    return isFree(row) ? `${row.id}, which works with any on its short way` : [];
  });
  // Else nobody could tell them from rows that were overlooked.
  if (exempt.length > 0) out.fact("No impedance target needed", exempt.join("; "));
  // Uses the same two tests as `exempt`, so each row without a target ends up either in the fact
  // or in the finding. A new ground for exemption has to go into both.
  const named = rows.flatMap((row) => (isFree(row) || isBalanced(row) ? [] : { name: row.id, kind: row.kind }));
  tellOnce(out, layout, ["LW-104", "targets"], named, (left) => {
    const list = left.map(({ name, kind }) => `${name} (${kind})`);
    const lacking = `${firstFew(list, 6, ", ")} ${left.length > 1 ? "have" : "has"} no impedance target`;
    return `${lacking}: set what the interface asks for, or waive this where it asks for none.`;
  });
}

function pairsTogether(out: Verdicts, rows: readonly ClassRow[], holders: Holders, proposal: readonly ProposedClass[]) {
  // First the table against itself: a pair listed in a row must have both its nets in that row.
  for (const { id, nets, pairs } of rows)
    for (const [p, n] of pairs)
      if (!nets.includes(p) || !nets.includes(n))
        out.hit("LW-105", `${p}/${n}`, `Pair ${p} / ${n}: both nets belong in ${id}.`);
  // Then the table against the proposal: pairs that Vesk sees must share a row and be listed
  // there, in either order.
  for (const [p, n] of proposal.flatMap(({ pairs }) => pairs)) {
    const [a, b] = [p, n].map((net) => holders.get(net)?.[0]?.row);
    // A net that no row holds is told by `coverage`, so the pair is passed over here.
    if (!a || !b) continue;
    // Compares the row objects themselves, not their ids. That works because `holders` carries the
    // very objects of `layout.classes`; copying rows on the way would make every pair look split.
    if (a !== b) out.hit("LW-105", `${p}/${n}`, `Pair ${p} / ${n} is split between ${a.id} and ${b.id}.`);
    else if (!isSingleWires(a, [p, n]) && !a.pairs.some((pair) => pair.includes(p) && pair.includes(n)))
      out.hit(
        "LW-105",
        `${p}/${n}`,
        `${p} / ${n} look like a pair; list it in ${a.id}'s pairs, or waive this and say why not.`,
        { severity: "warning" },
      );
  }
}

/**
 * Whether a row was made for two nets alone and pairs them not, as for the two wires of a current loop: that is a
 * decision. Of an interface that needs its pair, such as USB, it may as well be a mistake.
 */
const isSingleWires = ({ kind, nets, pairs }: ClassRow, pair: readonly string[]): boolean =>
  kind !== "diff" &&
  pairs.length === 0 &&
  nets.every((net) => pair.includes(net)) &&
  interfaceOf(pair, [], "diff") === undefined;

/** A row may have been made before the chip's pitch was known, or without the proposal. */
function coarseSignals(out: Verdicts, rows: readonly ClassRow[], proposal: readonly ProposedClass[]) {
  const finer = proposal.find(({ via }) => via);
  // Several rows may share one KiCad class, and a width, clearance or via in any of them keeps the
  // fact back. Without a `finer` row this would match rows on an undefined name, so the next test
  // asks for it first.
  const own = rows.filter(({ kicad }) => kicad === finer?.kicad);
  if (finer && own.length > 0 && own.every(({ width, clearance, via }) => !width && !clearance && !via))
    out.fact("Signals", `the table gives them no width yet; Vesk’s row ${finer.id} proposes ${finer.evidence[0]}`);
}

/** Somebody may have set them in KiCad, and would lose them with the table's next write. */
function ownValues(out: Verdicts, { classes, design, boardRules }: LayoutFacts, layout: LayoutRecord) {
  if (design.pcb === null) return;
  for (const row of layout.classes) {
    const finer = finerThan(row, boardRules);
    if (finer) out.hit("LW-106", row.id, `${row.id}: ${finer}`, { about: "least", severity: "warning" });
  }
  const own = valueMismatches(layout, classes);
  // One hit for all mismatches: the text shows at most four, while `names` carries the full list.
  if (own.length > 0)
    out.hit(
      "LW-106",
      "values",
      `KiCad has other values than the table: ${firstFew(own, 4, "; ")}. Take them into the table (layout_edit class), or write the table into the project.`,
      { names: own, severity: "warning" },
    );
}

function readback(out: Verdicts, facts: LayoutFacts, held: readonly { net: string; row: ClassRow }[]) {
  const { kicadClasses, classSource, design } = facts;
  if (design.pcb === null) return out.skip("LW-106", "No board: KiCad reads classes back through the board.");
  if (!kicadClasses || classSource !== "pcbnew")
    return out.skip("LW-106", "The readback needs the Python bundled with KiCad (pcbnew).");
  // Nets that KiCad's readback doesn't list are left out, so the total in the message counts only
  // those that were read.
  const known = held.filter(({ net }) => kicadClasses.has(net));
  for (const [name, members] of groupBy(known, ({ row }) => row.kicad)) {
    const wrong = members.flatMap(({ net }) => {
      const read = kicadClasses.get(net)!;
      // Only the first class that KiCad reads for a net decides, and an empty list stands for
      // Default. A net of Power read as Power, Default passes; one read with no class is listed as
      // Default.
      return (read[0] ?? "Default") === name ? [] : `${net} (${read.join(",") || "Default"})`;
    });
    if (wrong.length > 0)
      out.hit(
        "LW-106",
        name,
        `KiCad reads ${wrong.length} of ${plural(members.length, "net")} of ${name} otherwise: ${firstFew(wrong, 4, ", ")}. Write the table into the project.`,
        { names: wrong, call: "pcb_edit netclasses" },
      );
  }
}
