/*
 * Runs the saving of a drawn letter against an album made of plain functions, and checks the
 * status and the words that come out. By default that album agrees and saves, so a case replaces
 * just the step it is about.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { saveRenderedInvitation, type InvitationAlbum } from './save-letter'

afterEach(() => void vi.useRealTimers())

const refuse = (error: unknown) => () => Promise.reject(error)
const save = (phone: Partial<InvitationAlbum> = {}, isCurrent = () => true) =>
  saveRenderedInvitation(
    'letter.png',
    { platform: 'app', confirm: async () => true, save: async () => undefined, ...phone },
    isCurrent,
  )

it.each<[string, Partial<InvitationAlbum>, string, string]>([
  ['all goes well', {}, 'saved', '邀请函已保存到相册'],
  ['a browser has no album', { platform: 'browser' }, 'saved', '已发起邀请函下载，请查看浏览器下载记录'],
  ['the notice was declined', { confirm: async () => false }, 'cancelled', '已取消保存'],
  ['the settings were shown', { confirm: async () => 'permission-handled' }, 'cancelled', ''],
  ['somebody thought better of it', { save: refuse({ errMsg: 'save:fail Cancel' }) }, 'cancelled', '已取消保存'],
  ['the album is full', { save: refuse(new Error('full')) }, 'failed', '图片未能保存，请重试'],
])('says what became of the letter when %s', async (_, phone, status, message) => {
  expect(await save(phone)).toEqual({ status, message })
})

it('never calls a letter saved that the album has said nothing of', async () => {
  vi.useFakeTimers()
  // This promise never settles, so only the time limit can end the wait. The limit has to lie
  // within the 15 seconds that pass next.
  const outcome = save({ save: () => new Promise(() => undefined) })
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await outcome).toEqual({ status: 'unknown', message: '保存结果未确认，请查看相册或下载记录' })
})

it('saves nothing once the letter was left', async () => {
  let isShown = true
  const album: string[] = []
  // The assignment yields false and the negation makes it true: the user agrees, but the letter is
  // gone by then. So it is the check after the question that has to stop the saving.
  const leave = async (): Promise<boolean> => !(isShown = false)
  const outcome = await save({ confirm: leave, save: async (path) => void album.push(path) }, () => isShown)
  expect(outcome.status).toBe('cancelled')
  expect(album).toEqual([])
})
