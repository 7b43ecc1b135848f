import { lately } from "@gavrovesk/hub/hub/lately";
import { expect, it, vi } from "vitest";

it("answers a question that was asked lately as it did then, unless that failed or was about much text", async () => {
  const count = vi.fn((text: string) => text.length);
  const lengthOf = (text: string) => lately(["length", text, { of: [text] }], () => count(text));
  const [one, other] = ["a", "b"].map((end) => "x".repeat(1 << 20) + end);
  for (const text of [one!, other!, `${one}`, "short", "short", "shore"])
    expect(await lengthOf(text)).toBe(text.length);
  expect(count).toHaveBeenCalledTimes(4);

  const fail = vi.fn(() => Promise.reject(new Error("No git.")));
  for (const time of [1, 2]) {
    await expect(lately(["read", "v1"], fail)).rejects.toThrow("No git.");
    expect(fail).toHaveBeenCalledTimes(time);
  }

  count.mockClear();
  const board = one!.repeat(9);
  for (let i = 0; i < 2; i++) await lengthOf(board);
  expect(count).toHaveBeenCalledTimes(2);

  await lengthOf(one!);
  expect(count).toHaveBeenCalledTimes(2);
  for (let i = 0; i < 70; i++) await lately(["copy", i], () => `${i}${one}`);
  count.mockClear();
  await lengthOf(one!);
  expect(count).toHaveBeenCalledOnce();
});
