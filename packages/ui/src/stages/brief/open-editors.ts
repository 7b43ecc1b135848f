// Which of a section's items are being edited. An editor stays where it was opened, with its texts, when an agent
// answers, moves or removes the item meanwhile, and when the person looks at something else.

import type { ItemMeta } from "@gavrovesk/protocol/wire/documents";
import { useKept } from "../../desk.js";
import { useOnChange } from "../../kit.js";
import { useBrief } from "./context.js";

interface Opened<Item> {
  /** The item as it was then. Its revision is the one that the edit is based on. */
  item: Item;
  /** As it was last seen. */
  last: Item;
  at: number;
  /** What of the item is edited. */
  part: string;
}

export interface Row<Item> {
  /** As it is now, or as it was when it has been removed. */
  item: Item;
  /** Null while no editor is open. */
  opened: Opened<Item> | null;
}

export function useOpenEditors<Item extends ItemMeta & { id: string }>(section: string, items: readonly Item[]) {
  const { editable } = useBrief();
  const [opened, setOpened] = useKept<readonly Opened<Item>[]>(`brief ${section} editors`, []);
  const [adding, setAdding] = useKept(newItem(section), false);
  useOnChange(items, () =>
    setOpened((all) => {
      const news = all.map((one) => ({ ...one, last: items.find(({ id }) => id === one.item.id) ?? one.last }));
      return news.some(({ last }, at) => last !== all[at]!.last) ? news : all;
    }),
  );
  const shown = editable ? opened : [];
  const rows: Row<Item>[] = items.map((item) => ({
    item,
    opened: shown.find((one) => one.item.id === item.id) ?? null,
  }));
  for (const one of shown) {
    if (!items.some(({ id }) => id === one.item.id)) rows.splice(one.at, 0, { item: one.last, opened: one });
  }
  return {
    rows,
    open: (item: Item, part = "") =>
      setOpened((all) => [
        ...all.filter((one) => one.item.id !== item.id),
        { item, last: item, part, at: items.findIndex(({ id }) => id === item.id) },
      ]),
    close: (id: string) => setOpened((all) => all.filter((one) => one.item.id !== id)),
    adding: editable && adding,
    add: () => setAdding(true),
    closeNew: () => setAdding(false),
  };
}

/** The subject that tells whether a new item of the section is being written. */
export const newItem = (section: string): string => `brief new ${section}`;
