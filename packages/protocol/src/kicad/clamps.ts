// The parts that lead surges off a line: TVS diodes and ESD arrays, which many schematics number as chips.

import { isIc, prefixOf } from "./refs.js";

export interface Described {
  ref: string;
  /** Its symbol, footprint and value, as far as they are known. */
  names: string;
  description: string;
}

/** The ESD of a MAX3490EESD is its package, and a transceiver "with ESD protection" is no clamp. */
export const isClamp = ({ ref, names, description }: Described): boolean =>
  (isIc(ref) || ["D", "TVS"].includes(prefixOf(ref))) && (CLAMP.test(names) || CLAMPS.test(description));
const CLAMP =
  /TVS|(?<!MAX\w*)ESD|SP05|USBLC6|SM[A-D]J|SMF\d|SM(?:6|15)T|P[46](?:KE|SM[AB])|1\.5(?:KE|SMC)|SM712|PRTR|SRV05|RCLAMP|NUP\d|TPD\d/i;
/** As KiCad's symbols say it. */
const CLAMPS = /\bTVS\b|transient.voltage|suppressor|\btransil\b|ESD (?:protection )?(?:diode|array)/i;
