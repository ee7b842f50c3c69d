/** Matches Norvd's own computer image with a tag. People may also choose another image, which is never removed. */
const OWN_IMAGE = /^((?:[^\s@]+\/)?norv-computer):([\w.-]+)$/;

/** The name of the image without its tag. Null if the image isn't one of Norvd's own. */
export function ownRepository(image: string): string | null {
  return OWN_IMAGE.exec(image)?.[1] ?? null;
}
