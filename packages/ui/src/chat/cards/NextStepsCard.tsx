/*
 * Draws the plan that an agent proposed, with a Start button that hands its steps, assumptions and
 * summary to `brief.start`. Whether it can be started depends on what follows it in the thread: a
 * newer card of the same kind replaces it, and a running turn holds it back. A replaced card folds
 * to one line. Assumptions are shown and sent only as long as they are still needed.
 */
import type { ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import { useState } from "react";
import { CardLine, Chevron, useDesign } from "../../kit.js";
import type { ChatActions } from "../../shell/actions.js";
import { MarkdownText } from "../MarkdownText.js";
import { isUserMessage } from "../timeline/entries.js";
import { CardButton } from "./CardButton.js";
import { openQuestions } from "./result-rows.js";

/** The work that a Plan chat proposes, and the button that starts it. */
export function NextStepsCard({
  item,
  thread,
  actions: { brief },
}: {
  item: ThreadItemOf<"next-steps">;
  thread: ThreadState;
  actions: ChatActions;
}) {
  const { id, summary, steps, blockers, started } = item;
  const { brief: index } = useDesign();
  const [open, setOpen] = useState(false);
  // `indexOf` compares by identity, so `item` must be the very object held in `thread.items`.
  const later = thread.items.slice(thread.items.indexOf(item) + 1);
  const latest = !later.some(({ kind }) => kind === "next-steps");
  // Once the chat has left Plan and the person has written again, the Start button goes away. In
  // Plan it stays, however many messages follow.
  const passed = thread.mode !== "plan" && later.some(isUserMessage);
  // This text both disables the button and explains why in its tooltip. That a later card exists
  // is told before a running turn.
  const obstacle = latest ? thread.runningTurn && "Available when the chat is idle" : "A later card replaces this one";
  // Only a blocker made up wholly of question ids counts: "Q-3, Q-12" gives two ids, while "Q-3
  // and the outline" gives none.
  const asked = blockers.flatMap((text) =>
    /^Q-\d+(?:,\s*Q-\d+)*$/.test(text.trim()) ? text.trim().split(/,\s*/) : [],
  );
  // If Q-3 was asked and is no longer open, the list is empty and the assumptions are dropped. If
  // no ids were asked at all, they stay.
  const questions = openQuestions(asked, index);
  // They stand in for answers, which the Brief has by then.
  const assumptions = asked.length > 0 && questions.length === 0 ? [] : item.assumptions;

  // Takes the place of "Started" on a replaced card that was never started.
  const earlier = (
    <button type="button" className="fold" aria-expanded={open} onClick={() => setOpen(!open)}>
      Earlier
      <Chevron />
    </button>
  );
  return (
    <div className="card">
      <CardLine tag="Next steps" tone="accent" what={started ? "Started" : !latest && earlier}>
        {!started && !passed && (
          <CardButton
            look="primary"
            disabled={Boolean(obstacle)}
            title={obstacle || "Switch this chat to Agent and start the work"}
            onClick={() => brief.start(id, "direct", steps, assumptions, summary)}
          >
            Start
          </CardButton>
        )}
      </CardLine>
      {(latest || open) && (
        <div className="card-body stack">
          <MarkdownText text={`${summary}\n\n${steps.map((step, at) => `${at + 1}. ${step}`).join("\n")}`} />
          {assumptions.length > 0 && (
            <div className="row small assumes">
              <span className="faint">Assumes</span>
              <span className="muted">{assumptions.join("\n")}</span>
              {questions.length > 0 && (
                <CardButton look="ghost" onClick={() => brief.view(questions)}>
                  Brief
                </CardButton>
              )}
            </div>
          )}
        </div>
      )}
    </div>
  );
}
