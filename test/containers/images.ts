import { prepareImages } from '../../tools/prepare.mjs';

/** Builds the images of the present files, once per run. `containers.ts` finds their names by the variables. */
export default async function setup(): Promise<void> {
  const images = await prepareImages();
  if (!images) return;
  process.env.TEST_COMPUTER_IMAGE = images.computer;
  process.env.TEST_STAND_INS_IMAGE = images.standIns;
}
