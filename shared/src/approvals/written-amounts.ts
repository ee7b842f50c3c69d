/** Amounts in texts, as programs and people in different countries write them. */

export interface WrittenAmount {
  /** The digits with a decimal point, such as "1250.50". */
  digits: string;
  /** "€", or the code of another currency, if the text has one. */
  currency: string | undefined;
  /** Whether only an amount of money is written like this. A version or a quantity can be "12.50", too. */
  isSure: boolean;
  /** Writes another size in the same notation. */
  write: (size: number) => string;
}

/** The longest text that can be an amount. */
const TEXT_MAX = 40;
const CURRENCY = '(€|EUR|Euro|\\$|USD|£|GBP|CHF)';
const AMOUNT = new RegExp(`^(?:${CURRENCY}\\s?)?(\\d[\\d.,'’ \\u00a0\\u202f]*?)(?:\\s?${CURRENCY})?$`, 'i');
const SIGNED = new RegExp(`^(?:${CURRENCY}\\s*)?(.*?)(?:\\s*${CURRENCY})?$`, 'is');
const NUMBER =
  /^(?:([1-9]\d{0,2})((?:([.,'’ \u00a0\u202f])\d{3})(?:\3\d{3})*)|(0|[1-9]\d*))(?:([.,])(\d{1,2}))?$/;

/**
 * Reads an amount by its form: two marks are thousands and decimals, and one is decimals if one or two digits follow.
 * Null for any other text, and for "1.250" without a currency, which can be a thousand or a little more than one.
 */
export function writtenAmount(text: string): WrittenAmount | null {
  if (text.length > TEXT_MAX) return null;
  const [, before, number = '', after] = AMOUNT.exec(text) ?? [];
  const [found, head = '', groups = '', mark, plain = '', decimalMark, decimals] = NUMBER.exec(number) ?? [];
  const sign = before ?? after;
  const isGrouped = groups !== '';
  if (found === undefined || (isGrouped && mark === decimalMark)) return null;
  const isOneGroup = groups.length === 4 && (mark === '.' || mark === ',');
  if (isOneGroup && decimalMark === undefined && sign === undefined) return null;

  const whole = isGrouped ? head + groups.replace(/\D/g, '') : plain;
  const written = decimalMark ?? (mark === '.' ? ',' : '.');
  return {
    digits: decimals === undefined ? whole : `${whole}.${decimals}`,
    currency: sign && currencyText(sign),
    isSure: sign !== undefined || isGrouped || (decimalMark === ',' && decimals?.length === 2),
    write(size) {
      const [wholePart, rest = ''] = String(size).split('.');
      const hasDecimals = decimals !== undefined || rest !== '';
      return text.replace(number, `${wholePart}${hasDecimals ? written + rest.padEnd(2, '0') : ''}`);
    },
  };
}

/** Takes the currency off an amount that a person has typed, such as "1.250,5 Euro". */
export function splitCurrency(text: string): { digits: string; currency?: string } {
  const [, before, digits = text, after] = SIGNED.exec(text) ?? [];
  const sign = before ?? after;
  return sign === undefined ? { digits: text } : { digits, currency: currencyText(sign) };
}

/** "€" for euros, and the code or sign of any other currency. */
export function currencyText(currency: string): string {
  return /^eur(?:o|os)?$/i.test(currency) ? '€' : currency.toUpperCase();
}
