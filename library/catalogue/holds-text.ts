/** The value for the placeholder in each `hasTextSql`. */
export const BLANK_CHARACTERS = ' \t\n\r\f\v\u00a0';

/** Whether a text column has more than blanks in it. Doesn't read long texts. */
export const hasTextSql = (column: string) =>
  `CASE WHEN octet_length(${column}) > 400 THEN 1 WHEN trim(${column}, ?) <> '' THEN 1 ELSE 0 END`;
