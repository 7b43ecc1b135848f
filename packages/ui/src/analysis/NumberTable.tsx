import type { ReactNode } from "react";

/** A small table whose columns hold numbers, but for the first. */
export function NumberTable({ head, rows }: { head: readonly string[]; rows: readonly (readonly ReactNode[])[] }) {
  const cells = (Cell: "th" | "td", row: readonly ReactNode[]) =>
    head.map((name, at) => (
      <Cell key={name} className={at > 0 ? "num" : undefined}>
        {row[at]}
      </Cell>
    ));
  return (
    <table className="table dense">
      <thead>
        <tr>{cells("th", head)}</tr>
      </thead>
      <tbody>
        {rows.map((row, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the rows hold no state
          <tr key={at}>{cells("td", row)}</tr>
        ))}
      </tbody>
    </table>
  );
}
