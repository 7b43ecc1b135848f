// The operation that records a part for a function. Without an id, the function's candidate of the same part number is
// the one that is meant.

import { mpnBase, normMpn } from "@gavrovesk/protocol/brief";
import {
  type Brief,
  type Candidate,
  type CandidateSpec,
  candidatesOf,
  LIMITS,
} from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { checkLengths, clean, refuse, setCleaned, setGiven, type Touched } from "../../docstore/ops.js";
import { LCSC_NUMBER } from "../checks/mpn.js";
import { affirm, personsDecision, theirs } from "./person.js";
import { finite, metaOf, newId, numbered, type Step, watchFields } from "./step.js";

type Op = BriefOp<"candidate">;

/** The fields that say which part a candidate is and how it is placed: what the person's choice was about. */
const CANDIDATE_CONTENT = [
  "mpn",
  "manufacturer",
  "package",
  "value",
  "symbol",
  "footprint",
  "part",
  "datasheet",
  "lcsc",
  "specs",
] as const;

/** For an agent. */
export const noFunctionText = (id: string): string =>
  `No function ${id}. Add it with brief_edit {op: "function", id: "${id}", name, needs}.`;

/**
 * Finds the candidate by id, else by function and part number, else adds one, and then sets what
 * was given. What can be judged from the operation alone is refused before anything is touched.
 * The later refusals may leave the copy half changed, which does no harm as long as a Brief with
 * errors is not saved.
 */
export function candidate(step: Step, given: Op): Touched {
  // Comes first, so that the checks and the stored values see the same links.
  const op = withSafeLinks(given);
  const { brief, agent } = step;
  let found = numbered(step, "candidate", op.id);
  const functionId = op.function?.trim();
  const mpn = op.mpn?.trim();
  if (functionId !== undefined && !brief.functions.some(({ id }) => id === functionId))
    refuse(agent ? noFunctionText(functionId) : `No function ${functionId}.`);
  if (mpn !== undefined && (mpn.length < 2 || mpn.length > 80))
    refuse("mpn is 2 to 80 characters, as the maker writes it.");
  if (!found) {
    // `refuse` throws, so from here on either an item was found or both values are present; the
    // assertions at the call of `add` rest on this.
    if (functionId === undefined || mpn === undefined) refuse("function and mpn are required to add a candidate.");
    found = withMpn(brief, functionId, mpn)[0] ?? null;
    // From here on a refusal names the candidate that was matched, which the sender did not.
    if (found) step.label = `candidate ${found.id}`;
  }
  // Has to run while the item still holds its old function and status, against which the operation
  // is compared.
  if (agent) checkPersons(op, found, functionId);
  checkValues(op);

  const item = found ?? add(step, op, functionId!, mpn!);
  const { mpn: former } = item;
  // The watch must begin before any field is set, or `changed` would have nothing to compare with.
  // For a new item `former` is already the given number, so the warning about specs stays quiet.
  const changed = watchFields(item, CANDIDATE_CONTENT);
  item.function = functionId ?? item.function;
  if (mpn !== undefined) {
    // Searched under the function that the item has now, which may be the new one. The item itself
    // is passed over, so its own number can be written in another form.
    const twin = withMpn(brief, item.function, mpn).find((other) => other !== item);
    if (twin) refuse(`${twin.id} already has ${twin.mpn} for ${item.function}.`);
    item.mpn = mpn;
  }
  setValues(step, item, op);
  // An empty list counts as given: [] clears the specs without a warning. Numbers with the same
  // base keep their specs in silence.
  if (!op.specs && item.specs.length > 0 && mpnBase(item.mpn) !== mpnBase(former))
    step.warnings.push(`${item.id} still has the specs given for ${former}: give those of ${item.mpn}, or [].`);
  setStatus(step, item, op.status);

  // Asked only after the values are set, so a rationale from this operation will do, and so will
  // one that the item had before.
  if (agent && op.status === "rejected" && item.rationale === null)
    refuse(`rejected needs a rationale: why ${item.mpn} does not fit ${item.function}.`);
  // A change of function does not count here, as it is not among the watched fields;
  // `checkPersons` has already refused it for a part that the person decided on.
  const decided = agent && found && changed() ? decisionOn(item) : null;
  // The two decisions are treated differently. A rejection stands, and the edit is refused. A
  // choice gives way: the edit is kept, but the part goes back to being a recommended candidate,
  // with a note so that the person can choose again.
  if (decided === "rejected")
    refuse(
      `${item.id} was rejected by the person; an agent cannot change its ${changed()}. Add the other part as a new candidate.`,
    );
  if (decided === "chosen") {
    Object.assign(item, { status: "candidate", recommended: true, decidedBy: null });
    step.notes.push(
      `${item.id} returned to candidate (recommended): its ${changed()} changed after the person chose it.`,
    );
  }
  if (!found && item.datasheet === null) step.warnings.push(`${item.id} has no datasheet.`);
  // Also true for a candidate matched by part number, so that its `base` is checked for conflicts
  // like that of one named by id.
  return { id: item.id, existed: found !== null };
}

