// KiCad's names have no blanks, so a narrow column would break them anywhere.

import { Fragment } from "react";

/** A name that may break behind its sheet, its library or an underscore. */
export function Breakable({ text }: { text: string }) {
  return (
    <span>
      {text.split(/(?<=[^/][/:_])(?=.{3})/).map((piece, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text never move
        <Fragment key={at}>
          {at > 0 && <wbr />}
          {piece}
        </Fragment>
      ))}
    </span>
  );
}
