// KiCad's names have no blanks, so a narrow column would break them anywhere.
// biome-ignore-all lint/suspicious/noArrayIndexKey: the pieces of a text never move

import { Fragment } from "react";

/** A name that breaks behind its sheet or its library, and where that is not enough, behind an underscore. */
export function Breakable({ text }: { text: string }) {
  return (
    <span className="breakable">
      {text.split(/(?<=.[/:])/).map((segment, at) => (
        <span key={at}>
          {segment.split(/(?<=_)(?=.{3})/).map((word, at) => (
            <Fragment key={at}>
              {at > 0 && <wbr />}
              {word}
            </Fragment>
          ))}
        </span>
      ))}
    </span>
  );
}