const withMpn = (brief: Brief, functionId: string, mpn: string): Candidate[] =>
  candidatesOf(brief, functionId).filter((other) => normMpn(other.mpn) === normMpn(mpn));

const decisionOn = (item: Candidate) =>
  personsDecision({ kind: "candidate", id: item.id, item }) as "chosen" | "rejected" | null;

/**
 * An agent may not choose a part at all, not even one it is just adding. For a part that the
 * person decided on it may repeat the present function and status, but not change them.
 */
function checkPersons({ status }: Op, item: Candidate | null, functionId: string | undefined): void {
  if (status === "chosen") refuse(affirm(item?.id, status, "candidate"));
  const decided = item && decisionOn(item);
  if (!decided) return;
  if (functionId !== undefined && functionId !== item.function)
    refuse(
      `${item.id} was ${decided} by the person for ${item.function}; an agent cannot move it to ${functionId}. Add ${item.mpn} to ${functionId} as a new candidate.`,
    );
  if (status !== undefined && status !== item.status) refuse(theirs(item.id, decided));
}

/** Libraries still name many datasheets by http, whose makers have long answered by https. */
function withSafeLinks(op: Op): Op {
  // Undefined and null pass through as they are, since the first leaves a field alone and the
  // second clears it. The `reported` link is not rewritten; the check on it takes http as well.
  const safe = <T extends string | null | undefined>(link: T) =>
    typeof link === "string" ? link.replace(/^\s*http:\/\//i, "https://") : link;
  const { datasheet, found } = op;
  return { ...op, datasheet: safe(datasheet), ...(found && { found: { ...found, url: safe(found.url) } }) };
}

const HTTPS = /^https:\/\/\S+$/i;
const LINK = /^https?:\/\/\S+$/i;
const SCHEME = /^[a-z][a-z0-9+.-]*:/i;
/**
 * "C:\docs\reg.pdf" looks like a link with the scheme "c:", so drive letters need a pattern of
 * their own to count as paths.
 */
const DRIVE = /^[a-z]:[\\/]/i;
export const DATE = /^\d{4}-\d{2}-\d{2}$/;

function checkValues(op: Op): void {
  // A value that `clean` turns into null has no form to test and passes.
  const misfits = (value: string | null | undefined, form: RegExp) =>
    clean(value) !== null && !form.test(clean(value)!);
  if (misfits(op.lcsc, LCSC_NUMBER)) refuse(`lcsc "${op.lcsc}" is not an LCSC number (C followed by digits).`);
  for (const field of ["symbol", "footprint"] as const)
    if (misfits(op[field], /^[^:]+:[^:]+$/)) refuse(`${field} "${op[field]}" is not Lib:Name.`);
  const datasheet = clean(op.datasheet) ?? "";
  if (SCHEME.test(datasheet) && !DRIVE.test(datasheet) && !HTTPS.test(datasheet))
    refuse(`datasheet "${datasheet}" is neither an https link nor a path.`);

  const { found, reported, specs = [] } = op;
  // A missing link becomes "" here and fails the pattern, so for `web` the link is required; for
  // other sources it may be absent.
  if (found?.via === "web" && !HTTPS.test(clean(found.url) ?? ""))
    refuse("found.via web needs found.url: the https page it was found on.");
  if (misfits(found?.url, LINK)) refuse(`found.url "${found?.url}" is not a link.`);
  if (found?.date !== undefined && !DATE.test(found.date)) refuse("found.date is YYYY-MM-DD.");
  if (reported && !DATE.test(reported.date)) refuse("reported.date is YYYY-MM-DD.");
  if (misfits(reported?.url, LINK)) refuse(`reported.url "${reported?.url}" is not a link.`);
  if (specs.length > LIMITS.candidate.specs) refuse(`at most ${LIMITS.candidate.specs} specs.`);
  checkLengths(op, { notes: LIMITS.candidate.notes, rationale: LIMITS.candidate.rationale });
}

/**
 * Gives every field a value, so that the item is complete even when the operation names few of
 * them. The link and the date of `found` are placeholders until `setValues` fills them from the
 * same operation.
 */
function add(step: Step, { found }: Op, functionId: string, mpn: string): Candidate {
  if (!found) refuse("found {via, url, date} is required to add a candidate: where it was found.");
  const item: Candidate = {
    id: newId(step, "candidate"),
    function: functionId,
    mpn,
    manufacturer: null,
    package: null,
    description: null,
    value: null,
    specs: [],
    symbol: null,
    footprint: null,
    part: null,
    datasheet: null,
    lcsc: null,
    reported: null,
    found: { via: found.via, url: null, date: step.context.today },
    status: "candidate",
    recommended: false,
    rationale: null,
    notes: null,
    decidedBy: null,
    ...metaOf(step),
  };
  step.brief.candidates.push(item);
  return item;
}

function setValues({ context }: Step, item: Candidate, op: Op): void {
  setCleaned(item, op, "manufacturer", "package", "description", "value", "symbol", "footprint", "part");
  setCleaned(item, op, "datasheet", "lcsc", "notes", "rationale");
  const { specs, reported, found } = op;
  // Replaces the whole list: a spec that is not sent again is gone.
  if (specs) item.specs = specs.map(specOf);
  // Left out, the report stays; null removes it; an object replaces all of it, so a price that is
  // not repeated becomes null. `found` is replaced as a whole too, and takes today's date when
  // none is given.
  if (reported !== undefined)
    item.reported = reported && {
      jlc: reported.jlc ?? null,
      price: clean(reported.price),
      stock: clean(reported.stock),
      url: clean(reported.url),
      date: reported.date,
    };
  if (found) item.found = { via: found.via, url: clean(found.url), date: found.date ?? context.today };
  setGiven(item, op, "recommended");
}

const specOf = ({
  param,
  min,
  typ,
  max,
  unit,
  text,
  page,
}: Partial<CandidateSpec> & { param: string }): CandidateSpec => ({
  param: param.trim(),
  min: finite(min),
  typ: finite(typ),
  max: finite(max),
  unit: clean(unit),
  text: clean(text),
  page: finite(page),
});

/**
 * Choosing a part takes the choice from the function's other candidates. One that had been chosen on somebody's
 * recommendation is not recommended again by that.
 */
function setStatus({ brief, context }: Step, item: Candidate, status: Op["status"]): void {
  // Sending the present status again changes nothing, so `decidedBy` keeps naming whoever decided
  // first.
  if (status === undefined || status === item.status) return;
  // The item cannot be among those reset, since its own status is not yet "chosen". The function
  // is the one it has after any move.
  if (status === "chosen")
    for (const other of candidatesOf(brief, item.function))
      if (other.status === "chosen") Object.assign(other, { status: "candidate", recommended: false, decidedBy: null });
  item.status = status;
  // A plain candidate has nobody's decision on it; with any other status the sender of the change
  // is recorded.
  item.decidedBy = status === "candidate" ? null : context.by;
}
