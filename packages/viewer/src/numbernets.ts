// KiCad 10 writes a net's name wherever KiCad 9 wrote its number, and no table of nets. This makes the one form of the
// other, so that the viewer reads one form only. All places here are string indices, not byte offsets.
import { atomValue, CheckedText, ListFault, skipBlank, tokenEnd } from "@gavrovesk/protocol/kicad/lists";

/** Every net table begins so, and it stands before the items: the search ends early and nothing is parsed. */
const NET_TABLE = /^(?:\t| {2})\(net 0 ""\)\r?$/m;

/** A board with numbered nets and their table. Any other text comes back as it is. */
export function numberNets(text: string): string {
  if (NET_TABLE.test(text)) return text;
  let source: CheckedText;
  try {
    source = new CheckedText(text);
  } catch (error) {
    if (error instanceof ListFault) return text;
    throw error;
  }
  const root = listAt(text, 0, source.starts[0]!, source.ends[0]!);
  const top = inside(source, root).lists;
  const anchor = top.find(({ name }) => name === "setup") ?? top.find(({ name }) => name === "layers");
  if (!anchor || top.some(({ name }) => name === "net")) return text;

  const numbers = new Map([["", 0]]);
  const splices = references(source, top).map(({ from, to, net, holder }) => {
    if (!numbers.has(net)) numbers.set(net, numbers.size);
    const number = numbers.get(net);
    if (holder === "pad") return { from, to, put: `(net ${number} ${quoteSexpr(net)})` };
    return { from, to, put: holder === "zone" ? `(net ${number}) (net_name ${quoteSexpr(net)})` : `(net ${number})` };
  });
  if (splices.length === 0) return text;
  const table = [...numbers].map(([net, number]) => `\n\t(net ${number} ${quoteSexpr(net)})`).join("");
  splices.push({ from: anchor.to, to: anchor.to, put: table });
  splices.sort((a, b) => a.from - b.from || a.to - b.to);
  const pieces = splices.flatMap(({ from, put }, i) => [text.slice(splices[i - 1]?.to ?? 0, from), put]);
  return pieces.join("") + text.slice(splices.at(-1)!.to);
}

export const quoteSexpr = (text: string): string => `"${text.replace(/[\\"]/g, "\\$&").replaceAll("\n", "\\n")}"`;

interface List {
  name: string;
  number: number;
  from: number;
  afterName: number;
  to: number;
}

function listAt(text: string, number: number, from: number, to: number): List {
  const first = skipBlank(text, from + 1);
  const afterName = tokenEnd(text, first);
  return { name: text.slice(first, afterName), number, from, afterName, to };
}

function inside(source: CheckedText, list: List): { lists: List[]; atoms: string[] } {
  const found = { lists: [] as List[], atoms: [] as string[] };
  source.readInside(list.number, list.afterName, {
    list: (number, from, to) => found.lists.push(listAt(source.text, number, from, to)),
    atom: (from, to, quoted) => found.atoms.push(atomValue(source.text, from, to, quoted)),
  });
  return found;
}

/** The `net` lists that hold a name alone, in text order, each with the name of the list that holds it. */
function references(source: CheckedText, top: List[]): { from: number; to: number; net: string; holder: string }[] {
  const found = [];
  const netList = /\(\s*net[\s"]/g;
  let nextNet = -1;
  const open = top.toReversed().map((list) => ({ list, holder: "" }));
  for (let next = open.pop(); next; next = open.pop()) {
    const { list, holder } = next;
    if (nextNet < list.from) {
      netList.lastIndex = list.from;
      nextNet = netList.exec(source.text)?.index ?? Number.POSITIVE_INFINITY;
    }
    if (nextNet >= list.to) continue;
    const { lists, atoms } = inside(source, list);
    if (list.name !== "net") for (const inner of lists.reverse()) open.push({ list: inner, holder: list.name });
    else if (atoms.length === 1) found.push({ from: list.from, to: list.to, net: atoms[0]!, holder });
  }
  return found;
}
