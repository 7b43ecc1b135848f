// The functions that need a part, each with the table of its candidates.

import { specValue } from "@gavrovesk/protocol/brief";
import {
  type BriefFunction,
  type Candidate,
  type CandidateSpec,
  candidateStatus,
  candidatesOf,
} from "@gavrovesk/protocol/brief/document";
import type { CandidateCheck } from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { labelled, lowerFirst, plural } from "@gavrovesk/protocol/text";
import { useKept } from "../../desk.js";
import { AgentButton, BriefChip, classes } from "../../kit.js";
import { candidateMarks } from "../../parts/marks.js";
import { HealthCells, HealthHeads } from "../../parts/pieces.js";
import { lcscCheck, linkHost, sortCandidates, specColumns, usedFolders, withParam } from "./candidates.js";
import { useAuthorText, useBrief } from "./context.js";
import {
  AddButton,
  BriefSection,
  EditButton,
  LinkChips,
  RowButton,
  StatusPill,
  useItemPlace,
  useItemRow,
} from "./items.js";
import { newItem, useOpenEditors } from "./open-editors.js";
import { CandidateEditor, FunctionEditor } from "./PartEditors.js";
import { EVIDENCE_LABELS, findCandidatesPrompt, needsText } from "./words.js";

/**
 * Lists the functions that need a part, under headings by group, each with a table of its
 * candidates. useOpenEditors decides whether a function appears as a FunctionRow or a
 * FunctionEditor. FunctionRow sorts the candidates and CandidatesTable settles the columns once,
 * so heads and cells agree. The cells join two sources: the candidate as entered, and its check
 * from the status, which may be absent. NeedMark and the two badges are exported for use
 * elsewhere.
 */
export function PartsSection() {
  const { brief, status } = useBrief();
  const { functions } = brief;
  const { rows: all, open, close, adding, add, closeNew } = useOpenEditors("functions", functions);
  // Either source is enough: the status entry, or a candidate marked "chosen" in the Brief itself,
  // which also covers a function without an entry.
  const isChosen = ({ id }: BriefFunction) =>
    entryOf(status.functions, id)?.chosen || candidatesOf(brief, id).some(({ status }) => status === "chosen");
  // Falling back to an empty array lets flatMap drop functions without a group, and the Set keeps
  // first-seen order: Power, none, Power, Radio gives Power, Radio.
  const groups = [...new Set(functions.flatMap(({ group }) => group || []))];
  // One flat list: a function that moves to another group keeps its open editor.
  const rows = [...groups, ""].flatMap((group) => {
    // The extra empty group at the end collects functions without one. They get the heading
    // "Other" only if some named group exists; otherwise the list has no headings.
    const members = all.filter(({ item }) => (item.group ?? "") === group);
    const head = groups.length > 0 && members.length > 0 && (
      <h4 key={`group ${group}`} className="label">
        {group || "Other"}
      </h4>
    );
    // The head can be false, which React skips. Its key has a "group " prefix to keep it apart
    // from the function ids used as keys beside it.
    return [
      head,
      ...members.map(({ item, opened }) =>
        opened ? (
          <FunctionEditor key={item.id} fn={item} onDone={() => close(item.id)} />
        ) : (
          <FunctionRow key={item.id} fn={item} onEdit={() => open(item)} />
        ),
      ),
    ];
  });
  return (
    <BriefSection
      id="parts"
      title="Part choices"
      meta={functions.length > 0 && `${functions.filter(isChosen).length} of ${functions.length} chosen`}
      empty={all.length === 0 && !adding && { add: "Add function", onAdd: add }}
      actions={<AddButton label="Add function" onClick={add} />}
    >
      {adding && <FunctionEditor onDone={closeNew} />}
      {rows}
    </BriefSection>
  );
}

