// npm run bench [-- WORD ...]: one table of what was measured, ours beside KiCad's; with words only the
// benchmarks whose file names hold one.

import { getTestElectron } from "./electron.mjs";
import { build, KICAD_ROOT, run } from "./steps.mjs";

const words = process.argv.slice(2);
build();
run(KICAD_ROOT, ["node", "testing/kikit.mjs"]);
if (words.length === 0 || words.some((word) => "desktop.bench.js".includes(word))) getTestElectron();
run(KICAD_ROOT, ["node", "--max-old-space-size=8192", "bench/dist/run.js", ...words]);
