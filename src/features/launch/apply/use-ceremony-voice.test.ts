/*
 * Plays an author's dealings with their voice sample against a posed phone, whose files,
 * permission answers and playback events the cases set. `open` prepares a draft and a page, and
 * the helpers that it returns act on that page. Since saving and asking the phone take several
 * turns, the cases move a fake clock on with `pass` before they look at the outcome. They then
 * compare the view, the stored draft, the messages told and the files left over, because a sample
 * that is lost or replaced must leave nothing behind. Pages, storage and clock are put back after
 * each case.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { PermissionAnswer } from '@/platform/shell'
import { storage } from '@/platform/storage'
import { factsOf, openVoicePage, poseCeremonyPhone } from '../../../../tests/support/ceremony-phone'
import { closePageSetups } from '../../../../tests/support/page-setup'
import { createDraftLines } from './draft-line'
import type { ApplicationFields } from './draft-rules'

type PosedPhone = ReturnType<typeof poseCeremonyPhone>
let phone: PosedPhone['phone']
let files: PosedPhone['files']
let temporary: PosedPhone['temporary']
/**
 * Made anew for each case. It takes a person and a drama, so `lineOf('su', 'rain')` is another
 * person's draft of the same drama.
 */
let lineOf: ReturnType<typeof createDraftLines>

beforeEach(() => {
  vi.useFakeTimers()
  ;({ phone, files, temporary } = poseCeremonyPhone())
  lineOf = createDraftLines()
})
afterEach(() => {
  // Pages are closed while the fake clock and the storage still stand, so that what they do on
  // leaving can't spill into the next case.
  closePageSetups()
  storage.keys().forEach(storage.remove)
  vi.useRealTimers()
})

/**
 * Waits by the fake clock. The async form also lets promises go on between timers, which a plain
 * advance would not.
 */
const pass = (ms = 100) => vi.advanceTimersByTimeAsync(ms)

/** The page of an author who wants their own voice and has agreed to its use. */
async function open(given: Partial<ApplicationFields> = {}) {
  const line = lineOf('lin', 'rain')
  // `given` is spread last, so a case can take the consent away by passing `voiceConsentAt:
  // undefined`.
  const typed = { voiceMode: 'custom', voiceConsentAt: '2026-07-01T08:00:00.000Z', ...given } as const
  await line.tell({ type: 'typed', fields: typed })
  const page = openVoicePage(line)
  // Leaves the take running, for cases that disturb it before its end. `record` is the same with a
  // proper stop.
  const speak = async (ms: number) => {
    page.voice.record()
    await pass()
    await pass(ms)
  }
  const record = async (ms: number) => {
    await speak(ms)
    page.voice.stop()
    await pass()
  }
  return { ...page, line, speak, record, draft: () => line.load() }
}

it('keeps all 30 seconds of a take, and nothing of the one before', async () => {
  const { voice, record, speak, draft, told } = await open()
  await record(5000)
  expect(voice.view.value.recorderState).toMatchObject({
    phase: 'recorded',
    recording: { savedFilePath: 'lin:_doc/1.m4a' },
  })
  // Nobody stops this take: it has to end by itself at 30 of the 31 seconds.
  await speak(31_000)
  expect(voice.view.value.recorderState).toMatchObject({ phase: 'recorded', recording: { durationMs: 30_000 } })
  // One list shows three things: the first take's file is gone, no temporary file stays, and no
  // message was told.
  expect([...files, ...temporary, ...told]).toEqual(['lin:_doc/2.m4a'])
  expect(await draft()).toMatchObject({ recording: { savedFilePath: 'lin:_doc/2.m4a', mimeType: 'audio/mp4' } })
})

