// The little complex arithmetic that matching needs.

export interface Complex {
  re: number;
  im: number;
}

export const complex = (re: number, im = 0): Complex => ({ re, im });

export const add = (a: Complex, b: Complex): Complex => complex(a.re + b.re, a.im + b.im);

export const sub = (a: Complex, b: Complex): Complex => complex(a.re - b.re, a.im - b.im);

export const mul = (a: Complex, b: Complex): Complex => complex(a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re);

/**
 * Multiplies through by the conjugate of `b`, so that only the real `square` divides: (1 + 2i) / i
 * gives 2 − i. A zero `b` makes both parts NaN, not infinite.
 */
export function div(a: Complex, b: Complex): Complex {
  const square = b.re * b.re + b.im * b.im;
  return complex((a.re * b.re + a.im * b.im) / square, (a.im * b.re - a.re * b.im) / square);
}

/**
 * `Math.hypot` keeps the squares of very large parts from overflowing.
 */
export const abs = ({ re, im }: Complex): number => Math.hypot(re, im);
