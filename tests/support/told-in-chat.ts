/*
 * Signs in by plain HTTP requests from the app's browser context, without touching its page, and
 * has a story told through the creation API. The access token fetched at the start goes with the
 * later requests of call and say. The dev settings are made before the chat is opened, and the
 * list of stories is read after the telling, because the id comes from there.
 */
import { randomUUID } from 'node:crypto'
import type { APIResponse } from 'playwright-core'
import type { OpenedApp } from './app'
import { tellWholeStory } from './told-story'

const ROOT = '/api/v1/creation'
type Reply = Record<string, unknown>

/** Tells a story past the page, in a new chat of 林晚: only the yes to its contract is missing. Gives its id. */
export async function tellPastPage({ context, origin, service }: OpenedApp, road: 'talk' | 'buttons'): Promise<string> {
  const { request } = context
  const read = async (response: APIResponse): Promise<Reply> => ((await response.json()) as { data: Reply }).data
  const { refreshToken } = await read(await request.get(`${origin}/dev/sign-in?as=linwan`))
  const renewal = { data: { refreshToken, clientChannel: 'native' } }
  const { accessToken } = await read(await request.post(`${origin}/api/v1/auth/refresh`, renewal))
  const headers = { Authorization: `Bearer ${String(accessToken)}` }

  const call = async (path: string, data?: object): Promise<Reply> =>
    read(await (data ? request.post(origin + path, { headers, data }) : request.get(origin + path, { headers })))
  async function say(chatId: string, text: string, more: object = {}): Promise<Reply> {
    const clientRequestId = randomUUID()
    const { streamPath } = await call(`${ROOT}/chats/${chatId}/messages`, { text, clientRequestId, ...more })
    // Reading the whole body waits until the stream of the reply has ended. Without it the receipt
    // could be asked for while the reply is still being written.
    await (await request.get(origin + String(streamPath), { headers })).text()
    return (await call(`${ROOT}/chats/${chatId}/message-requests/${clientRequestId}`)).receipt as Reply
  }

  // Calls past the page are sent only once.
  await service.call('PUT', '/dev/faults', { mood: 'best' })
  await service.call('POST', '/dev/interviewer', { pace: 0, road })
  const { chatId } = await call(`${ROOT}/chats`, { operation: 'new' })
  await tellWholeStory({ call, say }, String(chatId), road)
  const { stories } = (await call(`${ROOT}/story-meta`)) as { stories: { storyId: string }[] }
  // The last story listed is taken for the one just told. An empty list gives an empty string, not
  // an error.
  return stories.at(-1)?.storyId ?? ''
}
