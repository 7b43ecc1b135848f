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
import { useOpenEditors } from "./open-editors.js";
import { longContext, optionsFromText, orNull, personAnswers, splitLines } from "./words.js";

/**
 * Splits the questions into lists and picks a form for each one: the full editor, the closed card
 * or the open row. What is being edited or answered is held by useOpenEditors, not by the rows.
 */
export function QuestionsSection() {
  const { questions } = useBrief().brief;
  const editors = useOpenEditors("questions", questions);
  // One that is being edited stays in its list, wherever an agent's answer would move it.
  const placed = editors.rows.map((row) => ({ ...row, place: row.opened?.item ?? row.item }));
  // Counts the present statuses, not the places. A question that the agent answers while the
  // person is editing it stays in the open list but no longer counts here.
  const unanswered = questions.filter(({ status }) => status === "open").length;
  // Splitting by `place` keeps an editor under the same parent; in another list React would mount
  // it anew and the focus would be lost.
  const open = placed.filter(({ place }) => place.status === "open");
  const closed = placed.filter(({ place }) => place.status !== "open");
  const forAgent = open.filter(({ place }) => place.for === "agent");
  // The rest of the closed ones count as answered: five closed with two dropped read "Answered 3 ·
  // Dropped 2".
  const dropped = closed.filter(({ place }) => place.status === "dropped").length;
  // `place` chooses the list and the kind of card, while `item` supplies the current content. An
  // opened part of "" means the full editor; with "answer" the row stays and shows an answer field
  // inside it.
  const show = ({ item, opened, place }: (typeof placed)[number]) => {
    const done = () => editors.close(item.id);
    if (opened?.part === "") return <QuestionEditor key={item.id} question={item} onDone={done} />;
    const edit = () => editors.open(item);
    if (place.status !== "open") return <ClosedQuestion key={item.id} question={item} onEdit={edit} />;
    return (
      <QuestionRow
        key={item.id}
        question={item}
        answering={opened?.item ?? null}
        onEdit={edit}
        onAnswer={() => editors.open(item, "answer")}
        onAnswered={done}
      />
    );
  };
  // The empty state gives way as soon as a new question is being added, so that its editor isn't
  // hidden behind it. The heading "Agent" appears only when there is something below it.
  return (
    <BriefSection
      id="questions"
      title="Questions"
      meta={unanswered > 0 && `${unanswered} open`}
      empty={placed.length === 0 && !editors.adding && { add: "Add", onAdd: editors.add }}
      actions={
        <>
          <AnswersToChat answers={personAnswers(questions)} />
          <AddButton onClick={editors.add} />
        </>
      }
    >
      {editors.adding && <QuestionEditor onDone={editors.closeNew} />}
      {open.filter(({ place }) => place.for === "person").map(show)}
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

/**
 * Sends one message with a line for each answer, led by its question's id: two answers make three
 * lines, the first being "Answers:". Without answers there is no button.
 */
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

interface QuestionRowProps extends QuestionProps {
  /** The question as it was when the person began to answer it. */
  answering: BriefQuestion | null;
  /**
   * Opens the answer field in this row; `onAnswered` closes it again.
   */
  onAnswer(): void;
  onAnswered(): void;
}

/**
 * An open question that can be settled in place. A click on an option saves that option's text as
 * the answer at once, without an editor; a free answer goes through AnswerField.
 */
function QuestionRow({ question, answering, onEdit, onAnswer, onAnswered }: QuestionRowProps) {
  const { editable, ask } = useBrief();
  const { busy, save } = useBriefSave();
  // The revision on the screen goes along as `base` with each save made by a click here, so the op
  // names the state that the person was looking at.
  const { id, text, options, context, rev: base } = question;
  const [details, setDetails] = useState(false);
  // `tabIndex` is taken out so that it doesn't reach the div: the id's button is already the stop
  // for the keyboard. `onClick` and `title` move to that button.
  const { onClick, tabIndex: _, title, ...row } = useItemRow("question", question, "card entry");
  // Long context waits behind "Details", below the footer; short context is shown right under the
  // text.
  const folded = longContext(question);
  // Clicks on inner buttons bubble up to this div, so it reacts only when it is the target itself;
  // otherwise "Drop" would also trigger the row's own click. Dragging is off while answering, as
  // it would get in the way of selecting text in the field. The status in the footer shows when
  // the question was closed elsewhere while its answer field kept it in the open list.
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
                disabled={!editable || busy || answering !== null}
                onClick={() => save({ op: "question", id, answer: option.text, status: "answered", base }, question)}
              />
            ))}
          </div>
        )}
        <footer className="wrap">
          <AuthorStamp by={question.by} at={question.at} />
          {folded && <FoldToggle label="Details" open={details} onToggle={() => setDetails(!details)} />}
          <LinkChips links={question.links} />
          {question.status !== "open" && (
            <span className="small">
              <StatusPill status={question.status} /> {question.answer}
            </span>
          )}
        </footer>
        {folded && details && <BriefFacts items={context} />}
        {answering && <AnswerField question={answering} onDone={onAnswered} />}
      </div>
      {editable && !answering && (
        <div className="end">
          {question.for === "agent" ? (
            <AgentButton sm onClick={() => ask(`Answer ${id}: ${text} Record the answer with brief_edit.`)} />
          ) : (
            <RowButton label="Answer" solid={options.length === 0} onClick={onAnswer} />
          )}
          <RowButton
            label="Drop"
            disabled={busy}
            onClick={() => save({ op: "question", id, status: "dropped", base }, question)}
          />
          <EditButton id={id} onClick={onEdit} />
        </div>
      )}
    </div>
  );
}

