/** A button that can wait says meanwhile what is under way. It takes no taps then. */
export type ButtonWait = { loading?: false; waitLabel?: string } | { loading?: boolean; waitLabel: string }
