/*
 * Restarts the creation tab while the server is silent, to see that a known talk is shown from
 * what the device has kept. A teller tells the story on the server, `start` opens the app with a
 * fresh session, and `restartUnanswered` opens it again with its requests held back. Both starts
 * share the map `kept`, which is what carries the talk across.
 */
import { afterAll, afterEach, expect, it, vi } from 'vitest'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { openCreationPhone, type CreationPhone } from '../../../tests/support/creation-phone'
import { FetchedRequest, startSeparateApp, type SeparateApp } from '../../../tests/support/separate-app'
import { tellWholeStory } from '../../../tests/support/told-story'

// Only there the talk tells what its steps have brought.
vi.mock('@/features/create/tab/story/test-story-service', () => ({ isTestService: () => true }))

const ROOT = '/api/v1/creation'
const pages = { [CREATE_TAB]: () => import('./create-entry.vue') }
const kept = new Map<string, string>()

let teller: CreationPhone
let app: SeparateApp | undefined

async function start(): Promise<void> {
  const { refreshToken } = await teller.call('/dev/sign-in?as=linwan')
  const renewal = { refreshToken, clientChannel: 'native' }
  const session = (await teller.call('/api/v1/auth/refresh', renewal)) as { accessToken: string; refreshToken: string }
  app = await startSeparateApp({ kept, session, pages })
}

/** The last rows, then whether the contract can be said yes to. */
function readEnd(): { rows: number; contract: 'none' | 'kept' | 'open' } {
  const contract = app?.root.querySelector('[aria-label="故事契约"]')
  const rows = app?.root.querySelectorAll('.chat-row').length ?? 0
  // A contract inside inert panels can be seen but not pressed, which is how it looks until the
  // server has answered.
  return { rows, contract: !contract ? 'none' : contract.closest('.create-chat__panels[inert]') ? 'kept' : 'open' }
}

afterEach(() => {
  app?.close()
  kept.clear()
  teller.close()
})
afterAll(() => void vi.resetModules())

/** Starts the app again while nobody answers; gives the way to the answers. */
async function restartUnanswered(): Promise<() => void> {
  app?.close()
  // The fetch in use is remembered, since the held-back calls go on through it once they are let
  // go.
  const carry = globalThis.fetch
  let answer = (): void => undefined
  // The executor runs at once, so `answer` is already the real resolver when it is returned.
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  // Signing in needs answers of its own, so the requests are held back only after this.
  await start()
  vi.stubGlobal('fetch', (...call: Parameters<typeof fetch>) => isAnswered.then(() => carry(...call)))
  return answer
}

it.each(['talk', 'buttons'] as const)(
  'shows a known talk at once with the contract that it ends with, which can be answered when the server has (%s)',
  async (road) => {
    teller = await openCreationPhone(road)
    vi.stubGlobal('XMLHttpRequest', FetchedRequest)
    const { chatId } = await teller.call(`${ROOT}/chats`, { operation: 'new' })
    await tellWholeStory(teller, String(chatId), road)
    await start()
    await vi.waitFor(() => expect(readEnd().contract).toBe('open'), 5000)
    // The number of rows after a full load is the measure for both looks after the restart.
    const { rows } = readEnd()
    const answer = await restartUnanswered()
    const seen: string[] = []
    await vi.waitFor(() => expect(readEnd()).toMatchObject({ contract: 'kept' }))
    // The greeting isn't kept.
    expect(readEnd().rows).toBeGreaterThanOrEqual(rows - 1)
    // Looks every 5 milliseconds while the answers come in, because a contract that vanishes for a
    // moment wouldn't show in the final state.
    const look = setInterval(() => seen.push(readEnd().contract), 5)
    answer()
    await vi.waitFor(() => expect(readEnd()).toEqual({ rows, contract: 'open' }), 5000)
    clearInterval(look)
    // The contract may go from kept to open, but must not disappear between the two.
    expect(seen).not.toContain('none')
  },
)

it('shows at once who speaks and what the steps have brought, also to a story that is gone through summary by summary', async () => {
  teller = await openCreationPhone('buttons')
  vi.stubGlobal('XMLHttpRequest', FetchedRequest)
  // Every second story of a person is gone through so.
  for (const openAsset of [undefined, 'characters']) {
    const { chatId } = await teller.call(`${ROOT}/chats`, { operation: 'new' })
    await tellWholeStory(teller, String(chatId), 'buttons', openAsset)
  }
  const readTexts = (): string => app?.root.textContent ?? ''
  await start()
  await vi.waitFor(() => expect(readTexts()).toContain('人物侧写概要卡已生成'), 5000)
  await vi.waitFor(() => expect(readTexts()).toContain('逐条确认'), 5000)
  const answer = await restartUnanswered()
  // The speaker's name has to come before the text about the card, and both while no request has
  // been answered.
  await vi.waitFor(() => expect(readTexts()).toMatch(/林晚.*人物侧写概要卡已生成/))
  answer()
})
