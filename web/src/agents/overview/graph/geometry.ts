import type { Department } from '@norv/shared/records/project';
import { clampZoom, type Point, type Size, type View, type ZoomLimits } from '../stage/view.ts';

/** Hues for the top-level departments, in their order. */
const GRAPH_HUES = [225, 335, 115, 260, 200, 355, 245, 90] as const;

export function departmentHue(id: string | undefined, rootDepartments: readonly Department[]): number {
  const place = rootDepartments.findIndex((department) => department.id === id);
  return GRAPH_HUES[Math.max(0, place) % GRAPH_HUES.length] ?? GRAPH_HUES[0];
}

export function graphColor(hue: number, alpha: number): string {
  return `oklch(0.62 0.11 ${hue} / ${alpha})`;
}

/** Rounds to tenths of a pixel, which keeps SVG paths short. */
export function round(value: number): number {
  return Math.round(value * 10) / 10;
}

const MAX_BEND = 90;

/** The curved line between two agents that work together. It is the same curve, whichever agent comes first. */
export function graphLinkPath(a: Point, b: Point): string {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const length = Math.hypot(dx, dy) || 1;
  const bend = Math.min(MAX_BEND, 0.35 * length) * (b.x < a.x ? -1 : 1);
  const x = (a.x + b.x) / 2 - (dy / length) * bend;
  const y = (a.y + b.y) / 2 + (dx / length) * bend;
  return `M${round(a.x)},${round(a.y)}Q${round(x)},${round(y)} ${round(b.x)},${round(b.y)}`;
}

export interface Box extends Point, Size {}

/** The smallest box around the points, or null without points. */
export function boxAround(points: readonly Point[]): Box | null {
  if (points.length === 0) return null;
  const xs = points.map(({ x }) => x);
  const ys = points.map(({ y }) => y);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

/** Limits for the scale when fitting the view automatically. */
const FIT_LIMITS: ZoomLimits = [0.3, 1.6];
/** Margin around the outermost agents. The bottom one is larger, because the names stand below the agents. */
const MARGIN = { side: 90, top: 80, bottom: 150 };

/** Computes the view that shows all points. */
export function fitPoints(points: readonly Point[], stage: Size): View | null {
  const box = boxAround(points);
  if (!box) return null;
  const width = box.width + 2 * MARGIN.side;
  const height = box.height + MARGIN.top + MARGIN.bottom;
  const k = clampZoom(Math.min(stage.width / width, stage.height / height), FIT_LIMITS);
  return {
    x: stage.width / 2 - (box.x - MARGIN.side + width / 2) * k,
    y: stage.height / 2 - (box.y - MARGIN.top + height / 2) * k,
    k,
  };
}
