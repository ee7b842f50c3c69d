/**
 * Searches the documentation for a question and returns the best sections with their source. Null until the search is
 * built; the CEO then lacks the tool `norv_help`.
 */
export const norvHelp: ((question: string) => string | Promise<string>) | null = null;
