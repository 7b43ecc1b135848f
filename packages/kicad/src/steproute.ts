// Draws the open connections of a routing step, over several layers and in its own order.

export { opened } from "./route/areas.js";
export { type ConnectRoundSpec, connectRound } from "./steproute/connectround.js";
export { type Cut, cutsBy, toSmallPieces } from "./steproute/cuts.js";
export { type Drop, dropsIn, dropsOn, padsAt } from "./steproute/drops.js";
export { waysOut } from "./steproute/ends.js";
export { shutsPin } from "./steproute/escapes.js";
export { type Freed, freedBy } from "./steproute/freed.js";
export { endsLeadingOff } from "./steproute/leadoff.js";
export { withoutLoops } from "./steproute/loops.js";
export {
  connections,
  coversAll,
  endsToAvoid,
  isBlocked,
  linkName,
  type PairConnection,
  type Planes,
  pairConnections,
  planes,
  refOf,
} from "./steproute/open.js";
export { dirIndex, type PairResult, routePair } from "./steproute/pair.js";
export { isDirect } from "./steproute/pincap.js";
export { type ShortWay, shortWays } from "./steproute/regardless.js";
export {
  asObstacles,
  CORRIDORS,
  crossedBy,
  isClosed,
  LONG_CUT,
  lengthWithin,
  route,
  search,
} from "./steproute/search.js";
export { isLost, isOver, notTried } from "./steproute/single.js";
export { type StarvedPad, spokes, spokesIn, spokesOn } from "./steproute/spokes.js";
export { routeStep, uncrossing } from "./steproute/step.js";
export { linksAt, type Stood, stoodApart, stoodOn, widthsBetween } from "./steproute/stood.js";
export { toStray } from "./steproute/stray.js";
export { THIN } from "./steproute/thin.js";
export type {
  ConnectionEnd,
  EarlierRoutes,
  Ends,
  FailedConnection,
  FilledArea,
  NetSize,
  QuietLines,
  QuietPads,
  RoutedConnection,
  RouteStepResult,
  RouteStepSpec,
  SearchResult,
  StepConnection,
} from "./steproute/types.js";
export { upheld } from "./steproute/upheld.js";
export { type WalledPin, walledPins } from "./steproute/walled.js";
