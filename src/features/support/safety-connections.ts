/** What reporting and blocking need of other features. `runtime/` fills it. */
export interface SafetyConnections {
  /** Whose work it is. Nothing when that can't be read now. */
  fetchReleaseOwner?(releaseId: string, capabilityToken?: string): Promise<ReleaseOwner | undefined>
  /** Everybody who takes part in a private conversation of this user. */
  fetchParticipants?(conversationId: string): Promise<readonly string[]>
  /** The feed and the lists of friends load anew, without the blocked person. Never fails. */
  refreshAfterBlock?(): Promise<void>
}

export interface ReleaseOwner {
  ownerUserId?: string | null
  isOwn: boolean
}

export const safetyConnections: SafetyConnections = {}
