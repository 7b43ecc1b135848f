// What a comment is attached to.

import type { CommentAnchor } from "@gavrovesk/protocol/events";
import { severalNets, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type DesignIndex, netByAlias, partPin } from "../lib/design-index.js";

/** The net that an anchor stands on now. KiCad renames a net that it named after a pin; the comment follows its pin. */
export function anchorNet({ net, via }: CommentAnchor, index: DesignIndex | null): string | null {
  if (!net) return null;
  if (!index || index.nets.has(net) || !via) return net;
  return index.pinNet.get(via) ?? net;
}

export function anchorText({ ref, pin, net }: CommentAnchor): string {
  if (ref) return pin ? `${ref}.${pin}` : ref;
  return net ? `net ${unescapeNet(net)}` : "the design";
}

/** The part, pin or net that a person typed, also in small letters. */
export function typedAnchor(index: DesignIndex | null, text: string): CommentAnchor | null {
  if (!index) return null;
  const net = netByAlias(index, text);
  const found = partPin(index, text) ?? (net === null ? null : { net });
  const several = index.aliases.get(text.trim())?.map((name) => ({ name }));
  if (!found && several) throw new Error(severalNets(text.trim(), several));
  const upper = text.toUpperCase();
  return found ?? (upper === text ? null : typedAnchor(index, upper));
}
