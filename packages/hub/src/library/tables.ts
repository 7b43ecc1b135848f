// The symbol and footprint libraries that KiCad uses for a design: which they are, and what they hold.

export {
  findFootprint,
  type InstalledLibraries,
  installedLibraries,
  librarySymbol,
  projectFootprint,
  projectLibrary,
  projectSymbol,
} from "./tables/lookup.js";
export {
  expandVars,
  kicadConfig,
  kicadVariables,
  type LibTableEntry,
  readLibTables,
  type StockDirs,
  stockDirs,
} from "./tables/read.js";
