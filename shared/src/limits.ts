/** The most that the daemon accepts from a client. The lengths of texts are in UTF-16 code units. */

/** A message in a chat or a task. */
export const MESSAGE_MAX = 200_000;

export const ATTACHMENTS_PER_MESSAGE = 10;

/** An attachment, and any other file that enters or leaves a chat, in bytes. */
export const ATTACHMENT_MAX = 25 * 1024 * 1024;

/** An agent's job description, a project's briefing, or the instructions for all agents. */
export const INSTRUCTIONS_MAX = 100_000;

/** The reason or note that a person adds to a decision. */
export const NOTE_MAX = 20_000;
