import type { CSSProperties } from "react";
import { classes } from "./classes.js";
import type { Tone } from "./notices.js";

/** A small bar, filled from 0 to 1. The figure belongs beside it in words. */
export function Meter({ share, tone }: { share: number; tone?: Tone }) {
  return (
    <span className={classes("meter", tone)} style={{ "--value": `${Math.min(1, share) * 100}%` } as CSSProperties} />
  );
}
