/*
 * Drives a voice message from the microphone to the chat, first by pressing buttons and then by
 * scripts that call the recording modules inside the page. Those scripts are strings, because
 * their imports name paths that the development server resolves for the browser and that Node
 * could not load. In the tests that press buttons, talkUntilLocked leaves one take in the list,
 * and the outcome is read from two sides: the message states at the back end and the takes still
 * listed in the page. Faults and lost networks are set before the talking starts, so that they
 * meet its first call.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { developmentOrigin, openApp, openContext } from './support/app'
import { startOwnServer } from './support/own-server'

/**
 * Playwright looks a locator up anew with each use, so these keep working after a reload has
 * replaced the document.
 */
const pageOf = (page: Page) => ({
  start: () => page.getByRole('button', { name: '开始讲述' }),
  send: () => page.getByRole('button', { name: '发送' }),
  takes: () => page.getByRole('listitem'),
})

/**
 * An own property of the document hides the getter that it inherits. The event has to come second,
 * since a listener reads `document.hidden` when it is called. A reload gives a new document and so
 * undoes both.
 */
const LOCK_SCREEN = `Object.defineProperty(document, 'hidden', { configurable: true, value: true })
document.dispatchEvent(new Event('visibilitychange'))`

/**
 * Needs a page without takes and returns only when exactly one is listed. Callers may then reload
 * or change the network, knowing that the recording has ended and been noted by the page.
 */
async function talkUntilLocked(page: Page): Promise<void> {
  await pageOf(page).start().click()
  await page.getByRole('button', { name: '继续' }).click()
  // Lets the talk last at least two seconds: "0 秒" and "1 秒" do not match, while "2 秒" and "12 秒"
  // do.
  await expect.poll(() => page.getByRole('timer').textContent()).toMatch(/^([2-9]|\d\d) 秒$/)
  await page.evaluate(LOCK_SCREEN)
  await expect.poll(() => pageOf(page).takes().count()).toBe(1)
}

/**
 * Opens the voice page on the development server. `readMessages` asks the back end, not the page,
 * and keeps only the states, so one comparison with `['delivered']` checks both how many messages
 * there are and how far they came.
 */
const openVoice = async (phone: 'android' | 'ios' | 'harmony') => {
  const origin = developmentOrigin()
  const { page, service } = await openApp({ origin, file: 'dev/voice/index.html', phone, as: 'linwan' })
  const readMessages = async () => {
    const { messages } = (await service.call('GET', '/dev/voice')) as { messages: { state: string }[] }
    return messages.map(({ state }) => state)
  }
  return { page, service, readMessages }
}

it.each(['android', 'ios', 'harmony'] as const)(
  'has one message in the chat when the screen locks while somebody talks on %s',
  async (phone) => {
    const { page, service, readMessages } = await openVoice(phone)
    await service.fail({ path: '/api/v1/creation/voice-stream-commands', does: 'drop-answer', times: 1 })
    await talkUntilLocked(page)
    // Ends whatever the page held in memory. A take that is still undelivered has to be found
    // again by the new document.
    await page.reload()
    // The whole list is compared, so a second copy of the message would fail here just as an
    // undelivered one would. Sending may take longer than the usual ten seconds of a poll.
    await expect.poll(readMessages, { timeout: 20_000 }).toEqual(['delivered'])
    await expect.poll(() => pageOf(page).takes().count()).toBe(0)
  },
)

it('offers to send what was told without a network, and sends it once', async () => {
  const { page, readMessages } = await openVoice('android')
  // The page has to be there before the network goes, because nothing more can be loaded
  // afterwards.
  await pageOf(page).start().waitFor()
  await page.context().setOffline(true)
  await talkUntilLocked(page)
  await page.context().setOffline(false)
  // Pressed only after the network is back. That one message arrives, and that the take then
  // leaves the list, are two separate conditions.
  await pageOf(page).send().click()
  await expect.poll(readMessages, { timeout: 20_000 }).toEqual(['delivered'])
  await expect.poll(() => pageOf(page).takes().count()).toBe(0)
})

/** Three steps of a browser's own recording: all that a page says, in its own words. */
const RECORD_IN_BROWSER = `(async () => {
  await import('/@vite/client')
  const [{ openMicrophone }, { useVoiceCapture }] = await Promise.all([
    import('/dev/posed-phone/microphone/hearing.ts'),
    import('/src/features/create/chat/voice/capture/use-voice-capture.ts'),
  ])
  navigator.mediaDevices.getUserMedia = () => openMicrophone()
  const voice = useVoiceCapture({ deferRecognition: true })
  const started = await voice.startVoice()
  await new Promise((resolve) => setTimeout(resolve, 1500))
  const levels = Math.max(...voice.waveform.value)
  const stopped = await voice.stopVoice()
  return { started, stopped, levels, path: voice.takeRecordedSegment()?.filePath }
})()`

/**
 * A function in parentheses and not yet a call: the test appends the path as its argument.
 * `isGone` turns the promise round, so a read that succeeds after deletion gives false and one
 * that is rejected gives true. `isKeptInPlace` holds only if resolving the file gives back the
 * very same path.
 */
