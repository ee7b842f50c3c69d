/** Matches Norvd's own computer image with a tag. People may also choose another image, which is never removed. */
const OWN_IMAGE = /^((?:[^\s@]+\/)?norv-computer):([\w.-]+)$/;

/** The name of the image without its tag. Null if the image isn't one of Norvd's own. */
export function ownRepository(image: string): string | null {
  return OWN_IMAGE.exec(image)?.[1] ?? null;
}

/** The release's image in another version. Undefined if somebody chose another image, or one without a version. */
export function imageOfVersion(image: string | undefined, version: string): string | undefined {
  const pinned = /^([^\s@]+\/norv-computer):v?\d+\.\d+\.\d+(-[\w.]+)?$/;
  const repository = pinned.exec(image?.trim() ?? '')?.[1];
  return repository && `${repository}:${version}`;
}
