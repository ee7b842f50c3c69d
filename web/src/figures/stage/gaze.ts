/** Where a figure looks, from -1 to 1 to either side: it follows the pointer, wherever on the page that is. */
export class Gaze {
  x = 0;
  y = 0;
  private targetX = 0;
  private targetY = 0;

  constructor(private readonly container: HTMLElement) {
    window.addEventListener('pointermove', this.follow, { passive: true });
  }

  /** Moves on by one frame; a figure that rests looks ahead. */
  step(dt: number, rests: boolean): void {
    const part = Math.min(1, 4 * dt);
    this.x += ((rests ? 0 : this.targetX) - this.x) * part;
    this.y += ((rests ? 0 : this.targetY) - this.y) * part;
  }

  dispose(): void {
    window.removeEventListener('pointermove', this.follow);
  }

  private readonly follow = ({ clientX, clientY }: PointerEvent): void => {
    const { left, top, width, height } = this.container.getBoundingClientRect();
    this.targetX = clamp(((clientX - left - width / 2) / Math.max(1, width)) * 2);
    // Its eyes are a little above the middle.
    this.targetY = clamp(((clientY - top - height * 0.45) / Math.max(1, height)) * 2);
  };
}

function clamp(value: number): number {
  return Math.min(1, Math.max(-1, value));
}
