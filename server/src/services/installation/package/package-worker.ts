/** The entry of the child that checks an uploaded package. */
import { errorText } from '@norv/shared/errors';
import { truncate } from '@norv/shared/text';
import { serveChild } from '#base/child-run/serve.ts';
import { inspectPackage } from './inspect.ts';

/** Error texts contain names from the package, which can be very long. */
const ERROR_MAX = 2000;

serveChild(async ({ file }: { file: string }) => {
  try {
    const { version, withKey, unpackedBytes, neededBytes } = await inspectPackage(file);
    return { version, withKey, unpackedBytes, neededBytes };
  } catch (error) {
    return { error: truncate(errorText(error), ERROR_MAX) };
  }
}, 1);
