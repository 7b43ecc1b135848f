// One item of the Brief in the drawer.

import { chosenOption } from "@gavrovesk/protocol/brief";
import {
  type BriefDecision,
  type BriefDiagram,
  type BriefFunction,
  type BriefQuestion,
  candidateStatus,
  candidatesOf,
  findItem,
  type Requirement,
} from "@gavrovesk/protocol/brief/document";
import { entryOf } from "@gavrovesk/protocol/state";
import { capitalize } from "@gavrovesk/protocol/text";
import type { ItemMeta } from "@gavrovesk/protocol/wire/documents";
import type { ReactNode } from "react";
import { MarkdownText } from "../../chat/MarkdownText.js";
import { AgentButton, BriefChip, classes } from "../../kit.js";
import { Fact } from "../../parts/pieces.js";
import { CandidateCard, useEditedCandidate } from "./CandidateCard.js";
import { useAuthorText, useBrief } from "./context.js";
import { Rationale } from "./Decisions.js";
import { AuthorLine, BriefAside, BriefFacts, BriefIdText, LinkChips, RowButton, StatusPill } from "./items.js";
import { CATEGORY_LABELS, findCandidatesPrompt, needsText, PRIORITY_LABELS, rationaleView } from "./words.js";

/**
 * Shows one item of the Brief, looked up by id, in a side panel. The kind that findItem reports
 * picks the body: a candidate gets its own CandidateCard, the other kinds share one BriefAside
 * frame around their facts. Those bodies close with who last changed the item, mostly through
 * Facts. Functions and diagrams also draw on the status that useBrief returns beside the Brief,
 * where an item may have no entry.
 */
export function BriefItemDrawer({ id, onClose }: { id: string; onClose(): void }) {
  const entry = findItem(useBrief().brief, id);
  // Read before the switch although only the not-found case uses it, since a hook has to run on
  // every render in the same order.
  const [edited] = useEditedCandidate(id);
  // The bodies are passed as elements, not called as functions, so each keeps its own hooks and
  // the drawer can move between kinds without changing its own hook order.
  const aside = (title: string, body: ReactNode, tooltip?: string | null) => (
    <BriefAside title={title} tooltip={tooltip} onClose={onClose}>
      <div className="group">{body}</div>
    </BriefAside>
  );
  // The key on CandidateCard makes React start a fresh card when the id changes, so state from one
  // candidate does not carry over to the next.
  switch (entry?.kind) {
    case "candidate":
      return <CandidateCard key={id} candidate={entry.item} onClose={onClose} />;
    case "requirement":
      return aside(id, <RequirementFacts req={entry.item} />);
    case "question":
      return aside(id, <QuestionFacts question={entry.item} />);
    case "decision":
      return aside(id, <DecisionFacts decision={entry.item} />);
    case "function":
      return aside(`${id} · ${entry.item.name}`, <FunctionFacts fn={entry.item} />);
    case "diagram":
      return aside(`${id} · ${entry.item.title}`, <DiagramFacts diagram={entry.item} />, entry.item.caption);
    case "note":
    case "summary":
      return aside(
        entry.item.title ?? "Summary",
        <>
          <MarkdownText text={entry.item.text || "—"} />
          <AuthorLine by={entry.item.by} at={entry.item.at} />
        </>,
      );
    // The id is not in the Brief, but a candidate under edit may still be held for it. This card
    // has the same type, key and position as the one in the "candidate" case, so React keeps its
    // state when the item drops out of the Brief while the drawer is open.
    case undefined:
      if (edited) return <CandidateCard key={id} candidate={edited} onClose={onClose} />;
      return aside(id, <p className="faint">Not found</p>);
  }
}

/** An item's properties, the last of which is its last change. */
function Facts({ of, children }: { of: ItemMeta; children: ReactNode }) {
  return (
    <dl className="props">
      {children}
      <Fact name="Changed">
        <AuthorLine by={of.by} at={of.at} />
      </Fact>
    </dl>
  );
}

/**
 * An empty list still gets a row, with a dash, so the reader can tell "no links" from a property
 * that is not shown.
 */
function Links({ name = "Links", ids }: { name?: string; ids: readonly string[] }) {
  return <Fact name={name}>{ids.length > 0 ? <LinkChips links={ids} /> : "—"}</Fact>;
}

function RequirementFacts({ req }: { req: Requirement }) {
  // The relation is stored on the functions, so it is found by scanning them: if two functions
  // list this requirement, "Served by" shows both ids, and if none does, a dash.
  const serving = useBrief().brief.functions.filter(({ requirements }) => requirements.includes(req.id));
  return (
    <>
      <p>
        <BriefIdText text={req.text} />
      </p>
      <div className="wrap">
        <StatusPill status={req.status} />
        <span className="badge">{CATEGORY_LABELS[req.category]}</span>
        <span className="badge">{PRIORITY_LABELS[req.priority]}</span>
      </div>
      <Facts of={req}>
        <Fact name="Verification">{req.verify ?? "—"}</Fact>
        <Fact name="Note">{req.note}</Fact>
        <Links ids={req.links} />
        <Links name="Served by" ids={serving.map(({ id }) => id)} />
      </Facts>
    </>
  );
}

