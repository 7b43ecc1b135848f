// The operations on class rows and on groups of nets.

import { otherHalf } from "@gavrovesk/protocol/kicad/nets";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import { pick } from "../../docstore/format.js";
import { clean, refuse, setGiven, type Touched } from "../../docstore/ops.js";
import { USUAL } from "../finepitch.js";
import { CARRYING, classSpacing, leastWidth, maskedSpacing, spacingLimits, widthBasis } from "../ipc.js";
import { type ClassRow, type LayoutRecord, LIMITS } from "../model.js";
import { finerThan, plannedClearance } from "../netclasses.js";
import { rule } from "../rules.js";
import {
  add,
  BOUNDS,
  checkNumber,
  checkReason,
  checkVia,
  type Draft,
  netList,
  refList,
  setNumbers,
  setShared,
  setTexts,
  slugged,
  spelling,
} from "./draft.js";

type ClassOp = LayoutOp<"class">;

export function classRow(draft: Draft, op: ClassOp): Touched {
  const known = slugged(draft, "class", op.id);
  checkReason(draft, op);
  const row = known ?? add(draft, "class", () => newRow(draft, op));
  const before = pick(row, "kind", "current", "width");
  setShared(row, op);
  setGiven(row, op, "kind");
  setTexts(row, op, "kicad");
  if (!/^[\w.+-]{1,40}$/.test(row.kicad) && !draft.context.kicadNames?.has(row.kicad))
    refuse("kicad: a KiCad net class name (letters, digits, _ . + -), at most 40 characters.");
  if (op.nets) {
    if (known) draft.replaced.set(row, [...(draft.replaced.get(row) ?? []), ...row.nets]);
    row.nets = netList(draft, op.nets);
  }
  if (op.pairs) row.pairs = pairList(draft, op.pairs);
  if (op.nets) draft.adopted.delete(row);
  else if (op.adopt) {
    const had = known ? known.nets : [];
    if (known) takeNets(draft, row);
    draft.adopted.set(
      row,
      row.nets.filter((net) => !had.includes(net)),
    );
  }
  setNumbers(row, op, { current: [0, 500], voltage: [0, 10_000] });
  setLine(row, op);
  if (op.adopt) takeLines(draft, row, op);
  if (op.width === null || (op.current !== undefined && op.width === undefined))
    followCurrent(draft, row, before, op.width === null);
  if (op.current !== undefined || op.width !== undefined) tellNarrow(draft, row);
  const isTold = !known || op.voltage !== undefined || op.clearance !== undefined;
  const spacing = isTold ? classSpacing(row.voltage) : 0;
  const masked = maskedSpacing(row.voltage);
  if ((row.clearance ?? 0) < (masked ?? spacing)) {
    const under = masked === null ? "" : `, or ${masked} mm where solder mask covers its tracks`;
    draft.notes.push(
      `${row.id}: ${row.voltage} V needs a clearance of ${spacing} mm${under} (IPC-2221); give it to the row.`,
    );
  }
  const { ofClass, usual } = draft.context.clearances ?? {};
  const kept = op.clearance === null ? ofClass?.get(row.kicad) : undefined;
  if (
    kept !== undefined &&
    kept !== usual &&
    row.kicad !== "Default" &&
    plannedClearance(draft.layout, row.kicad) === undefined
  )
    draft.notes.push(
      `${row.id}: KiCad's class ${row.kicad} keeps its clearance of ${kept} mm until a row gives it another.`,
    );
  const limits = isTold ? spacingLimits(row.voltage, draft.context.clearances?.hasRules) : "";
  if (limits) draft.notes.push(`${row.id}: ${limits}`);
  for (const [p, n] of row.pairs)
    if (!row.nets.includes(p) || !row.nets.includes(n)) refuse(`pair ${p}/${n}: both nets must be in the row's nets.`);
  return { id: op.id, existed: known !== undefined };
}

function newRow({ context, agent }: Draft, { id, adopt, ...op }: ClassOp) {
  const proposed = adopt
    ? (context.proposal.find((row) => row.id === id) ??
      refuse(`Vesk proposes no class ${id}. layout_get {section: "classes"} lists its proposal.`))
    : undefined;
  const kind = op.kind ?? proposed?.kind;
  const kicad = clean(op.kicad) ?? proposed?.kicad;
  if (!kind || !kicad)
    refuse(
      "kind and kicad (the KiCad net class it writes) are required to add a class row, or adopt: true for one Vesk proposes.",
    );
  const own = context.classWidths?.get(kicad) ?? 0;
  return {
    id,
    kind,
    kicad,
    ...(proposed
      ? {
          ...structuredClone(pick(proposed, "nets", "pairs", "current", "voltage", "target", "rate")),
          width: proposed.current === null ? null : proposed.width && Math.max(proposed.width, own),
        }
      : { nets: [], pairs: [], current: null, voltage: null, target: null, rate: null, width: null }),
    clearance: null,
    via: null,
    pair: null,
    layers: null,
    viaBudget: null,
    origin: proposed ? "vesk" : agent ? "agent" : "person",
  } satisfies Partial<ClassRow>;
}

