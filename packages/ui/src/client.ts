// What views use of the connection to the hub.

export { type Asked, useAsk } from "./client/ask.js";
export { gavroveskDesktop } from "./client/desktop.js";
export { type HubClient, NotSentError } from "./client/HubClient.js";
export { type Can, useCan, useClient, useFileKey, useHubComputer, useRunsOf, useSnapshot } from "./client/hooks.js";
export { CONNECTED_AGAIN, type Lost, lostIn } from "./client/lost.js";
export { authFetch, downloadFile, saveBlob } from "./client/session.js";
export { type ClientSnapshot, kicadMissing, type ToolProgress } from "./client/snapshot.js";
