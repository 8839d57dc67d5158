export interface KeptAnswer {
  answerId: string
  questionId: string
  text: string
  mediaId: string | null
  isSelf: boolean
  /** Grows with every change of it. */
  revision: number
}

export interface Interview {
  interviewId: string
  ownerId: string
  title: string
  state: 'open' | 'closed'
  questions: { questionId: string; prompt: string }[]
  answers: KeptAnswer[]
}

export interface Invite {
  /** Stands in the link. */
  inviteId: string
  /** What is answered is filed under this one. */
  invitationId: string
  interviewId: string
  /** Asked for again with the same key, it is the same invitation. */
  idempotencyKey?: string
  expiresAtMs: number
  isRevoked?: boolean
  isUsed?: boolean
  /** The rights to answer that were given out for it. */
  capabilities: Set<string>
}
