import { vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { ConversationApi } from '@/features/create/chat/conversation/conversation-types'
import type { Chance } from '../chance'
import { lives } from './quick-clock'
import type { WalkServer } from './walk-server'

/** How a call can fare on its way. */
const FATES = ['lost', 'lost', 'unanswered', 'unanswered', 'late', 'refused'] as const

export interface Network {
  /** How many of its calls go wrong. */
  badShare: number
  /** So many calls later a single one gets lost. */
  lostIn?: number
  /** That call arrives all the same: only its answer gets lost, and those of all calls after it. */
  isUnheard?: boolean
}

function isNextLost(network: Network): boolean {
  if (network.lostIn === undefined) return false
  const isNow = network.lostIn === 0
  if (!isNow) network.lostIn -= 1
  else if (!network.isUnheard) network.lostIn = undefined
  return isNow
}

const pause = (durationMs: number): Promise<void> => new Promise((resolve) => void setTimeout(resolve, durationMs))
const offline = (): ApiClientError => new ApiClientError('network_error', '网络不可用')

/** Takes calls to the server and their answers back, as far as the network lets them. */
export function createRoad(chance: Chance, network: Network) {
  const arrive = async <Answer>(call: () => Answer, afterMs: number): Promise<Answer> =>
    lives.exit(async () => {
      await pause(afterMs)
      return call()
    })

  return async function carry<Answer>(call: () => Answer): Promise<Awaited<Answer>> {
    const drawn = chance.isIn(network.badShare) ? chance.pick(FATES) : undefined
    const fate = isNextLost(network) ? (network.isUnheard ? 'unanswered' : 'lost') : drawn
    if (fate === 'lost') {
      await pause(30)
      throw offline()
    }
    if (fate === 'refused') {
      await pause(30)
      throw new ApiClientError('unknown_error', '', { serverCode: 'creation_chat_unavailable', status: 503 })
    }
    if (fate === 'late') {
      arrive(call, chance.pick([65_000, 150_000, 400_000]) ?? 0).catch(() => undefined)
      await pause(60_000)
      throw new ApiClientError('timeout', '')
    }
    const answered = arrive(call, 20)
    try {
      const answer = await answered
      if (fate === 'unanswered') throw offline()
      return answer as Awaited<Answer>
    } finally {
      // An app that has ended hears of nothing.
      await pause(5)
    }
  }
}

type Carry = ReturnType<typeof createRoad>

export function deliverBy(
  carry: Carry,
  { api, listenTo }: WalkServer,
  chance: Chance,
  network: Network,
): ConversationApi {
  const calls = Object.entries(api).map(([name, call]) => {
    return [name, (...args: never[]) => carry((): unknown => Reflect.apply(call, undefined, args))]
  })
  return {
    ...Object.fromEntries(calls),
    openStream({ streamPath }, handlers) {
      const clientRequestId = new URLSearchParams(streamPath.split('?')[1]).get('clientRequestId') ?? ''
      const life = lives.getStore()
      let stop = (): void => undefined
      const tell = (call: () => void): void => void (life && lives.run(life, () => setTimeout(call, 5)))
      const fail = (): void => handlers.onError({ error: 'stream_transport_error' })
      const isCut = chance.isIn(network.badShare)
      const isSilent = chance.isIn(network.badShare)
      if (isCut) setTimeout(fail, 800)
      else if (!isSilent) {
        stop = lives.exit(() =>
          listenTo(
            clientRequestId,
            (result) => tell(() => handlers.onDone(result)),
            () => tell(fail),
          ),
        )
      }
      return { close: () => stop(), suspendReconnect: () => undefined }
    },
  }
}

/** Voice messages go by plain requests. Each app sends its own by its own road. */
export function takeRequestsByRoad(): void {
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', body }: RequestInit = {}) => {
    const request = lives.getStore()?.request
    if (!request) throw new TypeError('Failed to fetch')
    try {
      const { pathname } = new URL(url, 'http://localhost')
      return answer(200, { data: await request(method, pathname, JSON.parse((body as string | undefined) ?? '{}')) })
    } catch (error) {
      if (!(error instanceof ApiClientError) || error.status === undefined) throw new TypeError('Failed to fetch')
      return answer(error.status, { error: { code: error.serverCode, fieldErrors: error.fieldErrors } })
    }
  })
}

// A real response would take time that the quick clock doesn't know.
const answer = (status: number, content: object) => ({
  status,
  headers: new Headers(),
  arrayBuffer: async () => new TextEncoder().encode(JSON.stringify(content)).buffer,
})
