/** The reasons that a voice call records with a decision. They say how it was made, and not why. */
export const CALL_RATIONALE = { voice: 'Im Anruf per Stimme', click: 'Im Anruf' } as const;
