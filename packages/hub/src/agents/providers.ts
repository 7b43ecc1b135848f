// The providers that the person's models come from, through whichever agent program reaches them.

export {
  agentsServing,
  buildProviders,
  type ProviderRouting,
  type ProviderSource,
  type ServedModel,
} from "./providers/build.js";
export { modelLabel, providerCatalog, providerLabel } from "./providers/labels.js";
export { type ProviderReach, reachOf } from "./providers/reach.js";
export { ProviderService, type ProviderServiceDeps } from "./providers/service.js";
