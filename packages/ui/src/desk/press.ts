// The press of a button that is under way. The press leaves a field, which saves it, and only the release clicks. So a save
// waits for both: a notice that came or went in between would move the button from under the pointer. And the click goes by
// what was refused since the press.

export interface Press {
  began: number;
  ended: Promise<void>;
}

const RELEASES = ["pointerup", "pointercancel"] as const;

let press: Press | null = null;

export const currentPress = (): Press | null => press;

/** Answers how to stop. */
export function watchPresses(): () => void {
  addEventListener("pointerdown", begin, true);
  return () => removeEventListener("pointerdown", begin, true);
}

function begin({ button, target }: PointerEvent): void {
  if (button !== 0 || !(target instanceof Element && target.closest("button"))) return;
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
