import type { Shape } from './shape.ts';

/** A height over the plane; zero on the outline, negative beyond it, smooth all over. */
export type Field = (x: number, y: number) => number;

const STEP = 0.01;
const EDGE = 0.16;
const COLUMNS = Math.round((1.9 + 2 * EDGE) / STEP) + 1;

/**
 * Fills an outline as stuffing fills a cushion: the square of its thickness solves Poisson's equation, so a strip gets
 * a round cross-section, a disc becomes a flattened ball, and no shape gets a crease. Covers x from -0.95 to 0.95 and
 * y from 0 to 1.9.
 */
export function fillCushion(outline: Shape): Field {
  const size = COLUMNS;
  const distance = new Float64Array(size * size);
  for (let j = 0; j < size; j++) {
    for (let i = 0; i < size; i++)
      distance[j * size + i] = outline(-0.95 - EDGE + i * STEP, -EDGE + j * STEP);
  }
  const height = solve(distance, size);
  extend(height, distance, size);
  return (x, y) => spline(height, size, (x + 0.95 + EDGE) / STEP, (y + EDGE) / STEP);
}

/** Solves for the height inside; the outline may run anywhere between the points of the grid. */
function solve(distance: Float64Array, size: number): Float64Array {
  const inside: number[] = [];
  for (let at = size; at < size * (size - 1); at++) if ((distance[at] ?? 0) < 0) inside.push(at);
  const arms = new Float64Array(inside.length * 4);
  inside.forEach((at, n) => {
    const own = -(distance[at] ?? 0);
    [1, -1, size, -size].forEach((to, arm) => {
      const other = distance[at + to] ?? 0;
      arms[n * 4 + arm] = other > 0 ? Math.max(0.02, own / (own + other)) : 1;
    });
  });

  const height = new Float64Array(distance.length);
  const get = (at: number, arm: number) => (arm === 1 ? (height[at] ?? 0) : 0);
  for (let round = 0; round < 700; round++) {
    for (let n = 0; n < inside.length; n++) {
      const at = inside[n] ?? 0;
      const east = arms[n * 4] ?? 1;
      const west = arms[n * 4 + 1] ?? 1;
      const north = arms[n * 4 + 2] ?? 1;
      const south = arms[n * 4 + 3] ?? 1;
      const sum =
        (get(at + 1, east) / east + get(at - 1, west) / west) / (east + west) +
        (get(at + size, north) / north + get(at - size, south) / south) / (north + south);
      const next = (sum + (STEP * STEP) / 2) / (1 / (east * west) + 1 / (north * south));
      height[at] = (height[at] ?? 0) + 1.94 * (next - (height[at] ?? 0));
    }
  }
  return height;
}

/** Continues the slope at the outline to both sides of it, so that the height passes smoothly through zero. */
function extend(height: Float64Array, distance: Float64Array, size: number): void {
  const slope = new Float64Array(height.length);
  let known = new Uint8Array(height.length);
  distance.forEach((d, at) => {
    if (d > -1.5 * STEP) return;
    slope[at] = (height[at] ?? 0) / -d;
    known[at] = 1;
  });
  for (let layer = 0; layer < EDGE / STEP; layer++) {
    const next = known.slice();
    for (let at = size; at < size * (size - 1); at++) {
      if (known[at]) continue;
      let sum = 0;
      let count = 0;
      for (const to of [1, -1, size, -size, size + 1, size - 1, 1 - size, -1 - size]) {
        if (!known[at + to]) continue;
        sum += slope[at + to] ?? 0;
        count++;
      }
      if (count === 0) continue;
      slope[at] = sum / count;
      next[at] = 1;
    }
    known = next;
  }
  distance.forEach((d, at) => {
    const inner = Math.min(1, Math.max(0, (-d / STEP - 1.5) / 3));
    const edge = known[at] ? (slope[at] ?? 0) * -d : -d;
    height[at] = (height[at] ?? 0) * inner + edge * (1 - inner);
  });
}

/** Cubic B-spline through a grid: smooth up to its curvature. */
function spline(grid: Float64Array, size: number, x: number, y: number): number {
  const i = Math.min(size - 3, Math.max(1, Math.floor(x)));
  const j = Math.min(size - 3, Math.max(1, Math.floor(y)));
  const wx = weights(Math.min(1, Math.max(0, x - i)));
  const wy = weights(Math.min(1, Math.max(0, y - j)));
  let sum = 0;
  for (let b = 0; b < 4; b++) {
    const row = (j + b - 1) * size + i - 1;
    let line = 0;
    for (let a = 0; a < 4; a++) line += (grid[row + a] ?? 0) * (wx[a] ?? 0);
    sum += line * (wy[b] ?? 0);
  }
  return sum;
}

function weights(t: number): [number, number, number, number] {
  const s = 1 - t;
  return [
    (s * s * s) / 6,
    (3 * t * t * t - 6 * t * t + 4) / 6,
    (3 * s * s * s - 6 * s * s + 4) / 6,
    (t * t * t) / 6,
  ];
}
