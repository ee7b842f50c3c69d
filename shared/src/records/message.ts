/** Who wrote a message. */
export const AUTHORS = ['human', 'agent', 'system'] as const;
export type Author = (typeof AUTHORS)[number];

export const MESSAGE_STATUSES = ['streaming', 'done', 'error', 'cancelled'] as const;
export type MessageStatus = (typeof MESSAGE_STATUSES)[number];

export const ATTACHMENT_KINDS = ['file', 'image', 'voice'] as const;
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number];
