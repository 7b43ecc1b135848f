// The lines of a table, which boards and sheets write alike.
import { children } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, flag, numberAt, numberOf, part } from "./forms.js";
import type { Path } from "./geometry.js";

/**
 * @param paintCell paints a cell's text and answers its corners, clockwise from the top left
 * @param paintLine takes the form that holds the line's `stroke`
 */
export function paintTable(
  table: Form,
  paintCell: (cell: Form) => Path,
  paintLine: (style: Form, path: Path) => void,
): void {
  const cells = children(part(table, "cells") ?? table, "table_cell");
  const columns = Math.max(1, numberOf(table, "column_count", 1));
  const rows = Math.ceil(cells.length / columns);
  const [border, separators] = [part(table, "border"), part(table, "separators")];
  const outer = flag(border, "external") ? border : undefined;
  const between = (name: string) => (flag(separators, name) ? separators : undefined);
  cells.forEach((cell, i) => {
    const [across = 1, down = 1] = [0, 1].map((index) => numberAt(part(cell, "span"), index, 1));
    // A cell that another has swallowed.
    if (across === 0 || down === 0) return;
    const [row, column] = [Math.floor(i / columns), i % columns];
    const corners = paintCell(cell);
    const header = row === 0 && flag(border, "header") ? border : undefined;
    const sides = [
      row === 0 ? outer : undefined,
      column + across >= columns ? outer : (header ?? between("cols")),
      row + down >= rows ? outer : (header ?? between("rows")),
      column === 0 ? outer : undefined,
    ];
    sides.forEach((style, side) => {
      if (style)
        paintLine(
          style,
          [0, 1, 2, 3].map((k) => corners[(side * 2 + k) % 8]!),
        );
    });
  });
}
