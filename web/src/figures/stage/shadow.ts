import { CanvasTexture, Mesh, MeshBasicMaterial, PlaneGeometry, SRGBColorSpace } from 'three';

/** Colours of the shadow by theme. A tinted shadow would be invisible on a dark background. */
export const CALL_SHADOW = { light: [40, 20, 60], dark: [0, 0, 0] } as const;

const EDGE = 128;

/** A soft round shadow that lies on the floor. */
export class FloorShadow {
  readonly mesh: Mesh<PlaneGeometry, MeshBasicMaterial>;
  private readonly canvas = document.createElement('canvas');
  private readonly texture = new CanvasTexture(this.canvas);
  private drawn: keyof typeof CALL_SHADOW | undefined;

  constructor() {
    this.canvas.width = EDGE;
    this.canvas.height = EDGE;
    this.texture.colorSpace = SRGBColorSpace;
    const material = new MeshBasicMaterial({ map: this.texture, transparent: true, depthWrite: false });
    this.mesh = new Mesh(new PlaneGeometry(1, 1), material);
    this.mesh.rotation.x = -Math.PI / 2;
    this.mesh.position.y = 0.002;
    this.followTheme();
  }

  /** Redraws the shadow for the page's theme. Returns whether the theme had changed. */
  followTheme(): boolean {
    const theme = document.documentElement.classList.contains('dark') ? 'dark' : 'light';
    if (theme === this.drawn) return false;
    this.drawn = theme;
    const context = this.canvas.getContext('2d');
    if (!context) return false;
    const middle = EDGE / 2;
    const fade = context.createRadialGradient(middle, middle, 4, middle, middle, middle);
    const color = CALL_SHADOW[theme].join(', ');
    fade.addColorStop(0, `rgba(${color}, 0.38)`);
    fade.addColorStop(0.55, `rgba(${color}, 0.12)`);
    fade.addColorStop(1, `rgba(${color}, 0)`);
    context.clearRect(0, 0, EDGE, EDGE);
    context.fillStyle = fade;
    context.fillRect(0, 0, EDGE, EDGE);
    this.texture.needsUpdate = true;
    return true;
  }

  /** Fits the shadow to the width of a figure. */
  fit(width: number): void {
    this.mesh.scale.set(1.15 * width, 0.55 * width, 1);
  }

  dispose(): void {
    this.mesh.geometry.dispose();
    this.texture.dispose();
    this.mesh.material.dispose();
  }
}
