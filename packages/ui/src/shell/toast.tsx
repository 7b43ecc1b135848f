// The shell's one toast: what happened out of sight, and why an action failed. Each replaces the last.

import { messageOf } from "@gavrovesk/protocol/text";
import { useLayoutEffect, useState } from "react";
import { classes, Icon, IconButton, useActions, useOnChange } from "../kit.js";
import type { Place } from "./route.js";

export interface ToastNote {
  text: string;
  /** Its tooltip. */
  title?: string;
  error?: boolean;
  /** It goes when the person turns to another stage. */
  passing?: boolean;
  /** It goes when KiCad has closed these files. */
  held?: { projectId: string | undefined; files: readonly string[] };
  action?: { label: string; title?: string; run(): void };
}

export interface Toasts {
  show(note: ToastNote | null): void;
  /** Clears the toast, runs the action and shows what it throws. Answers whether it went through. */
  runToasted(action: () => unknown): Promise<boolean>;
  /** Tells which files of a project KiCad has open now. */
  openInKicad(projectId: string, files: readonly string[]): void;
}

export function useToast({ stage, followed }: Pick<Place, "stage" | "followed">): [ToastNote | null, Toasts] {
  const [note, show] = useState<ToastNote | null>(null);
  // What failed on the stage that the person left is no news on the next one, where the note would only lie in the way.
  useOnChange(stage, () => followed || show((now) => (now?.passing || (now?.error && !now.action) ? null : now)));
  const runToasted = async (action: () => unknown) => {
    show(null);
    try {
      await action();
      return true;
    } catch (error) {
      show({ text: messageOf(error), error: true });
      return false;
    }
  };
  const openInKicad = (projectId: string, files: readonly string[]) =>
    show((now) => {
      const isClosed = now?.held?.projectId === projectId && !now.held.files.some((file) => files.includes(file));
      return isClosed ? null : now;
    });
  return [note, useActions<Toasts>({ show, runToasted, openInKicad })];
}

const SHOWN_MS = 5000;
const MEASURE_MS = 200;
const ABOVE_EDGE_PX = 56;
/** Within the stage's foot (shell.css). */
const IN_FOOT_PX = 7;

/**
 * An error, or a note with something to do, stays until it is dismissed. A canvas has room for it; any other stage gets a
 * foot for it, since its rows would lie below.
 */
export function Toast({ note, onDismiss }: { note: ToastNote; onDismiss(): void }) {
  const { text, title, error, action } = note;
  const stays = Boolean(error || action);
  const [left, setLeft] = useState<number>();
  const [bottom, setBottom] = useState<number>();

  useOnChange(note, () => {
    if (stays) return;
    const timer = setTimeout(onDismiss, SHOWN_MS);
    return () => clearTimeout(timer);
  });

  // The canvas moves with drawers and splitters, and is replaced with the stage: no one observer would see it all.
  useLayoutEffect(() => {
    const measure = () => {
      const { box, onCanvas } = toastAnchor();
      setLeft(box && box.left + box.width / 2);
      setBottom(box && innerHeight - box.bottom + (stays && !onCanvas ? IN_FOOT_PX : ABOVE_EDGE_PX));
    };
    measure();
    const timer = setInterval(measure, MEASURE_MS);
    return () => clearInterval(timer);
  }, [stays]);

  const act = () => {
    onDismiss();
    action?.run();
  };
  return (
    <div className={classes("toast-place", stays && "stays")} style={{ left, bottom }}>
      <div className="toast" role={error ? "alert" : "status"}>
        {error && <Icon c="error" size={14} className="error" />}
        {text && <span title={title}>{text}</span>}
        {action && (
          <button type="button" className="button sm" title={action.title} onClick={act}>
            {action.label}
          </button>
        )}
        <IconButton c="close" label="Dismiss" sm onClick={onDismiss} />
      </div>
    </div>
  );
}

/** The stage's canvas where one shows, else the stage. */
function toastAnchor() {
  const stage = document.querySelector("main.stage");
  const canvas = stage?.querySelector(".corner")?.parentElement;
  return { box: (canvas ?? stage)?.getBoundingClientRect(), onCanvas: Boolean(canvas) };
}