it.each([
  ['a call', async () => phone.endByCall(), '录音未能保存，请重新录制'],
  ['a hidden app', async ({ hide }: Awaited<ReturnType<typeof open>>) => hide(), '录音未能保存，请重新录制'],
  [
    'a full store',
    async ({ voice }: Awaited<ReturnType<typeof open>>) => {
      // The draft is what can't be written here, and that comes after the take was spoken to its
      // end.
      const write = vi.spyOn(storage, 'set').mockImplementation(() => {
        throw new DOMException('full', 'QuotaExceededError')
      })
      voice.stop()
      await pass()
      // Put back at once, because the take recorded at the end of the case has to be saved.
      write.mockRestore()
    },
    '录音未能保存，请重新录制',
  ],
])('loses only what was being said to %s', async (_case, disturb, message) => {
  const page = await open()
  await page.record(5000)
  await page.speak(5000)
  await disturb(page)
  await pass()
  // One message and one file: the lost take is cleared away, and the older sample is still there
  // to be heard.
  expect([page.told, [...files], page.voice.view.value.recorderState.phase]).toEqual([
    [message],
    ['lin:_doc/1.m4a'],
    'recorded',
  ])
  expect(await page.draft()).toMatchObject({ recording: { savedFilePath: 'lin:_doc/1.m4a' } })
  // A recorder that stayed stuck after the disturbance would leave the first file in the draft.
  await page.record(5000)
  expect(await page.draft()).not.toMatchObject({ recording: { savedFilePath: 'lin:_doc/1.m4a' } })
})

it.each([
  ['somebody else signs in', (page: Awaited<ReturnType<typeof open>>) => page.signIn(lineOf('su', 'rain'))],
  ['the page is left', closePageSetups],
])('gives a finished take to its owner, and drops an unfinished one, when %s', async (_case, leave) => {
  const page = await open()
  await page.speak(5000)
  page.voice.stop()
  // No time has passed since the stop, so the take isn't saved yet when the page changes hands.
  leave(page)
  await pass()
  expect(await page.draft()).toMatchObject({ recording: { savedFilePath: 'lin:_doc/1.m4a' } })
  expect(await lineOf('su', 'rain').load()).toBeNull()

  closePageSetups()
  const next = await open()
  await next.speak(5000)
  // Checked while recording, else the `false` at the end would prove nothing.
  expect(phone.isScreenKeptOn).toBe(true)
  leave(next)
  await pass()
  expect(await next.draft()).toMatchObject({ recording: { savedFilePath: 'lin:_doc/1.m4a' } })
  // The unfinished take leaves neither a file nor a temporary one, and the screen may go dark
  // again.
  expect([...files, ...temporary, phone.isScreenKeptOn]).toEqual(['lin:_doc/1.m4a', false])
})

it.each<[PermissionAnswer, string]>([
  ['denied-present', '录音需要麦克风权限，您可在再次录音时选择允许'],
  ['denied', '麦克风权限被拒绝，请在系统设置中允许后重试'],
  ['denied-always', '麦克风权限被拒绝，请在系统设置中允许后重试'],
  ['unknown', '无法确认麦克风权限，请稍后重试'],
])('says why it can not record when the system answers "%s"', async (answer, message) => {
  const { voice, speak, told } = await open()
  phone.microphone = answer
  await speak(1000)
  // The refusal also has to free the page, or no further action could start.
  expect([told, voice.isActing.value]).toEqual([[message], false])
})

it('takes a file that was picked, and says what is wrong with one that can not be taken', async () => {
  const { voice, record, draft, told, faults } = await open()
  await record(5000)
  const pick = async (answer: () => Promise<unknown>) => {
    phone.picks = answer
    voice.chooseAudio()
    await pass()
  }
  // Giving up the choice is no mistake, so this pick adds nothing to `told`.
  await pick(async () => null)
  await pick(() => Promise.reject(new Error('ceremony_recording_store_failed')))
  files.add('long')
  await pick(async () => factsOf('long', 40_000))
  expect(told).toEqual([
    '音频保存失败，请检查浏览器存储空间后重试',
    '音频读取失败，请选择不超过 30 秒的 MP3 或 M4A 文件',
  ])
  // Without its first entry, `told` holds the unreadable file alone: that is a fault, while a full
  // store is a warning.
  expect(faults).toEqual(told.slice(1))
  // The file that was too long is deleted, and the sample from before stays.
  expect([...files]).toEqual(['lin:_doc/1.m4a'])
  files.add('song')
  await pick(async () => factsOf('song'))
  expect([...files]).toEqual(['song'])
  expect(await draft()).toMatchObject({ recording: { savedFilePath: 'song' } })
})

