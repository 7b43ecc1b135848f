// The operations on the items whose ids their authors choose (functions, diagrams, notes), on the summary, and moving
// and removing.

import { type BriefItem, candidatesOf, type FunctionNeed, findItem, LIMITS } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { checkLengths, clean, refuse, setCleaned, setGiven, shortLines, type Touched } from "../../docstore/ops.js";
import { listOf, put } from "../model.js";
import { PERSONS_QUESTION, personsDecision, theirs } from "./person.js";
import { checkFree, checkRoom, finite, keepLinks, metaOf, type Step, setFilled, slugged } from "./step.js";

/**
 * Each operation finds its item by the id it was sent, changes the step's Brief in place, and
 * returns the id with whether the item existed. Function, diagram and note share one path: look
 * the id up, then either update the item or check the id, the required texts and the room before
 * pushing a new one. Optional fields are set after that branch, so adding and changing treat them
 * alike. Move and remove instead look the id up across the kinds, and remove also clears the links
 * that pointed at the item.
 */
const PROSE = { title: LIMITS.title, text: LIMITS.prose };

export function summary({ brief }: Step, op: BriefOp<"summary">): Touched {
  checkLengths(op, PROSE);
  setCleaned(brief.summary, op, "title");
  // An empty text is stored as "", not refused, because emptying it is how a sender clears a
  // summary that cannot be removed.
  if (op.text !== undefined) brief.summary.text = op.text.trim();
  return { id: "summary", existed: true };
}

export function fn(step: Step, op: BriefOp<"function">): Touched {
  const { id } = op;
  let item = slugged(step, "function", id);
  const existed = item !== null;
  const { name, note, needs } = LIMITS.function;
  checkLengths(op, { name, note });
  if (op.needs && op.needs.length > needs) refuse(`at most ${needs} needs.`);
  if (item) setFilled(item, op, "name");
  else {
    // Ids are unique across kinds, because links and findItem name an item by its id alone.
    checkFree(step, id);
    const name = clean(op.name) ?? refuse(`name is required to add function ${id}.`);
    checkRoom(step, "function");
    item = { id, name, group: null, qty: 1, needs: [], requirements: [], refs: [], note: null, ...metaOf(step) };
    step.brief.functions.push(item);
  }
  setCleaned(item, op, "group");
  // Leaving qty out passes, while 0 or 2.5 is refused. A new function is already in the list by
  // now, but edit in service.ts saves nothing when errors are reported.
  if (op.qty !== undefined && !(Number.isInteger(op.qty) && op.qty >= 1)) refuse("qty is a whole number, 1 or more.");
  setGiven(item, op, "qty");
  if (op.needs) item.needs = op.needs.map(needOf);
  // The given list replaces the stored one. keepLinks also records each link in the step, for the
  // check that follows the last operation.
  if (op.requirements) item.requirements = keepLinks(step, id, op.requirements);
  if (op.refs) item.refs = [...new Set(shortLines(op.refs))];
  setCleaned(item, op, "note");
  return { id, existed };
}

/**
 * A bound that is missing or not finite becomes null, while 0 stays 0.
 */
const needOf = ({ param, op, min, max, unit, text }: Partial<FunctionNeed> & { param: string }): FunctionNeed => ({
  param: param.trim(),
  op: op ?? null,
  min: finite(min),
  max: finite(max),
  unit: clean(unit),
  text: clean(text),
});

export function diagram(step: Step, op: BriefOp<"diagram">): Touched {
  const { id, kind } = op;
  let item = slugged(step, "diagram", id);
  const existed = item !== null;
  checkLengths(op, { title: LIMITS.title, mermaid: LIMITS.diagram.mermaid, caption: 500 });
  if (item) {
    setFilled(item, op, "title");
    setGiven(item, op, "kind");
    setFilled(item, op, "mermaid", "diagram");
  } else {
    checkFree(step, id);
    const title = clean(op.title);
    const mermaid = clean(op.mermaid);
    if (!title || !kind || !mermaid) refuse(`title, kind and mermaid are required to add diagram ${id}.`);
    checkRoom(step, "diagram");
    item = { id, title, kind, mermaid, caption: null, ...metaOf(step) };
    step.brief.diagrams.push(item);
  }
  setCleaned(item, op, "caption");
  return { id, existed };
}

export function note(step: Step, op: BriefOp<"note">): Touched {
  const { id } = op;
  let item = slugged(step, "note", id);
  const existed = item !== null;
  checkLengths(op, PROSE);
  if (item) setFilled(item, op, "title");
  else {
    checkFree(step, id);
    const title = clean(op.title) ?? refuse(`title is required to add note ${id}.`);
    checkRoom(step, "note");
    // The empty text makes a note without one complete; a text that was sent is filled in below.
    item = { id, title, text: "", ...metaOf(step) };
    step.brief.notes.push(item);
  }
  if (op.text !== undefined) item.text = op.text.trim();
  return { id, existed };
}

export function move(step: Step, { id, after }: BriefOp<"move">): Touched {
  step.label = `move ${id}`;
  // An unknown id leaves kind undefined, so it gets the same refusal as an item of a kind that has
  // no movable order.
  const { kind, item } = findItem(step.brief, id) ?? {};
  if (kind !== "function" && kind !== "diagram" && kind !== "note") refuse(`No function, diagram or note ${id}.`);
  const list: BriefItem[] = step.brief[listOf(kind)];
  // Null means the front and undefined means not found. The item itself is left out, so moving it
  // after itself is refused.
  const ahead = after === null ? null : list.find((other) => other !== item && "id" in other && other.id === after);
  if (ahead === undefined) refuse(`No ${kind} ${after} to move it after.`);
  list.splice(list.indexOf(item!), 1);
  // The index is looked up after the item is taken out. Moving a after b in [a, b, c] leaves [b,
  // c], finds b at 0 and inserts at 1, giving [b, a, c]; the earlier index would put a behind c.
  list.splice(ahead === null ? 0 : list.indexOf(ahead) + 1, 0, item!);
  return { id, existed: true };
}

export function remove(step: Step, { id }: BriefOp<"remove">): Touched {
  const { brief } = step;
  step.label = `remove ${id}`;
  if (id === "summary") refuse("The summary cannot be removed; set its text to empty.");
  const entry = findItem(brief, id) ?? refuse(`No ${id}.`);
  const decided = step.agent ? personsDecision(entry) : null;
  if (decided) refuse(decided === "question" ? PERSONS_QUESTION(id) : theirs(id, decided, true));
  // Candidates name their function by id, so removing it first would leave them without one.
  const candidates = candidatesOf(brief, id).map((candidate) => candidate.id);
  if (candidates.length > 0)
    refuse(`${id} has candidates (${candidates.join(", ")}). Remove or move its candidates first.`);

  put(brief, entry.kind, id, null);
  const linking = [...brief.requirements, ...brief.decisions, ...brief.questions].filter(({ links }) =>
    links.includes(id),
  );
  const serving = brief.functions.filter(({ requirements }) => requirements.includes(id));
  for (const item of linking) item.links = item.links.filter((link) => link !== id);
  for (const item of serving) item.requirements = item.requirements.filter((link) => link !== id);
  // The holders come from the lists gathered before the links were filtered out, as afterwards
  // nothing would match the id.
  const holders = [...linking, ...serving].map((item) => item.id);
  if (holders.length > 0) step.warnings.push(`${id} was linked from ${holders.join(", ")}; those links were dropped.`);
  return { id, existed: true };
}
