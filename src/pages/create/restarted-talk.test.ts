import { afterAll, afterEach, expect, it, vi } from 'vitest'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { createChance, seedsOr } from '../../../tests/support/chance'
import { openCreationPhone, type CreationPhone } from '../../../tests/support/creation-phone'
import { FetchedRequest, startSeparateApp, type SeparateApp } from '../../../tests/support/separate-app'
import { tellWholeStory } from '../../../tests/support/told-story'

type Fate = 'answered' | 'answer lost' | 'never sent' | 'silent' | 'slow'

const ROOT = '/api/v1/creation'
const pages = { [CREATE_TAB]: () => import('./create-entry.vue') }
/** So many calls a start makes, until all of the talk and its story is read. */
const CALLS_OF_A_START = 25

let teller: CreationPhone
let app: SeparateApp | undefined
const kept = new Map<string, string>()
/** What becomes of a call of the app. */
let fateOf: (address: string) => Fate

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

function spoilCalls(): void {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    const fate = fateOf(address)
    if (fate === 'silent') return new Promise(() => undefined)
    if (fate === 'slow') await new Promise((resolve) => setTimeout(resolve, 5000))
    const answer = fate === 'never sent' ? undefined : await fetch(address, init)
    if (!answer || fate === 'answer lost') throw new TypeError('The connection broke')
    return answer
  })
  vi.stubGlobal('XMLHttpRequest', FetchedRequest)
}

async function start(): Promise<void> {
  fateOf = () => 'answered'
  app?.close()
  await pass(2000)
  const { refreshToken } = await teller.call('/dev/sign-in?as=linwan')
  const renewal = { refreshToken, clientChannel: 'native' }
  const session = (await teller.call('/api/v1/auth/refresh', renewal)) as { accessToken: string; refreshToken: string }
  app = await startSeparateApp({ kept, session, pages })
}

/** Tells a story up to its contract, and lets the phone keep the talk. */
async function keepTalk(): Promise<string> {
  teller = await openCreationPhone('talk')
  const { chatId } = await teller.call(`${ROOT}/chats`, { operation: 'new' })
  await tellWholeStory(teller, String(chatId), 'talk')
  spoilCalls()
  vi.useFakeTimers()
  await start()
  await pass(10_000)
  return String(chatId)
}

/** How many rows there are, and whether the end of the talk is only the phone's copy, which nobody can answer. */
function readTalk(): { rows: number; isCopy: boolean; hasContract: boolean } {
  const rows = app?.root.querySelectorAll('.chat-row').length ?? 0
  const isCopy = Boolean(app?.root.querySelector('.create-chat__panels[inert]'))
  return { rows, isCopy, hasContract: Boolean(app?.root.querySelector('[aria-label="故事契约"]')) }
}

afterEach(() => {
  app?.close()
  kept.clear()
  vi.useRealTimers()
  teller.close()
})
afterAll(() => void vi.resetModules())

// These lose what the talk can't be read without, and its contract. SEEDS=1-50 loses every call of a start twice.
it.each(seedsOr([1, 5, 6, 8, 13, 14]))(
  'shows the whole talk, with what was said since, whichever call of a restart gets lost (%i)',
  async (seed) => {
    const chatId = await keepTalk()
    const { rows } = readTalk()
    await teller.say(chatId, '后来我又想起一件事。')
    await start()
    const fate = createChance(seed).pick<Fate>(['answer lost', 'never sent', 'silent']) ?? 'silent'
    let calls = 0
    fateOf = () => (calls++ === seed % CALLS_OF_A_START ? fate : 'answered')
    // A contract may take two minutes.
    await pass(130_000)
    expect(readTalk()).toEqual({ rows: rows + 2, isCopy: false, hasContract: true })
  },
)

it('lets somebody write as soon as the talk is read, however long its story takes', async () => {
  // A list that has no height is never shown.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(1)
  await keepTalk()
  await start()
  fateOf = (address) => (/loops|stories/.test(address) ? 'silent' : 'answered')
  await pass(100)
  const field = app?.root.querySelector<HTMLTextAreaElement>('[aria-label="输入消息"]')
  if (field) field.value = '还有一件事。'
  field?.dispatchEvent(new Event('input'))
  await pass(2400)
  expect(app?.root.querySelector('[aria-label="发送"]')?.getAttribute('aria-disabled')).toBe('false')
})

it('lets a contract be answered whose story was slow, and whose teller came back to it without a network', async () => {
  await keepTalk()
  await start()
  fateOf = (address) => (/loops|stories/.test(address) ? 'slow' : 'answered')
  await pass(4000)
  app?.open('/pages/create/my-stories')
  await pass(10_000)
  fateOf = () => 'never sent'
  app?.open(CREATE_TAB)
  await pass(5000)
  expect(readTalk().isCopy).toBe(true)
  fateOf = () => 'answered'
  await pass(30_000)
  expect(readTalk()).toMatchObject({ isCopy: false, hasContract: true })
})
