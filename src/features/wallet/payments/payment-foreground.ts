/** The app's shell tells of each return from the first second on. Whoever waits for a payment listens, once there is one. */
export const paymentForeground: { changed?(isForeground: boolean): void } = {}
