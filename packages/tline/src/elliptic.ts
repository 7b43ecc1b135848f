// The ratio of complete elliptic integrals on which the conformal mappings rest. 1 − k² loses its digits as k nears 1
// (wide strips, narrow gaps), so a model that knows k′ exactly hands it over.

/** K(k)/K(k′), from K(k) = π / (2·agm(1, k′)). */
export const kRatio = (k: number, kp = complement(k)): number => agm(1, k) / agm(1, kp);

export const complement = (k: number): number => Math.sqrt((1 - k) * (1 + k));

/** The arithmetic–geometric mean. Only a zero takes all 64 rounds, and leaves a mean that can still be divided by. */
export function agm(a: number, b: number): number {
  for (let round = 0; round < 64 && Math.abs(a - b) > 1e-15 * a; round++) [a, b] = [(a + b) / 2, Math.sqrt(a * b)];
  return (a + b) / 2;
}

/** The hyperbolic secant, in a form that can't overflow. */
export function sech(x: number): number {
  const e = Math.exp(-Math.abs(x));
  return (2 * e) / (1 + e * e);
}
