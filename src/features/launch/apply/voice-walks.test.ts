/*
 * Walks at random, but repeatably by seed, through recording, picking, deleting, hiding, leaving
 * and changing accounts on a simulated phone. Along the way it notes which takes were finished and
 * which ones each draft has held. At the end every finished take must have reached a draft, takes
 * must have come in rising order, and the files left over must be exactly those that the drafts
 * name.
 */
import { watch } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { openVoicePage, poseCeremonyPhone } from '../../../../tests/support/ceremony-phone'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { closePageSetups } from '../../../../tests/support/page-setup'
import { createDraftLines } from './draft-line'

afterEach(() => {
  closePageSetups()
  storage.keys().forEach(storage.remove)
  vi.useRealTimers()
})

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Takes the first digits of a path: `lin:_doc/12.m4a` gives 12.
 */
const numberOf = (path: string): number => Number(/\d+/.exec(path))

/** Two people share a phone. They speak, pick files, think better of it, and leave whenever they like. */
it.each(seedsOr([3, 11, 27]))('loses no finished take, and leaves no file behind (seed %i)', async (seed) => {
  vi.useFakeTimers()
  const chance = createChance(seed)
  const { phone, files, temporary, save } = poseCeremonyPhone(() => pause(chance.pick([0, 20, 300, 2000]) ?? 0))
  phone.picks = async (accountId) => {
    await pause(chance.pick([500, 9000]) ?? 0)
    return chance.isIn(0.5) ? save(`${accountId}:picked/${(phone.takes += 1)}`) : null
  }
  const lineOf = createDraftLines()
  const lines = ['lin', 'su'].map((person) => lineOf(person, 'rain'))
  const histories = lines.map((line) => {
    const kept: string[] = []
    // Runs synchronously, since a take replaced within the same tick would otherwise be missing
    // from the history.
    watch(line.draft, (draft) => draft?.recording && kept.push(draft.recording.savedFilePath), { flush: 'sync' })
    return kept
  })
  for (const line of lines)
    await line.tell({ type: 'typed', fields: { voiceMode: 'custom', voiceConsentAt: new Date().toISOString() } })
  const finished: string[] = []
  let page = openVoicePage(lines[0]!)

  const acts = {
    record: () => page.voice.record(),
    stop() {
      const isSpeaking = page.voice.view.value.recorderState.phase === 'recording'
      // A stop counts as a finished take only if time has passed since listening began. Its path
      // is worked out beforehand from the next number: after 4 takes it ends in `5.m4a`.
      if (isSpeaking && Date.now() > (phone.listeningSince ?? Infinity))
        finished.push(`${page.owner()}:_doc/${phone.takes + 1}.m4a`)
      page.voice.stop()
    },
    pick: () => page.voice.chooseAudio(),
    remove: () => void page.voice.deleteRecording(),
    hear: () => void page.voice.play(),
    call: () => phone.endByCall(),
    hide: () => page.hide(),
    leave() {
      closePageSetups()
      page = openVoicePage(chance.pick(lines)!)
    },
    change: () => page.signIn(chance.pick(lines)!),
  }
  for (let step = 0; step < 200; step += 1) {
    // Recording and stopping stand three times each among the 13 entries, so that enough takes get
    // finished between the disturbances.
    chance.pick([acts.record, acts.record, acts.stop, acts.stop, ...Object.values(acts)])?.()
    await pass(chance.pick([0, 50, 1000, 8000, 32_000]) ?? 0)
  }
  // Lets pending waits run out before anything is judged.
  await pass(60_000)
  expect([page.voice.isActing.value, finished.length > 0]).toEqual([false, true])
  expect(finished.filter((take) => !histories.flat().includes(take))).toEqual([])
  // No older take comes in place of a newer one.
  expect(histories).toEqual(histories.map((kept) => [...kept].sort((one, other) => numberOf(one) - numberOf(other))))
  // Both drafts are loaded once more, also that of the person whose page isn't open, before the
  // files are compared.
  await Promise.all(lines.map((line) => line.load()))
  await pass(60_000)
  const named = lines.flatMap(({ draft }) => draft.value?.recording?.savedFilePath ?? [])
  expect([...files, ...temporary].sort()).toEqual(named.sort())
})
