// Rounding to so many decimals, halves up. A board's nanometres round halves away from zero, and `toFixed` rounds the
// number as it is stored: never swap one kind for another.

export const round1 = (value: number): number => Math.round(value * 10) / 10;
export const round2 = (value: number): number => Math.round(value * 1e2) / 1e2;
export const round3 = (value: number): number => Math.round(value * 1e3) / 1e3;
export const round4 = (value: number): number => Math.round(value * 1e4) / 1e4;
export const round6 = (value: number): number => Math.round(value * 1e6) / 1e6;

/** The least figure with so many decimals that isn't below a value: for limits, which may be met to the letter. */
export const atLeast = (value: number, decimals: number): number =>
  Math.ceil((value - 1e-6) * 10 ** decimals) / 10 ** decimals + 0;

/** Never a negative zero. */
export const rounded = (value: number, decimals: number): number =>
  Math.round(value * 10 ** decimals) / 10 ** decimals + 0;
