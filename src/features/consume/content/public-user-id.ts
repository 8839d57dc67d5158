/** The number by which people find each other. */
export const isPublicUserId = (value: unknown): value is string =>
  typeof value === 'string' && /^[1-9]\d{8}$/.test(value)
