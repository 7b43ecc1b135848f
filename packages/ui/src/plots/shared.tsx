// What the charts have in common.

import type { Point } from "@gavrovesk/protocol/point";
import { type PointerEvent, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { classes } from "../kit.js";
import "./plots.css";

/** Given a `cursor`, also null, the parent owns it, and several charts can follow one. */
export interface SharedCursor {
  cursor?: number | null;
  onCursor?(value: number | null): void;
}

export const NARROWEST = 160;
/** Round a round chart, for its labels. */
const RIM_ROOM = 22;

export function useWidth(start: number) {
  const ref = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(start);
  useLayoutEffect(() => {
    const element = ref.current!;
    const sizes = new ResizeObserver(() => setWidth(Math.floor(element.clientWidth)));
    sizes.observe(element);
    setWidth(Math.floor(element.clientWidth));
    return () => sizes.disconnect();
  }, []);
  return [ref, Math.max(NARROWEST, width)] as const;
}

/** In the pixels of the picture that the event's element is, or lies in. */
export function pointerAt({ currentTarget, clientX, clientY }: PointerEvent<SVGElement>): Point {
  const { left, top } = (currentTarget.ownerSVGElement ?? currentTarget).getBoundingClientRect();
  return [clientX - left, clientY - top];
}

export function Key({ color, dashed }: { color: string | undefined; dashed?: boolean | undefined }) {
  return <span className={classes("key", dashed && "dashed")} style={{ color }} />;
}

export const anchorAt = (x: number) => (x > 0.2 ? "start" : x < -0.2 ? "end" : "middle");

export function useDisc(size: number) {
  const [ref, width] = useWidth(size);
  const side = Math.max(NARROWEST, Math.min(size, width));
  return { ref, side, centre: side / 2, rim: side / 2 - RIM_ROOM };
}

interface DiscProps {
  disc: ReturnType<typeof useDisc>;
  title: string;
  grid: ReactNode;
  readout: string;
  curves: readonly { id: string; label: string; color: string }[];
  /** From the centre, in radii of the rim and with y downwards; null when the pointer has left. */
  onPointer(at: Point | null): void;
  children: ReactNode;
}

/** A round chart with its readout and its legend. */
export function Disc({
  disc: { ref, side, centre, rim },
  title,
  grid,
  readout,
  curves,
  onPointer,
  children,
}: DiscProps) {
  const move = (event: PointerEvent<SVGElement>) => {
    const [x, y] = pointerAt(event);
    onPointer([(x - centre) / rim, (y - centre) / rim]);
  };
  return (
    <div className="plot round" ref={ref}>
      <svg
        width={side}
        height={side}
        role="img"
        aria-label={title}
        onPointerMove={move}
        onPointerLeave={() => onPointer(null)}
      >
        <circle className="disc" cx={centre} cy={centre} r={rim} />
        <g className="rules">{grid}</g>
        <circle className="rim" cx={centre} cy={centre} r={rim} />
        {children}
      </svg>
      <p className="reading">{readout}</p>
      {curves.length > 1 && (
        <div className="legend">
          {curves.map(({ id, label, color }) => (
            <span key={id}>
              <Key color={color} />
              {label}
            </span>
          ))}
        </div>
      )}
    </div>
  );
}
