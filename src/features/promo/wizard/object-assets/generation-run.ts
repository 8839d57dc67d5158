/** What a generation is wanted for: the form, or the sheet of a candidate. */
export interface PromoGenerationInput {
  /** Tells one input from another by being the same object. */
  draft: object
  /** It is still on the screen. */
  current(): boolean
  /** The first result becomes the choice by itself. */
  useOnSuccess?: boolean
  /** Its creator has closed it, and goes on with something else while the picture is drawn. */
  unseen?(): boolean
  /** From the description alone, not after the picture that is looked at. */
  redraw?: boolean
}

/** The one generation that is followed. */
export interface PromoGenerationRun {
  readonly draft: object
  /** Of its operation. */
  readonly key: string
  readonly requirementId: string
  /** The asset that was on the screen when it began. */
  readonly targetId: string
  /** The tile that it was begun from. None when it was begun in the form. */
  readonly tileKey: string | undefined
  /** "retry": nobody follows it any more, and somebody may go on. */
  phase: 'submitting' | 'checking' | 'generating' | 'retry'
}
