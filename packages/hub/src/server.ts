// Puts the hub on the network: the local front for this computer's browser, the desktop shell and the agent programs,
// and the device front, open while remote access is on. See server/fronts.ts for who may come in.

import { createServer, type IncomingMessage, type Server } from "node:http";
import { createServer as createTlsServer } from "node:https";
import type { AddressInfo, Socket } from "node:net";
import type { Duplex } from "node:stream";
import { messageOf } from "@gavrovesk/protocol/text";
import { type WebSocket, WebSocketServer } from "ws";
import { WS_PROTOCOL } from "./auth.js";
import { deviceSourceOk } from "./devices/access.js";
import { announce } from "./devices/announce.js";
import { handlers } from "./handlers.js";
import { logFailure } from "./hub/core.js";
import type { Hub } from "./hub.js";
import type { VeskMcp } from "./mcp/server.js";
import { deviceFront, type Front, localFront, sourceOf } from "./server/fronts.js";
import { type Site, serve, targetOf } from "./server/routes.js";
import { connect } from "./server/sockets.js";
import { VERSION } from "./shipped/version.js";

export interface ServerOptions {
  /** 0 for a free one. */
  port: number;
  /** The built UI; null serves none. */
  uiDir: string | null;
  /** Whether the device front is announced on the local network. */
  announce: boolean;
}

export interface RunningServer {
  /** Where the local front listens. */
  port: number;
  close(): Promise<void>;
}

/** Nobody hears when a port that another program has becomes free. */
const LISTEN_AGAIN_MS = 3000;

/** The largest message that a client may send. */
const MAX_MESSAGE = 16 * 1_048_576;
/** Messages from this size on are compressed. */
const COMPRESSED_FROM = 8192;

