/** A body in space: negative inside, near its surface roughly the distance to it. */
export type Solid = (x: number, y: number, z: number) => number;
export type Point = [x: number, y: number, z: number];

export interface Surface {
  points: Point[];
  normals: Point[];
  /** Three corners per triangle, counter-clockwise from outside. */
  triangles: number[];
}

/**
 * Covers a solid with a dense and even mesh of triangles with edges of about `cell`. Where the solid is symmetrical to
 * the plane z = 0, a row of points lies exactly on it.
 */
export function meshOf(solid: Solid, cell: number, reach: Point): Surface {
  const counts = reach.map((r) => 2 * Math.ceil(r / cell) + 3) as Point;
  const [nx, ny, nz] = counts;
  const corner = (i: number, n: number) => (i - (n - 1) / 2) * cell;
  // y has its middle at half the height; x and z at 0. With an even number of corners along z a cell spans z = 0.
  const at = (i: number, j: number, k: number): Point => [
    corner(i, nx),
    corner(j, ny) + 0.95,
    (k - (nz - 2) / 2) * cell,
  ];
  const values = new Float32Array(nx * ny * nz);
  const index = (i: number, j: number, k: number) => (k * ny + j) * nx + i;
  for (let k = 0; k < nz; k++)
    for (let j = 0; j < ny; j++) for (let i = 0; i < nx; i++) values[index(i, j, k)] = solid(...at(i, j, k));

  const points: Point[] = [];
  const pointOf = new Int32Array(values.length).fill(-1);
  for (let k = 0; k < nz - 1; k++) {
    for (let j = 0; j < ny - 1; j++) {
      for (let i = 0; i < nx - 1; i++) {
        const point = crossing(values, index, i, j, k);
        if (!point) continue;
        const origin = at(i, j, k);
        pointOf[index(i, j, k)] = points.length;
        points.push([origin[0] + point[0] * cell, origin[1] + point[1] * cell, origin[2] + point[2] * cell]);
      }
    }
  }

  const quads: number[][] = [];
  const inside = (i: number, j: number, k: number) => (values[index(i, j, k)] ?? 1) < 0;
  const cellPoint = (i: number, j: number, k: number) => pointOf[index(i, j, k)] ?? -1;
  for (let k = 1; k < nz - 1; k++) {
    for (let j = 1; j < ny - 1; j++) {
      for (let i = 1; i < nx - 1; i++) {
        const here = inside(i, j, k);
        const around: [boolean, number[]][] = [
          [
            inside(i + 1, j, k),
            [cellPoint(i, j - 1, k - 1), cellPoint(i, j, k - 1), cellPoint(i, j, k), cellPoint(i, j - 1, k)],
          ],
          [
            inside(i, j + 1, k),
            [cellPoint(i - 1, j, k - 1), cellPoint(i - 1, j, k), cellPoint(i, j, k), cellPoint(i, j, k - 1)],
          ],
          [
            inside(i, j, k + 1),
            [cellPoint(i - 1, j - 1, k), cellPoint(i, j - 1, k), cellPoint(i, j, k), cellPoint(i - 1, j, k)],
          ],
        ];
        for (const [there, quad] of around) if (here !== there) quads.push(here ? quad : quad.reverse());
      }
    }
  }
  relax(points, quads, solid, cell);
  return { points, normals: points.map((p) => normalAt(solid, p)), triangles: split(quads, points) };
}

/** Unit vector that points away from the solid. */
export function normalAt(solid: Solid, [x, y, z]: Point): Point {
  const e = 0.002;
  const n: Point = [
    solid(x + e, y, z) - solid(x - e, y, z),
    solid(x, y + e, z) - solid(x, y - e, z),
    solid(x, y, z + e) - solid(x, y, z - e),
  ];
  const length = Math.hypot(...n) || 1;
  return [n[0] / length, n[1] / length, n[2] / length];
}

/** Mean of the points where the surface crosses the edges of a cell, or null. */
function crossing(
  values: Float32Array,
  index: (i: number, j: number, k: number) => number,
  i: number,
  j: number,
  k: number,
): Point | null {
  const sum: Point = [0, 0, 0];
  let count = 0;
  for (const [a, b] of EDGES) {
    const from = values[index(i + a[0], j + a[1], k + a[2])] ?? 0;
    const to = values[index(i + b[0], j + b[1], k + b[2])] ?? 0;
    if (from < 0 === to < 0) continue;
    const t = from / (from - to);
    for (const axis of [0, 1, 2] as const) sum[axis] += a[axis] + t * (b[axis] - a[axis]);
    count++;
  }
  return count > 0 ? [sum[0] / count, sum[1] / count, sum[2] / count] : null;
}

const EDGES: [Point, Point][] = [];
for (const axis of [0, 1, 2]) {
  for (const u of [0, 1]) {
    for (const v of [0, 1]) {
      const from: number[] = [u, v];
      const to: number[] = [u, v];
      from.splice(axis, 0, 0);
      to.splice(axis, 0, 1);
      EDGES.push([from as Point, to as Point]);
    }
  }
}

/** Spreads the points evenly and puts them exactly on the surface. */
function relax(points: Point[], quads: number[][], solid: Solid, cell: number): void {
  const neighbours = points.map(() => new Set<number>());
  for (const quad of quads) {
    quad.forEach((point, corner) => {
      const next = quad[(corner + 1) % 4] ?? 0;
      neighbours[point]?.add(next);
      neighbours[next]?.add(point);
    });
  }
  const seam = points.map(([, , z]) => Math.abs(z) < cell * 0.02);
  for (let round = 0; round < 12; round++) {
    const means = points.map((_, n): Point => {
      const sum: Point = [0, 0, 0];
      const around = [...(neighbours[n] ?? [])].filter((m) => !seam[n] || seam[m]);
      for (const m of around) for (const axis of [0, 1, 2] as const) sum[axis] += points[m]?.[axis] ?? 0;
      return [sum[0] / around.length, sum[1] / around.length, sum[2] / around.length];
    });
    points.forEach((point, n) => {
      const mean = means[n] ?? point;
      for (const axis of [0, 1, 2] as const) point[axis] += 0.6 * (mean[axis] - point[axis]);
      for (let step = 0; step < 3; step++) {
        const normal = normalAt(solid, point);
        const distance = Math.min(cell, Math.max(-cell, slopeCorrected(solid, point, normal)));
        for (const axis of [0, 1, 2] as const) point[axis] -= distance * normal[axis];
      }
      if (seam[n]) point[2] = 0;
    });
  }
}

function slopeCorrected(solid: Solid, [x, y, z]: Point, [nx, ny, nz]: Point): number {
  const e = 0.002;
  const here = solid(x, y, z);
  const slope =
    (solid(x + e * nx, y + e * ny, z + e * nz) - solid(x - e * nx, y - e * ny, z - e * nz)) / (2 * e);
  return here / Math.max(0.2, slope);
}

/** Divides each quad along its shorter diagonal. */
function split(quads: number[][], points: Point[]): number[] {
  const length = (a: number, b: number) => {
    const [p, q] = [points[a], points[b]];
    return p && q ? Math.hypot(p[0] - q[0], p[1] - q[1], p[2] - q[2]) : 0;
  };
  return quads.flatMap(([a = 0, b = 0, c = 0, d = 0]) =>
    length(a, c) < length(b, d) ? [a, b, c, a, c, d] : [a, b, d, b, c, d],
  );
}
