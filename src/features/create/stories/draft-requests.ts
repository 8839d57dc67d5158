/** The date of an ISO instant. */
export const dateOnly = (instant: string): string => instant.slice(0, 10)

/** A draft that was changed elsewhere since is refused. */
export const draftSequenceBody = (draftSequence: number) => ({ expectedDraftSequence: draftSequence })
