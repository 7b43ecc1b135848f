/*
 * Drives the design stage in a real browser and judges it by what is painted: the camera, the
 * colour at a point of the design, and the middle of the marks in a given colour. Expected places
 * come from the KiCad files on disk, read with the same parsers as the app uses, so a test can
 * edit a file and then look for the result. Pictures, checks and file changes arrive in their own
 * time, so most expectations poll, and sharp() is awaited before a camera or a screen position is
 * relied on. Many tests are one long session whose steps build on each other.
 */
import { copyFileSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { BoardFile } from "@gavrovesk/kicad/board";
import { padsOf } from "@gavrovesk/kicad/route";
import { centreOf } from "@gavrovesk/protocol/box";
import { itemsOf } from "@gavrovesk/protocol/kicad/compare";
import { distance } from "@gavrovesk/protocol/point";
import { pointOf } from "@gavrovesk/viewer/forms";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, route } from "../../../../testing/browser.js";
import { kicadCli, scratch } from "../../../../testing/kicad.js";
import { camera, colorAt, markedAt, near, onScreen, openDesign, sharp } from "./page.js";

const DEMO = "pic_programmer";
const BOARD = "pic_programmer.kicad_pcb";
/**
 * markedAt compares red, green and blue for equality, so these colours must match to the last
 * digit what the stage paints on its canvas of marks.
 */
const PICKED: [number, number, number] = [0xe0, 0x8a, 0x4c];
/** A pad of a lit net. */
const LIT: [number, number, number] = [0x3f, 0xb3, 0x7f];
/** A finding’s place. */
const FOUND: [number, number, number] = [0xe5, 0x53, 0x4b];
/** The tracks that it is about. */
const FOUND_TRACKS: [number, number, number] = [0xff, 0xff, 0xff];
const CHANGED: [number, number, number] = [0xe0, 0xa6, 0x3a];
/**
 * Unlike the marks, these are in the form that colorAt returns: red, green, blue and alpha joined
 * by commas, read from the picture itself.
 */
const HOLE = "26,196,210,255";
const BACK_COPPER = "77,127,196,255";

/**
 * The file is read at the time of the call, so after a test has changed it, itemsIn has to be
 * called again. middleOf throws for a reference that the file lacks.
 */
function itemsIn(root: string, file: string) {
  const items = itemsOf(file.endsWith("pcb") ? "pcb" : "sch", readFileSync(join(root, file), "utf8"))!;
  const middleOf = (ref: string) => {
    const { x1, y1, x2, y2 } = items.find((item) => item.ref === ref)!.box!;
    return [(x1 + x2) / 2, (y1 + y2) / 2] as const;
  };
  return { items, middleOf };
}

/** Into the picture's corner. Answers where the camera is then. */
async function lookAway(page: Page) {
  await sharp(page);
  // Fit makes the way there the same from any camera. The wheel then zooms in three times about a
  // point near the image's top left corner, which pushes the middle of the board out of sight.
  await page.getByRole("main").getByRole("button", { name: "Fit", exact: true }).click();
  const { x, y } = (await page.getByRole("main").getByRole("img", { name: "Board" }).boundingBox())!;
  await page.mouse.move(x + 10, y + 100);
  for (let i = 0; i < 3; i++) await page.mouse.wheel(0, -500);
  await sharp(page);
  return camera(page);
}

