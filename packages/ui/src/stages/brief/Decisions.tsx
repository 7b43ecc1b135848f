// The Brief's decisions, and the parts that are chosen.

import { countsOf, DECISION_STATUSES } from "@gavrovesk/protocol/brief";
import type { BriefDecision, Candidate } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { useState } from "react";
import { BriefChip, keyActivate, statusWord } from "../../kit.js";
import { splitLinks } from "../../lib/text.js";
import { useAuthorText, useBrief, useBriefSave } from "./context.js";
import { BriefField, ChoiceField, ItemEditor, useFields } from "./editors.js";
import {
  AddButton,
  AuthorStamp,
  BriefFacts,
  BriefIdText,
  BriefSection,
  ClampedText,
  EditButton,
  FoldToggle,
  LinkChips,
  RowButton,
  StatusPill,
  useItemRow,
} from "./items.js";
import { useOpenEditors } from "./open-editors.js";
import { decisionProvenance, localTime, orNull, rationaleView, splitLines } from "./words.js";

/**
 * Lists the Brief's decisions as cards that turn into editors in place, then the candidates with
 * status "chosen" as a table. useOpenEditors supplies the rows and says which are open: an open
 * row renders DecisionEditor, a closed one DecisionItem. Both kinds of row send a "decision"
 * operation, but the card's buttons send only a new status while the editor sends the whole set of
 * typed fields. Rationale is exported because the item drawer shows the same reasoning.
 */
export function DecisionsSection() {
  const { brief } = useBrief();
  const { decisions } = brief;
  const { rows, open, close, adding, add, closeNew } = useOpenEditors("decisions", decisions);
  // Chosen parts count toward the section's empty test too, so a Brief with one chosen part and no
  // decisions shows the table, not the empty state.
  const chosen = brief.candidates.filter(({ status }) => status === "chosen");
  // The total comes from countsOf, not from the length of the list. At 0 the meta text is left
  // out, so "0 of 0 accepted" does not appear.
  const active = countsOf(brief).decisions;
  const accepted = decisions.filter(({ status }) => status === "accepted").length;
  return (
    <BriefSection
      id="decisions"
      title="Decisions"
      meta={active > 0 && `${accepted} of ${active} accepted`}
      empty={rows.length + chosen.length === 0 && !adding && { add: "Add", onAdd: add }}
      actions={<AddButton onClick={add} />}
    >
      {adding && <DecisionEditor onDone={closeNew} />}
      {rows.map(({ item, opened }) =>
        opened ? (
          <DecisionEditor key={item.id} decision={item} onDone={() => close(item.id)} />
        ) : (
          <DecisionItem key={item.id} decision={item} onEdit={() => open(item)} />
        ),
      )}
      {chosen.length > 0 && (
        <>
          <h4 className="label">Chosen parts</h4>
          <table className="table">
            <tbody>
              {chosen.map((candidate) => (
                <ChosenPart key={candidate.id} candidate={candidate} />
              ))}
            </tbody>
          </table>
        </>
      )}
    </BriefSection>
  );
}

/**
 * One component per candidate, because useAuthorText is a hook: called in the parent's map, it
 * would run a varying number of times as parts are chosen or dropped.
 */
function ChosenPart({ candidate }: { candidate: Candidate }) {
  const { open } = useBrief();
  const show = () => open(candidate.id);
  return (
    <tr title={`Chosen by ${useAuthorText(candidate.decidedBy)}`} onClick={show} {...keyActivate(show)}>
      <td>
        <BriefChip id={candidate.function} />
      </td>
      <td className="text">
        <span className="mono" title={candidate.rationale ?? undefined}>
          {candidate.mpn}
        </span>{" "}
        <span className="mono faint">{candidate.id}</span>
      </td>
    </tr>
  );
}

