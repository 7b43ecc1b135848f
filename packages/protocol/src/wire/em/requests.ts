// What EM checks are asked for, once checked and put in order. Frequencies are Hz, lengths mm.

export interface FrequencySpan {
  start: number;
  stop: number;
}

export interface NamedBand extends FrequencySpan {
  name?: string;
}

export interface FeedRequest {
  net: string;
  sweep: FrequencySpan;
  /** Without any, the whole sweep is judged. */
  bands?: NamedBand[];
  /** The end pads, as "U4.15". */
  ends?: [string, string];
  /** Copper kept round the feed. */
  margin?: number;
}

/** Has either a footprint's reference or the net whose tracks are the antenna. */
export interface AntennaRequest {
  kind: "antenna";
  footprint?: string;
  net?: string;
  /** The pad that gets the port. */
  feed?: string;
  /** Matching parts that are left out of the model. */
  omit?: string[];
  sweep: FrequencySpan;
  band: NamedBand;
  /** How far round the antenna the board is modelled in detail. */
  margin?: number;
}

export interface TuneRequest extends AntennaRequest {
  net: string;
  dimension: "arm";
  target: { kind: "band" } | { kind: "resonance"; f: number };
  tolerance?: number;
}

export interface MatchRequest extends Omit<AntennaRequest, "kind" | "omit"> {
  kind: "match";
  /** The network's footprints; without them it is looked for. */
  parts?: string[];
  q?: { inductor?: number; capacitor?: number };
}
