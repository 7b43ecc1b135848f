// Presses of buttons. One that is under way leaves a field, which saves it, and only the release clicks. So a save
// waits for both: a notice that came or went in between would move the button from under the pointer. And the click
// goes by what was refused since the press.
//
// A double-click is one click: its first click may have brought another button under the pointer, such as the next
// row's Delete, or have given the same one another job, such as the answer to its own question. So is a held
// Enter, which browsers turn into a click for each time that the key repeats; where its first click has opened a
// field, they would send that.

export interface Press {
  began: number;
  ended: Promise<void>;
}

const RELEASES = ["pointerup", "pointercancel"] as const;

/** Also a row that opens something, as `keyActivate` marks it. */
const BUTTON = "button, [role^=menuitem], [data-row]";

/** What stands in such a row and has clicks of its own. */
const CONTROL = `${BUTTON}, input, textarea, select, label, a`;

/**
 * Buttons that may be clicked in quick succession: those that show their own state, and those that go one step further.
 */
const REPEATS = "[aria-pressed], [aria-expanded], [aria-checked], [data-repeats]";

let press: Press | null = null;

/** What the latest series of clicks began on: a button, or what else lay there. */
let clicked: Element | null = null;

/** Where Enter went down last. */
let entered: EventTarget | null = null;

export const currentPress = (): Press | null => press;

/** Answers how to stop. */
export function watchPresses(): () => void {
  addEventListener("pointerdown", begin, true);
  addEventListener("mousedown", selectNothingNew, true);
  addEventListener("click", dropUnmeant, true);
  addEventListener("keydown", dropHeld, true);
  return () => {
    removeEventListener("pointerdown", begin, true);
    removeEventListener("mousedown", selectNothingNew, true);
    removeEventListener("click", dropUnmeant, true);
    removeEventListener("keydown", dropHeld, true);
  };
}

/**
 * The browser counts the clicks of a series by time and place, whatever lies there. A key's
 * click, or a script's, is its 0th.
 */
function dropUnmeant(event: MouseEvent): void {
  const on = controlAt(event);
  const isOnButton = on.matches(BUTTON) || clicked?.matches(BUTTON);
  if (isOff(on)) drop(event);
  else if (event.detail > 1 && clicked && isOnButton && !(on === clicked && on.matches(REPEATS))) drop(event);
  else if (event.detail > 0) clicked = on;
}

/**
 * A double-click would select the text that its first click has brought under the pointer, such as a whole drawer's.
 */
function selectNothingNew(event: MouseEvent): void {
  const target = event.target as Element;
  // A field takes the focus by the same default.
  const isNew = clicked && !clicked.contains(target) && !target.matches("input, textarea, select");
  if (event.detail > 1 && isNew) event.preventDefault();
}

function dropHeld(event: KeyboardEvent): void {
  if (event.key !== "Enter") return;
  if (!event.repeat) entered = event.target;
  else if (event.target !== entered || controlAt(event).matches(BUTTON)) drop(event);
}

function controlAt({ target }: Event): Element {
  const element = target as Element;
  return element.closest(CONTROL) ?? element;
}

/** Browsers let clicks through to what only says that it is disabled. */
const isOff = (on: Element): boolean => on.matches(":disabled, [aria-disabled=true]");

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function begin({ button, target }: PointerEvent): void {
  const on = target instanceof Element && target.closest("button");
  if (button !== 0 || !on) return;
  // It gives no click, though the browser counts one: the next is the first.
  if (isOff(on) && on !== clicked) clicked = null;
  const ended = new Promise<void>((resolve) => {
    const release = () => {
      for (const type of RELEASES) removeEventListener(type, release, true);
      // The click follows in the same task.
      setTimeout(() => {
        if (press?.ended === ended) press = null;
        resolve();
      });
    };
    for (const type of RELEASES) addEventListener(type, release, true);
  });
  press = { began: performance.now(), ended };
}
