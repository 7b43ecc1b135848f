// Lumped networks that match a load to a real source at one frequency, their response over a band, and their rounding
// to values that can be bought. Unlike the rest of this package, all is in SI units: Hz, Ω, S, H and F.

export {
  abcdMul,
  abcdSeries,
  abcdShunt,
  abcdZin,
  type ElementLoss,
  elementAbcd,
  gammaToZ,
  networkAbcd,
  networkZin,
  returnLossDb,
  zToGamma,
} from "./matching/chain.js";
export { abs, add, type Complex, complex, div, mul, sub } from "./matching/complex.js";
export {
  checkLoad,
  lNetworks,
  type MatchSolution,
  type NetworkSolutions,
  piNetworks,
  rParallel,
  type SectionStep,
  section,
  tNetworks,
  toNetwork,
} from "./matching/networks.js";
export {
  bandStats,
  type LoadModel,
  linspace,
  loadFromS11,
  type MatchResponse,
  response,
  type S11Samples,
  smithTraces,
} from "./matching/response.js";
export {
  type ESeries,
  eSeriesValues,
  neighbours,
  type PreferredNeighbours,
  type RoundedNetwork,
  searchRounded,
} from "./matching/rounding.js";
