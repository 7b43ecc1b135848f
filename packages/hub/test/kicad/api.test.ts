/*
 * Exercises the hub's client for KiCad's API from the bottom up: the encoding of messages, the
 * socket that carries requests, the link that finds and keeps a connection, and the places where
 * sockets may lie. Small servers on socket files of their own play KiCad's part; `listen` starts
 * one and notes how to close it, and a hook after each test closes whatever was noted. `frame`
 * builds the replies, broken ones included, which the tests write to a connection or hand straight
 * to the socket.
 */
import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import { apiSockets, KicadApiError, readItem, type SocketHost } from "@gavrovesk/hub/kicad/api/client";
import { KicadLink, linkError, sameBoard } from "@gavrovesk/hub/kicad/api/link";
import { PbReader, PbWriter } from "@gavrovesk/hub/kicad/api/protobuf";
import { MAX_MESSAGE, ReqSocket } from "@gavrovesk/hub/kicad/api/socket";
import { afterEach, describe, expect, it, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

describe("protobuf messages", () => {
  it("reads back what was written, and writes nothing for what is empty", () => {
    const message = new PbWriter()
      .varint(1, -1)
      .double(2, 0.1)
      .string(3, "Ω")
      .message(4, new PbWriter())
      .packed(5, [1, 2, 300])
      .varint(5, 4)
      .string(3, "last");
    // Field 1 as a varint has the tag 08. A negative number is written as 64 bits in two's
    // complement, so -1 takes ten more bytes, nine of ff and a last 01.
    expect(Buffer.from(message.finish()).subarray(0, 11).toString("hex")).toBe("08ffffffffffffffffff01");
    const read = new PbReader(message.finish());
    // Read as unsigned, the same bytes are 2^64 - 1, which a double can only hold rounded to 2^64.
    expect([read.int(1), read.uint(1), read.double(2)]).toEqual([-1, 2 ** 64, 0.1]);
    // Of a field that was written twice, a single read gives the last value. A string that is
    // absent reads as empty.
    expect([read.string(3), read.strings(3), read.string(1)]).toEqual(["last", ["Ω", "last"], ""]);
    // An empty message is written all the same, unlike an empty string or a zero, since its being
    // there says something.
    expect([read.has(4), read.message(4)?.has(1), read.message(1)]).toEqual([true, false, undefined]);
    // Repeated numbers may come packed, singly or both ways in one message. They are joined in the
    // order of the bytes.
    expect(read.uints(5)).toEqual([1, 2, 300, 4]);
    const empty = new PbWriter().varint(1, 0).varint(2, false).double(3, 0).string(4, "").packed(5, []);
    expect(empty.finish()).toHaveLength(0);
    expect(() => new PbWriter().varint(1, Number.NaN)).toThrow();
  });

  // In turn: a varint that promises another byte and ends; one of more than ten bytes; a string of
  // 3 bytes with only one there; a four-byte value with three; and 0b, which is field 1 with wire
  // type 3. The constructor itself throws, before any field is read.
  it.each([
    ["0880", "Malformed protobuf varint"],
    [`08${"ff".repeat(10)}01`, "Malformed protobuf varint"],
    ["0a0341", "Truncated protobuf message"],
    ["0d010203", "Truncated protobuf message"],
    ["0b", "Unsupported protobuf wire type 3"],
  ])("refuses %s", (hex, message) => {
    expect(() => new PbReader(Buffer.from(hex, "hex"))).toThrow(message);
  });

  it("knows other board items by their type alone", () => {
    // What stands before the slash is dropped from the type's name. The body is not interpreted,
    // so the id stays empty although field 1 is set.
    const any = new PbWriter().string(1, "prefix/kiapi.board.types.BoardText").message(2, new PbWriter().varint(1, 5));
    expect(readItem(new PbReader(any.finish()))).toEqual({
      kind: "other",
      id: "",
      type: "kiapi.board.types.BoardText",
    });
  });
});

const closing: (() => void)[] = [];
afterEach(() => {
  // `splice(0)` empties the list while handing over its entries, so no server is closed a second
  // time after the next test.
  for (const close of closing.splice(0)) close();
});

/** Listens on a socket file of its own; `peers` are the connections that it got. */
async function listen(greeting = Buffer.from("0053500000310000", "hex")) {
  const path = join(scratch("socket"), "api.sock");
  const peers: Socket[] = [];
  const server = createServer((peer) => {
    // A connection that breaks emits an error, and without a listener Node would end the test run
    // over it.
    peers.push(peer.on("error", () => {}));
    peer.write(greeting);
  }).listen(path);
  await once(server, "listening");
  // `server.close` only stops new connections; those already open must be destroyed one by one.
  const close = () => {
    server.close();
    for (const peer of peers) peer.destroy();
  };
  closing.push(close);
  return { path, peers, close };
}

/**
 * A frame is one byte of type, eight of length, four of id and then the body. The length counts
 * the id and the body, so "answer" gives 10 in a frame of 19 bytes. Callers can pass another type
 * or length to make a malformed one. Bodies must be ASCII, as the length counts characters.
 */
const frame = (id: number, body: string, type = 1, length = body.length + 4) => {
  const head = Buffer.alloc(13);
  head.writeUInt8(type);
  head.writeBigUInt64BE(BigInt(length), 1);
  head.writeUInt32BE(id, 9);
  return Buffer.concat([head, Buffer.from(body)]);
};

describe("the request socket", () => {
  async function connected() {
    const { path, peers } = await listen();
    const socket = await ReqSocket.connect(path);
    const peer = peers[0]!;
    // Data may arrive in pieces of any size, so they are gathered and read from the start each
    // time.
    let sent = Buffer.alloc(0);
    peer.on("data", (more) => {
      sent = Buffer.concat([sent, more]);
    });
    // The client's own greeting is these eight bytes, which differ from the server's in one. Once
    // it is there, requests begin at offset 8.
    await expect.poll(() => sent.toString("hex", 0, 8)).toBe("0053500000300000");
    /** The ids of the requests that the peer got, by their bodies. */
    const requests = () => {
      const found: Record<string, number> = {};
      for (let at = 8, end: number; at + 13 <= sent.length; at = end) {
        // Nine bytes of type and length come before what the length counts. For the body "next"
        // the length is 8, so the frame ends 17 bytes after its start.
        end = at + 9 + Number(sent.readBigUInt64BE(at + 1));
        found[sent.toString("utf8", at + 13, end)] = sent.readUInt32BE(at + 9);
      }
      return found;
    };
    return { socket, peer, requests };
  }

  it("matches replies by their ids, in however many pieces they come", async () => {
    const { socket, requests } = await connected();
    // The expectation is attached at once, so that the rejection after 1 ms does not count as
    // unhandled.
    const late = expect(socket.request(Buffer.from("late"), 1)).rejects.toMatchObject({
      name: "TimeoutError",
      message: "KiCad did not answer in time",
    });
    const next = socket.request(Buffer.from("next"));
    await late;
    // The ids are the client's choice, so the replies can be built only after the peer has
    // received both requests.
    await expect.poll(requests).toHaveProperty("next");
    const ids = requests();
    // Byte by byte, the socket has to put each frame together itself. The answer to the request
    // that timed out comes first and must be dropped, not given to the one still waiting.
    for (const byte of Buffer.concat([frame(ids.late!, "too late"), frame(ids.next!, "answer")]))
      socket.receive(Buffer.of(byte));
    expect(Buffer.from(await next).toString()).toBe("answer");
    socket.close();
    await expect(socket.request(Buffer.of())).rejects.toThrow("Connection closed");
  });

  it("fails whoever waits when the connection ends or carries nonsense", async () => {
    // The last case sends a header alone whose length is one over the limit: it has to be refused
    // at once, without waiting for a body.
    const ends: [(peer: Socket) => void, string][] = [
      [(peer) => peer.end(), "KiCad closed the connection"],
      [(peer) => peer.write(frame(0, "", 2)), "Malformed message from KiCad"],
      [(peer) => peer.write(frame(0, "", 1, MAX_MESSAGE + 1)), "Malformed message from KiCad"],
    ];
    for (const [end, message] of ends) {
      const { socket, peer } = await connected();
      const requests = [1, 2, 3].map(() => socket.request(Buffer.of(1)));
      // Listening starts before the connection is ended, as the event could otherwise pass
      // unnoticed.
      const gone = once(peer, "close");
      end(peer);
      // Every waiting request must fail, not just the oldest. One that was fulfilled would have no
      // reason and fail here as well.
      for (const { reason } of (await Promise.allSettled(requests)) as PromiseRejectedResult[])
        expect(reason).toMatchObject({ name: "SocketError", message });
      expect(socket.open).toBe(false);
      await gone;
    }
  });

  it("connects only to reply sockets", async () => {
    // This greeting is the one that the client itself sends, so the other side is a requester too
    // and can't answer.
    const { path } = await listen(Buffer.from("0053500000300000", "hex"));
    await expect(ReqSocket.connect(path)).rejects.toThrow(`${path} is not a KiCad API socket`);
    const silent = await listen(Buffer.of());
    await expect(ReqSocket.connect(silent.path, 1)).rejects.toThrow(`No answer from ${silent.path}`);
    // With no socket file at all, the system's own error comes through with its code.
    await expect(ReqSocket.connect(`${path}.none`)).rejects.toMatchObject({ code: "ENOENT" });
  });
});

describe("the link", () => {
  afterEach(() => {
    vi.useRealTimers();
  });

  it("leaves a socket that fails alone for longer and longer, but not one that nobody listens on", async () => {
    // Only the clock of `performance` stands still. Real timers go on, which the sockets and polls
    // need.
    vi.useFakeTimers({ toFake: ["performance"] });
    // The greeting is nonsense, so each attempt fails, and the number of peers is the number of
    // attempts.
    const { path, peers, close } = await listen(Buffer.from("not KiCad"));
    const link = new KicadLink(async () => [path]);
    const tries = [];
    // The pause after a failure is 3 s, then 6, 12 and 24, and from there 30 s instead of 48. 2999
    // ms after the first attempt nothing is tried; one more millisecond brings the second.
    for (const wait of [0, 2999, 1, 5999, 1, 12_000, 24_000, 30_000, 29_999, 1]) {
      vi.advanceTimersByTime(wait);
      expect(await link.available()).toBeNull();
      tries.push(peers.length);
    }
    expect(tries).toEqual([1, 1, 2, 2, 3, 4, 5, 6, 6, 7]);

    close();
    vi.advanceTimersByTime(30_000);
    expect(await link.available()).toBeNull();
    // The attempt just before found nobody listening and starts no pause, so the new server is
    // reached although the clock has not moved.
    const again = createServer((peer) => peers.push(peer)).listen(path);
    closing.push(() => again.close());
    await once(again, "listening");
    const asked = link.available();
    await expect.poll(() => peers.length).toBe(8);
    // Closing the link while an attempt is under way must end in null, not in an error.
    link.close();
    peers[7]!.destroy();
    expect(await asked).toBeNull();
  });

  it("takes boards for the same whatever the order of their items", () => {
    // Each item becomes a block of its own below the header, so the same items can be put in
    // another order.
    const board = (...items: string[]) =>
      `(kicad_pcb\n\t(version 1)${items.map((item) => `\n\t(${item})`).join("")}\n)\n`;
    const text = board("via\n\t\t(at 1 2)\n\t", "zone", "arc");
    // Line endings don't count either. A changed coordinate or a missing item does, as the last
    // two lines show.
    expect(sameBoard(text, text.replaceAll("\n", "\r\n"))).toBe(true);
    expect(sameBoard(text, board("arc", "via\n\t\t(at 1 2)\n\t", "zone"))).toBe(true);
    expect(sameBoard(text, board("arc", "via\n\t\t(at 2 2)\n\t", "zone"))).toBe(false);
    expect(sameBoard(text, board("via\n\t\t(at 1 2)\n\t", "zone"))).toBe(false);
  });

  it("words failures for the person", () => {
    const busy = "KiCad is busy: close any open dialog or finish the current tool in KiCad, then try again.";
    // Version 9.99.1 begins with 9 too but must not get the hint for KiCad 9, since KiCad numbers
    // the previews of its next major version this way. A message without an end gets a full stop,
    // and "Stop!" keeps its own.
    const cases: [unknown, string][] = [
      [new KicadApiError("busy", "", "9.99.1"), busy],
      [
        new KicadApiError("busy", "", "9.0.4"),
        `${busy} KiCad 9 is also busy while a single track, pad, zone or shape is selected: press Esc there first.`,
      ],
      [new KicadApiError("not ready", "", ""), "KiCad refused: KiCad answered not ready"],
      [new Error("No pads"), "No pads."],
      ["Stop!", "Stop!"],
    ];
    for (const [error, sentence] of cases) expect(linkError(error)).toBe(sentence);
  });
});

it("lists where KiCad may listen on each system", async () => {
  // The listing has 100 before 99, as sorting by text would. The result must sort by number and
  // leave out what is not a socket. Windows lists its pipes in one flat folder, with a whole path
  // as the name of each.
  const files: Record<string, string[]> = {
    "/tmp/kicad": ["api-100.sock", "api.lock", "api-99.sock", "api.sock"],
    "/home/me/.var/app/org.kicad.KiCad/cache/tmp/kicad": ["api.sock"],
    "\\\\.\\pipe\\": ["C:\\T\\kicad\\api-7.sock", "C:\\T\\kicad\\api.sock", "other"],
  };
  const host = (platform: NodeJS.Platform, env: SocketHost["env"], temp = "/tmp"): SocketHost => ({
    platform,
    env,
    temp,
    home: "/home/me",
    list: async (folder) => files[folder] ?? [],
  });
  const tmp = ["/tmp/kicad/api.sock", "/tmp/kicad/api-99.sock", "/tmp/kicad/api-100.sock"];
  // The socket named by the environment comes first, without its scheme, and is not listed a
  // second time.
  expect(await apiSockets(host("darwin", { KICAD_API_SOCKET: `ipc://${tmp[1]}` }))).toEqual([tmp[1], tmp[0], tmp[2]]);
  expect(await apiSockets(host("linux", {}))).toEqual([
    ...tmp,
    "/home/me/.var/app/org.kicad.KiCad/cache/tmp/kicad/api.sock",
  ]);
  // The named pipe is offered although the listing lacks it. Each path gets the prefix for pipes.
  expect(await apiSockets(host("win32", { KICAD_API_SOCKET: "ipc://D:\\x.sock", TEMP: "C:\\T" }, "C:\\T"))).toEqual([
    "\\\\.\\pipe\\D:\\x.sock",
    "\\\\.\\pipe\\C:\\T\\kicad\\api.sock",
    "\\\\.\\pipe\\C:\\T\\kicad\\api-7.sock",
  ]);
});
