// The one way to do work in a worker thread: call an exported function of a compiled module there.
//
//   offThread(import.meta.url, readPlaces, [file])                  a new thread, which ends with its answer
//   offThread(SOLVER, solve, [model, tellHub(onProgress)], { signal, limit })
//   kept.call(MERMAID, named<typeof parse>("parse"), [text])        a `KeptThread`, whose modules keep their state
//
// Arguments and results are copied, so they are plain data. Three kinds of argument cross in other ways: what `askHub`
// and `tellHub` wrap, and an `AbortSignal`, for a job that must clean up before it ends. A failure keeps its message,
// name, code and stack; its class only when that is one of the language's own.

export { askHub, handOver, type Job, named, tellHub } from "./threads/crossing.js";
export { KeptThread } from "./threads/kept.js";
export { fromPieces, pieceOf, piecesOf } from "./threads/lists.js";
export { offThread, SpareThread } from "./threads/single.js";
export { type CallOptions, STOPPED } from "./threads/thread.js";
