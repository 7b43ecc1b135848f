// Judges the steps of the routing plan on a board: whether a copper edit finished those that it touched, and which
// others the board tells otherwise than the plan.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { type ConnectivityReport, connectivity, type FloatingPour, floatingOn } from "@gavrovesk/kicad/connectivity";
import { refOf } from "@gavrovesk/kicad/steproute";
import { once } from "@gavrovesk/kicad/util";
import type { RoutingStepFacts } from "@gavrovesk/protocol/events";
import type { MaskCoat } from "@gavrovesk/protocol/impedance";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import type { RuleHit } from "@gavrovesk/protocol/layout/status";
import { sum } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { plural } from "@gavrovesk/protocol/text";
import type { BoardPlan } from "../../layout/boardplan.js";
import { bypassVias, isCapacitor } from "../../layout/bypassvias.js";
import { checkRouting, measurable } from "../../layout/checks/routing.js";
import { RANK } from "../../layout/checks/verdicts.js";
import { isOnlyReported } from "../../layout/classify.js";
import { isServed } from "../../layout/handrouted.js";
import { waiversIn } from "../../layout/model/items.js";
import type { LayoutRecord, RoutingStep } from "../../layout/model.js";
import { leftToPlanes, missingPlanes, ownLinks, planesDone, stepParts, stepProgress } from "../connectpool.js";
import { copperOps } from "../copper.js";
import type { ViaOp } from "../pcbops/types.js";
import type { StepMove } from "../types.js";
import { openCounts, shortedNets } from "./findings.js";
import { fitting } from "./fitting.js";
import { copperSettings } from "./settings.js";

/** How much copper an edit wrote, and where. */
export interface WrittenCopper {
  segments: number;
  vias: number;
  layers: Iterable<string>;
}

export interface StepVerdict<Routing> {
  /** The sentence that refuses the edit, or null. */
  refuse: string | null;
  routing: Routing;
  lines: StepLine[];
}

/** A sentence on a step: its open connections, its impedances and broken rules, or what has become of it. */
export interface StepLine {
  about: "open" | "rules" | "outcome";
  text: string;
  /** Of a step that the edit left as it was, and did not draw. */
  isOld?: boolean;
  /** The step's id, where all there is to say is that it is done. */
  done?: string;
}

/** Impedance on target over a solid reference, and the via budget. */
const IMPEDANCE = "LW-602";
const VIA_BUDGET = "LW-604";

/** A board that an edit changed. */
export interface EditedBoard {
  layout: LayoutRecord;
  /** Over the outer layers. */
  mask?: MaskCoat;
  /** As the edit began; null when nobody asks for the earlier counts. */
  start: BoardFile | null;
  board: BoardFile;
  /** The project file's text. */
  project?: string | null;
  /** What KiCad found before and after the edit, where it was asked. */
  before: readonly Finding[] | null;
  after: readonly Finding[] | null;
  written: WrittenCopper;
  /** The steps that it draws, by their ids. */
  drawn?: ReadonlySet<string>;
}

/**
 * The facts of every step that has some of these nets, the one with most of them first. A track serves a step that
 * pours planes last: nearly every part has a ground pin, whose piece of track is drawn again with the part.
 */
export function routingFacts(edit: EditedBoard, targets: ReadonlySet<string>): StepVerdict<RoutingStepFacts[]> {
  const { layout } = edit;
  const told = new Set<string>();
  const touched = (step: RoutingStep) => step.nets.filter((net) => targets.has(net)).length;
  const isLast = ({ kind }: RoutingStep) => Number(kind === "planes" && edit.written.segments > 0);
  const verdicts = layout.steps
    .filter((step) => touched(step) > 0 && step.state !== "deferred")
    .sort((a, b) => isLast(a) - isLast(b) || touched(b) - touched(a))
    .map((step, i) => stepFacts(edit, step, targets, told, i === 0));
  return {
    refuse: verdicts.find(({ refuse }) => refuse !== null)?.refuse ?? null,
    routing: verdicts.map(({ routing }) => routing),
    lines: verdicts.flatMap(({ lines }) => lines),
  };
}

/**
 * @param told what was said of earlier steps' nets: steps may share some, and each thing is said once
 * @param isFirst no other step has more of the nets
 */
