/*
 * Brings a person into the app in a browser window, or lets them act at the back end by plain
 * calls. The phone build is told at opening who it is, while the web build goes through its
 * sign-in form, and only in the first window. `openOtherPhone` takes service, origin and world
 * from an app that is already open, so its calls go to the same place.
 */
import { findSamplePerson } from '../../service/people'
import { openApp, type OpenedApp } from './app'
import { ASKS_TO_SIGN_IN as START, signIn } from './create-tab'
import type { OtherPhone } from './page-addresses'

export type Build = 'phone' | 'web'

/** In a first window, or in another one of the same browser. */
export async function openSignedIn(build: Build, as: string, sameAs?: OpenedApp): Promise<OpenedApp> {
  const app = await openApp({ build, sameAs, path: START, ...(build === 'phone' && { as }) })
  if (build === 'web' && !sameAs) await signIn(app, findSamplePerson(as)?.phone ?? '')
  await app.page.locator(`[data-route="${START.slice(1)}"]`).waitFor()
  return app
}

/** The same person at the back end, without an app. */
export async function openOtherPhone({ service, origin, world }: OpenedApp, as: string): Promise<OtherPhone> {
  // The refresh token is exchanged once, and the access token from it serves all later calls.
  // Nothing here renews it.
  const { refreshToken } = (await service.call('GET', `/dev/sign-in?as=${as}`)) as { refreshToken: string }
  const session = { refreshToken, clientChannel: 'native' }
  const { accessToken } = (await service.call('POST', '/api/v1/auth/refresh', session)) as { accessToken: string }
  const headers = { 'x-service-world': world, authorization: `Bearer ${accessToken}` }
  // `order` decides the kind of call: without it a GET with no body, with it a POST, even when it
  // is `{}`, as `make` sends by default.
  async function ask(path: string, order?: object): Promise<unknown> {
    const init = order && { method: 'POST', body: JSON.stringify(order) }
    const type = order && { 'content-type': 'application/json' }
    const reply = await fetch(`${origin}/api/v1/${path}`, { ...init, headers: { ...headers, ...type } })
    const body = (await reply.json()) as { data?: unknown }
    if (!reply.ok) throw new Error(`${path}: ${JSON.stringify(body)}`)
    return body.data ?? body
  }
  return {
    // Takes the first entry that has this id and equals `has` in each named field. An empty `has`
    // fits every entry.
    async findId(list, idName, has = {}) {
      const entries = entriesOf(await ask(list)).filter(
        (entry) => entry[idName] && Object.entries(has).every(([name, value]) => entry[name] === value),
      )
      if (!entries[0]) throw new Error(`No entry in ${list} has this ${idName}`)
      return String(entries[0][idName])
    },
    read: (path) => ask(path),
    make: (path, order = {}) => ask(path, order) as Promise<Record<string, string>>,
  }
}

/** Lists come alone, or in sections. */
function entriesOf(reply: unknown): Record<string, unknown>[] {
  // Sections are searched in turn, so `{ sections: { a: { items: [1] }, b: { items: [2, 3] } } }`
  // gives 1, 2, 3. A reply with neither gives an empty list.
  const { items, sections } = reply as { items?: Record<string, unknown>[]; sections?: Record<string, unknown> }
  return items ?? Object.values(sections ?? {}).flatMap(entriesOf)
}
