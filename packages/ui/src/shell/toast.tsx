// The shell's one toast: what happened out of sight, and why an action failed. Each replaces the last of its
// project. A note shows only while the project in which its action began is open, so that its own action
// never changes another's files.

import { failureCode } from "@gavrovesk/protocol/failure";
import { entryOf, type HubState } from "@gavrovesk/protocol/state";
import { joined, messageOf } from "@gavrovesk/protocol/text";
import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { CONNECTED_AGAIN, type Lost, lostIn, useSnapshot } from "../client.js";
import { classes, Icon, IconButton, Spinner, useOnChange } from "../kit.js";
import { chatLabel } from "../lib/history.js";
import type { StageId } from "../stages/list.js";
import type { Place } from "./route.js";

export interface ToastNote {
  text: string;
  /** Its tooltip. */
  title?: string;
  /** The chat whose changes it is about, which it names while the person looks at another. */
  chat?: string | null;
  error?: boolean;
  /** What did not come through because the connection was lost. */
  lost?: Lost | null;
  /** Something that the person asked for is under way: it stays, and can't be dismissed. */
  waits?: true;
  /** It goes when the person turns to another stage. */
  passing?: boolean;
  /** So it does where History offers the same for good. */
  inHistory?: boolean;
  /** It goes when no chat of the project is at work any more. */
  running?: boolean;
  /** It goes when KiCad has closed them all. */
  held?: readonly string[];
  /** It goes when what it says is no longer so. */
  holds?(state: HubState): boolean;
  /** Its action goes when what that offers is no longer so: the person may not have read the text yet. */
  offers?(state: HubState): boolean;
  /** It goes when the person is there. */
  leadsTo?: StageId | false;
  action?: { label: string; title?: string; run(): void };
}

/** Of one project. Whoever waits for an answer keeps those of the project where it asked. */
export interface Toasts {
  show(note: ToastNote | null): void;
  /** Clears the toast, runs the action and shows what it throws. Answers whether it went through. */
  runToasted(action: () => unknown): Promise<boolean>;
  /** Tells which files KiCad has open now. */
  openInKicad(files: readonly string[]): void;
  of(projectId: string): Toasts;
}

type Change = (now: ToastNote | null) => ToastNote | null;

export function useToast(
  place: Pick<Place, "projectId" | "stage" | "followed" | "thread">,
): [ToastNote | null, Toasts] {
  const { projectId, stage, followed, thread } = place;
  const [notes, setNotes] = useState<ReadonlyMap<string | null, ToastNote | null>>(() => new Map());
  const toasts = useMemo(() => {
    const change = (project: string | null, next: Change) =>
      setNotes((notes) => new Map(notes).set(project, next(notes.get(project) ?? null)));
    return toastsOf(projectId, change);
  }, [projectId]);
  // What failed on the stage that the person left is no news on the next one, where the note would only lie in the way.
  useOnChange(
    stage,
    () =>
      followed ||
      toasts.change((now) => {
        const isOver = now?.passing || now?.inHistory || now?.leadsTo === stage || (now?.error && !now.action);
        return isOver ? null : now;
      }),
  );
  const running = useSnapshot(({ state }) =>
    Object.values(state.threads).some((chat) => chat.projectId === projectId && chat.runningTurn !== null),
  );
  useOnChange(running, () => running || toasts.change((now) => (now?.running ? null : now)));
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  useOnChange(hellos, () =>
    setNotes(
      (notes) =>
        new Map(
          [...notes].map(([project, note]) => [project, note?.lost ? { text: CONNECTED_AGAIN[note.lost] } : note]),
        ),
    ),
  );
  useOnChange(toasts, () => () => toasts.change((now) => (now && stays(now) && !now.passing ? now : null)));
  const note = notes.get(projectId) ?? null;
  const holds = useSnapshot(({ state }) => note?.holds?.(state) ?? true);
  useOnChange(holds, () => holds || toasts.change((now) => (now === note ? null : now)));
  const offers = useSnapshot(({ state }) => note?.offers?.(state) ?? true);
  const other = useSnapshot(({ state }) => {
    const chat = note?.chat && note.chat !== thread?.id ? entryOf(state.threads, note.chat) : undefined;
    return chat && chatLabel(chat);
  });
  const shown = useMemo(
    () => note && { ...note, text: joined([other, note.text], " · "), action: offers ? note.action : undefined },
    [note, other, offers],
  );
  return [holds ? shown : null, toasts];
}

