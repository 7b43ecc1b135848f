// How a flat board gives its heat to the air: by still air, by a fan, and by radiation. Coefficients are W/(m²·K),
// lengths are m, the ambient is °C and a rise is K above it.

/** 0 °C in kelvin. */
export const KELVIN = 273.15;
/** The Stefan-Boltzmann constant, in W/(m²·K⁴). */
export const SIGMA = 5.670374419e-8;
const G = 9.80665;

/** Dry air at one atmosphere, by kelvin: kinematic viscosity and diffusivity in m²/s, conductivity in W/(m·K). */
const AIR = [
  { t: 250, nu: 11.44e-6, k: 22.3e-3, alpha: 15.9e-6 },
  { t: 300, nu: 15.89e-6, k: 26.3e-3, alpha: 22.5e-6 },
  { t: 350, nu: 20.92e-6, k: 30.0e-3, alpha: 29.9e-6 },
  { t: 400, nu: 26.41e-6, k: 33.8e-3, alpha: 38.3e-6 },
  { t: 450, nu: 32.39e-6, k: 37.3e-3, alpha: 47.2e-6 },
];

/** Beyond the table its ends hold. `pr` is the Prandtl number. */
export function airAt(kelvin: number): { nu: number; k: number; alpha: number; pr: number } {
  const t = Math.min(Math.max(kelvin, AIR[0]!.t), AIR.at(-1)!.t);
  const upper = Math.max(
    1,
    AIR.findIndex((row) => row.t >= t),
  );
  const [low, high] = [AIR[upper - 1]!, AIR[upper]!];
  const share = (t - low.t) / (high.t - low.t);
  const at = (key: "nu" | "k" | "alpha") => low[key] + share * (high[key] - low[key]);
  return { nu: at("nu"), k: at("k"), alpha: at("alpha"), pr: at("nu") / at("alpha") };
}

/** Natural convection of a board that lies flat. `length` is its area over its perimeter. */
export function stillAir(face: "top" | "bottom", rise: number, ambient: number, length: number): number {
  const delta = Math.max(rise, 0.01);
  const film = ambient + KELVIN + delta / 2;
  const { nu, k, alpha } = airAt(film);
  const rayleigh = ((G / film) * delta * length ** 3) / (nu * alpha);
  const upwards = rayleigh <= 1e7 ? 0.54 * rayleigh ** (1 / 4) : 0.15 * rayleigh ** (1 / 3);
  const nusselt = face === "top" ? upwards : 0.52 * rayleigh ** (1 / 5);
  return (nusselt * k) / length;
}

/** Laminar flow along a plate of that length, at a speed in m/s. */
export function fanAir(speed: number, ambient: number, rise: number, length: number): number {
  const { nu, k, pr } = airAt(ambient + KELVIN + Math.max(rise, 0) / 2);
  const reynolds = Math.min((speed * length) / nu, 5e5);
  return (0.664 * Math.sqrt(reynolds) * Math.cbrt(pr) * k) / length;
}

/** The coefficient that, times the rise, gives what a face at that °C radiates to surroundings at the ambient. */
export function radiation(emissivity: number, face: number, ambient: number): number {
  const t = face + KELVIN;
  const around = ambient + KELVIN;
  return Math.max(emissivity, 0) * SIGMA * (t * t + around * around) * (t + around);
}
