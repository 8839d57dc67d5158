import type { RequestClient } from '@/api/request-client'
import { isObjectRecord } from '@/lib/object-record'

/** Asks the server in the name of one account. */
export interface AccountServer {
  accountId: string
  client: RequestClient
  signal: AbortSignal
  read(path: string): Promise<unknown>
}

/** Something that the me tab shows, and that the phone keeps a copy of. */
export interface MineResource<Data> {
  /** Throws when it fails. */
  load(server: AccountServer, cursor?: string): Promise<Data>
  /** Another version of the app may have written the copy: what doesn't look as this one writes it is not shown. */
  canShowCopy(copy: unknown, accountId: string): boolean
}

/** One entry of a list. */
export type WorkOf<Data> = Data extends readonly (infer Work)[] | { items: (infer Work)[] } ? Work : never

export interface MineWorkResource<Data> extends MineResource<Data> {
  /** It is under review, or being made ready: while somebody looks at it, the server is asked what has become of it. */
  isUnderWay(work: WorkOf<Data>): boolean
  /** Whether this work has moved on since its list was read. One that isn't listed hasn't. */
  hasMovedOn(list: Data, assetId: string, server: AccountServer): Promise<boolean>
}

export async function readStatus(server: AccountServer, path: string): Promise<Record<string, unknown>> {
  const status = await server.read(path)
  if (!isObjectRecord(status)) throw new Error('作品状态无效')
  return status
}

export const findWork = <Work extends { assetId: string }>(works: readonly Work[], id: string): Work | undefined =>
  works.find(({ assetId }) => assetId === id)