/** Brings a row that was taken earlier up to the netlist as it is now; what else it records stays. */
function takeNets({ context: { proposal, names } }: Draft, row: ClassRow): void {
  const proposed = proposal.find(({ id }) => id === row.id);
  if (!proposed) return;
  row.nets = unique([...row.nets.filter((net) => names?.nets.has(net) ?? true), ...proposed.nets]);
  const kept = row.pairs.filter((pair) => pair.every((net) => row.nets.includes(net)));
  const paired = new Set(kept.flat());
  row.pairs = [...kept, ...proposed.pairs.filter((pair) => !pair.some((net) => paired.has(net)))];
}

/** Has a row's signals drawn as is proposed, but for what somebody has recorded of it. */
function takeLines({ context: { proposal }, notes }: Draft, row: ClassRow, op: ClassOp): void {
  const proposed = proposal.find(({ id, kicad, via }) => id === row.id && kicad === row.kicad && via);
  const open = (["width", "clearance", "via"] as const).filter((key) => row[key] === null && op[key] === undefined);
  if (!proposed) return;
  Object.assign(row, structuredClone(pick(proposed, ...open)));
  if (open.length === 3) notes.push(`${row.id}: ${proposed.evidence[0]}.`);
}

function pairList(draft: Draft, given: ClassRow["pairs"]): ClassRow["pairs"] {
  const spelt = spelling(draft);
  const pairs = given.map(([p, n]): [string, string] => [spelt(p.trim()), spelt(n.trim())]);
  if (pairs.some(([p, n]) => p === "" || n === "" || p === n))
    refuse("pairs: [P, N] net names, two different nets each.");
  netList(draft, pairs.flat(), "pair nets");
  return pairs;
}

/** What the row's tracks are to be like. */
function setLine(row: ClassRow, op: ClassOp): void {
  const { target } = op;
  if (target && !(target.ohms > 0 && target.ohms <= 500 && target.tolerance > 0 && target.tolerance < 1))
    refuse("target: {mode: single|diff, ohms, tolerance as a fraction (0.1 for ±10%)}.");
  if (op.rate === null) row.rate = null;
  setTexts(row, op, "rate");
  setNumbers(row, op, { width: [0.05, 20], clearance: [0.05, 20] });
  checkVia("via", op.via);
  checkNumber("pair.width", op.pair?.width, [0.05, 5]);
  checkNumber("pair.gap", op.pair?.gap, [0.05, 5]);
  setGiven(row, op, "target", "via", "pair", "layers");
  setNumbers(row, op, { viaBudget: BOUNDS.viaBudget });
}

/** Makes a row as wide as its current needs, unless somebody has recorded another width, which `isFreed` takes back. */
function followCurrent(
  draft: Draft,
  row: ClassRow,
  before: Pick<ClassRow, "kind" | "current" | "width">,
  isFreed: boolean,
): void {
  const { context, notes } = draft;
  const needed = before.current === null ? null : context.widthFor(before.current, before.kind);
  // The least goes by the Default class, which may have become finer since, for its signals.
  const isUsual = needed !== null && needed < USUAL.width && before.width === USUAL.width;
  const isDerived = isUsual || (needed !== null && before.width === needed);
  if (!isSized(row) || !(isFreed || before.width === null || isDerived)) return;
  const carries = CARRYING.includes(row.kind) || isMuch(draft, row);
  if (row.current === null || !carries) {
    if (row.current === null || isDerived) row.width = null;
    return;
  }
  const width = Math.max(context.widthFor(row.current, row.kind), isUsual && !isFreed ? USUAL.width : 0);
  const written = context.classWidths?.get(row.kicad) ?? 0;
  // KiCad's class may have its width from this row.
  const own = written === before.width ? 0 : written;
  row.width = Math.max(width, own);
  if (own > width) {
    if (before.width !== null) notes.push(`${row.id}: width ${own} mm, as KiCad's class ${row.kicad} has it.`);
  } else if (width !== before.width)
    notes.push(`${row.id}: width ${width} mm from ${row.current} A (${basisOf(draft, row, row.current, width)}).`);
}

