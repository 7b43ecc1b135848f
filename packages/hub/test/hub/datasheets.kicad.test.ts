/*
 * Follows a datasheet from the request for it to the project's `parts.json` and back, while the
 * parts of a real design change underneath. The hub's store is replaced by one that only notes
 * what it is asked to add, so a returned title is simply the source that was used. Later steps
 * build on the manifest and schematic that earlier ones left, so their order matters.
 */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { expect, it } from "vitest";
import { DEMOS } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { stage } from "./stage.js";

/** Keeps nothing but the ids of what it was given. */
function store() {
  // `tried` has every source asked for, `added` those that worked. Comparing them shows whether a
  // link that failed is tried again.
  const kept = new Map<string, object>();
  const added: string[] = [];
  const tried: string[] = [];
  return {
    added,
    tried,
    kept,
    add: async (source: string) => {
      tried.push(source);
      if (source.endsWith("gone.pdf")) throw new Error("Not found.");
      added.push(source);
      // The id depends on the source alone, so the same link or file gets the same id each time.
      const id = createHash("sha256").update(source).digest("hex").slice(0, 16);
      const sheet = { id, file: source, pages: 1, title: source };
      kept.set(id, sheet);
      return sheet;
    },
    get: async (id: string) => kept.get(id) ?? null,
    pageImage: async () => null,
  };
}

it("remembers a part's datasheet by what the part is, not by its reference", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "stickhub"), kicads: KICADS });
  const { hub, root, projectId } = scene;
  const sheets = store();
  Object.assign(hub, { datasheets: async () => sheets });
  const title = async (query: Parameters<typeof hub.datasheet>[1]) => (await hub.datasheet(projectId, query)).title;
  const manifest = join(root, ".gavrovesk/parts.json");

  await expect(title({ part: "D1" })).rejects.toThrow("D1 has no Datasheet field. Provide a link or file instead.");
  await expect(title({ part: "D999" })).rejects.toThrow("Part D999 not found in this design.");
  await expect(title({ mpn: "ar 05" })).rejects.toThrow(
    "No datasheet kept for ar 05. Give its link or file as source.",
  );
  await expect(title({})).rejects.toThrow("Provide a datasheet link or file, or a part with a Datasheet field.");
  // Requests that fail leave no manifest behind.
  expect(existsSync(manifest)).toBe(false);

  // Two at once: neither loses the other's keys.
  await Promise.all([
    title({ part: "D1", source: " docs/tvs.pdf " }),
    title({ mpn: "ar 05", source: "https://example.com/a.pdf" }),
    title({ part: "C1", source: "/cap.pdf" }),
  ]);
  // A relative path is trimmed and taken from the project's folder, while links and absolute paths
  // stay as they are.
  expect(new Set(sheets.added)).toEqual(new Set([join(root, "docs/tvs.pdf"), "https://example.com/a.pdf", "/cap.pdf"]));
  const { datasheets } = JSON.parse(readFileSync(manifest, "utf8"));
  // Parts are filed under their value and part numbers in a normal form, so that "ar 05" and
  // "AR05" meet. Each source has a key too, written as it was given, with the relative path still
  // relative.
  expect(Object.keys(datasheets).sort()).toEqual([
    "1uF 10V",
    "AR0521P1",
    "mpn:AR05",
    "url:/cap.pdf",
    "url:docs/tvs.pdf",
    "url:https://example.com/a.pdf",
  ]);
  // D2 never got a datasheet itself, but finds the one that D1 was given, and nothing is added a
  // third time over: the count stays at three.
  expect(await title({ part: "D2" })).toBe(join(root, "docs/tvs.pdf"));
  expect(await title({ mpn: "AR05" })).toBe("https://example.com/a.pdf");
  expect(sheets.added).toHaveLength(3);

  // D1 becomes another part, which has a link of its own.
  const sheet = join(root, "StickHub.kicad_sch");
  const link = "https://example.com/new.pdf";
  // C1 gets a new value as well, but no link, so it no longer finds the sheet kept for "1uF 10V".
  const text = readFileSync(sheet, "utf8")
    .replaceAll('"AR0521P1"', '"NEW-1"')
    .replace(/("Reference" "C1"[\s\S]*?"Value" )"1uF 10V"/, '$1"22uF"');
  writeFileSync(sheet, text.replace(/("Reference" "D1"[\s\S]*?"Datasheet" )"~?"/, `$1"${link}"`));
  expect(await title({ part: "D1" })).toBe(link);
  await expect(title({ part: "C1" })).rejects.toThrow("C1 has no Datasheet field.");
  // A source given by hand outranks the link in the schematic, also when the part is asked for
  // again without one.
  expect(await title({ part: "D1", source: "/better.pdf" })).toBe("/better.pdf");
  expect(await title({ part: "D1" })).toBe("/better.pdf");
  // Its link is corrected, and then leads nowhere.
  const corrected = readFileSync(sheet, "utf8").replace(link, "https://example.com/right.pdf");
  // That choice was made against the old link. Once the schematic has another, the new link
  // counts.
  writeFileSync(sheet, corrected);
  expect(await title({ part: "D1" })).toBe("https://example.com/right.pdf");
  writeFileSync(sheet, corrected.replace("right.pdf", "gone.pdf"));
  // The link fails, so the last sheet that worked is returned. The second round must not try it
  // again, which the single entry in `tried` confirms.
  for (const _ of [1, 2]) expect(await title({ part: "D1" })).toBe("https://example.com/right.pdf");
  expect(sheets.tried.filter((source) => source.endsWith("gone.pdf"))).toHaveLength(1);
  // With the former link back, the choice that was made for it holds again.
  writeFileSync(sheet, corrected.replace("https://example.com/right.pdf", link));
  expect(await title({ part: "D1" })).toBe("/better.pdf");
  writeFileSync(sheet, corrected);

  // A file that somebody broke is theirs to mend.
  writeFileSync(manifest, "{ <<<<<<< ours");
  // The link in the schematic still leads to the sheet, though the manifest can't be read. Writing
  // to it now would destroy what somebody may want to merge, so it has to stay as it is.
  expect(await title({ part: "D1" })).toBe("https://example.com/right.pdf");
  expect(readFileSync(manifest, "utf8")).toBe("{ <<<<<<< ours");
});
