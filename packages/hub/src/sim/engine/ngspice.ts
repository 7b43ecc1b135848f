// ngspice's shared library, as its interface declares it. Only a sim worker loads this. What ngspice says from another
// thread arrives only while this thread's event loop turns, and that thread waits until it has.

import { promisify } from "node:util";
import koffi from "koffi";

export interface NgspiceListener {
  line(text: string): void;
  status(text: string): void;
  /** ngspice wants to end the process. */
  exit(status: number): void;
  /** The simulation's thread has ended. */
  finished(): void;
}

const MAX_NAMES = 100_000;

// ngspice's parser is recursive and expects a program's usual stack.
koffi.config({ ...koffi.config(), sync_stack_size: 8 << 20, async_stack_size: 8 << 20 });

const SendChar = koffi.pointer(koffi.proto("int SendChar(const char *, int, void *)"));
const SendStat = koffi.pointer(koffi.proto("int SendStat(const char *, int, void *)"));
const ControlledExit = koffi.pointer(koffi.proto("int ControlledExit(int, bool, bool, int, void *)"));
const BGThreadRunning = koffi.pointer(koffi.proto("int BGThreadRunning(bool, int, void *)"));
const vectorInfo = koffi.struct("vector_info", {
  v_name: "const char *",
  v_type: "int",
  v_flags: "short",
  v_realdata: "void *",
  v_compdata: "void *",
  v_length: "int",
});

export function loadNgspice(path: string, on: NgspiceListener) {
  const lib = koffi.load(path);
  const init = lib.func("ngSpice_Init", "int", [
    SendChar,
    SendStat,
    ControlledExit,
    "void *",
    "void *",
    BGThreadRunning,
    "void *",
  ]);
  const circ = lib.func("int ngSpice_Circ(const char **)");
  const allPlots = lib.func("void *ngSpice_AllPlots()");
  const allVecs = lib.func("void *ngSpice_AllVecs(const char *)");
  const vecInfo = lib.func("void *ngGet_Vec_Info(const char *)");
  init(
    callback(SendChar, on.line),
    callback(SendStat, on.status),
    callback(ControlledExit, on.exit),
    null,
    null,
    // Its flag is true when the thread is not running.
    callback(BGThreadRunning, (ended: boolean) => ended && on.finished()),
    null,
  );
  return {
    command: lib.func("int ngSpice_Command(const char *)") as (command: string) => number,
    /** In another thread: a deck that takes for ever to read must not keep the worker from seeing the hub go. */
    circuit: (lines: readonly string[]) => promisify(circ.async)([...lines, null]) as Promise<number>,
    currentPlot: lib.func("const char *ngSpice_CurPlot()") as () => string | null,
    plots: () => texts(allPlots()),
    vectorNames: (plot: string) => texts(allVecs(plot)),
    /** Null when there is no such vector, or it holds nothing. */
    vector(name: string): { re: Float64Array; im: Float64Array | null } | null {
      const found = vecInfo(name);
      if (!found) return null;
      const { v_realdata: real, v_compdata: complex, v_length: length } = koffi.decode(found, vectorInfo);
      if (length <= 0) return null;
      if (real) return { re: doubles(real, length), im: null };
      if (!complex) return null;
      const pairs = doubles(complex, 2 * length);
      const part = (first: number) => new Float64Array(length).map((_, i) => pairs[2 * i + first]!);
      return { re: part(0), im: part(1) };
    },
  };
}

export type Ngspice = ReturnType<typeof loadNgspice>;

const callback = <First>(type: typeof SendChar, hear: (first: First) => unknown) =>
  koffi.register((first: First) => {
    hear(first);
    return 0;
  }, type);

const doubles = (pointer: unknown, count: number): Float64Array =>
  koffi.decode(pointer, koffi.array("double", count, "Typed"));

/** A list of texts that ends with a null. */
function texts(list: unknown): string[] {
  const all: string[] = [];
  while (list && all.length < MAX_NAMES) {
    const text: string | null = koffi.decode(list, all.length * koffi.sizeof("void *"), "const char *");
    if (text === null) break;
    all.push(text);
  }
  return all;
}
