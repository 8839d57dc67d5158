/** What uploads ask of the features above them. `runtime/` fills it; without it nothing is refused. */
export interface UploadConnections {
  /** Throws when files for this purpose may not leave the phone yet. */
  guardPurpose?(purpose: string): void
}

export const uploadConnections: UploadConnections = {}
