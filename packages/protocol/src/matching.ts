// The records of lumped matching networks that reach a screen. All in SI units: Hz, Ω, H and F.

/** A network is a list of these, from the source to the load. */
export interface MatchElement {
  kind: "L" | "C";
  topology: "series" | "shunt";
  value: number;
  /** This element's own quality factor. */
  q?: number;
}

/** Return losses are in dB and positive: larger is better. */
export interface BandStats {
  worstRl: number;
  worstF: number;
  /** The largest |Γ|. */
  worstMag: number;
  bestRl: number;
  bestF: number;
  /** Round the best sample; null where even that misses the threshold. */
  bandwidth: { lo: number; hi: number; width: number } | null;
}

/** Γ at each frequency, for a Smith chart: of the load alone, and behind its network. */
export interface MatchTraces {
  load: { re: number[]; im: number[] };
  matched: { re: number[]; im: number[] };
}