function DecisionItem({ decision, onEdit }: { decision: BriefDecision; onEdit(): void }) {
  const { editable } = useBrief();
  const { busy, save } = useBriefSave();
  const { id, status, by, at } = decision;
  // Lives as long as the card. Opening the editor replaces the card under the same key, so "Why"
  // is folded again afterwards.
  const [why, setWhy] = useState(false);
  const author = useAuthorText(by);
  const rationale = rationaleView(decision.rationale);
  // Questions shown after "from" are filtered out of the link chips below, so none appears twice:
  // with links a and b, and a as the source question, the chips show only b. Without a provenance
  // the filter keeps the full list.
  const from = decisionProvenance(decision);
  // Sends the revision on screen as base, so the change is tied to what the reader saw. A proposed
  // decision offers both buttons, an accepted one only Dismiss, and a superseded one only Accept,
  // which is then not solid.
  const decide = (status: BriefDecision["status"]) =>
    save({ op: "decision", id, status, base: decision.rev }, decision);
  return (
    <div {...useItemRow("decision", decision, `card entry ${status}`)}>
      <span className="mono faint">{id}</span>
      <div className="stack">
        <strong>
          <BriefIdText text={decision.title} />
        </strong>
        <ClampedText text={decision.decision} />
        <BriefFacts items={decision.steps} numbered />
        <footer className="wrap">
          <StatusPill status={status} />
          <AuthorStamp by={by} at={at} decided={status === "accepted"} />
          {rationale && <FoldToggle label="Why" open={why} onToggle={() => setWhy(!why)} />}
          {from && (
            <span className="wrap small faint" title={`${author} · ${localTime(at)}`}>
              from <LinkChips links={from.questions} />
              {from.who && `· ${from.who}`}
            </span>
          )}
          <LinkChips links={decision.links.filter((link) => !from?.questions.includes(link))} />
        </footer>
        {why && rationale && <Rationale view={rationale} />}
      </div>
      {editable && (
        <div className="end">
          {status !== "accepted" && (
            <RowButton
              label="Accept"
              solid={status === "proposed"}
              disabled={busy}
              onClick={() => decide("accepted")}
            />
          )}
          {status !== "superseded" && (
            <RowButton label="Dismiss" disabled={busy} onClick={() => decide("superseded")} />
          )}
          <EditButton id={id} onClick={onEdit} />
        </div>
      )}
    </div>
  );
}

/**
 * The caller checks for a missing rationale first; there is no branch for it here. A string
 * becomes a paragraph, and a list goes to BriefFacts.
 */
export function Rationale({ view }: { view: string | string[] }) {
  if (typeof view !== "string") return <BriefFacts items={view} />;
  return (
    <p className="muted">
      <BriefIdText text={view} />
    </p>
  );
}

function DecisionEditor({ decision, onDone }: { decision?: BriefDecision; onDone(): void }) {
  // The lists are edited as plain text: steps one to a line, links joined by commas. A new
  // decision has no id, so its fields go under the fixed name "new decision" and start as
  // "proposed".
  const [typed, field, form] = useFields(
    decision?.id ?? "new decision",
    {
      title: decision?.title ?? "",
      decision: decision?.decision ?? "",
      steps: decision?.steps.join("\n") ?? "",
      rationale: decision?.rationale ?? "",
      alternatives: decision?.alternatives ?? "",
      status: decision?.status ?? "proposed",
      links: decision?.links.join(", ") ?? "",
    },
    decision,
  );
  // Rebuilt from the typed text on each render. Title and decision are trimmed first, so one
  // holding only spaces counts as empty, and the editor then gets null in place of an operation.
  // The id and base are not set here; ItemEditor receives the decision itself as item.
  const op: BriefOp<"decision"> = {
    op: "decision",
    title: typed.title.trim(),
    decision: typed.decision.trim(),
    steps: splitLines(typed.steps),
    rationale: orNull(typed.rationale),
    alternatives: orNull(typed.alternatives),
    status: typed.status,
    links: splitLinks(typed.links),
  };
  return (
    <div className="card editing">
      <ItemEditor form={form} item={decision} op={op.title && op.decision ? op : null} onDone={onDone}>
        <BriefField label={decision?.id ?? "Title"} wide focus {...field("title")} />
        <BriefField label="Decision" rows={2} placeholder="Needed" {...field("decision")} />
        <BriefField label="Steps" rows={3} {...field("steps")} />
        <BriefField label="Why" rows={3} {...field("rationale")} />
        <BriefField label="Alternatives" wide {...field("alternatives")} />
        <ChoiceField label="Status" {...field("status")} of={DECISION_STATUSES} word={statusWord} />
        <BriefField label="Links" mono {...field("links")} />
      </ItemEditor>
    </div>
  );
}
