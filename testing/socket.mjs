// One request to a hub, for the tests and the benchmarks.

/** Asks over a socket that is just being opened, and closes it. */
export function askOver(ws, method, params) {
  return new Promise((resolve, reject) => {
    ws.on("error", reject);
    ws.on("close", () => reject(new Error(`The hub did not answer ${method}.`)));
    ws.on("open", () => ws.send(JSON.stringify({ id: 1, method, params })));
    ws.on("message", (data) => {
      const reply = JSON.parse(String(data));
      if (reply.kind !== "reply") return;
      if (reply.ok) resolve(reply.result);
      else reject(new Error(reply.error));
    });
  }).finally(() => ws.close());
}
