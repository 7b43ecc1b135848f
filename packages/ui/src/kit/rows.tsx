// A long table of rows that open something is one tab stop, as a menu is: the arrows go from row to row
// (`keyActivate`), and Tab goes through the controls of that one row and on. Each of a hundred rows
// would else cost ten presses.

import { createContext, type ReactNode, useContext, useState } from "react";

const InReach = createContext(true);

/** The tab index of a control that may stand in such a row. */
export const useRowTab = (): 0 | -1 => (useContext(InReach) ? 0 : -1);

/** Around what stands in the row. */
export const RowControls = ({ inReach, children }: { inReach: boolean; children: ReactNode }) => (
  <InReach value={inReach}>{children}</InReach>
);

/** The row that Tab comes to: the one that had the focus last, else the first. */
export function useRowStop(keys: readonly string[]) {
  const [last, setStop] = useState<string | null>(null);
  return { stop: last !== null && keys.includes(last) ? last : keys[0], setStop };
}
