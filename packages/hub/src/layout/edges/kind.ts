// Whether a part belongs at the board's edge, and as what: a connector, a switch, a side-view LED, an antenna or a
// mounting hole.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { isAntennaModule } from "@gavrovesk/kicad/em";
import { isConnectorRef } from "@gavrovesk/protocol/kicad/refs";
import type { EdgeKind } from "@gavrovesk/protocol/layout/status";
import { isCoaxial } from "../classify/names.js";

export interface EdgePart {
  kind: EdgeKind;
  /** What told it. */
  why: string;
}

const LED = /^LED/;

const SNAP_ON = /(?<![a-z])(?:[UW]\.?FL|MHF|I-?PEX)(?![a-z])/i;

/** Null for a part that may be anywhere. `areas` is how many rule areas the footprint holds, and `written` its text. */
export function edgeKind(
  { reference, libId }: Pick<FootprintInfo, "reference" | "libId">,
  areas: number,
  written = "",
): EdgePart | null {
  const letters = (/^[a-z]+/i.exec(reference)?.[0] ?? "").toUpperCase();
  const [library = "", name = library] = libId.split(":");
  const byLetters = (...known: string[]) => known.includes(letters);
  const byRef = `ref ${letters}`;
  const byLibrary = `library ${library}`;

  // An antenna that is drawn in tracks begins at a test point's pad; one that is plugged in hangs off the board.
  if (byLetters("AE", "ANT") && !isCoaxial(libId)) return { kind: "antenna", why: byRef };
  if (/tag-?connect|tc2030|tc2050|testpoint|\bswd\b/i.test(libId))
    return { kind: "excluded", why: "programming pads or a test point: reachable, not at an edge" };
  if (byLetters("TP")) return { kind: "excluded", why: "a test point: reachable, not at an edge" };
  if (SNAP_ON.test(libId)) return { kind: "excluded", why: "a socket for a cable inside the case: not at an edge" };
  if (byLetters("JP")) return { kind: "excluded", why: "a jumper: reachable, not at an edge" };

  const isMount = byLetters("H", "MH");
  if (isMount || /^MountingHole/.test(library) || /^MountingHole/.test(name))
    return { kind: "mount", why: isMount ? byRef : byLibrary };

  if (library === "RF_Antenna") return { kind: "antenna", why: byLibrary };
  if (isAntennaModule(libId, areas, written)) return { kind: "antenna", why: "an RF module with an antenna keepout" };

  if (isConnectorRef(reference)) return { kind: "connector", why: byRef };
  if (/^(?:Connector|TerminalBlock)/.test(library)) return { kind: "connector", why: byLibrary };
  if (/^usb|usb[-_]?(?:a|b|c|micro|mini)[-_]|receptacle|rj45/i.test(name))
    return { kind: "connector", why: `footprint ${name}` };

  if (library.startsWith("Button_Switch")) return { kind: "switch", why: byLibrary };
  // "DIP-8" is the package of an IC, not a DIP switch.
  if (byLetters("SW", "S") || /\bdip\b(?!-\d)|dip_?switch|sw_dip/i.test(name)) return { kind: "switch", why: byRef };

  const isLed = LED.test(library) || byLetters("LED") || (byLetters("D") && LED.test(name));
  if (isLed && /horizontal|side|rightangle|_ra(?!\w)/i.test(name)) return { kind: "indicator", why: "a side-view LED" };
  return null;
}
