// Frequencies as class rows and requirements write them, and their wavelength on a board.

const LIGHT_MM_PER_S = 299792458e3;
/** The effective permittivity of a microstrip on FR-4. */
export const FEED_PERMITTIVITY = 3.3;

/** "2,4 GHz" and "868,3 MHz" have decimal commas, "433,868,915 MHz" is a list. */
const FREQUENCY = /(\d+,\d+(?=\s*G)|\d+,\d\d?(?=\s*M)|\d+(?:\.\d+)?)\s*([GM])Hz/gi;

/** In Hz, in the order of the text. */
export const frequenciesIn = (text: string): number[] =>
  [...text.matchAll(FREQUENCY)]
    .map(([, value, unit]) => Number(`${value!.replace(",", ".")}e${unit!.toUpperCase() === "G" ? 9 : 6}`))
    .filter((hertz) => hertz > 0);

export const hertzText = (hertz: number): string => (hertz >= 1e9 ? `${hertz / 1e9} GHz` : `${hertz / 1e6} MHz`);

/** In mm, along a line of that effective permittivity. */
export const wavelength = (hertz: number, permittivity: number): number =>
  LIGHT_MM_PER_S / hertz / Math.sqrt(permittivity);
