// The Brief's questions: open ones for the person and for the agent, and the closed ones.

import { chosenOption, QUESTION_STATUSES } from "@gavrovesk/protocol/brief";
import type { BriefQuestion } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { useState } from "react";
import { MarkdownText } from "../../chat/MarkdownText.js";
import { AgentButton, Chevron, statusWord } from "../../kit.js";
import { splitLinks } from "../../lib/text.js";
import { useAuthorText, useBrief, useBriefSave } from "./context.js";
import { BriefField, ChoiceField, ItemEditor, useFields } from "./editors.js";
import {
  AddButton,
  AuthorStamp,
  BriefFacts,
  BriefSection,
  ClampedText,
  EditButton,
  FoldToggle,
  LinkChips,
  RowButton,
  StatusPill,
  useItemPlace,
  useItemRow,
} from "./items.js";
import { longContext, optionsFromText, orNull, personAnswers, splitLines } from "./words.js";

export function QuestionsSection() {
  const { brief, editable } = useBrief();
  const { questions } = brief;
  const [opened, setOpened] = useState<string | null>(null);
  const editing = editable ? opened : null;
  const open = questions.filter(({ status }) => status === "open");
  const closed = questions.filter(({ status }) => status !== "open");
  const forAgent = open.filter((question) => question.for === "agent");
  const dropped = closed.filter(({ status }) => status === "dropped").length;
  const add = () => setOpened("new");
  const close = () => setOpened(null);
  const show = (question: BriefQuestion) => {
    const Item = question.status === "open" ? QuestionRow : ClosedQuestion;
    if (editing === question.id) return <QuestionEditor key={question.id} question={question} onDone={close} />;
    return <Item key={question.id} question={question} onEdit={() => setOpened(question.id)} />;
  };
  return (
    <BriefSection
      id="questions"
      title="Questions"
      meta={open.length > 0 && `${open.length} open`}
      empty={questions.length === 0 && editing !== "new" && { add: "Add", onAdd: add }}
      actions={
        <>
          <AnswersToChat answers={personAnswers(questions)} />
          <AddButton onClick={add} />
        </>
      }
    >
      {editing === "new" && <QuestionEditor onDone={close} />}
      {open.filter((question) => question.for === "person").map(show)}
      {forAgent.length > 0 && <h4 className="label">Agent</h4>}
      {forAgent.map(show)}
      {closed.length > 0 && (
        <details>
          <summary className="fold">
            Answered {closed.length - dropped}
            {dropped > 0 && ` · Dropped ${dropped}`}
            <Chevron />
          </summary>
          <div className="stack">{closed.map(show)}</div>
        </details>
      )}
    </BriefSection>
  );
}

function AnswersToChat({ answers }: { answers: readonly BriefQuestion[] }) {
  const { ask } = useBrief();
  if (answers.length === 0) return null;
  return (
    <AgentButton
      sm
      label="Answers to chat"
      title={`Put the answers to ${answers.map(({ id }) => id).join(", ")} in the Plan chat`}
      onClick={() => ask(["Answers:", ...answers.map(({ id, answer }) => `${id}: ${answer}`)].join("\n"))}
    />
  );
}

interface QuestionProps {
  question: BriefQuestion;
  onEdit(): void;
}