test("a click picks a footprint, a track and a symbol; wheel, drag and Layers change the picture", async () => {
  // A pixel ratio of 1.5 makes canvas pixels differ from window pixels, so a missed conversion
  // between the two would put clicks and marks in the wrong place.
  const { page, root } = await openDesign("layout", { demo: DEMO, browser: { deviceScaleFactor: 1.5 } });
  const click = async (x: number, y: number) => page.mouse.click(...(await onScreen(page, x, y)));
  const { items, middleOf } = itemsIn(root, BOARD);
  const length = ({ form }: (typeof items)[number]) => distance(pointOf(form, "start"), pointOf(form, "end"));
  // The longest track on the front is taken, so that a point on it away from its middle is still
  // well inside it.
  const [track] = items
    .filter(({ label }) => label === "Track on top_layer (F.Cu)")
    .sort((a, b) => length(b) - length(a));
  const [[x1, y1], [x2, y2]] = [pointOf(track!.form, "start"), pointOf(track!.form, "end")];
  const onTrack = [(x1 + x2) / 2, (y1 + y2) / 2] as const;
  await click(...onTrack);
  await expect.poll(() => markedAt(page, PICKED)).toEqual(near(...onTrack, 1));
  // Also while no inspector tells it.
  await page
    .getByRole("main")
    .getByRole("button", { name: track!.net!.slice(1), exact: true })
    .waitFor();
  // Picking the track also lights its net, which shows at the pads.
  await expect.poll(() => markedAt(page, LIT)).not.toBeNull();
  const inspected = page.getByRole("complementary").getByText("Placement");
  // The window position is kept, because the second press of the double click has to land on the
  // same pixels, not on the same part.
  const [x, y] = await onScreen(page, ...middleOf("P101"));
  await page.mouse.click(x, y);
  await inspected.waitFor();
  // The picture has made room for the inspector, and another part is there now, or text.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  // The second press must not pick whatever has moved under the pointer, and a double click must
  // not select text on the page.
  await expect.poll(() => markedAt(page, PICKED)).toEqual(near(...middleOf("P101"), 1));
  expect(await page.evaluate(() => `${getSelection()}`)).toBe("");
  await click(...onTrack);
  await page.getByRole("complementary").getByText(track!.net!, { exact: true }).first().waitFor();
  await click(...middleOf("P101"));
  await inspected.waitFor();

  await page.getByRole("button", { name: "Layers" }).click();
  await look(page, "layout");
  const before = await camera(page);
  // The pointer is put on whole pixels. What rounding takes off, up to half a pixel each way,
  // grows with the zoom, hence the allowance of 12 pixels after the drag.
  const pointer = (await onScreen(page, ...onTrack)).map(Math.round) as [number, number];
  await page.mouse.move(...pointer);
  await page.mouse.wheel(0, -1200);
  await expect.poll(async () => (await camera(page)).zoom / before.zoom).toBeGreaterThan(2);
  await page.mouse.down({ button: "middle" });
  // Dragging with the middle button by -60, 40 has to carry the track's middle along by the same
  // distance.
  await page.mouse.move(pointer[0] - 60, pointer[1] + 40);
  await page.mouse.up({ button: "middle" });
  expect(distance(await onScreen(page, ...onTrack), [pointer[0] - 60, pointer[1] + 40])).toBeLessThan(12);
  await page.getByRole("button", { name: "top_layer (F.Cu)", exact: true }).click();
  // An eighth of the track's length past its middle is 5/8 of the way along it. There the front
  // copper shows in full colour once its layer is chosen, and the bare background once it is
  // hidden.
  const onCopper = [onTrack[0] + (x2 - x1) / 8, onTrack[1] + (y2 - y1) / 8] as const;
  await expect.poll(() => colorAt(page, ...onCopper)).toBe("200,52,52,255");
  await page.getByRole("button", { name: "Hide top_layer (F.Cu)" }).click();
  await expect.poll(() => colorAt(page, ...onCopper)).toBe("0,16,35,255");
  await page.getByRole("button", { name: "Fit" }).click();
  // The camera was noted with the Layers panel open, and it still is. Fit must give the very same
  // camera after zooming and panning, so the comparison is exact.
  expect(await camera(page)).toEqual(before);

  await page.getByRole("button", { name: /^Schematic/ }).click();
  await page.getByRole("img", { name: "Schematic" }).waitFor();
  // The page helpers use the viewer that was made last, which is now the schematic's. Its picture
  // has to be sharp before a position is asked of it.
  await sharp(page);
  const symbol = itemsIn(root, "pic_programmer.kicad_sch").middleOf("J1");
  await click(...symbol);
  await expect.poll(() => markedAt(page, PICKED)).toEqual(near(...symbol, 1));
  await look(page, "schematic");
});

