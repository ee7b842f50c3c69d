/*
 * Steps the mouth animation frame by frame and samples the body pose and intro scale at chosen
 * times. Random numbers are passed in, so each run is repeatable. One `talk` object carries the
 * state from frame to frame, while poses and scales depend on their arguments alone.
 */
import { expect, test } from 'vitest';
import { bodyPose, createTalk, type HeadState, introScale, stepTalk, VISEMES } from './motion.ts';

const FRAME = 1 / 60;

test('a mouth opens with the voice, changes its shape during speech, and closes gradually', () => {
  const talk = createTalk();
  const shapes = new Set<number>();
  // Times six and floored, these draws reach all indices from 0 to 5; 0.99, for example, gives 5.
  const draws = [0, 0.2, 0.4, 0.6, 0.8, 0.99, 0.5];
  let draw = 0;
  const random = () => draws[draw++ % draws.length] ?? 0;
  for (let t = FRAME; t < 2; t += FRAME) {
    const before = talk.vis;
    // Read before the step, which overwrites `nextVis`.
    const due = t > talk.nextVis;
    stepTalk(talk, true, 0.4, t, FRAME, random);
    expect(talk.vis !== before).toBe(due);
    // The shortest interval is 0.09 s; the slightly lower bound allows for rounding.
    if (due) expect(talk.nextVis - t).toBeGreaterThan(0.0899);
    shapes.add(talk.vis);
  }
  expect(shapes.size).toBe(VISEMES.length);
  expect(talk.e).toBeCloseTo(0.88);
  expect(Math.hypot(...talk.da)).toBeGreaterThan(0.02);

  const open = Math.hypot(...talk.da);
  stepTalk(talk, false, 0.4, 2, FRAME, random);
  // One frame covers 14/60 of the way, so the mouth can't snap shut.
  expect(Math.hypot(...talk.da)).toBeGreaterThan(open / 2);
  for (let t = 2; t < 4; t += FRAME) stepTalk(talk, false, 0.4, t, FRAME, random);
  expect(Math.hypot(...talk.da)).toBeLessThan(1e-6);
});

test('a long frame completes the movement, and constant random numbers keep the mouth shape', () => {
  const talk = createTalk();
  // At 0.1 s both smoothing factors exceed 1 and are capped, so the values land on their targets.
  stepTalk(talk, true, 1, 1, 0.1, () => 0);
  expect(talk).toMatchObject({ e: 1, vis: 0, da: VISEMES[0] });
  expect(talk.nextVis).toBeCloseTo(1.09);
});

test.each<[HeadState, number, object]>([
  ['idle', 0, { y: 0, rz: 0, sx: 1, sy: 1 }],
  ['speaking', 0, { sx: 0.975, sy: 1.04 }],
  ['listening', 0, { rz: 0.08 }],
  ['interrupted', 0, { sy: 0.96 }],
  ['waiting', Math.PI / 8, { y: 0.18 }],
  ['waiting', (3 * Math.PI) / 8, { y: 0 }],
  ['done', Math.PI / 11, { y: 0.14 }],
])('a body that is %s after %f s', (state, t, expected) => {
  const { y, rz, sx, sy } = bodyPose(state, t, 1, -1, false);
  // `bodyPose` adds this to the width and takes it from the height, so it is undone below.
  const breath = 0.012 * Math.sin(1.5 * t);
  const pose = { y, rz, sx: sx - breath, sy: sy + breath };
  for (const [part, value] of Object.entries(expected)) {
    expect(pose[part as keyof typeof pose]).toBeCloseTo(value, 6);
  }
});

test('a nod lifts the body once, but not while the figure has to keep still', () => {
  const lift = (age: number, still = false) => bodyPose('idle', 3, 0, age, still).y;
  expect([lift(-0.1), lift(0), lift(0.5), lift(0.25, true)]).toEqual([0, 0, 0, 0]);
  expect(lift(0.25)).toBeCloseTo(0.1);
});

test.each([
  [-1, 0.8],
  [0, 0.8],
  [0.275, 0.975],
  [0.55, 1],
  [9, 1],
])('a figure that appeared %f s ago has the size %f', (age, size) => {
  expect(introScale(age)).toBeCloseTo(size, 6);
});
