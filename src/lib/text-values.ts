// Checks of single values that no schema describes. Their names mean what they mean in `decode`.

export const isFilled = (value: unknown): value is string => typeof value === 'string' && /\S/.test(value)

export const trimmedOr = (value: unknown, otherwise = ''): string =>
  (typeof value === 'string' && value.trim()) || otherwise