test("a finding shows its own place, also after another part was inspected", async () => {
  const { page, root } = await openDesign("review", { demo: "complex_hierarchy" });
  const board = join(root, "complex_hierarchy.kicad_pcb");
  // Narrowing one track gives the design check a track width to complain about, which the second
  // half of this test uses.
  writeFileSync(board, readFileSync(board, "utf8").replace("(width 0.6096)", "(width 0.1)"));
  const file = join(scratch(), "drc.json");
  // KiCad's own check is run on the same board to learn the places, so the test needs no fixed
  // coordinates.
  kicadCli(...["pcb", "drc", board], ...["--schematic-parity", "--format", "json", "-o", file]);
  type Violation = { items: { description: string; pos: { x: number; y: number } }[] };
  const { violations, schematic_parity: parity } = JSON.parse(readFileSync(file, "utf8")) as Record<
    string,
    Violation[]
  >;
  // The first item of each violation gives the place that is expected to be shown. Several may
  // name C201, so any of them will do below.
  const places = [...violations!, ...parity!]
    .flatMap(({ items }) => items[0]!)
    .filter(({ description }) => description.includes("C201"));
  expect(places.length).toBeGreaterThan(0);

  await page.getByRole("button", { name: /^Parts/ }).click();
  // Q201 is picked beforehand, so that a stage which held on to the inspected part would show the
  // wrong place.
  await page.getByRole("main").getByRole("button", { name: "Q201", exact: true }).first().click();
  await page.getByRole("button", { name: /^Review/ }).click();
  await page.getByRole("main").getByRole("button", { name: "Run checks" }).first().click();
  const drc = page.getByRole("region", { name: "DRC" });
  const folded = drc.getByRole("button", { name: / places$/ });
  await folded.first().waitFor();
  // Findings with several places are folded, and the row for C201 may be inside one, so all are
  // opened first.
  for (const row of await folded.all()) await row.click();
  await drc.getByRole("button", { name: /C201/ }).first().click();
  await sharp(page);
  const found = () => markedAt(page, FOUND);
  await expect.poll(found).not.toBeNull();
  const at = (await found())!;
  expect(places.some(({ pos }) => distance([pos.x, pos.y], [at.x, at.y]) < 0.2)).toBe(true);
  // The place is not just marked. The camera has also moved to have it in the middle.
  const { x, y } = await camera(page);
  expect(distance([x, y], [at.x, at.y])).toBeLessThan(0.2);

  // KiCad gives only a track's start, which may lie far from what is wrong.
  const { form } = itemsIn(root, "complex_hierarchy.kicad_pcb").items.find(({ kind }) => kind === "segment")!;
  // The first segment in the file is taken for the track that was narrowed above. The mark's
  // middle must be the middle between both ends, not the start.
  const [[x1, y1], [x2, y2]] = [pointOf(form, "start"), pointOf(form, "end")];
  await page.getByRole("button", { name: /^Review/ }).click();
  await drc.getByRole("button", { name: /^Track width/ }).click();
  await expect.poll(() => markedAt(page, FOUND_TRACKS)).toEqual(near((x1 + x2) / 2, (y1 + y2) / 2, 0.2));

  // What the schematic lacks can't be replaced with its connections.
  writeFileSync(board, readFileSync(board, "utf8").replace('"Reference" "C201"', '"Reference" "H1"'));
  const main = page.getByRole("main");
  await main.getByRole("button", { name: "Fit", exact: true }).click();
  const hole = itemsIn(root, "complex_hierarchy.kicad_pcb").middleOf("H1");
  // The page needs time to take in the changed file, and a click before that picks the part under
  // its old name. So each poll clicks again until H1 is what it finds.
  const pick = async () => {
    await page.mouse.click(...(await onScreen(page, ...hole)));
    return main.getByRole("button", { name: "H1", exact: true }).count();
  };
  await expect.poll(pick, { interval: 500 }).toBe(1);
  await expect.poll(() => main.getByRole("button", { name: "Replace…" }).isDisabled()).toBe(true);
});

