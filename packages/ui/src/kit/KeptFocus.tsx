// Where the focus goes when what had it goes away: an editor that is saved or given up gives it back to the button that
// opened it, which was often drawn anew. Else the next Tab would begin at the page's top. Mounted once in the shell.

import { useEffect } from "react";

interface Place {
  element: HTMLElement;
  name: string;
  box: DOMRect;
  /** The nearest first. */
  around: readonly Element[];
}

const REACHABLE =
  "a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea, [tabindex='0']";

/** Too much to stand for what was in it, such as a toast. */
const WHOLE = "main, .workspace, #root, body";

const nameOf = (element: Element) => element.getAttribute("aria-label") ?? element.textContent;

function placeOf(element: HTMLElement): Place {
  const around: Element[] = [];
  for (let outer = element.parentElement; outer && !outer.matches(WHOLE); outer = outer.parentElement)
    around.push(outer);
  return { element, name: nameOf(element) ?? "", box: element.getBoundingClientRect(), around };
}

const reachableIn = (around: Element) =>
  [...around.querySelectorAll<HTMLElement>(REACHABLE)].filter((element) => element.checkVisibility());

/** Of the nearest elements around a place that have any, the one that stands nearest to where it was. */
function nearest({ box, around }: Place, fits: (element: HTMLElement) => boolean) {
  const distance = (element: HTMLElement) => {
    const { x, y } = element.getBoundingClientRect();
    return Math.hypot(x - box.x, y - box.y);
  };
  for (const outer of around) {
    const found = outer.isConnected ? reachableIn(outer).filter(fits) : [];
    if (found.length > 0) return found.reduce((one, other) => (distance(other) < distance(one) ? other : one));
  }
  return undefined;
}

/** The button itself, or the one that now stands in its place. */
function sameAgain(place: Place): HTMLElement | undefined {
  const { element, name } = place;
  return element.isConnected && element.matches(REACHABLE)
    ? element
    : nearest(place, (other) => nameOf(other) === name);
}

const firstWord = (name: string | null) => name?.trim().split(/\s/, 1)[0];

/** No button that a second press would do harm with: one that confirms, or the next row's Remove. */
const beside = (place: Place) =>
  nearest(place, (other) => !other.matches(".danger") && firstWord(nameOf(other)) !== firstWord(place.name));

interface Opened {
  /** What got the focus as something was opened. */
  first: Element;
  opener: Place;
}

/** What opened the last thing that has closed. Where that has gone, too, as a row of a search, what opened its list. */
function openerOf(opened: readonly Opened[]): HTMLElement | undefined {
  let at = opened.findLastIndex(({ first }) => !first.isConnected);
  while (at >= 0) {
    const { opener } = opened[at]!;
    const found = sameAgain(opener);
    if (found) return found;
    const gone = opener.around.filter((outer) => !outer.isConnected);
    at = opened.slice(0, at).findLastIndex(({ first }) => gone.some((outer) => outer.contains(first)));
  }
  return undefined;
}

const MOST_OPEN = 20;

export function KeptFocus() {
  useEffect(() => {
    let last: Place | null = null;
    /** What was pressed last, until the person does something else. */
    let pressed: Place | null = null;
    let opened: Opened[] = [];
    let frame = 0;
    const press = ({ target }: Event) => {
      const button = target instanceof Element && target.closest<HTMLElement>("button, a[href], [tabindex='0']");
      pressed = button ? placeOf(button) : null;
    };
    const forget = () => {
      pressed = null;
    };
    const follow = ({ target }: Event) => {
      if (!(target instanceof HTMLElement)) return;
      last = placeOf(target);
      if (pressed && target !== pressed.element)
        opened = [...opened.slice(-MOST_OPEN), { first: target, opener: pressed }];
      pressed = null;
    };
    const giveBack = () => {
      // A dialog has done so itself by now, and a view may have taken it.
      if (document.activeElement !== document.body || !last || last.element.isConnected) return;
      const back = openerOf(opened) ?? beside(last);
      opened = opened.filter(({ first }) => first.isConnected);
      back?.focus({ preventScroll: true });
    };
    const changes = new MutationObserver(() => {
      if (document.activeElement !== document.body || !last || last.element.isConnected) return;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(giveBack);
    });
    changes.observe(document.body, { childList: true, subtree: true });
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    addEventListener("click", press, options);
    for (const type of ["pointerdown", "keydown"]) addEventListener(type, forget, options);
    addEventListener("focusin", follow, options);
    return () => {
      listening.abort();
      changes.disconnect();
      cancelAnimationFrame(frame);
    };
  }, []);
  return null;
}
