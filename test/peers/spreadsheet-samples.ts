const f = (formula: string) => ({ formula });

/** A cost plan as an agent would write it, without column widths. Its first sheet only refers to the others. */
export const COST_PLAN = [
  {
    name: 'Übersicht',
    formats: [null, 'currency_eur', 'percent'],
    rows: [
      ['Bereich', 'Summe', 'Anteil'],
      ['Personal', f('Personal!D5'), f('B2/B$4')],
      ['Sachkosten', f("'Sachkosten 2027'!E5"), f('B3/B$4')],
      ['Gesamt', f('SUM(B2:B3)'), f('SUM(C2:C3)')],
    ],
  },
  {
    name: 'Personal',
    formats: [null, 'currency_eur', 'integer', 'currency_eur', 'date'],
    rows: [
      ['Rolle', 'Monatsgehalt', 'Monate', 'Kosten', 'Beginn'],
      ['Geschäftsführung', 7800, 12, f('B2*C2'), '2027-01-01'],
      ['Entwicklung', 6250.5, 10, f('B3*C3'), '2027-03-01'],
      ['Buchhaltung (Teilzeit)', 2100, 6, f('B4*C4'), '2027-07-01'],
      ['Summe', null, null, f('SUM(D2:D4)')],
    ],
  },
  {
    name: 'Sachkosten 2027',
    formats: [null, 'date', 'currency_eur', 'percent', 'currency_eur'],
    rows: [
      ['Posten', 'Fällig', 'Netto', 'USt.', 'Brutto'],
      ['Büromiete', '2027-01-15', 28800, 0.19, f('ROUND(C2*(1+D2),2)')],
      ['Fachbücher', '2027-02-28', 412.9, 0.07, f('ROUND(C3*(1+D3),2)')],
      ['Gutschrift Strom', '2027-11-11', -1250, 0.19, f('ROUND(C4*(1+D4),2)')],
      ['Summe', null, f('SUM(C2:C4)'), null, f('SUM(E2:E4)')],
    ],
  },
];

/** One valid call of every allowed function. They expect the numbers 1, 2 and 3 in A1:A3. */
export const FUNCTION_CALLS = `
  SUM(A1:A3) SUMIF(A1:A3,">1") SUMIFS(A1:A3,A1:A3,">1") SUMPRODUCT(A1:A3,A1:A3) PRODUCT(A1:A3) ROUND(1.25,1)
  ROUNDUP(1.21,1) ROUNDDOWN(1.29,1) MROUND(7,5) INT(1.5) TRUNC(1.5) MOD(7,5) ABS(-1) SIGN(-2) SQRT(4) POWER(2,3) EXP(1)
  LN(2) LOG(8,2) LOG10(100) PI() CEILING(7,5) FLOOR(7,5)
  AVERAGE(A1:A3) AVERAGEIF(A1:A3,">1") AVERAGEIFS(A1:A3,A1:A3,">1") MIN(A1:A3) MAX(A1:A3) MEDIAN(A1:A3) COUNT(A1:A3)
  COUNTA(A1:A3) COUNTBLANK(A1:A3) COUNTIF(A1:A3,2) COUNTIFS(A1:A3,2) LARGE(A1:A3,1) SMALL(A1:A3,1) RANK(2,A1:A3)
  STDEV(A1:A3) VAR(A1:A3)
  IF(A1>0,"ja","nein") AND(TRUE,FALSE) OR(TRUE,FALSE) NOT(TRUE) IFERROR(1/0,0) TRUE() FALSE()
  CONCATENATE("a","b") LEFT("ab") RIGHT("ab") MID("abc",2,1) LEN("ab") LOWER("A") UPPER("a") PROPER("ab") TRIM("a")
  CLEAN("a") TEXT(1,"00") VALUE("1") SUBSTITUTE("ab","a","c") REPLACE("ab",1,1,"c") FIND("b","ab") SEARCH("B","ab")
  REPT("a",2) EXACT("a","A") CHAR(65) FIXED(1.5)
  DATE(2027,1,1) DATEVALUE("2027-01-01") TODAY() NOW() YEAR(46337) MONTH(46337) DAY(46337) WEEKDAY(46337)
  WEEKNUM(46337) EDATE(46337,1) EOMONTH(46337,0) DATEDIF(46000,46337,"m") NETWORKDAYS(46000,46337) WORKDAY(46337,5)
  YEARFRAC(46000,46337) TIME(1,2,3) HOUR(0.5) MINUTE(0.5) SECOND(0.5)
  VLOOKUP(2,A1:A3,1,FALSE) HLOOKUP(2,{1,2;3,4},2) LOOKUP(2,A1:A3) INDEX(A1:A3,2) MATCH(2,A1:A3,0) CHOOSE(2,"a","b")
  ROW() COLUMN() ROWS(A1:A3) COLUMNS(A1:A3)
  ISBLANK(A1) ISNUMBER(A1) ISTEXT(A1) ISERROR(#REF!) ISNA(#N/A) NA()
  PMT(0.01,12,1000) PV(0.01,12,100) FV(0.01,12,100) NPV(0.1,A1:A3) IRR({-100,60,60})
  IFS(A1>1,"a",TRUE,"b") IFNA(NA(),1) XLOOKUP(2,A1:A3,A1:A3) CONCAT(A1:A3) TEXTJOIN("-",TRUE,A1:A3)
  MAXIFS(A1:A3,A1:A3,"<3") MINIFS(A1:A3,A1:A3,">1") SWITCH(A2,1,"a",2,"b") DAYS(46337,46000)`
  .trim()
  .split(/\s+/);

