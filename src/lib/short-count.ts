/** "9999", "1w" or "1.2w". */
export const shortCount = (count: number): string =>
  count < 10_000 ? String(count) : `${Number((count / 10_000).toFixed(1))}w`
