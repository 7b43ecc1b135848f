// npm run package: makes this system's installer in release/, unsigned.

import { join } from "node:path";
import { build, ROOT } from "./steps.mjs";

build();
// Only now is it installed.
const { pack } = await import("../apps/desktop/scripts/pack.mjs");
await pack({ out: join(ROOT, "release") });
