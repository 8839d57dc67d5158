import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { findSamplePerson } from '../../service/people'
import { eveningsOf } from '../../service/premieres/evening'
import { premiereTools } from '../../service/premieres/evening-tools'
import { photoJobsOf } from '../../service/premieres/red-carpet/photo-jobs'
import { redCarpetRoutes } from '../../service/premieres/red-carpet/red-carpet-routes'
import { ticketOf } from '../../service/premieres/tickets'
import { createRouter } from '../../service/router'
import { openSession } from '../../service/sessions'
import { createWorld } from '../../service/world'

const route = createRouter({ ...redCarpetRoutes, ...premiereTools })

/** The first bytes of a picture are all that the local back end looks at. */
const PHOTO = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 0, 0])

/** The local back end of the photos, under the app's own way to it. `around` may lose a call, or its answer. */
export async function openRedCarpet(
  around: (path: string, send: () => Promise<Response>) => Promise<Response> = (_, send) => send(),
) {
  const world = createWorld()
  const signIn = (name: string): void => {
    getConsumerSession().clearSession()
    getConsumerSession().setSession(openSession(world, findSamplePerson(name)?.userId ?? ''))
  }
  signIn('chenmo')
  await route(new Request('http://localhost/dev/premieres', { method: 'POST' }), world)
  const [evening] = eveningsOf(world).values()
  const ticket = evening && ticketOf(evening, { userId: findSamplePerson('chenmo')?.userId ?? '' })
  if (!evening || !ticket) throw new Error('no ticket')

  const sent: string[] = []
  const answering = new Set<Request>()
  const answer = async (request: Request): Promise<Response> => {
    answering.add(request)
    try {
      return await route(request, world)
    } finally {
      answering.delete(request)
    }
  }
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', headers, body }: RequestInit = {}) => {
    if (url.startsWith('blob:')) return new Response(PHOTO)
    const { pathname } = new URL(url, 'http://localhost')
    sent.push(`${method} ${pathname.replace('/api/v1/premiere/red-carpet/', '')}`)
    return around(pathname, () => answer(new Request(`http://localhost${pathname}`, { method, headers, body })))
  })
  /** Forms are read outside the clock that a test has in its hands. */
  const settle = async (): Promise<void> => {
    for (let turn = 0; turn < 3 || answering.size > 0; turn += 1) await new Promise((resolve) => setImmediate(resolve))
  }
  const context = { premiereId: evening.premiereId, ticketId: ticket.ticketId }
  return { sent, signIn, settle, context, jobs: photoJobsOf(world) }
}
