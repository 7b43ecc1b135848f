// Whether a design is fit to be laid out at all (LW-001 to LW-004), and what its board already holds.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type Finding, netWithoutPad, problemTexts } from "@gavrovesk/protocol/kicad/reports";
import type { RuleSeverity } from "@gavrovesk/protocol/layout/status";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder, plainOrder } from "@gavrovesk/protocol/order";
import { footprintOnBoard } from "@gavrovesk/protocol/swap";
import { joined, labelled, percent, plural } from "@gavrovesk/protocol/text";
import { faultyNet, isUndriven } from "../../design/ercfindings.js";
import { pinNets } from "../../design/schedit/changes.js";
import { isNetConflict, isRenaming, renamedOn } from "../../kicad/renamed.js";
import { fittedRefs, type LayoutFacts } from "../context.js";
import type { LayoutRecord } from "../model.js";
import { rule } from "../rules.js";
import { ercOf, findingAt, findingName, findingPad, findingRef, findingText, opensOf, parityOf } from "./reports.js";
import { courtyardsOf, outlineOf, partsOf } from "./survey.js";
import { RANK, severityOf, tellOnce, type Verdicts } from "./verdicts.js";
import { NO_BOARD } from "./words.js";

/** From this share of its parts on, a board counts as placed. */
const PLACED = 0.95;

/**
 * Gathers the facts about the design and its board and runs the rules on ERC, footprints, parity
 * and board format, each of which skips itself with a reason when its input is absent. A design
 * without a netlist counts as zero parts and nets, and the board is described only where one was
 * read.
 */
export function checkReady(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord) {
  const { netlist, design, major, board, checks } = facts;
  const { parts = [], nets = [] } = netlist ?? {};
  // Parts without a sheet share the empty name, so together they add one sheet to the count.
  const sheets = new Set(parts.map(({ sheet }) => sheet ?? "")).size;
  const counts = [`${plural(parts.length, "part")} (${fittedRefs(facts).size} fitted)`, plural(nets.length, "net")];
  out.fact("Design", [...counts, plural(sheets, "sheet")].join(", "));
  out.fact("Board", design.pcb === null ? "none" : joined([design.pcb, major !== null && `KiCad ${major}`], ", "));
  ercErrors(out, facts, layout);
  footprintsLoad(out, facts, layout);
  parity(out, facts, layout);
  boardFormat(out, facts);
  if (board) describeBoard(out, facts, board);
  if (checks?.problems.length) out.fact("Checks", problemTexts(checks.problems));
}

/**
 * Tells one hit per cause rather than one per finding, so that a single missing flag does not fill
 * the list.
 */
function ercErrors(out: Verdicts, facts: LayoutFacts, { decisions }: LayoutRecord) {
  const erc = ercOf(facts);
  if (typeof erc === "string") return out.skip("LW-001", erc);
  const errors = erc.filter(({ severity }) => severity === "error");
  // Mistyped pins join the missing flag only if ERC reports such a flag as well. Otherwise they
  // stay under their own type.
  const lacksFlags = errors.some(({ type }) => type === NO_FLAG);
  const causeOf = (finding: Finding) => (lacksFlags && isMistyped(finding) ? NO_FLAG : finding.type);
  const nets = facts.netlist ? pinNets(facts.netlist) : new Map<string, string>();
  // A decision may name a finding by its parts or by its net. The name by parts is kept wherever a
  // decision already uses it, or that waiver would stop matching.
  const waived = new Set(decisions.flatMap(({ names = [] }) => names));
  const nameOf = (finding: Finding) => {
    const net = isUndriven(finding) ? faultyNet(finding, nets) : undefined;
    const byPart = findingName(finding); // as older waivers have it
    return net === undefined || waived.has(byPart) ? byPart : `${finding.type} ${net}`;
  };
  // The cause with the most findings comes first, and equal counts go by name, so the order stays
  // the same between runs.
  const causes = [...groupBy(errors, causeOf)].sort(
    ([a, ofA], [b, ofB]) => ofB.length - ofA.length || plainOrder(a, b),
  );
  for (const [cause, all] of causes) {
    // This is never empty: a cause is either the finding's own type or the missing flag, and the
    // latter is given only when an error of that type exists. The first element can therefore be
    // read without a check.
    const found = all.filter(({ type }) => type === cause);
    const [mistyped] = all.filter(({ type }) => type !== cause);
    const { description, items, file } = found[0]!;
    const first = items[0]?.description ? ` (first: ${items[0].description}${labelled(", ", file)})` : "";
    const more = mistyped
      ? `; and ${plural(all.length - found.length, "pin")} of passive parts, which their symbols call inputs (first: ${findingRef(mistyped)})`
      : "";
    const text = `ERC ${cause}: ${plural(found.length, "error")}: ${description}${first}${more}`;
    // The names include the mistyped pins, so a waiver has to cover these too, although the text
    // counts them apart.
    out.hit("LW-001", cause, text, { names: unique(all.map(nameOf)), repeats: all });
  }
  // Types are counted here, not causes. Three undriven power pins and two mistyped resistor pins
  // make one hit, but the fact says 5 errors in 2 types.
  const types = new Set(errors.map(({ type }) => type)).size;
  out.fact("ERC", errors.length > 0 ? `${plural(errors.length, "error")} in ${plural(types, "type")}` : "no errors");
}

