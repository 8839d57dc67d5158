/*
 * Plays the part of the asset server from maps in memory. Every asynchronous method goes through
 * one wrapper, which refuses a disposed port and finishes the drawings that are due before the
 * method itself runs. Writes that carry an operation key also pass a memory of earlier keys, so a
 * repeat gets its answer without a second effect. Records are replaced, not altered, and callers
 * get copies.
 */
import { canonicalText } from '@/lib/canonical'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { createUuid } from '@/platform/random'
import { generationPeriodsOf, validateAssetDraft, type AssetDraft } from './asset-draft'
import { AssetLibraryPortError, type AssetLibraryPort } from './asset-library-port'
import { isBeingDrawn, type AssetKind, type AssetLibraryRecord, type AssetMediaRef } from './asset-records'
import { sampleAssets, samplePictureOf } from './preview-samples'

const GENERATION_MS = 1600
const PAGE_SIZE = 20
const LARGEST_BYTES = { image: 10_485_760, audio: 20_971_520 } as const

const conflict = (message: string) => new AssetLibraryPortError(message, 'conflict')
const changed = () => conflict('资产已更新，请刷新后再操作')
/**
 * ISO times sort correctly as text. Equal times fall back to the id, so the order stays the same
 * from page to page.
 */
const byNewest = (one: AssetLibraryRecord, other: AssetLibraryRecord): number =>
  other.updatedAt.localeCompare(one.updatedAt) || other.assetId.localeCompare(one.assetId)

/** A library that lives in this phone's memory, where everything can be tried. */
export function createLocalPreviewAssetPort(): AssetLibraryPort {
  const assets = new Map(sampleAssets().map((asset) => [asset.assetId, asset]))
  // The end of each running drawing in milliseconds, by asset id. An entry can outlast its asset
  // until the next call clears it.
  const generationEnds = new Map<string, number>()
  // One memory for media, creation and drawing, so a key used for one of them conflicts when it
  // comes with the content of another.
  const once = createOnce()
  let isDisposed = false

  function assertOpen(): void {
    if (isDisposed) throw new AssetLibraryPortError('预览已结束', 'unavailable')
  }

  // Without an expected revision only existence is checked.
  function find(assetId: string, expectedRevision?: number): AssetLibraryRecord {
    const asset = assets.get(assetId)
    if (!asset) throw new AssetLibraryPortError('资产不存在或已删除', 'not_found')
    if (expectedRevision !== undefined && expectedRevision !== asset.revision) throw changed()
    return asset
  }

  function change(asset: AssetLibraryRecord, changes: Partial<AssetLibraryRecord>): AssetLibraryRecord {
    // Revision and time come after the changes, so no caller can override them.
    const next = { ...asset, ...changes, revision: asset.revision + 1, updatedAt: new Date().toISOString() }
    assets.set(asset.assetId, next)
    return cloneJsonValue(next)
  }

  /** There is no timer: each call first finishes the drawings that are due. */
  function settleGenerations(): void {
    for (const [assetId, endsAt] of generationEnds) {
      const asset = assets.get(assetId)
      // The entry of a removed asset is dropped at once, without waiting for its end.
      if (asset && Date.now() < endsAt) continue
      generationEnds.delete(assetId)
      // The record gets the time of this call, not the moment the drawing was due.
      if (asset) change(asset, drawn(asset))
    }
  }

  /** Everybody waits for what they asked for, as with a server. */
  const operation =
    <Given extends unknown[], Answer>(run: (...given: Given) => Answer) =>
    async (...given: Given): Promise<Answer> => {
      // Throws inside an async function, so the caller sees a rejected promise.
      assertOpen()
      // Has to precede the run, because finishing a drawing raises the revision that the run may
      // compare.
      settleGenerations()
      return run(...given)
    }

  return {
    preview: true,

    list: operation(({ kind, cursor }) => {
      const all = [...assets.values()].sort(byNewest)
      const ofKind = all.filter((asset) => asset.kind === kind)
      // The cursor is an offset into the assets of this kind. With 21 of them the first page ends
      // at 20 and hands out "20"; the next would end at 40 and hands out null.
      const start = Number(cursor ?? 0)
      const end = start + PAGE_SIZE
      const countOf = (counted: AssetKind): number => all.filter((asset) => asset.kind === counted).length
      return {
        items: cloneJsonValue(ofKind.slice(start, end)),
        nextCursor: end < ofKind.length ? String(end) : null,
        counts: { character: countOf('character'), prop: countOf('prop'), scene: countOf('scene') },
      }
    }),

    get: operation((assetId) => cloneJsonValue(find(assetId))),

    prepareMedia: operation(({ filePath, byteCount, mimeType, file }, kind, operationKey) => {
      // The size of the file itself wins. If no size is known at all, the check below lets it
      // pass.
      const bytes = file?.size ?? byteCount
      if (!filePath || bytes === 0 || (bytes ?? 0) > LARGEST_BYTES[kind]) {
        throw new AssetLibraryPortError('文件过大或无法读取')
      }
      const content = { url: filePath, mimeType: file?.type || mimeType, byteCount: bytes }
      return once(operationKey, { kind, ...content }, (): AssetMediaRef => {
        return { mediaId: createUuid(), origin: 'local-preview', ...content }
      })
    }),

    create: operation((draft, operationKey) => {
      const problem = validateAssetDraft(draft)
      if (problem) throw new AssetLibraryPortError(problem)
      // Only the id is remembered. A repeat therefore shows the asset as it is now, or fails with
      // "not_found" if it has been removed.
      const assetId = once(operationKey, draft, () => {
        const asset = recordOf(draft)
        assets.set(asset.assetId, asset)
        return asset.assetId
      })
      return cloneJsonValue(find(assetId))
    }),

    generate: operation((assetId, { expectedRevision, operationKey, period }) => {
      // The expected revision is not part of the content compared, and a repeat skips the checks
      // inside.
      once(operationKey, { assetId, period }, () => {
        const asset = find(assetId)
        // Comes before the revision check: the start has raised the revision, so a second order
        // would otherwise hear only that the asset has changed.
        if (isBeingDrawn(asset)) throw conflict('正在生成，请稍候')
        if (expectedRevision !== asset.revision) throw changed()
        generationEnds.set(assetId, Date.now() + GENERATION_MS)
        change(asset, { generation: { operationKey, taskId: createUuid(), state: 'running', period } })
        return assetId
      })
      return cloneJsonValue(find(assetId))
    }),

    remove: operation((assetId, expectedRevision) => {
      // The lookup throws on a missing or changed asset before anything is deleted.
      assets.delete(find(assetId, expectedRevision).assetId)
    }),

    saveVoice: operation((assetId, voice, expectedRevision) => {
      const asset = find(assetId, expectedRevision)
      if (asset.kind !== 'character') throw new AssetLibraryPortError('只有人物资产可以保存声音')
      return change(asset, { voice: { ...voice } })
    }),

    dispose: () => void (isDisposed = true),
  }
}

