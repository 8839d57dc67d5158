import { getConsumerApiClient } from '@/api/consumer-auth'
import { lagLeftMs } from '@/api/change-subjects'
import type { RequestClient } from '@/api/request-client'
import { MINE_RESOURCES, workResourceOf, type MineResourceKind, type MineResources } from './mine-resource-kinds'
import type { MineResourceSource } from './mine-resource-types'
import type { AccountServer, MineResource } from './resources/mine-resource'

const resourceOf = <Kind extends MineResourceKind>(kind: Kind) =>
  MINE_RESOURCES[kind] as MineResource<MineResources[Kind]>

/** Lists of works all change together. */
const SUBJECTS: Partial<Record<MineResourceKind, string>> = {
  profile: '/api/v1/profiles',
  premieres: '/api/v1/premieres',
}

/** What the server and the phone's copies tell of one account. */
export function createMineResourceSource(accountId: string): MineResourceSource {
  const client = getConsumerApiClient()
  function server(signal: AbortSignal, mayBeOlder = false): AccountServer {
    const request: RequestClient['request'] = (path, asked) => client.request(path, { ...asked, signal, mayBeOlder })
    return { accountId, client: { ...client, request }, signal, read: async (path) => (await request(path)).data }
  }
  return {
    load: (kind, signal, cursor, mayBeOlder) => resourceOf(kind).load(server(signal, mayBeOlder), cursor),
    isLagging: (kind) => lagLeftMs(SUBJECTS[kind] ?? '/api/v1/creator') > 0,
    async checkStatuses(tab, ids, data, signal) {
      const answers = ids.map((id) => workResourceOf(tab).hasMovedOn(data, id, server(signal)))
      return (await Promise.all(answers)).includes(true)
    },
    validate: (kind, copy) => MINE_RESOURCES[kind].canShowCopy(copy, accountId),
  }
}
