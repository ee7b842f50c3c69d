export { ATTACHMENT_MAX, ATTACHMENTS_PER_MESSAGE } from '@norv/shared/limits';

/** The most bytes of text files in one prompt. */
export const TEXT_INLINE_MAX = 60_000;

/** The largest image that is passed to the model. The model's interface accepts 5 MB, and base64 adds a third. */
export const IMAGE_INLINE_MAX = 3_700_000;

/**
 * The most bytes of pictures and PDFs together that are passed to the model in one prompt. The model's interface
 * accepts 32 MB with the whole conversation, and base64 adds a third.
 */
export const INLINE_TOTAL_MAX = 20 * 1024 * 1024;

/** The most files of a chat that are searched for certain names. */
export const SEARCHED_MAX = 200;