function stepFacts(
  { layout, mask, start, board, project, before, after, written, drawn }: EditedBoard,
  step: RoutingStep,
  targets: ReadonlySet<string>,
  told: Set<string>,
  isFirst: boolean,
): StepVerdict<RoutingStepFacts> {
  const { id, title, kind } = step;
  const had = before && openCounter(layout, start ?? board, step.nets)(step, before);
  const openIn = openCounter(layout, board, step.nets);
  const has = openIn(step, after);
  const holding = openFor(layout, board, step, (own) => openIn(own, after));

  const shorted = shortedIn(step, after);
  const { done, hits, measured, missing, short, unled } = judge(layout, board, step, holding, shorted, mask, project);
  const blocking = hits.filter(isLostImpedance);
  const impedance = measured.map(({ line, value }) => `${line}: ${value}`);
  // Notes on the step's earlier lines would leave a warning no room.
  const isOwn = ({ rule, target }: RuleHit) => rule === VIA_BUDGET && [...targets].some((net) => hitOn(target, net));
  const broken = hits
    .filter((hit) => hit.severity !== "info" || isOwn(hit))
    .sort((a, b) => RANK[b.severity] - RANK[a.severity])
    .map(({ rule, text }) => `${rule} ${text}`);

  const lines: StepLine[] = [];
  // Why it still lacks something may be what KiCad doesn't count, such as a pour that floats.
  const isAsked = drawn?.has(id) || (isFirst && !done);
  const isOld = !isAsked && had === has && done === (step.state === "done");
  const tell = (about: StepLine["about"], text: string, more?: Pick<StepLine, "done">) =>
    lines.push({ about, text, ...(isOld && { isOld }), ...more });
  tell("open", `Unconnected (${id} nets): ${had ?? "—"} → ${has}${after ? "" : " (Vesk’s reading)"}.`);
  const isNew = (text: string) => !told.has(text);
  const [measures, rules] = [impedance.filter(isNew), broken.filter(isNew).slice(0, 6)];
  for (const line of measures) tell("rules", `Impedance ${line}.`);
  if (rules.length > 0) tell("rules", `Rules: ${rules.join(" ")}`);
  for (const text of [...measures, ...rules]) told.add(text);

  for (const { net, copper } of short)
    tell(
      "outcome",
      `${net} has no section to measure: its ${Math.round(copper * 100) / 100} mm of copper lies within its pads and their margins. Done without an impedance result.`,
    );

  const opens = `${plural(has, "connection")} open`;
  const held = heldBy(step.nets, errorsOf(layout, hits));
  const but = unled
    ? `ground pads of its capacitors, such as ${unled}, have no via near. route_step {step: "${id}"} sets them.`
    : missing.length > 0
      ? `there is no impedance result for ${missing.join(", ")}: a controlled line is done once measured on its layer over its plane.`
      : held && `errors keep it from being done: ${held}.`;
  if (!done && kind !== "planes" && has === 0 && shorted.length === 0 && but)
    tell("outcome", `${id} active: its connections are made, but ${but}`);
  else if (!done && shorted.length > 0)
    tell("outcome", `${id} active: ${opens}, and KiCad finds ${shorted.join(", ")} shorted to other nets.`);
  else if (!done) tell("outcome", `${id} active: ${opens}${lackOf(board, step)}.`);
  else if (has === 0) tell("outcome", `${id} done.`, { done: id });
  else tell("outcome", `${id} done, as its zones are filled, with ${opens}.`);
  return {
    refuse: blocking.length > 0 ? `Not done: ${blocking.map(({ text }) => text).join(" ")} Nothing was written.` : null,
    routing: {
      id,
      title,
      kind,
      state: done ? "done" : "active",
      unconnected: [had ?? has, has],
      segments: written.segments,
      vias: written.vias,
      layers: [...written.layers].sort(plainOrder),
      impedance,
    },
    lines,
  };
}

/** What a step lacks that no open connection tells. */
function lackOf(board: BoardFile, step: RoutingStep): string {
  const gone = goneNets(board, step);
  if (gone.length > 0) return `, but the board has no net ${gone.join(" or ")}`;
  if (step.kind !== "planes") return "";
  const { nets, layers } = missingPlanes(board, step);
  if (nets.length > 0) return `, and no zone of ${nets.join(" or ")} is filled`;
  return layers.length > 0 ? `, and none of its zones is filled on ${layers.join(" or ")}` : "";
}

/**
 * Counts the open connections of steps that have some of these nets. How many a net has is KiCad's word, where it was
 * asked, and one for each pour that floats, of which KiCad only warns; which parts they are at is the copper's: KiCad
 * may name no more than a via and an area.
 */
