/** A story that its author can have filmed. */
export interface ProductionSource {
  storyId: string
  /** The version that would be filmed. */
  versionId: string
  title: string
  releaseId: string | null
  coverUrl: string | null
  coverMediaId: string | null
}
