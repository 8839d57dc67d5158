/*
 * Feeds made-up files and readers to validatePickedImages() and compares the messages or paths
 * that come back. check() gathers both callbacks in one list: a success adds the list of paths, a
 * failure adds two entries, its code and its message. The last test checks the wording of the
 * hints and errors without any file.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { imageErrorMessage, imageRequirementHint, type ImagePurpose } from './image-purposes'
import type { PictureHead } from '@/lib/picture-head'
import {
  validatePickedImages,
  type ImagePickRequest,
  type PickedFile,
  type ReadImageHead,
  type ReadImageInfo,
} from './validate-picked-images'

const MEGABYTE = 1_048_576

async function check(
  purpose: ImagePurpose | undefined,
  files: PickedFile[],
  readInfo?: ReadImageInfo,
  readHead?: ReadImageHead,
) {
  const answers: unknown[] = []
  const request: ImagePickRequest = {
    purpose,
    count: 1,
    success: (paths) => answers.push(paths),
    // A failure without a code puts its message in both places, so the second entry is the message
    // either way.
    fail: ({ code, userMessage }) => answers.push(code ?? userMessage, userMessage),
  }
  await validatePickedImages(files, readInfo, request, readHead)
  return answers
}

const sized = (width: number, height: number) => async () => ({ width, height })

// One test below switches to fake timers, which would otherwise stay on for the next.
afterEach(() => void vi.useRealTimers())

// Each row breaks one limit: 6MB against 5MB, 100×100 against 300×400, and 42 million pixels
// against 36 million.
it.each<[string, ImagePurpose, number, ReadImageInfo | undefined, string]>([
  ['too many bytes', 'profile-avatar', 6, undefined, '个人头像文件过大：当前 6MB，最大支持 5MB。请压缩后重新选择。'],
  [
    'too few pixels',
    'drama-cover',
    1,
    sized(100, 100),
    '视频封面尺寸过小：当前 100×100px，至少需要 300×400px。请重新选择更清晰的图片。',
  ],
  [
    'too many pixels',
    'red-carpet-photo',
    1,
    sized(7000, 6000),
    '红毯人像分辨率过高：当前 7000×6000px，总像素不能超过 3600 万。请缩小后重新选择。',
  ],
])('refuses a picture of %s', async (_what, purpose, megabytes, readInfo, message) => {
  const [, userMessage] = await check(purpose, [{ path: 'a.jpg', size: megabytes * MEGABYTE }], readInfo)
  expect(userMessage).toBe(message)
})

it.each<[string, PictureHead, string]>([
  ['a HEIC photo', { format: 'other' }, '故事照格式不支持：请选择 JPG、PNG 或 WebP 图片。'],
  [
    'a picture that would take down the app',
    { format: 'png', size: { width: 30_000, height: 30_000 } },
    '故事照分辨率过高：当前 30000×30000px，总像素不能超过 4000 万。请缩小后重新选择。',
  ],
])('refuses %s by its first bytes, whichever of the pictures it is, and draws none', async (_what, bad, message) => {
  const draw = vi.fn()
  // The good picture comes first and still isn't drawn, so the first bytes of all files have to be
  // read before any is opened fully.
  const readHead = async (path: string): Promise<PictureHead> => (path === 'bad' ? bad : { format: 'jpeg' })
  const [, userMessage] = await check('story-photo', [{ path: 'good' }, { path: 'bad' }], draw, readHead)
  expect([userMessage, draw.mock.calls]).toEqual([message, []])
})

it('takes what it cannot or need not check', async () => {
  // 20MB is above the 8MB of this purpose and passes all the same, and the spaces around the path
  // are trimmed.
  const large = { path: ' a.jpg ', size: 20 * MEGABYTE }
  expect(await check('promo-local-reference', [large], sized(4000, 3000))).toEqual([['a.jpg']])
  // Without a purpose there are no limits to hold the picture to.
  expect(await check(undefined, [large])).toEqual([['a.jpg']])
  // Throws at once instead of rejecting; a reader that fails doesn't cost the user the picture.
  const broken = () => {
    throw new Error('unreadable')
  }
  expect(await check('drama-cover', [{ path: 'a.jpg' }], broken)).toEqual([['a.jpg']])
  // Must come before the check starts, so that its time limit runs on the fake clock.
  vi.useFakeTimers()
  // This reader doesn't settle at all. After 1500 ms the check has given up waiting and takes the
  // picture.
  const silent = check('drama-cover', [{ path: 'a.jpg' }], () => new Promise(() => undefined))
  await vi.advanceTimersByTimeAsync(1500)
  expect(await silent).toEqual([['a.jpg']])
})

it('answers also when the phone hands over no file', async () => {
  const message = '请选择 1 至 1 张图片。'
  // A blank path counts as no file.
  expect(await check('drama-cover', [{ path: ' ' }])).toEqual([message, message])
})

it('explains the rules of each purpose', () => {
  expect(imageRequirementHint('profile-cover')).toBe('至少 320×120px · 不超过 10MB · 支持 JPG、PNG、WebP')
  expect(imageErrorMessage('ticket-screenshot', 'payload_too_large', '')).toBe(
    '反馈截图文件过大：最大支持 100MB。请压缩后重新选择。',
  )
  expect(imageErrorMessage('ticket-screenshot', 'image_too_small', '上传失败')).toBe('上传失败')
})
