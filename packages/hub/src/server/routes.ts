// What the hub answers over HTTP, in the order in which the rules are tried: who may come in at all, the
// agent programs' endpoints, what is open to everybody, what needs the person's or a device's
// credential, and the files of the UI.

import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { entryOf } from "@gavrovesk/protocol/state";
import { bearer } from "../auth.js";
import { codeOf, isMissing } from "../files.js";
import { GitError, GitMissingError } from "../history/git.js";
import { refusalOf } from "../hub/core.js";
import { SERVICE_ROUTES } from "../hub/wirings.js";
import type { Hub } from "../hub.js";
import { NO_KICAD_CLI } from "../kicad/register.js";
import type { VeskMcp } from "../mcp/server.js";
import { BUILD, VERSION } from "../shipped/version.js";
import { answer, answerJson, IMMUTABLE, NO_STORE, readBody, readFields, TEXT } from "./answers.js";
import { field, type Get, type Route } from "./files.js";
import { type Front, sourceOf } from "./fronts.js";
import { serveStatic } from "./static.js";

/** What the routes need of the server. */
export interface Site {
  hub: Hub;
  /**
   * With null, a GET that no other rule answers ends in 404 instead of the UI's page.
   */
  uiDir: string | null;
  /** The design tools of the chats' agents. */
  tools(): Promise<VeskMcp>;
  /** Closes the sockets of a signed-out session. */
  signedOut(token: string): void;
}

/**
 * One request as the route functions hand it on. The path and query come from the parsed target,
 * not from the raw `request.url`.
 */
interface Visit {
  site: Site;
  front: Front;
  request: IncomingMessage;
  response: ServerResponse;
  path: string;
  query: URLSearchParams;
}

/** Answers one request; never fails. */
export async function serve(site: Site, front: Front, request: IncomingMessage, response: ServerResponse) {
  try {
    // The await matters: without it a rejection of `route` would get past this catch and leave the
    // request unanswered.
    await route(site, front, request, response);
  } catch (error) {
    // Once the headers are out the status can't change any more, so the connection is cut and the
    // client sees a broken answer rather than a short one that looks whole.
    if (response.headersSent) response.destroy();
    else answer(response, 500, refusalOf("Answering a request", error) || "Internal error");
  }
}

/**
 * Each step either answers and returns or leaves the request to the next, so the order decides.
 * What stands before the credential check is reachable without one.
 */