/** What was asked for twice happens once. */
function createOnce() {
  const known = new Map<string, { content: string; answer: unknown }>()
  return <Answer>(operationKey: string, given: object, perform: () => Answer): Answer => {
    const content = canonicalText(given)
    const earlier = known.get(operationKey)
    if (earlier && earlier.content !== content) throw conflict('同一操作的内容已改变')
    if (earlier) return earlier.answer as Answer
    // If this throws, nothing is recorded, and the same key may be tried again.
    const answer = perform()
    known.set(operationKey, { content, answer })
    return answer
  }
}

/**
 * The mode is taken out because a draft may lack one, while a record then says "unknown". The rest
 * is cloned, so later edits of the draft do not reach the store.
 */
function recordOf({ mode, ...draft }: AssetDraft): AssetLibraryRecord {
  const now = new Date().toISOString()
  return {
    ...cloneJsonValue(draft),
    assetId: createUuid(),
    revision: 1,
    mode: mode ?? 'unknown',
    name: draft.name.trim(),
    createdAt: now,
    updatedAt: now,
    variants: {},
    result: null,
    voice: null,
    generation: null,
    engineRef: null,
  }
}

function drawn(asset: AssetLibraryRecord): Partial<AssetLibraryRecord> {
  const generation = asset.generation && { ...asset.generation, state: 'completed' as const }
  const picture = samplePictureOf(asset.kind)
  if (asset.kind !== 'character') return { generation, result: picture }
  const period = generation?.period
  // A period named in the order is drawn alone; otherwise all periods of the asset are. A period
  // drawn before gets the new picture, the others keep theirs.
  const periods = period ? [period] : generationPeriodsOf(asset)
  return { generation, variants: { ...asset.variants, ...Object.fromEntries(periods.map((id) => [id, picture])) } }
}