/** Whether a row's width follows its current. What a relay's contacts or a driver switch may be in a row of signals. */
const isSized = (row: ClassRow) => CARRYING.includes(row.kind) || (isPlain(row) && row.kicad !== "Default");

const isPlain = ({ kind, target }: ClassRow) => target === null && (kind === "signal" || kind === "analog");

/** Whether a current needs wider tracks than any signal has. */
const isMuch = ({ context }: Draft, { current, kind }: ClassRow) =>
  current !== null && context.widthFor(current, kind) > context.widthFor(0, kind);

/** Says so when a row's own width is less than its tracks will be held to. */
function tellNarrow(draft: Draft, row: ClassRow): void {
  const { current, width, id, kind } = row;
  if (isPlain(row) && !isSized(row) && isMuch(draft, row)) {
    const needed = draft.context.widthFor(current!, kind);
    draft.notes.push(
      `${id}: ${current} A need ${needed} mm (${basisOf(draft, row, current!, needed)}), which KiCad's Default class would give every signal. Move the nets that carry it to a row with a KiCad class of its own.`,
    );
    return;
  }
  if (current === null || width === null || !isSized(row)) return;
  if (width >= leastWidth(kind, current, draft.layout.settings.deltaT) - 1e-6) return;
  const needed = draft.context.widthFor(current, kind);
  const basis = basisOf(draft, row, current, needed);
  draft.notes.push(
    `${id}: its width is ${width} mm, and ${current} A need ${needed} mm (${basis}); give it that width.`,
  );
}

const basisOf = ({ context, layout }: Draft, { kind }: ClassRow, current: number, width: number): string =>
  widthBasis(kind, current, width, context.widthFor(0, kind), `IPC-2221, warming by ${layout.settings.deltaT} °C`);

/** Leaves the nets of adopted rows where somebody has put them: in another row, once all operations have run. */
export function leaveOwned({ layout, adopted, notes }: Draft): void {
  for (const row of layout.classes.filter((row) => adopted.has(row)))
    for (const other of layout.classes) {
      // Of two that are adopted, the one that had it keeps it.
      const gives = (net: string) => adopted.get(row)!.includes(net) || !adopted.has(other);
      const held = row.nets.filter((net) => other !== row && other.nets.includes(net) && gives(net));
      if (held.length === 0) continue;
      row.nets = row.nets.filter((net) => !held.includes(net));
      row.pairs = row.pairs.filter((pair) => !pair.some((net) => held.includes(net)));
      const [stay, them] = held.length === 1 ? ["stays", "it"] : ["stay", "them"];
      notes.push(
        `${row.id}: ${firstFew(held, 5, ", ")} ${stay} in ${other.id}; to move ${them}, give both rows their nets.`,
      );
    }
}

/** Tells which nets a row's new list left out that no other row has: whoever adds one may think that the others stay. */
export function tellDropped({ layout, context: { names }, notes, replaced }: Draft): void {
  const kept = new Set(layout.classes.flatMap(({ nets }) => nets));
  for (const row of layout.classes) {
    const had = unique(replaced.get(row) ?? []);
    const lost = had.filter((net) => !kept.has(net) && (names?.nets.has(net) ?? true));
    if (lost.length > 0)
      notes.push(
        `${row.id}: ${firstFew(lost, 5, ", ")} ${lost.length === 1 ? "is" : "are"} in no row now: a row’s nets are given all together.`,
      );
  }
}

/** Tells of controlled lines whose gap to ground can't be had: between two nets KiCad keeps the larger clearance. */
export function tellGaps({ layout, context, notes }: Draft, ops: readonly LayoutOp[]): void {
  const rowOf = (net: string) => [...layout.classes, ...context.proposal].find(({ nets }) => nets.includes(net));
  // Another row may give its KiCad class the clearance.
  const planned = (row: ReturnType<typeof rowOf>) => row?.clearance ?? plannedClearance(layout, row?.kicad);
  const grounds = [...(context.groundClearances ?? [])].map(([net, own]) => ({ net, gap: planned(rowOf(net)) ?? own }));
  const ground = greatest(grounds, ({ gap }) => -gap);
  const given = ops.flatMap((op) => (op.op === "class" && (op.clearance || op.target) ? op.id : []));
  for (const { id, target, clearance } of layout.classes)
    if (ground && given.includes(id) && target && clearance !== null && clearance < ground.gap)
      notes.push(
        `${id}: ground poured beside it stands ${ground.gap} mm away, not ${clearance}: ${ground.net} keeps that by its own class, and KiCad takes the larger. Calculate the width with that gap, or give ${ground.net} a class row with a clearance of ${clearance} mm.`,
      );
}

