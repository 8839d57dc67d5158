import { getConsumerSession } from '@/api/consumer-auth'
import { runtimeMode } from '@/api/service-runtime'
import { createApiAssetLibraryPort } from './api-port'
import type { AssetLibraryPort } from './asset-library-port'
import { createLocalPreviewAssetPort } from './preview-port'

/** In "mock" everything stays on the phone. No build of the app has it. */
type LibraryMode = 'api' | 'mock'

let kept: { port: AssetLibraryPort; owner: string; mode: LibraryMode } | undefined

/** The same port as long as the same person asks. */
export function createAssetLibraryPort(owner: string, mode: LibraryMode = runtimeMode): AssetLibraryPort {
  if (kept?.owner === owner && kept.mode === mode) return kept.port
  resetAssetLibraryPort()
  const port = mode === 'mock' ? createLocalPreviewAssetPort() : createApiAssetLibraryPort()
  kept = { port, owner, mode }
  return port
}

export function resetAssetLibraryPort(): void {
  kept?.port.dispose()
  kept = undefined
}

getConsumerSession().subscribe(({ type }) => {
  if (type === 'session_invalidated') resetAssetLibraryPort()
})
