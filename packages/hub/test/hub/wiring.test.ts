/*
 * Checks that `Lazy` makes its service on demand, shares one making among callers, and closes a
 * service that was asked to close too early as soon as it is there.
 */
import { Lazy, type Wiring } from "@gavrovesk/hub/hub/wiring";
import { expect, it, vi } from "vitest";
import { stage } from "./stage.js";

async function wired(more: Partial<Wiring<object>> = {}) {
  const { hub } = await stage();
  const make = vi.fn(async () => ({}));
  const close = vi.fn();
  return { make, close, lazy: new Lazy(hub, { handlers: () => ({}), make, close, ...more }) };
}

it("makes a service once, at its first use, and again after a making that failed", async () => {
  const { lazy, make } = await wired();
  make.mockRejectedValueOnce(new Error("No water."));
  await expect(lazy.get()).rejects.toThrow("No water.");
  // Both calls come before the making has ended, so they share it. With the failed one before,
  // `make` has run twice, not three times.
  const [first, second] = await Promise.all([lazy.get(), lazy.get()]);
  expect(second).toBe(first);
  expect(lazy.made).toBe(first);
  expect(make).toHaveBeenCalledTimes(2);
});

it("closes a service that was still being made, and makes none to close it", async () => {
  const { lazy, make, close } = await wired();
  lazy.close();
  expect(make).not.toHaveBeenCalled();
  const making = lazy.get();
  lazy.close();
  // There is no service to hand to `close` yet. It is closed when its making ends, and is then no
  // longer kept as made.
  expect(close.mock.calls).toEqual([]);
  const service = await making;
  expect([close.mock.calls, lazy.made]).toEqual([[[service]], null]);
});
