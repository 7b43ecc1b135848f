// Proposes a profile from what the board and the panel settings say, with a sentence on the source of every value.

import { FINISH_LABEL, type Finish } from "@gavrovesk/protocol/fabs";
import { unique } from "@gavrovesk/protocol/lists";
import { round4 } from "@gavrovesk/protocol/rounding";
import { allOf, lowerFirst, plural } from "@gavrovesk/protocol/text";
import type { AssemblyType, BoardFab, FabProfile, ProfileSource, TemplateMatch } from "@gavrovesk/protocol/wire/fab";
import type { StackupTemplate } from "@gavrovesk/tline/fab/template";
import { isFor, matchFabTemplate } from "../matching.js";
import { type Fab, inferFab, tierLabel } from "../registry.js";
import { ouncesOf, stackupTemplate, USUAL_THICKNESS } from "../stackups.js";
import type { CopperSide } from "./copper.js";
import { offeredAssembly, offeredThickness } from "./patch.js";

/** What a seed is read from. */
export interface SeedBasis {
  /** Null when it can't be read. */
  board: BoardFab | null;
  /** That of panel settings which an older version saved. */
  panelAssembly: AssemblyType | null;
}

/**
 * A proposed value, where it comes from and the sentence that tells so. `take` in `seedProfile`
 * splits it into the profile's value and an entry of the sources.
 */
type Seed<Value> = [value: Value, from: ProfileSource["from"], text: string];

/** By KiCad's names for them, in lower case. */
const KICAD_FINISHES: ReadonlyMap<string, Finish> = new Map([
  ["enig", "enig"],
  ["immersion gold", "enig"],
  ["hal snpb", "hasl"],
  ["hal lead-free", "hasl-lead-free"],
  ["osp", "osp"],
  ["ht_osp", "osp"],
  ["immersion silver", "immersion-silver"],
  ["immersion tin", "immersion-tin"],
  ["enepig", "enepig"],
]);

/** For the given fab, else for the one that the board names. The sources tell what the board names either way. */
export function seedProfile(basis: SeedBasis, given?: Fab): { profile: FabProfile; sources: ProfileSource[] } {
  const { board } = basis;
  // Needed even when a fab is given, because `why` goes into the source of the fab field.
  const { fab: inferred, why } = inferFab(board);
  const fab = given ?? inferred;
  const layers = board?.copperLayers ?? 2;
  // The board's own match counts only if this fab has that template. Otherwise the match is made
  // without the board's stackup, by layers and thickness, so a board that matches one fab's
  // template gets another fab's own when that fab is given.
  const match =
    board?.match && stackupTemplate(fab, board.match.template)
      ? board.match
      : matchFabTemplate(fab, null, layers, board?.thickness ?? USUAL_THICKNESS);
  const template = match ? stackupTemplate(fab, match.template) : undefined;
  const copper = board?.stackup?.copper ?? [];
  const innerOz = template?.innerOz ?? 0.5;

  const sources: ProfileSource[] = [];
  // Records the source as a side effect, so the sources come in the order in which the profile
  // below is written.
  const take = <Value>(field: ProfileSource["field"], [value, from, text]: Seed<Value>): Value => {
    sources.push({ field, from, text });
    return value;
  };
  // The first and last copper layers are the outer ones. `weightOf` takes the ounces from the
  // first of them and names both thicknesses if they differ.
  const outer: Seed<number> =
    copper.length > 0 ? weightOf([copper[0]!, copper.at(-1)!], "outer") : [template?.outerOz ?? 1, "default", "1 oz"];
  // Worked out for two layers as well, but taken further down only above two, so such a board gets
  // neither an inner weight nor a source for it.
  const inner: Seed<number> =
    copper.length > 2
      ? weightOf(copper.slice(1, -1), "inner")
      : [innerOz, "default", `${innerOz} oz (${(template ?? fab).name})`];
  // The thickness comes before the stackup because it decides whether the template may stay. The
  // template is handed over just for an exact match, whose nominal then becomes the thickness.
  const thickness = seedThickness(board, fab, match?.exact ? template : undefined);
  // A template that isn't for the proposed thickness is dropped, so a seed never pairs the two
  // wrongly. `match` stays as it is, and the stackup's source then says that no template of that
  // thickness was found.
  const fitting = template && isFor(template, thickness[0]) ? match : null;
  const profile: FabProfile = {
    fab: take("fab", [fab.id, onBoard(why), why ?? "None named on the board"]),
    layers: take("layers", [
      layers,
      onBoard(board),
      board ? `${layers} copper layers on the board` : "No board: 2 layers",
    ]),
    thickness: take("thickness", thickness),
    stackup: take("stackup", [
      fitting?.template ?? null,
      onBoard(board && fitting),
      match && !fitting
        ? `No ${fab.name} template of ${thickness[0]} mm for ${layers} layers`
        : stackupText(board, fab, layers, match),
    ]),
    outerOz: take("outerOz", outer),
    innerOz: layers > 2 ? take("innerOz", inner) : null,
    finish: take("finish", seedFinish(board, fab)),
    impedance: take("impedance", seedImpedance(board)),
    assembly: {
      type: take("assembly.type", seedAssembly(basis, fab)),
      sides: take("assembly.sides", seedSides(board)),
    },
    quantity: take("quantity", [null, "default", "Not set"]),
  };
  return { profile, sources };
}