const NO_FLAG = "power_pin_not_driven";

/**
 * Such a pin has the cause of a missing power flag: the drawing doesn't say what drives the
 * net. An IC's input may float.
 */
const isMistyped = (finding: Finding): boolean =>
  finding.type === "pin_not_driven" && /^(?:R|C|L|FB|F|D|LED)\d/.test(findingRef(finding) ?? "");

/**
 * Each text continues a sentence that begins with the footprint's id, hence the leading colon or
 * space. The entry for "none" is empty because the branches for that state write their own
 * sentence.
 */
const NOT_READ = {
  unread: ": Vesk can't read a library of this format",
  "missing-lib": ": the library is missing",
  "not-found": " is not in its library",
  none: "",
};

/**
 * Sorts the fitted parts whose footprint did not load into three groups: those with no footprint
 * anywhere, those whose board copy can stand in, and those known on the board alone. Only the
 * first group, and parts whose board copy is absent or another footprint, get a hit of their own;
 * the rest are told together as info.
 */
function footprintsLoad(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord) {
  const { health, netlist, board } = facts;
  if (!health) return out.skip("LW-002", "Parts health needs kicad-cli and the library index.");
  const fitted = fittedRefs(facts);
  const wanted = new Map(netlist?.parts.map(({ ref, footprint }) => [ref, footprint]));
  const copies: { name: string; reason: string }[] = [];
  const unnamed: { name: string; own: string }[] = [];
  const embedded = new Map(board?.footprints().map(({ reference, libId }) => [reference, libId]));
  // Sorting a copy leaves the health list as it was. Natural order puts R2 before R10, which also
  // decides which part the summaries below call the first.
  for (const { ref, footprint: state } of health.toSorted((a, b) => naturalOrder(a.ref, b.ref))) {
    if (!fitted.has(ref) || state === "ok") continue;
    // An empty footprint field falls back to these words as well, so the sentence still has a
    // subject.
    const id = wanted.get(ref) || "its footprint";
    const reason = `${id}${NOT_READ[state]}`;
    const own = embedded.get(ref);
    // The order of the branches matters: a part without a footprint in the design has no id to
    // compare, so it must be dealt with before the board's copy is checked against one.
    if (state === "none" && own !== undefined) unnamed.push({ name: ref, own });
    else if (state === "none") out.hit("LW-002", ref, `${ref} has no footprint.`, { names: ["none"] });
    else if (!isSameFootprint(own, id))
      out.hit("LW-002", ref, `${reason}, and the board has no copy.`, { names: [id] });
    else copies.push({ name: ref, reason });
  }
  tellOnce(
    out,
    layout,
    ["LW-002", "embedded copies"],
    copies,
    ([first, ...others]) =>
      others.length > 0
        ? `The copies embedded in the board are used for ${others.length + 1} parts, the first ${first!.name}: ${first!.reason}.`
        : `${first!.reason}; the copy embedded in the board is used.`,
    () => ({ severity: "info" }),
  );
  tellOnce(
    out,
    layout,
    ["LW-002", "on the board alone"],
    unnamed,
    ([first, ...others]) =>
      `${others.length > 0 ? `${others.length + 1} parts have a footprint on the board alone, the first: ` : ""}${footprintOnBoard(first!.name, first!.own)}`,
    () => ({ severity: "info" }),
  );
}

/** Libraries are renamed and copied, and their footprints keep their names. */
const isSameFootprint = (a: string | undefined, b: string) => a !== undefined && footprintName(a) === footprintName(b);

/**
 * Drops the library, so "Resistor_SMD:R_0402" becomes "R_0402". An id without a colon stays whole,
 * since indexOf gives -1 and the slice then starts at 0.
 */
const footprintName = (id: string) => id.slice(id.indexOf(":") + 1);

