// Carries out a part swap on every sheet that draws the part, in memory. The caller proves the answered texts against
// KiCad's netlist before it writes them.

import { pinNumbers } from "@gavrovesk/protocol/kicad/pins";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { bodyOf, overlaps } from "../ops/clear.js";
import { checkSheet, type EditExpectation, editSheet, type PlaceOp, type SheetEditContext } from "../ops.js";
import { SchematicProject, SheetFile } from "../schematic.js";
import { fieldBoxes } from "../sheettexts.js";
import { randomUuid } from "../util.js";
import { symbolOf } from "./connections.js";
import { carriedPads } from "./pinplan.js";
import {
  newSymbol,
  placedUnits,
  planSwap,
  type SwapContext,
  type SwapPlan,
  type SwapRequest,
  setFields,
} from "./plan.js";
import { type MovedPin, type PowerToPlace, swapOnSheet } from "./rewire.js";

export interface SymbolSwap {
  /** The new texts of the sheets that changed. */
  files: Map<string, string>;
  summary: string[];
  expect: EditExpectation[];
  /** Warnings about what the new symbol is drawn over. */
  covered: string[];
  plan: SwapPlan;
}

/** Throws `EditError`, with the reason, when the plan has errors or a sheet can't be changed safely. */
export function swapSymbol(project: SchematicProject, request: SwapRequest, context: SwapContext): SymbolSwap {
  const plan = planSwap(project, request, context);
  if (plan.errors.length) throw new EditError(plan.errors.join(" "));
  const symbol = plan.from === plan.to ? undefined : newSymbol(project, context, plan.to);
  const uuid = context.uuid ?? randomUuid;
  const units = [plan.ref, ...(request.alike ?? [])].flatMap((ref) => placedUnits(project, ref));
  const moved: MovedPin[] = [];
  const covered: string[] = [];
  const files = new Map<string, string>();

  for (const file of plan.sheets) {
    const before = project.sheet(file);
    // Two of the parts may be one symbol, on a sheet used twice.
    const uuids = [...new Set(units.filter((unit) => unit.file === file).map((unit) => unit.uuid))];
    let sheet: SheetFile;
    if (symbol) {
      const rewired = swapOnSheet(before, uuids, { plan, symbol, context, uuid, moved });
      covered.push(...rewired.covered);
      const powered = placePowers(project, files, rewired.sheet, rewired.powers, uuid);
      sheet = textsOff(project, files, before, powered, uuids);
    } else sheet = fieldsOnSheet(before, uuids, plan);
    checkSheet(sheet, before);
    if (sheet.text !== before.text) files.set(file, sheet.text);
  }

  const carry = carriedPads(plan.pins);
  const stacks = stacksOf(plan);
  return {
    files,
    summary: summaryOf(plan, moved),
    expect: plan.refs.map((ref) => ({ kind: "carry", ref, carry, stacks })),
    covered,
    plan,
  };
}

function stacksOf({ newPins }: SwapPlan): string[][] {
  const drawn = new Map<string, Set<string>>();
  // KiCad never joins a pin of this type to a net
  for (const { at = "", unit, number, type } of newPins)
    if (type !== "no_connect") {
      const there = `${unit} ${at}`;
      drawn.set(there, new Set([...(drawn.get(there) ?? []), ...pinNumbers(number)]));
    }
  return [...drawn.values()].flatMap((pins) => (pins.size > 1 ? [[...pins]] : []));
}

/** The sheet with only the plan's field changes. */
export function fieldsOnSheet(sheet: SheetFile, uuids: readonly string[], plan: SwapPlan): SheetFile {
  const edit = new TextEdit(sheet.text);
  for (const uuid of uuids) setFields(edit, symbolOf(sheet, uuid)!, plan, sheet);
  return edit.changed ? new SheetFile(sheet.file, edit.apply()) : sheet;
}

/** Finds other places for texts that the old symbol had beside it, where the new one is drawn over them. */
function textsOff(
  project: SchematicProject,
  done: ReadonlyMap<string, string>,
  before: SheetFile,
  sheet: SheetFile,
  uuids: readonly string[],
): SheetFile {
  const isCovered = (on: SheetFile, uuid: string) => {
    const symbol = symbolOf(on, uuid)!;
    return overlaps(fieldBoxes(symbol), bodyOf(symbol, on.placedLib(symbol))) > 0;
  };
  const covered = uuids.filter((uuid) => isCovered(sheet, uuid) && !isCovered(before, uuid));
  return covered.length > 0 ? edited(project, done, sheet, [], { covered }) : sheet;
}

/** Places power symbols as an edit would, so that they are numbered across the whole project. */
function placePowers(
  project: SchematicProject,
  done: ReadonlyMap<string, string>,
  sheet: SheetFile,
  powers: PowerToPlace[],
  uuid: () => string,
): SheetFile {
  if (!powers.length) return sheet;
  const ops = powers.map((power): PlaceOp => ({ op: "place", ...power }));
  return edited(project, done, sheet, ops, { uuid });
}

function edited(
  project: SchematicProject,
  done: ReadonlyMap<string, string>,
  sheet: SheetFile,
  ops: readonly PlaceOp[],
  context: Partial<SheetEditContext>,
): SheetFile {
  const texts = new Map([...project.sheets].map(([file, { text }]) => [file, done.get(file) ?? text]));
  texts.set(sheet.file, sheet.text);
  const now = new SchematicProject(project.name, project.rootFile, texts, project.variables, project.busAliases);
  const text = editSheet(now, sheet.file, ops, { library: new Map(), ...context }).files.get(sheet.file);
  return text === undefined ? sheet : new SheetFile(sheet.file, text);
}

function summaryOf(plan: SwapPlan, moved: MovedPin[]): string[] {
  const refs = plan.refs.join(", ");
  const changed = plan.from !== plan.to;
  const summary = [changed ? `replaced ${plan.from} with ${plan.to} for ${refs}` : `kept ${plan.from} for ${refs}`];
  const { carry } = plan.pins;
  if (changed && carry.length) summary.push(`pins ${carry.map(({ from, to }) => `${from}→${to}`).join(", ")}`);
  const by = (way: MovedPin["by"]) => moved.filter((pin) => pin.by === way).map((pin) => pin.what);
  const [wired, labelled] = [by("wire"), by("labels")];
  if (moved.length) {
    const ways = [
      wired.length && `${wired.join(", ")} by wire`,
      labelled.length && `${labelled.join(", ")} with labels`,
    ];
    summary.push(`reconnected moved pins ${ways.filter(Boolean).join("; ")}`);
  }
  for (const { name, from, to } of plan.fields) {
    summary.push(to === null ? `removed ${name}` : `${name}: ${from ?? "—"} → ${to}`);
  }
  return summary;
}
