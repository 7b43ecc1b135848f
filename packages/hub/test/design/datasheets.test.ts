/*
 * Puts small PDFs, hand-written page text and a local HTTP server through the datasheet store and
 * its text helpers. The store takes a path or a URL and gives back a record with an id, and that
 * id then leads to the page text and the page images. Searching and naming sections work on plain
 * page strings, so those tests need no PDF. Refusals are compared as text, because the wording is
 * what a user gets to read.
 */
import { readFileSync, truncateSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { Readable } from "node:stream";
import { pathToFileURL } from "node:url";
import { DatasheetStore } from "@gavrovesk/hub/design/datasheets";
import { findPages, sectionsOf } from "@gavrovesk/hub/design/datasheets/pages";
import { layout } from "@gavrovesk/hub/design/pdf/layout";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { expect, it, onTestFinished } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { DATASHEET, put } from "../library/fixtures.js";

it("keeps a PDF once, reads its tables as lines, and draws its pages", async () => {
  const folder = scratch("sheets");
  put(folder, { "a.pdf": DATASHEET, "b.pdf": DATASHEET, "broken.pdf": "%PDF-1.4 and no more" });
  const store = new DatasheetStore(join(folder, "store"));
  const sheet = await store.add(join(folder, "a.pdf"));
  const { id } = sheet;
  expect(sheet).toMatchObject({ title: "TS100 sensor", pages: 3, text: true });
  expect(sheet.sections).toEqual([
    { section: "pin configuration and functions", pages: [1] },
    { section: "ordering information", pages: [3] },
  ]);
  // b.pdf holds the same bytes as a.pdf, so adding it by a file URL has to give back the same
  // record, id included.
  expect(await store.add(pathToFileURL(join(folder, "b.pdf")).href)).toEqual(sheet);

  const pages = (await store.pageText(id))!;
  const [first, empty] = pages;
  const rows = first!.split("\n").slice(2, 5);
  expect(rows.map((row) => row.split(/ {2,}/))).toEqual([
    ["No.", "Name", "Function"],
    ["1", "VDD", "Supply voltage"],
    ["2", "EN", "Enable, active low"],
  ]);
  // "VDD" starts in the same column as "Name", so the columns stay aligned. The page without text
  // stays in the list as an empty string; dropping it would shift the number of page 3.
  expect([rows[1]!.indexOf("VDD"), empty]).toEqual([rows[0]!.indexOf("Name"), ""]);
  expect(findPages(pages, "Supply VOLTAGE")).toMatchObject([
    { page: 3, hits: 3 },
    { page: 1, hits: 2, snippet: rows.join("\n") },
  ]);
  // A page has to hold every word of the query, and ".*" is searched as plain characters, not as a
  // pattern.
  expect([findPages(pages, "supply none"), findPages(pages, ".*")]).toEqual([[], []]);

  const image = await loadImage(readFileSync((await store.pageImage(id, 1))!));
  expect([image.width, image.height]).toEqual([910, 1287]);
  const context = createCanvas(910, 1287).getContext("2d");
  context.drawImage(image, 0, 0);
  // The data is RGBA, so a transparent patch would count as inked through its alpha of 0. The
  // false at 600 therefore needs an opaque background as well.
  const inked = (y: number) => context.getImageData(70, y, 400, 100).data.some((value) => value < 100);
  expect([inked(70), inked(600)]).toEqual([true, false]);
  // Page 4 of 3 gives null. So does an id with a path in it, even one that leads back into the
  // store's own folder.
  expect([await store.pageImage(id, 4), await store.get(`../store/${id}`)]).toEqual([null, null]);

  expect(await store.add(join(folder, "broken.pdf"))).toMatchObject({ pages: 0, text: false, sections: [] });
  // as an earlier reader left it
  writeFileSync(join(folder, "store", `${id}.json`), JSON.stringify({ id, source: "old", text: false }));
  // The record written above has no page count, so the 3 has to be worked out anew while its
  // source is kept.
  expect(await store.get(id)).toMatchObject({ source: "old", pages: 3 });
});

it("finds words as they are typed, whatever characters a datasheet has for them", () => {
  const page = "Pin conﬁguration\n−40 °C to 125\u00a0°C, 10 µF, 3.3 V, 100 Ω\nOrder ATX328‑AU";
  const others = ["", "15 Vdc, 1.5 A"];
  const pagesOf = (query: string, tokens = false) => findPages([page, ...others], query, tokens).map((hit) => hit.page);
  // The query stands beside its result so that a failure shows which one broke. These differ from
  // the page in ligature, minus sign, kind of space, mu, ohm sign or case.
  for (const query of ["pin configuration", "-40", "10uF", "10 μF", "3.3V", "100 \u2126", '"order"', "125 °C"])
    expect([query, pagesOf(query)]).toEqual([query, [1]]);
  // "5 V" must not match inside "15 Vdc", but "15V" may, although the unit goes on after the V:
  // only the start of a number is guarded here.
  expect([pagesOf("ATX328-AU", true), pagesOf("5 V"), pagesOf("15V")]).toEqual([[1], [], [3]]);
  expect(sectionsOf([page])).toEqual([{ section: "pin configuration and functions", pages: [1] }]);
});

it("refuses what is no PDF or too large, without reading on", async () => {
  const server = createServer(({ url }, response) => {
    if (url === "/page") response.end("<html>");
    else if (url === "/large") response.writeHead(200, { "content-length": 90e6 }).flushHeaders();
    else if (url === "/endless")
      new Readable({
        // Sends 1 MiB chunks without end and without a declared length, so only counting the bytes
        // as they arrive can stop the download.
        read() {
          this.push(Buffer.alloc(1 << 20, "%PDF-"));
        },
      }).pipe(response);
    else response.writeHead(403).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // The answer to /large is never ended, so close alone would go on waiting for its connection.
  onTestFinished(() => void server.close().closeAllConnections());
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const folder = scratch("sheets");
  put(folder, { text: "words", large: "%PDF-" });
  // 80 × 1024 × 1024 is 83,886,080, so this is one byte too many. Growing the file keeps its
  // "%PDF-" start, which leaves size as the only reason to refuse it.
  truncateSync(join(folder, "large"), 83_886_081);
  const store = new DatasheetStore(folder);
  // String puts the error's class before its message, so each row pins both. If add succeeded, its
  // record would reach toContain and fail the test.
  for (const [source, said] of [
    [`http://${host}/no`, `DatasheetRefused: Download failed (HTTP 403) from ${host}: some makers’`],
    [`http://${host}/page`, `DatasheetRefused: http://${host}/page is not a PDF (the link may`],
    [`http://${host}/large`, `Error: http://${host}/large is 90 MB, over the 80 MB datasheet limit.`],
    [`http://${host}/endless`, "Error: File is over the 80 MB datasheet limit."],
    [join(folder, "large"), "Error: File is over the 80 MB datasheet limit."],
    [join(folder, "text"), `Error: ${folder}/text is not a PDF.`],
    ["/dev/zero", "Error: /dev/zero is not a PDF."],
    [join(folder, "none"), `Error: There is no file ${folder}/none.`],
  ] as const)
    expect(await store.add(source).catch(String)).toContain(said);
});

it("joins pieces of words, drops what is drawn twice, and puts turned text last", () => {
  const run = (s: string, x: number, y: number, angle = 0) => ({ s, x, y, w: 5 * s.length, h: 10, angle });
  // A character is 5 wide, so "Vol" ends at 15, where "tage" begins, and they join. The copy at
  // 15.5 is dropped. "Voltage" ends at 35, and the gap of 3 before "max" makes a space.
  const runs = [run("side", 0, 0, 90), run("Vol", 0, 0), run("tage", 15, 0), run("tage", 15.5, 0), run("max", 38, 4)];
  // Columns are x divided by 5: "5" at 100 lands in column 20 and "in" at 60 in column 12. The
  // wide step down to y 40 leaves an empty line, and the lone blank at y 99 adds nothing.
  expect(layout([...runs, run("5", 100, 0), run("in", 60, 12), run("far", 0, 40), run(" ", 0, 99)])).toBe(
    "Voltage max         5\n            in\n\nfar\n\nside\n",
  );
});
