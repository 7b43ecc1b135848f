import { Fragment } from "react";
import type { Figure } from "../lib/figure.js";
import "./analysis.css";

export function FiguresTable({ figures }: { figures: readonly Figure[] }) {
  return (
    <dl className="props">
      {figures.map(({ label, value, warn, title }) => (
        <Fragment key={label}>
          <dt>{label}</dt>
          <dd className={warn ? "warn" : undefined} title={title}>
            {value}
          </dd>
        </Fragment>
      ))}
    </dl>
  );
}
