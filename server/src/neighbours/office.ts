/** How agents write formulas in spreadsheets. */
export const FORMULA_HINT =
  'englische Funktionsnamen (SUM statt SUMME), Komma als Trenner, Punkt als Dezimalzeichen';