function QuestionFacts({ question }: { question: BriefQuestion }) {
  const { options, answer, answeredBy } = question;
  // The hook runs even when nobody has answered; its text is used only if answeredBy is set.
  const answerer = useAuthorText(answeredBy);
  // Compared with the options by identity, so it has to be an element of question.options and not
  // a copy, or no option gets the tick. The free-text answer is shown only when no option matches,
  // since a ticked option already says it.
  const chosen = chosenOption(question);
  return (
    <>
      <p>
        <BriefIdText text={question.text} />
      </p>
      <div className="wrap">
        <StatusPill status={question.status} />
        <span className="badge">{capitalize(question.for)}</span>
      </div>
      {options.length > 0 && (
        <div className="wrap">
          {options.map((option) => (
            <span key={option.id} className={classes("option badge", option === chosen && "ok")}>
              {option === chosen && "✓ "}
              {option.text}
            </span>
          ))}
        </div>
      )}
      <BriefFacts items={question.context} />
      {answer && !chosen && <MarkdownText text={answer} />}
      <Facts of={question}>
        <Fact name="Answered by">{answeredBy && answerer}</Fact>
        <Links ids={question.links} />
      </Facts>
    </>
  );
}

/**
 * Shows the links in full, including source questions that the card in the decisions list sets
 * apart after "from". A missing rationale is turned into a dash here, because Rationale does not
 * handle one.
 */
function DecisionFacts({ decision }: { decision: BriefDecision }) {
  const rationale = rationaleView(decision.rationale);
  return (
    <>
      <strong>{decision.title}</strong>
      <div className="wrap">
        <StatusPill status={decision.status} />
      </div>
      <MarkdownText text={decision.decision} />
      <Facts of={decision}>
        <Fact name="Steps">{decision.steps.length > 0 && <BriefFacts items={decision.steps} numbered />}</Fact>
        <Fact name="Why">{rationale ? <Rationale view={rationale} /> : "—"}</Fact>
        <Fact name="Alternatives">{decision.alternatives}</Fact>
        <Links ids={decision.links} />
      </Facts>
    </>
  );
}

function FunctionFacts({ fn }: { fn: BriefFunction }) {
  const { brief, status, editable, search, ask } = useBrief();
  // There may be no entry for this function, in which case the pill reads "open" without a
  // tooltip.
  const state = entryOf(status.functions, fn.id);
  // Kept in the order candidatesOf gives and including rejected ones, unlike the table under Part
  // choices, which sorts them first.
  const candidates = candidatesOf(brief, fn.id).map((candidate) => (
    <div key={candidate.id} className="wrap">
      <BriefChip id={candidate.id} />
      <span className="mono">{candidate.mpn}</span>
      <StatusPill status={candidateStatus(candidate)} />
    </div>
  ));
  // The quantity is shown only above one: qty 4 gives "×4", qty 1 no badge. Find part needs an
  // editable Brief, while the agent button is offered either way.
  return (
    <>
      <div className="wrap">
        <StatusPill status={state?.state ?? "open"} title={state?.detail} />
        {fn.group && <span className="badge">{fn.group}</span>}
        {fn.qty > 1 && <span className="badge">×{fn.qty}</span>}
      </div>
      <Facts of={fn}>
        <Fact name="Needs">{needsText(fn) || "—"}</Fact>
        <Links name="Requirements" ids={fn.requirements} />
        {fn.refs.length > 0 && <Links name="In the design" ids={fn.refs} />}
        <Fact name="Candidates">{candidates.length > 0 ? <div className="stack">{candidates}</div> : "—"}</Fact>
        <Fact name="Note">{fn.note}</Fact>
      </Facts>
      <div className="wrap">
        {editable && <RowButton label="Find part" solid onClick={() => search(fn.id)} />}
        <AgentButton sm onClick={() => ask(findCandidatesPrompt(fn))} />
      </div>
    </>
  );
}

function DiagramFacts({ diagram }: { diagram: BriefDiagram }) {
  // The functions come from the diagram's check, not from the diagram itself, and are read only
  // when the check is ok. A failed or absent check gives an empty list, shown as a dash.
  const check = entryOf(useBrief().status.diagrams, diagram.id);
  return (
    <Facts of={diagram}>
      <Links name="Functions" ids={check?.ok ? check.functions : []} />
    </Facts>
  );
}
