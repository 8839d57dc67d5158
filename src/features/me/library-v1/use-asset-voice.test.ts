/*
 * Runs the voice part inside the whole library, against a posed phone that records and a preview
 * port that saves. speak opens the character and starts a recording, and each test goes on from
 * there to stop, save or turn away. The posed phone lists its temporary files, so the tests see
 * not only which sound is offered but also whether the file of a dropped take is gone.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hideToast } from '@/platform/messages'
import { setFallbackPresenter } from '@/platform/permission-notice'
import { setPermissionForeground } from '@/platform/permissions'
import { poseCeremonyPhone } from '../../../../tests/support/ceremony-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { AssetLibraryPortError, type AssetLibraryPort } from './asset-library-port'
import { createLocalPreviewAssetPort } from './preview-port'
import { useAssetLibrary } from './use-asset-library'

/**
 * A variable, since one test puts a changed port in its place before speak hands it to the
 * library.
 */
let port: AssetLibraryPort
let posed: ReturnType<typeof poseCeremonyPhone>
/** How long the phone takes for anything. */
let delayMs: number

beforeEach(() => {
  vi.useFakeTimers()
  delayMs = 0
  // Reads delayMs at each call, so a test can slow the phone down in the middle of a recording.
  posed = poseCeremonyPhone(() => new Promise((resolve) => setTimeout(resolve, delayMs)))
  setPermissionForeground(true)
  setFallbackPresenter(({ success }) => success(true))
  port = createLocalPreviewAssetPort()
})
afterEach(() => {
  closePageSetups()
  hideToast()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const pass = (ms = 50) => vi.advanceTimersByTimeAsync(ms)

/** Somebody speaks for the only character. */
async function speak(ms: number) {
  // Leaving does nothing here, as these tests go back no further than the list.
  const { result: library } = openPageSetup(() => useAssetLibrary(port, () => undefined))
  await pass()
  const [character] = library.lists.state.value.items
  if (character) library.open(character)
  await pass()
  library.voice.record()
  // The recording still runs afterwards, unless ms goes beyond the ten seconds at which it ends by
  // itself.
  await pass(ms)
  return library
}

it('stops by itself after 10 s, and keeps the voice once it was saved', async () => {
  // The tenth tick comes at 10,000 ms, and the other 200 ms leave time for the take to arrive.
  const { voice, detail } = await speak(10_200)
  expect([voice.seconds.value, voice.isRecording.value, voice.audioUrl.value]).toEqual([10, false, '_doc/1.m4a'])
  await Promise.all([voice.save(), pass()])
  expect([detail.asset.value?.voice?.url, voice.isDirty.value]).toEqual(['_doc/1.m4a', false])
  voice.record()
  await pass(1000)
  voice.stopRecording()
  await pass()
  // An unsaved take is offered before the saved voice.
  expect(voice.audioUrl.value).toBe('_doc/2.m4a')
  voice.reset()
  // reset() removes the second take's file, but the first one stays because the saved voice points
  // to it.
  expect([voice.audioUrl.value, [...posed.temporary]]).toEqual(['_doc/1.m4a', ['_doc/1.m4a']])
})

it('plays the saved voice when somebody comes back to it', async () => {
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue()
  const library = await speak(1000)
  library.voice.stopRecording()
  await pass()
  await Promise.all([library.voice.save(), pass()])
  // Going back empties the url and opening sets it again, so toggle() meets a newly made player.
  library.back()
  await pass()
  const [character] = library.lists.state.value.items
  if (character) library.open(character)
  await pass()
  library.voice.player.toggle()
  expect(play).toHaveBeenCalledOnce()
  play.mockRestore()
})

it('prepares a take once, however often saving fails', async () => {
  const prepareMedia = vi.fn(port.prepareMedia)
  const { saveVoice } = port
  // Spread into a new object before speak, so the library is built with the counting prepareMedia
  // and the failing saveVoice.
  port = { ...port, prepareMedia, saveVoice: () => Promise.reject(new AssetLibraryPortError('没有成功')) }
  const { voice } = await speak(1000)
  voice.stopRecording()
  await pass()
  await Promise.all([voice.save(), pass()])
  expect(voice.isDirty.value).toBe(true)
  // Set on the object the library already holds, so the next save gets through.
  port.saveVoice = saveVoice
  await Promise.all([voice.save(), pass()])
  expect([voice.isDirty.value, prepareMedia.mock.calls.length]).toEqual([false, 1])
})

it.each<[string, (library: Awaited<ReturnType<typeof speak>>) => void]>([
  ['left the asset', (library) => void library.back()],
  ['looks elsewhere', (library) => library.pause()],
  ['asks for another age', (library) => library.selectPeriod('child')],
  ['cancels', ({ voice }) => voice.cancelRecording()],
])('keeps nothing of a take when somebody %s', async (_case, turnAway) => {
  const library = await speak(2000)
  // The phone now takes 500 ms for an answer, so the take is still on its way when somebody turns
  // away.
  delayMs = 500
  library.voice.stopRecording()
  turnAway(library)
  await pass(1000)
  // Neither offered nor left behind: a late take has to lose its file too.
  expect([library.voice.audioUrl.value, posed.temporary.size]).toEqual(['', 0])
})
