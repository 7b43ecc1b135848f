// npm run desktop [-- ARGUMENTS]: starts the desktop application from this checkout. The first run downloads Electron.

import { build, node } from "./steps.mjs";

build();
node("node_modules/electron/cli.js", "apps/desktop", ...process.argv.slice(2));
