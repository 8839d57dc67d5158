/** On its way out. */
export const waitForOwnChange = (_path: string): Promise<void> | undefined => undefined
/** On its way out. */
export const lagLeftMs = (_path: string): number => 0
