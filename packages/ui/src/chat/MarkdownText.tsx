// Markdown with chips and diagrams. Agents repeat text from the web, so none of it is trusted: HTML stays text, only
// web addresses become links, and a picture is a link too, since fetching it would send data out without a click.

import { type ComponentProps, memo, useMemo } from "react";
import Markdown, { type Components } from "react-markdown";
import remarkGfm from "remark-gfm";
import { chipFor, useDesign, WebLink } from "../kit.js";
import { DiagramFigure } from "./DiagramFigure.js";
import { chipLinker, keepPunctuation } from "./markdown/chips.js";

export const MarkdownText = memo(function MarkdownText({ text }: { text: string }) {
  const { index, brief } = useDesign();
  const plugins = useMemo(() => [remarkGfm, () => chipLinker(index, brief), () => keepPunctuation], [index, brief]);
  return (
    <div className="prose">
      <Markdown remarkPlugins={plugins} components={ELEMENTS}>
        {text}
      </Markdown>
    </div>
  );
});

function InlineCode({ children }: ComponentProps<"code">) {
  const { index, brief } = useDesign();
  return (typeof children === "string" && chipFor(index, children, brief)) || <code>{children}</code>;
}

const ELEMENTS: Components = {
  a: ({ href, children }) => <WebLink href={href}>{children}</WebLink>,
  img: ({ src, alt }) => <WebLink href={src}>{alt || src}</WebLink>,
  code: InlineCode,
  pre({ node }) {
    const code = node?.children.find((child) => child.type === "element");
    const text = code?.children.map((child) => (child.type === "text" ? child.value : "")).join("") ?? "";
    if (String(code?.properties.className) === "language-mermaid") return <DiagramFigure text={text.trim()} />;
    return (
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a keyboard must be able to scroll it
      <pre tabIndex={0}>
        <code>{text}</code>
      </pre>
    );
  },
  table: ({ children }) => (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a keyboard must be able to scroll it
    <div className="wide" tabIndex={0}>
      <table className="table dense">{children}</table>
    </div>
  ),
  input: ({ checked }) => <input type="checkbox" aria-label="Done" checked={checked} disabled />,
};
