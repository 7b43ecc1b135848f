import type { ReactNode } from "react";
import { classes } from "./classes.js";
import { type MenuItem, MoreMenu } from "./menus.js";
import type { Tone } from "./notices.js";

export interface CardLineProps {
  tag: ReactNode;
  tone?: Tone;
  what?: ReactNode;
  title?: string;
  /** The line that waits for the person: its card gets a copper edge. */
  accent?: boolean;
  /** Its words are a verdict: they take a second line rather than being cut. */
  whole?: boolean;
  menu?: readonly MenuItem[];
  /** The line's buttons. */
  children?: ReactNode;
}

/** One line of a `.card`. */
export function CardLine({ tag, tone, what, title, accent, whole, menu = [], children }: CardLineProps) {
  return (
    <div className={classes("card-line", accent && "accented")}>
      <span className={classes("badge", tone)}>{tag}</span>
      <span className={classes("what", whole && "whole")} title={title}>
        {what}
      </span>
      <span className="row buttons">
        {children}
        {menu.length > 0 && <MoreMenu items={menu} />}
      </span>
    </div>
  );
}
