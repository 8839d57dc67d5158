/** On its way out. */
export const onceKnown = <Reading>(read: () => Promise<Reading>): Promise<Reading> => read()
