// The operations on routing steps, decisions and waivers, whose numbers are never handed out
// twice; and removing any item.

import { isLayoutId, isPhaseId, PHASES, type PhaseId } from "@gavrovesk/protocol/layout";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { idNumber } from "../../docstore/format.js";
import { checkLengths, clean, refuse, setGiven, shortLines, type Touched } from "../../docstore/ops.js";
import { putItem, waiversIn } from "../model/items.js";
import { findItem, type LayoutDecision, type LayoutItems, LIMITS, listOf, type RoutingStep } from "../model.js";
import {
  add,
  BOUNDS,
  checkReason,
  type Draft,
  NOUN,
  netList,
  refList,
  setNumbers,
  setShared,
  setTexts,
} from "./draft.js";

/**
 * Takes the number at which the layout's counter for the prefix stands and moves the counter on:
 * with `next.RS` at 7 the step becomes RS-7 and 8 is left. The counter only goes up here, which
 * `refuseMissing` relies on. Callers check their required fields first, so that a refused
 * operation uses up no number.
 */
function newId(draft: Draft, prefix: "LD" | "RS", kind: string): string {
  const id = `${prefix}-${draft.layout.next[prefix]++}`;
  draft.label = `${kind} ${id}`;
  return id;
}

/** Refuses an id that no item has: with `otherwise`, unless it was handed out once. */
function refuseMissing({ layout: { next } }: Draft, id: string, otherwise: string): never {
  // The caller has found no item with this id, so a number below the counter must have been handed
  // out and removed since. With `next.RS` at 7, RS-3 was removed, while RS-9 never was and gets
  // `otherwise`.
  const removed = isLayoutId(id) && idNumber(id) < next[id.startsWith("RS") ? "RS" : "LD"];
  return refuse(removed ? `${id} was removed; its number is not used again. Omit id to add a new item.` : otherwise);
}

/** The item that an operation names; undefined when it names none, and so adds one. */
function named<Kind extends "step" | "decision">(
  draft: Draft,
  kind: Kind,
  id: string | undefined,
): LayoutItems[Kind] | undefined {
  if (id === undefined) return undefined;
  const missing = `No ${id}. Omit id to add a ${NOUN[kind]}.`;
  // Searches the one kind only, so a decision's id given for a step is not found here.
  const item = listOf(draft.layout, kind).find((each) => each.id === id);
  // The id of another kind's item was handed out too, and not removed.
  return item ?? (findItem(draft.layout, id) ? refuse(missing) : refuseMissing(draft, id, missing));
}

// Routing steps

export function step(draft: Draft, op: LayoutOp<"step">): Touched {
  checkReason(draft, op);
  const known = named(draft, "step", op.id);
  // The new step is built only when none is known. It and a known one then take the same path
  // below, so the limits on nets and refs hold for both.
  const item = known ?? add(draft, "step", () => newStep(draft, op));
  setShared(item, op);
  setTexts(item, op, "title");
  setGiven(item, op, "kind", "layers", "reviewed");
  if (op.nets) {
    if (op.nets.length > LIMITS.stepNets)
      refuse(`a routing step takes at most ${LIMITS.stepNets} nets; split it into steps.`);
    item.nets = netList(draft, op.nets);
  }
  if (op.refs) item.refs = refList(draft, op.refs);
  setNumbers(item, op, { viaBudget: BOUNDS.viaBudget });
  // Null is a place too, the front; only an `after` that was left out keeps the order.
  if (op.after !== undefined) move(draft.layout.steps, item, op.after);
  if (op.defer !== undefined) defer(item, clean(op.defer));
  return { id: item.id, existed: known !== undefined };
}

/**
 * Nets are required but start empty here, as `step` fills them in through `netList`. The order is
 * one past the greatest, not the count: after 1, 2 and 5 comes 6, and the first step gets 1.
 */
function newStep(draft: Draft, { kind, ...op }: LayoutOp<"step">) {
  const title = clean(op.title);
  if (!title || !kind || !op.nets) refuse("title, kind and nets are required to add a routing step.");
  return {
    id: newId(draft, "RS", "step"),
    order: Math.max(0, ...draft.layout.steps.map(({ order }) => order)) + 1,
    title,
    kind,
    nets: [],
    layers: [],
    viaBudget: null,
    refs: [],
    state: "planned",
    reviewed: false,
    defer: null,
  } satisfies Partial<RoutingStep>;
}

/**
 * Changes only the `order` fields; the list itself keeps its sequence, as `filter` gives a copy to
 * sort.
 */
function move(steps: readonly RoutingStep[], moved: RoutingStep, after: string | null): void {
  const others = steps.filter((each) => each !== moved).sort((a, b) => a.order - b.order);
  // An `after` that isn't found gives -1 + 1 = 0, the front, which is right for null alone; the
  // next line refuses the rest, a step put after itself included. With A, B, C and `after` B the
  // place is 2: A, B, moved, C.
  const place = others.findIndex(({ id }) => id === after) + 1;
  if (after !== null && place === 0) refuse(`after: no step ${after}.`);
  // Numbers all steps anew from 1, which also closes gaps that removed steps left.
  for (const [i, each] of others.toSpliced(place, 0, moved).entries()) each.order = i + 1;
}

function defer(item: RoutingStep, why: string | null): void {
  // Without this, clearing a reason that isn't there would set a started step back to planned, or
  // be refused for a done one.
  if (why === null && item.state !== "deferred") return;
  if (item.state === "done")
    refuse(`${item.id} is done; a done step is not deferred. Fix its copper, or rip it up and the step opens again.`);
  item.state = why === null ? "planned" : "deferred";
  item.defer = why;
}

