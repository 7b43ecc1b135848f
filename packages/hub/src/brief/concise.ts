// An agent's questions and decisions are read at a glance, so they are short, and say neither where they came from nor
// which tool does the work. Only what an operation changes is looked at: an old long text may be sent again.

import { CONCISE, factLines } from "@gavrovesk/protocol/brief";
import type { BriefDecision, BriefQuestion } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { isRecord } from "@gavrovesk/protocol/json";
import { shortLines } from "../docstore/ops.js";

/**
 * The names of the tools that a text must not mention. With undefined, toolProblem finds none and
 * the other checks still run.
 */
type Tools = ReadonlySet<string> | undefined;
/**
 * A check that finds nothing adds null, so each result can be pushed without a test; `found` drops
 * the nulls at the end.
 */
type Problems = (string | null)[];

/**
 * The checks and the messages read the same limits from here, so a changed limit shows in both.
 */
const { question: Q, decision: D } = CONCISE;

/** Empty when the operation may be saved. */
export function questionProblems(op: BriefOp<"question">, old: BriefQuestion | null, tools: Tools): string[] {
  const problems: Problems = [];
  const text = newText(op.text, old?.text);
  // The guard is needed because newText gives "" for a text that is absent or unchanged, and
  // questionTextProblem would report "" for not ending in "?".
  if (text) problems.push(questionTextProblem(text), ...wording("text", text, tools));

  const facts = newList(op.context, old?.context);
  // The count is of what shortLines leaves, while the loop below runs over the entries as sent, so
  // that `context[2]` in a message is the sender's own third entry.
  const count = shortLines(facts).length;
  if (count > Q.context)
    problems.push(
      `context: at most ${Q.context} facts (${count}). Keep the ones the answer turns on; put the rest in a note (brief_edit note).`,
    );
  for (const [i, fact] of facts.entries()) {
    const field = `context[${i}]`;
    // A fact that is too long gets only the message about its length, not the one about choices
    // too. Its wording is looked at in either case.
    if (fact.length > Q.fact)
      problems.push(
        `${field}: one short fact ${over(fact, Q.fact)}: a fragment with numbers and units. Split it, or leave out what the answer does not need.`,
      );
    else if (INLINE_CHOICES.test(fact)) problems.push(`${field}: put the choices in options[], not in context.`);
    problems.push(...wording(field, fact, tools));
  }

  // Options come as plain strings or as objects with a text. Old and new ones are compared by text
  // alone, so an operation that changes nothing but an option's id has its options left unchecked.
  const textOf = (option: string | { text: string }) => (typeof option === "string" ? option : option.text);
  const options = newList(op.options?.map(textOf), old?.options.map(textOf));
  const { min, max } = Q.options;
  if (options.length > 0 && (options.length < min || options.length > max))
    problems.push(`options: ${min} to ${max} choices (${options.length}), or none.`);
  for (const [i, option] of options.entries()) {
    const field = `options[${i}]`;
    if (option.length > Q.option)
      problems.push(`${field}: one short choice ${over(option, Q.option)}. Put its trade-offs in context[].`);
    // Options are searched for tool names only, not for words that tell an origin.
    problems.push(toolProblem(field, option, tools));
  }
  return found(problems);
}

/**
 * Gives the first problem only, in the order length, choices within the text, form. A text that is
 * too long and also lists its choices is told of its length, and that message sends the choices to
 * options[] as well.
 */
function questionTextProblem(text: string): string | null {
  const background = `Put background in context[] (≤${Q.context} short facts)`;
  if (text.length > Q.text)
    return `text: one sentence, the question only ${over(text, Q.text)}. ${background} and choices in options[].`;
  if (INLINE_CHOICES.test(text))
    return `text: the question only. Put the choices in options[] (${Q.options.min}–${Q.options.max}, ≤${Q.option} characters each).`;
  const count = sentences(text);
  // Both are required: "Top is full. Which side?" ends in "?" but counts as two sentences, so it
  // is reported with "(2 sentences)".
  if (text.endsWith("?") && count === 1) return null;
  return `text: the question only, one sentence ending in "?"${count > 1 ? ` (${count} sentences)` : ""}. ${background}.`;
}

