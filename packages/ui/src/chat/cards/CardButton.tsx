import type { ComponentProps } from "react";
import { classes } from "../../kit.js";

/** A button of a card's line. */
export function CardButton({ look, ...button }: ComponentProps<"button"> & { look?: "primary" | "ghost" | "danger" }) {
  return <button type="button" className={classes("button sm", look)} {...button} />;
}
