/*
 * Renders labelled figures as a definition list in which error outranks warn for the colour class;
 * labels are the keys, so they must differ.
 */
import { Fragment } from "react";
import type { Figure } from "../lib/figure.js";
import "./analysis.css";

export function FiguresTable({ figures }: { figures: readonly Figure[] }) {
  return (
    <dl className="props">
      {figures.map(({ label, value, warn, error, title }) => (
        <Fragment key={label}>
          <dt>{label}</dt>
          <dd className={error ? "error" : warn ? "warn" : undefined} title={title}>
            {value}
          </dd>
        </Fragment>
      ))}
    </dl>
  );
}
