/** KiCad's paper sizes in mm, as width and height when lying on the long side. */
export const PAPER: ReadonlyMap<string, readonly [width: number, height: number]> = new Map([
  ["A5", [210, 148]],
  ["A4", [297, 210]],
  ["A3", [420, 297]],
  ["A2", [594, 420]],
  ["A1", [841, 594]],
  ["A0", [1189, 841]],
  ["A", [279.4, 215.9]],
  ["B", [431.8, 279.4]],
  ["C", [558.8, 431.8]],
  ["D", [863.6, 558.8]],
  ["E", [1117.6, 863.6]],
  ["USLetter", [279.4, 215.9]],
  ["USLegal", [355.6, 215.9]],
  ["USLedger", [431.8, 279.4]],
]);
