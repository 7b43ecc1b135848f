// The agent's to-do list.

import type { TodoItem } from "@gavrovesk/protocol/progress";
import { useState } from "react";
import { Icon, Spinner } from "../kit.js";

/**
 * The length of the whole list counts, not of its completed part: eight items show in full, nine
 * may fold.
 */
const TODO_FOLD_AT = 8;

/** Of a long list's completed items only the last two show, until the person asks for all. */
export function TodoList({ todos, running }: { todos: readonly TodoItem[]; running: boolean }) {
  const [all, setAll] = useState(false);
  // Of ten items with six completed, the first four fold. With two or fewer completed, nothing
  // does. `filter` keeps the same objects, which lets `includes` find them below.
  const folded =
    all || todos.length <= TODO_FOLD_AT ? [] : todos.filter(({ status }) => status === "completed").slice(0, -2);
  return (
    <ul className="todos" tabIndex={running ? 0 : undefined}>
      {folded.length > 0 && (
        <li className="completed">
          <Icon c="todoDone" className="ok" />
          <button type="button" className="link" onClick={() => setAll(true)}>
            {folded.length} more done
          </button>
        </li>
      )}
      {todos
        .filter((todo) => !folded.includes(todo))
        .map(({ id, status, text, active }) => {
          const atWork = running && status === "in_progress";
          return (
            <li key={id} ref={atWork ? centre : undefined} className={status}>
              {status === "completed" && <Icon c="todoDone" className="ok" />}
              {status === "in_progress" && (running ? <Spinner /> : <Icon c="todoActive" />)}
              {status === "pending" && <Icon c="todoPending" />}
              {(atWork && active) || text}
            </li>
          );
        })}
    </ul>
  );
}

/**
 * Runs when a row gets this ref, not on each redraw, as the function's identity never changes.
 * Both offsets must share one offset parent. A 20px row at 400 in a 200px list at 100 gives 400 -
 * 100 - 90 = 210.
 */
function centre(row: HTMLElement | null): void {
  const list = row?.parentElement;
  if (row && list) list.scrollTop = row.offsetTop - list.offsetTop - (list.clientHeight - row.offsetHeight) / 2;
}
