/*
 * Starts a premiere in a fresh world of the local back end and calls its routes in process,
 * without a network. `signIn` opens a session and returns fetchers that carry its token; the
 * evening itself is begun and changed by one signed-in person. Beside the routes, the code reads
 * the evening's own record to tell what should be seen, heard and loadable at this moment, so that
 * a test can hold a client against the server.
 */
import { monotonicNowMs } from '@/platform/clock'
import { speechRoutes } from '../../service/creation/speech/read-aloud'
import { eventRoutes } from '../../service/events'
import { mediaRoutes } from '../../service/media'
import { checkAddress } from '../../service/media-addresses'
import { findSamplePerson } from '../../service/people'
import { findEvening, placeAt, rowsOf } from '../../service/premieres/evening'
import { audienceRoutes } from '../../service/premieres/audience-routes'
import { eveningRoutes } from '../../service/premieres/evening-routes'
import { premiereTools } from '../../service/premieres/evening-tools'
import { ceremonyAudioRoutes } from '../../service/premieres/ceremony-audio-routes'
import type { SpeechKind } from '../../service/premieres/speeches'
import { premiereHubRoutes } from '../../service/premieres/hub-routes'
import { liveShareRoutes } from '../../service/premieres/live-share'
import { ticketRoutes } from '../../service/premieres/ticket-routes'
import { ticketOf } from '../../service/premieres/tickets'
import { createRouter } from '../../service/router'
import { openSession } from '../../service/sessions'
import { createWorld } from '../../service/world'

interface Begin {
  kind: 'stage' | 'stitched' | 'items'
  inSeconds?: number
  pace?: number
  speeches?: SpeechKind
}

const route = createRouter({
  ...eveningRoutes,
  ...ceremonyAudioRoutes,
  ...speechRoutes,
  ...audienceRoutes,
  ...liveShareRoutes,
  ...eventRoutes,
  ...mediaRoutes,
  ...premiereTools,
  ...premiereHubRoutes,
  ...ticketRoutes,
})

/** An evening of the local back end in a world of its own, for somebody who is signed in there. */
export async function openEvening(begin: Begin) {
  const world = createWorld()
  // Minus infinity until the first `change`, so that an evening nobody has touched counts as
  // changed long ago.
  let changedAtMs = -Infinity

  /** By the name at `?as=`. */
  function signIn(signInName: string) {
    const tokens = openSession(world, findSamplePerson(signInName)?.userId ?? '')
    const headers = { authorization: `Bearer ${tokens.accessToken}`, 'x-lumo-premiere-stage': 'true' }
    // Without a body both spreads add nothing, and the request is a plain GET.
    const fetchResponse = (path: string, body?: object): Promise<Response> => {
      const init = body && { method: 'POST', body: JSON.stringify(body) }
      const type = body && { 'content-type': 'application/json' }
      return route(new Request(`http://localhost${path}`, { ...init, headers: { ...headers, ...type } }), world)
    }
    async function fetchData(path: string, body?: object): Promise<unknown> {
      const response = await fetchResponse(path, body)
      const reply = (await response.json()) as { data?: unknown }
      if (!response.ok) throw new Error(`${path}: ${JSON.stringify(reply)}`)
      return reply.data
    }
    return { tokens, fetchResponse, fetchData }
  }
  const { fetchResponse, fetchData } = signIn('chenmo')

  const { premiereId } = (await fetchData('/dev/premieres', begin)) as { premiereId: string }
  const evening = findEvening(world, premiereId)
  if (!evening) throw new Error('no evening has begun')

  // Seconds of film that have run so far. Each row adds its elapsed part, cut off at its end, and
  // 0 while it is still to come: with rows of 10 s and 20 s and the clock 4 s into the second,
  // that is 10 + 4 = 14. Unless the evening is stitched, only episode clips count.
  const streamSeconds = (): number =>
    rowsOf(evening)
      .filter(({ item }) => evening.kind === 'stitched' || item.type === 'episode_clip')
      .reduce((sum, { startMs, endMs }) => sum + Math.max(0, Math.min(Date.now(), endMs) - startMs), 0) / 1000

  return {
    premiereId,
    signIn,
    /** For the person whose token the request has. */
    answer: (request: Request) => route(request, world),
    ticketIdOf: (signInName: string) =>
      ticketOf(evening, { userId: findSamplePerson(signInName)?.userId ?? '' })?.ticketId,
    timesHeard: (words: string) => evening.events.filter(({ payload }) => payload?.content === words).length,
    fetchData,
    fetchText: async (path: string): Promise<string> => (await fetchResponse(path)).text(),
    /** Of this premiere. */
    ask: (path: string, body?: object) => fetchData(`/api/v1/premieres/${premiereId}/${path}`, body),
    change(order: object): Promise<unknown> {
      // Noted before the request goes out, so that the time a follower gets to adapt is never
      // counted from before the order was given.
      changedAtMs = monotonicNowMs()
      return fetchData('/dev/premieres', { premiereId, ...order })
    },
    changedAtMs: () => changedAtMs,
    eventCount: () => evening.events.length,
    /** How long a speech is; 0 once its address is of no use. */
    speechSeconds(address: string): number {
      const url = new URL(address.replace(/^.*\.test/, 'http://localhost/media'))
      try {
        // An address that is of no use makes this throw, and the catch turns that into 0, which
        // the posed sounds take for a file that fails.
        checkAddress(url)
        return Object.values(evening.speeches).find(({ mediaId }) => url.pathname.includes(mediaId))?.seconds ?? 0
      } catch {
        return 0
      }
    },
    secondsLeft: () => (placeAt(evening, Date.now()).endsAtMs - Date.now()) / 1000,
    /** The last second of the film that a player can have: a stream lists the piece that is running. */
    loadableSecond: () => (evening.kind === 'items' ? Infinity : Math.floor(streamSeconds() / 2) * 2 + 2),
    /** What everybody should see now, told by the server's own clock. */
    truth() {
      const { row } = placeAt(evening, Date.now())
      const hasFilm = row && (evening.kind === 'stage' ? row.item.type === 'episode_clip' : Boolean(row.item.mediaId))
      const own = row ? (Date.now() - row.startMs) / 1000 : 0
      // With `items` a film starts with its row, so its second is the row's own time. Otherwise
      // one stream runs through the evening, and the common second lies 3 s behind what has run:
      // after 14 s it is 11. Null means that no film is due.
      return {
        itemId: row?.item.programItemId,
        second: hasFilm ? (evening.kind === 'items' ? own : streamSeconds() - 3) : null,
        isClip: row?.item.type === 'episode_clip',
        /** Nobody can still be where all were before. */
        isSure: own > 8,
      }
    },
  }
}
