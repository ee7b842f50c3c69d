/** The position and scale of a stage's content: its origin in pixels, and the scale. */
export interface View {
  x: number;
  y: number;
  k: number;
}

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

/** The smallest and the largest scale. */
export type ZoomLimits = readonly [min: number, max: number];

export function clampZoom(k: number, [min, max]: ZoomLimits): number {
  return Math.min(max, Math.max(min, k));
}

/** Returns the view after zooming by a factor. The point `around` keeps its position. */
export function zoomView(view: View, factor: number, around: Point, limits: ZoomLimits): View {
  const k = clampZoom(view.k * factor, limits);
  const ratio = k / view.k;
  return {
    x: around.x - (around.x - view.x) * ratio,
    y: around.y - (around.y - view.y) * ratio,
    k,
  };
}