function QuestionRow({ question, onEdit }: QuestionProps) {
  const { editable, ask } = useBrief();
  const { busy, save } = useBriefSave();
  const { id, text, options, context, rev: base } = question;
  const [answering, setAnswering] = useState(false);
  const [details, setDetails] = useState(false);
  const { onClick, tabIndex: _, title, ...row } = useItemRow("question", question, "card entry");
  const folded = longContext(question);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the id's button does the same
    <div {...row} draggable={!answering} onClick={(event) => event.target === event.currentTarget && onClick(event)}>
      <button type="button" className="mono link" title={title} onClick={onClick}>
        {id}
      </button>
      <div className="stack">
        <ClampedText text={text} />
        {!folded && <BriefFacts items={context} />}
        {options.length > 0 && (
          <div className="wrap options">
            {options.map((option) => (
              <RowButton
                key={option.id}
                label={option.text}
                solid
                disabled={!editable || busy || answering}
                onClick={() => save({ op: "question", id, answer: option.text, status: "answered", base })}
              />
            ))}
          </div>
        )}
        <footer className="wrap">
          <AuthorStamp by={question.by} at={question.at} />
          {folded && <FoldToggle label="Details" open={details} onToggle={() => setDetails(!details)} />}
          <LinkChips links={question.links} />
        </footer>
        {folded && details && <BriefFacts items={context} />}
        {editable && answering && <AnswerField question={question} onDone={() => setAnswering(false)} />}
      </div>
      {editable && !answering && (
        <div className="end">
          {question.for === "agent" ? (
            <AgentButton sm onClick={() => ask(`Answer ${id}: ${text} Record the answer with brief_edit.`)} />
          ) : (
            <RowButton label="Answer" solid={options.length === 0} onClick={() => setAnswering(true)} />
          )}
          <RowButton
            label="Drop"
            disabled={busy}
            onClick={() => save({ op: "question", id, status: "dropped", base })}
          />
          <EditButton id={id} onClick={onEdit} />
        </div>
      )}
    </div>
  );
}

function AnswerField({ question, onDone }: { question: BriefQuestion; onDone(): void }) {
  const [typed, setTyped] = useState("");
  const answer = typed.trim();
  return (
    <ItemEditor
      item={question}
      op={answer ? { op: "question", answer, status: "answered" } : null}
      removable={false}
      onDone={onDone}
    >
      <BriefField label="Answer" wide focus value={typed} onChange={setTyped} />
    </ItemEditor>
  );
}

function ClosedQuestion({ question, onEdit }: QuestionProps) {
  const { id, status, answer, answeredBy } = question;
  const answerer = useAuthorText(answeredBy);
  const option = chosenOption(question);
  return (
    <div {...useItemPlace(id, `card entry ${status}`)}>
      <span className="mono faint">{id}</span>
      <div className="stack">
        <ClampedText text={question.text} />
        {option ? <span className="option badge ok">{option.text}</span> : answer && <MarkdownText text={answer} />}
      </div>
      <div className="end">
        <AuthorStamp by={answeredBy ?? question.by} at={question.at} />
        <StatusPill status={status} title={answeredBy ? `Answered by ${answerer}` : undefined} />
        <EditButton id={id} onClick={onEdit} />
      </div>
    </div>
  );
}

function QuestionEditor({ question, onDone }: { question?: BriefQuestion; onDone(): void }) {
  const [typed, field] = useFields({
    text: question?.text ?? "",
    options: question?.options.map(({ text }) => text).join("\n") ?? "",
    context: question?.context.join("\n") ?? "",
    for: question?.for ?? "person",
    status: question?.status ?? "open",
    answer: question?.answer ?? "",
    links: question?.links.join(", ") ?? "",
  });
  const answer = orNull(typed.answer);
  const op: BriefOp<"question"> = {
    op: "question",
    text: typed.text.trim(),
    context: splitLines(typed.context),
    options: optionsFromText(typed.options, question?.options ?? []),
    for: typed.for,
    answer,
    status: answer && typed.status === "open" ? "answered" : typed.status,
    links: splitLinks(typed.links),
  };
  return (
    <div className="card editing">
      <ItemEditor item={question} op={op.text ? op : null} onDone={onDone}>
        <BriefField label={question?.id ?? "Question"} rows={2} focus {...field("text")} />
        <BriefField label="Options" rows={2} {...field("options")} />
        <BriefField label="Details" rows={2} {...field("context")} />
        <ChoiceField label="For" {...field("for")} of={["person", "agent"]} />
        <ChoiceField label="Status" {...field("status")} of={QUESTION_STATUSES} word={statusWord} />
        <BriefField label="Answer" wide {...field("answer")} />
        <BriefField label="Links" wide mono {...field("links")} />
      </ItemEditor>
    </div>
  );
}
