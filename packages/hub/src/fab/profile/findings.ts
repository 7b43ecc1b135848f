// Where a profile disagrees with the board or with what its fab offers, and what it still leaves open.

import { FINISH_LABEL, type Finish } from "@gavrovesk/protocol/fabs";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { round4 } from "@gavrovesk/protocol/rounding";
import { allOf, capitalize, plural } from "@gavrovesk/protocol/text";
import type { BoardFab, FabFinding, FabProfile, FabSeverity } from "@gavrovesk/protocol/wire/fab";
import type { StackupTemplate } from "@gavrovesk/tline/fab/template";
import type { BoughtPart } from "../board.js";
import { isFor, matchFabTemplate } from "../matching.js";
import { type Fab, fabOf, numberAdvice, sourcingLabel, sourcingNumber } from "../registry.js";
import { fewOf, firstOf, veskFinding } from "../rules.js";
import { stackupTemplate, templatesOf } from "../stackups.js";
import { boardWeights, COPPER_SIDES, type CopperSide, otherWeights } from "./copper.js";
import { finishLabel, finishOfBoard } from "./seed.js";

/** On contacts that are plugged in and out. */
const LASTING: readonly Finish[] = ["enig", "enepig"];

/**
 * The arguments that `asFinding` spreads into `veskFinding` after the rule and the place, so their
 * order is fixed. The checks yield these bare tuples, and the last text, a shorter wording, may be
 * left out.
 */
type Told = [severity: FabSeverity, text: string, short?: string];
type Found = Generator<Told>;

/**
 * `bottom` are the references of the assembled parts there, `unnumbered` the parts without the number the fab buys by.
 */
export function profileFindings(
  profile: FabProfile,
  board: BoardFab | null,
  bottom: readonly string[] = [],
  unnumbered: readonly BoughtPart[] = [],
): FabFinding[] {
  // An id that the registry doesn't know gives the generic fab, so the checks below then run on
  // that one's data instead of failing.
  const fab = fabOf(profile.fab);
  // Without a board there is nothing to compare the profile with, but `againstFab` still runs and
  // takes the null.
  const onBoard = board ? [...againstBuild(profile, fab, board), ...againstParts(profile, board, bottom)] : [];
  // Bare boards need no part numbers, so `unnumbered` doesn't count for them. `numberFindings`
  // returns finished findings, which is why they aren't mapped through `asFinding` like the
  // others.
  const numbers = profile.assembly.type === "none" ? [] : numberFindings(fab, unnumbered);
  return [...onBoard.map(asFinding), ...numbers, ...[...againstFab(profile, fab, board)].map(asFinding)];
}

const asFinding = (told: Told): FabFinding => veskFinding("F-profile", "settings", ...told);

/**
 * Yields in a fixed order: layers, thickness, dielectrics, impedance, copper, finish, edge
 * contacts. The checks are independent, so one board can get several of them.
 */
