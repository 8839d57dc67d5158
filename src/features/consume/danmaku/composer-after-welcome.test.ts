/*
 * Plays the meeting of an open composer and the welcome reward, with two refs in place of the page
 * and the shared `welcomePresentation` set by hand. Setting it starts the welcome and clearing it
 * ends it; after that the fake clock has to move before the composer may return.
 */
import { onTestFinished, afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { welcomePresentation } from '@/features/account/welcome-reward/welcome-presentation'
import { reopenAfterWelcome } from './composer-after-welcome'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  // This ref belongs to the module, so a welcome left in it would reach the next test.
  welcomePresentation.value = undefined
  vi.useRealTimers()
})

function openPage() {
  const [isOpen, isPageShown] = [ref(false), ref(true)]
  const stop = reopenAfterWelcome({
    isOpen: () => isOpen.value,
    isPageShown: () => isPageShown.value,
    open: () => void (isOpen.value = true),
    close: () => void (isOpen.value = false),
  })
  // Ends the watcher with its test. Otherwise it would go on reacting to the welcomes of later
  // tests.
  onTestFinished(stop)
  return { isOpen, isPageShown }
}

function welcome(): void {
  const page = { id: 1, route: 'pages/consume/player', fullPath: '', options: {} }
  const offer = { userId: 'ana', isCurrent: () => true, read: async () => null }
  welcomePresentation.value = { page, offer, amount: 100 }
}

// The composer must give way in both orders, whether the welcome finds it open or it opens during
// the welcome.
it.each(['before', 'after'])('opens the composer again that was opened %s the welcome reward', async (order) => {
  const { isOpen } = openPage()
  if (order === 'before') isOpen.value = true
  welcome()
  if (order === 'after') isOpen.value = true
  // Holds without waiting for a tick, because the watcher runs synchronously.
  expect(isOpen.value).toBe(false)
  welcomePresentation.value = undefined
  await vi.advanceTimersByTimeAsync(1000)
  expect(isOpen.value).toBe(true)
})

it('opens none for whoever goes on to another page, or had written nothing', async () => {
  const { isOpen, isPageShown } = openPage()
  // The composer is closed here, so nothing is remembered and the end of the welcome starts no
  // timer.
  welcome()
  welcomePresentation.value = undefined
  await vi.advanceTimersByTimeAsync(1000)
  expect(isOpen.value).toBe(false)
  isOpen.value = true
  welcome()
  welcomePresentation.value = undefined
  // The page goes after the timer has started but before it fires, so visibility has to be asked
  // again at that moment.
  isPageShown.value = false
  await vi.advanceTimersByTimeAsync(1000)
  expect(isOpen.value).toBe(false)
})
