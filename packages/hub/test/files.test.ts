/*
 * Tries the hub's file helpers on real files in scratch folders, mostly while something else
 * changes those files: a source shrinks during its copy, a board is half saved, a cached file is
 * replaced. File times are set by hand where a result depends on a file's age, so that the outcome
 * doesn't hang on how fast the machine runs.
 */
import {
  existsSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setImmediate as next } from "node:timers/promises";
import { copyFile, readFile, readHashed, readTextOrNull, unlessUnchanged } from "@gavrovesk/hub/files";
import { expect, it } from "vitest";
import { scratch } from "../../../testing/kicad.js";

it("ends a copy whose source is cut short under it", async () => {
  const folder = scratch("copy");
  const [from, to] = [join(folder, "from"), join(folder, "to")];
  writeFileSync(from, "");
  // Extending an empty file gives 2 GiB to copy without writing that much data first.
  truncateSync(from, 2 ** 31);
  const copying = copyFile(from, to);
  // The source may only be cut once the copy has begun, which the appearance of the target shows.
  while (!existsSync(to)) await next();
  truncateSync(from, 10);
  await copying;
  expect(statSync(to).size).toBeLessThan(2 ** 31);
});

it("copies a file with its mode, but neither over itself nor where it may replace none", async () => {
  const folder = scratch("copy");
  const path = (name: string) => join(folder, name);
  const text = (name: string) => readFileSync(path(name), "utf8");
  writeFileSync(path("from"), "(kicad_sch)", { mode: 0o500 });
  writeFileSync(path("to"), "an older and longer text");
  symlinkSync(path("to"), path("link"));

  // Both names lead to one file, so opening the target for writing in the usual way would empty
  // the source before it was read.
  await copyFile(path("to"), path("link"));
  await copyFile(path("link"), path("to"));
  await expect(copyFile(path("from"), path("to"), "wx")).rejects.toThrow("EEXIST");
  expect(text("to")).toBe("an older and longer text");

  // The old text has 24 characters and the new one 11, so a target that wasn't shortened would
  // show a leftover tail.
  await copyFile(path("from"), path("to"));
  await copyFile(path("from"), path("new"), "wx");
  expect([text("to"), text("new"), statSync(path("new")).mode & 0o777]).toEqual(["(kicad_sch)", "(kicad_sch)", 0o500]);
});

it("reads boards of any size, but no other text that would hold the hub up", async () => {
  const folder = scratch("large");
  const size = 65 * 2 ** 20;
  const sparse = (name: string) => {
    writeFileSync(join(folder, name), "");
    truncateSync(join(folder, name), size);
    return readTextOrNull(join(folder, name));
  };
  // Both files are 65 MiB, one above the limit, and differ only in name: the board is read whole,
  // the JSON file is refused.
  expect((await sparse("amp.kicad_pcb"))?.length).toBe(size);
  await expect(sparse("layout.json")).rejects.toThrow("layout.json is larger than 64 MB.");
});

it("waits for a design file that is being saved", async () => {
  const file = join(scratch("saving"), "a.kicad_pcb");
  const halves = ['(kicad_pcb\n\t(generator "pcbnew")\n', "\t(net 0)\n)\n"];
  writeFileSync(file, halves[0]!);
  // However long this test is held up, the half has just been written.
  const soon = Date.now() / 1000 + 3600;
  utimesSync(file, soon, soon);
  const reading = readHashed(file);
  setTimeout(() => writeFileSync(file, halves.join("")), 50);
  expect((await reading).text).toBe(halves.join(""));
  // A damaged one is no longer being saved.
  writeFileSync(file, halves[0]!);
  // With a time just after 1970 the same unfinished text counts as settled and is returned as it
  // is.
  utimesSync(file, 1, 1);
  const since = performance.now();
  expect((await readHashed(file)).text).toBe(halves[0]);
  expect(performance.now() - since, "it would wait for 2 s").toBeLessThan(2000);
});

it("reads a file again only when it may have changed", async () => {
  const file = join(scratch("unchanged"), "a");
  let reads = 0;
  const read = unlessUnchanged(1, (path) => {
    reads++;
    return readFile(path, "utf8");
  });
  const look = async () => {
    const before = reads;
    // Elements are evaluated in order, so the count is compared after read has finished.
    return [await read(file), reads > before];
  };
  writeFileSync(file, "old");
  // A file written a moment ago may be read several times before its text is kept, hence the
  // polling.
  await expect.poll(look).toEqual(["old", false]);

  // as an archive puts it there, with its size and time
  const { atime, mtime } = statSync(file);
  // Both texts have three bytes and the old time is put back, so neither size nor modification
  // time gives the change away.
  writeFileSync(file, "new");
  utimesSync(file, atime, mtime);
  expect(await look()).toEqual(["new", true]);
  await expect.poll(look).toEqual(["new", false]);

  // the next write may give it this time again
  const later = Date.now() / 1000 + 3600;
  utimesSync(file, later, later);
  // A time in the future doesn't count as settled, so both looks read the file.
  for (let i = 0; i < 2; i++) expect(await look()).toEqual(["new", true]);

  // The text kept from earlier must not stand in for a file that is gone.
  rmSync(file);
  await expect(read(file)).rejects.toThrow("ENOENT");
});
