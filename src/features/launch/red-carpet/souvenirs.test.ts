/*
 * Runs the media runner against a posed phone and a posed server, and checks what lands in the
 * album and what the outcome says. Each test replaces just the phone call it is about; the others
 * succeed at once. The signed-in guest is an object that a test can change halfway through a run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RedCarpetJob } from './red-carpet-records'
import { createRedCarpetMediaRunner, type RedCarpetMediaPort } from './souvenirs'

/**
 * Deliberately not in the order of the cameras, so that the runner has to sort them itself.
 */
const outputs = (['right', 'left', 'front'] as const).map((angle) => ({ mediaId: angle, url: `/${angle}`, angle }))
const job: RedCarpetJob = {
  jobId: 'job-1',
  status: 'succeeded',
  stage: 'completed',
  look: null,
  outputs,
  payer: 'platform',
  failureMessage: null,
  errorCode: null,
}

function openSouvenirs(phone: Partial<RedCarpetMediaPort> = {}, found = job) {
  const album: string[] = []
  const guest = { key: 'linwan' }
  // Saving and sharing write to the same list, so one array shows everything that left the runner,
  // in order.
  const keep = async (file: string): Promise<void> => void album.push(file)
  const port: RedCarpetMediaPort = {
    recoverBlockedSave: async () => false,
    confirm: async () => true,
    download: async (url) => url,
    save: keep,
    share: keep,
    ...phone,
  }
  const api = { read: async () => ({ ok: true, data: found }) as const }
  return { album, guest, runner: createRedCarpetMediaRunner({ api, port, owner: () => guest.key }) }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('saves all three in the order in which they were taken, and shares the one that was chosen', async () => {
  const { album, runner } = openSouvenirs()
  expect(await runner.run('job-1', 'save')).toMatchObject({ status: 'saved', completed: 3 })
  expect(await runner.run('job-1', 'share', 1)).toMatchObject({ status: 'handed-off', completed: 1 })
  // The last entry is the shared photo: index 1 counts in the sorted order left, front, right, not
  // in the order the server gave.
  expect(album).toEqual(['/left', '/front', '/right', '/front'])
})

const refuse = (text: string) => () => Promise.reject(new Error(text))

// No index is passed, so the share rows take the first photo. Rejections from the phone are told
// apart by the text of the error, which is why the wording given to refuse matters.
it.each([
  ['the notice was declined', 'save', { confirm: async () => false }, 'cancelled', '已取消保存'],
  ['the settings were shown', 'save', { recoverBlockedSave: async () => true }, 'cancelled', ''],
  ['a photo is missing', 'share', { download: refuse('404') }, 'failed', '纪念照尚未完整就绪，请重新读取'],
  ['the album is closed', 'save', { save: refuse('denied') }, 'failed', '未获得相册写入权限，请在系统设置中允许后重试'],
  ['the album is full', 'save', { save: refuse('full') }, 'failed', '已保存 0/3 张，其余图片未能保存，请重试'],
  ['somebody thought better of it', 'share', { share: refuse('share:fail cancel') }, 'cancelled', '已取消操作'],
] as const)('says what happened when %s', async (_, action, phone, status, message) => {
  expect(await openSouvenirs(phone).runner.run('job-1', action)).toEqual({ status, completed: 0, message })
})

it('never calls a photo saved that the album has said nothing of', async () => {
  const { album, runner } = openSouvenirs({
    // The left photo is saved, the front one never gets an answer. The run gives up waiting and
    // doesn't go on to the right one, which leaves completed at 1.
    save: (file) => (file === '/front' ? new Promise(() => undefined) : Promise.resolve(void album.push(file))),
  })
  const outcome = runner.run('job-1', 'save')
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await outcome).toMatchObject({ status: 'unknown', completed: 1 })
  expect((await outcome).message).toContain('已确认 1/3 张')
})

it('saves nothing once somebody else is signed in', async () => {
  const { album, guest, runner } = openSouvenirs({
    download: async (url) => {
      // The account changes during the download, after the earlier checks have passed. The check
      // before the first save has to notice it.
      guest.key = 'chenmo'
      return url
    },
  })
  expect(await runner.run('job-1', 'save')).toMatchObject({ status: 'cancelled', completed: 0 })
  expect(album).toEqual([])
})