function toastsOf(projectId: string | null, put: (project: string | null, next: Change) => void) {
  const change = (next: Change) => put(projectId, next);
  const show = (note: ToastNote | null) => change(() => note);
  const runToasted = async (action: () => unknown) => {
    show(null);
    try {
      await action();
      return true;
    } catch (error) {
      const code = failureCode(error);
      show({ text: messageOf(error), error: true, lost: lostIn(error), running: code === "chat-running" });
      return false;
    }
  };
  const openInKicad = (files: readonly string[]) =>
    change((now) => (now?.held && !now.held.some((file) => files.includes(file)) ? null : now));
  return { change, show, runToasted, openInKicad, of: (project: string): Toasts => toastsOf(project, put) };
}

const stays = ({ error, action }: ToastNote): boolean => Boolean(error || action);

const SHOWN_MS = 5000;
const MEASURE_MS = 200;
const ABOVE_EDGE_PX = 56;
/** To either side, so that it lies on nothing beside a canvas. */
const ASIDE_PX = 8;
/** With the longest of its buttons. It may reach over the edges of a stage that is narrower. */
const LEAST_PX = 200;
/** Within the stage's foot (shell.css). */
const IN_FOOT_PX = 7;

/**
 * An error, or a note with something to do, stays until it is dismissed or no longer so. A canvas has room for it; any
 * other stage gets a foot for it, since its rows would lie below.
 */
export function Toast({ note, onDismiss }: { note: ToastNote; onDismiss(): void }) {
  const { text, title, error, action, waits } = note;
  const lasts = waits || stays(note);
  const [left, setLeft] = useState<number>();
  const [bottom, setBottom] = useState<number>();
  const [room, setRoom] = useState<number>();

  useOnChange(note, () => {
    if (lasts) return;
    const timer = setTimeout(onDismiss, SHOWN_MS);
    return () => clearTimeout(timer);
  });

  // The canvas moves with drawers and splitters, and is replaced with the stage: no one observer would see it all.
  useLayoutEffect(() => {
    const measure = () => {
      const { box, onCanvas } = toastAnchor();
      setLeft(box && box.left + box.width / 2);
      setRoom(box && Math.max(box.width - 2 * ASIDE_PX, LEAST_PX));
      setBottom(box && innerHeight - box.bottom + (lasts && !onCanvas ? IN_FOOT_PX : ABOVE_EDGE_PX));
    };
    measure();
    const timer = setInterval(measure, MEASURE_MS);
    return () => clearInterval(timer);
  }, [lasts]);

  // The stage's foot is as high as the note, which follows from the room for its text.
  const toast = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => stageOnPage()?.style.setProperty("--toast", `${toast.current!.offsetHeight}px`));

  const act = () => {
    onDismiss();
    action?.run();
  };
  return (
    <div className={classes("toast-place", lasts && "stays")} style={{ left, bottom, width: room }}>
      <div ref={toast} className="toast" role={error ? "alert" : "status"}>
        {error && <Icon c="error" size={14} className="error" />}
        {waits && <Spinner />}
        {text && <span title={title}>{text}</span>}
        {(action || !waits) && (
          <div className="row">
            {action && (
              <button type="button" className="button sm" title={action.title} onClick={act}>
                {action.label}
              </button>
            )}
            {!waits && <IconButton c="close" label="Dismiss" sm onClick={onDismiss} />}
          </div>
        )}
      </div>
    </div>
  );
}

const stageOnPage = () => document.querySelector<HTMLElement>("main.stage");

/** The stage's canvas where one shows, else the stage. */
function toastAnchor() {
  const stage = stageOnPage();
  const canvas = stage?.querySelector(".corner")?.parentElement;
  return { box: (canvas ?? stage)?.getBoundingClientRect(), onCanvas: Boolean(canvas) };
}
