/** Where the app itself was loaded from, for a service that stands at the same place. */
export const pageOrigin = (): string => location.origin