function openCounter(layout: LayoutRecord, board: BoardFile, nets: Iterable<string>) {
  let read: ConnectivityReport | undefined;
  let floating: FloatingPour[] | undefined;
  const on = (links: readonly { net: string }[], net: string) => links.filter((link) => link.net === net).length;
  return (step: RoutingStep, found: readonly Finding[] | null): number => {
    const counts = found && openCounts(found);
    const told = counts && step.nets.map((net) => ({ net, count: counts.get(unescapeNet(net)) ?? 0 }));
    if (!told) return stepProgress(board, step, (read ??= connectivity(board, nets)), layout).unconnected;
    const isOwn = ownLinks(board, step, layout);
    floating ??= floatingOn(board, nets);
    const pours = floating.filter(isOwn).length;
    if (step.refs.length === 0 || told.every(({ count }) => count === 0))
      return pours + sum(told.map(({ count }) => count));
    read ??= connectivity(board, nets);
    const all = [...read.unrouted, ...read.stray];
    const own = all.filter(isOwn);
    // What KiCad finds beyond the copper's reading may be at any part.
    return pours + sum(told.map(({ net, count }) => Math.min(count, on(own, net) + Math.max(0, count - on(all, net)))));
  };
}

/**
 * How many open connections keep a step from being done. Pads are led to their planes by the steps of their own parts,
 * so that one of planes waits only for those that no other leads there.
 */
function openFor(
  layout: LayoutRecord,
  board: BoardFile,
  step: RoutingStep,
  openIn: (step: RoutingStep) => number,
): number {
  if (step.kind !== "planes") return openIn(step);
  const refs = leftToPlanes(board, layout, step);
  return refs ? openIn({ ...step, refs }) : 0;
}

/** The nets of a step that KiCad finds shorted to others, where it was asked. */
export function shortedIn({ nets }: Pick<RoutingStep, "nets">, found: readonly Finding[] | null): string[] {
  const shorted = shortedNets(found ?? []);
  return nets.filter((net) => shorted.has(unescapeNet(net)));
}

/** Whether a step that has so many open connections is done, and what the rules say of its copper. */
function judge(
  layout: LayoutRecord,
  board: BoardFile,
  step: RoutingStep,
  open: number,
  shorted: readonly string[],
  mask?: MaskCoat,
  project: string | null = null,
) {
  const { kind, nets } = step;
  const { hits, facts } = copperRules(layout, board, new Set(nets), mask);
  const measured = facts.flatMap(({ line, value }) => (line === undefined ? [] : { line, value }));
  const { missing, short } = unmeasuredIn(layout, board, nets, { hits, lines: measured.map(({ line }) => line) });
  const isClean = open === 0 && shorted.length === 0 && missing.length === 0 && errorsOf(layout, hits).length === 0;
  const isDrawn =
    goneNets(board, step).length === 0 && (kind === "planes" ? open === 0 && planesDone(board, step) : isClean);
  const unled = isDrawn ? lacksVia(layout, board, step, project) : undefined;
  return { done: isDrawn && unled === undefined, hits, measured, missing, short, unled };
}

/**
 * The controlled nets without an impedance result, `short` being those whose copper all lies within their pads. A
 * line that is long enough is done only once it was measured.
 *
 * @param lines those that were measured
 */
export function unmeasuredIn(
  layout: LayoutRecord,
  board: BoardFile,
  nets: readonly string[],
  { hits, lines }: { hits: readonly RuleHit[]; lines: readonly string[] },
) {
  const unmeasured = nets.filter(
    (net) =>
      isControlled(layout, net) &&
      !lines.some((line) => hitOn(line, net)) &&
      // What is told besides, such as a plane that is cut by its pads, stands for no measurement.
      !hits.some(({ rule, target, on }) => rule === IMPEDANCE && on === undefined && hitOn(target, net)),
  );
  const lengths = unmeasured.map((net) => ({ net, ...measurable(board, net) }));
  const short = lengths.filter(({ copper, measurable: clear }) => copper > 0 && clear === 0);
  return { missing: unmeasured.filter((net) => !short.some((each) => each.net === net)), short };
}

/**
 * A capacitor's ground pad that a step of decoupling has yet to lead to its plane, as far as there is room:
 * where ground is poured first, that joins all of them, and nothing was done for them. Once done, the step stays
 * so as later tracks cut the pour.
 */
export function lacksVia(
  layout: LayoutRecord,
  board: BoardFile,
  step: RoutingStep,
  project: string | null,
): string | undefined {
  if (step.kind !== "decoupling" || step.state === "done") return undefined;
  const parts = stepParts(board, layout, step);
  const isOwn = ({ reference }: FootprintInfo) => parts?.has(reference) ?? true;
  const settings = copperSettings(layout, project);
  const draw = (board: BoardFile, ops: readonly ViaOp[]) => copperOps(board, ops, settings).board;
  const lacking = bypassVias(board, step, (part) => isCapacitor(part) && isOwn(part));
  return lacking.find((via) => isServed(board, refOf(via.near)) && fitting([via], board, draw).ops.length > 0)?.near;
}

