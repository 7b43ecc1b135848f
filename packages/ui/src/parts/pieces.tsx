// Small pieces that show a part, wherever it is shown.

import { liesOutside, sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { runsOf } from "@gavrovesk/viewer/text/markup";
import type { ReactNode } from "react";
import { Breakable, classes, Icon, NetChip, WebLink, webAddress } from "../kit.js";
import { isRealNet } from "../lib/design-index.js";
import { svgDataUrl } from "../lib/text.js";
import { supplierUrl } from "./hits.js";
import type { Mark } from "./marks.js";
import "./parts.css";

const GLYPHS = { ok: "ok", warn: "warning", bad: "notDone" } as const;

export function HealthMark({ mark: { tone, title } }: { mark: Mark }) {
  return (
    <span className="mark" role="img" aria-label={title} title={title}>
      <Icon c={GLYPHS[tone]} className={tone} />
    </span>
  );
}

/** The cells of `count` columns, which stay empty without marks. */
export function HealthCells({ marks, count }: { marks: readonly Mark[] | null | undefined; count: number }) {
  if (!marks) return <td className="mark" colSpan={count} />;
  return marks.map((mark, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the columns are fixed
    <td key={at} className="mark">
      <HealthMark mark={mark} />
    </td>
  ));
}

const CANDIDATE_COLUMNS = { Sym: "Symbol", Fp: "Footprint", "3D": "3D model" };

/** `titles`: the columns' tooltips by their heads. */
export function HealthHeads({ titles = CANDIDATE_COLUMNS }: { titles?: Record<string, string> }) {
  return Object.entries(titles).map(([head, title]) => (
    <th key={head} className="mark" title={title}>
      {head}
    </th>
  ));
}

/** A text with names as KiCad draws them: a bar over HOLD for ~{HOLD}, and a lowered 1 for IO_{1}. */
export function DrawnText({ text }: { text: string }) {
  const runs = runsOf(text);
  if (runs.length === 1 && runs[0]!.text === text) return text;
  // One element, as it may stand in a row of others.
  return (
    <span>
      {runs.map(({ text, overbar, script }, at) => {
        const Script = script === "_" ? "sub" : script === "^" ? "sup" : "span";
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: they are made of the text alone
          <Script key={at} className={classes("drawn", overbar && "overbar")}>
            {text}
          </Script>
        );
      })}
    </span>
  );
}

/** A row of a `.props` list; nothing without a value. */
export function Fact({ name, mono, children }: { name: string; mono?: boolean; children: ReactNode }) {
  if (!children) return null;
  return (
    <>
      <dt>
        <Breakable text={name} />
      </dt>
      <dd className={mono ? "mono" : undefined}>{children}</dd>
    </>
  );
}

/** The sheets that something is drawn on. The Schematic stage has none from outside the project's folder. */
export function SheetFact({ files }: { files: readonly string[] }) {
  const isAway = files.length > 0 && files.every(liesOutside);
  return (
    <Fact name={files.length > 1 ? "Sheets" : "Sheet"}>
      {isAway ? (
        <>
          <Breakable text={files.join(", ")} /> · outside the project’s folder, so not shown
        </>
      ) : (
        sheetLabels(files).join(", ")
      )}
    </Fact>
  );
}

/** What is no web address shows as `plain`, without a link. */
export function OutLink({ href, plain, children }: { href: string | null; plain?: string; children: string }) {
  if (!webAddress(href)) return plain ?? children;
  return (
    <WebLink href={href} className="link">
      {children}
      <Icon c="web" size={11} />
    </WebLink>
  );
}

export function SupplierField({ name, value }: { name: string; value: string | null }) {
  return <Fact name={name}>{value && <OutLink href={supplierUrl(name, value)}>{value}</OutLink>}</Fact>;
}

export function PinNet({ net }: { net: string | null }) {
  return isRealNet(net) ? <NetChip name={net} /> : <span className="faint">—</span>;
}

export interface Pictures {
  symbol: string | null;
  footprint: string | null;
}

export function Previews({ symbol, footprint }: Pictures) {
  if (!symbol && !footprint) return null;
  return (
    <div className="previews">
      <Picture kind="symbol" svg={symbol} caption="Symbol" />
      <Picture kind="footprint" svg={footprint} caption="Footprint" />
    </div>
  );
}

interface PictureProps {
  kind: keyof Pictures;
  svg: string | null;
  caption: string;
  alt?: string;
  title?: string;
}

/** Always an image, never markup in the page: KiCad drew it from a file that came with a project. */
export function Picture({ kind, svg, caption, alt = "", title }: PictureProps) {
  if (!svg) return null;
  return (
    <figure>
      <img className={kind} src={svgDataUrl(svg)} alt={alt} title={title} />
      <figcaption className="cut" title={caption}>
        {caption}
      </figcaption>
    </figure>
  );
}

/** Nothing while KiCad does not have the board open. */
export function ShowInKicad({ title, onClick }: { title: string; onClick: (() => void) | undefined }) {
  if (!onClick) return null;
  return (
    <button type="button" className="button sm" title={title} onClick={() => onClick()}>
      <Icon c="showInKicad" />
      Show in KiCad
    </button>
  );
}
