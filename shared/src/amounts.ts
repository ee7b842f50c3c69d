/** Reads amounts as people type them and as programs in different countries write them. */

export interface Amount {
  size: number;
  /** The digits with a decimal point, such as "-1250.50". */
  digits: string;
  /** "€", or the code of another currency, if the text has one. */
  currency?: string;
  /**
   * Whether the form says that this is money. A version or a quantity can be "12.50", too, and hardly any sum "0.125".
   */
  isMoney: 'surely' | 'maybe' | 'hardly';
  /** The mark of "1.250" or "1,250", which can be a thousand or a little more than one. */
  unclearMark?: '.' | ',';
  /** Writes another amount in the notation of this one, also with its currency. */
  write: (other: Amount) => string;
  /** The text without its currency. */
  number: string;
}

/**
 * Makes the functions that read amounts. Live pages get this function as text (`services/live/bridge/inject.ts`), so it
 * must not use anything outside itself.
 */
export function amountReader() {
  /** The longest text that can be an amount. */
  const TEXT_MAX = 40;
  const CURRENCY = '(€|EUR|Euro|\\$|USD|£|GBP|CHF)';
  const AMOUNT = new RegExp(
    `^(?:${CURRENCY}\\s*)?([-−]?[\\d.,][\\d.,'’ \\u00a0\\u202f]*?(?:[.,][-−–—]{1,2})?)(?:\\s*${CURRENCY})?$`,
    'i',
  );
  /** A sign, then digits in groups of three or together, then decimals or, for a whole sum such as "20,-", dashes. */
  const NUMBER =
    /^([-−]?)(?:([1-9]\d{0,2})((?:([.,'’ \u00a0\u202f])\d{3})(?:\4\d{3})*)|(0|[1-9]\d*)?)(?:([.,])(?:(\d*)|[-−–—]+))?$/;

  /** "€" for euros, and the code or sign of any other currency. */
  function currencyText(currency: string): string {
    return /^eur(?:o|os)?$/i.test(currency) ? '€' : currency.toUpperCase();
  }

  /**
   * Reads an amount by its form: two different marks separate thousands and decimals, and a single one separates
   * decimals unless three digits follow. "1.250" and "1,250" are read the German way, and with a currency both are a
   * thousand. Returns null for any other text.
   */
  function readAmount(text: string): Amount | null {
    if (text.length > TEXT_MAX) return null;
    const [, before, number = '', after] = AMOUNT.exec(text.trim()) ?? [];
    const [found, minus, head = '', groups = '', mark, plain = '', decimalMark, rest = ''] =
      NUMBER.exec(number) ?? [];
    if (!found || (groups && mark === decimalMark) || !/\d/.test(found)) return null;

    const currency = before ?? after;
    const hasOneMark = groups.length === 4 && decimalMark === undefined;
    const unclearMark = hasOneMark && (mark === '.' || mark === ',') ? mark : undefined;
    const isGrouped = groups !== '' && (unclearMark !== ',' || currency !== undefined);
    const whole = isGrouped ? head + groups.replace(/\D/g, '') : head || plain || '0';
    const decimals = isGrouped ? rest : groups.slice(1) || rest;
    const digits = `${minus ? '-' : ''}${whole}${decimals && `.${decimals}`}`;

    const isUnlikely = currency === undefined && (decimals.length > 2 || unclearMark !== undefined);
    // Customer numbers are also written like "512 345 678".
    const isSum = isGrouped && (/\S/.test(mark ?? '') || decimals !== '');
    const isSure = currency !== undefined || isSum || (decimalMark === ',' && decimals.length === 2);
    return {
      size: Number(digits),
      digits,
      ...(currency && { currency: currencyText(currency) }),
      isMoney: isUnlikely ? 'hardly' : isSure ? 'surely' : 'maybe',
      ...(unclearMark && { unclearMark }),
      number,
      write(other) {
        if (unclearMark && unclearMark === other.unclearMark) return text.replace(number, other.number);
        const [wholePart, otherDecimals = ''] = String(other.size).split('.');
        const written = decimalMark ?? (mark === '.' ? ',' : '.');
        const hasDecimals = decimals !== '' || otherDecimals !== '';
        return text.replace(
          number,
          `${wholePart}${hasDecimals ? written + otherDecimals.padEnd(2, '0') : ''}`,
        );
      },
    };
  }

  return { readAmount, currencyText };
}

export const { readAmount, currencyText } = amountReader();

/** Whether a text can be a sum of money, whatever its argument is called. */
export function canBeMoney(text: string): boolean {
  return (readAmount(text)?.isMoney ?? 'hardly') !== 'hardly';
}