function FunctionRow({ fn, onEdit }: { fn: BriefFunction; onEdit(): void }) {
  const { brief, status, editable, open, search, ask } = useBrief();
  // Named after the function, so each has its own flag. The form also needs editable, so a flag
  // that is still set shows nothing while the Brief cannot be edited.
  const [adding, setAdding] = useKept(newItem(`${fn.id} candidate`), false);
  const place = useItemPlace(fn.id, "card function");

  const state = entryOf(status.functions, fn.id);
  // The table lists rejected candidates too, but the count in the card line leaves them out: three
  // candidates with one rejected count as two.
  const candidates = sortCandidates(candidatesOf(brief, fn.id));
  const links = [...fn.requirements, ...fn.refs];
  return (
    <div {...place}>
      <div className="card-line">
        <button type="button" className="cut" title={fn.note ?? undefined} onClick={() => open(fn.id)}>
          <strong>{fn.name}</strong>
          {fn.qty > 1 && <span className="faint"> ×{fn.qty}</span>}
        </button>
        <BriefChip id={fn.id} />
        <StatusPill status={state?.state ?? "open"} title={state?.detail} />
        <span className="small muted">
          {plural(candidates.filter(({ status }) => status !== "rejected").length, "candidate")}
        </span>
        <span className="end">
          {editable && (
            <>
              <RowButton
                label="Find part"
                title="Find part in KiCad libraries and earlier boards"
                onClick={() => search(fn.id)}
              />
              <RowButton label="Add candidate" onClick={() => setAdding(true)} />
            </>
          )}
          <AgentButton iconOnly sm onClick={() => ask(findCandidatesPrompt(fn))} />
          <EditButton id={fn.id} onClick={onEdit} />
        </span>
      </div>
      {fn.needs.length + links.length > 0 && (
        <div className="needs wrap small muted">
          {needsText(fn)}
          <LinkChips links={links} />
        </div>
      )}
      {adding && editable && (
        <div className="card-body">
          <CandidateEditor functionId={fn.id} onDone={() => setAdding(false)} />
        </div>
      )}
      {candidates.length > 0 && <CandidatesTable fn={fn} candidates={candidates} />}
    </div>
  );
}

function CandidatesTable({ fn, candidates }: { fn: BriefFunction; candidates: readonly Candidate[] }) {
  // Worked out once for the whole table and handed to each row; a row choosing its own columns
  // would slip out of line with the heads.
  const params = specColumns(fn, candidates);
  // One candidate with an LCSC number is enough to add the column; the rest then need a cell as
  // well.
  const withLcsc = candidates.some(({ lcsc }) => lcsc);
  return (
    <div className="scroll">
      <table className="table dense">
        <thead>
          <tr>
            <th>Status</th>
            <th>MPN</th>
            <th className="maker">Maker</th>
            <th className="package">Package</th>
            {params.map((param) => (
              <th key={param} className="num">
                {param}
              </th>
            ))}
            <HealthHeads />
            <th className="num used" title="Earlier boards">
              Used
            </th>
            <th className="evidence">Evidence</th>
            {withLcsc && <th className="lcsc">LCSC</th>}
          </tr>
        </thead>
        <tbody>
          {candidates.map((candidate) => (
            <CandidateRow key={candidate.id} candidate={candidate} params={params} withLcsc={withLcsc} />
          ))}
        </tbody>
      </table>
    </div>
  );
}

function CandidateRow({ candidate, params, withLcsc }: { candidate: Candidate; params: string[]; withLcsc: boolean }) {
  // Without a check the Used and Evidence cells stay in place but empty, so the later columns do
  // not shift.
  const check = entryOf(useBrief().status.candidates, candidate.id);
  const status = candidateStatus(candidate);
  const row = useItemRow("candidate", candidate, status);
  // The title has to follow the spread to replace the row's own. A rejected candidate shows its
  // reason there, and falls back to the row's title when there is no text to show.
  return (
    <tr {...row} title={(status === "rejected" && labelled("Rejected: ", candidate.rationale)) || row.title}>
      <td>
        <StatusPill status={status} />
      </td>
      <td className="mono">
        {candidate.mpn}
        <div className="faint">{candidate.id}</div>
      </td>
      <td className="maker">{candidate.manufacturer ?? "—"}</td>
      <td className="package">{candidate.package ?? "—"}</td>
      {params.map((param) => (
        <SpecCell key={param} spec={withParam(candidate.specs, param)} param={param} check={check} />
      ))}
      <HealthCells marks={check && candidateMarks(check)} count={3} />
      <td className="num used">{check && <Used check={check} />}</td>
      <td className="evidence">{check && <EvidenceBadge check={check} />}</td>
      {withLcsc && <LcscCell candidate={candidate} check={check} />}
    </tr>
  );
}

