// npm run package: makes this system's installer in release/, unsigned.

import { join } from "node:path";
import { build, ROOT } from "./steps.mjs";

build();
// Only now is it installed.
const { pack } = await import("../apps/desktop/scripts/pack.mjs");
await pack({ out: join(ROOT, "release") }).catch((error) => {
  const { code = "" } = error.cause ?? error;
  if (!/^(E(NOTFOUND|AI_AGAIN|CONN\w+|TIMEDOUT|HOSTUNREACH|NETUNREACH)|UND_ERR_\w+)$/.test(code)) throw error;
  console.error(`Electron and the tools for the installer could not be downloaded (${error.message}).`);
  process.exit(1);
});
