// What a stage is laid out with. A stage draws a StageBar, its notices, and a `.stage-body` that holds a `.stage-main`
// and a SideDrawer; the shell gives it the `.stage` around them.

import { createContext, type ReactNode, useContext, useEffect, useRef } from "react";
import { IconButton } from "./buttons.js";
import { Segmented } from "./choices.js";
import { classes } from "./classes.js";
import { Icon, type IconKey } from "./icons.js";
import { type Kind, KindButton } from "./menus.js";
import { Boundary } from "./notices.js";

export interface StageBarProps {
  title: string;
  /** The stage's sections: a Segmented, which reads as tabs here. */
  children?: ReactNode;
  end?: ReactNode;
  primary?: ReactNode;
}

export function StageBar({ title, children, end, primary }: StageBarProps) {
  return (
    <header className="stage-bar">
      <h1>{title}</h1>
      {children && <div className="sections">{children}</div>}
      <div className="end">
        {end}
        {primary}
      </div>
    </header>
  );
}

export interface EmptyAction {
  label: string;
  c?: IconKey;
  title?: string;
  disabled?: boolean;
  kinds?: readonly Kind[];
  run(kind?: string): void;
}

export interface EmptyStateProps {
  c: IconKey;
  text: string;
  /** A sentence on how something comes to be here. */
  hint?: string;
  action?: EmptyAction;
  children?: ReactNode;
}

export function EmptyState({ c, text, hint, action, children }: EmptyStateProps) {
  return (
    <div className="empty">
      <span className="tile">
        <Icon c={c} size={20} />
      </span>
      <h2>{text}</h2>
      {hint && <p>{hint}</p>}
      {(children || action) && (
        <div className="row">
          {children}
          {action && (
            <KindButton
              className="button primary"
              kinds={action.kinds}
              title={action.title}
              disabled={action.disabled}
              onNew={action.run}
            >
              {action.c && <Icon c={action.c} />}
              {action.label}
            </KindButton>
          )}
        </div>
      )}
    </div>
  );
}

export interface DrawerTab<Id extends string = string> {
  id: Id;
  label: string;
  /** Stands right in the drawer's column: give it `.scroll`. */
  body: ReactNode;
}

export interface SideDrawerProps<Id extends string> {
  tabs: readonly DrawerTab<Id>[];
  active: string | null;
  onTab(id: Id): void;
  onClose?(): void;
  wide?: boolean;
}

/** Whether a view stands in a drawer. */
export const DrawerContext = createContext(false);

/** What the drawer would show now, had the person nothing unsent in it. */
export const DrawerOfferContext = createContext<{ label: string; run(): void } | null>(null);

/** For a drawer's head. */
export function DrawerOffer() {
  const offer = useContext(DrawerOfferContext);
  return (
    offer && (
      <button type="button" className="button sm" onClick={() => offer.run()}>
        {offer.label}
      </button>
    )
  );
}

/** No state of one tab's body survives a switch to another. */
export function SideDrawer<Id extends string>({ tabs, active, onTab, onClose, wide }: SideDrawerProps<Id>) {
  const shown = tabs.find((tab) => tab.id === active) ?? tabs[0];
  const head = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: these move the selected tab
  useEffect(() => {
    head.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [shown?.id, tabs.length]);

  if (!shown) return null;
  const options = tabs.map(({ id, label }) => ({ value: id, label }));
  return (
    <aside className={classes("drawer", wide && "wide", !onClose && "lasting")} aria-label={shown.label}>
      <header ref={head}>
        <Segmented className="tabs" options={options} value={shown.id} onChange={onTab} />
        <DrawerOffer />
        {onClose && <IconButton c="close" onClick={() => onClose()} />}
      </header>
      <DrawerContext value={true}>
        <Boundary key={shown.id}>{shown.body}</Boundary>
      </DrawerContext>
    </aside>
  );
}

export function CanvasCorner(props: { at: "tl" | "tr" | "bl" | "br"; className?: string; children: ReactNode }) {
  return <div className={classes("corner", props.at, props.className)}>{props.children}</div>;
}

const ZOOM_STEP = 1.3;

export function ZoomButtons(props: { onZoom(factor: number): void; onFit(): void; children?: ReactNode }) {
  return (
    <CanvasCorner at="br">
      {props.children}
      <IconButton c="zoomOut" data-repeats onClick={() => props.onZoom(1 / ZOOM_STEP)} />
      <IconButton c="zoomIn" data-repeats onClick={() => props.onZoom(ZOOM_STEP)} />
      <IconButton c="fit" onClick={() => props.onFit()} />
    </CanvasCorner>
  );
}
