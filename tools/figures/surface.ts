/** A body in space: negative inside, near its surface roughly the distance to it. */
export type Solid = (x: number, y: number, z: number) => number;
export type Point = [x: number, y: number, z: number];

export interface Surface {
  points: Point[];
  normals: Point[];
  /** Three corners per triangle, counter-clockwise from outside. */
  triangles: number[];
}

/** A plane of constant x or y on which a row of points lies, so that the mesh can be drawn apart along it. */
export interface Parting {
  axis: 0 | 1;
  at: number;
}

/**
 * Covers a solid with a dense and even mesh of triangles with edges of about `cell`. A row of points lies on the plane
 * z = 0, and one on the parting, which the solid has to cross at a right angle.
 */
export function meshOf(solid: Solid, cell: number, parting?: Parting): Surface {
  const [nx, ny, nz] = REACH.map((reach) => 2 * Math.ceil(reach / cell) + 6) as Point;
  // The corners stand half a cell beside the planes, so that the points between them lie there.
  const start = (middle: number, count: number, axis: number) => {
    const row = parting?.axis === axis ? parting.at : 0;
    return row + (Math.round((middle - row) / cell) - (count - 1) / 2) * cell;
  };
  const [x0, y0, z0] = [start(0, nx, 0), start(0.95, ny, 1), start(0, nz, 2)];
  const at = (i: number, j: number, k: number): Point => [x0 + i * cell, y0 + j * cell, z0 + k * cell];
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
  relax(points, quads, solid, cell, parting);
  return { points, normals: points.map((p) => normalAt(solid, p)), triangles: split(quads, points) };
}

/** Half the width and depth of the largest solid, and its height, halved. */
const REACH: Point = [0.95, 1, 0.8];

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
function relax(points: Point[], quads: number[][], solid: Solid, cell: number, parting?: Parting): void {
  const neighbours = points.map(() => new Set<number>());
  for (const quad of quads) {
    quad.forEach((point, corner) => {
      const next = quad[(corner + 1) % 4] ?? 0;
      neighbours[point]?.add(next);
      neighbours[next]?.add(point);
    });
  }
  // Points on one of the two planes stay on it.
  const onRim = points.map(([, , z]) => Math.abs(z) < cell * 0.02);
  const onParting = points.map(
    (p) => parting !== undefined && Math.abs(p[parting.axis] - parting.at) < cell / 2,
  );
  for (let round = 0; round < 12; round++) {
    const means = points.map((_, n): Point => {
      const sum: Point = [0, 0, 0];
      const around = [...(neighbours[n] ?? [])].filter((m) => !onRim[n] || onRim[m]);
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
      if (onRim[n]) point[2] = 0;
      if (parting && onParting[n]) point[parting.axis] = parting.at;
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
