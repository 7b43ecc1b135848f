// A chat's timeline while events are folded into it. Items are only added at the end or replaced in their place, so a
// place once noted stays right.
import type { ThreadItem, ThreadItemOf } from "./state.js";

type Kind = ThreadItem["kind"];

export class Timeline {
  /** Changed in place. */
  readonly items: ThreadItem[];
  readonly #places: Places | null;

  /** Noting the places pays off when many events follow; for a single one a search is quicker. */
  constructor(items: ThreadItem[], notePlaces: boolean) {
    this.items = items;
    this.#places = notePlaces ? new Places(items) : null;
  }

  add(item: ThreadItem): void {
    this.#places?.note(item, this.items.length);
    this.items.push(item);
  }

  /** Replaces the items of a kind by what `change` makes of them. */
  change<K extends Exclude<Kind, "tool">>(kind: K, change: (item: ThreadItemOf<K>) => ThreadItem): void {
    this.#replace(kind, this.#places?.ofKind(kind), change);
  }

  endTools(toolId: string, ok: boolean, { reason, idle }: { reason?: string; idle?: true } = {}): void {
    const end = { state: ok ? ("ok" as const) : ("error" as const), ...(reason && { reason }), ...(idle && { idle }) };
    this.#replace("tool", this.#places?.ofTool(toolId), (tool) => (tool.id === toolId ? { ...tool, ...end } : tool));
  }

  /** Notes that a call has changed the design. */
  toolMade(toolId: string): void {
    this.#replace("tool", this.#places?.ofTool(toolId), (tool) =>
      tool.id === toolId && tool.state === "running" ? { ...tool, made: true } : tool,
    );
  }

  stopTools(): void {
    this.#replace("tool", this.#places?.takeStarted(), (tool) =>
      tool.state === "running" ? { ...tool, state: tool.made ? "ok" : "stopped" } : tool,
    );
  }

  /** The place of the newest item of a kind that passes, or -1. */
  findLast<K extends Exclude<Kind, "tool">>(kind: K, test: (item: ThreadItemOf<K>) => boolean): number {
    const passes = (place: number) => {
      const item = this.items[place]!;
      return item.kind === kind && test(item as ThreadItemOf<K>);
    };
    if (this.#places) return this.#places.ofKind(kind).findLast(passes) ?? -1;
    return this.items.findLastIndex((_, place) => passes(place));
  }

  #replace<K extends Kind>(
    kind: K,
    places: Iterable<number> = this.items.keys(),
    change: (item: ThreadItemOf<K>) => ThreadItem,
  ): void {
    for (const place of places) {
      const item = this.items[place]!;
      if (item.kind === kind) this.items[place] = change(item as ThreadItemOf<K>);
    }
  }
}

/** Where the items of each kind stand, and the agent's tool calls by their id: a chat may hold tens of thousands. */
class Places {
  readonly #kinds = new Map<Kind, number[]>();
  readonly #tools = new Map<string, number[]>();
  /** Tool calls that may still run. */
  #started: number[] = [];

  constructor(items: readonly ThreadItem[]) {
    items.forEach((item, place) => {
      this.note(item, place);
    });
  }

  note(item: ThreadItem, place: number): void {
    if (item.kind === "tool") {
      push(this.#tools, item.id, place);
      if (item.state === "running") this.#started.push(place);
    } else push(this.#kinds, item.kind, place);
  }

  ofKind(kind: Kind): readonly number[] {
    return this.#kinds.get(kind) ?? [];
  }

  ofTool(toolId: string): readonly number[] {
    return this.#tools.get(toolId) ?? [];
  }

  takeStarted(): readonly number[] {
    const started = this.#started;
    this.#started = [];
    return started;
  }
}

function push<Key>(places: Map<Key, number[]>, key: Key, place: number): void {
  const known = places.get(key);
  if (known) known.push(place);
  else places.set(key, [place]);
}