// Decisions and waivers

export function decision(draft: Draft, op: LayoutOp<"decision">): Touched {
  const { agent } = draft;
  const known = named(draft, "decision", op.id);
  if (agent && known?.kind === "waiver")
    refuse(`${known.id} is a waiver; record another with layout_edit waiver if the reason changed.`);
  checkLengths(op, { reason: LIMITS.reason });
  // An agent may leave the reason out when it edits a decision that exists, but not for a new one
  // or to supersede one.
  const unexplained = agent && clean(op.reason) === null;
  if (unexplained && !known) refuse("reason is required: say why, with its evidence.");
  checkLengths(op, { text: LIMITS.text, title: LIMITS.title });
  // Duplicates go before the limit is checked, so a link given twice counts once.
  const links = op.links && [...new Set(shortLines(op.links))];
  if (links && links.length > LIMITS.links) refuse(`at most ${LIMITS.links} links.`);
  if (unexplained && op.status === "superseded") refuse("superseded needs a reason.");

  const item = known ?? add(draft, "decision", () => newDecision(draft, op));
  setTexts(item, op, "title", "text", "reason");
  item.phase = op.group ?? item.phase;
  item.links = links ?? item.links;
  // A known decision takes the status as given. A new one starts by who records it, whatever
  // status was asked for, unless that is superseded.
  if (known) setGiven(item, op, "status");
  else item.status = op.status === "superseded" ? op.status : agent ? "proposed" : "accepted";
  // Agreement makes even an agent's decision accepted at once, and a person's edit of an accepted
  // one marks it agreed. Superseded goes before both.
  if (op.status !== "superseded" && (op.agreed || (!agent && item.status === "accepted")))
    Object.assign(item, { status: "accepted", agreed: true });
  return { id: item.id, existed: known !== undefined };
}

function newDecision(draft: Draft, { group, ...op }: LayoutOp<"decision">) {
  const [title, text] = [clean(op.title), clean(op.text)];
  if (!group || !title || !text) refuse("group, title and text are required to add a decision.");
  return {
    id: newId(draft, "LD", "decision"),
    phase: group,
    kind: "decision",
    title,
    text,
    rule: null,
    target: null,
    links: [],
  } satisfies Partial<LayoutDecision>;
}

/** The phase that a rule's id tells, whether the table has the rule or not. */
export const phaseOfRule = (id: string): PhaseId | null =>
  (/^LW-\d{3}$/.test(id) && PHASES[Number(id.charAt(3))]) || null;

export function waiver(draft: Draft, op: LayoutOp<"waiver">): Touched {
  checkReason(draft, op);
  const { rule } = op;
  // The first digit of the rule's number picks the phase: LW-102 gives `PHASES[1]`. A digit beyond
  // the list is refused like a malformed id.
  const phase =
    phaseOfRule(rule) ??
    refuse(`${rule}: a waiver names one rule (LW-nnn) and one target, as layout_check lists them.`);
  const asked = clean(op.target) ?? refuse("target is required: what the hit names (a part, a net, an ERC type).");
  // Where the context can't match the target to a finding, the waiver is for the target as it was
  // typed.
  const { target, names, off } = draft.context.findingOf?.(rule, asked) ?? { target: asked };
  const found = { ...(names && { names }), ...(off && { off }) };
  const inForce = waiversIn(draft.layout)({ rule, target, ...found });
  const known = draft.layout.decisions.find(({ id }) => id === inForce);
  // A waiver with this change's own revision and time comes from an earlier operation of it.
  // Naming the same finding again then returns that one as it is, where the next line would refuse
  // an agent.
  if (known?.rev === draft.context.rev && known.at === draft.context.at) return { id: known.id, existed: false };
  // A person goes on from here and gives the waiver in force a new reason, so no second one is
  // added.
  if (known && draft.agent) refuse(`${known.id} already waives ${rule} for ${target}.`);
  const item =
    known ??
    add(draft, "decision", () => ({
      id: newId(draft, "LD", "waiver"),
      phase,
      kind: "waiver" as const,
      title: `Waive ${rule} for ${target}`,
      text: `${rule} for ${target}.`,
      rule,
      target,
      links: [],
      ...found,
    }));
  setTexts(item, op, "reason");
  return { id: item.id, existed: known !== undefined };
}

// Removing

export function remove(draft: Draft, op: LayoutOp<"remove">): Touched {
  const id = op.id.trim();
  if (isPhaseId(id)) refuse(`${id} is a group of checks, not an item.`);
  const found = findItem(draft.layout, id);
  // The layer plan and the outline have fixed ids without a number, so the test for removed
  // numbers can't serve them.
  if (!found && id === "layer_plan") refuse("No layer plan.");
  if (!found && id === "outline") refuse("No outline plan.");
  const { kind, item } = found ?? refuseMissing(draft, id, `No ${id} in the layout.`);
  if (draft.agent && kind === "decision" && item.kind === "waiver" && item.by.kind === "person")
    refuse(`${id} is the person's waiver; only the person removes it.`);
  if (draft.agent && kind === "step" && item.state !== "planned")
    refuse(`${id} has started; defer it with a reason instead (layout_edit step {id, defer}).`);
  // The counters stay as they are, by which a later use of this id is told that it was removed.
  putItem(draft.layout, kind, id, null);
  return { id, existed: true };
}
