// Linux can let two files change names in one step, which Node has no call for. So a file that is replaced is still
// there to be looked at afterwards, and nothing that another program saved in the last moment is gone.

const AT_FDCWD = -100;
const RENAME_EXCHANGE = 2;

/** Answers false when the system, the disk or a missing file doesn't allow it. */
type Exchange = (a: string, b: string) => boolean;

let loaded: Promise<Exchange | null> | undefined;

/** Null where there is no such call. */
export function loadExchange(): Promise<Exchange | null> {
  loaded ??= process.platform === "linux" ? load().catch(() => null) : Promise.resolve(null);
  return loaded;
}

async function load(): Promise<Exchange> {
  const { default: koffi } = await import("koffi");
  const renameat2 = koffi.load(null).func("int renameat2(int, const char *, int, const char *, unsigned int)");
  return (a, b) => renameat2(AT_FDCWD, a, AT_FDCWD, b, RENAME_EXCHANGE) === 0;
}
