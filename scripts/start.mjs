// npm start [-- OPTIONS]: starts the hub, and opens its page where there is one and a browser to show
// it. --help tells the options.

import { existsSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { build, onPath, ROOT } from "./steps.mjs";

build();

const { DISPLAY, WAYLAND_DISPLAY } = process.env;
const hasBrowser =
  ["darwin", "win32"].includes(process.platform) || (Boolean(DISPLAY || WAYLAND_DISPLAY) && onPath("xdg-open"));
if (hasBrowser && existsSync(join(ROOT, "packages/ui/dist/index.html"))) process.argv.splice(2, 0, "--open");

// In this very process, so that Ctrl+C and signals reach the hub itself.
await import(pathToFileURL(join(ROOT, "packages/hub/dist/main.js")).href);