const READ_AND_DELETE = `(async (path) => {
  await import('/@vite/client')
  const [{ readRecordingBytes }, files] = await Promise.all([
    import('/src/features/create/chat/voice-recording-bytes.ts'),
    import('/src/features/create/chat/voice/outbox/voice-outbox-files.ts'),
  ])
  const isWhole = (await readRecordingBytes(path)).length > 2000
  const isKeptInPlace = (await files.resolveVoiceOutboxFile(path, 'take.webm')) === path
  await files.deleteVoiceOutboxFile(path)
  return { isWhole, isKeptInPlace, isGone: await readRecordingBytes(path).then(() => false, () => true) }
})`

it('keeps what a browser has recorded over a reload', async () => {
  const page = await (await openContext()).newPage()
  // A picture's address gives the scripts the origin of the server, from which their imports and
  // the stored file are reached, while no page of the app runs beside them.
  await page.goto(`${await startOwnServer('web')}/static/lumo-logo.png`)
  // Browsers may hold sound back until somebody has touched the page, so one click comes before
  // the recording.
  await page.mouse.click(10, 10)
  const recorded = (await page.evaluate(RECORD_IN_BROWSER)) as { levels: number; path: string }
  // `toMatchObject` passes over `levels`, which is compared on its own below.
  expect(recorded).toMatchObject({
    started: { ok: true },
    stopped: { ok: true },
    path: expect.stringMatching(/\.webm$/),
  })
  // The highest value of the waveform. Zero would mean that a file was made but no sound was seen
  // on the way.
  expect(recorded.levels).toBeGreaterThan(0)
  // Anything that lived only in the old document, such as an object URL, is gone after this. The
  // path has to lead to stored bytes.
  await page.reload()
  // `JSON.stringify` makes the path a quoted and escaped literal inside the script.
  expect(await page.evaluate(`${READ_AND_DELETE}(${JSON.stringify(recorded.path)})`)).toEqual({
    isWhole: true,
    isKeptInPlace: true,
    isGone: true,
  })
})

/** Records as Android does, and sends the sound while it is recorded. */
const STREAM_A_TAKE = `(async () => {
  const [{ createVoiceStream }, { createVoiceMessageApi }] = await Promise.all([
    import('/src/features/create/chat/voice-stream-runtime.ts'),
    import('/src/features/create/chat/voice/delivery/voice-message-api.ts'),
  ])
  const { lumoStreamingRecorder: recorder } = tavloShell.modules
  const ids = { streamSessionId: 's1', voiceMessageId: 'v1', clientRequestId: 'r1', chatId: 'chat-grandma-1' }
  const pause = (durationMs) => new Promise((resolve) => setTimeout(resolve, durationMs))
  recorder.startRecording('ana', 'v1', 180000)
  const stream = createVoiceStream(ids, () => true)
  for (let times = 0; times < 20; times += 1) {
    await pause(100)
    stream.push(JSON.parse(recorder.drainRecording('v1')).frames)
  }
  const { frames, pcmBytes, durationMs, filePath } = JSON.parse(recorder.stopRecording('v1'))
  stream.push(frames)
  stream.finish(pcmBytes)
  await new Promise((resolve) => {
    const { info } = console
    console.info = (text) => (info(text), text.includes('creation_voice_stream_final') && resolve())
  })
  const { voiceMessage, chat } = await createVoiceMessageApi().sendStreamVoiceMessage({ ...ids, durationMs })
  return { said: voiceMessage.transcript, answered: chat.reply, isKept: recorder.ownsRecording('ana', filePath) }
})()`

// Twenty rounds of 100 ms drain about two seconds of sound while the recorder runs, and
// `stopRecording` hands over the remaining frames. The total of bytes goes to `finish` after the
// last push. The script then waits for the console line of the final result before it asks for the
// message, so the transcript is expected to come from the stream.
it('is heard while it is spoken, and answered at once', async () => {
  const origin = developmentOrigin()
  const { page } = await openApp({ origin, file: 'dev/voice/index.html', as: 'linwan' })
  await pageOf(page).start().waitFor()
  await page.mouse.click(10, 10)
  // Any text with at least one visible character will do, as the wording does not matter here.
  const filled: unknown = expect.stringMatching(/\S/)
  expect(await page.evaluate(STREAM_A_TAKE)).toEqual({ said: filled, answered: filled, isKept: true })
})

it('asks nothing about voices while nothing waits, and loads no code for them', async () => {
  const { page } = await openApp({ as: 'linwan' })
  const asked: string[] = []
  page.on('request', (request) => asked.push(new URL(request.url()).pathname))
  // The clock is installed before the reload, so the timers of the new document run on it and a
  // minute can pass without being waited for. The listener above is also in place by then and
  // notes the requests of the whole start.
  await page.clock.install()
  await page.reload()
  await page.waitForLoadState('networkidle')
  await page.clock.runFor(60_000)
  // Shows that requests were noted at all. Without it, the empty list below would also come from a
  // listener that heard nothing.
  expect(asked.length).toBeGreaterThan(10)
  expect(asked.filter((path) => /voice|upload-sessions/.test(path))).toEqual([])
})
