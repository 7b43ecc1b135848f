/*
 * One long test drives a real board editor through a KicadLink and compares what the link reports
 * with the board file on disk. Its steps share one editor process, one open board and one link, so
 * their order counts. The save comes first and makes the file match the editor. Selections are
 * then checked against names parsed from that file, a deletion is made and reverted, and last the
 * process is stopped, resumed and killed.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { apiSockets } from "@gavrovesk/hub/kicad/api/client";
import { KicadLink, sameBoard } from "@gavrovesk/hub/kicad/api/link";
import { PbWriter } from "@gavrovesk/hub/kicad/api/protobuf";
import { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, child, childrenOf } from "@gavrovesk/kicad/cst";
import { expect, it } from "vitest";
import { copyOf, kicadMajor, openEditor } from "../../../../testing/kicad.js";

it("follows a board editor from opening a board to its end", async () => {
  const pcb = join(copyOf("stickhub"), "StickHub.kicad_pcb");
  const onDisk = () => readFileSync(pcb, "utf8");
  const editor = await openEditor("pcbnew", pcb, { api: true });
  const link = new KicadLink(apiSockets);
  await expect.poll(() => link.find(pcb)).not.toBeNull();
  const linked = (await link.find(pcb))!;
  const { api, board, version } = linked;
  expect(Number.parseInt(version, 10)).toBe(kicadMajor());
  expect(await link.find(`${pcb}.other`)).toBeNull();

  // After this save the editor's copy and the file are the same text, which the later comparisons
  // start from. Since onDisk reads anew on each call, it would also show a write that happened in
  // between.
  await api.save(board);
  expect(await api.boardCopy(board)).toBe(onDisk());
  const saved = new BoardFile(pcb, onDisk());
  expect(await link.differs(linked, onDisk())).toEqual([]);

  // what is selected, by the names that the file has
  const copper = ["segment", "arc", "via", "zone"].map((kind) => childrenOf(saved.root, kind)[0]!);
  const ids = copper.map((item) => atomsOf(child(item, "uuid"))[0]!);
  const netNames = new Map(saved.nets().map(({ code, name }) => [String(code), name]));
  // The net atom of an item may be a code or already a name: a code found in netNames is replaced
  // by its name, and any other value is kept.
  const nets = copper.map((item) => atomsOf(child(item, "net"))[0]!).map((net) => netNames.get(net) ?? net);
  const selected = await api.select(board, ids);
  expect(new Map(selected.map((item) => [item.id, "net" in item && item.net]))).toEqual(
    new Map(ids.map((id, i) => [id, nets[i]])),
  );
  expect(new Set((await link.selection(pcb))?.nets)).toEqual(new Set(nets));

  // a click on a part selects a text or a line of it sooner than the part; the board's own texts belong to none
  const idOf = (item: CstList) => atomsOf(child(item, "uuid"))[0]!;
  const pick = async (item: CstList) => {
    // Emptied first, so that what link.selection tells comes from this one item and not from the
    // pick before.
    await api.clearSelection(board);
    await api.select(board, [idOf(item)]);
    return link.selection(pcb);
  };
  // The atoms of a property are its name and its value, so index 1 of the first property is the
  // reference.
  const u1 = childrenOf(saved.root, "footprint").find((item) => atomsOf(childrenOf(item, "property")[0])[1] === "U1")!;
  const pieces = [childrenOf(u1, "property")[0]!, childrenOf(u1, "fp_text")[0]!];
  for (const piece of pieces) expect(await pick(piece)).toEqual({ parts: ["U1"], nets: [] });
  expect(await pick(childrenOf(saved.root, "gr_text")[0]!)).toEqual({ parts: [], nets: [], other: true });

  // parts and nets shown; one reference is in no board
  expect(await link.show(pcb, { refs: ["U1", "U999"] })).toEqual({ shown: 1, selection: { parts: ["U1"], nets: [] } });
  expect(await link.selection(pcb)).toEqual({ parts: ["U1"], nets: [] });
  await expect(link.show(pcb, { refs: ["U998", "U999"] })).rejects.toThrow(
    "U998, U999 not found in the board open in KiCad.",
  );
  // Every plain object inherits a "constructor", so a lookup that isn't limited to own names would
  // find something here instead of failing.
  await expect(link.show(pcb, { net: "constructor" })).rejects.toThrow("No pads on constructor in the board");
  const pads = saved.footprints().flatMap(({ reference, pads }) => pads.map(({ net }) => ({ reference, net })));
  // Gives one entry per pad, so a part with three pads on the net counts three times in shown but
  // once in the sets compared below.
  const partsOn = (name: string) => pads.filter(({ net }) => net === name).map(({ reference }) => reference);
  const ground = await link.show(pcb, { net: "GND" });
  expect(ground).toEqual({ shown: partsOn("GND").length, selection: { parts: expect.anything(), nets: ["GND"] } });
  expect(new Set(ground.selection.parts)).toEqual(new Set(partsOn("GND")));
  const single = pads.find(({ net }) => net && partsOn(net).length === 1)!;
  expect(await link.show(pcb, { net: single.net! })).toEqual({
    shown: 1,
    selection: { parts: [single.reference], nets: kicadMajor() === 9 ? [] : [single.net] },
  });

  // unsaved work, then a reload
  const { id } = (await link.footprints(pcb, linked)).byRef.get("U1")!;
  const header = new PbWriter().message(1, board.spec);
  const deletion = new PbWriter().message(1, header).message(2, new PbWriter().string(1, id));
  await api.clearSelection(board);
  await api.call("kiapi.common.commands.DeleteItems", deletion);
  expect(sameBoard(await api.boardCopy(board), onDisk())).toBe(false);
  // The deletion exists only in the editor until it is saved, so U1 differs from the file until
  // the revert.
  expect(await link.differs(linked, onDisk())).toEqual(["U1"]);
  await api.revert(board);
  expect(sameBoard(await api.boardCopy(board), onDisk())).toBe(true);
  expect(await link.differs(linked, onDisk())).toEqual([]);

  // a KiCad that hangs for a while, and one that is gone
  editor.kill("SIGSTOP");
  await expect(api.ping(100)).rejects.toMatchObject({ name: "TimeoutError" });
  editor.kill("SIGCONT");
  expect(await api.boards()).toEqual([board]);
  editor.kill("SIGKILL");
  await expect.poll(() => link.find(pcb)).toBeNull();
  await expect(link.show(pcb, { refs: ["U1"] })).rejects.toThrow("The board is not open in KiCad.");
  link.close();
});
