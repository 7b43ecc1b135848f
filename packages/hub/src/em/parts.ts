// Lets a matching network name real parts, from the library's index: those of earlier boards, and KiCad's plain ones.

import type { LibraryIndex } from "../library/index.js";
import type { PartSource } from "./match/parts.js";

const FOOTPRINT_LIBRARIES = { C: "Capacitor_SMD", L: "Inductor_SMD" } as const;

export const indexParts = (index: Pick<LibraryIndex, "searchUsed" | "hasSymbol" | "searchFootprints">): PartSource => ({
  // At most 60 hits are taken, and the folder is that of a part's first use, or empty where it has
  // none.
  used: (query) =>
    index.searchUsed(query, 60).map(({ libId, value, footprint, lcsc, mpn, uses }) => ({
      libId,
      value,
      footprint,
      lcsc,
      mpn,
      folder: uses[0]?.folder ?? "",
    })),
  library(kind, size) {
    if (size === "" || !index.hasSymbol("Device", kind)) return null;
    const stem = `${kind}_${size}`;
    // The search may also find longer sizes or other libraries. For C and 0402, C_0402_1005Metric
    // passes but C_04025 does not, as an underscore must follow the stem. The first that fits is
    // taken.
    const found = index
      .searchFootprints(stem, 20)
      .find(({ lib, name }) => lib === FOOTPRINT_LIBRARIES[kind] && (name === stem || name.startsWith(`${stem}_`)));
    return found ? { libId: `Device:${kind}`, footprint: `${found.lib}:${found.name}` } : null;
  },
});
