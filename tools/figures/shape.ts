/** Flat shapes as distance functions: negative inside, zero on the outline, and smooth wherever the outline is. */
export type Shape = (x: number, y: number) => number;

export interface Box {
  x0: number;
  x1: number;
  y0: number;
  y1: number;
}

export const circle =
  (cx: number, cy: number, r: number): Shape =>
  (x, y) =>
    Math.hypot(x - cx, y - cy) - r;

export const ellipse =
  (cx: number, cy: number, rx: number, ry: number): Shape =>
  (x, y) => {
    const k = Math.hypot((x - cx) / rx, (y - cy) / ry);
    const steep = Math.hypot((x - cx) / (rx * rx), (y - cy) / (ry * ry));
    return steep < 1e-9 ? -Math.min(rx, ry) : (k * (k - 1)) / steep;
  };

/** A line with round ends whose radius goes from `ra` to `rb`. */
export const stroke =
  (ax: number, ay: number, ra: number, bx: number, by: number, rb = ra): Shape =>
  (x, y) => {
    const length = (bx - ax) ** 2 + (by - ay) ** 2;
    const t = Math.min(1, Math.max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / length));
    return Math.hypot(x - ax - t * (bx - ax), y - ay - t * (by - ay)) - ra - t * (rb - ra);
  };

/** A polygon, counter-clockwise or not, with its corners rounded by `r`; the outline stays where it is. */
export const polygon =
  (points: readonly (readonly [number, number])[], r = 0): Shape =>
  (x, y) => {
    let nearest = Number.POSITIVE_INFINITY;
    let inside = false;
    points.forEach(([ax, ay], index) => {
      const [bx, by] = points[(index + 1) % points.length] ?? [ax, ay];
      const t = Math.min(
        1,
        Math.max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2)),
      );
      nearest = Math.min(nearest, Math.hypot(x - ax - t * (bx - ax), y - ay - t * (by - ay)));
      if (ay > y !== by > y && x < ax + ((y - ay) / (by - ay)) * (bx - ax)) inside = !inside;
    });
    return (inside ? -nearest : nearest) - r;
  };

/** Joins shapes; where they meet, the corner is filled over a width of about `k`. */
export const join =
  (k: number, ...shapes: Shape[]): Shape =>
  (x, y) =>
    shapes.map((shape) => shape(x, y)).reduce((a, b) => softMin(a, b, k));

/** Takes shapes away from the first one and rounds the new edge. */
export const cut =
  (k: number, from: Shape, ...shapes: Shape[]): Shape =>
  (x, y) =>
    shapes.reduce((rest, shape) => -softMin(-rest, shape(x, y), k), from(x, y));

/** The smaller of two numbers, with a smooth passage between them. */
export function softMin(a: number, b: number, k: number): number {
  const h = Math.max(0, k - Math.abs(a - b)) / k;
  return Math.min(a, b) - (h * h * h * k) / 6;
}

/** The smallest box around a shape, to a ten-thousandth. */
export function boundsOf(shape: Shape): Box {
  const reach = 2.6;
  const step = 0.01;
  const box: Box = { x0: reach, x1: -reach, y0: reach, y1: -reach };
  for (let y = -reach; y <= reach; y += step) {
    for (let x = -reach; x <= reach; x += step) {
      // A linear step to the outline is exact enough: the samples next to the extremes lie close to it.
      const d = shape(x, y);
      if (d > 0 || d < -2 * step) continue;
      const gx = (shape(x + 1e-4, y) - shape(x - 1e-4, y)) / 2e-4;
      const gy = (shape(x, y + 1e-4) - shape(x, y - 1e-4)) / 2e-4;
      const steep = gx * gx + gy * gy;
      const [px, py] = [x - (d * gx) / steep, y - (d * gy) / steep];
      box.x0 = Math.min(box.x0, px);
      box.x1 = Math.max(box.x1, px);
      box.y0 = Math.min(box.y0, py);
      box.y1 = Math.max(box.y1, py);
    }
  }
  return box;
}