/**
 * Gets the question as it was when the answering began, not the current one. `op` sets only the
 * answer and the status, while `again` also carries the question's text. An answer of nothing but
 * spaces makes both null.
 */
function AnswerField({ question, onDone }: { question: BriefQuestion; onDone(): void }) {
  // The key differs from that of the full editor, which uses the bare id, so the texts of the two
  // don't mix.
  const [typed, field, form] = useFields(`${question.id} answer`, { answer: "" });
  const answer = typed.answer.trim();
  return (
    <ItemEditor
      form={form}
      item={question}
      op={answer ? { op: "question", answer, status: "answered" } : null}
      again={answer ? { op: "question", text: question.text, answer, status: "answered" } : null}
      removable={false}
      onDone={onDone}
    >
      <BriefField label="Answer" wide focus {...field("answer")} />
    </ItemEditor>
  );
}

/**
 * An answer that matches an option is shown as a badge; any other is rendered as Markdown, and an
 * empty one not at all.
 */
function ClosedQuestion({ question, onEdit }: QuestionProps) {
  const { id, status, answer, answeredBy } = question;
  // Called even when nobody has answered, because hooks must run on each render; the result is
  // used only when `answeredBy` is set.
  const answerer = useAuthorText(answeredBy);
  const option = chosenOption(question);
  // Without an answerer the stamp names the one who asked.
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

/**
 * Edits all fields of a question, or makes a new one when `question` is absent; a blank text
 * leaves nothing to save.
 */
function QuestionEditor({ question, onDone }: { question?: BriefQuestion; onDone(): void }) {
  // Options and details are edited as one per line, links as a list with commas. The defaults make
  // a new question an open one for the person.
  const [typed, field, form] = useFields(
    question?.id ?? "new question",
    {
      text: question?.text ?? "",
      options: question?.options.map(({ text }) => text).join("\n") ?? "",
      context: question?.context.join("\n") ?? "",
      for: question?.for ?? "person",
      status: question?.status ?? "open",
      answer: question?.answer ?? "",
      links: question?.links.join(", ") ?? "",
    },
    question,
  );
  const answer = orNull(typed.answer);
  // An answer typed while the status is still "open" closes the question: "5 V" with "open" is
  // saved as "answered", but with "dropped" it stays dropped. optionsFromText also gets the
  // earlier options, because the lines hold only their texts and no ids.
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
      <ItemEditor form={form} item={question} op={op.text ? op : null} onDone={onDone}>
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