/** Empty when the operation may be saved. */
export function decisionProblems(op: BriefOp<"decision">, old: BriefDecision | null, tools: Tools): string[] {
  const problems: Problems = [];
  const title = newText(op.title, old?.title);
  // No guard for an unchanged title is needed here: "" is within the limit and matches none of the
  // wording patterns. The same holds for the decision and the alternatives below.
  if (title.length > D.title)
    problems.push(`title: a short name ${over(title, D.title)}. Put what is decided in decision.`);
  problems.push(...wording("title", title, tools));

  const decision = newText(op.decision, old?.decision);
  if (decision.length > D.decision)
    problems.push(
      `decision: what is decided, in one or two sentences ${over(decision, D.decision)}. Put the actions in steps[] (≤${D.step} characters each) and the reasons in rationale[] (≤${D.rationale} facts).`,
    );
  problems.push(...wording("decision", decision, tools));

  const steps = newList(op.steps, old?.steps);
  const count = shortLines(steps).length;
  if (count > D.steps) problems.push(`steps: at most ${D.steps} (${count}). Merge the small ones.`);
  for (const [i, step] of steps.entries()) {
    const field = `steps[${i}]`;
    if (step.length > D.step)
      problems.push(`${field}: one action ${over(step, D.step)}. Split it, or put the reason in rationale[].`);
    problems.push(...wording(field, step, tools));
  }

  const facts = newFacts(op.rationale, old?.rationale ?? "");
  if (facts.length > D.rationale)
    problems.push(`rationale: at most ${D.rationale} facts (${facts.length}). Keep the ones that decide it.`);
  for (const [i, fact] of facts.entries()) {
    // A rationale sent as one string has no entries that its sender could count, so its facts are
    // reported under the bare name.
    const field = Array.isArray(op.rationale) ? `rationale[${i}]` : "rationale";
    if (fact.length > D.fact)
      problems.push(
        `${field}: one fact per line ${over(fact, D.fact)}, a fragment with numbers and units. Give a list of up to ${D.rationale}: ["…", "…"].`,
      );
    problems.push(...wording(field, fact, tools));
  }

  const alternatives = newText(op.alternatives, old?.alternatives);
  if (alternatives.length > D.alternatives)
    problems.push(`alternatives: one line, the options not taken ${over(alternatives, D.alternatives)}.`);
  return found([...problems, toolProblem("alternatives", alternatives, tools)]);
}

/**
 * The typeof test also narrows the element type, which lets the callers return string[].
 */
const found = (problems: Problems) => problems.filter((problem) => typeof problem === "string");

/**
 * The length found and the limit: 130 characters where 120 are allowed give "(130/120)".
 */
const over = (text: string, limit: number) => `(${text.length}/${limit})`;

// What an operation changes, trimmed; empty for what it leaves as it is

function newText(given: string | null | undefined, old: string | null | undefined): string {
  const text = given?.trim() ?? "";
  return text === old ? "" : text;
}

/** With its empty entries, so that a problem names an entry by the place at which it was sent. */
function newList(given: readonly string[] | null | undefined, old: readonly string[] = []): string[] {
  // The lists are compared as JSON, so order and the bounds between entries count: ["a, b"] is not
  // ["a", "b"]. One changed entry makes the whole list new, and its old entries are checked again
  // with it.
  const same = JSON.stringify(shortLines(given)) === JSON.stringify(old);
  return given && !same ? given.map((entry) => entry.trim()) : [];
}

function newFacts(given: BriefOp<"decision">["rationale"], old: string): string[] {
  const facts = Array.isArray(given) ? shortLines(given) : factLines(given ?? null);
  // The old rationale is one string with a fact per line, so ["a", "b"] is unchanged against
  // "a\nb", whichever form it is sent in.
  return facts.join("\n") === old ? [] : facts;
}

// Wording

/** Two marks may also be pins, as in "VIN (1) and GND (2)", and what follows "option:" a single thing. */
const INLINE_CHOICES =
  /\((?:a\)(?!\s+(?:and|to)\b).*\(b|1\)(?!\s+(?:and|to)\b).*\(2)\)|\boptions?\s*:(?=.*(?:[,;]|\s\/\s|\bor\b))/is;
/**
 * Tied to the end of the string, so it must be given a text cut off right behind the full stop in
 * question.
 */
const ABBREVIATION =
  /\b(?:e\.g|i\.e|vs|etc|approx|incl|ca|cf|fig|no|nr|max|min|typ|nom|rev|ver|ref|resp|int|ext|dia|inc|ltd)\.$/i;
/**
 * This and SNAKE_CASE carry the g flag for matchAll, which works on a copy of the pattern. Calling
 * `test` on them directly would move their lastIndex and make the next result depend on the last
 * one.
 */
