/*
 * Tests how usePromoCover moves between a chosen cover and the saved one, with a stubbed fetch and
 * a picker that always succeeds. Each test puts a reply in the shared answer, or replaces fetch,
 * then chooses, saves and looks at what is pending, shown and toasted.
 */
import { shallowRef } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import type { PromoVideoMeta } from '../../creations/promo-video'
import { sampleVideo } from '../test-video'
import { usePromoCover } from './use-promo-cover'

const PICTURE = '/picked.png'
/**
 * Without a third argument the code doubles as the message, which leaves no Chinese text for the
 * toast to use.
 */
const refusal = (status: number, code: string, message = code) =>
  Response.json({ error: { code, message } }, { status })

let app: AccountApp
let answer: Response
beforeEach(() => {
  app = openAccountApp()
  signInAs('lin')
  // The upload reads its picture through the shell, so any path yields a single byte here.
  Object.assign(window.tavloShell?.modules ?? {}, { files: { read: async () => new Uint8Array([1]) } })
  vi.stubGlobal('fetch', async () => answer)
})
afterEach(() => {
  app.close()
  messages.hideToast()
})

/**
 * The picker calls success before it returns, so the choice is already pending on the line after
 * upload().
 */
function openCover(changes: object = {}) {
  const video = shallowRef(sampleVideo(changes) as PromoVideoMeta)
  const picker = { chooseUploadImage: ({ success }: { success(path: string): void }) => success(PICTURE) }
  return { video, cover: usePromoCover(video, picker, messages.showToast) }
}

// The picture stays pending after each of these failures, so its owner can save again without
// picking anew.
it.each<[string, () => Response, string]>([
  ['words for engineers', () => refusal(500, 'storage down'), '封面上传失败（HTTP 500）'],
  ['a reason', () => refusal(422, 'blocked', '图片里有广告'), '图片里有广告'],
  [
    'a picture that is too large',
    () => refusal(413, 'payload_too_large'),
    '宣发视频封面文件过大：最大支持 10MB。请压缩后重新选择。',
  ],
  ['no cover', () => Response.json({ data: {} }), '封面上传结果无效'],
  ['no answer', () => new Response('<html>'), '封面上传结果无效'],
])('keeps the choice when the server tells %s', async (_name, reply, message) => {
  answer = reply()
  const { cover } = openCover()
  cover.upload()
  expect(await cover.save()).toBeUndefined()
  expect([messages.state.toast?.text, cover.label.value, cover.shown.value]).toEqual([message, '上传图片', PICTURE])
})

it('goes back to the poster, which takes no saving where it is the cover already', async () => {
  const poster = { originalCoverMediaId: 'c0', originalCoverUrl: '/c0.jpg' }
  answer = Response.json({ data: { mediaId: 'c0', coverLabel: '海报' } })
  const { video, cover } = openCover(poster)
  cover.selectOriginal()
  expect([cover.label.value, cover.shown.value]).toEqual(['原封面', '/c0.jpg'])
  video.value = (await cover.save())!
  expect([video.value.coverMediaId, cover.pending.value]).toEqual(['c0', undefined])
  cover.upload()
  // The cover is now c0, the same as the original, and the last save succeeded, so choosing the
  // poster just drops the pending picture.
  cover.selectOriginal()
  expect(cover.pending.value).toBeUndefined()
})

it('restores the poster by all means after a picture whose answer was lost', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('connection lost')))
  const { cover } = openCover({ coverMediaId: 'c0', originalCoverMediaId: 'c0', originalCoverUrl: '/c0.jpg' })
  cover.upload()
  expect(await cover.save()).toBeUndefined()
  // The ids match here too, but the lost answer may hide a stored picture, so the poster stays
  // pending and can be saved.
  cover.selectOriginal()
  expect(cover.pending.value).toEqual({ kind: 'original', url: '/c0.jpg' })
})
