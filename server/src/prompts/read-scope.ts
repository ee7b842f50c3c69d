/** Whose work folders a run may read, in addition to its own. */
export type ReadScope = 'norv' | 'member' | 'round' | 'outside';
