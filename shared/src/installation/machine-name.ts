/**
 * The word for the daemon's machine in German texts. All three nouns have the same grammatical gender and endings, so
 * that each fits into the same sentence: "auf deinem Mac", "auf deinem Server".
 */
export type MachineName = 'Mac' | 'Server' | 'Rechner';
