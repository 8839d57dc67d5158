/*
 * Binds one account id to the calls that the store needs: reading a kind, checking single works
 * and judging a stored copy. Each call to the server gets its own object with its abort signal, so
 * a read that is given up can end its request.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { MINE_RESOURCES, workResourceOf, type MineResourceKind, type MineResources } from './mine-resource-kinds'
import type { MineResourceSource } from './mine-resource-types'
import type { AccountServer, MineResource } from './resources/mine-resource'

const resourceOf = <Kind extends MineResourceKind>(kind: Kind) =>
  MINE_RESOURCES[kind] as MineResource<MineResources[Kind]>

/** What the server and the phone's copies tell of one account. */
export function createMineResourceSource(accountId: string): MineResourceSource {
  const client = getConsumerApiClient()
  const server = (signal: AbortSignal): AccountServer => ({
    accountId,
    client,
    signal,
    read: async (path) => (await client.request(path, { signal })).data,
  })
  return {
    load: (kind, signal, cursor) => resourceOf(kind).load(server(signal), cursor),
    async checkStatuses(tab, ids, data, signal) {
      const answers = ids.map((id) => workResourceOf(tab).hasMovedOn(data, id, server(signal)))
      // The ids are asked side by side; one failure rejects the whole check.
      return (await Promise.all(answers)).includes(true)
    },
    validate: (kind, copy) => MINE_RESOURCES[kind].canShowCopy(copy, accountId),
  }
}
