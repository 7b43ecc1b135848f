// The symbol and footprint libraries that KiCad uses for a design: which they are, and what they hold.

export {
  type DesignLibraries,
  designLibraries,
  findFootprint,
  type IndexedSymbols,
  libraryFolder,
  librarySymbol,
  MOST_ANCESTORS,
  type SymbolText,
  symbolIn,
  whyNoFootprint,
} from "./tables/lookup.js";
export {
  expandVars,
  kicadVariables,
  type LibTableEntry,
  readLibTables,
} from "./tables/read.js";