/**
 * Captures the board's footprint first and the symbol's second; slightOf compares the two.
 */
const MISMATCH = /^(.+) doesn't match footprint given by symbol \((.+)\)/;
const REMARK = /\bfield '(?:Description|Datasheet)'/i;

/**
 * Weighs each difference between board and schematic, groups them by cause and tells each cause
 * once. Slight differences get a cause of their own, so they can't hide a serious one of the same
 * KiCad type.
 */
function parity(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord) {
  const { pcb, sch } = facts.design;
  if (pcb === null)
    return out.skip("LW-003", "No board yet: open the PCB Editor in KiCad’s project window, which creates it.");
  const compared = sch === null ? "No schematic." : parityOf(facts, "Parity");
  if (typeof compared === "string") return out.skip("LW-003", compared);
  // The renamed nets are worked out only if some finding is a net conflict; otherwise an empty map
  // serves.
  const renamed = compared.some(isNetConflict) ? renamedOn(facts) : new Map<string, string>();
  // The name prefers the pad, as in "U3.1", then the part. A finding with neither is named by its
  // type and its position in the list, counted from 1.
  const named = compared.map((finding, i) => {
    const part = findingRef(finding);
    const name = findingPad(finding) ?? part ?? `${finding.type} ${i + 1}`;
    const slight = slightOf(facts.board, finding, renamed);
    const severity = slight ? "info" : paritySeverity(facts.board, finding);
    return { finding, slight, severity, name, part, at: findingAt(finding), cause: slight?.cause ?? finding.type };
  });
  // The gravest come first, so that the first of each group is also its worst. The text quotes
  // that one, and the severity of the whole group is read from it.
  named.sort((a, b) => RANK[b.severity] - RANK[a.severity]);
  for (const [cause, all] of groupBy(named, (each) => each.cause))
    tellOnce(
      out,
      layout,
      ["LW-003", cause],
      all,
      ([first, ...others]) => {
        const { finding, slight } = first!;
        const count = others.length > 0 ? `${others.length + 1} differences${slight?.words ?? ""}, the first: ` : "";
        return `${finding.type}: ${count}${findingText(finding)}`;
      },
      (left) => ({ severity: left[0]!.severity, repeats: left.map(({ finding }) => finding) }),
    );
  out.fact("Parity", compared.length > 0 ? plural(compared.length, "item") : "in step");
}

const partOf = (board: BoardFile | null, finding: Finding) =>
  board ? partsOf(board).get(findingRef(finding) ?? "") : undefined;

/**
 * The cause under which a difference is only noted, since it changes nothing. Among a hundred footprints from a renamed
 * library nobody would see the one that is another footprint.
 */
function slightOf(
  board: BoardFile | null,
  finding: Finding,
  renamed: ReadonlyMap<string, string>,
): { cause: string; words: string } | null {
  // A renamed net is tried first, then a renamed library. Both keep KiCad's type in the cause,
  // while logos and remarks of whatever type share a single one.
  const { type, description } = finding;
  if (isRenaming(finding, renamed)) return { cause: `${type} (name)`, words: " in the net's name alone" };
  const [, own, wanted] = MISMATCH.exec(description) ?? [];
  // "Old:R_0402" against "New:R_0402" differs in the library alone, while "Old:R_0402" against
  // "Old:R_0603" goes on as a real mismatch.
  if (own !== undefined && isSameFootprint(own, wanted!))
    return { cause: `${type} (library)`, words: " in the library's name alone" };
  // A part that can't be found on the board is no logo: its pad count is then undefined, not 0.
  const isLogo = type === "extra_footprint" && partOf(board, finding)?.pads.length === 0;
  return isLogo || REMARK.test(description)
    ? { cause: "remarks", words: " that change neither the circuit nor the order" }
    : null;
}

/**
 * A part that is missing, or a pad on another net, makes another circuit, though KiCad calls it a warning. How much
 * another footprint or field weighs, or a part without nets that no symbol stands for, is the project's to say; so is a
 * pin without a pad, unless its net does not reach the part at all.
 */
