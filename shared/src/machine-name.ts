/**
 * What texts call the machine on which the daemon runs. The three nouns decline alike, so each fits wherever another
 * does: "auf deinem Mac", "auf deinem Server".
 */
export type MachineName = 'Mac' | 'Server' | 'Rechner';