function* againstBuild(profile: FabProfile, fab: Fab, board: BoardFab): Found {
  const { layers, thickness, stackup, impedance, finish } = profile;
  const own = board.copperLayers;
  if (layers !== own) {
    yield [
      "error",
      `The profile orders ${layers} copper layers; the board has ${own}.`,
      `Layers ${layers} ≠ board ${own}`,
    ];
  }
  // When the board exactly matches the chosen template, its total may differ from the ordered
  // nominal thickness without being wrong, so the thickness check is skipped.
  const built = board.match?.exact && board.match.template === stackup;
  const [ordered, total] = [round4(thickness), round4(board.thickness)];
  // The margin is a tenth of the ordered thickness, and both sides are rounded so that
  // floating-point noise can't tip a difference that equals it. For 1.6 mm it is 0.16 mm: a
  // stackup of 1.44 mm passes, one of 1.43 mm is told.
  if (!built && round4(Math.abs(ordered - total)) > round4(0.1 * ordered)) {
    const text = `The profile orders ${ordered} mm; the board’s stackup totals ${total} mm.`;
    yield ["warning", text, `Thickness ${ordered} ≠ stackup ${total}`];
  }
  const template = stackup === null ? undefined : stackupTemplate(fab, stackup);
  // An order names a stackup from four layers on; on fewer, only impedance hangs on the dielectric.
  const isNamed = layers >= 4 || impedance;
  // A board of n copper layers has n - 1 dielectrics. Ordering 4 layers for a 2-layer board gives
  // 1 gap against 3, so nothing is compared here; the layer count is told above already.
  const comparable = template && isNamed && board.stackup?.gaps.length === layers - 1;
  const match = comparable && matchFabTemplate(fab, board.stackup, layers, board.thickness);
  // An assumed match doesn't come from the board's dielectrics, so it can't show that the board is
  // built on another template. A match that isn't assumed names the template nearest to the board,
  // whether exact or not.
  if (match && !match.assumed && match.template !== template.name) {
    const text = `The board’s dielectrics ${match.exact ? "match" : "are closest to"} ${match.template}, not ${stackup}`;
    yield [
      "warning",
      `${text}: impedance figured on the board’s stackup will not hold.`,
      `Board’s stackup ${match.exact ? "is" : "is nearer to"} ${match.template}`,
    ];
  } else if (match && !match.exact) {
    const text = `The board’s stackup differs from ${stackup}: ${match.differences.join("; ")}.`;
    yield ["warning", text, `Board’s stackup differs from ${stackup}`];
  }
  // Where this holds, `againstFab` also yields its info that no stackup is chosen; this warning
  // adds what that means for impedance. It stays silent for a fab without templates, where a
  // profile can't name a stackup.
  if (impedance && stackup === null && layers >= 4 && fab.stackups && board.stackup) {
    const text = `Impedance control is ordered without a stackup: on ${fab.call}’s own choice, impedance figured on the board’s stackup may not hold.`;
    yield ["warning", `${text} Send the board’s with the order.`, "Impedance control without a stackup"];
  }
  // Passes the template on so that `copperWeights` can leave to `againstFab` a difference that it
  // tells there.
  for (const side of COPPER_SIDES) yield* copperWeights(side, profile, board, template);
  if (board.stackup?.impedance && !impedance && layers >= 4) {
    const text = "The board’s stackup is marked “Impedance controlled”; the profile orders without impedance control.";
    yield ["warning", text, "Impedance control not ordered"];
  }
  yield* otherFinish(profile, board);
  if (board.fingers.length > 0) {
    // The sentence on wear is added for a chosen finish outside `LASTING`. With no finish chosen
    // there is nothing to warn of yet.
    const wears = finish === null || LASTING.includes(finish) ? "" : ` ${FINISH_LABEL[finish]} wears off in a socket.`;
    const bevel = board.bevel
      ? "with the bevel that the board’s setup asks for"
      : "and a bevel if the socket asks for one";
    const text = `${firstOf(board.fingers)}: contacts on the board’s edge. Order gold fingers, ${bevel}.`;
    yield ["warning", text + wears, `Gold fingers: ${fewOf(board.fingers)}`];
  }
}

/**
 * Yields at most one warning for a side: either that the board's layers differ among themselves,
 * or that their common weight is not the one ordered.
 */
