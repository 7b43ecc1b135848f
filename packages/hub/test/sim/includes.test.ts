// Which model files a simulation reads, and what of them reaches ngspice.

import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { filesFor, modelFiles } from "@gavrovesk/hub/sim/models";
import { readDeck } from "@gavrovesk/hub/sim/spice/deck";
import { allowedFolders, fatalText, inlineIncludes } from "@gavrovesk/hub/sim/spice/includes";
import { expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

/**
 * The project lies three folders down, so that “../../../far.lib” lands in this one, which is
 * outside the allowed folders, while “../near by.lib” is still within them.
 */
const top = scratch("models");
const root = join(top, "a/b/project");
mkdirSync(root, { recursive: true });
/**
 * The first file is written as latin1, where µ is a single byte that is not valid UTF-8, and with
 * CRLF line ends; both must come out as plain text. The large one has 300 kB, under the limit, and
 * the huge one 9.5 × 2^20 bytes, over it.
 */
const FILES = {
  "../near by.lib": Buffer.from(
    ".model d1 D(tt=1µ)\r\n.tran 1u\r\n+ 1m\r\n.control\r\nquit\r\n.endc\r\n.end",
    "latin1",
  ),
  "../../../far.lib": "",
  "corners.lib": ".lib ff\nR1 a b 1\n.endl\n.LIB TT\nR1 a b 2\n.endl",
  "self.lib": ".inc self.lib",
  "large.lib": "* a model\n".repeat(30_000),
  "huge.lib": Buffer.alloc(9.5 * 2 ** 20, " "),
  "binary.lib": Buffer.alloc(10),
  "secret.lib": "** LTspice Encrypted File",
};
for (const [name, data] of Object.entries(FILES)) writeFileSync(join(root, name), data);
// The link's own path is inside the project and its target is not, so a check of the path alone
// would let it pass.
symlinkSync(join(top, "far.lib"), join(root, "link.lib"));

const inline = (deck: string) => inlineIncludes(deck, { allowed: allowedFolders(root), base: root });

it("inlines files and sections, without what belongs to a circuit", async () => {
  // The section is asked for as “tt” and stands in the file as “TT”, so case must not matter. The
  // circuit keeps its own .op and .end, while the file loses its .tran with the continuation line,
  // its .control block and its .end.
  const { text, issues } = await inline('.include "../near by.lib"\n.lib corners.lib "tt"\n.op\n.end');
  expect(text).toBe(
    "* ---- near by.lib\n.model d1 D(tt=1µ)\n* ---- end near by.lib\n* ---- corners.lib (tt)\nR1 a b 2\n* ---- end corners.lib\n.op\n.end",
  );
  // A fatal issue would put its fatal value here instead of its text, so the comparison also shows
  // that neither of these stops the run.
  expect(issues.map(({ text, fatal }) => fatal || text)).toEqual([
    "its own .tran is left out",
    "its own .end is left out",
  ]);
  expect((await inline(".inc large.lib")).text).toContain(FILES["large.lib"]);
});

// Each reason begins with the file at fault, or with “the circuit” if the card is in the deck
// itself. Several cards are split over lines, by “+” or by two backslashes at the end, so they are
// only recognized once the lines are joined.
it.each([
  [".include none.lib", "none.lib: not found"],
  [".include link.lib", "link.lib: outside the project’s folders: "],
  [".include huge.lib", "huge.lib: 9.5 MB, over the 8 MB Vesk reads"],
  [".include binary.lib", "binary.lib: not a text file"],
  [".include secret.lib", "secret.lib: an encrypted model"],
  [".include self.lib", "self.lib: includes nested more than 8 deep"],
  [".options measoutfile=corners.lib\n.meas\\\\\n tran m max v(a)", "the circuit: has a .meas card"],
  ['.model pn numd\n+ output root="/anywhere"', "the circuit: uses numd, which writes files"],
  [".model p ; a b\n+ {a}{b}", "the circuit: makes a model’s name or type from a parameter"],
  [".lib corners.lib ss", "corners.lib: has no section ss"],
  [
    ".model s filesource(file\n+ = ../../../far.lib)",
    "the circuit: reads ../../../far.lib, outside the project’s folders",
  ],
  ['.model s d_source(input_file "link.lib")', "the circuit: reads link.lib, outside the project’s folders"],
])("refuses %j", async (deck, reason) => {
  // The text may hold more than the reason, such as the list of folders, which differs from run to
  // run.
  expect(fatalText((await inline(deck)).issues)).toContain(reason);
});

it("takes the model files that a deck needs, and those that they need or that hold for all", async () => {
  const base = scratch("models");
  const texts = {
    "amp.lib": ".subckt AMP a b\nX1 a b Stage\n.ends",
    "stage.lib": ".subckt STAGE a b\nD1 a b fast\n.model fast D\n.ends",
    "other.lib": ".subckt OTHER a b\nR1 a b 1k\n.ends\n.model FAST D",
    "all.lib": ".param gain=2\n.model UNUSED D",
  };
  for (const [name, text] of Object.entries(texts)) writeFileSync(join(base, name), text);
  const cards = readDeck(
    Object.keys(texts)
      .map((name) => `.include ${name}`)
      .join("\n"),
  ).cards;
  const files = await modelFiles(cards, { allowed: [base], base });
  const taken = (text: string) => [...filesFor(files, text)].map(({ path }) => basename(path)).sort();
  // AMP needs STAGE, whose D1 needs “fast”. The file other.lib comes along because it has a model
  // of that name too, although STAGE brings its own. The .param in all.lib holds for every
  // circuit, so that file is taken even though nothing uses its model.
  expect(taken("XU1 n_a 0 amp")).toEqual(["all.lib", "amp.lib", "other.lib", "stage.lib"]);
  expect(taken("XU1 n_a 0 OTHER")).toEqual(["all.lib", "other.lib"]);
});
