// Edits a schematic sheet by a list of operations, entirely in memory: answers the new text, which is what KiCad itself
// would have saved, and what KiCad's netlist must show once it reads the result. A refused operation throws `EditError`
// and the whole call yields nothing.

import { EditError } from "./errors.js";
import { broughtSupplies } from "./ops/bare.js";
import type { Call } from "./ops/call.js";
import { expectations, promise, refuseFormat, spot, tellUnnumbered } from "./ops/call.js";
import { connect } from "./ops/connect.js";
import { remove } from "./ops/delete.js";
import { disconnect } from "./ops/disconnect.js";
import { junction, label, noConnect, wire } from "./ops/drawing.js";
import { placeFields } from "./ops/fields.js";
import { landings, loneLabels, looksJoined, looseEnds, refuseOverlaps, refuseSharedLabels } from "./ops/landing.js";
import { bendsOf, linksOf, passedLabels, pinlessOf, suppliesOf, takeBackOpen } from "./ops/links.js";
import { NetsNow } from "./ops/nets.js";
import { annotate, checkSheet } from "./ops/numbering.js";
import { offGrid, offSheet, overlaid } from "./ops/offsheet.js";
import { inFewSteps } from "./ops/order.js";
import { move, place, setFields, setFlags } from "./ops/parts.js";
import { settleLone } from "./ops/power.js";
import type { SheetEditContext, SheetEditResult, SheetOp } from "./ops/types.js";
import { draw } from "./ops/wiring.js";
import { firstAtom, type SchematicProject, SheetFile } from "./schematic.js";
import { sheetSyntax } from "./sheetitems.js";
import { randomUuid } from "./util.js";

export {
  allUnitPins,
  derive,
  embeddable,
  type PartToPlace,
  placedSymbol,
  renameSymbol,
} from "./ops/embed.js";
export { netsCalled } from "./ops/names.js";
export { annotate, checkSheet, type Numbering, nextRef, withoutApart } from "./ops/numbering.js";
export * from "./ops/types.js";
export { DRAWN, drawnAt, onSegment, wiresOf } from "./ops/wiring.js";

export function editSheet(
  project: SchematicProject,
  file: string,
  ops: readonly SheetOp[],
  context: SheetEditContext,
): SheetEditResult {
  let sheet = project.sheet(file);
  refuseFormat(sheet);
  const paths = project.instancePaths(file);
  if (paths.length === 0) throw new EditError(`${file} is not part of the project’s sheet hierarchy.`);
  const call: Call = {
    project,
    context,
    uuid: context.uuid ?? randomUuid,
    syntax: sheetSyntax(sheet),
    paths,
    before: sheet,
    handles: new Map(),
    used: new Set([...project.usedRefs(), ...(context.taken ?? [])]),
    nets: new NetsNow(context.pinNets ?? new Map()),
    drawn: [],
    summary: [],
    placed: [],
    promises: [],
    waiting: [],
    embedded: new Map(),
    get sheet() {
      if (this.waiting.length > 0) draw(this, this.waiting.splice(0));
      return sheet;
    },
    set sheet(now) {
      sheet = now;
    },
    elsewhere: new Map(),
    lone: new Map(),
    unsettled: new Set(context.covered),
    ledAround: new Map(),
  };
  for (const op of inFewSteps(ops, context)) (OPERATIONS[op.op] as (call: Call, op: SheetOp) => void)(call, op);
  settleLone(call);

  const numbering = annotate(call.sheet, paths, call.used);
  if (numbering.count > 0) {
    call.sheet = new SheetFile(file, numbering.text);
    call.summary.push(`annotated ${numbering.count} ${numbering.count === 1 ? "reference" : "references"}`);
  }
  placeFields(call);
  const symbols = new Map(call.sheet.symbols().map((sym) => [firstAtom(sym, "uuid"), sym]));
  for (const part of call.placed) {
    part.refs = numbering.refs.get(part.uuid) ?? part.refs;
    const sym = symbols.get(part.uuid);
    if (sym) for (const ref of part.refs) promise(call, sym, { kind: "part", ref });
  }
  checkSheet(call.sheet, call.before);
  refuseOverlaps(call);
  refuseSharedLabels(call);
  const landed = landings(call);
  takeBackOpen(
    call,
    broughtSupplies(call).map(({ pin }) => pin.at),
  );
  // a power symbol is put on a pin to name its net
  const told = landed.filter(({ pin }) => !pin.startsWith("#"));
  if (told.length > 0) call.summary.push(told.map(({ pin, on }) => `${pin} lies on ${on}`).join(", "));
  const passed = looksJoined(call).map(({ x, y }) => spot([x, y]));
  if (passed.length > 0)
    call.summary.push(
      `not joined at ${passed.join(", ")}: that is the middle of a wire; add a junction there to join it, ` +
        "or end wires elsewhere, as KiCad’s editor can join them there later",
    );
  for (const label of passedLabels(call)) call.summary.push(`a wire passes over ${label}, and so is on that net`);
  const loose = looseEnds(call).map(({ x, y }) => spot([x, y]));
  if (loose.length > 0) call.summary.push(`nothing is at ${loose.join(", ")}, where a wire ends`);
  for (const { name, at } of loneLabels(call))
    call.summary.push(`nothing is at ${spot([at.x, at.y])}, where the label ${name} stands`);
  call.summary.push(...offSheet(call), ...overlaid(call));
  const changed = [call.sheet, ...call.elsewhere.values()].filter((now) => now.text !== project.sheet(now.file).text);
  return {
    files: new Map(changed.map((now) => [now.file, now.text])),
    summary: call.summary,
    placed: call.placed,
    expect: expectations(call, numbering.refs),
    nets: call.nets,
    landed,
    supplies: suppliesOf(call),
    links: () => linksOf(call),
    bends: () => bendsOf(call),
    pinless: () => pinlessOf(call),
    warnings: offGrid(call),
  };
}

const OPERATIONS: { [Name in SheetOp["op"]]: (call: Call, op: Extract<SheetOp, { op: Name }>) => void } = {
  place,
  move,
  set_fields: setFields,
  set_flags: setFlags,
  annotate: tellUnnumbered,
  delete: remove,
  disconnect,
  wire,
  label,
  junction,
  no_connect: noConnect,
  connect,
};
