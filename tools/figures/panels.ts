import type { Point, Surface } from './surface.ts';

/** The front or the back of a body: a piece of cloth with its own points. */
export interface Panel {
  /** Which points of the surface it consists of. */
  points: number[];
  triangles: number[];
  /** Where each point lies on the flat cloth, in rig units. */
  cloth: [number, number][];
}

/** Cuts a surface along its rim into two pieces and lays them flat, as they were before they were sewn together. */
export function cutPanels(surface: Surface): [front: Panel, back: Panel] {
  const front: number[] = [];
  const back: number[] = [];
  for (let t = 0; t < surface.triangles.length; t += 3) {
    const triangle = surface.triangles.slice(t, t + 3);
    const depth = triangle.reduce((sum, point) => sum + (surface.points[point]?.[2] ?? 0), 0);
    (depth >= 0 ? front : back).push(...triangle);
  }
  return [flatten(surface.points, front), flatten(surface.points, back)];
}

/** Pulls the points apart in the plane until their distances are those that they have on the body. */
function flatten(all: Point[], triangles: number[]): Panel {
  const points = [...new Set(triangles)];
  const position = new Map(points.map((point, n) => [point, n]));
  const local = triangles.map((point) => position.get(point) ?? 0);
  const at = (n: number): Point => all[points[n] ?? 0] ?? [0, 0, 0];
  const cloth = points.map((_, n): [number, number] => [at(n)[0] * 1.2, at(n)[1] * 1.2]);

  const edges = new Map<number, [number, number, number]>();
  local.forEach((from, corner) => {
    const to = local[corner % 3 === 2 ? corner - 2 : corner + 1] ?? 0;
    const [a, b] = from < to ? [from, to] : [to, from];
    const [p, q] = [at(a), at(b)];
    edges.set(a * points.length + b, [a, b, Math.hypot(p[0] - q[0], p[1] - q[1], p[2] - q[2])]);
  });
  const list = [...edges.values()];
  for (let round = 0; round < 400; round++) {
    for (const [a, b, length] of list) {
      const [p, q] = [cloth[a], cloth[b]];
      if (!p || !q) continue;
      const [dx, dy] = [q[0] - p[0], q[1] - p[1]];
      const pull = (0.5 * (Math.hypot(dx, dy) - length)) / (Math.hypot(dx, dy) || 1);
      p[0] += dx * pull;
      p[1] += dy * pull;
      q[0] -= dx * pull;
      q[1] -= dy * pull;
    }
  }
  return { points, triangles: local, cloth };
}
