import {
  DirectionalLight,
  NeutralToneMapping,
  PMREMGenerator,
  type Scene,
  SRGBColorSpace,
  type WebGLRenderer,
} from 'three';
import { RoomEnvironment } from 'three/examples/jsm/environments/RoomEnvironment.js';

/**
 * Adds the lighting that all figures share, live and in their prepared pictures. Returns a function that releases it.
 */
export function light(renderer: WebGLRenderer, scene: Scene): () => void {
  renderer.outputColorSpace = SRGBColorSpace;
  renderer.toneMapping = NeutralToneMapping;
  renderer.toneMappingExposure = 0.88;

  const room = new RoomEnvironment();
  const generator = new PMREMGenerator(renderer);
  const environment = generator.fromScene(room, 0.04);
  room.dispose();
  scene.environment = environment.texture;
  scene.environmentIntensity = 0.85;

  const sun = new DirectionalLight(0xffffff, 1.1);
  sun.position.set(2.5, 4, 3.5);
  scene.add(sun);
  return () => {
    environment.dispose();
    generator.dispose();
  };
}
