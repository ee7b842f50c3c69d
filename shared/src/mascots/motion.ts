/** Calculates the movements of a figure while it speaks and works, for every client that shows it in 3D. */

/** The state of the call, which determines how the figure moves. */
export type HeadState =
  | 'connecting'
  | 'idle'
  | 'listening'
  | 'thinking'
  | 'speaking'
  | 'working'
  | 'waiting'
  | 'done'
  | 'interrupted';

/** The shape of a mouth. */
export type MouthShape = [width: number, opening: number, skew: number];

export const VISEMES: readonly Readonly<MouthShape>[] = [
  [0.045, 0.06, 0],
  [0.01, 0.115, 0],
  [0.095, 0.02, 0.05],
  [-0.03, 0.04, 0],
  [0.06, 0.035, 0.085],
  [0.03, 0.09, -0.03],
];

/** The state of a speaking figure between two frames. */
export interface Talk {
  /** The loudness of the voice, from 0 to 1. */
  e: number;
  /** The index of the current mouth shape in `VISEMES`. */
  vis: number;
  /** The time of the next mouth shape, in seconds. */
  nextVis: number;
  /** The mouth shape towards which the figure is moving. */
  mc: MouthShape;
  /** The mouth shape that is shown. */
  da: MouthShape;
}

export interface BodyPose {
  /** Lift above the floor. */
  y: number;
  /** Tilt to the side, in radians. */
  rz: number;
  /** Stretch in width and height; 1 is none. */
  sx: number;
  sy: number;
}

export function createTalk(): Talk {
  return { e: 0, vis: 0, nextVis: 0, mc: [0, 0, 0], da: [0, 0, 0] };
}

/**
 * Advances the mouth by one frame of `dt` seconds. `output` is the playback level that the voice player reports, and
 * `random` returns numbers in [0, 1).
 */
export function stepTalk(
  talk: Talk,
  speaking: boolean,
  output: number,
  t: number,
  dt: number,
  random: () => number = Math.random,
): void {
  const loudness = speaking ? clamp(2.2 * output) : 0;
  talk.e += (loudness - talk.e) * Math.min(1, dt * (speaking ? 18 : 8));

  if (speaking && t > talk.nextVis) {
    talk.vis = otherShape(talk.vis, random);
    talk.nextVis = t + 0.09 + 0.12 * random();
  }

  const openness = talk.e < 0.06 ? 0 : 0.3 + 0.7 * talk.e;
  const shape = VISEMES[talk.vis] ?? [0, 0, 0];
  const step = Math.min(1, dt * 14);
  for (const axis of [0, 1, 2] as const) {
    talk.mc[axis] = shape[axis] * openness;
    talk.da[axis] += (talk.mc[axis] - talk.da[axis]) * step;
  }
}

/** Returns the pose of the body. `nodAge` is the time since the last nod began, in seconds. */
export function bodyPose(state: HeadState, t: number, e: number, nodAge: number, still: boolean): BodyPose {
  const pose: BodyPose = { y: 0, rz: 0, sx: 1, sy: 1 };
  if (still) return pose;

  const breath = 0.012 * Math.sin(1.5 * t);
  pose.sx += breath;
  pose.sy -= breath;
  MOVES[state]?.(pose, t, e);
  if (nodAge >= 0 && nodAge < 0.5) pose.y += 0.1 * Math.sin((Math.PI * nodAge) / 0.5);
  return pose;
}

/** Returns the scale of a figure that has just appeared. It grows to its full size, quickly at first. */
export function introScale(age: number): number {
  return 0.8 + 0.2 * (1 - (1 - clamp(age / 0.55)) ** 3);
}

const MOVES: Partial<Record<HeadState, (pose: BodyPose, t: number, e: number) => void>> = {
  speaking: (pose, _t, e) => {
    pose.sy += 0.04 * e;
    pose.sx -= 0.025 * e;
  },
  listening: (pose, t) => {
    pose.rz = 0.08 + 0.02 * Math.sin(2.2 * t);
  },
  thinking: (pose, t) => {
    pose.rz = 0.06 * Math.sin(2.6 * t);
  },
  working: (pose, t) => {
    pose.rz = 0.05 * Math.sin(5.2 * t);
  },
  waiting: (pose, t) => {
    pose.y = 0.18 * Math.max(0, Math.sin(4 * t)) ** 6;
  },
  done: (pose, t) => {
    pose.y = 0.14 * Math.max(0, Math.sin(5.5 * t)) ** 4;
  },
  interrupted: (pose) => {
    pose.sy -= 0.04;
  },
};

/**
 * Returns a random mouth shape that differs from the current one. After eight failed attempts, it keeps the current
 * one.
 */
function otherShape(current: number, random: () => number): number {
  for (let draw = 0; draw < 8; draw++) {
    const next = Math.floor(random() * VISEMES.length) % VISEMES.length;
    if (next !== current) return next;
  }
  return current;
}

function clamp(value: number): number {
  return Math.min(1, Math.max(0, value));
}