function* copperWeights(side: CopperSide, profile: FabProfile, board: BoardFab, template?: StackupTemplate): Found {
  const ordered = profile[`${side}Oz`];
  const name = `${capitalize(side)} copper`;
  // With 0.5 oz on L2 and 2 oz on L3, an order of 0.5 oz inner copper leaves "L3 2 oz" here.
  // Layers of one common weight leave nothing, even if that isn't the ordered one; that case is
  // handled further down.
  const others = otherWeights(side, profile, board).map(({ layer, oz }) => `${layer} ${oz} oz`);
  if (others.length > 0) {
    const text = `The board’s ${side} copper is not all ${ordered} oz: ${allOf(others)}. The order form has one weight for it: send the board’s stackup with the order.`;
    yield ["warning", text, `${name} not all ${ordered} oz: ${others.join(", ")}`];
    return;
  }
  // From here on the side's layers share one weight, so the first speaks for all. It is undefined
  // where the board doesn't list copper for as many layers as are ordered, and for the inner side
  // of a two-layer board.
  const own = boardWeights(side, profile, board)[0]?.oz;
  // Where the template has the board's weight, it is told that the profile orders another than that.
  if (own === undefined || own === ordered || own === template?.[`${side}Oz`]) return;
  const text = `The profile orders ${ordered} oz ${side} copper; the board’s stackup has ${own} oz.`;
  yield ["warning", text, `${name} ${ordered} oz ≠ board ${own}`];
}

/** A saved profile keeps the finish that the board had when it was saved. */
function* otherFinish({ finish }: FabProfile, { stackup }: BoardFab): Found {
  // The comparison is by label, so a finish that no profile can hold, for which `finishLabel`
  // returns the board's own name, also counts as different. A null on either side is no
  // disagreement.
  const asked = finishLabel(stackup);
  if (finish === null || asked === null || asked === FINISH_LABEL[finish]) return;
  const ordered = FINISH_LABEL[finish];
  const text = `The profile orders ${ordered}; the board’s setup asks for ${asked}.`;
  yield ["warning", text, `Finish ${ordered} ≠ board ${asked}`];
}

function* againstParts({ assembly }: FabProfile, { parts, variants }: BoardFab, refs: readonly string[]): Found {
  const { top, bottom } = parts;
  // A profile of bare boards ends here: the checks on variants, sides and an empty placement
  // matter for assembly alone.
  if (assembly.type === "none") {
    const left = plural(top + bottom, "part is", "parts are");
    if (top + bottom > 0) yield ["info", `Bare boards: ${left} left for hand assembly.`];
    return;
  }
  if (variants) {
    const text = `The design has variants (${firstOf(variants)}), but the BOM and the placement file hold its default one. For another, export both in KiCad.`;
    yield ["warning", text, `Default variant, not ${fewOf(variants)}`];
  }
  const are = (count: number) => plural(count, "assembled part is", "assembled parts are");
  // The count from the board decides whether this is an error; `refs` merely names the parts, so
  // the finding still comes when the caller passes none.
  if (assembly.sides === "top" && bottom > 0) {
    const which = refs.length > 0 ? ` (${firstOf(refs, 8)})` : "";
    const text = `${are(bottom)} on the bottom${which}; the profile assembles the top only.`;
    yield ["error", text, "Bottom parts, top-only assembly"];
  }
  if (assembly.sides === "bottom" && top > 0) {
    yield [
      "error",
      `${are(top)} on the top; the profile assembles the bottom only.`,
      "Top parts, bottom-only assembly",
    ];
  }
  if (top + bottom === 0) {
    const text = "Nothing on the board is fitted for assembly (SMD or through hole, not DNP, in the placement files).";
    yield ["warning", text, "Nothing to assemble"];
  }
}

/** Said before the order files are written, which say it as the same error in the same short text. */
export function numberFindings(fab: Fab, parts: readonly BoughtPart[]): FabFinding[] {
  // No finding at all when every part has its number, so callers needn't check for an empty list
  // first.
  if (parts.length === 0) return [];
  const refs = sortedNames(parts.map(({ ref }) => ref));
  const advice = numberAdvice(
    fab,
    parts.map(({ fields }) => fields),
  );
  const what = `${capitalize(fab.call)} assembles parts by their ${sourcingNumber(fab)}`;
  const text = `${what}: ${plural(refs.length, "part")} without one on the board would be left off (${firstOf(refs, 8)}). ${advice}`;
  // The text names the first 8 references, while `refs` on the finding carries the whole sorted
  // list.
  return [{ ...asFinding(["error", text, `No ${sourcingLabel(fab)}: ${fewOf(refs)}`]), refs }];
}

