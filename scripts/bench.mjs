// npm run bench [-- WORD ...]: one table of what was measured, ours beside KiCad's; with words only the
// benchmarks whose file names hold one.

import { build, KICAD_ROOT, run } from "./steps.mjs";

build();
run(KICAD_ROOT, ["node", "testing/kikit.mjs"]);
run(KICAD_ROOT, ["node", "--max-old-space-size=8192", "bench/dist/run.js", ...process.argv.slice(2)]);
