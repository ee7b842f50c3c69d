export { ATTACHMENT_MAX } from '#base/stored-file.ts';

export const ATTACHMENTS_PER_MESSAGE = 10;

/** How many bytes of text files one prompt carries. */
export const TEXT_INLINE_MAX = 60_000;

/** The largest image for the model itself: its interface takes at most 5 MB, and base64 adds a third. */
export const IMAGE_INLINE_MAX = 3_700_000;

/** The largest PDF for the model itself. */
export const PDF_INLINE_MAX = 20 * 1024 * 1024;
