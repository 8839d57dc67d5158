import type { AssetLibraryPort } from './asset-library-port'
import type { AssetLibraryRecord } from './asset-records'

/** By asset, the drawing of which nobody knows what became of it. */
const operations = new WeakMap<AssetLibraryPort, Map<string, string>>()

export function rememberUnknownOperation(port: AssetLibraryPort, assetId: string, operationKey: string): void {
  const ofPort = operations.get(port) ?? new Map<string, string>()
  operations.set(port, ofPort.set(assetId, operationKey))
}

export const unknownOperationKeyOf = (port: AssetLibraryPort, assetId: string): string | undefined =>
  operations.get(port)?.get(assetId)

/** The asset as it is to be shown. As soon as it tells of the drawing itself, there is nothing unknown any more. */
export function reconcileUnknownGeneration(port: AssetLibraryPort, asset: AssetLibraryRecord): AssetLibraryRecord {
  const operationKey = unknownOperationKeyOf(port, asset.assetId)
  if (operationKey === undefined) return asset
  const own = asset.generation?.operationKey === operationKey ? asset.generation : undefined
  if (own && own.state !== 'unknown') {
    operations.get(port)?.delete(asset.assetId)
    return asset
  }
  const generation = { operationKey, taskId: own?.taskId ?? null, state: 'unknown', message: '结果待确认' } as const
  return { ...asset, generation }
}
