const DIGITS = '0123456789+-'
const FORMS = { sup: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻', sub: '₀₁₂₃₄₅₆₇₈₉₊₋' }

/**
 * Converts the digits of a `sup` or `sub` element. Markdown has no marks for them, and 10² must not become 102. Its
 * escape character may stand before the sign.
 */
export const raiseDigits = (text: string, element: string) =>
  /^\\?[\d+-]+$/.test(text)
    ? text.replace(/\\?(.)/g, (_, digit) => FORMS[element as 'sup' | 'sub'][DIGITS.indexOf(digit)])
    : text
