/** The value for the placeholder in each `holdsText`. */
export const BLANKS = ' \t\n\r\f\v\u00a0';

/** Whether a text column has more than blanks in it. Doesn't read long texts. */
export const holdsText = (column: string) =>
  `CASE WHEN octet_length(${column}) > 400 THEN 1 WHEN trim(${column}, ?) <> '' THEN 1 ELSE 0 END`;
