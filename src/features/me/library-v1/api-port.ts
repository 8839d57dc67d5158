/*
 * Reads catalogued props and scenes from the server and leaves every write refused. `list` adopts
 * the project named by the first page and notes an engine reference for each item; `get` needs
 * that reference, so an asset must have been listed first. Both go through `fetch`, which rejects
 * replies that arrive after disposal or after `forget` has moved the epoch, and turns failed
 * requests into `AssetLibraryPortError`.
 */
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { withQuery } from '@/lib/query'
import { AssetLibraryPortError, unavailableAssetLibraryPort, type AssetLibraryPort } from './asset-library-port'
import type { AssetEngineRef } from './asset-records'
import { brokenReply, decodeCatalogPage, decodeLibraryCatalogAsset } from './catalog-asset'

const PATH = '/api/v1/asset-library'
/**
 * `get` compares just these fields; a changed `catalogRevision` alone doesn't make it another
 * asset.
 */
const SAME_ASSET = ['assetVersionRef', 'projectRef', 'subjectRef', 'contentDigest'] as const
const LOST_ACCESS = ['asset_library_forbidden', 'asset_library_access_changed', 'asset_library_unavailable']

const closed = () => new AssetLibraryPortError('会话已变更，请重新打开资产库', 'unavailable')

/** The props and scenes of the current project. They can only be looked at. */
export function createApiAssetLibraryPort(): AssetLibraryPort {
  /** Which project the server answers for. */
  let contextRef: string | null = null
  /** Of every asset that was listed. */
  const engineRefs = new Map<string, AssetEngineRef>()
  /** Moves as soon as nothing counts that was read before. */
  let scopeEpoch = 0
  let lastList = 0
  let isDisposed = false

  function assertOpen(): void {
    if (isDisposed) throw closed()
  }

  function forget(nextContextRef: string | null): void {
    engineRefs.clear()
    contextRef = nextContextRef
    scopeEpoch += 1
  }

  // The epoch is taken before the wait. If another request loses access meanwhile, `forget` moves
  // it, and this reply fails as "forbidden" even though it arrived intact.
  async function fetch(path: string): Promise<unknown> {
    assertOpen()
    const epoch = scopeEpoch
    try {
      const { data } = await getConsumerApiClient().request(path, { responseMode: 'raw' })
      assertOpen()
      if (epoch !== scopeEpoch) throw new AssetLibraryPortError('资产范围已变更，请重新加载', 'forbidden')
      return data
    } catch (error) {
      // After disposal this replaces whatever went wrong with the closed error, so a late 403 no
      // longer reaches `explain`.
      assertOpen()
      throw error instanceof AssetLibraryPortError ? error : explain(error)
    }
  }

  function explain(error: unknown): AssetLibraryPortError {
    const { status, code, serverCode } = failureFacts(error)
    const reason = serverCode ?? code ?? ''
    // Losing access also clears `contextRef`, so the next `list` can adopt whichever project the
    // server then names.
    if (status === 401 || status === 403 || LOST_ACCESS.includes(reason)) {
      forget(null)
      return new AssetLibraryPortError('资产访问权限不可用，请重新加载或联系管理员', 'forbidden')
    }
    if (reason === 'asset_library_not_found') {
      return new AssetLibraryPortError('资产或对应引擎接口不可用', 'not_found', status)
    }
    if (reason === 'asset_library_invalid_query') {
      return new AssetLibraryPortError('查询已失效，请刷新资产列表', 'invalid', status)
    }
    return new AssetLibraryPortError('资产读取失败，请重试或联系管理员检查项目接入权限', 'unavailable', status)
  }

  // The spread must come first: `list`, `get` and `dispose` override its refusals, the rest stays
  // refused.
  return {
    ...unavailableAssetLibraryPort,

    async list({ kind, cursor }) {
      assertOpen()
      if (kind === 'character') {
        throw new AssetLibraryPortError('人物时期与引擎造型尚未接通，请切换道具或场景', 'unavailable')
      }
      lastList += 1
      const number = lastList
      const reply = await fetch(withQuery(PATH, { kind, cursor, contextRef }))
      // Only the newest list counts. If list 2 starts while list 1 is waiting, reply 1 is dropped
      // before it can touch `contextRef` or the references.
      if (number !== lastList) throw new AssetLibraryPortError('已切换查询，请重试', 'unknown')
      const page = decodeCatalogPage(reply, kind)
      if (contextRef !== null && contextRef !== page.contextRef) {
        // The new project is kept but its page is thrown away, so a caller drops the old items and
        // loads again, now with the matching `contextRef`.
        forget(page.contextRef)
        throw new AssetLibraryPortError('当前项目范围已变更，请重新加载资产', 'forbidden')
      }
      contextRef = page.contextRef
      // References add up over pages and kinds; an asset listed again gets its newest one.
      for (const { assetId, engineRef } of page.items) engineRefs.set(assetId, engineRef)
      return { items: page.items, nextCursor: page.nextCursor, counts: { character: null, prop: null, scene: null } }
    },

    async get(assetId) {
      assertOpen()
      const known = engineRefs.get(assetId)
      if (!known) throw new AssetLibraryPortError('请先刷新资产列表', 'not_found')
      const path = `${PATH}/${encodeURIComponent(assetId)}`
      const asset = decodeLibraryCatalogAsset(
        await fetch(withQuery(path, { versionRef: known.assetVersionRef, contextRef })),
      )
      // The version that was listed is asked for, so a reply about another asset, version, project
      // or content counts as broken.
      const isSame = asset.assetId === assetId && SAME_ASSET.every((name) => asset.engineRef[name] === known[name])
      if (!isSame) throw brokenReply()
      return asset
    },

    dispose() {
      isDisposed = true
      engineRefs.clear()
    },
  }
}
