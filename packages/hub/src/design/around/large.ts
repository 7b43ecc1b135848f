/** A board of so many characters takes KiCad's DRC a minute, and one of 70 million now and then more than ten. */
export const LARGE = 20_000_000;