test("what is marked on the back lies on the front’s pour, until the person chooses layers", async () => {
  const { page, root } = await openDesign("review", { demo: "stickhub" });
  const main = page.getByRole("main");
  const board = join(root, "StickHub.kicad_pcb");
  const text = readFileSync(board, "utf8");
  const { items, middleOf } = itemsIn(root, "StickHub.kicad_pcb");
  const track = items.find(({ key }) => key === "54b9458d-ded4-4501-9c5f-27c8f84253ad")!;
  // The lookahead ties the width to the uuid that follows, so just this one track on the back is
  // narrowed and other tracks of 0.4 stay.
  writeFileSync(
    board,
    text.replace(/\(width 0\.4\)(?=\s*\(layer "B\.Cu"\)\s*\(net \d+\)\s*\(uuid "54b9458d)/, "(width 0.1)"),
  );
  await main.getByRole("button", { name: "Run checks" }).first().click();
  await page
    .getByRole("region", { name: "DRC" })
    .getByRole("button", { name: /^Track width/ })
    .click();
  // The box was read before the edit. A new width changes it equally on both sides, so its centre
  // is still on the track.
  const [x, y] = centreOf(track.box!);
  // Seeing the back's copper colour here means that the layer was raised above the front for the
  // finding.
  await expect.poll(() => colorAt(page, x, y)).toBe(BACK_COPPER);
  await look(page, "finding-on-back");
  await page.getByRole("button", { name: "Layers" }).click();
  // Choosing All is the person's own decision, and from then on the finding no longer keeps the
  // back on top.
  await main.getByRole("button", { name: "All", exact: true }).click();
  await expect.poll(() => colorAt(page, x, y)).not.toBe(BACK_COPPER);

  await page.getByRole("button", { name: /^Parts/ }).click();
  await main.getByRole("button", { name: "Y1", exact: true }).first().click();
  await page.getByRole("button", { name: /^Layout/ }).click();
  // Picking Y1 on another stage and coming back raises the back again, as the pad's colour shows
  // below.
  await expect.poll(() => markedAt(page, PICKED)).toEqual(near(...middleOf("Y1"), 1));
  // The corner of a pad that is turned by 45°, beside its number.
  const { x1, y1, x2, y2 } = padsOf(new BoardFile("", text)).find(({ ref }) => ref === "Y1")!.box;
  // A square turned by 45° touches its box in the middle of each side. At half the height, 15 % of
  // the way in from the left, the point is therefore just inside the pad's corner. For a box 2 mm
  // wide that is 0.3 mm.
  await expect.poll(() => colorAt(page, 0.85 * x1 + 0.15 * x2, (y1 + y2) / 2)).toBe(BACK_COPPER);
});

test("a sheet that is drawn twice shows the use whose part is sought, and the other on demand", async () => {
  const { page, root } = await openDesign("schematic", { demo: "complex_hierarchy" });
  const main = page.getByRole("main");
  const sheet = page.getByRole("combobox", { name: "Sheet", exact: true });
  const inspected = (ref: string) =>
    page.getByRole("complementary", { name: "Inspector", exact: true }).getByRole("button", { name: ref, exact: true });
  // C201 and C301 are the same symbol in the same file, so this one position serves for both uses.
  const symbol = itemsIn(root, "ampli_ht.kicad_sch").middleOf("C201");

  await page.getByRole("button", { name: /^Parts/ }).click();
  await main.getByRole("button", { name: "C301", exact: true }).first().click();
  await page.getByRole("button", { name: /^Schematic/ }).click();
  // C301 exists in the horizontal use alone, so opening the schematic has to choose that sheet
  // without being told.
  await expect.poll(() => sheet.inputValue()).toBe("/ampli_ht_horizontal/");
  await expect.poll(() => markedAt(page, PICKED)).toEqual(near(...symbol, 1));
  await sharp(page);
  await look(page, "second-use");
  await sheet.selectOption({ label: "ampli_ht · ampli_ht_vertical" });
  // C301 is not there.
  await expect.poll(() => markedAt(page, PICKED)).toBeNull();
  await sharp(page);
  // The same click on the same spot has to give C201 here and C301 in the other use: the use that
  // is shown decides the name.
  await page.mouse.click(...(await onScreen(page, ...symbol)));
  await inspected("C201").first().waitFor();
  await look(page, "first-use");
  await sheet.selectOption({ label: "ampli_ht · ampli_ht_horizontal" });
  await expect.poll(() => markedAt(page, PICKED)).toBeNull();
  await page.mouse.click(...(await onScreen(page, ...symbol)));
  await inspected("C301").first().waitFor();

  // KiCad tells of one of the two resistors that lose their wire: 9 of R302, 10 of R202.
  await sheet.selectOption({ label: "ampli_ht · ampli_ht_vertical" });
  const file = join(root, "ampli_ht.kicad_sch");
  // The first wire is cut out. The match ends at the first closing bracket behind a single tab,
  // which is the wire's own, since brackets inside it are indented deeper.
  writeFileSync(file, readFileSync(file, "utf8").replace(/\t\(wire[\s\S]*?\n\t\)\n/, ""));
  await page.getByRole("button", { name: /^Review/ }).click();
  await main.getByRole("button", { name: "Run checks" }).first().click();
  const finding = page.getByRole("region", { name: "ERC" }).getByRole("button", { name: /R[23]02 pin 1/ });
  // Which of the two resistors is named is left to KiCad, so the text is read before the click and
  // the expected sheet follows from it.
  const ofFirst = (await finding.first().innerText()).includes("R202");
  await finding.first().click();
  const uses = ["/ampli_ht_vertical/", "/ampli_ht_horizontal/"];
  expect(await sheet.inputValue()).toBe(uses[ofFirst ? 0 : 1]);
  await expect.poll(() => markedAt(page, FOUND)).not.toBeNull();
  // A finding belongs to one use, so its mark must be gone in the other, though both show the same
  // file.
  await sheet.selectOption(uses[ofFirst ? 1 : 0]!);
  await expect.poll(() => markedAt(page, FOUND)).toBeNull();
});

test("a sheet that only lies beside the design is called so, and its parts are not taken for the design’s", async () => {
  const { page, root } = await openDesign("schematic", { demo: DEMO });
  // The copy has the same symbols in the same places as pic_sockets, but no sheet of the design
  // refers to it. That makes U5 exist twice, once in the design and once beside it.
  copyFileSync(join(root, "pic_sockets.kicad_sch"), join(root, "old.kicad_sch"));
  const sheet = page.getByRole("combobox", { name: "Sheet", exact: true });
  const inspector = page.getByRole("complementary", { name: "Inspector", exact: true });
  const symbol = itemsIn(root, "pic_sockets.kicad_sch").middleOf("U5");
  // The last sheet's picture stays until the next one's is there.
  const picked = async () => {
    await page.mouse.click(...(await onScreen(page, ...symbol)));
    return markedAt(page, PICKED);
  };
  const pickU5 = () => expect.poll(picked, { interval: 500 }).toEqual(near(...symbol, 1));
  await sheet.selectOption({ label: "old · not in the design" });
  await pickU5();
  // The symbol is marked, but no inspector opens: this U5 must not be shown with the data of the
  // design's U5.
  expect(await inspector.count()).toBe(0);
  await sheet.selectOption({ label: "pic_sockets" });
  // What was picked on the loose sheet must not carry over to the real one, although the reference
  // is the same. The end of the test checks the other direction.
  await expect.poll(() => markedAt(page, PICKED)).toBeNull();
  await pickU5();
  await inspector.waitFor();
  await sheet.selectOption({ label: "old · not in the design" });
  await expect.poll(() => markedAt(page, PICKED)).toBeNull();
});

test("what is picked is in sight on each stage that is opened afterwards, and a lit net on every visit", async () => {
  const { page, root } = await openDesign("layout", { demo: DEMO });
  const stage = (name: string) => page.locator("nav").getByRole("button", { name }).click();
  const pick = (name: string) => page.getByRole("main").getByRole("button", { name, exact: true }).first().click();
  // With the camera in the corner, the net can come into sight later just by the stage moving
  // there.
  await lookAway(page);
  await stage("Nets");
  await pick("PC-CLOCK-OUT");
  await stage("Schematic");
  await expect.poll(() => markedAt(page, LIT)).not.toBeNull();
  // Layout is visited twice, from Schematic and then from Nets. Both times the camera was left
  // where the net is out of sight, and both times it has to come back into sight by itself.
  for (const other of ["Nets", "Schematic"]) {
    await stage("Layout");
    await expect.poll(() => markedAt(page, LIT)).not.toBeNull();
    await lookAway(page);
    await expect.poll(() => markedAt(page, LIT)).toBeNull();
    await stage(other);
  }

  await stage("Parts");
  await pick("U5");
  await stage("Layout");
  await expect.poll(() => markedAt(page, PICKED)).not.toBeNull();
  // Layout has now shown U5 once, and the person has moved on from it. This camera is what the
  // last step compares with.
  const away = await lookAway(page);
  await stage("Schematic");
  const symbol = itemsIn(root, "pic_sockets.kicad_sch").middleOf("U5");
  await expect.poll(() => markedAt(page, PICKED)).toEqual(near(...symbol, 2));
  // It was shown there, and nothing is dimmed for it.
  await stage("Layout");
  await sharp(page);
  // Unlike a lit net, a picked part is brought into sight once per stage. On a second visit the
  // camera stays exactly where the person left it.
  expect(await camera(page)).toEqual(away);
});

test("one finger pans and two zoom", async () => {
  const { page } = await openDesign("layout", { demo: DEMO, browser: { hasTouch: true } });
  // Touch events with several fingers are sent through the DevTools protocol, which takes the
  // whole list of points that are down at each step.
  const devtools = await page.context().newCDPSession(page);
  const touch = async (...steps: number[][]) => {
    // The empty step at the end becomes a touchEnd without points, which lifts all fingers. So
    // [500], [600] is a start, one move and an end.
    for (const [i, xs] of [...steps, []].entries()) {
      const type = i === 0 ? "touchStart" : xs.length > 0 ? "touchMove" : "touchEnd";
      await devtools.send("Input.dispatchTouchEvent", { type, touchPoints: xs.map((x, id) => ({ x, y: 400, id })) });
    }
  };
  const { x, zoom } = await camera(page);
  await touch([500], [600]);
  // The picture follows the finger, so 100 pixels to the right move the camera's centre 100 / zoom
  // to the left.
  await expect.poll(async () => (await camera(page)).x).toBeCloseTo(x - 100 / zoom);
  // The distance between the fingers grows from 100 to 200 pixels, which must double the zoom.
  await touch([500, 600], [450, 650]);
  await expect.poll(async () => (await camera(page)).zoom).toBeCloseTo(2 * zoom);
});

test("an agent's edit shows in Compare where the person was looking, and History shows and restores what was", async () => {
  // The scripted agent moves P101 up by 6 mm and leaves the tracks. Expected positions below
  // follow from that: the hole at y - 6, and y - 3 halfway between old and new.
  const move = { tool: "pcb_edit", input: { ops: [{ op: "move", ref: "P101", by: [0, -6], tracks: "leave" }] } };
  const { page, root, projectId, harness, ask } = await openDesign("layout", {
    demo: DEMO,
    script: { turns: [[move]] },
  });
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const original = readFileSync(join(root, BOARD), "utf8");
  const [x, y] = new BoardFile(BOARD, original).footprint("P101")!.at;
  // Compare is missing until there is a version to compare with, so one is named first. The spaces
  // around the name are gone when the list shows it later.
  expect(await button("Compare").count()).toBe(0);
  await button("History").click();
  await page.getByText("No versions").waitFor();
  await button("Name current version").click();
  await page.getByLabel("Version name").fill(" First ");
  await page.keyboard.press("Enter");
  await button("Compare").click();
  await page.getByText("No changes").waitFor();
  // Nothing is dimmed.
  expect(await page.locator("canvas.marks").count()).toBe(0);
  await page.mouse.move(...(await onScreen(page, x, y)));
  await page.mouse.wheel(0, -400);
  await expect.poll(async () => (await camera(page)).zoom).toBeGreaterThan(4);
  // The person has zoomed in on the part by now. The agent's edit must leave this camera alone,
  // and just a click on the row may move it.
  const zoomed = await camera(page);

  const { threadId } = await ask("thread.create", { projectId, harness, mode: "direct" });
  await ask("turn.send", { threadId, text: "Move the hole by 3 mm, and leave the rest of it" });
  await button(/^P101.* moved$/).waitFor();
  await expect.poll(() => markedAt(page, CHANGED)).not.toBeNull();
  await expect.poll(() => colorAt(page, x, y - 6)).toBe(HOLE);
  expect(await camera(page)).toEqual(zoomed);
  await button(/^P101.* moved$/).click();
  // The row frames both the old and the new place, so the camera ends in the middle between them.
  expect(await camera(page)).toEqual(near(x, y - 3, 1));
  await look(page, "compare");

  // A small window has no room for the list beside the board.
  const window = page.viewportSize()!;
  await page.setViewportSize({ width: 1000, height: 800 });
  await button(/^P101.* moved$/).click();
  const [left, top] = await onScreen(page, x, y - 3);
  // If the list covered the change in the small window, the topmost element at that point would
  // not be the canvas.
  expect(await page.evaluate(([x, y]) => document.elementFromPoint(x, y)?.tagName, [left, top] as const)).toBe(
    "CANVAS",
  );
  await look(page, "compare-small");
  await page.setViewportSize(window);

  const compares = () => button("Compare").getAttribute("aria-pressed");
  await button("Impedance").click();
  // Opening Impedance ends the comparison, and so does coming to Layout with a part picked
  // elsewhere, as checked below.
  await expect.poll(compares).toBe("false");
  await button("Compare").click();
  await expect.poll(compares).toBe("true");
  await button(/^Parts/).click();
  await page.getByRole("main").getByRole("button", { name: "Q1", exact: true }).first().click();
  await button(/^Layout/).click();
  await expect.poll(compares).toBe("false");
  await lookAway(page);
  await button("Compare").click();
  // The change was out of sight, so turning Compare on goes to where the part is now.
  await expect.poll(() => camera(page)).toEqual(near(x, y - 6, 1));
  await button(/^P101.* moved$/).click();

  // Just one answer fails. Compare is on at this point, so the next two clicks turn it off and on
  // again, which asks for the old file and gets the error. The third click turns it off.
  await route(page, "**/api/file?*commit=*", (request) => request.fulfill({ status: 500, body: "git failed" }), {
    times: 1,
  });
  await button("Compare").click();
  await button("Compare").click();
  await page.getByText("Can’t compare").waitFor();
  await button("Compare").click();

  await button("History").click();
  const reply = page.getByRole("listitem").filter({ has: button(/^Move the hole/) });
  // Waiting for an entry that is there in either case shows that the menu is open. Without that,
  // counting no Restore could merely mean that nothing has been drawn yet.
  const openMenu = async () => {
    await reply.hover();
    await reply.getByRole("button", { name: "More" }).click();
    await page.getByRole("menuitem", { name: "Name version" }).waitFor();
  };
  // The files are just so.
  await openMenu();
  expect(await page.getByRole("menuitem", { name: "Restore" }).count()).toBe(0);
  await page.keyboard.press("Escape");
  // The bar has no room for such a name.
  await page.setViewportSize({ width: 900, height: 900 });
  // The new window size shifts the list for a while. Two equal positions 200 ms apart show that it
  // has come to rest, so a later difference can be blamed on opening the version.
  const isSteady = async () => {
    const at = await reply.boundingBox();
    await page.waitForTimeout(200);
    return isDeepStrictEqual(await reply.boundingBox(), at);
  };
  await expect.poll(isSteady).toBe(true);
  const replyAt = await reply.boundingBox();
  await button(/^Move the hole/).click();
  await page.getByTitle("Show your files").waitFor();
  expect(await reply.boundingBox()).toEqual(replyAt);
  await page.setViewportSize(window);
  await button(/^“First” Saved version/).click();
  await expect.poll(() => colorAt(page, x, y)).toBe(HOLE);
  await look(page, "history");
  // The first click on Restore asks, and the second one below confirms.
  await button("Restore").click();
  await page.getByText(/^The KiCad files go back to this version,/).waitFor();
  await look(page, "history-restore-asks");
  const saved = page.getByRole("listitem").filter({ has: button(/^“First” Saved version/) });
  const savedAt = async () => (await saved.boundingBox())!.y;
  const place = await savedAt();
  await button("Restore").click();
  await page.getByText("Your files", { exact: true }).waitFor();
  // The agent's move is undone to the byte, since the whole text is compared with the one read at
  // the start.
  expect(readFileSync(join(root, BOARD), "utf8")).toBe(original);
  // Or the next click would hit another row's Undo.
  await button("1 new").waitFor();
  // The restore adds a row at the top. While the pointer is over the list, the row is held back
  // behind "1 new" and nothing shifts; once the pointer leaves, the row comes in and pushes this
  // one down.
  expect(await savedAt()).toBe(place);
  await look(page, "history-new");
  await page.mouse.move(0, 0);
  await expect.poll(savedAt).toBeGreaterThan(place);
  expect(await button("1 new").count()).toBe(0);
  // The files now differ from what the reply left, so its menu offers the Restore that was missing
  // before.
  await openMenu();
  await page.getByRole("menuitem", { name: "Restore" }).click();
  await page.getByText(/^The KiCad files go back to this version,/).waitFor();
  await look(page, "history-reply-restore");
  await button("Cancel").click();

  const revisions = [];
  for (let n = 0; n < 2; n++) {
    await saved.hover();
    await saved.getByRole("button", { name: "More" }).click();
    await page.getByRole("menuitem", { name: "New revision" }).focus();
    // The key is pressed and not released. A second press without a release counts as a repeat,
    // which must not confirm the folder name that has just appeared.
    await page.keyboard.down("Enter");
    const folder = page.getByLabel("New revision folder");
    await folder.waitFor();
    // A held key repeats, and the field has a name in it already.
    await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    revisions.push(await folder.inputValue());
    await page.keyboard.press("Enter");
    await page.getByText(`Created · ${revisions.at(-1)}`).waitFor();
  }
  // Both rounds accept the name that is offered. The second must differ, because the first folder
  // exists by then.
  expect(new Set(revisions).size).toBe(2);

  const sockets = join(root, "pic_sockets.kicad_sch");
  // The change is in a sheet that is not the one on view, so the comparison first says that
  // nothing changed here and lists pic_sockets as the one to open.
  writeFileSync(sockets, readFileSync(sockets, "utf8").replace('"Value" "24Cxx"', '"Value" "24C32"'));
  await page.getByRole("button", { name: /^Schematic/ }).click();
  await button("Compare").click();
  await page.getByText("No changes").waitFor();
  await look(page, "compare-sheets");
  await button("pic_sockets").click();
  await button(/24C32.* → 24C32$/).waitFor();
  await page.getByText("No other sheet changed").waitFor();
  const pro = join(root, "pic_programmer.kicad_pro");
  // A changed rule in the project file has to appear in the open comparison without another click.
  writeFileSync(pro, readFileSync(pro, "utf8").replace('"min_track_width": 0.25', '"min_track_width": 0.3'));
  await button(/Board setup.*min track width 0.25 → 0.3 mm$/).waitFor();
});

test("what changed while the hub was stopped shows by itself, and a broken file says so", async () => {
  const { page, root, killHub, startHub } = await openDesign("layout", { demo: DEMO, restarts: true });
  const file = join(root, BOARD);
  const text = readFileSync(file, "utf8");
  const [x, y] = new BoardFile(BOARD, text).footprint("P101")!.at;
  await killHub();
  // The file changes while no hub is running to notice it, so the hub has to find the difference
  // when it starts.
  writeFileSync(file, text.replace(`(at ${x} ${y})`, `(at ${x} ${y - 8})`));
  await startHub();
  await expect.poll(() => colorAt(page, x, y - 8)).toBe(HOLE);

  await killHub();
  // The first 5000 characters end in the middle of the board, so the text can't be parsed.
  writeFileSync(file, text.slice(0, 5000));
  await startHub();
  await page.getByText("Can’t render").waitFor();
  // The last good picture stays beside the message, with the hole where it was before the file
  // broke.
  expect(await colorAt(page, x, y - 8)).toBe(HOLE);

  // The scripts that draw can't come while the hub is away.
  writeFileSync(file, text);
  const stage = (name: string) => page.locator("nav").getByRole("button", { name }).click();
  // Layout is left while the hub still runs and opened again when it is gone, so the stage has to
  // start without it. Once the hub is back, the board must appear without a reload.
  await stage("Schematic");
  await killHub();
  await stage("Layout");
  await page.getByText("Can’t read").waitFor();
  await startHub();
  await expect.poll(() => colorAt(page, x, y)).toBe(HOLE);
});
