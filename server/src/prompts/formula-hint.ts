// The Excel writer imports this file in the office child. Keep it free of imports.

/** How agents must write formulas. The task prompt, the spreadsheet tool and the writer's refusals quote it. */
export const FORMULA_HINT =
  'englische Funktionsnamen (SUM statt SUMME), Komma als Trenner, Punkt als Dezimalzeichen';
