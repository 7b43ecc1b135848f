/*
 * Checks lately, which takes a key and a function and calls the function only when it keeps no
 * answer for that key. The functions here are counting mocks, so the number of calls shows which
 * answers were kept, across failures, very long texts and many large answers.
 */
import { randomBytes } from "node:crypto";
import { lately } from "@gavrovesk/hub/hub/lately";
import { expect, it, vi } from "vitest";

it("answers a question that was asked lately as it did then, unless that failed or was about much text", async () => {
  const count = vi.fn((text: string) => text.length);
  const lengthOf = (text: string) => lately(["length", text, { of: [text] }], () => count(text));
  const [one, other] = ["a", "b"].map((end) => "x".repeat(1 << 20) + end);
  for (const text of [one!, other!, `${one}`, "short", "short", "shore"])
    expect(await lengthOf(text)).toBe(text.length);
  // Six questions take four counts: the copy of the first long text and the second “short” are
  // answered from before, while texts that differ only in their last character stay apart.
  expect(count).toHaveBeenCalledTimes(4);

  const fail = vi.fn(() => Promise.reject(new Error("No git.")));
  for (const time of [1, 2]) {
    await expect(lately(["read", "v1"], fail)).rejects.toThrow("No git.");
    expect(fail).toHaveBeenCalledTimes(time);
  }

  count.mockClear();
  // More than nine million characters, so both asks are counted; the smaller text asked for next
  // is still kept.
  const board = one!.repeat(9);
  for (let i = 0; i < 2; i++) await lengthOf(board);
  expect(count).toHaveBeenCalledTimes(2);

  await lengthOf(one!);
  expect(count).toHaveBeenCalledTimes(2);
  // Fifty random texts of about four million characters each hardly compress, so together they
  // push the older answer out.
  for (let i = 0; i < 50; i++) await lately(["copy", i], () => randomBytes(3 << 20).toString("base64"));
  count.mockClear();
  // They are still being packed.
  await expect.poll(() => lengthOf(one!).then(() => count.mock.calls.length)).toBe(1);
});

it("keeps what a long Undo finds in the versions of a board", async () => {
  // as compressible as a board
  const part = randomBytes(1 << 19).toString("hex");
  const find = vi.fn((version: number) => ({ text: `${version}${part.repeat(4)}`, isNew: true }));
  const ask = async () => {
    for (let version = 0; version < 30; version++) {
      const { text, isNew } = await lately(["taken out", version], () => find(version));
      expect(isNew && text.startsWith(`${version}`) && text.endsWith(part)).toBe(true);
    }
  };
  await ask();
  await ask();
  expect(find).toHaveBeenCalledTimes(30);
});
