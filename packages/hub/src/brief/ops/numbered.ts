// The operations on requirements, decisions and questions.

import { type BriefDecision, type BriefQuestion, LIMITS } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { labelled } from "@gavrovesk/protocol/text";
import { checkLengths, clean, refuse, setCleaned, setGiven, shortLines, type Touched } from "../../docstore/ops.js";
import { decisionProblems, questionProblems } from "../concise.js";
import { affirm, PERSONS_QUESTION, theirs } from "./person.js";
import { keepLinks, metaOf, newId, numbered, refuseAll, type Step, setFilled, watchFields } from "./step.js";

/**
 * Adds or changes requirements, decisions and questions, whose ids come from the Brief's counters:
 * an operation without an id adds an item, one with an id changes the item it names. For an agent,
 * further checks protect what the person has decided. When an agent rewrites something already
 * settled, the watched fields are compared before and after, and each kind reacts differently: an
 * agreed requirement returns to proposed, an accepted decision stays accepted with a note, and an
 * answered question for the person opens again. Changes by the person have none of these effects.
 */
export function requirement(step: Step, op: BriefOp<"requirement">): Touched {
  const item = numbered(step, "requirement", op.id);
  checkLengths(op, LIMITS.requirement);
  if (step.agent && op.status !== undefined) {
    // An agent may send no status but proposed, and the next check refuses even that once the item
    // has left proposed.
    if (op.status !== "proposed") refuse(affirm(op.id, op.status, "requirement"));
    if (item && item.status !== "proposed") refuse(theirs(item.id, item.status));
  }
  if (!item) {
    const text = clean(op.text) ?? refuse("text is required to add a requirement.");
    // The text is checked first because newId advances the counter. The id must exist before
    // keepLinks, which records it as the holder of the links.
    const id = newId(step, "requirement");
    const { category = "other", priority = "should", status = "proposed" } = op;
    const rest = { verify: clean(op.verify), note: clean(op.note), links: keepLinks(step, id, op.links) };
    step.brief.requirements.push({ id, text, category, priority, status, ...rest, ...metaOf(step) });
    return { id, existed: false };
  }

  // The old values must be taken before the setters run. Note and links are not watched, so
  // changing them leaves an agreement standing.
  const changed = watchFields(item, ["text", "category", "priority", "verify"]);
  setFilled(item, op, "text", "requirement");
  setGiven(item, op, "category", "priority");
  setCleaned(item, op, "verify", "note");
  if (op.links) item.links = keepLinks(step, item.id, op.links);
  setGiven(item, op, "status");
  // Values are compared, so an agent that sends the same text again does not undo the agreement.
  if (step.agent && item.status === "agreed" && changed()) {
    item.status = "proposed";
    step.notes.push(`${item.id} returned to proposed: its ${changed()} changed after the person agreed it.`);
  }
  return { id: item.id, existed: true };
}

export function decision(step: Step, op: BriefOp<"decision">): Touched {
  const item = numbered(step, "decision", op.id);
  const { title, decision, alternatives } = LIMITS.decision;
  checkLengths(op, { title, decision, alternatives });
  if (step.agent) refuseAll(decisionProblems(op, item, step.context.tools));
  // The rationale is normalized and measured here, before the item is touched or a new one takes a
  // number.
  const rationale = rationaleOf(op.rationale);
  if (step.agent && op.status === "accepted") refuse(affirm(op.id, op.status, "decision"));
  // An agent cannot return an accepted decision to proposed, but it may supersede it, given a
  // rationale.
  if (step.agent && op.status === "proposed" && item?.status === "accepted") refuse(theirs(item.id, item.status));

  const changed = item && watchFields(item, ["title", "decision", "steps", "rationale", "alternatives"]);
  // A new decision starts with its required fields, then passes through the same setters as an
  // existing one. It has nothing to compare, so changed stays null for it.
  const target = item ?? addDecision(step, op);
  setFilled(target, op, "title");
  setFilled(target, op, "decision");
  if (op.steps !== undefined) target.steps = shortLines(op.steps);
  if (op.rationale !== undefined) target.rationale = rationale;
  setCleaned(target, op, "alternatives");
  if (op.links) target.links = keepLinks(step, target.id, op.links);
  setGiven(target, op, "status");
  // This looks at the stored result, so a rationale from an earlier operation is enough.
  if (step.agent && op.status === "superseded" && target.rationale === null) refuse("superseded needs a rationale.");
  if (step.agent && target.status === "accepted" && changed?.())
    step.notes.push(`${target.id} stays accepted with its ${changed()} changed; say so in your reply.`);
  return { id: target.id, existed: item !== null };
}

function addDecision(step: Step, op: BriefOp<"decision">): BriefDecision {
  const title = clean(op.title);
  const decision = clean(op.decision);
  if (title === null || decision === null) refuse("title and decision are required to add a decision.");
  const id = newId(step, "decision");
  const empty = { steps: [], rationale: null, alternatives: null, links: [] };
  const item: BriefDecision = { id, title, decision, status: "proposed", ...empty, ...metaOf(step) };
  step.brief.decisions.push(item);
  return item;
}

