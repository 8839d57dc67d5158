/*
 * Tests three paths that start from somebody's own QR code: loading the card, sharing it, and
 * saving its picture to the album. `beforeEach` opens an app whose server answers are functions
 * over `code` and `person`, then signs in as chenmo, so a test can still change an answer before
 * it loads the card. The card tests mount `useQrCard` through `openPageSetup` and read its refs
 * after `load`. The last group calls `saveQrImageToAlbum` directly, on fake timers and with a
 * replaced album module.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import { presentAsModal, setFallbackPresenter } from '@/platform/permission-notice'
import type { PictureModule } from '@/platform/shell'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { readOwnCard } from './own-card'
import { saveQrImageToAlbum } from './save-qr-image'
import { useQrCard } from './use-qr-card'

const placeholder = { displayName: '我的二维码', publicUserId: '', avatarInitial: '我', qrReady: false }

let app: AccountApp
let code: string
let person: { userId: string; publicUserId: string; displayName: string }
beforeEach(() => {
  code = 'k'.repeat(43)
  person = { userId: 'chenmo', publicUserId: '305517728', displayName: '陈默' }
  // Both profile paths answer with the same `person`, so whoever signs in as linwan still gets
  // chenmo's data. The first test relies on that mismatch.
  app = openAccountApp({
    '/api/v1/auth/me': () => ({ data: { ...person, defaultNickname: person.displayName } }),
    '/api/v1/profiles/chenmo': () => ({ data: person }),
    '/api/v1/profiles/linwan': () => ({ data: person }),
    '/api/v1/profile-qr/me': () => ({ data: { code } }),
  })
  signIn('chenmo')
})
afterEach(() => {
  closePageSetups()
  app.close()
})

function signIn(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}

it('shows the card of whoever is signed in, and nothing of the person before', async () => {
  const { result: card, show, hide } = openPageSetup(() => useQrCard({ placeholder, read: readOwnCard }))
  await card.load()
  expect(card.profile.value).toMatchObject({ displayName: '陈默', publicUserId: '305517728', qrReady: true })
  // 93177 bytes of PNG become 31059 × 4 = 124236 characters of base64, and the prefix
  // `data:image/png;base64,` adds 22.
  expect(card.qrImageSrc.value).toHaveLength(124258)
  hide()
  getConsumerSession().clearSession()
  signIn('linwan')
  // Checked before `show` and `load`: the change of account alone must empty the card, without
  // waiting for a new answer.
  expect([card.profile.value, card.qrImageSrc.value]).toEqual([placeholder, ''])
  show()
  // The server still answers for somebody else.
  await card.load()
  expect([card.qrImageSrc.value, card.statusMessage.value]).toEqual(['', '当前用户资料缺少Tavlo号，未签发二维码'])
})

it('says who somebody is although their code cannot be read', async () => {
  // The handler reads `code` at each request, so setting it here is in time. An empty code fails
  // the check for 43 characters, yet the name must still appear.
  code = ''
  const { result: card } = openPageSetup(() => useQrCard({ placeholder, read: readOwnCard }))
  await card.load()
  expect([card.profile.value.displayName, card.statusMessage.value]).toEqual(['陈默', '二维码读取失败，请重试'])
})

it('shares the card with a link that opens the page, in a release', async () => {
  const { result: card } = openPageSetup(() => useQrCard({ placeholder, read: readOwnCard }))
  await card.load()
  card.share('chenmo')
  expect([apiBaseUrl(), card.sharing.payload.value]).toMatchObject([
    'https://api.tavlo.example',
    { title: '陈默', shareUrl: 'https://share.tavlo.example/pages/consume/user-profile?userId=chenmo' },
  ])
})

/**
 * Only has to match the pattern that `saveQrImageToAlbum` checks; nothing is drawn here.
 */
const PICTURE = 'data:image/png;base64,iVBORw0KGgo='
/**
 * An album that never answers. In the row of the declined notice it also shows that the album
 * isn't asked: a call would end in "failed" after the wait, not in "permission-denied".
 */
const never = () => new Promise<void>(() => undefined)
it.each<[string, PictureModule['saveToAlbum'], boolean, object]>([
  ['a saved picture', async () => undefined, true, { ok: true, message: '二维码已保存到相册' }],
  ['a declined notice', never, false, { reason: 'permission-denied', message: '已取消保存二维码' }],
  [
    'a closed album',
    () => Promise.reject(new Error('saveImage:fail auth deny')),
    true,
    { reason: 'permission-denied', message: '请允许访问相册后重试' },
  ],
  ['an album that is silent', never, true, { reason: 'failed', message: '保存结果未返回，请先检查系统相册' }],
])('tells of %s', async (_name, saveToAlbum, agrees, expected) => {
  // Has to come before the save starts, or its time limit would run on the real clock.
  vi.useFakeTimers()
  setFallbackPresenter((notice) => void presentAsModal(notice))
  messages.setDrawn(true)
  Object.assign(window.tavloShell?.modules ?? {}, { pictures: { saveToAlbum } })
  const saving = saveQrImageToAlbum(PICTURE)
  // Lets the pending promises run until the notice is up, so that there is a modal to answer.
  await vi.advanceTimersByTimeAsync(1)
  messages.state.modals[0]?.answer(agrees ? 'confirmed' : 'cancelled')
  // As long as `ANSWER_MS` in the saving code, so the silent album has used up its time here.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await saving).toMatchObject(expected)
  messages.setDrawn(false)
  vi.useRealTimers()
})