it('gives nobody a file that the one before has picked', async () => {
  const { voice, signIn, draft } = await open()
  let answer: (facts: unknown) => void = () => undefined
  // The answer is held back, so that the other person can sign in between the question and the
  // file.
  phone.picks = () => new Promise((resolve) => (answer = resolve))
  voice.chooseAudio()
  await pass()
  signIn(lineOf('su', 'rain'))
  files.add('song')
  answer(factsOf('song'))
  await pass()
  // Neither draft gets the file, and the file itself is deleted too.
  expect([await draft(), await lineOf('su', 'rain').load(), files.size]).toEqual([
    expect.objectContaining({ recording: null }),
    null,
    0,
  ])
})

it('deletes a sample with its file, also while nobody knows what became of the application', async () => {
  const { voice, record, draft, line, told } = await open()
  await record(5000)
  // From here on the outcome is open, which is what refuses a new take and another file.
  await line.tell({ type: 'sending', price: { policyVersion: 1, maximumPoints: 0 }, at: '2026-12-01T08:00:00.000Z' })
  voice.record()
  voice.chooseAudio()
  voice.updateVoiceMode('standard')
  // Three calls but two messages: `updateVoiceMode` does nothing in this state, and says nothing.
  expect(told).toEqual(['提交结果待恢复确认前不可重录', '请先确认提交结果，再更换音色样本'])
  await voice.deleteRecording()
  await pass()
  expect([files.size, voice.view.value.recorderState.phase]).toEqual([0, 'idle'])
  expect(await draft()).toMatchObject({ recording: null, submissionPhase: 'editing', voiceMode: 'custom' })
})

it('lets an author hear their sample, and says when that is not possible', async () => {
  const { voice, record, told, hide } = await open()
  // With the 100 ms that `speak` lets pass first, the take lasts 5000 ms, so 1250 ms heard make a
  // progress of 0.25.
  await record(4900)
  const play = async () => {
    void voice.play()
    await pass()
    phone.hear('ready', 0)
    await pass()
    phone.hear('progress', 1250)
    return voice.view.value
  }
  expect(await play()).toMatchObject({ recorderState: { phase: 'playing' }, playbackProgress: 0.25 })
  hide()
  expect(voice.view.value).toMatchObject({ recorderState: { phase: 'recorded' }, playbackProgress: 0 })
  await play()
  // This error comes after playing has begun, the next one before the phone said that it is ready.
  // Each has its own message.
  phone.hear('error', 2000)
  void voice.play()
  await pass()
  phone.hear('error', 0)
  await pass()
  expect(told).toEqual(['试听失败，请重试或重新录制', '试听失败，请重试或更换音色样本'])
  expect(voice.view.value.recorderState.phase).toBe('recorded')
})

it('asks once whether a voice may be used, and only whoever wants their own', async () => {
  const { voice, draft, line, hide } = await open({ voiceMode: 'standard', voiceConsentAt: undefined })
  const submit = vi.fn()
  // With the standard voice there is nothing to ask, so `submit` runs straight away.
  voice.consent.ask(submit)
  voice.updateVoiceMode('custom')
  await pass()
  voice.record()
  expect([submit.mock.calls.length, voice.consent.question.value]).toEqual([1, expect.anything()])
  hide()
  expect(voice.consent.question.value).toBeNull()

  voice.record()
  // The wish changes while the question is open. A late yes must then neither record nor be
  // written down as consent.
  await line.tell({ type: 'typed', fields: { voiceMode: 'standard' } })
  voice.consent.agree()
  await pass()
  expect([voice.isActing.value, (await draft())?.voiceConsentAt]).toEqual([false, undefined])

  voice.updateVoiceMode('custom')
  await pass()
  voice.record()
  voice.consent.agree()
  await pass()
  expect(voice.view.value.recorderState.phase).toBe('recording')
  voice.stop()
  await pass()
  // The consent is in the draft by now, so a second take starts without a question.
  voice.record()
  expect([voice.consent.question.value, (await draft())?.voiceConsentAt]).toEqual([null, expect.any(String)])
})