function paritySeverity(board: BoardFile | null, finding: Finding): RuleSeverity {
  // Severity is "error" unless one of the exceptions below applies, and then the severity comes
  // from severityOf.
  const { type } = finding;
  // Names are unescaped here and again below, so that both sides of the comparison are spelled
  // alike.
  const nets = new Set(partOf(board, finding)?.pads.flatMap(({ net }) => (net ? unescapeNet(net) : [])));
  const isDrawing = type === "extra_footprint" && nets.size === 0;
  const unpadded = netWithoutPad(finding);
  // An empty name means a pin without a net. If U1 has pads on GND and VCC, a missing pad on GND
  // is spare, but one on RESET is an error, as that net reaches no pad of the part.
  const isSpare = unpadded !== undefined && (unpadded === "" || nets.has(unescapeNet(unpadded)));
  return isDrawing || isSpare || type.endsWith("mismatch") ? severityOf(finding) : "error";
}

/**
 * Tells a board that is too old apart from one whose version is merely not among those written.
 * The first needs saving in a newer KiCad; the second can still be read and checked.
 */
function boardFormat(out: Verdicts, { board, major }: LayoutFacts) {
  if (!board || major === null) out.skip("LW-004", NO_BOARD);
  else if (isOlder(major)) out.hit("LW-004", "board", OLDER_BOARD);
  else if (!rule("LW-004").params.writes.includes(major))
    out.hit(
      "LW-004",
      "board",
      `KiCad ${major} board: Vesk writes KiCad ${major} boards once its KiCad ${major} format check passes; reads and checks work now.`,
    );
}

/**
 * Only versions below the lowest written one count as older. A version above the whole list is not
 * older and gets the other message.
 */
const isOlder = (major: number) => major < Math.min(...rule("LW-004").params.writes);

const OLDER_BOARD =
  "The board was saved by a KiCad older than 9: open it in KiCad 9 or later and save it once. Vesk writes it then.";

/** Why a board's parts can't be judged: up to KiCad 7 their references were texts, which are not read. */
export const lacksReferences = ({ board, major }: LayoutFacts): string | null =>
  major !== null && isOlder(major) && board?.footprints().every(({ reference }) => reference === "")
    ? "The board's parts can't be read before it is saved once in KiCad 9 or later."
    : null;

/**
 * States what the board already holds and, from the same numbers, which phases could be adopted
 * instead of done again.
 */
function describeBoard(out: Verdicts, facts: LayoutFacts, board: BoardFile) {
  const { copper } = board.layers;
  const { box } = outlineOf(board);
  out.fact("Copper", `${copper} layers (${copperLayers(copper).join(", ")})`);
  out.fact("Outline", box ? `${(box.x2 - box.x1).toFixed(1)} × ${(box.y2 - box.y1).toFixed(1)} mm` : "none");

  const fitted = fittedRefs(facts);
  const footprints = board.footprints();
  // A part counts as inside by its own position, not by its extent, so one that hangs over the
  // edge may still count. Without an outline nothing is inside.
  const inside = footprints.filter(({ reference, at }) => fitted.has(reference) && box && boxHolds(box, at)).length;
  // A design without fitted parts has a share of 0, which avoids a division by zero and keeps it
  // from being offered as placed. With 38 of 40 parts inside the share is 0.95, just enough.
  const share = fitted.size > 0 ? inside / fitted.size : 0;
  const locked = footprints.filter((footprint) => footprint.locked).length;
  // Where references can't be read the count would be a misleading zero, so the reason takes its
  // place.
  out.fact(
    "Placed",
    lacksReferences(facts) ??
      `${inside} of ${plural(fitted.size, "fitted part")} inside the outline (${percent(share)}); ${locked} locked`,
  );

  const items = copperItems(board);
  const vias = items.filter(({ kind }) => kind === "via").length;
  // If DRC gave no answer the unconnected count is left out rather than shown as 0.
  const open = opensOf(facts);
  const routed = `${plural(items.length - vias, "segment")}, ${plural(vias, "via")}`;
  out.fact("Routed", joined([routed, typeof open !== "string" && plural(open.length, "unconnected item")], ", "));

  const classes = facts.classes.map(({ name }) => name);
  out.fact("Net classes", classes.join(", ") || "Default");
  out.fact("Courtyards", `${courtyardsOf(board).length}`);
  // Each entry stands only if its condition holds. Routing is offered as soon as there is any
  // copper, and is called fully or partly routed only when the open connections are known.
  const adoptable = [
    classes.some((name) => name !== "Default") && "Net classes (non-Default classes in the project)",
    copper >= 2 && `Layers (${copper} copper)`,
    box && "Outline and edges (an outline exists)",
    share >= PLACED && "Floorplan and Placement (95% or more placed)",
    items.length > 0 &&
      `Routing${typeof open === "string" ? "" : ` (${open.length === 0 ? "fully" : "partly"} routed)`}`,
  ];
  out.fact("Adoption", joined(adoptable, "; ") || "nothing to adopt");
}