/**
 * Tells of pairs whose gap can't be had: KiCad takes it for the clearance between their nets, if their names tell it
 * that they are a pair, but never less than the board's own.
 */
export function tellPairs({ layout, context: { clearances }, notes }: Draft, ops: readonly LayoutOp[]): void {
  if (!clearances) return;
  const given = ops.flatMap((op) => (op.op === "class" && (op.pair || op.pairs || op.clearance) ? op.id : []));
  for (const { id, kicad, pairs, pair, clearance } of layout.classes) {
    if (!given.includes(id) || !pair) continue;
    const { gap } = pair;
    const { least, usual, ofClass } = clearances;
    if (gap < least) {
      notes.push(
        `${id}: DRC faults a gap of ${gap} mm, as all of the board’s copper keeps ${least} mm; give its pairs that, or lower the board’s minimum clearance in KiCad.`,
      );
      continue;
    }
    const ofOwn = plannedClearance(layout, kicad) ?? ofClass.get(kicad);
    const kept = clearance ?? ofOwn ?? plannedClearance(layout, "Default") ?? usual;
    const unknown = pairs.find(([p, n]) => otherHalf(p) !== n);
    if (unknown && gap < kept)
      notes.push(
        `${id}: KiCad doesn’t know ${unknown.join(" and ")} as a pair by their names, so DRC asks for the clearance of ${kept} mm between them, not the gap of ${gap}; give the row a clearance of ${gap} mm.`,
      );
  }
}

/** Tells of tracks and vias finer than the board's own rules allow: they are drawn as these ask, or DRC would fault them. */
export function tellFiner({ layout, context: { least }, notes }: Draft, ops: readonly LayoutOp[]): void {
  const given = ops.flatMap((op) => (op.op === "class" && (op.width || op.via || op.pair) ? op.id : []));
  for (const row of least ? layout.classes : []) {
    const finer = given.includes(row.id) && finerThan(row, least!);
    if (finer) notes.push(`${row.id}: ${finer}`);
  }
}

/** Tells of adopted rows that lack the current which their tracks go by: else the order files would be the first to. */
export function tellUnsized({ layout, notes }: Draft, ops: readonly LayoutOp[]): void {
  const { kinds } = rule("LW-102").params;
  const taken = ops.flatMap((op) => (op.op === "class" && op.adopt ? op.id : []));
  const rows = layout.classes.filter((row) => taken.includes(row.id) && kinds.includes(row.kind));
  const bare = rows.flatMap(({ id, current }) => (current === null ? id : []));
  if (bare.length === 0) return;
  const [have, their] = bare.length > 1 ? ["have", "their"] : ["has", "its"];
  notes.push(
    `${firstFew(bare, 6, ", ")} ${have} no current yet, which ${their} tracks are sized by and no board is ready to order without (LW-102): give it from the datasheets or the Brief’s power tree.`,
  );
}

/**
 * The nets that a change has put into two rows. Rows that shared a net before, by an edit of the file, may go on so.
 */
export function sharedNets(before: LayoutRecord, after: LayoutRecord): string[] {
  const had = new Map(before.classes.map(({ id, nets }) => [id, JSON.stringify(nets)]));
  const changed = new Set(after.classes.filter(({ id, nets }) => had.get(id) !== JSON.stringify(nets)));
  const owners = new Map<string, ClassRow>();
  const errors: string[] = [];
  for (const row of after.classes)
    for (const net of row.nets) {
      const owner = owners.get(net);
      if (!owner) owners.set(net, row);
      else if (changed.has(owner) || changed.has(row))
        errors.push(`${net} is in class rows ${owner.id} and ${row.id}; a net is in one row.`);
    }
  return errors;
}

export function group(draft: Draft, op: LayoutOp<"group">): Touched {
  const { id, kind } = op;
  const known = slugged(draft, "group", id);
  checkReason(draft, op);
  const item =
    known ??
    add(draft, "group", () => {
      const name = clean(op.name);
      if (!name || !kind) refuse("name and kind (bus, interface, function) are required to add a group.");
      return { id, name, kind, nets: [], refs: [] };
    });
  setShared(item, op);
  setTexts(item, op, "name");
  setGiven(item, op, "kind");
  if (op.nets) {
    if (op.nets.length > LIMITS.stepNets) refuse(`a group holds at most ${LIMITS.stepNets} nets; split it.`);
    item.nets = netList(draft, op.nets);
  }
  if (op.refs) item.refs = refList(draft, op.refs);
  return { id, existed: known !== undefined };
}
