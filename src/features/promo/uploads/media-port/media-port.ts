/** What a phone can do with a video before it is on the server. */
export interface MediaUploadCapabilities {
  platform: 'android' | 'ios' | 'harmony' | 'unsupported'
  prepareLocalMedia: boolean
  uploadFileRange: boolean
  /** Staged files are still there after a restart. */
  persistentStaging: boolean
}

export interface MediaUploadProgress {
  taskId: string
  phase: 'staging' | 'hashing' | 'uploading'
  completedBytes: number
  totalBytes: number
}

/** A copy of a video that nobody else can change. */
export interface InspectedLocalMedia {
  stagedFileId: string
  /** Where it can be played. */
  stagedPath: string
  sizeBytes: number
  mimeType: 'video/mp4' | 'video/quicktime'
  sha256: string
  durationMs: number | null
  width: number | null
  height: number | null
  frameRate: number | null
  estimatedBitrateBps: number | null
}

export interface PreparedLocalMedia extends InspectedLocalMedia {
  originalFilename: string
}

export interface MediaPreparation {
  taskId: string
  sourceUri: string
  originalFilename: string
  onProgress(event: MediaUploadProgress): void
}

export interface RangeUpload {
  taskId: string
  stagedFileId: string
  offsetBytes: number
  lengthBytes: number
  uploadUrl: string
  headers: Readonly<Record<string, string>>
  timeoutMs: number
  onProgress(event: MediaUploadProgress): void
}

export interface UploadedRange {
  bytesSent: number
  sha256: string
  etag: string
  statusCode: number
}

/** Holds the bytes of uploads, so that nobody else has to. */
export interface NativeMediaUploadPort {
  getMediaUploadCapabilities(): MediaUploadCapabilities
  prepareLocalMedia(media: MediaPreparation): Promise<PreparedLocalMedia>
  inspectPreparedLocalMedia(stagedFileId: string): Promise<InspectedLocalMedia>
  uploadPreparedRange(range: RangeUpload): Promise<UploadedRange>
  /** Stops what is under way. The staged file stays. */
  cancelNativeMediaTask(taskId: string): Promise<void>
  deletePreparedLocalMedia(stagedFileId: string): Promise<void>
}

/** Every failure of a port has a code, which is its message too. */
export class MediaPortError extends Error {
  override readonly name = 'MediaPortError'
  constructor(
    readonly code: string,
    readonly status?: number,
    readonly taskId?: string,
  ) {
    super(code)
  }
}
