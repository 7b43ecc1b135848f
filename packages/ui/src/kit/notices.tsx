// Waiting and failure.

import { messageOf } from "@gavrovesk/protocol/text";
import { Component, createContext, type ReactNode, Suspense, useContext, useState } from "react";
import { classes } from "./classes.js";
import { useOnChange } from "./hooks.js";
import { type GlyphKey, Icon } from "./icons.js";

export type Tone = "ok" | "warn" | "error" | "info" | "accent";

export function Spinner({ className }: { className?: string }) {
  return <span className={classes("spinner", className)} />;
}

/** Fills the room of what has not come yet. It shows only after 200 ms. */
export function Loading({ text }: { text?: string }) {
  return (
    <div className="loading" role="status" aria-label={text ?? "Loading"}>
      <Spinner />
      {text}
    </div>
  );
}

export interface NoticeProps {
  tone?: Tone;
  c?: GlyphKey;
  text: ReactNode;
  title?: string;
  /** A screen reader says it at once. An error always is one. */
  alert?: boolean;
  /** The notice's buttons. */
  children?: ReactNode;
}

const TONE_GLYPHS: Partial<Record<Tone, GlyphKey>> = { error: "error", warn: "warning" };

export function Notice({ tone, c = tone && TONE_GLYPHS[tone], text, title, alert, children }: NoticeProps) {
  return (
    <div className={classes("notice", tone)} role={alert || tone === "error" ? "alert" : undefined}>
      {c && <Icon c={c} size={14} />}
      <p title={title}>{text}</p>
      {children}
    </div>
  );
}

/** Nothing while there is no error. */
export function ErrorNotice({ error, children }: { error: string | null | undefined; children?: ReactNode }) {
  if (!error) return null;
  return (
    <Notice tone="error" text={error}>
      {children}
    </Notice>
  );
}

/** Whether the person has typed something that is neither sent nor given up. It lives only as long as the page. */
export const UnsentContext = createContext<() => boolean>(() => false);

/** The person has been asked already. */
let mayLeave = false;

/** Has the browser ask, too, when the page is closed or loaded anew. */
export function useLeaveQuestion(hasUnsent: () => boolean): void {
  useOnChange("", () => {
    const ask = (event: BeforeUnloadEvent) => !mayLeave && hasUnsent() && event.preventDefault();
    addEventListener("beforeunload", ask);
    return () => removeEventListener("beforeunload", ask);
  });
}

/** Loads the page anew, and asks first when something typed would go with it: not every browser does. */
export function ReloadButton() {
  const hasUnsent = useContext(UnsentContext);
  const [asking, setAsking] = useState(false);
  const reload = () => {
    mayLeave = true;
    location.reload();
  };
  return (
    <>
      {asking && <span>What you typed and have not sent will be lost.</span>}
      <button
        type="button"
        className={classes("button sm", asking && "danger")}
        onClick={() => (!asking && hasUnsent() ? setAsking(true) : reload())}
      >
        {asking ? "Reload anyway" : "Reload"}
      </button>
      {asking && (
        <button type="button" className="button sm ghost" onClick={() => setAsking(false)}>
          Cancel
        </button>
      )}
    </>
  );
}

interface BoundaryProps {
  children: ReactNode;
  /** Shown while a lazy view loads. */
  fallback?: ReactNode;
}

/** Around a view that loads lazily or may throw: the rest of the page lives on. A new `key` tries again. */
export class Boundary extends Component<BoundaryProps, { error: string | null }> {
  override state = { error: null };

  static getDerivedStateFromError(error: unknown) {
    return { error: messageOf(error) };
  }

  override render() {
    const { children, fallback = <Loading /> } = this.props;
    if (this.state.error === null) return <Suspense fallback={fallback}>{children}</Suspense>;
    // A browser never fetches a module again that once failed, so only a new page helps.
    return (
      <Notice tone="error" text={`This view could not be shown: ${this.state.error}`}>
        <ReloadButton />
      </Notice>
    );
  }
}