/** Answers once the local front listens; fails with the error of the system when it can't. */
export async function startServer(hub: Hub, opts: ServerOptions): Promise<RunningServer> {
  const table = handlers(hub);
  const devices = hub.devices();
  const sockets = new Map<WebSocket, { owner: string; front: Front }>();
  const closeOwned = (kind: Front["kind"], owner: string, reason: string) => {
    for (const [ws, socket] of sockets)
      if (socket.front.kind === kind && socket.owner === owner) ws.close(4001, reason);
  };
  // Loaded when the first agent asks: they take as long as the rest of the hub, and the person waits for its start.
  let tools: Promise<VeskMcp> | undefined;
  const site: Site = {
    hub,
    uiDir: opts.uiDir,
    tools: () => (tools ??= import("./mcp/server.js").then(({ VeskMcp }) => new VeskMcp(hub, VERSION))),
    signedOut: (token) => closeOwned("local", token, "signed out"),
  };

  const upgrades = new WebSocketServer({
    noServer: true,
    clientTracking: false,
    maxPayload: MAX_MESSAGE,
    perMessageDeflate: {
      threshold: COMPRESSED_FROM,
      // in few large pieces, since each costs a thread's turn
      zlibDeflateOptions: { level: 1, chunkSize: 131_072 },
      serverNoContextTakeover: true,
      clientNoContextTakeover: true,
    },
    handleProtocols: (offered) => (offered.has(WS_PROTOCOL) ? WS_PROTOCOL : false),
  });
  const upgrade = (front: Front) => (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on("error", () => socket.destroy());
    const { host, origin } = request.headers;
    if (targetOf(request)?.pathname !== "/ws" || !front.hostOk(host) || !front.originOk(origin)) {
      socket.destroy();
      return;
    }
    const owner = front.who(request.headers, sourceOf(request));
    if (owner === null) {
      // The server's time limits no longer reach this connection, and the other side may keep its half open.
      socket.once("finish", () => socket.destroy());
      socket.end("HTTP/1.1 401 Unauthorized\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
      return;
    }
    upgrades.handleUpgrade(request, socket, head, (ws) => {
      const deviceId = front.kind === "device" ? owner : null;
      sockets.set(ws, { owner, front });
      if (deviceId !== null) {
        devices.connection(deviceId, 1);
        hub.usage().count(`remote.${devices.kindOf(deviceId)}`);
      }
      ws.on("close", () => {
        sockets.delete(ws);
        if (deviceId !== null) devices.connection(deviceId, -1);
      });
      connect(hub, table, ws, front, deviceId);
    });
  };
  /** A front's server answers requests, and closes with every connection that it holds. */
  const serveOn = (server: Server, front: Front): (() => Promise<void>) => {
    const connections = new Set<Socket>();
    server.on("connection", (socket: Socket) => {
      connections.add(socket);
      socket.on("close", () => connections.delete(socket));
    });
    server.on("request", (request, response) => void serve(site, front, request, response));
    server.on("upgrade", upgrade(front));
    return () =>
      new Promise((resolve) => {
        for (const [ws, socket] of sockets) if (socket.front === front) ws.terminate();
        server.close(() => resolve());
        for (const socket of connections) socket.destroy();
      });
  };

  // The device front

  let open: { port: number; close: () => Promise<void> } | null = null;

  const openDevices = async () => {
    const { key, cert } = devices.tls();
    const server = createTlsServer({ key, cert, minVersion: "TLSv1.2", requireHostHeader: false });
    server.on("tlsClientError", () => {
      // a client that doesn't trust the certificate, or no client of ours
    });
    // Before the handshake, so ahead of the server's own listener.
    server.prependListener("connection", (socket: Socket) => {
      if (!deviceSourceOk(socket.remoteAddress)) socket.destroy();
    });
    const front = deviceFront(hub, () => open?.port ?? null);
    const close = serveOn(server, front);
    const port = await listen(server, devices.port, "::").catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "EAFNOSUPPORT" && error.code !== "EADDRNOTAVAIL") throw error;
      return listen(server, devices.port, "0.0.0.0");
    });
    const silence = opts.announce ? announce({ name: devices.name, port }) : () => {};
    open = {
      port,
      close: () => {
        silence();
        return close();
      },
    };
  };
  const closeDevices = async () => {
    const closing = open;
    open = null;
    await closing?.close();
  };

  let again: NodeJS.Timeout | undefined;
  const applyDevices = async () => {
    clearTimeout(again);
    const moved = open !== null && devices.port !== 0 && devices.port !== open.port;
    if (open !== null && (!devices.enabled || moved)) await closeDevices();
    if (devices.enabled && open === null)
      try {
        await openDevices();
      } catch (error) {
        const taken = (error as NodeJS.ErrnoException).code === "EADDRINUSE";
        const problem = taken ? `Port ${devices.port} is in use.` : `Could not listen for devices: ${messageOf(error)}`;
        again = setTimeout(apply, LISTEN_AGAIN_MS).unref();
        if (devices.state().problem !== problem) devices.setListening(null, problem);
        return;
      }
    devices.setListening(open?.port ?? null);
  };
  let applied = Promise.resolve();
  const apply = () => {
    applied = applied.then(applyDevices, applyDevices);
    return applied;
  };
  devices.useListener(apply);
  const unrevoke = devices.onRevoke((deviceId) => closeOwned("device", deviceId, "device revoked"));

  // The local front

  let port = opts.port;
  const local = createServer({ requireHostHeader: false });
  const closeLocal = serveOn(
    local,
    localFront(hub, () => port),
  );
  port = await listen(local, opts.port, "127.0.0.1");
  if (devices.enabled) await apply();

  return {
    port,
    close: async () => {
      unrevoke();
      devices.useListener(async () => {});
      await applied.catch(() => {});
      clearTimeout(again);
      await closeDevices();
      upgrades.close();
      await (await tools)?.close();
      await closeLocal();
    },
  };
}

/** Answers the bound port. */
const listen = (server: Server, port: number, host: string): Promise<number> =>
  new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, host, () => {
      server.off("error", reject);
      server.on("error", logFailure("Taking a connection"));
      resolve((server.address() as AddressInfo).port);
    });
  });
