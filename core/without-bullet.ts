/** The text of a list's item: "- Send it", "• Send it" and "2) Send it" are all "Send it". */
export const withoutBullet = (line: string) => line.replace(/^\s*(?:[-*+•]|\d{1,2}[.)])\s+/, '');
