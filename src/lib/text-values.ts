// Checks of single values that no schema describes. Their names mean what they mean in `decode`.

export const isFilled = (value: unknown): value is string => typeof value === 'string' && /\S/.test(value)

/** A missing text is none of them. */
export const isOneOf = <Text extends string>(text: Text | undefined, ...texts: NoInfer<Text>[]): boolean =>
  text !== undefined && texts.includes(text)

export const trimmedOr = (value: unknown, otherwise = ''): string =>
  (typeof value === 'string' && value.trim()) || otherwise
