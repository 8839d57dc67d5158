/** What goes wrong with recorders. */
export const RECORDER_OUTCOMES = ['works', 'refuses', 'breaks', 'never-stops', 'late', 'no-file', 'overflows'] as const
