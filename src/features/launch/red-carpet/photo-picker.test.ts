/*
 * Checks how a chosen picture becomes a photo or a message, using a fake album whose failures are
 * set case by case. The later test drives the picker itself with answers given by hand, to show
 * that one pick at a time counts and that none outlives `dispose`.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { PictureHead } from '@/lib/picture-head'
import type { ChosenPicture } from '@/platform/pictures'
import type { RedCarpetPhotoPick } from './generation-state'
import { createRedCarpetPhotoPicker, pickRedCarpetPhoto } from './photo-picker'

beforeEach(() => {
  const system = { read: () => ({ family: 'app', osName: 'android' }) as const }
  window.tavloShell = { ready: Promise.resolve(), modules: { system } }
})
// `void` keeps the result of `delete` from being returned by the hook.
afterEach(() => void delete window.tavloShell)

interface Album {
  files?: ChosenPicture[]
  /** How the phone's picker fails. */
  error?: string
  isDamaged?: boolean
  format?: PictureHead['format']
  size?: number
}

/**
 * Each reader fails unless its case provides for it, so a case names just what the phone does
 * tell. By default there is one file with a known size and a readable width and height.
 */
const openAlbum = ({ files = [{ path: 'me.jpg', size: 900 }], error, isDamaged, format, size }: Album) => ({
  choose: async () => {
    if (error) throw Object.assign(new Error(error), { errMsg: error })
    return files
  },
  async readInfo() {
    if (isDamaged) throw new Error('unreadable')
    return { width: 800, height: 1000 }
  },
  async readHead() {
    if (!format) throw new Error('unreadable')
    return { format }
  },
  async readSize() {
    if (!size) throw new Error('unreadable')
    return size
  },
})

it.each<[string, Album, object]>([
  ['what its first bytes say', { format: 'png' }, { format: 'png', sizeBytes: 900, width: 800 }],
  ['its name where they are hidden', {}, { format: 'jpeg' }],
  ['its whole file where no size is told', { files: [{ path: 'me.webp' }], size: 70 }, { sizeBytes: 70 }],
])('takes a photo by %s', async (_, album, photo) => {
  const picked = await pickRedCarpetPhoto('album', undefined, openAlbum(album))
  expect(picked).toMatchObject({ kind: 'selected', source: 'album', ...photo })
})

// The size 8_388_609 is 8 × 1024 × 1024 + 1, one byte over the limit. `toEqual` also makes sure
// that a failure carries nothing but its message.
it.each<[string, Album, string]>([
  ['a film named as a photo', { format: 'other' }, '照片格式不支持：请选择 JPG、PNG 或 WebP 图片。'],
  ['two photos', { files: [{ path: 'a.jpg' }, { path: 'b.jpg' }] }, '未获取到单张照片，请重新选择。'],
  ['no size', { files: [{ path: 'a.jpg' }] }, '无法确认照片大小或照片为空，请重新选择。'],
  [
    'a large file that hid its size',
    { files: [{ path: 'a.jpg' }], size: 8_388_609 },
    '红毯人像文件过大：最大支持 8MB。请压缩后重新选择。',
  ],
  ['a damaged photo', { isDamaged: true }, '无法确认照片尺寸，请重新选择有效的图片。'],
  ['a closed album', { error: 'fail auth is deny' }, '未获得照片或相册权限，请在系统设置中允许后重试。'],
  ['no album', { error: 'fail not support' }, '当前环境不支持相册选择，请更换设备后重试。'],
  ['a broken album', { error: 'fail' }, '无法读取所选照片，请重新选择。'],
])('says what is wrong with %s', async (_, album, message) => {
  expect(await pickRedCarpetPhoto('album', undefined, openAlbum(album))).toEqual({ kind: 'failed', message })
})

it('says nothing when somebody has changed their mind', async () => {
  const album = openAlbum({ error: 'chooseImage:fail cancel' })
  expect(await pickRedCarpetPhoto('album', undefined, album)).toEqual({ kind: 'cancelled' })
})

it('ends a pick with the next one, and all with the page', async () => {
  // Holds one resolver for each pick in order, so the test decides when each is answered.
  const answers: ((pick: RedCarpetPhotoPick) => void)[] = []
  const picker = createRedCarpetPhotoPicker(() => new Promise((resolve) => void answers.push(resolve)))
  const first = picker.pick('album')
  const second = picker.pick('camera')
  // The first pick ends without any answer from the phone; its late one must not reach the second.
  expect(await first).toEqual({ kind: 'cancelled' })
  answers[0]?.({ kind: 'failed', message: 'late' })
  answers[1]?.({ kind: 'failed', message: 'now' })
  expect(await second).toEqual({ kind: 'failed', message: 'now' })
  picker.dispose()
  // Nobody answers this pick, so it has to end by itself.
  expect(await picker.pick('album')).toEqual({ kind: 'cancelled' })
})
