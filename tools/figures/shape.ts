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

/** An ellipse. With a `power` above 2 it looks more like a box. */
export const ellipse =
  (cx: number, cy: number, rx: number, ry: number, power = 2): Shape =>
  (x, y) => {
    const [u, v] = [Math.abs(x - cx) / rx, Math.abs(y - cy) / ry];
    const size = (u ** power + v ** power) ** (1 / power);
    if (size < 1e-6) return -Math.min(rx, ry);
    const steep = Math.hypot((u / size) ** (power - 1) / rx, (v / size) ** (power - 1) / ry);
    return (size - 1) / steep;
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

/** A smooth line through points, each with the line's radius there. */
export function curve(...points: readonly (readonly [x: number, y: number, r: number])[]): Shape {
  const at = (n: number) => points[Math.min(points.length - 1, Math.max(0, n))] ?? [0, 0, 0];
  const between = (n: number, t: number, part: 0 | 1 | 2) => {
    const [a, b, c, d] = [at(n - 1)[part], at(n)[part], at(n + 1)[part], at(n + 2)[part]];
    return b + (t / 2) * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
  };
  const steps = 12;
  const line = points.slice(1).flatMap((_, n) =>
    Array.from({ length: steps }, (_, step) => {
      const end = (t: number) => [between(n, t, 0), between(n, t, 1), between(n, t, 2)] as const;
      return stroke(...end(step / steps), ...end((step + 1) / steps));
    }),
  );
  return (x, y) => Math.min(...line.map((piece) => piece(x, y)));
}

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

/** Goes from 0 to 1 between two values, gently at both ends. */
export function smooth(from: number, to: number, value: number): number {
  const t = Math.min(1, Math.max(0, (value - from) / (to - from)));
  return t * t * (3 - 2 * t);
}

/** The smaller of two numbers, with a smooth passage between them. */
function softMin(a: number, b: number, k: number): number {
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
