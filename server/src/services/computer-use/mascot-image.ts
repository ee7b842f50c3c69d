import { readFileSync, statSync } from 'node:fs';
import { isMascotId, mascotImageName } from '@norv/shared/mascots/mascots';
import { rootPath } from '#base/root.ts';

const IMAGE_MAX = 200_000;

/**
 * The folders with the images. The built interface comes first; a development checkout may have only the unbuilt
 * files.
 */
const FOLDERS = [
  ['web', 'dist', 'mascots'],
  ['web', 'public', 'mascots'],
];

/**
 * Returns the image of a figure as a data URL, for the agent's cursor. If there is none, the helper draws an initial.
 */
export function mascotDataUrl(id: string, color: string | undefined, large = true): string | null {
  if (!isMascotId(id)) return null;
  const name = mascotImageName(id, color, large);
  for (const folder of FOLDERS) {
    const image = readSmallFile(rootPath(...folder, name));
    if (image) return `data:image/webp;base64,${image.toString('base64')}`;
  }
  return null;
}

function readSmallFile(path: string): Buffer | null {
  try {
    return statSync(path).size < IMAGE_MAX ? readFileSync(path) : null;
  } catch {
    return null;
  }
}