/** Ten rows of mixed data in the columns A to E, followed by random simple formulas over them in column G. */
export function randomFormulaRows(count: number): unknown[][] {
  let state = 20_271;
  function below(limit: number): number {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  }
  const pick = (...choices: (() => string)[]) => choices[below(choices.length)]!();
  const oneOf = (items: string) => items.split(' ')[below(items.split(' ').length)];
  const number = () => (below(200_000) - 50_000) / 100;
  const cell = () => `${oneOf('A B $C D E F')}${1 + below(10)}`;

  function expression(depth: number, earlierRows: number): string {
    const earlier = () => (earlierRows > 0 ? `G${11 + below(earlierRows)}` : cell());
    if (depth === 0) return pick(() => String(number()), cell, cell, earlier);
    const inner = () => expression(depth - 1, earlierRows);
    const range = () =>
      pick(
        cell,
        () => `(${cell()})`,
        () => `${cell()}:${cell()}`,
        () => `${oneOf('A:B C:E 2:4')}`,
      );
    return pick(
      () => `${inner()}${oneOf('+ - * /')}${inner()}${oneOf('+ - * /')}${inner()}`,
      () => `${oneOf('- -- -+ +-')}(${inner()})`,
      () => `${oneOf('SUM AVERAGE MIN MAX COUNT')}(${range()},${pick(range, inner)})`,
    );
  }

  const rare = ['Text', null, null, '2027-05-01'];
  const data = Array.from({ length: 10 }, () =>
    Array.from({ length: 5 }, () => (below(5) === 0 ? rare[below(rare.length)] : number())),
  );
  const formulas = Array.from({ length: count }, (_, index) => f(expression(1 + below(2), index)));
  return [...data, ...formulas.map((formula) => [...Array(6).fill(null), formula])];
}

/** A workbook at all limits at once: 200,000 cells, 512 KB of formulas with a token per character, and 4 MB of JSON. */
export function largestWorkbook(): { rows: unknown[][] }[] {
  const formula = f(`-1${'+1'.repeat(4095)}`);
  const rows = Array.from({ length: 10_000 }, (_, row) =>
    Array.from({ length: 20 }, (_, col) => {
      const index = row * 20 + col;
      return index < 64 ? formula : `Posten ${String(index).padStart(8, '0')}`;
    }),
  );
  return [{ rows }];
}

/** Amounts with quantities on the second sheet, and on the first what an invoice makes of them. */
export function roundedAmounts(count: number): { name: string; rows: unknown[][] }[] {
  let state = 4711;
  const below = (limit: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  const amounts = Array.from({ length: count }, () => [below(3_000_000) / 1000, below(400) / 4 - 10]);
  const rows = amounts.map((_, index) => {
    const [amount, quantity] = [`Posten!A${index + 1}`, `Posten!B${index + 1}`];
    return [
      f(`ROUND(${amount}*${quantity},2)`),
      f(`ROUND(A${index + 1}*0.19,2)`),
      f(`ROUND(${amount}/1.19,${below(5) - 1})`),
      f(`ROUND(${amount},2)+B${index + 1}`),
    ];
  });
  return [
    { name: 'Rechnung', rows },
    { name: 'Posten', rows: amounts },
  ];
}

/** An account of a club, with amounts that are missing or text, and sums of it under all kinds of conditions. */
export function sumsByCategory(): { name: string; rows: unknown[][] }[] {
  const purposes = ['Miete', 'Beitrag', 'miete Halle', null, 7, true];
  const entries = Array.from({ length: 60 }, (_, index) => [
    purposes[index % 6],
    (index * 7) % 12,
    index % 9 === 0 ? [null, 'offen'][index % 2] : ((index * 7919) % 50_000) / 100 - 150,
  ]);
  const criteria = ['"Miete"', '"m*"', '"<>Miete"', '7', '">3"', 'Kasse!A2', '"<>"', 'TRUE', '""'];
  const formulas = criteria.flatMap((criterion) => [
    `SUMIF(Kasse!A:A,${criterion},Kasse!C:C)`,
    `SUMIF(Kasse!A2:A40,${criterion},Kasse!C5)`,
    `SUMIF(Kasse!C2:C61,${criterion})`,
    `SUMIFS(Kasse!C2:C61,Kasse!A2:A61,${criterion},Kasse!B2:B61,"<=6")`,
    `MAXIFS(Kasse!C2:C61,Kasse!B2:B61,">2",Kasse!A2:A61,${criterion})`,
    `MINIFS(Kasse!C:C,Kasse!A:A,${criterion})`,
    `AVERAGEIF(Kasse!A1:A61,${criterion},Kasse!C1:C61)`,
    `AVERAGEIFS(Kasse!C1:C61,Kasse!A1:A61,${criterion},Kasse!B1:B61,">0")*19%`,
  ]);
  return [
    { name: 'Summen', rows: formulas.map((formula) => [f(formula)]) },
    { name: 'Kasse', rows: [['Zweck', 'Monat', 'Betrag'], ...entries] },
  ];
}