/** The nets that pads have: until KiCad saves a board, its table also lists those that have lost their last one. */
const netsOf = once(
  (board: BoardFile) => new Set(board.footprints().flatMap(({ pads }) => pads.map(({ net }) => net))),
);

/**
 * The nets of a step that the board hasn't got, such as one that was renamed. No connection of them is open,
 * which must not pass for drawn.
 */
export function goneNets(board: BoardFile, { nets }: Pick<RoutingStep, "nets">): string[] {
  return nets.filter((net) => !netsOf(board).has(net));
}

const copperRules = (layout: BoardPlan, board: BoardFile, nets: ReadonlySet<string>, mask?: MaskCoat) =>
  checkRouting({ board, layout, nets, deltaT: layout.settings.deltaT, mask });

/** The errors that nobody has waived. */
export function errorsOf(layout: LayoutRecord, hits: readonly RuleHit[]): RuleHit[] {
  const waiverOf = waiversIn(layout);
  return hits.filter((hit) => hit.severity === "error" && !waiverOf(hit));
}

const isLostImpedance = ({ rule, severity }: { rule: string; severity: string }): boolean =>
  rule === IMPEDANCE && severity === "error";

/** Whether a target is a net's own, or that of a pair with the net. */
export const hitOn = (target: string, net: string): boolean =>
  target === net || target.startsWith(`${net}/`) || target.endsWith(`/${net}`);

/** The errors that keep a step of some nets from being done, though it may lack no connection. */
export const heldBy = (nets: readonly string[], errors: readonly Pick<RuleHit, "rule" | "target">[]): string =>
  errors
    .filter(({ target }) => nets.some((net) => hitOn(target, net)))
    .map(({ rule, target }) => `${rule} on ${target}`)
    .join(", ");

const isControlled = ({ classes }: LayoutRecord, net: string): boolean =>
  !!classes.find(({ nets }) => nets.includes(net))?.target && !isOnlyReported([net]);

/**
 * The steps that the plan has as done and the board no longer holds, and the others that the board now holds. `found`
 * is what KiCad found on it, where it was asked.
 */
export function stepsOnBoard(
  layout: LayoutRecord,
  board: BoardFile,
  found: readonly Finding[] | null = null,
  mask?: MaskCoat,
  project: string | null = null,
): StepMove[] {
  const steps = layout.steps.filter(({ state }) => state !== "deferred").sort((a, b) => a.order - b.order);
  const routed = steps.filter(({ kind }) => kind !== "planes");
  if (steps.length === 0) return [];
  const counted = steps.filter((step) => step.kind !== "planes" || leftToPlanes(board, layout, step));
  const openIn = openCounter(layout, board, new Set(counted.flatMap(({ nets }) => nets)));
  const drawn = new Set(routed.flatMap(({ state, nets }) => (state === "done" ? nets : [])));
  const broken = drawn.size === 0 ? [] : errorsOf(layout, copperRules(layout, board, drawn, mask).hits);
  const there = new Set(board.footprints().map(({ reference }) => reference));
  return steps.flatMap((step): StepMove | [] => {
    const { id, state, kind, nets, refs } = step;
    const open = openFor(layout, board, step, (own) => openIn(own, found));
    const shorted = shortedIn(step, found);
    if (state !== "done") {
      // Nothing is open either on a board that lacks the step's parts.
      const isThere = goneNets(board, step).length === 0 && refs.every((ref) => there.has(ref));
      if (!isThere || open > 0 || !judge(layout, board, step, open, shorted, mask, project).done) return [];
      const left = kind === "planes" ? openByNet(layout, board, step, found) : [];
      return { id, state: "done", ...(left.length > 0 && { open: left }) };
    }
    // Such as after an Undo of all that was placed.
    const gone = goneNets(board, step);
    if (gone.length > 0) return { id, state: gone.length === nets.length ? "planned" : "active" };
    const holds =
      kind === "planes"
        ? open === 0 && planesDone(board, step)
        : open === 0 && shorted.length === 0 && !broken.some(({ target }) => nets.some((net) => hitOn(target, net)));
    return holds ? [] : { id, state: "active" };
  });
}

function openByNet(layout: LayoutRecord, board: BoardFile, step: RoutingStep, found: readonly Finding[] | null) {
  const openIn = openCounter(layout, board, step.nets);
  const counts = step.nets.map((net) => ({ net, count: openIn({ ...step, nets: [net] }, found) }));
  return counts.filter(({ count }) => count > 0);
}
