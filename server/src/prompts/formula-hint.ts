// The Excel writer imports this file in the office child. Keep it free of imports.

/** How agents must write spreadsheet formulas. Used in the task prompt, the tool and its error messages. */
export const FORMULA_HINT =
  'englische Funktionsnamen (SUM statt SUMME), Komma als Trenner, Punkt als Dezimalzeichen';