/**
 * KiCad's name is compared in lower case; null and names outside the table give null.
 */
const finishOf = (kicadName: string | null): Finish | null =>
  KICAD_FINISHES.get(kicadName?.toLowerCase() ?? "") ?? null;

/** The finish that the board's setup asks for, by its name in a profile where it has one. "User defined" names none. */
export function finishLabel(stackup: BoardFab["stackup"] | undefined): string | null {
  // "Immersion gold" gives the label of "enig", "Hard gold" stays as it is, and "User defined"
  // gives null like a finish that isn't set.
  const named = stackup?.finish ?? null;
  const own = finishOf(named);
  return own ? FINISH_LABEL[own] : named === "User defined" ? null : named;
}

/**
 * The finish that is ordered as the board's setup names it, since no profile can hold it, such as "Hard gold". A fab
 * whose own list we know doesn't offer it.
 */
export function finishOfBoard(fab: Fab, stackup: BoardFab["stackup"] | undefined): string | null {
  const asked = finishLabel(stackup);
  // The assertion holds because `asked` can't be a text without a stackup.
  return fab.capabilities.typical && asked !== null && !finishOf(stackup!.finish) ? asked : null;
}

/**
 * Any truthy value counts as found, so a null board, match or reason gives "default".
 */
const onBoard = (found: unknown) => (found ? "board" : "default");

function seedThickness(board: BoardFab | null, fab: Fab, exact: StackupTemplate | undefined): Seed<number> {
  if (!board) return [USUAL_THICKNESS, "default", `${USUAL_THICKNESS} mm`];
  const own = round4(board.thickness);
  // The nominal is what the fab's form asks for: a board that totals 1.58 mm and exactly matches a
  // template of 1.6 mm is ordered as 1.6 mm.
  if (exact) return [exact.thickness, "board", `${exact.name}’s nominal; the board’s stackup totals ${own} mm`];
  const offered = fab.capabilities.thickness.join(", ");
  // Without an exact match the total goes to the nearest thickness on offer: 1.55 mm becomes 1.6
  // mm where 1.2 and 1.6 mm are listed.
  return [offeredThickness(fab, own), "board", `The board’s ${own} mm, to ${fab.call}’s nearest (${offered} mm)`];
}

