/** The app's shell tells of each return from the first second on. `payment-wait` listens, once it is loaded. */
export const paymentForeground: { changed?(isForeground: boolean): void } = {}