async function route(site: Site, front: Front, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { headers, method } = request;
  // Comes before any path is looked at, so it also holds for the open routes. Both fronts let a
  // missing Origin pass; the local one refuses a missing Host.
  if (!front.hostOk(headers.host) || !front.originOk(headers.origin)) return answer(response, 403, "Forbidden");
  const target = targetOf(request);
  if (!target) return answer(response, 400, "Bad request");
  const visit: Visit = { site, front, request, response, path: target.pathname, query: target.searchParams };
  const { path } = visit;

  // True means answered. On the device front the agents' paths get a 404 whatever token they
  // carry, and `notFound` returns true to end the routing here.
  if (front.kind === "local" ? await agentRoute(visit) : /^\/(?:hooks|mcp)\//.test(path) && notFound(response)) return;
  if (await openRoute(visit)) return;
  // Only paths under /api/ are checked, since the UI's files must load before anybody has signed
  // in. A route added to CREDENTIAL_ROUTES therefore has to begin with /api/.
  if (path.startsWith("/api/") && front.who(headers, sourceOf(request)) === null)
    return answer(response, 401, "Unauthorized");
  const credentialRoute = method === "GET" && CREDENTIAL_ROUTES.get(path);
  if (credentialRoute)
    return credentialRoute({ hub: site.hub, response, query: visit.query, remote: front.kind === "device" });
  // This also takes a GET of an unknown /api/ path once the credential has passed: `serveStatic`
  // finds no such file and sends the UI's page.
  if (method === "GET" && site.uiDir !== null) return serveStatic(site.uiDir, path, response);
  notFound(response);
}

/** A request's path and query, or null when it asks for something else. */
export function targetOf({ url = "" }: IncomingMessage): URL | null {
  const address = `http://hub${url}`;
  return /^\/(?!\/)/.test(url) && URL.canParse(address) ? new URL(address) : null;
}

function notFound(response: ServerResponse): true {
  answer(response, 404, "Not found");
  return true;
}

// The agent programs: each chat's has a token of its own. These answer whether the request was theirs.

async function agentRoute({ site, request, response, path, query }: Visit): Promise<boolean> {
  const { hub } = site;
  // "/hooks/pre/ab-1" gives the kind "hooks/pre" and the id "ab-1". A path with anything more,
  // such as "/mcp/a/b", doesn't match: the kind is undefined and the request goes on to the other
  // rules.
  const [, kind, threadId = ""] = /^\/(hooks\/pre|hooks\/tool|mcp)\/([\w-]+)$/.exec(path) ?? [];
  const token = bearer(request.headers);
  if (kind === "mcp") {
    // The token is checked before the chat is looked up, so only its holder learns that a chat is
    // gone.
    if (!hub.auth.checkThread(threadId, token))
      answer(response, 401, "Unauthorized", TEXT, { "www-authenticate": "Bearer" });
    else if (!entryOf(hub.state.threads, threadId)) answer(response, 404, "Chat not found");
    else await (await site.tools()).serve(threadId, request, response);
    return true;
  }
  if (!kind || request.method !== "POST") return false;
  // A key in the query wins over the bearer header, even an empty one: the header counts only when
  // the query has no key at all.
  if (!hub.auth.checkThread(threadId, query.get("key") ?? token)) {
    answer(response, 401, "Unauthorized");
    return true;
  }
  const body = await readBody(request);
  // An empty body is allowed and becomes null, which JSON.parse would refuse. Malformed JSON
  // throws and ends as a 500 in `serve`.
  const payload: unknown = body === "" ? null : JSON.parse(body);
  const told = kind === "hooks/pre" ? await hub.beforeTool(threadId, payload) : await hub.toolHook(threadId, payload);
  if (told) answer(response, 200, JSON.stringify(told), "application/json");
  else answer(response, 200);
  return true;
}

// Open to everybody who reaches the front

async function openRoute(visit: Visit): Promise<boolean> {
  const { site, front, request, response, path, query } = visit;
  const devices = site.hub.devices();
  // Pairing and /api/remote exist on the device front only. On the local one they fall through to
  // the credential check like an unknown path.
  const remote = front.kind === "device";
  if (path === "/api/hello") {
    const nonce = query.get("nonce") ?? "";
    // A nonce is 16 to 128 lowercase hex digits. With any other, or on the device front, the hello
    // is still answered, only without a proof.
    const proof = !remote && /^[0-9a-f]{16,128}$/.test(nonce) ? { proof: site.hub.auth.proof(nonce) } : {};
    answerJson(response, { name: "gavrovesk", version: VERSION, build: BUILD, ...proof });
  } else if (path === "/api/pair" && remote) await pair(visit);
  else if (path === "/api/remote" && remote && request.method === "GET") answerJson(response, devices.about());
  else if (path === "/api/session") await (remote ? deviceSession(visit) : browserSession(visit));
  else return false;
  return true;
}

async function pair({ site, request, response }: Visit): Promise<void> {
  if (request.method !== "POST") return answer(response, 405);
  const gone = new AbortController();
  // Set before the body is read, so that a client that leaves during the reading counts as gone
  // too. The event also follows a finished answer, when `pair` has long settled.
  response.on("close", () => gone.abort());
  const { code, name, kind, device } = await readFields(request);
  const asked = { code, name, kind, device, address: sourceOf(request), gone: gone.signal };
  const paired = await site.hub.devices().pair(asked);
  if (!paired.ok) return answer(response, paired.status, paired.error);
  // Takes `ok` out; everything else that `pair` gave goes to the device.
  const { ok, ...given } = paired;
  answerJson(response, { ...given, version: VERSION });
}

/** Signs a browser of this computer in and out. */
async function browserSession({ site, request, response }: Visit): Promise<void> {
  const { auth } = site.hub;
  if (request.method === "POST") {
    const { token } = await readFields(request);
    if (!auth.checkSignIn(token)) return answer(response, 401, "Sign-in link is not valid for this hub.");
    return answerJson(response, { session: await auth.openSession() });
  }
  // Any other method asks whether the browser is signed in: 204 for yes, 401 for no. A stored
  // answer would outlive the session.
  if (request.method !== "DELETE")
    return answer(response, auth.uiRequest(request.headers) ? 204 : 401, "", null, NO_STORE);
  const token = bearer(request.headers);
  if (token !== null)
    try {
      // A failure here still reaches `serve` and becomes a 500, but only after the sockets are
      // closed.
      await auth.closeSession(token);
    } finally {
      // also when it can't be saved: the session is over
      site.signedOut(token);
    }
  answer(response, 204);
}

async function deviceSession({ site, front, request, response }: Visit): Promise<void> {
  const { headers, method } = request;
  if (method === "POST") return answer(response, 403, "Pair from Settings › Remote on the computer.");
  if (method !== "DELETE")
    return answer(response, front.who(headers, sourceOf(request)) === null ? 401 : 204, "", null, NO_STORE);
  const devices = site.hub.devices();
  const device = devices.check(bearer(headers), sourceOf(request));
  // Signing out ends the pairing of a browser only. A device of another kind stays paired, though
  // the answer is 204 as well.
  if (device?.kind === "browser") devices.revoke(device.id);
  answer(response, 204);
}

// What needs a credential; all are GET

const CREDENTIAL_ROUTES: ReadonlyMap<string, Route> = new Map<string, Route>([
  ["/api/status", status],
  ["/api/file", file],
  ["/api/plot", plot],
  ["/api/glb", glb],
  ...SERVICE_ROUTES,
]);

function status({ hub, response }: Get): void {
  const { listening, devices } = hub.devices().state();
  // Only the number of connected devices is passed on, not the list.
  const connected = devices.filter((device) => device.connected).length;
  answerJson(response, { ...hub.status(), remote: { on: listening !== null, connected } });
}

async function file({ hub, response, query, remote }: Get): Promise<void> {
  // An empty `commit` counts as none. Without a commit the file may change at any time, so the
  // answer isn't stored; at a commit it is fixed.
  const commit = query.get("commit") || null;
  try {
    const data = await hub.readFile(field(query, "project"), field(query, "path"), commit, { confined: remote });
    answer(response, 200, data, TEXT, commit === null ? NO_STORE : IMMUTABLE);
  } catch (error) {
    // A comparison takes a missing file for an empty one, so no other failure of git or the disk may look like one.
    const unread = codeOf(error) !== undefined && !isMissing(error);
    // What is left over, a missing file among it, becomes a 404.
    const failed = unread || error instanceof GitError || error instanceof GitMissingError;
    answer(response, failed ? 500 : 404, refusalOf("Reading a file", error));
  }
}

async function plot({ hub, response, query }: Get): Promise<void> {
  const kicad = await hub.kicad();
  if (!kicad) return answer(response, 503, NO_KICAD_CLI);
  // Anything but "board" means the schematic.
  const kind = query.get("kind") === "board" ? "board" : "schematic";
  try {
    const { root, design } = await hub.design(field(query, "project"));
    const made = await hub.plots().pdf(kicad, root, design, kind, query.get("view") ?? undefined);
    // The answer may be kept only under an address that names the key of this very plot. With an
    // old key or none, a new plot would otherwise be stored under the wrong address.
    const caching = query.get("key") === made.key ? IMMUTABLE : NO_STORE;
    answer(response, 200, await readFile(made.file), "application/pdf", caching);
  } catch (error) {
    answer(response, 500, refusalOf("Plotting", error) || "Plot failed.");
  }
}

async function glb({ hub, response, query }: Get): Promise<void> {
  const project = field(query, "project");
  const variant = query.get("variant") === "shell" ? "shell" : "full";
  const build = query.get("build");
  try {
    // A `build` selects the panel, and `commit` is then ignored. Missing or empty, it leaves the
    // board, at the commit if one is named.
    const model = await (build
      ? hub.panelGlb(project, build, variant)
      : hub.boardGlb(project, query.get("commit"), variant));
    answer(response, 200, await readFile(model), "model/gltf-binary", NO_STORE);
  } catch (error) {
    answer(response, 500, refusalOf("The 3D export", error) || "3D export failed.");
  }
}