function stackupText(board: BoardFab | null, fab: Fab, layers: number, match: TemplateMatch | null): string {
  // The cases run from no match through an exact and a nearest one to an assumed one. An exact
  // match must be told first, since the later texts list differences.
  if (!match) return fab.stackups ? `No ${fab.name} template for ${layers} layers` : "No templates for this fab";
  const gaps = board?.stackup?.gaps.map(({ thickness }) => round4(thickness)) ?? [];
  const listed = gaps.length > 0 ? ` (${gaps.join(" / ")} mm)` : "";
  if (match.exact) return `The board’s dielectrics match ${match.template}${listed}`;
  if (!match.assumed) return `Closest to the board’s dielectrics${listed}: ${match.differences.join("; ")}`;
  const why = match.differences.map(lowerFirst).join("; ");
  return `${fab.call}’s ${layers > 2 ? "default" : "template"} for ${layers} layers (${why})`;
}

function weightOf(copper: readonly number[], where: CopperSide): Seed<number> {
  // From millimetres to micrometres with one decimal: 0.0175 becomes 175 and then 17.5. Equal
  // thicknesses are named once.
  const listed = allOf(unique(copper.map((thickness) => Math.round(thickness * 1e4) / 10)));
  // The weight is that of the first layer given, though the text may list several. `otherWeights`
  // finds the layers that differ from it once the profile exists.
  return [ouncesOf(copper[0]!), "board", `${listed} µm ${where} copper on the board`];
}

function seedFinish(board: BoardFab | null, fab: Fab): Seed<Finish | null> {
  const named = board?.stackup?.finish;
  if (!named) return [null, "default", "Not set on the board (copper finish “None”)"];
  const finish = finishOf(named);
  const text = `The board’s copper finish: ${named}`;
  // A finish that the fab offers is the one case with a value. The two below both give null and
  // differ in their source: "board" where the order can still carry the board's own name for it,
  // "default" where the finish is simply not available.
  if (finish && fab.capabilities.finishes.includes(finish)) return [finish, "board", text];
  if (finishOfBoard(fab, board.stackup) !== null) return [null, "board", text];
  return [null, "default", `${text} (not a ${fab.name} option)`];
}

function seedImpedance(board: BoardFab | null): Seed<boolean> {
  // Without a stackup there is no tick to read, so impedance control starts as off.
  if (!board?.stackup) return [false, "default", "No stackup on the board"];
  const { impedance } = board.stackup;
  return [impedance, "board", `“Impedance controlled” ${impedance ? "ticked" : "not ticked"} in the board’s stackup`];
}

function seedAssembly({ board, panelAssembly }: SeedBasis, fab: Fab): Seed<AssemblyType> {
  if (panelAssembly) {
    // The saved type may be one that this fab doesn't have; then its first one is proposed, and
    // the text names that one, not the saved one.
    const type = offeredAssembly(fab, panelAssembly);
    return [type, "project", `Vesk’s panel settings (.gavrovesk/panel.json): ${lowerFirst(tierLabel(fab, type))}`];
  }
  const usual = fab.services.assembly[0]?.id ?? "none";
  // Most boards get parts.
  if (!board || board.empty) return [usual, "default", "No parts on the board yet"];
  // A board that isn't empty but has nothing to assemble is proposed as bare, unlike an empty
  // board, which gets the fab's first type.
  const count = board.parts.top + board.parts.bottom;
  if (count === 0) return ["none", "board", "No parts to assemble on the board"];
  return [usual, "board", `${plural(count, "part")} to assemble on the board`];
}

function seedSides(board: BoardFab | null): Seed<FabProfile["assembly"]["sides"]> {
  const { top = 0, bottom = 0 } = board?.parts ?? {};
  // No parts at all gives "top": 0 and 0 is top, 3 and 0 is top, 0 and 2 is bottom, 3 and 2 is
  // both.
  const sides = bottom === 0 ? "top" : top === 0 ? "bottom" : "both";
  return [sides, onBoard(board), `${top} on the top, ${bottom} on the bottom`];
}
