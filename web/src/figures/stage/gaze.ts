/** The direction in which a figure looks, from -1 to 1 on both axes. It follows the pointer anywhere on the page. */
export class Gaze {
  x = 0;
  y = 0;
  private targetX = 0;
  private targetY = 0;

  constructor(private readonly container: HTMLElement) {
    window.addEventListener('pointermove', this.follow, { passive: true });
  }

  /** Advances by one frame. With `looksAhead`, the figure looks straight ahead. */
  step(dt: number, looksAhead: boolean): void {
    const part = Math.min(1, 4 * dt);
    this.x += ((looksAhead ? 0 : this.targetX) - this.x) * part;
    this.y += ((looksAhead ? 0 : this.targetY) - this.y) * part;
  }

  dispose(): void {
    window.removeEventListener('pointermove', this.follow);
  }

  private readonly follow = ({ clientX, clientY }: PointerEvent): void => {
    const { left, top, width, height } = this.container.getBoundingClientRect();
    this.targetX = clamp(((clientX - left - width / 2) / Math.max(1, width)) * 2);
    // The figure's eyes are slightly above its centre.
    this.targetY = clamp(((clientY - top - height * 0.45) / Math.max(1, height)) * 2);
  };
}

function clamp(value: number): number {
  return Math.min(1, Math.max(-1, value));
}
