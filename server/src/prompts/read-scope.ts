/** Whose work folders a run reads along. */
export type ReadScope = 'norv' | 'member' | 'round' | 'outside';