/**
 * A list becomes one line per entry, and a string has its line ends unified, so "a\r\nb" becomes
 * "a\nb". The limit applies to the joined text. Missing and empty both give null, which is why the
 * caller checks that a rationale was sent before storing it.
 */
function rationaleOf(given: BriefOp<"decision">["rationale"]): string | null {
  const rationale = Array.isArray(given) ? shortLines(given).join("\n") : given?.replace(/\r\n?/g, "\n").trim();
  checkLengths({ rationale }, { rationale: LIMITS.decision.rationale });
  return rationale || null;
}

export function question(step: Step, op: BriefOp<"question">): Touched {
  const item = numbered(step, "question", op.id);
  checkLengths(op, { text: LIMITS.question.text, answer: LIMITS.question.answer });
  if (step.agent) refuseAll(questionProblems(op, item, step.context.tools));
  // Options are read before the branch, so a bad one is refused before an item is added or
  // changed.
  const options = optionsOf(op.options ?? []);
  const answer = clean(op.answer);
  const answererOf = (status: string) => (status === "answered" ? step.context.by : null);
  if (!item) {
    const text = clean(op.text) ?? refuse("text is required to add a question.");
    // An answer sent without a status makes the question answered. An agent that adds a question
    // for the person that way is therefore refused below.
    const { for: asked = "person", status = answer === null ? "open" : "answered" } = op;
    if (step.agent && asked === "person" && status !== "open")
      refuse(
        "a question for the person starts open: the person answers it. Propose an answer in a note or a decision that links it, or ask it for: 'agent' if it is yours to answer.",
      );
    const id = newId(step, "question");
    const rest = { answer, answeredBy: answererOf(status), links: keepLinks(step, id, op.links), ...metaOf(step) };
    step.brief.questions.push({ id, text, context: shortLines(op.context), options, for: asked, status, ...rest });
    return { id, existed: false };
  }

  if (step.agent && item.for === "person") {
    // Sending back the stored answer or status is not a change, so an agent may repeat them while
    // editing other fields.
    const answers = op.answer !== undefined && answer !== item.answer;
    if (answers || (op.status ?? item.status) !== item.status || op.for === "agent") refuse(PERSONS_QUESTION(item.id));
  }
  const changed = watchFields(item, ["text", "context", "options"]);
  setFilled(item, op, "text", "question");
  if (op.context !== undefined) item.context = shortLines(op.context);
  if (op.options !== undefined) item.options = options;
  setGiven(item, op, "for");
  if (op.links) item.links = keepLinks(step, item.id, op.links);
  setCleaned(item, op, "answer");
  // A status that was sent wins. Otherwise an answer turns an open question into an answered one,
  // and any other status stays as it is.
  const status = op.status ?? (answer !== null && item.status === "open" ? "answered" : item.status);
  // The answerer is written only when the status changes, and leaving answered clears it.
  if (status !== item.status) Object.assign(item, { status, answeredBy: answererOf(status) });
  if (step.agent && item.for === "person" && item.status === "answered" && changed()) {
    // The note quotes the answer, so it has to be made before the answer is cleared below.
    step.notes.push(
      `${item.id} is open again: its ${changed()} changed after the person answered it${labelled(": ", item.answer)}`,
    );
    Object.assign(item, { status: "open", answer: null, answeredBy: null });
  }
  return { id: item.id, existed: true };
}

/** An option without an id takes the first free letter. */
function optionsOf(given: NonNullable<BriefOp<"question">["options"]>): BriefQuestion["options"] {
  const sent = given.map((option) =>
    typeof option === "string" ? { id: null, text: option } : { ...option, id: clean(option.id) },
  );
  // Letters that any option claims are set aside first, even when that option comes later. For
  // "LDO" followed by { id: "a", text: "Buck" }, the first gets b and the second keeps a.
  const letters = [..."abcdefghijklmnopqrstuvwxyz"].filter((letter) => !sent.some(({ id }) => id === letter));
  const options: BriefQuestion["options"] = [];
  for (const [i, option] of sent.entries()) {
    const text = clean(option.text) ?? refuse(`options[${i}]: text is empty.`);
    // When the letters run out the id is "", which the pattern below refuses.
    const id = option.id ?? letters.shift() ?? "";
    if (!/^[A-Za-z0-9][\w-]{0,19}$/.test(id))
      refuse(`options[${i}].id "${id}" is not a short id: letters, digits, - and _ ("top", "b").`);
    if (options.some((other) => other.id === id)) refuse(`options[${i}].id "${id}" is given twice.`);
    // Texts are compared after cleaning and with their case, so "LDO" and "ldo" count as two
    // options.
    if (options.some((other) => other.text === text)) refuse(`options[${i}]: "${text}" is given twice.`);
    options.push({ id, text });
  }
  return options;
}
