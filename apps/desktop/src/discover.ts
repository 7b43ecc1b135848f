// Finds the hubs that announce themselves on the local network, with the system's own DNS-SD tool, and reads a found
// computer's certificate.

export { browse, type Computer } from "./discover/browse.js";
export { avahiLine, avahiUnescape, browseLine, resolveLine } from "./discover/lines.js";
export { peek } from "./discover/peek.js";