const PROVENANCE =
  /\b(?:proposed\s+)?answer\s+(?:to|for)\s+Q-\d+|\bfrom the person\b(?!['’]s)|\bthe person (?:said|says|answered|asked|wants)\b|\bin (?:the )?chat\b/gi;
/**
 * What stands before such words where they tell no origin: "until the person says otherwise" is a condition, "isolated
 * from the person" a distance, and "ask in the chat" an action.
 */
const NO_PROVENANCE = [
  /\b(?:until|till|unless|if|once|whenever|before|whether|in case|as (?:soon|long) as|pending|depend\w* on|wait\w* for)\b[^.,;:()]*$/i,
  /\b(?:away|far|apart|heat|distance|isolated|insulated|separated)\s+$/i,
  /(?:^|[.,;:]\s*|\b(?:and|then|to)\s+)(?:ask|tell|show|send|post|report|confirm)\b[^.,;:()]*$/i,
];
/**
 * Only the name behind an "mcp__…__" prefix is captured, so "mcp__hub__brief_edit" is looked up as
 * "brief_edit". Other names with underscores, such as kicad_sch, match too and count only if they
 * are in the set of tools.
 */
const SNAKE_CASE = /(?<![A-Za-z0-9])(?:mcp__[a-z]+__)?([a-z][a-z0-9]*(?:_[a-z0-9]+)+)(?!\w)/g;

function sentences(text: string): number {
  // A mark ends a sentence only before a blank and a capital, bracket or quote. The dot in "3.3 V"
  // does not, nor does the last mark of the text, hence the 1 added below.
  const ends = [...text.matchAll(/[.!?](?=\s+[A-Z(“"'])/g)];
  // Eight characters before the dot hold the longest abbreviation, "approx", and what stands
  // before it, which the word boundary needs. "Swap U2 vs. U3?" has one candidate, the dot of
  // "vs.", which is dropped: 1 + 0 = 1.
  return 1 + ends.filter(({ index }) => !ABBREVIATION.test(text.slice(Math.max(0, index - 8), index + 1))).length;
}

const wording = (field: string, text: string, tools: Tools) => [
  provenanceProblem(field, text),
  toolProblem(field, text, tools),
];

function provenanceProblem(field: string, text: string): string | null {
  // Each exception must reach up to the phrase itself. "Wait until the person says so" is excused;
  // in "Ask later. The person said 5 V" the full stop cuts "Ask" off, so the phrase is reported.
  const isOrigin = ({ index }: RegExpExecArray) => !NO_PROVENANCE.some((words) => words.test(text.slice(0, index)));
  // An excused phrase does not hide a later one: the search goes on to the first that tells an
  // origin.
  const phrase = [...text.matchAll(PROVENANCE)].find(isOrigin)?.[0];
  if (phrase === undefined) return null;
  const id = /Q-\d+/.exec(phrase)?.[0];
  return `${field}: leave out where it came from ("${phrase}")${id ? `; put ${id} in links[]` : ""}. The item's links and author record that.`;
}

function toolProblem(field: string, text: string, tools: Tools): string | null {
  const tool = [...text.matchAll(SNAKE_CASE)].map((match) => match[1]!).find((name) => tools?.has(name));
  return tool ? `${field}: say the action, not the tool ("Swap J3's footprint to …", not "${tool} …").` : null;
}

// What the description of `brief_edit` shows

export const EXAMPLE_QUESTION: BriefOp<"question"> = {
  op: "question",
  text: "Which side does J3 go on?",
  context: [
    "J3: 2x13 1.27 mm SMD, about 17 x 7 mm",
    "At (149.9, 81.6) it overhangs the top edge by 1.5 mm and overlaps J4",
    "So far every part is on top",
  ],
  options: [
    { id: "top", text: "Top, moved to about (154, 84); crowds U8, R1, C21" },
    { id: "bottom", text: "Bottom, same spot; hand-soldered after the hot plate" },
  ],
  links: ["J3", "J4"],
};

/**
 * Q-1 stands in links[] and in none of the texts, as the message of provenanceProblem asks.
 */
export const EXAMPLE_DECISION: BriefOp<"decision"> = {
  op: "decision",
  title: "Bring the board to the schematic for J3",
  decision: "Swap J3 to the 2x13 1.27 mm SMD header and sync the board to the schematic.",
  steps: [
    "Swap J3's footprint to PinHeader_2x13_P1.27mm_Vertical_SMD; the symbol stays",
    "Update the board from the schematic: pads take the /Microcontroller/* nets",
    "Re-place J3 in the edges phase",
    "Re-route J3's fan-out as its own step",
  ],
  rationale: [
    "MCU.kicad_sch saved after the board: 2026-10-22 vs 2026-10-21",
    "All 55 LW-003 findings come from the unfinished header change",
    "Old J3 pins 2–6 now carry other nets: their tracks can't stay",
  ],
  links: ["Q-1", "J3", "U2"],
};

/** A value as tool descriptions write an operation: JSON on one line, with bare keys. */
export function opText(value: unknown): string {
  // Arrays are taken first, so that they are written as lists whatever isRecord says of them.
  if (Array.isArray(value)) return `[${value.map(opText).join(", ")}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  // Only the keys go bare. Strings pass through JSON.stringify, which quotes them and escapes line
  // breaks, so the result stays on one line: {id: "top", text: "Top"}.
  const fields = Object.entries(value).map(([key, field]) => `${key}: ${opText(field)}`);
  return `{${fields.join(", ")}}`;
}
