// The daemon imports this file for the agent tool. Keep it free of imports, so that the writer is not loaded with it.

/** The largest Markdown text in UTF-8 bytes. The tool checks it; a larger text would exceed the child's heap. */
export const DOCUMENT_MARKDOWN_MAX = 512 * 1024;
