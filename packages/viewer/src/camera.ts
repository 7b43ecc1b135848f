// Where the person looks. Points on the screen are CSS pixels from the canvas's top left corner.

import type { Box } from "@gavrovesk/protocol/box";

export interface XY {
  x: number;
  y: number;
}

/** CSS pixels a millimetre. */
const LEAST_ZOOM = 0.5;
const MOST_ZOOM = 190;

export class Camera {
  /** In mm. */
  center: XY = { x: 0, y: 0 };
  /** CSS pixels a millimetre. */
  zoom = 1;
  width = 0;
  height = 0;

  toScreen({ x, y }: XY): XY {
    return {
      x: (x - this.center.x) * this.zoom + this.width / 2,
      y: (y - this.center.y) * this.zoom + this.height / 2,
    };
  }

  toBoard({ x, y }: XY): XY {
    return {
      x: (x - this.width / 2) / this.zoom + this.center.x,
      y: (y - this.height / 2) / this.zoom + this.center.y,
    };
  }

  /** Moves the centre by a vector in mm. */
  move(dx: number, dy: number): void {
    this.center = { x: this.center.x + dx, y: this.center.y + dy };
  }

  /** What lies under the screen point stays there. */
  zoomAt(factor: number, point: XY): void {
    const held = this.toBoard(point);
    this.zoom = Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, this.zoom * factor));
    const now = this.toBoard(point);
    this.move(held.x - now.x, held.y - now.y);
  }

  show({ x1, y1, x2, y2 }: Box): void {
    this.center = { x: (x1 + x2) / 2, y: (y1 + y2) / 2 };
    // A canvas that is not laid out has no size.
    this.zoom = Math.min(this.width / (x2 - x1), this.height / (y2 - y1)) || this.zoom;
  }
}