/**
 * Compares the profile with the fab's own data; the board is used just for the wording and the
 * need of the finish hint.
 */
function* againstFab(profile: FabProfile, fab: Fab, board: BoardFab | null): Found {
  const { layers, thickness, stackup, impedance, assembly, finish, quantity } = profile;
  const { call, capabilities, services } = fab;
  // There is no tier for bare boards or for a type that the fab doesn't list, and then the check
  // on sides is skipped.
  const tier = services.assembly.find(({ id }) => id === assembly.type);
  if (tier && assembly.sides === "both" && !tier.sides.includes("both")) {
    const other = services.assembly.find(({ sides }) => sides.includes("both"));
    const more = other ? `: ${other.label} for both sides` : "";
    yield ["error", `${tier.label} places one side only${more}.`, `${tier.label}: one side only`];
  }
  const range = capabilities.impedance;
  // Both ends of the range are allowed. A fab without a range gets no warning.
  if (impedance && range && (layers < range.min || layers > range.max)) {
    const counts = `${range.min}–${range.max}`;
    const text = `${capitalize(call)} controls impedance on ${counts} layer boards only`;
    yield ["warning", `${text} (capabilities page, checked ${range.checked}).`, `No impedance control (${counts} L)`];
  }
  const ordered = round4(thickness);
  const template = stackup === null ? undefined : stackupTemplate(fab, stackup);
  // Allows 0.01 mm between the nominal and the order: 1.59 mm for a 1.6 mm template passes, 1.58
  // mm is told. The rounding keeps a difference of just 0.01 from counting as more.
  if (template && round4(Math.abs(template.thickness - ordered)) > 0.01) {
    const { name, thickness: nominal } = template;
    yield ["warning", `${name} is ${nominal} mm; the profile orders ${ordered} mm.`, `${name} ${nominal} ≠ ${ordered}`];
  }
  for (const where of ["outer", "inner"] as const) {
    const [made, wanted] = [template?.[`${where}Oz`], profile[`${where}Oz`]];
    // An inner weight of null is a board without inner layers, and a template may leave a weight
    // unstated; neither can be compared.
    if (!template || made === undefined || wanted === null || made === wanted) continue;
    const text = `${template.name} has ${made} oz ${where} copper; the profile orders ${wanted} oz.`;
    yield ["warning", text, `${template.name} ${where} ${made} oz ≠ ${wanted}`];
  }
  if (stackup === null && layers >= 4 && fab.stackups) {
    // The default is looked up for the ordered layers and thickness together, so the text can say
    // "none listed" although the fab has templates for that layer count.
    const flagged = templatesOf(fab).find((one) => one.layers === layers && one.default && isFor(one, thickness));
    yield ["info", `No stackup chosen: ${call}’s form offers its default (${flagged?.name ?? "none listed"}).`];
  }
  if (!capabilities.thickness.includes(thickness)) {
    const among = fab.stackups
      ? `the thicknesses of ${call}’s templates in Vesk’s data`
      : `${call}’s usual thicknesses`;
    yield [
      "info",
      `${ordered} mm is not among ${among} (${capabilities.thickness.join(", ")} mm); check the order form.`,
    ];
  }
  // A null finish is no open question where `finishOfBoard` has an answer: the order then takes
  // the name from the board's setup, which the profile can't hold.
  if (finish === null && finishOfBoard(fab, board?.stackup) === null) {
    const asked = finishLabel(board?.stackup);
    const wish = asked === null ? "" : `; the board’s setup asks for ${asked}`;
    yield ["info", `No surface finish chosen${wish}.`];
  }
  if (quantity === null) yield ["info", "No quantity set."];
}