function SpecCell({ spec, param, check }: { spec?: CandidateSpec; param: string; check?: CandidateCheck }) {
  // The value comes from the candidate, the verdict from the check. Only an explicit false colours
  // the cell; a need that is undecided or absent leaves it plain.
  const need = withParam(check?.needs, param);
  return (
    <td className={classes("num spec", !spec && "faint", need?.ok === false && "bad")} title={need?.text}>
      {spec ? typicalBelow(specValue(spec)) : "—"}
      <NeedMark ok={need?.ok} />
    </td>
  );
}

/**
 * Breaks only at the first bracket: "3 V (max 5 V)" becomes "3 V" with "(max 5 V)" on the next
 * line. A value without one is unchanged.
 */
const typicalBelow = (value: string) => value.replace(" (", "\n(");

export function NeedMark({ ok, param }: { ok: boolean | null | undefined; param?: string }) {
  // Null and undefined mean no verdict and draw nothing. Testing for falsy instead would also hide
  // the cross for false.
  if (typeof ok !== "boolean") return null;
  return (
    <span className={ok ? "ok" : "bad"} title={param && `${ok ? "Meets" : "Fails"} ${param}`}>
      {ok ? " ✓" : " ✗"}
    </span>
  );
}

/**
 * Real use comes first, counted in folders and not in entries of check.used. Only when there is
 * none does the first similar part show as "~", with its folder in the tooltip; otherwise a dash.
 */
function Used({ check }: { check: CandidateCheck }) {
  const [similar] = check.similar;
  if (check.used.length > 0) return usedFolders(check).length;
  return similar ? <span title={`Similar MPN on ${similar.folder}`}>~</span> : <span className="faint">—</span>;
}

export function EvidenceBadge({ check: { evidence } }: { check: CandidateCheck }) {
  // The null for "linked" leaves the badge in its neutral style, between the marked "verified" and
  // "none".
  return (
    <span className={classes("badge", { verified: "ok", linked: null, none: "warn" }[evidence])}>
      {EVIDENCE_LABELS[evidence]}
    </span>
  );
}

function LcscCell({ candidate, check }: { candidate: Candidate; check?: CandidateCheck }) {
  const lcsc = lcscCheck(candidate, check);
  // Returns a cell even with nothing to show, because the column exists as soon as any candidate
  // in the table has a number.
  if (!lcsc) return <td className="lcsc faint">—</td>;
  return (
    <td className="lcsc">
      <span className={classes("mono", lcsc.bad && "bad")} title={lcsc.text}>
        {candidate.lcsc}
      </span>{" "}
      {candidate.reported && <ReportedBadge candidate={candidate} />}
    </td>
  );
}

export function ReportedBadge({ candidate: { by, reported, found } }: { candidate: Candidate }) {
  const author = useAuthorText(by);
  // An agent's text loses only its first capital, so names inside it keep theirs; other authors
  // are lowercased throughout to fit mid-sentence.
  const who = by.kind === "agent" ? lowerFirst(author) : author.toLowerCase();
  // The reported link is preferred and the found one is the fallback, the same order as for the
  // date below. Each is tried on its own, so the date and the host can come from different
  // records.
  const from = labelled(", from ", linkHost(reported?.url) ?? linkHost(found.url));
  return (
    <span
      className="badge"
      title={`Reported in ${who}, ${reported?.date ?? found.date}${from}. Not verified by Gavro Vesk.`}
    >
      Reported
    </span>
  );
}
