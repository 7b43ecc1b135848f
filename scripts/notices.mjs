// Writes THIRD_PARTY_NOTICES.md beside the UI's page: every package that ships, with its licence's text. The Licenses
// pane reads the file back (ui/src/settings/licences/notices.ts), so its form is fixed.

import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { manifestOf, packagesOf } from "./shipped.mjs";
import { ROOT } from "./steps.mjs";

/** @typedef {{ name: string, version: string, licence: string, usedIn: string[], source: string, text: string }} Notice */

const PROGRAMS = { hub: "@gavrovesk/hub", UI: "@gavrovesk/ui", desktop: "@gavrovesk/desktop" };
const LICENCE_FILE = /^(licen[cs]e|copying|notice)(?!.*\.[cm]?[jt]s$)/i;

const notices = [...packages(), strokes()].sort((a, b) => a.name.localeCompare(b.name, "en"));
writeFileSync(join(ROOT, "packages/ui/dist/THIRD_PARTY_NOTICES.md"), markdown(notices));

function packages() {
  /** @type {Map<string, Notice>} */
  const found = new Map();
  for (const [program, workspace] of Object.entries(PROGRAMS)) {
    // Electron is the application's runtime, though npm knows it as a tool.
    const runtime = program === "desktop" ? [join(ROOT, "node_modules/electron")] : [];
    for (const notice of [...packagesOf(workspace), ...runtime].map(noticeOf)) {
      if (notice.name.startsWith("@gavrovesk/")) continue;
      const key = `${notice.name}@${notice.version}`;
      if (!found.has(key)) found.set(key, notice);
      found.get(key)?.usedIn.push(program);
    }
  }
  const all = [...found.values()];
  // A package of one platform's binary comes without the text of the package that it belongs to.
  for (const notice of all)
    notice.text ||= all.find(({ source, text }) => source && source === notice.source && text)?.text ?? "";
  return all;
}

/**
 * @param {string} folder
 * @returns {Notice}
 */
function noticeOf(folder) {
  const { name, version, license, repository, homepage, main = "index.js" } = manifestOf(folder);
  const source = String(repository?.url ?? repository ?? homepage ?? "").replace(/^git\+|\.git$/g, "");
  const texts = licenceFiles(folder).map((file) => readFileSync(file, "utf8").trim());
  const text = texts.join("\n\n") || copyrightHeader(join(folder, main));
  return { name, version, licence: license?.type ?? license ?? "Unknown", usedIn: [], source, text };
}

/**
 * Its own, and those of what it carries in a folder of its own, such as fonts.
 * @param {string} folder
 */
function licenceFiles(folder) {
  const entriesOf = (/** @type {string} */ path) => readdirSync(path, { withFileTypes: true });
  const own = entriesOf(folder);
  // Electron's `dist` is the downloaded application, which has its own list.
  const folders = own.filter((entry) => entry.isDirectory() && !["node_modules", "dist"].includes(entry.name));
  return [...own, ...folders.flatMap(({ name }) => entriesOf(join(folder, name)))]
    .filter((entry) => entry.isFile() && LICENCE_FILE.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name));
}

/**
 * Some packages state their terms only in the comment at the top of their code.
 * @param {string} file
 */
function copyrightHeader(file) {
  const comment = (existsSync(file) && /^(\/\/.*\r?\n)+/.exec(readFileSync(file, "utf8"))?.[0]) || "";
  return /copyright/i.test(comment) ? comment.replace(/^\/\/[- ]*/gm, "").trim() : "";
}

/** @returns {Notice} the viewer's stroke font, which is data of ours and no package */
function strokes() {
  const { acknowledgement } = JSON.parse(readFileSync(join(ROOT, "packages/viewer/src/text/glyphs.json"), "utf8"));
  const name = "Hershey Fonts";
  return { name, version: "-", licence: "Hershey Fonts licence", usedIn: ["UI"], source: "", text: acknowledgement };
}

/** @param {Notice[]} notices */
function markdown(notices) {
  const texts = [...new Set(notices.map(({ text }) => text).filter(Boolean))];
  // A bar would end its cell, and a line of backticks its block.
  const row = (/** @type {unknown[]} */ ...cells) =>
    `| ${cells.map((cell) => String(cell).replace(/\|+/g, "/").replace(/\s+/g, " ")).join(" | ")} |`;
  const block = (/** @type {string} */ text) =>
    `\`\`\`\n${text.replace(/\r\n?/g, "\n").replaceAll("```", "'''")}\n\`\`\``;
  return [
    "# Third-party notices\n",
    "## Software\n",
    row("Name", "Version", "License", "Used in", "Source", "Text"),
    row(...Array(6).fill("---")),
    ...notices.map(({ name, version, licence, usedIn, source, text }) =>
      row(name, version, licence, usedIn.join(", "), source, texts.indexOf(text) + 1 || ""),
    ),
    "\n## License texts\n",
    ...texts.map((text, i) => `### Text ${i + 1}\n\n${block(text)}\n`),
  ].join("\n");
}
