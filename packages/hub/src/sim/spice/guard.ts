// The last reading of a deck before ngspice gets it. Model files come from strangers, and ngspice has many ways in
// which a deck runs a program or writes a file. It tests prefixes (".controls" is ".control") and has its own ideas of
// a comment, so this looks at raw lines and errs on the wide side. All of it was seen in ngspice 44 and 47.

const DROPPED = [
  // "*# command". A line that begins with "$", ";" and the like is made one that begins with "*" first.
  /^\W*#/,
  // A circuit whose title is this is a script of commands; ".title" would put one there.
  /^\W*ng_script|^[^\w*]*\.title/i,
];
/** What follows it would be a new circuit, with a title of its own. */
const END = /^[^\w*]*\.end(?![\w])/i;
/** Cards that run commands or open files: ".meas" writes over the file that the option measoutfile names. */
const UNFOLLOWED = /^[^\w*$;]*(\.(?:control|inc|lib|meas|snd)\w*)/i;
const SECTION = /^\s*\.lib\s+[\w-]+\s*$/i;
const RUNS_CODE = /\b(d_process|d_cosim)/i;
/** A numerical device's "output" card writes files wherever it says, by a word that may be cut short. */
const WRITES_FILES = /(?:^\s*\.model.*\b|(?=measoutfile))(numd|nbjt|numos|measoutfile)/is;
/** Parameters are put into a card as text, so one in its word, or in a model's name or type, could spell anything. */
const SPELT = /^\s*(?:\.[^\s=]*[{']|\.model\S*[\s(),=]+(?:[^\s(),=]+[\s(),=]+)?[^\s(),=]*[{'"])/i;

export const linesOf = (text: string): string[] => text.split(/\r\n|\r|\n/);

/** A card's lines: its first, and the continuation lines with any comments between them. */
export function cardLines(lines: readonly string[]): string[][] {
  const cards: string[][] = [];
  let open = -1;
  for (const line of lines) {
    const continues = open >= 0 && !isRemark(line) && (/^\s*\+/.test(line) || /\\\\\s*$/.test(cards[open]!.at(-1)!));
    if (continues) cards[open]!.push(...cards.splice(open + 1).flat(), line);
    else if (isRemark(line)) cards.push([line]);
    else open = cards.push([line]) - 1;
  }
  return cards;
}

/** The card on one line; empty for a comment. */
export const cardText = (lines: readonly string[], each = (line: string) => line): string =>
  lines
    .filter((line) => !isRemark(line))
    .map((line) => each(line.replace(/^\s*\+|\\\\\s*$/g, "")))
    .join(" ");

/** The deck without the lines that would be commands, and why it must not run all the same. */
export function guardDeck(deck: string): { text: string; refusals: string[] } {
  const lines = linesOf(deck.replaceAll("\0", " ")).filter(
    (line, i, all) => !isCommand(line) && !(END.test(line) && i < all.length - 1),
  );
  const unfollowed = lines.flatMap((line) => (SECTION.test(line) ? [] : (UNFOLLOWED.exec(line)?.[1] ?? [])));
  // With and without comments, whose words could pass for a model's name and type.
  const cards = cardLines(lines).flatMap((card) => [cardText(card), cardText(card, withoutComment)]);
  const named = (pattern: RegExp) => cards.flatMap((card) => pattern.exec(card)?.[1]?.toLowerCase() ?? []);
  const refusals = [
    ...unfollowed.map((word) => `has a ${word.toLowerCase()} card that Vesk does not pass to ngspice`),
    ...named(RUNS_CODE).map((model) => `uses ${model}, a model that runs a program: Vesk does not run it`),
    ...named(WRITES_FILES).map((model) => `uses ${model}, which writes files: Vesk does not run it`),
    ...(cards.some((card) => SPELT.test(card)) ? ["makes a model’s name or type from a parameter: write it out"] : []),
  ];
  return { text: lines.join("\n"), refusals: [...new Set(refusals)] };
}

/**
 * A model for KiCad's own simulator, which has no guard: its commands are made plain comments, and the rest is kept.
 */
export const defused = (model: string): string =>
  model.replace(/[^\r\n]+/g, (line) => (isCommand(line) && !/^\*[ \t]/.test(line) ? `* ${line}` : line));

const isCommand = (line: string) => DROPPED.some((pattern) => pattern.test(line));

const withoutComment = (line: string) => line.replace(/(?:;|\s\$|\/\/).*/s, "");

const isRemark = (line: string) => /^\s*(?:[*$;]|\/\/|$)/.test(line);
