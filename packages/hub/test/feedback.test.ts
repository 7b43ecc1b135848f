/*
 * Runs sendFeedback against an HTTP server on the loopback address, which stores each parsed body
 * in received and answers with whatever next holds. The endpoint comes from feedback.json in a
 * scratch folder named through env, so name() can repoint it during a run. The tests share this
 * state and depend on their order: the first expects exactly its own two messages in received, and
 * the second leaves another endpoint behind.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { aboutFeedback, sendFeedback } from "@gavrovesk/hub/feedback";
import { afterAll, beforeAll, expect, test } from "vitest";
import { scratch } from "../../../testing/kicad.js";

const env = { GAVROVESK_DEFAULTS: scratch("defaults") };
const received: unknown[] = [];
let next: [status: number, body: string] = [200, ""];
const server = createServer(async (request, response) => {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  received.push(JSON.parse(Buffer.concat(chunks).toString()));
  response.writeHead(next[0]).end(next[1]);
});
const name = (endpoint: string) =>
  writeFileSync(join(env.GAVROVESK_DEFAULTS, "feedback.json"), `{"endpoint":"${endpoint}"}`);
const send = (message: unknown, email?: unknown) => sendFeedback({ message, email }, { version: "1.2.3", env });

beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  await once(server.listen(0, "127.0.0.1"), "listening");
  name(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
});
afterAll(() => void server.close());

test("a message goes out with what it was written on", async () => {
  // 5,002 characters pass because trimming leaves exactly 5,000; the blank address becomes null.
  await send(` ${"x".repeat(5000)} `, "  ");
  await send("Hello", " me@example.com ");
  const { os } = aboutFeedback("1.2.3");
  expect(received).toEqual([
    { message: "x".repeat(5000), email: null, app: expect.any(String), version: "1.2.3", os: os.slice(0, 60) },
    expect.objectContaining({ message: "Hello", email: "me@example.com" }),
  ]);
});

test("says why a message was not sent", async () => {
  const sent = received.length;
  for (const [message, email, why] of [
    ["  ", "", "Write a message."],
    [7, "", "Write a message."],
    ["x".repeat(5001), "", "Keep it under 5,000 characters."],
    ["Hello", "me@example", "That email address doesn't look right."],
    ["Hello", `${"m".repeat(250)}@e.com`, "That email address doesn't look right."],
  ])
    await expect(send(message, email)).rejects.toThrow(String(why));
  // None of the refused messages reached the server.
  expect(received).toHaveLength(sent);

  // A non-empty error text in the reply is shown as it stands; failing that, the status decides
  // the message.
  for (const [status, body, why] of [
    [400, '{"error": "No more of this."}', "No more of this."],
    [429, "", "Too many messages for now. Try again later."],
    [503, '{"error": ""}', "Not sent (503)."],
  ] as const) {
    next = [status, body];
    await expect(send("Hello")).rejects.toThrow(why);
  }
  name("http://127.0.0.1:1/");
  await expect(send("Hello")).rejects.toThrow("Not sent: this computer couldn't reach Gavro Kestrum. Try again later.");
  expect(aboutFeedback("1.2.3", env).barred).toBe(null);
  name("http://example.com/");
  expect(aboutFeedback("1.2.3", env).barred).toBe("This build has nowhere to send feedback.");
  await expect(send("Hello")).rejects.toThrow("This build has nowhere to send feedback.");
});
