import { type MascotLook, mascotById } from '@norv/shared/mascots/mascots';
import {
  type BuiltMascot,
  buildMascot,
  onMascotShaderError,
  tintMascot,
} from '@norv/shared/mascots/material';
import { bodyPose, createTalk, type HeadState, introScale, stepTalk } from '@norv/shared/mascots/motion';
import { Group, Mesh, PerspectiveCamera, Scene, WebGLRenderer } from 'three';
import { Gaze } from './gaze.ts';
import { light } from './light.ts';
import { loadMascotModel } from './model.ts';
import { FloorShadow } from './shadow.ts';

/**
 * The input that a stage reads in every frame. The owner changes it in place. Times are in seconds on the page's
 * clock.
 */
export interface StageInput {
  state: HeadState;
  /** The audio levels of this moment, 0 to 1. */
  level: () => { input: number; output: number };
  paused: boolean;
  onFail: (() => void) | undefined;
  /** The start time of the last nod. */
  nodAt: number;
  /** The time at which the figure came in. */
  introAt: number;
}

/** Minimum half height and width of the area that the camera shows at the figure's distance. */
const VIEW = 1.25;

/** Camera settings: field of view in degrees, height, relative distance, and the height at which it looks. */
const FRAMINGS = {
  full: { angle: 26, height: 0.75, distance: 1.85, lookAt: 0.6 },
  compact: { angle: 24, height: 1.05, distance: 1.05, lookAt: 0.95 },
};

/** Renders an agent's figure in 3D until `close` is called. */
export class Stage {
  private readonly renderer = new WebGLRenderer({ antialias: true, alpha: true });
  private readonly scene = new Scene();
  private readonly camera: PerspectiveCamera;
  private readonly framing: (typeof FRAMINGS)['full'];
  /** Contains the figure and carries its animation. */
  private readonly pose = new Group();
  private readonly shadow = new FloorShadow();
  private readonly gaze: Gaze;
  private readonly talk = createTalk();
  private readonly still = prefersReducedMotion();
  private readonly disposeLight: () => void;
  private readonly sizes = new ResizeObserver(() => this.resize());
  private readonly themes = new MutationObserver(() => {
    if (this.shadow.followTheme()) this.redraw();
  });
  private figure: BuiltMascot | undefined;
  /** The container size for which camera and canvas are set up. */
  private size = '';
  private pending = 0;
  private last = clock();
  /** False when a paused stage still has to render a change once. */
  private drawn = false;
  private failed = false;
  private closed = false;

  constructor(
    private readonly container: HTMLElement,
    look: MascotLook,
    compact: boolean,
    private readonly input: StageInput,
  ) {
    const { renderer, scene, pose, shadow } = this;
    renderer.setClearColor(0x000000, 0);
    renderer.setPixelRatio(Math.min(2, window.devicePixelRatio || 1));
    onMascotShaderError(renderer, () => this.fail());
    const canvas = renderer.domElement;
    canvas.addEventListener('webglcontextlost', this.fail);
    canvas.style.cssText = 'display: block; width: 100%; height: 100%';
    container.append(canvas);

    this.disposeLight = light(renderer, scene);
    scene.add(shadow.mesh, pose);
    this.framing = compact ? FRAMINGS.compact : FRAMINGS.full;
    this.camera = new PerspectiveCamera(this.framing.angle, 1, 0.1, 60);
    this.resize();
    this.sizes.observe(container);

    this.gaze = new Gaze(container);
    this.themes.observe(document.documentElement, { attributeFilter: ['class'] });
    void this.loadFigure(look);
    this.resume();
  }

  /** Continues rendering without a jump in the animation. */
  resume(): void {
    if (this.pending || this.closed) return;
    this.last = clock();
    this.pending = requestAnimationFrame(this.draw);
  }

  close(): void {
    this.closed = true;
    cancelAnimationFrame(this.pending);
    this.sizes.disconnect();
    this.themes.disconnect();
    this.gaze.dispose();
    // Dispose only the materials: geometries and textures are shared with the cached model.
    this.figure?.holder.traverse((object) => {
      if (object instanceof Mesh) object.material.dispose();
    });
    this.shadow.dispose();
    this.disposeLight();
    const canvas = this.renderer.domElement;
    canvas.removeEventListener('webglcontextlost', this.fail);
    this.renderer.dispose();
    // Browsers limit the number of contexts, and count one until it is lost, not until it is garbage-collected.
    this.renderer.forceContextLoss();
    canvas.remove();
  }

  private async loadFigure({ id, color }: MascotLook): Promise<void> {
    try {
      const model = await loadMascotModel(id);
      if (this.closed) return;
      const figure = buildMascot(model, mascotById(id));
      tintMascot(figure, color);
      this.shadow.fit(figure.w);
      this.pose.add(figure.holder);
      this.figure = figure;
      this.input.introAt = clock();
      this.redraw();
    } catch {
      if (!this.closed) this.input.onFail?.();
    }
  }

  private readonly fail = (): void => {
    this.failed = true;
    if (!this.closed) this.input.onFail?.();
  };

  /** Renders a change, also while the stage is paused. */
  private redraw(): void {
    this.drawn = false;
    this.resume();
  }

  /** Fits camera and canvas to the container. */
  private resize(): void {
    const { camera, framing, container } = this;
    const width = container.clientWidth || 1;
    const height = container.clientHeight || 1;
    if (this.size === `${width} ${height}`) return;
    this.size = `${width} ${height}`;
    this.renderer.setSize(width, height, false);
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    const distance = VIEW / Math.tan((framing.angle * Math.PI) / 360) / Math.min(1, camera.aspect);
    camera.position.set(0, framing.height, framing.distance * distance);
    camera.lookAt(0, framing.lookAt, 0);
    // Resizing clears the canvas, so render again.
    if (this.drawn) this.renderer.render(this.scene, camera);
  }

  private readonly draw = (): void => {
    this.pending = 0;
    const now = clock();
    const dt = Math.min(0.05, now - this.last);
    this.last = now;
    if (this.failed) return;
    if (this.input.paused) {
      if (!this.drawn) this.renderer.render(this.scene, this.camera);
      this.drawn = true;
      return;
    }
    this.drawn = true;
    this.pending = requestAnimationFrame(this.draw);
    this.animate(now, dt);
    this.renderer.render(this.scene, this.camera);
  };

  /** Updates pose, gaze and mouth for the current time. */
  private animate(now: number, dt: number): void {
    const { input, talk, still, gaze, pose } = this;
    stepTalk(talk, input.state === 'speaking', input.level().output, now, dt);
    for (const { uE, uT, uV } of this.figure?.uniforms ?? []) {
      uE.value = still ? 0 : talk.e;
      uT.value = now;
      uV.value.set(...talk.da).multiplyScalar(still ? 0 : 1);
    }

    const body = bodyPose(input.state, now, talk.e, now - input.nodAt, still);
    const size = introScale(now - input.introAt);
    gaze.step(dt, still || document.documentElement.dataset.orbMotion === 'off');
    pose.position.y = body.y;
    pose.rotation.set(0.12 * gaze.y, 0.35 * gaze.x, body.rz);
    pose.scale.set(body.sx * size, body.sy * size, 1);
    this.shadow.mesh.material.opacity = 1 - 2 * body.y;
  }
}

function prefersReducedMotion(): boolean {
  return window.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false;
}

function clock(): number {
  return performance.now() / 1000;
}
