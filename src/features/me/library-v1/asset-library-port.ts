import type { AssetDraft } from './asset-draft'
import type { AssetKind, AssetLibraryRecord, AssetMediaRef, AssetPeriod } from './asset-records'

export interface AssetLibraryPage {
  items: readonly AssetLibraryRecord[]
  nextCursor: string | null
  /** Null where nobody knows. */
  counts: Record<AssetKind, number | null>
}

/** Something of this phone that an asset is made with. */
export interface AssetMediaSource {
  filePath: string
  byteCount?: number
  mimeType?: string
  /** Browsers have it, phones don't. */
  file?: File
}

/**
 * "forbidden": drop all that was read before. "unknown": a write may have been done, so look at the asset instead of sending it
 * again.
 */
export type AssetLibraryErrorCode = 'invalid' | 'unavailable' | 'not_found' | 'conflict' | 'forbidden' | 'unknown'

/** Its message is shown as it is. */
export class AssetLibraryPortError extends Error {
  override readonly name = 'AssetLibraryPortError'
  constructor(
    message: string,
    readonly code: AssetLibraryErrorCode = 'invalid',
    /** What the server answered. */
    readonly status?: number,
  ) {
    super(message)
  }
}

/**
 * Where the library has its assets from. All that fails, fails with an `AssetLibraryPortError`. What is asked for twice under
 * one key happens once.
 */
export interface AssetLibraryPort {
  /** Everything stays on this phone, so assets can be made. */
  readonly preview: boolean
  list(query: { kind: AssetKind; cursor: string | null }): Promise<AssetLibraryPage>
  get(assetId: string): Promise<AssetLibraryRecord>
  prepareMedia(source: AssetMediaSource, kind: 'image' | 'audio', operationKey: string): Promise<AssetMediaRef>
  create(draft: AssetDraft, operationKey: string): Promise<AssetLibraryRecord>
  /** Begins to draw it; `get` tells how far it is. */
  generate(
    assetId: string,
    request: { expectedRevision: number; operationKey: string; period?: AssetPeriod },
  ): Promise<AssetLibraryRecord>
  remove(assetId: string, expectedRevision: number): Promise<void>
  saveVoice(assetId: string, voice: AssetMediaRef, expectedRevision: number): Promise<AssetLibraryRecord>
  /** Every later call fails. */
  dispose(): void
}

const refuse = (): Promise<never> => Promise.reject(new AssetLibraryPortError('资产库服务暂未开放', 'unavailable'))

export const unavailableAssetLibraryPort: AssetLibraryPort = {
  preview: false,
  list: refuse,
  get: refuse,
  prepareMedia: refuse,
  create: refuse,
  generate: refuse,
  remove: refuse,
  saveVoice: refuse,
  dispose: () => undefined,
}
